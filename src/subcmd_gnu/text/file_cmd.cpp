// The file command.
#include <sys/sysmacros.h>

#include <algorithm>
#include <climits>
#include <optional>

#include "base/version.h"
#include "subcmd_gnu/command.h"
#include "subcmd_gnu/text/file_type.h"

namespace {

// Trouble with a file ends in status 1 through `command`, a bad command line in 2 through
// `command_line`.
constexpr dovrik_command_t command = {"file", 1};
constexpr dovrik_command_t command_line = {command.name, 2};

constexpr char usage[] = R"(Usage: %s file [OPTION...] FILE...
Identify file types. Provides a GNU file(1) compatible surface.
Backend is libdovrik_mime + a built-in magic signature detection engine.

  -b, --brief             leave out the names
  -i, --mime              print the MIME type and the encoding
      --mime-type         print the MIME type
      --mime-encoding     print the encoding
  -L, --dereference       follow symbolic links
  -s, --special-files     read devices too
  -f, --files-from FILE   read names from FILE, one a line
  -F, --separator SEP     stands between name and result (default ": ")
  -0, --print0            end results with NUL
  -k, --keep-going        go on after a file that can't be examined
  -v, --version
  -h, --help

These are accepted and change nothing: -N, --no-pad (names are never padded), -r, --raw (they are
printed as they are), -z, --uncompress, -e TEST, --apple, --extension, --parameter.

Exit codes:
  0  All files processed successfully
  1  Some files failed to process
  2  Command-line error

Examples:
  %s file /bin/ls
  %s file -i document.pdf
  %s file -b -i *.png
  %s file -L /usr/bin/dovrik
)";

// Ids for options that `take` can't tell by a letter. `ignored` is shared by all the accepted
// options without effect: `take` has no case for it, so they fall through to its end.
enum { mime_type = DOVRIK_OPTION_FIRST_ID, mime_encoding, ignored };

constexpr auto flag = DOVRIK_OPTION_FLAG, required = DOVRIK_OPTION_REQUIRED;

// clang-format off
constexpr dovrik_option_t table[] = {
    {"brief", 'b'}, {"mime", 'i'}, {"mime-type", 0, flag, mime_type},
    {"mime-encoding", 0, flag, mime_encoding}, {"dereference", 'L'},
    {"files-from", 'f', required}, {"separator", 'F', required}, {"print0", '0'},
    {"keep-going", 'k'}, {"version", 'v'}, {"help", 'h'},
    {"special-files", 's'}, {"no-pad", 'N', flag, ignored}, {"raw", 'r', flag, ignored},
    {"uncompress", 'z', flag, ignored}, {"", 'e', required, ignored}, {"apple", 0, flag, ignored},
    {"extension", 0, flag, ignored}, {"parameter", 0, flag, ignored},
};
// clang-format on

struct call_t {
  bool brief = false, mime_type = false, mime_encoding = false;
  bool dereference = false, keep_going = false, special_files = false;
  char line_end = '\n';
  const char* separator = ": ";
  std::vector<std::string> names;
  // Set by -f even if the list turns out empty or unreadable, so that the command doesn't fall
  // back to standard input then.
  bool has_list = false;
  // The exit code so far. A failed -f sets it during the scan, a failed file in the main loop.
  int status = 0;
};

// Applies one option to `call`. An empty result lets the scan go on; a number ends the command
// with that exit code, as for help or a wrong option.
std::optional<int> take(const dovrik_option_item_t& item, call_t& call, const char* program) {
  // clang-format off
  switch (item.id) {
    case 'b': call.brief = true; break;
    // The same as --mime-type and --mime-encoding together; `wording` joins the two when both are
    // set.
    case 'i': call.mime_type = call.mime_encoding = true; break;
    case mime_type: call.mime_type = true; break;
    case mime_encoding: call.mime_encoding = true; break;
    case 'L': call.dereference = true; break;
    case 'F': call.separator = item.value; break;
    case '0': call.line_end = '\0'; break;
    case 'k': call.keep_going = true; break;
    case 's': call.special_files = true; break;
    case 'v': return command.help("dovrik file (dovrik) " DOVRIK_VERSION "\n", program);
    case 'h': return command.help(usage, program);
    case DOVRIK_OPTION_OPERAND: call.names.push_back(item.value); break;
    case DOVRIK_OPTION_MISSING_VALUE: return command_line.fail_on(item);
    // clang-format on
    case 'f': {
      // Read into a list of its own, so that dropping blank lines leaves an empty name given as an
      // operand alone. The names go in where -f stands among the operands. A failure doesn't end
      // the scan: it is kept in `status`, and the main loop then stops before the first name
      // unless -k is given.
      std::vector<std::string> lines;
      call.has_list = true;
      if (const int error = dovrik_command_read_lines(item.value, '\n', &lines))
        call.status = command.fail("cannot open '%s': %s", item.value, strerror(-error));
      std::erase(lines, "");
      call.names.insert(call.names.end(), lines.begin(), lines.end());
      break;
    }
    case DOVRIK_OPTION_UNKNOWN:
      item.letter ? command.say("invalid option -- '%c'", item.letter)
                  : command.say("unrecognized option '%s'", item.word);
      fprintf(stderr, "Try '%s file --help' for more information.\n", program);
      return command_line.trouble;
  }
  return {};
}

using result_t = std::optional<dovrik_file_type_t>;  // nothing after a message

// Takes errno values of either sign, as the reader's calls give negative ones and the system calls
// leave positive ones. The empty result tells the caller that the message is out.
result_t failure(const char* what, const char* path, int error) {
  command.say("%s '%s': %s", what, path, strerror(abs(error)));
  return {};
}

result_t classify_content(const char* path) {
  dovrik_command_reader_t input;
  if (const int error = input.open(path)) return failure("cannot open", path, error);
  // Holds up to 64 KiB of anything but a regular file. The classifier asks for places out of
  // order, which a pipe can't serve, so it is answered from here; headers beyond those 65536 bytes
  // count as lying past the end.
  std::string head;  // of a pipe, which can't be read twice
  int error = 0;
  if (!S_ISREG(input.info().st_mode)) {
    head.resize(64 << 10);
    const ssize_t n = input.read_full(head.data(), head.size());
    if (n < 0) return failure("error reading", path, static_cast<int>(n));
    head.resize(n);
  }
  const dovrik_file_type_t type = dovrik_file_classify([&](uint64_t offset, size_t len) {
    // `substr` throws for a start beyond the end, so the offset is held to the size and gives an
    // empty string there.
    if (!S_ISREG(input.info().st_mode)) return head.substr(std::min(offset, head.size()), len);
    std::string bytes(len, '\0');
    // The offset may come from a header in the file and be any 64-bit number. One too large for
    // pread's signed offset is treated as beyond the end.
    const ssize_t n = offset > INT64_MAX - len ? 0 : pread(input.fd(), bytes.data(), len, offset);
    if (n < 0) error = errno;
    return bytes.substr(0, std::max<ssize_t>(n, 0));
  });
  // The read function can only return bytes, so an error inside it looks like the end of the file
  // to the classifier. Whatever type came out of that is dropped here in favour of the message.
  return error ? failure("error reading", path, error) : type;
}

result_t classify(const char* path, const call_t& call) {
  // Must come before the stat call, which would look for a file named "-".
  if (strcmp(path, "-") == 0) return classify_content(path);
  struct stat info;
  // lstat describes a link itself. With -L the target is described instead, and a link that leads
  // nowhere fails here.
  if ((call.dereference ? stat : lstat)(path, &info) != 0)
    return failure("cannot stat", path, errno);
  // Gives for example "character device (1,3)" for /dev/null on Linux.
  const auto device = [&](const std::string& kind) {
    return dovrik_file_type_t{kind + " device (" + std::to_string(major(info.st_rdev)) + ',' +
                              std::to_string(minor(info.st_rdev)) + ')'};
  };
  const bool is_device = S_ISCHR(info.st_mode) || S_ISBLK(info.st_mode);
  // Only these are opened. Named pipes never are, even with -s, as opening one can block until a
  // writer comes.
  if (S_ISREG(info.st_mode) || (is_device && call.special_files)) return classify_content(path);
  if (S_ISDIR(info.st_mode)) return {{"directory", "inode/directory"}};
  // Kinds without a MIME type of their own keep the defaults of the type, so -i prints
  // "application/octet-stream; charset=binary" for them.
  if (S_ISFIFO(info.st_mode)) return {{"fifo (named pipe)"}};
  if (S_ISSOCK(info.st_mode)) return {{"socket"}};
  if (S_ISCHR(info.st_mode)) return device("character");
  if (S_ISBLK(info.st_mode)) return device("block");
  if (!S_ISLNK(info.st_mode)) return {{"special file"}};
  char target[PATH_MAX];
  const ssize_t n = readlink(path, target, sizeof target);
  if (n < 0) return failure("cannot readlink", path, errno);
  // readlink writes no NUL at the end, so the string is built with the length it returned.
  return {{"symbolic link to " + std::string(target, n)}};
}

// With both flags the result reads like "text/plain; charset=us-ascii"; with one it is that part
// alone, and with none the description.
std::string wording(const dovrik_file_type_t& type, const call_t& call) {
  if (call.mime_type && call.mime_encoding)
    return std::string(type.mime) + "; charset=" + type.encoding;
  return call.mime_type ? type.mime : call.mime_encoding ? type.encoding : type.description;
}

int dovrik_cmd_file_main(const dovrik_cli_options_t*, int argc, char** argv, int index) {
  call_t call;
  dovrik_option_scan_t scan(table, argc, argv, index + 1);
  scan.ignore_surplus_values();
  for (dovrik_option_item_t item; scan.next(&item);)
    if (const std::optional<int> code = take(item, call, argv[0])) return *code;
  // Standard input stands in only if there was neither an operand nor a -f.
  if (call.names.empty() && !call.has_list) call.names = {"-"};
  dovrik_fd_writer_t& out = dovrik_command_stdout();
  for (const std::string& name : call.names) {
    // True before the first name only after a failed -f, as a failed file leaves the loop below.
    if (call.status && !call.keep_going) break;
    const result_t type = classify(name.c_str(), call);
    if (!type) call.status = command.trouble;
    // Without -k nothing is printed for the failed name but the message. With -k its line reads
    // "ERROR" and the loop goes on, while the status stays at 1.
    if (!type && !call.keep_going) break;
    if (!call.brief) out.write(name + call.separator);
    out.write(type ? wording(*type, call) + call.line_end : "ERROR\n");
  }
  return command.finish(call.status);
}

}  // namespace

DOVRIK_SUBCMD(file) = {.name = "file", .help = usage, .main = dovrik_cmd_file_main};
