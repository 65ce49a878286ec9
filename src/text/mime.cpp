/*
 * Names the MIME type of a buffer or a file, and sorts types into classes. Everything rests on
 * constant tables that are searched from the top, so the first fitting entry decides. A path is
 * judged by its first bytes; only when these can't be read or say nothing does the ending of the
 * name count. The strings returned point into the tables, so nobody has to free them.
 */
#include "text/mime.h"

#include <fcntl.h>
#include <strings.h>
#include <unistd.h>

#include <cstring>
#include <string_view>

#include "platform/linkless.h"
#include "platform/shim.h"

namespace {

// The table serves both ways. For a type with several endings the first listed is the one that
// dovrik_mime_extension() gives, so ".jpg" has to stay above ".jpeg".
constexpr struct {
  const char* extension;
  const char* mime;
} extensions[] = {
    {".png", "image/png"},
    {".jpg", "image/jpeg"},
    {".jpeg", "image/jpeg"},
    {".gif", "image/gif"},
    {".webp", "image/webp"},
    {".bmp", "image/bmp"},
    {".svg", "image/svg+xml"},
    {".tiff", "image/tiff"},
    {".tif", "image/tiff"},
    {".pdf", "application/pdf"},
    {".docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"},
    {".xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"},
    {".pptx", "application/vnd.openxmlformats-officedocument.presentationml.presentation"},
    {".odt", "application/vnd.oasis.opendocument.text"},
    {".ods", "application/vnd.oasis.opendocument.spreadsheet"},
    {".odp", "application/vnd.oasis.opendocument.presentation"},
    {".rtf", "application/rtf"},
    {".wav", "audio/wav"},
    {".wave", "audio/wav"},
    {".mp3", "audio/mpeg"},
    {".flac", "audio/flac"},
    {".ogg", "audio/ogg"},
    {".oga", "audio/ogg"},
    {".opus", "audio/ogg"},
    {".m4a", "audio/mp4"},
    {".aac", "audio/aac"},
    {".weba", "audio/webm"},
    {".mp4", "video/mp4"},
    {".m4v", "video/mp4"},
    {".webm", "video/webm"},
    {".mkv", "video/x-matroska"},
    {".avi", "video/x-msvideo"},
    {".mov", "video/quicktime"},
    {".txt", "text/plain"},
    {".csv", "text/csv"},
    {".md", "text/markdown"},
    {".html", "text/html"},
    {".htm", "text/html"},
    {".json", "application/json"},
    {".xml", "application/xml"},
};

using namespace std::string_view_literals;

// An empty second part at 0 fits any buffer. The furthest byte looked at is the 12th, for "WEBP"
// from 8 on; a signature that reaches further needs a larger DOVRIK_MIME_SNIFF_BYTES.
constexpr struct {
  size_t offset;
  std::string_view signature;
  size_t offset2;  // a second part, for containers that say further on what they hold
  std::string_view signature2;
  const char* mime;
} signatures[] = {
    {0, "\x89PNG\r\n\x1a\n"sv, 0, {}, "image/png"},
    {0, "\xff\xd8\xff"sv, 0, {}, "image/jpeg"},
    {0, "GIF8"sv, 0, {}, "image/gif"},
    {0, "RIFF"sv, 8, "WEBP"sv, "image/webp"},
    {0, "RIFF"sv, 8, "WAVE"sv, "audio/wav"},
    {0, "BM"sv, 6, "\0\0\0\0"sv, "image/bmp"},  // the reserved field tells it from text
    {0, "%PDF-"sv, 0, {}, "application/pdf"},
    {0, "fLaC"sv, 0, {}, "audio/flac"},
    {0, "OggS"sv, 0, {}, "audio/ogg"},
    {0, "ID3"sv, 0, {}, "audio/mpeg"},
    {0, "\xff\xfb"sv, 0, {}, "audio/mpeg"},
    {0, "\x1a\x45\xdf\xa3"sv, 0, {}, "video/webm"},
    {4, "ftyp"sv, 0, {}, "video/mp4"},
};

// Brands of the MP4 container that are no films: sound and still pictures.
constexpr std::string_view other_brands[] = {
    "M4A "sv, "M4B "sv, "M4P "sv, "F4A "sv, "F4B "sv, "heic"sv, "heix"sv, "heim"sv, "heis"sv,
    "hevc"sv, "hevx"sv, "mif1"sv, "msf1"sv, "avif"sv, "avis"sv, "crx "sv, "jxl "sv};

// The size is checked first because substr() throws for an offset behind the end.
bool has_at(std::string_view bytes, size_t offset, std::string_view part) {
  return bytes.size() >= offset && bytes.substr(offset).starts_with(part);
}

}  // namespace

const char* dovrik_mime_detect_buf(const uint8_t* bytes, size_t len) {
  if (!bytes) return nullptr;
  const std::string_view buf(reinterpret_cast<const char*>(bytes), len);
  // These must be ruled out before the table, whose "ftyp" entry would call them all video/mp4.
  if (has_at(buf, 4, "ftyp"))
    for (const std::string_view brand : other_brands)
      if (has_at(buf, 8, brand)) return nullptr;  // the name tells more
  for (const auto& s : signatures)
    if (has_at(buf, s.offset, s.signature) && has_at(buf, s.offset2, s.signature2)) return s.mime;
  return nullptr;
}

const char* dovrik_mime_from_extension(const char* path) {
  // The last dot may belong to a directory: "a.png/file" gives ".png/file", which is no known
  // ending.
  const char* dot = path ? strrchr(path, '.') : nullptr;
  if (!dot) return nullptr;
  for (const auto& e : extensions)
    if (strcasecmp(dot, e.extension) == 0) return e.mime;
  return nullptr;
}

const char* dovrik_mime_detect_path(const char* path) {
  if (!path || !*path) return nullptr;
  // Opening a pipe must not wait for its writer.
  const dovrik_fd_t fd(dovrik_linkless_open(path, O_RDONLY | O_NONBLOCK | O_NOCTTY));
  uint8_t bytes[DOVRIK_MIME_SNIFF_BYTES];
  // A failed open, a failed read and an empty file all end up at 0 or below, and so with the name.
  // Fewer bytes than asked for are judged as they are.
  const ssize_t n = fd.get() >= 0 ? read(fd.get(), bytes, sizeof bytes) : -1;
  const char* mime = n > 0 ? dovrik_mime_detect_buf(bytes, static_cast<size_t>(n)) : nullptr;
  return mime ? mime : dovrik_mime_from_extension(path);
}

// Entries with `whole` must equal the type, the others only begin it: "text/x-unknown" is text,
// while "application/pdfx" is unknown. NULL counts as an empty type, which fits no entry.
int dovrik_mime_classify(const char* mime) {
  static constexpr struct {
    std::string_view prefix;
    bool whole;
    int result;
  } classes[] = {
      {"image/", false, DOVRIK_MIME_IMAGE},
      {"audio/", false, DOVRIK_MIME_AUDIO},
      {"video/", false, DOVRIK_MIME_VIDEO},
      {"text/", false, DOVRIK_MIME_TEXT},
      {"application/pdf", true, DOVRIK_MIME_DOCUMENT},
      {"application/rtf", true, DOVRIK_MIME_DOCUMENT},
      {"application/vnd.openxmlformats-officedocument.", false, DOVRIK_MIME_DOCUMENT},
      {"application/vnd.oasis.opendocument.", false, DOVRIK_MIME_DOCUMENT},
  };
  const std::string_view type = mime ? mime : "";
  for (const auto& c : classes)
    if (c.whole ? type == c.prefix : type.starts_with(c.prefix)) return c.result;
  return DOVRIK_MIME_UNKNOWN;
}

// Compares exactly, so "IMAGE/PNG" finds nothing, unlike the endings of names, which fit in any
// case.
const char* dovrik_mime_extension(const char* mime) {
  for (const auto& e : extensions)
    if (mime && strcmp(mime, e.mime) == 0) return e.extension;
  return nullptr;
}
