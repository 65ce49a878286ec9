/*
 * Writes a PDF file from front to back through a callback. An object's number is its index in
 * `offsets`, where begin_object notes the position at which it starts. Pages go out at once and
 * leave just their numbers behind; finalizing adds the font, the page tree, the catalog and the
 * info, then the table of offsets. The first failure stays in `error`: from then on put sends
 * nothing, so the object writers need no checks of their own and their callers look at `error` at
 * the end.
 */
#include "pdf/write/pdf_writer.h"

#include <algorithm>
#include <cerrno>
#include <cmath>

#include "base/utf8.h"
#include "compress/compress_zlib.h"
#include "pdf/pdf_append.h"
#include "pdf/write/pdf_embedded_font.h"
#include "pdf/write/pdf_writer_state.h"
#include "term/foreign_text.h"

namespace {

using writer_t = dovrik_pdf_writer_t;

// NaN fails both comparisons and so counts as no length.
bool is_length(double points) {
  return points > 0 && points < 1e9;
}

void put(writer_t* w, std::string_view bytes) {
  if (w->error) return;
  w->error = w->write(bytes);
  // Must keep step with the bytes sent, as the offsets in the cross-reference table come from it.
  w->position += bytes.size();
}

void begin_object(writer_t* w, uint32_t number) {
  w->offsets[number] = w->position;
  put(w, std::to_string(number) + " 0 obj\n");
}

// Pages that are out can't change, so settings are fixed from the first one on.
bool is_configurable(const writer_t* w) {
  return w && !w->finalized && w->pages.empty();
}

void add_info(std::string* info, const char* key, const char* value) {
  if (!value) return;
  std::string_view text = value;
  // Printable ASCII becomes a literal string, other text UTF-16 in hex after a byte order mark:
  // "Łódź" gives <FEFF014100F30064017A>. An empty string still writes its key, with ().
  const bool plain =
      std::all_of(text.begin(), text.end(), [](char c) { return c >= ' ' && c <= '~'; });
  dovrik_pdf_buf_appendf(info, " /%s %s", key, plain ? "(" : "<FEFF");
  for (uint32_t c; !text.empty();) {
    text.remove_prefix(dovrik_utf8_decode(text.data(), text.size(), &c));
    plain ? dovrik_pdf_escape_byte(info, static_cast<char>(c)) : dovrik_pdf_append_utf16(info, c);
  }
  *info += plain ? ')' : '>';
}

void write_cross_reference(writer_t* w, uint32_t info) {
  std::string text = "xref\n0 " + std::to_string(w->offsets.size()) + "\n";
  // The format wants entries of exactly 20 bytes, hence the ten digits and the CR LF. Offset 0
  // marks a free entry: that is object 0, or a number that was handed out but not written.
  for (const uint64_t offset : w->offsets)
    dovrik_pdf_buf_appendf(&text, "%010ju %s\r\n", uintmax_t{offset},
                           offset ? "00000 n" : "65535 f");
  dovrik_pdf_buf_appendf(&text, "trailer\n<< /Size %zu /Root 1 0 R", w->offsets.size());
  if (info) text += " /Info " + dovrik_pdf_ref_text(info);
  // The table is still in `text`, so the position is where it will start.
  dovrik_pdf_buf_appendf(&text, " >>\nstartxref\n%ju\n%%%%EOF\n", uintmax_t{w->position});
  put(w, text);
}

}  // namespace

bool dovrik_pdf_geometry_t::set_page_size(std::string_view name) {
  const std::string size(name == "letter"  ? "612x792"
                         : name == "a4"    ? "595x842"
                         : name == "legal" ? "612x1008"
                                           : name);
  double w, h;
  char more;
  // The third conversion catches trailing characters: "595x842pt" yields 3 and is refused. Both
  // sides are checked before either is stored.
  if (sscanf(size.c_str(), "%lfx%lf%c", &w, &h, &more) != 2 || !is_length(w) || !is_length(h))
    return false;
  width = w;
  height = h;
  return true;
}

bool dovrik_pdf_geometry_t::has_room() const {
  return std::min(width, height) - 2 * margin >= font_size;
}

// The first line stands on the upper margin, unless the edge of the page would cut it.
double dovrik_pdf_geometry_t::first_baseline() const {
  return height - std::max(margin, font_size);
}

size_t dovrik_pdf_geometry_t::lines_per_page() const {
  // By default 692 / 14.4 = 48.05 wins over 52.3 and gives 48 lines. Without a margin the first
  // limit would be 55, but the second gives 54.96 and so 54.
  const double inside_margins = (height - 2 * margin) / leading;
  // A quarter of the font size below the last baseline is left for descenders.
  const double above_edge = (first_baseline() - font_size / 4) / leading + 1;
  // Clamped before the cast, because a tiny leading could give a quotient beyond what size_t
  // holds.
  return static_cast<size_t>(std::clamp(std::min(inside_margins, above_edge), 1.0, 1e6));
}

std::string dovrik_pdf_ref_text(uint32_t number) {
  return std::to_string(number) + " 0 R";
}

std::string dovrik_pdf_numbers_text(std::initializer_list<double> numbers) {
  std::string text;
  for (const double number : numbers) {
    const double size = std::abs(number);
    // PDF has no exponents, which %g would use for very small and very large numbers. So 595.276
    // stays as it is and 0.00001 becomes 0. The space after each number separates it from what
    // follows.
    dovrik_pdf_buf_appendf(&text, size < 1e-4 || size >= 1e5 ? "%.0f " : "%g ", number);
  }
  return text;
}

void dovrik_pdf_append_utf16(std::string* out, uint32_t c) {
  if (c <= 0xffff) return dovrik_pdf_buf_appendf(out, "%04X", c);
  // A surrogate pair: U+1F600 becomes D83D DE00. The low half can come straight from `c`, since
  // subtracting 0x10000 leaves the low ten bits alone.
  dovrik_pdf_buf_appendf(out, "%04X%04X", 0xd800 + ((c - 0x10000) >> 10), 0xdc00 + (c & 0x3ff));
}

uint32_t dovrik_pdf_writer_new_object(writer_t* w) {
  // The number can be referred to before the object is written, as add_page does with its content
  // stream.
  w->offsets.push_back(0);
  return w->offsets.size() - 1;
}

void dovrik_pdf_writer_write_object(writer_t* w, uint32_t number, std::string_view text) {
  begin_object(w, number);
  put(w, text);
  put(w, "\nendobj\n");
}

void dovrik_pdf_writer_write_stream(writer_t* w, uint32_t number, std::string_view entries,
                                    std::string_view data, bool compress) {
  // Compression has to come first because /Length stands before the data. If it fails, the error
  // keeps put from sending the empty result.
  if (compress && !w->error) {
    uint8_t* packed = nullptr;
    size_t size = 0;
    // Reusing the arena keeps memory flat from page to page. `data` must therefore not lie in it.
    dovrik_arena_reset(w->scratch);
    w->error = dovrik_compress_zlib_compress(data.data(), data.size(), w->scratch, &packed, &size);
    data = {reinterpret_cast<const char*>(packed), size};
  }
  begin_object(w, number);
  // `entries` follows the length directly, so it must be empty or start with a space.
  put(w, "<< /Length " + std::to_string(data.size()) + std::string(entries) +
             (compress ? " /Filter /FlateDecode" : "") + " >>\nstream\n");
  put(w, data);
  put(w, "\nendstream\nendobj\n");
}

int dovrik_pdf_writer_check_page(const writer_t* w) {
  if (!w || w->finalized) return -EINVAL;
  if (w->pages.size() >= dovrik_pdf_page_limit)
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_PAGE_LIMIT, "a file holds at most 100,000 pages");
  return w->error;
}

int dovrik_pdf_writer_add_page(writer_t* w, std::string_view resources, std::string_view content) {
  if (const int rc = dovrik_pdf_writer_check_page(w)) return rc;
  const uint32_t page = dovrik_pdf_writer_new_object(w), stream = dovrik_pdf_writer_new_object(w);
  std::string size = dovrik_pdf_numbers_text({w->geometry.width, w->geometry.height});
  size.pop_back();
  // The 2 is written out here and the catalog's 1 in the trailer, so both must agree with the
  // writer's constants.
  dovrik_pdf_writer_write_object(w, page,
                                 "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 " + size +
                                     "] /Contents " + dovrik_pdf_ref_text(stream) +
                                     " /Resources << " + std::string(resources) + " >> >>");
  dovrik_pdf_writer_write_stream(w, stream, "", content, true);
  // A page whose output failed is neither counted nor listed in the page tree.
  if (!w->error) w->pages.push_back(page);
  return w->error;
}

int dovrik_pdf_writer_open(writer_t** out, dovrik_pdf_write_fn write) {
  if (!out || !write) return -EINVAL;
  *out = nullptr;
  dovrik_pdf_writer_ptr_t w(new writer_t);
  if (!w->scratch) return -ENOMEM;
  w->write = std::move(write);
  // The comment with bytes above 127 tells other programs that the file is binary.
  put(w.get(), "%PDF-1.7\n%\xe2\xe3\xcf\xd3\n");
  dovrik_pdf_writer_write_object(
      w.get(), writer_t::helvetica,
      "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>");
  if (w->error) return w->error;
  *out = w.release();
  return 0;
}

void dovrik_pdf_writer_close(writer_t* w) {
  delete w;
}

int dovrik_pdf_writer_set_geometry(writer_t* w, double width, double height, double margin) {
  if (!is_configurable(w)) return -EINVAL;
  if (is_length(width)) w->geometry.width = width;
  if (is_length(height)) w->geometry.height = height;
  // A margin too large for the page is accepted here; adding text or a picture then fails.
  if (margin >= 0) w->geometry.margin = margin;
  return 0;
}

int dovrik_pdf_writer_set_font(writer_t* w, double font_size, double leading) {
  if (!is_configurable(w)) return -EINVAL;
  if (is_length(font_size)) w->geometry.font_size = font_size;
  if (is_length(leading)) w->geometry.leading = leading;
  return 0;
}

int dovrik_pdf_writer_set_info(writer_t* w, const char* title, const char* author,
                               const char* producer) {
  if (!w || w->finalized) return -EINVAL;
  // A new call replaces the whole info, so a value that is now NULL disappears.
  w->info.clear();
  add_info(&w->info, "Title", title);
  add_info(&w->info, "Author", author);
  add_info(&w->info, "Producer", producer);
  return 0;
}

size_t dovrik_pdf_writer_page_count(const writer_t* w) {
  return w ? w->pages.size() : 0;
}

std::string dovrik_pdf_writer_lost(const dovrik_pdf_writer_t* writer) {
  if (!writer->lost) return "";
  const bool one = writer->lost == 1;
  // Four bytes hold the longest UTF-8 character; the text is built by length and needs no
  // terminator.
  char first[4];
  return std::to_string(writer->lost) + (one ? " character (\"" : " characters (first \"") +
         dovrik_text_spelled_out({first, dovrik_utf8_encode(writer->first_lost, first)}) + "\") " +
         (one ? "is" : "are") + " not in the font";
}

int dovrik_pdf_writer_finalize(writer_t* w) {
  if (!w || w->finalized) return -EINVAL;
  // The font waits until now because its subset depends on the characters of all the pages.
  if (const int rc = w->font ? w->font->write(w) : 0) return rc;
  std::string tree = "<< /Type /Pages /Kids [";
  for (const uint32_t page : w->pages) tree += dovrik_pdf_ref_text(page) + " ";
  dovrik_pdf_buf_appendf(&tree, "] /Count %zu >>", w->pages.size());
  dovrik_pdf_writer_write_object(w, writer_t::page_tree, tree);
  dovrik_pdf_writer_write_object(w, writer_t::catalog, "<< /Type /Catalog /Pages 2 0 R >>");
  // The number must be taken before the cross-reference table is written, which lists as many
  // entries as there are offsets.
  const uint32_t info = w->info.empty() ? 0 : dovrik_pdf_writer_new_object(w);
  if (info) dovrik_pdf_writer_write_object(w, info, "<<" + w->info + " >>");
  write_cross_reference(w, info);
  w->finalized = !w->error;
  return w->error;
}
