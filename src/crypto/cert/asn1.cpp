#include "crypto/cert/asn1.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string_view>

namespace {

using reader_t = dovrik_asn1_reader_t;
using header_t = dovrik_asn1_header_t;

size_t end_of(const reader_t* r) {
  return r->depth ? r->stack[r->depth - 1].end : r->len;
}

int take(reader_t* r, int tag, header_t* header) {
  const int rc = dovrik_asn1_expect_tag(r, 0, 0, tag);
  return rc ? rc : dovrik_asn1_next(r, header);
}

// The number that `text` begins with, in exactly that many digits, or -1.
int take_digits(std::string_view* text, size_t count) {
  if (text->size() < count || text->find_first_not_of("0123456789") < count) return -1;
  int value = 0;
  std::from_chars(text->data(), text->data() + count, value);
  text->remove_prefix(count);
  return value;
}

size_t encode_time(uint8_t id, int year_digits, int year, const tm* t, uint8_t* out, size_t cap) {
  char text[80];
  const int len = snprintf(text, sizeof text, "%0*d%02d%02d%02d%02d%02dZ", year_digits, year,
                           t->tm_mon + 1, t->tm_mday, t->tm_hour, t->tm_min, t->tm_sec);
  if (len != year_digits + 11 || strchr(text, '-')) return 0;
  return dovrik_asn1_encode_tlv(id, text, len, out, cap);
}

}  // namespace

int dovrik_asn1_init(reader_t* r, const uint8_t* data, size_t len) {
  if (!r || (!data && len)) return -EINVAL;
  *r = {data, len, 0, {}, 0, 0};
  return len > 1 << 20 ? DOVRIK_ERR_ASN1_TOO_LARGE : 0;
}

int dovrik_asn1_peek_tag(const reader_t* r, header_t* header) {
  if (!r || !header) return -EINVAL;
  const size_t left = dovrik_asn1_remaining(r);
  const uint8_t* at = r->data + r->pos;
  if (r->depth && !left) return *header = {0, 0, 0, 0, at, 0}, 1;
  if (left < 2) return DOVRIK_ERR_ASN1_TRUNCATED;
  if ((at[0] & 31) == 31) return DOVRIK_ERR_ASN1_ENCODING;
  size_t length = at[1], header_len = 2;
  if (length >= 0x80) {
    const size_t count = length - 0x80;
    if (count == 0 || count > 4 || count > r->len - r->pos - 2) return DOVRIK_ERR_ASN1_ENCODING;
    for (length = 0; header_len < 2 + count;) length = length << 8 | at[header_len++];
    if (at[2] == 0 || length < 0x80) return DOVRIK_ERR_ASN1_ENCODING;
  }
  if (header_len + length > left) return DOVRIK_ERR_ASN1_TRUNCATED;
  *header = {at[0] & 0xC0, at[0] >> 5 & 1, at[0] & 31, length, at + header_len, header_len};
  return 0;
}

int dovrik_asn1_next(reader_t* r, header_t* header) {
  if (const int rc = dovrik_asn1_peek_tag(r, header)) return rc;
  r->pos += header->header_len;
  r->pending_end = r->pos + header->length;
  return 0;
}

int dovrik_asn1_expect_tag(const reader_t* r, int cls, int constructed, int tag) {
  header_t h;
  const int rc = dovrik_asn1_peek_tag(r, &h);
  if (rc < 0) return rc;
  return !rc && h.cls == cls && h.constructed == constructed && h.tag == tag ? 0
                                                                             : DOVRIK_ERR_ASN1_TAG;
}

int dovrik_asn1_enter(reader_t* r) {
  if (!r) return -EINVAL;
  if (!r->pending_end || r->depth == std::ssize(r->stack)) return DOVRIK_ERR_ASN1_DEPTH;
  if (r->pending_end < r->pos) return DOVRIK_ERR_ASN1_TRUNCATED;
  r->stack[r->depth++] = {r->pos, r->pending_end};
  r->pending_end = 0;
  return 0;
}

int dovrik_asn1_leave(reader_t* r) {
  if (!r || !r->depth) return -EINVAL;
  r->pos = r->stack[--r->depth].end;
  return 0;
}

int dovrik_asn1_skip(reader_t* r) {
  if (!r) return -EINVAL;
  if (!r->pending_end || r->pending_end > end_of(r)) return DOVRIK_ERR_ASN1_TRUNCATED;
  r->pos = r->pending_end;
  r->pending_end = 0;
  return 0;
}

size_t dovrik_asn1_pos(const reader_t* r) {
  return r ? r->pos : 0;
}

size_t dovrik_asn1_remaining(const reader_t* r) {
  return r && r->pos < end_of(r) ? end_of(r) - r->pos : 0;
}

const char* dovrik_asn1_tag_name(unsigned tag) {
  static constexpr struct {
    unsigned tag;
    const char* name;
  } names[] = {{1, "BOOLEAN"},          {2, "INTEGER"},    {3, "BIT STRING"},
               {4, "OCTET STRING"},     {5, "NULL"},       {6, "OBJECT IDENTIFIER"},
               {12, "UTF8String"},      {16, "SEQUENCE"},  {17, "SET"},
               {19, "PrintableString"}, {22, "IA5String"}, {23, "UTCTime"},
               {24, "GeneralizedTime"}};
  for (const auto& row : names)
    if (row.tag == tag) return row.name;
  return "UNKNOWN";
}

int dovrik_asn1_get_integer(reader_t* r, int64_t* out) {
  header_t h;
  if (const int rc = out ? take(r, DOVRIK_ASN1_INTEGER, &h) : -EINVAL) return rc;
  if (h.length == 0 || h.length > 8) return DOVRIK_ERR_ASN1_LENGTH;
  *out = int8_t(h.content[0]);
  for (size_t i = 1; i < h.length; i++) *out = *out * 256 + h.content[i];
  return 0;
}

int dovrik_asn1_get_integer_bignum(reader_t* r, dovrik_bn_t* out) {
  header_t h;
  if (const int rc = out ? take(r, DOVRIK_ASN1_INTEGER, &h) : -EINVAL) return rc;
  dovrik_bn_zero(out);
  if (h.length == 0) return 0;
  if (h.content[0] < 0x80) return dovrik_bn_from_bytes(out, h.content, h.length);
  uint8_t magnitude[dovrik_bn_max_bytes];
  if (h.length > sizeof magnitude) return DOVRIK_ERR_ASN1_LENGTH;
  for (size_t i = h.length, sum = 1; i-- > 0; sum >>= 8)
    magnitude[i] = uint8_t(sum += h.content[i] ^ 0xFF);
  const int rc = dovrik_bn_from_bytes(out, magnitude, h.length);
  out->neg = 1;
  return rc;
}

int dovrik_asn1_get_oid(reader_t* r, char* buf, size_t cap) {
  header_t h;
  if (const int rc = buf ? take(r, DOVRIK_ASN1_OID, &h) : -EINVAL) return rc;
  if (h.length == 0 || h.content[h.length - 1] >= 0x80) return DOVRIK_ERR_ASN1_ENCODING;
  uint32_t arc = 0;
  for (size_t i = 0, used = 0; i < h.length; i++) {
    if (arc >> 25 || (arc == 0 && h.content[i] == 0x80)) return DOVRIK_ERR_ASN1_ENCODING;
    arc = arc << 7 | (h.content[i] & 0x7F);
    if (h.content[i] >= 0x80) continue;
    const uint32_t top = std::min(arc / 40, 2u);
    used += used ? snprintf(buf + used, cap - used, ".%u", arc)
                 : snprintf(buf, cap, "%u.%u", top, arc - 40 * top);
    if (used >= cap) return DOVRIK_ERR_ASN1_OID_TEXT;
    arc = 0;
  }
  return 0;
}

int dovrik_asn1_get_bit_string(reader_t* r, const uint8_t** bits, size_t* nbytes, int* unused) {
  header_t h;
  if (const int rc = bits && nbytes ? take(r, DOVRIK_ASN1_BIT_STRING, &h) : -EINVAL) return rc;
  if (h.length == 0) return DOVRIK_ERR_ASN1_TRUNCATED;
  if (h.content[0] > 7) return DOVRIK_ERR_ASN1_ENCODING;
  *bits = h.content + 1;
  *nbytes = h.length - 1;
  if (unused) *unused = h.content[0];
  return 0;
}

int dovrik_asn1_get_null(reader_t* r) {
  header_t h;
  if (dovrik_asn1_peek_tag(r, &h) == 0 && h.length) return DOVRIK_ERR_ASN1_TAG;
  return take(r, DOVRIK_ASN1_NULL, &h);
}

int dovrik_asn1_get_boolean(reader_t* r, int* out) {
  header_t h;
  if (const int rc = out ? take(r, DOVRIK_ASN1_BOOLEAN, &h) : -EINVAL) return rc;
  if (h.length != 1) return DOVRIK_ERR_ASN1_ENCODING;
  *out = h.content[0] != 0;
  return 0;
}

int dovrik_asn1_get_time(reader_t* r, tm* out) {
  header_t h;
  const bool is_short = dovrik_asn1_expect_tag(r, 0, 0, DOVRIK_ASN1_UTC_TIME) == 0;
  const int tag = is_short ? DOVRIK_ASN1_UTC_TIME : DOVRIK_ASN1_GENERALIZED_TIME;
  if (const int rc = out ? take(r, tag, &h) : -EINVAL) return rc;
  std::string_view text(reinterpret_cast<const char*>(h.content), h.length);
  int year = take_digits(&text, is_short ? 2 : 4);
  if (year < 0 || text.size() < 9 || text.size() > 15 || text.find_first_of("+-") != text.npos)
    return DOVRIK_ERR_ASN1_TIME;
  if (is_short) year += year < 50 ? 2000 : 1900;
  const unsigned month = take_digits(&text, 2), day = take_digits(&text, 2),
                 hour = take_digits(&text, 2), minute = take_digits(&text, 2),
                 second = text[0] >= '0' && text[0] <= '9' ? take_digits(&text, 2) : 0;
  if (month > 12 || day > 31 || hour > 23 || minute > 59 || second > 59 ||
      !(std::chrono::year(year) / int(month) / int(day)).ok())
    return DOVRIK_ERR_ASN1_TIME;
  *out = {};
  out->tm_year = year - 1900, out->tm_mon = int(month) - 1, out->tm_mday = int(day);
  out->tm_hour = int(hour), out->tm_min = int(minute), out->tm_sec = int(second);
  return 0;
}

int dovrik_asn1_get_octet_string(reader_t* r, uint8_t* buf, size_t cap, size_t* len) {
  header_t h;
  if (const int rc = len ? take(r, DOVRIK_ASN1_OCTET_STRING, &h) : -EINVAL) return rc;
  *len = h.length;
  if (buf && cap < h.length) return DOVRIK_ERR_ASN1_LENGTH;
  if (buf) std::copy_n(h.content, h.length, buf);
  return 0;
}

int dovrik_asn1_get_string(reader_t* r, int tag, char* buf, size_t cap, size_t* len) {
  header_t h;
  if (const int rc = len ? take(r, tag, &h) : -EINVAL) return rc;
  *len = h.length;
  if (buf && cap <= h.length) return DOVRIK_ERR_ASN1_LENGTH;
  if (buf) *std::copy_n(h.content, h.length, buf) = '\0';
  return 0;
}

int dovrik_asn1_get_ia5_string(reader_t* r, char* buf, size_t cap, size_t* len) {
  return dovrik_asn1_get_string(r, DOVRIK_ASN1_IA5_STRING, buf, cap, len);
}

size_t dovrik_asn1_write_header(uint8_t id, size_t len, uint8_t* out, size_t cap) {
  const size_t count = len < 0x80 ? 0 : (std::bit_width(len) + 7) / 8;
  if (!out || count > 4 || cap < 2 + count) return 0;
  out[0] = id;
  out[1] = uint8_t(count ? 0x80 + count : len);
  for (size_t i = 0; i < count; i++) out[1 + count - i] = uint8_t(len >> 8 * i);
  return 2 + count;
}

size_t dovrik_asn1_encode_tlv(uint8_t id, const void* data, size_t len, uint8_t* out, size_t cap) {
  const size_t head = dovrik_asn1_write_header(id, len, out, cap);
  if (!head || len > cap - head || (len && !data)) return 0;
  if (len) memcpy(out + head, data, len);
  return head + len;
}

size_t dovrik_asn1_encode_integer(int64_t value, uint8_t* out, size_t cap) {
  uint8_t bytes[8];
  const size_t len = std::bit_width(uint64_t(value < 0 ? ~value : value)) / 8 + 1;
  for (size_t i = 0; i < len; i++) bytes[len - 1 - i] = uint8_t(value >> 8 * i);
  return dovrik_asn1_encode_tlv(DOVRIK_ASN1_INTEGER, bytes, len, out, cap);
}

size_t dovrik_asn1_encode_boolean(int value, uint8_t* out, size_t cap) {
  return dovrik_asn1_encode_tlv(DOVRIK_ASN1_BOOLEAN, value ? "\xFF" : "", 1, out, cap);
}

size_t dovrik_asn1_encode_null(uint8_t* out, size_t cap) {
  return dovrik_asn1_write_header(DOVRIK_ASN1_NULL, 0, out, cap);
}

size_t dovrik_asn1_encode_octet_string(const void* data, size_t len, uint8_t* out, size_t cap) {
  return dovrik_asn1_encode_tlv(DOVRIK_ASN1_OCTET_STRING, data, len, out, cap);
}

size_t dovrik_asn1_encode_bit_string(const uint8_t* data, size_t nbits, int unused, uint8_t* out,
                                     size_t cap) {
  const size_t len = nbits / 8 + (nbits % 8 != 0);
  const size_t head = dovrik_asn1_write_header(DOVRIK_ASN1_BIT_STRING, len + 1, out, cap);
  if (!head || len >= cap - head || (len && !data)) return 0;
  out[head] = uint8_t(unused);
  return std::copy_n(data, len, out + head + 1) - out;
}

size_t dovrik_asn1_encode_sequence(const void* content, size_t len, uint8_t* out, size_t cap) {
  return dovrik_asn1_encode_tlv(DOVRIK_ASN1_SEQUENCE, content, len, out, cap);
}

size_t dovrik_asn1_encode_oid(const char* dotted, uint8_t* out, size_t cap) {
  if (!dotted) return 0;
  const char* const end = dotted + strlen(dotted);
  const auto take_arc = [&](uint32_t* arc) {
    const auto [after, error] = std::from_chars(dotted, end, *arc);
    dotted = after;
    return error == std::errc();
  };
  uint32_t top, arc;
  if (!take_arc(&top) || top > 2 || *dotted != '.') return 0;
  uint8_t content[256];
  size_t len = 0;
  while (*dotted++ == '.') {
    if (!take_arc(&arc)) return 0;
    if (len == 0 && arc > (top < 2 ? 39 : UINT32_MAX - 80)) return 0;
    if (len == 0) arc += 40 * top;
    for (int shift = (std::bit_width(arc | 1) - 1) / 7 * 7; shift >= 0; shift -= 7) {
      if (len == sizeof content) return 0;
      content[len++] = uint8_t((arc >> shift & 0x7F) | (shift ? 0x80 : 0));
    }
  }
  return dovrik_asn1_encode_tlv(DOVRIK_ASN1_OID, content, len, out, cap);
}

size_t dovrik_asn1_encode_utc_time(const tm* t, uint8_t* out, size_t cap) {
  if (!t || t->tm_year < 50 || t->tm_year >= 150) return 0;
  return encode_time(DOVRIK_ASN1_UTC_TIME, 2, t->tm_year % 100, t, out, cap);
}

size_t dovrik_asn1_encode_generalized_time(const tm* t, uint8_t* out, size_t cap) {
  if (!t || t->tm_year > 9999) return 0;
  return encode_time(DOVRIK_ASN1_GENERALIZED_TIME, 4, t->tm_year + 1900, t, out, cap);
}
