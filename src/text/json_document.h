// text/json_document.h — a JSON document that is read and changed as text, so that what nobody
// touches keeps its spelling: 1.0, 19.99, integers of any length, escapes. Only blanks are lost.
//
// A value is a piece of the text. A container is split into its members the first time that
// somebody looks inside, and from then on changed in place: a patch costs one pass over the
// document and one over each container on its paths.
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "base/buffer.h"

struct dovrik_json_t;

class dovrik_json_document_t {
 public:
  // Pointers to nodes hold until their container is changed.
  struct node_t {
    const char* text;
    uint32_t size;
    uint32_t opened;  // 1 + its place in containers_; 0 while `text` says all

    bool is_object() const { return *text == '{'; }
    bool is_array() const { return *text == '['; }
    std::string_view spelling() const { return {text, size}; }
  };

  // Takes a copy. False unless the text is one JSON value below 4 GiB, at most 128 levels deep.
  bool load(std::string_view text);

  node_t* root() { return &root_; }

  // Of an array the elements, of an object key, value, key, value …; `container` must be either.
  std::vector<node_t>& members(node_t* container);

  // The value of a key, or NULL. A key that is there twice has none, since readers disagree on
  // which one counts; *repeated is then set.
  node_t* member(node_t* object, std::string_view key, bool* repeated);

  // New nodes, to be put into containers. Reals get the shortest form that reads back equal.
  node_t make(const dovrik_json_t& value);
  node_t make_string(std::string_view bytes);

  // Numbers compare by value, objects in any order.
  bool equals(node_t* node, const dovrik_json_t& value);

  void write(const node_t& node, dovrik_buffer_t* out) const;  // without blanks

 private:
  node_t keep(std::string text);

  dovrik_buffer_t text_;
  std::deque<std::string> added_;
  std::deque<std::vector<node_t>> containers_;
  node_t root_ = {"null", 4, 0};
};
