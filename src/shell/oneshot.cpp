/*
 * Answers one prompt and ends. The prompt comes from the options, or else from standard input, and
 * joins the conversation of a fresh shell state. One turn then runs, either with hooks that gather
 * the answer for a line of JSON or with a presenter that draws it as it comes. Both ways pass
 * through run_turn, which makes a failure of a turn without an answer. After the turn the output
 * is flushed and checked, because the exit code has to tell whether the answer got out.
 */
#include "shell/oneshot.h"

#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "api/api_models.h"
#include "base/arena.h"
#include "base/buffer.h"
#include "base/io_interrupt.h"
#include "base/json.h"
#include "config/cli_options.h"
#include "net/http.h"
#include "shell/agent_error.h"
#include "shell/presenter_terminal.h"
#include "shell/repl_callbacks.h"
#include "shell/repl_state.h"
#include "state/context.h"
#include "state/session.h"
#include "term/live_region.h"
#include "term/output.h"
#include "term/screen.h"
#include "term/terminal.h"
#include "tools/tool_registry.h"

namespace {

// --- The prompt ---

// All of standard input, NUL-terminated. 0, else the result of the run.
int read_stdin(dovrik_buffer_t* text) {
  constexpr size_t max = 64 << 20;  // more than any model reads
  char block[65536];
  for (;;) {
    const ssize_t got = read(STDIN_FILENO, block, sizeof block);
    if (got == 0) break;
    // This stands before the test of errno: a signal can make read fail with EINTR, and an
    // interrupt has to end the run, while after another signal the loop just reads again.
    if (dovrik_is_interrupted()) return DOVRIK_ERR_API_INTERRUPTED;
    // The size is tested before the append, so the buffer can pass the limit by one block at the
    // most.
    if (text->size() > max) {
      fputs(
          "dovrik: standard input is longer than 64 MiB, and no model reads that much. Put it into "
          "a file and name that in the prompt.\n",
          stderr);
      return 1;
    }
    if (got > 0) {
      text->append({block, static_cast<size_t>(got)});
    } else if (errno != EINTR) {
      fprintf(stderr, "[oneshot] stdin read failed at %zu bytes: %s.\n", text->size(),
              strerror(errno));
      return 1;
    }
  }
  // The size is taken before the terminator is added, so that strlen can be held against it. Of
  // "say a\0b", with 7 bytes, strlen sees 5, and the input is refused instead of being cut in
  // silence.
  const size_t size = text->size();
  text->append('\0');
  if (text->failed())
    fprintf(stderr,
            "[oneshot] stdin prompt rejected at %zu bytes: out of memory while reading stdin.\n",
            size);
  else if (strlen(text->view().data()) < size)
    fprintf(stderr, "[oneshot] stdin prompt rejected: it is no text.\n");
  else
    return 0;
  return 1;
}

// Who pipes a text beside a prompt means it for the model, and would not notice that it never got
// there. What the caller shares with us is the caller's own: a loop such as `while read` goes on
// with it.
void tell_of_unread_input(const dovrik_cli_options_t& options) {
  // FIONREAD counts the waiting bytes without taking them. An empty pipe gives 0 and needs no
  // hint.
  int waiting = 0;
  struct stat input, file;
  if (dovrik_term_is_tty(STDIN_FILENO) || ioctl(STDIN_FILENO, FIONREAD, &waiting) != 0 ||
      waiting == 0 || fstat(STDIN_FILENO, &input) != 0)
    return;
  // The same device and inode mean the same open input, whatever its name. The list holds the
  // attached files, so that `-f /dev/stdin` is no cause for the hint, and the parent's own
  // standard input. A name that stat can't look up counts as a different file.
  const std::string callers = "/proc/" + std::to_string(getppid()) + "/fd/0";
  std::vector<const char*> others(options.files, options.files + options.file_count);
  others.push_back(callers.c_str());
  for (const char* name : others)
    if (stat(name, &file) == 0 && file.st_dev == input.st_dev && file.st_ino == input.st_ino)
      return;
  fputs("dovrik: standard input is not read beside a prompt; `-f /dev/stdin` attaches it.\n",
        stderr);
}

// --- The turn ---

// Scripts go by the code: where the model did and said nothing, the run has failed.
int run_turn(dovrik_repl_state_t* state, const dovrik_harness_hooks_t* hooks) {
  const dovrik_context_t* context = state->session->context;
  // The question is copied, so that the comparison doesn't rest on memory that the turn may
  // change. A turn that returns 0 but leaves the same question open has brought no answer; null
  // before and after counts as the same, too.
  const std::string asked = dovrik_context_question(context) ?: "";
  const int rc = dovrik_harness_run(state->session, &state->turn_config, hooks);
  return rc == 0 && asked == (dovrik_context_question(context) ?: "") ? DOVRIK_ERR_HTTP_EMPTY : rc;
}

// --- The answer as JSON ---

struct json_answer_t : dovrik_buffer_t {
  bool after_call = false;  // what was said before and after one is not one sentence
};

int dovrik_oneshot_json_append(const char* text, void* user) {
  auto* answer = static_cast<json_answer_t*>(user);
  // Once the buffer has failed, later pieces are skipped here, which also keeps the message below
  // from coming again.
  if (!text || answer->failed()) return 0;
  // The exchange clears the mark with the first piece after a call: "A", a call, "B" and "C"
  // become "A\n\nBC". Several calls in a row give one gap, and a call before the first text gives
  // none.
  if (std::exchange(answer->after_call, false) && answer->size() > 0) answer->append("\n\n");
  answer->append(text);
  if (answer->failed())
    fprintf(stderr,
            "[oneshot] JSON output truncated at %zu bytes (out of memory while accumulating "
            "response).\n",
            answer->size());
  return 0;
}

void print_json(const dovrik_buffer_t& answer, int rc) {
  const dovrik_arena_scope_t arena;
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_begin_object(w);
  dovrik_json_buf_key(w, "content");
  // The answer was gathered without a terminator, so it is copied by its length. Without memory
  // for the copy the content is empty.
  dovrik_json_buf_string(w, dovrik_arena_strndup(arena, answer.view().data(), answer.size()) ?: "");
  dovrik_json_buf_key(w, "rc");
  dovrik_json_buf_int(w, rc);
  // Code 1 is used here for a run that ended before the request; other codes have their text
  // elsewhere. Where that text is null, the key is left out.
  if (const char* error =
          rc == 1 ? "Nothing was sent (standard error says why)" : dovrik_agent_strerror(rc)) {
    dovrik_json_buf_key(w, "error");
    dovrik_json_buf_string(w, error);
  }
  if (answer.failed()) {
    dovrik_json_buf_key(w, "truncated");
    dovrik_json_buf_bool(w, true);
    dovrik_json_buf_key(w, "truncated_bytes");
    dovrik_json_buf_int(w, static_cast<int64_t>(answer.size()));
  }
  dovrik_json_buf_end_object(w);
  const char* line = dovrik_json_buf_finish(w);
  // Whoever parses the output gets an object even when the writer has none to give.
  puts(line ? line : R"({"error":"oneshot_serialize_failed"})");
}

int run_json(dovrik_repl_state_t* state) {
  json_answer_t answer;
  dovrik_harness_hooks_t hooks = {};
  hooks.on_content = dovrik_oneshot_json_append;
  hooks.on_tool_result = [](const dovrik_tool_call_t*, const dovrik_tool_result_t*, void* user) {
    static_cast<json_answer_t*>(user)->after_call = true;
  };
  hooks.on_error = [](int code, const char* message, void*) {
    dovrik_repl_print_error_line(code, message);
  };
  // Takes back what a broken reply had added, before it is asked for again. The gap after a call
  // stays: from "A\n\nB" one byte is dropped, and the new "B" lands in the same place, though
  // after_call is already cleared.
  hooks.on_restart = [](size_t bytes, void* user) {
    static_cast<json_answer_t*>(user)->drop_last(bytes);
  };
  hooks.user = &answer;
  const int rc = run_turn(state, &hooks);
  print_json(answer, rc);
  return rc;
}

// --- The answer as text ---

// The part of the screen that the turn is drawn in; a plain stream of text without a terminal.
// Keys must not echo into it: the region counts on what stands there.
class screen_t {
 public:
  explicit screen_t(dovrik_repl_state_t* state) : lr_(dovrik_lr_alloc()) {
    dovrik_lr_set_active(lr_,
                         dovrik_term_is_tty(STDOUT_FILENO) && dovrik_term_is_tty(STDERR_FILENO));
    dovrik_lr_set_compact(lr_, state->options->verbose == 0);
    dovrik_lr_current = state->turn_config.lr = lr_;
    // Without a terminal on both streams nothing below is set up, and the destructor makes the
    // same test before it undoes the screen and the keys.
    if (!dovrik_lr_is_active(lr_)) return;
    dovrik_screen_init();
    dovrik_repl_watch_pickers();
    dovrik_term_set_poll_hook(dovrik_repl_poll_hook, nullptr);
    dovrik_tools_set_terminal_handover(
        nullptr, [](void* lr) { dovrik_lr_mark_resize(static_cast<dovrik_lr_t*>(lr)); }, lr_);
    // The session's interrupt is given by its address, so the session must outlive this object.
    const dovrik_term_keywatch_t watch = {
        .cancel = &state->session->interrupt, .toggle = nullptr, .user = nullptr, .extra_fd = -1};
    dovrik_term_raw_enter(&watch);
  }
  // The hooks go first, since one of them holds the region. The region is freed last, when the
  // global pointer no longer leads to it.
  ~screen_t() {
    dovrik_term_set_poll_hook(nullptr, nullptr);
    dovrik_tools_set_terminal_handover(nullptr, nullptr, nullptr);
    if (dovrik_lr_is_active(lr_)) {
      dovrik_term_raw_leave();
      dovrik_screen_fini();
    }
    dovrik_lr_current = nullptr;
    dovrik_lr_free(lr_);
  }
  screen_t(const screen_t&) = delete;
  screen_t& operator=(const screen_t&) = delete;

  dovrik_lr_t* region() const { return lr_; }

 private:
  dovrik_lr_t* lr_;
};

int run_text(dovrik_repl_state_t* state) {
  const screen_t screen(state);
  dovrik_presenter_terminal_t presenter;
  dovrik_presenter_terminal_init(&presenter, screen.region());
  state->turn_config.presenter = &presenter;
  const dovrik_harness_hooks_t hooks = dovrik_repl_turn_hooks(&presenter);
  dovrik_presenter_terminal_show_preparing(&presenter);
  const int rc = run_turn(state, &hooks);
  // The summary also lets out text that the presenter still holds. It must come before the reset,
  // which empties the presenter, and both need the region that `screen` frees on return.
  dovrik_presenter_terminal_turn_summary(&presenter, state->session->context);
  dovrik_presenter_terminal_reset(&presenter);
  return rc;
}

}  // namespace

int dovrik_oneshot_refuse(const dovrik_cli_options_t* options, int rc) {
  if (options->output_json && !options->interactive) print_json({}, rc);
  return rc;
}

int dovrik_oneshot_run(dovrik_session_t* session, const dovrik_cli_options_t* options,
                       const char* system_prompt, dovrik_config_t* config,
                       dovrik_http_pool_t* pool) {
  // `prompt` may point into this buffer, so it lives as long as the function.
  dovrik_buffer_t text;
  const char* prompt = options->prompt;
  if (!prompt) {
    if (dovrik_term_is_tty(STDIN_FILENO)) return 0;
    if (const int rc = read_stdin(&text)) return dovrik_oneshot_refuse(options, rc);
    prompt = text.view().data();
    if (!*prompt) fputs("dovrik: standard input is empty, so nothing was asked\n", stderr);
  }
  // An empty option and empty input both end here with 0, before a state is built or a request is
  // made.
  if (!*prompt) return 0;
  dovrik_repl_state_t state;
  dovrik_repl_state_init(&state, session, options, system_prompt, config, pool);
  if (const int rc = dovrik_repl_state_add_prompt(&state, prompt)) return rc;
  dovrik_context_mark_turn_start(session->context);
  dovrik_api_prefetch_models(&state.api);  // for the requests after the first
  int rc = options->output_json ? run_json(&state) : run_text(&state);
  dovrik_repl_name_living_processes();
  // Buffered output may fail only when it is flushed, as on a full disk, so it is flushed here,
  // where the code can still change. A closed pipe gets no message but also gives 1; a code from
  // the turn is kept.
  if (fflush(stdout) != 0 || ferror(stdout)) {
    if (errno != EPIPE)  // `| head` has seen enough
      fprintf(stderr, "dovrik: cannot write the answer: %s\n", strerror(errno));
    rc = rc ? rc : 1;
  }
  if (rc == 0 && options->prompt) tell_of_unread_input(*options);  // a pipe may have filled late
  return rc;
}
