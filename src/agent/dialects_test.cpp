// Whole conversations with every server of selftest/model_dialects.h.
#include <cstdio>
#include <cstring>

#include "agent/harness_testing.h"
#include "api/api_capability.h"
#include "api/api_retry.h"
#include "selftest/tap.h"
#include "tools/tool_testing.h"

namespace {

constexpr int window = 12000;
// Has each heading that the summary prompt asks for, so that one reply is enough.
constexpr char summary[] =
    "## Compaction Summary\n### Objective\nwork\n### Next Action\nnext\n### Key Decisions\nnone\n"
    "### Files Modified\nnone";

// "two" makes two calls at once, "many" one after the other until more than a window was read.
struct conversation_t : dovrik_test_turn_t {
  // The callback holds `this`, so a conversation must stay where it was built.
  explicit conversation_t(const dovrik_model_dialect_t& dialect)
      : dovrik_test_turn_t([this](const dovrik_model_question_t& q) { return answer(q); }) {
    server.speak(dialect);
    server.enforce_window(window);
    model = dialect.name;
    use(*this);
    config.whitelist = tools;
    config.whitelist_count = 1;
    // Open items must not add nudges of their own, as the server answers by the wording of the
    // question.
    config.stop_auto_continue = false;
    config.presenter = &silent;
    config.run_facts = "About this session";
    silent.info_msg = [](const char*, int, void*) {};
    api.api_mode = (dialect.traits & DOVRIK_DIALECT_RESPONSES) != 0;
  }

  // Goes on with the server and the model of another conversation.
  void use(const conversation_t& other) {
    // These point into `other`, which has to outlive this conversation. The messages stay, only
    // the server and the model change.
    api.api_base = other.server.base();
    api.model = other.model.c_str();
    api.api_mode = other.api.api_mode;
  }

  dovrik_model_reply_t answer(const dovrik_model_question_t& q) {
    // Recognises a summary request by the opening words of the text in summary_call.cpp; the two
    // must change together.
    if (q.body.find("Create a dovrik compaction summary") != q.body.npos) return {summary};
    // The argument starts with the size that the tool shall return. The running number after it
    // makes every call differ from the ones before.
    const auto bulk = [this](int bytes) {
      return dovrik_model_call_t{
          "wide", R"({"x":")" + std::to_string(bytes) + " " + std::to_string(++calls) + "\"}"};
    };
    // Without a tool result the question itself is being asked; with one, the model is being
    // called again after its calls.
    const bool asked = q.result.empty();
    if (q.question.ends_with("two") && asked) return {.calls = {bulk(10), bulk(10)}};
    if (asked) rounds = 0;
    // Twelve results of 6000 bytes make 72000, which has to be compacted to go on within the
    // window of 12000.
    if (q.question.ends_with("many") && ++rounds <= 12) return {.calls = {bulk(6000)}};
    return {.text = "answered"};
  }

  // A return code of 0 is not enough: the last message must be the scripted answer, not a nudge or
  // a tool result.
  bool ask(const char* question) {
    const dovrik_test_quiet_t quiet;
    return run(question) == 0 && conversation().ends_with("a:answered");
  }

  std::string model;
  int calls = 0, rounds = 0;
  const char* tools[1] = {"wide"};
  dovrik_presenter_t silent = {};
};

// What went wrong; "" when nothing did.
std::string talk(const dovrik_model_dialect_t& dialect, const dovrik_model_dialect_t* before) {
  // Forgets what earlier conversations taught about models, so that `guessed` is the limit before
  // any server has named one.
  dovrik_api_caps_cache_clear();
  conversation_t server(dialect);
  const int guessed = dovrik_api_caps_now(server.model.c_str()).context_limit;
  std::string wrong;
  const auto check = [&wrong](bool ok, const char* what) {
    if (!ok) wrong += std::string(wrong.empty() ? "" : ", ") + what;
  };
  const auto go_on = [&](conversation_t* talk) {
    check(talk->ask("second question: two"), "the second question");
    check(talk->ask("third question: many"), "the full window");
    check(talk->ask("fourth question"), "the last question");
    const int learned = dovrik_api_caps_now(server.model.c_str()).context_limit;
    // Only a dialect whose `full` text has a place for the window can teach it; for the others the
    // guess must stand unchanged.
    const bool named = strstr(dialect.full ?: "", "$window");
    check(learned == (named ? window : guessed), "the window that it names");
  };
  if (before) {
    conversation_t first(*before);
    // The messages and call ids of one server are then sent to another. Here `server` only lends
    // its address and model and asks nothing itself.
    check(first.ask("first question: two"), "the first question to another server");
    first.use(server);
    go_on(&first);
  } else {
    check(server.ask("first question: two"), "the first question");
    go_on(&server);
  }
  return wrong + server.server.complaint();
}

}  // namespace

int test_dialects() {
  dovrik_test_register_tool("wide", false,
                            [](const std::string& x, auto*) {
                              return std::string(static_cast<size_t>(atoi(x.c_str())), 'w');
                            })
      ->parameters_schema =
      R"({"type":"object","properties":{"x":{"type":"string","maxLength":4096}}})";
  // Retries would otherwise really wait; the null at the end puts the usual sleep back.
  dovrik_api_set_sleep([](int) {});
  const auto dialects = dovrik_model_dialects();
  // Two tests for each dialect: one on its own, and one that begins with the dialect before it.
  dovrik_test_plan(static_cast<int>(2 * dialects.size()));
  for (size_t i = 0; i < dialects.size(); i++) {
    // Adding the size first keeps the unsigned index from wrapping; with five dialects, the first
    // one follows number 4.
    const dovrik_model_dialect_t& before = dialects[(i + dialects.size() - 1) % dialects.size()];
    for (const auto* other : {static_cast<const dovrik_model_dialect_t*>(nullptr), &before}) {
      const std::string wrong = talk(dialects[i], other);
      const std::string label =
          dialects[i].name + (other ? std::string(", after ") + other->name : "");
      dovrik_test_ok(wrong.empty(), label.c_str());
      if (!wrong.empty()) printf("# %s\n", wrong.c_str());
    }
  }
  dovrik_api_set_sleep(nullptr);
  return dovrik_test_done();
}
