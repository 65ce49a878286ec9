/*
 * Compares ML-DSA and SLH-DSA with known results, then tries altered signatures and bad arguments.
 * For each parameter set it derives keys from a fixed seed, signs "abc" and hashes public key and
 * signature together. The verify lambdas read the shared buffers afresh at each call, so a check
 * can alter these in place. The 14 planned results are three for each ML-DSA level, two for each
 * of two SLH-DSA rows, and one for arguments.
 */
#include "crypto/pq/pqc.h"

#include "crypto/crypto_testing.h"
#include "selftest/tap.h"

using namespace crypto_testing;

namespace {

// For each level, what another implementation makes of a seed of 32 bytes 7: the hash of the public
// key and of the signature of "abc" in the context "x".
constexpr const char* ml_dsa_known[] = {
    "c56271cc66d18e48d6de66688dcf46ac64572ede020f3d4384d4b991235ded4c",
    "81191b822ed214f1274fb6a8f350b4da3b93ccdd5af6e81ef91f408ebeede662",
    "93b3d6a003181dbb3bc893978a90f5fbab7d633dbf3a6fc97018e75e798db50f",
};

// The same for the first two rows, with seeds of bytes 7 and no context.
constexpr const char* slh_dsa_known[] = {
    "c480f1986036f4a9357108f094d5c8243442e2432aa56f4ea793e1bbcd8e1058",
    "a02398aaa8f86fa7b22573502f3cb32757049931f00dfee32e2b0653679e3f1d",
};

const uint8_t* sevens() {
  static const bytes_t seed(32, 7);
  return seed.data();
}

// Flips a bit at both ends of the signature and at places between.
template <class Fn>
bool changes_are_refused(bytes_t& sig, int code, Fn verify) {
  bool refused = true;
  for (size_t i = 0; i <= 20; i++) {
    // i = 0 picks the first byte and i = 20 the last; in 2420 bytes, i = 1 picks byte 120.
    uint8_t& byte = sig[(sig.size() - 1) * i / 20];
    byte ^= 1;
    refused &= verify() == code;
    // Restoring the bit means each round tests a single change, and the caller gets its signature
    // back whole.
    byte ^= 1;
  }
  return refused;
}

void check_ml_dsa(unsigned level) {
  const auto& p = *dovrik_ml_dsa_get_params(level);
  bytes_t pk(p.pk_len), sk(p.sk_len), sig(p.sig_len);
  // Has 256 bytes so that the overlong context of `verify(256)` is backed by a real buffer.
  const char ctx[256] = "x";
  auto verify = [&](size_t ctx_len = 1) {
    return dovrik_ml_dsa_verify(level, &pk[0], "abc", 3, ctx, ctx_len, &sig[0]);
  };
  dovrik_ml_dsa_keygen_internal(level, sevens(), &pk[0], &sk[0]);
  dovrik_ml_dsa_sign_internal(level, &sk[0], "abc", 3, ctx, 1, bytes_t(32).data(), &sig[0]);
  dovrik_test_ok(peer_digest(EVP_sha256(), pk + sig) == unhex(ml_dsa_known[level]) && verify() == 0,
                 "ML-DSA: a known key and signature");
  dovrik_test_ok(
      verify(0) == -1171 && verify(256) == -1172 && changes_are_refused(sig, -1171, verify),
      "ML-DSA: another context, changed bits");

  auto sign = [&] { return dovrik_ml_dsa_sign(level, &sk[0], "abc", 3, &sig[0]); };
  const bool fresh = dovrik_ml_dsa_keygen(level, &pk[0], &sk[0]) == 0 && sign() == 0;
  // Spoils the first coefficient of s1: its low 3 bits decode to 2 - 7 = -5, or its low 4 bits to
  // 4 - 15 = -11, both out of range. The verification after the refusal shows that the earlier
  // signature is still in `sig`.
  sk[128] = 0xff;
  dovrik_test_ok(fresh && sign() == -1170 && verify(0) == 0,
                 "ML-DSA: a fresh key signs, one out of range writes nothing");
}

void check_slh_dsa(unsigned index) {
  const auto& p = *dovrik_slh_dsa_get_params(index);
  bytes_t pk(p.pk_len), sk(p.sk_len), sig(p.sig_len);
  auto verify = [&](const char* msg = "abc") {
    return dovrik_slh_dsa_verify(index, &pk[0], msg, 3, &sig[0]);
  };
  // These rows have n = 16, so only half of the 32 bytes is read for each seed.
  dovrik_slh_dsa_keygen_internal(index, sevens(), sevens(), sevens(), &pk[0], &sk[0]);
  dovrik_slh_dsa_sign(index, &sk[0], "abc", 3, &sig[0]);
  dovrik_test_ok(
      peer_digest(EVP_sha256(), pk + sig) == unhex(slh_dsa_known[index]) && verify() == 0,
      "SLH-DSA: a known key and signature");
  dovrik_test_ok(verify("abd") == -1181 && changes_are_refused(sig, -1181, verify),
                 "SLH-DSA: another message, changed bits");
}

}  // namespace

int test_pqc() {
  dovrik_test_plan(14);
  for (unsigned level = 0; level < 3; level++) check_ml_dsa(level);
  for (unsigned index = 0; index < 2; index++) check_slh_dsa(index);
  uint8_t unused[1];
  // 3 and 5 are the first numbers past the end of each table.
  dovrik_test_ok(dovrik_ml_dsa_keygen(3, unused, unused) == -1170 &&
                     dovrik_slh_dsa_keygen(5, unused, unused) == -1180 &&
                     dovrik_slh_dsa_keygen(0, nullptr, nullptr) == -1180,
                 "unknown rows, missing buffers");
  return dovrik_test_done();
}
