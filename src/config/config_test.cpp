/*
 * Checks how single configuration values are set and printed, how secrets are masked, that key
 * names match exactly, and how hooks are run and counted. Most checks come from two tables: a
 * value is set from its text and read back through the formatter, so a mistake on either side
 * shows.
 */
#include "config/config.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "selftest/tap.h"

int test_config() {
  // Each row starts from the defaults, so a refused value must print the default: "abc" for
  // max_rounds gives -EINVAL and leaves 100. 2147483648 is one above the largest 32-bit int.
  static constexpr struct {
    const char *key, *text;
    int result;
    const char* stored;  // what the record holds afterwards
  } values[] = {
      {"timeout_ms", "9876", 0, "9876"},
      {"max_rounds", "abc", -EINVAL, "100"},
      {"max_rounds", "5x", -EINVAL, "100"},
      {"max_rounds", "99999999999999999999", -ERANGE, "100"},
      {"max_rounds", "2147483648", -ERANGE, "100"},
      {"compact_threshold", "80", 0, "80"},
      {"compact_threshold", "100", -ERANGE, "75"},
      {"compact_tier4_pct", "0", 0, "0"},
      {"compact_restore_file_count", "33", -ERANGE, "0"},
      {"no_tls", "yes", 0, "true"},
      {"project_instructions", "", 0, "false"},
      {"no_tls", "maybe", -EINVAL, "false"},
      {"permission_mode", "Plan", 0, "plan"},
      {"permission_mode", "BOGUS", -EINVAL, "ask"},
      {"sandbox", "TRUE", 0, "on"},
      {"sandbox", "yes", -EINVAL, "off"},
      {"tool_schema_mode", "compact", 0, "compact"},
      {"tool_schema_mode", "Compact", -EINVAL, "full"},
      {"instructions", "a\nb", -EINVAL, ""},
      {"media_tts_voice", "0123456789012345678901234567890123456789012345678901234567890123",
       -ENAMETOOLONG, ""},
      {"gate_timeout_default", "off", 0, "false"},
  };
  // A key of 11 characters is hidden whole; one of 14 shows its first three and last four.
  static constexpr struct {
    const char *key, *shown;
  } masks[] = {{"", "(empty)"}, {"sk-12345678", "***"}, {"sk-1234567890x", "sk-…890x"}};

  // The 3 stands for the single checks after the loops; one more there needs a higher number.
  dovrik_test_plan(static_cast<int>(std::size(values) + std::size(masks)) + 3);
  dovrik_config_t config;
  char text[4200];
  for (const auto& v : values) {
    dovrik_config_defaults(&config);
    const dovrik_config_key_t* key = dovrik_config_key_find(v.key);
    const int rc = dovrik_config_set_value(key, &config, v.text);
    dovrik_config_format_value(key, &config, 0, text, sizeof(text));
    dovrik_test_ok(rc == v.result && strcmp(text, v.stored) == 0, v.key);
  }

  const dovrik_config_key_t* api_key = dovrik_config_key_find("api_key");
  for (const auto& mask : masks) {
    dovrik_config_set_value(api_key, &config, mask.key);
    dovrik_config_format_value(api_key, &config, 1, text, sizeof(text));
    dovrik_test_ok(strcmp(text, mask.shown) == 0, mask.shown);
  }

  // The record still holds the 14-character key of the last mask row, too long for 8 bytes.
  dovrik_test_ok(dovrik_config_format_value(api_key, &config, 0, text, 8) == -EOVERFLOW,
                 "a string that is cut says so");
  dovrik_test_ok(!dovrik_config_key_find("Model"), "keys are matched exactly");

  // The seventeenth must not be called. The counter runs from 1 to 16 and the hook answers 0 at
  // even counts, so eight times. It dereferences its argument, so the run with null must call
  // none.
  for (int i = 0; i < 17; i++)
    dovrik_config_hook_add([](void* calls) { return ++*static_cast<int*>(calls) % 2; });
  int calls = 0;
  dovrik_test_ok(
      dovrik_config_hooks_run(&calls) == 8 && calls == 16 && dovrik_config_hooks_run(nullptr) == 0,
      "sixteen hooks are called, and those that answer 0 counted");
  return dovrik_test_done();
}
