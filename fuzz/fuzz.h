// fuzz/fuzz.h — the frame of a fuzz target:
//
//   DOVRIK_FUZZ(input) { … dovrik_fuzz_require(what must hold); }
#pragma once

#include <cstdint>
#include <cstdlib>
#include <string>
#include <string_view>

// `input` is a view of exactly the bytes given, so that reading past its end is found.
#define DOVRIK_FUZZ(input)                                                  \
  static void fuzz_one(std::string_view);                                   \
  extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) { \
    fuzz_one({reinterpret_cast<const char*>(data), size});                  \
    return 0;                                                               \
  }                                                                         \
  static void fuzz_one(std::string_view input)

inline void dovrik_fuzz_require(bool holds) {
  if (!holds) abort();
}
