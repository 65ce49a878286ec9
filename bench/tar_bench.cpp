// tar beside GNU tar, on the headers of this machine.
// needs: tar gzip
#include "bench.h"

DOVRIK_BENCH(tar) {
  dovrik_bench_shell("cp -rL /usr/include tree 2>/dev/null; tar cf t.tar tree; gzip -k t.tar");
  for (const std::string words : {"cf - tree", "xf t.tar -C out", "xvf t.tar -C out", "tf t.tar",
                                  "czf - tree", "xzf t.tar.gz -C out"})
    dovrik_bench_commands("tar " + words, "GNU tar", "dovrik tar " + words, "tar " + words,
                          {.runs = 3, .processor_time = true, .before = "rm -rf out; mkdir out"});
}
