// Checksums beside zlib.
// needs: zlib1g-dev
// links: z
#include <benchmark/benchmark.h>
#include <zlib.h>

#include <string>

#include "base/adler32.h"
#include "base/crc.h"

namespace {

// Each checksum is a template argument, so it is called directly, without a function pointer in
// the timed loop.
template <auto checksum>
void run(benchmark::State& state) {
  std::string data(state.range(0), '\0');
  // Fills the block with varied bytes that are the same in every run: i = 1 gives 2654435761 >> 13
  // = 324027, whose low byte is 187.
  for (size_t i = 0; i < data.size(); i++) data[i] = static_cast<char>(i * 2654435761u >> 13);
  for (auto _ : state) benchmark::DoNotOptimize(checksum(data.data(), data.size()));
  state.SetBytesProcessed(state.iterations() * state.range(0));
}

const Bytef* bytes(const void* p) {
  return static_cast<const Bytef*>(p);
}

// zlib's CRC starts from 0 and does its inversion inside, while ours is handed the inverted start
// value. Adler-32 starts from 1 on both sides.
constexpr auto crc32_zlib = [](const void* p, size_t n) { return crc32_z(0, bytes(p), n); };
constexpr auto crc32_dovrik = [](const void* p, size_t n) { return dovrik_crc32(~0u, p, n); };
constexpr auto crc32c_dovrik = [](const void* p, size_t n) { return dovrik_crc32c(~0u, p, n); };
constexpr auto crc64_dovrik = [](const void* p, size_t n) { return dovrik_crc64(0, p, n); };
constexpr auto adler32_zlib = [](const void* p, size_t n) { return adler32_z(1, bytes(p), n); };
constexpr auto adler32_dovrik = [](const void* p, size_t n) { return dovrik_adler32(1, p, n); };

// The size becomes part of the row's name, as in "crc32, 16".
#define SIZES ->Arg(16)->Arg(256)->Arg(4096)->Arg(1 << 20)
BENCHMARK(run<crc32_zlib>)->Name("crc32/zlib") SIZES;
BENCHMARK(run<crc32_dovrik>)->Name("crc32/dovrik") SIZES;
// CRC-32C and CRC-64 have no peer of the same name, so they appear in the console output but not
// in the table.
BENCHMARK(run<crc32c_dovrik>)->Name("crc32c/dovrik") SIZES;
BENCHMARK(run<crc64_dovrik>)->Name("crc64/dovrik") SIZES;
BENCHMARK(run<adler32_zlib>)->Name("adler32/zlib") SIZES;
BENCHMARK(run<adler32_dovrik>)->Name("adler32/dovrik") SIZES;

}  // namespace
