// The cost of a job and of a block, beside xargs and GNU parallel; and the entropy estimators,
// which have no peer, beside `xz -6` on as many bytes.
// needs: parallel xz-utils
#include "bench.h"

DOVRIK_BENCH(parallel) {
  dovrik_bench_shell(
      "seq 5000 > items; yes 'a line of some forty bytes, to count it' | head -c 1G > lines");
  const std::string jobs = "dovrik parallel -j4 true < items";
  dovrik_bench_commands("parallel, 5,000 jobs", "xargs", jobs, "xargs -P4 -n1 sh -c true < items",
                        {.runs = 3});
  dovrik_bench_commands("parallel, 5,000 jobs", "GNU parallel", jobs, "parallel -j4 true < items",
                        {.runs = 1});
  dovrik_bench_commands("parallel --pipe wc -l, 1 GB", "GNU parallel",
                        "dovrik parallel --pipe wc -l < lines", "parallel --pipe wc -l < lines",
                        {.runs = 1});
}

DOVRIK_BENCH(entropy) {
  const std::string yardstick = "xz -6 < random";
  dovrik_bench_commands(
      "entropy, 1 MB at random", "xz -6", "dovrik entropy random", yardstick,
      {.runs = 10, .processor_time = true, .before = "head -c 1000000 /dev/urandom > random"});
  dovrik_bench_shell(
      "tr '\\0-\\277' '\\0' < random > biased; yes abcdefg | head -c 1000000 > periodic");
  for (const std::string input : {"random", "biased", "periodic"})
    dovrik_bench_commands("entropy --no-iid, 1 MB, " + input, "xz -6",
                          "dovrik entropy --no-iid " + input, yardstick,
                          {.runs = 3, .processor_time = true});
}
