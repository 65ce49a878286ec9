/*
 * Checks the PDF writer by a round trip. written() produces a whole document in memory,
 * dovrik_pdf_test_text turns it back into text, and holds() looks for raw pieces of the file that
 * the text wouldn't reveal. The table runs without a font of its own, two later checks hand over a
 * parsed TrueType font, and the last drives a writer directly with a sink that fails on demand.
 */
#include <cerrno>
#include <utility>

#include "pdf/pdf_font_testing.h"
#include "pdf/pdf_testing.h"
#include "pdf/write/pdf_typeset.h"
#include "selftest/tap.h"

namespace {

// Pages of three lines, with room for ten digits of Helvetica or twelve "A" of the test font.
std::string written(std::string_view text, const dovrik_ttf_font_t* font = nullptr) {
  std::string file;
  dovrik_pdf_writer_t* writer;
  // The comma appends the bytes and then yields 0, success, as the callback's result.
  dovrik_pdf_writer_open(&writer, [&](std::string_view bytes) { return file += bytes, 0; });
  const dovrik_pdf_writer_ptr_t owner(writer);
  dovrik_pdf_writer_set_geometry(writer, 100, 80, 20);
  dovrik_pdf_writer_set_font(writer, 10, 12);
  dovrik_pdf_writer_set_info(writer, "Ж😀", "a(b", nullptr);
  if (dovrik_pdf_writer_add_page_text_font(writer, text, font) ||
      dovrik_pdf_writer_finalize(writer))
    return "";
  return file;
}

// Exactly `times` hits, so a part written twice by mistake fails as well.
bool holds(const std::string& file, const char* part, int times = 1) {
  int count = 0;
  for (size_t at = 0; (at = file.find(part, at)) != file.npos; at++) count++;
  return count == times;
}

}  // namespace

int test_pdf_writer() {
  using namespace std::literals;
  static constexpr struct {
    std::string_view text, read_back;
    const char* what;
  } cases[] = {
      {"", "", "an empty text is a blank page"},
      {"Größe €Ж\n(a\\b)", "Größe €?\n(a\\b)\n", "WinAnsi, and what must be escaped"},
      {"a\r\nb\0c\td\r\n"sv, "a\nb?c d\n", "line ends and control characters"},
      {"1\n2\n3\n", "1\n2\n3\n", "a final line feed adds no page"},
      {"1\n2\n1234 6789   123", "1\n2\n1234 6789\n\f123\n", "a wrapped line goes on to a new page"},
      {"WWWWWWW iiiiiiiiiiiiiii", "WWWWWW\nW iiiiiiiiiiiiiii\n", "lines are measured by widths"},
  };
  dovrik_test_plan(std::size(cases) + 4);
  for (const auto& c : cases)
    dovrik_test_ok(dovrik_pdf_test_is(dovrik_pdf_test_text(written(c.text)), c.read_back), c.what);
  // U+0416 is one unit after the byte order mark; U+1F600 lies beyond 16 bits and becomes the pair
  // D83D DE00. The null third argument leaves no entry.
  dovrik_test_ok(holds(written(""), "<< /Title <FEFF0416D83DDE00> /Author (a\\(b) >>"),
                 "Info strings beyond ASCII are UTF-16");

  const std::string bytes = dovrik_ttf_test_font();
  dovrik_ttf_font_t font;
  dovrik_ttf_parse_directory(bytes, &font);
  const std::string file = written("AAAAAAAAAAAAB\nC😀Ж\nD", &font);
  dovrik_test_ok(dovrik_pdf_test_is(dovrik_pdf_test_text(file), "AAAAAAAAAAAA\nB\nC😀Ж\n\fD\n") &&
                     holds(file, "/FontFile2") && holds(file, "/Ascent 400 "),
                 "one subset serves all pages, and characters that share a glyph stay apart");
  std::string many;
  // The two-byte sequences D0 80 to D1 BF are U+0400 to U+047F: 128 characters, enough to overflow
  // one block.
  for (int i = 0; i < 128; i++) many.append({char(0xd0 + i / 64), char(0x80 + i % 64)});
  dovrik_test_ok(holds(written(many, &font), "\n100 beginbfchar"),
                 "a block of the map has 100 entries");

  dovrik_pdf_writer_t* writer;
  int result = 0;
  // The sink hands out the error once and then reports success again, so the second -ENOSPC can
  // only come from what the writer remembered.
  dovrik_pdf_writer_open(&writer, [&](std::string_view) { return std::exchange(result, 0); });
  const dovrik_pdf_writer_ptr_t owner(writer);
  result = -ENOSPC;
  dovrik_test_ok(dovrik_pdf_writer_add_page_text(writer, "a") == -ENOSPC &&
                     dovrik_pdf_writer_finalize(writer) == -ENOSPC,
                 "a failed write sticks");
  return dovrik_test_done();
}
