/*
 * Builds a self-signed X.509 certificate from the inside out, with strings holding finished DER
 * pieces. The small helpers wrap content in tag and length, so each outer element is made after
 * its parts are complete. `dovrik_tls_fixture_generate` loads the fixed key, assembles and signs
 * the inner part, and wraps it with the signature. The result goes into the caller's arena as DER
 * and as PEM, and both pointers last as long as that arena.
 */
#include "crypto/tls/tls_fixture.h"

#include <cerrno>
#include <cstring>
#include <string>

#include "crypto/cert/asn1.h"
#include "crypto/cert/pem.h"

namespace {

using std::string;

constexpr int bad_argument = -1130, no_pem = -1131;

void load_key(dovrik_rsa_privkey_t* key) {
  const std::pair<dovrik_bn_t*, const char*> fields[] = {
      {&key->n,
       "c2a316dedb066720f11cd5f445fc9714ca0cb943357e8dd063ff3fbe1a6c4698"
       "fde555fe337c891faf74f487d7287ea5c99bc090cc0127b8a921a7b90d7f5cd9"},
      {&key->e, "010001"},
      {&key->d,
       "87a02358a9207e0e4b54ff95968b1b2fc65735652aca83c1395cecaae83898bb"
       "ddb6d30025f27beae1ccac14fd6d5a506953a20046ab22e2c02cf2655e0ed51d"},
      {&key->p, "e697bc2534b27b08e703eb99b3508ccbbc8340eb79c646525fcbda45a5b2e42f"},
      {&key->q, "d81529d3be30ab80dcf336a16eda514386b9763076ef38b47410733387cba577"},
      {&key->dp, "287ccde12e7e8411cd162820e596281281b7fe071a6b90df57c8a03b885b7fab"},
      {&key->dq, "74f047199364ed7ba8976aea447e9bd9ea7035f9167472009e8b447d0fb17313"},
      {&key->qinv, "b37ae61f0da2f26cc8e6b0505d19b991231227a3b37ed1e015e81158de7ec9b8"},
  };
  for (const auto& [number, hex] : fields) dovrik_bn_from_hex(number, hex);
}

// Calls an encoder with the buffer and its size appended and takes the returned count as the
// length. The whole certificate passes through here too; with a 255-byte name, stored twice, it
// stays under 1 kB.
template <class Writer, class... Args>
string written(Writer writer, Args... args) {
  uint8_t out[2048];
  return string(out, out + writer(args..., out, sizeof out));
}

string element(uint8_t id, const string& content) {
  return written(dovrik_asn1_encode_tlv, id, content.data(), content.size());
}

string sequence(const string& content) {
  return element(DOVRIK_ASN1_SEQUENCE, content);
}

string integer(const dovrik_bn_t* number) {
  // DER integers are signed, so a number whose top bit is set needs a zero byte in front. The
  // 512-bit modulus gets 65 bytes, while 65537 with its 17 bits gets 3.
  string bytes(dovrik_bn_bit_len(number) / 8 + 1, '\0');
  dovrik_bn_to_bytes(number, reinterpret_cast<uint8_t*>(bytes.data()), bytes.size());
  return element(DOVRIK_ASN1_INTEGER, bytes);
}

string algorithm(const char* oid) {
  return sequence(written(dovrik_asn1_encode_oid, oid) + written(dovrik_asn1_encode_null));
}

string dovrik_tls_fixture_bit_string(const string& bytes) {
  // The first content byte of a BIT STRING counts the unused bits at its end; whole bytes leave
  // none.
  return element(DOVRIK_ASN1_BIT_STRING, '\0' + bytes);
}

string dovrik_tls_fixture_utctime(time_t when) {
  tm fields;
  return written(dovrik_asn1_encode_utc_time, gmtime_r(&when, &fields));
}

}  // namespace

int dovrik_tls_fixture_generate(const char* common_name, dovrik_arena_t* arena,
                                dovrik_tls_fixture_t* fixture) {
  if (!common_name || !arena || !fixture) return bad_argument;
  *fixture = {};
  load_key(&fixture->key);
  // Has to follow `load_key`: the certificate states the key from `pub` but is signed with `key`.
  fixture->pub = fixture->key;

  // Read once, so that the two ends of the validity lie exactly 86400 seconds apart.
  const time_t now = time(nullptr);
  // X.509 wants the same algorithm inside the signed part and beside the signature, so one string
  // serves both.
  const string with_sha256 = algorithm("1.2.840.113549.1.1.11");
  const string name = sequence(
      element(DOVRIK_ASN1_SET,
              sequence(written(dovrik_asn1_encode_oid, "2.5.4.3") +
                       element(DOVRIK_ASN1_UTF8_STRING, string(common_name).substr(0, 255)))));
  const string validity =
      sequence(dovrik_tls_fixture_utctime(now) + dovrik_tls_fixture_utctime(now + 86400));
  const string key = sequence(
      algorithm("1.2.840.113549.1.1.1") +
      dovrik_tls_fixture_bit_string(sequence(integer(&fixture->pub.n) + integer(&fixture->pub.e))));
  // The order of the fields is fixed by X.509. Version 2 means v3, the serial number is 1, and
  // `name` stands as both issuer and subject, which makes the certificate self-issued.
  const string tbs =
      sequence(element(DOVRIK_ASN1_EXPLICIT, written(dovrik_asn1_encode_integer, 2)) +
               written(dovrik_asn1_encode_integer, 1) + with_sha256 + name + validity + name + key);

  // An RSA signature is as long as the modulus, here 512 bits.
  uint8_t sig[64];
  size_t len;
  if (const int rc =
          dovrik_rsa_sign(&fixture->key, 0, tbs.data(), tbs.size(), sig, sizeof sig, &len))
    return rc;
  const string der = sequence(tbs + with_sha256 + dovrik_tls_fixture_bit_string({sig, sig + len}));
  // `der` ends with this function, so the fixture needs a copy in the arena.
  void* copy = dovrik_arena_push(arena, der.size());
  if (!copy) return -ENOMEM;
  fixture->cert_der = static_cast<uint8_t*>(memcpy(copy, der.data(), der.size()));
  fixture->cert_der_len = der.size();
  fixture->cert_pem = dovrik_pem_encode("CERTIFICATE", copy, der.size(), arena);
  return fixture->cert_pem ? 0 : no_pem;
}
