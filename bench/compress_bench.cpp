// The compressor commands beside their namesakes, on the sources of glibc (250 MB).
// needs: glibc-source gzip libdeflate-tools bzip2 xz-utils lz4
#include "bench.h"

namespace {

// Of the slow formats: one run takes long enough.
const dovrik_bench_options_t once = {.runs = 1, .processor_time = true};
// With three runs the median is the middle one, so a single outlier does not reach the table.
const dovrik_bench_options_t thrice = {.runs = 3, .processor_time = true};

void unpack_sources() {
  dovrik_bench_shell("xz -dc /usr/src/glibc/glibc-*.tar.xz > src");
}

// stat prints a size per line, xargs joins them and awk divides the first by the second: 105 and
// 100 bytes end as "105 bytes, 1.050 of the peer".
void compare_sizes(const std::string& ours, const std::string& theirs) {
  dovrik_bench_shell("stat -c %s " + ours + " " + theirs + " | xargs | awk '{ printf \"" + ours +
                     ": %d bytes, %.3f of the peer\\n\", $1, $1 / $2 }'");
}

}  // namespace

DOVRIK_BENCH(gzip) {
  unpack_sources();
  const std::string pack = "dovrik gzip -c src > ours.gz", unpack = "dovrik gunzip -c src.gz";
  // This row also leaves src.gz behind, which the size comparison and both gunzip rows read, so it
  // has to come first.
  dovrik_bench_commands("gzip -6", "gzip", pack, "gzip -c src > src.gz", once);
  dovrik_bench_commands("gzip -6", "libdeflate", pack, "libdeflate-gzip -c src > other.gz", thrice);
  compare_sizes("ours.gz", "src.gz");
  dovrik_bench_commands("gunzip", "gzip", unpack, "gzip -dc src.gz", thrice);
  dovrik_bench_commands("gunzip", "libdeflate", unpack, "libdeflate-gzip -dc src.gz", thrice);
}

DOVRIK_BENCH(bzip2) {
  unpack_sources();
  dovrik_bench_commands("bzip2", "bzip2", "dovrik bzip2 -c src > ours.bz2",
                        "bzip2 -c src > src.bz2", once);
  compare_sizes("ours.bz2", "src.bz2");
  dovrik_bench_commands("bunzip2", "bzip2", "dovrik bzcat src.bz2", "bzcat src.bz2", once);
  // The status of a pipeline is that of head, so it does not matter that yes is cut off by the
  // closed pipe.
  dovrik_bench_shell("yes ab | tr -d '\\n' | head -c 5000000 > pairs");
  dovrik_bench_commands("bzip2, 5 MB of abab", "bzip2", "dovrik bzip2 -c pairs", "bzip2 -c pairs",
                        once);
}

DOVRIK_BENCH(xz) {
  // The name stays unquoted so that the shell expands the star.
  const std::string file = " /usr/src/glibc/glibc-*.tar.xz";
  dovrik_bench_commands("unxz", "xz", "dovrik xzcat" + file, "xzcat" + file, thrice);
}

DOVRIK_BENCH(lz4) {
  unpack_sources();
  // Packed by the peer, so both sides unpack the same file.
  dovrik_bench_shell("lz4 -qc src > src.lz4");
  dovrik_bench_commands("unlz4", "lz4", "dovrik lz4cat src.lz4", "lz4 -dc src.lz4", thrice);
}
