// Tools that change the tree but no file's content: mkdir, delete_file, move_file, copy_file, chmod
// and symlink. Deleting and moving mean a link itself, never its target.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <vector>

#include "base/clock.h"
#include "packs/files/edit_steps.h"
#include "packs/pack_call.h"
#include "packs/rehearsal.h"
#include "platform/fileio.h"
#include "platform/linkless.h"
#include "term/keys.h"
#include "tools/files/file_access.h"
#include "tools/files/read_paths.h"
#include "tools/files/staging.h"
#include "tools/permission/approval.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using call_t = dovrik_pack_call_t;

// An argument that names something to change.
struct target_t {
  // With entry, the last name in the path stands for itself, so a link stays a link. With
  // followed, links are resolved first and path names what they lead to. Tools that remove, rename
  // or create a name use entry; mkdir and chmod use followed.
  enum meaning_t { entry, followed };

  // Borrowed from the call's arguments, not copied, so a target_t must not outlive them. Messages
  // show this text, while system calls and path checks work on path.
  const char* written;
  char path[DOVRIK_PATH_CAP] = "";
  struct stat status = {};
  // Zero when lstat succeeded, otherwise an errno value fit for strerror. A path that cannot be
  // normalized counts as ENOENT.
  int error;  // of looking at it

  // Looks at the path once, at construction. Everything later asked of status or exists() is about
  // that moment, even after a lock has been taken or the file changed.
  target_t(const char* text, meaning_t meaning) : written(text) {
    const auto normalize =
        meaning == entry ? dovrik_tools_path_normalize_entry : dovrik_tools_path_normalize;
    // lstat serves both meanings: for followed, the links are already gone from path. If
    // normalizing fails, lstat is not reached and status keeps its zeroes, so S_ISDIR, S_ISLNK and
    // S_ISREG are all false.
    error = normalize(written, path) != 0 ? ENOENT : lstat(path, &status) != 0 ? errno : 0;
  }
  // False covers every failure to look, such as EACCES on a parent folder, and not just absence;
  // error holds which one it was.
  bool exists() const { return error == 0; }

  // Comes before anything is said of what lies there.
  int check_write(const call_t& call, const char* lead) const {
    // Stands as the reason when path is empty, since the check below is then skipped. Otherwise
    // the check puts its own reason here. Zero means the caller may go on; any other result is the
    // answer to return.
    const char* reason = "path does not resolve";
    if (*path && dovrik_tools_path_check_entry(path, &reason) == 0) return 0;
    return call.answer(DENY, "%s%s: %s", lead, written, reason);
  }
};

// Has nothing but the mode let this call through?
bool runs_unasked(const call_t& call) {
  // Works on a copy of the context, because the verbosity and mode set below must not leak into
  // the real call.
  dovrik_tool_ctx_t quiet = *call.ctx;
  // Here false means that no question is needed: nobody is there to answer, or the user has
  // already waived questions through auto-approve or bypass.
  if (!quiet.interactive || quiet.perm.auto_approve ||
      quiet.perm.mode == DOVRIK_PERMISSION_MODE_BYPASS)
    return false;
  // Without approval from the gate, nothing has vouched for the call yet, so confirm has to ask.
  if (!quiet.gate_approved) return true;
  quiet.verbosity = -1;
  // First replays the permission check as things stand. In another mode, or if the check does not
  // pass, the mode cannot be what let the call through.
  if (quiet.perm.mode != DOVRIK_PERMISSION_MODE_ALLOW ||
      dovrik_tools_check_permission(quiet.tool, call.args, &quiet) != 0)
    return false;
  // Then replays it as if the mode were ASK. Passing under ALLOW but failing under ASK means the
  // mode alone was the reason, so the result is true. Passing both times means something else,
  // such as a rule, allows the call, and no question follows.
  quiet.perm.mode = DOVRIK_PERMISSION_MODE_ASK;
  return dovrik_tools_check_permission(quiet.tool, call.args, &quiet) != 0;
}

// Asks before a file is lost, unless the user or a rule has allowed the call.
bool confirm(const call_t& call, const char* tool, const target_t& lost, const std::string& header,
             const char* verb) {
  // True means go ahead. A call without a context cannot be asked about and goes ahead too; this
  // test must stay first, since runs_unasked dereferences the context.
  if (!call.ctx || !runs_unasked(call)) return true;
  // Session rules are matched on the tool name and the normalized path of the file that would be
  // lost, the same pair that an 'a' answer stores below.
  if (dovrik_tools_perm_rules_allow(call.ctx->perm.session_rules, tool, lost.path)) {
    dovrik_tools_progress_printf(call.ctx, "(session allow)");
    return true;
  }
  dovrik_tools_progress_printf(call.ctx, "--- %s: %s ---", tool, header.c_str());
  // For a file written as notes.txt and the verb delete, this reads "delete notes.txt?
  // [Y/a]es/[n]o:".
  const std::string question = std::string(verb) + " " + lost.written + "? [Y/a]es/[n]o:";
  const int key = dovrik_tools_approval_pick(question.c_str(), call.ctx);
  // The notice appears only if the rule was really stored. Failing to store it does not undo the
  // consent: 'a' still counts as yes for this call.
  if (key == 'a' && dovrik_tools_remember_approval(call.ctx, tool, lost.path, false))
    dovrik_tools_progress_printf(call.ctx, "✓ session allow: %s, %s", tool, lost.written);
  // Only these two keys go ahead; whatever else the picker returns is a refusal.
  return key == 'a' || key == 'y';
}

// ---- mkdir

int dovrik_tool_mkdir(const call_t& call) {
  // Links are followed, so a path that is a link to an existing directory is reported as already
  // existing instead of failing.
  const target_t folder(call.str("path"), target_t::followed);
  if (!*folder.written) return call.missing("path");
  if (const int rc = folder.check_write(call, "mkdir: ")) return rc;
  // An existing directory is a success whether or not recursive is set. Anything else at the path
  // is an error, because no directory can be made there.
  if (folder.exists())
    return S_ISDIR(folder.status.st_mode)
               ? call.answer(0, "Already exists: %s", folder.written)
               : call.answer(-1, "Path exists and is not a directory: %s", folder.written);
  const bool recursive = call.flag("recursive", true);
  if (call.dry_run())
    return call.answer(0, "[dry_run] mkdir%s: would create %s", recursive ? " -p" : "",
                       folder.written);
  // The followed path was found missing above, so an entry under the written name is a link that
  // leads nowhere. It is refused as EEXIST; otherwise the directory could be made at the link's
  // far end and not where the caller named it.
  const bool is_dangling_link = target_t(folder.written, target_t::entry).exists();
  // The link test comes first and skips the mkdir. errno is therefore read only when
  // dovrik_linkless_mkdir has just failed.
  if (is_dangling_link || dovrik_linkless_mkdir(folder.path, 0755, recursive) != 0)
    return call.answer(-1, "mkdir failed: %s (%s)", folder.written,
                       strerror(is_dangling_link ? EEXIST : errno));
  return call.answer(0, "Directory created: %s", folder.written);
}

// Only prints progress and decides nothing. A plain file at the path gets the ordinary line here;
// the refusal comes from the handler.
void dovrik_tool_mkdir_preview(const call_t& call) {
  const target_t folder(call.str("path"), target_t::followed);
  if (folder.exists() && S_ISDIR(folder.status.st_mode))
    dovrik_tools_progress_printf(call.ctx, "mkdir: %s (already exists, no-op)", folder.written);
  else if (*folder.written)
    dovrik_tools_progress_printf(call.ctx, "mkdir%s: %s", call.flag("recursive", true) ? " -p" : "",
                                 folder.written);
}

// ---- delete_file

int dovrik_tool_delete_file(const call_t& call) {
  // Taken as an entry, so a link to a directory is not itself a directory: it passes the S_ISDIR
  // test below, and unlink removes the link alone.
  const target_t file(call.str("file_path"), target_t::entry);
  const char* name = file.written;
  if (!*name) return call.missing("file_path");
  if (const int rc = file.check_write(call, "delete_file: ")) return rc;
  if (!file.exists()) return call.answer(-1, "stat failed: %s (%s)", name, strerror(file.error));
  if (S_ISDIR(file.status.st_mode))
    return call.answer(-1, "Refusing to delete directory: %s (use bash for directories)", name);
  // Returns before the question and the lock, so a dry run neither prompts the user nor waits for
  // another holder of the file.
  if (call.dry_run())
    return call.answer(0, "[dry_run] delete_file %s: would unlink (%jd bytes)", name,
                       intmax_t(file.status.st_size));
  if (!confirm(call, "delete_file", file, name, "delete"))
    return call.answer(-1, "delete cancelled by user");
  // Taken only after the user has answered, so that the lock is not held while a prompt is open.
  // It lasts until the function returns and so covers the unlink.
  const dovrik_tools_file_hold_t hold(call.ctx, file.path);
  if (!hold) return call.answer(-1, "delete_file %s: failed to acquire lock", name);
  // Must come before the unlink, while the file is still there to be looked at. The text is
  // appended to the success message.
  const char* lost = dovrik_edit_parting_text(call, file.path);
  // The unlink goes through the path this object hands out, not through file.path. Failing to set
  // it up and failing to unlink share one message built from errno, so nothing that could change
  // errno may come between.
  const dovrik_tools_place_t place(file.path);
  if (!place || unlink(place.path()) != 0)
    return call.answer(-1, "unlink failed: %s (%s)", name, strerror(errno));
  return call.answer(0, "Deleted: %s%s", name, lost);
}

// The size is shown for regular files only. Links, directories and missing files get just the
// name, and an empty name prints nothing.
void dovrik_tool_delete_file_preview(const call_t& call) {
  const target_t file(call.str("file_path"), target_t::entry);
  if (file.exists() && S_ISREG(file.status.st_mode))
    dovrik_tools_progress_printf(call.ctx, "delete_file: %s (%jd bytes)", file.written,
                                 intmax_t(file.status.st_size));
  else if (*file.written)
    dovrik_tools_progress_printf(call.ctx, "delete_file: %s", file.written);
}

// ---- move_file and copy_file

struct transfer_t {
  // Must stay the first member: from and to are initialized from it, in order of declaration. That
  // is why writing {call} is enough to build the whole object. Being a reference, it ties the
  // object's life to the call.
  const call_t& call;
  // Both ends are entries. A move thus renames a link and not its target, and copy_file can tell
  // that its source is a link.
  const target_t from = {call.str("source"), target_t::entry};
  const target_t to = {call.str("destination"), target_t::entry};

  // Comes first in both handlers, so that the later checks and messages always have two names to
  // work with.
  int check_named() const {
    if (*from.written && *to.written) return 0;
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "missing 'source' or 'destination'");
  }
  int check_source() const {
    if (from.exists()) return 0;
    return call.answer(-1, "source not found: %s (%s)", from.written, strerror(from.error));
  }
  // Goes by the look taken at construction. Without overwrite=true, anything at the destination
  // stops the call, including a link that leads nowhere.
  int check_room() const {
    if (!to.exists() || call.flag("overwrite")) return 0;
    return call.answer(-1, "destination exists: %s (set overwrite=true to replace)", to.written);
  }
  // Takes the reason as text and not as an errno value, so that move_file can refuse in its own
  // words and copy_file can pass on the reason from staging.
  int rename_failed(const char* reason) const {
    return call.answer(-1, "rename failed: %s -> %s (%s)", from.written, to.written, reason);
  }
  // Gives an empty string and not null when there is nothing to overwrite, because the result goes
  // straight into a %s.
  const char* overwrite_note() const { return to.exists() ? " (would overwrite existing)" : ""; }
};

// Shared by both previews. If either name is empty it stays silent and leaves the complaint to
// check_named in the handler.
void show_transfer(const call_t& call, const char* tool) {
  const transfer_t transfer = {call};
  const char *from = transfer.from.written, *to = transfer.to.written;
  if (*from && *to)
    dovrik_tools_progress_printf(call.ctx, "%s: %s → %s%s", tool, from, to,
                                 transfer.overwrite_note());
}

void dovrik_tool_move_file_preview(const call_t& call) {
  show_transfer(call, "move_file");
}

void dovrik_tool_copy_file_preview(const call_t& call) {
  show_transfer(call, "copy_file");
}

// What moves can be read under its new name, except for the target of a link.
void list_moved(const dovrik_json_t* args, dovrik_touches_t* out) {
  // Gets only the arguments, not the call, so it builds its own target_t and looks at the source
  // afresh.
  const target_t source(dovrik_tools_arg_str(args, "source"), target_t::entry);
  // For a link, only the removal is listed. A source that could not be looked at is not known to
  // be a link, so it is listed for reading as well.
  if (!S_ISLNK(source.status.st_mode)) out->add(DOVRIK_TOUCH_READ_ALL, source.written);
  out->add(DOVRIK_TOUCH_REMOVE, source.written);
}

// Whoever has read a file knows it under its new name, and knows its copy.
void keep_known(const call_t& call, const target_t& from, const target_t& to) {
  // A fresh look is needed because to.status dates from before the change. from.status is wanted
  // just as it was, since its mtime is that of the file as it stood under the old name. If the
  // look fails, the step is skipped and the finished move or copy still counts as a success.
  struct stat now;
  if (call.ctx && lstat(to.path, &now) == 0)
    dovrik_read_paths_follow(call.ctx->read_paths, from.path, dovrik_clock_ns(from.status.st_mtim),
                             to.path, dovrik_clock_ns(now.st_mtim));
}

int dovrik_tool_move_file(const call_t& call) {
  // Looks at both paths at once, before any check. The order of the checks then decides what is
  // told: missing names, denied paths, missing source, occupied destination.
  const transfer_t move = {call};
  const target_t &from = move.from, &to = move.to;
  if (const int rc = move.check_named()) return rc;
  // The source needs write permission as well, because a move takes it away from its old place.
  if (const int rc = from.check_write(call, "move_file: source ")) return rc;
  if (const int rc = to.check_write(call, "move_file: destination ")) return rc;
  if (const int rc = move.check_source()) return rc;
  if (const int rc = move.check_room()) return rc;
  // The link would take the place of the only copy and point at itself.
  if (S_ISLNK(from.status.st_mode) && to.exists() &&
      strcmp(target_t(from.written, target_t::followed).path, to.path) == 0)
    return move.rename_failed("the source is a link to the destination");
  if (call.dry_run())
    return call.answer(0, "[dry_run] move_file: would rename %s -> %s%s", from.written, to.written,
                       move.overwrite_note());
  // The inner parentheses make one operand a std::string; two plain character pointers could not
  // be added. The result reads "a.txt -> b.txt".
  const std::string header = from.written + (" -> " + std::string(to.written));
  // A question is due only when a file would be replaced. The file at risk is the destination, so
  // session rules are matched on its path and not on the source's.
  if (to.exists() && !confirm(call, "move_file", to, header + " (destination exists)", "overwrite"))
    return call.answer(-1, "move cancelled by user");
  // One hold covers both names until the function returns, so the rename and the bookkeeping after
  // it happen under the same lock.
  const dovrik_tools_files_hold_t hold(call.ctx, {from.path, to.path});
  if (!hold) return call.answer(-1, "move_file %s: failed to acquire lock", from.written);
  // Concerns the file about to be replaced, so it has to come before the rename.
  const char* lost = dovrik_edit_parting_text(call, to.path);
  const dovrik_tools_place_t old_place(from.path);
  // Checked before new_place is built; otherwise errno could already belong to the second object.
  if (!old_place) return move.rename_failed(strerror(errno));
  const dovrik_tools_place_t new_place(to.path);
  // The last argument passes on whether a destination was seen at the start, which is the state
  // the overwrite check and the question were based on.
  if (!new_place || dovrik_fileio_rename(old_place.path(), new_place.path(), to.exists()) != 0)
    return move.rename_failed(strerror(errno));
  // Only after the rename does to.path name the moved file, whose mtime is read there.
  keep_known(call, from, to);
  return call.answer(0, "Moved: %s -> %s%s", from.written, to.written, lost);
}

// Inside the kernel where the two file systems allow it. False with errno, EINTR for an interrupt.
bool copy_content(int from, int to, const dovrik_tool_ctx_t* ctx, int64_t* copied) {
  // Doubles as a switch. While it is empty, the kernel does the copying; once it has been sized,
  // every later round goes through read and write. *copied grows only after a block has been
  // written, so it never counts bytes that failed.
  std::vector<char> block;
  for (;;) {
    dovrik_term_poll();
    // Asked once per round, so an interrupt waits for at most one block: 16 MiB on the kernel
    // path, 256 KiB on the other.
    if (dovrik_tools_interrupted(ctx)) return errno = EINTR, false;
    // Null offsets make the kernel use and advance the descriptors' own positions. If it copies 16
    // MiB and then fails, read below carries on at exactly that point, with nothing repeated or
    // skipped.
    ssize_t n = block.empty() ? copy_file_range(from, nullptr, to, nullptr, 16 << 20, 0) : 0;
    if (n <= 0) {
      // Also tells the true end, and the reason of a true failure.
      block.resize(256 << 10);
      // Zero or an error from copy_file_range is not taken as final. It may only mean that this
      // pair of files cannot be copied that way, so a plain read decides.
      n = read(from, block.data(), block.size());
      if (n == 0) return true;
      // A signal during read is not a failure. Going round again also repeats the interrupt test
      // above.
      if (n < 0 && errno == EINTR) continue;
      if (n < 0 || !dovrik_fileio_write_all(to, {block.data(), size_t(n)})) return false;
    }
    *copied += n;
  }
}

int dovrik_tool_copy_file(const call_t& call) {
  const transfer_t copy = {call};
  const target_t &from = copy.from, &to = copy.to;
  if (const int rc = copy.check_named()) return rc;
  // Left unset until a check fails and fills it in, so it may be read only on that path.
  const char* reason;
  // The source is only read, so it gets this check in place of the write check that move_file
  // applies to its source. It comes before check_source, so a refused path is not reported as
  // present or missing.
  if (dovrik_tools_path_check_proc(from.written, &reason) != 0)
    return call.answer(DENY, "copy_file: source %s: %s", from.written, reason);
  if (const int rc = to.check_write(call, "copy_file: destination ")) return rc;
  if (const int rc = copy.check_source()) return rc;
  // The entry itself must be a regular file, and following its name must lead to the same path. A
  // link to a regular file is therefore refused rather than copied through.
  if (!S_ISREG(from.status.st_mode) ||
      strcmp(from.path, target_t(from.written, target_t::followed).path) != 0)
    return call.answer(-1, "copy_file: source is not a regular file: %s", from.written);
  if (const int rc = copy.check_room()) return rc;
  if (call.dry_run())
    return call.answer(0, "[dry_run] copy_file: would copy %s -> %s (%jd bytes)%s", from.written,
                       to.written, intmax_t(from.status.st_size), copy.overwrite_note());
  // Locks the source too, so that both files are covered from opening the source to the commit.
  const dovrik_tools_files_hold_t hold(call.ctx, {from.path, to.path});
  if (!hold) return call.answer(-1, "copy_file %s: failed to acquire lock", to.written);
  // Closes itself on every return below. The copy uses the raw descriptor beneath it; nothing is
  // read through the stream, so no buffered data can be left behind.
  const dovrik_file_ptr_t source(dovrik_tools_open_read(from.path));
  if (!source) return call.answer(-1, "open source failed: %s (%s)", from.written, strerror(errno));
  const char* lost = dovrik_edit_parting_text(call, to.path);
  dovrik_tools_staging_t staging;
  // A reference, not a copy: it is bound before anything runs and shows what write and commit
  // record later.
  const auto& failure = staging.failure();
  int64_t copied = 0;
  // The content goes into a staged file first, so a failed or interrupted copy leaves the
  // destination as it was. The mask drops setuid, setgid and sticky: a source with mode 04755
  // gives a copy with 0755.
  if (!staging.write(
          {.path = to.path, .is_new = !to.exists(), .mode = from.status.st_mode & 0777},
          [&](int fd) { return copy_content(fileno(source.get()), fd, call.ctx, &copied); })) {
    // Tested before the failure is described, since an interrupt also makes the write fail and
    // would otherwise show up as an ordinary write error.
    if (dovrik_tools_interrupted(call.ctx)) return call.answer(-1, "copy_file: interrupted");
    if (strcmp(failure.step, "mkstemp") != 0)
      return call.answer(-1, "write failed: %s (%s)", to.written, failure.reason);
    // The precision cuts the path at its last slash, so /work/out/a.txt is shown as /work/out, the
    // folder where the temporary file was to be made. This relies on to.path containing a slash.
    return call.answer(-1, "mkstemp failed in %.*s: %s", int(strrchr(to.path, '/') - to.path),
                       to.path, failure.reason);
  }
  // The staged file takes the destination's name only here. Failures up to this point leave the
  // old file in place.
  if (staging.commit(nullptr, nullptr) != 0) return copy.rename_failed(failure.reason);
  keep_known(call, from, to);
  // Reports the bytes really copied. The dry run can only give the size seen at the start, so the
  // two may differ if the source has changed since.
  return call.answer(0, "Copied: %s -> %s (%jd bytes)%s", from.written, to.written,
                     intmax_t(copied), lost);
}

// ---- chmod

// The mode, or -1 with the reason.
int dovrik_tools_chmod_parse_mode(const dovrik_json_t* args, const char** reason) {
  // Sets the reason and yields -1 in one expression, so each refusal below is a single return. On
  // success the reason is left untouched.
  auto refuse = [&](const char* why) { return *reason = why, -1; };
  const dovrik_json_t* node = dovrik_json_object_get(args, "mode");
  if (!node) return refuse("missing 'mode'");
  // The cast turns a negative number into a huge one, so one comparison guards both ends. The
  // integer is taken as it is: 420 is 0644, while 644 is 01204.
  if (node->type == DOVRIK_JSON_INT)
    return uint64_t(node->integer) <= 07777 ? int(node->integer)
                                            : refuse("'mode' integer out of 0..07777 range");
  if (node->type != DOVRIK_JSON_STRING)
    return refuse(
        "'mode' must be an integer (interpreted as the literal bit pattern) or an octal string "
        "(e.g. \"644\")");
  std::string_view digits = dovrik_pack_text(args, "mode");
  // Blanking an overlong string sends it to the shared refusal two lines down. Seven octal digits
  // at most also means that strtol cannot overflow.
  if (digits.size() > 7) digits = "";
  // Takes off one prefix at most. A bare "0o" becomes empty and is refused next.
  if (digits.starts_with("0o") || digits.starts_with("0O")) digits.remove_prefix(2);
  if (digits.empty()) return refuse("'mode' string empty or too long");
  // Needed because strtol alone would accept blanks and signs and stop quietly at the first bad
  // character: "64x" would pass as 064.
  if (digits.find_first_not_of("01234567") != digits.npos)
    return refuse(
        "'mode' string must be octal digits only (e.g. \"644\"); decimal is rejected to avoid the "
        "644 vs 0644 trap");
  // strtol knows nothing of the view's length and reads on to the first character that is not a
  // digit. That works because the view is shortened only at the front. "0o755" becomes 493, which
  // is 0755; "10000" becomes 4096 and is out of range.
  const long mode = strtol(digits.data(), nullptr, 8);
  return mode <= 07777 ? int(mode) : refuse("'mode' string out of range");
}

int dovrik_tool_chmod(const call_t& call) {
  const target_t file(call.str("path"), target_t::followed);
  if (!*file.written) return call.missing("path");
  const char* reason = nullptr;
  // Parsed before the path is checked, so a malformed mode is reported as a schema error whatever
  // the path is.
  const int mode = dovrik_tools_chmod_parse_mode(call.args, &reason);
  if (mode < 0) return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "fs_chmod: %s", reason);
  if (const int rc = file.check_write(call, "fs_chmod: ")) return rc;
  if (!file.exists())
    return call.answer(-1, "fs_chmod: stat(%s): %s", file.written, strerror(file.error));
  // Only the change itself is skipped in a dry run. Both cases share the checks above and the
  // message below, whose old mode comes from the status taken before the change.
  if (!call.dry_run()) {
    const dovrik_tools_place_t place(file.path);
    // Links were already resolved when file was built. A link found at this place now has appeared
    // since and must not be followed.
    if (!place || fchmodat(AT_FDCWD, place.path(), mode_t(mode), AT_SYMLINK_NOFOLLOW) != 0)
      return call.answer(-1, "fs_chmod: %s: %s", file.written, strerror(errno));
  }
  return call.answer(0, "%sfs_chmod: %s mode %04o -> %04o", call.dry_run() ? "[dry_run] " : "",
                     file.written, file.status.st_mode & 07777, mode);
}

void dovrik_tool_chmod_preview(const call_t& call) {
  const target_t file(call.str("path"), target_t::followed);
  if (!*file.written) return;
  const char* reason = nullptr;
  const int mode = dovrik_tools_chmod_parse_mode(call.args, &reason);
  // Means something only if the file exists; otherwise it is zero, taken from an unfilled status.
  // The branches below therefore rule out a bad mode and a missing file before they use it.
  const int now = file.status.st_mode & 07777;
  if (mode < 0)
    dovrik_tools_progress_printf(call.ctx, "fs_chmod preview: %s", reason);
  else if (!file.exists())
    dovrik_tools_progress_printf(call.ctx, "fs_chmod: %s (stat: %s) — call will refuse",
                                 file.written, strerror(file.error));
  else if (mode == now)
    dovrik_tools_progress_printf(call.ctx, "fs_chmod: %s already %04o (no-op)", file.written, now);
  else
    dovrik_tools_progress_printf(call.ctx, "fs_chmod: %s mode %04o → %04o", file.written, now,
                                 mode);
}

// ---- symlink

// The target as a path of its own: a relative one starts from the link's folder.
std::string reached_by_link(const dovrik_json_t* args) {
  const std::string target = dovrik_tools_arg_str(args, "target");
  // An entry, because the place of the link itself is wanted. The path is copied into a string
  // before the temporary target_t is gone.
  const std::string link = target_t(dovrik_tools_arg_str(args, "link_path"), target_t::entry).path;
  if (target.empty() || target[0] == '/') return target;
  // Joins the texts without resolving anything: the link /p/a/l with target ../b gives /p/a/../b.
  // If the link's path has no slash, npos + 1 wraps to 0 and the target is left alone.
  return link.substr(0, link.rfind('/') + 1) + target;
}

// Who has the link can write to its target.
void list_link_target(const dovrik_json_t* args, dovrik_touches_t* out) {
  // Concerns the target only. The link's own place is declared in the tool table under replaces.
  out->add(DOVRIK_TOUCH_WRITE, reached_by_link(args));
}

int dovrik_tool_symlink(const call_t& call) {
  const char *target = call.str("target"), *reason;
  // An entry, so that a link already there is seen as occupying the name, even if it leads
  // nowhere.
  const target_t link(call.str("link_path"), target_t::entry);
  if (!*target) return call.missing("target");
  if (!*link.written) return call.missing("link_path");
  if (const int rc = link.check_write(call, "fs_symlink: link_path ")) return rc;
  // Gets the link's path as well, because a relative target has meaning only from the folder where
  // the link will stand.
  if (dovrik_tools_path_check_symlink(target, link.path, &reason) != 0)
    return call.answer(DENY, "fs_symlink: target %s: %s", target, reason);
  // There is no overwrite option here. Should something appear after this look, symlink still
  // fails with EEXIST and replaces nothing.
  if (link.exists()) return call.answer(-1, "fs_symlink: %s already exists", link.written);
  if (call.dry_run())
    return call.answer(0, "[dry_run] fs_symlink: would create %s → %s", link.written, target);
  const dovrik_tools_place_t place(link.path);
  // The target is stored exactly as written, so a relative link stays relative. The joined path
  // serves only the listing and the preview.
  if (!place || symlink(target, place.path()) != 0)
    return call.answer(-1, "fs_symlink: %s: %s", link.written, strerror(errno));
  return call.answer(0, "fs_symlink: created %s → %s", link.written, target);
}

void dovrik_tool_symlink_preview(const call_t& call) {
  const target_t link(call.str("link_path"), target_t::entry);
  const std::string reached = reached_by_link(call.args);
  // Covers a missing target too, since reached_by_link hands back an empty target unchanged.
  if (!*link.written || reached.empty()) return;
  if (link.exists())
    return dovrik_tools_progress_printf(
        call.ctx, "fs_symlink: %s already exists — call will refuse", link.written);
  // Looks at the target only if the joined path is usable: the link's path must have resolved and
  // the result must fit the cap. access follows links, so a target that is itself a broken link is
  // called dangling as well.
  const char* note = !*link.path || reached.size() >= DOVRIK_PATH_CAP
                         ? " (target reachability unverified — path too long)"
                     : access(reached.c_str(), F_OK) != 0 ? " (dangling)"
                                                          : "";
  dovrik_tools_progress_printf(call.ctx, "fs_symlink: would create %s → %s%s", link.written,
                               call.str("target"), note);
}

// Each precheck wraps the same function as its handler, so a check added to a handler reaches the
// rehearsal too. Keys named in touches must match the schema, as with file_path for delete_file
// and path for mkdir. Defaults stated in the schemas are set separately by call.flag in the
// handlers, so change both together. The names passed to confirm must equal the names here for
// session rules to match the tool.
constexpr dovrik_tool_def_t tools[] = {
    {
        .name = "mkdir",
        .description = "Create a directory. With recursive=true (default) creates parent "
                       "directories and succeeds if the directory already exists.",
        .parameters_schema = R"json({"type":"object","properties":{
"path":{"type":"string","description":"Directory path to create"},
"recursive":{"type":"boolean","description":"Create parent directories (default true)"},
"dry_run":{"type":"boolean","description":"If true, report the planned mutation without touching the filesystem."}
},"required":["path"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_mkdir>,
        .state = FS_WRITE,
        .place = DOVRIK_PLACE_SPARE,
        .concurrency_safe = true,
        .risk_level = DOVRIK_RISK_WRITE,
        .precheck = dovrik_pack_handler<dovrik_pack_rehearse<dovrik_tool_mkdir>>,
        .preview = dovrik_pack_preview<dovrik_tool_mkdir_preview>,
        .permission_group = "edit",
        .touches = {.writes = "path"},
    },
    {
        .name = "delete_file",
        .description = "Delete a single regular file. Refuses directories (use bash for those).  "
                       "Anti-pattern: deleting a file before confirming it is no longer referenced "
                       "— run search_files / repository_map first when removing source files, "
                       "since stale references will surface as build failures in a later round.",
        .parameters_schema = R"json({"type":"object","properties":{
"file_path":{"type":"string","description":"File path to delete (regular files only).  Same key shape as read_file / write_file / edit_file (Contract A vocabulary)."},
"dry_run":{"type":"boolean","description":"If true, report the planned mutation without touching the filesystem."}
},"required":["file_path"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_delete_file>,
        .state = FS_WRITE,
        .is_destructive = true,
        .risk_level = DOVRIK_RISK_DESTRUCTIVE,
        .precheck = dovrik_pack_handler<dovrik_pack_rehearse<dovrik_tool_delete_file>>,
        .preview = dovrik_pack_preview<dovrik_tool_delete_file_preview>,
        .permission_group = "edit",
        .touches = {.removes = "file_path"},
    },
    {
        .name = "move_file",
        .description =
            "Rename or move a file/directory. Fails if destination exists unless overwrite=true. "
            "Cross-filesystem moves return EXDEV (use bash).  Anti-pattern: moving a source file "
            "without updating includes / imports / build manifests that reference the old path — "
            "pair every rename with the corresponding edit_file calls in the same round.",
        .parameters_schema = R"json({"type":"object","properties":{
"source":{"type":"string","description":"Source path (file or directory)"},
"destination":{"type":"string","description":"Destination path"},
"overwrite":{"type":"boolean","description":"Allow overwriting existing destination (default false)"},
"dry_run":{"type":"boolean","description":"If true, report the planned mutation without touching the filesystem."}
},"required":["source","destination"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_move_file>,
        .state = FS_WRITE,
        .is_destructive = true,
        .risk_level = DOVRIK_RISK_WRITE,
        .precheck = dovrik_pack_handler<dovrik_pack_rehearse<dovrik_tool_move_file>>,
        .preview = dovrik_pack_preview<dovrik_tool_move_file_preview>,
        .permission_group = "edit",
        .touches = {.replaces = "destination", .list = list_moved, .others = "source"},
    },
    {
        .name = "copy_file",
        .description = "Copy a regular file to a new path. Atomic via temp+rename within the "
                       "destination directory; preserves mode bits except setuid/setgid. Refuses "
                       "to overwrite unless overwrite=true. For directories use bash.",
        .parameters_schema = R"json({"type":"object","properties":{
"source":{"type":"string","description":"Source file path. Must be a regular file."},
"destination":{"type":"string","description":"Destination file path. Replaced atomically when overwrite=true; otherwise the call fails if it exists."},
"overwrite":{"type":"boolean","description":"Allow overwriting existing destination (default false)."},
"dry_run":{"type":"boolean","description":"If true, report the planned mutation without touching the filesystem."}
},"required":["source","destination"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_copy_file>,
        .state = FS_WRITE,
        .is_destructive = true,
        .risk_level = DOVRIK_RISK_WRITE,
        .precheck = dovrik_pack_handler<dovrik_pack_rehearse<dovrik_tool_copy_file>>,
        .preview = dovrik_pack_preview<dovrik_tool_copy_file_preview>,
        .permission_group = "edit",
        .touches = {.reads = "source", .replaces = "destination"},
    },
    {
        .name = "chmod",
        .description =
            "Change file permission bits (POSIX chmod).  Follows symlinks.  Accepts mode as an "
            "integer (interpreted as the literal bit pattern — 420 = 0644) or an OCTAL string "
            "\"644\".  Decimal strings are rejected to avoid the 644-vs-0644 trap; if you intend "
            "permissions you must use the octal-string form.  Supports dry_run.  Respects the "
            "write deny-list (e.g. won't chmod ~/.ssh files).  Windows: not supported (returns "
            "ENOSYS).  Anti-pattern: passing the decimal literal (e.g. mode=644) thinking it will "
            "become rw-r--r-- — that yields 0o1204.  Always use the octal string form \"0644\" / "
            "\"0755\" or compute the integer explicitly (0644 == 420).",
        .parameters_schema = R"json({"type":"object","properties":{
"path":{"type":"string","description":"File or directory whose mode bits to change. Follows symlinks (POSIX chmod semantics)."},
"mode":{"oneOf":[{"type":"integer","minimum":0,"maximum":4095},{"type":"string","description":"Octal mode like \"644\" or \"0755\". Decimal interpretation is rejected to avoid the 644 vs 0644 trap."}],"description":"12-bit POSIX permission mask (rwx for u/g/o + setuid/setgid/sticky).  Setuid/setgid bits are accepted but use them only when you understand the security implication."},
"dry_run":{"type":"boolean","description":"If true, report what would change without touching the filesystem."}
},"required":["path","mode"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_chmod>,
        .state = FS_WRITE,
        .place = DOVRIK_PLACE_SPARE,
        .is_destructive = true,
        .risk_level = DOVRIK_RISK_DESTRUCTIVE,
        .precheck = dovrik_pack_handler<dovrik_pack_rehearse<dovrik_tool_chmod>>,
        .preview = dovrik_pack_preview<dovrik_tool_chmod_preview>,
        .permission_group = "edit",
        .touches = {.writes = "path"},
    },
    {
        .name = "symlink",
        .description =
            "Create a symbolic link (POSIX symlink).  Dangling links are allowed.  BOTH target and "
            "link_path must clear the write deny-list — symlinks to denied locations would let "
            "later reads transparently follow into them.  Supports dry_run.  Windows: not "
            "supported (returns ENOSYS — Windows symlinks need developer mode or admin).  "
            "Anti-pattern: using a symlink to mirror a file outside the project root into the tree "
            "— later read_file/edit_file calls will transparently follow it and may unexpectedly "
            "mutate files outside the project.  Use copy_file when you want isolation.",
        .parameters_schema = R"json({"type":"object","properties":{
"target":{"type":"string","description":"Path the symlink will resolve to.  May be absolute or relative; may refer to a non-existent path (dangling link allowed by POSIX).  MUST pass the dovrik write deny-list — without that check an agent could craft a link to /etc/passwd or ~/.ssh that a later read would transparently follow."},
"link_path":{"type":"string","description":"Where to create the symlink.  Must not exist.  Subject to the write deny-list."},
"dry_run":{"type":"boolean","description":"If true, report what would be created without touching the filesystem."}
},"required":["target","link_path"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_symlink>,
        .state = FS_WRITE,
        .place = DOVRIK_PLACE_SPARE,
        .is_destructive = true,
        .risk_level = DOVRIK_RISK_DESTRUCTIVE,
        .precheck = dovrik_pack_handler<dovrik_pack_rehearse<dovrik_tool_symlink>>,
        .preview = dovrik_pack_preview<dovrik_tool_symlink_preview>,
        .permission_group = "edit",
        .touches = {.replaces = "link_path", .list = list_link_target},
    },
};

}  // namespace

// The only function here visible from outside, as the rest sits in the unnamed namespace. The
// count is taken from the array, so a new table entry is registered without further changes.
int dovrik_tools_register_fs_mutation() {
  return dovrik_tools_register_all(tools, std::size(tools));
}
