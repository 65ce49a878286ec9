// A signature is a randomizer, a few-time FORS signature of the message, and d layers of Merkle
// trees whose one-time WOTS+ leaves each sign the root beneath. Signing and verifying walk the same
// road from the message up to the public root: the signer writes each piece just before the walk
// reads it. Names follow FIPS 205.
#include <cstring>

#include "base/byte_order.h"
#include "base/random.h"
#include "crypto/pq/pqc.h"
#include "crypto/pq/shake_stream.h"

namespace {

using params_t = dovrik_slh_dsa_params_t;

constexpr params_t small_128 = {16, 63, 7, 12, 14, 32, 64, 7856};
constexpr params_t fast_128 = {16, 66, 22, 6, 33, 32, 64, 17088};
constexpr params_t small_256 = {32, 64, 8, 14, 22, 64, 128, 29792};
constexpr params_t rows[] = {small_128, fast_128, small_256, small_128, small_256};

constexpr size_t max_n = 32, max_chains = 2 * max_n + 3, max_k = 33;
constexpr uint32_t chain_end = 15;
constexpr uint8_t empty_context[2] = {};

enum address_type_t { wots_hash, wots_pk, xmss_tree, fors_tree, fors_roots, wots_prf, fors_prf };

// The big-endian number in `count` bits of `bytes` from bit `first` on.
uint64_t bits_at(const uint8_t* bytes, size_t first, size_t count) {
  uint64_t value = 0;
  for (size_t i = first; i < first + count; i++)
    value = value << 1 | (bytes[i / 8] >> (7 - i % 8) & 1);
  return value;
}

class hypertree_t {
 public:
  // `sk_seed` is null for a verifier.
  hypertree_t(const params_t& p, const uint8_t* pk_seed, const uint8_t* sk_seed)
      : p_(p),
        n_(p.n),
        chains_(2 * n_ + 3),
        height_(p.h / p.d),
        pk_seed_(pk_seed),
        sk_seed_(sk_seed) {}

  void top_root(uint8_t* out) {
    layer_ = p_.d - 1;
    tree_ = 0;
    subtree(xmss_tree, height_, 0, out);
  }

  // Computes the root that `sig`, the signature behind its randomizer, leads to. A signer passes
  // the same place as `written`.
  void walk(const uint8_t* digest, const uint8_t* sig, uint8_t* written, uint8_t* root) {
    sig_ = sig;
    written_ = written;
    const size_t tree_bits = p_.h - height_,
                 leaf_at = whole_bytes(p_.k * p_.a) + whole_bytes(tree_bits);
    layer_ = 0;
    tree_ = bits_at(digest, leaf_at - tree_bits, tree_bits);
    leaf_ = uint32_t(bits_at(digest, leaf_at + whole_bytes(height_) - height_, height_));
    walk_fors(digest, root);
    for (; layer_ < p_.d; layer_++) {
      walk_wots(root);
      climb(xmss_tree, height_, leaf_, root);
      leaf_ = uint32_t(tree_ & ((1u << height_) - 1));
      tree_ >>= height_;
    }
  }

 private:
  static size_t whole_bytes(size_t bits) { return (bits + 7) / 8 * 8; }

  // F, H, T and PRF are one function: SHAKE256 of the public seed, an address and `count` values.
  void hash(address_type_t type, uint32_t key_pair, uint32_t major, uint32_t minor,
            const uint8_t* in, size_t count, uint8_t* out) const {
    uint8_t address[32] = {};
    dovrik_store_be32(address, layer_);
    dovrik_store_be64(address + 8, tree_);
    dovrik_store_be32(address + 16, type);
    dovrik_store_be32(address + 20, key_pair);
    dovrik_store_be32(address + 24, major);
    dovrik_store_be32(address + 28, minor);
    dovrik_shake256_parts({{pk_seed_, n_}, address, {in, count * n_}}, out, n_);
  }

  void run_chain(uint32_t leaf, uint32_t chain, uint32_t from, uint32_t to, uint8_t* value) const {
    for (uint32_t step = from; step < to; step++)
      hash(wots_hash, leaf, chain, step, value, 1, value);
  }

  void start_chain(uint32_t leaf, uint32_t chain, uint32_t steps, uint8_t* value) const {
    hash(wots_prf, leaf, chain, 0, sk_seed_, 1, value);
    run_chain(leaf, chain, 0, steps, value);
  }

  void join(address_type_t type, int height, uint32_t index, const uint8_t* pair,
            uint8_t* out) const {
    hash(type, type == fors_tree ? leaf_ : 0, height, index, pair, 2, out);
  }

  // A node of an XMSS or FORS tree, from the secret seed.
  void subtree(address_type_t type, int height, uint32_t index, uint8_t* out) const {
    if (height > 0) {
      uint8_t pair[2 * max_n];
      subtree(type, height - 1, 2 * index, pair);
      subtree(type, height - 1, 2 * index + 1, pair + n_);
      join(type, height, index, pair, out);
    } else if (type == fors_tree) {
      hash(fors_prf, leaf_, 0, index, sk_seed_, 1, out);
      hash(fors_tree, leaf_, 0, index, out, 1, out);
    } else {
      uint8_t ends[max_chains * max_n];
      for (uint32_t i = 0; i < chains_; i++) start_chain(index, i, chain_end, ends + i * n_);
      hash(wots_pk, index, 0, 0, ends, chains_, out);
    }
  }

  // Takes the next value of the signature, which a signer has `make` write first.
  template <class Fn>
  void next(uint8_t* out, Fn make) {
    if (written_) {
      make(written_);
      written_ += n_;
    }
    memcpy(out, sig_, n_);
    sig_ += n_;
  }

  // Turns leaf `index` into its tree's root along the authentication path.
  void climb(address_type_t type, int height, uint32_t index, uint8_t* node) {
    for (int level = 0; level < height; level++, index /= 2) {
      uint8_t pair[2 * max_n];
      memcpy(pair + index % 2 * n_, node, n_);
      next(pair + (1 - index % 2) * n_,
           [&](uint8_t* out) { subtree(type, level, index ^ 1, out); });
      join(type, level + 1, index / 2, pair, node);
    }
  }

  void walk_fors(const uint8_t* digest, uint8_t* public_key) {
    uint8_t roots[max_k * max_n];
    for (int i = 0; i < p_.k; i++) {
      const uint32_t index = uint32_t(i << p_.a | bits_at(digest, i * p_.a, p_.a));
      uint8_t* node = roots + i * n_;
      next(node, [&](uint8_t* out) { hash(fors_prf, leaf_, 0, index, sk_seed_, 1, out); });
      hash(fors_tree, leaf_, 0, index, node, 1, node);
      climb(fors_tree, p_.a, index, node);
    }
    hash(fors_roots, leaf_, 0, 0, roots, p_.k, public_key);
  }

  // Turns a signed node into the leaf that signed it.
  void walk_wots(uint8_t* node) {
    uint8_t digits[max_n + 2], ends[max_chains * max_n];
    uint32_t checksum = 0;
    memcpy(digits, node, n_);
    for (size_t i = 0; i < 2 * n_; i++) checksum += chain_end - bits_at(digits, 4 * i, 4);
    dovrik_store_be16(digits + n_, uint16_t(checksum << 4));
    for (uint32_t i = 0; i < chains_; i++) {
      const uint32_t digit = uint32_t(bits_at(digits, 4 * i, 4));
      next(ends + i * n_, [&](uint8_t* out) { start_chain(leaf_, i, digit, out); });
      run_chain(leaf_, i, digit, chain_end, ends + i * n_);
    }
    hash(wots_pk, leaf_, 0, 0, ends, chains_, node);
  }

  const params_t& p_;
  const size_t n_, chains_;
  const int height_;  // of one layer's trees
  const uint8_t *pk_seed_, *sk_seed_, *sig_ = nullptr;
  uint8_t* written_ = nullptr;
  int layer_ = 0;
  uint64_t tree_ = 0;
  uint32_t leaf_ = 0;
};

std::span<const uint8_t> bytes(const void* data, size_t len) {
  return {static_cast<const uint8_t*>(data), len};
}

void hash_message(const params_t& p, const uint8_t* randomizer, const uint8_t* pk, const void* msg,
                  size_t msg_len, uint8_t (&digest)[64]) {
  dovrik_shake256_parts(
      {bytes(randomizer, p.n), bytes(pk, p.pk_len), empty_context, bytes(msg, msg_len)}, digest,
      sizeof digest);
}

}  // namespace

const params_t* dovrik_slh_dsa_get_params(unsigned index) {
  return index < std::size(rows) ? &rows[index] : nullptr;
}

int dovrik_slh_dsa_keygen_internal(unsigned index, const uint8_t* sk_seed, const uint8_t* sk_prf,
                                   const uint8_t* pk_seed, uint8_t* pk, uint8_t* sk) {
  const params_t* p = dovrik_slh_dsa_get_params(index);
  if (!p || !sk_seed || !sk_prf || !pk_seed || !pk || !sk) return DOVRIK_ERR_SLH_DSA_ARG;
  memcpy(pk, pk_seed, p->n);
  hypertree_t(*p, pk_seed, sk_seed).top_root(pk + p->n);
  memcpy(sk, sk_seed, p->n);
  memcpy(sk + p->n, sk_prf, p->n);
  memcpy(sk + 2 * p->n, pk, p->pk_len);
  return 0;
}

int dovrik_slh_dsa_keygen(unsigned index, uint8_t* pk, uint8_t* sk) {
  uint8_t seeds[3][max_n];
  if (dovrik_random_strong(seeds, sizeof seeds) != 0) return DOVRIK_ERR_SLH_DSA_ARG;
  return dovrik_slh_dsa_keygen_internal(index, seeds[0], seeds[1], seeds[2], pk, sk);
}

int dovrik_slh_dsa_sign(unsigned index, const uint8_t* sk, const void* msg, size_t msg_len,
                        uint8_t* sig) {
  const params_t* p = dovrik_slh_dsa_get_params(index);
  if (!p || !sk || !msg || !sig) return DOVRIK_ERR_SLH_DSA_ARG;
  const uint8_t *sk_prf = sk + p->n, *pk = sk + 2 * p->n;
  uint8_t digest[64], root[max_n];
  dovrik_shake256_parts({bytes(sk_prf, p->n), bytes(pk, p->n), empty_context, bytes(msg, msg_len)},
                        sig, p->n);
  hash_message(*p, sig, pk, msg, msg_len, digest);
  hypertree_t(*p, pk, sk).walk(digest, sig + p->n, sig + p->n, root);
  return 0;
}

int dovrik_slh_dsa_verify(unsigned index, const uint8_t* pk, const void* msg, size_t msg_len,
                          const uint8_t* sig) {
  const params_t* p = dovrik_slh_dsa_get_params(index);
  if (!p || !pk || !msg || !sig) return DOVRIK_ERR_SLH_DSA_ARG;
  uint8_t digest[64], root[max_n];
  hash_message(*p, sig, pk, msg, msg_len, digest);
  hypertree_t(*p, pk, nullptr).walk(digest, sig + p->n, nullptr, root);
  return memcmp(root, pk + p->n, p->n) == 0 ? 0 : DOVRIK_ERR_SLH_DSA_VERIFY;
}
