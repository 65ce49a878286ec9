// That the peer reads these records is proved by tls_session_test.cpp.
#include "crypto/tls/tls_record.h"

#include "crypto/crypto_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

// Seals with one state and opens with a copy of it. Two results for each of four ciphers and one
// for the headers make the nine of the plan.
int test_tls_record() {
  dovrik_test_plan(9);
  const bytes_t data = noise_t().bytes(dovrik_tls_max_plain + 1);
  bytes_t sealed(dovrik_tls_max_fragment), opened(sealed.size());
  for (const int cipher : {1, 2, 3, 4}) {
    dovrik_tls_record_t writer = {};
    const size_t key_len = cipher % 2 ? 16 : 32;
    if (cipher < 3) dovrik_tls_record_set_aead(&writer, data.data(), key_len, &data[40]);
    if (cipher > 2) dovrik_tls_record_set_cbc(&writer, data.data(), key_len, &data[40], 32);
    dovrik_tls_record_t reader = writer;
    size_t sealed_len, opened_len;
    const auto seal = [&](size_t len) {
      return (cipher < 3 ? dovrik_tls_record_gcm_encrypt : dovrik_tls_record_cbc_encrypt)(
          &writer, 23, data.data(), len, sealed.data(), sealed.size(), &sealed_len);
    };
    const auto open = [&](uint8_t type = 23) {
      return (cipher < 3 ? dovrik_tls_record_gcm_decrypt : dovrik_tls_record_cbc_decrypt)(
          &reader, type, sealed.data(), sealed_len, opened.data(), opened.size(), &opened_len);
    };
    // One byte above the limit. If this refusal were counted, the writer would stand at 1 and the
    // reader at 0, and the first open() below would fail.
    bool good = seal(data.size()) == DOVRIK_ERR_TLS_RECORD_SIZE;
    for (const size_t len : {0, 15, 16, 16384})
      good &= !seal(len) && !open() && opened_len == len &&
              std::equal(&data[0], &data[len], &opened[0]);
    dovrik_test_ok(good, "lengths up to the limit");

    // The reader has opened four records and stands at 4, but the record still in `sealed` was
    // made as number 3, so a second opening fails. The new one is number 4 on both sides and fails
    // for its type alone.
    good =
        open() == DOVRIK_ERR_TLS_RECORD_AUTH && !seal(20) && open(21) == DOVRIK_ERR_TLS_RECORD_AUTH;
    for (size_t i = 0; i < sealed_len; i++) {
      sealed[i] ^= 0x80;
      good &= open() == DOVRIK_ERR_TLS_RECORD_AUTH;
      sealed[i] ^= 0x80;
    }
    // The last open() succeeds only if none of the failures raised the reader's seq.
    dovrik_test_ok(good && !open(),
                   "a replay, another type and any changed byte fail, and don't count");
  }
  dovrik_tls_record_header_t header;
  const auto parse = [&](const bytes_t& b) {
    return dovrik_tls_record_parse_header(b.data(), b.size(), &header);
  };
  // 0x4800 is 18432, the largest length that passes; 0x4801 is one more.
  dovrik_test_ok(parse(unhex("17030348")) == DOVRIK_ERR_TLS_RECORD_SHORT &&
                     parse(unhex("1703010001")) == DOVRIK_ERR_TLS_RECORD_VERSION &&
                     parse(unhex("1703034801")) == DOVRIK_ERR_TLS_RECORD_SIZE &&
                     !parse(unhex("1703034800")) && header.length == 18432,
                 "headers");
  return dovrik_test_done();
}
