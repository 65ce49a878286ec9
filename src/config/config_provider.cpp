/*
 * Reads, edits and applies the provider sections of the configuration text. Loading turns sections
 * into records through tables of keys, which also serve rendering, key checks and printing, so one
 * row keeps these in step. Edits run over the text line by line: an edit object reads the file,
 * string functions build the new text, and replace() writes it, which lets comments and unrelated
 * lines survive. Activating a provider fills the provider slot of the record's `said` array, after
 * which dovrik_config_decide must run. Endpoint changes reach the file first and the record in
 * memory after a successful write.
 */
#include "config/config_provider.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string>
#include <utility>

#include "base/url_escape.h"
#include "config/config.h"
#include "config/config_store.h"
#include "config/config_text.h"
#include "text/likeness.h"

namespace {

// The trailing space belongs to the match: "[providers]" or "[provider]" is a header, but not one
// of a provider.
constexpr std::string_view section_prefix = "[provider ";

// One text setting. The buffers differ in length and so in type, which rules out a common member
// pointer; a function returning the start of the buffer plus its size, terminator included, takes
// its place.
struct string_field_t {
  const char* key;
  char* (*at)(dovrik_provider_t*);
  size_t size;
};

// The field name itself becomes the key in the file, so renaming a field in the struct changes
// what users have to write.
#define STRING(name)                                                                      \
  {                                                                                       \
#name, [](dovrik_provider_t * p) { return p->name; }, sizeof(dovrik_provider_t::name) \
  }
// The order of the rows is the order of the lines in a rendered section.
constexpr string_field_t strings[] = {STRING(api_base), STRING(api_key), STRING(api_key_env),
                                      STRING(model)};
#undef STRING

// One capability: the key in the file and the member of the caps struct that holds +1, -1 or 0.
struct cap_t {
  const char* key;
  int32_t dovrik_provider_caps_t::*field;
};

#define CAP(name) \
  { #name, &dovrik_provider_caps_t::name }
// A new capability needs a row here as well as its field; parsing, rendering, printing and the key
// check then follow from the table.
constexpr cap_t caps[] = {
    CAP(supports_stream_usage), CAP(supports_tools),
    CAP(supports_tool_choice),  CAP(supports_json_mode),
    CAP(supports_json_schema),  CAP(supports_parallel_tool_calls),
    CAP(supports_temperature),  CAP(supports_reasoning_effort),
    CAP(uses_developer_role),   CAP(uses_max_completion_tokens),
};
#undef CAP

// One whole-number setting, with its range and its treatment of zero.
struct number_t {
  const char* key;
  int32_t dovrik_provider_t::*field;
  int32_t max;            // values run from 1; anything else counts as not set
  bool has_zero = false;  // "0" hides a plain key of the same name
};

// With a limit of 8 for the pool, "8" is kept and "9" reads as not set. The two context rows have
// a plain key to hide, hence their flag for zero.
constexpr number_t numbers[] = {
    {"context_limit", &dovrik_provider_t::context_limit, 2147483646, true},
    {"context_bytes_per_token", &dovrik_provider_t::context_bytes_per_token, 2147483646, true},
    {"connection_pool_size", &dovrik_provider_t::connection_pool_size, 8},
    {"connection_idle_timeout", &dovrik_provider_t::connection_idle_timeout, 3599},
};

// An empty name is not looked up, and a variable that exists with an empty value counts as not
// set.
bool is_set(const char* variable) {
  const char* value = *variable ? getenv(variable) : nullptr;
  return value && *value;
}

// What a line says as the first one of a section.
struct header_t {
  // A header that is not a provider's still matters: it ends the provider section before it.
  bool is_header = false;
  bool is_provider = false;
  std::string_view name = {};
};

// Text behind the first "]" is ignored, so "[provider own] x" gives the name "own". A line that
// starts with "[" but has no "]" is no header and leaves the current section open.
header_t parse_header(std::string_view line) {
  line = dovrik_config_trim(line);
  const size_t end = line.find(']');
  if (!line.starts_with('[') || end == line.npos) return {};
  if (!line.starts_with(section_prefix)) return {.is_header = true};
  line = line.substr(0, end);
  line.remove_prefix(std::min(section_prefix.size(), line.size()));
  return {.is_header = true, .is_provider = true, .name = dovrik_config_trim(line)};
}

// The words must match exactly, in lower case. Anything else, "True" included, gives 0, which is
// the same as not set.
int32_t parse_cap(std::string_view value) {
  for (const char* word : {"true", "1", "yes", "on"})
    if (value == word) return 1;
  for (const char* word : {"false", "0", "no", "off"})
    if (value == word) return -1;
  return 0;
}

// Stricter than for capabilities: who mistypes "insecure = yes" keeps the check.
int32_t parse_switch(std::string_view value) {
  // The positive result of parse_cap is capped away: "yes" gives min(1, 0) = 0, not set, while
  // "off" gives -1 as usual.
  return value == "true" || value == "1" ? 1 : std::min(parse_cap(value), 0);
}

// `size` counts the terminator: with a buffer of 64, a value of 63 bytes fits, and one of 64 is
// cut to 63 with a warning.
void copy_string(const char* owner, const char* key, std::string_view value, char* out,
                 size_t size) {
  if (value.size() >= size)
    fprintf(stderr, "dovrik: config: [provider %s] %s value truncated (%zu bytes, buffer %zu)\n",
            owner, key, value.size(), size);
  // string_view::copy writes no terminator but returns the number of bytes it copied, which is the
  // index where the zero belongs.
  out[value.copy(out, size - 1)] = 0;
}

// Applies one line to a record. Unknown keys change nothing, and when a key occurs twice in a
// section the later line wins.
void set_field(dovrik_provider_t* provider, std::string_view key, std::string_view value) {
  // This has to stand before the loop, which returns as soon as it has copied a text. It is
  // assigned for both outcomes, so a later line with a key takes back an earlier empty one.
  if (key == "api_key") provider->no_key = value.empty();
  for (const string_field_t& s : strings)
    if (key == s.key) return copy_string(provider->name, s.key, value, s.at(provider), s.size);
  for (const cap_t& cap : caps)
    if (key == cap.key) provider->caps.*cap.field = parse_cap(value);
  for (const number_t& number : numbers) {
    if (key != number.key) continue;
    // strtol needs a terminated text, which a view into the file is not, hence the copy. Text
    // without digits gives 0, and an overflowing number gives LONG_MAX, which lies above the
    // limits in the table even where long has 32 bits; both end as not set.
    const long n = strtol(std::string(value).c_str(), nullptr, 10);
    // For context_limit, "9000" is stored as 9000, "0" as -1 and "-5" as 0. For
    // connection_pool_size, which lacks the flag, "0" stays 0.
    provider->*number.field = n >= 1 && n <= number.max         ? static_cast<int32_t>(n)
                              : number.has_zero && value == "0" ? -1
                                                                : 0;
  }
  if (key == "no_tls") provider->no_tls = parse_switch(value);
  if (key == "insecure") provider->insecure = parse_switch(value);
  if (key == "api_mode") provider->api_mode = value == "responses" ? 1 : value == "chat" ? -1 : 0;
}

// Returns how many fitted.
size_t parse_sections(std::string_view text, dovrik_provider_t* out, size_t capacity) {
  // `current` is null before the first provider header, inside sections of other kinds and once
  // `out` is full; lines met in that state are dropped.
  size_t count = 0;
  dovrik_provider_t* current = nullptr;
  while (!text.empty()) {
    const std::string_view line = dovrik_config_next_line(&text);
    // Comments go before the split, or "# api_key = x" could be taken for a setting.
    if (dovrik_config_trim(line).starts_with('#')) continue;
    const header_t header = parse_header(line);
    if (header.is_header) {
      // Two sections of the same name give two records; dovrik_config_use_provider later picks the
      // first.
      current = header.is_provider && count < capacity ? &out[count++] : nullptr;
      if (!current) continue;
      *current = {};
      // The record was zeroed just before, which supplies the terminator behind at most 63 bytes
      // of name and makes the settings start as not set.
      header.name.copy(current->name, sizeof(current->name) - 1);
    } else if (std::string_view key, value; current && dovrik_config_split(line, &key, &value)) {
      set_field(current, key, value);
    }
  }
  return count;
}

// Compares the whole name from the text, not the shortened one of a loaded record.
bool has_section(std::string_view text, std::string_view name) {
  while (!text.empty()) {
    const header_t header = parse_header(dovrik_config_next_line(&text));
    if (header.is_provider && header.name == name) return true;
  }
  return false;
}

// Permission rules and tool servers hold wherever they stand: a section that goes leaves them.
bool outlives_section(std::string_view line) {
  line = dovrik_config_trim(line);
  return dovrik_config_is_rule(line) || line.starts_with("mcp.server.");
}

// Returns the text without any section of that name, trailing white space removed. *found is
// merely ever raised here, so the caller has to start it at false.
std::string without_section(std::string_view text, std::string_view name, bool* found) {
  std::string kept;
  bool skipping = false;
  while (!text.empty()) {
    const std::string_view line = dovrik_config_next_line(&text);
    const header_t header = parse_header(line);
    // The state changes at headers alone and is set before the line is judged, so the header of
    // the section goes with its content.
    if (header.is_header) skipping = header.is_provider && header.name == name;
    *found |= skipping;
    if (!skipping || outlives_section(line)) kept += line;
  }
  // On a text of nothing but blanks the search returns npos, and npos + 1 wraps to 0, which
  // empties the string.
  kept.resize(kept.find_last_not_of(" \t\r\n") + 1);
  return kept;
}

// An empty value gives "api_key =" without a blank at the end.
std::string line_of(const char* key, std::string_view value) {
  return std::string(key).append(value.empty() ? " =" : " = ").append(value).append("\n");
}

// Writes the settings in a form that set_field reads back to the same values. What is not set gets
// no line, so the plain keys keep their say after a reload.
std::string render_settings(const dovrik_provider_t* provider) {
  // The accessors in the table take a pointer to a mutable record, so they work on a copy.
  dovrik_provider_t copy = *provider;
  std::string text;
  for (const string_field_t& s : strings)
    if (*s.at(&copy)) text += line_of(s.key, s.at(&copy));
  // An explicit "no key" has to be written down, because a missing line would let the plain key in
  // again. With a literal key or a variable present it would contradict them.
  if (provider->no_key && !*provider->api_key && !*provider->api_key_env) text += "api_key =\n";
  if (provider->no_tls) text += line_of("no_tls", provider->no_tls > 0 ? "true" : "false");
  if (provider->insecure) text += line_of("insecure", provider->insecure > 0 ? "true" : "false");
  for (const cap_t& cap : caps)
    if (const int value = provider->caps.*cap.field)
      text += line_of(cap.key, value > 0 ? "true" : "false");
  if (provider->api_mode)
    text += line_of("api_mode", provider->api_mode > 0 ? "responses" : "chat");
  // The stored -1 becomes "0" through max(-1, 0), which set_field turns into -1 again.
  for (const number_t& number : numbers)
    if (const int value = provider->*number.field)
      text += line_of(number.key, std::to_string(std::max(value, 0)));
  return text;
}

// Puts `settings` into a section in place of the lines with a key that `replaces` wants gone.
// Everything else in it stays as the user wrote it. A missing section is added at the end.
template <class Replaces>
std::string with_settings(std::string_view text, std::string_view name, std::string_view settings,
                          Replaces replaces) {
  // `place` is the offset in `result` where the settings go: right below the header at first, then
  // at the first line that is dropped. Setting "model" in a section without a model line therefore
  // puts it directly under the header.
  std::string result;
  size_t place = result.npos;
  bool inside = false, replaced = false;
  while (!text.empty()) {
    const std::string_view line = dovrik_config_next_line(&text);
    const header_t header = parse_header(line);
    std::string_view key, value;
    if (header.is_header) {
      // Once `place` is known, a second section of the same name is passed through unchanged.
      inside = place == result.npos && header.is_provider && header.name == name;
    } else if (inside && dovrik_config_split(line, &key, &value) && replaces(key)) {
      // exchange returns the old flag, so the first dropped line alone moves `place`. Later text
      // is appended behind that offset, which therefore stays valid.
      if (!std::exchange(replaced, true)) place = result.size();
      continue;
    }
    result += line;
    if (!inside || !header.is_header) continue;
    // A header may be the last line of the file without a line break; the settings must not end up
    // on the same line.
    if (!line.ends_with('\n')) result += '\n';
    place = result.size();
  }
  // Empty settings are fine here: the insertion does nothing and the matching lines are gone.
  if (place != result.npos) return result.insert(place, settings);
  // Cutting trailing blanks first leaves exactly one empty line before the new section, however
  // the file ended.
  result.resize(result.find_last_not_of(" \t\r\n") + 1);
  if (!result.empty()) result += "\n\n";
  return result.append(section_prefix).append(name).append("]\n").append(settings);
}

// The old lines of known settings go even when the record has no value for them, so a setting that
// was cleared in the record also disappears from the file.
std::string with_provider(std::string_view text, const dovrik_provider_t* provider) {
  return with_settings(text, provider->name, render_settings(provider),
                       dovrik_config_is_provider_setting);
}

const char* or_default(const char* path) {
  return path ? path : dovrik_config_path();
}

// Turns a provider into an endpoint statement for the record. A literal key wins: the function
// returns before it looks at the variable.
dovrik_endpoint_t word_of(const dovrik_provider_t& provider) {
  dovrik_endpoint_t said = {};
  strcpy(said.api_base, provider.api_base);
  strcpy(said.model, provider.model);
  said.no_tls = static_cast<int8_t>(provider.no_tls);
  said.insecure = static_cast<int8_t>(provider.insecure);
  strcpy(said.api_key, provider.api_key);
  if (provider.api_key[0]) return said;
  // A variable that is named but unset gives no key, not the one of another endpoint.
  said.no_key = provider.no_key || provider.api_key_env[0];
  // getenv returns null for an unset variable, which is passed on as empty text.
  if (provider.api_key_env[0]) dovrik_config_say_key(&said, getenv(provider.api_key_env) ?: "");
  return said;
}

// Takes back what one origin says about one key, so that another origin can decide it. The API key
// consists of three fields that have to go together; the context sizes are not part of the
// statement and match nothing.
void forget(const dovrik_config_key_t* key, dovrik_endpoint_t* said) {
  const std::string_view name = key->name;
  if (name == "api_base") said->api_base[0] = 0;
  if (name == "api_key") said->api_key[0] = 0, said->long_key = nullptr, said->no_key = false;
  if (name == "model") said->model[0] = 0;
  if (name == "no_tls") said->no_tls = 0;
  if (name == "insecure") said->insecure = 0;
}

// Changes one endpoint key in file and record; a null value means its default.
int change_endpoint(const char* path, dovrik_config_t* config, const char* key, const char* value) {
  // The key is checked before its row is looked up, because the row is used below without a test.
  if (!config || !dovrik_config_is_endpoint_key(key)) return -EINVAL;
  const dovrik_config_key_t* row = dovrik_config_key_find(key);
  const auto change = [&](dovrik_config_t* record) {
    if (value) return dovrik_config_set_value(row, record, value);
    dovrik_config_reset_value(row, record);
    return 0;
  };
  dovrik_config_edit_t edit(or_default(path), true);
  std::string text;
  if (const int rc = edit.read(&text); rc != 0) return rc;
  const bool in_section = config->provider[0] && has_section(text, config->provider);
  // The new text is built from what the file says and not from `config`, whose values may come
  // from the environment or an option and must not leak into the file.
  dovrik_config_t fresh;
  dovrik_config_defaults(&fresh);
  dovrik_config_parse(text, &fresh);
  // A refused value ends here, before anything is written and before `config` is touched.
  if (const int rc = change(&fresh); rc != 0) return rc;

  // The plain key is somebody else's: the section says by itself that it has none.
  if (!in_section || (!value && !row->sensitive)) text = dovrik_config_render(&fresh, text);
  char own[sizeof(fresh.api_base)];
  dovrik_config_format_value(row, &fresh, 0, own, sizeof(own));
  if (in_section) {
    // The second half covers a reset, or an empty value, while the file has a plain API key: `own`
    // is empty then, and the line "api_key =" keeps that plain key out of this section.
    const bool is_said =
        (value && *own) || (row->sensitive && *fresh.said[DOVRIK_ORIGIN_FILE].api_key);
    text = with_settings(text, config->provider, is_said ? line_of(key, own) : "",
                         [row](std::string_view other) {
                           // A key and a variable that names one replace each other; a variable
                           // left behind would go on supplying a key after a reset.
                           return other == row->name || (row->sensitive && other == "api_key_env");
                         });
  } else if (value && strcmp(own, DOVRIK_DEFAULT_API_BASE) == 0) {
    text.insert(0, line_of(key, own));  // inside the managed block it would be nobody's choice
  }
  if (const int rc = edit.replace(text); rc != 0) return rc;

  // The newest word holds at once, whatever came before the file until now.
  forget(row, &config->said[DOVRIK_ORIGIN_OPTION]);
  // A new value must beat the project and the environment in this session. A reset leaves their
  // words in place, so they can apply again.
  if (value) {
    forget(row, &config->said[DOVRIK_ORIGIN_PROJECT]);
    forget(row, &config->said[DOVRIK_ORIGIN_ENVIRONMENT]);
  }
  // The text just written is parsed again, so the record holds what the next load would find.
  dovrik_config_defaults(&fresh);
  dovrik_config_parse(text, &fresh);
  config->said[DOVRIK_ORIGIN_FILE] = fresh.said[DOVRIK_ORIGIN_FILE];
  dovrik_config_copy_value(row, config, &fresh);
  dovrik_config_keep_plain(row, config);
  // The section has changed, so its provider is applied afresh; that call also decides, which is
  // why the other branch does it by itself.
  if (in_section) {
    dovrik_provider_t providers[DOVRIK_CONFIG_MAX_PROVIDERS];
    const size_t count = parse_sections(text, providers, std::size(providers));
    dovrik_config_use_provider(config, providers, count, config->provider);
  } else {
    dovrik_config_decide(config);
  }
  return 0;
}

}  // namespace

// When the file can't be read *count becomes 0, so a loop over the result runs over nothing. With
// a null argument neither output is touched.
int dovrik_config_load_providers(const char* path, dovrik_provider_t* providers, size_t* count) {
  if (!providers || !count) return DOVRIK_ERR_CONFIG_PARSE;
  std::string text;
  const int rc = dovrik_config_read_text(or_default(path), &text);
  *count = rc == 0 ? parse_sections(text, providers, *count) : 0;
  return rc;
}

int dovrik_config_use_provider(dovrik_config_t* config, const dovrik_provider_t* providers,
                               size_t count, const char* name) {
  if (!config || !providers || !name || !*name) return -EINVAL;
  const auto provider = std::find_if(providers, providers + count,
                                     [&](const auto& p) { return strcmp(p.name, name) == 0; });
  if (provider == providers + count) return -2;
  // The plain values are kept apart from the active ones, since config->context_limit may still
  // hold the number of the provider that was active before.
  const auto& plain = config->plain;
  // The whole slot is replaced, so no field of the previous provider survives.
  config->said[DOVRIK_ORIGIN_PROVIDER] = word_of(*provider);
  // A literal key makes the variable irrelevant, so its name is left empty then.
  strcpy(config->key_variable, provider->api_key[0] ? "" : provider->api_key_env);
  config->caps = provider->caps;
  config->api_mode = provider->api_mode;
  // With a plain limit of 9000, an own value of 0 gives 9000, -1 gives 0 and 6 gives 6.
  const auto number = [](int32_t own, int32_t otherwise) {
    return own ? std::max(own, 0) : otherwise;
  };
  config->context_limit = number(provider->context_limit, plain.context_limit);
  config->context_bytes_per_token =
      number(provider->context_bytes_per_token, plain.context_bytes_per_token);
  // These two take no plain value as a fallback; 0 is passed on as not set.
  config->connection_pool_size = provider->connection_pool_size;
  config->connection_idle_timeout = provider->connection_idle_timeout;
  snprintf(config->provider, sizeof(config->provider), "%s", provider->name);
  dovrik_config_decide(config);
  return 0;
}

int dovrik_config_save_provider(const char* path, const dovrik_provider_t* provider) {
  if (!provider || !dovrik_config_provider_name_valid(provider->name)) return -EINVAL;
  // A line break inside a value would start a new line in the file, which the next load would read
  // as a key or a header of its own.
  for (const char* value :
       {provider->api_base, provider->api_key, provider->api_key_env, provider->model})
    if (strpbrk(value, "\r\n")) return -EINVAL;
  dovrik_config_edit_t edit(or_default(path), true);
  std::string text;
  const int rc = edit.read(&text);
  return rc != 0 ? rc : edit.replace(with_provider(text, provider));
}

int dovrik_config_provider_remove(const char* path, const char* name, bool dry_run,
                                  char** message) {
  // Cleared before any check, so the caller may free() it after each outcome.
  if (message) *message = nullptr;
  if (!dovrik_config_provider_name_valid(name)) return -EINVAL;
  path = or_default(path);
  std::string text;
  int rc = dovrik_config_read_text(path, &text);
  if (rc != 0) return rc == DOVRIK_ERR_CONFIG_NOT_FOUND ? rc : DOVRIK_ERR_CONFIG_WRITE;
  bool found = false;
  if (dry_run) {
    // A dry run needs the flag and throws the remaining text away.
    without_section(text, name, &found);
    const std::string section = std::string(section_prefix) + name + "] section";
    const std::string said = found ? "[dry_run] Would remove " + section + " from " + path
                                   : "[dry_run] No " + section + " found — no change needed";
    if (message && !(*message = strdup(said.c_str()))) return DOVRIK_ERR_CONFIG_NOMEM;
    return 0;
  }
  // The file is read once more through the edit, and `found`, still false at this point, is judged
  // by that text.
  dovrik_config_edit_t edit(path, false);
  if ((rc = edit.read(&text)) != 0) return rc;
  std::string rest = without_section(text, name, &found);
  // Returning without replace() leaves the file untouched when there is nothing to remove.
  if (!found) return 0;
  // without_section cut the last line break; it is put back unless nothing is left.
  if (!rest.empty()) rest += '\n';
  return edit.replace(rest);
}

// Settings such as api_key_env and api_mode are missing from the list, so
// dovrik_config_set_and_save refuses them.
bool dovrik_config_is_endpoint_key(const char* key) {
  static constexpr std::string_view keys[] = {"api_base",
                                              "api_key",
                                              "model",
                                              "no_tls",
                                              "insecure",
                                              "context_limit",
                                              "context_bytes_per_token"};
  return key && std::find(std::begin(keys), std::end(keys), key) != std::end(keys);
}

// Has to accept the same keys as set_field. A key known there but not here would keep its old line
// when a provider is saved, next to the newly rendered one.
bool dovrik_config_is_provider_setting(std::string_view key) {
  const auto named = [key](const auto& row) { return key == row.key; };
  return std::any_of(std::begin(strings), std::end(strings), named) ||
         std::any_of(std::begin(caps), std::end(caps), named) ||
         std::any_of(std::begin(numbers), std::end(numbers), named) || key == "no_tls" ||
         key == "insecure" || key == "api_mode";
}

// Runs the loader's own set_field on an empty record and looks whether something arrived, so the
// two can't disagree on values. The key must be a provider setting: the last line treats whatever
// is left as one of the two switches.
const char* dovrik_config_provider_takes(std::string_view key, std::string_view value) {
  dovrik_provider_t read = {};
  set_field(&read, key, value);
  // Texts are judged by length, since an over-long one would be stored cut: 127 bytes fit the
  // model's buffer, 128 do not.
  for (const string_field_t& s : strings)
    if (key == s.key) return value.size() < s.size ? nullptr : "a shorter text";
  for (const cap_t& cap : caps)
    if (key == cap.key) return read.caps.*cap.field ? nullptr : "true or false";
  // "0" passes for context_limit, where it is stored as -1, and fails for connection_pool_size,
  // where it stays 0.
  for (const number_t& number : numbers)
    if (key == number.key) return read.*number.field ? nullptr : "a number in its range";
  if (key == "api_mode") return read.api_mode ? nullptr : "chat or responses";
  // The record started empty and saw a single key, so at most one of the two fields can be set.
  return read.no_tls || read.insecure ? nullptr : "true or false";
}

int dovrik_config_set_and_save(const char* path, dovrik_config_t* config, const char* key,
                               const char* value) {
  // The unsigned parameter matters: with a signed char, bytes of UTF-8 text from 0x80 up would be
  // negative and count as control characters.
  const auto is_control = [](unsigned char c) { return c < 0x20 || c == 0x7f; };
  if (!value || std::any_of(value, value + strlen(value), is_control)) return -EINVAL;
  const int rc = change_endpoint(path, config, key, value);
  // Left over from a local server, it would send the key to the new address in the clear.
  if (rc == 0 && config->no_tls && strcmp(key, "api_base") == 0 && dovrik_config_is_https(value))
    return change_endpoint(path, config, "no_tls", nullptr);
  return rc;
}

int dovrik_config_reset_and_save(const char* path, dovrik_config_t* config, const char* key) {
  return change_endpoint(path, config, key, nullptr);
}

int dovrik_config_seed_default_provider(const char* path, dovrik_config_t* config) {
  if (!config) return -EINVAL;
  path = or_default(path);
  // Besides its answer it leaves the parsed plain keys in `fresh`, which the code below relies on.
  // Room for one record is enough to learn whether there is a section. Context sizes alone do not
  // ask for one.
  const auto needs_section = [](std::string_view text, dovrik_config_t* fresh) {
    dovrik_provider_t first;
    if (parse_sections(text, &first, 1) > 0) return false;
    dovrik_config_defaults(fresh);
    dovrik_config_parse(text, fresh);
    const dovrik_endpoint_t& said = fresh->said[DOVRIK_ORIGIN_FILE];
    return said.api_base[0] || said.api_key[0] || said.model[0] || said.no_tls || said.insecure;
  };
  std::string text;
  dovrik_config_t fresh;
  // The first look goes without an edit, so a file that needs no change is merely read. A missing
  // file has nothing to convert and counts as success.
  const int found = dovrik_config_read_text(path, &text);
  if (found == DOVRIK_ERR_CONFIG_NOT_FOUND) return 0;
  if (found != 0) return found;
  if (!needs_section(text, &fresh)) return 0;

  dovrik_config_edit_t edit(path, true);
  if (const int rc = edit.read(&text); rc != 0) return rc;
  if (!needs_section(text, &fresh)) return 0;  // another session was faster
  dovrik_provider_t section = {};
  strcpy(section.name, "default");
  // A section outranks the environment: it must not pin what nobody chose.
  const dovrik_endpoint_t& said = fresh.said[DOVRIK_ORIGIN_FILE];
  strcpy(section.api_base, said.api_base);
  strcpy(section.model, said.model);
  strcpy(section.api_key, said.api_key);
  section.no_tls = said.no_tls;
  section.insecure = said.insecure;
  for (const char* key : {"api_base", "api_key", "model", "no_tls", "insecure"})
    dovrik_config_reset_value(dovrik_config_key_find(key), &fresh);  // or it would come back later
  // Set before rendering, so that the plain "provider" key in the new text names the section.
  strcpy(fresh.provider, section.name);
  const int rc = edit.replace(with_provider(dovrik_config_render(&fresh, text), &section));
  if (rc != 0) return rc;
  strcpy(config->provider, section.name);
  // The section owns these values now. Left in the file's slot, the key would also serve other
  // providers that have none. Nothing is decided here, so the record's effective values wait for
  // the next decision.
  config->said[DOVRIK_ORIGIN_FILE] = {};
  return 0;
}

const dovrik_provider_t* dovrik_config_provider_suggest(const dovrik_provider_t* providers,
                                                        size_t count, const char* name) {
  if (!providers || count == 0 || !name || !*name) return nullptr;
  // The limit grows with the typed name: 7 letters give max(3, 3) = 3, and 10 letters give 5.
  return dovrik_match_nearest(name, std::span(providers, count),
                              std::max(3, static_cast<int>(strlen(name)) / 2),
                              [](const dovrik_provider_t& provider) { return provider.name; });
}

// On a null buffer, a size of 0 or a null provider, *available is left as it was.
void dovrik_config_key_source(const dovrik_provider_t* provider, char* out, size_t size,
                              int* available) {
  if (!out || size == 0) return;
  *out = 0;
  if (!provider) return;
  // The literal key comes first, in the same order of precedence as in word_of.
  const bool literal = provider->api_key[0];
  const bool in_env = is_set(provider->api_key_env);
  if (literal)
    snprintf(out, size, "literal");
  else if (provider->api_key_env[0])
    snprintf(out, size, "env=%s(%s)", provider->api_key_env, in_env ? "set" : "unset");
  else
    snprintf(out, size, "none");
  if (available) *available = literal || in_env;
}

void dovrik_config_provider_show(FILE* stream, const dovrik_provider_t* provider) {
  if (!stream || !provider) return;
  const auto& p = *provider;
  fprintf(stream, "[provider %s]\n", p.name);
  if (p.api_base[0]) fprintf(stream, "api_base    = %s\n", dovrik_url_shown(p.api_base).c_str());
  if (p.api_key[0]) fprintf(stream, "api_key     = (set, %zu bytes)\n", strlen(p.api_key));
  if (p.api_key_env[0])
    fprintf(stream, "api_key_env = %s%s\n", p.api_key_env,
            is_set(p.api_key_env) ? " (currently set)" : " (not set)");
  if (p.model[0]) fprintf(stream, "model       = %s\n", dovrik_config_visible(p.model).c_str());
  if (p.no_tls) fprintf(stream, "no_tls      = %s\n", p.no_tls > 0 ? "true" : "false");
  if (p.insecure) fprintf(stream, "insecure    = %s\n", p.insecure > 0 ? "true" : "false");
  // The column is 28 wide because the longest key, supports_parallel_tool_calls, has 28 letters.
  for (const cap_t& cap : caps)
    if (const int value = p.caps.*cap.field)
      fprintf(stream, "%-28s = %s\n", cap.key, value > 0 ? "true" : "false");
  if (p.api_mode) fprintf(stream, "api_mode    = %s\n", p.api_mode > 0 ? "responses" : "chat");
  if (p.context_limit > 0) fprintf(stream, "context_limit = %d\n", p.context_limit);
}

bool dovrik_config_is_https(const char* url) {
  return strncasecmp(url, "https://", 8) == 0;
}

// 63 bytes and the terminator fill the name field, so a valid name is not cut on loading and can
// be found again. Null gives 0.
int dovrik_config_provider_name_valid(const char* name) {
  return name && strlen(name) <= 63 && dovrik_config_is_name(name);
}
