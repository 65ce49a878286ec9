// The sed command: its options, and the script that they add up to.
#include <algorithm>
#include <climits>

#include "subcmd_gnu/text/sed_run.h"

namespace {

constexpr dovrik_command_t command = dovrik_sed_command;
// Has the same name but ends with status 1, for mistakes in the options or the script.
constexpr dovrik_command_t before_running = {command.name, 1};

constexpr char usage[] = R"(Usage: %s sed [OPTIONS] SCRIPT [FILE...]
  or:  %s sed [OPTIONS] {-e SCRIPT | -f FILE}... [FILE...]
Edit a stream of lines. Without FILE read standard input. Options end at the first FILE.

  -e, --expression SCRIPT    add to the script
  -f, --file FILE            add a file to the script
  -n, --quiet, --silent      print only what the script prints
  -E, -r, --regexp-extended  extended regular expressions
  -i[SUFFIX], --in-place[=SUFFIX]
                             edit the files, keeping a backup when SUFFIX is given
      --follow-symlinks      with -i, edit what a link points to
  -s, --separate             take the files one by one, not as one stream
  -z, --null-data, --zero-terminated
                             lines end with NUL
  -l, --line-length N        the line length of the l command (70); 0 never breaks lines
  -u, --unbuffered           read and write as little at a time as can be
  -b, --binary               accepted
  -h, --help
  -V, --version

Addresses: N  $  /RE/  \cREc  FIRST~STEP  A,B  A,+N  0,/RE/, each with or without !
Commands:  { } : = a b c d D e F g G h H i l n N p P q Q r R s t T w W x y z #
Flags of s: g p N i I m M e w FILE

Exit status: 0, or that of q; 1 a faulty script, 2 an input is missing, 4 reading or writing failed.
)";

// Has no letter to serve as its id, so it needs one of its own for the switch in parse.
constexpr int follow_symlinks = DOVRIK_OPTION_FIRST_ID;

// Rows with an explicit .id are other spellings and land in the same case: silent as n, -r as E,
// zero-terminated as z.
constexpr dovrik_option_t table[] = {
    {"expression", 'e', DOVRIK_OPTION_REQUIRED},
    {"file", 'f', DOVRIK_OPTION_REQUIRED},
    {"quiet", 'n'},
    {.name = "silent", .id = 'n'},
    {"regexp-extended", 'E'},
    {.letter = 'r', .id = 'E'},
    {"in-place", 'i', DOVRIK_OPTION_OPTIONAL},
    {.name = "follow-symlinks", .id = follow_symlinks},
    {"separate", 's'},
    {"null-data", 'z'},
    {.name = "zero-terminated", .id = 'z'},
    {"line-length", 'l', DOVRIK_OPTION_REQUIRED},
    {"unbuffered", 'u'},
    {"binary", 'b'},
    {"help", 'h'},
    {"version", 'V'},
};

// What parse gathers from the command line. The files point at strings owned by others, so those
// have to outlive the run.
struct call_t {
  dovrik_sed_opts_t opts;
  dovrik_regex_syntax_t syntax;
  std::string script;  // every piece with a newline behind it
  std::vector<const char*> files;
  bool help = false, version = false;
};

bool add_script_file(const char* path, std::string* script) {
  dovrik_command_reader_t reader;
  std::string text;
  // A failure leaves the script as it was. An empty file still adds a newline, so it counts as a
  // script given.
  if (reader.open(path) != 0 || reader.read_all(&text, INT_MAX) != 0) return false;
  *script += text.ends_with('\n') ? text : text + '\n';
  return true;
}

// 0, or the exit code after a mistake.
int parse(int argc, char** argv, int index, call_t* call) {
  dovrik_sed_opts_t& o = call->opts;
  // Scanning starts behind argv[index].
  dovrik_option_scan_t scan(table, argc, argv, index + 1);
  for (dovrik_option_item_t item; scan.next(&item);) {
    // clang-format off
    switch (item.id) {
      // The newline lets a command go on in the next piece: `-e 'a\' -e one` becomes the command a
      // with one as its text.
      case 'e': (call->script += item.value) += '\n'; break;
      case 'n': o.quiet = true; break;
      case 'E': call->syntax.dialect = call->syntax.extended; break;
      case follow_symlinks: o.follow_symlinks = true; break;
      case 's': o.separate = true; break;
      case 'z': o.text.line_end = '\0'; break;
      case 'u': o.unbuffered = true; break;
      case 'b': break;
      case 'h': call->help = true; break;
      case 'V': call->version = true; break;
      // clang-format on
      case 'l': {
        int64_t length;
        if (!dovrik_command_parse_number(item.value, 0, INT_MAX, &length))
          return before_running.fail("invalid line length '%s'", item.value);
        // 0 means no breaking, which a limit that no line reaches brings about.
        o.line_length = length > 0 ? length : SIZE_MAX;
        break;
      }
      case 'f':
        if (add_script_file(item.value, &call->script)) break;
        return before_running.fail("cannot read script file '%s'", item.value);
      case 'i':
        // Files edited in place must be taken one by one, so that addresses count within each: `-i
        // 1d a b` drops the first line of both.
        o.in_place = o.separate = true;
        // Without a suffix this is an empty string, not null.
        o.backup_suffix = item.value ? item.value : "";
        break;
      case DOVRIK_OPTION_OPERAND:
        // The first operand may be the script, so options can still follow it: in `p -n a`, -n
        // counts. A second operand, or any operand once -e or -f gave a script, is a file and ends
        // the options: in `-e p a -n`, -n is a file.
        if (!call->script.empty() || !call->files.empty()) scan.end_options();
        call->files.push_back(item.value);
        break;
      case DOVRIK_OPTION_MISSING_VALUE:
        return before_running.fail("%s requires argument", item.spelling().c_str());
      default:
        return before_running.fail("unknown option '%s'", item.spelling().c_str());
    }
  }
  return 0;
}

int dovrik_cmd_sed_main(const dovrik_cli_options_t*, int argc, char** argv, int index) {
  call_t call;
  if (const int code = parse(argc, argv, index, &call)) return code;
  // Help and version come before the script check, so they need no script, but a mistake in the
  // options goes first.
  if (call.help) return command.help(usage, argv[0]);
  if (call.version) return command.version();
  // Each -e or -f adds at least a newline, so empty means that neither was given, and the first
  // operand is the script. Even `-e ''` counts as one.
  if (call.script.empty()) {
    if (call.files.empty()) return before_running.fail("no script given");
    call.script = std::string(call.files[0]) + '\n';
    call.files.erase(call.files.begin());
  }
  if (call.files.empty()) call.files = {"-"};
  // Needs #n alone on the first line. The newline added behind each piece makes a bare `-e '#n'`
  // count as well, while #no doesn't.
  call.opts.quiet |= call.script.starts_with("#n\n");
  // The expressions and the text handling must agree on what a character is, so both get the same
  // answer.
  call.opts.text.utf8 = call.syntax.utf8 = dovrik_command_use_utf8();

  dovrik_sed_script_t script;
  std::string error;
  if (dovrik_sed_compile(call.script, call.syntax, &script, &error))
    return command.finish(dovrik_sed_run(script, call.files, call.opts));
  // Reports each line of the error by itself. For "a\nb" the rounds cover 0 to 1 and 2 to 3; a
  // newline at the end adds no empty message.
  for (size_t at = 0, end; at < error.size(); at = end + 1) {
    end = std::min(error.find('\n', at), error.size());
    command.say("%s", error.substr(at, end - at).c_str());
  }
  return before_running.trouble;
}

}  // namespace

DOVRIK_SUBCMD(sed) = {.name = "sed", .help = usage, .main = dovrik_cmd_sed_main};
