/*
 * Finds one of four glyph collections by its ordering, and turns a glyph number into a character
 * by way of included tables, whose rows hold 48 characters each as UTF-8.
 */
#include "pdf/text/pdf_collection.h"

#include <span>

#include "base/utf8.h"

struct dovrik_pdf_collection_t {
  std::string_view ordering;
  std::span<const char* const> rows;
};

namespace {

#include "pdf/text/pdf_collections.inc"

constexpr dovrik_pdf_collection_t collections[] = {
    {"Japan1", japan1}, {"GB1", gb1}, {"CNS1", cns1}, {"Korea1", korea1}};

constexpr uint32_t row_length = 48;

}  // namespace

const dovrik_pdf_collection_t* dovrik_pdf_collection(std::string_view ordering) {
  for (const dovrik_pdf_collection_t& known : collections)
    if (known.ordering == ordering) return &known;
  return nullptr;
}

char32_t dovrik_pdf_collection_character(const dovrik_pdf_collection_t& collection, uint32_t cid) {
  if (cid / row_length >= collection.rows.size()) return 0;
  std::string_view row = collection.rows[cid / row_length];
  uint32_t character = 0xfffd;
  // UTF-8 characters differ in length, so all before the wanted one are decoded too: number 100 is
  // in row 2 and takes five steps.
  for (uint32_t i = 0; i <= cid % row_length; i++) {
    if (row.empty()) return 0;
    row.remove_prefix(dovrik_utf8_decode(row.data(), row.size(), &character));
  }
  return character == 0xfffd ? 0 : character;
}
