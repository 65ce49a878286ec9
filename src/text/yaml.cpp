// One pass over the lines, without a tree: JSON is appended as the structure is recognised, and an
// anchor is a place in that output. A collection takes the lines of exactly its indentation and
// leaves any other to its callers, so a line that fits nowhere is still there at the end.
#include "text/yaml.h"

#include <algorithm>
#include <cassert>
#include <cstdarg>
#include <cstdio>
#include <unordered_set>
#include <vector>

#include "base/io_interrupt.h"
#include "base/json_scan.h"
#include "base/split.h"
#include "base/utf8.h"
#include "platform/ui_hooks.h"
#include "text/yaml_scalar.h"

namespace {

using view_t = std::string_view;

constexpr int max_block_depth = 16;
constexpr int max_flow_depth = 128;
constexpr size_t max_anchors = 64;
constexpr size_t max_anchor_name = 63;
// Aliases copy what they stand for, so a few short lines could double the output over and over;
// the cap stops that.
constexpr size_t max_output = 16 << 20;

view_t skip_blanks(view_t text) {
  while (!text.empty() && dovrik_yaml_is_blank(text[0])) text.remove_prefix(1);
  return text;
}

// Does the text begin with this mark as a word of its own?
bool begins_with(view_t text, view_t mark) {
  return text.starts_with(mark) &&
         (text.size() == mark.size() || dovrik_yaml_is_blank(text[mark.size()]));
}

// Is nothing left of a line but blanks and a comment?
bool is_spent(view_t rest) {
  // A "#" opens a comment only behind a blank, so the caller must pass the rest with its blanks: "
  // #x" is spent, "#x" is not.
  const view_t text = skip_blanks(rest);
  return text.empty() || (text[0] == '#' && text.size() < rest.size());
}

bool is_quote(char c) {
  return c == '"' || c == '\'';
}

size_t dovrik_yaml_anchor_name_len(view_t text) {
  const auto fits = [](char c) {
    return c == '_' || c == '-' || (c >= '0' && c <= '9') ||
           ((c | 0x20) >= 'a' && (c | 0x20) <= 'z');
  };
  return static_cast<size_t>(std::find_if_not(text.begin(), text.end(), fits) - text.begin());
}

// Is the text of a sequence's item the first entry of a mapping?
bool has_key(view_t text) {
  // An anchor in front belongs to the key, so it is stepped over first: "&a b: 1" has a key, "&a
  // b" has none.
  if (text[0] == '&')
    text = skip_blanks(text.substr(1 + dovrik_yaml_anchor_name_len(text.substr(1))));
  if (text.empty()) return false;
  const size_t len =
      is_quote(text[0]) ? dovrik_yaml_quoted_end(text) + 1 : dovrik_yaml_plain_len(text, false);
  return begins_with(skip_blanks(text.substr(len)), ":");
}

// A piece of the output.
struct place_t {
  // Offsets rather than views, because the output may move in memory as it grows.
  size_t start, size;
};

// The keys of one mapping. Most have few, which are quicker compared than hashed.
class keys_t {
 public:
  // False for a key already there. Keys are compared as the JSON written for them, so a and "a"
  // are the same. Beyond twelve they go into the set as copies, for a view of the output would not
  // outlive its growth.
  bool add(view_t out, place_t place) {
    const view_t key = out.substr(place.start, place.size);
    for (size_t i = 0; i < count_; i++)
      if (out.substr(first_[i].start, first_[i].size) == key) return false;
    if (count_ == std::size(first_)) return others_.emplace(key).second;
    first_[count_++] = place;
    return true;
  }

 private:
  place_t first_[12];
  size_t count_ = 0;
  std::unordered_set<std::string> others_;
};

struct anchor_t {
  view_t name;
  place_t place;        // of size 0 while its value is being read
  view_t literal = {};  // in place of that, for a key that is no string as a value
};

// Rules take what they convert off the front of `rest`, or are false with the error recorded.
class converter_t {
 public:
  explicit converter_t(dovrik_yaml_state_t& state) : state_(state), out_(state.out) {}

  // Lists all lines first, so bad characters and second documents are refused before any output. A
  // text without content is null. A line left over after the root fitted no collection's
  // indentation. The size is checked once more at the end, since put() does not check it.
  bool run(view_t text) {
    if (!split(text) || !find_content()) return false;
    if (at_end()) return put("null");
    if (!dovrik_yaml_parse_block(lines_[pos_].indent, 0)) return false;
    if (!at_end())
      return fail("extra content after document (possible dedent / second top-level node)");
    return has_room(0);
  }

 private:
  // Always false, so that a rule can return it directly. The format is argument 2 for the
  // attribute because `this` is the first.
  __attribute__((format(printf, 2, 3))) bool fail(const char* format, ...) {
    char text[200];
    va_list args;
    va_start(args, format);
    vsnprintf(text, sizeof text, format, args);
    va_end(args);
    dovrik_utf8_fix_inplace(text);  // a long key may have been cut inside a character
    snprintf(state_.error, sizeof state_.error, "yaml: line %d: %s", state_.line, text);
    return false;
  }

  bool fail_whole(const char* text) {
    snprintf(state_.error, sizeof state_.error, "yaml: %s", text);
    return false;
  }

  // True, so that it can end a rule or stand in a chain of conditions. It does not look at the
  // cap.
  bool put(view_t json) {
    out_ += json;
    return true;
  }

  bool has_room(size_t more) {
    return out_.size() + more <= max_output || fail("output exceeds 16 MiB");
  }

  // --- lines ---

  bool at_end() const { return pos_ == lines_.size(); }
  bool at_item() const { return begins_with(lines_[pos_].text, "-"); }
  bool at_indent(int indent) const { return !at_end() && lines_[pos_].indent == indent; }

  bool check_characters(view_t line) {
    bool control = false, ascii = true;
    // Both facts come from one pass, so that pure ASCII is spared the UTF-8 check. A CR inside the
    // line counts as a control character; the one at its end is gone by now.
    for (const unsigned char c : line) control |= c < 0x20 && c != '\t', ascii &= c < 0x80;
    if (control) return fail("control character");
    return ascii || dovrik_utf8_valid(line) || fail("invalid UTF-8");
  }

  // Lists the lines up to the end of the document; its start marker becomes an empty one.
  bool split(view_t text) {
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
    for (bool begun = false, ended = false; !text.empty();) {
      state_.line++;
      view_t line = dovrik_take_until(&text, '\n');
      if (line.ends_with('\r')) line.remove_suffix(1);
      if (!check_characters(line)) return false;
      const bool starts = begins_with(line, "---"), ends = begins_with(line, "...");
      if (starts && (begun || ended))
        return fail("multi-document (--- after first doc) not supported in subset");
      if (starts || ends) {
        if (!is_spent(line.substr(3)))
          return fail("content on the line of %.3s not supported in subset", line.data());
        // A start marker is still listed, as an empty line, so that the index of a line plus 1
        // stays its number, which find_content() counts on.
        line = {};
      }
      // is_spent() wants a blank before "#", so a comment in the first column is tested for here.
      // Comments and empty lines may thus stand before "---" and after "...".
      const bool content = !is_spent(line) && line[0] != '#';
      if (content && ended)
        return fail("multi-document (content after ...) not supported in subset");
      begun |= starts || content;
      ended |= ends;
      // A line of spaces alone keeps their number as its indentation and has an empty text; block
      // scalars need that number.
      const size_t indent = std::min(line.find_first_not_of(' '), line.size());
      if (!ended) lines_.push_back({line.substr(indent), static_cast<int>(indent)});
    }
    return true;
  }

  // Moves on to a line that is neither empty nor a comment.
  bool find_content() {
    while (!at_end() && (lines_[pos_].text.empty() || lines_[pos_].text[0] == '#')) pos_++;
    if (at_end()) return true;
    state_.line = static_cast<int>(pos_ + 1);
    // Polls on the first call and then after at least 1024 more lines, so that a long text can be
    // interrupted.
    if (pos_ >= next_poll_) {
      next_poll_ = pos_ + 1024;
      dovrik_platform_ui_poll();
      if (dovrik_is_interrupted()) return fail_whole("interrupted by user");
    }
    return lines_[pos_].text[0] != '\t' || fail_tab();
  }

  bool fail_tab() { return fail("tab character in indentation (subset: spaces only)"); }

  bool next_line() {
    pos_++;
    return find_content();
  }

  // --- block collections; each rule ends on the next line with content ---

  bool dovrik_yaml_parse_block(int indent, int depth) {
    if (depth > max_block_depth) return fail_whole("nesting exceeds 16 levels (subset cap)");
    return at_item() ? sequence(indent, depth) : mapping(indent, depth);
  }

  // The current line must be an item at `indent`, as dovrik_yaml_parse_block() sees to; without a
  // first round the "[" would be missing.
  bool sequence(int indent, int depth) {
    for (const char* lead = "["; at_indent(indent) && at_item(); lead = ",")
      if (!put(lead) || !item(indent, depth)) return false;
    return put("]");
  }

  bool item(int indent, int depth) {
    const view_t line = lines_[pos_].text, text = skip_blanks(line.substr(1));
    // Three cases: a nested dash as in "- - 1", an entry as in "- a: 1", or any other value or
    // nothing. Only the last goes through block_value(), which gets the text with its blanks so
    // that a comment is still recognised.
    const bool nests = begins_with(text, "-");
    if (!nests && (text.empty() || !has_key(text)))
      return block_value(line.substr(1), indent, false, depth);
    // A collection that begins on this line: the dash counts as its indentation.
    const size_t lead = line.size() - text.size();
    if (line.substr(0, lead).find('\t') != line.npos) return fail_tab();
    // The line is cut down in place and read again as the first of the inner collection. "- a: 1"
    // at 0 becomes "a: 1" at 2, so that "b: 2" below at 2 is its next key.
    lines_[pos_] = {text, indent + static_cast<int>(lead)};
    // A mapping on the dash's line shares the depth of its sequence; a second dash counts one
    // more.
    return dovrik_yaml_parse_block(lines_[pos_].indent, depth + nests);
  }

  bool mapping(int indent, int depth) {
    keys_t keys;
    for (const char* lead = "{"; at_indent(indent) && !at_item(); lead = ",") {
      view_t rest = lines_[pos_].text;
      if (!put(lead) || !key(rest, keys, false) || !block_value(rest, indent, true, depth))
        return false;
    }
    return put("}");
  }

  // What follows the dash or colon of a collection at `indent`.
  bool block_value(view_t rest, int indent, bool of_key, int depth) {
    anchor_t* anchor = nullptr;
    if (!open_anchor(rest, false, &anchor)) return false;
    const size_t start = out_.size();
    const bool is_empty = is_spent(rest);
    rest = skip_blanks(rest);
    const bool ok = is_empty                           ? nested(indent, of_key, depth)
                    : rest[0] == '|' || rest[0] == '>' ? block_scalar(rest, indent)
                                                       : line_value(rest, anchor);
    close_anchor(anchor, start);
    return ok;
  }

  bool nested(int indent, bool of_key, int depth) {
    // Null when the next content is not deeper: "-" above "- 1" gives [null,1]. Under a key a dash
    // counts one deeper than it stands, so "a:" above "- 1" gives {"a":[1]}.
    if (!next_line()) return false;
    // A key's sequence need not be indented.
    if (at_end() || lines_[pos_].indent + (of_key && at_item()) <= indent) return put("null");
    return dovrik_yaml_parse_block(lines_[pos_].indent, depth + 1);
  }

  bool block_scalar(view_t header, int indent) {
    // The sign must stand right behind the "|" or ">"; whatever else follows, such as a digit, is
    // refused below unless it is a comment.
    const char chomp = header.size() > 1 && (header[1] == '+' || header[1] == '-') ? header[1] : 0;
    if (!is_spent(header.substr(chomp ? 2 : 1))) return fail_header(header[0]);
    const ptrdiff_t count = dovrik_yaml_block_scalar(std::span(lines_).subspan(pos_ + 1), indent,
                                                     header[0] == '>', chomp, &bytes_);
    if (count < 0) return fail("block scalar begins with a line of blanks deeper than its text");
    dovrik_json_append_quoted(out_, bytes_);
    // `count` leaves out the header, which next_line() steps over.
    pos_ += static_cast<size_t>(count);
    return next_line();
  }

  bool fail_header(char c) {
    return fail(
        "unrecognised block scalar header at \"%c\"; supported: |, |-, |+, >, >-, >+ (no explicit "
        "indentation indicators)",
        c);
  }

  bool line_value(view_t rest, bool anchored) {
    // Kept for the messages, since value() moves `rest` on. In "a: b: c" the value ends at "b",
    // and ": c" is left for the last message.
    const char first = rest[0];
    if (!value(rest, anchored, 0)) return false;
    if (is_spent(rest)) return next_line();
    if (first == '*') return fail("malformed alias `*…`");
    if (first == '[') return fail("trailing junk after flow sequence");
    if (first == '{') return fail("trailing junk after flow mapping");
    return fail(is_quote(first) ? "trailing junk after quoted scalar"
                                : "a plain value cannot hold ': '; quote it");
  }

  // --- anchors ---

  // Takes "&name" if it is there. *anchor must be closed behind its value.
  bool open_anchor(view_t& rest, bool in_flow, anchor_t** anchor) {
    const view_t text = skip_blanks(rest);
    if (!text.starts_with('&')) return true;
    const view_t name = text.substr(1, dovrik_yaml_anchor_name_len(text.substr(1)));
    rest = text.substr(1 + name.size());
    if (name.empty()) return fail("missing anchor name after `&`");
    if (name.size() > max_anchor_name)
      return fail("anchor name too long (max %zu)", max_anchor_name);
    // Inside brackets an anchor may stand alone, as in "[&a]", where it names null.
    if (!rest.empty() && !dovrik_yaml_is_blank(rest[0]) && !(in_flow && ends_entry(rest)))
      return fail("anchor names hold only letters, digits, '_' and '-' in subset");
    *anchor = find_anchor(name);
    // A name used again takes over its old slot, so the cap counts distinct names. Aliases
    // converted before have copied the old text and keep it.
    if (!*anchor && anchor_count_ == max_anchors)
      return fail("too many anchors (cap %zu)", max_anchors);
    if (!*anchor) *anchor = &anchors_[anchor_count_++];
    **anchor = {name, {out_.size(), 0}};
    return true;
  }

  // Where the value itself has used the name again, that later use holds.
  void close_anchor(anchor_t* anchor, size_t start) {
    // Such a use has a later start, because the collection around it has written its bracket
    // first. In "&a [1, &a 2]" the inner start is 3 behind the outer, and "*a" then gives 2.
    if (anchor && anchor->place.start == start) anchor->place.size = out_.size() - start;
  }

  anchor_t* find_anchor(view_t name) {
    for (anchor_t& anchor : std::span(anchors_, anchor_count_))
      if (anchor.name == name) return &anchor;
    return nullptr;
  }

  bool alias(view_t& rest, bool in_flow) {
    const view_t name = rest.substr(1, dovrik_yaml_anchor_name_len(rest.substr(1)));
    rest.remove_prefix(1 + name.size());
    if (name.empty())
      return in_flow ? fail_whole("flow value: malformed alias `*…`")
                     : fail("malformed alias `*…`");
    const anchor_t* anchor = find_anchor(name);
    const int shown = static_cast<int>(name.size());
    if (!anchor) return fail("unknown anchor `&%.*s`", shown, name.data());
    // No finished value is empty, as even a missing one is written as null; size 0 thus means
    // still open. Copying from there would take in half a collection.
    if (!anchor->place.size) return fail("alias `*%.*s` inside its own anchor", shown, name.data());
    if (!has_room(anchor->place.size)) return false;
    if (!anchor->literal.empty()) return put(anchor->literal);
    out_.append(out_, anchor->place.start, anchor->place.size);
    return true;
  }

  // --- what ends on its line ---

  bool quoted(view_t& rest, size_t close) {
    // Decoded and then quoted anew, because the escapes differ: 'it''s' becomes "it's".
    const std::string wrong = dovrik_yaml_unquote(rest.substr(0, close + 1), &bytes_);
    if (!wrong.empty()) return fail("%s", wrong.c_str());
    dovrik_json_append_quoted(out_, bytes_);
    rest.remove_prefix(close + 1);
    return true;
  }

  bool is_in_subset(view_t text) {
    if (text.starts_with('!')) return fail("explicit tags (!) not supported in subset");
    if (text.starts_with("<<")) return fail("merge keys (<<) not supported in subset");
    return !begins_with(text, "?") || fail("explicit keys (?) not supported in subset");
  }

  // A key with its colon.
  bool key(view_t& rest, keys_t& keys, bool in_flow) {
    anchor_t* anchor = nullptr;
    if (!open_anchor(rest, in_flow, &anchor)) return false;
    rest = skip_blanks(rest);
    const size_t start = out_.size();
    if (!rest.empty() && is_quote(rest[0]) ? !quoted_key(rest, in_flow)
                                           : !plain_key(rest, in_flow, anchor))
      return false;
    close_anchor(anchor, start);
    // The key is the last thing in the output here, so its piece runs to the end, and so does the
    // text shown in the message.
    if (!keys.add(out_, {start, out_.size() - start}))
      return fail("repeated key %s", out_.c_str() + start);
    // In a flow mapping blanks may stand before the colon; in a block plain_key() has dropped them
    // and quoted_key() allows none.
    if (in_flow) rest = skip_blanks(rest);
    if (!rest.starts_with(':')) return fail_whole("flow mapping: expected ':' after key");
    rest.remove_prefix(1);
    return put(":");
  }

  bool quoted_key(view_t& rest, bool in_flow) {
    const size_t close = dovrik_yaml_quoted_end(rest);
    if (!close)
      return in_flow ? fail_whole("flow mapping: unterminated quoted key")
                     : fail("unterminated quoted key");
    return quoted(rest, close) &&
           (in_flow || begins_with(rest, ":") || fail("expected ':' after quoted key"));
  }

  bool plain_key(view_t& rest, bool in_flow, anchor_t* anchor) {
    if (!is_in_subset(rest)) return false;
    const view_t text = rest.substr(0, dovrik_yaml_plain_len(rest, in_flow));
    rest = skip_blanks(rest.substr(text.size()));
    if (text.empty() && rest.starts_with('*'))
      return fail("aliases as keys not supported in subset");
    if (text.empty() && in_flow) return fail_whole("flow mapping: missing key");
    if (text.empty() || (!in_flow && !rest.starts_with(':')))
      return fail("expected mapping entry 'key:' but found a scalar");
    // The key itself is written as a string, but its alias used as a value is not: "&a yes: 1"
    // writes "yes", and "*a" later gives true.
    if (anchor) anchor->literal = dovrik_yaml_literal(text);
    dovrik_json_append_quoted(out_, text);
    return true;
  }

  // `depth` counts the flow collections around it.
  bool value(view_t& rest, bool anchored, int depth) {
    assert(!rest.empty());
    const char first = rest[0];
    if (first == '*')
      return anchored ? fail("an alias cannot have an anchor") : alias(rest, depth > 0);
    if (first == '[' || first == '{') return flow_collection(rest, depth + 1);
    if (is_quote(first)) {
      if (const size_t close = dovrik_yaml_quoted_end(rest)) return quoted(rest, close);
      return depth ? fail_whole("flow value: unterminated quoted scalar")
                   : fail("unterminated quoted scalar (subset: it must end on its line)");
    }
    // Goes before the measuring: "!" and a lone "?" cannot begin a plain scalar either and would
    // get the general message.
    if (!is_in_subset(rest)) return false;
    const view_t text = rest.substr(0, dovrik_yaml_plain_len(rest, depth > 0));
    if (text.empty()) return fail("a plain value cannot begin with '%c'; quote it", first);
    rest.remove_prefix(text.size());
    if (const view_t literal = dovrik_yaml_literal(text); !literal.empty()) return put(literal);
    dovrik_json_append_quoted(out_, text);
    return true;
  }

  static bool ends_entry(view_t rest) {
    return rest.starts_with(',') || rest.starts_with(']') || rest.starts_with('}');
  }

  bool flow_collection(view_t& rest, int depth) {
    // Counted from 1 for the outermost bracket; the limit bounds the recursion through value().
    if (depth > max_flow_depth) return fail("flow nesting exceeds %d levels", max_flow_depth);
    const bool keyed = rest[0] == '{';
    const char closing = keyed ? '}' : ']';
    put(rest.substr(0, 1));
    rest.remove_prefix(1);
    keys_t keys;
    // `first` holds until an entry is written, `parted` while a comma has been read since the last
    // one. The output's comma is put with the entry behind it, so "[a, ]" gives ["a"] without one.
    for (bool first = true, parted = true; !is_spent(rest);) {
      rest = skip_blanks(rest);
      if (rest[0] == closing) {
        rest.remove_prefix(1);
        return put({&closing, 1});
      }
      if (rest[0] == ',') {
        if (first)
          return fail_whole(keyed ? "flow mapping: empty entry before ','"
                                  : "flow sequence: empty entry before ','");
        rest.remove_prefix(1);
        parted = true;
        continue;
      }
      if (!parted) return fail("expected ',' or '%c' in flow collection", closing);
      if (!first) put(",");
      if ((keyed && !key(rest, keys, true)) || !dovrik_yaml_flow_value(rest, depth)) return false;
      first = parted = false;
    }
    return fail_whole(keyed ? "unterminated flow mapping (missing })"
                            : "unterminated flow sequence (missing ])");
  }

  bool dovrik_yaml_flow_value(view_t& rest, int depth) {
    anchor_t* anchor = nullptr;
    if (!open_anchor(rest, true, &anchor)) return false;
    if (is_spent(rest)) return fail_whole("flow value: unexpected end of input");
    const size_t start = out_.size();
    rest = skip_blanks(rest);
    // A missing value is null: "{a: , b: 1}" gives {"a":null,"b":1}.
    const bool ok = ends_entry(rest) ? put("null") : value(rest, anchor, depth);
    close_anchor(anchor, start);
    return ok;
  }

  dovrik_yaml_state_t& state_;
  std::string& out_;
  std::vector<dovrik_yaml_line_t> lines_;
  size_t pos_ = 0, next_poll_ = 0;
  // A fixed array, so that the pointers from open_anchor() stay valid while the values inside open
  // more.
  anchor_t anchors_[max_anchors];
  size_t anchor_count_ = 0;
  std::string bytes_;  // of the scalar at hand
};

}  // namespace

// The state is reset first, so it can be used again. On failure the half-written output is
// dropped, and the line and the error stay.
int dovrik_yaml_to_json(const char* text, size_t len, dovrik_yaml_state_t* state) {
  *state = {};
  if (converter_t(*state).run({text, len})) return 0;
  state->out = {};
  return -1;
}
