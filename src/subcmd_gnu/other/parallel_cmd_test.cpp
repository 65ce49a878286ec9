// needs: parallel procps
#include "selftest/command_cases.h"

using namespace std::literals;

namespace {

// Where the namesake has other ways.
constexpr command_case_t ours(command_case_t c) {
  // The parameter is a copy, so the braces at a call build a temporary case, this line changes
  // that copy, and the return moves it into the table, all during compilation. A row without the
  // wrapper keeps whatever default the struct gives peer.
  c.peer = false;
  return c;
}

// Stops the run and lets it go on; the letters are the job's state. Where no shell could let it go
// on, as in a session without a terminal, the kernel stops nothing, not even a plain `sleep`.
constexpr char stop_and_go[] = R"(cat > job <<'END'
await() {
  for i in $(seq $3); do
    case $(ps -o stat= $1) in $2*) echo $2; return;; esac
    sleep 0.02
  done
}
sleep 60 & kill -TSTP $!
stopped=$(await $! T 25)
kill -KILL $!
[ "$stopped" ] || { echo T; echo S; exit; }
parallel 'echo $$ > pid; exec sleep' ::: 60 &
until [ -s pid ]; do sleep 0.02; done
kill -TSTP $!; await $(cat pid) T 200; kill -CONT $!; await $(cat pid) S 200
kill $!; wait
END
)";

// Fields run in this order: arguments, standard input, expected output, exit status, expected
// error text, commands that prepare files. Input with a NUL in it needs the sv suffix, or the text
// would end there. Some numbers sit on a limit: 102 failing jobs exit with 101, and 4194305 bytes
// are one more than 4 MiB. With --block 5, "a" and "b" fill 4 bytes and "c" would make 6, so it
// opens block 2; "longer line" exceeds 5 bytes but stays whole. The tagged line counts 9000000
// bytes plus 8 for "9000000" and its tab.
constexpr command_case_t cases[] = {
    {"-k echo ::: a -b 'c;  d'", "", "a\n-b\nc;  d\n"},
    {"-k echo {2}{1/.} ::: x/a.c b.h ::: 1 2", "", "1a\n2a\n1b\n2b\n"},
    {"-k echo :::: f f", "", "1 1\n1 2\n2 1\n2 2\n"},
    {"-k \"awk '{print}'\" ::: f", "", "1\n2\n"},
    {"-k -N2 echo", "a\nb\nc", "a b\nc\n"},
    {"-k0 echo", "a\nb\0c\0"sv, "a\nb\nc\n"},
    {"-k --header : -C '\\t' echo {id}-{to}", "to\tid\nt\t1\n", "1-t\n"},
    {"-k --tag 'seq {}' ::: 1 2", "", "1\t1\n2\t1\n2\t2\n"},
    {"-k ::: 'echo a; echo b'", "", "a\nb\n"},
    {"-j2 -k 'sleep 0.{}; echo {#}' ::: 2 0", "", "1\n2\n"},
    {"echo :::: /dev/null", "not an item\n", ""},
    {"-j10% -k 'echo {%}' ::: a", "", "1\n"},
    {"--dry-run -k touch ::: 'a b'; ls", "", "touch 'a b'\nf\n"},
    {"-j1 false ::: 1 2 3", "", "", 3},
    {"false ::: $(seq 102)", "", "", 101},
    {"'echo {} >&2' ::: oops", "", "", 0, "oops"},
    ours({"-k --xapply echo ::: x y z ::: 1 2", "", "x 1\ny 2\n"}),
    ours({"-k echo X ::: 'a\n\nb\n' ''", "", "X a\nX \nX b\nX \n"}),
    ours({"--shuf -k echo ::: $(seq 50) | sort -nc", "", ""}),
    ours({"-k --pipe --block 5 'echo {#}; cat'", "a\nb\nc\nlonger line\nd",
          "1\na\nb\n2\nc\n3\nlonger line\n4\nd"}),
    ours({"--pipe --block 100k true < big", "", "", 0, nullptr, "seq 100000 > big"}),
    ours({"--retries 2 'echo >> n; wc -l < n; exit {}' ::: 1", "", "3\n", 1}),
    ours({"--timeout 0.1 'exec >&- 2>&-; sleep {}' ::: 60", "", "", 1}),
    ours({"-j1 --halt soon,fail=2 'echo {}; false' ::: a b c", "", "a\nb\n", 2}),
    ours({"-j2 --halt soon,fail=1 ::: 'until [ -s pid ]; do :; done; "
          "while kill -0 $(cat pid) 2>&-; do :; done; echo whole' 'echo $$ > pid; false' 'echo "
          "late'",
          "", "whole\n", 1}),
    ours({"-j2 --halt now,success=1 sleep ::: 60 0", "", ""}),
    ours({"-j3 --delay 0.1 --joblog log true ::: a b c; "
          "sort -n log | awk 'NR == 2 { t = $2 } END { print NR, ($2 - t >= 190) }'",
          "", "4 1\n"}),
    ours({"--results r/s 'echo {}; echo e >&2; exit 3' ::: a 2>/dev/null; cat r/s/1/*", "",
          "a\n3\ne\na\n"}),
    ours({"--results r echo ::: a; cat f", "", "1\n2\n", 0, "cannot write r",
          "mkdir -p r/1; ln -s ../../f r/1/stdout"}),
    ours({"--joblog no/log echo ::: a", "", "", 1, "cannot write no/log"}),
    ours({"head -c {} /dev/zero ::: 4194305 > out", "", "", 1, "1 job(s) exceeded cap"}),
    ours({"--line-buffer --tag head -c {} /dev/zero ::: 9000000 | wc -c", "", "9000008\n"}),
    ours({"echo ::: a > /dev/full", "", "", 1, "No space left"}),
    ours({"--line-buffer yes ::: a b | head -c 0", "", ""}),
    ours({"-k echo", "a\0b\nc\n"sv, "c\n", 1, "job 1 not run: its input holds a NUL"}),
    ours({"-k echo :::: long", "", "c\n", 1, "Argument list too long",
          "{ head -c 200000 /dev/zero | tr '\\0' x; printf '\\nc\\n'; } > long"}),
    ours({"-k 'echo `echo {}`' ::: a 'b c'", "", "a\n", 1, "job 2 not run"}),
    ours({"'echo $$ > pid; exec sleep {}' ::: 60 & until [ -s pid ]; do sleep 0.02; done; kill $!; "
          "wait $!; echo $?; kill -0 $(cat pid) 2>&-",
          "", "130\n", 1}),
    ours(
        {"'echo $$ > pid; kill -QUIT $PPID; exec sleep {}' ::: 2; echo $?; kill -0 $(cat pid) 2>&-",
         "", "130\n", 1}),
    ours({"echo $(for i in $(seq 65); do echo ::: a b; done)", "", "", 1, "too many jobs"}),
    ours({"-j2x echo ::: a", "", "", 2, "invalid value '2x' for --jobs"}),
    ours({"--halt now,fail=5% echo ::: a", "", "", 2, "--halt"}),
    ours({"-C '(' echo ::: a", "", "", 2, "--colsep"}),
    ours({"echo ::: a :::+ b", "", "", 2, "--xapply"}),
    ours({"mv {} '{=s:x:y:=}' ::: a", "", "", 2, "{=s:x:y:=} is not supported"}),
    ours({"--xapply echo {-1/.} ::: a", "", "", 2, "{-1/.} is not supported"}),
    ours({"-N0 echo ::: a", "", "", 2, "invalid value '0'"}),
    ours({"-h > out; bash -m job 2>&-", "", "T\nS\n", 0, nullptr, stop_and_go}),
    ours({"-N2 echo ::: a ::: b", "", "", 2, "single input source"}),
    ours({"--jobs", "", "", 2, "unknown option '--jobs'"}),
    ours({"-a missing echo", "", "", 1, "cannot open 'missing'"}),
};

}  // namespace

// Hands the table to the shared runner, whose result is the result of the test. A new behaviour
// needs just another row. Rows that start background jobs wait for a pid file before they send a
// signal, so a new row of that kind should do the same, or the signal may come before the job
// exists.
int test_parallel_cmd() {
  return dovrik_test_command("parallel", cases, "seq 2 > f");
}
