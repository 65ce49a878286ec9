/*
 * Turns a DER or PEM certificate into a flat record and answers questions about it: whether a key
 * signed it, whether a time lies within its dates, whether it fits a host. Both entry points first
 * place the DER bytes in the arena and then share one parser, because the record keeps pointers
 * into those bytes. The parser walks them with cursors; many takes have no check of their own, and
 * the done() at the end of a structure decides. The later checks read only the record, so it must
 * come from a parse that succeeded.
 */
#include "crypto/cert/x509.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <iterator>
#include <set>

#include "base/strutils.h"
#include "crypto/cert/der.h"
#include "crypto/cert/pem.h"

namespace {

using cert_t = dovrik_x509_cert_t;
using der_t = dovrik_der_t;

// Encoded, so that no other spelling can pass for one.
constexpr std::string_view oid_common_name = "\x55\x04\x03", oid_key_usage = "\x55\x1D\x0F",
                           oid_alt_name = "\x55\x1D\x11", oid_basic_constraints = "\x55\x1D\x13";

// Refuses an empty name, one of 256 bytes or more, and one with a NUL, which would cut the C
// string short: "a.test\0.evil.test" would read as a.test. `out` is untouched on refusal; 255
// bytes still fit with the terminator.
bool copy_name(std::string_view name, char (&out)[256]) {
  if (name.empty() || name.size() >= sizeof out || name.find('\0') != name.npos) return false;
  out[name.copy(out, name.size())] = '\0';
  return true;
}

bool dovrik_x509_name_cn(der_t name, char (&out)[256]) {
  // The first common name settles it, even if copy_name refuses it. `out` then keeps its old
  // content, and a later name can't take its place.
  for (bool found = false; name.more();) {
    der_t set = name.take(DOVRIK_ASN1_SET);
    while (set.more()) {
      der_t pair = set.take(DOVRIK_ASN1_SEQUENCE);
      // Must be worked out before take_any, which moves past the tag that next_is looks at. The
      // OID is consumed whether or not it is the wanted one.
      const bool wanted =
          pair.take(DOVRIK_ASN1_OID).content() == oid_common_name &&
          (pair.next_is(DOVRIK_ASN1_UTF8_STRING) || pair.next_is(DOVRIK_ASN1_PRINTABLE_STRING) ||
           pair.next_is(DOVRIK_ASN1_IA5_STRING));
      const der_t value = pair.take_any();
      if (!pair.done()) return false;
      if (wanted && !found) copy_name(value.content(), out), found = true;
    }
  }
  return name.done();
}

bool dovrik_x509_parse_time(der_t time, int64_t* out) {
  tm fields;
  if (!time.get(dovrik_asn1_get_time, &fields)) return false;
  *out = timegm(&fields);
  // A UTCTime has a year of two digits and a GeneralizedTime one of four: "250101000000Z" is 12
  // digits and a Z.
  const size_t digits = *time.start == DOVRIK_ASN1_UTC_TIME ? 12 : 14;
  // The size is compared first, so that at[digits] lies inside the value. The first character that
  // isn't a digit has to be the Z, which rules out fractions and offsets.
  return time.size() == digits + 1 && time.at[digits] == 'Z' &&
         time.content().find_first_not_of("0123456789") == digits;
}

bool read_small_number(der_t number, int* out) {
  int64_t value;
  if (!number.get(dovrik_asn1_get_integer, &value) || value < 0 || value > INT_MAX) return false;
  *out = int(value);
  return true;
}

// An absent flag counts as read and leaves `out` alone, so callers set the default of false
// beforehand.
bool take_flag(der_t* from, int* out) {
  return !from->next_is(DOVRIK_ASN1_BOOLEAN) || from->take_any().get(dovrik_asn1_get_boolean, out);
}

bool read_alt_names(der_t names, cert_t* cert) {
  constexpr uint8_t dns_name = DOVRIK_ASN1_IMPLICIT + 2;
  while (names.more()) {
    const uint8_t id = *names.at;
    const der_t name = names.take_any();
    // The upper two bits are the tag's class. The other kinds of name pass in either form, but a
    // DNS name is refused in its constructed form.
    if ((id & 0xC0) != DOVRIK_ASN1_IMPLICIT || id == DOVRIK_ASN1_EXPLICIT + 2) return false;
    // Set before the name is copied, so that a DNS name that is refused, or finds the list full,
    // still keeps the host check from using the common name.
    cert->has_dns_name |= id == dns_name;
    // The count grows only by a name that was copied; the slot of a refused one goes to the next.
    // Names beyond the sixteenth are dropped without an error.
    if (id == dns_name && cert->san_count < std::ssize(cert->san))
      cert->san_count += copy_name(name.content(), cert->san[cert->san_count]);
  }
  return names.done();
}

bool read_basic_constraints(der_t fields, cert_t* cert) {
  cert->bc_present = 1;
  if (!take_flag(&fields, &cert->bc_ca)) return false;
  // Kept apart from the value, because a path length of 0 is a real limit and an absent one is
  // none.
  cert->pathlen_present = fields.more();
  return (!fields.more() || read_small_number(fields.take_any(), &cert->pathlen)) && fields.done();
}

bool read_key_usage(der_t usage, cert_t* cert) {
  const uint8_t* bits;
  size_t len;
  int unused;
  if (!usage.get(dovrik_asn1_get_bit_string, &bits, &len, &unused)) return false;
  // keyCertSign is bit 5 counted from the top, so 0x80 >> 5 = 4 in the first byte. If that byte is
  // the only one and more than 2 of its low bits are unused, the bit isn't part of the string.
  cert->no_cert_sign = len == 0 || !(bits[0] & 4) || (len == 1 && unused > 2);
  return true;
}

bool read_extensions(der_t list, cert_t* cert) {
  // Each OID may occur once; otherwise a second basicConstraints could overwrite what the first
  // one said.
  for (std::set<std::string_view> seen; list.more();) {
    der_t extension = list.take(DOVRIK_ASN1_SEQUENCE);
    const std::string_view oid = extension.take(DOVRIK_ASN1_OID).content();
    int critical = 0;
    if (!take_flag(&extension, &critical)) return false;
    der_t value = extension.only(DOVRIK_ASN1_OCTET_STRING);
    if (!value || !seen.insert(oid).second) return false;
    if (oid == oid_alt_name) {
      if (!read_alt_names(value.only(DOVRIK_ASN1_SEQUENCE), cert)) return false;
    } else if (oid == oid_basic_constraints) {
      if (!read_basic_constraints(value.only(DOVRIK_ASN1_SEQUENCE), cert)) return false;
    } else if (oid == oid_key_usage) {
      if (!read_key_usage(value.only(DOVRIK_ASN1_BIT_STRING), cert)) return false;
    } else {
      // No parse error: the flag is left for the chain search, which stops at such a certificate.
      // Extensions handled above don't set it.
      cert->unknown_critical |= critical;
    }
  }
  return list.done();
}

bool read_signed_part(der_t tbs, der_t algorithm, cert_t* cert) {
  // The version is optional, and without it the zero of a cleared record stands for v1.
  if (tbs.next_is(DOVRIK_ASN1_EXPLICIT) &&
      !read_small_number(tbs.take_any().only(DOVRIK_ASN1_INTEGER), &cert->version))
    return false;
  const der_t serial = tbs.take(DOVRIK_ASN1_INTEGER);
  // The outer algorithm isn't among the signed bytes. Comparing it whole, parameters included,
  // with the signed copy ties it to the signature.
  if (tbs.take(DOVRIK_ASN1_SEQUENCE).whole() != algorithm.whole()) return false;
  const der_t issuer = tbs.take(DOVRIK_ASN1_SEQUENCE);
  der_t validity = tbs.take(DOVRIK_ASN1_SEQUENCE);
  const der_t subject = tbs.take(DOVRIK_ASN1_SEQUENCE), key = tbs.take(DOVRIK_ASN1_SEQUENCE);
  for (const int unique_id : {1, 2})
    if (tbs.next_is(DOVRIK_ASN1_IMPLICIT + unique_id)) tbs.take_any();
  if (tbs.more()) {
    const der_t extensions = tbs.take(DOVRIK_ASN1_EXPLICIT + 3).only(DOVRIK_ASN1_SEQUENCE);
    // Below v3 the block is taken but not read, and the fields that it would fill stay zero.
    if (cert->version > 1 && !read_extensions(extensions, cert)) return false;
  }
  cert->serial = serial.at, cert->serial_len = serial.size();
  cert->issuer = issuer.whole(), cert->subject = subject.whole();
  // A key that isn't RSA doesn't fail the parse; it only clears has_pubkey, and such a certificate
  // can't verify others.
  cert->has_pubkey = dovrik_rsa_parse_public_der(key.start, key.whole().size(), &cert->pubkey) == 0;
  // The order of the operands matters: both times are taken from the same cursor, notBefore first.
  return tbs.done() && dovrik_x509_name_cn(issuer, cert->issuer_cn) &&
         dovrik_x509_name_cn(subject, cert->subject_cn) &&
         dovrik_x509_parse_time(validity.take_any(), &cert->not_before) &&
         dovrik_x509_parse_time(validity.take_any(), &cert->not_after) && validity.done();
}

// `der` has to live as long as the record, which points into it.
int parse_in_place(const uint8_t* der, size_t len, cert_t* cert) {
  *cert = {};
  der_t all = der_t(der, len).only(DOVRIK_ASN1_SEQUENCE);
  const der_t tbs = all.take(DOVRIK_ASN1_SEQUENCE);
  der_t algorithm = all.take(DOVRIK_ASN1_SEQUENCE);
  const der_t signature = all.only(DOVRIK_ASN1_BIT_STRING).bits();
  if (!signature || !read_signed_part(tbs, algorithm, cert)) return DOVRIK_ERR_X509_PARSE;
  // From `start`, not `at`, because the signature covers the tag and length as well.
  cert->tbs = tbs.start, cert->tbs_len = tbs.whole().size();
  cert->sig = signature.at, cert->sig_len = signature.size();
  // An OID that can't be read or doesn't fit leaves an empty string; the certificate still parses,
  // with sig_known 0.
  if (!algorithm.take_any().get(dovrik_asn1_get_oid, cert->sig_oid, sizeof cert->sig_oid))
    cert->sig_oid[0] = '\0';
  // The index becomes sig_hash and goes to dovrik_rsa_verify as it is, so the order has to agree
  // with the numbering there. As 0 is a valid hash, sig_known tells whether one was found.
  constexpr const char* with_sha2[] = {"1.2.840.113549.1.1.11", "1.2.840.113549.1.1.12",
                                       "1.2.840.113549.1.1.13"};
  for (int hash = 0; hash < 3; hash++)
    if (strcmp(cert->sig_oid, with_sha2[hash]) == 0) cert->sig_hash = hash, cert->sig_known = 1;
  return 0;
}

bool matches(std::string_view pattern, std::string_view host) {
  if (pattern.starts_with("*.")) {
    const size_t dot = host.find('.');
    // A colon, or nothing but digits and dots, marks an address. Without this "*.0.0.1" would
    // match 10.0.0.1.
    const bool is_address =
        host.find(':') != host.npos || host.find_first_not_of("0123456789.") == host.npos;
    if (dot == 0 || dot == host.npos || is_address) return false;
    pattern.remove_prefix(2), host.remove_prefix(dot + 1);
  }
  // An empty host is refused, or it would equal an empty common name.
  return !host.empty() &&
         std::ranges::equal(pattern, host, {}, dovrik_ascii_lower, dovrik_ascii_lower);
}

}  // namespace

int dovrik_x509_parse_der(const uint8_t* der, size_t len, dovrik_arena_t* arena, cert_t* cert) {
  if (!der || !arena || !cert) return DOVRIK_ERR_X509_ARG;
  auto* copy = static_cast<uint8_t*>(dovrik_arena_push(arena, len));
  if (len && !copy) return -ENOMEM;
  // The record points into this copy, so the caller may let go of `der` after the call.
  std::copy_n(der, len, copy);
  return parse_in_place(copy, len, cert);
}

int dovrik_x509_parse_pem(const char* text, dovrik_arena_t* arena, cert_t* cert) {
  if (!text || !arena || !cert) return DOVRIK_ERR_X509_ARG;
  uint8_t* der;
  size_t len;
  char* label;
  if (const int rc = dovrik_pem_decode(text, arena, &der, &len, &label)) return rc;
  // The decoded bytes already lie in the arena and need no second copy.
  return strcmp(label, "CERTIFICATE") == 0 ? parse_in_place(der, len, cert) : DOVRIK_ERR_X509_PARSE;
}

int dovrik_x509_verify_self_signed(const cert_t* cert) {
  return dovrik_x509_verify_signed_by(cert, cert);
}

int dovrik_x509_verify_signed_by(const cert_t* cert, const cert_t* issuer) {
  if (!cert || !issuer || !issuer->has_pubkey || !cert->sig_known) return DOVRIK_ERR_X509_ARG;
  return dovrik_rsa_verify(&issuer->pubkey, cert->sig_hash, cert->tbs, cert->tbs_len, cert->sig,
                           cert->sig_len);
}

int dovrik_x509_check_validity(const cert_t* cert, int64_t now) {
  if (!cert) return DOVRIK_ERR_X509_ARG;
  if (now == 0) now = time(nullptr);
  return cert->not_before <= now && now <= cert->not_after ? 0 : DOVRIK_ERR_X509_EXPIRED;
}

int dovrik_x509_check_hostname(const cert_t* cert, const char* host) {
  if (!cert || !host) return DOVRIK_ERR_X509_ARG;
  for (int i = 0; i < cert->san_count; i++)
    if (matches(cert->san[i], host)) return 0;
  // An alternative name list with only an IP address leaves has_dns_name at 0, and the common name
  // still counts.
  return !cert->has_dns_name && matches(cert->subject_cn, host) ? 0 : DOVRIK_ERR_X509_HOSTNAME;
}
