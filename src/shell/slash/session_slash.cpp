// /session, /sessions and /fork: the conversations on disk.
#include <algorithm>
#include <climits>
#include <span>
#include <string>

#include "base/arena.h"
#include "base/time.h"
#include "base/utf8.h"
#include "shell/repl_session.h"
#include "shell/repl_state.h"
#include "shell/session_listing.h"
#include "shell/slash.h"
#include "state/session.h"
#include "state/transcript.h"
#include "term/output.h"
#include "term/terminal.h"
#include "term/text_layout.h"

namespace {

// Saves, loads, lists and forks conversations. Saving, loading and forking act on the live session
// in dovrik_repl_current, and the handlers here only word the outcome. The listing reads the
// metadata of the saved sessions into an arena and fits one row per session to the terminal's
// width.
int dovrik_slash_cmd_session(const char* id, void*) {
  const dovrik_session_t* session = dovrik_repl_current->session;
  if (!*id) {
    // The id is printed only after a save that worked; a failed one adds no line here.
    if (dovrik_repl_save() == 0) dovrik_out_printf(stdout, "Session saved: %s\n", session->id);
  } else if (const int rc = dovrik_repl_session_load(id)) {
    dovrik_out_puts(stdout, dovrik_repl_session_failure(id, rc).c_str());
  } else {
    dovrik_out_printf(stdout, "Session '%s' loaded. /last shows its last answer.\n", id);
  }
  return 0;
}

int dovrik_slash_cmd_sessions(const char* args, void*) {
  // Negative means the argument was not understood; otherwise the value is passed on as the sort
  // order.
  const int ascending = dovrik_session_order(args);
  if (ascending < 0) {
    dovrik_out_puts(stdout, "Usage: /sessions [asc|desc]\n");
    return -1;
  }
  // The list is allocated in the arena and goes with it, so none of the returns below has to free
  // it.
  const dovrik_arena_scope_t arena;
  dovrik_session_meta_t* list;
  size_t count;
  if (dovrik_session_list(nullptr, arena, ascending, &list, &count) != 0) return -1;
  if (count == 0) {
    dovrik_out_puts(stdout, "Saved sessions: (none)\n");
    return 0;
  }
  // A pipe gets all. On a terminal each session has one row, on a narrow one without the model.
  constexpr int fixed = 59, model_columns = 22, least_title = 20;
  // The fixed 59 columns are the print format's: 2+16+2+16+2+13+2+4+2. Change the two together.
  // INT_MAX stands for no limit and is only ever subtracted from, so it can't overflow.
  const int width = dovrik_term_stream_is_tty(stdout) ? dovrik_term_content_width() : INT_MAX;
  // The model column needs 59+22+2+20 = 103 columns. At 120 it is shown and the title gets
  // 120-59-24 = 37; at 100 it is left out and the title gets 41.
  const bool models = width >= fixed + model_columns + 2 + least_title;
  // On a very narrow terminal the title still gets 8 columns, even if the row then wraps.
  const int room = std::max(8, width - fixed - (models ? model_columns + 2 : 0));
  // Heading and rows share this one format, which is why the message count comes in as text.
  const auto print = [&](const char* id, const char* modified, const char* expires,
                         const std::string& messages, const std::string& model,
                         const std::string& title) {
    dovrik_out_printf(stdout, "  %-16s  %-16s  %-13s  %4s  ", id, modified, expires,
                      messages.c_str());
    if (models) dovrik_out_printf(stdout, "%-*s  ", model_columns, model.c_str());
    dovrik_out_printf(stdout, "%s\n", dovrik_text_fit(stdout, title, false, room).c_str());
  };
  dovrik_out_printf(stdout, "Saved sessions (%zu):\n", count);
  print("ID", "MODIFIED", "EXPIRES", "MSGS", "MODEL", "TITLE");
  for (const dovrik_session_meta_t& meta : std::span(list, count)) {
    dovrik_session_words_t words = dovrik_session_words(meta, dovrik_time_now());
    if (words.expires_soon) words.expires += " !";
    // Longer names keep at most 19 bytes plus three dots, which makes the 22 of the column. The
    // cut does not split a UTF-8 character, so it may come out shorter.
    if (words.model.size() > model_columns)
      words.model = words.model.substr(0, dovrik_utf8_safe_len(words.model.c_str(), 19)) + "...";
    print(meta.id, words.modified.c_str(), words.expires.c_str(),
          std::to_string(meta.message_count), words.model, words.title);
  }
  return 0;
}

int dovrik_slash_cmd_fork(const char* name, void*) {
  const dovrik_session_t* session = dovrik_repl_current->session;
  // Copied before the fork, because session->id is the child's afterwards. An empty id is shown as
  // "(root)".
  const std::string parent = *session->id ? session->id : "(root)";
  if (dovrik_repl_session_fork(name) != 0)
    dovrik_out_puts(stdout, "Session fork failed\n");
  else
    dovrik_out_printf(stdout, "Session forked. parent=%s child=%s\n", parent.c_str(), session->id);
  return 0;
}

}  // namespace

DOVRIK_SLASH(session) = {.name = "session",
                         .synopsis = "[id]",
                         .description = "Save/load session",
                         .help = R"(Save / load the live session.

  /session              Save now and print the id
  /session <id>         Save this conversation and go on with that one

Every turn is saved by itself.  `dovrik --session <id>` comes back to it.)",
                         .handler = dovrik_slash_cmd_session};

DOVRIK_SLASH(sessions) = {.name = "sessions",
                          .description = "List saved sessions on disk",
                          .help = R"(List saved sessions on disk.

  /sessions             Oldest first
  /sessions desc        Newest first

A session is deleted 7 days after its last change; "!" marks its last day.)",
                          .handler = dovrik_slash_cmd_sessions};

DOVRIK_SLASH(fork) = {.name = "fork",
                      .synopsis = "[name]",
                      .description = "Fork current session",
                      .help = R"(Fork the current session into a new id.

  /fork [name]          Go on in a copy; /sessions shows the name

The parent stays as it was last saved.)",
                      .handler = dovrik_slash_cmd_fork};
