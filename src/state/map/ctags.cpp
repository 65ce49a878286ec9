/*
 * Runs ctags as a program of its own and turns its rows into tags, grouped by path. Both public
 * functions go through run(), which puts the program and its first option in front, limits the
 * time, and hands the output line by line to a callback with `user` as its state. The rows are
 * gathered in a local map that is moved to `out` after a clean exit, so a failed run leaves `out`
 * as it was.
 */
#include "state/map/ctags.h"

#include <algorithm>
#include <charconv>
#include <string_view>

#include "base/split.h"
#include "platform/program_run.h"
#include "tools/permission/tool_paths.h"

namespace {

using tags_t = std::map<std::string, std::vector<dovrik_tag_t>>;

constexpr int timeout_ms = 5000;

// Without this as its first argument ctags obeys the project's .ctags.d, which can make it write
// anywhere.
constexpr const char* no_option_files = "--options=NONE";

// Null for what is too small for a map: variables, fields, enumerators.
const char* kind_of(std::string_view kind, std::string_view path) {
  static constexpr struct {
    std::string_view theirs;
    const char* ours;
  } renamed[] = {{"func", "function"}, {"generator", "function"}, {"singletonMethod", "method"},
                 {"typedef", "type"},  {"alias", "type"},         {"talias", "type"},
                 {"typealias", "type"}};
  // ctags calls a method of a Python class a member, but uses the same word for a field in C and
  // C++; the suffix of the path tells them apart.
  if (kind == "member") return path.ends_with(".py") || path.ends_with(".pyi") ? "method" : nullptr;
  for (const auto& entry : renamed)
    if (kind == entry.theirs) return entry.ours;
  for (const char* same : {"function", "method", "class", "struct", "union", "enum", "interface",
                           "trait", "type", "macro", "module", "object"})
    if (kind == same) return same;
  return nullptr;
}

// NAME, ./PATH, LINE;" and KIND, with tabs between them.
int take_row(const char* text, size_t length, void* user) {
  std::string_view rest(text, length), fields[4];
  for (std::string_view& field : fields) field = dovrik_take_until(&rest, '\t');
  const char* kind = kind_of(fields[3], fields[1]);
  int line = 0;
  // Parsing stops at the semicolon, so `42;"` gives 42. A field that starts with no number leaves
  // `line` at 0, and the row is dropped below.
  std::from_chars(fields[2].data(), fields[2].data() + fields[2].size(), line);
  // Takes off what dovrik_ctags_run put in front, so that the keys equal the paths the caller
  // passed.
  if (fields[1].starts_with("./")) fields[1].remove_prefix(2);
  if (kind && line > 0 && fields[0].size() <= 200)
    (*static_cast<tags_t*>(user))[std::string(fields[1])].push_back(
        {std::string(fields[0]), kind, line});
  return 0;
}

bool run(std::vector<std::string> arguments, dovrik_proc_line_fn each_line, void* user) {
  arguments.insert(arguments.begin(), {dovrik_tools_outer_program("ctags"), no_option_files});
  return dovrik_program_run({.words = std::move(arguments),
                             .timeout_ms = timeout_ms,
                             .line_fn = each_line,
                             .user = user,
                             .drops_errors = true})
             .exit_code == 0;
}

}  // namespace

bool dovrik_ctags_available() {
  // A static local is initialised once, so a ctags installed later goes unseen until the next
  // start.
  static const bool available = [] {
    bool universal = false;
    const auto look = [](const char* text, size_t length, void* user) {
      *static_cast<bool*>(user) |= std::string_view(text, length).starts_with("Universal Ctags");
      return 0;
    };
    return run({"--version"}, look, &universal) && universal;
  }();
  return available;
}

bool dovrik_ctags_run(const std::vector<std::string>& paths, tags_t* out) {
  // take_row relies on these: tags go to standard output, with a line number in place of a search
  // pattern, and with the kind as a full word, which kind_of compares.
  std::vector<std::string> arguments = {"-f",
                                        "-",
                                        "--sort=no",
                                        "--excmd=number",
                                        "--fields=K",
                                        "--links=no",
                                        "--extras=-{anonymous}"};
  for (const std::string& path : paths) arguments.push_back("./" + path);  // never an option
  tags_t tags;
  if (!run(std::move(arguments), take_row, &tags)) return false;
  *out = std::move(tags);
  return true;
}
