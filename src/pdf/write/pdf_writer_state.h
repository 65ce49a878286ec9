// pdf/write/pdf_writer_state.h — the inside of a writer, for the modules that add pages.
#pragma once

#include <string>
#include <vector>

#include "base/arena.h"
#include "pdf/write/pdf_writer.h"

class dovrik_pdf_embedded_font_t;

struct dovrik_pdf_writer_t {
  static constexpr uint32_t catalog = 1, page_tree = 2, helvetica = 3;

  dovrik_pdf_write_fn write;
  int error = 0;  // the first of the output
  uint64_t position = 0;
  std::vector<uint64_t> offsets = {0, 0, 0, 0};  // by object number; 0: not written
  std::vector<uint32_t> pages;
  dovrik_pdf_geometry_t geometry;
  std::string info;  // the entries of that dictionary
  std::shared_ptr<dovrik_pdf_embedded_font_t> font;
  dovrik_arena_scope_t scratch{1 << 20};  // for the compressor
  bool finalized = false;
  size_t lost = 0;  // characters that the font lacks
  uint32_t first_lost = 0;
};

// Takes the next free object number.
uint32_t dovrik_pdf_writer_new_object(dovrik_pdf_writer_t* writer);

// These only note a failure in `error`. `entries` go into the stream's dictionary, each with a
// space before it; its length and, when it is to be compressed, its filter are added.
void dovrik_pdf_writer_write_object(dovrik_pdf_writer_t* writer, uint32_t number,
                                    std::string_view text);
void dovrik_pdf_writer_write_stream(dovrik_pdf_writer_t* writer, uint32_t number,
                                    std::string_view entries, std::string_view data, bool compress);

// 0 when the writer takes one more page.
int dovrik_pdf_writer_check_page(const dovrik_pdf_writer_t* writer);

// `resources` are the entries of that dictionary.
int dovrik_pdf_writer_add_page(dovrik_pdf_writer_t* writer, std::string_view resources,
                               std::string_view content);

// "12 0 R".
std::string dovrik_pdf_ref_text(uint32_t number);

// The numbers with a space after each. PDF knows no exponents.
std::string dovrik_pdf_numbers_text(std::initializer_list<double> numbers);

// A character as the hexadecimal digits of its UTF-16.
void dovrik_pdf_append_utf16(std::string* out, uint32_t code_point);

// Appends a byte to the inside of a literal string.
inline void dovrik_pdf_escape_byte(std::string* out, char byte) {
  if (byte == '(' || byte == ')' || byte == '\\') *out += '\\';
  *out += byte;
}
