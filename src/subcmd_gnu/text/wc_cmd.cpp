// The wc command.
#include <algorithm>
#include <cinttypes>
#include <optional>
#include <utility>

#include "base/version.h"
#include "subcmd_gnu/text/wc_count.h"

namespace {

constexpr dovrik_command_t command = {"wc", 1};

constexpr char usage[] = R"(Usage: %s wc [OPTION]... [FILE]...
  or:  %s wc [OPTION]... --files0-from=F
Print newline, word, and byte counts for each FILE, and a total line if
more than one FILE is specified.  A word is a non-zero-length sequence of
printable characters delimited by white space.

With no FILE, or when FILE is -, read standard input.

The options below may be used to select which counts are printed, always in
the following order: newline, word, character, byte, maximum line length.
  -c, --bytes            print the byte counts
  -m, --chars            print the character counts
  -l, --lines            print the newline counts
      --files0-from=F    read input from the files specified by
                           NUL-terminated names in file F;
                           If F is - then read names from standard input
  -L, --max-line-length  print the maximum display width
  -w, --words            print the word counts
      --total=WHEN       when to print a line with total counts;
                           WHEN can be: auto, always, only, never
      --help        display this help and exit
      --version     output version information and exit
)";

// These ids start at DOVRIK_OPTION_FIRST_ID to stay apart from the DOVRIK_WC_ values, which serve
// as ids in the same table.
enum { files0_from = DOVRIK_OPTION_FIRST_ID, total, help, version };

// The id of a count's option is also its index in call_t::wanted, so parse needs no case for each.
constexpr dovrik_option_t table[] = {
    {"lines", 'l', DOVRIK_OPTION_FLAG, DOVRIK_WC_LINES},
    {"words", 'w', DOVRIK_OPTION_FLAG, DOVRIK_WC_WORDS},
    {"chars", 'm', DOVRIK_OPTION_FLAG, DOVRIK_WC_CHARS},
    {"bytes", 'c', DOVRIK_OPTION_FLAG, DOVRIK_WC_BYTES},
    {"max-line-length", 'L', DOVRIK_OPTION_FLAG, DOVRIK_WC_WIDTH},
    {"files0-from", 0, DOVRIK_OPTION_REQUIRED, files0_from},
    {"total", 0, DOVRIK_OPTION_REQUIRED, total},
    {.name = "help", .id = help},
    {.name = "version", .id = version},
};

struct call_t {
  dovrik_wc_wanted_t wanted = {};
  std::string_view total = "auto";
  // Points into argv and isn't owned; null unless --files0-from was given.
  const char* list = nullptr;
  std::vector<std::string> names;
};

// The exit code when the command ends here.
std::optional<int> parse(int argc, char** argv, int index, call_t* call) {
  dovrik_option_scan_t scan(table, argc, argv, index + 1);
  for (dovrik_option_item_t item; scan.next(&item);) {
    switch (item.id) {
      case DOVRIK_OPTION_OPERAND:
        scan.end_options();
        call->names.push_back(item.value);
        break;
      case files0_from:
        call->list = item.value;
        if (!*item.value) return command.fail("--files0-from requires an argument");
        break;
      case total:
        call->total = item.value;
        // Takes whole words only. Later code tests for "auto", "only" and "never", so "always" is
        // what remains.
        if (call->total != "auto" && call->total != "always" && call->total != "only" &&
            call->total != "never")
          return command.fail("invalid --total argument: %s", item.value);
        break;
      case help:
        return command.help(usage, "dovrik");
      case version:
        return command.help(
            "dovrik wc (dovrik) " DOVRIK_VERSION "\nCopyright the authors of dovrik.\n", argv[0]);
      default:
        // Negative ids are errors of the scan and have to be caught before the id is used as an
        // index.
        if (item.id < 0) return command.fail_on(item);
        call->wanted[item.id] = true;
    }
  }
  // Empty means that the command goes on to count.
  return {};
}

void print_counts(const dovrik_wc_counts_t& counts, const call_t& call, const char* name) {
  // A single count for a single name is printed without padding, anything else 7 wide. Three lines
  // in f give "3 f" with -l, but six blanks before the 3 when words and bytes are printed too.
  const bool is_alone =
      call.names.size() == 1 && std::count(call.wanted.begin(), call.wanted.end(), true) == 1;
  dovrik_fd_writer_t& out = dovrik_command_stdout();
  const char* gap = "";
  // Follows the order of the indexes, whatever the order of the options on the command line.
  for (size_t i = 0; i < counts.size(); i++)
    if (call.wanted[i])
      out.format("%s%*" PRIu64, std::exchange(gap, " "), is_alone ? 1 : 7, counts[i]);
  if (name) out.format(" %s", name);
  out.put('\n');
}

int dovrik_cmd_wc_main(const dovrik_cli_options_t*, int argc, char** argv, int index) {
  call_t call;
  if (const std::optional<int> code = parse(argc, argv, index, &call)) return *code;
  // With no count asked for, these are newlines, words and bytes.
  if (call.wanted == dovrik_wc_wanted_t{}) call.wanted = {true, true, false, true, false};
  // Has to be settled before "-" is filled in: standard input read by default is printed without a
  // name, while a "-" given as an operand is shown.
  const bool shows_names = call.list || !call.names.empty();
  if (!shows_names) call.names = {"-"};
  if (call.list) {
    call.names.clear();
    if (const int error = dovrik_command_read_lines(call.list, '\0', &call.names))
      return command.fail("cannot read --files0-from file '%s': %s", call.list, strerror(-error));
    std::erase(call.names, "");
  }
  // Asks about UTF-8 only when characters or widths are wanted; otherwise the second call isn't
  // made.
  const bool utf8 =
      (call.wanted[DOVRIK_WC_CHARS] || call.wanted[DOVRIK_WC_WIDTH]) && dovrik_command_use_utf8();

  int status = 0;
  dovrik_wc_counts_t sums = {}, counts;
  for (const std::string& name : call.names) {
    dovrik_command_reader_t input;
    int error = input.open(name.c_str());
    if (!error) error = dovrik_wc_count(input, call.wanted, utf8, &counts);
    if (error) {
      // A file that fails adds nothing to the sums and doesn't stop the others, but the exit code
      // remembers it.
      status = command.fail_on(name, error);
      continue;
    }
    // Widths don't add up. Files with 3 and 5 lines and widths of 40 and 72 give a total of 8
    // lines and a width of 72.
    for (size_t i = 0; i < sums.size(); i++)
      sums[i] = i == DOVRIK_WC_WIDTH ? std::max(sums[i], counts[i]) : sums[i] + counts[i];
    if (call.total != "only") print_counts(counts, call, shows_names ? name.c_str() : nullptr);
  }
  // "auto" goes by the number of names, not of files that could be read, so two names give a total
  // even if one fails. "only" gets its total here as "always" does.
  if (call.total == "auto" ? call.names.size() > 1 : call.total != "never")
    print_counts(sums, call, "total");
  return command.finish(status);
}

}  // namespace

// The function sits in the unnamed namespace, so this entry is what makes it reachable from
// outside.
DOVRIK_SUBCMD(wc) = {.name = "wc", .help = usage, .main = dovrik_cmd_wc_main};
