/*
 * Checks encoding and decoding against known texts, against each other, in pieces and through a
 * file, along with the codes for failures.
 */
#include "base/base64.h"

#include <cstdint>
#include <cstdio>
#include <cstring>
#include <string>

#include "selftest/tap.h"

namespace {

// Tells the outcomes apart as text: "bad" for malformed input, "none" when there is no result for
// another reason.
std::string decoded(dovrik_arena_t* arena, std::string_view text) {
  size_t length;
  void* bytes = dovrik_base64_decode(arena, text, &length);
  return bytes                ? std::string(static_cast<char*>(bytes), length)
         : length == SIZE_MAX ? "bad"
                              : "none";
}

std::string streamed(dovrik_arena_t* arena, const std::string& data, size_t piece) {
  dovrik_base64_stream_t stream;
  dovrik_base64_stream_init(&stream, false);
  // The results of the updates can be passed over, because a failure sticks and final reports it.
  for (size_t i = 0; i < data.size(); i += piece)
    dovrik_base64_stream_update(&stream, data.data() + i, std::min(piece, data.size() - i));
  char* text;
  return dovrik_base64_stream_final(&stream, arena, &text) == 0 ? text : "failed";
}

}  // namespace

int test_base64() {
  dovrik_arena_scope_t arena;
  dovrik_test_plan(6);

  // Lengths 0 to 6 meet each remainder of a division by three at least twice.
  static constexpr const char* known[][2] = {{"", ""},
                                             {"f", "Zg=="},
                                             {"fo", "Zm8="},
                                             {"foo", "Zm9v"},
                                             {"foob", "Zm9vYg=="},
                                             {"fooba", "Zm9vYmE="},
                                             {"foobar", "Zm9vYmFy"}};
  bool good = true;
  for (const auto& [plain, text] : known)
    good = good && strcmp(dovrik_base64_encode(arena, plain, strlen(plain), false), text) == 0 &&
           decoded(arena, text) == plain;
  dovrik_test_ok(good, "known texts, both ways");

  // "-_+/" mixes the alphabets as 62, 63, 62, 63, which is FB FF BF. "Zm9vY" ends with a lone
  // letter, too little for a byte. The byte C3 is negative where char is signed, so it also tests
  // the table index.
  static constexpr const char* lenient[][2] = {
      {"Zm9v\r\nYmFy", "foobar"}, {"Zg", "f"},      {"Zm8", "fo"},    {"Zg==ignored!", "f"},
      {"-_+/", "\xFB\xFF\xBF"},   {"Zm9vY", "bad"}, {"Zm 9v", "bad"}, {"Zm9\xC3", "bad"}};
  for (const auto& [text, plain] : lenient)
    if (decoded(arena, text) != plain) good = false;
  dovrik_test_ok(good, "line breaks, missing padding, both alphabets; nothing else");

  std::string data;
  // 7 is odd, so i * 7 runs through all 256 byte values before it repeats.
  for (int i = 0; i < 10000; i++) data += static_cast<char>(i * 7);
  const std::string text = dovrik_base64_encode(arena, data.data(), data.size(), false);
  const std::string safe = dovrik_base64_encode(arena, data.data(), data.size(), true);
  dovrik_test_ok(decoded(arena, text) == data && decoded(arena, safe) == data &&
                     safe.find_first_of("+/") == std::string::npos,
                 "all byte values survive in both alphabets");
  // Pieces of 1 live on the pending bytes, 7 leaves a changing rest, and 9999 is all whole groups
  // with one byte to follow.
  dovrik_test_ok(streamed(arena, data, 1) == text && streamed(arena, data, 7) == text &&
                     streamed(arena, data, 9999) == text && streamed(arena, "", 1).empty(),
                 "pieces of any size make the same text");

  char path[4096];
  dovrik_test_tmp_path(path, sizeof path, "base64");
  size_t written = 0;
  const int code = dovrik_base64_decode_to_file(text, path, &written);
  // One byte more than expected, so that a file that is too long is noticed; if it cannot be
  // opened, the size differs as well.
  std::string read(data.size() + 1, '\0');
  if (FILE* file = fopen(path, "r")) {
    read.resize(fread(read.data(), 1, read.size(), file));
    fclose(file);
  }
  dovrik_test_ok(code == 0 && written == data.size() && read == data, "decoding into a file");
  const int bad = dovrik_base64_decode_to_file("Zm9v!!!", path, &written);
  dovrik_test_rm_rf(path);
  // The codes are EINVAL for the text, ENOENT for the missing folder and ENOSPC from /dev/full,
  // which refuses every write.
  dovrik_test_ok(bad == -22 && written == SIZE_MAX &&
                     dovrik_base64_decode_to_file("Zg", "/none/there", nullptr) == -2 &&
                     dovrik_base64_decode_to_file(text.data(), "/dev/full", nullptr) == -28,
                 "failures are told");
  return dovrik_test_done();
}
