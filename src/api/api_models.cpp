/*
 * Fetches an endpoint's list of models or the entry of one model, copies the entries into the
 * caller's arena and hands each one that has an id to the capability records. The prefetch does
 * the same on a helper thread for the sake of those records alone and drops the results. Two
 * atomics link it to the callers: a count of running prefetches, which the waiting functions
 * watch, and a flag that the last one had no answer, which makes the finishing function start
 * another.
 */
#include "api/api_models.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <memory>
#include <new>
#include <string>

#include "api/api_capability.h"
#include "api/api_exchange.h"
#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/json.h"
#include "base/url_escape.h"
#include "platform/thread.h"
#include "platform/ui_hooks.h"

namespace {

constexpr int prefetch_timeout_ms = 2000;
constexpr size_t prefetch_max_key = 8000;
constexpr int wait_slice_ms = 10;

// A member that is absent, empty or no text gives "", and so does a full arena, so callers can
// read the result without a NULL check.
const char* copy_text(dovrik_arena_t* arena, const dovrik_json_t* entry, const char* key) {
  const char* text = dovrik_json_str(dovrik_json_object_get(entry, key), "");
  const char* copy = *text ? dovrik_arena_strdup(arena, text) : nullptr;
  return copy ? copy : "";
}

int64_t read_seconds(const dovrik_json_t* node) {
  const double value = dovrik_json_real(node, 0);
  // Converting a double outside the range of int64_t is undefined, so 1e300 becomes 0, while 1.7e9
  // gives 1700000000. NaN fails both comparisons.
  const bool fits = value > -9e18 && value < 9e18;
  return dovrik_json_int(node, fits ? static_cast<int64_t>(value) : 0);
}

dovrik_api_model_info_t read_entry(dovrik_arena_t* arena, const dovrik_json_t* entry) {
  return {copy_text(arena, entry, "id"), copy_text(arena, entry, "owned_by"),
          copy_text(arena, entry, "object"),
          read_seconds(dovrik_json_object_get(entry, "created"))};
}

void learn(const dovrik_json_t* entry) {
  const char* id = dovrik_json_str(dovrik_json_object_get(entry, "id"), "");
  if (*id) dovrik_api_caps_learn_models(id, entry);
}

int dovrik_api_parse_models(const dovrik_json_t* root, dovrik_arena_t* arena,
                            dovrik_api_model_list_t* out) {
  const dovrik_json_t* data = dovrik_json_object_get(root, "data");
  // A missing list is an error, but an empty array is a valid answer with a count of 0.
  if (!data || data->type != DOVRIK_JSON_ARRAY) return DOVRIK_ERR_API_PARSE;
  const size_t count = data->array.count;
  const auto ids = dovrik_arena_array<char*>(arena, count);
  const auto models = dovrik_arena_array<dovrik_api_model_info_t>(arena, count);
  // With no entries the arrays may be NULL without anything having failed.
  if (count > 0 && (!ids || !models)) return DOVRIK_ERR_API_REQUEST;
  for (size_t i = 0; i < count; i++) {
    const dovrik_json_t* entry = &data->array.items[i];
    models[i] = read_entry(arena, entry);
    // Both arrays share one copy of the id.
    ids[i] = const_cast<char*>(models[i].id);
    learn(entry);
  }
  *out = {ids, count, models};
  return 0;
}

int ask_list(const dovrik_api_config_t* config, dovrik_api_persistence_t persistence,
             dovrik_arena_t* arena, dovrik_api_model_list_t* out) {
  *out = {};
  return dovrik_api_exchange_json(
      config,
      {.path = "/models", .persistence = persistence, .essential = persistence == DOVRIK_API_RETRY},
      [=](const dovrik_json_t* root) { return dovrik_api_parse_models(root, arena, out); });
}

// What the prefetch needs of a configuration that may be gone before it is done.
struct prefetch_t {
  std::string api_base, api_key, model;
  uint8_t no_tls, insecure;
};

// Raised before the thread starts and lowered as its last step, so a wait that begins right after
// the start already sees it.
std::atomic<int> prefetches_running = 0;
std::atomic<bool> prefetch_failed = false;  // the last one

void* prefetch(void* arg) {
  // Takes over the heap copy and frees it when the thread ends; the pointers in `config` lead into
  // it.
  const std::unique_ptr<prefetch_t> wanted(static_cast<prefetch_t*>(arg));
  dovrik_api_config_t config = {};
  config.api_base = wanted->api_base.c_str();
  config.api_key = wanted->api_key.c_str();
  config.model = wanted->model.c_str();
  config.timeout_ms = prefetch_timeout_ms;
  config.no_tls = wanted->no_tls;
  config.insecure = wanted->insecure;
  if (const dovrik_arena_scope_t arena; arena) {
    dovrik_api_model_list_t list;
    const int list_rc = ask_list(&config, DOVRIK_API_SILENT, arena, &list);
    // Asked after the list, so what the answer about the configured model says can replace what
    // the list said.
    const int model_rc = dovrik_api_get_model(&config, config.model, arena, nullptr);
    // One good answer of the two is enough. Without a model name the second request gives -EINVAL,
    // and the list alone decides.
    prefetch_failed = list_rc != 0 && model_rc != 0;
  }
  // Must follow the store to the flag, because dovrik_api_prefetch_finish reads the flag once the
  // count is 0.
  prefetches_running--;
  return nullptr;
}

}  // namespace

int dovrik_api_list_models(const dovrik_api_config_t* config, dovrik_arena_t* arena,
                           dovrik_api_model_list_t* out) {
  return ask_list(config, DOVRIK_API_RETRY, arena, out);
}

int dovrik_api_get_model(const dovrik_api_config_t* config, const char* id, dovrik_arena_t* arena,
                         dovrik_api_model_info_t* out) {
  // Clears the result before the arguments are checked, so that a refused call leaves no old entry
  // in it.
  if (out) *out = {};
  if (!config || !config->api_base || !*config->api_base || !id || !*id) return -EINVAL;
  // The id is encoded as one path segment: "maker/x?" becomes "maker%2Fx%3F".
  const std::string path = "/models/" + dovrik_web_url_encode(id);
  const int rc =
      dovrik_api_exchange_json(config, {.path = path.c_str(), .persistence = DOVRIK_API_SILENT},
                               [=](const dovrik_json_t* root) -> int {
                                 if (root->type != DOVRIK_JSON_OBJECT) return DOVRIK_ERR_API_PARSE;
                                 learn(root);
                                 if (out) *out = read_entry(arena, root);
                                 return 0;
                               });
  // The plus turns the enumerator into an int, so that both branches have the same type.
  return rc == DOVRIK_ERR_HTTP_STATUS ? +DOVRIK_ERR_API_MODEL_UNAVAIL : rc;
}

bool dovrik_api_list_has(const dovrik_api_model_list_t& list, const char* id) {
  // Some lists spell out what requests may leave away: "llama3:latest", "openai/gpt-4o".
  return std::any_of(list.ids, list.ids + list.count,
                     [id](const char* other) { return strcasestr(other, id) != nullptr; });
}

bool dovrik_api_offers_model(const dovrik_api_config_t* config, const char* id) {
  const dovrik_arena_scope_t arena;
  dovrik_api_model_list_t list;
  // No arena, no answer or an empty list proves nothing about the model, so the result is true.
  if (!arena || ask_list(config, DOVRIK_API_SILENT, arena, &list) != 0 || list.count == 0)
    return true;
  return dovrik_api_list_has(list, id);
}

void dovrik_api_prefetch_models(const dovrik_api_config_t* config) {
  const auto text = [](const char* s) { return s ? s : ""; };
  if (!config || !*text(config->api_base)) return;
  std::unique_ptr<prefetch_t> wanted(
      new (std::nothrow) prefetch_t{text(config->api_base), text(config->api_key),
                                    text(config->model), config->no_tls, config->insecure});
  // A key above the limit ends here, before a thread is started or anything counted.
  if (!wanted || wanted->api_key.size() > prefetch_max_key) return;
  prefetches_running++;
  dovrik_thread_t thread;
  // On success the thread owns the copy, hence the release. On failure the unique_ptr still frees
  // it, and the count is taken back.
  if (dovrik_thread_create_helper(&thread, 1, prefetch, wanted.get()) == 0)
    wanted.release();
  else
    prefetches_running--;
}

void dovrik_api_prefetch_finish(const dovrik_api_config_t* config) {
  // Starts another one just when none is running and the last one failed; after a success this
  // costs no request. The wait covers both requests at their full timeout, 4000 ms.
  if (prefetches_running == 0 && prefetch_failed) dovrik_api_prefetch_models(config);
  dovrik_api_prefetch_wait(2 * prefetch_timeout_ms);
}

void dovrik_api_prefetch_wait(int ms) {
  // The time is counted in slices of 10 ms, so 4000 ms are 400 rounds; what the UI poll takes
  // comes on top.
  while (prefetches_running > 0 && ms > 0 && !dovrik_is_interrupted()) {
    usleep(wait_slice_ms * 1000);
    dovrik_platform_ui_poll();
    ms -= wait_slice_ms;
  }
}
