/*
 * Holds the PEM codec to fixed answers and to OpenSSL. A table feeds texts to the decoder and
 * compares code, bytes and label; after that the encoder's output is compared with the library's
 * for a range of lengths. The two directions are tested apart, so a mistake shared by both can't
 * cancel out.
 */
#include "crypto/cert/pem.h"

#include <openssl/pem.h>

#include "crypto/crypto_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

int test_pem() {
  // Rows with code 0 must carry the label A B, since the check below compares with that one
  // literal.
  static constexpr struct {
    const char *what, *text;
    int code;
    std::string_view bytes = "";
  } cases[] = {
      {"text around, CR LF", "x\n-----BEGIN A B-----\r\nSGVs\r\nbG8=\r\n-----END A B-----y", 0,
       "Hello"},
      {"an empty body", "-----BEGIN A B----------END A B-----\n", 0},
      {"no block", "plain text", -1087},
      {"no end", "-----BEGIN A-----\nSGVs\n", -1087},
      {"no label", "-----BEGIN -----\n-----END -----", -1088},
      {"an open label", "-----BEGIN A-----\n-----END A", -1088},
      {"labels that differ in case", "-----BEGIN a-----\n-----END A-----", -1089},
      {"a blank in the body", "-----BEGIN A----- \nSGVs\n-----END A-----", -1090},
  };
  dovrik_test_plan(std::size(cases) + 1);
  const dovrik_arena_scope_t arena;
  for (const auto& c : cases) {
    // Left uninitialised: on failure the check passes only if the decoder itself sets `out` and
    // `len`.
    uint8_t* out;
    size_t len;
    char* label;
    const int rc = dovrik_pem_decode(c.text, arena, &out, &len, &label);
    dovrik_test_ok(
        rc == c.code && (rc ? !out && len == SIZE_MAX
                            : std::string_view(reinterpret_cast<char*>(out), len) == c.bytes &&
                                  std::string_view(label) == "A B"),
        c.what);
  }

  noise_t noise;
  bool same = dovrik_pem_encode("E", nullptr, 0, arena) ==
              std::string_view("-----BEGIN E-----\n-----END E-----\n");
  // 48 bytes fill a line of 64 characters, so these lengths cover both sides of the line ends at
  // 48, 96 and 144, and every remainder modulo 3.
  for (size_t len = 1; len < 150; len++) {
    const bytes_t data = noise.bytes(len);
    const auto bio = own(BIO_new(BIO_s_mem()), BIO_free_all);
    PEM_write_bio(bio.get(), "DATA", "", data.data(), long(len));
    char* text;
    // The text belongs to the BIO and is compared by its size.
    const size_t size = BIO_get_mem_data(bio.get(), &text);
    same &= std::string_view(text, size) == dovrik_pem_encode("DATA", data.data(), len, arena);
  }
  dovrik_test_ok(same, "writes what the peer writes");
  return dovrik_test_done();
}
