#include "base/option_scan.h"

#include <sstream>
#include <vector>

#include "selftest/tap.h"

namespace {

constexpr dovrik_option_t table[] = {
    {"all", 'a'},
    {"", 'b'},
    {"expr", 'e', DOVRIK_OPTION_REQUIRED},
    {"in-place", 'i', DOVRIK_OPTION_OPTIONAL},
    {.name = "every", .id = 'a'},
};

// The items of a line: "a" a flag, "e(x)" with a value, "<x>" an operand, "?-x" a mistake.
std::string items_of(const char* line) {
  std::vector<std::string> words;
  std::istringstream stream(line);
  for (std::string word; stream >> word;) words.push_back(word);
  std::vector<char*> argv;
  for (std::string& word : words) argv.push_back(word.data());
  dovrik_option_scan_t scan(table, static_cast<int>(argv.size()), argv.data(), 0);
  std::string items;
  for (dovrik_option_item_t item; scan.next(&item);) {
    if (item.id == DOVRIK_OPTION_OPERAND)
      items += '<' + std::string(item.value) + '>';
    else if (item.id < 0)
      items += "  ?!="[-item.id] + item.spelling();
    else
      items += char(item.id) + (item.value ? '(' + std::string(item.value) + ')' : "");
  }
  return items;
}

}  // namespace

int test_option_scan() {
  static constexpr struct {
    const char *line, *items;
  } cases[] = {
      {"-ab x - --every", "ab<x><->a"},
      {"-aex -e -a --expr -- --expr=", "ae(x)e(-a)e(--)e()"},
      {"-i x -ai.bak --in-place y --in-place=z", "i<x>ai(.bak)i<y>i(z)"},
      {"-a -- -b -- --all", "a<-b><--><--all>"},
      {"-axb --al --=x", "a?-xb?--al?--=x"},
      {"--all=1 -ae", "=--all=1a!-e"},
      {"x --", "<x>"},
  };
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) dovrik_test_ok(items_of(c.line) == c.items, c.line);
  return dovrik_test_done();
}
