/*
 * Converts between bytes and Base64 text, whole or in pieces. All encoding ends in encode: the
 * one-call function writes straight into the arena, while a stream collects its text in a heap
 * buffer and holds back up to two bytes, so that padding appears only at the end. All decoding
 * goes through decoder_t, which carries an unfinished group from one feed to the next; finish must
 * follow the last feed to write the bytes of a short group. A stream runs from init through
 * updates to final, which releases the buffer.
 */
#include "base/base64.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

constexpr size_t malformed = SIZE_MAX;
constexpr size_t first_capacity = 4096;
constexpr char alphabets[2][65] = {
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/",
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_",
};

// All of them are 64 or more, so a single comparison tells them from six-bit values.
constexpr uint8_t skip = 0x40, stop = 0x41, invalid = 0x42;

// Six-bit value of each byte in either alphabet, or what else to do with it.
constexpr std::array<uint8_t, 256> values = [] {
  std::array<uint8_t, 256> v{};
  v.fill(invalid);
  // The alphabets differ in their last two letters only, so both fit one table: "+" and "-" are
  // 62, "/" and "_" are 63.
  for (const auto& alphabet : alphabets)
    for (uint8_t i = 0; i < 64; i++) v[static_cast<unsigned char>(alphabet[i])] = i;
  v['\r'] = v['\n'] = skip;
  v['='] = stop;
  return v;
}();

size_t encoded_size(size_t n) {
  // Rounds up to whole groups: 4 bytes make 8 characters.
  return (n + 2) / 3 * 4;
}

// Encodes whole groups of three bytes and pads a last one of one or two. Returns the end of the
// text.
char* encode(char* out, const unsigned char* p, size_t n, bool url_safe) {
  const char* const letters = alphabets[url_safe];
  for (; n >= 3; n -= 3, p += 3, out += 4) {
    // "foo" is 0x666F6F, which splits into 25, 38, 61 and 47: "Zm9v".
    const uint32_t group = p[0] << 16 | p[1] << 8 | p[2];
    out[0] = letters[group >> 18];
    out[1] = letters[group >> 12 & 63];
    out[2] = letters[group >> 6 & 63];
    out[3] = letters[group & 63];
  }
  if (n == 0) return out;
  const uint32_t group = p[0] << 16 | (n > 1 ? p[1] << 8 : 0);
  out[0] = letters[group >> 18];
  out[1] = letters[group >> 12 & 63];
  out[2] = n > 1 ? letters[group >> 6 & 63] : '=';
  out[3] = '=';
  return out + 4;
}

// Decodes text that may come in pieces.
class decoder_t {
 public:
  // Writes at most len / 4 * 3 + 3 bytes and moves `out` behind them. False at an invalid byte.
  bool feed(const char* text, size_t len, unsigned char*& out) {
    // stopped_ outlasts the call, so pieces after the one with "=" are ignored too.
    for (size_t i = 0; i < len && !stopped_; i++) {
      while (count_ == 0 && len - i > 4 && whole_group(text + i, out)) i += 4;
      // The fast loop above runs only with more than four characters left, so text[i] still exists
      // here.
      const uint8_t value = values[static_cast<unsigned char>(text[i])];
      if (value < 64) {
        // Never cleared between groups: older bits move up, and put uses only the low 24.
        bits_ = bits_ << 6 | value;
        if (++count_ < 4) continue;
        put(bits_, out);
        count_ = 0;
      } else if (value == invalid) {
        return false;
      } else {
        // A line break comes here as well and changes nothing, even in the middle of a group.
        stopped_ = value == stop;
      }
    }
    return true;
  }

  // Writes the bytes of an unfinished last group. False when it is too short for any.
  bool finish(unsigned char*& out) {
    // One letter holds six bits, too few for a byte.
    if (count_ == 1) return false;
    // Two letters hold 12 bits, so the byte lies 4 bits up; three hold 18, so the first lies 10 up
    // and the second 2.
    if (count_ >= 2) *out++ = static_cast<unsigned char>(bits_ >> (count_ * 6 - 8));
    if (count_ == 3) *out++ = static_cast<unsigned char>(bits_ >> 2);
    return true;
  }

 private:
  static void put(uint32_t bits, unsigned char*& out) {
    *out++ = static_cast<unsigned char>(bits >> 16);
    *out++ = static_cast<unsigned char>(bits >> 8);
    *out++ = static_cast<unsigned char>(bits);
  }

  // The usual case: four letters in a row. False, with nothing done, when there is something else.
  static bool whole_group(const char* text, unsigned char*& out) {
    const auto value = [text](int i) { return values[static_cast<unsigned char>(text[i])]; };
    const uint8_t a = value(0), b = value(1), c = value(2), d = value(3);
    // The marks carry bit 0x40 and the values do not, so one test covers all four.
    if ((a | b | c | d) >= 64) return false;
    put(a << 18 | b << 12 | c << 6 | d, out);
    return true;
  }

  uint32_t bits_ = 0;
  int count_ = 0;  // six-bit values in `bits_`
  bool stopped_ = false;
};

// Decodes into an open file. Returns 0 or a negated errno and counts in `written`.
int decode_to(FILE* file, const char* text, size_t len, size_t& written) {
  decoder_t decoder;
  bool valid = true;
  for (size_t i = 0; valid; i += 4096) {
    // Ample: 4096 characters give at most 3075 bytes.
    unsigned char bytes[4096];
    unsigned char* end = bytes;
    const bool last = len - i <= 4096;
    // Only the last piece may end within a group, so finish waits for it.
    valid = decoder.feed(text + i, last ? len - i : 4096, end) && (!last || decoder.finish(end));
    const size_t n = end - bytes;
    // Bytes decoded before an invalid character are written too; the caller learns of it from the
    // code.
    if (fwrite(bytes, 1, n, file) != n) return -errno;
    written += n;
    if (last) break;
  }
  return valid ? 0 : -EINVAL;
}

bool reserve(dovrik_base64_stream_t* stream, size_t n) {
  if (n <= stream->capacity - stream->length) return true;
  size_t capacity = stream->capacity;
  // The capacity is not zero here: a stream without a buffer is marked failed, and the callers
  // turn it away first.
  while (capacity - stream->length < n) {
    if (capacity > SIZE_MAX / 2) return false;
    capacity *= 2;
  }
  auto* grown = static_cast<char*>(realloc(stream->buffer, capacity));
  // After a failed realloc the old buffer is still valid and stays with the stream until final
  // frees it.
  if (!grown) return false;
  stream->buffer = grown;
  stream->capacity = capacity;
  return true;
}

// Encodes to the end of the stream's text, or marks it failed.
bool append(dovrik_base64_stream_t* stream, const unsigned char* p, size_t n) {
  // The bound keeps encoded_size from overflowing.
  if (n > SIZE_MAX / 4 * 3 - 3 || !reserve(stream, encoded_size(n))) {
    stream->failed = true;
    return false;
  }
  stream->length = encode(stream->buffer + stream->length, p, n, stream->url_safe) - stream->buffer;
  return true;
}

}  // namespace

char* dovrik_base64_encode(dovrik_arena_t* arena, const void* data, size_t len, bool url_safe) {
  if (!arena || len > SIZE_MAX / 4 * 3 - 3) return nullptr;
  if (!data) len = 0;
  auto* text = static_cast<char*>(dovrik_arena_push(arena, encoded_size(len) + 1));
  if (text) *encode(text, static_cast<const unsigned char*>(data), len, url_safe) = '\0';
  return text;
}

void* dovrik_base64_decode(dovrik_arena_t* arena, std::string_view text, size_t* out_len) {
  size_t unused;
  if (!out_len) out_len = &unused;
  *out_len = 0;
  if (!arena) return nullptr;
  // Room for the decoded bytes and the NUL: 7 characters get 7 bytes, of which at most 6 are used.
  auto* bytes = static_cast<unsigned char*>(dovrik_arena_push(arena, text.size() / 4 * 3 + 4));
  if (!bytes) return nullptr;
  decoder_t decoder;
  unsigned char* end = bytes;
  if (!decoder.feed(text.data(), text.size(), end) || !decoder.finish(end)) {
    *out_len = malformed;
    return nullptr;
  }
  *end = '\0';
  *out_len = end - bytes;
  return bytes;
}

int dovrik_base64_decode_to_file(std::string_view text, const char* path, size_t* out_len) {
  size_t unused;
  if (!out_len) out_len = &unused;
  *out_len = 0;
  if (!path) return -EINVAL;
  FILE* file = fopen(path, "wbe");
  if (!file) return -errno;
  size_t written = 0;
  int code = decode_to(file, text.data(), text.size(), written);
  // Closing flushes what is still buffered, so a write error may first show here; an earlier error
  // is kept.
  if (fclose(file) != 0 && code == 0) code = -errno;
  *out_len = code == 0 ? written : malformed;
  return code;
}

int dovrik_base64_stream_init(dovrik_base64_stream_t* stream, bool url_safe) {
  if (!stream) return -EINVAL;
  *stream = {};
  stream->url_safe = url_safe;
  stream->buffer = static_cast<char*>(malloc(first_capacity));
  // A failed init still leaves a stream that final accepts.
  stream->failed = !stream->buffer;
  stream->capacity = stream->failed ? 0 : first_capacity;
  return stream->failed ? -ENOMEM : 0;
}

int dovrik_base64_stream_update(dovrik_base64_stream_t* stream, const void* data, size_t len) {
  if (!stream || stream->failed || (!data && len > 0)) return -EINVAL;
  const auto* p = static_cast<const unsigned char*>(data);
  // With one byte pending, two are missing; a single new byte then skips the merge and becomes the
  // second pending one.
  const size_t missing = 3 - stream->pending_count;
  if (stream->pending_count > 0 && len >= missing) {
    unsigned char group[3];
    memcpy(group, stream->pending, stream->pending_count);
    memcpy(group + stream->pending_count, p, missing);
    if (!append(stream, group, 3)) return -ENOMEM;
    stream->pending_count = 0;
    p += missing;
    len -= missing;
  }
  // Bytes still pending here mean that the input was too short to complete their group, so all of
  // it joins them.
  const size_t whole = stream->pending_count > 0 ? 0 : len / 3 * 3;
  if (whole > 0 && !append(stream, p, whole)) return -ENOMEM;
  for (size_t i = whole; i < len; i++) stream->pending[stream->pending_count++] = p[i];
  return 0;
}

int dovrik_base64_stream_final(dovrik_base64_stream_t* stream, dovrik_arena_t* arena, char** out) {
  if (!stream) return -EINVAL;
  if (out) *out = nullptr;
  int code = 0;
  if (arena && out) {
    // Encodes the last zero to two bytes with their padding; with none it adds nothing.
    if (!stream->failed && append(stream, stream->pending, stream->pending_count)) {
      *out = static_cast<char*>(dovrik_arena_push(arena, stream->length + 1));
      if (*out) {
        memcpy(*out, stream->buffer, stream->length);
        (*out)[stream->length] = '\0';
      }
    }
    code = *out ? 0 : -ENOMEM;
  }
  // Reached on success and failure alike, so a stream that ran out of memory is released too.
  free(stream->buffer);
  *stream = {};
  return code;
}
