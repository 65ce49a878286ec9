// The tool calculate. Its answers, failures included, are one JSON object.
#include <algorithm>
#include <string>

#include "base/json_scan.h"
#include "packs/pack_call.h"
#include "text/calculator.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using view_t = std::string_view;

// Counted in bytes, not characters; an expression of exactly 4096 still passes. The error message
// and the schema text repeat the number.
constexpr size_t max_expression = 4096;
// The index is the mode: the tool hands it to the calculator, and report() indexes this array with
// state.mode. The order therefore has to match the DOVRIK_CALC_ mode values.
constexpr view_t modes[] = {"auto", "integer", "rational", "decimal", "bitwise"};
// The index goes straight to dovrik_calc_format_int() as its base, so this order has to match the
// DOVRIK_CALC_ base values.
constexpr view_t bases[] = {"auto", "dec", "hex", "bin", "oct"};

// Gives the position of the argument in names, for example 2 for "hex" in bases. A name that is
// not in the list is no error: it gives 0, which is "auto" in both lists.
int choice(const dovrik_pack_call_t& call, const char* key, std::span<const view_t> names) {
  const auto found = std::find(names.begin(), names.end(), dovrik_pack_text(call.args, key));
  return found == names.end() ? 0 : static_cast<int>(found - names.begin());
}

// Only the message is escaped. The code goes into the JSON as it stands, so it must not hold
// quotes, backslashes or control characters.
int fail(const dovrik_pack_call_t& call, int rc, const char* code, const char* message,
         size_t position) {
  return call.answer(rc, R"({"ok":false,"error":"%s","message":"%s","position":%zu})", code,
                     dovrik_json_arena_escape(call.arena, message), position);
}

// Writes 5/2 as "5/2", but a value with denominator 1 as the bare number, so 4/1 becomes "4".
std::string fraction(dovrik_calc_value_t value) {
  return std::to_string(value.num) + (value.den == 1 ? "" : "/" + std::to_string(value.den));
}

// Collects the answer member by member. The object stays open until report() adds the closing
// brace, so json alone is not valid JSON.
struct members_t {
  std::string json = R"({"ok":true)";
  bool complete = true;

  // The value is inserted unquoted and unescaped, so it has to be JSON already, such as a number
  // or true.
  void raw(const char* key, view_t value) { json.append(",\"").append(key).append("\":") += value; }
  void text(const char* key, view_t value) {
    raw(key, "");
    dovrik_json_append_quoted(json, value);
  }
  // A NULL leaves an empty string in its place and clears complete for good. That lets report()
  // add all its members and check for failure once, at the end.
  void formatted(const char* key, const char* value) {  // NULL: memory ran out
    complete &= value != nullptr;
    text(key, value ? value : "");
  }
};

// Builds the success answer. Which members follow the result depends on whether the value is whole
// and, if not, on whether decimal mode was asked for.
int report(const dovrik_pack_call_t& call, const dovrik_calc_state_t& state,
           dovrik_calc_value_t value, int precision) {
  const bool whole = value.den == 1, as_decimal = state.mode == DOVRIK_CALC_DECIMAL;
  // A remainder that is not zero means that an integer division lost something, even when a later
  // one came out even: "7/2 + 4/2" gives 3 + 2 = 5 with remainder 1.
  const bool dropped = state.remainder.num != 0;
  bool all_digits = true;
  // Rendered for every mode, but a failure here counts only where decimal is put into the answer.
  // all_digits tells whether the precision was enough: -2/3 with 3 digits gives -0.666 and false.
  const char* decimal =
      dovrik_calc_format_decimal(call.arena, value.num, value.den, precision, &all_digits);
  // Looks at the numerator alone, so it may be used only when the denominator is 1.
  const auto in_base = [&](int base) {
    return dovrik_calc_format_int(call.arena, value.num, base);
  };

  members_t out;
  out.text("mode", state.mode != DOVRIK_CALC_AUTO ? modes[state.mode]
                   : whole                        ? "integer"
                                                  : "rational");
  out.text("expression", {state.text, state.length});
  // The base argument matters only for whole values outside decimal mode. The temporary string of
  // fraction() lives until the end of this statement, and formatted() has copied it by then.
  out.formatted("result", as_decimal ? decimal
                          : whole    ? in_base(choice(call, "base", bases))
                                     : fraction(value).c_str());
  if (as_decimal && !whole) out.raw("precision", std::to_string(precision));
  // A dropped remainder makes any result inexact: "7/2 + 0.5" in integer mode is 3 + 0.5, shown as
  // 7/2 with exact false. Cut decimals count only in decimal mode, since a rational result is
  // still exact beside them.
  out.raw("exact", dropped || (as_decimal && !all_digits) ? "false" : "true");
  // Each of the three branches below sets it, so it has a value even when nothing was dropped.
  const char* note;
  if (whole) {
    out.formatted("base10", in_base(DOVRIK_CALC_DEC));
    out.formatted("hex", in_base(DOVRIK_CALC_HEX));
    out.formatted("bin", in_base(DOVRIK_CALC_BIN));
    note = "exact signed 64-bit arithmetic; bigint backend is a future-compatible extension point";
  } else if (as_decimal) {
    out.text("rational", fraction(value));
    out.text("rounding", "truncate");
    note = "decimal output is rendered from exact rational arithmetic";
  } else {
    // Sent as strings because many JSON readers hold numbers as doubles, which are exact only up
    // to 2^53.
    out.text("numerator", std::to_string(value.num));
    out.text("denominator", std::to_string(value.den));
    out.formatted("decimal", decimal);
    note = "exact rational arithmetic; use mode=decimal for a fixed-width decimal answer";
  }
  if (dropped) {
    out.text("integer_division_remainder", fraction(state.remainder));
    out.text("truncation", "toward_zero");
    // Replaces the note chosen above, since the lost remainder matters more to the reader than the
    // kind of result.
    note =
        "integer division truncated toward zero; use mode=rational or decimal for exact fraction";
  }
  if (call.flag("explain")) out.text("note", note);
  if (!out.complete) return fail(call, -1, "out_of_memory", "out of memory", state.cursor);
  // The JSON is passed as an argument and not as the format, because the echoed expression may
  // itself contain '%'.
  return call.answer(0, "%s}", out.json.c_str());
}

// Arguments are checked before anything is parsed, and those failures carry the schema error code.
// Failures of the expression itself carry -1.
int dovrik_tool_calculate(const dovrik_pack_call_t& call) {
  if (!dovrik_json_str(dovrik_json_object_get(call.args, "expression"), nullptr))
    return fail(call, DOVRIK_ERR_TOOL_SCHEMA, "missing_expression",
                "missing required field 'expression'", 0);
  const view_t text = dovrik_pack_text(call.args, "expression");
  if (text.size() > max_expression)
    return fail(call, DOVRIK_ERR_TOOL_SCHEMA, "expression_too_long",
                "expression exceeds 4096 byte cap", max_expression);
  const int precision = dovrik_tools_arg_int(call.args, "precision", 20);
  if (precision < 0 || precision > 200)
    return fail(call, DOVRIK_ERR_TOOL_SCHEMA, "bad_precision", "precision must be in range 0..200",
                0);
  // The state borrows the argument's bytes. report() reads them again for the "expression" member,
  // so they have to stay in place until the answer is built.
  dovrik_calc_state_t state = {
      .text = text.data(), .length = text.size(), .mode = choice(call, "mode", modes)};
  dovrik_calc_value_t value;
  if (dovrik_calc_parse_expr(&state, &value) != 0)
    return fail(call, -1, state.error_code, state.error_message, state.error_position);
  // The parser may stop early and still succeed. Without this check "1", NUL, "2" would be
  // answered as 1.
  if (state.cursor < state.length)
    return fail(call, -1, "trailing_input", "unexpected trailing input", state.cursor);
  return report(call, state, value, precision);
}

// The schema repeats the limits and the name lists above, so they have to change together. The
// handler keeps its working state in locals, which is what lets calls run side by side.
const dovrik_tool_def_t tool = {
    .name = "calculate",
    .description =
        "Evaluate a small deterministic arithmetic language for calculations an LLM should not do "
        "mentally. Use for exact integer arithmetic, fractions, decimal division with explicit "
        "precision, percentages, bit masks, shifts, powers (^ or **), postfix percentages, base "
        "conversion, and coding helpers like ceil_div and align_up. In integer mode, / truncates "
        "toward zero; the remainder is reported in the output when division is not exact (set "
        "explain=true for a hint). Do not use for symbolic algebra, equation solving, dates/times, "
        "unit conversion, statistics, transcendental functions, or language-specific "
        "floating-point behavior. For word problems, first translate the problem to an explicit "
        "numeric expression and include that expression in the final answer when correctness "
        "matters. Current numeric backend is exact signed 64-bit integer/rational; overflow is "
        "rejected instead of guessed.",
    .parameters_schema =
        R"({"type":"object","additionalProperties":false,"properties":{)"
        R"("expression":{"type":"string","description":"Arithmetic expression, max 4096 bytes. )"
        R"(Supports integers, decimal literals, grouped digits, 0x/0b/0o prefixes, + - * / % ^ )"
        R"(**, postfix percent, 'of' multiplication, parentheses, bitwise & | xor ~ << >>, and )"
        R"(functions abs/min/max/ceil_div/floor_div/align_up/align_down. ^ is exponentiation; )"
        R"(use xor for bitwise XOR."},)"
        R"("mode":{"type":"string","enum":["auto","integer","rational","decimal","bitwise"], )"
        R"("description":"Evaluation contract. integer truncates toward zero; rational keeps )"
        R"(exact fractions; decimal renders with precision; bitwise requires integer operands. )"
        R"(Use explicit mode when correctness matters."},)"
        R"("precision":{"type":"integer","minimum":0,"maximum":200, "description":"Decimal )"
        R"(digits after the point for mode=decimal."},)"
        R"("base":{"type":"string","enum":["auto","dec","hex","bin","oct"], )"
        R"("description":"Preferred integer result base. Inputs may always use 0x/0b/0o )"
        R"(prefixes."},)"
        R"("explain":{"type":"boolean","description":"Include a compact note describing the )"
        R"(selected mode and limits. Does not produce a step-by-step proof."})"
        R"(},"required":["expression"]})",
    .handler = dovrik_pack_handler<dovrik_tool_calculate>,
    .state = PURE,
    .place = DOVRIK_PLACE_SPARE,
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "read"};

}  // namespace

int dovrik_tools_register_calculate() {
  return dovrik_tools_register_all(&tool, 1);
}
