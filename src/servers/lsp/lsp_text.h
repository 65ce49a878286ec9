// servers/lsp/lsp_text.h — a file's text as a language server counts it: positions, edits, URIs.
//
// A position is a line and a column, both from 0. Our columns are bytes; a server's are bytes or,
// for most, UTF-16 units. A malformed byte counts as one of either.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct dovrik_json_t;

enum dovrik_lsp_units_t { DOVRIK_LSP_UTF8, DOVRIK_LSP_UTF16 };

// A coordinate that is missing or negative reads as -1.
struct dovrik_lsp_position_t {
  int line, character;
  auto operator<=>(const dovrik_lsp_position_t&) const = default;
};
dovrik_lsp_position_t dovrik_lsp_position_of(const dovrik_json_t* position);

class dovrik_lsp_text_t {
 public:
  explicit dovrik_lsp_text_t(std::string content = "");
  const std::string& content() const { return content_; }

  // The content as it is sent, byte for byte in the same places: "?" for what is no UTF-8, which
  // JSON can't carry, and LF for a lone CR, of which not all servers know that it ends a line.
  std::string for_server() const;

  // A column beyond its line means the line's end, before CR LF; a line beyond the last, the end of
  // the text. One inside a character means that character.
  int byte_column(dovrik_lsp_position_t at, dovrik_lsp_units_t units) const;
  int server_column(dovrik_lsp_position_t at, dovrik_lsp_units_t units) const;
  size_t offset(dovrik_lsp_position_t at, dovrik_lsp_units_t units) const;

  // The name at, or right before, a byte column; "" where none stands.
  std::string_view name_at(dovrik_lsp_position_t at) const;

 private:
  std::string_view line(int number) const;

  std::string content_;
  std::vector<uint32_t> line_starts_;
  // Where the last conversion ended, so that many edits of one long line take linear time.
  mutable struct {
    int line = -1;
    dovrik_lsp_units_t counting = DOVRIK_LSP_UTF8;
    size_t bytes = 0, units = 0;
  } cursor_;
};

// The text after an array of TextEdit; edits at one place keep their order. NULL, or why they can't
// be applied: malformed, overlapping, or over bytes that the server has not seen as they are.
const char* dovrik_lsp_apply_edits(const dovrik_lsp_text_t& text, const dovrik_json_t* edits,
                                   dovrik_lsp_units_t units, std::string* out);

// "file://" and the percent-encoded path.
std::string dovrik_lsp_uri_of(std::string_view path);
// The decoded path; "" for a URI that names no file of this machine.
std::string dovrik_lsp_path_of(std::string_view uri);
