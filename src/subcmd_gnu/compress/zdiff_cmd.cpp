// zdiff: diff, with every operand that ends in ".gz" decompressed into a private temporary first.
#include <unistd.h>

#include <climits>
#include <deque>

#include "compress/compress_gzip.h"
#include "platform/output_file.h"
#include "platform/session_tmpdir.h"
#include "subcmd_gnu/command.h"
#include "subcmd_gnu/text/diff_cmd.h"

namespace {

// Rewrites diff's command line so that gzip files can be compared as plain ones. The main function
// finds the operands with diff's own option table, compare swaps each .gz path for a temporary
// filled by decompress, and diff then runs on the new words. The temporaries must outlive that
// run, and the session folder is cleaned up only after compare has returned and destroyed them.
constexpr dovrik_command_t command = {"zdiff", 2};
constexpr size_t size_limit = size_t{1} << 30;
constexpr std::string_view suffix = ".gz";

constexpr char usage[] = R"(Usage: %s zdiff [OPTIONS] FILE1 [FILE2]
Compares files like diff, with diff's options. Those that end in .gz are decompressed first,
up to 1 GiB each. A lone FILE.gz is compared with FILE.

Exit status: 0 the same, 1 different, 2 trouble.
)";

// The temporary is never committed, so it goes away with its owner or on a signal.
int decompress(const char* path, dovrik_output_file_t* temporary) {
  dovrik_command_reader_t input;
  if (const int rc = input.open(path)) return command.fail_on(path, rc);
  char folder[PATH_MAX];
  // Either step leaves a negative errno in rc. EACCES stands in when errno is 0, so a failure here
  // cannot pass for success.
  int rc = dovrik_platform_session_tmpdir(folder, sizeof folder) ? -(errno ? errno : EACCES) : 0;
  if (rc || (rc = temporary->replace(folder + std::string("/dovrik_zdiff"), "_XXXXXX")))
    return command.fail("failed to create temp file: %s", strerror(-rc));

  const dovrik_arena_scope_t arena;
  dovrik_source_t* in = dovrik_source_from_fd(arena, input.fd());
  dovrik_sink_t* out = dovrik_sink_to_fd(arena, temporary->out().fd());
  rc = dovrik_source_pump(dovrik_compress_gzip_reader(arena, in), out, size_limit);
  if (rc == 0) return 0;
  // A failed write or read also stops the pump, so both ends are asked before the decoder is
  // blamed.
  if (out && out->status) return command.fail("write to temp file failed: %s", strerror(-rc));
  if (in && in->status < 0) return command.fail("%s: read error", path);
  if (rc == DOVRIK_ERR_COMPRESS_LIMIT)
    return command.fail("%s: decompressed size (%zu bytes) exceeds limit", path, size_limit + 1);
  return command.fail("%s: decompression failed (error %d): %s", path, rc,
                      dovrik_compress_error_text(rc));
}

int compare(const dovrik_cli_options_t* options, std::vector<std::string> words, int index,
            const std::vector<int>& operands) {
  // A deque can grow without moving the elements it already holds, so each temporary stays put
  // until diff is done.
  std::deque<dovrik_output_file_t> temporaries;
  for (const int at : operands) {
    const std::string path = words[at];
    // A bare ".gz" has 3 characters, no more than the suffix, and goes to diff as it is.
    if (path.size() <= suffix.size() || !path.ends_with(suffix)) continue;
    if (const int code = decompress(path.c_str(), &temporaries.emplace_back())) return code;
    words[at] = temporaries.back().temporary();
    const std::string plain = path.substr(0, path.size() - suffix.size());
    // For a lone a.gz the words become "a" and the temporary, in that order, so diff shows the
    // plain file on the "<" side. The insertion shifts later indexes, which is harmless as there
    // is no further operand. Without a plain file diff itself complains of one operand.
    if (operands.size() == 1 && access(plain.c_str(), F_OK) == 0)
      words.insert(words.begin() + at, plain);
  }
  // These pointers reach into words, which must not change from here on.
  std::vector<char*> argv;
  for (std::string& word : words) argv.push_back(word.data());
  argv.push_back(nullptr);
  return dovrik_cmd_diff_main(options, static_cast<int>(words.size()), argv.data(), index);
}

int dovrik_cmd_zdiff_main(const dovrik_cli_options_t* options, int argc, char** argv, int index) {
  std::vector<int> operands;
  // Scanning with diff's table keeps an option's value, such as x.gz in "-I x.gz", from being
  // taken for an operand.
  dovrik_option_scan_t scan(dovrik_diff_cli_options(), argc, argv, index + 1);
  for (dovrik_option_item_t item; scan.next(&item);) {
    if (item.id == DOVRIK_OPTION_OPERAND) operands.push_back(item.index);
    if (item.option && item.option->name == "help") return command.help(usage, argv[0]);
  }
  const int code = compare(options, {argv, argv + argc}, index, operands);
  dovrik_platform_session_tmpdir_cleanup();
  return code;
}

}  // namespace

DOVRIK_SUBCMD(zdiff) = {.name = "zdiff", .help = usage, .main = dovrik_cmd_zdiff_main};
