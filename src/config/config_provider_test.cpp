/*
 * Exercises the provider functions on a real file named "config" in the working directory and
 * reports through the TAP helpers. The checks form one sequence: the file, the loaded `list` and
 * the record `config` carry their state from step to step, so moving a check can change the result
 * of later ones. Expected file texts are compared literally, which also pins the order of lines.
 */
#include "config/config_provider.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>

#include "config/config.h"
#include "config/config_store.h"
#include "platform/fileio.h"
#include "selftest/tap.h"

namespace {

void write(std::string_view text) {
  dovrik_fileio_write_buf("config", text.data(), text.size(), false);
}

std::string read() {
  std::string text;
  dovrik_config_read_text("config", &text);
  return text;
}

}  // namespace

int test_config_provider() {
  // Must equal the number of checks that run; the loop over `switches` contributes four, one for
  // each row.
  dovrik_test_plan(22);
  // Just large enough for the three provider sections written below.
  dovrik_provider_t list[3];
  size_t count = std::size(list);
  dovrik_config_t config;

  // The text holds one trap per rule: a pool size of 9 is one above the limit, a context limit of
  // 0 hides the plain 9000, and the api_key under [lsp.servers.c] must not overwrite the one of
  // "own".
  write(
      "api_base = http://plain\napi_key = plain\nprovider = own\ncontext_limit = 9000\n"
      "permission.bash.ls = allow\n"
      "[provider own]\n# mine\napi_base = http://own\napi_key = own\nsupports_tools = false\n"
      "context_limit = 0\ncontext_bytes_per_token = 6\nconnection_pool_size = 9\n"
      "permission.bash.rm* = deny\nmcp.server.x = y\n"
      "[lsp.servers.c]\napi_key = no\n"
      "[provider env]\napi_base = http://env\napi_key_env = TEST_KEY\napi_mode = chat\n"
      "[provider bare]\nno_tls = true\n");
  dovrik_config_load_providers("config", list, &count);
  dovrik_test_ok(count == 3 && list[0].caps.supports_tools == -1 &&
                     list[0].context_bytes_per_token == 6 && list[0].connection_pool_size == 0 &&
                     strcmp(list[0].api_key, "own") == 0 && list[1].api_mode == -1,
                 "sections are read, values out of range are not set");

  // One provider's key never reaches the endpoint of another.
  unsetenv("TEST_KEY");
  dovrik_config_load_file("config", &config);
  // The order of the rows matters. "env" follows "own" with its variable unset and must end
  // without a key, taking neither "own" nor "plain"; "bare" names no key or address and falls back
  // to the plain ones.
  static constexpr struct {
    const char *name, *variable, *api_base, *api_key;
  } switches[] = {{"own", nullptr, "http://own", "own"},
                  {"env", nullptr, "http://env", ""},
                  {"env", "secret", "http://env", "secret"},
                  {"bare", nullptr, "http://plain", "plain"}};
  for (const auto& s : switches) {
    if (s.variable) setenv("TEST_KEY", s.variable, 1);
    dovrik_config_use_provider(&config, list, count, s.name);
    dovrik_test_ok(strcmp(config.api_base, s.api_base) == 0 &&
                       strcmp(config.api_key, s.api_key) == 0 &&
                       strcmp(config.provider, s.name) == 0,
                   s.name);
  }
  unsetenv("TEST_KEY");
  // "bare" is active here: the -1 for tools from "own" is gone, and the limit is the plain 9000
  // again. The failing switch to "ghost" comes last in the condition.
  dovrik_test_ok(config.no_tls && config.caps.supports_tools == 0 && config.context_limit == 9000 &&
                     dovrik_config_use_provider(&config, list, count, "ghost") == -2,
                 "nothing else of the last provider stays");

  dovrik_config_use_provider(&config, list, count, "own");
  // "context_limit = 0" was loaded as -1, which dovrik_config_use_provider turns into 0 instead of
  // falling back to 9000.
  dovrik_test_ok(config.context_limit == 0, "a section can hide a plain key");
  dovrik_test_ok(dovrik_config_set_and_save("config", &config, "model", "m") == 0 &&
                     strcmp(config.model, "m") == 0,
                 "a value of the active provider is saved");
  const std::string saved = read();
  // The section had no model line, so the new one lands directly under the header. The pool size
  // of 9 stays in the text although the loader ignores it.
  dovrik_test_ok(
      saved.find("[provider own]\nmodel = m\n# mine\napi_base = http://own\napi_key = own\n"
                 "supports_tools = false\ncontext_limit = 0\ncontext_bytes_per_token = 6\n"
                 "connection_pool_size = 9\npermission.bash.rm* = deny\nmcp.server.x = y\n[lsp") !=
          saved.npos,
      "every other line of the section stays");
  // `list` was loaded before the model was set and holds 0 for the pool size, so saving this
  // record drops both lines, while the comment, the rule and the server line remain.
  strcpy(list[0].api_key, "new");
  dovrik_config_save_provider("config", &list[0]);
  dovrik_test_ok(
      read().find("[provider own]\napi_base = http://own\napi_key = new\n"
                  "supports_tools = false\ncontext_limit = 0\ncontext_bytes_per_token = 6\n"
                  "# mine\npermission.bash.rm* = deny\nmcp.server.x = y\n[lsp") !=
          std::string::npos,
      "a section that is saved again replaces the settings of the old one");
  // Puts the earlier text back, which the next check compares with.
  write(saved);
  // Three different refusals: a word that is no switch value, a tab inside an address, and a key
  // that is not an endpoint key.
  dovrik_test_ok(dovrik_config_set_and_save("config", &config, "no_tls", "maybe") == -EINVAL &&
                     dovrik_config_set_and_save("config", &config, "api_base", "a\tb") == -EINVAL &&
                     dovrik_config_set_and_save("config", &config, "timeout_ms", "1") == -EINVAL &&
                     read() == saved,
                 "refused values leave the file alone");

  // Without an active provider the change goes to the plain keys. The key planted in the record
  // stands for a value that did not come from the file and must not be written there.
  config.provider[0] = 0;
  strcpy(config.api_key, "from the environment");
  dovrik_config_set_and_save("config", &config, "model", "plain-model");
  dovrik_test_ok(read().find("model = plain-model\n") != std::string::npos &&
                     read().find("from the environment") == std::string::npos,
                 "a plain key is saved, and nothing else of the record");

  char* message;
  dovrik_config_provider_remove("config", "bare", true, &message);
  dovrik_test_ok(message && strstr(message, "Would remove [provider bare] section from config") &&
                     read().find("[provider bare]") != std::string::npos,
                 "a dry run only tells");
  free(message);
  dovrik_test_ok(dovrik_config_provider_remove("config", "bare", false, nullptr) == 0 &&
                     read().find("[provider bare]") == std::string::npos &&
                     read().find("[provider env]") != std::string::npos,
                 "a section is removed");
  // The message pointer may be null. Removing "bare" a second time succeeds without a change.
  dovrik_test_ok(dovrik_config_provider_remove("config", "bare", false, nullptr) == 0 &&
                     dovrik_config_provider_remove("none", "bare", false, nullptr) ==
                         DOVRIK_ERR_CONFIG_NOT_FOUND,
                 "an absent section is no error, an absent file is");

  const auto suggestion = [&](const char* name) {
    const dovrik_provider_t* found = dovrik_config_provider_suggest(list, count, name);
    return std::string(found ? found->name : "");
  };
  // The names are overwritten in memory just for this check; the third record is still "bare".
  strcpy(list[0].name, "own");
  strcpy(list[1].name, "two");
  dovrik_test_ok(suggestion("tow") == "two", "letters that changed places are a small mistake");
  strcpy(list[0].name, "openai");
  strcpy(list[1].name, "anthropic");
  // The last name has ten letters, which allows a limit of 5, and still nothing is near enough.
  dovrik_test_ok(suggestion("opnai") == "openai" && suggestion("anthrop") == "anthropic" &&
                     suggestion("wxyzqwerty").empty(),
                 "the closest name is suggested");

  // The last line has no line break on purpose: seeding has to end it before it adds an empty line
  // and the section.
  write("api_base = http://old\napi_key = k\nmodel = m\n# mine");
  dovrik_config_load_file("config", &config);
  dovrik_test_ok(dovrik_config_seed_default_provider("config", &config) == 0 &&
                     strcmp(config.provider, "default") == 0,
                 "plain keys become a provider");
  const std::string seeded = read();
  // `list` still holds "bare" from the first file. It has no key of its own, so an empty result
  // shows that the old plain key no longer serves other providers.
  dovrik_config_use_provider(&config, list, count, "bare");
  // The first and the last match being the same means that the key was moved and not copied.
  dovrik_test_ok(seeded.find("api_key =") == seeded.rfind("api_key =") && !config.api_key[0],
                 "which has the key for itself");
  // The file has a section by now, so the second call must leave it byte for byte.
  dovrik_config_seed_default_provider("config", &config);
  dovrik_test_ok(
      read() == seeded && seeded.ends_with("# mine\n\n[provider default]\napi_base = http://old\n"
                                           "api_key = k\nmodel = m\n"),
      "once");
  // With nothing but a key in the file, the section must not gain the built-in address or model.
  write("api_key = k\n");
  dovrik_config_seed_default_provider("config", &config);
  dovrik_test_ok(read().ends_with("[provider default]\napi_key = k\n"),
                 "no address or model is pinned that the user did not give");
  // timeout_ms is no endpoint key, so there is nothing to move into a section.
  write("timeout_ms = 5\n");
  dovrik_config_load_file("config", &config);
  dovrik_config_seed_default_provider("config", &config);
  dovrik_test_ok(read() == "timeout_ms = 5\n" && !config.provider[0],
                 "the built-in endpoint needs no provider");
  return dovrik_test_done();
}
