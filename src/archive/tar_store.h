// archive/tar_store.h — valid .xz and Zstandard around data that is not made smaller, but for runs
// of one byte in Zstandard. Both are encoders in the sense of compress/compress.h.
#pragma once

#include "compress/compress.h"

dovrik_sink_t* dovrik_tar_store_xz(dovrik_arena_t* arena, dovrik_sink_t* out);
dovrik_sink_t* dovrik_tar_store_zstd(dovrik_arena_t* arena, dovrik_sink_t* out);
