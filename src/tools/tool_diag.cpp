/*
 * Explains why a text or an argument name did not match. For a missing text it finds the longest
 * beginning that does occur, then tries the likelier mistakes in turn: copied line numbers, other
 * white space, then small slips. What it finds are views into the caller's haystack, so that a
 * place can be turned back into an offset and a line number. Each report sends short lines to the
 * progress output and leaves one message for the model, in the arena or as a fixed text.
 */
#include "tools/tool_diag.h"

#include <algorithm>
#include <cctype>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/split.h"
#include "text/edit_match.h"
#include "text/likeness.h"
#include "tools/tool_registry.h"

namespace {

// Names longer than this are compared by length alone, see edit_distance.
constexpr size_t max_name = 32;

const char* or_else(const char* s, const char* fallback) {
  return s ? s : fallback;
}

// Leaves a finished sentence, or the plain one when there is no memory for it.
void leave(const char** out_msg, const char* message, const char* plain) {
  if (out_msg) *out_msg = or_else(message, plain);
}

struct match_t {
  size_t length = 0;  // of the needle's beginning that occurs
  size_t offset = 0;
};

// Finds the longest beginning of the needle in the haystack, the first one of that length.
// `border[n]` is the length of the longest proper beginning of the needle that also ends its first
// n bytes: what still matches when the next byte does not.
match_t closest_match(std::string_view needle, std::string_view haystack) {
  // For the needle "aaab", border[3] is 2, because "aaa" ends with "aa", and border[4] is 0. This
  // table is what keeps the search linear: the haystack is never read backwards.
  std::vector<uint32_t> border(needle.size() + 1);
  for (size_t i = 1, n = 0; i < needle.size(); i++) {
    while (n && needle[i] != needle[n]) n = border[n];
    if (needle[i] == needle[n]) n++;
    border[i + 1] = uint32_t(n);
  }
  match_t best;
  // Stops at a full match, so n is below the needle's size whenever needle[n] is read. An empty
  // needle skips the loop.
  for (size_t i = 0, n = 0; i < haystack.size() && best.length < needle.size(); i++) {
    // An interrupted search looks like one that found nothing. Asking once in 65536 bytes keeps
    // the check cheap.
    if (i % 65536 == 0 && dovrik_is_interrupted()) return {};
    while (n && haystack[i] != needle[n]) n = border[n];
    if (haystack[i] == needle[n]) n++;
    // Only a longer match replaces the best one, which keeps the first of equal length. The match
    // ends at i, so it began at i + 1 - n.
    if (n > best.length) best = {n, i + 1 - n};
  }
  return best;
}

// The text without its white space.
std::string squeezed(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  // The unsigned char matters: isspace is undefined for the negative values that a plain char can
  // have.
  std::copy_if(text.begin(), text.end(), std::back_inserter(out),
               [](unsigned char c) { return !isspace(c); });
  return out;
}

// The place that differs from the needle in white space alone; empty when there is none.
std::string_view match_but_for_blanks(std::string_view needle, std::string_view haystack) {
  constexpr size_t max_haystack = 64 << 20;
  const std::string wanted = squeezed(needle);
  // A needle of white space alone would squeeze to nothing and match everywhere.
  if (wanted.empty() || haystack.size() > max_haystack) return {};
  // The offset counts letters of the squeezed text. The steps below translate it back by counting
  // the letters of the real one.
  const match_t match = closest_match(wanted, squeezed(haystack));
  if (match.length < wanted.size()) return {};
  const size_t found = match.offset;
  size_t start = 0, seen = 0;
  // `seen` lives outside, so the second call goes on counting where the first one stopped. The
  // match in the squeezed text proves that enough letters exist, which is why there is no check
  // for the end.
  const auto skip = [&](size_t at, size_t letters) {  // goes behind so many letters
    for (; seen < letters; at++) seen += !isspace(static_cast<unsigned char>(haystack[at]));
    return at;
  };
  // With the needle "a b" and the haystack "x a\tb" the offset is 1: skip stops behind "x", the
  // blank is stepped over, and start is 2. The second skip counts up to 3 letters and ends at 5,
  // which gives "a\tb".
  start = skip(0, found);
  while (isspace(static_cast<unsigned char>(haystack[start]))) start++;
  const size_t end = skip(start, found + wanted.size());
  // An indent that was meant is part of the place.
  if (needle[0] == ' ' || needle[0] == '\t')
    while (start > 0 && (haystack[start - 1] == ' ' || haystack[start - 1] == '\t')) start--;
  return haystack.substr(start, end - start);
}

// The needle without the line numbers that read_file puts before each line ("8: "); "" when not
// every line has one.
std::string without_numbers(std::string_view needle) {
  std::string out;
  while (!needle.empty()) {
    std::string_view line = dovrik_take_until(&needle, '\n');
    // A line of digits alone has no such position; the size stands in and is refused below, as
    // there is no colon.
    const size_t digits = std::min(line.find_first_not_of("0123456789"), line.size());
    // One line without a number is enough to give up, since then the digits may belong to the text
    // itself.
    if (digits == 0 || digits == line.size() || line[digits] != ':') return "";
    line.remove_prefix(digits + 1);
    // Only one blank goes with the number; more of them are the line's indent. "8:   x" becomes "
    // x".
    if (line.starts_with(' ')) line.remove_prefix(1);
    out.append(line).append("\n");
  }
  // The loop ends each line with a line break, and the last one was not in the needle.
  if (!out.empty()) out.pop_back();
  return out;
}

// The place that differs in a slip alone: typographic quotes, an escape too many, wrong letters.
std::string_view near_match(std::string_view needle, std::string_view haystack) {
  // These searches cost more than the linear one, so large inputs are left without an answer. The
  // loosest of them sees only 16384 bytes.
  constexpr size_t max_needle = 2000, max_haystack = 4 << 20, fuzzy_region = 16384;
  if (needle.size() > max_needle || haystack.size() > max_haystack) return {};
  const size_t at = closest_match(needle, haystack).offset;
  // The window starts 8192 bytes before the longest beginning found, or at 0 when there is less:
  // for 10000 it starts at 1808. At the end of the text substr cuts it short.
  const std::string_view around =
      haystack.substr(at - std::min(at, fuzzy_region / 2), fuzzy_region);
  dovrik_match_options_t quotes = {}, escapes = {}, letters = {};
  quotes.normalize_unicode = escapes.normalize_escape = true;
  quotes.case_sensitive = escapes.case_sensitive = true;
  letters.fuzzy_threshold = 70;
  const dovrik_arena_scope_t arena;
  // Goes from strict to loose, and the first hit wins. Letters may differ only in the last try,
  // which also ignores case, as its options leave case_sensitive unset.
  for (const auto& [text, mode, options] : {std::tuple(haystack, DOVRIK_MATCH_EXACT, &quotes),
                                            {haystack, DOVRIK_MATCH_EXACT, &escapes},
                                            {around, DOVRIK_MATCH_FUZZY, &letters}}) {
    dovrik_match_result_t found;
    if (dovrik_match_find(arena, text.data(), text.size(), needle.data(), needle.size(), mode,
                          options, nullptr, &found) == 0 &&
        found.found)
      return text.substr(found.offset, found.length);
  }
  return {};
}

// What the usual mistakes of a model are, when it made one: "" or sentences, and in *place what
// was meant.
std::string explain(const char* noun, std::string_view needle, std::string_view haystack,
                    std::string_view* place) {
  // `place` must be empty on entry. A longer place is named by its line but not quoted, to keep
  // the message short.
  constexpr size_t max_shown = 2000;
  std::string text;
  const std::string bare = without_numbers(needle);
  if (!bare.empty()) {
    text = std::string(". The lines of '") + noun +
           "' begin with line numbers, which are not in the file: leave them out";
    // The later searches go on without the numbers, so a second mistake is found as well. `bare`
    // owns these bytes and must live until the end.
    needle = bare;
    // When the text without numbers occurs as it is, the numbers were the whole mistake, and the
    // function returns without a word about other differences.
    if (const match_t match = closest_match(bare, haystack); match.length == bare.size())
      *place = haystack.substr(match.offset, bare.size());
  }
  if (!place->empty()) return text;
  *place = match_but_for_blanks(needle, haystack);
  const bool is_slip = place->empty();
  if (is_slip) *place = near_match(needle, haystack);
  if (place->empty()) return text;
  const size_t line = line_of_offset(haystack.data(), haystack.size(),
                                     static_cast<size_t>(place->data() - haystack.data()));
  // Each piece starts with a full stop because it is appended to a message that ends without one.
  text += ". Line " + std::to_string(line) +
          (is_slip ? " is nearly the same" : " differs in white space alone");
  if (place->size() <= max_shown) text += ". There stands:\n" + std::string(*place);
  return text;
}

}  // namespace

int edit_distance(const char* a, const char* b) {
  const std::string_view x = or_else(a, ""), y = or_else(b, "");
  // The difference in length is the least number of edits possible, so a long name is never rated
  // farther away than it is.
  if (x.size() > max_name || y.size() > max_name)
    return int(std::max(x.size(), y.size()) - std::min(x.size(), y.size()));
  return dovrik_match_edit_distance(x.data(), x.size(), y.data(), y.size());
}

size_t line_of_offset(const char* text, size_t len, size_t offset) {
  // Counts the line breaks before the offset, so a line break belongs to the line it ends. An
  // offset behind the end is cut to the length.
  return text ? 1 + std::count(text, text + std::min(offset, len), '\n') : 1;
}

void dovrik_tools_diag_preview(char out[64], const char* s, size_t len) {
  constexpr size_t max = 60;
  // 60 bytes, the three of "…" in UTF-8 and the closing zero fill the 64 bytes of the buffer
  // exactly; a larger limit would write past it.
  const size_t n = std::min(len, max);
  // Line breaks and other control characters become blanks. Taken as signed, the bytes of
  // non-ASCII characters would be below ' ' and be lost too.
  std::transform(s, s + n, out, [](unsigned char c) { return c < ' ' ? ' ' : char(c); });
  strcpy(out + n, len > max ? "…" : "");
}

void diag_not_found(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena, const char* label,
                    const char* noun, const char* path, const char* needle, size_t needle_len,
                    const char* haystack, size_t haystack_len, const char** out_msg) {
  label = or_else(label, "match");
  noun = or_else(noun, "needle");
  path = or_else(path, "(unknown)");
  // A missing text is treated as an empty one, so that its pointer is not read further down.
  if (!needle) needle_len = 0;
  if (!haystack) haystack_len = 0;
  match_t best;
  std::string mistake;
  if (needle_len && haystack_len) {
    // This search asks for the exact bytes. Only when it falls short does explain look for a
    // mistake; a needle that is there in full is reported with 100%.
    best = closest_match({needle, needle_len}, {haystack, haystack_len});
    std::string_view place;
    if (best.length < needle_len)
      mistake = explain(noun, {needle, needle_len}, {haystack, haystack_len}, &place);
    // The length is capped one below the needle's, so that a text that did not match is not shown
    // as 100%. A needle of 23 bytes whose place has 14 letters gives 1400 / 23, which is 60%.
    if (!place.empty())  // all letters are there
      best = {std::min(squeezed(place).size(), needle_len - 1),
              static_cast<size_t>(place.data() - haystack)};
  }
  const size_t percent = needle_len ? best.length * 100 / needle_len : 0;
  const size_t line = line_of_offset(haystack, haystack_len, best.offset);

  char preview[64];
  dovrik_tools_diag_preview(preview, needle, needle_len);
  dovrik_tools_progress_printf(ctx, "%s: not found in %s", label, path);
  dovrik_tools_progress_printf(ctx, "  %s: %s", noun, preview);
  dovrik_tools_progress_printf(ctx, "  closest match: %zu%% at line %zu", percent, line);
  const char* message = nullptr;
  if (arena)
    message =
        dovrik_arena_sprintf(arena, "%s: '%s' not found in %s (closest match: %zu%% at line %zu)%s",
                             label, noun, path, percent, line, mistake.c_str());
  leave(out_msg, message, "needle not found");
  // Sends the model to read the text again before it retries.
  if (ctx && ctx->next_tool) *ctx->next_tool = "read_file";
}

void diag_ambiguous(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena, const char* label,
                    const char* noun, const char* path, const char* needle, size_t needle_len,
                    const char* haystack, size_t haystack_len, const char** out_msg) {
  // An empty needle must not get further: the loop below moves on by its length and would stand
  // still.
  if (!needle || !needle_len || !haystack || !haystack_len)
    return leave(out_msg, nullptr, "needle/haystack empty");
  label = or_else(label, "match");
  noun = or_else(noun, "needle");
  path = or_else(path, "(unknown)");

  size_t count = 0;
  std::string lines;
  const char *at = haystack, *end = haystack + haystack_len;
  // Stops at 10000, so that is the number reported for more matches as well.
  while (count < 10000 &&
         (at = static_cast<const char*>(memmem(at, end - at, needle, needle_len)))) {
    // Finding a line number counts from the start of the text, so it is done for the first three
    // matches only.
    if (count++ < 3)
      lines += (lines.empty() ? "line " : ", line ") +
               std::to_string(line_of_offset(haystack, haystack_len, at - haystack));
    // Matches don't overlap: "aa" occurs twice in "aaaa".
    at += needle_len;
  }

  char preview[64];
  dovrik_tools_diag_preview(preview, needle, needle_len);
  dovrik_tools_progress_printf(ctx, "%s: matches %zu times in %s", label, count, path);
  dovrik_tools_progress_printf(ctx, "  %s: %s", noun, preview);
  dovrik_tools_progress_printf(ctx, "  locations: %s", lines.c_str());
  const char* message = nullptr;
  if (arena)
    message = dovrik_arena_sprintf(
        arena, "%s: '%s' matches %zu times in %s; widen the context to make it unique", label, noun,
        count, path);
  leave(out_msg, message, "needle is ambiguous");
}

void diag_unknown_key(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena, const char* label,
                      const char* key, const char* const* valid, size_t n_valid,
                      const char** out_msg) {
  key = or_else(key, "");
  std::vector<const char*> known;
  std::string names;
  for (size_t i = 0; i < n_valid; i++)
    if (valid[i]) {
      known.push_back(valid[i]);
      names.append(names.empty() ? "" : ", ").append(valid[i]);
    }
  // A key of 8 letters may be 2 edits away, one of 20 letters 6.
  const int most = int(std::max<size_t>(2, strlen(key) / 3));  // more is no typing mistake
  const auto* nearest =
      dovrik_match_nearest(key, known, most, [](const char* name) { return name; });
  std::string message = std::string(or_else(label, "(tool)")) + ": unknown argument '" + key + "'";
  if (nearest) message.append("; did you mean '").append(*nearest).append("'?");
  const std::string all = message + " (valid: " + names + ")";
  // The user sees the list of valid names only when there is no suggestion. The model gets both.
  dovrik_tools_progress_printf(ctx, "%s", nearest ? message.c_str() : all.c_str());
  leave(out_msg, arena ? dovrik_arena_strdup(arena, all.c_str()) : nullptr, "unknown argument");
}
