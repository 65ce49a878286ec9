#include "cli/options.h"

#include <cmath>
#include <cstring>
#include <iterator>
#include <string>
#include <vector>

#include "selftest/tap.h"

namespace {

// Splits at blanks; the parser may reorder what is returned.
std::vector<char*> split(std::string* line) {
  std::vector<char*> words;
  for (char* word = strtok(line->data(), " "); word; word = strtok(nullptr, " "))
    words.push_back(word);
  words.push_back(nullptr);
  return words;
}

std::string join(const std::vector<char*>& words) {
  std::string line;
  for (size_t i = 0; i + 1 < words.size(); i++) line += (i ? " " : "") + std::string(words[i]);
  return line;
}

}  // namespace

int test_options() {
  constexpr int unknown = DOVRIK_ERR_CLI_UNKNOWN_FLAG, missing = DOVRIK_ERR_CLI_MISSING_ARG,
                duplicate = DOVRIK_ERR_CLI_DUPLICATE_PROMPT;
  static constexpr struct {
    const char* line;
    int result;
    const char* prompt = nullptr;
    int prompt_idx = -1;
    const char* order = nullptr;  // of the words afterwards, when it changes
  } lines[] = {
      {"dovrik", 0},
      {"dovrik -p hello", 0, "hello"},
      {"dovrik -phello", 0, "hello"},
      {"dovrik --prompt=--mod", 0, "--mod"},
      {"dovrik query", 0, "query", 1},
      {"dovrik hello world", duplicate},
      {"dovrik version extra", duplicate},
      {"dovrik -p provider", 0, "provider"},
      {"dovrik -p config list", duplicate},
      {"dovrik config set model gpt", 0, "config", 1},
      {"dovrik config set -v model --no-color gpt", 0, "config", 3,
       "dovrik -v --no-color config set model gpt"},
      {"dovrik -m config config get -- --help", 0, "config", 4,
       "dovrik -m config -- config get --help"},
      {"dovrik -v selftest -j1 --nonsense", 0, "selftest", 2},
      {"dovrik --nonsense", unknown},
      {"dovrik --mod x", unknown},
      {"dovrik --no-tls=1", unknown},
      {"dovrik -vx", unknown},
      {"dovrik -v -m", missing},
      {"dovrik --max-rounds 0", unknown},
      {"dovrik --max-rounds 5x", unknown},
      {"dovrik -t 2.1", unknown},
      {"dovrik --tool-schema-mode tiny", unknown},
      {"dovrik --output xml", unknown},
      {"dovrik --with-chat", unknown},
      {"dovrik -p provider --name foo", unknown},
  };
  dovrik_test_plan(static_cast<int>(std::size(lines)) + 3);
  dovrik_cli_options_t o;
  for (const auto& l : lines) {
    std::string line = l.line;
    std::vector<char*> words = split(&line);
    const int rc = dovrik_cli_parse(static_cast<int>(words.size()) - 1, words.data(), &o);
    bool ok = rc == l.result;
    if (rc == 0)
      ok = ok && (l.prompt ? o.prompt && strcmp(o.prompt, l.prompt) == 0 : !o.prompt) &&
           o.prompt_idx == l.prompt_idx && o.interactive == !l.prompt &&
           join(words) == (l.order ? l.order : l.line);
    dovrik_test_ok(ok, l.line);
    dovrik_cli_options_free(&o);
  }

  std::string line =
      "dovrik -f a.c -vv --file=b.c --model gpt -t0.5 --max-rounds 5 --output json --no-color";
  std::vector<char*> words = split(&line);
  dovrik_cli_parse(static_cast<int>(words.size()) - 1, words.data(), &o);
  dovrik_test_ok(o.file_count == 2 && strcmp(o.files[0], "a.c") == 0 &&
                     strcmp(o.files[1], "b.c") == 0 && o.verbose == 2 &&
                     strcmp(o.model, "gpt") == 0 && o.temperature == 0.5 && o.max_rounds == 5 &&
                     o.output_json && o.no_color,
                 "values arrive where they belong");
  dovrik_cli_options_free(&o);
  line = "dovrik setup";
  words = split(&line);
  dovrik_cli_parse(2, words.data(), &o);
  dovrik_test_ok(o.setup_mode && !o.interactive && !o.prompt && std::isnan(o.temperature),
                 "setup is a word of its own");
  dovrik_cli_options_free(&o);

  char chat[] = "chat", fix[] = "fix", it[] = "it";
  char* refused[] = {fix, chat, fix, it};
  o.prompt = chat;
  o.prompt_idx = 1;
  const std::string chatted = dovrik_cli_prompt(4, refused, &o);
  o.prompt = fix;
  dovrik_test_ok(chatted == "fix it" && dovrik_cli_prompt(4, refused, &o) == "chat fix it",
                 "all words make the prompt");
  return dovrik_test_done();
}
