// compress/compress_lzma2.h — decodes bare LZMA2 data, as 7z holds it and .xz files wrap it. There
// is no encoder. Dictionaries above 64 MiB are refused.
#pragma once

#include "compress/compress.h"

// The dictionary's size that a property byte stands for; 0 for a byte that names none.
constexpr uint32_t dovrik_compress_lzma2_dict_size(uint8_t property) {
  return property > 40    ? 0
         : property == 40 ? UINT32_MAX
                          : (2u | (property & 1)) << (property / 2 + 11);
}

// Chunks up to their end mark; takes nothing of `in` beyond it.
dovrik_source_t* dovrik_compress_lzma2_reader(dovrik_arena_t* arena, dovrik_source_t* in,
                                              uint8_t property);

// Has such a reader begin anew with the next chunks of its input, in the memory that it has.
// Without a dictionary's size, which is 0 then, only stored chunks are read.
void dovrik_compress_lzma2_restart(dovrik_source_t* reader, uint32_t dict_size);
