// entropy: estimates the min-entropy of a noise source from its bytes.
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cinttypes>

#include "base/base64.h"
#include "base/buffer.h"
#include "subcmd_gnu/command.h"
#include "text/entropy/entropy.h"

namespace {

// Loads a byte sequence from a file, standard input, hex or base64 text, then prints min-entropy
// estimates for it, with an IID verdict and a restart test where asked. The main function folds
// the options into one settings_t, reads the samples, checks them against those settings and only
// then reports. Each step before the report returns go_on or the exit code to leave with. The
// report relies on the checks: the restart test needs rows that divide the input evenly. This text
// is also a printf format whose one argument is the program name, so a literal percent sign in it
// must be doubled.
constexpr char usage[] = R"(Usage: %s entropy [OPTIONS] [FILE]

Estimate the min-entropy of a byte sequence using
NIST SP 800-90B estimators (§6.3).

Input methods (mutually exclusive):
  -f, --file FILE         Read raw bytes from FILE
      --hex=<string>      Input as hex-encoded string
      --b64=<string>      Input as base64-encoded string
                          (default: read raw bytes from stdin)

Options:
      --estimator=NAME    Run only the named estimator (repeatable)
                          Names: mcv, collision, markov, compression,
                                 t-tuple, lrs, multimcw, lag,
                                 multimmc, lz78y
                          (default: all applicable)
      --no-iid            Skip IID testing (default: enabled)
      --iid-only          Run only IID tests, no estimation
      --restart-rows N    Run §3.1.4 restart test (N restart rows,
                          input interpreted as N×C row-major matrix)
  -n N,  --limit NBYTES   Read at most NBYTES (default: 4 MiB)
      --verbose           Show per-estimator internal statistics
      --alphabet SIZE     Set alphabet size k (default: 256)
  -h, --help              Show this usage

NIST SP 800-90B estimators:
  mcv            Most Common Value (frequency-based)
  collision      Collision Estimate (binary data only)
  markov         Markov Estimate (binary data only)
  compression    Compression Estimate (binary only, Maurer stat)
  t-tuple        t-Tuple Estimate (overlapping tuples)
  lrs            Longest Repeated Substring
  multimcw       Multi MCW Prediction
  lag            Lag Prediction
  multimmc       MultiMMC Prediction
  lz78y          LZ78Y Prediction

Output: per-estimator min-entropy in bits/sample.
Final SUMMARY shows the conservative estimate (min of all).

Exit codes:
  0  Success
  2  Trouble (I/O error, invalid input)
)";

// The 2 is the status that the usage text lists as trouble.
constexpr dovrik_command_t command = {"entropy", 2};
// Negative, so it can't be mistaken for an exit code, and one int serves for both.
constexpr int go_on = -1;

// Numbered from the library's first free id, because options with a short letter are known by that
// letter and the two kinds meet in one switch.
enum {
  hex = DOVRIK_OPTION_FIRST_ID,
  b64,
  verbose,
  no_iid,
  iid_only,
  alphabet,
  restart_rows,
  estimator
};

constexpr auto flag = DOVRIK_OPTION_FLAG, valued = DOVRIK_OPTION_REQUIRED;
constexpr dovrik_option_t options[] = {
    {"help", 'h'},
    {"file", 'f', valued},
    {"hex", 0, valued, hex},
    {"b64", 0, valued, b64},
    {"verbose", 0, flag, verbose},
    {"no-iid", 0, flag, no_iid},
    {"iid-only", 0, flag, iid_only},
    {"limit", 'n', valued},
    {"alphabet", 0, valued, alphabet},
    {"restart-rows", 0, valued, restart_rows},
    {"estimator", 0, valued, estimator},
};

// What the command line asked for, with the defaults in place. Both input pointers and names refer
// to words of argv, so nothing here needs freeing.
struct settings_t {
  int input_kind = 0;  // 'f', hex or b64; 0 while none is chosen
  const char* input = "-";
  // 4 << 20 is 4194304 bytes, the 4 MiB of the usage text.
  int64_t limit = 4 << 20;
  bool limit_given = false;  // else it bounds only what has no size of its own
  // Zero rows means that no restart test is wanted, and the later steps test for that before they
  // divide by it.
  int64_t k = 256, rows = 0;
  bool verbose = false, iid_only = false;
  dovrik_entropy_options_t options;

  // The kind is looked at first, because a "-" given to --hex or --b64 is text to decode and not
  // the name of standard input.
  bool is_stdin() const {
    return input_kind != hex && input_kind != b64 && strcmp(input, "-") == 0;
  }
  const char* input_name() const {
    return input_kind == hex   ? "hex input"
           : input_kind == b64 ? "base64 input"
           : is_stdin()        ? "stdin"
                               : input;
  }
};

// Applies one scanned item to the settings and returns go_on, or the exit code when the run ends
// here, as it does after the help text or a bad value.
int take(const dovrik_option_item_t& item, const char* program, settings_t* s) {
  const char* value = item.value;
  switch (item.id) {
    case 'h':
      return command.help(usage, program);
    case DOVRIK_OPTION_OPERAND:
      // An operand is accepted only while no input is chosen, so with the operands a and b the
      // second one is refused.
      if (s->input_kind) return command.fail("extra operand: %s", value);
      s->input_kind = 'f', s->input = value;
      return go_on;
    case 'f':
    case hex:
    case b64:
      s->input_kind = item.id, s->input = value;
      return go_on;
    case verbose:
      return s->verbose = true, go_on;
    case no_iid:
      return s->options.run_iid = false, go_on;
    case iid_only:
      return s->iid_only = true, go_on;
    case 'n':
      // The result of the parse doubles as the flag, which later tells an explicit limit from the
      // default. Zero is allowed and reads nothing from a file.
      s->limit_given = dovrik_command_parse_number(value, 0, INT64_MAX, &s->limit);
      return s->limit_given ? go_on : command.fail("invalid limit: %s", value);
    case alphabet:
      // Samples are bytes, so an alphabet can't have more than 256 symbols. A number that parses
      // but is larger falls through to the same message.
      if (dovrik_command_parse_number(value, 1, INT64_MAX, &s->k) && s->k <= 256) return go_on;
      return command.fail("invalid alphabet size: %s", value);
    case restart_rows:
      if (dovrik_command_parse_number(value, 2, INT64_MAX, &s->rows)) return go_on;
      return command.fail("invalid restart-rows (min 2): %s", value);
    case estimator:
      // Each use adds one bit, which is what makes the option repeatable: the indexes 0 and 3 set
      // the bits worth 1 and 8.
      if (const int index = dovrik_entropy_estimator_find(value); index >= 0)
        return s->options.mask |= 1u << index, go_on;
      return command.fail("unknown estimator: %s", value);
    case DOVRIK_OPTION_MISSING_VALUE:
      return command.fail("%s requires a %s", item.spelling().c_str(),
                          item.option->id == 'f'   ? "file argument"
                          : item.option->id == 'n' ? "numeric arg"
                                                   : "value");
    default:
      command.say("unknown option: %s", item.word);
      // The usage goes to standard error here, so that a script that reads the report doesn't take
      // it for output.
      fprintf(stderr, usage, program);
      return command.trouble;
  }
}

// ---- Input

int read_file(const settings_t& s, dovrik_buffer_t* samples) {
  dovrik_command_reader_t in;
  // The reader returns a negated errno, hence the sign change for strerror.
  if (const int rc = in.open(s.input))
    return command.fail("cannot open '%s': %s", s.input, strerror(-rc));
  // A named regular file ends by itself and is read whole unless -n is given. Standard input,
  // pipes and devices may never end, so the default limit applies to them, even where standard
  // input is redirected from a file.
  const bool whole = !s.limit_given && !in.is_stdin() && S_ISREG(in.info().st_mode);
  // The system promises more memory than it has, and kills whoever takes it at its word.
  const int64_t room = sysconf(_SC_PHYS_PAGES) / 2 * sysconf(_SC_PAGESIZE);
  const int64_t wanted = whole ? INT64_MAX : s.limit;
  // A regular file has a known size and can be refused before a byte is read. With 8 GiB of memory
  // room is 4 GiB: a file of 5 GiB is refused, but passes with -n 1000, as the smaller of size and
  // limit counts.
  if (S_ISREG(in.info().st_mode) && std::min(wanted, in.info().st_size) > room)
    return command.fail("out of memory");
  char piece[1 << 16];
  // A read may return less than asked for, so the loop goes by what has been gathered and ends at
  // the limit or at the end of the input.
  for (int64_t have = 0; have < wanted; have = samples->size()) {
    // The last request is cut to what is still wanted: a limit of 100000 asks for 65536 bytes and,
    // if they all come, for 34464 next.
    const ssize_t n = in.read(piece, std::min<int64_t>(sizeof piece, wanted - have));
    if (n < 0) return command.fail_on(s.input_name(), int(n));
    if (n == 0) break;
    samples->append({piece, size_t(n)});
    // Input without a known size gets past the earlier test, so its growth is checked here as
    // well.
    if (samples->failed() || have > room) return command.fail("out of memory");
  }
  return go_on;
}

int read_samples(const settings_t& s, dovrik_buffer_t* samples) {
  const std::string_view text = s.input;
  if (s.input_kind == hex) {
    // Takes two digits a byte, with no spaces or prefix between them. Empty text gives no samples
    // and is no error here.
    for (size_t i = 0; i < text.size(); i += 2) {
      uint8_t byte = 0;
      // The length is tested first, since a lone last digit would make from_chars read past the
      // text. The end pointer must then have moved by two: "4g" stops after one digit and is
      // refused.
      if (i + 1 == text.size() ||
          std::from_chars(&text[i], &text[i] + 2, byte, 16).ptr != &text[i] + 2)
        return command.fail("invalid hex input");
      samples->append(char(byte));
    }
  } else if (s.input_kind == b64) {
    // The decoded bytes live in this arena, so they have to be appended before the branch ends.
    const dovrik_arena_scope_t arena;
    size_t length;
    const void* bytes = dovrik_base64_decode(arena, text, &length);
    if (!bytes) return command.fail("invalid base64 input");
    samples->append({static_cast<const char*>(bytes), length});
  } else {
    return read_file(s, samples);
  }
  // Only an explicit -n shortens hex or base64 input, after all of it was decoded: 00010203 with
  // -n 2 keeps 00 01, and a bad digit further on still fails.
  if (s.limit_given && samples->size() > size_t(s.limit))
    samples->drop_last(samples->size() - s.limit);
  return go_on;
}

int check_samples(const settings_t& s, std::span<const uint8_t> samples) {
  // Symbols run from 0 to k - 1. With k = 2 the bytes 0 and 1 pass, but the character '0', which
  // is 48, does not. With the default of 256 no byte can fail.
  const auto stray = std::find_if(samples.begin(), samples.end(), [&](int x) { return x >= s.k; });
  if (stray != samples.end())
    return command.fail("sample %d at offset %td is outside the alphabet of %" PRId64 " symbols",
                        *stray, stray - samples.begin(), s.k);
  // Each row must be full: 10 samples in 4 rows leave 2 over and are refused.
  if (s.rows && samples.size() % s.rows)
    return command.fail("input length (%zu) not divisible by restart-rows (%" PRId64 ")",
                        samples.size(), s.rows);
  // Also catches empty input, which divides evenly by any row count but gives 0 columns.
  if (s.rows && samples.size() / s.rows < 2)
    return command.fail("restart-rows too large (cols=%zu < 2)", samples.size() / s.rows);
  return go_on;
}

// ---- The report

void print_head(const settings_t& s, size_t n, dovrik_fd_writer_t& out) {
  out.format(
      "dovrik entropy — NIST SP 800-90B min-entropy estimation\n"
      "  input        %s (%zu bytes, %.2f bits)\n  alphabet     %" PRId64 " symbols\n",
      s.input_name(), n, 8.0 * double(n), s.k);
  // Left out for standard input, and when the input reaches the limit or, as a file read whole
  // may, goes past it.
  if (!s.is_stdin() && n < size_t(s.limit))
    out.format("  read         %zu of %" PRId64 " byte limit\n", n, s.limit);
  out.put('\n');
}

void print_statistics(const dovrik_entropy_result_t::row_t& row, const dovrik_entropy_details_t& d,
                      dovrik_fd_writer_t& out) {
  out.format("  %-12s stats: [%snon-IID%s]\n", row.name,
             row.flags & DOVRIK_ENTROPY_IID ? "IID, " : "",
             row.flags & DOVRIK_ENTROPY_BINARY_ONLY ? ", binary-only" : "");
  // Picks the member of the details by the name of the row. Estimators with figures of their own
  // print them and return.
  const std::string_view name = row.name;
  if (name == "mcv")
    return out.format("    max_freq=%" PRIu64 "  p_hat=%.6f  p_upper=%.6f\n", d.mcv.max_freq,
                      d.mcv.p_hat, d.mcv.p_upper);
  if (const auto& c = d.collision; name == "collision")
    return out.format("    mean=%.4f  stddev=%.4f  mean_lower=%.4f  binary_only=%d\n", c.mean,
                      c.stddev, c.mean_lower, c.binary_only);
  if (const auto& m = d.markov; name == "markov")
    return out.format(
        "    P0=%.4f  P1=%.4f  P00=%.4f  P01=%.4f  P10=%.4f  P11=%.4f  binary_only=%d\n", m.P0,
        m.P1, m.P00, m.P01, m.P10, m.P11, m.binary_only);
  if (const auto& c = d.compression; name == "compression")
    return out.format("    mean_log=%.4f  stddev_log=%.4f  mean_lower=%.4f  binary_only=%d\n",
                      c.mean_log, c.stddev_log, c.mean_lower, c.binary_only);
  if (const auto& t = d.t_tuple; name == "t-tuple")
    return out.format("    t=%d  p_hat=%.6f  p_upper=%.6f\n", t.t, t.p_hat, t.p_upper);
  if (const auto& l = d.lrs; name == "lrs")
    return out.format("    U=%d  V=%d  p_hat=%.6f  p_upper=%.6f\n", l.U, l.V, l.p_hat, l.p_upper);
  // What is left are the predictors, which share one layout. The last arm takes any other name, so
  // a new estimator needs its own branch or it would be shown with the figures of lz78y.
  const auto& p = name == "multimcw"   ? d.multimcw
                  : name == "lag"      ? d.lag
                  : name == "multimmc" ? d.multimmc
                                       : d.lz78y;
  out.format("    p_global=%.4f  p_global_upper=%.4f  p_local=%.4f  longest_run=%d\n", p.p_global,
             p.p_global_upper, p.p_local, p.longest_run);
}

void print_estimates(const dovrik_entropy_result_t& result, const dovrik_entropy_details_t* details,
                     dovrik_fd_writer_t& out) {
  const char* track = result.iid ? "IID" : "non-IID";
  // A zero total means there are no IID tests to show. The track is still named in the summary.
  if (result.iid_total)
    out.format("  IID tests    %s (%d/%d passed)\n  Track        %s\n\n",
               result.iid ? "ACCEPTED" : "REJECTED", result.iid_passed, result.iid_total, track);
  out.write("  Min-entropy estimates (bits/sample):\n");
  const std::span rows(result.rows, result.nrows);
  int applicable = 0;
  for (const auto& row : rows) {
    // Adds 1 for true, which counts the estimators that gave a value.
    applicable += row.applicable;
    if (row.applicable)
      out.format("  %-12s %10.4f bits/sample\n", row.name, row.h);
    else if (details)
      out.format("  %-12s %10s (n/a, binary only)\n", row.name, "");
  }
  if (details) {
    out.write("\n  --- verbose statistics ---\n");
    for (const auto& row : rows)
      if (row.applicable) print_statistics(row, *details, out);
  } else if (applicable < result.nrows) {
    // Without details the loop passed over these rows in silence, so they are counted here: 10
    // rows with 7 applicable give 3.
    out.format("  (%d estimator(s) not applicable -- use --verbose for details)\n",
               result.nrows - applicable);
  }
  out.format(
      "\n  SUMMARY   min-entropy = %.4f bits/sample  (%s track, %d/%d estimates)\n"
      "            total       = %.2f bits (%.2f bytes)\n",
      result.min_H, track, applicable, result.nrows, result.total_bits, result.total_bits / 8);
  // Being told that nothing applies doesn't change the exit status, which report decides.
  if (!applicable)
    command.say("none of the chosen estimators applies%s", result.iid ? "; try --no-iid" : "");
}

int report(const settings_t& s, std::span<const uint8_t> samples, dovrik_fd_writer_t& out) {
  static constexpr uint8_t none = 0;
  // An empty span may hold a null pointer, so the library gets a valid address along with the
  // length 0.
  const uint8_t* data = samples.empty() ? &none : samples.data();
  const size_t n = samples.size();
  print_head(s, n, out);
  // Shows the heading before the long computation starts, and ahead of any message on standard
  // error.
  out.flush();
  bool verdict;
  if (s.iid_only) {
    // The verdict is read only after a zero return. A rejected IID assumption is a result and
    // exits with 0, while a test that could not run is trouble.
    if (const int rc = dovrik_entropy_iid_test(data, n, s.options.permutations, &verdict))
      return out.format("  IID test error: %d (insufficient data?)\n", rc), command.trouble;
    return out.format("  IID assumption: %s\n", verdict ? "ACCEPTED" : "REJECTED"), 0;
  }
  dovrik_entropy_result_t result;
  dovrik_entropy_details_t details;
  // The details are collected on each run, and --verbose only decides whether they are printed.
  if (const int rc = dovrik_entropy_assess(data, n, s.k, &s.options, &result, &details))
    return command.fail("assessment failed (rc=%d)", rc);
  print_estimates(result, s.verbose ? &details : nullptr, out);
  if (!s.rows) return 0;
  // Exact, as check_samples has refused any remainder: 1000 samples in 10 rows make 100 columns.
  const size_t rows = s.rows, cols = n / rows;
  // Compares against the min-entropy just assessed, so it can't run before the assessment. A
  // FAILED verdict still exits with 0.
  if (const int rc = dovrik_entropy_restart_test(data, rows, cols, s.k, result.min_H, &verdict))
    return command.fail("restart test failed (rc=%d)", rc);
  out.format("  Restart     %s (%zu rows x %zu cols, initial_H=%.4f)\n",
             verdict ? "PASSED" : "FAILED", rows, cols, result.min_H);
  return 0;
}

int dovrik_cmd_entropy_main(const dovrik_cli_options_t*, int argc, char** argv, int index) {
  settings_t s;
  dovrik_option_scan_t scan(options, argc, argv, index + 1);
  for (dovrik_option_item_t item; scan.next(&item);)
    if (const int code = take(item, argv[0], &s); code != go_on) return code;
  // Tested after the scan, so the order of the two options doesn't matter. An IID-only run returns
  // before there is an estimate for the restart test to use.
  if (s.iid_only && s.rows)
    return command.fail("--iid-only and --restart-rows are mutually exclusive");
  dovrik_buffer_t bytes;
  if (const int code = read_samples(s, &bytes); code != go_on) return code;
  // A view into the buffer, which must stay alive and unchanged until the report is done.
  const std::span samples(reinterpret_cast<const uint8_t*>(bytes.view().data()), bytes.size());
  if (const int code = check_samples(s, samples); code != go_on) return code;
  return command.finish(report(s, samples, dovrik_command_stdout()));
}

}  // namespace

DOVRIK_SUBCMD(entropy) = {.name = "entropy", .help = usage, .main = dovrik_cmd_entropy_main};
