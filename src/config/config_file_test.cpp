/*
 * Runs loads and saves on real files in the working directory and reports each check as a TAP
 * result. The checks form one chain: `config`, `loaded` and the file "config" carry their state
 * from one to the next, so moving a check changes what later ones see. Whole saves and refusals
 * come first, then saves of one key, then links and leftovers, and at last four threads that write
 * the same file at once.
 */
#include "config/config_file.h"

#include <cerrno>
#include <cstring>
#include <iterator>
#include <string>
#include <thread>

#include "config/config.h"
#include "config/config_store.h"
#include "platform/fileio.h"
#include "selftest/tap.h"

namespace {

std::string read(const char* path) {
  std::string text;
  dovrik_config_read_text(path, &text);
  return text;
}

void write(const char* path, std::string_view text) {
  dovrik_fileio_write_buf(path, text.data(), text.size(), false);
}

std::string format(const dovrik_config_key_t& key, const dovrik_config_t& config) {
  char text[4200];
  dovrik_config_format_value(&key, &config, 0, text, sizeof(text));
  return text;
}

// Gives every key a value that differs from its default.
void change_all(dovrik_config_t* config) {
  size_t count;
  const dovrik_config_key_t* keys = dovrik_config_keys(&count);
  for (size_t i = 0; i < count; i++) {
    const dovrik_config_key_t& key = keys[i];
    // A boolean gets the opposite of what it holds, so the record must hold the defaults when this
    // is called. A string key gets its own name as its value, except for this one.
    const bool is_schema = strcmp(key.name, "tool_schema_mode") == 0;
    const char* text = key.type == DOVRIK_CONFIG_STRING      ? is_schema ? "compact" : key.name
                       : key.type == DOVRIK_CONFIG_INT       ? "7"
                       : key.type == DOVRIK_CONFIG_PERM_MODE ? "plan"
                       : key.type == DOVRIK_CONFIG_SANDBOX   ? "on"
                       : format(key, *config) == "true"      ? "false"
                                                             : "true";
    dovrik_config_set_value(&key, config, text);
  }
}

// Compares the text of each key's value and not the bytes of the records, so padding and what lies
// behind the null of a string don't count. Neither do fields that no key describes.
bool same_values(const dovrik_config_t& a, const dovrik_config_t& b) {
  size_t count;
  const dovrik_config_key_t* keys = dovrik_config_keys(&count);
  for (size_t i = 0; i < count; i++)
    if (format(keys[i], a) != format(keys[i], b)) return false;
  return true;
}

}  // namespace

int test_config_file() {
  // What a save keeps of a file that holds `text`.
  static constexpr struct {
    // `kept` is what has to follow the new block. In the second row the blank line inside the old
    // block goes, while the one behind it stays.
    const char *name, *text, *kept;
  } files[] = {
      {"comments, rules, servers and sections stay; keys go",
       "# mine\nmodel = a\npermission.bash.git * = allow\nmcp.server.x = y\n[provider p]\nmodel = "
       "b\n",
       "# mine\npermission.bash.git * = allow\nmcp.server.x = y\n[provider p]\nmodel = b\n"},
      {"the old block goes, lines that people put into it stay",
       "# === BEGIN auto-managed (dovrik)\n# note\n\nmodel = a\npermission.bash.rm* = deny\n"
       "# === END auto-managed (dovrik) ===\n\n# mine\n",
       "# note\npermission.bash.rm* = deny\n\n# mine\n"},
      {"a block without an end takes only keys along",
       "# === BEGIN auto-managed (dovrik)\nmodel = a\n# mine\n[provider p]\nmodel = b",
       "# mine\n[provider p]\nmodel = b"},
      {"a block behind a section",
       "[provider p]\nmodel = b\n# === BEGIN auto-managed (dovrik)\nmodel = a\n"
       "# === END auto-managed (dovrik) ===\nno_tls = true\n",
       "[provider p]\nmodel = b\nno_tls = true\n"},
      {"a value that was refused is not lost", "timeout_ms = 5s\n", "timeout_ms = 5s\n"},
  };
  // The 5 rows above and the 14 single checks below make 19 results. Adding or removing a single
  // check has to change the 14, or the plan no longer matches.
  dovrik_test_plan(static_cast<int>(std::size(files)) + 14);

  dovrik_config_t config, loaded;
  dovrik_config_defaults(&config);
  for (const auto& file : files) {
    write("config", file.text);
    dovrik_config_save("config", &config);
    const std::string saved = read("config");
    // The save puts its block on top, so the first end mark is the new one. The empty line behind
    // it comes from the save and is no part of `kept`.
    const std::string end = "END auto-managed (dovrik) ===\n\n";
    dovrik_test_ok(saved.substr(saved.find(end) + end.size()) == file.kept, file.name);
  }

  dovrik_test_ok(dovrik_config_load_file("missing", &loaded) == DOVRIK_ERR_CONFIG_NOT_FOUND &&
                     same_values(loaded, config),
                 "a missing file gives the defaults");
  // "." exists but is a folder, which makes it an unreadable file and not a missing one.
  dovrik_test_ok(dovrik_config_load_file(".", &loaded) == DOVRIK_ERR_CONFIG_PARSE &&
                     dovrik_config_save(".", &config) == DOVRIK_ERR_CONFIG_WRITE,
                 "a file that can't be read is neither empty nor replaced");

  change_all(&config);
  // Uses all of the field but the byte for its null, so the round trip covers the longest value as
  // well.
  memset(config.instructions, 'x', sizeof(config.instructions) - 1);
  dovrik_test_ok(dovrik_config_save("new/folder/config", &config) == 0 &&
                     dovrik_config_load_file("new/folder/config", &loaded) == 0 &&
                     same_values(loaded, config),
                 "every value survives a save");
  const std::string first = read("new/folder/config");
  dovrik_config_save("new/folder/config", &loaded);
  dovrik_test_ok(read("new/folder/config") == first, "a second save changes nothing");
  dovrik_test_ok(dovrik_config_save("new/folder/config/x", &config) == DOVRIK_ERR_CONFIG_MKDIR,
                 "a file in the place of the folder");

  strcpy(config.hook_stop, "a\nb");
  dovrik_test_ok(dovrik_config_save("new/folder/config", &config) == -EINVAL &&
                     read("new/folder/config") == first,
                 "a line break can't be saved");

  write("config", "api_base = http://file\nmodel = file\n[provider x]\nmodel = section\n");
  dovrik_config_load_file("config", &loaded);
  dovrik_test_ok(strcmp(loaded.model, "file") == 0, "keys in a section are not plain keys");
  dovrik_config_defaults(&config);
  strcpy(config.api_base, "http://elsewhere");
  config.timeout_ms = 5;
  dovrik_run_config_save_key(dovrik_config_key_find("timeout_ms"), &config, "config");
  dovrik_config_load_file("config", &loaded);
  dovrik_test_ok(loaded.timeout_ms == 5 && strcmp(loaded.api_base, "http://file") == 0,
                 "saving one key saves nothing else");
  const dovrik_config_key_t* ahead = dovrik_config_key_find("compact_double_buffer");
  // Has to be taken before the next load, which overwrites `loaded`.
  const bool unset = !loaded.chose_double_buffer;
  dovrik_config_set_value(ahead, &config, "true");
  dovrik_run_config_save_key(ahead, &config, "config");
  dovrik_config_load_file("config", &loaded);
  dovrik_test_ok(unset && loaded.chose_double_buffer,
                 "a default stays a choice where that makes a difference");

  // Section y now stands above the managed block. Saving `mouse` has to bring the block back to
  // the top, or its plain keys would be read as part of y.
  write("config", "[provider y]\nmodel = section\n" + read("config"));
  dovrik_run_config_save_key(dovrik_config_key_find("mouse"), &config, "config");
  dovrik_config_load_file("config", &loaded);
  dovrik_provider_t providers[2];
  size_t provider_count = 2;
  dovrik_config_load_providers("config", providers, &provider_count);
  dovrik_test_ok(loaded.timeout_ms == 5 && strcmp(loaded.model, "file") == 0 &&
                     provider_count == 2 && strcmp(providers[0].model, "section") == 0,
                 "a section above the managed block takes nothing of it");

  // Stands for the copy that a killed save leaves; the saves below have to remove it.
  write("config.tmp.1", "api_key = secret");
  dovrik_test_ok(symlink("config", "link") == 0 && dovrik_config_save("link", &config) == 0 &&
                     read("config").find("http://elsewhere") != std::string::npos &&
                     symlink("new/target", "early") == 0 &&
                     dovrik_config_save("early", &config) == 0 &&
                     read("new/target") == read("early") &&
                     readlink("early", loaded.model, sizeof(loaded.model)) > 0,
                 "a link stays a link");
  dovrik_test_ok(access("config.tmp.1", F_OK) != 0, "no copy of a killed save is left behind");

  constexpr int rounds = 8;
  std::thread sessions[4];
  for (int i = 0; i < 4; i++)
    sessions[i] = std::thread([i] {
      dovrik_config_t mine;
      dovrik_config_defaults(&mine);
      for (int round = 0; round < rounds; round++) {
        // Makes 4 * 8 = 32 different commands, from "0-0" to "3-7". The file holds no rule before,
        // so one lost to another session's rewrite shows as a count below 32.
        const std::string command = std::to_string(i) + "-" + std::to_string(round);
        dovrik_config_append_permission("config", "bash", command.c_str(), 0);
        mine.max_rounds = round;
        dovrik_run_config_save_key(dovrik_config_key_find("max_rounds"), &mine, "config");
      }
    });
  for (std::thread& session : sessions) session.join();
  dovrik_perm_rule_t* rules;
  size_t count;
  dovrik_config_load_permissions("config", &rules, &count);
  dovrik_config_free_permissions(rules);
  dovrik_test_ok(count == 4 * rounds, "sessions that save at once lose nothing");
  dovrik_test_ok(access("config.lock", F_OK) != 0, "no lock is left behind");
  return dovrik_test_done();
}
