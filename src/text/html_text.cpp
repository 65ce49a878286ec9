/*
 * Turns a page into plain text in one forward pass. The main loop takes a character at a time off
 * the front of a view; skip_markup advances that same view past tags and dropped content, and the
 * entity decoder reports how many bytes to remove. Blanks from text, tags and entities meet in one
 * test, so a run collapses whatever it is made of. Markup that is not closed swallows the rest of
 * the page.
 */
#include "text/html_text.h"

#include <strings.h>

#include <charconv>

#include "base/buffer.h"

namespace {

using view_t = std::string_view;

bool is_blank(char c) {
  return c == ' ' || c == '\t' || c == '\r' || c == '\n';
}

// What follows the first `mark`; nothing when there is none.
view_t behind(view_t text, view_t mark) {
  const size_t at = text.find(mark);
  return at == text.npos ? view_t() : text.substr(at + mark.size());
}

bool begins_markup(view_t text) {
  const char c = text.empty() ? '\0' : text[0];
  // Setting bit 0x20 folds capitals into small letters. In "1 < 2" a blank follows, so the sign
  // stays text.
  return c == '/' || c == '!' || c == '?' || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z');
}

bool begins_with_name(view_t text, view_t name) {
  if (text.size() < name.size() || strncasecmp(text.data(), name.data(), name.size()) != 0)
    return false;
  // A name that ends the text counts as complete. In "scripture" the next character is "u", so it
  // is not "script".
  const char next = text.size() > name.size() ? text[name.size()] : '>';
  return next == '>' || next == '/' || next == '\f' || is_blank(next);
}

// Skips the markup behind a "<". True when it parts words.
bool skip_markup(view_t& rest) {
  if (rest.starts_with("!--")) {
    rest = behind(rest.substr(3), "-->");
    return false;
  }
  for (const view_t name : {"script", "style"}) {
    if (!begins_with_name(rest, name)) continue;
    rest = behind(rest, ">");
    // Each search resumes behind the last "</", so no stretch is scanned twice, however many false
    // endings there are.
    do rest = behind(rest, "</");
    while (!rest.empty() && !begins_with_name(rest, name));
    rest = behind(rest, ">");
    return false;
  }
  rest = behind(rest, ">");
  return true;
}

}  // namespace

void dovrik_html_to_text(view_t html, dovrik_buffer_t* out) {
  for (bool after_blank = true; !html.empty();) {
    char c = html[0];
    html.remove_prefix(1);
    const bool line_end = c == '\n';
    if (c == '<' && begins_markup(html)) {
      // Dropped content leaves no blank and does not touch after_blank: "x<!-- -->y" gives "xy".
      if (!skip_markup(html)) continue;
      c = ' ';
    } else if (c == '&') {
      html.remove_prefix(dovrik_web_entity_decode(html, &c));
    }
    if (!is_blank(c))
      out->append(c);
    else if (!after_blank)
      out->append(line_end ? '\n' : ' ');
    after_blank = is_blank(c);
  }
}

size_t dovrik_web_entity_decode(view_t text, char* out) {
  static constexpr struct {
    view_t name;
    char meaning;
  } names[] = {{"lt;", '<'},   {"gt;", '>'},    {"amp;", '&'},
               {"quot;", '"'}, {"apos;", '\''}, {"nbsp;", ' '}};
  for (const auto& entity : names) {
    if (!text.starts_with(entity.name)) continue;
    *out = entity.meaning;
    return entity.name.size();
  }
  if (!text.starts_with('#')) return 0;
  const bool hex = text.starts_with("#x") || text.starts_with("#X");
  const char* end = text.data() + text.size();
  unsigned value = 0;  // stays so when there is no number
  // For "#x42;" reading starts at "42;" and gives 66, "B", with length 5. A number too large for
  // `value` leaves it 0 and is refused below.
  const char* rest = std::from_chars(text.data() + 1 + hex, end, value, hex ? 16 : 10).ptr;
  if (value < 1 || value > 127 || rest == end || *rest != ';') return 0;
  *out = static_cast<char>(value);
  return static_cast<size_t>(rest + 1 - text.data());
}

void dovrik_web_decode_entities(char* s) {
  // Writing cannot overtake reading, as an entity shrinks to one character. What was decoded is
  // not read again: "&amp;lt;" becomes "&lt;".
  for (view_t rest = s; !rest.empty();) {
    char c = rest[0];
    rest.remove_prefix(1);
    if (c == '&') rest.remove_prefix(dovrik_web_entity_decode(rest, &c));
    *s++ = c;
  }
  *s = '\0';
}
