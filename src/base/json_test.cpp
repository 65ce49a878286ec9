/*
 * Checks parsing, reading, previewing, writing and escaping of JSON against tables of fixed texts
 * and a few hand-made documents. test_json announces the number of checks, runs the groups one
 * after another and returns what dovrik_test_done gives. Parser and writer are mostly tested
 * together: a text is parsed, its tree written again and the result compared, or the error code in
 * its place. Trees and writers live in an arena local to the function or loop pass that uses them,
 * so no state passes between groups.
 */
#include "base/json.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "selftest/tap.h"

namespace {

using namespace std::string_view_literals;

// `out` is set only when this returns 0; after an error it holds what it held before.
int parse(dovrik_arena_t* arena, std::string_view text, dovrik_json_t*& out) {
  return dovrik_json_parse(text, arena, &out);
}

// The tree as text again, which also shows that it has the right shape.
std::string rewritten(std::string_view text) {
  // The returned std::string is built before the arena is destroyed, so it does not depend on the
  // arena's memory.
  dovrik_arena_scope_t arena;
  dovrik_json_t* root;
  // An error becomes its number as text, such as "-1003", so one result column in the table serves
  // both outcomes.
  if (const int code = parse(arena, text, root)) return std::to_string(code);
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_value(w, root);
  return dovrik_json_buf_finish(w);
}

void check_texts() {
  // The table below holds views, so these strings need names that outlive its loop. 128 brackets
  // are the deepest nesting accepted; one more pair makes 129 and must give -1001.
  const std::string deep = std::string(128, '[') + "1" + std::string(128, ']');
  const std::string too_deep = "[" + deep + "]";
  const std::string side_by_side = "[" + std::string(300, ' ') + "[[]],{},[{}]]";
  // Texts with a raw NUL need the sv suffix, since a plain literal would end at the NUL when made
  // into a view. The quoted a-NUL-b would then be just a string cut short and give -1002 instead
  // of the expected -1000.
  const struct {
    const char* name;
    std::string_view text, result;  // the text written again, or the error code
  } cases[] = {
      {"containers keep order and duplicates",
       " { \"b\" : [ ] ,\"a\":{\"b\":true},\"b\":[null,-7]}\t",
       R"({"b":[],"a":{"b":true},"b":[null,-7]})"},
      {"a NUL in a key", R"({"a\u0000b":1,"a":2})", R"({"a\u0000b":1,"a":2})"},
      {"every escape", R"("\"\\\/\b\f\n\r\t\u0041\u00e9\u20AC\ud83d\ude00\u0001\u0000z")",
       "\"\\\"\\\\/\\b\\f\\n\\r\\tAé€😀\\u0001\\u0000z\""},
      {"a string longer than any block",
       R"(["0123456789abcdef0123456789abcdef\n0123456789abcdef"])",
       R"(["0123456789abcdef0123456789abcdef\n0123456789abcdef"])"},
      {"integer limits", "[9223372036854775807,-9223372036854775808,-0]",
       "[9223372036854775807,-9223372036854775808,0]"},
      {"integer too large", "9223372036854775808", "-1003"},
      {"integer too small", "-9223372036854775809", "-1003"},
      {"integer with too many digits", "[100000000000000000000]", "-1003"},
      {"128 levels", deep, deep},
      {"129 levels", too_deep, "-1001"},
      {"empty containers side by side", side_by_side, "[[[]],{},[{}]]"},
      {"nothing", "  ", "-1002"},
      {"array cut short", "[1", "-1002"},
      {"member cut short", "{\"k\":", "-1002"},
      {"object cut short", "{\"k\"", "-1000"},
      {"string cut short", "\"ab", "-1002"},
      {"string cut in an escape", "\"ab\\", "-1002"},
      {"string cut in a code", "\"\\u00e", "-1002"},
      {"bare word", "{bad}", "-1000"},
      {"half a word", "tru", "-1000"},
      {"two values", "1 2", "-1000"},
      {"comma before the end", "[1,]", "-1000"},
      {"comma before the end of an object", "{\"a\":1,}", "-1000"},
      {"leading zero", "-01", "-1000"},
      {"leading zero before a fraction", "01.5", "-1000"},
      {"point without fraction", "1.e5", "-1000"},
      {"minus alone", "-", "-1000"},
      {"exponent alone", "-e5", "-1000"},
      {"double too large", "1e400", "-1000"},
      {"double too small", "-1e-400", "-1000"},
      {"low surrogate alone", R"("\uDC00")", "-1000"},
      {"high surrogate alone", R"("\uD800")", "-1000"},
      {"high surrogate before a letter", R"("\uD800\u0041")", "-1000"},
      {"unknown escape", R"("\a")", "-1000"},
      {"raw control character", "\"a\x01\"", "-1000"},
      {"raw NUL in a string", "\"a\0b\""sv, "-1000"},
      {"raw NUL behind the value", "1\0"sv, "-1000"},
  };
  for (const auto& c : cases) dovrik_test_ok(rewritten(c.text) == c.result, c.name);
}

// Reading must give the nearest double, and writing must keep it.
bool doubles_survive() {
  // Each text has a point or an exponent, so that it parses as a double and not as an integer.
  // Among them are zeros of both signs, numbers with missing digits, the smallest and largest
  // doubles, and 9007199254740993.0, which lies halfway between two doubles and must round to the
  // even one, 9007199254740992.
  static constexpr const char* cases[] = {
      "1.14",
      "0.1",
      "-3.14",
      "-0.0",
      "-.5",
      "1e",
      "2.5e+",
      "0e5",
      "0.0e-22",
      "1E22",
      "1e23",
      "8.5e-23",
      "123456789012345678.9",
      "0.30000000000000004",
      "9007199254740993.0",
      "5e-324",
      "2.2250738585072011e-308",
      "1.7976931348623157e308",
      "1234567890123456789.0",
      "0.000000000000000000000000000000000000000000000001234",
      "-65.613616999999977",
  };
  for (const char* text : cases) {
    dovrik_arena_scope_t arena;
    dovrik_json_t* node;
    if (parse(arena, text, node)) return false;
    // NAN as the fallback equals nothing, so a node of another type fails the comparison. The sign
    // bit is compared separately because -0.0 == 0.0.
    const double expected = strtod(text, nullptr), got = dovrik_json_real(node, NAN);
    if (got != expected || std::signbit(got) != std::signbit(expected)) return false;
    dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
    dovrik_json_buf_double(w, got);
    // dovrik_json_num is needed here, for whole numbers are written without a fraction and come
    // back as integers: 0e5 is written as 0. The sign of -0.0 is lost on this way and is not
    // compared.
    if (parse(arena, dovrik_json_buf_finish(w), node) || dovrik_json_num(node, NAN) != expected)
      return false;
  }
  return true;
}

void check_getters() {
  dovrik_arena_scope_t arena;
  dovrik_json_t* root;
  parse(arena, R"({"s":"a\u0000b","n":42,"d":1.5,"t":true,"n":7,"a":[1,2]})", root);
  const auto get = [&](const char* key) { return dovrik_json_object_get(root, key); };
  // The key "n" occurs twice, with 42 before 7, and 42 must be found. The string's length of 3
  // counts the decoded NUL, where strlen would stop at 1.
  dovrik_test_ok(dovrik_json_int(get("n"), 0) == 42 && dovrik_json_num(get("n"), 0) == 42 &&
                     dovrik_json_bool(get("t"), 0) == 1 && get("s")->string.length == 3 &&
                     dovrik_json_int(dovrik_json_array_get(get("a"), 1), 0) == 2,
                 "values are found, the first of equal keys wins");
  // 9 occurs nowhere in the document, so it can come only from the fallback. Getters do not
  // convert: 1.5 is no integer, 42 is neither a double nor a bool. Index 2 is the first one past
  // the end of the array.
  dovrik_test_ok(dovrik_json_int(get("d"), 9) == 9 && dovrik_json_real(get("n"), 9) == 9 &&
                     dovrik_json_bool(get("n"), 9) == 9 && !dovrik_json_str(get("n"), nullptr) &&
                     dovrik_json_int(get("none"), 9) == 9 && !dovrik_json_array_get(get("a"), 2) &&
                     !dovrik_json_array_get(root, 0) && !dovrik_json_object_get(get("a"), "n"),
                 "other types and missing values give the fallback");
  // 42 against 1.5 is compared as doubles. The string counts as 0 and is therefore less than 42,
  // while a string and a bool have no number between them and give 0.
  dovrik_test_ok(dovrik_json_compare(get("n"), get("d")) == 1 &&
                     dovrik_json_compare(get("s"), get("n")) == -1 &&
                     dovrik_json_compare(get("s"), get("t")) == 0 &&
                     dovrik_json_compare(get("n"), nullptr) == 0,
                 "comparison");
  dovrik_test_ok(dovrik_json_is_valid(" {} ") && !dovrik_json_is_valid("{}{}") &&
                     !dovrik_json_is_valid(std::string_view("{}").substr(0, 0)),
                 "validity");
}

void check_peek() {
  // In the second text the first "q" is a value and the next is followed by a number, so the third
  // one must be taken. With cap 12, eight letters, three bytes of "…" and the NUL fill the buffer
  // exactly. With cap 10 only six bytes remain for text; "abcd" and the three-byte 가 would need
  // seven, so the cut falls before that character.
  static constexpr struct {
    const char *text, *key;
    size_t cap;
    const char* result;  // NULL: `out` stays untouched
  } cases[] = {
      {R"({"command":"ls -la"})", "command", 64, "ls -la"},
      {R"({"x":"q","q":1,"q" : "a\nb\tc\r\"\\"})", "q", 64, "a\nb\tc\r\"\\"},
      {R"({"q":"\u0041\u00e9\ud83d\ude00\u0000"})", "q", 64, "Aé😀u0000"},
      {R"({"q":"abcdefghijklmnop"})", "q", 12, "abcdefgh…"},
      {R"({"q":"abcd가efghijk"})", "q", 10, "abcd…"},
      {R"({"q":"abc"})", "q", 4, "…"},
      {R"({"q":"abc"})", "q", 3, ""},
      {R"({"q":"cut)", "q", 64, "cut"},
      {R"({"q":""})", "q", 64, ""},
      {R"({"q":"a"})", "none", 64, nullptr},
  };
  for (const auto& c : cases) {
    // The preset text shows whether `out` was written at all: an empty string found and a key not
    // found both return 0.
    char out[64] = "untouched";
    const size_t length = dovrik_json_peek_str(c.text, c.key, out, c.cap);
    const char* expected = c.result ? c.result : "untouched";
    dovrik_test_ok(strcmp(out, expected) == 0 && length == (c.result ? strlen(c.result) : 0),
                   c.text);
  }
}

void check_writer() {
  dovrik_arena_scope_t arena;
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_begin_object(w);
  dovrik_json_buf_key(w, "k\n");
  dovrik_json_buf_begin_array(w);
  // 1e15 is the last value to take the integer path; 1e16 goes through the general format, which
  // still prints it in full with 17 digits. -0.0 loses its sign and infinity becomes null.
  for (const double d : {3.0, 1e15, 1e16, 0.1, -0.0, (double)INFINITY})
    dovrik_json_buf_double(w, d);
  dovrik_json_buf_string(w, "\x01\b\f\x7f é\"");
  dovrik_json_buf_string(w, nullptr);
  dovrik_json_buf_bool(w, true);
  dovrik_json_buf_end_array(w);
  dovrik_json_buf_key(w, "raw");
  dovrik_json_buf_raw(w, "{\"a\":1}");
  dovrik_json_buf_key(w, "none");
  dovrik_json_buf_raw(w, nullptr);
  dovrik_json_buf_end_object(w);
  dovrik_test_ok(
      strcmp(dovrik_json_buf_finish(w),
             "{\"k\\n\":[3,1000000000000000,10000000000000000,0.10000000000000001,0,null,"
             "\"\\u0001\\b\\f\x7f é\\\"\",null,true],\"raw\":{\"a\":1},\"none\":null}") == 0,
      "a document of every kind of value");

  // Deeper than the first table of levels.
  w = dovrik_json_buf_new(arena);
  // The array opened 65th outgrows the writer's 64 flags. The search for the innermost items shows
  // that commas are still placed beyond that point.
  for (int i = 0; i < 100; i++) {
    dovrik_json_buf_begin_array(w);
    dovrik_json_buf_int(w, i);
  }
  for (int i = 0; i < 100; i++) dovrik_json_buf_end_array(w);
  const char* text = dovrik_json_buf_finish(w);
  dovrik_test_ok(dovrik_json_is_valid(text) && strstr(text, ",[98,[99]]"), "commas at every depth");

  dovrik_json_buf_begin_object(nullptr);
  dovrik_test_ok(!dovrik_json_buf_finish(nullptr) && dovrik_json_buf_error(nullptr) == 22,
                 "no writer, no text");

  // Two escapes of six bytes and the NUL fill 13 bytes, so the "!" is left out. \b takes the long
  // form here, unlike in the writer.
  char out[13];
  dovrik_test_ok(dovrik_json_escape_n(out, sizeof out, "\x01\b!", 3) == 12 &&
                     strcmp(out, "\\u0001\\u0008") == 0,
                 "escaping stops where the next escape may not fit");
  dovrik_test_ok(
      strcmp(dovrik_json_arena_escape(arena, "\"\t\f\x1f ü"), "\\\"\\t\\u000c\\u001f ü") == 0 &&
          strcmp(dovrik_json_arena_escape(arena, nullptr), "") == 0,
      "escaped copy");
}

}  // namespace

int test_json() {
  // One term for each group, in the order of the calls below. A new table row or check must raise
  // its term, except in the table of doubles, which reports a single result.
  dovrik_test_plan(37 + 1 + 4 + 10 + 5);
  check_texts();
  dovrik_test_ok(doubles_survive(), "doubles are read and written exactly");
  check_getters();
  check_peek();
  check_writer();
  return dovrik_test_done();
}
