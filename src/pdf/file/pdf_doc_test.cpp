/*
 * Builds small PDF files as strings, spoils or updates a chosen part of them, and checks what the
 * reader makes of the result. Most cases go through the text of the pages, so one comparison
 * covers the cross-reference, objects, filters and page tree together; an expectation that begins
 * with "!" is an error code, at times with the start of its reason. The last checks aim at
 * inherited page attributes, at the limits on inflated data and shared work, and at paths that
 * can't be opened.
 */
#include "pdf/file/pdf_doc.h"

#include <cerrno>

#include "compress/compress_zlib.h"
#include "pdf/file/pdf_page.h"
#include "pdf/file/pdf_stream.h"
#include "pdf/pdf_testing.h"
#include "selftest/tap.h"

namespace {

using file_t = dovrik_pdf_test_file_t;
using namespace std::literals;
constexpr auto stream = dovrik_pdf_test_stream;

// The returned string is a copy, made before the arena that holds the compressed bytes goes out of
// scope.
std::string deflated(std::string_view data) {
  const dovrik_arena_scope_t arena;
  uint8_t* out;
  size_t len;
  dovrik_compress_zlib_compress(data.data(), data.size(), arena, &out, &len);
  return {reinterpret_cast<char*>(out), len};
}

// Without `older`, the default objects fill the numbers that `objects` leaves out: merge() keeps
// the entry that is already there, so the given ones win. With `older`, just the given objects are
// written, as an update of that file.
std::string with(std::map<int, std::string> objects, const std::string& older = "") {
  file_t file;
  if (older.empty()) objects.merge(file.objects);
  file.objects = objects;
  return file.bytes(older);
}

// Replaces the last occurrence, which in an updated file is the newest. `part` must occur, or
// replace() throws on the position npos.
std::string replaced(std::string text, const std::string& part, const std::string& by) {
  return text.replace(text.rfind(part), part.size(), by);
}

// Updates a file with a cross-reference stream, in which the page is compressed and shows "New".
std::string with_compressed_page(std::string file) {
  const std::string previous = std::to_string(atol(&file[file.rfind("startxref") + 9]));
  // A row is a type, two bytes and one byte, as /W[1 2 1] says. This first one is for object 3:
  // type 2, in object stream 7, at index 0. The rows of 6 and 7 must follow in that order to suit
  // /Index[3 1 6 2]. The s suffix keeps the zero bytes.
  std::string rows = "\2\0\7\0"s;
  const auto add = [&](int number, const std::string& text) {
    // The row comes before the text is appended, while the size of the file is still the offset of
    // the object. Two bytes hold it, so the file must stay below 65536 bytes.
    rows += {1, char(file.size() >> 8), char(file.size()), 0};
    file += std::to_string(number) + " 0 obj " + text + " endobj\n";
  };
  add(6, stream("(New)'", ""));
  add(7,
      stream(deflated("3 0 <</Contents 6 0 R>>"), "/Type/ObjStm/N 1/First 4/Filter/FlateDecode"));
  const std::string start = std::to_string(file.size());
  // The argument is built before add() runs, so the stream holds three rows and none for object 8
  // itself.
  add(8, stream(rows, "/Type/XRef/Size 8/W[1 2 1]/Index[3 1 6 2]/Root 1 0 R/Prev " + previous));
  return file + "startxref\n" + start + "\n%%EOF";
}

void check_files() {
  const std::string plain = file_t().bytes();
  const std::string start = std::to_string(plain.find("xref"));
  // In "all PNG predictors" each row is a filter byte and two columns. The fourth, 3 0x34 2,
  // averages left and above: 52 + (0 + 100) / 2 is 102, 'f', then 2 + (102 + 101) / 2 is 103, 'g'.
  // The first and last rows are unfiltered and carry the string's ends and the operator.
  const struct {
    const char* what;
    std::string bytes;
    const char* text;
  } cases[] = {
      {"entries that end in CR", plain, "Hello\n"},
      {"no PDF", "NOT A PDF FILE", "!-1150"},
      {"an empty file", "", "!-1150"},
      {"cut short", plain.substr(0, 300), "!-1151: the file is damaged"},
      {"startxref beyond the end", plain + "startxref\n999999\n", "!-1151"},
      {"too many objects", replaced(plain, "xref\n0 1", "xref\n0 1000001"), "!-1156"},
      {"an update holds", with({{4, stream("(New)'", "")}}, plain), "New\n"},
      {"a freed object stays free", with({{4, ""}}, plain), "!-1152: object 4 is missing"},
      {"a newer compressed object holds", with_compressed_page(plain), "New\n"},
      {"a newer plain object holds",
       with({{3, "<</Contents 4 0 R>>"}}, with_compressed_page(plain)), "Hello\n"},
      {"a circle of sections", replaced(plain, "/Size", "/Prev " + start + "/Size"), "Hello\n"},
      {"a wrong offset", replaced(plain, "4 0 obj", "9 0 obj"), "!-1152: object 4 is not where"},
      {"a circle of references", with({{4, "6 0 R"}, {6, "4 0 R"}}), "!-1152"},
      {"a circle of page nodes", with({{2, "<</Kids[3 0 R 2 0 R]>>"}}), "Hello\n"},
      {"a missing page", with({{2, "<</Kids[3 0 R 77 0 R]>>"}}), "!-1152: object 77"},
      {"a page without content", with({{3, "<</Type/Page>>"}}), ""},
      {"kids and contents by reference, joined by a line feed",
       with({{2, "<</Kids 6 0 R>>"},
             {6, "[<</Contents 7 0 R>>]"},
             {7, "[8 0 R 8 0 R]"},
             {8, stream("20 TL(A)Tj T*%", "")}}),
       "A\nA\n"},
      {"length and filter by reference",
       with({{4, "<</Length 6 0 R/Filter 7 0 R>>stream\r\n28 41 29 27endstream"},
             {6, "11"},
             {7, "[/ASCIIHexDecode]"}}),
       "A\n"},
      {"no length", with({{4, "<<>>stream\n(endobj)'\nendstream"}}), "endobj\n"},
      {"too short a length", with({{4, "<</Length 6>>stream\n(one )Tj(two)Tj\nendstream"}}),
       "one two\n"},
      {"a length beyond the file", with({{4, "<</Length 9999>>stream\n"}}), "!-1155"},
      {"ASCII85", with({{4, stream("z-qIocCi:aM+9~>", "/Filter/ASCII85Decode")}}), "Hello\n"},
      {"damaged Flate", with({{4, stream("x\x9c\xff\xff\xff", "/Filter/FlateDecode")}}), "!-1153"},
      {"LZW", with({{4, stream("x", "/Filter/LZWDecode")}}),
       "!-1156: filter LZWDecode is not supported"},
      {"a chain", with({{4, stream("x", "/Filter[/ASCII85Decode/FlateDecode]")}}),
       "!-1156: a chain"},
      {"all PNG predictors",
       with({{4, stream(deflated("\0(a\1b\1\2\2\2\3\x34\x02\4\2\1\0)'"sv),
                        "/Filter/FlateDecode/DecodeParms<</Predictor 15/Columns 2>>")}}),
       "abcdefghi\n"},
      {"the TIFF predictor",
       with({{4, stream(deflated("x"), "/Filter/FlateDecode/DecodeParms<</Predictor 2>>")}}),
       "!-1156: the TIFF"},
  };
  for (const auto& c : cases)
    dovrik_test_ok(dovrik_pdf_test_is(dovrik_pdf_test_text(c.bytes), c.text), c.what);
}

// The attributes stand on the upper node, two levels above the page, and the box is itself a
// reference with another inside. -90 becomes 270, and the quarter turn swaps the sides, so the
// height of 842 is reported as the width. The file has one page, hence the error for index 1.
void check_inheritance() {
  const std::string bytes = with({{2, "<</Kids[6 0 R]/MediaBox 7 0 R/Rotate -90/Resources 8 0 R>>"},
                                  {3, "<</Contents 4 0 R>>"},
                                  {6, "<</Type/Pages/Kids[3 0 R]>>"},
                                  {7, "[0 0 595 9 0 R]"},
                                  {8, "<</Mine true>>"},
                                  {9, "842"}});
  dovrik_pdf_doc_t* doc;
  dovrik_pdf_page_t page;
  dovrik_pdf_open_memory(bytes, nullptr, &doc);
  dovrik_test_ok(
      dovrik_pdf_page_load(doc, 0, &page) == 0 && page.rotation == 270 && page.width() == 842 &&
          dovrik_pdf_dict_find(page.resources, "Mine").is_true() &&
          dovrik_pdf_page_size_name(page.width(), page.height()) == " (A4 landscape)"sv &&
          dovrik_pdf_page_load(doc, 1, &page) == -EINVAL,
      "box, rotation and resources are inherited");
  dovrik_pdf_close(doc);
}

// A literal, then matches of 258 bytes in 13 bits each, in one block with the fixed codes.
void check_bomb() {
  std::string bomb = "\x78\x9c";
  int used = 0;
  // Deflate fills each byte from its lowest bit, so the strings list the bits in the order in
  // which they are read.
  const auto put = [&](std::string_view bits) {
    for (const char bit : bits) {
      if (used % 8 == 0) bomb += '\0';
      bomb.back() |= (bit - '0') << used++ % 8;
    }
  };
  // 1 marks the last block and 10 the fixed codes; 01010000 is the literal, a space.
  put("11001010000");
  // Each step is length code 285 (11000101, 258 bytes) and distance code 0, which repeats the byte
  // before. They run 1 MiB past the limit, and no end-of-block code follows.
  for (size_t size = 0; size < dovrik_pdf_stream_limit + (1 << 20); size += 258)
    put("1100010100000");
  dovrik_test_ok(
      dovrik_pdf_test_is(dovrik_pdf_test_text(with({{4, stream(bomb, "/Filter/FlateDecode")}})),
                         "!-1156: a stream is larger"),
      "the limit holds while inflating");
}

// Each page is within its limits; all together are not.
void check_shared_work() {
  // 2000 pages of a little over 1 MiB each come to about 2 GiB of content, while the file stays
  // small because the stream deflates well. The leading % makes the content one long comment.
  std::string kids;
  for (int i = 0; i < 2000; i++) kids += "3 0 R ";
  const std::string bytes =
      with({{2, "<</Kids[" + kids + "]>>"},
            {4, stream(deflated("%" + std::string(1 << 20, 'x')), "/Filter/FlateDecode")}});
  dovrik_test_ok(
      dovrik_pdf_test_is(dovrik_pdf_test_text(bytes), "!-1156: the file asks for too much work"),
      "pages that share a large stream meet a limit");
}

}  // namespace

int test_pdf_doc() {
  // 27 cases in check_files() and four single checks; a new case has to raise the number.
  dovrik_test_plan(31);
  check_files();
  check_inheritance();
  check_bomb();
  check_shared_work();
  const dovrik_arena_scope_t arena;
  dovrik_pdf_doc_t* doc;
  dovrik_test_ok(dovrik_pdf_open("missing.pdf", arena, &doc) == -ENOENT && !doc &&
                     dovrik_pdf_open(".", arena, &doc) == -EISDIR &&
                     dovrik_pdf_open(nullptr, arena, &doc) == -EINVAL,
                 "what can't be opened");
  return dovrik_test_done();
}
