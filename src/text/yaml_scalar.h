// text/yaml_scalar.h — the scalars of YAML: where each kind ends and what it means. For yaml.cpp.
#pragma once

#include <span>
#include <string>
#include <string_view>

struct dovrik_yaml_line_t {
  std::string_view text;  // what follows the indentation, without the line end
  int indent;             // in spaces; a tab is text
};

inline bool dovrik_yaml_is_blank(char c) {
  return c == ' ' || c == '\t';
}

// Length of the plain scalar at the start of a text, without trailing blanks; 0 when none can begin
// there. It ends before ": " and " #", and `in_flow` also before a comma or bracket.
size_t dovrik_yaml_plain_len(std::string_view text, bool in_flow);

// The JSON text of a plain scalar that is a boolean, null or a number; "" for a string.
std::string_view dovrik_yaml_literal(std::string_view plain);

// Index of the quote that closes the one at the start of the text, or 0.
size_t dovrik_yaml_quoted_end(std::string_view text);

// Decodes a whole quoted scalar into *bytes. Returns "" or what is wrong with it.
std::string dovrik_yaml_unquote(std::string_view quoted, std::string* bytes);

// Reads the block scalar at the start of `lines` into *bytes; `chomp` is '+', '-' or 0. Returns the
// number of its lines, or -1 when an empty line at its start is deeper than its text.
ptrdiff_t dovrik_yaml_block_scalar(std::span<const dovrik_yaml_line_t> lines, int parent_indent,
                                   bool folded, char chomp, std::string* bytes);
