// The tools through which the model speaks to the user in the middle of a turn: a question that
// waits for its answer, and a message that doesn't.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "packs/pack_call.h"
#include "term/foreign_text.h"
#include "term/keys.h"
#include "term/line_input.h"
#include "term/output.h"
#include "term/picker.h"
#include "term/presenter.h"
#include "term/text_width.h"
#include "tools/permission/question.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

// Lets a running turn reach the user: one handler shows a message and returns at once, the other
// puts a question and blocks until there is an answer, a default or a failure. The model's text is
// filtered or spelled out first, then show() gives each line to the presenter if that takes tool
// lines, else to stderr. A question must first pass why_nobody_is_asked(); only when that finds no
// reason does ask() take the terminal and choose between the picker and a typed line. The default
// can stand in for the user at several of these points.
const dovrik_presenter_t* screen_of(const dovrik_tool_ctx_t* ctx) {
  return ctx && ctx->presenter && ctx->presenter->tool_line ? ctx->presenter : nullptr;
}

// One line of the model's text: a message loses what could drive the terminal, a question names it.
std::string line_of(const std::string& text, int max_columns) {
  char line[4096];
  dovrik_term_str_summarize(line, sizeof line, text.c_str(), max_columns);
  return line;
}
std::string told(const char* text, int max_columns) {
  return line_of(dovrik_text_filtered(text, false), max_columns);
}
// An escape character comes out as the visible text <U+001B>, where told() would drop it. What the
// user is asked to decide on thus shows everything that was in it.
std::string asked(const char* text, int max_columns) {
  return line_of(dovrik_text_spelled_out(text), max_columns);
}

std::string dimmed(const std::string& text) {
  return dovrik_style_dim() + text + dovrik_style_reset();
}

// The line needn't end in a null byte, as callers pass slices of a longer text; so its length goes
// along on both ways out.
void show(const dovrik_tool_ctx_t* ctx, std::string_view line, int stream = 0) {
  if (const dovrik_presenter_t* screen = screen_of(ctx))
    return screen->tool_line(line.data(), line.size(), stream, screen->user);
  dovrik_out_printf(stderr, "%.*s\n", static_cast<int>(line.size()), line.data());
  dovrik_out_flush(stderr);
}

int dovrik_tool_notify_user(const dovrik_pack_call_t& call) {
  const char* message = call.str("message");
  if (!*message) return call.missing("message");
  const std::string_view level = call.str("level");
  // A missing or unknown level falls through to the warning's icon and colour.
  const char* icon = level == "error" ? "✖" : level == "info" ? "ℹ" : "⚠";
  const int colour = level == "error" ? 1 : level == "info" ? 6 : 3;
  if (level != "info") {
    fputc('\a', stderr);
    fflush(stderr);
  }
  const char* title = call.str("title");
  // A heading needs both a title and a presenter. Otherwise the message goes out as one summarized
  // line, without the title.
  if (screen_of(call.ctx) && *title) {
    show(call.ctx,
         std::string(dovrik_style_bold()) + dovrik_style_fg(colour).text + icon + "  " +
             told(title, 480) + dovrik_style_reset(),
         1);
    const std::string text = dovrik_text_filtered(message, false);
    // Empty lines in the middle are shown, but a line feed at the very end adds none: "a\n\nb\n"
    // gives "a", "" and "b".
    for (size_t at = 0, end; at < text.size(); at = end + 1) {
      end = std::min(text.find('\n', at), text.size());
      show(call.ctx, std::string_view(text).substr(at, end - at));
    }
  } else {
    dovrik_tools_notice(call.ctx, 0, icon, told(message, 1020).c_str());
  }
  return call.answer(0, "ok");
}

// The two strings are copies fit for display, while value points to the text as the model gave it.
// It is what the tool returns, so it must not be spelled out, and it must not outlive the call's
// arguments.
struct option_t {
  std::string label, description;  // to be shown
  const char* value;
};

struct question_t : dovrik_pack_call_t {
  static constexpr size_t max_options = 16;

  // Null means that no default was given; an empty string is a default like any other. The tests
  // on this pointer depend on that difference.
  const char* fallback = dovrik_json_str(dovrik_json_object_get(args, "default"), nullptr);
  int timeout_ms = std::max(dovrik_tools_arg_int(args, "timeout_ms", 0), 0);

  const char* why_nobody_is_asked() const;
  std::vector<option_t> options() const;
  int pick(const std::vector<option_t>& options) const;
  int read_line(const std::vector<option_t>& options) const;
  int ask() const;
};

// Gives the reason for not asking, or null when the user is to be asked. The order matters:
// auto_approve wins over everything, and a missing terminal wins over the modes. Bypass mode then
// asks even in a context that isn't interactive, and plan mode declines only if there is a default
// to take.
const char* question_t::why_nobody_is_asked() const {
  if (ctx && ctx->perm.auto_approve) return "auto_approve is on";
  if (!isatty(STDIN_FILENO) || !isatty(STDERR_FILENO)) return "no TTY";
  if (!ctx || ctx->perm.mode == DOVRIK_PERMISSION_MODE_BYPASS) return nullptr;
  if (ctx->perm.mode == DOVRIK_PERMISSION_MODE_PLAN && fallback) return "plan mode";
  return ctx->interactive ? nullptr : "non-interactive context";
}

std::vector<option_t> question_t::options() const {
  std::vector<option_t> found;
  const dovrik_json_t* list = dovrik_json_object_get(args, "options");
  for (size_t i = 0; i < max_options; i++) {
    const dovrik_json_t* item = dovrik_json_array_get(list, i);
    if (!item) break;
    const char* label = dovrik_tools_arg_str(item, "label");
    found.push_back({asked(label, 500), asked(dovrik_tools_arg_str(item, "description"), 500),
                     dovrik_json_str(dovrik_json_object_get(item, "value"), label)});
  }
  // A single option is no choice, so the question becomes one for free text.
  if (found.size() < 2) found.clear();
  return found;
}

// The index of the option, or one of the picker's codes.
int question_t::pick(const std::vector<option_t>& options) const {
  // The items only borrow their strings from options, which therefore has to stay unchanged until
  // the picker is done.
  std::vector<dovrik_picker_item_t> items;
  int preset = -1;
  for (const option_t& option : options) {
    // The default is compared with the values, not with the labels shown. If two options share the
    // value, the later one is preset.
    if (fallback && strcmp(option.value, fallback) == 0) preset = static_cast<int>(items.size());
    items.push_back({option.label.c_str(),
                     option.description.empty() ? nullptr : option.description.c_str(), nullptr, 0,
                     0});
  }
  dovrik_picker_spec_t spec = {};
  spec.items = items.data();
  spec.item_count = static_cast<int>(items.size());
  spec.initial = std::max(preset, 0);
  // The countdown needs an option to end on. With no default, or one that matches no option, it
  // stays 0 whatever timeout_ms says.
  spec.countdown_ms = preset >= 0 ? timeout_ms : 0;
  spec.countdown_index = preset;
  spec.extra_fd = ctx ? ctx->extra_fd : -1;
  dovrik_term_raw_suspend();
  const int index = dovrik_picker_run(&spec);
  dovrik_term_raw_resume();
  // Leaving the picker takes the preset option if there is one. An interrupt by the user remains a
  // cancellation and never turns into an answer.
  return index == DOVRIK_PICKER_CANCELLED && !dovrik_tools_interrupted(ctx) ? preset : index;
}

// Options are here only where no picker can be had: they are listed, and a number chooses one.
int question_t::read_line(const std::vector<option_t>& options) const {
  for (size_t i = 0; i < options.size(); i++)
    show(ctx,
         std::to_string(i + 1) + ". " + options[i].label + "  " + dimmed(options[i].description));
  if (fallback) show(ctx, dimmed("default: " + (*fallback ? asked(fallback, 72) : "(empty)")));
  // Rounded up to whole seconds, so 1500 ms shows as 2 and 50 ms as 1. Without a default no
  // countdown is shown, though the reader below still gets the timeout.
  const int seconds = fallback ? timeout_ms / 1000 + (timeout_ms % 1000 != 0) : 0;
  if (const dovrik_presenter_t* screen = screen_of(ctx); screen && screen->tool_input_prompt)
    screen->tool_input_prompt(seconds, screen->user);
  else
    dovrik_out_printf(stderr, seconds ? " > [%ds] " : " > ", seconds);
  dovrik_out_flush(stderr);

  dovrik_line_buf_t buffer = {};
  const int rc =
      dovrik_tools_read_line_stdin_ex(&buffer, timeout_ms, fallback, ctx ? ctx->extra_fd : -1);
  // Copied and freed before the result is looked at, so that neither the failure nor the success
  // path leaks the buffer; data may still be null here.
  const std::string line = buffer.data ?: "";
  free(buffer.data);
  if (rc != 0) {
    dovrik_out_puts(stderr, "\n");
    return answer(-1, "ask_user_question: %s",
                  rc == DOVRIK_LINE_TIMEOUT     ? "timed out (no default)"
                  : rc == DOVRIK_LINE_CANCELLED ? "cancelled"
                                                : "read failure");
  }
  // A line equal to the default is taken as it is, even if it looks like a number: with the
  // default "2", typing 2 returns "2" and not the second option's value. Otherwise "1" picks the
  // first option, and a number beyond the list is returned as free text.
  for (size_t i = 0; i < options.size() && !(fallback && line == fallback); i++)
    if (line == std::to_string(i + 1)) return answer(0, "%s", options[i].value);
  return answer(0, "%s", line.c_str());
}

int question_t::ask() const {
  // Held until this method returns, so it spans the question, the hint and the wait for the
  // answer. If it can't be had, nothing is shown.
  const dovrik_tools_question_t terminal;
  if (!terminal) return answer(-1, "ask_user_question: cancelled");
  show(ctx, "❓ " + asked(str("question"), 1080));
  if (const char* hint = str("hint"); *hint) show(ctx, dimmed(asked(hint, 1080)));
  const std::vector<option_t> choices = options();
  if (!choices.empty() && dovrik_tools_can_pick()) {
    const int index = pick(choices);
    if (index >= 0) return answer(0, "%s", choices[index].value);
    // A picker code that is neither an index nor a cancellation falls through to the typed line,
    // where the same options are listed with numbers.
    if (index == DOVRIK_PICKER_CANCELLED) return answer(-1, "ask_user_question: cancelled");
  }
  return read_line(choices);
}

int dovrik_tool_ask_user_question(const dovrik_pack_call_t& call) {
  if (!*call.str("question")) return call.missing("question");
  const question_t question = {call};
  const char* why = question.why_nobody_is_asked();
  if (!why) return question.ask();
  // The default is returned as given and nothing is shown to the user. Only a call without one is
  // denied, with the reason in the text.
  if (question.fallback) return call.answer(0, "%s", question.fallback);
  return call.answer(DENY, "ask_user_question: %s; no default provided", why);
}

constexpr dovrik_tool_def_t interaction_tools[] = {
    {
        .name = "ask_user_question",
        .description =
            "Ask the user a question. Returns the user's answer. Supports free-text input and "
            "option picker. In non-interactive / auto_approve contexts, uses the 'default' field "
            "if provided.",
        .parameters_schema = R"json({"type":"object","properties":{
"question":{"type":"string","description":"One line, e.g. \"Which feature should we ship first?\""},
"hint":{"type":"string","description":"One line, shown below the question"},
"options":{"type":"array","maxItems":16,"description":"2 to 16 choices, e.g. [{\"label\":\"Yes\"},{\"label\":\"No\"}]; omit for free text","items":{"type":"object","properties":{
"label":{"type":"string"},
"value":{"type":"string","description":"Returned when chosen; the label by default"},
"description":{"type":"string"}
},"required":["label"],"additionalProperties":false}},
"default":{"type":"string","description":"The answer on a timeout, without a TTY, with auto_approve, in plan mode and for an empty line; with options, one of their values. Bypass mode still asks on a terminal. Without a default, plan mode asks, while auto_approve and runs without a TTY fail"},
"timeout_ms":{"type":"integer","minimum":0,"default":0,"description":"Take the default after this long; 0 waits for ever"}
},"required":["question"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_ask_user_question>,
        .state = SESSION,
        .brief = {"Ask the user and wait for the answer. Without options it is free text.",
                  "question options"},
        .main_thread_only = true,
        .is_read_only = true,
        .permission_group = "read",
    },
    {
        .name = "notify_user",
        .description =
            "Display a one-way attention message to the user (info, warning, or error). Does not "
            "wait for a response. Works in non-interactive and auto_approve environments. Use for "
            "important observations the user must not miss.",
        .parameters_schema = R"json({"type":"object","properties":{
"title":{"type":"string","description":"A short heading"},
"message":{"type":"string"},
"level":{"type":"string","enum":["info","warning","error"],"default":"warning"}
},"required":["message"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_notify_user>,
        .state = SESSION,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
    },
};

}  // namespace

int dovrik_tools_register_interaction() {
  return dovrik_tools_register_all(interaction_tools, std::size(interaction_tools));
}
