/*
 * Turns a password into the key of an encrypted file and proves it against the entries of the
 * lock. Each of the two schemes has an older form on MD5 and RC4 and a newer one on SHA-2 and AES,
 * chosen by revision. A form derives a candidate key, recomputes or decrypts a known value with it
 * and compares that with /U or /O; derive() hands the key out only after such a match. Keys and
 * digests travel as secret_t, which wipes itself, and the other buffers that held secrets are
 * wiped by hand.
 */
#include "pdf/file/pdf_keys.h"

#include <numeric>
#include <vector>

#include "base/byte_order.h"
#include "crypto/cipher/aes.h"
#include "crypto/hash/sha2_choice.h"
#include "crypto/secret.h"
#include "pdf/file/pdf_md5.h"
#include "pdf/file/pdf_rc4.h"

namespace {

using secret_t = dovrik_pdf_secret_t;
using lock_t = dovrik_pdf_lock_t;
using view_t = std::string_view;

// The length is given because the bytes contain zeros: a plain literal would end after nine.
constexpr view_t padding(
    "\x28\xbf\x4e\x5e\x4e\x75\x8a\x41\x64\x00\x4e\x56\xff\xfa\x01\x08"
    "\x2e\x2e\x00\xb6\xd0\x68\x3e\x80\x2f\x0c\xa9\xfe\x64\x53\x69\x7a",
    32);

// Clamping the start keeps substr() from throwing on a short entry. The piece is then short or
// empty, and agree() turns it down.
view_t piece(view_t bytes, size_t start, size_t len) {
  return bytes.substr(std::min(start, bytes.size()), len);
}

bool agree(view_t a, view_t b, size_t len) {
  return a.size() >= len && b.size() >= len && a.substr(0, len) == b.substr(0, len);
}

// Always 32 bytes: "abc" is followed by the first 29 of the padding, an empty password becomes the
// whole padding, and what goes beyond 32 is cut.
secret_t padded(view_t password) {
  secret_t bytes(password.substr(0, 32));
  bytes.append(padding.substr(0, 32 - bytes.size()));
  return bytes;
}

// RC4 under the key XOR 0, 1, ... The passes commute, so this also undoes itself.
secret_t rc4_passes(view_t key, secret_t data, int passes) {
  for (int pass = 0; pass < passes; pass++) {
    // A fresh copy for every pass, so that the XORs don't add up. Pass 0 leaves the key as it is,
    // which makes a single pass plain RC4.
    secret_t changed(key);
    for (size_t i = 0; i < changed.size(); i++) changed.data()[i] ^= pass;
    dovrik_pdf_rc4(changed, data.data(), data.size());
  }
  return data;
}

// With an IV of zeros. Empty when the key or the length doesn't suit AES.
secret_t aes_decrypt(const secret_t& key, secret_t data) {
  constexpr uint8_t iv[16] = {};
  // An empty result stands for failure: neither agree() nor the size check in standard_sha2_key()
  // accepts it.
  if (dovrik_aes_cbc_decrypt_oneshot(key.data(), key.size(), iv, data.data(), data.size(),
                                     data.data()))
    data.resize(0);
  return data;
}

// Fifty more rounds from revision 3 on, each over `kept` bytes of the last.
secret_t stretch(const lock_t& lock, secret_t digest, size_t kept) {
  for (int round = 0; lock.revision >= 3 && round < 50; round++)
    digest = dovrik_pdf_md5({digest.first(kept)});
  // Revision 2 has keys of 5 bytes whatever key_len says. For the others a digest of 16 bytes is
  // the upper bound.
  return digest.first(lock.revision == 2 ? 5 : lock.key_len);
}

// Binds the key to the password, /O, the permissions and the file's ID, so a change to one of them
// gives another key. The four 0xff bytes join in only from revision 4 on, when the metadata is
// left unencrypted.
secret_t md5_key(const lock_t& lock, view_t password, size_t kept) {
  char permissions[4];
  dovrik_store_le32(permissions, static_cast<uint32_t>(lock.permissions));
  const view_t clear_metadata =
      lock.revision >= 4 && !lock.encrypt_metadata ? "\xff\xff\xff\xff" : "";
  return stretch(
      lock,
      dovrik_pdf_md5(
          {padded(password), piece(lock.o, 0, 32), {permissions, 4}, lock.id, clear_metadata}),
      kept);
}

// ---- The standard handler

bool standard_md5_key(const lock_t& lock, view_t password, dovrik_pdf_key_t* out) {
  // Revision 2 encrypts the bare padding once to get /U; later ones encrypt a digest of padding
  // and ID in 20 passes.
  const int passes = lock.revision == 2 ? 1 : 20;
  const secret_t proof =
      lock.revision == 2 ? secret_t(padding) : dovrik_pdf_md5({padding, lock.id});
  const secret_t owner_key = stretch(lock, dovrik_pdf_md5({padded(password)}), lock.key_len);
  // /O is the user's password, encrypted with the owner's.
  const secret_t recovered = rc4_passes(owner_key, piece(lock.o, 0, 32), passes);
  // The owner is tried first, so a password that serves as both counts as the owner's. What /O
  // yields is already 32 bytes long and passes through padded() unchanged.
  for (const bool owner : {true, false}) {
    *out = {md5_key(lock, owner ? view_t(recovered) : password, lock.key_len), owner};
    if (agree(rc4_passes(out->bytes, proof, passes), lock.u, 16)) return true;
  }
  return false;
}

secret_t sha2_hash(const lock_t& lock, view_t password, view_t salt, view_t user) {
  secret_t hash = dovrik_pdf_sha2(256, {password, salt, user});
  // Room for 64 copies of the longest password that derive() lets through, the longest digest and
  // 48 bytes of /U.
  std::vector<uint8_t> block(64 * (127 + 64 + 48));
  // Revision 5 skips the loop. Revision 6 runs at least 64 rounds and goes on while the last
  // encrypted byte is too large: with `round` at 64, a byte of 33 brings another round and 32 ends
  // it. A byte is at most 255, so it ends by round 287.
  for (int round = 0, last = 0; lock.revision == 6 && (round < 64 || last > round - 32); round++) {
    uint8_t* end = block.data();
    for (int i = 0; i < 64; i++)
      for (const view_t part : {password, view_t(hash), user})
        end = std::copy(part.begin(), part.end(), end);
    // 64 equal copies make the length a multiple of 16, so CBC needs no padding.
    const size_t len = end - block.data();
    dovrik_aes_cbc_encrypt_oneshot(hash.data(), 16, hash.data() + 16, block.data(), len,
                                   block.data());
    // The first 16 bytes, taken as one big number modulo 3, choose the digest. Since 256 leaves 1
    // when divided by 3, the sum of the bytes has the same remainder: 0, 1 or 2 gives 256, 384 or
    // 512 bits.
    const int bits = 256 + 128 * (std::accumulate(block.data(), block.data() + 16, 0) % 3);
    hash = dovrik_pdf_sha2(bits, {{reinterpret_cast<char*>(block.data()), len}});
    last = end[-1];
  }
  explicit_bzero(block.data(), block.size());
  return hash.first(32);
}

// /O and /U are a hash, its salt, and the salt for the key that decrypts /OE or /UE.
bool standard_sha2_key(const lock_t& lock, view_t password, dovrik_pdf_key_t* out) {
  for (const bool owner : {true, false}) {
    // The owner's hashes also cover the first 48 bytes of /U, which ties /O to that user entry.
    const view_t entry = owner ? lock.o : lock.u, user = owner ? piece(lock.u, 0, 48) : "";
    if (!agree(sha2_hash(lock, password, piece(entry, 32, 8), user), entry, 32)) continue;
    const secret_t outer = sha2_hash(lock, password, piece(entry, 40, 8), user);
    *out = {aes_decrypt(outer, piece(owner ? lock.oe : lock.ue, 0, 32)), owner};
    if (out->bytes.size() == 32) return true;
  }
  return false;
}

// ---- Our own scheme

bool own_md5_key(const lock_t& lock, view_t password, dovrik_pdf_key_t* out) {
  // The known value is the padding: encrypted under the right key, it begins with the 16 bytes of
  // the entry.
  const auto proves = [](view_t key, view_t entry) {
    return agree(rc4_passes(key, padding, 20), entry, 16);
  };
  *out = {md5_key(lock, password, 16), false};
  // Here the user comes first, so a password that serves as both counts as the user's.
  if (proves(out->bytes, lock.u)) return true;
  const secret_t owner_key = dovrik_pdf_md5({padded(password)}).first(out->bytes.size());
  *out = {md5_key(lock, rc4_passes(owner_key, piece(lock.o, 0, 32), 20), 16), true};
  // Both must hold: the password fits /O, and the key derived from what /O yields fits /U.
  return proves(owner_key, lock.o) && proves(out->bytes, lock.u);
}

bool own_sha2_key(const lock_t& lock, view_t password, dovrik_pdf_key_t* out) {
  const int bits = lock.revision == 6 ? 384 : 256, rounds = lock.revision == 6 ? 64 : 50;
  secret_t hash =
      dovrik_pdf_sha2(bits, {password, piece(lock.o, 0, 32), piece(lock.u, 0, 32), lock.id});
  for (int round = 0; round < rounds; round++) hash = dovrik_pdf_sha2(bits, {hash});
  out->bytes = hash.first(lock.key_len);
  // An entry holds 16 bytes at its start and the same bytes encrypted at offset 32; the right key
  // makes them equal.
  const auto proves = [&](view_t entry) {
    return agree(aes_decrypt(out->bytes, piece(entry, 32, 16)), entry, 16);
  };
  out->owner = proves(lock.o);
  return proves(lock.u);
}

// Cuts the password to 127 bytes, on which the buffer in sha2_hash() relies, and leaves *out
// untouched on failure, though the schemes write their failed candidates.
bool derive(bool (*scheme)(const lock_t&, view_t, dovrik_pdf_key_t*), const lock_t& lock,
            view_t password, dovrik_pdf_key_t* out) {
  dovrik_pdf_key_t key;
  if (!scheme(lock, password.substr(0, 127), &key)) return false;
  *out = key;
  return true;
}

}  // namespace

bool dovrik_pdf_standard_key(const lock_t& lock, view_t password, dovrik_pdf_key_t* out) {
  return derive(lock.revision <= 4 ? standard_md5_key : standard_sha2_key, lock, password, out);
}

// The border differs from the standard handler's: revision 4 is MD5 there and SHA-2 here.
bool dovrik_pdf_own_key(const lock_t& lock, view_t password, dovrik_pdf_key_t* out) {
  return derive(lock.revision <= 3 ? own_md5_key : own_sha2_key, lock, password, out);
}

secret_t dovrik_pdf_object_seed(const dovrik_pdf_key_t& key, int32_t object, uint16_t generation) {
  char tail[8];
  // Three bytes of the number and two of the generation, lowest first: object 12, generation 1
  // gives 0c 00 00 01 00.
  dovrik_store_le64(tail, (object & 0xffffff) | uint64_t{generation} << 24);
  secret_t seed = key.bytes;
  seed.append({tail, 5});
  return seed;
}

secret_t dovrik_pdf_md5(std::initializer_list<view_t> pieces) {
  secret_t digest;
  dovrik_md5_ctx_t ctx;
  dovrik_md5_init(&ctx);
  for (const view_t part : pieces) dovrik_md5_update(&ctx, part.data(), part.size());
  dovrik_md5_final(&ctx, digest.data());
  dovrik_secret_wipe(ctx);
  digest.resize(16);
  return digest;
}

secret_t dovrik_pdf_sha2(int bits, std::initializer_list<view_t> pieces) {
  secret_t digest;
  // 256, 384 and 512 bits become the selectors 0, 1 and 2.
  digest.resize(dovrik_sha2_digest((bits - 256) / 128, pieces, digest.data()));
  return digest;
}

void dovrik_pdf_rc4(view_t key, uint8_t* data, size_t len) {
  dovrik_rc4_t state;
  dovrik_rc4_init(&state, reinterpret_cast<const uint8_t*>(key.data()), key.size());
  dovrik_rc4_crypt(&state, data, data, len);
  dovrik_secret_wipe(state);
}
