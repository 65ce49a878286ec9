// pdf/file/pdf_lexer.h — the values of PDF's syntax, read where they stand.
//
// No tree is built: a value is its kind and a view of its text, and a question about a dictionary
// or array is answered by walking over that text, one value of its own level at a time. Nothing
// here knows of a document, so references stay references; pdf_object.h follows them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

enum class dovrik_pdf_kind_t : uint8_t {
  null,  // also what is absent
  boolean,
  number,
  name,
  string,  // literal or hex
  array,
  dict,  // also of a stream
  ref,
  keyword,  // an operator, "obj", "stream"; any stray byte
  failed,   // could not be loaded: see `error`
};

struct dovrik_pdf_value_t {
  dovrik_pdf_kind_t kind = dovrik_pdf_kind_t::null;
  std::string_view text;  // as written, with brackets or slash
  int32_t object = 0;     // the indirect object that it is or is part of; 0: none
  int error = 0;          // of a failed value

  bool is_null() const { return kind == dovrik_pdf_kind_t::null; }
  bool is_number() const { return kind == dovrik_pdf_kind_t::number; }
  bool is_name() const { return kind == dovrik_pdf_kind_t::name; }
  bool is_string() const { return kind == dovrik_pdf_kind_t::string; }
  bool is_array() const { return kind == dovrik_pdf_kind_t::array; }
  bool is_dict() const { return kind == dovrik_pdf_kind_t::dict; }
  bool is_ref() const { return kind == dovrik_pdf_kind_t::ref; }
  bool is_true() const { return kind == dovrik_pdf_kind_t::boolean && text == "true"; }
  bool is_keyword(std::string_view word) const {
    return kind == dovrik_pdf_kind_t::keyword && text == word;
  }
  bool is_name(std::string_view name) const;  // without the slash; "#20" is a space
};

// ---- Scanning. A cursor is the text that is left; it moves past what was read.

bool dovrik_pdf_is_space(char c);  // NUL is white space too

// Moves past white space and comments.
void dovrik_pdf_skip_space(std::string_view* cursor);

// Reads digits, after white space. Saturates at INT64_MAX. False, and no move, without a digit.
bool dovrik_pdf_parse_uint(std::string_view* cursor, int64_t* out);

// Reads the next value whole; false at the end of the text. A string, array or dictionary that is
// never closed runs to the end. Content streams have no references: pass `refs` false there.
bool dovrik_pdf_parse_value(std::string_view* cursor, dovrik_pdf_value_t* out, bool refs = true);

// ---- What a value says; the fallback, 0 or "" for a value of another kind.

double dovrik_pdf_number(const dovrik_pdf_value_t& value, double fallback = 0);  // always finite
int64_t dovrik_pdf_integer(const dovrik_pdf_value_t& value, int64_t fallback = -1);  // cuts 12.5
int32_t dovrik_pdf_ref_number(const dovrik_pdf_value_t& value);
std::string dovrik_pdf_name(const dovrik_pdf_value_t& value);  // without the slash

// Appends the bytes of a literal or hex string. Not decrypted: see dovrik_pdf_string.
void dovrik_pdf_parse_string(const dovrik_pdf_value_t& value, std::string* out);

// ---- Arrays and dictionaries

// Walks over the elements of an array or the entries of a dictionary; empty for other values.
//
//   dovrik_pdf_value_t key, value;
//   for (dovrik_pdf_items_t items(dict); items.next(&key, &value);) ...
class dovrik_pdf_items_t {
 public:
  explicit dovrik_pdf_items_t(const dovrik_pdf_value_t& container, bool refs = true);
  bool next(dovrik_pdf_value_t* element);
  bool next(dovrik_pdf_value_t* key, dovrik_pdf_value_t* value);

 private:
  std::string_view rest_;
  int32_t object_;
  bool refs_;
};

// The value under a key (without the slash) of the dictionary's own level; null when absent.
dovrik_pdf_value_t dovrik_pdf_dict_find(const dovrik_pdf_value_t& dict, std::string_view key);
