#include "packs/commands/bash_output.h"

#include <string>

#include "selftest/tap.h"

namespace {

const struct {
  std::string in, out;
} escaped[] = {
    {"\33[31mhi\33[0m\n", "hi\n"},    {"a\33]0;title\7b\n", "ab\n"}, {"x\33]0;t\33\\y", "xy"},
    {"plain text\n", "plain text\n"}, {"a\0337b\33", "ab"},          {"cut\33[12", "cut"},
    {"open\33]0;title\n", "open"},
};

const std::string marker = "[dovrik-truncated: kind=line bytes=2000]\n";
const struct {
  std::string in, out;
} lines[] = {
    {std::string(2000, 'x') + "\n" + std::string(2001, 'y') + "\nz",
     std::string(2000, 'x') + "\n" + std::string(2000, 'y') + marker + "z"},
    {std::string(1999, 'x') + "é", std::string(1999, 'x') + marker},
    {"", ""},
};

}  // namespace

int test_bash_output() {
  dovrik_test_plan(std::size(escaped) + std::size(lines) + 3);
  for (const auto& c : escaped) {
    std::string text = c.in;
    size_t len = text.size();
    dovrik_bash_strip_ansi(text.data(), &len);
    text.resize(len);
    dovrik_test_ok(text == c.out, "escape sequences are removed whole");
  }
  for (const auto& c : lines)
    dovrik_test_ok(dovrik_bash_cut_lines(c.in.data(), c.in.size()) == c.out,
                   "long lines are cut between characters");

  dovrik_bash_tail_t spam, flat, little;
  for (int i = 0; i < 5000; i++) spam.add("spam stderr line\n", 17);
  const std::string tail = spam.text();
  dovrik_test_ok(tail.size() > 8100 && tail.size() <= 8192 && tail.starts_with("spam "),
                 "the tail begins with a whole line");
  const std::string run(10'000, 'x');
  flat.add(run.data(), run.size());
  dovrik_test_ok(flat.text() == run.substr(0, 8192), "one endless line keeps its last 8 KiB");
  little.add("a\nb", 3);
  dovrik_test_ok(little.text() == "a\nb", "a short stream is kept whole");
  return dovrik_test_done();
}
