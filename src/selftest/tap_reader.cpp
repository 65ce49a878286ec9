/*
 * Reads test output line by line, without regard to indentation, and sorts the lines into results,
 * plans and the rest. The views it hands out point into the caller's text, which must outlive
 * them.
 */
#include "selftest/tap_reader.h"

#include <algorithm>

namespace {

constexpr std::string_view blanks = " \t";

std::string_view trim_left(std::string_view s) {
  // With nothing but blanks the search gives npos, which min() turns into the whole length.
  s.remove_prefix(std::min(s.find_first_not_of(blanks), s.size()));
  return s;
}

// "ok" and "not ok" count only as whole words: "ok-abc" is no result.
bool is_result(std::string_view line, std::string_view word) {
  if (!line.starts_with(word)) return false;
  if (line.size() == word.size()) return true;
  char next = line[word.size()];
  return next == ' ' || next == '\t' || next == '#' || (next >= '0' && next <= '9');
}

bool is_plan(std::string_view line) {
  // "1..10" has one digit and then "..", so it is a plan; "1.5" is not.
  size_t digits = std::min(line.find_first_not_of("0123456789"), line.size());
  return digits > 0 && line.substr(digits).starts_with("..");
}

// The text behind "# SKIP"; without that mark data() is null.
std::string_view skip_reason(std::string_view line) {
  // A bare "# SKIP" gives an empty view with a non-null data(), so it still counts as a skip.
  constexpr std::string_view mark = "# SKIP";
  size_t at = line.find(mark);
  return at == line.npos ? std::string_view() : trim_left(line.substr(at + mark.size()));
}

// Stops early when `use` returns false. A last line without a newline is passed on too.
template <typename Fn>
void for_each_line(std::string_view text, Fn&& use) {
  while (!text.empty()) {
    size_t end = std::min(text.find('\n'), text.size());
    if (!use(trim_left(text.substr(0, end)))) return;
    text.remove_prefix(std::min(end + 1, text.size()));
  }
}

}  // namespace

bool is_tap_line(std::string_view line) {
  line = trim_left(line);
  return line.empty() || line[0] == '#' || is_result(line, "ok") || is_result(line, "not ok") ||
         line.starts_with("TAP version") || line.starts_with("Bail out!") || is_plan(line);
}

bool detect_skip(std::string_view output, std::string_view* reason) {
  bool plan_skipped = false, skipped = false, decided = false;
  *reason = {};
  for_each_line(output, [&](std::string_view line) {
    bool plan = is_plan(line);
    if (plan || is_result(line, "ok")) {
      std::string_view why = skip_reason(line);
      // A plain plan decides nothing, while a plain "ok" means that something really ran.
      if (!why.data())
        decided |= !plan;
      else if (plan)
        plan_skipped = true;
      else
        skipped = true;
      if (reason->empty()) *reason = why;
    } else if (is_result(line, "not ok")) {
      decided = true;
    }
    return true;
  });
  // A skip in the plan outweighs the results; skipped assertions count only if no other passed or
  // failed.
  return plan_skipped || (skipped && !decided);
}

std::string_view extract_first_not_ok(std::string_view output) {
  std::string_view found;
  for_each_line(output, [&](std::string_view line) {
    if (!is_result(line, "not ok")) return true;
    found = line;
    return false;
  });
  return found;
}
