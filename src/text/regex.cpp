/*
 * Compiles patterns with the regex engine of the C library and runs them over texts given by
 * pointer and length. Testing, collecting and replacing all go through dovrik_regex_exec(), and
 * the latter two repeat it from the place that dovrik_regex_next() names. Before a replacement is
 * written, dovrik_regex_doubt() can refuse a match that may have split a letter or word. A pattern
 * with the utf8 option is compiled and run under the same thread locale. Compiled patterns stay on
 * the heap until dovrik_regex_free(), while spans and texts handed to the caller lie in the
 * caller's arena.
 */
#include "text/regex.h"

#include <regex.h>

#include <algorithm>
#include <cctype>
#include <climits>
#include <clocale>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <iterator>
#include <memory>
#include <new>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/buffer.h"
#include "base/io_interrupt.h"
#include "base/utf8.h"
#include "text/regex_cost.h"

struct dovrik_regex_t {
  regex_t compiled;
  // Those given to regcomp. They stay 0 after dovrik_regex_compile_gnu(), so dovrik_regex_exec()
  // reports spans for such a pattern.
  int flags;
  bool utf8;          // runs under utf8_locale()
  bool asks_letters;  // what is a letter, or how many there are, as in "\b" and ".{3}"
};

#ifdef __SANITIZE_ADDRESS__
// AddressSanitizer takes every text that regexec gets for a NUL-terminated one; REG_STARTEND says
// where ours end.
extern "C" const char* __asan_default_suppressions() {
  return "interceptor_name:regexec";
}
#endif

namespace {

void set_message(const char** out, dovrik_arena_t* arena, const char* what, int code,
                 const regex_t* compiled) {
  if (!out || !arena) return;
  char text[256];
  regerror(code, compiled, text, sizeof text);
  *out = dovrik_arena_sprintf(arena, "%s: %s", what, text);
}

// Null where the machine lacks it.
locale_t utf8_locale() {
  // Made at the first call and then shared by all threads. It is not freed, as a thread may still
  // be using it.
  static const locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  return locale;
}

// While it lives, the C library sees letters in this thread, if they are wanted.
class letters_t {
 public:
  // If the machine lacks the locale, uselocale() gets null, which only asks for the current one.
  // The destructor then sets what is already set. A null before_ means that nothing was wanted.
  explicit letters_t(bool wanted) : before_(wanted ? uselocale(utf8_locale()) : nullptr) {}
  ~letters_t() {
    if (before_) uselocale(before_);
  }
  letters_t(const letters_t&) = delete;
  letters_t& operator=(const letters_t&) = delete;

 private:
  const locale_t before_;
};

// A plain search that does not parse the pattern: an escaped backslash before a "b" counts as "\b"
// too. For asks_letters that errs towards doubt.
bool holds_any(std::string_view text, std::initializer_list<std::string_view> signs) {
  return std::any_of(signs.begin(), signs.end(),
                     [&](std::string_view sign) { return text.find(sign) != text.npos; });
}

// Appends what a template produces, with the case changes that it has asked for.
class case_filter_t {
 public:
  explicit case_filter_t(dovrik_buffer_t& out) : out_(out) {}

  // True when `c` after a backslash was such a request.
  bool control(char c) {
    // strchr() also finds the NUL that ends its string, so without the first test a zero byte
    // would pass as a request.
    if (!c || !strchr("ULEul", c)) return false;
    if (c == 'u' || c == 'l') {
      once_ = c;
    } else {
      all_ = c == 'E' ? 0 : c;
      once_ = 0;
    }
    return true;
  }

  void put(std::string_view bytes) {
    if (!all_ && once_ && !bytes.empty()) {
      out_.append(changed(bytes[0], once_));
      once_ = 0;
      bytes.remove_prefix(1);
    }
    if (!all_) return out_.append(bytes);
    for (const char c : bytes) out_.append(changed(c, all_));
  }

 private:
  static char changed(char c, char how) {
    const unsigned char byte = static_cast<unsigned char>(c);
    return static_cast<char>(how == 'U' || how == 'u' ? toupper(byte) : tolower(byte));
  }

  dovrik_buffer_t& out_;
  char all_ = 0;   // 'U', 'L' or none
  char once_ = 0;  // 'u', 'l' or none
};

void expand_template(std::string_view pattern, std::string_view text,
                     const dovrik_regex_span_t* spans, dovrik_buffer_t& buffer) {
  case_filter_t out(buffer);
  auto put_group = [&](int n) {
    if (spans[n].matched) out.put(text.substr(spans[n].start, spans[n].end - spans[n].start));
  };
  for (size_t i = 0; i < pattern.size(); i++) {
    char c = pattern[i];
    if (c == '&') {
      put_group(0);
      continue;
    }
    if (c == '\\' && i + 1 < pattern.size()) {
      c = pattern[++i];
      if (c >= '0' && c <= '9') {
        put_group(c - '0');
        continue;
      }
      if (out.control(c)) continue;
      if (c == 'n') c = '\n';
      if (c == 't') c = '\t';
    }
    out.put({&c, 1});
  }
}

}  // namespace

int dovrik_regex_compile(dovrik_regex_t** out, dovrik_arena_t* arena, const char* pattern,
                         const dovrik_regex_options_t* options, const char** out_msg) {
  const char* ignored;
  const char*& msg = out_msg ? *out_msg : ignored;
  msg = nullptr;
  if (out) *out = nullptr;
  if (!out || !pattern || !*pattern) {
    msg = "empty pattern";
    return DOVRIK_ERR_REGEX_INVALID;
  }
  int flags = REG_EXTENDED;
  // With utf8, REG_NEWLINE is left out and newline_anchor is set after compiling instead. "^" and
  // "$" then still work at each line, but "." and "[^a]" can match a newline.
  const bool utf8 = options && options->utf8;
  if (options)
    flags = (options->extended ? REG_EXTENDED : 0) | (options->icase ? REG_ICASE : 0) |
            (options->newline && !utf8 ? REG_NEWLINE : 0) | (options->nosub ? REG_NOSUB : 0);

  std::unique_ptr<dovrik_regex_t> regex(new (std::nothrow) dovrik_regex_t{});
  if (!regex) {
    msg = "out of memory";
    return DOVRIK_ERR_REGEX_NO_MEMORY;
  }
  regex->flags = flags;
  regex->utf8 = utf8;
  regex->asks_letters = holds_any(pattern, {"\\b", "\\B", "\\<", "\\>", "\\w", "\\W", "[:al", "{"});
  // regcomp reads the character set of the current locale, so this has to stand before it.
  // dovrik_regex_exec() sets the same locale for the run.
  const letters_t letters(utf8);
  // A pattern judged too costly never reaches regcomp and is reported like one that regcomp itself
  // finds too big.
  const int rc = dovrik_regex_is_affordable(pattern, flags & REG_EXTENDED)
                     ? regcomp(&regex->compiled, pattern, flags)
                     : REG_ESIZE;
  if (rc != 0) {  // regcomp has freed what it had allocated
    set_message(out_msg, arena, "regex compile error", rc, &regex->compiled);
    return DOVRIK_ERR_REGEX_INVALID;
  }
  if (utf8) regex->compiled.newline_anchor = options->newline;
  *out = regex.release();
  return 0;
}

dovrik_regex_t* dovrik_regex_compile_gnu(std::string_view pattern,
                                         const dovrik_regex_options_t& options, bool lenient,
                                         const char** why) {
  if (!dovrik_regex_is_affordable(pattern, options.extended)) {
    *why = "Regular expression too big";
    return nullptr;
  }
  reg_syntax_t syntax = options.extended ? RE_SYNTAX_POSIX_EXTENDED & ~RE_UNMATCHED_RIGHT_PAREN_ORD
                                         : RE_SYNTAX_POSIX_BASIC;
  if (lenient) syntax = options.extended ? RE_SYNTAX_EGREP : RE_SYNTAX_GREP;
  // "." is to match a zero byte, and a newline in the pattern is to stand for itself instead of
  // separating alternatives as in grep.
  syntax &= ~(RE_DOT_NOT_NULL | RE_NEWLINE_ALT);
  if (options.icase) syntax |= RE_ICASE;
  if (options.newline) syntax = (syntax & ~RE_DOT_NEWLINE) | RE_HAT_LISTS_NOT_NEWLINE;
  // The syntax is a global of the C library that re_compile_pattern() reads, so it is set right
  // before, and only one thread at a time may compile this way.
  re_set_syntax(syntax);

  auto* regex = new dovrik_regex_t{};
  // One entry for each byte value, telling where a match can begin. It must come from malloc, as
  // regfree() frees it, and the pattern works without it if there is no memory.
  regex->compiled.fastmap = static_cast<char*>(malloc(256));
  *why = re_compile_pattern(pattern.data(), pattern.size(), &regex->compiled);
  if (*why) {
    dovrik_regex_free(regex);
    return nullptr;
  }
  // re_compile_pattern() turns this on by itself, so the option has to be written afterwards.
  regex->compiled.newline_anchor = options.newline;
  if (regex->compiled.fastmap) re_compile_fastmap(&regex->compiled);
  return regex;
}

bool dovrik_regex_refers_back(std::string_view pattern) {
  // Steps over a backslash together with the sign behind it, so two backslashes and a "1" are no
  // reference. A lone backslash at the end stops the loop. So does an empty pattern, where both
  // sides of the comparison are the largest size_t.
  for (size_t at = 0; (at = pattern.find('\\', at)) < pattern.size() - 1; at += 2)
    if (pattern[at + 1] >= '1' && pattern[at + 1] <= '9') return true;
  return false;
}

size_t dovrik_regex_groups(const dovrik_regex_t* regex) {
  return regex->compiled.re_nsub;
}

// Tries a match at start alone and does not search further on. SIZE_MAX stands for no match and
// for errors, since 0 is the length of a valid empty match.
size_t dovrik_regex_longest_at(const dovrik_regex_t* regex, std::string_view text, size_t start,
                               size_t stop) {
  if (text.size() >= INT_MAX) return SIZE_MAX;
  const regoff_t length =
      re_match_2(const_cast<regex_t*>(&regex->compiled), nullptr, 0, text.data(),
                 regoff_t(text.size()), regoff_t(start), nullptr, regoff_t(stop));
  return length < 0 ? SIZE_MAX : size_t(length);
}

void dovrik_regex_free(dovrik_regex_t* regex) {
  if (!regex) return;
  regfree(&regex->compiled);
  delete regex;
}

int dovrik_regex_exec(const dovrik_regex_t* regex, const char* text, size_t len, size_t start,
                      dovrik_regex_span_t* spans, size_t max_spans, size_t* out_count,
                      const char** out_msg, dovrik_arena_t* arena) {
  if (out_count) *out_count = 0;
  if (out_msg) *out_msg = nullptr;
  // The engine counts in ints.
  if (!regex || !text || start > len || len >= INT_MAX) return DOVRIK_ERR_REGEX_INVALID;

  const size_t wanted = spans ? max_spans : 0;
  // Needed even when no spans are wanted, because REG_STARTEND takes the limits of the text from
  // found[0]. The offsets that come back count from the start of text, not from start.
  regmatch_t few[16];
  std::unique_ptr<regmatch_t[]> many;
  regmatch_t* found = few;
  if (wanted > std::size(few)) {
    if (wanted > SIZE_MAX / sizeof(regmatch_t)) return DOVRIK_ERR_REGEX_NO_MEMORY;
    many.reset(new (std::nothrow) regmatch_t[wanted]);
    found = many.get();
    if (!found) return DOVRIK_ERR_REGEX_NO_MEMORY;
  }
  found[0].rm_so = static_cast<regoff_t>(start);
  found[0].rm_eo = static_cast<regoff_t>(len);
  const letters_t letters(regex->utf8);
  const int rc = regexec(&regex->compiled, text, wanted, found, REG_STARTEND);
  if (rc == REG_NOMATCH) return DOVRIK_ERR_REGEX_NO_MATCH;
  if (rc != 0) {
    set_message(out_msg, arena, "regex exec error", rc, &regex->compiled);
    return DOVRIK_ERR_REGEX_EXEC;
  }
  // Without spans, 1 says that there was a match. Otherwise the spans that took part are counted:
  // "(a)|(b)" on "b" fills the entries 0 and 2 of three and gives 2.
  size_t count = wanted ? 0 : 1;
  // With REG_NOSUB, regexec reports no offsets and found[0] may still hold the limits put there
  // above, so no entry may be taken from it.
  const bool reported = !(regex->flags & REG_NOSUB);
  for (size_t i = 0; i < wanted; i++) {
    if (reported && found[i].rm_so >= 0 && found[i].rm_eo >= 0) {
      spans[i] = {static_cast<size_t>(found[i].rm_so), static_cast<size_t>(found[i].rm_eo), true};
      count++;
    } else {
      spans[i] = {0, 0, false};
    }
  }
  if (out_count) *out_count = count;
  return 0;
}

int dovrik_regex_match(const dovrik_regex_t* regex, const char* text, size_t len) {
  return dovrik_regex_exec(regex, text, len, 0, nullptr, 0, nullptr, nullptr, nullptr) == 0;
}

int dovrik_regex_find_all(const dovrik_regex_t* regex, const char* text, size_t len,
                          size_t max_matches, size_t spans_per_match, dovrik_arena_t* arena,
                          dovrik_regex_span_t** out_spans, size_t* out_count,
                          const char** out_msg) {
  if (out_spans) *out_spans = nullptr;
  if (out_count) *out_count = 0;
  if (out_msg) *out_msg = nullptr;
  if (!regex || !text || !arena || !out_spans || !out_count || !max_matches || !spans_per_match)
    return DOVRIK_ERR_REGEX_INVALID;
  if (max_matches > SIZE_MAX / sizeof(dovrik_regex_span_t) / spans_per_match)
    return DOVRIK_ERR_REGEX_OVERFLOW;

  struct Free {
    void operator()(dovrik_regex_span_t* p) const { free(p); }
  };
  std::unique_ptr<dovrik_regex_span_t, Free> spans;
  size_t count = 0, capacity = 0, pos = 0;
  while (count < max_matches && pos <= len) {
    if (dovrik_is_interrupted()) return DOVRIK_ERR_REGEX_INTERRUPTED;
    const size_t used = count * spans_per_match;
    if (used + spans_per_match > capacity) {
      // With 3 spans per match, 64 entries hold 21 matches, and the next one needs 66 and gets
      // 128. The last value covers a single match with more than 64 spans.
      capacity = std::max({size_t{64}, capacity * 2, spans_per_match});
      // If this fails, the old block still belongs to spans and is freed there. If not, the old
      // pointer is dead and must be released, not freed.
      void* grown = realloc(spans.get(), capacity * sizeof(dovrik_regex_span_t));
      if (!grown) return DOVRIK_ERR_REGEX_NO_MEMORY;
      (void)spans.release();
      spans.reset(static_cast<dovrik_regex_span_t*>(grown));
    }
    dovrik_regex_span_t* match = spans.get() + used;
    const int rc =
        dovrik_regex_exec(regex, text, len, pos, match, spans_per_match, nullptr, out_msg, arena);
    if (rc == DOVRIK_ERR_REGEX_NO_MATCH) break;
    if (rc != 0) return rc;
    if (!match->matched) return DOVRIK_ERR_REGEX_EXEC;  // compiled without spans
    count++;
    pos = dovrik_regex_next({text, len}, *match);
  }
  if (count == 0) return 0;
  const size_t size = count * spans_per_match * sizeof(dovrik_regex_span_t);
  void* copy = dovrik_arena_push(arena, size);
  if (!copy) return DOVRIK_ERR_REGEX_NO_MEMORY;
  *out_spans = static_cast<dovrik_regex_span_t*>(memcpy(copy, spans.get(), size));
  *out_count = count;
  return 0;
}

// Behind an empty match it steps over one whole character, so that the next search does not begin
// inside it. The step is at least 1, even at the end of the text, where the result passes the
// length and ends the callers' loops.
size_t dovrik_regex_next(std::string_view text, const dovrik_regex_span_t& match) {
  if (match.end > match.start) return match.end;
  const size_t letter =
      dovrik_utf8_decode(text.data() + match.end, text.size() - match.end, nullptr);
  return match.end + std::max(letter, size_t{1});
}

const char* dovrik_regex_doubt(const dovrik_regex_t* regex, std::string_view text,
                               const dovrik_regex_span_t& match) {
  if (regex->utf8 && utf8_locale()) return nullptr;
  const auto byte = [&](size_t at) { return at < text.size() ? uint8_t(text[at]) : 0; };
  // True if a character that begins up to three bytes earlier reaches past this place. In the two
  // bytes of "é", offset 1 is inside, as decoding from 0 gives 2, which is more than 1.
  const auto inside = [&](size_t at) {
    for (size_t back = 1; back < 4 && back <= at; back++)
      if (dovrik_utf8_decode(&text[at - back], text.size() - at + back, nullptr) > back)
        return true;
    return false;
  };
  // Without the locale, "\bt" would match the "t" in "été", as the bytes around it do not count as
  // letters. A byte above 127 on either side therefore raises doubt. At offset 0, start - 1 wraps
  // round and byte() gives 0.
  const bool cuts_word = regex->asks_letters && (byte(match.start - 1) | byte(match.end)) > 127;
  if (!cuts_word && !inside(match.start) && !inside(match.end)) return nullptr;
  return "where the text is not all UTF-8, or the machine lacks the locale C.UTF-8, a regular "
         "expression may take letters and words beyond ASCII apart, as it would here. Nothing was "
         "changed. Name the place by its exact text";
}

char* dovrik_regex_escape_ere(dovrik_arena_t* arena, const char* text, size_t len) {
  if (!arena || !text || len > (SIZE_MAX - 1) / 2) return nullptr;
  char* out = static_cast<char*>(dovrik_arena_push(arena, 2 * len + 1));
  if (!out) return nullptr;
  char* p = out;
  for (const char c : std::string_view(text, len)) {
    if (c && strchr("$()*+-.?[\\]^{|}", c)) *p++ = '\\';
    *p++ = c;
  }
  *p = 0;
  return out;
}

int dovrik_regex_replace(const dovrik_regex_t* regex, const char* text, size_t len,
                         const char* template_text, size_t template_len, int expand,
                         bool replace_all, size_t max_replacements, dovrik_arena_t* arena,
                         char** out_text, size_t* out_len, size_t* out_count,
                         const char** out_msg) {
  if (out_text) *out_text = nullptr;
  if (out_len) *out_len = 0;
  if (out_count) *out_count = 0;
  if (out_msg) *out_msg = nullptr;
  if (!regex || !text || !template_text || !arena || !out_text) return DOVRIK_ERR_REGEX_INVALID;

  const std::string_view whole(text, len), pattern(template_text, template_len);
  dovrik_buffer_t result;
  // SIZE_MAX is no possible end, so the first match always counts. For "a*" on "baa" the matches
  // are 0 to 0, 1 to 3 and an empty one at 3, which is passed over, so "-" gives "-b-".
  size_t count = 0, copied = 0, pos = 0, last_end = SIZE_MAX;
  while (pos <= len) {
    if (dovrik_is_interrupted()) return DOVRIK_ERR_REGEX_INTERRUPTED;
    dovrik_regex_span_t spans[10];
    const int rc = dovrik_regex_exec(regex, text, len, pos, spans, expand ? std::size(spans) : 1,
                                     nullptr, out_msg, arena);
    if (rc == DOVRIK_ERR_REGEX_NO_MATCH) break;
    if (rc != 0) return rc;
    if (!spans[0].matched) return DOVRIK_ERR_REGEX_EXEC;  // compiled without spans
    pos = dovrik_regex_next(whole, spans[0]);
    if (spans[0].end == last_end) continue;  // an empty match right behind a match is none
    if (const char* doubt = dovrik_regex_doubt(regex, whole, spans[0])) {
      if (out_msg) *out_msg = doubt;
      return DOVRIK_ERR_REGEX_EXEC;
    }
    last_end = spans[0].end;
    result.append(whole.substr(copied, spans[0].start - copied));
    if (expand) {
      expand_template(pattern, whole, spans, result);
    } else {
      result.append(pattern);
    }
    copied = last_end;
    count++;
    // count is at least 1 here, so a max_replacements of 0 means no limit.
    if (!replace_all || count == max_replacements) break;
  }
  // Without a match, copied is still 0, and the caller gets a copy of the whole text with a count
  // of 0.
  result.append(whole.substr(copied));
  char* copy = result.copy_to(arena);
  if (!copy) {
    if (out_msg) *out_msg = "out of memory";
    return DOVRIK_ERR_REGEX_NO_MEMORY;
  }
  *out_text = copy;
  if (out_len) *out_len = result.size();
  if (out_count) *out_count = count;
  return 0;
}
