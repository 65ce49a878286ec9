/*
 * Turns one picture of a PDF into the bytes of a PNG or JPEG file. An extraction checks size and
 * depth in the dictionary, reads the colour space and undoes the filters; then it hands on the
 * JPEG data as it is or makes pixels for the PNG encoder. Reading the colour space sets
 * `components` and `palette`, on which the decoding steps rely, so it has to come first. The info
 * call looks at dictionary values alone.
 */
#include "pdf/pictures/pdf_image.h"

#include <algorithm>
#include <cerrno>

#include "image/image_jpeg.h"
#include "image/image_png.h"
#include "pdf/file/pdf_object.h"
#include "pdf/file/pdf_stream.h"

namespace {

using ref_t = dovrik_pdf_image_ref_t;
using value_t = dovrik_pdf_value_t;

// The end of the list takes a turn of the loop too, so at most seven filters can be undone before
// the end or a JPEG.
constexpr size_t filter_limit = 8;

int refuse(const std::string& what) {
  return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "%s is not supported", what.c_str());
}

// Works in place: pixel i is read at 4 * i and written at 3 * i, so no unread byte is overwritten.
// The inks 255, 0, 0, 0 have light 255 and give 0, 255, 255; adding 127 rounds the division to the
// nearest.
void cmyk_to_rgb(std::string* data) {
  const size_t count = data->size() / 4;
  auto* bytes = reinterpret_cast<uint8_t*>(data->data());
  for (size_t i = 0; i < count; i++) {
    const unsigned light = 255 - bytes[4 * i + 3];
    for (size_t c = 0; c < 3; c++)
      bytes[3 * i + c] = ((255 - bytes[4 * i + c]) * light + 127) / 255;
  }
  data->resize(3 * count);
}

// Keeps a reference to `ref`, which must outlive it. `components` is 0 until read_colour_space()
// succeeds, and decode_samples() divides by it.
struct picture_t {
  dovrik_pdf_doc_t* doc;
  const ref_t& ref;
  int components = 0;        // of a pixel, or of an entry of the palette
  std::string palette = {};  // empty without one

  // Inside a content stream keys may be short.
  value_t get(std::string_view key, std::string_view brief) const {
    const value_t value = dovrik_pdf_dict_get(doc, ref.dict(), key);
    return value.is_null() && ref.kind == ref_t::in_content
               ? dovrik_pdf_dict_get(doc, ref.dict(), brief)
               : value;
  }

  // Returns whole literals, so .data() of the result ends in a zero byte, which the info needs for
  // its C string.
  std::string_view family(const value_t& space) const {
    static constexpr struct {
      std::string_view name, brief, family;
    } families[] = {{"DeviceGray", "G", "gray"},
                    {"DeviceRGB", "RGB", "rgb"},
                    {"DeviceCMYK", "CMYK", "cmyk"},
                    {"Indexed", "I", "indexed"},
                    {"ICCBased", "ICCBased", "icc"}};
    const value_t name = element(space, 0);
    for (const auto& row : families)
      if (name.is_name(row.name) || name.is_name(row.brief)) return row.family;
    return "";
  }

  // One value stands for an array of one.
  value_t element(const value_t& list, size_t index) const {
    return list.is_array() ? dovrik_pdf_array_get(doc, list, index) : index ? value_t{} : list;
  }

  int read_components(const value_t& space) {
    if (space.error) return space.error;
    const std::string_view kind = family(space);
    // Of a profile only its number of channels counts: with /N 3 the samples pass as RGB,
    // unconverted. An indexed space gives 0 here, so a palette can't be based on another palette.
    const int64_t count = kind == "icc"    ? dovrik_pdf_dict_get_int(doc, element(space, 1), "N")
                          : kind == "gray" ? 1
                          : kind == "rgb"  ? 3
                          : kind == "cmyk" ? 4
                                           : 0;
    if (count != 1 && count != 3 && count != 4)
      return refuse("the colour space /" + dovrik_pdf_name(element(space, 0)));
    components = static_cast<int>(count);
    return 0;
  }

  int read_colour_space() {
    value_t space = get("ColorSpace", "CS");
    // A name inside the content that is no known space is a key into the /ColorSpace resources.
    // The known names are tried first and so win over a resource of the same name.
    if (ref.kind == ref_t::in_content && space.is_name() && family(space).empty())
      space = dovrik_pdf_dict_get(doc, dovrik_pdf_dict_get(doc, ref.resources, "ColorSpace"),
                                  dovrik_pdf_name(space));
    if (family(space) != "indexed") return read_components(space);
    if (const int rc = read_components(element(space, 1))) return rc;
    const value_t table = element(space, 3);
    palette = dovrik_pdf_string(doc, table);
    if (const int rc = table.is_string() ? 0 : dovrik_pdf_get_stream(doc, table, &palette))
      return rc;
    const int64_t last = dovrik_pdf_integer(element(space, 2));
    if (palette.empty() || last < 0 || last > 255) return refuse("a palette of this size");
    // Keeps whole entries only, and no more than /Indexed declares: 7 bytes of RGB with a last
    // index of 1 leave 2 entries, 6 bytes.
    palette.resize(std::min<size_t>(palette.size() / components, last + 1) * components);
    // The conversion comes before the padding: four zero bytes of CMYK would turn white, while
    // zeros added to RGB are black. With 256 entries each sample byte is a valid index.
    if (components == 4) cmyk_to_rgb(&palette);
    components = std::min(components, 3);
    palette.resize(256 * components);  // black beyond its end
    return 0;
  }

  // Undoes the filters, up to JPEG.
  int read_data(std::string* data, bool* is_jpeg) const {
    *data = ref.data;
    if (ref.kind != ref_t::in_content)
      if (const int rc = dovrik_pdf_get_stream_raw(doc, ref.object, data)) return rc;
    const value_t filters = get("Filter", "F"), parms = get("DecodeParms", "DP");
    for (size_t i = 0; i < filter_limit; i++) {
      const value_t filter = element(filters, i);
      *is_jpeg = filter.is_name("DCTDecode") || filter.is_name("DCT");
      // JPEG ends the chain with its data still encoded; the caller decides whether to decode it.
      if (filter.is_null() || filter.error || *is_jpeg) return filter.error;
      const std::string name = filter.is_name("Fl") ? "FlateDecode" : dovrik_pdf_name(filter);
      if (const int rc = dovrik_pdf_unfilter(doc, name, element(parms, i), data)) return rc;
    }
    return refuse("so long a chain of filters");
  }

  // /Decode gives the values that the samples 0 and 255 stand for.
  void apply_decode(uint8_t* samples, size_t count, size_t channels) const {
    double range[8];
    // Without a usable /Decode the samples stay as they are.
    if (!dovrik_pdf_array_numbers(doc, get("Decode", "D"), std::span(range, 2 * channels))) return;
    // With a palette the range is in indices already, else it runs from 0 to 1. [1 0] gives low
    // 255 and step -1, so sample 1 becomes 254.
    const double scale = palette.empty() ? 255 : 1;
    for (size_t c = 0; c < channels; c++) {
      const double low = range[2 * c] * scale, step = (range[2 * c + 1] * scale - low) / 255;
      uint8_t table[256];
      for (int i = 0; i < 256; i++) table[i] = std::min(255.0, std::max(0.0, low + i * step + 0.5));
      for (size_t i = c; i < count; i += channels) samples[i] = table[samples[i]];
    }
  }

  // The size comes from the JPEG itself, not from /Width and /Height.
  int decode_jpeg(std::string_view data, dovrik_arena_t* arena, dovrik_image_t* image) const {
    if (components == 4) return refuse("decoding a CMYK JPEG");
    dovrik_image_input_t in = {data};
    if (const int rc = dovrik_image_jpeg_decode_memory(&in, arena, image))
      return dovrik_pdf_fail(rc, "%s", in.reason ? in.reason : dovrik_image_error_text(rc));
    apply_decode(image->pixels, image->size(), image->channels);
    return 0;
  }

  // The picture is a view of `data`.
  int decode_samples(size_t width, size_t height, std::string* data, dovrik_image_t* image) const {
    // Dividing the limit avoids a product that could overflow. Neither divisor is 0: the caller
    // has checked the height, and the colour space has set `components`.
    if (width > dovrik_pdf_stream_limit / components / height) return refuse("so large a picture");
    const size_t count = width * height, channels = palette.empty() ? components : 1;
    if (data->size() < count * channels)
      return dovrik_pdf_fail(DOVRIK_ERR_PDF_STREAM, "the picture has less data than pixels");
    // Makes room for the colours of a palette, or drops surplus bytes. This may move the buffer,
    // so the pointer is taken afterwards.
    data->resize(count * components);
    auto* samples = reinterpret_cast<uint8_t*>(data->data());
    apply_decode(samples, count * channels, channels);
    if (components == 4) cmyk_to_rgb(data);
    // Goes from the last pixel to the first, because the indices lie at the front of the same
    // buffer. Of two RGB pixels, the second fills bytes 3 to 5 before the first overwrites both
    // indices.
    for (size_t i = palette.empty() ? 0 : count; i--;)
      std::copy_n(&palette[samples[i] * components], components, samples + i * components);
    *image = dovrik_image_view(width, height, std::min(components, 3), samples);
    return 0;
  }
};

}  // namespace

dovrik_pdf_image_info_t dovrik_pdf_image_info(dovrik_pdf_doc_t* doc, const ref_t& image) {
  const picture_t picture = {doc, image};
  return {
      dovrik_pdf_integer(picture.get("Width", "W")), dovrik_pdf_integer(picture.get("Height", "H")),
      image.kind == ref_t::in_content  ? "inline"
      : image.kind == ref_t::soft_mask ? "smask"
                                       : picture.family(picture.get("ColorSpace", "CS")).data()};
}

int dovrik_pdf_image_extract(dovrik_pdf_doc_t* doc, const ref_t& ref, bool native,
                             dovrik_pdf_image_file_t* out) {
  picture_t picture = {doc, ref};
  const dovrik_pdf_image_info_t info = dovrik_pdf_image_info(doc, ref);
  if (info.width < 1 || info.height < 1) return refuse("a picture without a size");
  if (dovrik_pdf_integer(picture.get("BitsPerComponent", "BPC")) != 8)
    return refuse("a picture that has not 8 bits a component");
  std::string data;
  bool is_jpeg;
  int rc = picture.read_colour_space();
  if (rc || (rc = picture.read_data(&data, &is_jpeg))) return rc;
  if (is_jpeg && !picture.palette.empty()) return refuse("a JPEG with a palette");
  // Filters around the JPEG are undone by now. A CMYK JPEG gets out this way, though decoding it
  // is refused.
  if (is_jpeg && native) {
    *out = {std::move(data), ".jpg"};
    return 0;
  }

  const dovrik_arena_scope_t arena;
  if (!arena) return -ENOMEM;
  dovrik_image_t image;
  rc = is_jpeg ? picture.decode_jpeg(data, arena, &image)
               : picture.decode_samples(info.width, info.height, &data, &image);
  dovrik_buffer_t png;
  if (rc || (rc = dovrik_image_png_encode_memory(image, 0, &png))) return rc;
  *out = {std::string(png.view()), ".png"};
  return 0;
}
