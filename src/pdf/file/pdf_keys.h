// pdf/file/pdf_keys.h — from a password to the key of an encrypted file, and from that to the key
// of an object. Knows nothing of documents; pdf_crypt.h tells of the two schemes.
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

// A password, key or digest; wiped when it goes.
class dovrik_pdf_secret_t {
 public:
  dovrik_pdf_secret_t() = default;
  dovrik_pdf_secret_t(std::string_view bytes) : size_(bytes.copy(chars(), sizeof bytes_)) {}
  dovrik_pdf_secret_t(const dovrik_pdf_secret_t&) = default;
  dovrik_pdf_secret_t& operator=(const dovrik_pdf_secret_t&) = default;
  ~dovrik_pdf_secret_t() { explicit_bzero(bytes_, sizeof bytes_); }

  uint8_t* data() { return bytes_; }
  const uint8_t* data() const { return bytes_; }
  size_t size() const { return size_; }
  void resize(size_t size) { size_ = size; }  // to at most 128
  void append(std::string_view more) { size_ += more.copy(chars() + size_, sizeof bytes_ - size_); }
  std::string_view first(size_t count) const { return std::string_view(*this).substr(0, count); }
  operator std::string_view() const { return {reinterpret_cast<const char*>(bytes_), size_}; }

 private:
  char* chars() { return reinterpret_cast<char*>(bytes_); }

  uint8_t bytes_[128] = {};
  size_t size_ = 0;
};

// The entries of /Encrypt, and the file's first /ID.
struct dovrik_pdf_lock_t {
  int revision;    // 2 to 6
  size_t key_len;  // in bytes, 5 to 32
  int32_t permissions;
  bool encrypt_metadata;
  std::string o, u, oe, ue, id;
};

struct dovrik_pdf_key_t {
  dovrik_pdf_secret_t bytes;
  bool owner = false;  // it came from the owner's password
};

// False when the password is neither the user's nor the owner's.
bool dovrik_pdf_standard_key(const dovrik_pdf_lock_t& lock, std::string_view password,
                             dovrik_pdf_key_t* out);
bool dovrik_pdf_own_key(const dovrik_pdf_lock_t& lock, std::string_view password,
                        dovrik_pdf_key_t* out);

// The file's key, followed by the object's number and generation: what its own key is made from.
dovrik_pdf_secret_t dovrik_pdf_object_seed(const dovrik_pdf_key_t& key, int32_t object,
                                           uint16_t generation);

// Digests of the pieces, one after another. `bits` is 256, 384 or 512.
dovrik_pdf_secret_t dovrik_pdf_md5(std::initializer_list<std::string_view> pieces);
dovrik_pdf_secret_t dovrik_pdf_sha2(int bits, std::initializer_list<std::string_view> pieces);

void dovrik_pdf_rc4(std::string_view key, uint8_t* data, size_t len);  // in place
