/*
 * Builds JSON text in one growing buffer inside an arena, and escapes strings for callers that
 * have no writer. A value first settles the comma before it through separate() and then goes
 * through append(), which gets its room from reserve(). Opening a container pushes a comma flag
 * and closing one pops it. The first failed allocation is kept in `error`, after which the calls
 * leave the text alone. Writer and stand-alone escaping share put_escape() but differ in which
 * control characters get a short form.
 */
#include <cassert>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "base/json.h"
#include "base/json_scan.h"

// One flag per open container tells whether its next item needs a comma before it.
struct dovrik_json_buf_t {
  dovrik_arena_t* arena;
  char* data;
  // Bytes of text without the final NUL, at most `cap`.
  size_t len;
  size_t cap;
  // The flag of the innermost open container is need_comma[depth - 1].
  bool* need_comma;
  size_t level_cap;
  size_t depth;  // open containers
  int error;
};

namespace {

constexpr size_t first_levels = 64;
constexpr size_t first_capacity = 256;
constexpr size_t longest_escape = 6;

bool writable(const dovrik_json_buf_t* w) {
  return w && w->error == 0;
}

// Makes room for `n` more bytes. The outgrown text stays behind in the arena, which doubling keeps
// below the size of the result.
bool reserve(dovrik_json_buf_t* w, size_t n) {
  if (n <= w->cap - w->len) return true;
  // Doubles until the rest is large enough: with 250 of 256 bytes used and 300 wanted, 512 leaves
  // 262, so 1024 is taken.
  size_t cap = w->cap ? w->cap : first_capacity;
  while (cap - w->len < n && cap <= SIZE_MAX / 2) cap *= 2;
  // The loop stops before `cap` could overflow. If that is still too small, the arena is not asked
  // and the writer fails with ENOMEM.
  auto* grown = cap - w->len < n ? nullptr : static_cast<char*>(dovrik_arena_push(w->arena, cap));
  if (!grown) {
    w->error = ENOMEM;
    return false;
  }
  // Before the first growth `data` is NULL, which memcpy must not be given even for zero bytes.
  if (w->len) memcpy(grown, w->data, w->len);
  w->data = grown;
  w->cap = cap;
  return true;
}

// Adds the whole text or, on failure, nothing of it.
void append(dovrik_json_buf_t* w, std::string_view text) {
  if (w->error || !reserve(w, text.size())) return;
  memcpy(w->data + w->len, text.data(), text.size());
  w->len += text.size();
}

void separate(dovrik_json_buf_t* w) {
  if (w->depth == 0) return;
  // The reference stays valid across append(), which may move `data` but not the flags.
  bool& need_comma = w->need_comma[w->depth - 1];
  if (need_comma) append(w, ",");
  need_comma = true;
}

void value(dovrik_json_buf_t* w, std::string_view text) {
  if (!writable(w)) return;
  separate(w);
  append(w, text);
}

void open(dovrik_json_buf_t* w, std::string_view bracket) {
  // The bracket is an item of the outer container, so its comma must be settled before the new
  // level is pushed.
  value(w, bracket);
  if (!writable(w)) return;
  if (w->depth == w->level_cap) {
    auto* levels = dovrik_arena_array<bool>(w->arena, w->level_cap * 2);
    if (!levels) {
      w->error = ENOMEM;
      return;
    }
    memcpy(levels, w->need_comma, w->level_cap);
    w->need_comma = levels;
    w->level_cap *= 2;
  }
  // The slot may still hold true from an earlier sibling: without the reset, [[1],[2]] would get a
  // comma before the 2.
  w->need_comma[w->depth++] = false;
}

void close(dovrik_json_buf_t* w, std::string_view bracket) {
  if (!writable(w)) return;
  // The outer flag needs no change, as it was set when this container was opened.
  if (w->depth > 0) w->depth--;
  append(w, bracket);
}

// Takes an unsigned char so that UTF-8 bytes from 0x80 up do not count as negative and thus as
// below 0x20.
bool needs_escape(unsigned char c) {
  return c == '"' || c == '\\' || c < 0x20;
}

// Writes the escape of a byte that can't stand for itself and returns its length. `short_letters`
// has the letter of the short form at the place of each control character, blank for none.
size_t put_escape(char* out, unsigned char c, const char* short_letters) {
  static constexpr char hex[] = "0123456789abcdef";
  const char letter = c >= 0x20 ? static_cast<char>(c) : short_letters[c];
  if (letter != ' ') {
    out[0] = '\\';
    out[1] = letter;
    return 2;
  }
  memcpy(out, "\\u00", 4);
  out[4] = hex[c >> 4];
  out[5] = hex[c & 15];
  return 6;
}

constexpr char writer_letters[] = "        btn fr                  ";
constexpr char literal_letters[] = "         tn  r                  ";
// 32 control characters and the literal's NUL; a shorter table would be read past its end.
static_assert(sizeof writer_letters == 33 && sizeof literal_letters == 33);

void quoted(dovrik_json_buf_t* w, std::string_view text) {
  append(w, "\"");
  const char *p = text.data(), *end = p + text.size();
  while (writable(w)) {
    const char* special = dovrik_json_find_special(p, end);
    append(w, {p, special});
    if (special == end) break;
    // Room for the longest form comes first, since put_escape() writes straight into the buffer
    // and reserve() may move it.
    if (!reserve(w, longest_escape)) return;
    w->len += put_escape(w->data + w->len, static_cast<unsigned char>(*special), writer_letters);
    p = special + 1;
  }
  append(w, "\"");
}

void string_value(dovrik_json_buf_t* w, std::string_view text) {
  separate(w);
  quoted(w, text);
}

}  // namespace

dovrik_json_buf_t* dovrik_json_buf_new(dovrik_arena_t* arena) {
  auto* w = dovrik_arena_array<dovrik_json_buf_t>(arena, 1);
  auto* levels = dovrik_arena_array<bool>(arena, first_levels);
  if (!w || !levels) return nullptr;
  // The fields not set here must start as zero, which is left to dovrik_arena_array.
  w->arena = arena;
  w->need_comma = levels;
  w->level_cap = first_levels;
  return w;
}

void dovrik_json_buf_begin_object(dovrik_json_buf_t* w) {
  open(w, "{");
}

void dovrik_json_buf_end_object(dovrik_json_buf_t* w) {
  close(w, "}");
}

void dovrik_json_buf_begin_array(dovrik_json_buf_t* w) {
  open(w, "[");
}

void dovrik_json_buf_end_array(dovrik_json_buf_t* w) {
  close(w, "]");
}

void dovrik_json_buf_key(dovrik_json_buf_t* w, const char* key) {
  if (!writable(w)) return;
  separate(w);
  // The value after the colon must not get a comma; its own separate() sets the flag again for the
  // next key.
  if (w->depth > 0) w->need_comma[w->depth - 1] = false;
  if (key && strchr(key, dovrik_json_key_nul[0]))
    quoted(w, dovrik_json_key_bytes(key));
  else
    quoted(w, key ? key : "");
  append(w, ":");
}

void dovrik_json_buf_null(dovrik_json_buf_t* w) {
  value(w, "null");
}

void dovrik_json_buf_bool(dovrik_json_buf_t* w, bool b) {
  value(w, b ? "true" : "false");
}

void dovrik_json_buf_int(dovrik_json_buf_t* w, int64_t i) {
  // The longest integer, -9223372036854775808, takes 20 characters.
  char text[24];
  value(w, {text, std::to_chars(text, text + sizeof text, i).ptr});
}

void dovrik_json_buf_double(dovrik_json_buf_t* w, double d) {
  if (!std::isfinite(d)) return dovrik_json_buf_null(w);
  // Within this range the cast is defined and exact. It turns -0.0 into 0.
  if (d >= -1e15 && d <= 1e15 && std::trunc(d) == d)
    return dovrik_json_buf_int(w, static_cast<int64_t>(d));
  char text[32];
  // 17 significant digits are enough to get the same double back, at the price of 0.1 appearing as
  // 0.10000000000000001.
  const auto end = std::to_chars(text, text + sizeof text, d, std::chars_format::general, 17).ptr;
  value(w, {text, end});
}

void dovrik_json_buf_string(dovrik_json_buf_t* w, const char* s) {
  if (!s) return dovrik_json_buf_null(w);
  // string_value() does not check the writer itself, so a NULL one must be stopped here.
  if (writable(w)) string_value(w, s);
}

void dovrik_json_buf_raw(dovrik_json_buf_t* w, const char* json) {
  value(w, json ? json : "null");
}

void dovrik_json_buf_value(dovrik_json_buf_t* w, const dovrik_json_t* node) {
  if (!writable(w)) return;
  // Recurses once per level of the tree. After an error the loops run on, but their calls write
  // nothing.
  switch (node ? node->type : DOVRIK_JSON_NULL) {
    case DOVRIK_JSON_BOOL:
      return dovrik_json_buf_bool(w, node->boolean);
    case DOVRIK_JSON_INT:
      return dovrik_json_buf_int(w, node->integer);
    case DOVRIK_JSON_DOUBLE:
      return dovrik_json_buf_double(w, node->real);
    case DOVRIK_JSON_STRING:
      if (!node->string.bytes) return string_value(w, "");
      return string_value(w, {node->string.bytes, node->string.length});
    case DOVRIK_JSON_ARRAY:
      open(w, "[");
      for (size_t i = 0; i < node->array.count; i++)
        dovrik_json_buf_value(w, &node->array.items[i]);
      return close(w, "]");
    case DOVRIK_JSON_OBJECT:
      open(w, "{");
      for (size_t i = 0; i < node->object.count; i++) {
        dovrik_json_buf_key(w, node->object.members[i].key);
        dovrik_json_buf_value(w, &node->object.members[i].value);
      }
      return close(w, "}");
    default:
      return dovrik_json_buf_null(w);
  }
}

char* dovrik_json_buf_finish(dovrik_json_buf_t* w) {
  if (!writable(w) || !reserve(w, 1)) return nullptr;
  assert(w->depth == 0);
  // `len` does not count the NUL, so later writing replaces it. Text returned earlier may
  // therefore change when writing goes on.
  w->data[w->len] = '\0';
  return w->data;
}

int dovrik_json_buf_error(const dovrik_json_buf_t* w) {
  return w ? w->error : EINVAL;
}

size_t dovrik_json_escape_n(char* out, size_t cap, const char* s, size_t n) {
  if (cap == 0) return 0;
  size_t length = 0;
  // Keeps six bytes for an escape and one for the NUL, even before a plain byte: with a cap of 8,
  // "abc" yields "ab".
  for (size_t i = 0; s && i < n && cap - length > longest_escape; i++) {
    const auto c = static_cast<unsigned char>(s[i]);
    if (needs_escape(c))
      length += put_escape(out + length, c, literal_letters);
    else
      out[length++] = s[i];
  }
  out[length] = '\0';
  return length;
}

const char* dovrik_json_arena_escape_n(dovrik_arena_t* arena, const char* s, size_t n) {
  if (!s || n > SIZE_MAX / (longest_escape + 1)) return "";
  // Starts at 7 instead of 1 because dovrik_json_escape_n wants 7 free bytes before each byte of
  // input; with an exact size it would drop the end.
  size_t cap = longest_escape + 1;
  for (size_t i = 0; i < n; i++) {
    // Each escape is written to a scratch buffer just for its length, so the size agrees with what
    // the second pass writes.
    char unused[longest_escape];
    const auto c = static_cast<unsigned char>(s[i]);
    cap += needs_escape(c) ? put_escape(unused, c, literal_letters) : 1;
  }
  auto* out = static_cast<char*>(dovrik_arena_push(arena, cap));
  if (!out) return "";
  dovrik_json_escape_n(out, cap, s, n);
  return out;
}

const char* dovrik_json_arena_escape(dovrik_arena_t* arena, const char* s) {
  return dovrik_json_arena_escape_n(arena, s, s ? strlen(s) : 0);
}
