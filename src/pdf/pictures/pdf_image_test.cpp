/*
 * Checks the listing and extraction of pictures by a round trip: small PDF files are built in
 * memory, each picture of the first page is extracted as a PNG and decoded again, and the samples
 * are compared as hex text. The first checks vary one picture object; the last two share a
 * dictionary of names between a page and a form.
 */
#include "pdf/pictures/pdf_image.h"

#include "image/image_png.h"
#include "pdf/pdf_append.h"
#include "pdf/pdf_testing.h"
#include "selftest/tap.h"

namespace {

using namespace std::literals;

// For each picture of the first page its kind and its samples in hex, or the code of its failure.
std::string pictures(const dovrik_pdf_test_file_t& file) {
  const std::string bytes = file.bytes();
  dovrik_pdf_doc_t* doc;
  if (dovrik_pdf_open_memory(bytes, nullptr, &doc)) return "!";
  const dovrik_pdf_doc_ptr_t owner(doc);
  std::vector<dovrik_pdf_image_ref_t> refs;
  std::string text = dovrik_pdf_page_image_list(doc, 0, &refs) ? "incomplete " : "";
  for (const auto& ref : refs) {
    text.append(dovrik_pdf_image_info(doc, ref).colorspace).append(":");
    const dovrik_arena_scope_t arena;
    dovrik_pdf_image_file_t png;
    // Zeroed, so that after a failure the loop below has no samples to print.
    dovrik_image_t image = {};
    if (const int rc = dovrik_pdf_image_extract(doc, ref, false, &png))
      text += std::to_string(rc);
    else if (dovrik_image_input_t in = {png.bytes};
             dovrik_image_png_decode_memory(&in, arena, &image))
      text += "no PNG";
    for (size_t i = 0; i < image.size(); i++)
      dovrik_pdf_buf_appendf(&text, "%02x", image.pixels[i]);
    text += ' ';
  }
  return text;
}

// The entries of a case come before the fixed ones. The cases with a /Width or /BitsPerComponent
// of their own expect the first of two equal keys to hold.
std::string image(std::string_view data, const std::string& entries) {
  return dovrik_pdf_test_stream(data,
                                entries + "/Subtype/Image/Width 2/Height 1/BitsPerComponent 8");
}

}  // namespace

int test_pdf_image() {
  // Each picture has two pixels. Index 7 lies beyond a palette of two entries and gives black;
  // "abcde" is one byte short of two RGB pixels; the hex digits 30313032 spell "0102", which the
  // second filter turns into the bytes 1 and 2.
  static constexpr struct {
    const char* entries;
    std::string_view data, expected;
  } cases[] = {
      {"/ColorSpace/DeviceGray/Decode[1 0]", "\x01\xff", "gray:fe00 "},
      {"/ColorSpace/DeviceCMYK", "\0\0\0\0\xff\0\0\0"sv, "cmyk:ffffff00ffff "},
      {"/ColorSpace[/Indexed/DeviceRGB 1<010203 040506>]", "\1\7", "indexed:040506000000 "},
      {"/ColorSpace[/ICCBased 8 0 R]/SMask 7 0 R", "abcdef", "icc:616263646566 smask:6d6d "},
      {"/ColorSpace/DeviceGray/Filter[/ASCIIHexDecode/ASCIIHexDecode]", "30313032>", "gray:0102 "},
      {"/ColorSpace/DeviceRGB", "abcde", "rgb:-1153 "},
      {"/ColorSpace/DeviceGray/BitsPerComponent 1", "ab", "gray:-1156 "},
      {"/ColorSpace/DeviceGray/Width 4294967298", "ab", "gray:-1156 "},
      {"/ColorSpace/DeviceGray/Filter/JPXDecode", "ab", "gray:-1156 "},
  };
  dovrik_test_plan(std::size(cases) + 2);
  dovrik_pdf_test_file_t file("/I Do", "/XObject<</I 6 0 R>>");
  file.objects[7] = image("mm", "/ColorSpace/DeviceGray");
  file.objects[8] = dovrik_pdf_test_stream("", "/N 3");
  for (const auto& c : cases) {
    file.objects[6] = image(c.data, c.entries);
    dovrik_test_ok(dovrik_pdf_test_is(pictures(file), c.expected), c.entries);
  }

  // The form /F has no resources, so it uses the page's. It draws itself and is drawn twice, yet
  // /I must come out once; /Other is never drawn and must stay out.
  dovrik_pdf_test_file_t shared("BI/W 2/H 1/BPC 8/CS/G ID ab EI /F Do /F Do", "/XObject 9 0 R");
  shared.objects[9] = "<</Other 6 0 R/F 8 0 R/I 7 0 R>>";
  shared.objects[8] = dovrik_pdf_test_stream("/F Do /I Do", "/Subtype/Form");
  shared.objects[7] = file.objects[7];
  shared.objects[6] = image("oo", "/ColorSpace/DeviceGray");
  dovrik_test_ok(dovrik_pdf_test_is(pictures(shared), "gray:6d6d inline:6162 "),
                 "pictures of forms and of the content, but not those of other pages");
  // The content can't be read with this filter, so the inline picture is lost and /Other now
  // counts.
  shared.add(4, "/Filter/LZWDecode");
  dovrik_test_ok(dovrik_pdf_test_is(pictures(shared), "incomplete gray:6f6f gray:6d6d "),
                 "unreadable content is told");
  return dovrik_test_done();
}
