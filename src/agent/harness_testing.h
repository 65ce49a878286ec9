// agent/harness_testing.h — for self-tests: turns against a scripted model, with tools that do what
// the test says.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "agent/harness.h"
#include "api/api.h"
#include "base/arena.h"
#include "base/json.h"
#include "selftest/model_server.h"
#include "state/context.h"
#include "state/session.h"
#include "term/presenter.h"
#include "tools/tool_registry.h"

// Answers a call; gets the member "x" of its arguments.
using dovrik_test_tool_fn = std::function<std::string(const std::string& x, dovrik_tool_ctx_t*)>;

// Registers a tool for the rest of the process. Tools that only read may run side by side.
inline dovrik_tool_def_t* dovrik_test_register_tool(const char* name, bool reads,
                                                    dovrik_test_tool_fn fn) {
  auto* def = new dovrik_tool_def_t{};
  def->name = name;
  def->description = "A tool. For tests.";
  def->parameters_schema =
      R"({"type":"object","properties":{"x":{"type":"string","description":"what"}}})";
  def->state = reads ? FS_READ : FS_WRITE;
  def->concurrency_safe = def->is_read_only = reads;
  def->user = new dovrik_test_tool_fn(std::move(fn));
  def->handler = [](const dovrik_json_t* args, dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx,
                    char** out, void* user) {
    const char* x = dovrik_json_str(dovrik_json_object_get(args, "x"), "");
    const std::string text = (*static_cast<dovrik_test_tool_fn*>(user))(x, ctx);
    *out = dovrik_arena_strdup(arena, text.c_str());
    return 0;
  };
  // One whose name is taken already is in no registry, but still the caller's.
  static auto* const kept = new std::vector<dovrik_tool_def_t*>;
  kept->push_back(def);
  dovrik_tools_register(def);
  return def;
}

struct dovrik_test_turn_t {
  explicit dovrik_test_turn_t(std::vector<dovrik_model_reply_t> replies)
      : server(std::move(replies)) {
    set_up();
  }
  explicit dovrik_test_turn_t(dovrik_model_server_t::script_t script) : server(std::move(script)) {
    set_up();
  }

  void set_up() {
    api.api_base = server.base();
    api.model = "scripted";
    dovrik_harness_config_init(&config);
    config.api = &api;
    config.auto_approve = true;
    config.system_prompt = "system";
  }
  ~dovrik_test_turn_t() { dovrik_session_free(session); }

  int run(const char* question, const dovrik_harness_hooks_t* hooks = nullptr) {
    dovrik_context_add_user(session->context, question);
    return dovrik_harness_run(session, &config, hooks);
  }

  // The messages after the system prompt, as "u:text a:text c:tool r:result".
  std::string conversation() const {
    const dovrik_arena_scope_t arena;
    size_t count;
    const auto* messages = dovrik_context_export_messages(session->context, arena, &count);
    std::string text;
    for (size_t i = 1; i < count; i++) {
      const dovrik_api_message_t& m = messages[i];
      text += i > 1 ? " " : "";
      text += std::string(1, "suar"[m.role]) + ":" + (m.content ? m.content : "");
      for (size_t k = 0; k < m.tool_call_count; k++)
        text += std::string(k ? "," : "") + m.tool_calls[k].name;
    }
    return text;
  }

  dovrik_model_server_t server;
  dovrik_session_t* session = dovrik_session_alloc(nullptr);
  dovrik_api_config_t api = {};
  dovrik_harness_config_t config;
};
