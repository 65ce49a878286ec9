// The tool with which the model compacts its own conversation.
#include <algorithm>
#include <string_view>

#include "base/json.h"
#include "packs/pack_call.h"
#include "state/context.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

// An unknown or zero whole gives 0 instead of a division by zero. The conversion comes before the
// division, so 50000 of 200000 gives 25.0 and not 0.
double percent(size_t part, size_t whole) {
  return whole > 0 ? 100.0 * static_cast<double>(part) / static_cast<double>(whole) : 0;
}

// Looks up the conversation of the calling session, then either reports its size or runs one
// strategy on it and reports what is left.
int dovrik_tool_context_compact(const dovrik_pack_call_t& call) {
  const dovrik_harness_services_t* s = call.ctx ? call.ctx->services : nullptr;
  // A context is found only when s is set, so the check below also covers every later use of s.
  dovrik_context_t* context =
      s && call.ctx->services_user ? s->session_context(call.ctx->services_user) : nullptr;
  if (!context) return call.answer(-1, "[context_compact error: no active context found]\n");
  const char* summary = call.str("summary");
  const char* strategy = dovrik_json_str(dovrik_json_object_get(call.args, "strategy"), "auto");
  const char* reason =
      dovrik_json_str(dovrik_json_object_get(call.args, "reason"), "(not specified)");
  const int keep = dovrik_tools_arg_int(call.args, "keep_recent_tokens", 40000);

  // Comes after the lookup, as the figures are those of the live context. It shows keep as it was
  // given, before the limit applied below.
  if (call.dry_run()) {
    const size_t tokens = s->token_estimate(context), window = s->window(context);
    const size_t bytes = s->byte_size(context), budget = s->byte_budget(context);
    return call.answer(
        0,
        "[context_compact dry-run]\n  messages: %zu\n  estimated tokens: %zu / %zu (%.1f%% used)\n"
        "  estimated bytes: %zu / %zu (%.1f%% used)\n  compaction count: %u\n  strategy: %s\n"
        "  keep_recent_tokens: %d\n  reason: %s\n",
        s->message_count(context), tokens, window, percent(tokens, window), bytes, budget,
        percent(bytes, budget), s->compaction_count(context), strategy, keep, reason);
  }

  const std::string_view how = strategy;
  // A keep of 0 or -5 becomes 1.
  const int tail = std::max(keep, 1);  // 0 would ask for the configured amount
  // A name that matches none of the three, "auto" among them, ends in the staircase. Only collapse
  // and preserve_tail take the caller's summary, and collapse takes no tail because it keeps no
  // recent messages.
  const int rc = how == "placeholder"     ? s->collapse(context, summary)
                 : how == "preserve_tail" ? s->preserve_tail(context, summary, tail)
                 : how == "3zone"         ? s->three_zone(context, tail)
                                          : s->staircase(context, tail);
  // Having nothing to compact is an error result too, but with a message of its own, so that the
  // model can tell it from a strategy that failed.
  if (rc != 0)
    return call.answer(rc, "[context_compact error: rc=%d, strategy=%s]\n  message: %s\n", rc,
                       strategy,
                       rc == DOVRIK_ERR_CONTEXT_NOTHING
                           ? "nothing to compact"
                           : "compaction failed (circuit breaker or LLM summarization failure)");
  // The estimate is taken again after the strategy has run, so it is the new size.
  return call.answer(0,
                     "[context_compact success]\n  strategy: %s\n  estimated tokens after: "
                     "%zu\n  compaction count: %u\n  reason: %s\n",
                     strategy, s->token_estimate(context), s->compaction_count(context), reason);
}

// The schema admits no other properties: an argument that the handler is to read must be added
// here as well. The enum repeats the names compared in the handler, and the defaults repeat its
// fallbacks, "auto" and 40000, so both places change together.
constexpr dovrik_tool_def_t compact_tool = {
    .name = "context_compact",
    .description =
        "Compact the conversation to free tokens, when the context window is nearly full or the "
        "user asks for it.  Strategies: \"auto\" has a model summarise the older messages; "
        "\"preserve_tail\" puts your summary in their place; \"3zone\" shortens long texts, the "
        "older the more; \"placeholder\" replaces everything by one message.",
    .parameters_schema = R"json({"type":"object","properties":{
"dry_run":{"type":"boolean","description":"Only report the size"},
"summary":{"type":"string","description":"For preserve_tail and placeholder; generated when omitted"},
"strategy":{"type":"string","enum":["auto","preserve_tail","3zone","placeholder"],"default":"auto"},
"keep_recent_tokens":{"type":"integer","default":40000,"description":"Most tokens of recent messages that stay as they are"},
"reason":{"type":"string","description":"For the audit trail"}
},"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_context_compact>,
    .state = SESSION,
    .risk_level = DOVRIK_RISK_WRITE,
    .permission_group = "memory",
};

}  // namespace

int dovrik_tools_register_context() {
  return dovrik_tools_register_all(&compact_tool, 1);
}
