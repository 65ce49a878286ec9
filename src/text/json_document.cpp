/*
 * Keeps a JSON document as checked, compact text and edits it by pieces. Loading validates the
 * grammar and drops blanks in one pass; splitting and comparing rely on that and do not check
 * again. Opening a container stores nodes that point into the text, and from then on the stored
 * list counts, while the container's own text still tells its type. New values are spelled out as
 * JSON text that the document owns, so old and new nodes are handled alike, and writing joins
 * untouched text with the opened lists.
 */
#include "text/json_document.h"

#include <algorithm>
#include <charconv>

#include "base/hex.h"
#include "base/json.h"
#include "base/json_scan.h"

namespace {

using node_t = dovrik_json_document_t::node_t;

// Bounds the recursion of value(), so that deeply nested input cannot exhaust the stack.
constexpr int max_depth = 128;

// Checks the grammar and copies what stands between the blanks.
class compactor_t {
 public:
  compactor_t(std::string_view text, dovrik_buffer_t* out)
      : p_(text.data()), end_(p_ + text.size()), copied_(p_), out_(out) {}

  bool run() {
    if (!value(0)) return false;
    // Appends the stretch since the last blank. In "1 2" the value ends before the "2", so p_ is
    // not at the end and the text is refused.
    out_->append({copied_, p_});
    return p_ == end_ && !out_->failed();
  }

 private:
  // The '\0' at the end matches no token, so the callers need no end check of their own.
  char peek() const { return p_ != end_ ? *p_ : '\0'; }
  bool at_blank() const {
    return peek() == ' ' || peek() == '\n' || peek() == '\r' || peek() == '\t';
  }

  bool take(char c) {
    if (peek() != c) return false;
    p_++;
    return true;
  }

  // Text is copied in stretches, when a blank interrupts it. This runs between tokens only, so
  // blanks inside strings survive.
  void drop_blanks() {
    if (!at_blank()) return;
    out_->append({copied_, p_});
    while (at_blank()) p_++;
    copied_ = p_;
  }

  bool value(int depth) {
    if (depth > max_depth) return false;
    drop_blanks();
    // word() leaves p_ alone when it fails, so number() can try from the same place.
    const bool ok = take('{')   ? container('}', depth)
                    : take('[') ? container(']', depth)
                    : take('"') ? string()
                                : word() || number();
    drop_blanks();
    return ok;
  }

  bool container(char closing, int depth) {
    drop_blanks();
    if (take(closing)) return true;
    do {
      drop_blanks();
      // The peek makes sure that the key is a string; value() then checks it and drops the blanks
      // up to the colon.
      if (closing == '}' && !(peek() == '"' && value(depth) && take(':'))) return false;
      // After a comma a value must follow, so "[1,]" fails here at the bracket.
      if (!value(depth + 1)) return false;
    } while (take(','));
    return take(closing);
  }

  bool string() {
    for (;;) {
      p_ = dovrik_json_find_special(p_, end_);
      // Where the scan stops at neither a backslash nor a quote, the string is broken or
      // unfinished, and take('"') returns false.
      if (!take('\\')) return take('"');
      if (take('u')) {
        for (int i = 0; i < 4; i++, p_++)
          if (dovrik_hex_digit(peek()) < 0) return false;
      } else if (std::string_view("\"\\/bfnrt").find(peek()) != std::string_view::npos) {
        p_++;
      } else {
        return false;
      }
    }
  }

  bool word() {
    const std::string_view word = peek() == 't' ? "true" : peek() == 'f' ? "false" : "null";
    if (peek() != word[0] || !std::string_view(p_, end_).starts_with(word)) return false;
    p_ += word.size();
    return true;
  }

  bool number() {
    const char* const start = p_;
    p_ = dovrik_json_skip_number(p_, end_);
    return p_ != start;
  }

  const char *p_, *end_;
  const char* copied_;  // all before it is in out_
  dovrik_buffer_t* out_;
};

// The end of the key or value at `p`, which lies in a container of checked, compact text.
const char* skip_value(const char* p, const char* end) {
  // Needs no test for the end: the closing bracket of the surrounding container stops it at depth
  // 0. In {"a":[1,2],"b":3} the comma inside the array is at depth 1 and is passed over.
  for (int depth = 0;; p++) {
    if (*p == '"') {
      // Two steps on from a backslash skip the escaped character, so \" does not end the string.
      for (p = dovrik_json_find_special(p + 1, end); *p != '"';)
        p = dovrik_json_find_special(p + 2, end);
    } else if (*p == '{' || *p == '[') {
      depth++;
    } else if (*p == '}' || *p == ']') {
      if (depth-- == 0) return p;
    } else if (depth == 0 && (*p == ',' || *p == ':')) {
      return p;
    }
  }
}

bool says(const node_t& node, std::string_view bytes) {
  // Decoding does not lengthen a string, so a spelling shorter than `bytes` cannot match.
  if (*node.text != '"' || node.size - 2 < bytes.size()) return false;
  const std::string_view inside(node.text + 1, node.size - 2);
  // Without escapes the spelling is the content. Otherwise it is decoded into a scratch arena that
  // lasts until the comparison is done.
  if (inside.find('\\') == inside.npos) return inside == bytes;
  const dovrik_arena_scope_t scratch(256);
  dovrik_json_t* decoded = nullptr;
  return dovrik_json_parse({node.text, node.size}, scratch, &decoded) == 0 &&
         std::string_view(decoded->string.bytes, decoded->string.length) == bytes;
}

bool is_number(const node_t& node, const dovrik_json_t& number) {
  const char* end = node.text + node.size;
  // Two integers are compared as integers, since doubles would merge neighbours above 2^53. With
  // 1.0 or 1e2 on either side both are compared as doubles, so 1.0 equals 1.
  if (std::string_view(node.text, end).find_first_of(".eE") == std::string_view::npos &&
      number.type == DOVRIK_JSON_INT) {
    int64_t integer = 0;
    // An integer beyond 64 bits gives an error code and so equals nothing here.
    return std::from_chars(node.text, end, integer).ec == std::errc() && integer == number.integer;
  }
  double real = 0;
  return *node.text <= '9' && std::from_chars(node.text, end, real).ec == std::errc() &&
         real == dovrik_json_num(&number, 0);
}

void spell(const dovrik_json_t& value, std::string& out) {
  // The longest shortest form of a double has 24 characters, as in -2.2250738585072014e-308.
  char digits[32];
  switch (value.type) {
    case DOVRIK_JSON_NULL:
      out += "null";
      break;
    case DOVRIK_JSON_BOOL:
      out += value.boolean ? "true" : "false";
      break;
    case DOVRIK_JSON_INT:
      out += std::to_string(value.integer);
      break;
    case DOVRIK_JSON_DOUBLE:
      out.append(digits, std::to_chars(digits, std::end(digits), value.real).ptr);
      break;
    case DOVRIK_JSON_STRING:
      dovrik_json_append_quoted(out, {value.string.bytes, value.string.length});
      break;
    case DOVRIK_JSON_ARRAY:
      out += '[';
      for (size_t i = 0; i < value.array.count; i++)
        spell(value.array.items[i], out += i ? "," : "");
      out += ']';
      break;
    case DOVRIK_JSON_OBJECT:
      out += '{';
      for (size_t i = 0; i < value.object.count; i++) {
        // The separator is appended while the argument is evaluated, hence before the key.
        dovrik_json_append_quoted(out += i ? "," : "",
                                  dovrik_json_key_bytes(value.object.members[i].key));
        spell(value.object.members[i].value, out += ':');
      }
      out += '}';
  }
}

}  // namespace

bool dovrik_json_document_t::load(std::string_view text) {
  // Set first, so that a failed load leaves a null document and no root pointing into the cleared
  // text.
  root_ = {"null", 4, 0};
  text_.clear();
  if (text.size() > UINT32_MAX || !compactor_t(text, &text_).run()) return false;
  // The size fits 32 bits, as compacting does not lengthen the text checked above.
  root_ = {text_.view().data(), static_cast<uint32_t>(text_.size()), 0};
  return true;
}

std::vector<node_t>& dovrik_json_document_t::members(node_t* container) {
  if (container->opened) return containers_[container->opened - 1];
  // A deque does not move its elements when it grows at the end, so lists handed out earlier stay
  // where they are.
  std::vector<node_t>& members = containers_.emplace_back();
  container->opened = static_cast<uint32_t>(containers_.size());
  const char* const end = container->text + container->size;
  // For {"a":1} the first piece ends at the colon and the second at the brace, giving "a" and 1.
  // For {} the loop does not start.
  for (const char* p = container->text + 1; p < end - 1;) {
    const char* const next = skip_value(p, end);
    members.push_back({p, static_cast<uint32_t>(next - p), 0});
    p = next + 1;
  }
  return members;
}

node_t* dovrik_json_document_t::member(node_t* object, std::string_view key, bool* repeated) {
  std::vector<node_t>& all = members(object);
  node_t* found = nullptr;
  // Keys stand at even places. The search goes on after a hit, because a second one makes the key
  // ambiguous.
  for (size_t i = 0; i < all.size(); i += 2) {
    if (!says(all[i], key)) continue;
    if (found) {
      *repeated = true;
      return nullptr;
    }
    found = &all[i + 1];
  }
  return found;
}

node_t dovrik_json_document_t::keep(std::string text) {
  // The node points into the kept string. Even a short string, whose bytes lie inside the object,
  // stays put in a deque.
  const std::string& kept = added_.emplace_back(std::move(text));
  return {kept.data(), static_cast<uint32_t>(kept.size()), 0};
}

node_t dovrik_json_document_t::make(const dovrik_json_t& value) {
  std::string text;
  spell(value, text);
  return keep(std::move(text));
}

node_t dovrik_json_document_t::make_string(std::string_view bytes) {
  std::string text;
  dovrik_json_append_quoted(text, bytes);
  return keep(std::move(text));
}

bool dovrik_json_document_t::equals(node_t* node, const dovrik_json_t& value) {
  switch (value.type) {
    case DOVRIK_JSON_NULL:
      return *node->text == 'n';
    case DOVRIK_JSON_BOOL:
      return *node->text == (value.boolean ? 't' : 'f');
    case DOVRIK_JSON_STRING:
      return says(*node, {value.string.bytes, value.string.length});
    case DOVRIK_JSON_ARRAY:
      // The first call to members() opens the node and the second returns the same list. Arrays of
      // different length are unequal.
      return node->is_array() &&
             std::equal(members(node).begin(), members(node).end(), value.array.items,
                        value.array.items + value.array.count,
                        [&](node_t& own, const dovrik_json_t& item) { return equals(&own, item); });
    case DOVRIK_JSON_OBJECT:
      // With equal counts it is enough to find each wanted key. A repeated key has no value and
      // makes the objects unequal.
      return node->is_object() && members(node).size() / 2 == value.object.count &&
             std::all_of(value.object.members, value.object.members + value.object.count,
                         [&](const dovrik_json_member_t& wanted) {
                           bool repeated = false;
                           node_t* own = member(node, dovrik_json_key_bytes(wanted.key), &repeated);
                           return own && equals(own, wanted.value);
                         });
    default:
      return is_number(*node, value);
  }
}

void dovrik_json_document_t::write(const node_t& node, dovrik_buffer_t* out) const {
  // An unopened node is copied as it is spelled, however much it contains.
  if (!node.opened) return out->append(node.spelling());
  const std::vector<node_t>& members = containers_[node.opened - 1];
  out->append(*node.text);
  for (size_t i = 0; i < members.size(); i++) {
    // In key, 1, key, 2 the odd places get a colon before them and the even ones a comma.
    if (i) out->append(node.is_object() && i % 2 ? ':' : ',');
    write(members[i], out);
  }
  out->append(node.is_object() ? '}' : ']');
}
