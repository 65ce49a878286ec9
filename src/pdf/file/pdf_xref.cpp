/*
 * Builds doc->xref, which tells where each object number is stored, and doc->trailer from the
 * cross-reference sections of a file. It starts at the offset after the last `startxref` and
 * follows /Prev from the newest section to older ones, each a table or a stream. Both kinds call
 * reserve and then mention for their numbers. As mention keeps the first entry it gets, going from
 * new to old is what lets an update win. A section that can't be read ends the whole with its
 * error.
 */
#include "pdf/file/pdf_xref.h"

#include <algorithm>
#include <cerrno>
#include <unordered_set>

#include "base/io_interrupt.h"
#include "pdf/file/pdf_doc_state.h"

namespace {

using entry_t = dovrik_pdf_xref_entry_t;

constexpr int64_t object_limit = 1000000;
constexpr size_t table_limit = size_t{64} << 20, section_limit = 4096;
constexpr int64_t short_tail = 1024, long_tail = 65536;

int damaged(const char* why) {
  return dovrik_pdf_fail(DOVRIK_ERR_PDF_XREF, "the file is damaged: %s", why);
}

int reserve(dovrik_pdf_doc_t* doc, int64_t first, int64_t count) {
  if (first < 0 || count < 0) return damaged("its cross-reference has a negative number");
  // `first` is tested before the subtraction, so the difference can't be negative. 999,999 with a
  // count of 2 is refused, as only 1 is left.
  if (first > object_limit || count > object_limit - first)
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "the file has more than a million objects");
  if (first + count > std::ssize(doc->xref)) doc->xref.resize(first + count);
  return 0;
}

// The number must have gone through reserve, as it isn't checked here. A freed entry counts as a
// mention too, so an object deleted by an update isn't brought back by an older section.
void mention(dovrik_pdf_doc_t* doc, int64_t number, const entry_t& entry) {
  if (doc->xref[number].kind == entry_t::unmentioned) doc->xref[number] = entry;
}

// Reads just so much that the table and its trailer are in `bytes`.
int read_table_bytes(dovrik_pdf_doc_t* doc, int64_t offset, std::string* bytes) {
  for (size_t len = 4096; len <= table_limit; len *= 4) {
    int rc = dovrik_pdf_read_range(doc, offset, len, bytes);
    // A short read means the end of the file: there is no more to get, and read_table judges what
    // came.
    if (rc || (rc = dovrik_pdf_spend(doc, bytes->size())) || bytes->size() < len) return rc;
    const size_t keyword = bytes->find("trailer");
    if (keyword == bytes->npos) continue;
    std::string_view rest = std::string_view(*bytes).substr(keyword + 7);
    dovrik_pdf_value_t trailer;
    // Something has to follow the trailer, since one that reaches the very end of the read may be
    // cut off.
    if (dovrik_pdf_parse_value(&rest, &trailer) && !rest.empty()) break;
  }
  return 0;
}

int read_subsection(dovrik_pdf_doc_t* doc, int64_t first, std::string_view* rest) {
  int64_t count;
  if (!dovrik_pdf_parse_uint(rest, &count)) return damaged("a cross-reference table has no count");
  if (const int rc = reserve(doc, first, count)) return rc;
  for (int64_t i = 0; i < count; i++) {
    // An entry takes 20 bytes by the format, though the fields are read as tokens and not by
    // column.
    if (rest->size() < 20)
      return dovrik_pdf_fail(DOVRIK_ERR_PDF_TRUNCATED, "the file ends inside its cross-reference");
    int64_t offset, generation;
    dovrik_pdf_value_t type;
    if (!dovrik_pdf_parse_uint(rest, &offset) || !dovrik_pdf_parse_uint(rest, &generation) ||
        !dovrik_pdf_parse_value(rest, &type) || (type.text != "n" && type.text != "f"))
      return damaged("a cross-reference entry is malformed");
    const auto kind = type.text == "n" ? entry_t::plain : entry_t::freed;
    mention(doc, first + i, {kind, static_cast<uint16_t>(generation), 0, offset});
  }
  return 0;
}

// `trailer` stays null when the table has none.
int read_table(dovrik_pdf_doc_t* doc, int64_t offset, dovrik_pdf_value_t* trailer) {
  std::string bytes;
  if (const int rc = read_table_bytes(doc, offset, &bytes)) return rc;
  std::string_view rest = bytes;
  dovrik_pdf_value_t word, dict;
  dovrik_pdf_parse_value(&rest, &word);
  // Ends at the word `trailer`, which is no number.
  for (int64_t first; dovrik_pdf_parse_uint(&rest, &first);)
    if (const int rc = read_subsection(doc, first, &rest)) return rc;
  // `dict` points into `bytes`, which is gone on return, so the trailer has to be what
  // dovrik_pdf_keep gives back.
  if (dovrik_pdf_parse_value(&rest, &word) && word.is_keyword("trailer") &&
      dovrik_pdf_parse_value(&rest, &dict) && dict.is_dict())
    *trailer = dovrik_pdf_keep(doc, dict);
  return trailer->error;
}

std::vector<int64_t> integers(const dovrik_pdf_value_t& array) {
  std::vector<int64_t> numbers;
  dovrik_pdf_value_t element;
  for (dovrik_pdf_items_t items(array); items.next(&element);)
    numbers.push_back(dovrik_pdf_integer(element));
  return numbers;
}

entry_t take_row(std::string_view* rows, const std::vector<int64_t>& widths) {
  // A type column of width 0 means type 1. With widths 1 2 1, the bytes 01 02 10 00 give a plain
  // entry at offset 0x210, which is 528.
  uint64_t fields[3] = {widths[0] == 0, 0, 0};
  for (int i = 0; i < 3; i++) {
    for (const char byte : rows->substr(0, widths[i])) fields[i] = fields[i] << 8 | uint8_t(byte);
    rows->remove_prefix(widths[i]);
  }
  // Eight bytes can hold more than int64_t does; the cap keeps the place from turning negative.
  const auto place = static_cast<int64_t>(std::min<uint64_t>(fields[1], INT64_MAX));
  if (fields[0] == 1) return {entry_t::plain, static_cast<uint16_t>(fields[2]), 0, place};
  // Here the second field is the number of an object stream and the third the index within it.
  if (fields[0] == 2) return {entry_t::compressed, 0, static_cast<uint32_t>(fields[2]), place};
  return {entry_t::freed};
}

int read_rows(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& dict, std::string_view rows) {
  // The lookup takes no document and so follows no reference, which would need the very table that
  // is being built.
  const std::vector<int64_t> widths = integers(dovrik_pdf_dict_find(dict, "W"));
  if (widths.size() != 3 ||
      std::any_of(widths.begin(), widths.end(), [](int64_t w) { return w < 0 || w > 8; }) ||
      widths[0] + widths[1] + widths[2] == 0)
    return damaged("a cross-reference stream has no usable /W");
  const int64_t row_size = widths[0] + widths[1] + widths[2];
  std::vector<int64_t> index = integers(dovrik_pdf_dict_find(dict, "Index"));
  // The default is a single run from 0 with /Size entries.
  if (index.size() < 2) index = {0, dovrik_pdf_integer(dovrik_pdf_dict_find(dict, "Size"))};
  for (size_t pair = 0; pair + 1 < index.size(); pair += 2) {
    const int64_t first = index[pair], count = index[pair + 1];
    if (const int rc = reserve(doc, first, count)) return rc;
    // reserve has bounded the count and a row has at most 24 bytes, so the product can't overflow.
    if (count * row_size > std::ssize(rows))
      return dovrik_pdf_fail(DOVRIK_ERR_PDF_TRUNCATED, "a cross-reference stream ends early");
    for (int64_t i = 0; i < count; i++) mention(doc, first + i, take_row(&rows, widths));
  }
  return 0;
}

int read_stream_section(dovrik_pdf_doc_t* doc, int64_t offset, dovrik_pdf_value_t* trailer) {
  dovrik_pdf_loaded_t stream;
  int rc = dovrik_pdf_read_object_at(doc, offset, &stream);
  if (rc && rc != DOVRIK_ERR_PDF_OBJECT) return rc;
  if (stream.stream_offset < 0 || !dovrik_pdf_dict_find(stream.value, "Type").is_name("XRef"))
    return damaged("its cross-reference is not where it says");
  std::string rows;
  if ((rc = dovrik_pdf_read_stream(doc, stream, &rows)) ||
      (rc = dovrik_pdf_spend(doc, rows.size())))
    return rc;
  *trailer = stream.value;
  trailer->object = 0;  // its strings are never encrypted
  return read_rows(doc, stream.value, rows);
}

int read_section(dovrik_pdf_doc_t* doc, int64_t offset, dovrik_pdf_value_t* trailer) {
  std::string head;
  if (const int rc = dovrik_pdf_read_range(doc, offset, 256, &head)) return rc;
  std::string_view start = head;
  dovrik_pdf_skip_space(&start);
  return (start.starts_with("xref") ? read_table : read_stream_section)(doc, offset, trailer);
}

int find_newest(dovrik_pdf_doc_t* doc, int64_t* offset) {
  std::string tail;
  size_t keyword = tail.npos;
  // As a rule it is in the last line but two.
  for (const int64_t size : {short_tail, long_tail}) {
    const int64_t from = std::max<int64_t>(0, doc->file_size - size);
    if (const int rc = dovrik_pdf_read_range(doc, from, size, &tail)) return rc;
    // The last one in the file counts, since an update appends its own.
    if ((keyword = tail.rfind("startxref")) != tail.npos) break;
  }
  if (keyword == tail.npos) return damaged("\"startxref\" is missing, as when a file is cut short");
  std::string_view rest = std::string_view(tail).substr(keyword + 9);
  if (!dovrik_pdf_parse_uint(&rest, offset) || *offset <= 0 || *offset >= doc->file_size)
    return damaged("\"startxref\" points outside it");
  return 0;
}

}  // namespace

int dovrik_pdf_xref_read(dovrik_pdf_doc_t* doc) {
  int64_t offset = 0;
  if (const int rc = find_newest(doc, &offset)) return rc;
  std::unordered_set<int64_t> seen;
  // A /Prev that was seen before or lies outside the file ends the chain without an error, so a
  // circle can't hold it up.
  while (offset > 0 && offset < doc->file_size && seen.size() < section_limit &&
         seen.insert(offset).second) {
    if (dovrik_is_interrupted()) return -EINTR;
    dovrik_pdf_value_t trailer;
    if (const int rc = read_section(doc, offset, &trailer)) return rc;
    // Only the newest trailer is kept; the older ones just lead on to their /Prev.
    if (seen.size() == 1) doc->trailer = trailer;
    offset = dovrik_pdf_integer(dovrik_pdf_dict_find(trailer, "Prev"));
  }
  return doc->trailer.is_dict() ? 0 : damaged("its cross-reference has no trailer");
}
