// The tools text_transform, regex_test, regex_replace and json_validate.
#include <algorithm>
#include <string>
#include <vector>

#include "base/base64.h"
#include "base/hex.h"
#include "base/url_escape.h"
#include "base/utf8.h"
#include "packs/data/inline_text.h"
#include "text/json_document.h"
#include "text/regex_dialect.h"
#include "text/regex_isolated.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using call_t = const dovrik_pack_call_t&;
using view_t = std::string_view;

// Works on strings passed in the call and returns strings, without opening a file. text_transform
// finds its operation in a table and runs the function listed there. The two regex tools share
// regex_job_t: translate must run first, since it sets the pattern and options that the engine is
// then given along with a time limit. json_validate parses the text and reports a verdict. Since
// answers are formatted as C strings, output that may hold arbitrary bytes is first put into a
// printable form.
constexpr int bad_argument = DOVRIK_ERR_TOOL_SCHEMA;

// The string gets its full size first because the encoder writes straight into it: 3 bytes need 6
// digits.
std::string hex(view_t bytes) {
  std::string text(2 * bytes.size(), '\0');
  dovrik_hex_encode(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), text.data());
  return text;
}

// Both tests are needed. A NUL is valid UTF-8, but it would end a result that is formatted with
// %s.
bool is_text(view_t bytes) {
  return bytes.find('\0') == bytes.npos && dovrik_utf8_valid(bytes);
}

// A result can carry only text.
std::string shown(view_t bytes) {
  // One bad byte turns the whole value into hex, so the reader need not guess which parts are
  // escaped. shown_report below escapes single characters instead.
  if (is_text(bytes)) return std::string(bytes);
  return "[holds a NUL or invalid UTF-8; shown in hex]\n" + hex(bytes);
}

// --- text_transform ---

int give(call_t call, view_t bytes) {
  // The bytes go in as an argument and not as the format, so a '%' in them stays as it is.
  return call.answer(0, "%s", shown(bytes).c_str());
}

// The count is that of the decoded bytes, not of what is printed. Decoding the hex "ff" reports 1
// byte, then shows "ff" after the hex notice, as that byte alone is not UTF-8.
int give_decoded(call_t call, view_t bytes) {
  return call.answer(0, "[%s: %zu bytes]\n%s", call.str("op"), bytes.size(), shown(bytes).c_str());
}

int base64_encode(call_t call, view_t input) {
  const char* text = dovrik_base64_encode(call.arena, input.data(), input.size(), false);
  return text ? give(call, text) : call.answer(-1, "text_transform: out of memory");
}

// A null result has two causes, told apart by `len`: nonzero means bad input, and zero, its
// starting value, means no memory.
int base64_decode(call_t call, view_t input) {
  size_t len = 0;
  const void* bytes = dovrik_base64_decode(call.arena, input, &len);
  if (bytes) return give_decoded(call, {static_cast<const char*>(bytes), len});
  return call.answer(-1,
                     len ? "base64_decode: invalid base64 input" : "text_transform: out of memory");
}

// Whitespace is skipped anywhere, even between the two digits of a byte. `half` is true while the
// last byte still waits for its second digit.
int hex_decode(call_t call, view_t input) {
  std::string bytes;
  bool half = false;
  for (const char c : input) {
    if (c == ' ' || c == '\t' || c == '\n' || c == '\r') continue;
    const int digit = dovrik_hex_digit(c);
    if (digit < 0) return call.answer(-1, "hex_decode: non-hex character in input");
    if (!half) bytes += '\0';
    // For "4a" the first digit makes the new zero byte 0x04, and the second shifts that to 0x40
    // and adds 0x0a. The value shifted is at most 15, so it does not overflow a byte.
    bytes.back() = static_cast<char>(bytes.back() << 4 | digit);
    half = !half;
  }
  // A digit left without its partner is an error, not a byte padded with zero. Empty input gives
  // zero bytes.
  return half ? call.answer(-1, "hex_decode: odd number of hex digits") : give_decoded(call, bytes);
}

int url_decode(call_t call, view_t input) {
  size_t stray;
  const std::string bytes = dovrik_web_url_decode(input, &stray);
  if (stray == input.npos) return give(call, bytes);
  // `stray` is where the bad escape starts, and a full one takes three characters. In "a%4" two
  // are left (3 - 1), so it is truncated; in "a%4g" three are left, so a digit must be wrong.
  return call.answer(-1, "url_decode: %s '%%XX' escape",
                     input.size() - stray < 3 ? "truncated" : "non-hex digit in");
}

using lines_t = std::vector<view_t>;

// string_view compares bytes as unsigned values: "10" sorts before "9", and "Z" before "a".
void sort(lines_t& lines) {
  std::sort(lines.begin(), lines.end());
}
// std::unique moves the kept lines to the front and returns their end; erase cuts off the rest.
// Only neighbours are compared, so a, a, b, a becomes a, b, a.
void uniq(lines_t& lines) {
  lines.erase(std::unique(lines.begin(), lines.end()), lines.end());
}
void reverse(lines_t& lines) {
  std::reverse(lines.begin(), lines.end());
}

// The change to the lines is a template argument, so each instance is a plain function that fits
// the `run` pointer of the table. The lines are views into `input`: changing their order copies no
// text.
template <void (*change)(lines_t&)>
int by_lines(call_t call, view_t input) {
  lines_t lines;
  // The step reads the line just added and skips its newline. In "a\nb" the second search finds
  // nothing, and substr cuts the huge count down to the rest, "b". A final newline ends the last
  // line and does not start an empty one.
  for (size_t at = 0; at < input.size(); at += lines.back().size() + 1)
    lines.push_back(input.substr(at, input.find('\n', at) - at));
  change(lines);
  std::string text;
  for (const view_t line : lines) text.append(line) += '\n';
  // The loop above ends each line with a newline, so one is taken off again if the input had none
  // at its end: "b\na" sorts to "a\nb". The empty test guards pop_back, as empty input has no
  // lines.
  if (!text.empty() && !input.ends_with('\n')) text.pop_back();
  return give(call, text);
}

int trim(call_t call, view_t input) {
  input = input.substr(0, input.find_last_not_of(" \t\n\r") + 1);  // none: npos + 1 is 0
  // After the cut above, input that is not empty ends in a character that is not blank, so this
  // search must find one.
  return give(call, input.empty() ? input : input.substr(input.find_first_not_of(" \t\n\r")));
}

// Shifts the 26 letters from `from` onwards and leaves the rest, including the bytes of characters
// outside ASCII. With <'a', 'A'>, 'c' is 99 - 97 + 65 = 67, which is 'C'.
template <char from, char to>
int change_case(call_t call, view_t input) {
  std::string text(input);
  for (char& c : text)
    if (c >= from && c < from + 26) c = static_cast<char>(c - from + to);
  return give(call, text);
}

// The names are also spelled out in the `op` enum of the tool's schema, so a new operation needs
// an entry in both places. The lambdas capture nothing, which lets them convert to function
// pointers.
constexpr struct {
  view_t name;
  int (*run)(call_t call, view_t input);
} transforms[] = {
    {"base64_encode", base64_encode},
    {"base64_decode", base64_decode},
    {"hex_encode", [](call_t call, view_t input) { return give(call, hex(input)); }},
    {"hex_decode", hex_decode},
    {"url_encode",
     [](call_t call, view_t input) { return give(call, dovrik_web_url_encode(input)); }},
    {"url_decode", url_decode},
    {"sort", by_lines<sort>},
    {"uniq", by_lines<uniq>},
    {"reverse_lines", by_lines<reverse>},
    {"trim", trim},
    {"upper", change_case<'a', 'A'>},
    {"lower", change_case<'A', 'a'>},
};

int dovrik_tool_text_transform(call_t call) {
  const view_t op = dovrik_pack_text(call.args, "op");
  // An empty op is treated like an absent one.
  if (op.empty()) return call.missing("op");
  view_t input;
  if (const int rc = dovrik_inline_text_capped(call, "text_transform", "input", &input)) return rc;
  // The comparison is exact, case included. What the function returns is the result of the call.
  for (const auto& transform : transforms)
    if (transform.name == op) return transform.run(call, input);
  return call.answer(bad_argument, "text_transform: unknown op '%s'", op.data());
}

// --- regular expressions ---

constexpr size_t max_subject = 64 << 10;
constexpr size_t max_replacement = 8 << 10;
// Serves regex_test as the cap on matches, and regex_replace as both the default and the upper
// bound of max_replacements.
constexpr int max_matches = 1000;
// The timeout hint in failed() and the description of regex_test spell this limit out and have to
// change with it.
constexpr int patience_ms = 5000;

// What the two tools share. The engine leaves its text in `out`, `size` and `message`.
struct regex_job_t {
  // Must stay ahead of `options`, whose initializer reads the icase flag through it.
  call_t call;
  const char* tool;
  // Each tool sizes this when it makes the job, and that size is the capacity given to the engine.
  // `size` then tells how much of it is filled.
  std::string out;
  size_t size = 0;
  // Stays null when the engine gives no reason; failed() then falls back on a general text.
  const char* message = nullptr;
  std::string pattern = {};
  dovrik_regex_options_t options = {true, call.flag("icase"), false, false};

  int compile_failed(const char* why) const {
    return call.answer(bad_argument, "%s: pattern compile failed: %s", tool, why);
  }

  // Turns the caller's pattern into the one the engine gets, and must succeed before either engine
  // call. It returns 0 or, as the steps above do, the result of the call.
  int translate(view_t text) {
    view_t written = dovrik_pack_text(call.args, "pattern");
    options.utf8 = dovrik_regex_needs_utf8(written, text);
    // The engine takes the pattern as a C string, which would end at the NUL: "a\0b" would quietly
    // match as "a".
    if (written.find('\0') != written.npos) return compile_failed("a pattern cannot hold a NUL");
    // Case can be ignored through the flag or through the pattern itself, and neither switches the
    // other off. This comes before the translation because it may change both `written` and the
    // options passed there.
    options.icase |= dovrik_regex_take_icase(&written);
    const char* lacks;
    pattern = dovrik_regex_to_posix(written, &lacks, ".", options);
    // `lacks` is null on success. Otherwise it says what the pattern asks for that cannot be
    // translated, and the caller sees that as a compile failure.
    return lacks ? compile_failed(lacks) : 0;
  }

  // Starts on a line of its own, after whatever output came before. If the arena cannot supply the
  // full marker, a fixed short one still shows that something was left out.
  std::string marker(const char* kind, size_t captured, const char* hint) const {
    const char* text = dovrik_tools_truncation_marker(call.arena, kind, captured, 0, hint);
    return std::string("\n") + (text ? text : "[dovrik-truncated]");
  }

  // The result when the engine has none.
  int failed(int status, const char* default_message) const {
    switch (status) {
      case DOVRIK_REGEX_ISOLATED_ECOMPILE:
        return compile_failed(message ? message : "compile failed");
      case DOVRIK_REGEX_ISOLATED_EEXEC:
        return call.answer(-1, "%s: %s", tool, message ? message : default_message);
      case DOVRIK_REGEX_ISOLATED_TIMEOUT:
        // A timeout is answered with 0 and a marker, as a finding about the pattern, whereas an
        // interruption or a failure to start the engine is an error.
        return call.answer(0, "%s: pattern timed out after %d ms.%s\n", tool, patience_ms,
                           marker("timeout", patience_ms,
                                  "regex evaluation exceeded 5000 ms — simplify the pattern "
                                  "(catastrophic backtracking suspected)")
                               .c_str());
      case DOVRIK_REGEX_ISOLATED_INTERRUPTED:
        return call.answer(-1, "%s: interrupted", tool);
      case DOVRIK_REGEX_ISOLATED_ERROR:
        return call.answer(-1, "%s: fork/pipe failure (host out of resources)", tool);
      default:
        return call.answer(-1, "%s: malformed child output (unknown prefix)", tool);
    }
  }

  // Can be called again on the same job: the engine is handed the same buffer, size and message,
  // so a second run's result takes the place of the first.
  int replace(view_t text, view_t replacement, size_t limit, size_t* count) {
    return dovrik_regex_isolated_replace(
        pattern.c_str(), &options, text.data(), text.size(), replacement.data(), replacement.size(),
        call.flag("expand_replacement", true), true, limit, patience_ms, out.data(), out.size(),
        &size, count, &message, call.arena);
  }
};

// The report stays readable when a match holds a NUL or a part of a character.
std::string shown_report(view_t report) {
  if (is_text(report)) return std::string(report);
  std::string text = "[NULs and bytes that are not valid UTF-8 are shown as \\xNN]\n";
  for (size_t len; !report.empty(); report.remove_prefix(len)) {
    // The length moves the loop on, so it has to be at least 1 for a bad byte as well.
    len = dovrik_utf8_decode(report.data(), report.size(), nullptr);
    const view_t character = report.substr(0, len);
    // Only what cannot be shown is escaped: "a", NUL, "b" becomes a\x00b below the notice, and the
    // offsets and other matches stay readable.
    text += is_text(character) ? std::string(character) : "\\x" + hex(character);
  }
  return text;
}

int dovrik_tool_regex_test(call_t call) {
  if (dovrik_pack_text(call.args, "pattern").empty()) return call.missing("pattern");
  view_t text;
  if (const int rc = dovrik_inline_text(call, "text", &text)) return rc;
  // Checked before the output buffer is made and the engine started.
  if (text.size() > max_subject)
    return call.answer(bad_argument,
                       "regex_test: text exceeds 64 KiB cap (%zu bytes) — backtracking ERE is "
                       "unbounded on adversarial input",
                       text.size());
  // Without a mode the tool behaves as with "match", since only "find_all" is compared in the
  // engine call.
  const view_t mode = dovrik_pack_text(call.args, "mode");
  if (!mode.empty() && mode != "match" && mode != "find_all")
    return call.answer(bad_argument, "regex_test: unknown mode '%s'", mode.data());
  regex_job_t job = {call, "regex_test", std::string(128 << 10, '\0')};
  if (const int rc = job.translate(text)) return rc;
  const int status = dovrik_regex_isolated_find(
      job.pattern.c_str(), &job.options, text.data(), text.size(), mode == "find_all", max_matches,
      patience_ms, job.out.data(), job.out.size(), &job.size, &job.message, call.arena);
  // Finding nothing is a normal outcome: it goes on to the answer below, where an empty report
  // reads "no match".
  if (status != DOVRIK_REGEX_ISOLATED_OK && status != DOVRIK_REGEX_ISOLATED_NOMATCH)
    return job.failed(status, "exec failed");
  return call.answer(0, "%s",
                     job.size ? shown_report({job.out.data(), job.size}).c_str() : "no match");
}

int dovrik_tool_regex_replace(call_t call) {
  if (dovrik_pack_text(call.args, "pattern").empty()) return call.missing("pattern");
  view_t replacement, text;
  if (const int rc = dovrik_inline_text(call, "replacement", &replacement)) return rc;
  if (const int rc = dovrik_inline_text(call, "text", &text)) return rc;
  if (text.size() > max_subject)
    return call.answer(bad_argument, "regex_replace: text exceeds 64 KiB cap (%zu bytes)",
                       text.size());
  if (replacement.size() > max_replacement)
    return call.answer(bad_argument, "regex_replace: replacement exceeds 8 KiB cap (%zu bytes)",
                       replacement.size());
  const bool all = call.flag("replace_all", true);
  const int asked = dovrik_tools_arg_int(call.args, "max_replacements", max_matches);
  // A value out of range is not moved to the nearest bound: 0 and 5000 both give 1000, while 7
  // stays 7. With replace_all off the limit is 1, whatever was asked.
  const size_t limit = !all ? 1 : asked < 1 || asked > max_matches ? max_matches : asked;
  regex_job_t job = {call, "regex_replace", std::string(256 << 10, '\0')};
  if (const int rc = job.translate(text)) return rc;

  // A run that may go one beyond the cap shows whether that leaves matches.
  size_t count = 0;
  // `all` adds 1 when true. With a limit of 3 and five matches, this run replaces 4, so the cap
  // was hit; with exactly three matches it replaces 3 and its output stands. A single replacement
  // gets no extra one and so no marker.
  int status = job.replace(text, replacement, limit + all, &count);
  const bool capped = count > limit;
  // The first output has one replacement too many, so the work is done again with the true limit,
  // which also corrects `count`.
  if (capped) status = job.replace(text, replacement, limit, &count);
  const bool cut = status == DOVRIK_REGEX_ISOLATED_TRUNCATED;
  // Output that did not fit is still useful, so it is kept and marked below. Other failures end
  // the call here.
  if (status != DOVRIK_REGEX_ISOLATED_OK && !cut) return job.failed(status, "replacement failed");
  // The buffer may have ended inside a character. Left there, its first bytes would be invalid
  // UTF-8 and shown() would turn the whole result into hex.
  if (cut) job.size = dovrik_utf8_safe_len_n(job.out.data(), job.size, job.size - 1);
  // Converted before the markers are added, so they stay readable even when the result is in hex.
  std::string result = shown({job.out.data(), job.size});
  if (capped)
    result += job.marker("matches", count, "max_replacements left further matches unreplaced");
  // Both markers can appear, as a result may be capped in its matches and cut in its length.
  if (cut) result += job.marker("output", job.size, "shorten text or replacement");
  return call.answer(0, "[regex_replace: %zu replacement(s)]\n%s", count, result.c_str());
}

// --- json_validate ---

int dovrik_tool_json_validate(call_t call) {
  // Indexed by the type of the root, so the order has to follow that of the parser's type values.
  static constexpr const char* types[] = {"null",   "bool",  "integer", "real",
                                          "string", "array", "object"};
  // Indexed by how far a code lies below DOVRIK_ERR_JSON_SYNTAX, so the order has to follow the
  // parser's error codes.
  static constexpr const char* errors[] = {"syntax error", "nesting depth exceeded",
                                           "input truncated mid-stream",
                                           "numeric value out of range", "out of memory"};
  view_t text;
  if (const int rc = dovrik_inline_text_capped(call, "json_validate", "text", &text)) return rc;
  // Holds the parsed tree, which is gone when the function returns. The root's type is therefore
  // read while this is in scope.
  const dovrik_arena_scope_t scratch;
  if (!scratch) return call.answer(-1, "json_validate: arena_alloc failed");
  dovrik_json_t* root = nullptr;
  // Gives the error category and the root type. Success here is not yet a verdict: the text must
  // also pass the stricter test that follows, or it is reported as a syntax error.
  int rc = dovrik_json_parse(text, scratch, &root);
  // The parser forgives what other readers don't: "-.5", "1e", bytes that are no UTF-8.
  if (rc == 0 && !(is_text(text) && dovrik_json_document_t().load(text)))
    rc = DOVRIK_ERR_JSON_SYNTAX;
  if (rc == 0)
    return call.answer(0, "valid: root_type=%s, bytes=%zu", types[root->type], text.size());
  // The syntax error itself gives 0 and the code one below it gives 1. A code above it would be
  // negative, which the cast turns into a huge number, so the bounds test below catches strays on
  // both sides.
  const auto error = static_cast<size_t>(DOVRIK_ERR_JSON_SYNTAX - rc);
  // A text that is not JSON is a proper answer of this tool, so the call itself succeeds.
  return call.answer(0, "invalid: %s (rc=%d)%s",
                     error < std::size(errors) ? errors[error] : "unknown json error", rc,
                     dovrik_json_fault_place(text).c_str());
}

// The caps, the match limit and the timeout in these texts are written by hand, so they have to be
// changed together with the constants above. The two regex tools, unlike the others, do not set
// concurrency_safe.
const dovrik_tool_def_t tools[] = {
    {.name = "text_transform",
     .description =
         "Apply a pure string transformation without shelling out.  Ops: base64_encode/decode, "
         "hex_encode/decode, url_encode/decode (RFC 3986; url_decode also accepts form-style '+' "
         "as space), sort/uniq/reverse_lines (LF-separated bytes), trim (ASCII whitespace), "
         "upper/lower (ASCII).  Input cap 1 MiB.  Sort/uniq are byte-wise (no locale).  uniq drops "
         "adjacent duplicates only — sort first for global dedup.  No filesystem access; suitable "
         "for Plan mode.",
     .parameters_schema =
         R"({"type":"object","additionalProperties":false,"properties":{)"
         R"("op":{"type":"string","enum":["base64_encode", "base64_decode", "hex_encode", )"
         R"("hex_decode", "url_encode", "url_decode", "sort", "uniq", "reverse_lines", "trim", )"
         R"("upper", "lower"], "examples":["base64_encode","url_encode","sort"], )"
         R"("description":"Transformation to apply.  Encodings are RFC 4648 (base64 standard )"
         R"(alphabet, no padding stripped) / RFC 3986 §2.1 (url percent-encode of all )"
         R"(non-unreserved bytes). Line ops (sort/uniq/reverse_lines) treat input as )"
         R"(LF-separated byte lines; trailing newline preserved.  uniq drops adjacent )"
         R"(duplicates only (call sort first for global dedup)."},)"
         R"("input":{"type":"string","examples":["hello world","banana\napple\ncherry\n"], )"
         R"("description":"Source string.  Cap 1 MiB (UTF-8 bytes).  Longer input is rejected )"
         R"(with a schema error."})"
         R"(},"required":["op","input"]})",
     .handler = dovrik_pack_handler<dovrik_tool_text_transform>,
     .state = PURE,
     .place = DOVRIK_PLACE_SPARE,
     .concurrency_safe = true,
     .is_read_only = true,
     .permission_group = "read"},
    {.name = "regex_test",
     .description =
         "Test a POSIX-ERE pattern against text without launching grep/sed.  Reports the first "
         "match (mode='match') or up to 1000 non-overlapping matches (mode='find_all') with "
         "offsets and capture groups.  \\d, \\w and \\s work as in search_files; lazy repeats (*?, "
         "+?) are refused.  Text cap 64 KiB.  Returns 'no match' when nothing hits.  Pattern "
         "compile errors are reported as schema errors.  Catastrophic backtracking patterns time "
         "out after 5 s with a truncation marker (the engine runs in a forked child that is "
         "SIGKILLed on timeout).  Use this to validate a regex before passing it to search_files "
         "or memory_search.",
     .parameters_schema =
         R"({"type":"object","additionalProperties":false,"properties":{)"
         R"("pattern":{"type":"string","description":"POSIX Extended Regular Expression (ERE), )"
         R"(with \\d, \\w and \\s but without lazy repeats — the underlying engine is regex(3) )"
         R"((REG_EXTENDED), not PCRE."},)"
         R"("text":{"type":"string","description":"Subject string.  Cap 64 KiB to bound )"
         R"(backtracking worst case."},)"
         R"("mode":{"type":"string","enum":["match","find_all"],"description":"'match' returns )"
         R"(the first match (with capture groups).  'find_all' returns up to 1000 )"
         R"(non-overlapping matches; further matches are dropped with a truncate marker."},)"
         R"("icase":{"type":"boolean","description":"Case-insensitive matching (REG_ICASE)."})"
         R"(},"required":["pattern","text"]})",
     .handler = dovrik_pack_handler<dovrik_tool_regex_test>,
     .state = PURE,
     .place = DOVRIK_PLACE_SPARE,
     .is_read_only = true,
     .permission_group = "read"},
    {.name = "regex_replace",
     .description =
         "Apply a POSIX-ERE substitution to inline text without touching files.  \\d, \\w and \\s "
         "work as in search_files; lazy repeats (*?, +?) are refused.  Replacement expansion "
         "supports & for the whole match and \\1..\\9 for captures; pass expand_replacement=false "
         "for literal replacement.  Text cap 64 KiB; replacement cap 8 KiB; max_replacements cap "
         "1000.  Use this to preview sed-like substitutions before editing files.",
     .parameters_schema =
         R"({"type":"object","additionalProperties":false,"properties":{)"
         R"("pattern":{"type":"string","description":"POSIX Extended Regular Expression )"
         R"((ERE)."},)"
         R"("replacement":{"type":"string","description":"Replacement text.  When )"
         R"(expand_replacement=true, & expands to the whole match and \\1..\\9 expand to )"
         R"(captures; \\n and \\t expand to newline and tab."},)"
         R"("text":{"type":"string","description":"Subject string.  Cap 64 KiB."},)"
         R"("replace_all":{"type":"boolean","description":"Replace all non-overlapping matches )"
         R"((default true).  false replaces only the first match."},)"
         R"("expand_replacement":{"type":"boolean","description":"Interpret &, \\1..\\9, \\n, )"
         R"(and \\t in replacement.  false treats replacement literally."},)"
         R"("icase":{"type":"boolean","description":"Case-insensitive matching."},)"
         R"("max_replacements":{"type":"integer","minimum":1,"maximum":1000, )"
         R"("description":"Safety cap for replace_all=true."})"
         R"(},"required":["pattern","replacement","text"]})",
     .handler = dovrik_pack_handler<dovrik_tool_regex_replace>,
     .state = PURE,
     .place = DOVRIK_PLACE_SPARE,
     .is_read_only = true,
     .permission_group = "read"},
    {.name = "json_validate",
     .description =
         "Check whether a text is valid RFC 8259 JSON.  Reports 'valid' with the root type "
         "(object/array/string/...) and byte length, or 'invalid' with the error category.  Backed "
         "by dovrik_json (UTF-8 strict, surrogate-pair aware).  Cheaper than parsing in bash via "
         "python/jq; use before json_extract / json_patch when handling untrusted input.",
     .parameters_schema =
         R"({"type":"object","additionalProperties":false,"properties":{)"
         R"("text":{"type":"string","description":"Candidate JSON document.  Cap 1 MiB.  Parsed )"
         R"(with dovrik_json (RFC 8259 strict + UTF-8); reports 'valid' with the detected root )"
         R"(type, or 'invalid' with the error code name."})"
         R"(},"required":["text"]})",
     .handler = dovrik_pack_handler<dovrik_tool_json_validate>,
     .state = PURE,
     .place = DOVRIK_PLACE_SPARE,
     .concurrency_safe = true,
     .is_read_only = true,
     .permission_group = "read"},
};

}  // namespace

int dovrik_tools_register_text() {
  return dovrik_tools_register_all(tools, std::size(tools));
}
