/*
 * Applies patch operations to a document and extracts values by dotted paths. An operation splits
 * its pointer into tokens, walks from the root to the parent and the target, and then tests the
 * target or changes the parent's member list. Operations work on the document itself, in order, up
 * to the first failure; what earlier ones changed stays, so a caller that wants all or nothing
 * must discard the document then. Both entry points step through child(), which also reports
 * repeated keys.
 */
#include "text/json_patch.h"

#include <algorithm>
#include <charconv>
#include <vector>

#include "base/io_interrupt.h"
#include "base/split.h"

namespace {

using node_t = dovrik_json_document_t::node_t;
using view_t = std::string_view;

constexpr size_t max_tokens = 64;
// Larger than any list, so the range checks refuse it without a case of their own.
constexpr size_t no_index = SIZE_MAX;

size_t decimal(view_t digits) {
  size_t value = no_index;
  const char* end = digits.data() + digits.size();
  // The number must fill the token: "12a" stops early. For an empty token or an overflow `value`
  // keeps no_index.
  return std::from_chars(digits.data(), end, value).ptr == end ? value : no_index;
}

size_t pointer_index(view_t token) {
  // "0" is an index, "01" is not, as JSON Pointer has no leading zeros. Extraction calls decimal()
  // directly and takes "01" as 1.
  return token.size() > 1 && token[0] == '0' ? no_index : decimal(token);
}

node_t* child(dovrik_json_document_t& document, node_t* node, view_t key, size_t index,
              bool* repeated) {
  // In an object a token like "0" is a key, so the index is ignored.
  if (node->is_object()) return document.member(node, key, repeated);
  if (!node->is_array() || index >= document.members(node).size()) return nullptr;
  return &document.members(node)[index];
}

bool split_pointer(view_t pointer, std::vector<std::string>* tokens) {
  // The leading slash opens the first token, so back() below has something to refer to.
  if (!pointer.starts_with('/')) return false;
  for (size_t i = 0; i < pointer.size(); i++) {
    const view_t pair = pointer.substr(i, 2);
    if (pointer[i] == '/') {
      if (tokens->size() == max_tokens) return false;
      tokens->emplace_back();
    } else if (pair == "~0" || pair == "~1") {
      // "/a~1b/c" gives "a/b" and "c". Decoding in one pass matters: "~01" becomes "~1" and not
      // "/".
      tokens->back() += pointer[++i] == '0' ? '~' : '/';
    } else {
      tokens->back() += pointer[i];
    }
  }
  return true;
}

// These two return NULL or what is wrong. `old` is what the token names now, or NULL.
const char* dovrik_json_patch_add(dovrik_json_document_t& document, node_t* parent, view_t token,
                                  node_t* old, node_t value) {
  if (!parent->is_object() && !parent->is_array())
    return "json_patch: add: parent is not object or array";
  std::vector<node_t>& members = document.members(parent);
  if (parent->is_array()) {
    const size_t index = token == "-" ? members.size() : pointer_index(token);
    // An index equal to the size appends: with three elements 3 is accepted and 4 is not.
    if (index > members.size()) return "json_patch: add: array index out of range";
    members.insert(members.begin() + static_cast<ptrdiff_t>(index), value);
  } else if (old) {
    *old = value;
  } else {
    // Key and value go in together, as members() keeps them in turn.
    members.insert(members.end(), {document.make_string(token), value});
  }
  return nullptr;
}

// With a `successor` that takes the place: of an element its own, of a member the last one.
const char* dovrik_json_patch_remove(dovrik_json_document_t& document, node_t* parent, node_t* old,
                                     const node_t* successor) {
  if (!old)
    return parent->is_object()  ? "json_patch: remove: object key not found"
           : parent->is_array() ? "json_patch: remove: array index out of range"
                                : "json_patch: remove: parent is not object or array";
  std::vector<node_t>& members = document.members(parent);
  // `old` must point into this list. For the value of "a" in {"a":1,"b":2} the range is places 0
  // and 1, key included; in an array it is the element alone.
  const auto end = members.begin() + (old - members.data()) + 1;
  const auto begin = end - (parent->is_object() ? 2 : 1);
  if (!successor) {
    members.erase(begin, end);
    return nullptr;
  }
  *old = *successor;
  // Moves the pair to the end: a, 9, b, 2 becomes b, 2, a, 9.
  if (parent->is_object()) std::rotate(begin, end, members.end());
  return nullptr;
}

// One operation; `error` gets what follows its number.
struct operation_t {
  dovrik_json_document_t& document;
  std::string& error;
  std::string name = {}, pointer = {};
  // NULL when the operation has no "value"; a JSON null is a value like others.
  const dovrik_json_t* value = nullptr;

  int fail(const std::string& text, int code = DOVRIK_JSON_PATCH_FAILED) {
    error = text;
    return code;
  }
  int malformed(const std::string& text) { return fail(text, DOVRIK_JSON_PATCH_MALFORMED); }
  int no_value() { return malformed(" " + name + " missing 'value'"); }

  int run(const dovrik_json_t& object) {
    if (object.type != DOVRIK_JSON_OBJECT) return malformed(" is not an object");
    const dovrik_json_t* op = dovrik_json_object_get(&object, "op");
    const dovrik_json_t* path = dovrik_json_object_get(&object, "path");
    if (!dovrik_json_str(op, nullptr) || !dovrik_json_str(path, nullptr))
      return malformed(" missing 'op' or 'path'");
    name.assign(op->string.bytes, op->string.length);
    pointer.assign(path->string.bytes, path->string.length);
    value = dovrik_json_object_get(&object, "value");

    std::vector<std::string> tokens;
    if (!pointer.empty() && !split_pointer(pointer, &tokens))
      return malformed(" invalid path: " + pointer);
    node_t *parent = nullptr, *target = document.root();
    bool repeated = false;
    for (const std::string& token : tokens) {
      parent = target;
      // Once a token is not found, `parent` becomes NULL with the next one and stays so. If only
      // the last is missing, `parent` holds and `target` is NULL, which is what "add" of a new key
      // needs.
      if (parent) target = child(document, parent, token, pointer_index(token), &repeated);
    }
    // Comes before the choice of operation, so no operation acts through an ambiguous key.
    if (repeated) return fail(" path goes through a repeated key: " + pointer);
    // Stands before the root case, because a test of the whole document is allowed.
    if (name == "test") return test(target);
    if (tokens.empty()) return change_root();
    return parent ? change(parent, tokens.back(), target) : fail(" path not found: " + pointer);
  }

  int test(node_t* target) {
    if (!value) return no_value();
    return target && document.equals(target, *value) ? 0 : fail(" test failed at " + pointer);
  }

  int change_root() {
    // The root has no parent to be removed from, so it can only be overwritten.
    if (!value || (name != "add" && name != "replace"))
      return fail(" cannot " + name + " document root");
    *document.root() = document.make(*value);
    return 0;
  }

  int change(node_t* parent, view_t token, node_t* target) {
    const char* wrong = nullptr;
    if (name == "remove") {
      wrong = dovrik_json_patch_remove(document, parent, target, nullptr);
    } else if (name == "add" || name == "replace") {
      if (!value) return no_value();
      // The document owns the text of the new node, so it outlives this operation.
      const node_t fresh = document.make(*value);
      // A replacement is a removal with a successor and so shares its checks and messages: the
      // target must exist.
      wrong = name == "add" ? dovrik_json_patch_add(document, parent, token, target, fresh)
                            : dovrik_json_patch_remove(document, parent, target, &fresh);
    } else {
      return malformed(" unknown op '" + name + "' (supported: add, remove, replace, test)");
    }
    return wrong ? fail(std::string(": ") + wrong) : 0;
  }
};

}  // namespace

int dovrik_json_patch_apply(dovrik_json_document_t* document,
                            std::span<const dovrik_json_t> operations, std::string* error) {
  for (size_t i = 0; i < operations.size(); i++) {
    std::string why;
    operation_t operation = {*document, why};
    // Asked before each operation, so an interrupt does not leave one half done.
    const int rc =
        dovrik_is_interrupted() ? operation.fail(" interrupted") : operation.run(operations[i]);
    if (rc == 0) continue;
    *error = "op #" + std::to_string(i) + why;
    return rc;
  }
  return 0;
}

int dovrik_json_extract(dovrik_json_document_t* document, view_t path, dovrik_buffer_t* out,
                        std::string* error) {
  // The nodes that the path so far leads to. Looking inside them opens containers but changes no
  // list, so the pointers hold throughout.
  std::vector<node_t*> reached = {document->root()};
  bool wildcard = false, repeated = false;
  for (view_t rest = path; !rest.empty();) {
    const view_t segment = dovrik_take_until(&rest, '.');
    // Empty segments are skipped: "a..b" is read like "a.b", and an empty path gives the whole
    // document.
    if (segment.empty()) continue;
    wildcard |= segment == "*";
    std::vector<node_t*> next;
    for (node_t* node : reached) {
      if (segment != "*") {
        // Nodes without this key or index drop out silently, which lets "items.*.name" pass over
        // items that have no name.
        if (node_t* found = child(*document, node, segment, decimal(segment), &repeated))
          next.push_back(found);
      } else if (node->is_object() || node->is_array()) {
        std::vector<node_t>& members = document->members(node);
        const size_t keys = node->is_object();
        // In an object this visits places 1, 3, 5, the values; in an array 0, 1, 2.
        for (size_t i = keys; i < members.size(); i += 1 + keys) next.push_back(&members[i]);
      }
    }
    reached = std::move(next);
  }
  // After a wildcard finding nothing is a result, written as []. Without one it is an error.
  if (repeated || (!wildcard && reached.empty())) {
    *error =
        (repeated ? "path goes through a repeated key: " : "path not found: ") + std::string(path) +
        (path.find_first_of("$[/") == path.npos ? "" : " (paths are written like items.0.name)");
    return -1;
  }
  if (wildcard) out->append('[');
  for (size_t i = 0; i < reached.size(); i++) {
    if (i) out->append(',');
    document->write(*reached[i], out);
  }
  if (wildcard) out->append(']');
  return 0;
}
