/*
 * Tests which source wins for each endpoint field, using three tables and two single checks. The
 * first table writes words straight into `said` and calls the decision; the second sets one TLS
 * switch from several sources; the third leaves the choice of provider open and also looks at the
 * explanation. One record serves all of them and is reset before each row. The single checks in
 * between use what the last row of the first table left behind, so the order matters.
 */
#include "config/config_endpoint.h"

#include <cstdio>
#include <cstring>
#include <iterator>
#include <string>

#include "config/cli_options.h"
#include "config/config.h"
#include "selftest/tap.h"

namespace {

// What each source says of address, key and model, like "http://a k m"; "-" for nothing.
void say(dovrik_config_t* config, dovrik_origin_t origin, const char* words) {
  dovrik_endpoint_t& said = config->said[origin];
  // The widths are one less than the arrays, leaving room for the null byte. An empty text yields
  // no words and leaves the source as the defaults made it.
  if (sscanf(words, "%511s %511s %127s", said.api_base, said.api_key, said.model) < 3) return;
  // "-" only keeps the place for sscanf; it has to become empty, or it would count as a word of
  // the source.
  for (char* word : {said.api_base, said.api_key, said.model})
    if (strcmp(word, "-") == 0) *word = 0;
}

// Writes the result in the form the rows use, with "-" for an empty field, so that one comparison
// covers all three.
std::string decided(const dovrik_config_t& config) {
  std::string text;
  for (const char* word : {config.api_base, config.api_key, config.model})
    text += std::string(text.empty() ? "" : " ") + (*word ? word : "-");
  return text + (config.no_tls ? " no_tls" : "") + (config.insecure ? " insecure" : "");
}

}  // namespace

int test_config_endpoint() {
  // The first provider's section is the active one, unless `active` is another name.
  static constexpr struct {
    // Columns run from the weakest source to the strongest, but for the project, which loses to
    // the environment. Take "F f fm", "- e -", "P - -": the address is P, the key comes from the
    // environment as the provider names none, and the model from the file, giving "P e fm".
    const char* name;
    const char *file, *environment, *provider, *project, *option, *decided;
  } cases[] = {
      {"nobody: the gateway, without the exported key", "", "- e -", "", "", "",
       DOVRIK_DEFAULT_API_BASE " - big-pickle"},
      {"the environment comes before plain keys", "F f fm", "E e em", "", "", "", "E e em"},
      {"the provider comes before both", "F f fm", "E e em", "P p pm", "", "", "P p pm"},
      {"and leaves to them what it doesn't name", "F f fm", "- e -", "P - -", "", "", "P e fm"},
      {"a project stands in the provider's place", "F f fm", "", "P p pm", "J - jm", "", "J p jm"},
      {"but behind the environment", "", "E - em", "P p pm", "J j jm", "", "E j em"},
      {"an option comes first", "F f fm", "E e em", "P p pm", "J j jm", "O - -", "O e em"},
  };
  // For the switches 1 is on, -1 off and 0 silence. In the last row the provider's 1 is dropped,
  // since --api-base has set another address.
  static constexpr struct {
    const char* name;
    int file, environment, provider;
    const char* option_base;
    bool on;
  } switches[] = {
      {"a provider that says nothing leaves it to the environment", 0, 1, 0, nullptr, true},
      {"but never to a plain key", 1, 0, 0, nullptr, false},
      {"its own word counts", 0, 1, -1, nullptr, false},
      {"for its own address only", 0, 0, 1, "https://other", false},
  };
  // `plain` is an address in the file, `providers` how many of the array are passed. `why` is a
  // part of the explanation, or "" where an address is expected.
  static constexpr struct {
    const char *name, *active, *plain;
    size_t providers;
    const char *base, *why;
  } choices[] = {
      {"a single provider is active", "", "", 1, "http://one", ""},
      {"unless somebody names an address", "", "http://plain", 1, "http://plain", ""},
      {"of several one must be chosen", "", "", 2, "", "no provider is active. Choose one"},
      {"a missing one is nobody's choice", "gone", "", 2, "", "there is no [provider gone]."},
      {"also without any", "gone", "", 0, "", "Run `dovrik setup`"},
  };
  // The 2 stands for the checks outside the tables; another one needs the number raised.
  dovrik_test_plan(std::size(cases) + std::size(switches) + std::size(choices) + 2);
  dovrik_provider_t providers[2] = {};
  strcpy(providers[0].name, "one");
  strcpy(providers[0].api_base, "http://one");
  strcpy(providers[1].name, "two");

  dovrik_config_t config;
  for (const auto& c : cases) {
    dovrik_config_defaults(&config);
    say(&config, DOVRIK_ORIGIN_FILE, c.file);
    say(&config, DOVRIK_ORIGIN_ENVIRONMENT, c.environment);
    say(&config, DOVRIK_ORIGIN_PROVIDER, c.provider);
    say(&config, DOVRIK_ORIGIN_PROJECT, c.project);
    say(&config, DOVRIK_ORIGIN_OPTION, c.option);
    dovrik_config_decide(&config);
    dovrik_test_ok(decided(config) == c.decided, c.name);
  }
  // Relies on the last row: the option names only an address, and the model is the environment's
  // because the project speaks too.
  dovrik_test_ok(dovrik_config_origin_name(&config, "api_base") == "--api-base" &&
                     dovrik_config_origin_name(&config, "model") == "OPENAI_MODEL",
                 "whose word it is can be told");

  // 3000 bytes are far beyond the 512 of api_key, so only long_key can hold the whole.
  const std::string token(3000, 'x');
  dovrik_config_say_key(&config.said[DOVRIK_ORIGIN_OPTION], token.c_str());
  dovrik_config_decide(&config);
  dovrik_test_ok(config.long_key == token, "a long key is sent whole");

  for (const auto& c : switches) {
    dovrik_config_defaults(&config);
    config.said[DOVRIK_ORIGIN_FILE].no_tls = static_cast<int8_t>(c.file);
    config.said[DOVRIK_ORIGIN_ENVIRONMENT].no_tls = static_cast<int8_t>(c.environment);
    dovrik_cli_options_t options = {};
    options.api_base = c.option_base;
    dovrik_config_take_options(&config, &options);
    providers[0].no_tls = c.provider;
    dovrik_config_decide_with(&config, providers, 1);
    // Makes the provider active by name. In the row with --api-base the call before doesn't pick
    // it, because an address is already named.
    dovrik_config_use_provider(&config, providers, 1, "one");
    dovrik_test_ok(config.no_tls == c.on, c.name);
  }

  for (const auto& c : choices) {
    dovrik_config_defaults(&config);
    strcpy(config.provider, c.active);
    strcpy(config.said[DOVRIK_ORIGIN_FILE].api_base, c.plain);
    dovrik_config_decide_with(&config, providers, c.providers);
    const std::string why =
        *config.api_base ? "" : dovrik_config_why_undecided(&config, providers, c.providers);
    // Every text contains "", so the search alone would accept any explanation where none is
    // expected; comparing emptiness closes that gap.
    dovrik_test_ok(strcmp(config.api_base, c.base) == 0 && why.find(c.why) != why.npos &&
                       why.empty() == !*c.why,
                   c.name);
  }
  return dovrik_test_done();
}
