// The grep command: its options and patterns.
#include <algorithm>
#include <optional>
#include <utility>

#include "base/version.h"
#include "subcmd_gnu/text/color_option.h"
#include "subcmd_gnu/text/grep_search.h"
#include "subcmd_gnu/text/name_patterns.h"

namespace {

constexpr dovrik_command_t command = dovrik_grep_command;

constexpr char usage[] = R"(Usage: %s grep [OPTIONS] PATTERN [FILE...]
Print the lines that match. Without FILE read standard input, or with -r the working directory.

Patterns:
  -G, --basic-regexp, -E, --extended-regexp, -F, --fixed-strings
  -e, --regexp PATTERN           may be repeated
  -f, --file FILE                one pattern a line
  -i, --ignore-case, --no-ignore-case
  -w, --word-regexp, -x, --line-regexp
  -v, --invert-match             select the other lines
  -m, --max-count N              stop after N selected lines of a file
  -z, --null-data                lines end with NUL

Output:
  -c, --count, -l, --files-with-matches, -L, --files-without-match
  -q, --quiet, --silent          only the exit status
  -o, --only-matching
  -n, --line-number, -b, --byte-offset
  -H, --with-filename, -h, --no-filename
      --label NAME               for standard input
  -Z, --null                     NUL behind file names
  -T, --initial-tab
  -A, --after-context N, -B, --before-context N, -C, --context N, -N
      --group-separator TEXT, --no-group-separator
      --color[=WHEN]             always, never or auto
      --line-buffered
  -s, --no-messages              keep quiet about unreadable files

Files:
  -r, --recursive, -R, --dereference-recursive
      --include GLOB, --exclude GLOB, --exclude-from FILE, --exclude-dir GLOB
  -d, --directories ACTION       read, skip or recurse
  -D, --devices ACTION           read or skip
      --binary-files TYPE        binary, text (-a, --text) or without-match (-I)

  -V, --version
      --help

Exit status: 0 a line was selected, 1 none, 2 trouble.
)";

// Ids for options without a letter, or whose letter means something else.
enum {
  help = DOVRIK_OPTION_FIRST_ID,
  version,
  // Shared by all ten digits; the item's letter tells which one it was.
  digit,
  no_ignore_case,
  binary_files,
  line_buffered,
  group_separator,
  color,
  label,
  include,
  exclude,
  exclude_dir,
  exclude_from
};

constexpr auto flag = DOVRIK_OPTION_FLAG, required = DOVRIK_OPTION_REQUIRED;

// clang-format off
constexpr dovrik_option_t table[] = {
    {"basic-regexp", 'G'}, {"extended-regexp", 'E'}, {"fixed-strings", 'F'}, {"perl-regexp", 'P'},
    {"regexp", 'e', required}, {"file", 'f', required},
    {"ignore-case", 'i'}, {"icase", 0, flag, 'i'}, {"no-ignore-case", 0, flag, no_ignore_case},
    {"word-regexp", 'w'}, {"line-regexp", 'x'}, {"invert-match", 'v'},
    {"max-count", 'm', required}, {"null-data", 'z'},

    {"count", 'c'}, {"files-with-matches", 'l'}, {"files-without-match", 'L'}, {"quiet", 'q'},
    {"only-matching", 'o'}, {"line-number", 'n'}, {"byte-offset", 'b'},
    {"with-filename", 'H'}, {"no-filename", 'h'}, {"label", 0, required, label},
    {"null", 'Z'}, {"initial-tab", 'T'}, {"no-messages", 's'}, {"silent", 0, flag, 'q'},
    {"after-context", 'A', required}, {"before-context", 'B', required}, {"context", 'C', required},
    {"group-separator", 0, required, group_separator},
    {"no-group-separator", 0, flag, group_separator},
    {"color", 0, DOVRIK_OPTION_OPTIONAL, color}, {"colour", 0, DOVRIK_OPTION_OPTIONAL, color},
    {"line-buffered", 0, flag, line_buffered},

    {"recursive", 'r'}, {"dereference-recursive", 'R'},
    {"include", 0, required, include}, {"exclude", 0, required, exclude},
    {"exclude-from", 0, required, exclude_from}, {"exclude-dir", 0, required, exclude_dir},
    {"directories", 'd', required}, {"devices", 'D', required},
    {"binary-files", 0, required, binary_files}, {"text", 'a'}, {"", 'I'},

    {"", 'V'}, {"version", 0, flag, version}, {"help", 0, flag, help}, {"h", 0, flag, help},
    {"", '0', flag, digit}, {"", '1', flag, digit}, {"", '2', flag, digit}, {"", '3', flag, digit},
    {"", '4', flag, digit}, {"", '5', flag, digit}, {"", '6', flag, digit}, {"", '7', flag, digit},
    {"", '8', flag, digit}, {"", '9', flag, digit},
};
// clang-format on

// The table, and each letter as a name too: "--i".
std::vector<dovrik_option_t> table_with_aliases() {
  // The added names point at letters in the static table, not in this vector, whose rows move as
  // it grows. Digits get no long form, so "--5" is not among the rows.
  std::vector<dovrik_option_t> rows(std::begin(table), std::end(table));
  for (const dovrik_option_t& row : table)
    if (row.letter && row.id != digit) rows.push_back({{&row.letter, 1}, 0, row.value, row.id});
  return rows;
}

using exit_t = std::optional<int>;  // set when the command ends here

// Gathers what the command line says. `take` is called for each item in order, then `settle` once,
// after the pattern has been removed from the operands.
struct call_t {
  exit_t take(const dovrik_option_item_t& item, const char* program);
  exit_t take_file_option(const dovrik_option_item_t& item);
  void settle(const dovrik_cli_options_t* options);

  // Splits at newlines, so one argument can hold several patterns. The bound includes the end of
  // the text: "" gives one empty pattern, and "a\n" gives "a" and an empty one.
  void add_patterns(std::string_view text) {
    for (size_t at = 0; at <= text.size(); at += patterns.back().size() + 1)
      patterns.emplace_back(text.substr(at, text.find('\n', at) - at));
    has_patterns = true;
  }

  // Reports trouble, or with -s returns the same status in silence. As options are taken in order,
  // -s only silences errors in what stands after it.
  template <class... Arguments>
  int refuse(const char* format, Arguments... arguments) const {
    return o.no_messages ? command.trouble : command.fail(format, arguments...);
  }

  // Returns nothing on success. Otherwise it names the option without its value, so "--context=x"
  // is reported as "--context", and --max-count is reported as -m.
  exit_t parse_count(const dovrik_option_item_t& item, int64_t* count) const {
    if (dovrik_command_parse_number(item.value, 0, INT64_MAX, count)) return {};
    const std::string name = item.id == 'm' ? "-m" : item.spelling();
    const std::string option = name.substr(0, name.find('='));
    return *item.value ? refuse("invalid count '%s' for %s", item.value, option.c_str())
                       : refuse("%s requires a numeric argument", option.c_str());
  }

  dovrik_grep_opts_t o;
  dovrik_line_matcher_opts_t matching = {.lenient = true};
  std::vector<std::string> patterns;
  bool has_patterns = false;
  // The first is the pattern if neither -e nor -f gave one. After `settle` a null stands for the
  // working directory.
  std::vector<const char*> operands;
  const char* when = "auto";
  // From -C or -N, the later one winning; -1 if neither was given.
  int64_t context = -1;
  // 0 means none, as word 0 is never an option.
  int digit_word = 0;  // the word in which the item before was a digit
};

int report_missing(const dovrik_option_item_t& item) {
  const int id = item.option->id;
  // These options are named by their letter even if written out, so "--max-count" is reported as
  // "-m". The test against 128 has to come first: strchr narrows its argument to a char, and a
  // large id could turn into one of the letters.
  const std::string name = !item.letter && id < 128 && strchr("ABCfm", id)
                               ? std::string{'-', char(id)}
                               : item.spelling();
  const bool wants_pattern = id == 'e' || id == include || id == exclude || id == exclude_dir;
  // Only the long --file is told to want a file; a bare -f is told to want an argument.
  const bool wants_file = id == exclude_from || (id == 'f' && !item.letter);
  return command.fail("%s requires %s", name.c_str(),
                      wants_pattern ? "a pattern"
                      : wants_file  ? "a file"
                                    : "an argument");
}

exit_t call_t::take(const dovrik_option_item_t& item, const char* program) {
  // Settles which kind of report wins. -q can't be undone, -l and -L replace each other and -c,
  // and -c counts only if nothing was chosen before. So both "-c -l" and "-l -c" list files.
  const auto report = [&](dovrik_grep_opts_t::report_t wish) {
    if (o.report != o.quiet && (wish != o.count || o.report == o.lines)) o.report = wish;
  };
  // Tells whether this digit continues a number. It runs for every item, so that anything between
  // two digits resets the word: "-12" is 12, while "-1 -2" and "-1n2" both end up as 2.
  const bool number_goes_on =
      std::exchange(digit_word, item.id == digit ? item.index : 0) == item.index;
  // clang-format off
  switch (item.id) {
    // The last of -G, -E and -F decides.
    case 'G': matching.syntax.dialect = matching.syntax.basic; break;
    case 'E': matching.syntax.dialect = matching.syntax.extended; break;
    case 'F': matching.syntax.dialect = matching.syntax.fixed; break;
    case 'e': add_patterns(item.value); break;
    case 'i': case no_ignore_case: matching.syntax.icase = item.id == 'i'; break;
    case 'w': matching.words = true; break;
    case 'x': matching.whole_line = true; break;
    case 'v': o.invert = true; break;
    case 'm': return parse_count(item, &o.max_count);
    case 'z': o.line_end = '\0'; break;
    case 'c': report(o.count); break;
    case 'l': report(o.files_with_matches); break;
    case 'L': report(o.files_without_match); break;
    case 'q': report(o.quiet); break;
    case 'o': o.only_matching = true; break;
    case 'n': o.line_number = true; break;
    case 'b': o.byte_offset = true; break;
    case 'H': o.names = o.always; break;
    case 'h': o.names = o.never; break;
    case label: o.label = item.value; break;
    case 'Z': o.null = true; break;
    case 'T': o.initial_tab = true; break;
    case 's': o.no_messages = true; break;
    case 'A': return parse_count(item, &o.after_context);
    case 'B': return parse_count(item, &o.before_context);
    case 'C': return parse_count(item, &context);
    case group_separator: o.group_separator = item.value; break;
    case color: when = item.value ? item.value : "auto"; break;
    case line_buffered: o.line_buffered = true; break;
    case 'V': return command.version();
    case version: return command.help("dovrik grep (dovrik) " DOVRIK_VERSION "\n", program);
    case help: return command.help(usage, program);
    case DOVRIK_OPTION_OPERAND: operands.push_back(item.value); break;
    case DOVRIK_OPTION_MISSING_VALUE: return report_missing(item);
    // clang-format on
    case digit:
      // A first digit starts from 0 and replaces any earlier context. Capping the old value at
      // INT64_MAX / 20 before multiplying by 10 keeps a long row of digits from overflowing.
      context = (number_goes_on ? std::min(context, INT64_MAX / 20) * 10 : 0) + item.letter - '0';
      break;
    case 'P':
      // Known to the table only to get this message instead of the one for unknown options.
      return refuse("%s is not supported (use -E for ERE or -F for fixed strings)",
                    "-P/--perl-regexp");
    case 'f':
      // Set before reading, as an empty file is still a list of patterns: it matches nothing, and
      // the first operand remains a file.
      has_patterns = true;
      if (const int error = dovrik_command_read_lines(item.value, '\n', &patterns))
        return refuse("%s: %s", item.value, strerror(-error));
      break;
    default:
      // The special ids that are expected have cases above, so a negative one here is an unknown
      // option. Everything else chooses or reads files.
      return item.id < 0 ? refuse("unrecognized option '%s'", item.spelling().c_str())
                         : take_file_option(item);
  }
  return {};
}

exit_t call_t::take_file_option(const dovrik_option_item_t& item) {
  // A copy, because --exclude-dir trims it; options without a value give an empty string.
  std::string value = item.value ? item.value : "";
  // Sets a field to the place of the value among the words.
  const auto choose = [&]<class Field>(Field* field,
                                       std::initializer_list<std::string_view> words) -> exit_t {
    // The position becomes the value of the field, so each list of words must keep the order of
    // its enum. For the flag `devices_skip`, "read" is 0 and so false, "skip" is 1 and so true.
    const auto word = std::find(words.begin(), words.end(), value);
    if (word == words.end()) {
      const std::string name = item.letter ? item.spelling() : "--" + std::string(item.name);
      return refuse("unknown %s mode '%s'", name.c_str(), item.value);
    }
    *field = static_cast<Field>(word - words.begin());
    return {};
  };
  switch (item.id) {
    case 'd':
      return choose(&o.directories, {"read", "skip", "recurse"});
    case 'D':
      return choose(&o.devices_skip, {"read", "skip"});
    case binary_files:
      return choose(&o.binary_files, {"binary", "text", "without-match"});
    case 'a':
    case 'I':
      o.binary_files = item.id == 'a' ? o.text : o.without_match;
      break;
    case 'r':
    case 'R':
      o.directories = o.recurse;
      // Added rather than assigned, so a later -r doesn't take back the effect of -R.
      o.dereference |= item.id == 'R';
      break;
    // Trailing slashes go, so "build/" becomes "build", but a lone "/" stays.
    case exclude_dir:
      while (value.size() > 1 && value.ends_with('/')) value.pop_back();
      o.exclude_dir.push_back(value);
      break;
    case exclude_from: {
      std::vector<std::string> globs;
      if (const int error = dovrik_name_patterns_read(item.value, &globs))
        return refuse("%s: %s", item.value, strerror(-error));
      // These join the same list as --include and --exclude, which keeps the rules in the order
      // given. The false marks them as exclusions.
      for (std::string& glob : globs) o.name_rules.push_back({std::move(glob), false});
      break;
    }
    // Reached by --include and --exclude. A new option that gets no case in either switch would
    // land here and be taken for an exclusion.
    default:
      o.name_rules.push_back({value, item.id == include});
  }
  return {};
}

// What follows from all options together.
void call_t::settle(const dovrik_cli_options_t* options) {
  // -A and -B win over -C wherever they stand: "-A 1 -C 5" and "-C 5 -A 1" both give 5 lines
  // before and 1 after. This needs all options to be read first.
  if (o.before_context < 0) o.before_context = context;
  if (o.after_context < 0) o.after_context = context;
  // The other reports print no lines, so context is switched off for them.
  if (o.report != o.lines) o.before_context = o.after_context = -1;
  // Counts files only, which is why the pattern must be gone from the operands by now; "grep x
  // file" would otherwise print names.
  if (o.names == o.below_folders && operands.size() > 1) o.names = o.always;
  if (operands.empty()) operands.push_back(o.directories == o.recurse ? nullptr : "-");
  o.color = dovrik_color_option(command, when, options, !o.no_messages);
  // The matcher has to split at the same character as the search, or -z would only half apply.
  matching.line_end = o.line_end;
  matching.syntax.utf8 = dovrik_command_use_utf8();
}

int dovrik_cmd_grep_main(const dovrik_cli_options_t* options, int argc, char** argv, int index) {
  call_t call;
  const std::vector<dovrik_option_t> rows = table_with_aliases();
  dovrik_option_scan_t scan(rows, argc, argv, index + 1);
  for (dovrik_option_item_t item; scan.next(&item);)
    if (const exit_t code = call.take(item, argv[0])) return *code;
  // Without -e or -f the first operand is the pattern. It is removed so that the rest are files.
  if (!call.has_patterns) {
    if (call.operands.empty()) return command.fail("no pattern specified");
    call.add_patterns(call.operands[0]);
    call.operands.erase(call.operands.begin());
  }
  call.settle(options);

  dovrik_line_matcher_t matcher;
  size_t invalid;
  const char* why;
  // On failure `invalid` is the place of the bad pattern in the list, used to quote it.
  if (!matcher.open(call.patterns, call.matching, &invalid, &why))
    return call.refuse("invalid pattern '%s': %s", call.patterns[invalid].c_str(), why);
  // With -m 0, or with an empty pattern file and no -v, no line can be selected, so the files
  // needn't be read and the status is 1. -L still has to go through them, because it lists just
  // those files in which nothing is selected.
  const bool selects_nothing = call.o.max_count == 0 || (call.patterns.empty() && !call.o.invert);
  if (selects_nothing && call.o.report != call.o.files_without_match) return 1;

  dovrik_grep_search_t search(call.o, matcher);
  for (const char* operand : call.operands) search.search_operand(operand);
  return command.finish(search.status());
}

}  // namespace

DOVRIK_SUBCMD(grep) = {.name = "grep", .help = usage, .main = dovrik_cmd_grep_main};
