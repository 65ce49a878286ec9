#include "packs/vcs/svn_run.h"

#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <iterator>
#include <set>

#include "base/arena.h"
#include "tools/permission/confinement.h"
#include "tools/permission/tool_paths.h"

namespace {

using words_t = dovrik_vcs_words_t;

// Where the last name of a path has its last "@": svn takes what follows for a revision.
size_t peg_of(const std::string& path) {
  const size_t at = path.rfind('@');
  return at != path.npos && path.find('/', at) >= path.find_last_not_of('/') ? at : path.npos;
}

// What svn changes when it looks at its targets or cleans up there: it keeps notes about a server's
// files in .svn, and mends what was cut short.
std::set<std::string> changed_places(const words_t& words) {
  const auto end = std::find(words.begin(), words.end(), "--");
  words_t targets = end == words.end() ? words_t{"."} : words_t(end + 1, words.end());
  for (const std::string& word : words)
    if (word.starts_with("--old=") || word.starts_with("--new=")) targets.push_back(word.substr(6));
  std::set<std::string> places;
  for (const std::string& target : targets) {
    char real[DOVRIK_PATH_CAP];
    struct stat status;
    if (dovrik_tools_path_normalize(target.substr(0, peg_of(target)).c_str(), real) != 0) continue;
    const std::string copy = dovrik_svn_copy_around(real), notes = copy + "/.svn";
    if (!copy.empty() && lstat(notes.c_str(), &status) == 0 && S_ISDIR(status.st_mode))
      places.insert(words[0] == "cleanup" ? copy : notes);
  }
  return places;
}

// In a crafted working copy svn changes other files, too: it sees the disk read-only, but for these
// places and one for large texts.
void keep_from_writing(words_t* words, const std::set<std::string>& places) {
  dovrik_tool_ctx_t usual = {};
  usual.sandbox = DOVRIK_SANDBOX_AUTO;
  if (!dovrik_sandbox_now(&usual).is_on) return;
  words_t view = {dovrik_tools_outer_program("bwrap"), "--ro-bind", "/", "/", "--dev", "/dev"};
  view.insert(view.end(), {"--ro-bind-try", "/dev/shm", "/dev/shm"});  // work may lie there
  for (const std::string& place : places) view.insert(view.end(), {"--bind", place, place});
  char scratch[DOVRIK_PATH_CAP];
  if (dovrik_tools_scratch_dir(scratch, sizeof scratch) == 0 &&
      dovrik_tools_path_normalize(scratch, scratch) == 0)
    view.insert(view.end(), {"--bind", scratch, scratch, "--setenv", "TMPDIR", scratch});
  view.push_back("--");
  words->insert(words->begin(), view.begin(), view.end());
}

bool may_ask_server(const words_t& words) {
  if (words[0] != "status") return words[0] != "cleanup";
  const auto end = std::find(words.begin(), words.end(), "--");
  return std::find(words.begin(), end, "--show-updates") != end;
}

// Is that what svn ended with? In the lines before, it may be a file's name.
bool lost_connection(const dovrik_vcs_output_t& output) {
  const std::string_view text = output.text;
  return output.code > 0 && text.substr(text.rfind("\nsvn: ") + 1).starts_with("svn: E210002:");
}

// Without a context the call may yet be refused, and svn changes nothing at all.
dovrik_vcs_output_t run_as_written(const dovrik_tool_ctx_t* ctx, words_t words, int timeout_ms) {
  constexpr const char* guarded[] = {"status", "diff", "log", "info", "cleanup"};
  const bool is_guarded = std::count(std::begin(guarded), std::end(guarded), words[0]) > 0;
  const bool may_repeat = ctx && may_ask_server(words);
  const std::set<std::string> changed = ctx ? changed_places(words) : std::set<std::string>();
  words.insert(words.begin(), {"svn", "--non-interactive", "--no-auth-cache"});
  dovrik_program_t program = dovrik_vcs_program(std::move(words), timeout_ms);
  const dovrik_arena_scope_t arena;
  if (const char* error =
          dovrik_confine(&program, ctx, arena, {.is_harmless = true, .logs_in = true}))
    return {-1, error};
  const words_t plain = program.words;
  if (!ctx || is_guarded) keep_from_writing(&program.words, changed);
  dovrik_vcs_output_t output = dovrik_vcs_run("svn", program, "--limit");
  // In that view ssh takes root's settings for a stranger's and ends, which svn calls a closed
  // connection. What was crafted has done its work by now, or was in svn's way.
  if (may_repeat && program.words != plain && lost_connection(output)) {
    program.words = plain;
    output = dovrik_vcs_run("svn", program, "--limit");
  }
  return output;
}

bool is_revision(const std::string& text) {
  static constexpr const char* names[] = {"HEAD", "BASE", "COMMITTED", "PREV"};
  const std::string number = text.substr(text.starts_with('r'));
  return (!number.empty() && number.find_first_not_of("0123456789") == number.npos) ||
         (text.starts_with('{') && text.ends_with('}')) ||
         std::any_of(std::begin(names), std::end(names),
                     [&](const char* name) { return strcasecmp(text.c_str(), name) == 0; });
}

// What svn must read to take the file of that name, where there is one, or where no revision can
// be meant. A versioned file may be missing on disk.
std::string target_of(const std::string& written) {
  const size_t at = peg_of(written);
  if (at == written.npos || dovrik_svn_is_url(written)) return written;
  struct stat status;
  if (lstat(written.c_str(), &status) == 0) return written + "@";
  const std::string revision = written.substr(at + 1);
  if (revision.empty()) return written;  // svn's own way to write it
  const bool is_file =
      !is_revision(revision) ||
      run_as_written(nullptr, {"info", "--", written + "@"}, dovrik_svn_local_ms).code == 0;
  return is_file ? written + "@" : written;
}

// Does svn take what follows an "@" for a revision there? Not where a file is yet to be, and in a
// diff only if the server is asked: otherwise, and behind --old, the whole word is the name.
bool takes_revision(const words_t& words, size_t target) {
  if (words[0] == "move") return target + 1 < words.size();
  if (words[0] != "diff") return true;
  bool asks_server = false;
  for (size_t i = 1; i < target && words[i] != "--"; i++) {
    if (words[i].starts_with("--old=") || words[i].starts_with("--new=")) return false;
    asks_server |= words[i] == "-c" ||
                   (words[i] == "--revision" && strcasecmp(words[i + 1].c_str(), "BASE") != 0);
  }
  return asks_server;
}

}  // namespace

bool dovrik_svn_is_url(const std::string& text) {
  const size_t end = text.find_first_of(":/");
  return text.starts_with("^/") ||
         (end != text.npos && end > 0 && text.compare(end, 3, "://") == 0);
}

std::string dovrik_svn_copy_around(std::string path) {
  while (!path.empty() && access((path + "/.svn/wc.db").c_str(), F_OK) != 0)
    path.resize(path.rfind('/'));
  return path;
}

dovrik_vcs_output_t dovrik_svn_run(const dovrik_tool_ctx_t* ctx, words_t words, int timeout_ms) {
  bool are_targets = false;
  for (size_t i = 0; i < words.size(); i++) {
    std::string& word = words[i];
    if (are_targets) {
      word = target_of(word);
      if (word.ends_with('@') && !takes_revision(words, i)) word.pop_back();
    } else if (word.starts_with("--old=") || word.starts_with("--new=")) {
      word = word.substr(0, 6) + target_of(word.substr(6));
    }
    are_targets |= word == "--";
  }
  return run_as_written(ctx, std::move(words), timeout_ms);
}

std::string dovrik_svn_file_of(const std::string& written) {
  const std::string target = target_of(written);
  return target.substr(0, peg_of(target));
}

std::string dovrik_svn_revision_of(const std::string& written) {
  const std::string target = target_of(written);
  const size_t at = peg_of(target);
  return at == target.npos ? "" : target.substr(at + 1);
}

std::string dovrik_svn_target_to_make(const std::string& written) {
  const size_t at = peg_of(written);
  return at == written.npos || at + 1 == written.size() ? written : written + "@";
}

std::string dovrik_svn_url_of(std::string file) {
  for (int level = 0; level < 16; level++, file += "/..") {
    std::string url =
        run_as_written(nullptr, {"info", "--show-item=url", "--", file + "@"}, dovrik_svn_local_ms)
            .text;
    url.resize(url.find_last_not_of("\r\n") + 1);
    if (dovrik_svn_is_url(url) || url.find(" W155010: ") == url.npos) return url;
  }
  return "";
}
