/*
 * Checks the MIME functions against tables of cases and reports each case as one TAP test. Buffers
 * come first, then files that the test writes itself under relative names, then the classes and
 * endings of types, and last a path that can't be opened. The plan is announced before the checks
 * and has to agree with their number.
 */
#include "text/mime.h"

#include <cstdio>
#include <cstring>
#include <string_view>

#include "selftest/tap.h"

namespace {

// Two missing strings are the same; a missing one differs from any other, and strcmp() never sees
// it.
bool same(const char* a, const char* b) {
  return a && b ? strcmp(a, b) == 0 : a == b;
}

}  // namespace

int test_mime() {
  using namespace std::string_view_literals;
  // The sv literals keep the NUL bytes. "ftyp" is a literal of its own because its "f" would be
  // read as another hex digit of "\x20".
  static constexpr struct {
    std::string_view bytes;
    const char* mime;
  } contents[] = {
      {"\x89PNG\r\n\x1a\n\0\0\0\0"sv, "image/png"},
      {"\x89PNG"sv, nullptr},
      {"\xff\xd8\xff\xe0\0\x01\0\0"sv, "image/jpeg"},
      {"RIFF\x24\0\0\0WEBP"sv, "image/webp"},
      {"RIFF\x24\0\0\0WAVE"sv, "audio/wav"},
      {"RIFF\x24\0\0\0AVI "sv, nullptr},
      {"%PDF-1.4\n\n"sv, "application/pdf"},
      {"\0\0\0\x20"
       "ftypisom"sv,
       "video/mp4"},
      {"\0\0\0\x20"
       "ftypM4A "sv,
       nullptr},
      {"BM\x36\x10\0\0\0\0\0\0\x36\0"sv, "image/bmp"},
      {"BMW is a car"sv, nullptr},
      {""sv, nullptr},
  };
  // In "notes.md" the first two bytes fit a bitmap but the zeros from 6 on are missing, so the
  // name decides.
  static constexpr struct {
    const char* name;
    std::string_view bytes;
    const char* mime;
  } files[] = {
      {"report.txt", "%PDF-1.4", "application/pdf"},  // content wins
      {"empty.JPG", "", "image/jpeg"},
      {"song.m4a",
       "\0\0\0\x20"
       "ftypM4A "sv,
       "audio/mp4"},
      {"notes.md", "BMW is a car", "text/markdown"},
      {"noext", "text", nullptr},
  };
  static constexpr struct {
    const char* mime;
    int result;
    const char* extension;
  } types[] = {
      {"image/jpeg", DOVRIK_MIME_IMAGE, ".jpg"},
      {"application/pdf", DOVRIK_MIME_DOCUMENT, ".pdf"},
      {"application/vnd.oasis.opendocument.text", DOVRIK_MIME_DOCUMENT, ".odt"},
      {"application/json", DOVRIK_MIME_UNKNOWN, ".json"},
      {"text/x-unknown", DOVRIK_MIME_TEXT, nullptr},
      {nullptr, DOVRIK_MIME_UNKNOWN, nullptr},
  };
  // The 1 is for the check behind the tables.
  dovrik_test_plan(static_cast<int>(std::size(contents) + std::size(files) + std::size(types) + 1));
  for (const auto& c : contents)
    dovrik_test_ok(same(dovrik_mime_detect_buf(reinterpret_cast<const uint8_t*>(c.bytes.data()),
                                               c.bytes.size()),
                        c.mime),
                   c.mime ? c.mime : "unknown bytes");
  for (const auto& f : files)
    dovrik_test_ok(
        dovrik_test_write_file(f.name, f.bytes) && same(dovrik_mime_detect_path(f.name), f.mime),
        f.name);
  for (const auto& t : types)
    dovrik_test_ok(dovrik_mime_classify(t.mime) == t.result &&
                       same(dovrik_mime_extension(t.mime), t.extension),
                   t.mime ? t.mime : "no type");
  dovrik_test_ok(
      same(dovrik_mime_detect_path("missing/slides.pptx"), dovrik_mime_from_extension("x.PPTX")) &&
          !dovrik_mime_from_extension("a.png/file") && !dovrik_mime_detect_path(""),
      "a missing file is known by its name");
  return dovrik_test_done();
}
