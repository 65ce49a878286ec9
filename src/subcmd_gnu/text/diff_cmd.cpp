/*
 * Turns the words of a diff command line into options and two operands, then picks a file or a
 * directory comparison. The main function feeds each scanned item to take, which either fills the
 * shared call_t or returns an exit code that ends the command at once. Option words are also
 * gathered, quoted, for the heading that a recursive walk writes above each pair. After the scan
 * come the settings that depend on several options, then compare examines both paths and calls the
 * functions of diff_compare. Regexes compiled on the way belong to call_t, which frees them on
 * each way out.
 */
#include "subcmd_gnu/text/diff_cmd.h"

#include <climits>
#include <optional>

#include "base/arena.h"
#include "base/shell_word.h"
#include "subcmd_gnu/text/color_option.h"
#include "subcmd_gnu/text/diff_compare.h"
#include "subcmd_gnu/text/name_patterns.h"
#include "text/regex.h"

namespace {

constexpr dovrik_command_t command = dovrik_diff_command;

constexpr char usage[] = R"(Usage: %s diff [OPTIONS] FILE1 FILE2
Compare files line by line, or with -r two directories. "-" is standard input.

Output:
  -u, -U N, --unified[=N]        unified format, with N lines of context (3)
  -c, -C N, --context[=N]        context format
  -e, --ed                       an ed script
  -n, --rcs                      an RCS script
  -D, --ifdef NAME               both files merged with #ifdef NAME
      --GTYPE-group-format FMT   merged by formats; GTYPE is old, new, changed or unchanged
      --[LTYPE-]line-format FMT  LTYPE is old, new or unchanged
  -q, --brief                    only tell whether the files differ
  -s, --report-identical-files   also tell when they are the same
  -p, --show-c-function          show the function that each change is in; -c unless -u is given
  -F, --show-function-line RE    with -u or -c, show the last line above that matches RE (basic)
      --label LABEL              show LABEL for name and time; twice for both files
  -t, --expand-tabs              write tabs as spaces, but for -e, -n and merged files
      --tabsize N                the same, with a tab stop every N columns
      --color[=WHEN]             always, never or auto

Comparison:
  -i, --ignore-case
  -w, --ignore-all-space
  -b, --ignore-space-change
  -Z, --ignore-trailing-space
  -E, --ignore-tab-expansion
  -B, --ignore-blank-lines
  -I, --ignore-matching-lines RE ignore changes whose lines all match RE (extended)
      --strip-trailing-cr
  -a, --text                     treat all files as text
  -d, --minimal, --binary        accepted

Directories:
  -r, --recursive
  -N, --new-file                 treat absent files as empty
      --unidirectional-new-file  treat absent first files as empty
  -x, --exclude PATTERN          leave out the names that match
  -X, --exclude-from FILE        leave out the names that match a line of FILE

  -v, --version
      --help

Exit status: 0 the same, 1 different, 2 trouble.
)";

// Ids for options without a letter start at DOVRIK_OPTION_FIRST_ID. Keep first_format last: the
// table uses first_format to first_format + 7 for the format options, and an enumerator after it
// would share an id with one of them.
enum {
  help = DOVRIK_OPTION_FIRST_ID,
  strip_trailing_cr,
  color,
  label,
  tabsize,
  binary,
  unidirectional,
  first_format
};

constexpr auto flag = DOVRIK_OPTION_FLAG, required = DOVRIK_OPTION_REQUIRED,
               optional = DOVRIK_OPTION_OPTIONAL;

// Rows with an empty name exist as a letter alone. --context and --unified borrow the ids 'C' and
// 'U', so their optional number takes the same path as -C N and -U N. The order of the eight
// format rows is fixed by the offsets: --line-format has offset 4 and lands in group_formats[4],
// which format() passes on by position.
constexpr dovrik_option_t table[] = {
    {"text", 'a'},
    {"ignore-space-change", 'b'},
    {"", 'c'},
    {"minimal", 'd'},
    {"ed", 'e'},
    {"ignore-case", 'i'},
    {"rcs", 'n'},
    {"show-c-function", 'p'},
    {"brief", 'q'},
    {"recursive", 'r'},
    {"report-identical-files", 's'},
    {"expand-tabs", 't'},
    {"", 'u'},
    {"version", 'v'},
    {"ignore-all-space", 'w'},
    {"exclude", 'x', required},
    {"ignore-blank-lines", 'B'},
    {"", 'C', required},
    {"ifdef", 'D', required},
    {"ignore-tab-expansion", 'E'},
    {"show-function-line", 'F', required},
    {"ignore-matching-lines", 'I', required},
    {"new-file", 'N'},
    {"", 'U', required},
    {"exclude-from", 'X', required},
    {"ignore-trailing-space", 'Z'},
    {"context", 0, optional, 'C'},
    {"unified", 0, optional, 'U'},
    {"help", 0, flag, help},
    {"strip-trailing-cr", 0, flag, strip_trailing_cr},
    {"color", 0, optional, color},
    {"label", 0, required, label},
    {"tabsize", 0, required, tabsize},
    {"binary", 0, flag, binary},
    {"unidirectional-new-file", 0, flag, unidirectional},
    {"old-group-format", 0, required, first_format},
    {"new-group-format", 0, required, first_format + 1},
    {"changed-group-format", 0, required, first_format + 2},
    {"unchanged-group-format", 0, required, first_format + 3},
    {"line-format", 0, required, first_format + 4},
    {"old-line-format", 0, required, first_format + 5},
    {"new-line-format", 0, required, first_format + 6},
    {"unchanged-line-format", 0, required, first_format + 7},
};

// State of one run. It owns raw regex pointers, so a copy would free them twice; pass it by
// reference.
struct call_t {
  ~call_t() {
    for (dovrik_regex_t* regex : opts.ignored_lines) dovrik_regex_free(regex);
    dovrik_regex_free(opts.function_line);
  }

  dovrik_diff_cli_opts_t opts;
  dovrik_diff_cli_side_t sides[2];
  // Two separate counts, so labels and paths may be mixed in any order: the first label belongs to
  // the first path even when it comes after both paths.
  int operands = 0, labels = 0;
  // Without --color nothing is coloured; a bare --color means "auto".
  const char* color = "never";
};

using exit_t = std::optional<int>;  // set when the command ends here

// Words the refusal of an item that the scanner could not accept. A known gap, that is one of the
// listed letters or an unknown long name under 64 characters, is called unsupported; the rest gets
// the general message. The letter is nonzero where strchr is called, so it cannot match the end of
// the string.
exit_t reject(const dovrik_option_item_t& item) {
  const std::string spelling = item.spelling();
  if (item.id == DOVRIK_OPTION_MISSING_VALUE && !item.letter)
    return command.fail("%s needs an argument", item.word);
  if (item.id == DOVRIK_OPTION_UNKNOWN &&
      (item.letter ? strchr("hSTWy", item.letter) != nullptr : item.name.size() < 64))
    return command.fail("option '%s' not supported yet (see `dovrik diff --help`)",
                        spelling.c_str());
  return command.fail_on(item);
}

// Stores a number of at least min. Without a value the field stays as it is, so "-U5 -u" still
// shows 5 lines. The message cuts the spelling at '=': "--unified=x" is reported as an invalid
// --unified value 'x'.
exit_t set_number(const dovrik_option_item_t& item, int min, int* field) {
  int64_t number = *field;
  if (item.value && !dovrik_command_parse_number(item.value, min, INT_MAX, &number)) {
    const std::string spelling = item.spelling();
    return command.fail("invalid %s value '%s'", spelling.substr(0, spelling.find('=')).c_str(),
                        item.value);
  }
  *field = static_cast<int>(number);
  return {};
}

exit_t ignore_lines(const char* expression, dovrik_diff_cli_opts_t& opts) {
  const dovrik_arena_scope_t arena;
  dovrik_regex_t* regex;
  const char* why;
  if (dovrik_regex_compile(&regex, arena, expression, nullptr, &why) != 0)
    return command.fail("invalid -I regex '%s'%s%s", expression, why ? ": " : "", why ? why : "");
  // Each -I adds an expression; a line is ignorable when one of them matches. Ownership passes to
  // opts here, and ~call_t frees it.
  opts.ignored_lines.push_back(regex);
  return {};
}

exit_t find_functions(const char* expression, dovrik_diff_cli_opts_t& opts) {
  const char* why;
  // The last -F wins, so the regex of an earlier one is released first. If the new one fails to
  // compile, the field is null and the destructor does not free the old one again. The pointer in
  // layout is a borrowed copy for the formatters.
  dovrik_regex_free(opts.function_line);
  opts.function_line = dovrik_regex_compile_gnu(expression, {}, true, &why);
  if (!opts.function_line) return command.fail("invalid -F regex '%s': %s", expression, why);
  opts.layout.function_line = opts.function_line;
  return {};
}

// Applies one item. An empty result means go on; a value is the exit code of the whole command,
// also for --help and --version. Output formats overwrite one another, so the last one given
// counts.
exit_t take(const dovrik_option_item_t& item, call_t& call, const char* program) {
  dovrik_diff_cli_opts_t& o = call.opts;
  // clang-format off
  switch (item.id) {
    case 'a': o.text = true; break;
    case 'b': o.normalisation.ignore_space_change = true; break;
    case 'i': o.normalisation.ignore_case = true; break;
    case 'w': o.normalisation.ignore_all_space = true; break;
    case 'E': o.normalisation.ignore_tab_expansion = true; break;
    case 'Z': o.normalisation.ignore_trailing_space = true; break;
    case strip_trailing_cr: o.normalisation.strip_trailing_cr = true; break;
    case 'B': o.ignore_blank_lines = true; break;
    case 'I': return ignore_lines(item.value, o);
    case 'c': case 'C': o.format = o.context; return set_number(item, 0, &o.context_lines);
    case 'u': case 'U': o.format = o.unified; return set_number(item, 0, &o.context_lines);
    case 'e': o.format = o.ed; break;
    case 'n': o.format = o.rcs; break;
    case 'D': o.format = o.ifdef; o.ifdef_name = item.value; break;
    case 'p': o.layout.show_c_function = true; break;
    case 'F': return find_functions(item.value, o);
    // The width 8 is set just when there is none yet, so -t and --tabsize 4 give 4 in either
    // order. Zero stands for tabs left as they are, which is why --tabsize starts at 1.
    case 't': if (!o.layout.tab_width) o.layout.tab_width = 8; break;
    case tabsize: return set_number(item, 1, &o.layout.tab_width);
    case 'q': o.brief = true; break;
    case 's': o.report_identical = true; break;
    case color: call.color = item.value ? item.value : "auto"; break;
    case 'r': o.recursive = true; break;
    case 'N': o.absent_is_empty[0] = o.absent_is_empty[1] = true; break;
    case unidirectional: o.absent_is_empty[0] = true; break;
    case 'x': o.exclude_patterns.push_back(item.value); break;
    case 'd': case binary: break;
    case 'v': return command.version();
    case help: return command.help(usage, program);
    // clang-format on
    case 'X':
      // A failure comes back as a negative errno value, hence the minus sign for strerror.
      if (const int error = dovrik_name_patterns_read(item.value, &o.exclude_patterns))
        return command.fail("cannot open '%s': %s", item.value, strerror(-error));
      break;
    case label:
      if (call.labels == 2) return command.fail("extra --label option");
      call.sides[call.labels++].label = item.value;
      break;
    case DOVRIK_OPTION_OPERAND:
      if (call.operands == 2) return command.fail("extra operand '%s'", item.value);
      call.sides[call.operands++].path = item.value;
      break;
    default:
      // All letters and named ids of the table have a case above. What is left is either a
      // negative id from the scanner or one of the eight formats, so the index below stays within
      // 0 to 7. A new table row without a case would end up here as a format.
      if (item.id < 0) return reject(item);
      o.group_formats[item.id - first_format] = item.value;
      o.group_formats_set = true;
  }
  return {};
}

// A word as it would be typed.
std::string quoted(std::string_view word) {
  // An empty word needs quotes too, or it would vanish from the heading. For example -r stays
  // bare, while --exclude=n* is quoted because of the star.
  const bool is_plain =
      !word.empty() && word.find_first_of(" \t\n!\"$&'()*;<=>?[\\^`|") == word.npos;
  return is_plain ? std::string(word) : dovrik_shell_quote(word);
}

// Examines both operands before opening either. The structure is zeroed, so a failed stat, or "-",
// which is not looked up, leaves mode 0 and counts as no directory.
int compare(dovrik_diff_cli_side_t (&sides)[2], const dovrik_diff_cli_opts_t& opts) {
  bool is_folder[2] = {};
  int errors[2] = {};
  for (const int i : {0, 1}) {
    struct stat info = {};
    if (sides[i].path != "-" && stat(sides[i].path.c_str(), &info) != 0) errors[i] = errno;
    is_folder[i] = S_ISDIR(info.st_mode);
  }
  if (is_folder[0] && is_folder[1])
    return opts.recursive
               ? dovrik_diff_cli_compare_dirs(sides[0], sides[1], opts)
               : command.fail("%s: Is a directory (use -r to compare)", sides[0].path.c_str());
  // The flag serves as an index: it is 1 when the second operand is the directory and 0 when the
  // first is, so the message names the directory.
  if (is_folder[0] || is_folder[1]) return command.fail_on(sides[is_folder[1]].path, EISDIR);
  for (const int i : {0, 1}) {
    // A missing file passes as empty if the error is ENOENT, -N or --unidirectional-new-file
    // covers that side, and the other operand could be examined. Two missing files are thus an
    // error even with -N.
    sides[i].absent = errors[i] == ENOENT && opts.absent_is_empty[i] && !errors[1 - i];
    if (errors[i] && !sides[i].absent) return command.fail_on(sides[i].path, errors[i]);
  }
  return dovrik_diff_cli_compare_files(sides[0], sides[1], opts);
}

}  // namespace

std::span<const dovrik_option_t> dovrik_diff_cli_options() {
  return table;
}

// Scans all words first and counts the operands afterwards, so a bad option is reported before a
// missing file name.
int dovrik_cmd_diff_main(const dovrik_cli_options_t* options, int argc, char** argv, int index) {
  call_t call;
  dovrik_option_scan_t scan(table, argc, argv, index + 1);
  scan.ignore_surplus_values();
  // Index of the first word not yet dealt with. It moves up to the scanner's position after each
  // item, so a word is added once, "-x PATTERN" gives both of its words, and operands are passed
  // over.
  int seen = index + 1;
  for (dovrik_option_item_t item; scan.next(&item); seen = scan.next_index()) {
    if (const exit_t code = take(item, call, argv[0])) return *code;
    for (; item.option && seen < scan.next_index(); seen++)
      call.opts.command_line += ' ' + quoted(argv[seen]);
  }
  dovrik_diff_cli_opts_t& o = call.opts;
  // -p needs a format with room for function names, so plain output becomes context format. This
  // waits for the end of the scan because -u or a group format may follow -p.
  if (o.layout.show_c_function && o.format == o.normal && !o.group_formats_set)
    o.format = o.context;
  call.opts.color = dovrik_color_option(command, call.color, options);
  if (call.operands != 2) return command.fail("need two file operands (got %d)", call.operands);
  return command.finish(compare(call.sides, call.opts));
}

DOVRIK_SUBCMD(diff) = {.name = "diff", .help = usage, .main = dovrik_cmd_diff_main};
