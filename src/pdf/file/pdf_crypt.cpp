/*
 * Unlocks an encrypted document and decrypts its strings and streams. read_lock() gathers the
 * entries of /Encrypt, and dovrik_pdf_crypt_unlock() tries the password on them, first by the
 * standard's rules and then by dovrik's own. The key and the two ciphers it settles on are kept in
 * `doc->crypt`, where dovrik_pdf_crypt_decrypt() finds them, so unlocking has to come first.
 */
#include "pdf/file/pdf_crypt.h"

#include "base/utf8.h"
#include "crypto/cipher/aes_gcm.h"
#include "pdf/file/pdf_doc_state.h"
#include "pdf/file/pdf_keys.h"
#include "pdf/file/pdf_object.h"
#include "pdf/pdf_encoding.h"

struct dovrik_pdf_crypt_t {
  enum cipher_t { none, rc4, aes_128, aes_256, own_rc4, own_cbc, own_gcm };

  dovrik_pdf_key_t key;
  // The own scheme sets `streams` alone, so under it strings pass through unchanged.
  cipher_t strings = none, streams = none;
};

namespace {

using crypt_t = dovrik_pdf_crypt_t;
using value_t = dovrik_pdf_value_t;

// The strings that lead to the key are in the clear.
std::string clear_string(const value_t& value) {
  std::string bytes;
  dovrik_pdf_parse_string(value, &bytes);
  return bytes;
}

// A revision or key length that isn't supported is 0.
dovrik_pdf_lock_t read_lock(dovrik_pdf_doc_t* doc, const value_t& dict) {
  const auto entry = [&](std::string_view key) { return dovrik_pdf_dict_get(doc, dict, key); };
  const int64_t revision = dovrik_pdf_integer(entry("R"));
  if (revision < 2 || revision > 6) return {};
  int64_t bits = dovrik_pdf_integer(entry("Length"));
  // A /Length below 1 is replaced: 40 bits for revision 2 or /V 1, else 128.
  if (bits < 1) bits = revision == 2 || dovrik_pdf_integer(entry("V")) == 1 ? 40 : 128;
  // With crypt filters the cipher decides, whatever /Length says.
  if (revision >= 4 && entry("CF").is_dict()) bits = revision == 4 ? 128 : 256;
  // 44 bits fail, as 44 % 8 is 4, and 256 pass only from revision 4 on.
  const bool usable = bits % 8 == 0 && bits >= 40 && bits <= (revision <= 3 ? 128 : 256);
  const auto id = dovrik_pdf_array_get(doc, dovrik_pdf_dict_get(doc, doc->trailer, "ID"), 0);
  return {.revision = static_cast<int>(revision),
          .key_len = usable ? static_cast<size_t>(bits / 8) : 0,
          .permissions = static_cast<int32_t>(dovrik_pdf_integer(entry("P"))),
          .encrypt_metadata = entry("EncryptMetadata").text != "false",
          .o = clear_string(entry("O")),
          .u = clear_string(entry("U")),
          .oe = clear_string(entry("OE")),
          .ue = clear_string(entry("UE")),
          .id = clear_string(id)};
}

// Finds the cipher for `use`, which is StrF or StmF. Below /V 4 it is RC4. From there on the name
// under `use` picks a filter in /CF, and the filter's /CFM picks the cipher: /AESV2 gives aes_128.
// An empty name or Identity means that nothing is encrypted.
int choose_cipher(dovrik_pdf_doc_t* doc, const value_t& dict, std::string_view use,
                  crypt_t::cipher_t* out) {
  *out = crypt_t::rc4;
  if (dovrik_pdf_dict_get_int(doc, dict, "V") < 4) return 0;
  const std::string name = dovrik_pdf_dict_get_name(doc, dict, use);
  const auto filter = dovrik_pdf_dict_get(doc, dovrik_pdf_dict_get(doc, dict, "CF"), name);
  const std::string method =
      name.empty() || name == "Identity" ? "None" : dovrik_pdf_dict_get_name(doc, filter, "CFM");
  static constexpr std::pair<std::string_view, crypt_t::cipher_t> methods[] = {
      {"None", crypt_t::none},
      {"V2", crypt_t::rc4},
      {"AESV2", crypt_t::aes_128},
      {"AESV3", crypt_t::aes_256}};
  for (const auto& [word, cipher] : methods)
    if (method == word) return *out = cipher, 0;
  return dovrik_pdf_fail(DOVRIK_ERR_PDF_ENCRYPTED, "the cipher '%s' is not supported",
                         method.c_str());
}

// Up to revision 4 a password is in PDFDocEncoding, but people type UTF-8.
dovrik_pdf_secret_t in_doc_encoding(std::string_view password) {
  dovrik_pdf_secret_t bytes;
  while (!password.empty()) {
    uint32_t code_point;
    password.remove_prefix(dovrik_utf8_decode(password.data(), password.size(), &code_point));
    // Looks for the byte that stands for the code point, so "ü", two bytes in UTF-8, becomes the
    // one byte 0xFC. A character that the encoding lacks ends the search at 0 and goes in as a
    // zero byte.
    int byte = 255;
    while (byte > 0 && dovrik_pdf_decode_byte(DOVRIK_PDF_ENC_PDFDOC, byte) != code_point) byte--;
    const char c = static_cast<char>(byte);
    bytes.append({&c, 1});
  }
  return bytes;
}

// The IV comes first, and the last byte tells how many are padding.
bool decrypt_aes(const dovrik_pdf_secret_t& key, std::string* data) {
  auto* bytes = reinterpret_cast<uint8_t*>(data->data());
  // An IV and one padded block make 32 bytes. Of anything shorter, 0 bytes or a lone IV of 16
  // count as empty data, and other sizes, such as 20, as damage.
  if (data->size() < 32) {
    const bool is_empty = data->size() % 16 == 0;
    data->clear();
    return is_empty;
  }
  // Bytes after the last whole block are left out: 50 bytes give 50 / 16 * 16 - 16 = 32 to
  // decrypt.
  const size_t len = data->size() / 16 * 16 - 16;
  if (dovrik_aes_cbc_decrypt_oneshot(key.data(), key.size(), bytes, bytes + 16, len, bytes + 16))
    return false;
  // With len = 32 and a last byte of 5, 43 bytes stay, or 27 once the IV is gone. A last byte over
  // 16 can't be a padding count, so then nothing is cut.
  const size_t padding = bytes[16 + len - 1];
  data->resize(16 + len - (padding <= 16 ? padding : 0));
  data->erase(0, 16);
  return true;
}

// Here the data brings no IV with it: the IV is the start of a SHA-256 over the object's seed,
// with generation 0. The CBC branch takes no padding off.
bool decrypt_own_aes(const crypt_t& crypt, int32_t object, std::string* data) {
  const dovrik_pdf_secret_t& key = crypt.key.bytes;
  const auto iv = dovrik_pdf_sha2(256, {dovrik_pdf_object_seed(crypt.key, object, 0)});
  auto* bytes = reinterpret_cast<uint8_t*>(data->data());
  if (crypt.streams == crypt_t::own_cbc)
    return data->empty() || !dovrik_aes_cbc_decrypt_oneshot(key.data(), key.size(), iv.data(),
                                                            bytes, data->size(), bytes);
  if (data->size() < 16) return true;
  // The last 16 bytes are the GCM tag, so 40 bytes hold 24 of content. The tag is cut off even
  // when the check fails.
  const size_t len = data->size() - 16;
  // Always 32 bytes of key: a shorter one goes on with zeros.
  const int rc = dovrik_aes_gcm_decrypt_oneshot(key.data(), 32, iv.data(), 12, nullptr, 0, bytes,
                                                len, bytes, bytes + len, 16);
  data->resize(len);
  return rc == 0;
}

bool decrypt(const crypt_t& crypt, crypt_t::cipher_t cipher, int32_t object, uint16_t generation,
             std::string* data) {
  const auto seed =
      dovrik_pdf_object_seed(crypt.key, object, cipher == crypt_t::own_rc4 ? 0 : generation);
  auto* bytes = reinterpret_cast<uint8_t*>(data->data());
  switch (cipher) {
    case crypt_t::none:
      break;
    case crypt_t::rc4:
      // The seed's length sets that of the RC4 key: a 5-byte document key plus 5 bytes of object
      // and generation number gives 10.
      dovrik_pdf_rc4(dovrik_pdf_md5({seed}).first(seed.size()), bytes, data->size());
      break;
    case crypt_t::aes_128:
      return decrypt_aes(dovrik_pdf_md5({seed, "sAlT"}), data);
    case crypt_t::aes_256:
      // This cipher takes the document's key as it is, so object and generation don't matter.
      return decrypt_aes(crypt.key.bytes, data);
    case crypt_t::own_rc4:
      dovrik_pdf_rc4(seed, bytes, data->size());
      break;
    case crypt_t::own_cbc:
    case crypt_t::own_gcm:
      return decrypt_own_aes(crypt, object, data);
  }
  return true;
}

}  // namespace

int dovrik_pdf_crypt_unlock(dovrik_pdf_doc_t* doc, std::string_view password) {
  const auto dict = dovrik_pdf_dict_get(doc, doc->trailer, "Encrypt");
  if (dict.error) return dict.error;
  const std::string handler = dovrik_pdf_dict_get_name(doc, dict, "Filter");
  // A missing /Filter passes as Standard.
  if (!handler.empty() && handler != "Standard")
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_ENCRYPTED, "the security handler %s is not supported",
                           handler.c_str());
  const dovrik_pdf_lock_t lock = read_lock(doc, dict);
  if (lock.key_len == 0)
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_ENCRYPTED, "its revision or key length is not supported");

  const auto crypt = std::make_shared<crypt_t>();
  // The password is tried as typed first, since some files were locked with its raw bytes, and up
  // to revision 4 once more in PDFDocEncoding. The own scheme is reached only when both fail.
  if (dovrik_pdf_standard_key(lock, password, &crypt->key) ||
      (lock.revision <= 4 &&
       dovrik_pdf_standard_key(lock, in_doc_encoding(password), &crypt->key))) {
    int rc = choose_cipher(doc, dict, "StrF", &crypt->strings);
    if (rc || (rc = choose_cipher(doc, dict, "StmF", &crypt->streams))) return rc;
  } else if (dovrik_pdf_own_key(lock, password, &crypt->key)) {
    crypt->streams = lock.revision <= 3   ? crypt_t::own_rc4
                     : lock.revision == 4 ? crypt_t::own_cbc
                                          : crypt_t::own_gcm;
  } else {
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_PASSWORD,
                           "the password is neither the user's nor the owner's");
  }
  // Set only now, so that a failed attempt leaves `doc->crypt` as it was.
  doc->crypt = crypt;
  return 0;
}

// Needs no password. /EncryptMetadata is told from revision 4 on and /V from 5 on; below that they
// are false and 0.
int dovrik_pdf_crypt_describe(dovrik_pdf_doc_t* doc, dovrik_pdf_encrypt_info_t* out) {
  const auto dict = dovrik_pdf_dict_get(doc, doc->trailer, "Encrypt");
  if (dict.error) return dict.error;
  const dovrik_pdf_lock_t lock = read_lock(doc, dict);
  *out = {
      lock.revision, static_cast<int32_t>(lock.key_len * 8),
      lock.revision >= 4 && lock.encrypt_metadata, lock.permissions,
      lock.revision >= 5 ? static_cast<int32_t>(dovrik_pdf_dict_get_int(doc, dict, "V", 0)) : 0};
  return 0;
}

int dovrik_pdf_crypt_decrypt(dovrik_pdf_doc_t* doc, int32_t object, dovrik_pdf_sealed_t what,
                             std::string* data) {
  // Without a key the lock check decides: a document that isn't encrypted gives 0 and keeps its
  // data as it is, a locked one gives the error.
  if (!doc->crypt) return dovrik_pdf_check_unlocked(doc);
  const crypt_t& crypt = *doc->crypt;
  const auto cipher = what == dovrik_pdf_sealed_t::string ? crypt.strings : crypt.streams;
  // `object` must be an index into the xref table, whose generation number goes into the key.
  if (decrypt(crypt, cipher, object, doc->xref[object].generation, data)) return 0;
  return dovrik_pdf_fail(DOVRIK_ERR_PDF_STREAM, "the encrypted data of object %d is damaged",
                         object);
}

bool dovrik_pdf_is_owner_password(const dovrik_pdf_doc_t* doc) {
  return doc && doc->crypt && doc->crypt->key.owner;
}
