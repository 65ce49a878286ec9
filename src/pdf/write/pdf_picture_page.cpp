/*
 * Makes a page out of the bytes of one picture file. Both entry points just choose a decoder for
 * add_picture, which checks the writer and the margins, decodes, writes the image as an object of
 * its own and then adds a page whose content paints that object. JPEG bytes pass through as they
 * came, while the other formats are stored as compressed pixels.
 */
#include "pdf/write/pdf_picture_page.h"

#include <algorithm>
#include <cerrno>

#include "image/image_bmp.h"
#include "image/image_gif.h"
#include "image/image_jpeg.h"
#include "image/image_png.h"
#include "pdf/pdf_append.h"
#include "pdf/write/pdf_writer_state.h"

namespace {

std::string placed(const dovrik_pdf_geometry_t& page, const dovrik_image_t& image) {
  // The smaller ratio keeps the shape and lets both sides fit. On a 612 x 792 page with a margin
  // of 50, a picture of 1024 x 512 gets min(0.5, 1.35) and becomes 512 x 256 at (50, 268).
  const double scale = std::min((page.width - 2 * page.margin) / image.width,
                                (page.height - 2 * page.margin) / image.height);
  const double width = image.width * scale, height = image.height * scale;
  return "q\n" +
         dovrik_pdf_numbers_text(
             {width, 0, 0, height, (page.width - width) / 2, (page.height - height) / 2}) +
         "cm\n/Im1 Do\nQ\n";
}

int add_picture(dovrik_pdf_writer_t* w, std::string_view file, dovrik_image_decoder_t* decode) {
  if (const int rc = dovrik_pdf_writer_check_page(w)) return rc;
  if (std::min(w->geometry.width, w->geometry.height) <= 2 * w->geometry.margin)
    return dovrik_pdf_fail(-EINVAL, "the margins leave no room for a picture");
  const dovrik_arena_scope_t arena;
  dovrik_image_input_t in = {file};
  dovrik_image_t image;
  if (const int rc = arena ? decode(&in, arena, &image) : -ENOMEM)
    return dovrik_pdf_fail(rc, "%s", in.reason ? in.reason : dovrik_image_error_text(rc));
  if (image.channels != 1 && image.channels != 3)
    return dovrik_pdf_fail(DOVRIK_ERR_PNG_FORMAT, "pictures with transparency are not supported");

  // JPEG is decoded too, but just for its size and channels and to refuse what the decoder can't
  // read.
  const bool as_is = decode == dovrik_image_jpeg_decode_memory;
  const std::string_view pixels(reinterpret_cast<const char*>(image.pixels), image.size());
  const std::string_view data = as_is ? file : pixels;
  if (data.size() > dovrik_pdf_picture_limit)
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "the picture is larger than 256 MiB");
  std::string entries;
  dovrik_pdf_buf_appendf(
      &entries,
      " /Type /XObject /Subtype /Image /Width %u /Height %u /BitsPerComponent 8 /ColorSpace /%s%s",
      image.width, image.height, image.channels == 1 ? "DeviceGray" : "DeviceRGB",
      as_is ? " /Filter /DCTDecode" : "");
  // A failure here stays in the writer, and dovrik_pdf_writer_add_page returns it.
  const uint32_t object = dovrik_pdf_writer_new_object(w);
  dovrik_pdf_writer_write_stream(w, object, entries, data, !as_is);
  return dovrik_pdf_writer_add_page(w, "/XObject << /Im1 " + dovrik_pdf_ref_text(object) + " >>",
                                    placed(w->geometry, image));
}

}  // namespace

// What starts with neither mark goes to the PNG decoder, whose error then also answers for unknown
// formats.
int dovrik_pdf_writer_add_page_image(dovrik_pdf_writer_t* writer, std::string_view file) {
  return add_picture(writer, file,
                     file.starts_with("BM")    ? dovrik_image_bmp_decode_memory
                     : file.starts_with("GIF") ? dovrik_image_gif_decode_memory
                                               : dovrik_image_png_decode_memory);
}

int dovrik_pdf_writer_add_page_jpeg(dovrik_pdf_writer_t* writer, std::string_view file) {
  return add_picture(writer, file, dovrik_image_jpeg_decode_memory);
}
