/*
 * Works out what a model can do and how many tokens its context holds, with one shared record for
 * each model name. The first lookup of a name fills its record from the built-in tables, then from
 * the user's environment variables. Later a server's model list and the text of its errors correct
 * it. One mutex guards the records: lookups and learning take it, while the functions that fill or
 * override a given record leave locking to their caller.
 */
#include "api/api_capability.h"

#include <algorithm>
#include <cctype>
#include <climits>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>

#include "api/api.h"
#include "base/env.h"
#include "base/json.h"

namespace {

constexpr int default_context = 131072;
constexpr int min_context = 1024;  // smaller numbers mean something else

// Families whose models take text only. Unknown models are trusted with other input.
constexpr const char* text_only[] = {
    "gpt-3.5",        "claude-3-5-haiku", "claude-3-7-haiku", "deepseek-coder", "deepseek-r1",
    "deepseek-v2",    "deepseek-v3",      "qwen-coder",       "qwen2-coder",    "qwen2.5-coder",
    "qwen3-coder",    "qwen-plus",        "qwen-max",         "qwen-turbo",     "moonshot-v1-32k",
    "moonshot-v1-8k", "doubao-lite",      "codellama",        "starcoder",
};

enum profile_t { PLAIN, REASONING, RESPONSES, IMAGES, SPEECH, VIDEO, TEXT_ONLY };

// Parts match anywhere in a name, so the order of rows decides: "gpt-4o-mini" also contains
// "gpt-4", and gets 131072 tokens instead of 8192 only because "gpt-4o" stands higher.
struct family_t {
  std::string_view names;  // parts of model names, any of which decides
  int context;
  profile_t profile = PLAIN;
};

// The first match counts, so special names stand above their families.
constexpr family_t model_families[] = {
    {"gpt-image dall-e", default_context, IMAGES},
    {"tts-", default_context, SPEECH},
    {"sora-", default_context, VIDEO},
    {"o4-mini o3 o1-pro", 204800, REASONING},
    {"o1-mini o1-preview", default_context, REASONING},
    {"o1", 204800, REASONING},
    {"gpt-5.5 gpt-5.4", 1048576, RESPONSES},
    {"gpt-5", 409600, RESPONSES},
    {"gpt-4.1", 1048576, RESPONSES},
    {"gpt-4o gpt-4-turbo", default_context},
    {"gpt-4-32k", 32768},
    {"gpt-4", 8192},
    {"gpt-3.5", 16384},
    {"claude-sonnet-4 claude-opus-4 claude-fable claude-4", 1048576},
    {"claude", 204800},
    {"gemini-2.5-pro", 2097152},
    {"gemini-3 gemini-2 gemini-1.5", 1048576},
    {"grok gemini deepseek", default_context},
    {"llama-4-scout", 10485760},
    {"llama-4", 1048576},
    {"llama-3.3 llama-3.2 llama-3.1", default_context},
    {"llama", 32768},
    {"phi-4", 16384},
    {"qwen-3.7-max qwen3.7-max", 1048576},
    {"qwen-3.7 qwen3.7", 262144},
    {"qwen-3.6-plus qwen3.6-plus qwen-3.6-yarn qwen3.6-yarn", 1048576},
    {"qwen-3.6 qwen3.6", 262144},
    {"qwen-3.5 qwen3.5", default_context},
    {"qwen-3 qwen3", 262144},
    {"qwen-max", 32768},
    {"qwen", default_context},
    {"mistral-small", 262144},
    {"mixtral", 65536},
    {"mistral-large mistral-medium", default_context},
    {"codestral", 32768},
    {"mistral", default_context},
    {"glm-5.3 glm-5.2", 1048576},
    {"glm-5 glm-4.6", 204800},
    {"glm kimi moonshot-v1-128k", default_context},
    {"moonshot-v1-32k", 32768},
    {"moonshot-v1-8k", 8192},
    {"moonshot doubao-1.5-pro", default_context},
    {"doubao-1.5-lite", 32768},
    {"doubao", default_context},
    {"step-2", 262144},
    {"step apple-intelligence-3b", 32768},
    {"apple-intelligence", 32768, TEXT_ONLY},
    {"minimax-text-01 minimax-01", 4194304},
    {"minimax-1.5 minimax-2.0 minimax2.0", 1048576},
    {"abab7", 262144},
    {"abab6.5", 32768},
    {"minimax", default_context},
    {"big-pickle", 204800},
};

// Tries each space-separated piece as a substring, case counting. At the last piece `end` is npos,
// so substr takes the rest and the emptied list ends the loop.
bool contains_any(std::string_view model, std::string_view names) {
  while (!names.empty()) {
    const size_t end = names.find(' ');
    if (model.find(names.substr(0, end)) != model.npos) return true;
    names = end == names.npos ? "" : names.substr(end + 1);
  }
  return false;
}

void set_input(dovrik_api_caps_t* caps, int on) {
  caps->supports_vision = caps->supports_pdf = caps->supports_audio_input = on;
}

// Leaves model_id and the three switches of set_input alone; dovrik_api_caps_builtin sets those
// itself.
void set_defaults(dovrik_api_caps_t* caps) {
  caps->context_limit = default_context;
  caps->supports_tool_calls = 1;
  caps->supports_stream_usage = 1;
  caps->supports_tools = 1;
  caps->supports_tool_choice = 1;
  caps->supports_json_mode = 1;
  caps->supports_json_schema = 0;
  caps->supports_parallel_tool_calls = 1;
  caps->uses_max_completion_tokens = 0;
  caps->uses_developer_role = 0;
  caps->supports_temperature = 1;
  caps->supports_reasoning_effort = 0;
  caps->api_mode_responses = 0;
  caps->supports_image_generation = 0;
  caps->supports_audio_output = 0;
  caps->supports_video = 0;
}

// Changes only what sets the profile apart, so set_defaults must have run before.
void apply_profile(dovrik_api_caps_t* caps, profile_t profile) {
  switch (profile) {
    case PLAIN:
      return;
    case REASONING:
      caps->uses_max_completion_tokens = 1;
      caps->uses_developer_role = 1;
      caps->supports_temperature = 0;
      caps->supports_reasoning_effort = 1;
      caps->api_mode_responses = 1;
      return;
    case RESPONSES:
      caps->api_mode_responses = 1;
      return;
    case TEXT_ONLY:
      set_input(caps, 0);
      return;
    case IMAGES:
    case SPEECH:
    case VIDEO:
      caps->supports_image_generation = profile == IMAGES;
      caps->supports_audio_output = profile == SPEECH;
      caps->supports_video = profile == VIDEO;
      caps->supports_tools = caps->supports_tool_choice = 0;
      set_input(caps, 0);
  }
}

// One record a model, keyed by the name as the record holds it. Nodes of the map stay in place.
std::mutex g_lock;
// Never deleted, so a thread still running while the process exits finds the map alive.
std::unordered_map<std::string, dovrik_api_caps_t>& records() {
  static auto* const map = new std::unordered_map<std::string, dovrik_api_caps_t>;
  return *map;
}

// The caller holds g_lock. Makes the record on the first request; NULL for a missing or empty
// name. The address outlasts the lock, until dovrik_api_caps_cache_clear.
dovrik_api_caps_t* find_locked(const char* model) {
  if (!model || !*model) return nullptr;
  // Cut to what model_id can hold, so the copy below fits with its NUL. Names that differ only
  // beyond that length share one record.
  std::string key(model, strnlen(model, sizeof dovrik_api_caps_t::model_id - 1));
  const auto [place, is_new] = records().try_emplace(std::move(key));
  dovrik_api_caps_t* caps = &place->second;
  if (is_new) {
    memcpy(caps->model_id, place->first.c_str(), place->first.size() + 1);
    // The built-in values are chosen by the uncut name. The environment comes second so that it
    // wins.
    dovrik_api_caps_builtin(model, caps);
    dovrik_api_caps_env_override(caps);
  }
  return caps;
}

// Takes the smallest plausible window of the entry and its nested objects: 200000 at the top and
// 131072 under "top_provider" give 131072. Without any, the record stays as it was and the result
// is 0.
int learn_window(dovrik_api_caps_t* caps, const dovrik_json_t* entry) {
  // INT_MAX also marks that nothing was found. Comparing in 64 bits drops larger numbers before
  // the cast to int.
  int64_t smallest = INT_MAX;
  const auto look_at = [&smallest](const dovrik_json_t* object) {
    for (const char* key : {"context_length", "context_window", "max_context_length",
                            "max_model_len", "max_input_tokens", "max_seq_len", "n_ctx"}) {
      const int64_t tokens = dovrik_json_int(dovrik_json_object_get(object, key), 0);
      if (tokens >= min_context && tokens < smallest) smallest = tokens;
    }
  };
  look_at(entry);
  for (const char* part : {"top_provider", "limits", "parameters", "meta", "model_info"})
    look_at(dovrik_json_object_get(entry, part));
  if (smallest == INT_MAX) return 0;
  caps->context_limit = static_cast<int>(smallest);
  return 1;
}

// Only switches on: a parameter missing from the list leaves its switch alone. Returns 1 when a
// known name came up, even if its switch was on already.
int learn_parameters(dovrik_api_caps_t* caps, const dovrik_json_t* parameters) {
  const struct {
    std::string_view name;
    int* flag;
  } known[] = {
      {"tools", &caps->supports_tools},
      {"tool_choice", &caps->supports_tool_choice},
      {"temperature", &caps->supports_temperature},
      {"reasoning_effort", &caps->supports_reasoning_effort},
      {"max_completion_tokens", &caps->uses_max_completion_tokens},
      {"response_format", &caps->supports_json_mode},
      {"vision", &caps->supports_vision},
  };
  int learned = 0;
  for (size_t i = 0; const dovrik_json_t* item = dovrik_json_array_get(parameters, i); i++)
    for (const auto& [name, flag] : known)
      if (dovrik_json_str(item, "") == name) learned = *flag = 1;
  return learned;
}

// Vision follows the list both ways, PDF and audio are only switched on. So ["text"] clears
// supports_vision and keeps the other two, while a list without strings changes nothing and
// returns 0.
int learn_modalities(dovrik_api_caps_t* caps, const dovrik_json_t* modalities) {
  bool any = false, vision = false;
  for (size_t i = 0; const dovrik_json_t* item = dovrik_json_array_get(modalities, i); i++) {
    if (item->type != DOVRIK_JSON_STRING) continue;
    any = true;
    const std::string_view name = dovrik_json_str(item, "");
    if (name == "image" || name == "vision") vision = true;
    if (name == "pdf" || name == "document" || name == "file") caps->supports_pdf = 1;
    if (name == "audio") caps->supports_audio_input = 1;
  }
  if (any) caps->supports_vision = vision;
  return any;
}

// A number in a text, with or without commas between its thousands.
struct number_t {
  size_t from, to;
  int tokens;  // 0 for what can't be a context window
};

// Without a digit at `from` the result has 0 tokens and `to` equals `from`. A number glued to a
// name, like the 16385 of "turbo-16385", also gives 0 tokens, but `to` still tells where to go on.
number_t read_number(std::string_view text, size_t from) {
  const auto digit = [text](size_t at) { return at < text.size() && isdigit(text[at]); };
  int64_t value = 0;
  size_t at = from;
  for (; digit(at); at++) {
    // Capping at each step keeps a long run of digits from overflowing. A capped value is INT_MAX,
    // which `fits` turns away.
    value = std::min<int64_t>(value * 10 + (text[at] - '0'), INT_MAX);
    // A comma is stepped over only before exactly three digits: "131,072" reads as 131072, but
    // "4096,81920" stops after 4096.
    if (at + 1 < text.size() && text[at + 1] == ',' && digit(at + 2) && digit(at + 3) &&
        digit(at + 4) && !digit(at + 5))
      at++;
  }
  const char before = from > 0 ? text[from - 1] : ' ';
  const bool in_name = isalnum(before) || before == '-' || before == '_' || before == '.';
  const bool fits = !in_name && value >= min_context && value < INT_MAX;
  return {from, at, fits ? static_cast<int>(value) : 0};
}

// The sentence around a place: up to a full stop, a quotation mark or a line's end.
std::string_view sentence_at(std::string_view text, size_t place) {
  // A full stop before a digit doesn't end the sentence, which keeps "3.5" whole.
  const auto ends = [text](size_t at) {
    return text[at] == '"' || text[at] == '\n' ||
           (text[at] == '.' && (at + 1 == text.size() || !isdigit(text[at + 1])));
  };
  size_t from = place, to = place;
  while (from > 0 && !ends(from - 1)) from--;
  while (to < text.size() && !ends(to)) to++;
  return text.substr(from, to - from);
}

// The number that stands next to the phrase, in its sentence; 0 when there is none.
int tokens_beside(std::string_view text, std::string_view phrase, size_t place) {
  const std::string_view sentence = sentence_at(text, place);
  const size_t begin = place - (sentence.data() - text.data()), end = begin + phrase.size();
  int tokens = 0;
  for (size_t at = 0, least = sentence.npos; at < sentence.size(); at++) {
    if (!isdigit(sentence[at])) continue;
    const number_t number = read_number(sentence, at);
    // Continue behind the whole number, or its remaining digits would be read as numbers of their
    // own.
    at = number.to;
    // Counts the characters between number and phrase, on either side. In "context length is 8192
    // tokens, you sent 9000" the gaps are 4 and 26, so 8192 wins. On a tie the earlier number
    // stays.
    const size_t gap = number.from >= end ? number.from - end : begin - std::min(begin, number.to);
    if (number.tokens == 0 || gap >= least) continue;
    least = gap;
    tokens = number.tokens;
  }
  return tokens;
}

// What servers call the window, the surest names first.
constexpr const char* window_phrases[] = {
    "context length",   "context size", "context window",   "max_model_len",  "maximum context",
    "prompt length is", "input length", "configured limit", "tokens allowed", "token limit",
    "limit is",         "max size",     "must be <=",       "maximum",
};

// `text` must end in a NUL, because strcasestr takes no length.
int window_in(std::string_view text) {
  constexpr std::string_view member = "n_ctx";
  const size_t exact = text.find(member);
  if (exact != text.npos) {
    // Skips quotes, colons, spaces and the backslashes of JSON quoted within JSON. After the n_ctx
    // of "n_ctx_train" comes an underscore, so no number is read and the phrases get their turn.
    const size_t from = text.find_first_not_of("\\\": ", exact + member.size());
    if (const int tokens = from == text.npos ? 0 : read_number(text, from).tokens) return tokens;
  }
  // The order of phrases outranks the place in the text: "context length" near the end beats
  // "maximum" at the start. An occurrence without a usable number passes the search on.
  for (const char* phrase : window_phrases)
    for (const char* at = text.data(); (at = strcasestr(at, phrase)); at++)
      if (const int tokens = tokens_beside(text, phrase, at - text.data())) return tokens;
  return 0;
}

}  // namespace

// Never returns NULL. A missing or empty name gets the defaults in a record of this thread, which
// the next such call resets.
dovrik_api_caps_t* dovrik_api_capabilities(const char* model) {
  if (dovrik_api_caps_t* caps = dovrik_api_caps_cache_get(model)) return caps;
  static thread_local dovrik_api_caps_t unnamed;
  unnamed = {};
  set_defaults(&unnamed);
  return &unnamed;
}

// Copies under the lock, so that no learning call changes the record halfway. The lookup must come
// before the lock: it takes g_lock itself, and a std::mutex can't be locked twice by one thread.
dovrik_api_caps_t dovrik_api_caps_now(const char* model) {
  const dovrik_api_caps_t* caps = dovrik_api_capabilities(model);
  const std::lock_guard lock(g_lock);
  return *caps;
}

// Asks only the records made so far; a model that was never looked up doesn't count.
bool dovrik_api_caps_any(int dovrik_api_caps_t::*flag) {
  const std::lock_guard lock(g_lock);
  return std::any_of(records().begin(), records().end(),
                     [flag](const auto& record) { return record.second.*flag != 0; });
}

dovrik_api_caps_t* dovrik_api_caps_cache_get(const char* model) {
  const std::lock_guard lock(g_lock);
  return find_locked(model);
}

// Pointers into the records handed out earlier end here. What was learned is lost too: the next
// lookup starts again from the tables and the environment.
void dovrik_api_caps_cache_clear() {
  const std::lock_guard lock(g_lock);
  records().clear();
}

// Takes no lock, as find_locked calls it with g_lock held. The text-only list works apart from the
// families: "qwen3-coder-30b" loses its input switches there, then gets 262144 tokens from the
// "qwen3" row. A name of no family keeps 131072.
void dovrik_api_caps_builtin(const char* model, dovrik_api_caps_t* caps) {
  const std::string_view name = model ? model : "";
  set_defaults(caps);
  set_input(caps, 1);
  for (const char* family : text_only)
    if (name.find(family) != name.npos) set_input(caps, 0);
  for (const family_t& family : model_families) {
    if (!contains_any(name, family.names)) continue;
    caps->context_limit = family.context;
    apply_profile(caps, family.profile);
    return;
  }
}

// Only these six lower-case spellings count; an unset variable or other text leaves the switch as
// it is.
void dovrik_api_caps_env_override(dovrik_api_caps_t* caps) {
  const struct {
    const char* variable;
    int* flag;
  } switches[] = {
      {"DOVRIK_VISION", &caps->supports_vision},
      {"DOVRIK_PDF", &caps->supports_pdf},
      {"DOVRIK_AUDIO_INPUT", &caps->supports_audio_input},
  };
  for (const auto& [variable, flag] : switches) {
    const char* text = dovrik_env_get(variable);
    const std::string_view value = text ? text : "";
    if (value == "on" || value == "1" || value == "true") *flag = 1;
    if (value == "off" || value == "0" || value == "false") *flag = 0;
  }
}

// Both ways of sending a file depend on the PDF switch. Text and unknown kinds pass.
bool dovrik_api_caps_take_part(const dovrik_api_caps_t* caps, int part_kind) {
  switch (part_kind) {
    case DOVRIK_API_PART_IMAGE_URL:
      return caps->supports_vision;
    case DOVRIK_API_PART_FILE_DATA:
    case DOVRIK_API_PART_FILE_ID:
      return caps->supports_pdf;
    case DOVRIK_API_PART_INPUT_AUDIO:
      return caps->supports_audio_input;
    default:
      return true;
  }
}

// Returns 1 when the entry told something, even if no value changed. It calls find_locked
// directly, since dovrik_api_caps_cache_get would lock g_lock again.
int dovrik_api_caps_learn_models(const char* model, const dovrik_json_t* entry) {
  if (!entry || entry->type != DOVRIK_JSON_OBJECT) return 0;
  const std::lock_guard lock(g_lock);
  dovrik_api_caps_t* caps = find_locked(model);
  if (!caps) return 0;
  int learned = learn_window(caps, entry);
  learned |= learn_parameters(caps, dovrik_json_object_get(entry, "supported_parameters"));
  for (const char* key : {"input_modalities", "modalities"})
    learned |= learn_modalities(caps, dovrik_json_object_get(entry, key));
  dovrik_api_caps_env_override(caps);  // the user knows better than the list
  return learned;
}

// Replaces the limit whether the new one is larger or smaller, but only with a number above
// `answered`: at 20000, a stated 8192 is turned down and 32768 is stored.
int dovrik_api_caps_learn_context(const char* model, const char* error_text, int answered) {
  const int tokens = error_text ? window_in(error_text) : 0;
  if (tokens == 0 || tokens <= answered) return 0;
  const std::lock_guard lock(g_lock);
  dovrik_api_caps_t* caps = find_locked(model);
  if (!caps) return 0;
  caps->context_limit = tokens;
  return 1;
}
