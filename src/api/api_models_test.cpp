/*
 * Checks the model list, the single model and the prefetch against local endpoints with canned
 * answers, and reads the capability records to see what was learned. Those records outlast a
 * single test, so each one uses model ids of its own. The number of requests that an endpoint has
 * seen shows whether a call retried, repeated or sent nothing. The prefetch works on another
 * thread, so its tests wait for it before they look at the records.
 */
#include "api/api_models.h"

#include <cerrno>
#include <cstring>
#include <string>

#include "api/api_capability.h"
#include "api/api_retry.h"
#include "api/api_testing.h"
#include "base/arena.h"
#include "base/clock.h"
#include "net/worker.h"
#include "platform/shim.h"
#include "selftest/tap.h"

namespace {

// Counts the pauses between attempts, through the sleep function that the entry point installs.
int pauses;

// The first answer is a 401, so the list must come from a second attempt after exactly one pause.
void listing() {
  const dovrik_api_endpoint_t server(
      {dovrik_api_refusal("401 Unauthorized", ""), dovrik_api_answer(R"({"object":"list","data":[
          {"id":"listed-1","object":"model","owned_by":"here","created":1687880000,
           "context_length":4096},
          {"created":1.7e9},{"id":7,"created":1e300},"stray"]})")});
  const dovrik_arena_scope_t arena;
  const dovrik_api_config_t config = server.config();
  dovrik_api_model_list_t list;
  pauses = 0;
  const int rc = dovrik_api_list_models(&config, arena, &list);
  // Guards the checks below, which index up to the fourth model and must not do so in a shorter
  // list.
  const bool complete = rc == 0 && list.count == 4 && pauses == 1;
  const dovrik_api_model_info_t* models = list.models;
  dovrik_test_ok(complete && list.ids[0] == models[0].id && strcmp(list.ids[0], "listed-1") == 0 &&
                     strcmp(models[0].owned_by, "here") == 0 &&
                     strcmp(models[0].object, "model") == 0 && models[0].created == 1687880000 &&
                     server.request().starts_with("GET /v1/models HTTP/1.1\r\n"),
                 "a list, after a retry");
  // The entries without a usable id keep their places. 1.7e9 is read as whole seconds, 1e300 does
  // not fit and gives 0, the id 7 is no text and gives "", and the stray string yields an entry
  // with empty members.
  dovrik_test_ok(complete && models[1].created == 1700000000 && !*models[1].id &&
                     models[2].created == 0 && !*models[2].id && !*models[3].owned_by,
                 "entries that lack what they should have");
  dovrik_test_ok(dovrik_api_capabilities("listed-1")->context_limit == 4096,
                 "the list teaches what its models can do");
}

void long_list() {
  std::string body = R"({"data":[)";
  for (int i = 0; i < 9000; i++) body += R"({"id":"m)" + std::to_string(i) + "\"},";
  // Turns the comma behind the last entry into the closing bracket; the brace follows when the
  // answer is built.
  body.back() = ']';
  const dovrik_api_endpoint_t server({dovrik_api_answer(body + "}")});
  const dovrik_arena_scope_t arena;
  dovrik_api_config_t config = server.config();
  config.worker_pool = dovrik_worker_alloc(1, 1, 1000);
  dovrik_api_model_list_t list;
  const int rc = dovrik_api_list_models(&config, arena, &list);
  // The pool can go before the list is read, since the list lies in the arena.
  dovrik_worker_free(config.worker_pool);
  dovrik_test_ok(rc == 0 && list.count == 9000 && strcmp(list.ids[8999], "m8999") == 0,
                 "a list in many pieces");
}

void unusable_answers() {
  const struct {
    const char* what;
    std::string answer;
    int list_rc, model_rc;
  } cases[] = {
      {"a web page", dovrik_api_answer("<html>"), DOVRIK_ERR_API_PARSE, DOVRIK_ERR_API_PARSE},
      {"an answer of another kind", dovrik_api_answer("[]"), DOVRIK_ERR_API_PARSE,
       DOVRIK_ERR_API_PARSE},
      {"an unknown path", dovrik_api_refusal("404 Not Found", "{}"), DOVRIK_ERR_API_REQUEST,
       DOVRIK_ERR_API_MODEL_UNAVAIL},
  };
  for (const auto& c : cases) {
    // One canned answer serves both requests. A total of 2 means that neither call tried again.
    const dovrik_api_endpoint_t server({c.answer});
    const dovrik_arena_scope_t arena;
    const dovrik_api_config_t config = server.config();
    dovrik_api_model_list_t list;
    const int list_rc = dovrik_api_list_models(&config, arena, &list);
    const int model_rc = dovrik_api_get_model(&config, "m", arena, nullptr);
    // A 404 means different things to the two calls: the list reports a failed request, the single
    // model that it is unavailable. The list must be empty after each failure.
    dovrik_test_ok(
        list_rc == c.list_rc && list.count == 0 && model_rc == c.model_rc && server.requests() == 2,
        c.what);
  }
}

void one_model() {
  const dovrik_api_endpoint_t server(
      {dovrik_api_answer(R"({"id":"maker/x?","created":5,"max_model_len":9999})")});
  const dovrik_arena_scope_t arena;
  const dovrik_api_config_t config = server.config();
  dovrik_api_model_info_t info;
  const int rc = dovrik_api_get_model(&config, "maker/x?", arena, &info);
  dovrik_test_ok(rc == 0 && strcmp(info.id, "maker/x?") == 0 && info.created == 5 &&
                     dovrik_api_capabilities("maker/x?")->context_limit == 9999 &&
                     server.request().starts_with("GET /v1/models/maker%2Fx%3F HTTP/1.1\r\n"),
                 "one model, whose name is no path");
  // `info` still holds the entry of the call before, so the NULL id shows that it was cleared. The
  // request count stays at 1.
  dovrik_test_ok(dovrik_api_get_model(&config, "", arena, &info) == -EINVAL && !info.id &&
                     server.requests() == 1,
                 "no model");
}

void prefetch() {
  {
    // The list gives ahead-2 a limit of 6000 and the answer about the model itself 7000. Expecting
    // 7000 fixes the order of the two requests.
    const dovrik_api_endpoint_t server({dovrik_api_answer(R"({"data":[{"id":"ahead-1",
        "context_length":5000},{"id":"ahead-2","context_length":6000}]})"),
                                        dovrik_api_answer(R"({"id":"ahead-2",
        "context_length":7000})")});
    {
      // Key, model name and configuration die with this block, while the prefetch may still be
      // running.
      std::string key = "secret", model = "ahead-2";
      dovrik_api_config_t config = server.config(model.c_str());
      config.api_key = key.c_str();
      dovrik_api_prefetch_models(&config);
    }
    dovrik_api_prefetch_wait(5000);
    dovrik_test_ok(server.request().find("Authorization: Bearer secret\r\n") != std::string::npos &&
                       dovrik_api_capabilities("ahead-1")->context_limit == 5000 &&
                       dovrik_api_capabilities("ahead-2")->context_limit == 7000,
                   "a prefetch outlives the configuration that it was given");
  }
  {
    const std::string away = dovrik_api_refusal("503 Service Unavailable", "");
    // The two refusals meet the list and the model request of the first prefetch, which therefore
    // counts as failed. The third answer serves the repetition.
    const dovrik_api_endpoint_t server(
        {away, away, dovrik_api_answer(R"({"data":[{"id":"late-1","context_length":8000}]})")});
    const dovrik_api_config_t config = server.config("late-1");
    dovrik_api_prefetch_models(&config);
    dovrik_api_prefetch_wait(5000);
    // The first round repeats the prefetch and succeeds, so the other two must send nothing: 2 + 2
    // requests make 4.
    for (int i = 0; i < 3; i++) dovrik_api_prefetch_finish(&config);
    dovrik_test_ok(
        dovrik_api_capabilities("late-1")->context_limit == 8000 && server.requests() == 4,
        "one that had no answer is repeated until it has");
  }
  const dovrik_api_endpoint_t silent({""});
  const dovrik_api_config_t config = silent.config();
  // Times just the start of the prefetch; half the configured timeout is far more than starting a
  // thread needs.
  const int64_t start = dovrik_platform_monotonic_ms();
  dovrik_api_prefetch_models(&config);
  const int64_t took = dovrik_platform_monotonic_ms() - start;
  // Gives up after about 50 ms, whether or not the prefetch has ended.
  dovrik_api_prefetch_wait(50);
  dovrik_test_ok(took < config.timeout_ms / 2, "nobody waits for a silent server");

  const dovrik_api_endpoint_t unasked({""});
  // One key holds a control character, the other is one character longer than the 8000 that the
  // prefetch accepts.
  for (const std::string& key : {std::string("tab\t"), std::string(8001, 'k')}) {
    dovrik_api_config_t unusable = unasked.config();
    unusable.api_key = key.c_str();
    dovrik_api_prefetch_models(&unusable);
  }
  // Also covers the prefetch to the silent server, whose two requests have 2 seconds each.
  dovrik_api_prefetch_wait(5000);
  dovrik_test_ok(unasked.requests() == 0, "an unusable key is not sent");
}

}  // namespace

int test_api_models() {
  // The checks of the five functions in the order of the calls below; a new check must be added to
  // its number.
  dovrik_test_plan(3 + 1 + 3 + 2 + 4);
  dovrik_api_set_sleep([](int) { pauses++; });
  listing();
  long_list();
  unusable_answers();
  one_model();
  prefetch();
  dovrik_api_set_sleep(nullptr);
  return dovrik_test_done();
}
