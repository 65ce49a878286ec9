// Tools that apply patches: apply_context_patch to several files, apply_unified_diff to one.
#include <algorithm>
#include <cerrno>
#include <map>
#include <string>
#include <vector>

#include "base/split.h"
#include "packs/files/edit_steps.h"
#include "packs/rehearsal.h"
#include "platform/linkless.h"
#include "text/context_patch.h"
#include "text/diff_hunk.h"
#include "text/patch.h"
#include "text/patch_header.h"
#include "tools/files/file_access.h"
#include "tools/files/staging.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_diag.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using call_t = dovrik_pack_call_t;
using op_t = dovrik_context_patch_op_t;

// A path of a patch in its two meanings; both are empty when it does not resolve.
struct location_t {
  std::string entry;  // what is made, moved or deleted, even if it is a link
  std::string file;   // what is read and updated

  // For a link named link that points to b, `entry` is the link's own path and `file` is b's. For
  // a plain file the two are the same.
  explicit location_t(const std::string& written) {
    char own[DOVRIK_PATH_CAP], real[DOVRIK_PATH_CAP];
    // Leaving both empty is the signal that check_policy turns into a refusal, so the constructor
    // needs no error of its own.
    if (dovrik_tools_path_normalize_entry(written.c_str(), own) != 0) return;
    entry = own;
    // A name may have an entry but no file to follow it to; the entry then stands for both.
    file = dovrik_tools_path_normalize(written.c_str(), real) == 0 ? real : own;
  }
};

// ---- apply_context_patch

bool moves(const op_t& op) {
  // Compares resolved entries, so moving 'a' to './a' is a plain update. A target that does not
  // resolve has an empty entry, which differs from a good source: it counts as a move and is
  // refused later by the policy check.
  return !op.move_path.empty() && location_t(op.move_path).entry != location_t(op.path).entry;
}

// Tells which paths the patch would touch from its text alone. It parses the patch itself because
// this runs apart from the tool, and it uses the same moves() as update(), so the two agree on
// what is a move.
void list_context_patch(const dovrik_json_t* args, dovrik_touches_t* out) {
  for (const op_t& op : dovrik_context_patch_parse(dovrik_pack_text(args, "patch")).ops) {
    if (op.kind != op_t::UPDATE) {
      out->add(op.kind == op_t::ADD ? DOVRIK_TOUCH_REPLACE : DOVRIK_TOUCH_REMOVE, op.path);
    } else if (moves(op)) {
      // A move touches two names: the old one is read and removed, the new one is filled.
      out->add(DOVRIK_TOUCH_READ, op.path);
      out->add(DOVRIK_TOUCH_REMOVE, op.path);
      out->add(DOVRIK_TOUCH_REPLACE, op.move_path);
    } else {
      out->add(DOVRIK_TOUCH_READ, op.path);
      out->add(DOVRIK_TOUCH_WRITE, op.path);
    }
  }
}

// The tree as the operations so far would leave it. Nothing is written before commit().
class tree_draft_t {
 public:
  explicit tree_draft_t(const call_t& call) : call_(call) {}

  std::string report;  // a line for each operation
  std::string unread;  // why the patch has to wait; from then on its hunks are not tried

  // Plays one operation on the draft. While it runs, `done_` is the operation's index from 0,
  // which change() stamps on the files; afterwards it is the number of operations tried, failed
  // ones included.
  int apply(const op_t& op) {
    const location_t at(op.path);
    const int rc = op.kind == op_t::ADD      ? add(op, at)
                   : op.kind == op_t::DELETE ? remove(op, at)
                                             : update(op, at);
    done_++;
    return rc;
  }

  // Turns the draft into staged writes and removals and then carries them out together. A path
  // changed by several operations is stored once, in its final state.
  int commit() {
    std::vector<const file_t*> order;
    // A path that neither exists in the draft nor was seen on disk was made and removed again by
    // the same patch, so there is nothing to do for it.
    for (const auto& named : files_)
      if (named.second.exists || named.second.staged.seen) order.push_back(&named.second);
    // A file that moves is written before it is removed.
    std::sort(order.begin(), order.end(), [](const file_t* a, const file_t* b) {
      // Both ends of a move carry the same operation number, and false sorts before true: for
      // operation 3 the new name is (3, false) and the old one (3, true). If the work stops
      // between them, the content still exists under both names instead of neither.
      return std::pair(a->op, !a->exists) < std::pair(b->op, !b->exists);
    });
    dovrik_tools_staging_t staging;
    const auto& failure = staging.failure();
    for (const file_t* file : order) {
      // A copy, because the fields below are filled in and then moved away while the draft stays
      // const.
      dovrik_tools_staged_t staged = file->staged;
      if (!file->exists) {
        staging.remove({staged.path, staged.seen});
        continue;
      }
      // New means that nothing was on disk under this name. A file deleted and added again in one
      // patch still has `seen`, so it is handled as a replacement.
      staged.is_new = !staged.seen;
      // Content without an origin comes from an add, so it gets a default mode: with a umask of
      // 022 that is 0644, with 077 it is 0600.
      if (staged.like.empty()) staged.mode = 0644 & ~dovrik_fileio_umask();
      // The parent folders have to be there before the file can be written: for /p/new/f the part
      // up to the last slash is /p/new/.
      if (staged.is_new)
        dovrik_linkless_mkdir(staged.path.substr(0, staged.path.rfind('/') + 1).c_str(), 0755,
                              true);
      if (!staging.write(std::move(staged), file->content))
        return call_.answer(-1, "%s: prepare failed: %s", failure.path, failure.reason);
    }
    const int rc = staging.commit(call_.arena, call_.ctx);
    if (rc == DOVRIK_FILE_CHANGED)
      return call_.answer(-1, "apply_patch: %s: %s; nothing written", failure.path, failure.reason);
    // The count is in operations, not files: the index of the failed file's operation equals the
    // number of operations before it. If the third of five fails, the answer says 2/5, even if an
    // earlier move took two steps.
    if (rc != 0)
      return call_.answer(-1, "%s: %s: %s (partial: %zu/%zu)", failure.path, failure.step,
                          failure.reason, order[failure.index]->op, done_);
    return call_.answer(0, "applied %zu file(s)%s", done_, lost_.c_str());
  }

 private:
  // The draft's state of one path. `exists` with `seen` is a replacement, `exists` alone a new
  // file, `seen` alone a removal, and neither means nothing to do.
  struct file_t {
    dovrik_tools_staged_t staged;  // `seen` is what is on disk, `like` where the content came from
    bool exists = false;
    std::string content;
    size_t op = 0;  // the last one that changed it
  };

  // An empty path is one that location_t could not resolve; the check is then skipped and the
  // first reason stands. The answer names the path as the patch wrote it.
  int check_policy(const char* role, const std::string& written, const std::string& path) const {
    const char* reason = "path does not resolve";
    if (!path.empty() && dovrik_tools_path_check_entry(path.c_str(), &reason) == 0) return 0;
    return call_.answer(DENY, "apply_patch: %s %s: %s", role, written.c_str(), reason);
  }

  // Makes the path's record if there is none and otherwise keeps it, so `seen` from an earlier
  // operation survives. The stamp becomes the latest operation, which moves the file to that place
  // in commit's order.
  file_t& change(const std::string& path) {
    file_t& file = files_[path];
    file.staged.path = path;
    file.op = done_;
    return file;
  }

  // Gives a name that is free to a content.
  int create(const char* verb, const std::string& written, const std::string& entry,
             std::string content, std::string like) {
    // The draft outranks the disk: a name that the patch has deleted is free, though lstat would
    // still find it. lstat does not follow links, so a link that leads nowhere still takes up its
    // name.
    const auto known = files_.find(entry);
    struct stat status;
    if (known != files_.end() ? known->second.exists : lstat(entry.c_str(), &status) == 0)
      return call_.answer(-1, "apply_patch: %s target exists: %s", verb, written.c_str());
    // errno is still that of the lstat above, which ran because the path was unknown. Just "no
    // such entry" means free; with any other error, such as a denied folder, nobody knows whether
    // the name is taken.
    if (known == files_.end() && errno != ENOENT)
      return call_.answer(-1, "apply_patch: %s: %s", written.c_str(), strerror(errno));
    // Catches a clash inside the patch that the disk can't show yet, such as adding both 'a' and
    // 'a/b': one of them would have to be a file and a folder at once. Both directions are tested
    // because either may come first.
    for (const auto& [other, file] : files_)
      if (file.exists &&
          (dovrik_tools_path_in_folder(entry, other) || dovrik_tools_path_in_folder(other, entry)))
        return call_.answer(-1, "apply_patch: %s and %s can't both be files", entry.c_str(),
                            other.c_str());
    file_t& file = change(entry);
    file.exists = true;
    file.content = std::move(content);
    file.staged.like = std::move(like);
    return 0;
  }

  // Marks a name as gone. A path the patch has not touched is judged by the disk, any other by the
  // draft, so deleting it twice fails the second time.
  int unlink(const std::string& written, const std::string& entry) {
    const auto known = files_.find(entry);
    const bool on_disk = known == files_.end();
    struct stat status;
    // For a path known to the draft no system call was made, so ENOENT supplies the reason.
    if (on_disk ? lstat(entry.c_str(), &status) != 0 : !known->second.exists)
      return call_.answer(-1, "apply_patch: delete target missing: %s (%s)", written.c_str(),
                          strerror(on_disk ? errno : ENOENT));
    if (on_disk && S_ISDIR(status.st_mode))
      return call_.answer(-1, "apply_patch: refusing to delete directory: %s", written.c_str());
    file_t& file = change(entry);
    file.exists = false;
    // `seen` is set on first contact with the disk. A file that the patch itself made has none,
    // and commit then leaves it out.
    if (on_disk) file.staged.seen = status;
    return 0;
  }

  void note(const char* kind, const std::string& what, size_t size) {
    report += std::string("  ") + kind + " " + what + "  (" + std::to_string(size) + " bytes)\n";
  }

  // The line is noted before create() can fail. That does no harm, since the report is shown only
  // when all operations have succeeded.
  int add(const op_t& op, const location_t& at) {
    if (const int rc = check_policy("target", op.path, at.entry)) return rc;
    note("ADD   ", op.path, op.content.size());
    return create("add", op.path, at.entry, op.content, "");
  }

  int remove(const op_t& op, const location_t& at) {
    if (const int rc = check_policy("target", op.path, at.entry)) return rc;
    report += "  DELETE " + op.path + "\n";
    // Taken now, while the file is still there; commit puts it at the end of its answer.
    lost_ += dovrik_edit_parting_text(call_, at.entry.c_str());
    return unlink(op.path, at.entry);
  }

  // Gives update() a copy of the file to work on, from the draft if the patch has touched it and
  // from the disk if not. The record in files_ stays as it was until the hunks have worked.
  int load(const op_t& op, const std::string& path, file_t* file) {
    const auto known = files_.find(path);
    if (known != files_.end()) {
      *file = known->second;
    } else {
      dovrik_buffer_t content;
      const char* reason;
      // emplace() makes the stat record that the loader fills, so `seen` is the state of the very
      // text that was read.
      file->exists = dovrik_tools_path_check_proc(path.c_str(), &reason) == 0 &&
                     dovrik_tools_load_file(path.c_str(), DOVRIK_EDIT_MAX_FILE, &content,
                                            &file->staged.seen.emplace()) == 0;
      file->content = content.view();
      file->staged.like = path;
      // Asked for files from the disk alone. Text that the patch itself put in the draft can't
      // have been read before.
      if (file->exists) dovrik_edit_list_unread(call_.ctx, path.c_str(), op.path, &unread);
    }
    return file->exists ? 0 : call_.answer(-1, "apply_patch: %s: cannot read", op.path.c_str());
  }

  // Applies the hunks in order, each to the text the last one left. A failure leaves the earlier
  // hunks in `text`, which is why the caller passes a copy.
  int apply_hunks(const op_t& op, std::string* text) const {
    for (size_t i = 0; i < op.hunks.size(); i++) {
      if (dovrik_tools_interrupted(call_.ctx)) return call_.answer(-1, "apply_patch: interrupted");
      // A hunk of nothing but line breaks has nothing to find or change. It still counts, so the
      // numbers in messages match the patch.
      if (op.hunks[i].find_first_not_of("\r\n") == std::string_view::npos) continue;
      std::string block;
      const int rc = dovrik_tools_context_patch_apply_hunk(text, op.hunks[i], &block);
      if (rc == 0) continue;
      const char* sentence = nullptr;
      (rc == DOVRIK_CONTEXT_HUNK_AMBIGUOUS ? diag_ambiguous : diag_not_found)(
          call_.ctx, call_.arena, ("hunk " + std::to_string(i + 1)).c_str(), "context",
          op.path.c_str(), block.data(), block.size(), text->data(), text->size(), &sentence);
      return call_.answer(-1, "%s%s", sentence,
                          rc == DOVRIK_CONTEXT_HUNK_CUT_LINE
                              ? ". Its first or last line is only a part of the file's: copy that "
                                "line whole"
                              : "");
    }
    return 0;
  }

  // Loads the text, applies the hunks and stores the result under the same name or, for a move,
  // under the new one. A move is an unlink and a create in the draft, so the rules of both hold
  // for it.
  int update(const op_t& op, const location_t& at) {
    // An earlier operation may have put a file in the place of a link.
    const std::string& path = files_.count(at.entry) ? at.entry : at.file;
    const bool moved = moves(op);
    // A plain update is judged by the file it writes, a move by the entry it takes away, which may
    // be a link.
    if (const int rc = check_policy("target", op.path, moved ? at.entry : path)) return rc;
    file_t file;
    if (const int rc = load(op, path, &file)) return rc;
    // Once a file is found unread the patch can't go through, but the operations are still walked
    // to find further unread files.
    if (const int rc = unread.empty() ? apply_hunks(op, &file.content) : 0) return rc;
    note("UPDATE", moved ? op.path + " -> " + op.move_path : op.path, file.content.size());
    if (!moved) {
      files_[path] = std::move(file);
      // Must follow the assignment, which replaces the whole record and with it the path and the
      // operation number.
      change(path);
      return 0;
    }
    const location_t to(op.move_path);
    if (const int rc = check_policy("move target", op.move_path, to.entry)) return rc;
    if (const int rc = unlink(op.path, at.entry)) return rc;
    // unlink() has just looked at the disk again. The state from the load is put back, so a change
    // made between reading and unlinking is still noticed at commit. If the path is a link, the
    // removed entry is the link itself and keeps its own state.
    if (path == at.entry) files_[path].staged.seen = file.staged.seen;
    // The content goes to the new name with its origin in `like`. Moving a link thus removes the
    // link, and the file it pointed to stays as it was.
    return create("move", op.move_path, to.entry, std::move(file.content), file.staged.like);
  }

  const call_t& call_;
  // Keyed by resolved path. A std::map keeps its elements in place, so commit can sort pointers to
  // them.
  std::map<std::string, file_t> files_;
  std::string lost_;
  size_t done_ = 0;
};

// Parses the whole patch, takes the hold, plays the operations on a draft and then commits it. A
// dry run takes the same way up to the commit.
int dovrik_tool_apply_context_patch(const call_t& call) {
  if (!*call.str("patch")) return call.missing("patch");
  const auto patch = dovrik_context_patch_parse(dovrik_pack_text(call.args, "patch"));
  if (!patch.error.empty())
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "apply_patch: %s", patch.error.c_str());
  std::vector<std::string> paths;
  // Both meanings of each path are held, since an operation may read through a link and replace
  // the link itself. Paths that don't resolve are left out here and refused when their operation
  // is applied.
  for (const op_t& op : patch.ops)
    for (const location_t& at : {location_t(op.path), location_t(op.move_path)})
      if (!at.entry.empty()) paths.insert(paths.end(), {at.entry, at.file});
  const dovrik_tools_files_hold_t hold(call.ctx, std::move(paths));
  if (!hold) return call.answer(-1, "apply_patch: failed to acquire lock");
  tree_draft_t tree(call);
  // A failure normally ends the call. Once a file is known to be unread the loop goes on, because
  // later failures may come from hunks that were not tried; the list of unread files is then the
  // answer.
  for (const op_t& op : patch.ops)
    if (const int rc = tree.apply(op); rc && tree.unread.empty()) return rc;
  if (!tree.unread.empty()) return call.answer(-1, "apply_patch: %s", tree.unread.c_str());
  if (!call.dry_run()) return tree.commit();
  return call.answer(0, "[dry_run] apply_patch: pass-1 validation succeeded\n%s",
                     tree.report.c_str());
}

// ---- apply_unified_diff

// What the lines before the first hunk say.
struct diff_header_t {
  enum { UPDATE, CREATE, DELETE } kind = UPDATE;
  std::string label, path;  // as it stands, and stripped; empty when there is none
  int strip, git_sections = 0;
  bool sets_mode = false;
  const char* unsupported = nullptr;

  // Reads lines up to the first "@@" and decides from them whether the file is updated, created or
  // deleted. If a label comes twice, the last one counts. A strip outside the range is pulled in:
  // -3 becomes 0 and 40 becomes 16.
  explicit diff_header_t(const dovrik_json_t* args)
      : strip(std::clamp(dovrik_tools_arg_int(args, "strip", 1), 0, 16)) {
    dovrik_patch_label_t before = {}, after = {};
    dovrik_patch_git_header_t git("");
    // Declared outside the loop because the first hunk's line is needed after it.
    std::string_view line;
    for (std::string_view rest = dovrik_tools_arg_str(args, "patch"); !rest.empty();) {
      line = dovrik_take_until(&rest, '\n');
      if (line.starts_with("@@")) break;
      if (line.starts_with("diff --git ")) git_sections++;
      if (line.starts_with("--- ")) before = dovrik_patch_read_label(line.substr(4));
      if (line.starts_with("+++ ")) after = dovrik_patch_read_label(line.substr(4));
      if (git_sections > 0 || line.starts_with("Binary files ")) git.take(line);
    }
    sets_mode = git.sets_mode;
    unsupported = git.unsupported;
    // Some diffs name the missing side with /dev/null, others give it the real name with a date at
    // the epoch. The date alone is not enough, as a real file can carry it, so the hunk must also
    // say that this side has no lines.
    if (before.name == "/dev/null" || (before.at_epoch && line.starts_with("@@ -0,0 "))) {
      kind = CREATE;
    } else if (after.name == "/dev/null" || (after.at_epoch && line.find(" +0,0 ") != line.npos)) {
      kind = DELETE;
    }
    // A deletion goes by the old name, because the new side may be /dev/null. The old name also
    // serves when there is no "+++" line.
    label = kind == DELETE || after.name.empty() ? before.name : after.name;
    if (label == "/dev/null") label.clear();
    // An absolute label is used as it stands. Otherwise, with a strip of 1, b/src/foo.c becomes
    // src/foo.c; if nothing is left, read_diff refuses the path.
    path = label.starts_with('/') ? label : dovrik_patch_strip_path(label.c_str(), strip);
  }
};

// Needs just the header, not the hunks. A creation has no old text, so no read is listed for it.
void list_unified_diff(const dovrik_json_t* args, dovrik_touches_t* out) {
  const diff_header_t header(args);
  if (header.kind != header.CREATE) out->add(DOVRIK_TOUCH_READ, header.path);
  out->add(header.kind == header.UPDATE   ? DOVRIK_TOUCH_WRITE
           : header.kind == header.CREATE ? DOVRIK_TOUCH_REPLACE
                                          : DOVRIK_TOUCH_REMOVE,
           header.path);
}

// Why the parser refuses a text.
const char* explain_fault(std::string_view patch) {
  int files = 0, sections = 0;
  for (bool follows = false; !patch.empty();) {
    const std::string_view line = dovrik_take_until(&patch, '\n');
    // A "+++ " line counts as a file only right after a "--- " line. Inside a hunk, a removed line
    // that starts with "-- " also looks like "--- ", so one of the two alone proves nothing.
    files += follows && line.starts_with("+++ ");
    sections += line.starts_with("diff --git ");
    follows = line.starts_with("--- ");
  }
  // The larger count decides: plain diffs have no "diff --git" lines, and git sections such as a
  // bare rename have no "---" and "+++" pair.
  return std::max(files, sections) > 1
             ? "it changes several files; send a diff for each, or use apply_context_patch"
             : "a hunk has no sound @@ line, its lines don't fit the counts there, or one begins "
               "with none of ' ', '-' and '+'";
}

int read_diff(const call_t& call, const diff_header_t& header, dovrik_arena_t* scratch,
              dovrik_diff_result_t* diff) {
  if (!*call.str("patch")) return call.missing("patch");
  int rc = dovrik_diff_parse_unified(call.str("patch"), scratch, diff);
  // The parser reads a C string and would stop at a NUL, dropping the rest unnoticed: a text of 5
  // bytes with a NUL as its third has a strlen of 2. Such a patch and one with several git
  // sections count as malformed even if the parser took them.
  if (header.git_sections > 1 ||
      dovrik_pack_text(call.args, "patch").size() != strlen(call.str("patch")))
    rc = DOVRIK_ERR_DIFF_MALFORMED;
  // Comes before the parse error, since a patch of an unsupported kind may have no proper hunks
  // and this reason says more.
  if (header.unsupported)
    return call.answer(-1, "unified diff is for a %s, which this tool can't apply",
                       header.unsupported);
  if (rc != 0)
    return call.answer(-1, "failed to parse unified diff (error %d): %s", rc,
                       explain_fault(dovrik_pack_text(call.args, "patch")));
  if (diff->hunk_count == 0) return call.answer(-1, "unified diff has no hunks");
  if (header.label.empty()) return call.answer(-1, "unified diff missing target path");
  if (header.path.empty())
    return call.answer(-1, "failed to apply strip=%d to path '%s'", header.strip,
                       header.label.c_str());
  return 0;
}

int store_diff_result(const call_t& call, const diff_header_t& header, dovrik_tools_staged_t file,
                      std::string_view content, int hunks) {
  // Copied because `file` is moved into staging below, while the success message still needs the
  // path.
  const std::string path = file.path;
  const bool deletes = header.kind == header.DELETE;
  dovrik_tools_staging_t staging;
  const auto& failure = staging.failure();
  if (deletes) {
    staging.remove(std::move(file));
  } else if (!staging.write(std::move(file), content)) {
    // The step tells whether the temporary file could not be made or could not be filled.
    return strcmp(failure.step, "mkstemp") == 0
               ? call.answer(-1, "failed to open '%s' for write: %s", failure.path, failure.reason)
               : call.answer(-1, "short write to '%s': %s", failure.path, failure.reason);
  }
  if (staging.commit(call.arena, call.ctx) != 0)
    return call.answer(-1, "failed to %s '%s': %s", deletes ? "delete" : "replace", failure.path,
                       failure.reason);
  return call.answer(0, "Patch applied successfully to '%s' (%s%d hunk(s)).%s", path.c_str(),
                     deletes ? "deleted, " : "", hunks,
                     header.sets_mode ? "  The mode line was not applied; use chmod." : "");
}

// Parses, resolves, checks, holds, loads, applies and then stores. The text is patched in memory,
// so a hunk that doesn't fit, or a dry run, leaves the file alone.
int dovrik_tool_apply_unified_diff(const call_t& call) {
  const diff_header_t header(call.args);
  // Holds the parsed diff and the patched text, so it has to live until the result is stored.
  const dovrik_arena_scope_t scratch;
  dovrik_diff_result_t diff;
  if (const int rc = read_diff(call, header, scratch, &diff)) return rc;
  const location_t at(header.path);
  if (at.entry.empty()) return call.answer(-1, "failed to resolve path '%s'", header.path.c_str());
  // An update goes through a link to the file behind it; a creation or deletion concerns the name
  // itself.
  dovrik_tools_staged_t file = {header.kind == header.UPDATE ? at.file : at.entry};
  const char *path = file.path.c_str(), *reason;
  // Both are judged because they can differ: the entry is what gets changed, and the file behind
  // it is what gets read.
  if (dovrik_tools_path_check_entry(path, &reason) != 0 ||
      dovrik_tools_path_check_proc(at.file.c_str(), &reason) != 0)
    return call.answer(DENY, "apply_unified_diff: %s: %s", path, reason);
  const dovrik_tools_files_hold_t hold(call.ctx, {at.entry, at.file});
  if (!hold) return call.answer(-1, "apply_unified_diff %s: failed to acquire lock", path);

  dovrik_buffer_t text;
  struct stat status;
  // Taken before the load and handed to staging as the state to expect. It stays empty if there is
  // nothing under the name, which is what a creation needs.
  if (lstat(path, &status) == 0) file.seen = status;
  file.is_new = header.kind == header.CREATE;
  if (file.is_new && file.seen)
    return call.answer(-1, "cannot create new file '%s': target exists", path);
  // With a umask of 022 this gives 0644. An update sets no mode here.
  if (file.is_new) file.mode = 0666 & ~dovrik_fileio_umask();
  if (!file.is_new && dovrik_tools_load_file(at.file.c_str(), DOVRIK_EDIT_MAX_FILE, &text, &status))
    return call.answer(-1, "failed to read '%s'", path);
  char* patched;
  size_t length;
  dovrik_diff_misfit_t misfit = {};
  // A new file has no text, and an empty view may have a null pointer, so the diff is then applied
  // to "" with length 0. Hunks and places in `misfit` count from 0, hence the + 1 in the messages.
  if (const int rc = dovrik_diff_apply(text.size() ? text.view().data() : "", text.size(), &diff,
                                       scratch, &patched, &length, &misfit))
    return rc == DOVRIK_ERR_DIFF_AMBIGUOUS
               ? call.answer(-1,
                             "hunk %d fits at line %d and at the end of the file (line %d); add "
                             "lines of context until it fits only once",
                             misfit.hunk + 1, misfit.places[0] + 1, misfit.places[1] + 1)
               : call.answer(-1, "hunk %d failed to apply (error %d: context mismatch)",
                             misfit.hunk + 1, rc);
  // Text left over means that the file holds lines the diff doesn't know of, and deleting it would
  // lose them.
  if (header.kind == header.DELETE && length > 0)
    return call.answer(-1, "delete patch for '%s' did not produce an empty file", path);
  if (call.dry_run())
    return call.answer(0, "[dry_run] Patch validates: 1 file(s), %d hunk(s).", diff.hunk_count);
  return store_diff_result(call, header, file, {patched, length}, diff.hunk_count);
}

// Shows the patch as it was sent, without parsing it, so even a patch that will fail can be seen.
void show_patch(const call_t& call) {
  dovrik_pack_show_head(call.ctx, call.str("patch"));
}

// The paths are inside the patch text, so both tools list what they touch through a function.
// Neither precheck adds tests of its own: the rehearsed tool does them all.
constexpr dovrik_tool_def_t tools[] = {
    {
        .name = "apply_context_patch",
        .description =
            "Apply a multi-file patch in *** Begin Patch / *** End Patch format (per-file atomic; "
            "prepares all temps in Phase 1, then renames in Phase 2).  Anti-pattern: applying a "
            "patch whose context lines were derived from a stale read_file — re-read each target "
            "file immediately before constructing the patch, or use dry_run=true first to surface "
            "context-mismatch errors without touching the filesystem.",
        .parameters_schema = R"json({"type":"object","properties":{
"patch":{"type":"string","description":"Context-based patch text (begins with '*** Begin Patch')","examples":[
"*** Begin Patch\n*** Update File: src/foo.c\n@@\n-old line\n+new line\n*** End Patch",
"*** Begin Patch\n*** Add File: notes/TODO.md\n+# todo\n+- write tests\n*** End Patch",
"*** Begin Patch\n*** Delete File: tmp/scratch.txt\n*** End Patch"]},
"dry_run":{"type":"boolean","description":"If true, validate the patch and report which ADD/UPDATE/DELETE operations would run, without touching any file."}
},"required":["patch"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_apply_context_patch>,
        .state = FS_WRITE,
        .is_destructive = true,
        .risk_level = DOVRIK_RISK_WRITE,
        .precheck = dovrik_pack_handler<dovrik_pack_rehearse<dovrik_tool_apply_context_patch>>,
        .preview = dovrik_pack_preview<show_patch>,
        .unstable_primary_arg = true,
        .permission_group = "edit",
        .touches = {.list = list_context_patch, .others = "patch"},
    },
    {
        .name = "apply_unified_diff",
        .description =
            "Apply a standard single-file unified-diff patch (output of `diff -u` or `git diff`)"
            " with dovrik's own implementation.  "
            "No external binary dependencies. For dovrik's V4A markup use apply_context_patch "
            "instead. Set dry_run=true to validate without writing.  Anti-pattern: hand-writing "
            "line numbers in the hunk headers — always generate the diff from a fresh `diff -u old "
            "new` (or `git diff`) so the numbers and context match the on-disk file.",
        .parameters_schema = R"json({"type":"object","properties":{
"patch":{"type":"string","description":"Unified-diff patch body (output of `diff -u` or `git diff`). Headers may include `--- a/file` and `+++ b/file`.","examples":[
"--- a/src/foo.c\n+++ b/src/foo.c\n@@ -1,3 +1,3 @@\n line1\n-old\n+new\n line3\n"]},
"strip":{"type":"integer","minimum":0,"maximum":16,"description":"Path strip level. 0 = literal paths; 1 strips the leading directory (typical for `git diff`). Default 1."},
"dry_run":{"type":"boolean","description":"If true, verify the patch applies cleanly without modifying any file. Default false."}
},"required":["patch"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_apply_unified_diff>,
        .state = FS_WRITE,
        .is_destructive = true,
        .risk_level = DOVRIK_RISK_WRITE,
        .precheck = dovrik_pack_handler<dovrik_pack_rehearse<dovrik_tool_apply_unified_diff>>,
        .preview = dovrik_pack_preview<show_patch>,
        .unstable_primary_arg = true,
        .permission_group = "edit",
        .touches = {.list = list_unified_diff, .others = "patch"},
    },
};

}  // namespace

// Hands over both definitions in one call and returns its result. The table is static, so it
// outlives the registration.
int dovrik_tools_register_patch() {
  return dovrik_tools_register_all(tools, std::size(tools));
}
