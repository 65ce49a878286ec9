/*
 * Turns text into fields of the configuration record and back, driven by one constant table. A row
 * holds the byte offset, type, limits and default of its key; setting, formatting, copying and
 * resetting add that offset to the record's address and access the field as the type says, so a
 * row and its field must agree. Setting and resetting also keep what depends on a field in step:
 * the plain copies of the two context keys, and the mark that the double buffer was chosen. Apart
 * from the records it keeps a list of callbacks for the whole process.
 */
#include "config/config.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/strutils.h"
#include "base/url_escape.h"
#include "config/config_text.h"

namespace {

// The capacity of a character array with its terminator, 0 for any other field. parse_string takes
// it as its limit.
template <class Field>
constexpr size_t string_size = std::is_array_v<Field> ? sizeof(Field) : 0;

// The first hook_count entries are in use. Nothing takes one out again.
int (*hooks[16])(void* what);
size_t hook_count;

// Names for the always_written column, so that a row doesn't show a bare true or false.
constexpr bool ALWAYS = true, CHANGED = false;

// Behind the description stand the default, where it isn't 0, and the limits of a number.
#define ROW(name, field, type, scope, paragraph, written, description, ...)                  \
  {                                                                                          \
    name, DOVRIK_CONFIG_##type, offsetof(dovrik_config_t, field),                            \
        string_size<decltype(dovrik_config_t{}.field)>, std::string_view(name) == "api_key", \
        DOVRIK_CONFIG_##scope, description, dovrik_config_paragraph_t::paragraph,            \
        written __VA_OPT__(, ) __VA_ARGS__                                                   \
  }
// For a key named like its field. A field inside a nested struct, such as those of `gates`, needs
// ROW, because its key leaves out the "gates." in front.
#define KEY(field, ...) ROW(#field, field, __VA_ARGS__)

// The trailing numbers are default, minimum and maximum in that order, so a row with limits must
// spell out its default even when it is 0: "0, 0, 99" is default 0, range 0 to 99. A number
// without limits takes 0 to INT32_MAX, so negative ones are refused. Defaults of strings don't
// stand here but in dovrik_config_defaults. Within a paragraph the order of the rows is the order
// in the file.
constexpr dovrik_config_key_t keys[] = {
    KEY(api_base, STRING, REBUILD_API, ENDPOINT, ALWAYS, "OpenAI-compatible endpoint URL"),
    KEY(api_key, STRING, REBUILD_API, ENDPOINT, CHANGED, "API auth token (masked in list output)"),
    KEY(model, STRING, REBUILD_API, ENDPOINT, ALWAYS, "Model name"),
    KEY(timeout_ms, INT, REBUILD_API, LIMITS, ALWAYS, "HTTP request timeout (milliseconds)",
        3600000),
    KEY(max_rounds, INT, NEXT_START, LIMITS, ALWAYS, "Max tool-call rounds per turn", 100),
    KEY(map_tokens, INT, LIVE, LIMITS, CHANGED,
        "Token budget for repository_map output (0 = built-in default 4000)"),
    KEY(context_bytes_per_token, INT, REBUILD_API, LIMITS, CHANGED,
        "Initial bytes-per-token calibration for context estimates (0 = default heuristic 4 "
        "bytes/token)"),
    KEY(context_limit, INT, REBUILD_API, LIMITS, CHANGED,
        "Context window override in tokens (0 = use per-model heuristic / gateway probe).  Set "
        "when the gateway's actual limit (e.g. vLLM --max-model-len) is smaller than dovrik's "
        "heuristic."),
    KEY(lsp_disable, STRING, NEXT_START, LIMITS, CHANGED,
        "Disable builtin LSP servers (CSV of ids: clangd, tsserver, pyright, gopls, rust-analyzer, "
        "lua-ls, bash-ls, yaml-ls, json-ls)"),
    KEY(no_tls, BOOL, REBUILD_API, TLS, CHANGED, "Disable TLS (plain HTTP)"),
    KEY(insecure, BOOL, REBUILD_API, TLS, CHANGED,
        "Skip TLS certificate verification (debugging only)"),
    KEY(sandbox, SANDBOX, LIVE, SANDBOX, ALWAYS, "Bash subprocess sandbox policy (auto|on|off)",
        DOVRIK_SANDBOX_OFF),
    KEY(permission_mode, PERM_MODE, LIVE, APPROVAL, ALWAYS,
        "Default action when no permission rule matches (ask|allow|deny|bypass|plan)"),
    KEY(auto_approve, BOOL, NEXT_START, APPROVAL, CHANGED,
        "Auto-approve all tool executions and suppress ask_user_question prompts (stricter than "
        "permission_mode=bypass)"),
    KEY(parallel, BOOL, NEXT_START, APPROVAL, CHANGED,
        "Enable limited automatic parallel batch dispatch for safe subagent tool calls"),
    KEY(tool_prompt_compat, BOOL, NEXT_START, TOOL_PROMPTS, CHANGED,
        "Tool-call reinforcement system prompt for weak LLMs"),
    KEY(tool_schema_mode, STRING, NEXT_START, TOOL_PROMPTS, CHANGED,
        "API tool schema payload mode (full|compact; default full)"),
    KEY(no_color, BOOL, NEXT_START, SCREEN, CHANGED, "Disable color/ANSI output"),
    KEY(mouse, BOOL, NEXT_START, SCREEN, CHANGED, "Enable terminal mouse input"),
    KEY(project_instructions, BOOL, NEXT_START, TOOL_PROMPTS, CHANGED,
        "Load project-local .dovrik/instructions (default true)", true),
    KEY(instructions, STRING, NEXT_START, INSTRUCTIONS, CHANGED, "Additional system prompt"),
    KEY(verify_command, STRING, NEXT_START, INSTRUCTIONS, CHANGED,
        "Command run automatically after each tool execution"),
    KEY(review_prompt, STRING, NEXT_START, INSTRUCTIONS, CHANGED,
        "System prompt for the read-only review round after file writes"),
    KEY(review_inherit_safety, BOOL, NEXT_START, INSTRUCTIONS, CHANGED,
        "Review round inherits baseline safety rules (default true)", true),
    KEY(hook_pre_tool_use, STRING, NEXT_START, HOOKS, CHANGED,
        "Shell command called before each tool execution"),
    KEY(hook_post_tool_use, STRING, NEXT_START, HOOKS, CHANGED,
        "Shell command called after each tool execution"),
    KEY(hook_file_change, STRING, NEXT_START, HOOKS, CHANGED,
        "Shell command called between rounds whenever fswatch reports any filesystem change "
        "(stdin: {\"events\":[...]} JSON)"),
    KEY(hook_session_start, STRING, NEXT_START, HOOKS, CHANGED,
        "Shell command called on session start"),
    KEY(hook_session_end, STRING, NEXT_SESSION_END, HOOKS, CHANGED,
        "Shell command called on session end"),
    KEY(hook_user_prompt_submit, STRING, LIVE, HOOKS, CHANGED,
        "Shell command called after user input, before LLM call"),
    KEY(hook_stop, STRING, LIVE, HOOKS, CHANGED, "Shell command called on user ^C"),
    ROW("gate_ro_timeout_ms", gates.gate_ro_timeout_ms, INT, LIVE, TIMERS, ALWAYS,
        "Gate picker auto-select timeout for read-only tools (ms; 0=disabled, default 8000)", 8000),
    ROW("gate_timeout_ms", gates.gate_timeout_ms, INT, LIVE, TIMERS, ALWAYS,
        "Gate picker auto-select timeout for general (non-destructive) tools (ms; 0=disabled)"),
    ROW("gate_timeout_default", gates.gate_timeout_default, BOOL, LIVE, TIMERS, CHANGED,
        "Auto-select direction when gate timer expires (true=yes, false=no; default true)", true),
    KEY(compact_auto_continue, BOOL, LIVE, COMPACTION, CHANGED,
        "Auto-generate Continue message after compaction (default true)", true),
    KEY(max_tokens_auto_continue, BOOL, LIVE, COMPACTION, CHANGED,
        "Auto-continue on max_tokens length truncation (default true)", true),
    KEY(stop_auto_continue, BOOL, LIVE, COMPACTION, CHANGED,
        "Auto-continue when clean stop leaves unfinished todo state (default true)", true),
    KEY(stop_auto_continue_max, INT, LIVE, COMPACTION, CHANGED,
        "Maximum suspicious-stop auto-continues per turn (0-10; default 2)", 2, 0, 10),
    KEY(compact_threshold, INT, LIVE, COMPACTION, CHANGED,
        "Token-use percentage (1-99) to trigger proactive compaction (default 75)", 75, 1, 99),
    KEY(compact_keep_tokens, INT, LIVE, COMPACTION, CHANGED,
        "Minimum tokens to preserve after compaction (0 = built-in ~40000)", 0, 0, 1000000),
    KEY(compact_essence_verify, BOOL, LIVE, COMPACTION, CHANGED,
        "Verify structured summary after compaction (default true)", true),
    KEY(compact_enabled, BOOL, LIVE, COMPACTION, CHANGED,
        "Master switch for proactive auto-compaction (default true)", true),
    KEY(compact_preemptive, BOOL, LIVE, COMPACTION, CHANGED,
        "Preemptive trigger after assistant/tool results (default true)", true),
    KEY(compact_double_buffer, BOOL, LIVE, COMPACTION, CHANGED,
        "Double-buffer pre-computed summary (default true; where the endpoint is local, only when "
        "set)",
        true),
    KEY(compact_checkpoint_at, INT, LIVE, COMPACTION, CHANGED,
        "Checkpoint trigger percentage (default 55)", 55, 1, 99),
    KEY(compact_swap_at, INT, LIVE, COMPACTION, CHANGED, "Swap trigger percentage (default 80)", 80,
        1, 99),
    KEY(compact_tier1_pct, INT, LIVE, COMPACTION, CHANGED,
        "Tier 1 prune threshold %, 0=75 (default)", 0, 0, 99),
    KEY(compact_tier2_pct, INT, LIVE, COMPACTION, CHANGED,
        "Tier 2 LLM summary threshold %, 0=85 (default)", 0, 0, 99),
    KEY(compact_tier3_pct, INT, LIVE, COMPACTION, CHANGED,
        "Tier 3 short tail threshold %, 0=90 (default)", 0, 0, 99),
    KEY(compact_tier4_pct, INT, LIVE, COMPACTION, CHANGED,
        "Tier 4 placeholder threshold %, 0=95 (default)", 0, 0, 99),
    KEY(compact_summary_token_limit, INT, LIVE, COMPACTION, CHANGED,
        "LLM summary token limit, 0=4096 (default)", 0, 0, 1000000),
    KEY(compact_restore_file_count, INT, LIVE, COMPACTION, CHANGED,
        "Post-compact restore file count, 0=5 (default)", 0, 0, 32),
    KEY(compact_circuit_breaker, INT, LIVE, COMPACTION, CHANGED,
        "Circuit breaker consecutive-fail limit, 0=3 (default)", 0, 0, 1000),
    KEY(compact_tier4_essence, BOOL, LIVE, COMPACTION, CHANGED,
        "Tier 4 essence-preserving variant (default true)", true),
    KEY(compact_recent_zone_turns, INT, LIVE, COMPACTION, CHANGED,
        "3-zone recent-zone message count, 0=legacy compaction", 0, 0, 1000000),
    KEY(compact_middle_zone_turns, INT, LIVE, COMPACTION, CHANGED,
        "3-zone middle-zone boundary message count, 0=legacy compaction", 0, 0, 1000000),
    KEY(compact_medium_compression, INT, LIVE, COMPACTION, CHANGED,
        "3-zone middle-zone compression percentage, 0=default", 0, 0, 99),
    KEY(compact_high_compression, INT, LIVE, COMPACTION, CHANGED,
        "3-zone old-zone compression percentage, 0=default", 0, 0, 99),
    KEY(media_output_dir, STRING, LIVE, MEDIA, CHANGED,
        "Default save directory for generated media (empty = cwd)"),
    KEY(media_image_model, STRING, REBUILD_API, MEDIA, CHANGED,
        "Image generation model (empty = use API model)"),
    KEY(media_tts_model, STRING, REBUILD_API, MEDIA, CHANGED, "TTS model (empty = use API model)"),
    KEY(media_tts_voice, STRING, LIVE, MEDIA, CHANGED, "TTS voice (empty = alloy)"),
    KEY(provider, STRING, PROVIDER, PROVIDER, CHANGED,
        "Active provider name (requires a [provider <name>] section)"),
};

#undef KEY
#undef ROW

// One accepted spelling of an enumerated value; several spellings may share a value.
struct word_t {
  const char* text;
  int value;
};

// The first word of a value is the one it is written with.
constexpr word_t mode_words[] = {{"ask", DOVRIK_PERMISSION_MODE_ASK},
                                 {"allow", DOVRIK_PERMISSION_MODE_ALLOW},
                                 {"deny", DOVRIK_PERMISSION_MODE_DENY},
                                 {"bypass", DOVRIK_PERMISSION_MODE_BYPASS},
                                 {"plan", DOVRIK_PERMISSION_MODE_PLAN}};
// The switch words of a bool work here too: "false" and "0" are read as off and come back as
// "off", since that entry stands before them.
constexpr word_t sandbox_words[] = {{"auto", DOVRIK_SANDBOX_AUTO}, {"off", DOVRIK_SANDBOX_OFF},
                                    {"false", DOVRIK_SANDBOX_OFF}, {"0", DOVRIK_SANDBOX_OFF},
                                    {"on", DOVRIK_SANDBOX_ON},     {"true", DOVRIK_SANDBOX_ON},
                                    {"1", DOVRIK_SANDBOX_ON}};

// Upper and lower case are alike, so "PLAN" gives 4. An unknown word leaves *out as it was.
template <size_t N>
int parse_word(const word_t (&words)[N], const char* text, int32_t* out) {
  for (const word_t& word : words) {
    if (strcasecmp(word.text, text) != 0) continue;
    *out = word.value;
    return 0;
  }
  return -EINVAL;
}

// A value that has no word gets the first of the table: "ask" for a permission mode, "auto" for
// the sandbox.
template <size_t N>
const char* word_of(const word_t (&words)[N], int value) {
  for (const word_t& word : words)
    if (word.value == value) return word.text;
  return words[0].text;
}

// Parses in 64 bits and narrows only after the check against the key's limits, which themselves
// fit an int32_t. *out is written on success only.
int parse_int(const dovrik_config_key_t* key, const char* text, int32_t* out) {
  char* end;
  // strtoll sets errno on overflow but doesn't clear it on success; an old ERANGE would otherwise
  // refuse a good number.
  errno = 0;
  const long long value = strtoll(text, &end, 10);
  // The first test catches text without digits, the empty one included, the second anything behind
  // them: "75%" is invalid, not 75.
  if (end == text || *end) return -EINVAL;
  // For compact_threshold, with limits 1 and 99, both 0 and 100 end here. A number too large for
  // 64 bits does too, by its errno.
  if (errno == ERANGE || value < key->min || value > key->max) return -ERANGE;
  *out = static_cast<int32_t>(value);
  return 0;
}

// All checks come before the copy, so a refused text leaves the field untouched.
int parse_string(const dovrik_config_key_t* key, const char* text, char* out) {
  const size_t len = strlen(text);
  // The size counts the terminator: the 16 bytes of tool_schema_mode hold 15 characters. Too long
  // a text is refused, not cut.
  if (len >= key->size) return -ENAMETOOLONG;
  if (strpbrk(text, "\r\n")) return -EINVAL;
  // The one string with a fixed set of values. Case matters here, unlike for the words of the
  // modes, and an empty text is refused as well.
  if (key->offset == offsetof(dovrik_config_t, tool_schema_mode) && strcmp(text, "full") != 0 &&
      strcmp(text, "compact") != 0)
    return -EINVAL;
  memcpy(out, text, len + 1);
  return 0;
}

// A negative answer of dovrik_parse_bool means that the text is no truth value; it has to be
// caught before the conversion, which would make it true.
int parse_bool(const char* text, bool* out) {
  const int value = dovrik_parse_bool(text);
  if (value < 0) return -EINVAL;
  *out = value;
  return 0;
}

// Shows three bytes in front and four behind, so at least five stay hidden: "abcdefghijkl" becomes
// "abc…ijkl". Under 12 bytes nothing of the value shows, not even its length.
std::string mask_secret(std::string_view value) {
  if (value.empty()) return "(empty)";
  if (value.size() < 12) return "***";
  return std::string(value.substr(0, 3)).append("…").append(value.substr(value.size() - 4));
}

// Without `for_people` the text goes out unchanged, secret or not, so that it can be parsed again.
int format_string(const char* value, bool for_people, bool secret, bool is_url, char* out,
                  size_t size) {
  const bool masked = for_people && secret;
  // Masking works on the raw bytes and must come before the escaping: done the other way round, it
  // could cut an escape such as "\x1b" in two and would count its characters as part of the
  // secret.
  std::string text = masked ? mask_secret(value) : value;
  if (for_people) text = dovrik_config_visible(text);
  if (for_people && is_url) text = dovrik_url_shown(text);
  // snprintf returns the length the whole text would have had, so a result of `size` or more means
  // that it was cut. For a masked value that is no error.
  const bool fits = static_cast<size_t>(snprintf(out, size, "%s", text.c_str())) < size;
  return fits || masked ? 0 : -EOVERFLOW;
}

// What it does where nobody has set it depends on the endpoint.
bool is_double_buffer(const dovrik_config_key_t* key) {
  return key->offset == offsetof(dovrik_config_t, compact_double_buffer);
}

}  // namespace

const char* dovrik_permission_mode_name(int mode) {
  return word_of(mode_words, mode);
}

// Clears the whole record first, so fields without a key, and strings without a default, end up
// zero or empty. The rest is laid over that: the three strings that have a default, then the
// presets of the table.
void dovrik_config_defaults(dovrik_config_t* config) {
  *config = {};
  snprintf(config->api_base, sizeof(config->api_base), "%s", DOVRIK_DEFAULT_API_BASE);
  strcpy(config->model, "big-pickle");
  // Copies of the two fields just filled, so this has to come after them. The loop below can't
  // disturb either, as it skips strings.
  dovrik_endpoint_t& built_in = config->said[DOVRIK_ORIGIN_BUILT_IN];
  strcpy(built_in.api_base, config->api_base);
  strcpy(built_in.model, config->model);
  strcpy(config->tool_schema_mode, "full");
  for (const dovrik_config_key_t& key : keys) {
    char* field = reinterpret_cast<char*>(config) + key.offset;
    // A bool is narrower than an int32_t and needs its own write, or its neighbours would be
    // overwritten. Permission mode and sandbox are stored as int32_t and share the branch of the
    // numbers.
    if (key.type == DOVRIK_CONFIG_BOOL)
      *reinterpret_cast<bool*>(field) = key.preset;
    else if (key.type != DOVRIK_CONFIG_STRING)
      *reinterpret_cast<int32_t*>(field) = key.preset;
  }
}

// The table is constant and lives as long as the process, so the pointer may be kept.
const dovrik_config_key_t* dovrik_config_keys(size_t* count) {
  if (count) *count = std::size(keys);
  return keys;
}

// Null for a null name too, which dovrik_config_set_value and dovrik_config_format_value answer
// with -EINVAL; a caller may pass the result straight on to them.
const dovrik_config_key_t* dovrik_config_key_find(const char* name) {
  if (!name) return nullptr;
  for (const dovrik_config_key_t& key : keys)
    if (strcmp(key.name, name) == 0) return &key;
  return nullptr;
}

// Each parser writes its field only when it succeeds, which is what keeps the record unchanged on
// failure. Only the field and what hangs on it are set here: `said` and `from` stay as they are,
// even for api_base, api_key and model.
int dovrik_config_set_value(const dovrik_config_key_t* key, dovrik_config_t* config,
                            const char* text) {
  if (!key || !config || !text) return -EINVAL;
  char* field = reinterpret_cast<char*>(config) + key->offset;
  // Stands for a type that no case below handles.
  int rc = -EINVAL;
  switch (key->type) {
    case DOVRIK_CONFIG_STRING:
      rc = parse_string(key, text, field);
      break;
    case DOVRIK_CONFIG_INT:
      rc = parse_int(key, text, reinterpret_cast<int32_t*>(field));
      break;
    case DOVRIK_CONFIG_BOOL:
      rc = parse_bool(text, reinterpret_cast<bool*>(field));
      break;
    case DOVRIK_CONFIG_PERM_MODE:
      rc = parse_word(mode_words, text, reinterpret_cast<int32_t*>(field));
      break;
    case DOVRIK_CONFIG_SANDBOX:
      rc = parse_word(sandbox_words, text, reinterpret_cast<int32_t*>(field));
      break;
  }
  // Both steps are for accepted values only; after a refused one they would record a choice that
  // wasn't made.
  if (rc == 0) dovrik_config_keep_plain(key, config);
  // Setting it to its default counts as well: "true" leaves the field as it was but marks it as
  // chosen.
  if (rc == 0 && is_double_buffer(key)) config->chose_double_buffer = true;
  return rc;
}

// Built from the limits in the table, so the text follows a changed row: compact_threshold gives
// "a number from 1 to 99", model "at most 127 bytes". The words of the modes are spelled out here
// and must be kept in step with the word tables. `key` must not be null.
std::string dovrik_config_values(const dovrik_config_key_t* key) {
  switch (key->type) {
    case DOVRIK_CONFIG_BOOL:
      return "true or false";
    case DOVRIK_CONFIG_SANDBOX:
      return "auto, on or off";
    case DOVRIK_CONFIG_PERM_MODE:
      return "ask, allow, deny, bypass or plan";
    case DOVRIK_CONFIG_INT:
      return "a number from " + std::to_string(key->min) + " to " + std::to_string(key->max);
    default:
      return key->offset == offsetof(dovrik_config_t, tool_schema_mode)
                 ? "full or compact"
                 : "at most " + std::to_string(key->size - 1) + " bytes";
  }
}

// Only strings report a cut. For the other types the caller provides the room: 12 bytes hold any
// number with its sign and terminator, and the words are shorter still.
int dovrik_config_format_value(const dovrik_config_key_t* key, const dovrik_config_t* config,
                               int mask, char* out, size_t size) {
  if (!key || !config || !out || size == 0) return -EINVAL;
  const char* field = reinterpret_cast<const char*>(config) + key->offset;
  // Reads only when called, and only the cases whose field is an int32_t call it; done up front,
  // it would read bools and strings as numbers.
  const auto number = [&] { return *reinterpret_cast<const int32_t*>(field); };
  const char* text = nullptr;
  switch (key->type) {
    case DOVRIK_CONFIG_STRING:
      return format_string(field, mask, key->sensitive,
                           key->offset == offsetof(dovrik_config_t, api_base), out, size);
    case DOVRIK_CONFIG_INT:
      snprintf(out, size, "%d", number());
      return 0;
    case DOVRIK_CONFIG_BOOL:
      text = *reinterpret_cast<const bool*>(field) ? "true" : "false";
      break;
    case DOVRIK_CONFIG_PERM_MODE:
      text = word_of(mode_words, number());
      break;
    case DOVRIK_CONFIG_SANDBOX:
      text = word_of(sandbox_words, number());
      break;
  }
  // Still null only for a type that the switch doesn't know.
  if (!text) return -EINVAL;
  snprintf(out, size, "%s", text);
  return 0;
}

// Builds a complete default record and takes one field from it, so strings and presets come from
// the same place as at the start. For the double buffer this also clears the mark that it was
// chosen, and the endpoint decides again. A null argument does nothing.
void dovrik_config_reset_value(const dovrik_config_key_t* key, dovrik_config_t* config) {
  if (!key || !config) return;
  dovrik_config_t defaults;
  dovrik_config_defaults(&defaults);
  dovrik_config_copy_value(key, config, &defaults);
  dovrik_config_keep_plain(key, config);
}

// Copies bytes without parsing or checking them. Neither the `plain` values nor `said` and `from`
// come along, so a caller who wants the plain ones in step calls dovrik_config_keep_plain
// afterwards, as the reset does. The records must be two different ones, and no argument may be
// null.
void dovrik_config_copy_value(const dovrik_config_key_t* key, dovrik_config_t* to,
                              const dovrik_config_t* from) {
  // key->size is 0 for all but strings, so the width of the others comes from their type. A string
  // is copied with its whole buffer, not just up to the terminator.
  const size_t size = key->type == DOVRIK_CONFIG_STRING ? key->size
                      : key->type == DOVRIK_CONFIG_BOOL ? sizeof(bool)
                                                        : sizeof(int32_t);
  memcpy(reinterpret_cast<char*>(to) + key->offset,
         reinterpret_cast<const char*>(from) + key->offset, size);
  // The mark belongs to the value; without it a copied choice would look like a default.
  if (is_double_buffer(key)) to->chose_double_buffer = from->chose_double_buffer;
}

// Only two keys have a plain copy; for the others this does nothing. It takes the value from the
// field itself, so it must run after the field is written and before a provider's own value
// replaces it.
void dovrik_config_keep_plain(const dovrik_config_key_t* key, dovrik_config_t* config) {
  if (key->offset == offsetof(dovrik_config_t, context_limit))
    config->plain.context_limit = config->context_limit;
  if (key->offset == offsetof(dovrik_config_t, context_bytes_per_token))
    config->plain.context_bytes_per_token = config->context_bytes_per_token;
}

// A hook added twice is kept twice, and runs and counts twice.
void dovrik_config_hook_add(int (*hook)(void* what)) {
  if (hook && hook_count < std::size(hooks)) hooks[hook_count++] = hook;
}

// One hook's answer doesn't stop the others. With three hooks that return 0, -1 and 0 the result
// is 2. A null `what` runs none and gives 0. The count is read anew on each pass, so a hook added
// by a running one still gets its turn.
int dovrik_config_hooks_run(void* what) {
  int taken = 0;
  for (size_t i = 0; what && i < hook_count; i++) taken += hooks[i](what) == 0;
  return taken;
}

// Knows 0 and the codes of the file functions. The errno values that dovrik_config_set_value
// returns, such as -22, end as "(unknown error)". The texts are literals and need no freeing.
const char* dovrik_config_strerror(int code) {
  switch (code) {
    case 0:
      return "OK";
    case DOVRIK_ERR_CONFIG_NOT_FOUND:
      return "config file not found";
    case DOVRIK_ERR_CONFIG_PARSE:
      return "config file parse error";
    case DOVRIK_ERR_CONFIG_WRITE:
      return "config file write failure (disk full / permissions / EXDEV)";
    case DOVRIK_ERR_CONFIG_NOMEM:
      return "out of memory";
    case DOVRIK_ERR_CONFIG_MKDIR:
      return "cannot create config directory (check permissions on $HOME/.config/dovrik)";
    default:
      return "(unknown error)";
  }
}
