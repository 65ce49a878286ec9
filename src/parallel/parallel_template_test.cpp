/*
 * Expands the templates of one table with fixed jobs, quoting on, and compares each command with
 * the expected one. Parsing and expansion run together, so a case fails when either goes wrong.
 * The rows cover the changes of a column, values inside and outside quotes, grouped jobs, and
 * places where a value must be refused.
 */
#include "parallel/parallel_template.h"

#include <cstdio>
#include <iterator>

#include "selftest/tap.h"

int test_parallel_template() {
  // The fields are seq, slot, columns and grouped: "file" is job 7 on worker 3, which {#} and {%}
  // must give. With grouped set, X{}Y becomes one word for each column: XaY X'1 2'Y.
  const dovrik_parallel_job_t file = {7, 3, {"/tmp/foo.tar.gz"}}, hidden = {1, 1, {"a.d/.rc"}},
                              row = {1, 1, {"d/x y.c", "b"}}, group = {1, 1, {"a", "1 2"}, true},
                              blank = {1, 1, {"", "c"}}, blanks = {1, 1, {"", "c"}, true};
  const struct {
    const dovrik_parallel_job_t& job;
    const char *text, *command;  // null: it can't be written safely
  } cases[] = {
      {file, "{.} {/} {//} {/.} {#} {%}", "/tmp/foo.tar foo.tar.gz /tmp foo.tar 7 3"},
      {hidden, "{.} {/.}", "a.d/.rc .rc"},
      {row, "{2} {id} {//2} {/1} {1/.} {3}| {0} {other} {", "b b . 'x y.c' 'x y' | {0} {other} {"},
      {row, "{} {/} \"{}\"", "'d/x y.c' b 'x y.c' b \"d/x y.c b\""},
      {row, "echo '{\"a\":{2}}' $x{2}", "echo '{\"a\":b}' $x\"\"b"},
      {group, "X{}Y {}{} \"{}\" {2}", "XaY X'1 2'Y aa '1 2''1 2' \"a 1 2\" '1 2'"},
      {group, "echo {}; (echo \"is {}\")>{1}", "echo a '1 2'; (echo \"is a 1 2\")>a"},
      {blank, "grep -c {1} \"{1}\" {}", "grep -c '' \"\" '' c"},
      {blanks, "printf {}", "printf '' c"},
      {blank, "echo `basename {1} c`", nullptr},
      {row, "echo $((1 + 2)) ${x} `a` # c\n{1}", "echo $((1 + 2)) ${x} `a` # c\n'd/x y.c'"},
      {row, "echo `echo {1}`", nullptr},
      {row, "echo # {1}", nullptr},
      {row, "(a)#{1}", nullptr},
      {row, "cat <<E\n{1}\nE", nullptr},
      {row, "cat <\\\n<E\n{1}\nE", nullptr},
      {row, "echo \"${1}\"", nullptr},
      {row, "echo \\{1}", nullptr},
      {row, "echo $(({1}))", nullptr},
      {row, "echo ${x:-{1}}", nullptr},
      {row, "echo $'{1}'", nullptr},
      {row, "echo \"$(case a in a) echo {1};; esac)\"", nullptr},
  };
  // {id} is the second name and so means column 2; {other} is no name and must stay text.
  const std::string names[] = {"path", "id"};
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) {
    std::string command;
    const int rc =
        dovrik_parallel_expand(dovrik_parallel_parse(c.text, names), c.job, true, &command);
    // A refusal has to be -22 exactly; what the string holds then is not compared.
    const bool good = c.command ? rc == 0 && command == c.command : rc == -22;
    if (!good) printf("# %s\n", command.c_str());
    // A template can have several lines, but a test's description in TAP has one.
    dovrik_test_ok(good,
                   std::string(c.text).substr(0, std::string_view(c.text).find('\n')).c_str());
  }
  return dovrik_test_done();
}
