// The tool that searches file contents. Plain searches go to ripgrep where it is installed.
#include "packs/files/search_pack.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "base/buffer.h"
#include "base/json.h"
#include "packs/pack_call.h"
#include "platform/program_run.h"
#include "text/regex.h"
#include "tools/files/file_search.h"
#include "tools/files/ignore_rules.h"
#include "tools/permission/git_places.h"
#include "tools/permission/tool_paths.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"
#include "tools/tool_results.h"

namespace {

// Larger requests are clamped to this and not refused: a call that asks for 50 lines of context
// gets 20.
constexpr int max_context = 20;

// One reading of the arguments, which both ripgrep and the built-in search work from, so that they
// follow the same settings. The pointers are borrowed: path is the buffer of run_search, while
// pattern and file_pattern point into the call's JSON. A request must not outlive either.
struct request_t {
  const char* path;
  const char* pattern;
  dovrik_line_search_opts_t how;
  dovrik_file_search_opts_t what;
};

// Numbers out of range are brought into range here instead of failing the call, so the code behind
// it needs no checks of its own.
request_t read_request(const dovrik_json_t* args, const char* path, const char* pattern) {
  auto flag = [&](const char* key, bool fallback) {
    return dovrik_json_bool(dovrik_json_object_get(args, key), fallback) != 0;
  };
  // Asks whether the key is there at all, since an explicit 0 must win over the fallback:
  // max_lines_context 3 with before_context 0 gives no lines before a match and 3 after it.
  auto context = [&](const char* key, int fallback) {
    const bool given = dovrik_json_object_get(args, key) != nullptr;
    return std::clamp(given ? dovrik_tools_arg_int(args, key, 0) : fallback, 0, max_context);
  };
  // When match_mode is present it decides alone. With match_mode "regex" and literal true the
  // pattern is a regular expression, as literal is read only in its absence.
  const auto* match_mode = dovrik_json_object_get(args, "match_mode");
  const char* files = dovrik_tools_arg_str(args, "file_pattern");
  const int both = context("max_lines_context", 0);
  // Below 1 the default of 500 takes its place, and above 5000 it is cut to 5000: 0 becomes 500,
  // 9000 becomes 5000.
  const int wanted = dovrik_tools_arg_int(args, "max_results", 500);
  // Read once for two places, because the compiled pattern and the walk over the files must agree
  // on it.
  const bool multiline = flag("multiline", false);
  return {
      .path = path,
      .pattern = pattern,
      .how = {.literal = match_mode ? strcmp(dovrik_json_str(match_mode, ""), "exact") == 0
                                    : flag("literal", false),
              .icase = !flag("case_sensitive", true),
              .multiline = multiline},
      .what = {.file_pattern = *files ? files : nullptr,
               .recursive = flag("recursive", true),
               .multiline = multiline,
               .before = context("before_context", both),
               .after = context("after_context", both),
               .mode = flag("count_only", false)           ? DOVRIK_SEARCH_COUNT
                       : flag("files_with_matches", false) ? DOVRIK_SEARCH_NAMES
                                                           : DOVRIK_SEARCH_LINES,
               .max_results = wanted < 1 ? 500 : std::min(wanted, 5000)},
  };
}

// Takes ripgrep's output line by line. A NUL byte ends the path, which is missing when only one
// file is searched.
class rg_output_t {
 public:
  // Keeps references to the request and the buffer, so both must live until the program has ended.
  rg_output_t(const request_t& request, const dovrik_tool_ctx_t* ctx, dovrik_buffer_t& out)
      : request_(request), ctx_(ctx), out_(out) {}

  // A plain function, as the runner takes a function pointer; user is the object that run_rg
  // passes along with it.
  static int on_line(const char* line, size_t length, void* user) {
    return static_cast<rg_output_t*>(user)->take({line, length});
  }

  // Counts matching lines that were let through. Context lines and separators do not count.
  int matches = 0;
  // Set when a match beyond max_results turns up, not when the limit is just reached.
  bool capped = false;

 private:
  // Non-zero when there are enough matches.
  int take(std::string_view line) {
    // With src/a.c, a NUL and "12:int x;" the path is src/a.c and the rest "12:int x;". A line
    // without NUL is all rest, as in the search of one file or for the "--" between groups of
    // context.
    const size_t nul = line.find('\0');
    const std::string_view path = nul == line.npos ? "" : line.substr(0, nul);
    const std::string_view rest = nul == line.npos ? line : line.substr(nul + 1);
    // This comes before the counting, so that matches in files that may not be shown use up none
    // of max_results.
    if (!path.empty() && !may_show(path)) return 0;
    // The character behind the line number tells the kind of line: "12:" is a match, "12-" is
    // context. The search gives npos for an empty rest or one of digits alone, which min turns
    // into the size, and the mark then stays NUL. So it does for "--", which has no digits.
    const size_t digits = std::min(rest.find_first_not_of("0123456789"), rest.size());
    const char mark = digits > 0 && digits < rest.size() ? rest[digits] : '\0';
    // With a limit of 500 it is the 501st match that stops the run. Exactly 500 matches thus end
    // as a complete search, and the context behind the last of them is still taken.
    if (mark == ':' && matches == request_.what.max_results) return capped = true;
    matches += mark == ':';
    if (!path.empty()) {
      out_.append(path);
      // Puts back a visible separator where the NUL was, of the same kind as the one behind the
      // number: src/a.c:12: for a match, src/a.c-11- for context.
      out_.append(mark == '-' ? '-' : ':');
    }
    dovrik_file_search_append_line(&out_, rest);
    out_.append('\n');
    return 0;
  }

  // Ripgrep writes the lines of one file together, so remembering the last path saves a check for
  // each further line. The first call does check, since path_ starts empty and take asks for no
  // empty path.
  bool may_show(std::string_view path) {
    if (path != path_) {
      path_ = path;
      shown_ = dovrik_file_search_may_show(path_.c_str(), request_.path, ctx_);
    }
    return shown_;
  }

  const request_t& request_;
  const dovrik_tool_ctx_t* ctx_;
  dovrik_buffer_t& out_;
  std::string path_;  // of the last line
  bool shown_ = false;
};

// A file pattern with "/" counts from the root of the search, for ripgrep from the working
// directory. It also takes an empty .git, as the sandbox leaves one here, for a repository, and
// finds nothing in a folder of which git ignores all.
bool rg_can_do(const request_t& request, bool is_folder) {
  // A value that begins with t, T or 1 turns ripgrep off; "0" or an empty one does not. The test
  // of *off is needed because strchr also finds the terminating NUL, and an empty value would
  // otherwise count as set.
  const char* off = getenv("DOVRIK_SEARCH_FILES_NO_RG");
  if (off && *off && strchr("tT1", *off)) return false;
  const auto& what = request.what;
  // Counts, bare names and unequal context stay with the built-in search, as run_rg passes no
  // options for them. The lookup of the program comes last and is skipped when an earlier
  // condition has already decided.
  return what.mode == DOVRIK_SEARCH_LINES && what.before == what.after &&
         !(what.file_pattern && strchr(what.file_pattern, '/')) &&
         (access(".git", F_OK) != 0 || dovrik_git_has_repository(".")) &&
         !(is_folder && dovrik_ignore_rules_t(request.path).begins_ignored()) &&
         !dovrik_tools_outer_program("rg").empty();
}

// To ripgrep a CR is part of the line, and "$" comes behind it. With --crlf it would find no CR,
// nor pass over one within a line: ".*$", which needs no help, then fails in logs with a progress
// bar.
bool ends_before_cr(std::string_view pattern) {
  // Covers both a real CR in the pattern and the two characters "\r" that stand for one.
  if (pattern.find('\r') != pattern.npos || pattern.find("\\r") != pattern.npos) return false;
  // One "$" that needs help is enough. "foo$" gives true and ".*$" false, but "\.*$" gives true
  // again, because there the star repeats a literal dot and cannot take in the CR. In "a$|.*$" the
  // first "$" decides.
  for (size_t at = 0; (at = pattern.find('$', at)) != pattern.npos; at++)
    if (const std::string_view before = pattern.substr(0, at);
        !before.ends_with(".*") || before.ends_with("\\.*"))
      return true;
  return false;
}

// Returns how the search ended, or -1 when ripgrep did not do it.
int run_rg(const request_t& request, const dovrik_tool_ctx_t* ctx, dovrik_buffer_t* out,
           int* matches) {
  // It reads ignore files whole, and in a tree from elsewhere one may be a link to /dev/zero.
  constexpr char within_a_gigabyte[] = "ulimit -c 0; ulimit -d 1048576; exec \"$0\" \"$@\"";
  // The user's own settings for it would change what is found and how it is written.
  std::vector<std::string> words = {
      "/bin/sh",     "-c",           within_a_gigabyte, dovrik_tools_outer_program("rg"),
      "--no-config", "--no-heading", "--line-number",   "--color=never",
      "--null"};
  if (!request.what.recursive) words.push_back("--max-depth=1");
  if (request.how.icase) words.push_back("-i");
  if (request.how.literal) words.push_back("-F");
  if (ends_before_cr(request.pattern)) words.push_back("--crlf");
  // The second option lets "." match a newline too, which -U alone does not.
  if (request.how.multiline) words.insert(words.end(), {"-U", "--multiline-dotall"});
  // One number serves for both sides, since rg_can_do lets only equal ones through.
  if (request.what.before > 0)
    words.insert(words.end(), {"-C", std::to_string(request.what.before)});
  if (request.what.file_pattern) words.insert(words.end(), {"-g", request.what.file_pattern});
  // Behind "--" a pattern such as "-x" is not taken for an option.
  words.insert(words.end(), {"--", request.pattern, request.path});
  rg_output_t output(request, ctx, *out);
  // To the shell the word behind the script is $0 and the others are $@, so it hands pattern and
  // path on without parsing them. Lines go through output into the caller's buffer while ripgrep
  // runs.
  const dovrik_program_result_t rg = dovrik_program_run({.words = std::move(words),
                                                         .line_fn = rg_output_t::on_line,
                                                         .user = &output,
                                                         .drops_errors = true});
  if (!rg.started) return -1;
  *matches = output.matches;
  // Both early ends are looked at before the exit code, which says nothing about the search when
  // the run was cut short.
  if (output.capped) return DOVRIK_SEARCH_CAPPED;
  if (rg.status == DOVRIK_PROC_INTERRUPTED) return DOVRIK_SEARCH_INTERRUPTED;
  // Ripgrep exits with 0 for matches, 1 for none and 2 for an error. An error, such as a pattern
  // its syntax does not know, gives -1 even if lines have come in, and the caller then searches
  // anew.
  return rg.exit_code == 0 || rg.exit_code == 1 ? DOVRIK_SEARCH_DONE : -1;
}

// Does it say "\|", as basic expressions do for "or"?
bool escapes_a_bar(std::string_view pattern) {
  // Steps over each backslash together with the character it escapes. "a\|b" gives true, while in
  // "a\\|b" the second backslash belongs to the first and the bar stands alone.
  for (size_t at = 0; (at = pattern.find('\\', at)) != pattern.npos; at += 2)
    if (pattern.substr(at + 1).starts_with('|')) return true;
  return false;
}

// Both ways of searching end here, so their results carry the same hints and markers.
int finish(const dovrik_pack_call_t& call, const request_t& request, dovrik_buffer_t& out, int end,
           int matches) {
  // Only a search that ran to its end proves that nothing matches. In a literal search the
  // backslash and the bar are meant as they stand, so the hint would mislead.
  if (end == DOVRIK_SEARCH_DONE && out.size() == 0 && !request.how.literal &&
      escapes_a_bar(request.pattern))
    return call.answer(0, "no matches (\\| is a plain bar here: write a|b for either)");
  const char* marker = nullptr;
  if (end == DOVRIK_SEARCH_CAPPED)
    marker = dovrik_tools_truncation_marker(
        call.arena, "results", size_t(request.what.max_results), 0,
        "raise max_results or narrow the file/pattern to see more matches");
  if (end == DOVRIK_SEARCH_INTERRUPTED)
    marker = dovrik_tools_truncation_marker(call.arena, "output", size_t(matches), 0,
                                            "interrupted by user before completion");
  if (marker) {
    out.append(marker);
    out.append('\n');
  }
  // Nothing is cut here; the advice just goes behind the last line.
  if (out.size() > DOVRIK_TOOL_RESULT_MAX)
    out.append("[too long for one result: narrow the path, file_pattern or pattern]\n");
  *call.out_text = out.copy_to(call.arena);
  return *call.out_text ? 0 : call.answer(-1, "out of memory");
}

// Tries ripgrep first and falls back to the built-in search, which also words the errors: a
// pattern that ripgrep rejects comes to search.open and gets its message there.
int run_search(const dovrik_pack_call_t& call) {
  const char* pattern = call.str("pattern");
  // With no path either, resolve reports that one, so a call that lacks both hears of path first.
  if (*call.str("path") && !*pattern) return call.missing("pattern");
  char path[DOVRIK_PATH_CAP];
  // Must come before the file system is touched, as it decides whether the path may be read.
  if (const int rc = call.resolve("search_files", "path", dovrik_tools_path_check_proc, path))
    return rc;
  // Zeroed because a failed stat is passed over here and reported further down; S_ISDIR then sees
  // 0 and says no. Pipes and devices are refused at once, for reading one could block or go on
  // without end.
  struct stat status = {};
  if (stat(path, &status) == 0 && !S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode))
    return call.answer(-1, "%s: not a regular file", path);
  const request_t request = read_request(call.args, path, pattern);
  int matches = 0;
  if (rg_can_do(request, S_ISDIR(status.st_mode))) {
    // A buffer of its own, so that what a failed ripgrep has written is dropped with this block
    // and not mixed into the second search.
    dovrik_buffer_t out;
    const int end = run_rg(request, call.ctx, &out, &matches);
    if (end >= 0) return finish(call, request, out, end, matches);
  }

  dovrik_line_search_t search;
  const char* message = nullptr;
  if (search.open(pattern, request.how, call.arena, &message) != 0)
    return call.answer(-1, "invalid pattern: %s (for a plain text use match_mode=exact)",
                       message ? message : "compile failed");
  // Unreadable files are skipped, but what the call names itself must not look free of matches.
  if (stat(path, &status) != 0 || access(path, S_ISDIR(status.st_mode) ? R_OK | X_OK : R_OK) != 0)
    return call.answer(-1, "%s: %s", path, strerror(errno));
  dovrik_buffer_t out;
  const int end = dovrik_file_search_run(path, request.what, &search, call.ctx, &out, &matches);
  return finish(call, request, out, end, matches);
}

// These two kinds of pattern can take very long, so they run in a child with a time limit. The
// others are spared the extra process.
int dovrik_tool_search_files(const dovrik_pack_call_t& call) {
  return dovrik_regex_refers_back(call.str("pattern")) || call.flag("multiline")
             ? dovrik_pack_run_apart(call, "search_files", run_search)
             : run_search(call);
}

}  // namespace

// The defaults told in the schema, such as 500 for max_results, are set in read_request, so a
// change must be made in both. finish leaves the text empty when nothing matched and it has no
// hint to give; empty_result holds the words for that case.
constinit const dovrik_tool_def_t dovrik_tool_search_files_def = {
    .name = "search_files",
    .description =
        "Search files for lines matching a POSIX extended regular expression.  Related: glob (path "
        "patterns only){repository_map:, repository_map (symbol ranking)}{regex_test:, regex_test "
        "(pattern dry-run on inline text)}.",
    .parameters_schema = R"json({"type":"object","properties":{
"path":{"type":"string","description":"Directory or file path to search","examples":["src","include","/abs/path/to/dir"]},
"pattern":{"type":"string","description":"POSIX extended regular expression","examples":["dovrik_tools_dispatch","^static const dovrik_tool_def_t","TODO|FIXME"]},
"file_pattern":{"type":"string","description":"Glob pattern for files. Without '/' matches basename only (e.g. '*.ts'). With '/' matches path relative to search root using DOVRIK_FNM_PATHNAME (e.g. 'src/*.ts' matches .ts files directly inside src/, 'src/**/*.ts' those below too). Default: all files","examples":["*.c","src/*.h","tests/test_*.c"]},
"recursive":{"type":"boolean","description":"Search recursively (default true)"},
"case_sensitive":{"type":"boolean","description":"Case sensitive match (default true)"},
"match_mode":{"type":"string","enum":["exact","regex"],"default":"regex","description":"Match strategy: exact (literal string, regex metacharacters escaped) or regex (POSIX ERE, default). Consistent with edit_file/multi_edit. The literal boolean (deprecated: literal=true = match_mode=exact) is still supported."},
"literal":{"type":"boolean","description":"(Deprecated: use match_mode=exact) Treat pattern as a literal string instead of a POSIX ERE (default false). When true, regex metacharacters are escaped before matching."},
"multiline":{"type":"boolean","description":"Allow the pattern to match across line boundaries (default false). Default per-line mode keeps `.` and `[^...]` from matching newlines and treats `^`/`$` as line anchors. Multiline mode loads the whole file and runs the regex against the full content; matches that span N lines are reported with the first line in scrollback format plus a `+N` indicator."},
"max_results":{"type":"number","description":"Maximum number of matching lines to return (default 500). In count_only mode caps the global match count; in files_with_matches mode caps the number of matched files reported."},
"max_lines_context":{"type":"number","description":"Symmetric context: lines of context before AND after each match (default 0). For asymmetric context use before_context / after_context which take precedence when either is set."},
"before_context":{"type":"number","description":"Lines of context BEFORE each match (grep -B). Overrides max_lines_context for the 'before' side when set. Default: max_lines_context value, then 0."},
"after_context":{"type":"number","description":"Lines of context AFTER each match (grep -A). Overrides max_lines_context for the 'after' side when set. Default: max_lines_context value, then 0."},
"count_only":{"type":"boolean","description":"If true, emit one 'path:count' line per matched file instead of the matches themselves (grep -c equivalent). Files with zero matches are omitted. Context options are ignored."},
"files_with_matches":{"type":"boolean","description":"If true, emit only the path of each matched file (grep -l equivalent). Mutually exclusive with count_only — count_only wins if both are set."}
},"required":["path","pattern"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_search_files>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_ESSENTIAL,
    .brief = {"Find the lines in a file, or in all files below a folder, that match a POSIX "
              "extended regular expression; with match_mode exact, a plain text. file_pattern, "
              "such as *.c, selects files. files_with_matches gives only their names.",
              "path pattern match_mode file_pattern files_with_matches max_lines_context"},
    .concurrency_safe = true,
    .is_read_only = true,
    .check_permission = dovrik_tool_read_check,
    .permission_group = "read",
    .touches = {.reads = "path=."},
    .empty_result = "no matches (hidden and ignored files are searched only where path names them)",
};
