// dovrik tar: the command line. The operations are behind tar_cli.h.
#include <algorithm>
#include <charconv>
#include <climits>
#include <csignal>

#include "base/io_interrupt.h"
#include "base/split.h"
#include "platform/signals.h"
#include "subcmd_gnu/compress/tar_cli.h"
#include "term/output.h"

namespace {

using opts_t = dovrik_tar_cli_opts_t;

// Turns the tar command line into one options structure and runs the operation it names. The main
// function parses the whole line, answers version and help, checks the operation and the places of
// -C, and only then sets up signals and starts the work. A first word without a dash goes through
// parse_keys and the rest through the option scanner; both end in take_option. Order on the line
// matters: matching rules, -C when packing, and --null hold for what comes behind them, so names
// and patterns are stored with the state in force where they stand.
constexpr const dovrik_command_t& usage = dovrik_tar_usage;

// The %s takes argv[0] when the main function prints this text.
constexpr char help[] = R"(Usage: %s tar [OPTIONS] [FILE]...
Packs files into a tar archive, or lists, extracts or changes one. The letters may also stand in
the first word without a dash: tar czf a.tgz dir.

Operations:
  -c, --create              make a new archive
  -x, --extract             extract all members, or those named
  -t, --list                list them
  -d, --diff, --compare     compare them with the files
  -r, --append              add files at the end
  -u, --update              add those that are newer than their members
  -A, --catenate            add the members of other archives
      --delete              remove members

Options:
  -f, --file=ARCHIVE        the archive; - or none is standard input or output
  -C, --directory=DIR       work in DIR; when packing, it holds for the names behind it
  -T, --files-from=FILE     take names from FILE, one a line, or as find -print0 lists them
      --null                in the lists behind it, names end with a NUL byte
      --exclude=PATTERN     leave out what matches, and all below it
  -X, --exclude-from=FILE   take such patterns from FILE, one a line
      --exclude-vcs         leave out what version control keeps, such as .git and .gitignore
  -h, --dereference         pack what links lead to, not the links
      --one-file-system     don't go into folders where others are mounted
      --no-recursion        take directories without what is in them
  -v, --verbose             name what is done; with -t, give details
  -k, --keep-old-files      don't replace existing files
  -m, --touch               don't restore modification times
  -p, --same-permissions    restore modes whatever the umask; root's default
      --no-same-permissions respect the umask
  -O, --to-stdout           extract to standard output
      --strip-components=N  drop N leading components of names when extracting
      --[no-]anchored, --[no-]wildcards, --[no-]wildcards-match-slash
                            how the names and patterns behind them match. By default a name is
                            whole and literal, and a pattern begins behind any slash
      --owner=NAME:ID, --group=NAME:ID, --mode=OCTAL, --mtime=@SECONDS
                            store these for every member
  -?, --help                show this text
  -V, --version             show the version

Compression, by default after the archive's name; when reading it is always recognised:
  -z, --gzip    -j, --bzip2    -Z, --compress    -J, --xz    --zstd
.xz and Zstandard are written without making the data smaller.

These change nothing: --[no-]same-owner, -o, --[no-]numeric-owner, --[no-]overwrite-dir,
--hard-dereference, --no-xattrs, --no-acls, --no-selinux, and --format=gnu, oldgnu, v7, ustar, pax
or posix. Owners are not restored, and archives are ustar with PAX records.

Exit status: 0 fine; 1 a failure or a difference; 2 a wrong command line or a name not found.
)";

// Ids for options that have no letter of their own to serve as one. They start at
// DOVRIK_OPTION_FIRST_ID so that they can't meet the letters, which take_option uses as ids for
// the rest.
enum {
  id_delete = DOVRIK_OPTION_FIRST_ID,
  id_zstd,
  id_overwrite,
  id_recursion,
  id_no_recursion,
  id_strip,
  id_exclude,
  id_exclude_vcs,
  id_null,
  id_no_dereference,
  id_one_file_system,
  id_no_same_permissions,
  id_anchored,
  id_not_anchored,
  id_wildcards,
  id_no_wildcards,
  id_match_slash,
  id_no_match_slash,
  // Refused by the parser before take_option is reached, which would accept an id it has no case
  // for.
  id_unsupported,
  id_format,
  id_owner,
  id_group,
  id_mode,
  id_mtime,
  // Has no case in take_option, so these options are accepted and do nothing.
  id_ignored,
};

constexpr auto value = DOVRIK_OPTION_REQUIRED;

// With letter 0 the option can't be written as a key, but its id may still be a letter:
// no-same-times has 'm' and acts like -m.
constexpr dovrik_option_t flag(std::string_view name, int id) {
  return {name, 0, DOVRIK_OPTION_FLAG, id};
}

// Names that mean the same share a letter, as extract and get do. find_key returns the first entry
// with a letter, so entries that share one must agree on the id and on whether they take a value.
constexpr dovrik_option_t options[] = {
    {"create", 'c'},
    {"extract", 'x'},
    {"get", 'x'},
    {"list", 't'},
    {"diff", 'd'},
    {"compare", 'd'},
    {"append", 'r'},
    {"catenate", 'A'},
    {"concatenate", 'A'},
    {"update", 'u'},
    flag("delete", id_delete),
    {"file", 'f', value},
    {"directory", 'C', value},
    {"files-from", 'T', value},
    {"gzip", 'z'},
    {"bzip2", 'j'},
    {"xz", 'J'},
    {"compress", 'Z'},
    {"uncompress", 'Z'},
    flag("zstd", id_zstd),
    {"to-stdout", 'O'},
    {"verbose", 'v'},
    {"keep-old-files", 'k'},
    flag("overwrite", id_overwrite),
    {"touch", 'm'},
    flag("recursion", id_recursion),
    flag("no-recursion", id_no_recursion),
    {"strip-components", 0, value, id_strip},
    {"exclude", 0, value, id_exclude},
    {"exclude-from", 'X', value},
    flag("exclude-vcs", id_exclude_vcs),
    flag("null", id_null),
    {"dereference", 'h'},
    flag("no-dereference", id_no_dereference),
    flag("one-file-system", id_one_file_system),
    {"same-permissions", 'p'},
    flag("no-same-permissions", id_no_same_permissions),
    {"owner", 0, value, id_owner},
    {"group", 0, value, id_group},
    {"mode", 0, value, id_mode},
    {"mtime", 0, value, id_mtime},
    {"version", 'V'},
    {"help", '?'},
    {"usage", '?'},

    flag("anchored", id_anchored),
    flag("no-anchored", id_not_anchored),
    flag("wildcards", id_wildcards),
    flag("no-wildcards", id_no_wildcards),
    flag("wildcards-match-slash", id_match_slash),
    flag("no-wildcards-match-slash", id_no_match_slash),

    // To pass over it would pack what was to stay out.
    flag("exclude-vcs-ignores", id_unsupported),

    {"format", 0, value, id_format},
    flag("no-same-times", 'm'),
    {"no-same-owner", 'o', DOVRIK_OPTION_FLAG, id_ignored},
    flag("same-owner", id_ignored),
    flag("numeric-owner", id_ignored),
    flag("no-numeric-owner", id_ignored),
    flag("overwrite-dir", id_ignored),
    flag("no-overwrite-dir", id_ignored),
    flag("no-xattrs", id_ignored),
    flag("no-acls", id_ignored),
    flag("no-selinux", id_ignored),
    flag("hard-dereference", id_ignored),
};

// Compared as whole components at any depth, so .git leaves out d/.git but not d/.git2.
constexpr const char* version_control[] = {
    ".git",       ".gitignore",   ".gitattributes", ".gitmodules", ".svn",      "CVS",
    ".cvsignore", "RCS",          "SCCS",           ".hg",         ".hgignore", ".hgtags",
    ".bzr",       ".bzrignore",   ".bzrtags",       "_darcs",      ".arch-ids", "{arch}",
    "=update",    "=meta-update", "=RELEASE-ID"};

// The pointer kept in the options also tells check_directories and catch_signals which operation
// was chosen, so each one needs a function of its own.
constexpr struct {
  int id;
  int (*run)(const opts_t&);
} operations[] = {
    {'c', dovrik_tar_cli_create},   {'x', dovrik_tar_cli_extract},
    {'t', dovrik_tar_cli_list},     {'d', dovrik_tar_cli_compare},
    {'r', dovrik_tar_cli_append},   {'u', dovrik_tar_cli_update},
    {'A', dovrik_tar_cli_catenate}, {id_delete, dovrik_tar_cli_delete},
};

// kind is a bit position in opts->compressions: -z given twice is still one bit, while -z with -j
// sets two, which creating refuses as a conflict.
constexpr struct {
  int id, kind;
} compressions[] = {{'z', DOVRIK_TAR_GZIP},
                    {'j', DOVRIK_TAR_BZIP2},
                    {'Z', DOVRIK_TAR_COMPRESS},
                    {'J', DOVRIK_TAR_XZ},
                    {id_zstd, DOVRIK_TAR_ZSTD}};

// The whole text has to be the number: empty text, a leading space or plus sign, and a value too
// large for T all fail. After a failure *number may have changed: 12x is refused but leaves 12
// there.
template <class T>
bool parse_number(std::string_view text, int base, T* number) {
  const auto parsed = std::from_chars(text.begin(), text.end(), *number, base);
  return parsed.ec == std::errc() && parsed.ptr == text.end();
}

// "NAME:ID", "ID" or "NAME".
void parse_owner(std::string_view text, std::string* name, uint32_t* id) {
  // Without a colon, npos + 1 wraps to 0 and the whole text is tried as the ID. So alice:1000
  // gives alice and 1000, 7 gives an empty name and 7, and alice gives alice and 0.
  const size_t colon = text.find(':');
  const bool has_id = parse_number(text.substr(colon + 1), 10, id);
  // Clears digits that parse_number stored from the start of a name, such as the 7 of 7up.
  if (!has_id) *id = 0;
  *name = has_id && colon == text.npos ? "" : text.substr(0, colon);
}

// Keeps the matching rules and the number of -C options met so far. In t -C d f -C s g the names
// get 0, 1 and 2, and packer_t enters that many directories before it takes each name.
void add_operand(std::string text, opts_t* opts) {
  opts->operands.push_back(opts->matching.name(std::move(text), true));
  opts->operands.back().directories = opts->directories.size();
}

// Calls add(line) for each line that is more than blanks, without the `blanks` at its end. Where
// the list has a NUL byte, such bytes end the lines, and all else belongs to them. 0, or the exit
// code.
template <class Add>
int read_list(const char* list, bool has_nulls, const char* blanks, Add add) {
  std::string text;
  dovrik_command_reader_t reader;
  int rc = reader.open(list);
  if (!rc) rc = reader.read_all(&text, INT_MAX);
  if (rc) return dovrik_tar_command.fail_on(list, rc);
  // A single NUL is enough, so the output of find -print0 is recognised without --null.
  has_nulls |= text.find('\0') != text.npos;
  for (std::string_view line : dovrik_split(text, has_nulls ? '\0' : '\n')) {
    // In a line of blanks alone nothing is found, and npos + 1 is 0, so the line becomes empty and
    // is dropped. A space at the end goes only from patterns: for -T the blanks are just the
    // carriage return, as a file name may end in a space.
    if (!has_nulls) line = line.substr(0, line.find_last_not_of(blanks) + 1);
    if (!line.empty()) add(std::string(line));
  }
  return 0;
}

// Returns the exit code for wrong usage, so that callers can pass it straight on.
int invalid(const char* what, const std::string& spelling) {
  dovrik_out_printf(stderr, "dovrik tar: invalid %s — %s\n", what, spelling.c_str());
  return usage.trouble;
}

// 0, or the exit code; so for all that parses.
int take_option(int id, const char* text, opts_t* opts) {
  // Ids found in these two tables have no case in the switch and reach the last return. A second
  // operation replaces the first, while compressions add up.
  for (const auto& operation : operations)
    if (operation.id == id) opts->operation = operation.run;
  for (const auto& compression : compressions)
    if (compression.id == id) opts->compressions |= 1 << compression.kind;
  dovrik_tar_writer_t::overrides_t& overrides = opts->overrides;
  switch (id) {
    case 'f':
      // Only the pointer is kept, here and for -C, so the text must outlive opts. It points into
      // argv.
      return opts->archive = text, 0;
    case 'C':
      return opts->directories.push_back(text), 0;
    case 'T':
      // The list is read at once, under the rules in force so far. A --null that comes later could
      // not change how it was split, so has_lists makes that an error.
      opts->has_lists = true;
      return read_list(text, opts->null_lists, "\r",
                       [&](std::string name) { add_operand(std::move(name), opts); });
    case id_null:
      if (opts->has_lists) return usage.fail("--null holds for the lists behind it: put it first");
      return opts->null_lists = true, 0;
    case 'h':
    case id_no_dereference:
      return opts->dereference = id == 'h', 0;
    case id_one_file_system:
      return opts->one_file_system = true, 0;
    case 'p':
    case id_no_same_permissions:
      return opts->keep_modes = id == 'p', 0;
    case 'O':
      return opts->to_stdout = true, 0;
    case 'v':
      return opts->verbose = true, 0;
    case 'm':
      return opts->touch = true, 0;
    case 'V':
      return opts->version = true, 0;
    case '?':
      return opts->help = true, 0;
    case 'k':
    case id_overwrite:
      return opts->keep_old_files = id == 'k', 0;
    case id_recursion:
    case id_no_recursion:
      return opts->matching.recursive = id == id_recursion, 0;
    case id_anchored:
    case id_not_anchored:
      return opts->matching.anchored = id == id_anchored, 0;
    case id_wildcards:
    case id_no_wildcards:
      return opts->matching.wildcards = id == id_wildcards, 0;
    case id_match_slash:
    case id_no_match_slash:
      return opts->matching.slash = id == id_match_slash, 0;
    case id_strip:
      if (parse_number(text, 10, &opts->strip_components) && opts->strip_components >= 0) return 0;
      return usage.fail("--strip-components=%s is not supported: give a number", text);
    case id_exclude:
      // The second argument is false for patterns and true for operands, because their defaults
      // differ: a name is matched from its start, a pattern behind any slash.
      return opts->excludes.push_back(opts->matching.name(text, false)), 0;
    case 'X':
      return read_list(text, false, " \t\r", [&](std::string pattern) {
        opts->excludes.push_back(opts->matching.name(std::move(pattern), false));
      });
    case id_exclude_vcs:
      // Built without opts->matching, so an earlier --anchored or --wildcards doesn't affect these
      // names. They are not recursive either: d/.git/x given as an operand is packed, while a walk
      // through d stops at .git itself.
      for (const char* name : version_control)
        opts->excludes.push_back({.text = name, .anchored = false, .recursive = false});
      return 0;
    case id_format:
      for (const char* tar : {"gnu", "oldgnu", "v7", "ustar", "pax", "posix"})
        if (strcmp(text, tar) == 0) return 0;
      return usage.fail("--format=%s is not supported: archives are ustar with PAX records", text);
    case id_owner:
      return parse_owner(text, &overrides.uname, &overrides.uid), 0;
    case id_group:
      return parse_owner(text, &overrides.gname, &overrides.gid), 0;
    case id_mode:
      // emplace gives the optional a value to parse into; it stays set after a failure, but that
      // ends the command. The limit covers the permission bits with set-user-ID, set-group-ID and
      // sticky: 0640 passes and 10000 does not.
      if (parse_number(text, 8, &overrides.mode.emplace()) && *overrides.mode <= 07777) return 0;
      return usage.fail("--mode=%s is not supported: give an octal number", text);
    case id_mtime:
      // Steps over one @, so @2000 and 2000 mean the same. In 2020-01-01 the number ends at the
      // first dash and not at the end of the text, so the date is refused.
      if (parse_number(text + (*text == '@'), 10, &overrides.mtime.emplace())) return 0;
      return usage.fail("--mtime=%s is not supported: give seconds since 1970", text);
  }
  return 0;
}

// The letter must not be NUL, since entries without a letter hold 0 and would match. With '?' left
// out, help can't be asked for in a word without a dash.
const dovrik_option_t* find_key(char letter) {
  for (const dovrik_option_t& option : options)
    if (option.letter == letter && letter != '?') return &option;
  return nullptr;
}

// Has to hold the letters of the operations table, because a first word without any of these is
// not read as keys.
constexpr char operation_keys[] = "Acdrtux";

// Tells whether the rest of a word is the value of the key before it, as in "xfa.tar", or keys, as
// in "cfz a.tgz". No word of keys has two operations, or o twice: "cfdoc" and "cfzoo" are names.
bool is_value(std::string_view word, std::string_view rest) {
  // Keys of other tars, which must not become the name of an archive: "cfP a.tar".
  const auto is_key = [](char c) { return find_key(c) || strchr("alPSW", c); };
  // The dot in xfa.tar is no key, so a.tar is the value. In cfvP the rest could all be keys, so P
  // is later refused as an invalid one and no archive named vP is made.
  if (!std::all_of(rest.begin(), rest.end(), is_key)) return true;
  // The rest has to take part in the repetition: doc in cfdoc adds d and c to the first c, so it
  // is a name, while fc has one operation and its c stays a key. An empty rest gives false, and
  // the value is then the next word.
  for (const std::string_view once : {operation_keys, "o"})
    if (rest.find_first_of(once) != rest.npos &&
        word.find_first_of(once) != word.find_last_of(once))
      return true;
  return false;
}

// The first word, when it is one of keys without a dash.
int parse_keys(dovrik_option_scan_t& scan, opts_t* opts) {
  // Only looked at until it proves to be keys. A word like vf has no operation in it and is left
  // to the scanner as a name.
  const char* word = scan.peek_word();
  if (!word || *word == '-' || !strpbrk(word, operation_keys)) return 0;
  // Keys with values take the words behind in turn: in cfC a d f, the archive is a, the directory
  // is d, and f is left as a name.
  for (const char* key = scan.take_word(); *key; key++) {
    const dovrik_option_t* option = find_key(*key);
    if (!option) return invalid("key", {*key});
    const char* text = nullptr;
    if (option->value == value) {
      // The value has used up the word, so there are no more keys to read.
      if (is_value(word, key + 1)) return take_option(option->id, key + 1, opts);
      if (!(text = scan.take_word())) return usage.fail("-%c: missing argument", *key);
    }
    if (const int code = take_option(option->id, text, opts)) return code;
  }
  return 0;
}

int dovrik_tar_cli_parse(int argc, char** argv, int index, opts_t* opts) {
  // index is the place of the word tar, so the scan begins behind it. parse_keys shares this scan
  // and must come first, as it may take words from the front.
  dovrik_option_scan_t scan(options, argc, argv, index + 1);
  if (const int code = parse_keys(scan, opts)) return code;
  for (dovrik_option_item_t item; scan.next(&item);) {
    // A word that starts with a dash is a name only after the options have ended. Before that,
    // even a lone dash goes on to the test for negative ids and is refused as an invalid option.
    if (item.id == DOVRIK_OPTION_OPERAND && (scan.options_ended() || *item.value != '-')) {
      add_operand(item.value, opts);
    } else if (item.id == DOVRIK_OPTION_MISSING_VALUE) {
      return usage.fail("%s: missing argument", item.spelling().c_str());
    } else if (item.id < 0) {
      return invalid("option", item.spelling());
    } else if (item.id == id_unsupported) {
      return usage.fail("--%s is not supported", std::string(item.name).c_str());
    } else if (const int code = take_option(item.id, item.value, opts)) {
      return code;
    }
  }
  return 0;
}

// When packing, each name has the -C before it; otherwise all of them together lead to one place.
int check_directories(const opts_t& opts) {
  if (opts.operands.empty()) return 0;
  // The counts can't fall from one operand to the next, so the first and the last hold the
  // smallest and the largest.
  const size_t first = opts.operands.front().directories, last = opts.operands.back().directories;
  const bool packs = opts.operation == dovrik_tar_cli_create ||
                     opts.operation == dovrik_tar_cli_append ||
                     opts.operation == dovrik_tar_cli_update;
  // In cf a t -C d there is one directory but the last name has 0, so nothing would ever be taken
  // from d.
  if (packs && last < opts.directories.size())
    return usage.fail("-C holds for the names behind it: put it before them");
  // In xf a -C x t -C d d the counts are 1 and 2, so the names would lead to two places.
  if (!packs && first < last) return usage.fail("-C between names is not supported here");
  return 0;
}

// Ctrl-C ends the work in good order, which removes what is half written. A closed pipe ends tar
// silently like any other tool, where there is nothing to remove.
void catch_signals(const opts_t& opts) {
  // While SIGPIPE is ignored, a write to a closed pipe fails with an error that the operation can
  // handle. The former handler is kept, because a parent process may already have set the signal
  // to be ignored.
  const auto on_closed_pipe = signal(SIGPIPE, SIG_IGN);
  dovrik_signals_install();
  dovrik_interrupt_register(&dovrik_interrupted);
  const auto run = opts.operation;
  // Compared by function, so -c counts only when the archive goes to standard output, and -x only
  // with -O; otherwise a file could be left half written.
  if (run == dovrik_tar_cli_list || run == dovrik_tar_cli_compare ||
      (run == dovrik_tar_cli_extract && opts.to_stdout) ||
      (run == dovrik_tar_cli_create && opts.is_piped()))
    signal(SIGPIPE, on_closed_pipe);
}

// The whole line is parsed before version or help is answered, so a wrong option beside --help
// still gives an error. Both are answered before the operation is asked for, as they need none.
int dovrik_cmd_tar_main(const dovrik_cli_options_t*, int argc, char** argv, int index) {
  opts_t opts;
  if (const int code = dovrik_tar_cli_parse(argc, argv, index, &opts)) return code;
  if (opts.version) return dovrik_tar_command.version();
  if (opts.help) return dovrik_tar_command.help(help, argv[0]);
  if (!opts.operation)
    return usage.fail(
        "you must specify one of -c, -x, -t, -d, -r, -A, -u or --delete\n"
        "Try `dovrik tar --help' for more information.");
  // Has to wait for the complete line, since the operation may stand behind the names and their
  // -C.
  if (const int code = check_directories(opts)) return code;
  catch_signals(opts);
  return dovrik_tar_command.finish(opts.operation(opts));
}

}  // namespace

// Ties the name, the help text and the main function together; nothing else here calls that
// function.
DOVRIK_SUBCMD(tar) = {.name = "tar", .help = help, .main = dovrik_cmd_tar_main};
