/*
 * Applies one parsed section of a patch at a time to the file it is meant for. The path runs from
 * apply, which checks the section, through find_target and read_file to patch_text, which computes
 * the result and then saves rejects, a backup and the new text, in that order. Helpers hand back
 * negative errno values; the methods turn these into a message and a status of 0, 1 or 2. The
 * backup set, the reject texts and the reject count last across sections, so one object has to
 * serve a whole patch, with summarise called at the end.
 */
#include "subcmd_gnu/text/patch_files.h"

#include <algorithm>
#include <climits>
#include <tuple>

#include "base/arena.h"
#include "base/path.h"
#include "platform/output_file.h"
#include "text/diff_format.h"
#include "text/patch_header.h"

namespace {

constexpr dovrik_command_t command = dovrik_patch_command;
constexpr size_t none = std::string::npos;

// A name from a patch must not steer the terminal.
std::string shown(const char* name) {
  return dovrik_patch_quote_name(name ? name : "?");
}

bool is_dash(const char* name) {
  return name && strcmp(name, "-") == 0;
}

// lstat doesn't follow links, so a dangling link counts as existing.
bool exists(const std::string& path) {
  struct stat info;
  return lstat(path.c_str(), &info) == 0;
}

// Those above the file.
size_t count_missing_folders(const std::string& path) {
  // Tests each prefix that ends before a slash: for a/b/c with only a present, a adds 0 and a/b
  // adds 1.
  size_t count = 0;
  for (size_t end = path.find('/'); end != none; end = path.find('/', end + 1))
    count += !exists(path.substr(0, end));
  return count;
}

// Why a name from a patch could reach outside the working folder; null when it can't.
const char* danger_of(const std::string& name) {
  if (name.starts_with('/')) return "is absolute";
  // The added slashes let one search find ".." at the start, in the middle or at the end, while a
  // name such as a..b passes.
  if (('/' + name + '/').find("/../") != none) return "holds \"..\"";
  for (size_t end = 0; end != none;) {
    // For a/b/f this tests a, then a/b. In the last round end is npos, so substr yields the whole
    // name and the file itself is tested too. A prefix that doesn't exist is no link and passes.
    end = name.find('/', end + 1);
    struct stat info;
    if (lstat(name.substr(0, end).c_str(), &info) == 0 && S_ISLNK(info.st_mode))
      return "leads through a symbolic link";
  }
  return nullptr;
}

// Results of single writes aren't looked at here; callers with an output file take theirs from
// commit().
void write_pieces(dovrik_fd_writer_t& writer, const dovrik_diff_pieces_t& pieces) {
  for (const std::string_view piece : pieces) writer.write(piece);
}

// A name without a folder part, or right below the root, needs nothing made. Callers read errno
// straight after a false, so no other call may come between.
bool make_folders_above(const std::string& path) {
  const size_t slash = path.rfind('/');
  return slash == none || slash == 0 ||
         dovrik_path_mkdir_p(path.substr(0, slash).c_str(), 0777) == 0;
}

// Replaces a file whole, and makes the folders above it. `model` is a file to inherit from.
int write_file(const std::string& path, const dovrik_diff_pieces_t& data,
               const char* model = nullptr) {
  struct stat info;
  // The model is looked up before anything is made, so an unreadable one leaves no new folders
  // behind.
  if (model && stat(model, &info) != 0) return -errno;
  if (!make_folders_above(path)) return -errno;
  dovrik_output_file_t successor;
  if (const int error = successor.replace(path)) return error;
  if (model) successor.keep_mode_and_owner(info, model);
  write_pieces(successor.out(), data);
  return successor.commit();
}

// The same for an output that the user has named, which may be a link or a device.
int write_named_file(const char* name, const dovrik_diff_pieces_t& data) {
  // access follows links, so folders are made only when nothing can be reached under the name.
  if (access(name, F_OK) != 0 && !make_folders_above(name)) return -errno;
  dovrik_output_file_t output;
  if (const int error = output.open(name)) return error;
  write_pieces(output.out(), data);
  return output.commit();
}

int read_file(const std::string& path, std::string* text) {
  dovrik_command_reader_t reader;
  // A target called - is a file in the working folder, hence the "./". O_NONBLOCK keeps the open
  // of a pipe without a writer from hanging, so that the type check below gets its turn.
  if (const int error = reader.open(path == "-" ? "./-" : path.c_str(), O_NONBLOCK)) return error;
  return S_ISREG(reader.info().st_mode) ? reader.read_all(text, INT_MAX) : -EINVAL;
}

// Puts both versions in place of the new one, told apart by preprocessor lines.
bool merge_with_ifdef(const dovrik_diff_lines_t& old_lines, dovrik_diff_pieces_t* result,
                      const char* macro, dovrik_arena_t* arena) {
  char* text;
  size_t len;
  dovrik_diff_lines_t new_lines;
  dovrik_diff_result_t changes;
  // The pieces have to become one text and then lines again, because the comparison with the old
  // lines works on split lines. This way the conditionals cover what really changed, hunks or not.
  if (dovrik_diff_join(*result, arena, &text, &len) ||
      dovrik_diff_split_text(text, len, arena, &new_lines) ||
      dovrik_diff_compute(&old_lines, &new_lines, arena, &changes))
    return false;
  // Without a change the result already is the right text.
  if (changes.no_change) return true;
  text = dovrik_diff_format_ifdef(&changes, &old_lines, macro, arena, &len);
  // A null text leaves the result as it was and comes back as false.
  if (text) *result = {{text, len}};
  return text;
}

}  // namespace

// Holds the options by reference, so they have to outlive this object.
dovrik_patch_files_t::dovrik_patch_files_t(const dovrik_patch_cli_opts_t& opts)
    : o_(opts), news_(is_dash(opts.output) ? standard_error_ : dovrik_command_stdout()) {}

// Empty after a message.
std::string dovrik_patch_files_t::find_target(const dovrik_patch_file_t& section) const {
  // A target that the user gave skips danger_of, which judges only names out of the patch.
  if (o_.target) return o_.target;
  const char* sides[] = {section.old_name, section.new_name};
  // A file is made under its new name, if nothing speaks for the other. -R takes a change out of
  // the file that got it, so the names count as they stood in the patch.
  if (section.is_new_file || (o_.reverse && !section.is_deleted_file))
    std::swap(sides[0], sides[1]);
  // Holds one or two candidates, the preferred side first. /dev/null and names with nothing left
  // after stripping drop out; with strip 1, a/f gives f.
  std::vector<std::string> names;
  for (const char* name : sides)
    if (name && strcmp(name, "/dev/null") != 0 && *dovrik_patch_strip_path(name, o_.strip))
      names.push_back(dovrik_patch_strip_path(name, o_.strip));
  if (names.empty()) {
    command.say("cannot determine target file name");
    return {};
  }
  // The smaller rank wins: 0 exists, 1 exists but is dangerous, 2 is absent, 3 is absent and
  // dangerous. Ties go to the shorter name among existing files and to fewer missing folders among
  // absent ones. As 1 beats 2, a dangerous existing file gets the section refused, not applied
  // under the other name.
  const auto rank = [](const std::string& name) {
    const int danger = danger_of(name) ? 1 : 0;
    return exists(name) ? std::tuple(danger, name.size())
                        : std::tuple(2 + danger, count_missing_folders(name));
  };
  // The second name must be strictly better, so a full tie keeps the preferred side. With f.orig
  // and f both there, lengths 6 and 1 decide for f.
  const std::string& best = rank(names.back()) < rank(names[0]) ? names.back() : names[0];
  const char* danger = danger_of(best);
  if (danger) command.say("refusing to patch %s: the name %s", shown(best.c_str()).c_str(), danger);
  return danger ? "" : best;
}

int dovrik_patch_files_t::apply(const dovrik_patch_file_t& section) {
  const char* title = o_.target ? o_.target : section.new_name;
  // A deletion usually has /dev/null as its new name, so the old one tells the user more.
  if (title && section.is_deleted_file && !o_.target && section.old_name) title = section.old_name;
  if (section.unsupported)
    return command.fail("%s: %s is not supported", shown(title).c_str(), section.unsupported);
  // Making, deleting or changing the mode of a file can do without hunks.
  if (!section.hunk_count && !section.is_new_file && !section.is_deleted_file && !section.sets_mode)
    return command.fail("%s: the patch has no hunks for it", shown(title).c_str());
  if (title && !o_.quiet) news_.format("patching file %s\n", shown(title).c_str());
  const std::string target = find_target(section);
  if (target.empty()) return command.trouble;
  // Set before patch_text and store, which take the quoted name from here. The pointer below holds
  // until the next section assigns name_.
  name_ = shown(target.c_str());
  const char* name = name_.c_str();
  if (section.sets_mode) command.say("warning: the mode of %s is not set", name);

  std::string text;
  const int error = read_file(target, &text);
  // An absent file is fine for a new one, or under force or batch; text then stays empty and
  // patching starts from no lines. Other errors end the section.
  if (error && !(error == -ENOENT && (section.is_new_file || o_.force || o_.batch)))
    return command.fail("can't find file to patch: %s: %s", name,
                        error == -EINVAL ? "Not a regular file" : strerror(-error));
  const dovrik_arena_scope_t arena;
  dovrik_diff_lines_t lines;
  if (dovrik_diff_split_text(text.data(), text.size(), arena, &lines) != 0)
    return command.fail("error applying to %s", name);
  // -f alone skips this check and -N brings it back even beside -f. The file isn't touched.
  if ((!o_.force || o_.forward) && !error &&
      dovrik_patch_looks_applied(lines, &section, o_.fuzz, o_.ignore_whitespace)) {
    news_.format("dovrik patch: reversed or already applied, skipping %s\n", name);
    return 1;
  }
  // Only text counts, so an existing empty file may be filled.
  if (section.is_new_file && !text.empty())
    return command.fail("refusing to create %s: it exists", name);
  if (section.is_new_file && o_.verbose) news_.format("dovrik patch: creating file %s\n", name);
  // Marks the file as done, so that a later section for it doesn't back up text that this run
  // made.
  if (error) backed_up_.insert(target);  // there was nothing to keep
  return patch_text(section, target, text, lines, !error);
}

int dovrik_patch_files_t::patch_text(const dovrik_patch_file_t& section, const std::string& target,
                                     const std::string& text, const dovrik_diff_lines_t& lines,
                                     bool exists) {
  const dovrik_arena_scope_t arena;
  const char* name = name_.c_str();
  dovrik_diff_pieces_t result;
  dovrik_diff_result_t rejects = {};
  int32_t conflicts = 0;
  const int rc = dovrik_patch_apply_to_lines(lines, &section, o_.fuzz, o_.ignore_whitespace,
                                             o_.merge, name, arena, &result, &rejects, &conflicts);
  // No match at all is a mismatch with status 1, though its code is negative; other negative codes
  // are trouble. The ifdef merge is left out in that case.
  const bool all_failed = rc == DOVRIK_ERR_DIFF_NO_MATCH;
  if ((rc < 0 && !all_failed) ||
      (rc >= 0 && o_.ifdef && !merge_with_ifdef(lines, &result, o_.ifdef, arena)))
    return command.fail("error applying to %s", name);
  if (all_failed) command.say("all hunks failed for %s", name);
  // Comes before the target is touched, so the rejects are kept even if the backup or the write
  // fails.
  if (rejects.hunk_count) save_rejects(section, target, rejects, arena);
  if (conflicts) news_.format("dovrik patch: %d conflict(s) in %s\n", conflicts, name);
  // A deletion that fits but leaves text: taking 1 and 2 from a file of 1, 2, 3 leaves 3, so the
  // file stays and the status is 1. With ifdef leftover text is expected.
  const bool survives = section.is_deleted_file && !result.empty() && rc == 0 && !o_.ifdef;
  if (survives) command.say("not removing %s: it holds more than the patch takes away", name);
  const bool mismatch = rc != 0 || conflicts || survives;

  if (o_.dry_run) {
    if (!o_.quiet) news_.format("dovrik patch: (dry-run) would patch %s\n", name);
  } else {
    // Has to come before store, which replaces or removes the file. no_backup_if_mismatch
    // overrules the mismatch rule but not a plain backup.
    if (exists && (o_.backup || (mismatch && o_.backup_if_mismatch && !o_.no_backup_if_mismatch)))
      if (const int error = back_up(target, text))
        return command.fail("backup failed for %s: %s", name, strerror(-error));
    const bool removes = result.empty() && exists && (section.is_deleted_file || o_.remove_empty);
    // Nothing to write: no hunk fitted, or the file to delete was never there and would now be
    // made empty. An output named with -o is written all the same.
    const bool stays = all_failed || (result.empty() && !exists && section.is_deleted_file);
    if ((o_.output || !stays) && store(target, result, removes) != 0) return command.trouble;
  }
  // With 3 hunks and 1 rejected this prints 2/3.
  if (rejects.hunk_count && !o_.quiet)
    news_.format("dovrik patch: %d/%d hunk(s) applied to %s\n",
                 section.hunk_count - rejects.hunk_count, section.hunk_count,
                 shown(section.new_name).c_str());
  return mismatch;
}

void dovrik_patch_files_t::save_rejects(const dovrik_patch_file_t& section,
                                        const std::string& target,
                                        const dovrik_diff_result_t& rejects,
                                        dovrik_arena_t* arena) {
  rejected_ += rejects.hunk_count;
  const std::string name = o_.reject_file ? o_.reject_file : target + ".rej";
  size_t len = 0;
  const char* text = dovrik_patch_format_rejects(&section, &rejects, arena, &len);
  // Both writers get the whole collected text each time, since a rewrite with the latest rejects
  // alone would lose those of earlier sections. With one reject file for all, all sections share
  // one entry.
  std::string& all = rejects_[name];  // a patch may come back to a file
  if (text) all.append(text, len);
  // A dry run or a reject file of - writes nothing. A failure here is reported but leaves the
  // status alone.
  if (!o_.dry_run && !is_dash(o_.reject_file) &&
      (!text ||
       (o_.reject_file ? write_named_file(o_.reject_file, {all}) : write_file(name, {all}))))
    command.say("cannot write reject file %s", shown(name.c_str()).c_str());
  news_.format("dovrik patch: %d hunk(s) rejected -> %s\n", rejects.hunk_count,
               shown(name.c_str()).c_str());
}

std::string dovrik_patch_files_t::backup_name(const std::string& target) const {
  // A prefix overrules the numbering style: old/ and .1 turn f into old/f.1.
  if (o_.backup_prefix) return o_.backup_prefix + target + (o_.backup_suffix ?: "");
  const std::string_view style = o_.version_control;
  const auto numbered = [&](int n) { return target + ".~" + std::to_string(n) + '~'; };
  bool numbers = style == "numbered" || style == "t";
  // One numbered backup is enough to go on numbering; otherwise the plain suffix is used.
  for (int n = 1; n <= 9999 && !numbers && (style == "existing" || style == "nil"); n++)
    numbers = exists(numbered(n));
  if (!numbers) return target + (o_.backup_suffix ?: ".orig");
  // Takes the first free number: with f.~1~ there, f.~2~.
  int n = 1;
  while (exists(numbered(n))) n++;
  return numbered(n);
}

// Only the text from before the first of a file's sections is worth keeping.
int dovrik_patch_files_t::back_up(const std::string& target, const std::string& text) {
  if (backed_up_.contains(target)) return 0;
  // The target serves as model, so the backup gets its mode and owner. A failed backup isn't
  // marked, and patch_text then stops before store.
  const int error = write_file(backup_name(target), {text}, target.c_str());
  if (!error) backed_up_.insert(target);
  return error;
}

// Picks the one place for the result: standard output, the -o file, or the target, which may be
// removed instead. After a removal under a name from the patch, emptied folders go too: for d/e/f
// first d/e, then d, up to the first that rmdir refuses.
int dovrik_patch_files_t::store(const std::string& target, const dovrik_diff_pieces_t& result,
                                bool removes) {
  const char* named = o_.output ? o_.output : o_.target;
  // With -o the target itself is left alone, even by a deletion.
  removes &= !o_.output;
  int error = 0;
  if (is_dash(o_.output))
    write_pieces(dovrik_command_stdout(), result);
  else if (removes)
    error = unlink(target.c_str()) == 0 ? 0 : -errno;
  else if (o_.output)
    error = write_named_file(o_.output, result);
  else if (char real[PATH_MAX]; named)  // an operand may be a link, and read-only like any input
    error = write_file(realpath(named, real) ? real : named, result);
  else
    error = write_file(target, result);
  if (error)
    return command.fail("cannot %s %s: %s", removes ? "remove" : "write",
                        named ? named : name_.c_str(), strerror(-error));
  // A patch has no other way to remove a folder.
  for (std::string folder = target; removes && !named && folder.find('/') != none;)
    if (rmdir(folder.erase(folder.rfind('/')).c_str()) != 0) break;
  if (o_.verbose)
    news_.format("dovrik patch: %s %s\n", removes ? "removed" : "patched", name_.c_str());
  return 0;
}

void dovrik_patch_files_t::summarise(int status) {
  if (rejected_ && !o_.quiet) news_.format("dovrik patch: %d reject(s)\n", rejected_);
  if (status == 0 && o_.verbose) news_.write("dovrik patch: all hunks applied successfully\n");
  // Messages may still sit in this object's own writer; standard output isn't flushed here.
  standard_error_.flush();
}
