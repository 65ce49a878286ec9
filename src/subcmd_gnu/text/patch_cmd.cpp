// The patch command: its options, and where the patch comes from.
#include <algorithm>
#include <climits>
#include <optional>

#include "base/arena.h"
#include "subcmd_gnu/text/patch_files.h"

namespace {

constexpr dovrik_command_t command = dovrik_patch_command;

// help() gets this together with the program name, for which both %s stand.
constexpr char usage[] = R"(Usage: %s patch [OPTIONS] [PATCHFILE]
  or:  %s patch [OPTIONS] FILE [PATCHFILE]
Apply a diff to FILE or to the files that it names. Without PATCHFILE it is read from standard
input; a lone operand is the patch only when that is a terminal or empty.

  -i, --input PATCHFILE
  -p, --strip N               drop N leading components of names (1); -1 keeps only the last
  -d, --directory DIR         change to DIR first
  -u, --unified, -c, --context, -n, --normal, -e, --ed
                              the format, in place of detecting it
  -R, --reverse
  -F, --fuzz N                lines of context that may differ at either end (2)
  -l, --ignore-whitespace
      --merge                 write conflict markers in place of rejects
  -f, --force                 apply also what looks applied; take missing files as empty
  -t, --batch                 take missing files as empty
  -N, --forward               skip what looks applied, also with -f
      --dry-run
  -o, --output FILE           leave the target as it is
  -r, --reject-file FILE
  -D, --ifdef NAME            keep both versions, with #ifdef NAME
  -E, --remove-empty-files
  -b, --backup, --backup-if-mismatch, --no-backup-if-mismatch
  -B, --prefix TEXT, -z, --suffix TEXT (.orig, or none with -B)
  -V, --version-control STYLE simple, numbered or existing
  -s, --quiet, --silent, --verbose
  -v                          print the version
  -h, --help

Exit status: 0 all was applied, 1 some was not, 2 trouble.
)";

// Options without a letter get ids of their own, distinct from the letters that take() switches
// on.
enum { dry_run = DOVRIK_OPTION_FIRST_ID, verbose, merge, if_mismatch, not_if_mismatch };

constexpr auto flag = DOVRIK_OPTION_FLAG, required = DOVRIK_OPTION_REQUIRED;

// clang-format off
constexpr dovrik_option_t table[] = {
    {"input", 'i', required}, {"strip", 'p', required}, {"directory", 'd', required},
    {"unified", 'u'}, {"context", 'c'}, {"normal", 'n'}, {"ed", 'e'},
    {"reverse", 'R'}, {"fuzz", 'F', required}, {"ignore-whitespace", 'l'},
    {"merge", 0, flag, merge}, {"force", 'f'}, {"batch", 't'}, {"forward", 'N'},
    {"dry-run", 0, flag, dry_run}, {"output", 'o', required}, {"reject-file", 'r', required},
    {"ifdef", 'D', required}, {"remove-empty-files", 'E'},
    {"backup", 'b'}, {"backup-if-mismatch", 0, flag, if_mismatch},
    {"no-backup-if-mismatch", 0, flag, not_if_mismatch},
    {"prefix", 'B', required}, {"suffix", 'z', required}, {"version-control", 'V', required},
    {"quiet", 's'}, {"silent", 0, flag, 's'}, {"verbose", 0, flag, verbose},
    {"", 'v'}, {"help", 'h'},
};
// clang-format on

struct call_t {
  dovrik_patch_cli_opts_t opts;
  const char* input = nullptr;
  const char* directory = nullptr;
  std::vector<const char*> operands;
};

using exit_t = std::optional<int>;  // set when the command ends here

// Gives an exit code only for a bad number and then leaves the field alone. The upper bound of
// INT_MAX lets the cast keep the value.
exit_t set_number(const char* text, int min, const char* what, int* field) {
  int64_t number;
  if (!dovrik_command_parse_number(text, min, INT_MAX, &number))
    return command.fail("invalid %s '%s'", what, text);
  *field = static_cast<int>(number);
  return {};
}

// An empty result means go on. Help and version end the command too, so the caller asks whether a
// code is set, not whether it differs from 0.
exit_t take(const dovrik_option_item_t& item, call_t& call, const char* program) {
  dovrik_patch_cli_opts_t& o = call.opts;
  // clang-format off
  switch (item.id) {
    // Only noted here. The file is opened after the change of directory, so a relative name counts
    // from the folder given with -d, wherever the two options stand.
    case 'i': call.input = item.value; break;
    // The lower bound is -1, which keeps only the last component of a name.
    case 'p': return set_number(item.value, -1, "strip count", &o.strip);
    case 'd': call.directory = item.value; break;
    case 'u': o.format = DOVRIK_PATCH_UNIFIED; break;
    case 'c': o.format = DOVRIK_PATCH_CONTEXT; break;
    case 'n': o.format = DOVRIK_PATCH_NORMAL; break;
    case 'e': o.format = DOVRIK_PATCH_ED; break;
    case 'R': o.reverse = true; break;
    case 'F': return set_number(item.value, 0, "fuzz factor", &o.fuzz);
    case 'l': o.ignore_whitespace = true; break;
    case merge: o.merge = true; break;
    case 'f': o.force = true; break;
    case 't': o.batch = true; break;
    case 'N': o.forward = true; break;
    case dry_run: o.dry_run = true; break;
    case 'o': o.output = item.value; break;
    case 'r': o.reject_file = item.value; break;
    case 'D': o.ifdef = item.value; break;
    case 'E': o.remove_empty = true; break;
    case 'b': o.backup = true; break;
    case if_mismatch: o.backup_if_mismatch = true; break;
    case not_if_mismatch: o.no_backup_if_mismatch = true; break;
    case 'B': o.backup_prefix = item.value; break;
    case 'z': o.backup_suffix = item.value; break;
    case 'V': o.version_control = item.value; break;
    // --silent has the same id in the table and ends up here as well.
    case 's': o.quiet = true; break;
    case verbose: o.verbose = true; break;
    case 'v': return command.version();
    case 'h': return command.help(usage, program);
    // What an operand means depends on how many there are and on -i, so read_patch() sorts them
    // out once all options are known.
    case DOVRIK_OPTION_OPERAND: call.operands.push_back(item.value); break;
    default: return command.fail_on(item);
  }
  // clang-format on
  return {};
}

bool read_whole(const char* path, std::string* text) {
  dovrik_command_reader_t reader;
  // False when opening or reading fails, and the caller reports one message for both.
  return reader.open(path) == 0 && reader.read_all(text, INT_MAX) == 0;
}

// Also settles whether the first operand is the target.
bool read_patch(call_t& call, std::string* text) {
  const std::vector<const char*>& operands = call.operands;
  // Holds for now; the case of a lone operand below may take it back.
  if (!operands.empty()) call.opts.target = operands[0];
  // Here the roles are clear: -i names the patch, otherwise it is the second operand, or standard
  // input without operands. With -i a lone operand stays the target.
  if (call.input || operands.size() != 1)
    return read_whole(call.input ? call.input : operands.empty() ? "-" : operands[1], text);
  // A lone operand may be either. The terminal test comes before the read, which would otherwise
  // wait for someone to type. If text arrives, that is the patch and the operand remains the
  // target.
  if (strcmp(operands[0], "-") != 0 && !isatty(STDIN_FILENO) && read_whole("-", text) &&
      !text->empty())
    return true;
  // Nothing came from standard input, so the operand is the patch and the targets come from the
  // names inside it.
  call.opts.target = nullptr;
  return read_whole(operands[0], text);
}

int apply_patch(const std::string& text, const dovrik_patch_cli_opts_t& o) {
  const auto nothing_to_do = [&](const char* why, int code) {
    if (!o.quiet) dovrik_command_stdout().format("dovrik patch: %s\n", why);
    return code;
  };
  // An empty patch counts as success with 0, while text without any file section gives 1 further
  // down.
  if (text.empty()) return nothing_to_do("empty patch", 0);
  // Declared before the set that is parsed with it, so that it is destroyed after the set.
  const dovrik_arena_scope_t arena;
  // A format from the options wins over detection. If neither gives one, the text is parsed as
  // unified.
  const int format = o.format ? o.format : dovrik_patch_detect_format(text);
  dovrik_patch_set_t set;
  if (dovrik_patch_parse(text, format ? format : DOVRIK_PATCH_UNIFIED, arena, &set) != 0)
    return command.fail("malformed patch (parse error)");
  if (set.count == 0) return nothing_to_do("no file sections found in patch", 1);
  // Both options name a single file, which several sections would have to share. If both are
  // given, the message names -o.
  if (set.count > 1 && (o.output || o.reject_file))
    return command.fail("%s cannot be used with multiple files", o.output ? "-o" : "-r");

  dovrik_patch_files_t files(o);
  int status = 0;
  // A section that fails doesn't stop the ones after it, and the worst result counts: 0, 1, 0
  // gives 1.
  for (dovrik_patch_file_t& section : std::span(set.files, set.count)) {
    // Must come before apply(), which takes the section as it stands.
    if (o.reverse) dovrik_patch_reverse_file(&section);
    status = std::max(status, files.apply(section));
  }
  files.summarise(status);
  return status;
}

int dovrik_cmd_patch_main(const dovrik_cli_options_t*, int argc, char** argv, int index) {
  call_t call;
  // Scanning starts behind the word at index, the name of the subcommand.
  dovrik_option_scan_t scan(table, argc, argv, index + 1);
  scan.ignore_surplus_values();
  for (dovrik_option_item_t item; scan.next(&item);)
    if (const exit_t code = take(item, call, argv[0])) return *code;
  // Done after the scan, so quiet beats verbose in whatever order they were given.
  call.opts.verbose &= !call.opts.quiet;
  // read_patch() looks at no operand beyond the second, so a third is refused before anything is
  // read.
  if (call.operands.size() > 2) return command.fail("extra operand '%s'", call.operands[2]);
  // A prefix that was given is the one tested, even if a suffix was given too. With neither, the
  // pointer is null and the test passes.
  if (const char* added = call.opts.backup_prefix ?: call.opts.backup_suffix; added && !*added)
    return command.fail("a backup needs a prefix or suffix that is not empty");
  // Must come before read_patch() and apply_patch(), so that relative names of patch and targets
  // count from the new folder.
  if (call.directory && chdir(call.directory) != 0)
    return command.fail("cannot chdir to %s: %s", call.directory, strerror(errno));
  std::string text;
  if (!read_patch(call, &text)) return command.fail("cannot read patch input");
  return command.finish(apply_patch(text, call.opts));
}

}  // namespace

DOVRIK_SUBCMD(patch) = {.name = "patch", .help = usage, .main = dovrik_cmd_patch_main};
