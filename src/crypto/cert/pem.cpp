#include "crypto/cert/pem.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "base/base64.h"

namespace {

constexpr char begin_mark[] = "-----BEGIN ", end_mark[] = "-----END ", dashes[] = "-----";
constexpr size_t line_len = 64;

}  // namespace

int dovrik_pem_decode(const char* text, dovrik_arena_t* arena, uint8_t** out, size_t* out_len,
                      char** out_label) {
  if (!text || !arena || !out) return -EINVAL;
  *out = nullptr;
  if (out_len) *out_len = SIZE_MAX;
  const char* begin = strstr(text, begin_mark);
  if (!begin) return DOVRIK_ERR_PEM_NO_BLOCK;
  begin += strlen(begin_mark);
  const char* body = strstr(begin, dashes);
  if (!body || body == begin) return DOVRIK_ERR_PEM_ARMOR;
  const std::string_view label(begin, body);
  if (out_label && !(*out_label = dovrik_arena_strndup(arena, begin, label.size()))) return -ENOMEM;

  body += strlen(dashes);
  const char* end = strstr(body, end_mark);
  if (!end) return DOVRIK_ERR_PEM_NO_BLOCK;
  const char *end_label = end + strlen(end_mark), *close = strstr(end_label, dashes);
  if (!close) return DOVRIK_ERR_PEM_ARMOR;
  if (label != std::string_view(end_label, close)) return DOVRIK_ERR_PEM_LABEL;

  size_t len;
  void* bytes = dovrik_base64_decode(arena, {body, end}, &len);
  if (!bytes) return len == SIZE_MAX ? DOVRIK_ERR_PEM_BASE64 : -ENOMEM;
  *out = static_cast<uint8_t*>(bytes);
  if (out_len) *out_len = len;
  return 0;
}

char* dovrik_pem_encode(const char* label, const void* data, size_t len, dovrik_arena_t* arena) {
  if (!label || !arena || (!data && len > 0)) return nullptr;
  const dovrik_arena_scope_t scratch;
  const char* base64 = scratch ? dovrik_base64_encode(scratch, data, len, false) : nullptr;
  if (!base64) return nullptr;
  const size_t digits = strlen(base64);
  const size_t size =
      digits + digits / line_len + 2 * (strlen(label) + sizeof begin_mark + sizeof dashes);
  char* text = dovrik_arena_array<char>(arena, size);
  if (!text) return nullptr;
  size_t at = snprintf(text, size, "%s%s%s\n", begin_mark, label, dashes);
  for (size_t i = 0; i < digits; i += line_len) {
    const size_t n = std::min(line_len, digits - i);
    memcpy(text + at, base64 + i, n);
    at += n;
    text[at++] = '\n';
  }
  snprintf(text + at, size - at, "%s%s%s\n", end_mark, label, dashes);
  return text;
}
