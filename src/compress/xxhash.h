// compress/xxhash.h — XXH32 and XXH64 with seed 0, the checksums of LZ4 and Zstandard.
#pragma once

#include <cstddef>
#include <cstdint>

template <class Word>
class dovrik_xxhash_t {
 public:
  dovrik_xxhash_t();

  void add(const uint8_t* data, size_t len);  // in pieces of any size
  Word value() const;                         // of all that was added

 private:
  static constexpr size_t stripe = 4 * sizeof(Word);

  void add_stripes(const uint8_t* data, size_t count);

  Word lanes_[4];
  uint64_t total_ = 0;
  uint8_t tail_[stripe] = {};
};

using dovrik_xxh32_t = dovrik_xxhash_t<uint32_t>;
using dovrik_xxh64_t = dovrik_xxhash_t<uint64_t>;

template <>
uint32_t dovrik_xxh32_t::value() const;
template <>
uint64_t dovrik_xxh64_t::value() const;
