// compress/block_sort.h — the Burrows-Wheeler transform, in time linear in the block's length
// whatever it holds.
#pragma once

#include <cstddef>
#include <cstdint>

// How many words of scratch space a block of `len` bytes needs.
constexpr size_t dovrik_block_sort_scratch(size_t len) {
  return 4 * len + len / 4 + 1024;
}

// Sorts all rotations of the block (1 to 2^28 bytes) and replaces it by their last bytes. Returns
// the place of the rotation that is the block itself.
uint32_t dovrik_block_sort(uint8_t* block, uint32_t len, int32_t* scratch);

// Sorts the suffixes of a text of such a length: the scratch space then begins with their starts.
void dovrik_suffix_sort(const uint8_t* text, uint32_t len, int32_t* scratch);
