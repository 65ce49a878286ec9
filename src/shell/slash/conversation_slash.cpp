// /undo, /clear, /last, /show and /history: the turns of the running conversation.
#include <algorithm>
#include <cstdlib>
#include <span>
#include <string>
#include <vector>

#include "agent/compact/compact_front.h"
#include "agent/compact/file_snapshots.h"
#include "api/api.h"
#include "base/arena.h"
#include "base/json.h"
#include "base/strutils.h"
#include "shell/footer.h"
#include "shell/pager.h"
#include "shell/repl_state.h"
#include "shell/slash.h"
#include "state/context.h"
#include "state/session.h"
#include "term/output.h"
#include "term/terminal.h"
#include "term/text_layout.h"
#include "tools/files/read_paths.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_class.h"
#include "tools/tool_registry.h"

namespace {

using message_t = dovrik_api_message_t;

dovrik_context_t* conversation() {
  return dovrik_repl_current->session->context;
}

bool is_answer(const message_t* message) {
  return message->role == DOVRIK_API_ROLE_ASSISTANT;
}

// Gives the user's own text in a message, or an empty view for other roles and for user messages
// that hold no request. The view is no copy: last_turn compares where it begins with where the
// content begins.
std::string_view request(const message_t& message) {
  return message.role == DOVRIK_API_ROLE_USER ? dovrik_compact_request(message.content ?: "") : "";
}

// The prompts and the answers that have a text, in order.
std::vector<const message_t*> spoken(dovrik_arena_t* arena) {
  // The messages are exported with the caller's arena, so the pointers returned are good only
  // while that arena lives. Callers therefore declare the arena before they call this.
  size_t count = 0;
  const message_t* messages = dovrik_context_export_messages(conversation(), arena, &count);
  std::vector<const message_t*> found;
  // If the export gives null, the count is taken as 0. Answers made of tool calls alone have no
  // text and are left out, as are tool results.
  for (const message_t& m : std::span(messages, messages ? count : 0))
    if (!request(m).empty() || (is_answer(&m) && dovrik_is_set(m.content))) found.push_back(&m);
  return found;
}

// Ends the text with exactly one added newline if it has none: "a" becomes "a\n", while "a\n"
// stays as it is.
std::string as_lines(std::string text) {
  return text.ends_with('\n') ? text : text + '\n';
}

// What the call has shown of files, the model knows no more. Whether it may have changed some.
bool take_back(const dovrik_api_tool_call_t& call) {
  const dovrik_tool_def_t* def = dovrik_tools_find(call.name);
  const dovrik_arena_scope_t arena;
  dovrik_json_t* args = nullptr;
  dovrik_json_parse(call.arguments, arena, &args);
  // Done for reading and writing calls alike, because the results that showed these files are
  // about to leave the conversation.
  for (const dovrik_touch_t& touch : dovrik_tools_touches(def, args))
    dovrik_read_paths_forget(dovrik_repl_current->turn_config.read_paths, touch.what.c_str());
  // True for a known tool that is neither proven to read only nor a simple reading bash command. A
  // name without a definition gives false.
  return def && !dovrik_tools_call_proves_reading(def, args) &&
         !dovrik_tools_bash_is_simple_read(call.arguments);
}

bool is_snapshot(const message_t* message) {
  return message->role == DOVRIK_API_ROLE_USER &&
         std::string_view(message->content ?: "").starts_with(DOVRIK_SNAPSHOT_MARK);
}

// Where the last turn begins. What the turn loop said in the user's place goes with it, what was
// summarised stays. Files that /compact restore has shown behind an answer go by themselves.
size_t last_turn() {
  const auto message = [](size_t i) { return dovrik_context_message(conversation(), i); };
  const size_t count = dovrik_context_message_count(conversation());
  // The first loop steps back over snapshots at the end. With prompt, answer, snapshot, snapshot,
  // end drops from 4 to 2, and as message 1 is an answer, 2 is returned: the snapshots alone go.
  size_t end = count;
  while (end > 0 && is_snapshot(message(end - 1))) end--;
  if (end < count && end > 0 && is_answer(message(end - 1))) return end;
  while (end > 0 && request(*message(end - 1)).empty() && !is_snapshot(message(end - 1))) end--;
  // Of a turn that was summarised, a copy of the prompt may be left.
  const bool is_prompt = end > 0 && request(*message(end - 1)).data() == message(end - 1)->content;
  // Returning the count means that there is nothing to undo. Otherwise the request must begin
  // right at the start of the content. With prompt, tool call, tool result, answer, end has gone
  // from 4 to 1, so 0 is returned and the whole turn goes.
  return is_prompt ? end - 1 : count;
}

int dovrik_slash_cmd_undo(const char*, void*) {
  // Both numbers are fixed before anything is removed; the loop and the message at the end depend
  // on them.
  const size_t before = dovrik_context_message_count(conversation()), first = last_turn();
  bool changed_files = false;
  for (size_t i = first; i < before; i++) {
    const message_t* message = dovrik_context_message(conversation(), i);
    // The calls are read here, ahead of the truncation that removes their messages. The |=
    // evaluates take_back for each call even when changed_files is already true, so no path is
    // missed.
    for (const auto& call : std::span(message->tool_calls, message->tool_call_count))
      changed_files |= take_back(call);
  }
  dovrik_context_truncate(conversation(), first);
  dovrik_out_puts(stdout, first < before ? "Undone.\n" : "Nothing to undo.\n");
  if (changed_files) dovrik_out_puts(stdout, "Files that it changed stay as they are.\n");
  return 0;
}

// The read paths are cleared along with the messages, since the model no longer has the contents
// it was shown.
int dovrik_slash_cmd_clear(const char*, void*) {
  dovrik_context_clear(conversation());
  dovrik_session_todo_clear(dovrik_repl_current->session);
  dovrik_read_paths_clear(dovrik_repl_current->turn_config.read_paths);
  dovrik_term_clear_screen(stdout);
  dovrik_footer_refresh();
  // Printed after the screen has been cleared, or it would be wiped at once.
  dovrik_out_puts(stdout, "Context cleared.\n");
  return 0;
}

int dovrik_slash_cmd_last(const char*, void*) {
  const dovrik_arena_scope_t arena;
  const auto messages = spoken(arena);
  // Searches from the end. Since spoken() leaves out answers without text, a last message that
  // only calls tools is passed over for the one before it.
  const auto last = std::find_if(messages.rbegin(), messages.rend(), is_answer);
  if (last == messages.rend())
    dovrik_out_puts(stdout, "No assistant response to show.\n");
  else
    dovrik_pager_show(as_lines((*last)->content));
  return 0;
}

int dovrik_slash_cmd_show(const char* args, void*) {
  // Text that is no number gives 0 and ends in the usage message below; digits followed by other
  // characters count as the number.
  const long wanted = strtol(args, nullptr, 10);
  if (wanted < 1) {
    dovrik_out_printf(stdout, "Usage: /show <N>   (%s)\n",
                      *args ? "N is a positive integer" : "see /history for turn numbers");
    return 0;
  }
  const dovrik_arena_scope_t arena;
  const auto messages = spoken(arena);
  int turns = 0;
  // Turns are counted for prompts only, as the && skips the increment for answers. After a failed
  // search turns holds the total, which the message uses: 5 wanted of 3 gives "the session has 3
  // so far".
  const auto prompt = std::find_if(messages.begin(), messages.end(), [&](const message_t* m) {
    return !is_answer(m) && ++turns == wanted;
  });
  if (prompt == messages.end()) {
    dovrik_out_printf(stdout, "No turn #%ld (the session has %d so far).\n", wanted, turns);
    return 0;
  }
  // Looks for the first answer from the prompt on, even if another prompt comes before it.
  const auto first = std::find_if(prompt, messages.end(), is_answer);
  const auto next_prompt = std::find_if_not(prompt + 1, messages.end(), is_answer);
  std::string answer;
  // The m == first test admits that answer even past next_prompt. With prompts at 0 and 1 and an
  // answer at 2, turn 1 shows the answer at 2 and stops. Further answers are taken up to the next
  // prompt, with a blank line between them.
  for (auto m = first; m != messages.end() && (m == first || m < next_prompt); m++)
    answer += (answer.empty() ? "" : "\n") + as_lines((*m)->content);
  const std::string head = "──── Turn #" + std::to_string(wanted);
  dovrik_pager_show(dovrik_out_glyphs(
      stdout,
      head + " · You ────────────────\n" + as_lines(std::string(request(**prompt))) + "\n" + head +
          " · dovrik ─────────────\n" +
          (answer.empty() ? "(no response — turn was interrupted or in progress)\n" : answer)));
  return 0;
}

int dovrik_slash_cmd_history(const char*, void*) {
  // The 8 columns are what the number takes: two blanks, "#", three digits, two blanks. A width of
  // 100 leaves 92 for the text; below 40, 72 is used.
  const int content = dovrik_term_content_width(), width = content < 40 ? 72 : content - 8;
  const dovrik_arena_scope_t arena;
  int turns = 0;
  for (const message_t* message : spoken(arena)) {
    // Skipping answers this way counts the same prompts as /show does, so the numbers agree.
    if (is_answer(message)) continue;
    // Only the first line of a prompt is listed; without a newline, find gives npos and substr
    // takes the whole text.
    const std::string_view text = request(*message), line = text.substr(0, text.find('\n'));
    dovrik_out_printf(stdout, "  #%-3d  %s\n", ++turns,
                      dovrik_text_fit(stdout, line, false, width).c_str());
  }
  if (turns == 0)
    dovrik_out_puts(stdout, "No user prompts in this session yet.\n");
  else
    dovrik_out_printf(stdout, "\n%d turn%s.  Use /show <N> to view a turn in the pager.\n", turns,
                      turns == 1 ? "" : "s");
  return 0;
}

}  // namespace

DOVRIK_SLASH(undo) = {.name = "undo",
                      .description = "Undo last user+assistant turn",
                      .help = R"(Remove the most recent turn.

  /undo                 Forget the last prompt and all that followed it

Files that it changed stay as they are.)",
                      .handler = dovrik_slash_cmd_undo};

DOVRIK_SLASH(clear) = {.name = "clear",
                       .description = "Clear conversation context",
                       .help = R"(Reset the conversation context.

  /clear                Forget all messages and the todo list

The saved session is shortened too: /fork first to keep it.)",
                       .handler = dovrik_slash_cmd_clear};

DOVRIK_SLASH(last) = {.name = "last",
                      .description = "Show last response in PAGER (Ctrl-O)",
                      .help = R"(View the last assistant response in $PAGER.

  /last                 The same as Ctrl-O on an empty line

Without $PAGER, `less -R` shows it.)",
                      .handler = dovrik_slash_cmd_last};

DOVRIK_SLASH(show) = {.name = "show",
                      .synopsis = "<N>",
                      .description = "Re-display turn N in PAGER",
                      .help = R"(Re-display a previous turn in $PAGER.

  /show <N>             The prompt of turn N and all that the model said to it

/history lists the numbers.)",
                      .handler = dovrik_slash_cmd_show};

DOVRIK_SLASH(history) = {.name = "history",
                         .description = "Show the readline input history",
                         .help = R"(Show the input-line history (readline buffer).

  /history              The prompts of this session, numbered for /show

Up and Ctrl-R reach the lines of earlier sessions too.)",
                         .handler = dovrik_slash_cmd_history};
