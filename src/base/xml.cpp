#include "base/xml.h"

#include <strings.h>

#include <cerrno>
#include <map>
#include <span>
#include <string_view>
#include <vector>

#include "base/buffer.h"
#include "base/utf8.h"

namespace {

using node_t = dovrik_xml_node_t;
constexpr size_t npos = std::string_view::npos, max_attributes = 256;
constexpr int max_depth = 128;

constexpr std::string_view escaped = "&<>\"'";
constexpr std::string_view entity_names[] = {"amp", "lt", "gt", "quot", "apos"};

bool starts_name(unsigned char c) {
  return ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') || c == '_' || c == ':' || c >= 0x80;
}

bool continues_name(char c) {
  return starts_name(c) || (c >= '0' && c <= '9') || c == '-' || c == '.';
}

// Writes what a reference stands for and returns its length; 0 when it is none, or an error. A ";"
// follows the name, so reading a number stops in time.
int decode_reference(std::string_view name, char* out) {
  if (name.starts_with('#')) {
    const bool hex = name.starts_with("#x") || name.starts_with("#X");
    const long code = strtol(name.data() + 1 + hex, nullptr, hex ? 16 : 10);
    if (code <= 0 || code > 0x10FFFF) return 0;
    if (code >= 0xD800 && code <= 0xDFFF) return DOVRIK_ERR_XML_ENTITY;
    return static_cast<int>(dovrik_utf8_encode(code, out));
  }
  const auto* known = std::find(std::begin(entity_names), std::end(entity_names), name);
  if (known == std::end(entity_names)) return DOVRIK_ERR_XML_ENTITY;
  *out = escaped[known - entity_names];
  return 1;
}

// In place: no reference is shorter than what it stands for.
int decode_references(char* text, size_t* len) {
  const std::string_view raw(text, *len);
  size_t done = std::min(raw.find('&'), raw.size()), end = 0;  // `end`: the next ";"
  for (size_t at = done; at < raw.size(); at++) {
    if (raw[at] == '&' && end <= at) end = raw.find(';', at);
    const int n = raw[at] == '&' && end != npos
                      ? decode_reference(raw.substr(at + 1, end - at - 1), text + done)
                      : 0;
    if (n < 0) return n;
    if (n > 0)
      done += n, at = end;
    else
      text[done++] = raw[at];
  }
  text[*len = done] = 0;
  return 0;
}

class parser_t {
 public:
  parser_t(std::string_view text, dovrik_arena_t* arena) : rest_(text), arena_(arena) {}

  int read_document(dovrik_xml_doc_t* doc) {
    take("\xEF\xBB\xBF");
    skip_space();
    std::string_view encoding = "UTF-8";
    if (take("<?xml"))
      if (const int rc = read_declaration(&encoding)) return rc;
    doc->encoding = copy(encoding);
    doc->root = dovrik_arena_array<node_t>(arena_, 1);
    if (!doc->encoding || !doc->root) return DOVRIK_ERR_XML_NOMEM;
    if (!skip_comments() || rest_.starts_with("<!") || rest_.starts_with("<?") || !take("<"))
      return DOVRIK_ERR_XML_SYNTAX;
    if (const int rc = read_element(doc->root, 0)) return rc;
    return skip_comments() && (rest_.empty() || rest_[0] == 0) ? 0 : DOVRIK_ERR_XML_SYNTAX;
  }

 private:
  bool take(std::string_view start) {
    if (!rest_.starts_with(start)) return false;
    rest_.remove_prefix(start.size());
    return true;
  }

  std::string_view take_count(size_t count) {
    const std::string_view taken = rest_.substr(0, count);
    rest_.remove_prefix(taken.size());
    return taken;
  }

  bool take_through(std::string_view end, std::string_view* before = nullptr) {
    const std::string_view taken = take_count(rest_.find(end));
    if (before) *before = taken;
    return take(end);
  }

  std::string_view take_name() {
    if (rest_.empty() || !starts_name(rest_[0])) return {};
    return take_count(std::find_if_not(rest_.begin(), rest_.end(), continues_name) - rest_.begin());
  }

  void skip_space() { take_count(rest_.find_first_not_of(" \t\n\r")); }

  bool skip_comments() {
    for (skip_space(); take("<!--"); skip_space())
      if (!take_through("-->")) return false;
    return true;
  }

  char* copy(std::string_view text) {
    char* made = static_cast<char*>(dovrik_arena_push(arena_, text.size() + 1));
    if (made) made[text.copy(made, text.size())] = 0;
    return made;
  }

  // A zeroed new last item of an array whose capacity is the power of two that its count needs.
  template <class T>
  T* append(T** items, size_t* count, size_t least) {
    if (*count == 0 || (*count >= least && (*count & (*count - 1)) == 0)) {
      T* grown = dovrik_arena_array<T>(arena_, std::max(least, 2 * *count));
      if (!grown) return nullptr;
      std::copy_n(*items, *count, grown);
      *items = grown;
    }
    return *items + (*count)++;
  }

  node_t* add_child(node_t* parent) {
    node_t* child = append(&parent->children, &parent->child_count, 8);
    if (parent->child_count > parent->child_capacity)
      parent->child_capacity = std::max<size_t>(8, 2 * parent->child_capacity);
    return child;
  }

  // Reads = "value"; `missing` is the result when something else is there.
  int read_value(std::string_view* value, int missing) {
    skip_space();
    if (!take("=")) return missing;
    skip_space();
    const std::string_view quote = take_count(1);
    if (quote != "\"" && quote != "'") return missing;
    if (!take_through(quote, value)) return DOVRIK_ERR_XML_EOF;
    skip_space();
    return 0;
  }

  int read_declaration(std::string_view* encoding) {
    skip_space();
    std::string_view version;
    if (take("version"))
      if (const int rc = read_value(&version, DOVRIK_ERR_XML_SYNTAX)) return rc;
    if (take("encoding"))
      if (const int rc = read_value(encoding, DOVRIK_ERR_XML_SYNTAX)) return rc;
    const auto is = [&](std::string_view name) {
      return encoding->size() == name.size() &&
             strncasecmp(encoding->data(), name.data(), name.size()) == 0;
    };
    if (!is("UTF-8") && !is("utf8")) return DOVRIK_ERR_XML_ENCODING;
    return take("?>") ? 0 : DOVRIK_ERR_XML_SYNTAX;
  }

  int read_attribute(node_t* element) {
    const std::string_view written = take_name();
    if (written.empty()) return DOVRIK_ERR_XML_NAME;
    std::string_view raw;
    if (const int rc = read_value(&raw, DOVRIK_ERR_XML_ATTR)) return rc;
    char *name = copy(written), *value = copy(raw);
    size_t len = raw.size();
    if (!name || !value) return DOVRIK_ERR_XML_NOMEM;
    if (const int rc = decode_references(value, &len)) return rc;
    if (written == "xmlns" || written.starts_with("xmlns:")) {
      dovrik_xml_ns_t* declaration = append(&element->ns_decls, &element->ns_decl_count, 2);
      if (declaration) *declaration = {name[5] ? name + 6 : nullptr, value};
      return declaration ? 0 : DOVRIK_ERR_XML_NOMEM;
    }
    if (element->attr_count == max_attributes) return DOVRIK_ERR_XML_ATTR;
    dovrik_xml_attr_t* attribute = append(&element->attrs, &element->attr_count, 4);
    if (attribute) *attribute = {name, value};
    return attribute ? 0 : DOVRIK_ERR_XML_NOMEM;
  }

  // From behind the "<".
  int read_element(node_t* element, int depth) {
    if (depth == max_depth) return DOVRIK_ERR_XML_DEPTH;
    const std::string_view name = take_name();
    if (name.empty()) return DOVRIK_ERR_XML_NAME;
    if (!(element->name = copy(name))) return DOVRIK_ERR_XML_NOMEM;
    for (skip_space(); !rest_.starts_with('>') && !rest_.starts_with('/');)
      if (const int rc = read_attribute(element)) return rc;

    const std::span declarations(element->ns_decls, element->ns_decl_count);
    for (auto it = declarations.rbegin(); it != declarations.rend(); ++it)
      if (it->prefix) uris_[it->prefix].push_back(it->uri);
    if (const size_t colon = name.find(':'); colon != npos && colon > 0) {
      const auto bound = uris_.find(name.substr(0, colon));
      if (bound != uris_.end() && !bound->second.empty()) element->ns_uri = bound->second.back();
    }
    const int rc = take("/>")  ? 0
                   : take(">") ? read_content(element, depth)
                               : DOVRIK_ERR_XML_SYNTAX;
    for (const dovrik_xml_ns_t& declaration : declarations)
      if (declaration.prefix) uris_[declaration.prefix].pop_back();
    return rc;
  }

  int add_text(node_t* parent, int kind, std::string_view raw) {
    node_t* node = add_child(parent);
    if (!node || !(node->text = copy(raw))) return DOVRIK_ERR_XML_NOMEM;
    node->kind = kind;
    node->text_len = raw.size();
    return kind == DOVRIK_XML_TEXT ? decode_references(node->text, &node->text_len) : 0;
  }

  int read_piece(node_t* parent, int depth) {
    if (!take("<")) return add_text(parent, DOVRIK_XML_TEXT, take_count(rest_.find('<')));
    if (std::string_view raw; take("![CDATA["))
      return take_through("]]>", &raw) ? add_text(parent, DOVRIK_XML_CDATA, raw)
                                       : DOVRIK_ERR_XML_EOF;
    if (take("!--")) return take_through("-->") ? 0 : DOVRIK_ERR_XML_EOF;
    if (take("?")) return take_through("?>") ? 0 : DOVRIK_ERR_XML_UNCLOSED;
    if (rest_.empty() || take("!")) return DOVRIK_ERR_XML_SYNTAX;
    node_t* child = add_child(parent);
    return child ? read_element(child, depth + 1) : DOVRIK_ERR_XML_NOMEM;
  }

  int read_content(node_t* element, int depth) {
    while (!take("</")) {
      if (rest_.empty()) return DOVRIK_ERR_XML_UNCLOSED;
      if (const int rc = read_piece(element, depth)) return rc;
    }
    const std::string_view name = take_name();
    if (name.empty()) return DOVRIK_ERR_XML_NAME;
    if (name != element->name) return DOVRIK_ERR_XML_MISMATCH;
    skip_space();
    return take(">") ? 0 : DOVRIK_ERR_XML_SYNTAX;
  }

  std::string_view rest_;
  dovrik_arena_t* arena_;
  std::map<std::string_view, std::vector<char*>> uris_;  // by prefix, the innermost last
};

std::span<node_t> children_of(const node_t* node) {
  if (!node || node->kind != DOVRIK_XML_ELEMENT) return {};
  return {node->children, node->child_count};
}

bool is_named(const node_t& node, const char* name) {
  return name && node.kind == DOVRIK_XML_ELEMENT && node.name && strcmp(node.name, name) == 0;
}

std::string_view text_of(const node_t& node) {
  return {node.text, node.text ? node.text_len : 0};
}

void gather_text(const node_t& node, dovrik_buffer_t* out) {
  out->append(text_of(node));
  for (const node_t& child : children_of(&node)) gather_text(child, out);
}

template <class... T>
void write_all(dovrik_buffer_t* out, const T&... pieces) {
  (out->append(pieces), ...);
}

void write_escaped(std::string_view text, dovrik_buffer_t* out) {
  for (size_t at; (at = text.find_first_of(escaped)) != npos; text.remove_prefix(at + 1))
    write_all(out, text.substr(0, at), '&', entity_names[escaped.find(text[at])], ';');
  out->append(text);
}

void write_attribute(const char* name_start, const char* name, const char* value,
                     dovrik_buffer_t* out) {
  write_all(out, ' ', name_start, name, "=\"");
  write_escaped(value, out);
  out->append('"');
}

void write_node(const node_t& node, dovrik_buffer_t* out) {
  if (node.kind == DOVRIK_XML_TEXT) return write_escaped(text_of(node), out);
  if (node.kind == DOVRIK_XML_CDATA) return write_all(out, "<![CDATA[", text_of(node), "]]>");
  write_all(out, '<', node.name);
  for (const dovrik_xml_ns_t& ns : std::span(node.ns_decls, node.ns_decl_count))
    write_attribute(ns.prefix ? "xmlns:" : "xmlns", ns.prefix ? ns.prefix : "", ns.uri, out);
  for (const dovrik_xml_attr_t& attribute : std::span(node.attrs, node.attr_count))
    write_attribute("", attribute.name, attribute.value, out);
  if (node.child_count == 0) return out->append(" />");
  out->append('>');
  for (const node_t& child : children_of(&node)) write_node(child, out);
  write_all(out, "</", node.name, '>');
}

}  // namespace

int dovrik_xml_parse(std::string_view text, dovrik_arena_t* arena, dovrik_xml_doc_t** out) {
  if (!arena || !out) return -EINVAL;
  auto* doc = dovrik_arena_array<dovrik_xml_doc_t>(arena, 1);
  if (!doc) return DOVRIK_ERR_XML_NOMEM;
  if (const int rc = parser_t(text, arena).read_document(doc)) return rc;
  *out = doc;
  return 0;
}

node_t* dovrik_xml_find(const node_t* node, const char* name) {
  for (node_t& child : children_of(node))
    if (is_named(child, name)) return &child;
  return nullptr;
}

size_t dovrik_xml_find_all(const node_t* node, const char* name, dovrik_arena_t* arena,
                           node_t*** out) {
  if (!out) return 0;
  size_t count = 0;
  for (const node_t& child : children_of(node)) count += is_named(child, name);
  node_t** next = *out = arena ? dovrik_arena_array<node_t*>(arena, count) : nullptr;
  if (!next) return 0;
  for (node_t& child : children_of(node))
    if (is_named(child, name)) *next++ = &child;
  return count;
}

const char* dovrik_xml_get_attr(const node_t* element, const char* name) {
  for (size_t i = 0; element && name && i < element->attr_count; i++)
    if (strcmp(element->attrs[i].name, name) == 0) return element->attrs[i].value;
  return nullptr;
}

char* dovrik_xml_get_text(const node_t* node, dovrik_arena_t* arena) {
  if (!node || !arena || node->kind != DOVRIK_XML_ELEMENT) return nullptr;
  dovrik_buffer_t text;
  gather_text(*node, &text);
  return text.copy_to(arena);
}

char* dovrik_xml_serialize(const dovrik_xml_doc_t* doc, dovrik_arena_t* arena) {
  if (!doc || !arena) return nullptr;
  dovrik_buffer_t text;
  text.append("<?xml version=\"1.0\" encoding=\"UTF-8\"?>");
  if (doc->root) {
    text.append('\n');
    write_node(*doc->root, &text);
  }
  return text.copy_to(arena);
}

char* dovrik_xml_serialize_node(const node_t* node, dovrik_arena_t* arena) {
  if (!node || !arena) return nullptr;
  dovrik_buffer_t text;
  write_node(*node, &text);
  return text.copy_to(arena);
}
