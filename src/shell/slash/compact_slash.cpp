// /compact: shortens the conversation by hand.
#include <algorithm>
#include <cstring>
#include <string_view>

#include "agent/compact/compact_front.h"
#include "agent/compact/compaction.h"
#include "agent/compact/file_snapshots.h"
#include "base/io_interrupt.h"
#include "shell/footer.h"
#include "shell/repl_session.h"
#include "shell/repl_state.h"
#include "shell/repl_turn.h"
#include "shell/slash.h"
#include "state/context.h"
#include "state/session.h"
#include "term/output.h"

namespace {

// Besides serving as the command's help entry, this text answers a single word the handler doesn't
// know. The form names in it have to match the strings that dovrik_slash_cmd_compact compares
// with.
constexpr char help[] = R"(Compress conversation history.

  /compact              Have the model summarise the older messages
  /compact <summary>    Put your own summary, of two words or more, in
                        their place
  /compact force        Drop them without asking the model
  /compact dry-run      Show the size, change nothing
  /compact verify       Check the sections of the last summary
  /compact restore      Show the model up to 5 files at work again

The newest messages, your requests, the open todo items and the names of
the modified files stay.)";

// Runs once the messages have really changed: after a compaction that returned 0, or after restore
// has added at least one file. The verify and dry-run forms and failed compactions never come
// here.
void keep_change() {
  dovrik_repl_save();
  dovrik_footer_redraw();
}

// The three known codes are tested first, so asked_model decides the wording only for the codes
// that are left. Advice to go round the API makes sense only if the API was asked.
void print_failure(int rc, bool asked_model) {
  if (rc == DOVRIK_ERR_CONTEXT_NOTHING)
    dovrik_out_puts(stdout, "[Compaction: nothing to compact]\n");
  else if (rc == DOVRIK_ERR_API_INTERRUPTED)
    dovrik_out_puts(stdout, "[Compaction aborted — context preserved]\n");
  else if (rc == DOVRIK_ERR_CONTEXT_SUMMARY)
    dovrik_out_puts(stdout,
                    "[Compaction: summary was empty or cut — context preserved. Force a compact "
                    "with: /compact <your-summary-text>]\n");
  else if (asked_model)
    dovrik_out_printf(stdout,
                      "[Compaction: summary API failed (rc=%d) — context preserved. If the gateway "
                      "keeps rejecting requests, force a compact without the API: /compact "
                      "<your-summary-text>]\n",
                      rc);
  else
    dovrik_out_printf(stdout, "[Compaction failed (rc=%d) — context preserved]\n", rc);
}

// Runs one compaction as a callback, so that each form shares the same counting, failure message
// and saving. The callback returns 0 for success; any other value is printed, and the function
// ends without resetting the fail count or saving.
template <class Compact>
void compact_and_tell(dovrik_context_t* context, const char* tier, const char* path,
                      Compact compact) {
  // Both sizes must be read before compact() runs, because it changes the context and the report
  // shows old and new side by side.
  const size_t messages = dovrik_context_message_count(context);
  const size_t tokens = dovrik_context_fill(context).used;
  // The path is also the flag for having asked the model: "api" is the one path whose callback is
  // ask_model.
  if (const int rc = compact()) return print_failure(rc, strcmp(path, "api") == 0);
  dovrik_context_reset_compact_fails(context);
  dovrik_out_printf(
      stdout,
      "[context compacted: %zu→%zu messages, ~%zu→~%zu tokens, tier=%s, path=/compact %s]\n",
      messages, dovrik_context_message_count(context), tokens, dovrik_context_fill(context).used,
      tier, path);
  keep_change();
}

// The scope object ties the session's interrupt to this call until the function returns, so the
// request runs wholly inside it. The footer is set to READY whatever rc is, so a failed or aborted
// request leaves no busy state behind.
int ask_model(dovrik_session_t* session) {
  const dovrik_interrupt_scope_t bound(&session->interrupt);
  const int rc = dovrik_context_compact_summarize(session->context, 0);
  dovrik_footer_set_state(DOVRIK_FOOTER_READY, nullptr);
  return rc;
}

// Looks at the first message alone, since a summary stands at the head of the conversation. It
// must have the user role and the structured form before its sections are checked; nothing is
// changed.
void verify(const dovrik_context_t* context) {
  const dovrik_api_message_t* first = dovrik_context_message(context, 0);
  if (!first) {
    dovrik_out_puts(stdout, "[compact verify: no messages in context]\n");
  } else if (first->role != DOVRIK_API_ROLE_USER ||
             !dovrik_context_summary_is_structured(first->content)) {
    dovrik_out_puts(stdout,
                    "[compact verify: no structured compaction summary found (first message is not "
                    "a summary)]\n");
  } else {
    // Slots 0 to 3 stand for the four sections in the order printed below, and slot 4 tells
    // whether all are present.
    int present[5];
    dovrik_context_verify_essence(first->content, present);
    const auto word = [&present](int i) { return present[i] ? "yes" : "no"; };
    dovrik_out_printf(stdout,
                      "[compact verify: Objective=%s NextAction=%s KeyDecisions=%s "
                      "FilesModified=%s all_present=%s]\n",
                      word(0), word(1), word(2), word(3), word(4));
  }
}

// Turns the free part of the room into a byte limit for at most 5 snapshots, then adds them as
// user messages.
void restore(dovrik_context_t* context, const dovrik_harness_config_t* config) {
  const dovrik_context_fill_t fill = dovrik_context_fill(context);
  // Taking the smaller value first keeps the unsigned subtraction from wrapping. With room 1000
  // and used 1200 the result is 0; with used 400 it is 600, which at 4 bytes per token allows 2400
  // bytes.
  const size_t free_tokens = fill.room - std::min(fill.room, fill.used);
  const auto bytes = static_cast<size_t>(double(free_tokens) * fill.bytes_per_token);
  size_t restored = 0;
  for (const dovrik_snapshot_t& snapshot : dovrik_snapshots_take(context, config, 5, bytes)) {
    // The first message that can't be added ends the loop. A snapshot is noted as seen only after
    // its message is in the context, so the notes don't run ahead of what the model gets.
    if (dovrik_context_add_user(context, snapshot.message.c_str()) != 0) break;
    dovrik_snapshot_note_seen(snapshot, context, config);
    restored++;
  }
  // This happens even when nothing was restored, while the save below depends on the count.
  dovrik_context_clear_files(context);
  dovrik_out_printf(stdout, "[compact restore: restored=%zu]\n", restored);
  if (restored > 0) keep_change();
}

int dovrik_slash_cmd_compact(const char* args, void*) {
  dovrik_session_t* session = dovrik_repl_current->session;
  dovrik_context_t* context = session->context;
  const dovrik_harness_config_t config = dovrik_repl_turn_config();
  const dovrik_compactor_t compactor(session, &config);
  // Measured before the form is looked at, because the fill figures that several forms print or
  // calculate with are read afterwards.
  dovrik_compact_measure(context, &config);
  const bool zones = dovrik_compact_has_zones(&config.compact);
  const auto by_zones = [&] { return dovrik_context_compact_3zone(context, nullptr, 0); };

  // The whole argument is compared, not its first word. So "force" drops messages, but "force now"
  // matches no form, contains a blank and is taken as summary text.
  const std::string_view form = args;
  if (form.empty() && zones) {
    compact_and_tell(context, "3zone", "3zone", by_zones);
  } else if (form.empty()) {
    compact_and_tell(context, "api-summary", "api", [&] { return ask_model(session); });
  } else if (form == "force") {
    compact_and_tell(context, "force", "force", [&] {
      // Without zones the same tail-preserving call is used as for a summary of one's own, but
      // with a null text in its place.
      return zones ? by_zones() : dovrik_context_compact_preserve_tail(context, nullptr, 0);
    });
  } else if (form == "verify") {
    verify(context);
  } else if (form == "restore") {
    restore(context, &config);
  } else if (form == "dry-run" || form == "dry_run") {
    const dovrik_context_fill_t fill = dovrik_context_fill(context);
    dovrik_out_printf(
        stdout,
        "[compact dry-run: messages=%zu estimated_tokens=%zu budget=%zu keep_recent_tokens=%zu]\n",
        dovrik_context_message_count(context), fill.used, fill.room,
        dovrik_compact_tail_tokens(&compactor, 0));
  } else if (form.find_first_of(" \t\n") == form.npos) {
    dovrik_out_printf(stdout, "%s\n", help);  // a slip of the fingers is no summary
  } else {
    compact_and_tell(context, "text", "text",
                     [&] { return dovrik_context_compact_preserve_tail(context, args, 0); });
  }
  // Failures have been printed by now, so every form ends with 0.
  return 0;
}

}  // namespace

DOVRIK_SLASH(compact) = {.name = "compact",
                         .description = "Compact conversation history",
                         .help = help,
                         .handler = dovrik_slash_cmd_compact,
                         .waits = true};
