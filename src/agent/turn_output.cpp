/*
 * Connects a turn to the presenter, the table of drawing functions in its configuration. The
 * default hooks carry the turn as their user data, and each looks up the presenter anew and passes
 * its arguments on, so empty slots do no harm. Messages to the user take a path of their own,
 * which depends on whether the session has a parent. A mark set before a request, together with
 * the count of content bytes shown, lets a restarted answer be taken back.
 */
#include "agent/turn_output.h"

#include <cstdio>
#include <cstring>

#include "state/context.h"
#include "state/session.h"
#include "term/output.h"
#include "term/presenter.h"

namespace {

// Calls a slot of the presenter that is behind the hooks' user data; the fallback when it is empty.
template <class Result, class... Slot, class... Given>
Result forward(void* user, Result (*dovrik_presenter_t::*slot)(Slot...), Result fallback,
               Given... given) {
  // Slot and Given are deduced apart, so the arguments may convert to the slot's own types. The
  // presenter's user pointer always goes last.
  const dovrik_presenter_t* presenter = static_cast<dovrik_turn_t*>(user)->config->presenter;
  return presenter && presenter->*slot ? (presenter->*slot)(given..., presenter->user) : fallback;
}

// For slots that return nothing: without one, the call is dropped.
template <class... Slot, class... Given>
void forward(void* user, void (*dovrik_presenter_t::*slot)(Slot...), Given... given) {
  const dovrik_presenter_t* presenter = static_cast<dovrik_turn_t*>(user)->config->presenter;
  if (presenter && presenter->*slot) (presenter->*slot)(given..., presenter->user);
}

int on_tool_call(const dovrik_tool_call_t* call, void* user) {
  forward(user, &dovrik_presenter_t::tool_begin, call->name, call->id, call->arguments, 0);
  return 0;
}

void on_tool_result(const dovrik_tool_call_t* call, const dovrik_tool_result_t* result,
                    void* user) {
  // The duration comes from the turn, not from the result, so elapsed_ms must be set before this
  // hook is called.
  forward(user, &dovrik_presenter_t::tool_end, call->name, call->id, !result->is_error,
          static_cast<dovrik_turn_t*>(user)->elapsed_ms, result->content, result->display_preview);
}

void on_turn_end(int, void* user) {
  const dovrik_context_t* context = static_cast<dovrik_turn_t*>(user)->context;
  forward(user, &dovrik_presenter_t::turn_summary,
          static_cast<int>(dovrik_context_total_tokens_in(context)),
          static_cast<int>(dovrik_context_total_tokens_out(context)),
          static_cast<int>(dovrik_context_total_tokens_reasoning(context)), -1,
          dovrik_context_round_count(context),
          static_cast<int>(dovrik_context_total_tokens_cached(context)));
}

void on_error(int code, const char* message, void* user) {
  char text[512];
  // A longer message is cut to fit the buffer. Without a message, code 7 gives just "Error 7".
  snprintf(text, sizeof text, "Error %d%s%s", code, message ? ": " : "", message ? message : "");
  dovrik_turn_info(static_cast<dovrik_turn_t*>(user), 2, text);
}

}  // namespace

// The hooks point to the turn, which must outlive them. With on_restart empty,
// dovrik_turn_rewind_output falls through to the presenter's own rewind.
dovrik_harness_hooks_t dovrik_turn_presenter_hooks(dovrik_turn_t* turn) {
  return {
      .on_content =
          [](const char* text, void* user) {
            return forward(user, &dovrik_presenter_t::content_chunk, 0, text);
          },
      .on_reasoning =
          [](const char* text, void* user) {
            return forward(user, &dovrik_presenter_t::reasoning_chunk, 0, text);
          },
      .on_tool_call = on_tool_call,
      .on_tool_result = on_tool_result,
      .on_turn_end = on_turn_end,
      .on_tool_progress =
          [](size_t sent, size_t total, void* user) {
            forward(user, &dovrik_presenter_t::api_upload_progress, sent, total);
          },
      .on_error = on_error,
      .on_round_limit =
          [](int rounds, void* user) {
            return forward(user, &dovrik_presenter_t::round_limit, 0, rounds);
          },
      .on_doom_loop =
          [](const char* tool, int repeats, void* user) {
            return forward(user, &dovrik_presenter_t::doom_loop, 0, tool, repeats);
          },
      .on_response = nullptr,
      .on_suggestion = nullptr,
      .on_restart = nullptr,
      .user = turn,
  };
}

void dovrik_turn_info(const dovrik_turn_t* turn, int level, const char* text) {
  const dovrik_presenter_t* presenter = turn->config->presenter;
  // A subagent is handled first and never reaches standard error, even where no presenter takes
  // its line.
  if (turn->session->parent) {
    if (presenter && presenter->tool_line)
      presenter->tool_line(text, strlen(text), 1, presenter->user);
  } else if (presenter && presenter->info_msg) {
    presenter->info_msg(text, level, presenter->user);
  } else {
    dovrik_out_printf(stderr, "%s\n", text);
  }
}

void dovrik_turn_mark_output(dovrik_turn_t* turn) {
  const dovrik_presenter_t* presenter = turn->config->presenter;
  const bool draws = presenter && !turn->session->parent;
  // -1 stands for "no mark": there is no presenter, it has no mark slot, or a subagent is running.
  // The rewind then leaves the presenter alone.
  turn->presenter_mark = draws && presenter->mark ? presenter->mark(presenter->user) : -1;
  turn->content_shown = 0;
}

void dovrik_turn_rewind_output(dovrik_turn_t* turn) {
  const dovrik_presenter_t* presenter = turn->config->presenter;
  // A hook is told how many bytes of content to take back; the presenter goes by its mark instead.
  if (turn->hooks.on_restart)
    turn->hooks.on_restart(turn->content_shown, turn->hooks.user);
  else if (presenter && presenter->rewind && turn->presenter_mark >= 0)
    presenter->rewind(turn->presenter_mark, presenter->user);
  // Back to zero, so that the new answer is counted from its start and on_content can put its gap
  // in front again.
  turn->content_shown = 0;
}
