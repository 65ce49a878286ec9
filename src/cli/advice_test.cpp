// Does what the model client advises work when it is typed?
#include <cstdio>
#include <cstring>
#include <sstream>
#include <string>

#include "api/api_error.h"
#include "cli/options.h"
#include "cli/subcmd.h"
#include "config/config.h"
#include "config/config_provider.h"
#include "selftest/tap.h"
#include "shell/slash.h"

namespace {

std::string usage_text() {
  FILE* file = tmpfile();
  dovrik_cli_print_usage(file, nullptr);
  std::string text(static_cast<size_t>(ftell(file)), '\0');
  rewind(file);
  text.resize(fread(text.data(), 1, text.size(), file));
  fclose(file);
  return text;
}

// A line of a provider's section works when it changes what the section says.
bool works_in_section(const std::string& line) {
  dovrik_provider_t with[1] = {}, without[1] = {};
  size_t count = 1;
  dovrik_test_write_file("with", "[provider x]\n" + line + "\n");
  dovrik_test_write_file("without", "[provider x]\n");
  return dovrik_config_load_providers("with", with, &count) == 0 && count == 1 &&
         dovrik_config_load_providers("without", without, &count) == 0 &&
         memcmp(with, without, sizeof *with) != 0;
}

// "set KEY VALUE" or "get KEY"; a value in capitals stands for the user's own. The conversation
// takes no API key.
bool works_for_config(std::istringstream* words) {
  std::string verb, key, value;
  *words >> verb >> key;
  const dovrik_config_key_t* row = dovrik_config_key_find(key.c_str());
  if (!row || row->sensitive || verb != "set") return row && verb == "get";
  *words >> value;
  dovrik_config_t config;
  dovrik_config_defaults(&config);
  return dovrik_config_set_value(row, &config, value.c_str()) == 0;
}

// The first piece of advice in the text that leads nowhere, or "".
std::string broken_advice(std::string text, const std::string& usage) {
  for (size_t from = 0; (from = text.find('"', from)) != text.npos;) {
    const size_t end = text.find('"', from + 1);
    const std::string line = text.substr(from + 1, end - from - 1);
    if (!works_in_section(line)) return line;
    text.erase(from, end + 1 - from);
  }
  for (char& c : text)
    if (strchr(",.;:()'", c)) c = ' ';
  std::istringstream words(text);
  for (std::string word; words >> word;) {
    if (word.starts_with("--") && usage.find(word + " ") == usage.npos) return word;
    if (word == "/config" && !works_for_config(&words)) return word;
    if (word.starts_with("/") && !dovrik_slash_find(word.c_str() + 1)) return word;
    if (std::string next; word == "dovrik" && words >> next && !next.starts_with("--") &&
                          !dovrik_subcmd_is_known(next.c_str()))
      return next;
  }
  return "";
}

}  // namespace

int test_advice() {
  const std::string usage = usage_text();
  std::string broken;
  for (const char* hint : dovrik_api_hints())
    if (const std::string what = broken_advice(hint, usage); !what.empty())
      broken += "\n# " + what + ": " + hint;
  dovrik_test_plan(2);
  dovrik_test_ok(broken.empty(), ("all that errors advise works" + broken).c_str());
  dovrik_test_ok(broken_advice("try /config set provider_x 1", usage) == "/config" &&
                     broken_advice("write \"provider_x = 1\"", usage) == "provider_x = 1",
                 "and what doesn't would be noticed");
  return dovrik_test_done();
}
