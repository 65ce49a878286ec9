// parallel: runs a command for each item, several at a time.
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <climits>
#include <cmath>
#include <csignal>

#include "base/io_interrupt.h"
#include "parallel/parallel.h"
#include "parallel/parallel_jobs.h"
#include "subcmd_gnu/command.h"
#include "text/regex.h"

namespace {

// Turns a command line in the style of GNU parallel into options, a command template and lists of
// inputs, then has the library run the jobs. All of it gathers in one request_t, which passes
// through reading the options, reading the words, checking and loading the files, in that order.
// Files are only noted while words are read and are opened after the checks, so a bad combination
// is refused before any file is touched. The last step runs the jobs and turns the library's
// result into an exit code.
constexpr char usage[] = R"(Usage: dovrik parallel [options] command [::: args | :::: file] ...

Run command on each input in parallel.  GNU parallel-compatible core.

Input sources:
  ::: ARG...            these words
  :::: FILE...          the lines of each file
  (none)                the lines of standard input
  Several sources run in all their combinations.

Replacement strings:
  {}    full input          {.}   no extension       {/}  basename
  {//}  dirname             {/.}  base without extension
  {#}   job sequence number {%}   slot
  {n}   nth column, from 1; also {.n} {/n} {//n} {/.n}
  {col} a named column, with --header and --colsep
  Values are quoted for the shell.  Without any of these the input is appended.

Options:
  -j, --jobs N          jobs at once, or N% of the CPUs (default: one a CPU; 0: no limit)
  -k, --keep-order      print the output in the order of the input
      --line-buffer     print lines as they arrive
      --tag             prefix each line with the input
      --tagstring TEXT  the template of that prefix
  -C, --colsep REGEX    split each input into columns
      --header          the first line names the columns
      --xapply          take the sources side by side; the shortest decides
      --dry-run         print the commands without running them
      --results DIR     save each job's output under DIR
      --joblog FILE     write a line for each job to FILE
      --timeout TIME    end a job after so many seconds, or 5m, 2h
      --retries N       try a failed job up to N more times
      --delay SECONDS   pause between two starts
      --shuf            run the jobs in random order
  -0, --null            inputs end with NUL
  -N, --max-args N      inputs a command
  -L, --max-lines N     lines a command
      --pipe            feed blocks of standard input to the commands
      --block SIZE      bytes a block, or 64k, 10M, 1G (default 1M)
      --bar, --eta, --progress   show how far the run is
      --halt RULE       now,fail=N or soon,success=N and the like
  -a, --arg-file FILE   add the lines of FILE as a source
  -h, --help            show this text
)";

constexpr dovrik_command_t command = {"parallel", 1};
// 130 is 128 + 2, what a shell reports for a command ended by SIGINT, and it is used here for the
// other caught signals too. The cap keeps a large count of failed jobs from wrapping, as an exit
// status has only 8 bits.
constexpr int bad_usage = 2, interrupted = 130, most_failures = 101;

// Ids for the options without a letter. They start where the library allows, so they can't meet
// the letters that share the switch in set_option.
enum {
  line_buffer = DOVRIK_OPTION_FIRST_ID,
  tag,
  tagstring,
  header,
  xapply,
  dry_run,
  results,
  joblog,
  timeout,
  retries,
  delay,
  shuf,
  blocks,
  block,
  bar,
  eta,
  progress,
  halt,
};

constexpr auto flag = DOVRIK_OPTION_FLAG, valued = DOVRIK_OPTION_REQUIRED;
constexpr dovrik_option_t options[] = {
    {"jobs", 'j', valued},
    {"keep-order", 'k'},
    {"line-buffer", 0, flag, line_buffer},
    {"tag", 0, flag, tag},
    {"tagstring", 0, valued, tagstring},
    {"colsep", 'C', valued},
    {"header", 0, flag, header},
    {"xapply", 0, flag, xapply},
    {"dry-run", 0, flag, dry_run},
    {"results", 0, valued, results},
    {"joblog", 0, valued, joblog},
    {"timeout", 0, valued, timeout},
    {"retries", 0, valued, retries},
    {"delay", 0, valued, delay},
    {"shuf", 0, flag, shuf},
    {"null", '0'},
    {"max-args", 'N', valued},
    {"max-lines", 'L', valued},
    {"pipe", 0, flag, blocks},
    {"block", 0, valued, block},
    {"bar", 0, flag, bar},
    {"eta", 0, flag, eta},
    {"progress", 0, flag, progress},
    {"halt", 0, valued, halt},
    {"arg-file", 'a', valued},
    {"help", 'h'},
};

// Everything a run needs. The options and file paths point into argv, while the command and the
// inputs are strings of their own.
struct request_t {
  dovrik_parallel_opts_t opts;
  std::string command;
  std::vector<dovrik_parallel_source_t> sources;
  std::vector<std::pair<size_t, const char*>> files;  // which source each of them fills

  void add_file(const char* path) {
    // The count before the new source is added is its index, so this reserves a place in order:
    // after two ::: sources the file gets index 2.
    files.emplace_back(sources.size(), path);
    sources.emplace_back();
  }
};

// ---- Values

struct unit_t {
  char suffix;
  double factor;
};

// A number that is not negative, times the factor of its suffix or else `plain`.
bool parse_amount(std::string_view text, std::initializer_list<unit_t> units, double plain,
                  double* amount) {
  // Suffixes are matched by case, and the first match wins.
  const auto unit = std::find_if(units.begin(), units.end(),
                                 [&](unit_t unit) { return text.ends_with(unit.suffix); });
  if (unit != units.end()) text.remove_suffix(1);
  const auto [end, error] = std::from_chars(text.begin(), text.end(), *amount);
  *amount *= unit != units.end() ? unit->factor : plain;
  // Everything up to the suffix must be a number. from_chars also reads "inf" and "nan", which the
  // last two tests refuse.
  return error == std::errc() && end == text.end() && *amount >= 0 && std::isfinite(*amount);
}

bool parse_count(const char* text, int* count, int least = 0) {
  int64_t number = 0;
  // The bounds lie within int, so a number that passes survives the cast.
  const bool good = dovrik_command_parse_number(text, least, INT_MAX, &number);
  *count = int(number);
  return good;
}

bool parse_jobs(std::string_view text, int* jobs) {
  constexpr int most = 100000;
  // Gives -1, the value that any negative number is clamped to as well.
  if (text.empty()) return *jobs = -1, true;
  const bool share = text.ends_with('%');
  int64_t number;
  // Subtracts the bool as 0 or 1, which leaves a percent sign out of the digits. A lone "%" then
  // has no digits and is refused.
  const char* digits_end = text.end() - share;
  const auto [end, error] = std::from_chars(text.begin(), digits_end, number);
  if (error != std::errc() || end != digits_end) return false;
  *jobs = int(std::clamp<int64_t>(number, -1, most));
  // 50% of 8 CPUs is 4. 10% of 4 CPUs comes to 0, which would mean no limit, so it is raised to 1.
  // The clamp before this keeps the product within int on up to 21474 CPUs.
  if (share) *jobs = std::max(1, *jobs * dovrik_parallel_ncpu() / 100);
  return true;
}

bool parse_timeout(const char* text, int* ms) {
  double amount = 0;
  // Gives milliseconds: "30" becomes 30000 and "1.5m" becomes 90000. The result is rounded up, so
  // a tiny timeout such as 0.0001 becomes 1 and not 0, and it is held to the range of int.
  if (!parse_amount(text, {{'s', 1e3}, {'m', 60e3}, {'h', 3600e3}}, 1e3, &amount)) return false;
  *ms = int(std::min<double>(std::ceil(amount), INT_MAX));
  return true;
}

bool parse_block_size(const char* text, size_t* size) {
  // Powers of 1024, so "64k" is 65536. The product g * g, 2 to the power 60, is the ceiling that
  // keeps the cast to a 64-bit size_t in range.
  constexpr double k = 1 << 10, m = 1 << 20, g = 1 << 30;
  double amount = 0;
  if (!parse_amount(text, {{'k', k}, {'K', k}, {'m', m}, {'M', m}, {'g', g}, {'G', g}}, 1, &amount))
    return false;
  *size = size_t(std::min(amount, g * g));
  return true;
}

bool is_expression(const char* pattern) {
  // Compiled only to see whether it can be, so that a bad pattern is refused before any job
  // starts. The options keep the text, not this object.
  dovrik_regex_t* regex = dovrik_parallel_compile_colsep(pattern);
  const bool good = regex != nullptr;
  dovrik_regex_free(regex);
  return good;
}

// False for a malformed value.
bool set_option(int id, const char* value, dovrik_parallel_opts_t* opts) {
  // Filled by the parse of --halt and then dropped, since only the verdict on the text matters
  // here.
  dovrik_parallel_halt_t rule;
  // clang-format off
  switch (id) {
    case 'j': return parse_jobs(value, &opts->jobs);
    // Stores the pointer first and tests it after. A refused value ends the run, so the bad text
    // is never used.
    case 'C': return is_expression(opts->colsep = value);
    case 'N': return parse_count(value, &opts->max_args, 1);
    case 'L': return parse_count(value, &opts->max_lines, 1);
    case retries: return parse_count(value, &opts->retries);
    case timeout: return parse_timeout(value, &opts->timeout_ms);
    case delay: return parse_amount(value, {}, 1, &opts->delay_sec);
    case block: return parse_block_size(value, &opts->block_size);
    case halt: return dovrik_parallel_parse_halt(opts->halt = value, &rule);
    case 'k': opts->keep_order = true; break;
    case '0': opts->null_sep = true; break;
    case line_buffer: opts->line_buffer = true; break;
    case tag: opts->tag = true; break;
    // Asking for a template also turns the prefix on, with no need for --tag.
    case tagstring: opts->tag = true, opts->tagstring = value; break;
    case header: opts->header = true; break;
    case xapply: opts->xapply = true; break;
    case dry_run: opts->dry_run = true; break;
    case results: opts->results_dir = value; break;
    case joblog: opts->joblog = value; break;
    case shuf: opts->shuf = true; break;
    case blocks: opts->pipe = true; break;
    // The three displays share one field, so the last one given wins.
    case bar: opts->progress = DOVRIK_PARALLEL_BAR; break;
    case eta: opts->progress = DOVRIK_PARALLEL_ETA; break;
    case progress: opts->progress = DOVRIK_PARALLEL_COUNTER; break;
  }
  // clang-format on
  return true;
}

// ---- The command line. These return -1 to go on, else the exit code.

int refuse(const std::string& why) {
  // The message holds words typed by the user and goes in as an argument, so a percent sign in
  // them is not read as a format.
  command.say("%s", why.c_str());
  return bad_usage;
}

// Leaves *index at the first word that is no option.
int read_options(int argc, char** argv, int* index, request_t* request) {
  dovrik_option_scan_t scan(options, argc, argv, *index);
  *index = argc;
  for (dovrik_option_item_t item; scan.next(&item);) {
    // Stops at the first word of the command, which keeps the command's own options out of this
    // scan: in "-k grep -n x" the -n belongs to grep.
    if (item.id == DOVRIK_OPTION_OPERAND) return *index = item.index, -1;
    if (item.id == DOVRIK_OPTION_MISSING_VALUE && item.option->letter == 'a')
      return refuse("-a needs a file");
    if (item.id < 0) return refuse("unknown option '" + std::string(item.word) + "'");
    // Written as it is and not as a format, because the text contains percent signs.
    if (item.id == 'h') return dovrik_command_stdout().write(usage), command.finish(0);
    // The item still goes on to set_option, which has no case for this letter and so returns true.
    if (item.id == 'a') request->add_file(item.value);
    // Accepts the GNU spelling "--header :". The table gives --header no value, so the colon would
    // otherwise be taken for the command.
    if (item.id == header && scan.peek_word() && strcmp(scan.peek_word(), ":") == 0)
      scan.take_word();
    if (!set_option(item.id, item.value, &request->opts))
      return refuse("invalid value '" + std::string(item.value) + "' for --" +
                    std::string(item.option->name));
  }
  return -1;
}

void add_items(std::string_view word, bool whole, dovrik_parallel_source_t* items) {
  // Drops the line ends at the tail, so "a\nb\n\n" gives a and b and no empty item. If there is
  // nothing else in the word, npos + 1 wraps to 0 and the word becomes empty.
  if (!whole) word = word.substr(0, word.find_last_not_of('\n') + 1);
  for (size_t end; !whole && (end = word.find('\n')) != word.npos; word.remove_prefix(end + 1))
    items->emplace_back(word.substr(0, end));
  // Adds what follows the last line break, or the whole word with -0. Each word thus yields at
  // least one item, even an empty one.
  items->emplace_back(word);
}

int read_words(std::span<char*> words, request_t* request) {
  // The section being read. It is empty until the first ::: or ::::, and words up to there belong
  // to the command.
  std::string_view separator;
  for (size_t i = 0; i < words.size(); i++) {
    const std::string_view word = words[i];
    // Refused by name, or it would be taken for a plain word of the command or an input.
    if (word == ":::+" || word == "::::+")
      return refuse(std::string(word) + " is not supported; use --xapply");
    if (word == ":::" || word == "::::") {
      separator = word;
      if (word == ":::")
        request->sources.emplace_back();
      else if (i + 1 == words.size() || std::string_view(words[i + 1]).starts_with(":::"))
        return refuse(":::: needs a file");
    } else if (separator.empty()) {
      // Words are joined by single spaces without new quotes, so "echo" and "a b" become echo a b,
      // which the shell splits again.
      request->command.append(i ? " " : "").append(word);
    } else if (separator == ":::") {
      // back() is the source that the latest ::: opened, so there is one to add to. Under -0 a
      // word is kept whole, line breaks included.
      add_items(word, request->opts.null_sep, &request->sources.back());
    } else {
      // Each file is a source of its own, so two files after one :::: are combined with each other
      // and not read as one list.
      request->add_file(words[i]);
    }
  }
  // Without a command the template is just the input.
  if (request->command.empty()) request->command = "{}";
  return -1;
}

int check_request(const request_t& request) {
  const dovrik_parallel_opts_t& opts = request.opts;
  // The tag text is a template too, so both are searched. The fallback to "" is needed because a
  // string_view can't be made from the null of an unset tagstring.
  for (const std::string_view text : {std::string_view(request.command), {opts.tagstring ?: ""}})
    if (const std::string token = dovrik_parallel_foreign_token(text); !token.empty())
      return refuse(token + " is not supported");
  // A count of 1 shapes nothing, so -N 1 is allowed with several sources. Under --pipe it is
  // refused all the same, as the test below takes any count that isn't zero.
  const bool shapes_items = opts.max_args > 1 || opts.max_lines > 1 || opts.colsep || opts.header;
  if (shapes_items && request.sources.size() > 1)
    return refuse("-N, -L, -C and --header take a single input source");
  if (opts.pipe && (!request.sources.empty() || opts.max_args || opts.max_lines || shapes_items ||
                    opts.null_sep))
    return refuse(
        "--pipe takes blocks of lines from standard input: no sources, -N, -L, -C, -0 or --header");
  return -1;
}

int read_files(request_t* request) {
  const bool null_sep = request->opts.null_sep;
  // Sources are found by index, because the vector may have moved while more were added.
  for (const auto& [source, path] : request->files) {
    dovrik_parallel_source_t& items = request->sources[source];
    if (const int rc = dovrik_command_read_lines(path, null_sep ? '\0' : '\n', &items))
      return command.fail("cannot open '%s': %s", path, strerror(-rc));
    // Removes the carriage return that a file with CRLF line ends leaves on each line. With -0 the
    // items are kept byte for byte.
    for (std::string& item : items)
      if (!null_sep && item.ends_with('\r')) item.pop_back();
  }
  return -1;
}

// ---- Running

int g_signalled;

// Jobs have sessions of their own: only we hear of these signals, and must end them.
void catch_signals() {
  dovrik_interrupt_register(&g_signalled);
  // A closed output then shows up as a failed write with EPIPE, which run can handle, where the
  // default action would kill this process and leave the jobs behind.
  signal(SIGPIPE, SIG_IGN);
  const auto handler = [](int) {
    dovrik_flag_set(&g_signalled, 1);
    // The jobs are gone long before. We may be held by a reader that doesn't read.
    signal(SIGALRM, [](int) { _exit(interrupted); });
    // Allows two seconds for ending the jobs and leaving in the normal way, after which the alarm
    // ends the process. A second signal starts the two seconds again.
    alarm(2);
  };
  for (const int sig : {SIGINT, SIGQUIT, SIGTERM, SIGHUP})
    if (signal(sig, handler) == SIG_IGN) signal(sig, SIG_IGN);  // nohup, or a background job
}

int run(const request_t& request) {
  // The request is const, so the two settings below go into a separate options object, freed
  // before the result is looked at.
  dovrik_parallel_opts_t* opts = dovrik_parallel_opts_new(&request.opts);
  if (!opts) return command.fail("out of memory");
  opts->check_interrupt = true;
  opts->stops_with_us = true;
  // Installed only now, so while the files are still being read a Ctrl-C ends the process at once.
  catch_signals();
  const int rc = dovrik_parallel_run(opts, request.command.c_str(), request.sources, STDIN_FILENO,
                                     stdout, stderr);
  // Asks the options object for the count, so it has to come before the free.
  if (const int cut = dovrik_parallel_truncated_jobs(opts))
    command.say("[dovrik-truncated: output — %d job(s) exceeded cap]", cut);
  dovrik_parallel_opts_free(opts);
  if (rc == DOVRIK_ERR_PARALLEL_INTERRUPTED) return interrupted;
  // The reader has gone away, so the run ends with a failure status and no message.
  if (rc == -EPIPE) return command.trouble;
  if (rc == DOVRIK_ERR_PARALLEL_NOMEM) return command.fail("error %d (too many jobs)", rc);
  if (rc == DOVRIK_ERR_PARALLEL_RESOURCE) return command.fail("error %d (no thread to be had)", rc);
  // The library's own codes were dealt with above, and any other negative one is taken as an
  // errno. The rest is a count of failed jobs: 3 exits with 3, and 250 exits with 101.
  return rc < 0 ? command.fail("error %d (%s)", rc, strerror(-rc)) : std::min(rc, most_failures);
}

int dovrik_cmd_parallel_main(const dovrik_cli_options_t*, int argc, char** argv, int index) {
  request_t request;
  int first = index + 1;
  int code = read_options(argc, argv, &first, &request);
  // When the options used up the whole line, first equals argc and the span is empty. Each step
  // runs only while code is still negative, so the first exit code ends the chain.
  if (code < 0) code = read_words({argv + first, argv + argc}, &request);
  if (code < 0) code = check_request(request);
  if (code < 0) code = read_files(&request);
  return code < 0 ? run(request) : code;
}

}  // namespace

DOVRIK_SUBCMD(parallel) = {.name = "parallel", .help = "", .main = dovrik_cmd_parallel_main};
