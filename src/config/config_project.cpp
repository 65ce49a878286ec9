/*
 * Refines a loaded configuration record with the project's settings.json and with environment
 * variables. Loading parses the file once, applies the harmless members, then collects the rest in
 * a held record; that record acts at once if its hash and path stand in the user's list of
 * confirmed projects, and otherwise waits for the caller to ask. Harmless members must go first,
 * because what is held is found by comparing the file with the resulting record. Endpoint values
 * are noted per origin in the record's said entries, and dovrik_config_decide has to run after
 * them to settle which one counts.
 */
#include "config/config_project.h"

#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/json.h"
#include "base/json_scan.h"
#include "base/strutils.h"
#include "config/config.h"
#include "config/config_store.h"
#include "config/config_text.h"
#include "crypto/sha2.h"
#include "term/foreign_text.h"
#include "text/likeness.h"

namespace {

// The path is relative, so the project is whichever directory the process is in at the time of the
// call.
constexpr char settings_path[] = "./.dovrik/settings.json";

// Members that apply as written.
constexpr const char* free_strings[] = {"media_output_dir", "media_image_model", "media_tts_model",
                                        "media_tts_voice"};

// The switches for TLS are listed for callers of dovrik_config_variables; dovrik_config_apply_env
// reads them separately, because their values belong to the environment's endpoint entry.
constexpr dovrik_config_variable_t variables[] = {
    {"DOVRIK_YES", "auto_approve"},
    {"DOVRIK_PARALLEL", "parallel"},
    {"DOVRIK_NO_TLS", "no_tls"},
    {"DOVRIK_INSECURE", "insecure"},
    {"DOVRIK_TOOL_PROMPT_COMPAT", "tool_prompt_compat"},
    {"DOVRIK_PROJECT_INSTRUCTIONS", "project_instructions"},
    {"DOVRIK_REVIEW_INHERIT_SAFETY", "review_inherit_safety"},
    {"DOVRIK_SANDBOX", "sandbox"},
    {"DOVRIK_GATE_TIMEOUT_DEFAULT", "gate_timeout_default"},
};

// Ties a hook's JSON name to its config key and to its buffer in both records, so that comparing,
// printing and applying run over one table. The member pointers fix the size at 512, so a buffer
// of another size fails to compile.
struct hook_t {
  const char* member;
  const char* key;
  char (dovrik_config_t::*current)[512];
  char (dovrik_config_project_t::*held)[512];
};

constexpr hook_t hooks[] = {
    {"pre_tool_use", "hook_pre_tool_use", &dovrik_config_t::hook_pre_tool_use,
     &dovrik_config_project_t::hook_pre_tool_use},
    {"post_tool_use", "hook_post_tool_use", &dovrik_config_t::hook_post_tool_use,
     &dovrik_config_project_t::hook_post_tool_use},
    {"file_change", "hook_file_change", &dovrik_config_t::hook_file_change,
     &dovrik_config_project_t::hook_file_change},
};

// The project's settings as read once, so that what is confirmed is what acts.
struct settings_t {
  // The tree is parsed into this arena, so pointers taken from root or string() must not outlive
  // the object.
  dovrik_arena_scope_t arena;
  std::string text;
  // After a failed read(), dovrik_config_project_faults tells by this whether the text was no JSON
  // (null) or JSON of another type than an object.
  dovrik_json_t* root = nullptr;

  // The checks stop at the first failure. The file type is tested before the file is opened,
  // because opening a FIFO, for instance, could block the program.
  bool read() {
    struct stat st;
    return arena && stat(settings_path, &st) == 0 && S_ISREG(st.st_mode) &&
           dovrik_config_read_text(settings_path, &text) == 0 &&
           dovrik_json_parse(text, arena, &root) == 0 && root->type == DOVRIK_JSON_OBJECT;
  }

  // A missing member gives "", which the callers take as unset; a project therefore can't blank
  // out a value by giving an empty one.
  const char* string(const char* member) const {
    return dovrik_json_str(dovrik_json_object_get(root, member), "");
  }

  bool flag(const char* member, bool otherwise) const {
    return dovrik_json_bool(dovrik_json_object_get(root, member), otherwise);
  }
};

// Cuts the value to N - 1 bytes and always terminates it. N comes from the array itself, so a
// plain pointer is rejected at compile time.
template <size_t N>
void copy_cut(char (&out)[N], const char* value) {
  snprintf(out, N, "%s", value);
}

// Writes through the offset and size in the key table, and leaves the field alone when the value
// is empty. The name must be a known key whose field is a char array, since the lookup result is
// used directly.
void set_string(const char* name, const char* value, dovrik_config_t* config) {
  if (!*value) return;
  const dovrik_config_key_t* key = dovrik_config_key_find(name);
  snprintf(reinterpret_cast<char*>(config) + key->offset, key->size, "%s", value);
}

template <size_t N>
void say(char (&field)[N], const char* value) {
  if (*value) copy_cut(field, value);
}

// A mode that lets no call through which the present one would stop.
bool is_stricter(int mode, const dovrik_config_t* config) {
  const int than = config->permission_mode;
  // "bypass" keeps questions that a general approval answers in every other mode.
  if (than == DOVRIK_PERMISSION_MODE_BYPASS && config->auto_approve) return false;
  // Indexed by the mode's number, so the order must follow the enum. Equal ranks are not stricter:
  // under "allow" (1), a project's "ask" (2) applies freely, but under "deny" (3), "plan" (3) does
  // not and goes to the user.
  static constexpr int rank[] = {/*ask*/ 2, /*allow*/ 1, /*deny*/ 3, /*bypass*/ 0, /*plan*/ 3};
  return rank[mode] > rank[than];
}

// Gives the mode's number, or -1 when the member is missing or unknown. The search counts down
// from plan, which therefore has to be the highest number, and is case-sensitive: "Plan" gives -1.
int permission_mode(const settings_t& settings) {
  const char* name = settings.string("permission_mode");
  int mode = DOVRIK_PERMISSION_MODE_PLAN;
  while (mode >= 0 && strcmp(name, dovrik_permission_mode_name(mode)) != 0) mode--;
  return mode;
}

void apply_free(const settings_t& settings, dovrik_config_t* config) {
  say(config->said[DOVRIK_ORIGIN_PROJECT].model, settings.string("model"));
  for (const char* name : free_strings) set_string(name, settings.string(name), config);
  // This looks at the switch as the user left it, before the file's own project_instructions can
  // clear it below.
  if (config->project_instructions)
    set_string("instructions", settings.string("instructions"), config);
  config->tool_prompt_compat = settings.flag("tool_prompt_compat", config->tool_prompt_compat);
  // The operators let the project move these two switches in one direction: instructions can be
  // turned off and the inherited safety turned on. With the user's switch off and "true" in the
  // file, false & true stays false, and hold offers the change instead.
  config->project_instructions &= settings.flag("project_instructions", true);
  config->review_inherit_safety |= settings.flag("review_inherit_safety", false);
  // Unlike set_string, this goes through the key's own reading of the word, so "Compact" leaves
  // the mode as it was.
  dovrik_config_set_value(dovrik_config_key_find("tool_schema_mode"), config,
                          settings.string("tool_schema_mode"));
  const int mode = permission_mode(settings);
  if (mode >= 0 && is_stricter(mode, config)) config->permission_mode = mode;
}

const char* hook_value(const settings_t& settings, const hook_t& hook) {
  const dovrik_json_t* object = dovrik_json_object_get(settings.root, "hooks");
  return dovrik_json_str(dovrik_json_object_get(object, hook.member), "");
}

// Collects the members that would change the record. Returns whether there are any.
bool hold(const settings_t& settings, const dovrik_config_t* config,
          dovrik_config_project_t* held) {
  *held = {};
  bool any = false;
  // Compares just the bytes that out could store. An instructions text of 5000 bytes is cut to
  // 4095 here; if the record already has those 4095, nothing is held, whereas comparing the full
  // text would ask again on each run.
  const auto take = [&](auto& out, const char* value, const char* current) {
    if (!*value || strncmp(value, current, sizeof(out) - 1) == 0) return;
    copy_cut(out, value);
    any = true;
  };
  // These two are always shown: once confirmed, the file acts whole in later runs too.
  const auto take_endpoint = [&](auto& out, const char* value, const char* current, auto field) {
    copy_cut(out, value);
    // When an option or the environment already names this field, the file's value is no reason to
    // ask in this run, though it stays in held to be shown.
    for (const dovrik_origin_t origin : {DOVRIK_ORIGIN_OPTION, DOVRIK_ORIGIN_ENVIRONMENT})
      if (*(config->said[origin].*field)) return;
    any |= *value && strncmp(value, current, sizeof(out) - 1) != 0;
  };
  take_endpoint(held->api_base, settings.string("api_base"), config->api_base,
                &dovrik_endpoint_t::api_base);
  take_endpoint(held->api_key, settings.string("api_key"), config->api_key,
                &dovrik_endpoint_t::api_key);
  take(held->instructions, settings.string("instructions"), config->instructions);
  // Held just in the direction that apply_free refuses: on where the user has it off. The next
  // field mirrors this for the inherited safety.
  held->project_instructions =
      !config->project_instructions && settings.flag("project_instructions", false);
  held->review_without_safety =
      config->review_inherit_safety && !settings.flag("review_inherit_safety", true);
  // A hook of 512 bytes or more is left out instead of cut, because a shortened command would be a
  // different command. report_long_hooks tells the user.
  for (const hook_t& hook : hooks)
    if (const char* value = hook_value(settings, hook); strlen(value) < sizeof(held->*hook.held))
      take(held->*hook.held, value, config->*hook.current);
  const int mode = permission_mode(settings);
  // Stricter modes have been applied by now and equal the current one, so what differs here is
  // looser or of equal rank.
  const bool looser = mode >= 0 && mode != config->permission_mode && !is_stricter(mode, config);
  held->permission_mode = looser ? mode : -1;
  // realpath allocates the result. If it fails, held->path stays empty and confirming is refused
  // later.
  char* path = realpath(settings_path, nullptr);
  if (path) copy_cut(held->path, path);
  free(path);
  // Hashes the very bytes the held values were parsed from, so an edit made after reading can't
  // slip in under this confirmation.
  dovrik_sha256_hex(settings.text.data(), settings.text.size(), held->sha256);
  return any || looser || held->project_instructions || held->review_without_safety;
}

// Empty when HOME is unset or empty; then no project counts as confirmed and none can be.
std::string confirmed_path() {
  const char* home = getenv("HOME");
  return home && *home ? std::string(home) + "/.config/dovrik/confirmed-projects" : "";
}

// The hash comes first, then one space, the path and a newline. With both in the line, the same
// content in another directory needs its own confirmation.
std::string confirmed_line(const dovrik_config_project_t* held) {
  return std::string(held->sha256) + " " + held->path + "\n";
}

// A list that can't be read counts as no confirmation. Whole lines are compared, newline included,
// so a path that merely begins alike doesn't match.
bool is_confirmed(const dovrik_config_project_t* held) {
  std::string text;
  const std::string path = confirmed_path();
  if (path.empty() || dovrik_config_read_text(path.c_str(), &text) != 0) return false;
  const std::string wanted = confirmed_line(held);
  for (std::string_view rest = text; !rest.empty();)
    if (dovrik_config_next_line(&rest) == wanted) return true;
  return false;
}

// The flag is tested before the loop and not inside it, so the first load that finds long hooks
// names all of them and later loads stay silent.
void report_long_hooks(const settings_t& settings) {
  static std::atomic<bool> reported;  // a run loads the settings more than once
  if (reported) return;
  for (const hook_t& hook : hooks) {
    constexpr size_t size = sizeof(dovrik_config_project_t::hook_pre_tool_use);
    if (strlen(hook_value(settings, hook)) < size) continue;
    fprintf(stderr, "dovrik: settings.json %s value too long (max %zu); using previous value.\n",
            hook.key, size - 1);
    reported = true;
  }
}

// Knows just the types that the faults table uses; whatever is neither text nor bool is called an
// object.
const char* type_words(dovrik_json_type_t type) {
  return type == DOVRIK_JSON_STRING ? "a text in quotes"
         : type == DOVRIK_JSON_BOOL ? "true or false, without quotes"
                                    : "an object";
}

// Values come from the project, so they are made visible before printing and can't send control
// sequences to the terminal. Empty ones print nothing.
void print_value(FILE* stream, const char* name, const char* value) {
  if (*value)
    fprintf(stream, "  %s: %s\n", name,
            dovrik_config_visible(dovrik_text_spelled_out(value)).c_str());
}

}  // namespace

std::vector<std::string> dovrik_config_project_faults() {
  static constexpr struct {
    const char* name;
    dovrik_json_type_t type;
  } others[] = {
      {"model", DOVRIK_JSON_STRING},
      {"api_base", DOVRIK_JSON_STRING},
      {"api_key", DOVRIK_JSON_STRING},
      {"instructions", DOVRIK_JSON_STRING},
      {"tool_prompt_compat", DOVRIK_JSON_BOOL},
      {"tool_schema_mode", DOVRIK_JSON_STRING},
      {"hooks", DOVRIK_JSON_OBJECT},
      {"permission_mode", DOVRIK_JSON_STRING},
      {"project_instructions", DOVRIK_JSON_BOOL},
      {"review_inherit_safety", DOVRIK_JSON_BOOL},
  };
  std::vector<std::string> faults;
  const auto add = [&](const std::string& fault) {
    faults.push_back(std::string(settings_path) + ": " + fault);
  };
  struct stat st;
  settings_t settings;
  // Having no settings file is normal and no fault.
  if (stat(settings_path, &st) != 0) return faults;
  if (!settings.read()) {
    add((settings.root ? "this is no JSON object"
                       : "this stops being JSON" + dovrik_json_fault_place(settings.text)) +
        "; nothing in it acts" +
        (settings.text.find("api_base") != std::string::npos ? ", not even its api_base" : ""));
    return faults;
  }
  const dovrik_json_t* root = settings.root;
  for (const auto& [member, value] : std::span(root->object.members, root->object.count)) {
    const char* meant = nullptr;
    dovrik_json_type_t type = DOVRIK_JSON_STRING;
    // A name must be closer than 3 to count, so "modle" leads to "model" while a distant name is
    // passed over. On a tie the name compared first wins.
    int distance = 3;  // more is another program's member
    const auto compare = [&, member = member](const char* name, dovrik_json_type_t takes) {
      const int d = dovrik_match_name_distance(member, name);
      if (d < distance) distance = d, meant = name, type = takes;
    };
    for (const auto& other : others) compare(other.name, other.type);
    for (const char* name : free_strings) compare(name, DOVRIK_JSON_STRING);
    // Passes over names close to nothing known and exact names with the right type. What is left
    // is a near miss or a wrong type, and the distance tells which.
    if (!meant || (distance == 0 && value.type == type)) continue;
    add("\"" + dovrik_config_visible(member) + "\" does nothing; " +
        (distance > 0 ? std::string("did you mean \"") + meant + "\"?"
                      : std::string("its value must be ") + type_words(type)));
  }
  if (*settings.string("permission_mode") && permission_mode(settings) < 0)
    add("permission_mode takes ask, allow, deny, bypass or plan");
  const std::string_view schema_mode = settings.string("tool_schema_mode");
  if (!schema_mode.empty() && schema_mode != "full" && schema_mode != "compact")
    add("tool_schema_mode takes full or compact");
  return faults;
}

// Without a readable file the record stays untouched. apply_free merely notes the model under the
// project's origin, so the caller has to run dovrik_config_decide afterwards when the file isn't
// confirmed.
void dovrik_config_project_load(dovrik_config_t* config) {
  settings_t settings;
  if (!settings.read()) return;
  apply_free(settings, config);
  report_long_hooks(settings);
  dovrik_config_project_t held;
  // The result is ignored on purpose: a confirmed endpoint must be noted even when it changes
  // nothing in this run.
  hold(settings, config, &held);
  if (is_confirmed(&held)) dovrik_config_project_apply(&held, config);
}

// Reads the file anew. *held is filled only if that succeeds, so use it only after a result of 1.
int dovrik_config_project_pending(const dovrik_config_t* config, dovrik_config_project_t* held) {
  settings_t settings;
  return settings.read() && hold(settings, config, held) && !is_confirmed(held);
}

void dovrik_config_project_print(FILE* stream, const dovrik_config_project_t* held) {
  print_value(stream, "api_base", held->api_base);
  // An address without a key means that the user's own key would be sent there, which the prompt
  // has to say.
  if (held->api_base[0] && !held->api_key[0]) fputs("    (your API key goes there)\n", stream);
  if (held->api_key[0]) fprintf(stream, "  api_key: (%zu bytes)\n", strlen(held->api_key));
  if (held->permission_mode >= 0) {
    char mode[16];
    // The formatter takes a whole record, so a blank one carries the mode to it.
    dovrik_config_t config = {};
    config.permission_mode = held->permission_mode;
    dovrik_config_format_value(dovrik_config_key_find("permission_mode"), &config, 0, mode,
                               sizeof(mode));
    fprintf(stream, "  permission_mode: %s\n", mode);
  }
  if (held->project_instructions) fputs("  project_instructions: true\n", stream);
  print_value(stream, "instructions", held->instructions);
  if (held->review_without_safety) fputs("  review_inherit_safety: false\n", stream);
  for (const hook_t& hook : hooks) print_value(stream, hook.key, held->*hook.held);
}

int dovrik_config_project_confirm(const dovrik_config_project_t* held) {
  const std::string path = confirmed_path();
  // A newline in the path would split the entry into two lines, and without a path there is
  // nothing to match later.
  if (path.empty() || !held->path[0] || strchr(held->path, '\n')) return DOVRIK_ERR_CONFIG_WRITE;
  dovrik_config_edit_t edit(path.c_str(), true);
  std::string text, kept;
  if (const int rc = edit.read(&text); rc != 0) return rc;
  // Older entries for the same path are dropped, so a project has one confirmed content at a time.
  // The first space ends the hash, which lets paths contain spaces; lines without a space are
  // kept.
  const std::string same_file = std::string(" ") + held->path + "\n";
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view line = dovrik_config_next_line(&rest);
    if (line.find(' ') == line.npos || line.substr(line.find(' ')) != same_file) kept += line;
  }
  return edit.replace(kept + confirmed_line(held));
}

// Members that are empty, false or -1 leave the record as it is. The decision comes last because
// it has to see the endpoint values noted at the top.
void dovrik_config_project_apply(const dovrik_config_project_t* held, dovrik_config_t* config) {
  say(config->said[DOVRIK_ORIGIN_PROJECT].api_base, held->api_base);
  say(config->said[DOVRIK_ORIGIN_PROJECT].api_key, held->api_key);
  if (held->permission_mode >= 0) config->permission_mode = held->permission_mode;
  set_string("instructions", held->instructions, config);
  config->project_instructions |= held->project_instructions;
  config->review_inherit_safety &= !held->review_without_safety;
  for (const hook_t& hook : hooks) set_string(hook.key, held->*hook.held, config);
  dovrik_config_decide(config);
}

std::span<const dovrik_config_variable_t> dovrik_config_variables() {
  return variables;
}

void dovrik_config_apply_env(dovrik_config_t* config) {
  const auto value_of = [](const char* name) {
    const char* value = getenv(name);
    return value ? value : "";
  };
  dovrik_endpoint_t& said = config->said[DOVRIK_ORIGIN_ENVIRONMENT];
  // Copies even an empty value, so a second call forgets what a variable said before it was unset.
  copy_cut(said.api_base, value_of("OPENAI_API_BASE"));
  dovrik_config_say_key(&said, value_of("OPENAI_API_KEY"));
  copy_cut(said.model, value_of("OPENAI_MODEL"));
  const auto take_switch = [&](const char* name, int8_t* out) {
    // Three states are stored: 1 for on, -1 for off, and 0 for nothing said. An unknown word such
    // as "maybe" ends as 0, like an unset variable.
    const int on = *value_of(name) ? dovrik_parse_bool(value_of(name)) : -1;
    *out = on < 0 ? 0 : on ? 1 : -1;
  };
  take_switch("DOVRIK_NO_TLS", &said.no_tls);
  take_switch("DOVRIK_INSECURE", &said.insecure);
  dovrik_config_decide(config);

  for (const auto& [name, key] : variables)
    if (const char* v = value_of(name); *v && !dovrik_config_is_endpoint_key(key))
      dovrik_config_set_value(dovrik_config_key_find(key), config, v);
  // Being set is enough, even to an empty value.
  if (getenv("NO_COLOR")) config->no_color = true;

  // Empty and negative values leave the timer alone. Larger ones are capped at INT_MAX before
  // narrowing: where long has 64 bits, 3000000000 becomes 2147483647 instead of wrapping to a
  // negative number.
  const auto set_timer = [&](const char* name, int32_t* timer) {
    const char* v = value_of(name);
    const long ms = strtol(v, nullptr, 10);
    if (*v && ms >= 0) *timer = static_cast<int32_t>(std::min(ms, static_cast<long>(INT_MAX)));
  };
  set_timer("DOVRIK_GATE_RO_TIMEOUT_MS", &config->gates.gate_ro_timeout_ms);
  set_timer("DOVRIK_GATE_TIMEOUT_MS", &config->gates.gate_timeout_ms);
}
