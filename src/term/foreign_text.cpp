/*
 * Two state machines work on text that comes in pieces: one strips escape sequences and control
 * characters, the other puts style escapes in place of markdown markers. The public functions wrap
 * the caller's lasting state and the present piece in a short-lived struct, after putting what the
 * last piece left open in front of the new text. The filter has to run first, because it would
 * take the styler's escapes for foreign ones. Two more functions find invisible characters and
 * spell them out.
 */
#include "term/foreign_text.h"

#include <algorithm>
#include <cstring>

#include "base/utf8.h"
#include "term/output.h"
#include "term/text_layout.h"

namespace {

// --- Filter ---

enum { TEXT, ESCAPE, CONTROL_SEQUENCE, STRING, STRING_ESCAPE };

// Holds whether char is signed or not: bytes from 128 on are either negative or above 126. CR is
// not plain, so it is dropped.
bool is_plain(char c) {
  return (c >= ' ' && c < 127) || c == '\n' || c == '\t';
}

// Only plain colours: a private marker makes "\e[>4;2m" a switch of the keyboard.
bool is_color(std::string_view parameters) {
  return parameters.find_first_not_of("0123456789;:") == std::string_view::npos;
}

struct filter_t {
  dovrik_text_filter_t& f;
  std::string& out;

  // For the state TEXT alone, since in a control sequence `held` contains the parameters. An empty
  // view clears it.
  void hold(std::string_view bytes) {
    f.held_length = std::min(bytes.size(), sizeof f.held);
    memcpy(f.held, bytes.data(), f.held_length);
  }

  // One byte of an escape sequence. A line feed ends every sequence, so that an unfinished one
  // can't swallow the rest of the text.
  void sequence(char c) {
    const int state = f.state;
    // Ending is the default: a branch that wants more bytes sets its state again. So ESC and a
    // letter such as "c" vanish together.
    f.state = TEXT;
    if (c == '\n') {
      out += c;
    } else if (state == ESCAPE) {
      if (c == '[') {
        f.state = CONTROL_SEQUENCE;
        // A sequence that a line feed cut short leaves its parameters here, so the count starts
        // anew.
        f.held_length = 0;
      } else if (c && strchr("]PX^_", c)) {
        // These bytes open strings that run to a BEL or to ESC and a backslash. The check of `c`
        // itself is needed because strchr also finds the zero that ends its string.
        f.state = STRING;
      } else if (c >= ' ' && c < '0') {
        f.state = ESCAPE;  // names a character set or the like; more follows
      }
    } else if (state == CONTROL_SEQUENCE) {
      if (c >= '@' && c <= '~') {
        // "\e[1;31m" arrives here with "1;31" held and is written out again if colours are on. A
        // full buffer may have lost parameters, so such a sequence is dropped and not passed on in
        // part.
        const std::string_view parameters(f.held, f.held_length);
        if (c == 'm' && f.colors && parameters.size() < sizeof f.held && is_color(parameters))
          out.append("\x1b[").append(parameters) += c;
        f.held_length = 0;
      } else {
        f.state = CONTROL_SEQUENCE;
        if (f.held_length < sizeof f.held) f.held[f.held_length++] = c;
      }
    } else if (c == '\x1b') {
      // The backslash ends the string only right behind an ESC; with another byte there the string
      // goes on.
      f.state = STRING_ESCAPE;
    } else if (c != '\a' && !(state == STRING_ESCAPE && c == '\\')) {
      f.state = STRING;
    }
  }

  void text(std::string_view text) {
    for (size_t i = 0; i < text.size();) {
      const char c = text[i];
      if (f.state != TEXT) {
        sequence(c);
        i++;
      } else if (c == '\x1b') {
        f.state = ESCAPE;
        i++;
      } else if (f.verbatim) {
        // Everything up to the next ESC stays, also CR, control characters and malformed bytes.
        const size_t end = std::min(text.find('\x1b', i), text.size());
        out.append(text, i, end - i);
        i = end;
      } else if (is_plain(c)) {
        const size_t start = i;
        while (i < text.size() && is_plain(text[i])) i++;
        out.append(text, start, i - start);
      } else {
        uint32_t cp = 0;
        // For the bytes C2 9B this gives a length of 2 and the value 0x9B: both are skipped, and a
        // "2J" behind them stays as harmless letters.
        const size_t n = dovrik_utf8_decode(&text[i], text.size() - i, &cp);
        // Single bytes are control characters or malformed; terminals obey U+0080 to U+009F too.
        if (n > 1 && cp >= 0xA0) out.append(text, i, n);
        i += n;
      }
    }
  }
};

// --- Styler ---

// Whether a "_" that ends an emphasis stands on the same line, from `from` on.
bool emphasis_ends(std::string_view text, size_t from) {
  // The "_" must have something before it other than a blank or "_", and no word character after
  // it. In "_open one, x_y" the second one has "y" behind it, so nothing ends. The search sees no
  // further than the present piece.
  for (size_t i = from; i < text.size() && text[i] != '\n'; i++)
    if (text[i] == '_' && i > from && text[i - 1] != '_' && text[i - 1] != ' ' &&
        (i + 1 == text.size() || !dovrik_text_is_word(text[i + 1])))
      return true;
  return false;
}

struct styler_t {
  dovrik_text_style_t& style;
  std::string_view text;
  bool last;
  std::string& out;
  size_t no_end_before = 0;  // no emphasis ends between the last search and here

  void toggle(bool& what) {
    // `what` has to be a field of `style`: the escape is made from the whole style after the
    // change.
    what = !what;
    out += dovrik_text_style_escape(style);
  }

  // The end of a run of these characters.
  size_t past(std::string_view characters, size_t from) const {
    return std::min(text.find_first_not_of(characters, from), text.size());
  }

  // Whether the next piece has to tell what the characters from `i` to `end` mean. Endless runs
  // mean nothing.
  bool is_undecided(size_t i, size_t end) const {
    // The limit of 256 also keeps a long run from piling up in `held` piece after piece.
    return end == text.size() && !last && end - i < 256;
  }

  // All of these handle what stands at `i` and return where to go on.

  size_t hold(size_t i) {
    // The next call reads these characters again from the start, so whoever holds must do so
    // before changing the style or writing anything. Returning the size ends the loop over the
    // piece.
    style.held = text.substr(i);
    return text.size();
  }

  // Fences stand alone on their lines, but for blanks and what the opening one says about the code.
  size_t line_start(size_t i) {
    // Runs while nothing of the line has been shown. Returning `i` means that there is no fence
    // and the line is handled as usual. For "  ~~~~ " with a line feed, the mark is at 2, the run
    // ends at 6 and the rest starts at 7, so the fence is bare.
    const size_t mark = past(" \t", i);
    const char c = mark < text.size() ? text[mark] : '\n';
    const size_t end = c == '`' || c == '~' ? past({&c, 1}, mark) : mark, length = end - mark;
    const size_t rest = past(" \t", end);
    if (is_undecided(i, rest)) return hold(i);
    // A line of blanks counts as empty, which line_end needs to know.
    style.mid_line = c != '\n';
    const bool bare = rest == text.size() || text[rest] == '\n';
    // A fence closes with its own character and at least its opening length: "~~~" inside "~~~~"
    // is code.
    const bool closes = bare && c == style.fence && length >= style.code;
    if (length < 3 || (style.block && !closes)) return i;

    // In a block this is the closing fence, and all three fields go back to zero. An opening one
    // with words behind it is no block yet: they are shown dim until line_end starts the code.
    style.fence = style.block ? '\0' : c;
    style.code = style.block ? 0 : length;
    style.block = style.fence && bare;
    out += dovrik_text_style_escape(style);
    style.mid_line = !bare;
    style.previous = bare ? '\n' : ' ';
    // A bare fence disappears with its line feed, unless the text ends first.
    if (bare) return std::min(rest + 1, text.size());
    out.append(text, i, mark - i);
    return end;
  }

  size_t line_end(size_t i) {
    // Markers don't reach over an empty line: a stray one would turn the rest inside out.
    if (!style.mid_line && !style.fence &&
        (style.strong || style.underlined || style.emphasis || style.strike || style.code)) {
      style.strong = style.underlined = style.emphasis = style.strike = false;
      style.code = 0;
      out += dovrik_text_style_escape(style);
    }
    out += '\n';
    if (style.fence && !style.block) {
      // The words behind the opening fence are over, so the look changes from dim to code.
      style.block = true;
      out += dovrik_text_style_escape(style);
    }
    style.mid_line = false;
    style.previous = '\n';
    return i + 1;
  }

  size_t backticks(size_t i) {
    const size_t next = past("`", i), length = next - i;
    if (is_undecided(i, next)) return hold(i);
    // In a code span a run of another length is text: "``a`b``" shows "a`b".
    if (style.code && style.code != length) {
      out.append(text, i, length);
    } else {
      style.code = style.code ? 0 : length;
      // A run as long as the opening one on the same line turns what looked like a fence into a
      // code span, as in "```x```".
      style.fence = '\0';
      out += dovrik_text_style_escape(style);
    }
    style.previous = '`';
    return next;
  }

  // 0 when there is none.
  size_t special_name(size_t i) {
    const std::string_view rest = text.substr(i, 64);
    // When only name characters follow up to the end of the piece, as in "__in", it may still
    // become "__init__", so it waits.
    const auto in_name = [](char c) { return c == '_' || dovrik_text_is_word(c); };
    if (is_undecided(i, i + rest.size()) && std::all_of(rest.begin(), rest.end(), in_name))
      return hold(i);
    const size_t length = dovrik_text_special_name(text.substr(i));
    if (length == 0) return 0;
    out.append(text, i, length);
    style.previous = '_';
    return i + length;
  }

  size_t marker(size_t i) {
    const char c = text[i];
    if (c == '`') return backticks(i);
    const size_t length = i + 1 < text.size() && text[i + 1] == c ? 2 : 1;
    const size_t next = i + length;
    // Pairs have a wait of their own that looks further ahead, so they leave before the general
    // one. A single "*" or "~" is written as it is.
    if (c != '_' && length == 2) return pair(i, c == '*' ? style.strong : style.strike);
    if (is_undecided(i, next)) return hold(i);
    // While underlined, "__" may be the closing marker and is not looked up as a name.
    if (c == '_' && length == 2 && !style.underlined)
      if (const size_t end = special_name(i)) return end;
    if (c != '_' || !underscore(i, next)) out.append(text, i, length);
    style.previous = c;
    return next;
  }

  // Two "*" or "~".
  size_t pair(size_t i, bool& what) {
    const size_t next = i + 2;
    if (!what && is_undecided(i, past("/", next))) return hold(i);
    if (what || dovrik_text_opens_style(style.previous, text.substr(next)))
      toggle(what);
    else
      out.append(text, i, 2);
    style.previous = text[i];
    return next;
  }

  // False when the underscores stand for themselves, as in names.
  bool underscore(size_t i, size_t next) {
    // Between two word characters, as in snake_case or my__var, underscores belong to the name.
    if (dovrik_text_is_word(style.previous) && next < text.size() &&
        dovrik_text_is_word(text[next]))
      return false;
    if (next - i == 2) {
      const bool opens = !dovrik_text_is_word(style.previous) &&
                         dovrik_text_opens_style(style.previous, text.substr(next));
      if (!style.underlined && !opens) return false;
      toggle(style.underlined);
      return true;
    }
    // The third of "___" comes here after a pair and stays as text.
    if (style.previous == '_') return false;
    if (!style.emphasis) {
      if (style.strong || style.underlined || next < no_end_before) return false;
      if (!emphasis_ends(text, next)) {
        // No later "_" on this line can open an emphasis either, so the search isn't repeated for
        // each of them, which would take quadratic time on a long line.
        no_end_before = std::min(text.find('\n', next), text.size());
        return false;
      }
    }
    toggle(style.emphasis);
    return true;
  }
};

}  // namespace

void dovrik_text_filter(dovrik_text_filter_t* filter, std::string_view text, std::string* out) {
  std::string joined;
  // In the state TEXT the held bytes begin a character and go before the new ones. In a control
  // sequence they are parameters and stay where they are. `joined` has to outlive `text`, which
  // points into it.
  if (filter->state == TEXT && filter->held_length > 0) {
    joined.assign(filter->held, filter->held_length).append(text);
    text = joined;
    filter->held_length = 0;
  }
  filter_t run = {*filter, *out};
  // A character that the next piece completes waits for it.
  const size_t whole = filter->verbatim
                           ? text.size()
                           : dovrik_utf8_safe_len_n(text.data(), text.size(), text.size());
  run.text(text.substr(0, whole));
  // Outside a sequence an incomplete character waits in `held`; inside one its bytes are part of
  // the sequence and go through at once.
  if (filter->state == TEXT)
    run.hold(text.substr(whole));
  else
    run.text(text.substr(whole));
}

std::string dovrik_text_filtered(std::string_view text, bool colors) {
  // What is unfinished at the end of the text is dropped together with this state.
  dovrik_text_filter_t filter = {};
  filter.colors = colors;
  std::string out;
  dovrik_text_filter(&filter, text, &out);
  return out;
}

bool dovrik_text_is_invisible(uint32_t cp) {
  // Control characters, line separators, interlinear marks, and what Unicode lists as
  // Default_Ignorable_Code_Point or Bidi_Control. U+FE0F only picks the look of an emoji.
  constexpr uint32_t ranges[][2] = {
      {0x00, 0x1F},     {0x7F, 0x9F},       {0xAD, 0xAD},       {0x34F, 0x34F},    {0x61C, 0x61C},
      {0x115F, 0x1160}, {0x17B4, 0x17B5},   {0x180B, 0x180F},   {0x200B, 0x200F},  {0x2028, 0x202E},
      {0x2060, 0x206F}, {0x3164, 0x3164},   {0xFE00, 0xFE0E},   {0xFEFF, 0xFEFF},  {0xFFA0, 0xFFA0},
      {0xFFF0, 0xFFFB}, {0x1BCA0, 0x1BCA3}, {0x1D173, 0x1D17A}, {0xE0000, 0xE0FFF}};
  return std::any_of(std::begin(ranges), std::end(ranges),
                     [cp](const auto& range) { return cp >= range[0] && cp <= range[1]; });
}

std::string dovrik_text_spelled_out(std::string_view text) {
  std::string out;
  for (size_t n; !text.empty(); text.remove_prefix(n)) {
    uint32_t cp = 0;
    n = dovrik_utf8_decode(text.data(), text.size(), &cp);
    if (cp == '\n' || cp == '\t' || !dovrik_text_is_invisible(cp)) {
      out.append(text, 0, n);
    } else if (text != "\r" && !text.starts_with("\r\n")) {
      // A CR gets here unless a line feed follows or it is all that is left of the text. The name
      // fits: even eight hex digits make 12 characters and the zero.
      char name[16];
      snprintf(name, sizeof name, "<U+%04X>", cp);
      out += name;
    }
  }
  return out;
}

std::string dovrik_text_style_escape(const dovrik_text_style_t& style) {
  // Starting from a reset, the result describes the whole style, so nothing has to be switched
  // off. The first match wins; underlined text has no branch and shows bold like unmarked text.
  // Strike is added to any look.
  std::string escape = dovrik_style_reset();
  if (style.fence && !style.block)
    escape += dovrik_style_dim();
  else if (style.code)
    escape += dovrik_style_fg(6);
  else if (style.strong)
    escape += dovrik_style_fg(2);
  else if (style.emphasis)
    escape += dovrik_style_dim();
  else
    escape += dovrik_style_bold();
  if (style.strike) escape += dovrik_style_strike();
  return escape;
}

void dovrik_text_style(dovrik_text_style_t* style, std::string_view text, bool last,
                       std::string* out) {
  std::string joined;
  if (!style->held.empty()) {
    // The swap empties `held`, so markers are not read twice. A call with an empty last piece
    // thereby settles what still waits.
    joined.swap(style->held);
    text = joined.append(text);
  }
  styler_t run = {*style, text, last, *out};
  for (size_t i = 0; i < text.size();) {
    if (const size_t next = style->mid_line ? i : run.line_start(i); next != i) {
      i = next;
      continue;
    }
    // In a block only the line's end matters, since closing fences are found by line_start; in a
    // code span backticks matter too.
    const char* marks = style->block ? "\n" : style->code ? "`\n" : "*~_`\n";
    const size_t end = std::min(text.find_first_of(marks, i), text.size());
    out->append(text, i, end - i);
    if (end > i) style->previous = text[end - 1];
    i = end == text.size() ? end : text[end] == '\n' ? run.line_end(end) : run.marker(end);
  }
}
