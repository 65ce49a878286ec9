/*
 * Carries a compressor command from its arguments to its exit code. run takes the mode from the
 * word and then from the options, and gives the operands one by one to operand, which sorts out
 * folders and special files and sends the rest to process. There the output is named, both ends
 * are opened and convert pumps the data through the family's codec; commit then puts a finished
 * file in place and removes the input. The mode flags are shared by all these steps and must be
 * settled before the first operand. A false from any step makes the exit code 1, but the remaining
 * operands are still worked on.
 */
#include "subcmd_gnu/compress/compressor.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <climits>

#include "base/version.h"
#include "platform/dir.h"

namespace {

// Every letter here has its case in take_common_option. That switch also knows 'z' and the digits,
// which a family has to add to its own table.
constexpr dovrik_option_t common_options[] = {
    {"stdout", 'c'},  {"to-stdout", 'c'}, {"decompress", 'd'}, {"uncompress", 'd'},
    {"test", 't'},    {"keep", 'k'},      {"force", 'f'},      {"quiet", 'q'},
    {"verbose", 'v'}, {"help", 'h'},      {"version", 'V'},    {"license", 'L'},
};

constexpr char licence_notice[] =
    "This command is a part of dovrik and is distributed on the same terms.\n"
    "It comes without any warranty, as far as the law allows.\n";

// The names in a folder, read before anything in it changes. 0 or a negative errno.
int names_in(const std::string& folder, std::vector<std::string>* names) {
  dovrik_platform_dir_t dir(folder);
  *names = dir.names();
  return -dir.error();
}

}  // namespace

int dovrik_compressor_t::run(int argc, char** argv, int index, bool decompresses, bool cat) {
  decompress = decompresses, to_stdout = cat;
  // Reads `decompress` anew at each call, so its answer can change once the options are in. `cat`
  // is the word's own flag, which -c doesn't touch.
  const auto word = [&] { return cat ? cat_word : decompress ? decompress_word : compress_word; };
  command.name = word().name;

  std::vector<dovrik_option_t> table = more_options;
  table.insert(table.end(), std::begin(common_options), std::end(common_options));
  std::vector<std::string> operands;
  dovrik_option_scan_t scan(table, argc, argv, index + 1);
  for (dovrik_option_item_t item; scan.next(&item);) {
    if (item.id == DOVRIK_OPTION_OPERAND)
      operands.emplace_back(item.value);
    else if (!take_common_option(item.id) && !take_option(item))
      return usage_exit;
  }

  // These wait until the whole line is scanned, so a wrong option wins over --help. Of the three,
  // the version comes first, then the licence, then the help.
  if (version_) return command.version();
  if (license_) {
    dovrik_command_stdout().format("dovrik %s %s\n%s", compress_word.name, DOVRIK_VERSION,
                                   licence_notice);
    return command.finish(0);
  }
  if (help_) return command.help(word().help, argv[0]);
  if (!accept_call()) return 1;
  if (usage_exit == 1) command.name = word().name;
  // Waiting for a terminal counts as a usage mistake. The temporary command is there because
  // `command` would return 1, not usage_exit.
  if (operands.empty() && isatty(STDIN_FILENO))
    return dovrik_command_t{command.name, usage_exit}.fail("no files");
  if (operands.empty()) operands.emplace_back("-");

  bool fine = true;
  // &= has no short circuit, so a failed operand doesn't keep the later ones from being processed.
  for (const std::string& path : operands) fine &= operand(path);
  return command.finish(fine ? 0 : 1);
}

// Returns false only for an id it doesn't know, which run then offers to take_option. The cases
// return the value they assign, so they must come out true.
bool dovrik_compressor_t::take_common_option(int id) {
  switch (id) {
    case 'c':
      return to_stdout = true;
    case 'd':
      return decompress = true;
    case 't':
      return decompress = test = true;
    case 'z':
      // Takes back an earlier -d or -t; the assignment yields false, hence the negation. The last
      // of these options wins.
      return !(decompress = test = false);
    case 'k':
      return keep = true;
    case 'f':
      return force = true;
    case 'q':
      return quiet = true;
    case 'v':
      return verbose = true;
    case 'h':
      return help_ = true;
    case 'V':
      return version_ = true;
    case 'L':
      return license_ = true;
  }
  if (id < '0' || id > '9') return false;
  level = id - '0';
  return true;
}

bool dovrik_compressor_t::take_option(const dovrik_option_item_t& item) {
  command.say("unknown option: %s", item.spelling().c_str());
  return false;
}

void dovrik_compressor_t::report(const job_t& job) {
  if (verbose) fprintf(stderr, "%s: done\n", job.path);
}

// `quiet` hides only the message: the false still leads to exit code 1.
bool dovrik_compressor_t::pass_over(const std::string& path, const char* why) {
  if (!quiet) command.say("%s: %s", path.c_str(), why);
  return false;
}

bool dovrik_compressor_t::operand(const std::string& path) {
  if (path == "-") return process(path);
  struct stat info;
  // When the input is to be replaced, a link is looked at itself and then refused as no regular
  // file. With -c or -t it is followed, as nothing is removed.
  if ((writes_files() ? lstat : stat)(path.c_str(), &info)) return pass_over(path, strerror(errno));
  if (S_ISDIR(info.st_mode)) return recursive ? walk(path) : pass_over(path, "is a directory");
  if (writes_files() && !S_ISREG(info.st_mode)) return pass_over(path, "not a regular file");
  return process(path);
}

bool dovrik_compressor_t::walk(const std::string& folder) {
  std::vector<std::string> names;
  // The list is complete before the first file is processed, so outputs created during the walk
  // are not taken as inputs.
  if (const int rc = names_in(folder, &names)) return pass_over(folder, strerror(-rc));
  bool fine = true;
  for (const std::string& name : names) {
    const std::string path = folder + "/" + name;
    struct stat info;
    // A file that vanished since the folder was read is no failure. Links, pipes and devices match
    // no branch and are skipped without a word.
    if (lstat(path.c_str(), &info) != 0)
      fine &= errno == ENOENT || pass_over(path, strerror(errno));
    else if (S_ISDIR(info.st_mode))
      fine &= walk(path);
    else if (S_ISREG(info.st_mode))
      fine &= process(path);
  }
  return fine;
}

// Sets *output and returns whether to go on. Compressing appends the suffix; decompressing tries
// the tar suffixes first, then the others, then the main one.
bool dovrik_compressor_t::name_output(const std::string& path, std::string* output) {
  if (!decompress) {
    *output = path + suffix;
    // PATH_MAX includes the ending NUL, so a name of exactly that length is already too long.
    if (output->size() >= PATH_MAX) command.say("%s: %s", path.c_str(), too_long_text);
    return output->size() < PATH_MAX;
  }
  // Without a slash, rfind returns npos, and adding 1 wraps to 0, which keeps the whole path.
  const std::string_view name = std::string_view(path).substr(path.rfind('/') + 1);
  const auto replace = [&](std::string_view old, const char* with) {
    // Something must remain before the suffix: "a.tbz2" with ".tbz2" becomes "a.tar", but a file
    // called just ".bz2" doesn't match ".bz2".
    if (name.size() <= old.size() || !name.ends_with(old)) return false;
    *output = path.substr(0, path.size() - old.size()) + with;
    return true;
  };
  for (const std::string_view old : tar_suffixes)
    if (replace(old, ".tar")) return true;
  for (const std::string_view old : other_suffixes)
    if (replace(old, "")) return true;
  if (replace(suffix, "")) return true;
  *output = path;
  if (!force && !quiet) command.say(no_suffix_text, path.c_str(), suffix.c_str());
  // With force the output name equals the input's, a case that commit has to recognise.
  return force;
}

bool dovrik_compressor_t::process(const std::string& path) {
  const bool to_file = writes_files() && path != "-";
  std::string output;
  if (path != "-" && !to_stdout && !test && !name_output(path, &output)) return false;
  // lstat also finds a link that points nowhere, so such a name counts as taken.
  if (struct stat taken; to_file && !force && lstat(output.c_str(), &taken) == 0) {
    if (!quiet)
      command.say("%s already exists; %s (use -f)", output.c_str(),
                  decompress ? "not overwritten" : kept_text);
    return false;
  }

  // What is to be removed must be a file still, not a link or a pipe put there since it was seen.
  dovrik_command_reader_t input;
  // O_NOFOLLOW makes the open fail on a link, and O_NONBLOCK keeps it from hanging on a pipe
  // without a writer, so that the type check below is reached.
  if (const int rc = input.open(path.c_str(), to_file ? O_NOFOLLOW | O_NONBLOCK : 0))
    return !command.fail_on(path, rc);
  if (to_file && !S_ISREG(input.info().st_mode)) return pass_over(path, "not a regular file");
  dovrik_output_file_t successor;
  if (const int rc = to_file ? successor.replace(output) : 0)
    return !command.fail("cannot create %s: %s", output.c_str(), strerror(-rc));

  const dovrik_arena_scope_t arena;
  dovrik_sink_t nowhere = dovrik_sink_to_nowhere();
  // The job refers to `input`'s info and to arena memory, so both are declared before it. Testing
  // still runs the whole decoder and only discards its result.
  job_t job{path.c_str(), input.info(), arena, dovrik_source_from_fd(arena, input.fd()),
            test || list
                ? &nowhere
                : dovrik_sink_to_fd(arena, to_file ? successor.out().fd() : STDOUT_FILENO)};
  if (!made(job.in) || !made(job.out) || !convert(job)) return false;
  if (to_file && !commit(job, output, successor)) return false;
  report(job);
  return true;
}

bool dovrik_compressor_t::convert(job_t& job) {
  // The codec sits at one end: decompressing pumps from a decoder around job.in to job.out,
  // compressing from job.in to an encoder around job.out. The decoder is also kept in the job,
  // where later methods can reach it.
  dovrik_source_t* source = decompress ? job.decoder = make_decoder(job) : job.in;
  dovrik_sink_t* sink = decompress ? job.out : make_encoder(job);
  if (!source || !sink) return false;
  int rc = dovrik_source_pump(source, sink);
  if (rc == 0) rc = dovrik_sink_finish(sink);
  // The two ends are asked before the codec, so a full disk is told as a write error and not in
  // the codec's words.
  if (job.out->status < 0)
    command.say("%s: write error: %s", job.path, strerror(-job.out->status));
  else if (job.in->status < 0)
    command.say("%s: read error: %s", job.path, strerror(-job.in->status));
  else if (rc)
    command.say("%s: %s", job.path, error_text(job, rc));
  return rc == 0;
}

// The order protects the data: the successor is closed without error, then takes its name, and
// only then is the input unlinked. A failure at any step returns before the next one.
bool dovrik_compressor_t::commit(const job_t& job, const std::string& output,
                                 dovrik_output_file_t& successor) {
  struct stat model = job.info;
  // Keeps only the permission bits, so 0104755 becomes 0755 and set-user-ID is not passed on.
  model.st_mode &= 0777;
  successor.keep_mode_and_owner(model, job.path);
  successor.keep_times(model);
  const std::string temporary = successor.temporary();
  if (const int rc = successor.close(synchronous))
    return !command.fail("%s: close error: %s", job.path, strerror(-rc));
  if (const int rc = successor.commit(force))
    return !command.fail("cannot rename %s -> %s: %s", temporary.c_str(), output.c_str(),
                         strerror(-rc));
  // If both names are the same, the successor has already taken the input's place, and unlinking
  // would delete the result.
  if (keep || output == job.path || unlink(job.path) == 0) return true;
  return !command.fail("cannot remove %s: %s", job.path, strerror(errno));
}
