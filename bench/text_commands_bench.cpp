// grep, sed, wc and diff beside the GNU programs, on the headers in /usr/include.
#include "bench.h"

namespace {

void prepare() {
  dovrik_bench_shell(
      "[ -f all ] || { find /usr/include -type f -print0 | xargs -0 cat | head -c 100M > all; "
      "head -c 20M all > some; }");
}

void compare(const std::string& line, const std::string& locale = "C", int exit_code = 0) {
  const std::string environment = "LC_ALL=" + locale + ' ';
  dovrik_bench_commands(line + (locale == "C" ? "" : ", UTF-8"), "GNU",
                        environment + "dovrik " + line, environment + line,
                        {.runs = 3, .processor_time = true, .exit_code = exit_code});
}

}  // namespace

DOVRIK_BENCH(grep) {
  prepare();
  dovrik_bench_shell(
      "head -c 30M all | LC_ALL=C grep -aoE '[A-Za-z_]{12,}' | LC_ALL=C sort -u | head -50000 > "
      "words; cat /usr/bin/* 2> errors | head -c 200M > programs");
  for (const char* line :
       {"grep pthread_mutex all", "grep -i pthread_mutex all", "grep -n define all",
        "grep -cw int all", "grep -r pthread_mutex /usr/include", "grep -cFf words all",
        "grep 'struct [a-z_]* {' all", "grep -E '[0-9]{6}' all", "grep -cE '[a-z]+[A-Z][0-9]' all"})
    compare(line);
  compare("grep 'no such text' programs", "C", 1);
  compare("grep -i 'pthread.*lock' all", "C.UTF-8");
  compare("grep -E '[[:upper:]]{20}' all", "C.UTF-8");
}

DOVRIK_BENCH(sed) {
  prepare();
  for (const char* line : {"sed s/int/long/g some", "sed -n '/^#.*if/p' some",
                           "sed 's/[ \\t]*$//' some", "sed -E 's/(\\w+)_t /\\1 /' some"})
    compare(line);
  compare("sed 's/^ *#/#/' some", "C.UTF-8");
}

DOVRIK_BENCH(wc) {
  prepare();
  compare("wc all");
  compare("wc -l all");
  compare("wc -m all", "C.UTF-8");
}

DOVRIK_BENCH(diff) {
  dovrik_bench_shell(
      "cp -r /usr/include old && find old -type l -delete && cp -r old new && "
      "find new -name 's*.h' -print0 | xargs -0 sed -i '0~40s/$/ changed/'");
  compare("diff -ru old new", "C", 1);
}

DOVRIK_BENCH(start) {
  const auto repeated = [](const std::string& line) {
    return "for i in $(seq 200); do LC_ALL=C.UTF-8 " + line + "; done; true";
  };
  dovrik_bench_commands("200 starts of wc", "/bin/true", repeated("dovrik wc /dev/null"),
                        repeated("/bin/true"));
  dovrik_bench_commands("200 starts of grep", "/bin/true", repeated("dovrik grep 'a.*b' /dev/null"),
                        repeated("/bin/true"), {.processor_time = true});
}
