/*
 * Finds the place in a text that an edit means, by exact, tolerant, fuzzy or regular expression
 * search, and replaces it. dovrik_match_find() and dovrik_match_replace() each make a search_t,
 * call open() once and then choose() or, to replace all matches, next_certain(). open() cuts the
 * text down to the region of the location and may fold its line ends. The searchers work with
 * places in that region, and next() turns them into places in the caller's text. Negative codes
 * are errors, while 0 means no match.
 */
#include "text/edit_match.h"

#include <algorithm>
#include <cassert>
#include <climits>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/arena.h"
#include "base/buffer.h"
#include "base/io_interrupt.h"
#include "base/json.h"
#include "base/strutils.h"
#include "base/utf8.h"
#include "platform/fileio.h"
#include "platform/process.h"
#include "text/likeness.h"
#include "text/regex.h"
#include "text/regex_dialect.h"

namespace {

// Also stands in for a threshold of 0 or less, see open_fuzzy().
constexpr int default_threshold = 85;
// Bytes, and the limits themselves are still accepted. Above them open_fuzzy() refuses the search
// and tells the caller how to narrow it.
constexpr size_t max_fuzzy_needle = 512;
constexpr size_t max_fuzzy_region = 16384;
// Bytes that next_exact() searches between two looks at the interrupt flag.
constexpr size_t poll_block = size_t{4} << 20;

// All are negative, since 0 and above are results, such as the number of replacements.
// open_fuzzy() compares interrupted_rc with what dovrik_match_find_places() returns, so both must
// use the same value.
enum {
  failed_rc = -1,
  no_marker_rc = -2,
  interrupted_rc = -4,
  fuzzy_limit_rc = -7,
  unclear_rc = -8,
  no_memory_rc = -12,
  invalid_rc = -22
};

// Half open: `end` is the first byte behind the match. match_apart() passes spans between
// processes as raw bytes, so the struct must hold plain values and no pointers.
struct span_t {
  size_t start;
  size_t end;
};

// Line ends are not blanks, so a run of blanks never reaches into the next line.
bool is_blank(char c) {
  return c == ' ' || c == '\t';
}

// ---- Comparators: the number of bytes of `text` that the needle matches from `pos` on, 0 for none

using comparator_t = size_t (*)(std::string_view text, size_t pos, std::string_view needle);

// Only ASCII letters are folded, so "É" and "é" stay different. The subtraction needs `pos` to be
// within the text.
size_t dovrik_match_casefold_at(std::string_view text, size_t pos, std::string_view needle) {
  if (text.size() - pos < needle.size()) return 0;
  for (size_t i = 0; i < needle.size(); i++)
    if (dovrik_ascii_lower(text[pos + i]) != dovrik_ascii_lower(needle[i])) return 0;
  return needle.size();
}

// A run of blanks in the needle matches a run of any length but not its absence: "a b" matches the
// four bytes of "a\t\tb" but not "ab". The needle must not be empty, as its first byte is read at
// once; next() sees to that.
size_t dovrik_match_ws_at(std::string_view text, size_t pos, std::string_view needle) {
  // Runs of blanks match as a whole: none starts in the middle.
  if (is_blank(needle[0]) && pos > 0 && is_blank(text[pos - 1])) return 0;
  size_t at = pos;
  for (size_t i = 0; i < needle.size();) {
    if (!is_blank(needle[i])) {
      if (at == text.size() || text[at] != needle[i]) return 0;
      at++, i++;
      continue;
    }
    while (i < needle.size() && is_blank(needle[i])) i++;
    // At the end of the text the needle's last run may match nothing, so "a " still finds a final
    // "a".
    if (at == text.size()) return i == needle.size() ? at - pos : 0;
    if (!is_blank(text[at])) return 0;
    while (at < text.size() && is_blank(text[at])) at++;
  }
  return at - pos;
}

// Blanks at the start of a line are skipped on both sides, whatever their number, and all else
// must be equal: "{\n  b" matches "{\n\t\tb". The text's indentation is part of the match and is
// replaced with it.
size_t dovrik_match_indent_at(std::string_view text, size_t pos, std::string_view needle) {
  size_t at = pos;
  // Looks at the byte before `pos`, which is why open() keeps the letter before a region that
  // starts inside a line. Without it such a region would seem to start a line.
  bool line_start = pos == 0 || text[pos - 1] == '\n';
  for (size_t i = 0; i < needle.size(); i++) {
    if (line_start) {
      while (i < needle.size() && is_blank(needle[i])) i++;
      while (at < text.size() && is_blank(text[at])) at++;
      // The needle ended in indentation; there is no byte left to compare.
      if (i == needle.size()) break;
    }
    if (at == text.size() || text[at] != needle[i]) return 0;
    line_start = text[at++] == '\n';
  }
  return at - pos;
}

// Compares character by character after folding, so the result can differ from the needle's size:
// a plain quote of one byte matches a curly one of three, and 3 is returned.
size_t dovrik_match_unicode_at(std::string_view text, size_t pos, std::string_view needle) {
  size_t at = pos;
  for (size_t i = 0; i < needle.size();) {
    uint32_t a = 0, b = 0;
    i += dovrik_utf8_decode(needle.data() + i, needle.size() - i, &a);
    if (at == text.size()) return 0;
    at += dovrik_utf8_decode(text.data() + at, text.size() - at, &b);
    if (dovrik_match_unicode_fold(a) != dovrik_match_unicode_fold(b)) return 0;
  }
  return at - pos;
}

// ---- The region of the text that a location leaves

// Start of the line after `lines` line feeds, or the end of the text.
size_t skip_lines(std::string_view text, int lines) {
  // A count of 0 or less stays at the start, so line_start 0 and 1 mean the same. For line_end 2
  // the result lies behind the second line feed, which keeps that line whole.
  size_t at = 0;
  for (; lines > 0; lines--) {
    const size_t end = text.find('\n', at);
    if (end == text.npos) return text.size();
    at = end + 1;
  }
  return at;
}

std::string_view marker(const char* text) {
  return text ? text : std::string_view();  // tools are often called with an empty one
}

// Puts numbers before markers and returns at the first error. A line_start behind the last line is
// no error; the region is then empty.
int dovrik_match_location_check(const dovrik_match_location_t& at, std::string_view text,
                                dovrik_arena_t* arena, const char** message) {
  if (at.line_start < 0 || at.line_end < 0) {
    *message = dovrik_arena_sprintf(arena, "line_start/line_end must be >= 0 (got %d/%d)",
                                    at.line_start, at.line_end);
    return invalid_rc;
  }
  // 0 means that a bound is not given, so the order is checked only when both are.
  if (at.line_start && at.line_end && at.line_start > at.line_end) {
    *message = dovrik_arena_sprintf(arena, "line_start (%d) must be <= line_end (%d)",
                                    at.line_start, at.line_end);
    return invalid_rc;
  }
  if (at.nth_occurrence < 0) {
    *message =
        dovrik_arena_sprintf(arena, "nth_occurrence must be >= 0 (got %d)", at.nth_occurrence);
    return invalid_rc;
  }
  // Searches the whole text, not just the lines asked for. An absent marker counts as empty and is
  // found everywhere, so the message is never formatted with a null marker.
  if (text.find(marker(at.after_marker)) == text.npos) {
    *message =
        dovrik_arena_sprintf(arena, "after_marker '%.40s' not found in file", at.after_marker);
    return no_marker_rc;
  }
  if (text.find(marker(at.before_marker)) == text.npos) {
    *message =
        dovrik_arena_sprintf(arena, "before_marker '%.40s' not found in file", at.before_marker);
    return no_marker_rc;
  }
  return 0;
}

// Lines come first, then after_marker, then before_marker, each within what the former left. In
// "a=1;b=2;" with "a=" and ";" the start moves to 2 and the end to 3, which leaves "1".
span_t dovrik_match_location_region(const dovrik_match_location_t& at, std::string_view text) {
  span_t region{skip_lines(text, at.line_start - 1),
                at.line_end > 0 ? skip_lines(text, at.line_end) : text.size()};
  const std::string_view after = marker(at.after_marker), before = marker(at.before_marker);
  if (!after.empty()) {
    // npos is greater than any end, so a missing marker fails the first test as well. If the
    // marker stands only before the first line asked for, the region already lies behind it and
    // stays as it is.
    const size_t found = text.find(after, region.start);
    if (found < region.end) {
      region.start = found + after.size();
    } else if (text.find(after) >= region.start) {
      region.start = region.end;  // it only comes later
    }
  }
  if (!before.empty()) {
    const size_t found = text.find(before, region.start);
    // The end only ever moves forward in the text towards the start. Without a before_marker
    // behind the start nothing qualifies, and the region becomes empty.
    region.end = found == text.npos ? region.start : std::min(region.end, found);
  }
  // An after_marker that begins inside the region may end beyond it, which would leave the start
  // behind the end.
  region.start = std::min(region.start, region.end);
  return region;
}

// ---- Searching

// Yields the matches of one needle in order, without overlap.
class search_t {
 public:
  // Keeps a view of the text, which has to outlive the search.
  search_t(dovrik_arena_t* arena, std::string_view text) : arena_(arena), text_(text) {}
  ~search_t() { dovrik_regex_free(regex_); }
  // A copy would free the regular expression twice and keep views into the other object's buffers.
  search_t(const search_t&) = delete;
  search_t& operator=(const search_t&) = delete;

  // 0, or a negative code with a message. An empty needle is no error; it matches nothing.
  int open(std::string_view needle, dovrik_match_mode_t mode, const dovrik_match_options_t* options,
           const dovrik_match_location_t* location);

  // 1 with the next match, 0 behind the last one, or a negative code with a message.
  int next(span_t* match);

  // The same, but an error where it is not certain where the match begins and ends.
  int next_certain(span_t* match);

  // The match that an edit without replace_all means. Returns like next(). With `count` all matches
  // are counted; a regular expression stops at the match that is asked for.
  int choose(span_t* match, int* count);

  // Set with every negative code, and also for an empty needle, where open() returns 0.
  const char* message = nullptr;
  size_t starts[3] = {};  // of the first matches that choose() has seen
  int score = 0;          // of the chosen match
  bool crlf = false;      // line feeds of the replacement may have to become CR LF

 private:
  // Returns the code so that callers can write "return fail(...)". A null text stands for failed
  // memory, be it passed on purpose or left by a message that could not be formatted.
  int fail(int code, const char* text) {
    message = text ? text : "out of memory";
    return code;
  }
  bool has_crlf(span_t region) const;
  bool fold_line_ends(span_t region, size_t lead);
  int open_regex(const char* flags);
  int open_fuzzy(int threshold);
  int refuse(span_t span);
  int next_exact(span_t* match);
  int next_compared(span_t* match);
  int next_regex(span_t* match);
  int match_apart();
  size_t original(size_t pos);
  // Valid only after next() has returned 1 in fuzzy mode, because next_place_ is 0 before that.
  const dovrik_match_place_t& last_place() const { return places_.found[next_place_ - 1]; }

  dovrik_arena_t* const arena_;
  const std::string_view text_;
  // Views the caller's needle, needle_copy_ or the end of folded_, depending on what open() had to
  // change.
  std::string_view needle_;
  dovrik_match_mode_t mode_ = DOVRIK_MATCH_EXACT;
  // Null means a plain byte search by next_exact().
  comparator_t compare_ = nullptr;
  // 0 if the caller named none. choose() then takes the first match, or the best one in fuzzy
  // mode.
  int nth_ = 0;

  // What is searched: the region, with the letter before it when it starts inside a line.
  std::string_view hay_;
  size_t pos_ = 0;
  std::unique_ptr<char[]> folded_;
  dovrik_buffer_t needle_copy_;

  // Where hay_ stands in the text, and for folded regions how far original() has come.
  size_t base_ = 0;
  size_t end_ = 0;  // of the region in the text
  // seen_ in hay_ and seen_original_ in the text are the same place; next_cr_ is the next CR LF at
  // or behind it, or end_.
  size_t seen_ = 0, seen_original_ = 0, next_cr_ = 0;

  dovrik_regex_t* regex_ = nullptr;
  // No real end has this value, so an empty match at 0 is not taken for a repeat.
  size_t last_end_ = SIZE_MAX;
  std::vector<span_t> found_apart_;  // all matches of a pattern with references
  // A flag of its own, because found_apart_ may be empty after a search that found nothing.
  bool apart_ = false;
  size_t next_apart_ = 0;

  dovrik_match_places_t places_ = {};  // of fuzzy mode; at most one for each byte of the region
  size_t next_place_ = 0;
};

// The steps build on each other: the region, the needle's escapes, the letter before the region,
// the line ends, and last the regular expression or fuzzy search, which need the final hay_ and
// needle_.
int search_t::open(std::string_view needle, dovrik_match_mode_t mode,
                   const dovrik_match_options_t* options, const dovrik_match_location_t* location) {
  // The range test relies on these two being the first and last values of the enum.
  if (mode < DOVRIK_MATCH_EXACT || mode > DOVRIK_MATCH_LINE_ANCHOR)
    return fail(invalid_rc, "unknown match_mode");
  span_t region{0, text_.size()};
  if (location) {
    const int rc = dovrik_match_location_check(*location, text_, arena_, &message);
    if (rc != 0) return fail(rc, message);
    region = dovrik_match_location_region(*location, text_);
    nth_ = location->nth_occurrence;
  }
  mode_ = mode;
  needle_ = needle;
  // hay_ is not set up in this case. next() returns 0 for an empty needle before it touches it.
  if (needle.empty()) {
    message = mode == DOVRIK_MATCH_REGEX ? "pattern is empty" : "needle is empty";
    return 0;
  }

  // Line anchor mode searches just like exact mode. The tolerant comparators and the escapes are
  // for these two only.
  const bool plain = mode == DOVRIK_MATCH_EXACT || mode == DOVRIK_MATCH_LINE_ANCHOR;
  if (plain && options) {
    // The first option that is set wins, in the order of this chain; they don't combine. With
    // ignore_indent and ignore_whitespace both set, only indentation is ignored.
    if (options->normalize_escape) {
      for (size_t i = 0; i < needle.size(); i++) {
        // The two strings pair up by index, so a backslash and "t" become one tab. An unknown pair
        // such as a backslash and "d" keeps both characters, and a backslash at the end stays too.
        static constexpr std::string_view letters = "nrt\\", bytes = "\n\r\t\\";
        const size_t name =
            needle[i] == '\\' && i + 1 < needle.size() ? letters.find(needle[i + 1]) : letters.npos;
        needle_copy_.append(name == letters.npos ? needle[i] : bytes[name]);
        i += name != letters.npos;
      }
      if (needle_copy_.failed()) return fail(no_memory_rc, nullptr);
      needle_ = needle_copy_.view();
    } else if (options->ignore_indent) {
      compare_ = dovrik_match_indent_at;
    } else if (options->ignore_whitespace) {
      compare_ = dovrik_match_ws_at;
    } else if (options->normalize_unicode) {
      compare_ = dovrik_match_unicode_at;
    } else if (!options->case_sensitive) {
      compare_ = dovrik_match_casefold_at;
    }
  }

  // Unless the needle itself holds the mark, the search starts behind it. An edit at the start of
  // the file then leaves the mark in place.
  const bool marked =
      text_.starts_with(DOVRIK_UTF8_MARK) && needle.find(DOVRIK_UTF8_MARK) == needle.npos;
  const size_t first = marked ? DOVRIK_UTF8_MARK.size() : 0;
  region.start = std::min(std::max(region.start, first), region.end);
  // Size in bytes of the character before the region, or 0 at the start of a line. The search
  // starts behind it, so it is never part of a match but tells comparators and "^" that no line
  // starts here.
  const size_t lead =
      region.start > first && text_[region.start - 1] != '\n'
          ? region.start - dovrik_utf8_safe_len_n(text_.data(), region.start, region.start - 1)
          : 0;
  hay_ = text_.substr(region.start - lead, region.end - region.start + lead);
  base_ = region.start - lead;
  pos_ = lead;
  // Comes after the escapes, because a needle written with a backslash and "n" holds a real line
  // feed only from then on.
  crlf = options && options->normalize_crlf && has_crlf(region);
  // Where the needle has no line end, folding changes nothing.
  if (crlf && (!plain || needle_.find_first_of("\r\n") != needle_.npos) &&
      !fold_line_ends(region, lead))
    return fail(no_memory_rc, "out of memory for CRLF normalization");

  if (mode == DOVRIK_MATCH_REGEX) return open_regex(options ? options->regex_flags : nullptr);
  if (mode == DOVRIK_MATCH_FUZZY) return open_fuzzy(options ? options->fuzzy_threshold : 0);
  return 0;
}

// The first CR tells. A region inside one line follows the rest of the text.
bool search_t::has_crlf(span_t region) const {
  std::string_view part = text_.substr(region.start, region.end - region.start);
  size_t cr = part.find('\r');
  // No line end of its own means that the region lies within one line, and the whole text decides
  // instead.
  if (cr == part.npos && part.find('\n') == part.npos) {
    part = text_;
    cr = part.find('\r');
  }
  return cr != part.npos && part.substr(cr).starts_with("\r\n");
}

// Drops the CR of each CR LF and keeps a lone CR. "a\r\nb" is copied as "a", then from the line
// feed on as "\nb", three bytes in all. The result is never longer than the text, so `out` needs
// no more room than that.
size_t fold(std::string_view text, char* out) {
  char* to = out;
  for (size_t at = 0; at < text.size();) {
    size_t cr = text.find("\r\n", at);
    if (cr == text.npos) cr = text.size();
    memcpy(to, text.data() + at, cr - at);
    to += cr - at;
    at = cr + 1;  // the line feed stays
  }
  return static_cast<size_t>(to - out);
}

// One block holds both folded texts. The needle goes behind the full old size of hay_, which the
// shorter folded text can't reach.
bool search_t::fold_line_ends(span_t region, size_t lead) {
  folded_.reset(new (std::nothrow) char[hay_.size() + needle_.size()]);
  if (!folded_) return false;
  // Copied unfolded so that pos_, set to `lead` before, still points to the start of the region.
  memcpy(folded_.get(), hay_.data(), lead);
  const size_t len = lead + fold(hay_.substr(lead), folded_.get() + lead);
  char* needle = folded_.get() + hay_.size();
  needle_ = {needle, fold(needle_, needle)};
  hay_ = {folded_.get(), len};
  end_ = region.end;
  // Starting point for original(): behind the lead, hay_ and the text both stand at the start of
  // the region.
  seen_ = lead;
  seen_original_ = region.start;
  next_cr_ = region.start;
  return true;
}

// Place in the text of a place in hay_.
size_t search_t::original(size_t pos) {
  if (!folded_) return base_ + pos;
  assert(pos >= seen_ && pos <= hay_.size());  // asked in order, it never goes back
  // Walks both places forward together. For "a\r\nb" place 1 gives 1, the CR, and place 2 gives 3,
  // the "b". A match that ends before the line end thus leaves the CR alone, and one that includes
  // it takes both bytes.
  while (seen_ < pos) {
    // Looks only up to the end of the region: a CR as its last byte was not folded, since its line
    // feed lies outside.
    if (next_cr_ <= seen_original_)
      next_cr_ = std::min(text_.substr(0, end_).find("\r\n", seen_original_), end_);
    if (next_cr_ == seen_original_) {
      // One line feed in hay_ stands for two bytes of the text.
      seen_++;
      seen_original_ += 2;
    } else {
      const size_t step = std::min(next_cr_ - seen_original_, pos - seen_);
      seen_ += step;
      seen_original_ += step;
    }
  }
  return seen_original_;
}

// The one place where matches leave hay_ for the text. All modes must yield them in ascending
// order, because original() can't go back.
int search_t::next(span_t* match) {
  if (needle_.empty()) return 0;
  if (dovrik_is_interrupted()) return fail(interrupted_rc, "interrupted");
  int rc;
  if (mode_ == DOVRIK_MATCH_FUZZY) {
    rc = next_place_ < places_.found.size();
    if (rc) next_place_++, *match = {last_place().start, last_place().end};
  } else if (mode_ == DOVRIK_MATCH_REGEX) {
    rc = next_regex(match);
    // Asked with places in hay_, so this has to happen before they are translated below.
    const char* doubt =
        rc == 1 ? dovrik_regex_doubt(regex_, hay_, {match->start, match->end, true}) : nullptr;
    if (doubt) return fail(unclear_rc, doubt);
  } else {
    rc = compare_ ? next_compared(match) : next_exact(match);
  }
  if (rc == 1) {
    match->start = original(match->start);
    match->end = original(match->end);
    assert(match->start <= match->end && match->end <= text_.size());
  }
  return rc;
}

// For replacing all matches: a fuzzy place with unclear borders stops the edit instead of being
// replaced by guess.
int search_t::next_certain(span_t* match) {
  const int rc = next(match);
  const bool sure = mode_ != DOVRIK_MATCH_FUZZY || rc != 1 || last_place().certain;
  return sure ? rc : refuse(*match);
}

int search_t::choose(span_t* match, int* count) {
  const bool all = count && mode_ != DOVRIK_MATCH_REGEX;
  const int wanted = std::max(nth_, 1);
  // A fuzzy search takes the best place unless an occurrence was asked for; then the places count
  // in text order.
  const bool best = mode_ == DOVRIK_MATCH_FUZZY && nth_ == 0;
  int seen = 0, found = 0;
  bool certain = true;
  for (;;) {
    span_t next_match;
    const int rc = next(&next_match);
    if (rc < 0) return rc;
    if (rc == 0) break;
    // Places that are less like the needle don't make the best one ambiguous.
    if (best && last_place().distance > places_.found[places_.best].distance) continue;
    // The first few starts let a caller show where an ambiguous needle stands.
    if (seen < int(std::size(starts))) starts[seen] = next_match.start;
    if (seen < INT_MAX) seen++;
    const bool chosen = best ? next_place_ - 1 == places_.best : seen == wanted;
    if (chosen) {
      *match = next_match;
      found = 1;
      if (mode_ == DOVRIK_MATCH_FUZZY) {
        const int64_t size = static_cast<int64_t>(needle_.size());
        // A needle of 20 bytes at distance 3 scores 17 * 100 / 20 = 85. The 64-bit size keeps the
        // product from overflowing.
        score = static_cast<int>((size - last_place().distance) * 100 / size);
        certain = last_place().certain;
      }
      if (!all) break;
    }
  }
  // Who is told that there are several has more to say first.
  if (!certain && (seen == 1 || nth_ > 0 || !count)) return refuse(*match);
  if (count) *count = seen;
  // Stays 0 when there are fewer matches than the occurrence asked for, though `count` still tells
  // how many there were.
  return found;
}

// memmem() runs on blocks that overlap by one byte less than the needle, so a match across a
// border is found. With a needle of 3 bytes a block has 4 MiB and 2 bytes, and the next starts 4
// MiB on.
int search_t::next_exact(span_t* match) {
  assert(pos_ <= hay_.size());
  while (hay_.size() - pos_ >= needle_.size()) {
    const size_t block = std::min(hay_.size() - pos_, poll_block + needle_.size() - 1);
    const void* found = memmem(hay_.data() + pos_, block, needle_.data(), needle_.size());
    if (found) {
      // pos_ moves behind the match in the same step, so "aa" is found once in "aaa".
      const size_t start = static_cast<size_t>(static_cast<const char*>(found) - hay_.data());
      *match = {start, pos_ = start + needle_.size()};
      return 1;
    }
    // Skips just the starts that were tried. The block is at least as long as the needle, so this
    // moves on by one byte or more.
    pos_ += block - needle_.size() + 1;
    if (dovrik_is_interrupted()) return fail(interrupted_rc, "interrupted");
  }
  return 0;
}

// Tries every byte as a start, and asks for an interrupt once in 65536 places. A length of 0 from
// the comparator means no match here.
int search_t::next_compared(span_t* match) {
  for (; pos_ < hay_.size(); pos_++) {
    if (pos_ % 65536 == 0 && dovrik_is_interrupted()) return fail(interrupted_rc, "interrupted");
    const size_t len = compare_(hay_, pos_, needle_);
    if (len == 0) continue;
    *match = {pos_, pos_ + len};
    pos_ += len;
    return 1;
  }
  return 0;
}

// Translates the pattern to POSIX syntax and compiles it. Patterns that need UTF-8 or refer back,
// and regions over 32 KiB, are matched at once by match_apart(); the rest are matched in this
// process as next() asks.
int search_t::open_regex(const char* flags) {
  constexpr size_t quick_size = 32 << 10;
  std::string_view written = needle_;
  const bool icase = dovrik_regex_take_icase(&written);
  const dovrik_regex_options_t options{true, icase || (flags && strchr(flags, 'i')),
                                       flags && strchr(flags, 'm'), false,
                                       dovrik_regex_needs_utf8(written, hay_)};
  const char* why = nullptr;
  const char* lacks;
  // "key = .*" means the rest of the line, not of the file.
  const std::string pattern = dovrik_regex_to_posix(written, &lacks, "[^\n]", options);
  if (lacks)  // a lazy repeat would replace more than was meant
    return fail(invalid_rc, dovrik_arena_sprintf(arena_, "regex compile error: %s", lacks));
  if (dovrik_regex_compile(&regex_, arena_, pattern.c_str(), &options, &why) == 0)
    return options.utf8 || dovrik_regex_refers_back(pattern) || hay_.size() > quick_size
               ? match_apart()
               : 0;
  return fail(invalid_rc, dovrik_arena_sprintf(arena_, "regex compile error: %s",
                                               why ? why : "compile failed"));
}

// The C library tries every start anew, and what back references stand for too: on a long line that
// may take minutes or years, and with "[^;]{0,99};" beyond ASCII even on a short one. In a child it
// can be ended.
int search_t::match_apart() {
  constexpr int patience_ms = 10'000;
  constexpr size_t max_matches = 2'000'000;
  const auto send_all = [](int fd, void* user) -> int {
    auto* search = static_cast<search_t*>(user);
    std::string spans;
    int rc;
    for (span_t match; (rc = search->next_regex(&match)) > 0;)
      spans.append(reinterpret_cast<const char*>(&match), sizeof match);
    return rc == 0 && dovrik_fileio_write_all(fd, spans) ? 0 : 1;
  };
  // Matches start at different places, and one may be empty at the end: ten bytes allow eleven.
  // The extra slot is never filled unless the limit is passed, so a full buffer means too many
  // matches.
  std::vector<span_t> spans(std::min(hay_.size() - pos_ + 1, max_matches) + 1);
  size_t bytes = 0;
  int outcome = DOVRIK_ISOLATED_ERROR;
  if (dovrik_platform_run_isolated(send_all, this, patience_ms,
                                   reinterpret_cast<char*>(spans.data()),
                                   spans.size() * sizeof(span_t), &bytes, &outcome) != 0)
    return fail(failed_rc, "regex exec error: no process for it could be started");
  if (outcome == DOVRIK_ISOLATED_INTERRUPTED) return fail(interrupted_rc, "interrupted");
  if (outcome == DOVRIK_ISOLATED_TIMEOUT)
    return fail(failed_rc,
                "regex exec error: the pattern takes too long on this text; narrow the search with "
                "location, or leave out references such as \\1 and repeats at the start");
  if (outcome != DOVRIK_ISOLATED_OK) return fail(failed_rc, "regex exec error: exec failed");
  if (bytes == spans.size() * sizeof(span_t))
    return fail(failed_rc, "regex exec error: more than 2 million matches; narrow with location");
  spans.resize(bytes / sizeof(span_t));
  found_apart_ = std::move(spans);
  // Set only after success; from here on next_regex() hands out the list and leaves pos_ alone.
  apart_ = true;
  return 0;
}

// Serves both sides of match_apart(): in the child apart_ is still false, so it really searches.
int search_t::next_regex(span_t* match) {
  if (apart_) {
    if (next_apart_ == found_apart_.size()) return 0;
    *match = found_apart_[next_apart_++];
    return 1;
  }
  // The end of the text counts as a start too, as an empty match is possible there.
  while (pos_ <= hay_.size()) {
    dovrik_regex_span_t span;
    const char* why = nullptr;
    const int rc =
        dovrik_regex_exec(regex_, hay_.data(), hay_.size(), pos_, &span, 1, nullptr, &why, arena_);
    if (rc == DOVRIK_ERR_REGEX_NO_MATCH) break;
    if (rc != 0)
      return fail(failed_rc,
                  dovrik_arena_sprintf(arena_, "regex exec error: %s", why ? why : "exec failed"));
    // Must come before the test below, or `continue` would find the same empty match forever. On
    // "abc" the pattern "b*" matches "b" up to 2, and the empty match at 2 is then skipped.
    pos_ = dovrik_regex_next(hay_, span);
    if (span.end == last_end_) continue;  // an empty match right behind a match is none
    last_end_ = span.end;
    *match = {span.start, span.end};
    return 1;
  }
  return 0;
}

// Refuses an edit of `span`, which is a place in the text.
int search_t::refuse(span_t span) {
  // Quotes the lines around the span so that the caller can copy them. If more than 1000 bytes
  // stand before or behind it on its line, only 100 on that side are shown.
  constexpr size_t most = 1000;
  const size_t before = text_.substr(0, span.start).rfind('\n');
  size_t from = before == text_.npos ? 0 : before + 1;
  if (span.start - from > most) from = span.start - most / 10;
  size_t to = std::min(text_.find('\n', span.end), text_.size());
  if (to - span.end > most) to = span.end + most / 10;
  // Bytes of the form 10xxxxxx continue a UTF-8 character. Both ends of the quote move inwards
  // past them, so the message holds no half characters.
  const auto inside = [&](size_t at) { return at < text_.size() && (text_[at] & 0xC0) == 0x80; };
  while (inside(from)) from++;
  while (inside(to)) to--;
  return fail(unclear_rc,
              dovrik_arena_sprintf(
                  arena_,
                  "the text is like line %zu, but where it begins and ends there is not certain. "
                  "Nothing was changed. Copy old_string from what stands there:\n%.*s",
                  1 + static_cast<size_t>(std::count(text_.begin(), text_.begin() + from, '\n')),
                  static_cast<int>(to - from), text_.data() + from));
}

int search_t::open_fuzzy(int threshold) {
  // The letter before the region doesn't count towards the limit.
  const size_t room = hay_.size() - pos_;
  if (needle_.size() > max_fuzzy_needle)
    return fail(fuzzy_limit_rc,
                dovrik_arena_sprintf(arena_,
                                     "fuzzy match rejected: old_string too long (%zu bytes, max "
                                     "%zu) - use exact or line_anchor mode",
                                     needle_.size(), max_fuzzy_needle));
  if (room > max_fuzzy_region)
    return fail(fuzzy_limit_rc, dovrik_arena_sprintf(
                                    arena_,
                                    "fuzzy match rejected: search region too large (%zu bytes, "
                                    "max %zu) - narrow with location or use exact/line_anchor mode",
                                    room, max_fuzzy_region));
  const int rc = dovrik_match_find_places(hay_, pos_, needle_,
                                          threshold > 0 ? threshold : default_threshold, &places_);
  if (rc != 0) return rc == interrupted_rc ? fail(rc, "interrupted") : fail(no_memory_rc, nullptr);
  // dovrik_match_find() reports this score even when no place qualifies; choose() replaces it with
  // that of the chosen match.
  score = places_.score;
  return 0;
}

// Clamped rather than just cast: 4294967296 would turn into 0, which means "not given" for lines
// and occurrences.
int read_int(const dovrik_json_t* from, const char* key, int fallback) {
  const int64_t value = dovrik_json_int(dovrik_json_object_get(from, key), fallback);
  return static_cast<int>(std::clamp<int64_t>(value, INT_MIN, INT_MAX));
}

}  // namespace

// Returns null if the edit may go on. Both conditions are needed to refuse it: the replaced text
// is no valid UTF-8, and the new text holds a '?' or U+FFFD that could stand for a broken byte.
const char* dovrik_match_lost_bytes(std::string_view old, std::string_view with) {
  if ((with.find('?') == with.npos && with.find("\uFFFD") == with.npos) || dovrik_utf8_valid(old))
    return nullptr;
  return "the old text holds bytes that are no UTF-8. They are shown as '?', and a '?' in the new "
         "text may stand for one of them. Nothing was changed. Edit only the text around those "
         "bytes, or convert the file to UTF-8 and read it again";
}

// A line feed that already follows a CR gets no second one, so "a\nb\r\nc" becomes "a\r\nb\r\nc".
void dovrik_match_append_crlf(dovrik_buffer_t* out, std::string_view text) {
  for (size_t newline; (newline = text.find('\n')) != text.npos;) {
    out->append(text.substr(0, newline));
    out->append(newline > 0 && text[newline - 1] == '\r' ? "\n" : "\r\n");
    text.remove_prefix(newline + 1);
  }
  out->append(text);
}

// Maps special spaces, dashes and quotes to their ASCII forms, such as U+2014 to '-'. Both sides
// of a comparison are folded, so it works whichever of them has the special character.
uint32_t dovrik_match_unicode_fold(uint32_t cp) {
  static constexpr struct {
    uint32_t first, last;
    char plain;
  } folds[] = {{0xA0, 0xA0, ' '},      {0x2000, 0x200A, ' '}, {0x2010, 0x2015, '-'},
               {0x2018, 0x201B, '\''}, {0x201C, 0x201F, '"'}, {0x202F, 0x202F, ' '},
               {0x205F, 0x205F, ' '},  {0x2212, 0x2212, '-'}, {0x3000, 0x3000, ' '}};
  if (cp < 0x80) return cp;
  for (const auto& f : folds)
    if (cp >= f.first && cp <= f.last) return static_cast<uint32_t>(f.plain);
  return cp;
}

// A null name takes the first row, so "exact" has to stay on top as the default. An unknown name
// returns -1 and leaves `out` alone.
int dovrik_match_mode_parse(const char* name, dovrik_match_mode_t* out) {
  static constexpr struct {
    const char* name;
    dovrik_match_mode_t mode;
  } modes[] = {{"exact", DOVRIK_MATCH_EXACT},
               {"fuzzy", DOVRIK_MATCH_FUZZY},
               {"regex", DOVRIK_MATCH_REGEX},
               {"line_anchor", DOVRIK_MATCH_LINE_ANCHOR}};
  for (const auto& m : modes) {
    if (name && strcmp(name, m.name) != 0) continue;
    *out = m.mode;
    return 0;
  }
  return -1;
}

// Two flags are on by default, case_sensitive and normalize_crlf. Passing no options at all to the
// search is not the same: it then leaves line ends as they are.
dovrik_match_options_t* dovrik_match_options_parse(const dovrik_json_t* args,
                                                   dovrik_match_options_t* out) {
  if (!args || !out) return nullptr;
  const dovrik_json_t* from = dovrik_json_object_get(args, "match_options");
  auto flag = [&](const char* key, bool fallback) {
    return dovrik_json_bool(dovrik_json_object_get(from, key), fallback) != 0;
  };
  out->case_sensitive = flag("case_sensitive", true);
  out->ignore_whitespace = flag("ignore_whitespace", false);
  out->ignore_indent = flag("ignore_indent", false);
  out->normalize_unicode = flag("normalize_unicode", false);
  out->normalize_crlf = flag("normalize_crlf", true);
  out->normalize_escape = flag("normalize_escape", false);
  out->fuzzy_threshold = read_int(from, "fuzzy_threshold", default_threshold);
  out->regex_flags = dovrik_json_str(dovrik_json_object_get(from, "regex_flags"), "");
  return out;
}

// 0 and null mean "not given". Negative numbers pass through here, as
// dovrik_match_location_check() refuses them with a message.
dovrik_match_location_t* dovrik_match_location_parse(const dovrik_json_t* args,
                                                     dovrik_match_location_t* out) {
  if (!args || !out) return nullptr;
  const dovrik_json_t* from = dovrik_json_object_get(args, "location");
  out->line_start = read_int(from, "line_start", 0);
  out->line_end = read_int(from, "line_end", 0);
  out->after_marker = dovrik_json_str(dovrik_json_object_get(from, "after_marker"), nullptr);
  out->before_marker = dovrik_json_str(dovrik_json_object_get(from, "before_marker"), nullptr);
  out->nth_occurrence = read_int(from, "nth_occurrence", 0);
  return out;
}

// Returns 0 whether or not there is a match; `found` tells. Offset and length are bytes of the
// given text, with each CR counted even if the search folded them.
int dovrik_match_find(dovrik_arena_t* arena, const char* text, size_t text_len, const char* needle,
                      size_t needle_len, dovrik_match_mode_t mode,
                      const dovrik_match_options_t* options,
                      const dovrik_match_location_t* location, dovrik_match_result_t* result) {
  *result = {};
  search_t search(arena, {text, text_len});
  int rc = search.open({needle, needle_len}, mode, options, location);
  span_t match{};
  if (rc == 0) rc = search.choose(&match, &result->count);
  result->message = search.message;
  if (rc < 0) return rc;
  std::copy(std::begin(search.starts), std::end(search.starts), result->starts);
  result->score = search.score;
  if (rc == 0) return 0;
  result->found = true;
  result->offset = match.start;
  result->length = match.end - match.start;
  return 0;
}

// Returns the number of replacements. Without a match that is 0, and `out` still gets a copy of
// the whole text. That a needle fits several places is not reported here; the count of
// dovrik_match_find() tells it.
int dovrik_match_replace(dovrik_arena_t* arena, const char* text, size_t text_len,
                         const char* needle, size_t needle_len, const char* replacement,
                         size_t replacement_len, dovrik_match_mode_t mode,
                         const dovrik_match_options_t* options,
                         const dovrik_match_location_t* location, bool replace_all,
                         dovrik_match_out_t* out) {
  const std::string_view whole(text, text_len);
  search_t search(arena, whole);
  int rc = search.open({needle, needle_len}, mode, options, location);
  if (rc < 0) return rc;

  const std::string_view with(replacement, replacement_len);
  dovrik_buffer_t with_crlf, result;
  if (search.crlf) dovrik_match_append_crlf(&with_crlf, with);
  if (with_crlf.failed()) return no_memory_rc;
  // Some texts have line ends of both kinds: new lines end like the one that they begin in.
  const size_t last_newline = search.crlf ? whole.rfind('\n') : 0;
  size_t newline = search.crlf ? whole.find('\n') : 0;
  // Matches come in order, so `newline` only moves forward and a long text is scanned once. In
  // "a\r\nb\nc" a match at "a" gets CR LF; those at "b" and "c" get plain line feeds.
  const auto in_crlf_line = [&](size_t at) {
    if (newline < at) newline = at > last_newline ? last_newline : whole.find('\n', at);
    return newline > 0 && whole[newline - 1] == '\r';
  };
  size_t copied = 0;
  int count = 0;
  for (span_t match;
       (rc = replace_all ? search.next_certain(&match) : search.choose(&match, nullptr)) > 0;) {
    assert(match.start >= copied);
    // Checked for each match, against the bytes it replaces. `out` gets its text only after the
    // loop, so a refusal at a later match hands out no half-edited text.
    out->message =
        dovrik_match_lost_bytes(whole.substr(match.start, match.end - match.start), with);
    if (out->message) return unclear_rc;
    result.append(whole.substr(copied, match.start - copied));
    result.append(search.crlf && in_crlf_line(match.start) ? with_crlf.view() : with);
    copied = match.end;
    if (count < INT_MAX) count++;
    // choose() counts from where the search stands, so a second call would pick another match.
    if (!replace_all) break;
  }
  if (rc < 0) {
    out->message = search.message;
    return rc;
  }
  // Adds what stands behind the last match, or the whole text if there was none.
  result.append(whole.substr(copied));
  const size_t len = result.size();
  char* data = result.release();
  if (!data) return no_memory_rc;
  *out = {data, len, len + 1, nullptr};
  return count;
}
