// crypto/cert/asn1.h — a cursor over DER (X.690), and writers of single elements.
//
// Tags go up to 30 and lengths are definite. Nothing is allocated: pointers lead into the input.
// Readers return 0, -22 for a null argument, or a code below.
#pragma once

#include <cstddef>
#include <cstdint>
#include <ctime>

#include "crypto/pubkey/bignum.h"

inline constexpr int DOVRIK_ERR_ASN1_TRUNCATED = -1061;
inline constexpr int DOVRIK_ERR_ASN1_TAG = -1062;
inline constexpr int DOVRIK_ERR_ASN1_ENCODING = -1063;
inline constexpr int DOVRIK_ERR_ASN1_DEPTH = -1064;   // also: nothing to enter
inline constexpr int DOVRIK_ERR_ASN1_LENGTH = -1065;  // the content doesn't fit its target
inline constexpr int DOVRIK_ERR_ASN1_OID_TEXT = -1066;
inline constexpr int DOVRIK_ERR_ASN1_TIME = -1067;
inline constexpr int DOVRIK_ERR_ASN1_TOO_LARGE = -1068;  // more than 1 MiB

// Identifier bytes: class, form and tag in one.
enum : uint8_t {
  DOVRIK_ASN1_BOOLEAN = 1,
  DOVRIK_ASN1_INTEGER = 2,
  DOVRIK_ASN1_BIT_STRING = 3,
  DOVRIK_ASN1_OCTET_STRING = 4,
  DOVRIK_ASN1_NULL = 5,
  DOVRIK_ASN1_OID = 6,
  DOVRIK_ASN1_UTF8_STRING = 12,
  DOVRIK_ASN1_PRINTABLE_STRING = 19,
  DOVRIK_ASN1_IA5_STRING = 22,
  DOVRIK_ASN1_UTC_TIME = 23,
  DOVRIK_ASN1_GENERALIZED_TIME = 24,
  DOVRIK_ASN1_SEQUENCE = 0x30,
  DOVRIK_ASN1_SET = 0x31,
  DOVRIK_ASN1_IMPLICIT = 0x80,  // plus the number in brackets, as the next
  DOVRIK_ASN1_EXPLICIT = 0xA0,
};

struct dovrik_asn1_reader_t {
  const uint8_t* data;
  size_t len, pos;
  struct {
    size_t start, end;
  } stack[16];  // the contents of the entered elements
  int depth;
  size_t pending_end;  // of the element that was last read; 0 for none
};

struct dovrik_asn1_header_t {
  int cls;  // 0x00 universal, 0x40 application, 0x80 context-specific, 0xC0 private
  int constructed, tag;
  size_t length;
  const uint8_t* content;
  size_t header_len;
};

int dovrik_asn1_init(dovrik_asn1_reader_t* r, const uint8_t* data, size_t len);

// Moves to the next element's content; enter or skip it then. 1 at the end of an entered element.
int dovrik_asn1_next(dovrik_asn1_reader_t* r, dovrik_asn1_header_t* header);
int dovrik_asn1_enter(dovrik_asn1_reader_t* r);
int dovrik_asn1_leave(dovrik_asn1_reader_t* r);
int dovrik_asn1_skip(dovrik_asn1_reader_t* r);

// These leave the reader where it is.
int dovrik_asn1_peek_tag(const dovrik_asn1_reader_t* r, dovrik_asn1_header_t* header);
int dovrik_asn1_expect_tag(const dovrik_asn1_reader_t* r, int cls, int constructed, int tag);
size_t dovrik_asn1_pos(const dovrik_asn1_reader_t* r);
size_t dovrik_asn1_remaining(const dovrik_asn1_reader_t* r);

const char* dovrik_asn1_tag_name(unsigned tag);  // of the universal class: "SEQUENCE" for 16

// Getters move as dovrik_asn1_next does, but not when the element is of another type.
int dovrik_asn1_get_integer(dovrik_asn1_reader_t* r, int64_t* out);
int dovrik_asn1_get_integer_bignum(dovrik_asn1_reader_t* r, dovrik_bn_t* out);
int dovrik_asn1_get_oid(dovrik_asn1_reader_t* r, char* buf, size_t cap);  // arcs below 2^32
int dovrik_asn1_get_bit_string(dovrik_asn1_reader_t* r, const uint8_t** bits, size_t* nbytes,
                               int* unused);
int dovrik_asn1_get_null(dovrik_asn1_reader_t* r);
int dovrik_asn1_get_boolean(dovrik_asn1_reader_t* r, int* out);
int dovrik_asn1_get_time(dovrik_asn1_reader_t* r, tm* out);  // either form, without an offset

// `buf` may be NULL; *len is set also when it is too small. Text gets a NUL, octets don't.
int dovrik_asn1_get_octet_string(dovrik_asn1_reader_t* r, uint8_t* buf, size_t cap, size_t* len);
int dovrik_asn1_get_string(dovrik_asn1_reader_t* r, int tag, char* buf, size_t cap, size_t* len);
int dovrik_asn1_get_ia5_string(dovrik_asn1_reader_t* r, char* buf, size_t cap, size_t* len);

// Writers return the bytes written: 0 when they don't fit or the value has no such form.
size_t dovrik_asn1_write_header(uint8_t id, size_t len, uint8_t* out, size_t cap);
size_t dovrik_asn1_encode_tlv(uint8_t id, const void* data, size_t len, uint8_t* out, size_t cap);
size_t dovrik_asn1_encode_integer(int64_t value, uint8_t* out, size_t cap);
size_t dovrik_asn1_encode_boolean(int value, uint8_t* out, size_t cap);
size_t dovrik_asn1_encode_null(uint8_t* out, size_t cap);
size_t dovrik_asn1_encode_octet_string(const void* data, size_t len, uint8_t* out, size_t cap);
size_t dovrik_asn1_encode_bit_string(const uint8_t* data, size_t nbits, int unused, uint8_t* out,
                                     size_t cap);
size_t dovrik_asn1_encode_sequence(const void* content, size_t len, uint8_t* out, size_t cap);
size_t dovrik_asn1_encode_oid(const char* dotted, uint8_t* out, size_t cap);
size_t dovrik_asn1_encode_utc_time(const tm* t, uint8_t* out, size_t cap);  // 1950 to 2049
size_t dovrik_asn1_encode_generalized_time(const tm* t, uint8_t* out, size_t cap);
