/*
 * Holds what the picture formats share: tables of formats, colour spaces and error texts, the
 * detection of a format, and reading and writing whole files. Codes of formats and colour spaces
 * are positions in their tables, so lookups by code and by name use the same two helpers. A
 * decoder gets a file's bytes from memory and an encoder fills a buffer, and the functions at the
 * end join them to paths. Functions that can fail return 0 or a negative code, which
 * dovrik_image_error_text puts into words.
 */
#include "image/image_common.h"

#include <fcntl.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "compress/compress.h"
#include "platform/output_file.h"
#include "platform/shim.h"

namespace {

// An "<svg" that starts later than this is not found, even when the caller passes more data.
constexpr size_t probe_size = 256;

// A row's position is its format code, so rows must keep the order of dovrik_image_format_t.
struct format_row_t {
  const char* name;
  // Bit 0 stays clear. 0b11010 for BMP means 1, 3 or 4 channels.
  unsigned encodes;  // bit n: n channels
  // Not always the highest bit of encodes: GIF also accepts 4 channels but has 3 here.
  int max_channels;
  // What dovrik_image_write_file returns in place of the detailed cause.
  int write_error;
  // If set, a failure to open the file keeps its own code instead of write_error.
  bool open_error_is_errno;
};
constexpr format_row_t formats[] = {
    {"unknown", 0, 0, -EIO, true},
    {"png", 0b11110, 4, DOVRIK_ERR_PNG_WRITE, false},
    {"jpeg", 0b01010, 3, DOVRIK_ERR_JPEG_WRITE, true},
    {"bmp", 0b11010, 4, DOVRIK_ERR_BMP_WRITE, true},
    {"gif", 0b11000, 3, DOVRIK_ERR_GIF_WRITE, true},
    {"webp", 0b11110, 4, -EIO, false},
    {"svg", 0, 0, -EIO, true},
};

struct space_row_t {
  const char* name;
  int channels;
};
// Codes 1 to 4 must stay equal to their channel counts, as dovrik_image_cs_from_channels returns
// the count as the code.
constexpr space_row_t spaces[] = {
    {"unknown", 0}, {"gray", 1}, {"gray_alpha", 2}, {"rgb", 3}, {"rgba", 4},    {"cmyk", 4},
    {"ycbcr", 3},   {"hsv", 3},  {"hsl", 3},        {"lab", 3}, {"indexed", 1},
};

template <class T, size_t n>
const T& row_of(const T (&table)[n], int code) {
  // The cast makes a negative code huge, so one comparison sends everything out of range to row 0,
  // "unknown".
  return table[static_cast<size_t>(code) < n ? code : 0];
}

template <class T, size_t n>
int code_of(const T (&table)[n], const char* name) {
  // Case is ignored. A null name ends the loop at once and gives 0, like a name that isn't found.
  for (size_t code = 0; name && code < n; code++)
    if (strcasecmp(name, table[code].name) == 0) return static_cast<int>(code);
  return 0;
}

// Searched before the system's texts. -ESPIPE is listed because dovrik_image_read_file returns it
// for pipes and devices, where the system's words about seeking would mislead.
constexpr struct {
  int code;
  const char* text;
} error_texts[] = {
    {DOVRIK_ERR_PNG_SIGNATURE, "not a PNG file"},
    {DOVRIK_ERR_PNG_HEADER, "the PNG header is damaged"},
    {DOVRIK_ERR_PNG_FORMAT, "this kind of PNG is not supported"},
    {DOVRIK_ERR_PNG_CRC, "a PNG checksum is wrong"},
    {DOVRIK_ERR_PNG_DATA, "the PNG data is damaged or cut short"},
    {DOVRIK_ERR_PNG_WRITE, "the PNG file could not be written"},
    {DOVRIK_ERR_JPEG_SIGNATURE, "not a JPEG file"},
    {DOVRIK_ERR_JPEG_MARKER, "the JPEG headers are damaged or cut short"},
    {DOVRIK_ERR_JPEG_TABLE, "a JPEG table is damaged or missing"},
    {DOVRIK_ERR_JPEG_DATA, "the JPEG data is damaged or cut short"},
    {DOVRIK_ERR_JPEG_WRITE, "the JPEG file could not be written"},
    {DOVRIK_ERR_JPEG_PROGRESSIVE, "progressive JPEG is not supported"},
    {DOVRIK_ERR_BMP_SIGNATURE, "not a BMP file"},
    {DOVRIK_ERR_BMP_FORMAT, "the BMP header is damaged"},
    {DOVRIK_ERR_BMP_TRUNCATED, "the BMP data is cut short"},
    {DOVRIK_ERR_BMP_WRITE, "the BMP file could not be written"},
    {DOVRIK_ERR_BMP_RLE, "the BMP run-length data is damaged"},
    {DOVRIK_ERR_GIF_SIGNATURE, "not a GIF file"},
    {DOVRIK_ERR_GIF_FORMAT, "the GIF headers are damaged or cut short"},
    {DOVRIK_ERR_GIF_WRITE, "the GIF file could not be written"},
    {DOVRIK_ERR_GIF_LZW, "the GIF data is damaged or cut short"},
    {DOVRIK_ERR_SVG_FORMAT, "not an SVG document"},
    {DOVRIK_ERR_SVG_PARSE, "the SVG document's XML can't be read"},
    {DOVRIK_ERR_WEBP_SIGNATURE, "not a WebP file"},
    {DOVRIK_ERR_WEBP_FORMAT, "the WebP headers are damaged or cut short"},
    {DOVRIK_ERR_WEBP_LOSSY, "lossy WebP is not supported"},
    {DOVRIK_ERR_WEBP_DATA, "the WebP data is damaged or cut short"},
    {DOVRIK_ERR_IMAGE_NO_DECODER, "reading SVG as a picture is not supported"},
    {DOVRIK_ERR_IMAGE_CHANNELS, "the output format can't hold this number of channels"},
    {DOVRIK_ERR_IMAGE_RESIZE, "unknown resize method"},
    {DOVRIK_ERR_IMAGE_FORMAT, "not a PNG, JPEG, BMP, GIF or WebP file"},
    {DOVRIK_ERR_IMAGE_NO_ENCODER, "only PNG, JPEG, BMP, GIF and WebP can be written"},
    {DOVRIK_ERR_IMAGE_NOMEM, "out of memory"},
    {DOVRIK_ERR_IMAGE_PALETTE, "a palette has 2 to 256 colors"},
    {DOVRIK_ERR_IMAGE_FILTER, "the filter's parameter is out of range"},
    {-ESPIPE, "not a regular file"},
};

}  // namespace

const char* dovrik_image_error_text(int code) {
  for (const auto& row : error_texts)
    if (row.code == code) return row.text;
  // Codes outside the table are taken as negated errno values; glibc returns null for a number it
  // doesn't know.
  const char* text = strerrordesc_np(-code);
  return text ? text : "unknown error";
}

// Borrows the pixels, which must outlive the view. The cast is there because the struct has one
// pointer for reading and writing; don't write through a view of constant data.
dovrik_image_t dovrik_image_view(uint32_t width, uint32_t height, int channels,
                                 const uint8_t* pixels) {
  const int32_t colorspace = dovrik_image_cs_from_channels(channels);
  return {width, height, channels, colorspace, 8, const_cast<uint8_t*>(pixels), nullptr, 0};
}

static bool has_sound_size(const dovrik_image_t& image) {
  // A pixel count above 0 rules out a zero width or height.
  return image.channels >= 1 && image.channels <= 4 && image.pixel_count() > 0 &&
         image.pixel_count() <= dovrik_image_max_pixels;
}

bool dovrik_image_is_sound(const dovrik_image_t* image) {
  return image && image->pixels && has_sound_size(*image);
}

int dovrik_image_create(uint32_t width, uint32_t height, int channels, dovrik_arena_t* arena,
                        dovrik_image_t* out) {
  // The view without pixels only serves to check and compute the size. The result is stored last,
  // so a failure leaves out untouched.
  dovrik_image_t image = dovrik_image_view(width, height, channels, nullptr);
  if (!arena || !out || !has_sound_size(image)) return -EINVAL;
  image.pixels = static_cast<uint8_t*>(dovrik_arena_push(arena, image.size()));
  if (!image.pixels) return DOVRIK_ERR_IMAGE_NOMEM;
  *out = image;
  return 0;
}

dovrik_image_format_t dovrik_image_probe(const void* data, size_t len) {
  if (!data) return DOVRIK_IMAGE_FORMAT_UNKNOWN;
  // The view is cut to the probe size, while the length tests below use the full len.
  const std::string_view head(static_cast<const char*>(data), std::min(len, probe_size));
  if (head.starts_with("\x89PNG\r\n\x1a\n")) return DOVRIK_IMAGE_FORMAT_PNG;
  if (head.starts_with("\xff\xd8")) return DOVRIK_IMAGE_FORMAT_JPEG;
  // A GIF signature has 6 bytes, so anything shorter is refused although only 3 are compared.
  if (len >= 6 && head.starts_with("GIF")) return DOVRIK_IMAGE_FORMAT_GIF;
  // RIFF also holds sound and video, so the type at offset 8 decides.
  if (len >= 12 && head.starts_with("RIFF") && head.substr(8, 4) == "WEBP")
    return DOVRIK_IMAGE_FORMAT_WEBP;
  if (head.starts_with("BM")) return DOVRIK_IMAGE_FORMAT_BMP;
  // Searched for anywhere in the head, since an XML declaration or comments may come first. It is
  // tried last so that the fixed signatures win.
  return head.find("<svg") != head.npos ? DOVRIK_IMAGE_FORMAT_SVG : DOVRIK_IMAGE_FORMAT_UNKNOWN;
}

dovrik_image_format_t dovrik_image_probe_file(const char* path) {
  const dovrik_arena_scope_t scratch;
  std::string_view head;
  // A file that can't be read counts as unknown, and the cause is lost.
  if (dovrik_image_read_file(path, scratch, &head, probe_size)) return DOVRIK_IMAGE_FORMAT_UNKNOWN;
  return dovrik_image_probe(head.data(), head.size());
}

const char* dovrik_image_format_name(int format) {
  return row_of(formats, format).name;
}

dovrik_image_format_t dovrik_image_format_from_name(const char* name) {
  // The table knows only "jpeg", so the short form needs its own test.
  if (name && strcasecmp(name, "jpg") == 0) return DOVRIK_IMAGE_FORMAT_JPEG;
  return static_cast<dovrik_image_format_t>(code_of(formats, name));
}

dovrik_image_format_t dovrik_image_format_from_ext(const char* path) {
  // Takes the last dot of the whole path: "a.b/c" yields "b/c", which matches nothing and becomes
  // unknown.
  const char* dot = path ? strrchr(path, '.') : nullptr;
  return dovrik_image_format_from_name(dot ? dot + 1 : nullptr);
}

bool dovrik_image_can_decode(int format) {
  // Relies on the codes from PNG to WebP being consecutive, with unknown before them and SVG
  // after.
  return format >= DOVRIK_IMAGE_FORMAT_PNG && format <= DOVRIK_IMAGE_FORMAT_WEBP;
}

bool dovrik_image_can_encode(int format, int channels) {
  // The range is tested first because shifting by a negative or too large count is undefined.
  return channels >= 1 && channels <= 4 && (row_of(formats, format).encodes >> channels & 1);
}

int dovrik_image_max_channels(int format) {
  return row_of(formats, format).max_channels;
}

dovrik_image_colorspace_t dovrik_image_cs_from_channels(int channels) {
  return static_cast<dovrik_image_colorspace_t>(channels >= 1 && channels <= 4 ? channels : 0);
}

dovrik_image_colorspace_t dovrik_image_cs_from_name(const char* name) {
  return static_cast<dovrik_image_colorspace_t>(code_of(spaces, name));
}

int dovrik_image_cs_channels(int colorspace) {
  return row_of(spaces, colorspace).channels;
}

bool dovrik_image_cs_has_alpha(int colorspace) {
  // Compares codes and not channel counts, since CMYK has 4 channels too but no alpha.
  return colorspace == DOVRIK_IMAGE_CS_GRAY_ALPHA || colorspace == DOVRIK_IMAGE_CS_RGBA;
}

const char* dovrik_image_cs_name(int colorspace) {
  return row_of(spaces, colorspace).name;
}

int dovrik_image_read_file(const char* path, dovrik_arena_t* arena, std::string_view* out,
                           size_t max) {
  if (!path || !arena || !out) return -EINVAL;
  // O_NONBLOCK keeps the open from waiting for a writer when the path is a pipe, and O_NOCTTY
  // keeps a terminal from becoming the controlling one. Both kinds are turned away below.
  const dovrik_fd_t file(open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
  struct stat state;
  if (!file || fstat(file.get(), &state) != 0) return -errno;
  if (!S_ISREG(state.st_mode)) return S_ISDIR(state.st_mode) ? -EISDIR : -ESPIPE;
  // Reads at most max bytes: a file of 1000 with a max of 256 gives 256, in a block of 257.
  const size_t size = std::min<uint64_t>(state.st_size, max);
  char* bytes = static_cast<char*>(dovrik_arena_push(arena, size + 1));
  if (!bytes) return -ENOMEM;
  // read may return less than asked, so it is repeated until size is reached. An end before that
  // means the file shrank, which is reported as -EIO.
  for (size_t done = 0; done < size;) {
    const ssize_t got = read(file.get(), bytes + done, size - done);
    if (got <= 0) return got < 0 ? -errno : -EIO;
    done += got;
  }
  // The zero after the data isn't counted in the view's length.
  bytes[size] = 0;
  *out = {bytes, size};
  return 0;
}

int dovrik_image_write_file(const char* path, std::string_view bytes, int format,
                            const char** reason) {
  const dovrik_arena_scope_t scratch;
  dovrik_output_file_t file;
  int rc = file.open(path);
  // Remembered because rc is reused, and the code returned depends on whether the open or a later
  // step failed.
  const bool opened = rc == 0;
  dovrik_source_t all = dovrik_source_from_memory(bytes.data(), bytes.size());
  if (rc == 0) rc = dovrik_source_pump(&all, dovrik_sink_to_fd(scratch, file.fd()));
  // Commits only after all bytes were written.
  if (rc == 0) rc = file.commit();
  if (rc == 0) return 0;
  // The text describes the real cause, even where the returned code is only the format's general
  // one.
  if (reason) *reason = dovrik_image_error_text(rc);
  const format_row_t& row = row_of(formats, format);
  // A BMP path that can't be opened returns the open's own code, but a PNG one returns
  // DOVRIK_ERR_PNG_WRITE. Once the file is open, both return their write error.
  return !opened && row.open_error_is_errno ? rc : row.write_error;
}

int dovrik_image_decode_file_with(dovrik_image_decoder_t* decode, const char* path,
                                  dovrik_arena_t* arena, uint32_t* width, uint32_t* height,
                                  uint32_t* channels, uint8_t** pixels) {
  if (!path || !arena || !width || !height || !channels || !pixels) return -EINVAL;
  // The file's bytes are needed only while decoding and go to scratch; the pixels go to the
  // caller's arena and outlive this call.
  const dovrik_arena_scope_t scratch;
  if (!scratch) return -ENOMEM;
  dovrik_image_input_t in;
  dovrik_image_t image;
  if (const int rc = dovrik_image_read_file(path, scratch, &in.bytes)) return rc;
  // On failure the code is passed on and none of the four outputs is set.
  if (const int rc = decode(&in, arena, &image)) return rc;
  *width = image.width;
  *height = image.height;
  *channels = image.channels;
  *pixels = image.pixels;
  return 0;
}

int dovrik_image_encode_file_with(dovrik_image_encoder_t* encode, int format, const char* path,
                                  const dovrik_image_t& image, int quality) {
  if (!path) return -EINVAL;
  dovrik_buffer_t file;
  // Encodes fully in memory first, so a picture that can't be encoded never touches the path.
  if (const int rc = encode(image, quality, &file)) return rc;
  return dovrik_image_write_file(path, file.view(), format, nullptr);
}
