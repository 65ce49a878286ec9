// The patch engine and the file and git tools beside the programs that a user would run instead.
// Every time includes the start of a process.
// needs: patch openssl git ripgrep
#include "bench.h"

namespace {

std::string tool(const std::string& name, const std::string& arguments) {
  return R"(echo '{"name":")" + name + R"(","arguments":)" + arguments +
         R"(}' | dovrik remote-exec | grep -q '"error":false')";
}

}  // namespace

DOVRIK_BENCH(patch) {
  dovrik_bench_shell(
      "seq -f 'value = compute(%g);' 100000 >old; sed '50~100s/value/other/' old >new;"
      "diff -u old new >diff; seq 50 | cat - old >moved");
  dovrik_bench_commands("patch, 1,000 hunks 50 lines off", "GNU patch", "dovrik patch -s f diff",
                        "patch -s --no-backup-if-mismatch f diff",
                        {.runs = 21, .processor_time = true, .before = "cp moved f"});
}

DOVRIK_BENCH(large_file) {
  dovrik_bench_shell(
      "cat /usr/include/*.h | tr -cd '\\t -~\\n' >part;"
      "while cat part; do :; done | head -c 1G >big");
  const dovrik_bench_options_t options = {
      .runs = 3, .processor_time = true, .before = "rm -f copy"};
  dovrik_bench_commands("file_hash, 1 GB", "openssl dgst", tool("file_hash", R"({"path":"big"})"),
                        "openssl dgst -sha256 big", options);
  dovrik_bench_commands("wc tool, 1 GB", "GNU wc", tool("wc", R"({"path":"big"})"),
                        "LC_ALL=C wc big", options);
  dovrik_bench_commands("copy_file, 1 GB", "cp",
                        tool("copy_file", R"({"source":"big","destination":"copy"})"),
                        "cp --reflink=never big copy", options);
}

DOVRIK_BENCH(trees) {
  dovrik_bench_shell(
      "for d in $(seq 1000); do mkdir -p a/$d; echo $(seq -f a/$d/%g 20); done |"
      "xargs touch; cp -r a b; git init -q a; cd a; git add .;"
      "git -c user.name=b -c user.email=b@b commit -qm all");
  const dovrik_bench_options_t options = {.runs = 21, .processor_time = true};
  dovrik_bench_commands("git_status, 20,000 files", "git", "cd a; " + tool("git_status", "{}"),
                        "cd a; GIT_OPTIONAL_LOCKS=0 git status", options);
  dovrik_bench_shell("rm -rf a/.git");
  dovrik_bench_commands("diff_dirs, 2 × 20,000 files", "find",
                        tool("diff_dirs", R"({"path_a":"a","path_b":"b"})"),
                        "find a b -printf '%P %s\\n'", options);
}

DOVRIK_BENCH(search) {
  dovrik_bench_commands(
      "search_files, built in, /usr/include", "ripgrep",
      "export DOVRIK_SEARCH_FILES_NO_RG=1; " +
          tool("search_files", R"({"path":"/usr/include","pattern":"pthread_yield"})"),
      "rg -n pthread_yield /usr/include", {.runs = 21});
}
