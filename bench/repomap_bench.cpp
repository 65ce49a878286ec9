// The repository map of the Linux sources beside a plain search of them.
// needs: linux-source-6.1
#include "bench.h"

DOVRIK_BENCH(repomap) {
  // The packager's rules would have git ignore the whole tree.
  dovrik_bench_shell(
      "tar xf /usr/src/linux-source-6.1.tar.xz --strip-components=1 && "
      "sed -i '/Debian packaging/,$d' .gitignore && mkdir .git");
  const auto map = [](const std::string& query) {
    return R"(echo '{"name":"repository_map","arguments":{"query":")" + query +
           R"("}}' | dovrik remote-exec)";
  };
  for (const std::string word : {"xfs_trans_commit", "dev"})
    dovrik_bench_commands("map of Linux for " + word, "grep -rF", map(word),
                          "grep -rF " + word + " .", {.runs = 3, .processor_time = true});
}
