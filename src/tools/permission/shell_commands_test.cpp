/*
 * Runs the shell reader over a table of texts and compares the commands it finds with the expected
 * ones, then feeds it long repetitions of awkward fragments. show turns a result into one string,
 * so a wrong split, a wrong write flag or a wrong `clear` all appear as a plain mismatch, and the
 * test's name carries what was really found. Only `plain`, `writes` and `clear` enter that string;
 * the other results are not compared here.
 */
#include "tools/permission/shell_commands.h"

#include <algorithm>
#include <iterator>
#include <string>

#include "selftest/tap.h"

namespace {

// What the text runs, joined by "|"; '>' in front of what writes files, '?' at the end of what is
// not clear.
constexpr struct {
  // A redirection leaves `plain` and survives only as the sign: "a >x y" gives ">a y". One behind
  // a group becomes a command with an empty `plain`, so "{ a; } > x" gives "a|>".
  const char *text, *commands;
} cases[] = {
    {"ls", "ls"},
    {"a 1; b&c && d || e | f\ng", "a 1|b|c|d|e|f|g"},
    {"(a; { b; }) ; ! c", "a|b|c"},
    {"if a; then b; elif c; then d; else e; fi", "a|b|c|d|e"},
    {"for x in 1 2; do a $x; done; while b; do c; done", "for x in 1 2|a $x|b|c"},
    {"for x do a; done", "for x|a"},
    {"case x in a) b;; c) d;; esac; e", "x in a|b|c|d|e?"},
    {"echo $(case x in a) b;; esac; c) d", "x in a|b|c|echo $() d?"},
    {"f() { a; }; f", "f|a|f?"},
    {"a $(b \"$(c)\") `d` <(e)", "c|b $()|d|e|a $() `` <()"},
    {"a \"x; b\" 'y; c' z\\;d # e; f\ng", "a x; b y; c z;d|g"},
    {"a \"$(b ')' \")\")\"", "b ) )|a $()"},
    {"A=1 B='x y' /bin/a \\\n  -x", "a -x"},
    {"'r'\"m\" \\x", "rm x"},
    {"[ -f a ] && b", "[ -f a ]|b"},
    // redirections
    {"a 2>&1 >/dev/null 3>&- <x", "a"},
    {"a >x y", ">a y"},
    {"a >>x; b >|x; c <>x; d >&x; e &>x", ">a|>b|>c|>d|e|>"},
    {"{ a; } > x", "a|>"},
    {"a >2>&1", ">a"},
    {"a 1<x >/dev/stdout", "a?"},
    {"a <x >&0 2>/dev/stdout", "a?"},
    {"a <x 1<&0", "a?"},
    {"a </dev/tcp/h/1", "a?"},
    // programs that run others
    {"sudo -nu root env A=1 rm x", "sudo -nu root env A=1 rm x|env A=1 rm x|rm x"},
    {"timeout -k 5 60 a; xargs -0 -n 1 b", "timeout -k 5 60 a|a|xargs -0 -n 1 b|b "},
    {"command -v a; time a", "command -v a|time a|a"},
    {"time { a; }", "a"},
    {"find . -exec a {} \\; -exec b {} +",
     "find . -exec a {} ; -exec b {} +|a {} ; -exec b {} +|b {} +"},
    {"fd -e o -x a; systemd-run --user -u x b", "fd -e o -x a|a|systemd-run --user -u x b|b"},
    {"bash -o pipefail -ec 'a; b'", "bash -o pipefail -ec a; b|a|b?"},
    {"eval 'a;' b", "eval a; b|a|b?"},
    {"bash x.sh -c a", "bash x.sh -c a"},
    {"trap -- 'a b' EXIT; trap - INT", "trap -- a b EXIT|a b|trap - INT?"},
    {"flock -w 5 . a; chroot / b", "flock -w 5 . a|a|chroot / b|b"},
    {"su me -c 'a; b'; watch -n 1 'c'", "su me -c a; b|a|b|watch -n 1 c|c?"},
    {"flock --timeout 5 . a; stdbuf --output L b", "flock --timeout 5 . a|a|stdbuf --output L b|b"},
    {"flock . a -c b; env a -Sb", "flock . a -c b|a -c b|env a -Sb|a -Sb"},
    {"bash +e --rcfile x -c a", "bash +e --rcfile x -c a|a?"},
    {"env -iS'a b' c; su --command=d", "env -iSa b c|a b c|c|su --command=d|d?"},
    {"git rebase -ix a; git bisect run b c", "git rebase -ix a|a|git bisect run b c|b c?"},
    {"git -C . submodule foreach -q 'a; b'", "git -C . submodule foreach -q a; b|a|b?"},
    {"dovrik parallel --jobs 2 ::: a 'b c'", "dovrik parallel --jobs 2 ::: a b c|a|b c?"},
    {"sh <<E\na\nE", "sh|a?"},
    {"printf 'a\\nb' | bash -s x", "printf a\\nb|bash -s x|a|b?"},
    {". /dev/stdin <<<a", ". /dev/stdin|a?"},
    {"echo a; bash --version", "echo a|bash --version"},
    // here-documents
    {"a <<E; b\nx; don't $(c)\nE\nd", "a|b|c|d?"},
    {"a <<-'E'\nx $(c)\n\tE\nd", "a|d?"},
    {"a \"$(b <<'E'\nx\nE)\" && c", "b|x|E|a $()|c?"},
    // what shells see in different ways, or what hides something
    {"a 'b", "a 'b?"},
    {"a \"b; c", "a b; c?"},
    {"a )", "a?"},
    {"$a b", "$a b|b?"},
    {"a $(( # $(b)\n1 ))", "b|# $()|1|a $()?"},
    {"a \"$\\\n(b)\"", "a $(b)?"},
    {"a `b # ` c\n`", "b #|a `` c|``?"},
    {"a ${b%.c} ${d}", "a ${b%.c} ${d}"},
    {"a ${b:-$(c)}", "c|a ${b:-$()}?"},
};

std::string show(const char* text) {
  const auto read = dovrik_shell_read(text);
  std::string shown;
  for (const auto& command : read.commands) {
    // Compares addresses, not texts, to find the first command. A test for an empty `shown` would
    // lose the joint after a first command whose `plain` is empty.
    if (&command != &read.commands[0]) shown += '|';
    if (command.writes) shown += '>';
    shown += command.plain;
  }
  return shown + (read.clear ? "" : "?");
}

}  // namespace

int test_shell_commands() {
  // One test for each row and one for the long texts. A check added below must be counted here
  // too.
  dovrik_test_plan(std::size(cases) + 1);
  for (const auto& c : cases) {
    const std::string shown = show(c.text);
    std::string name = c.text + (" -> " + shown);
    // TAP is read line by line, so a line feed from the row would tear the name apart. Only the
    // name is altered; the comparison uses `shown` as it came.
    std::replace(name.begin(), name.end(), '\n', ' ');
    dovrik_test_ok(shown == c.commands, name.c_str());
  }
  // Texts that must not explode.
  size_t found = 0;
  // Each fragment is repeated up to at least 65536 bytes. No time is measured: a reader that
  // recurses too deeply or takes quadratic time shows itself by a crash or a very long run.
  for (const char* part : {"$(", "(", "`", "\"$(", "env ", "find -exec eval ", "eval ", "a;", "'",
                           "<<E ", "<<E\n", "${", "case ", "sh -c "}) {
    std::string text;
    while (text.size() < 65536) text += part;
    found += dovrik_shell_read(text).commands.size();
  }
  // "a;" alone yields 32768 commands from 65536 bytes, so the sum passes this bound only if the
  // other fragments yield some as well.
  dovrik_test_ok(found > 32768, "long texts");
  return dovrik_test_done();
}
