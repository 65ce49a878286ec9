// crypto/cert/der.h — takes a DER structure apart by its expected shape, for the parsers of keys
// and certificates.
//
//   dovrik_der_t numbers = dovrik_der_t(bytes, len).only(DOVRIK_ASN1_SEQUENCE);
//   dovrik_der_t n = numbers.take(DOVRIK_ASN1_INTEGER), e = numbers.take(DOVRIK_ASN1_INTEGER);
//   if (!numbers.done()) …
//
// A failed `take` spoils the element that it was taken from, and all that is taken from either
// afterwards, so one `done` at the end of each element checks it whole.
#pragma once

#include <string_view>

#include "crypto/cert/asn1.h"

class dovrik_der_t {
 public:
  dovrik_der_t() = default;
  dovrik_der_t(const uint8_t* data, size_t len) : start(data), at(data), end(data + len) {}

  explicit operator bool() const { return start; }
  bool more() const { return at != end; }
  bool done() const { return start && at == end; }
  bool next_is(uint8_t id) const { return more() && *at == id; }

  dovrik_der_t take_any() {
    dovrik_asn1_reader_t r;
    dovrik_asn1_header_t h;
    if (dovrik_asn1_init(&r, at, size()) || dovrik_asn1_next(&r, &h)) return *this = {};
    dovrik_der_t element(h.content, h.length);
    element.start = at;
    at = element.end;
    return element;
  }
  dovrik_der_t take(uint8_t id) { return next_is(id) ? take_any() : *this = {}; }

  // The next element, which must be the last.
  dovrik_der_t only(uint8_t id) {
    const dovrik_der_t element = take(id);
    return done() ? element : *this = {};
  }

  // The content of a BIT STRING of whole bytes.
  dovrik_der_t bits() const {
    return next_is(0) ? dovrik_der_t(at + 1, size() - 1) : dovrik_der_t();
  }

  // Reads the element with a getter of asn1.h.
  template <class Getter, class... Args>
  bool get(Getter getter, Args... args) const {
    dovrik_asn1_reader_t r;
    return dovrik_asn1_init(&r, start, end - start) == 0 && getter(&r, args...) == 0;
  }

  size_t size() const { return end - at; }
  std::string_view content() const { return {reinterpret_cast<const char*>(at), size()}; }
  std::string_view whole() const {
    return {reinterpret_cast<const char*>(start), size_t(end - start)};
  }

  const uint8_t* start = nullptr;  // of the header
  const uint8_t* at = nullptr;     // the content that has not been taken
  const uint8_t* end = nullptr;
};
