/*
 * Shows a turn on the terminal through callbacks that find their state again by `user`. Text, tool
 * boxes and messages go to the live region, the phase of the turn to the footer, and a spinner
 * fills the waits. When the answer goes to a pipe or file, its text is held until a tool, a
 * message, a mark or the end of the turn lets it out, and a rewind drops it. The calls have an
 * order: init once, then show_preparing and turn_summary around a turn, and reset at the end.
 */
#include "shell/presenter_terminal.h"

#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <climits>
#include <cstdio>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "api/api.h"
#include "base/json.h"
#include "base/runtime.h"
#include "net/http.h"
#include "net/tls.h"
#include "platform/shim.h"
#include "shell/footer.h"
#include "state/context.h"
#include "term/live_region.h"
#include "term/output.h"
#include "term/picker.h"
#include "term/terminal.h"
#include "term/text_layout.h"
#include "tools/error_echo.h"
#include "tools/tool_class.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using presenter_t = dovrik_presenter_terminal_t;

// The line feed belongs to the mark, so that it matches only at the start of a line.
constexpr std::string_view exit_mark = "\n[exit code: ";

presenter_t* self(void* user) {
  return static_cast<presenter_t*>(user);
}

void keep_footer_free(presenter_t* p) {
  dovrik_lr_set_min_rows(p->lr, dovrik_footer_height() + 1);
}

void remove_spinner(presenter_t* p) {
  dovrik_spinner_remove(p->spinner);
  // Null makes the next spin() start a new spinner, where it would otherwise relabel the old one.
  p->spinner = nullptr;
}

void spin(presenter_t* p, const char* label) {
  if (p->spinner)
    dovrik_spinner_set_label(p->spinner, label);
  else if (dovrik_term_is_tty(STDERR_FILENO) &&
           (dovrik_lr_is_interactive(p->lr) || dovrik_lr_is_active(p->lr)))
    p->spinner = dovrik_spinner_alloc(stderr, label);
}

int64_t working_ms() {
  // A difference of two such values leaves out what was added to awaited_ms in between. A tool
  // that begins at 1000 with 0 awaited and ends at 9000 with 6000 awaited has worked 2000 ms.
  return dovrik_platform_monotonic_ms() - dovrik_footer_state()->awaited_ms;
}

void end_upload(presenter_t* p) {
  p->uploading = false;
  // No real percentage is -1, so the next upload shows even its 0%.
  p->upload_percent = -1;
}

// --- Text ---

int show_text(presenter_t* p, const char* text, void (*show)(dovrik_lr_t*, const char*)) {
  // An empty piece must not take the spinner away or change the footer. It also lets release_text
  // run when nothing is held.
  if (!text || !*text) return 0;
  remove_spinner(p);
  // Done for the first piece only, until a tool or a new turn clears the flag. Text that arrives
  // also proves that the service answers, which clears an earlier error from the footer.
  if (!p->responding) {
    p->responding = true;
    dovrik_footer_set_api_status(DOVRIK_FOOTER_API_OK);
    dovrik_footer_set_state(DOVRIK_FOOTER_RESPONDING, nullptr);
    keep_footer_free(p);
  }
  dovrik_lr_handle_resize(p->lr);
  show(p->lr, text);
  return 0;
}

// A program or file that reads the answer must not get the beginning of a reply that broke off and
// was asked for again: it gets each reply when it is whole.
int content_chunk(const char* text, void* user) {
  presenter_t* p = self(user);
  if (text && !dovrik_lr_is_active(p->lr) && !dovrik_term_is_tty(STDOUT_FILENO)) {
    p->held += text;
    return 0;
  }
  return show_text(p, text, dovrik_lr_assistant_chunk);
}

void release_text(presenter_t* p) {
  show_text(p, p->held.c_str(), dovrik_lr_assistant_chunk);
  p->held.clear();
}

int reasoning_chunk(const char* text, void* user) {
  return show_text(self(user), text, dovrik_lr_reasoning_chunk);
}

void info_msg(const char* text, int level, void* user) {
  presenter_t* p = self(user);
  remove_spinner(p);
  // Held text came before this message and has to stand above it.
  release_text(p);
  (level <= 0 ? dovrik_lr_info : level == 1 ? dovrik_lr_warning : dovrik_lr_error)(p->lr, text);
}

// --- Tools ---

bool is_notice(const char* tool) {
  return tool && strcmp(tool, "notify_user") == 0;
}

int box_kind(const char* tool, const char* args) {
  if (!is_notice(tool)) return 0;
  char level[16] = "";
  dovrik_json_peek_str(args, "level", level, sizeof level);
  // An ordinary tool has kind 0. For a notice "info" gives 1 and "error" 3; another level, or the
  // empty string that the buffer starts with, gives 2.
  return strcmp(level, "error") == 0 ? 3 : strcmp(level, "info") == 0 ? 1 : 2;
}

void tool_begin(const char* name, const char*, const char* args, int, void* user) {
  presenter_t* p = self(user);
  remove_spinner(p);
  // The text goes out before the box opens, to keep the order in which the model wrote.
  release_text(p);
  p->responding = false;
  if (!p->lr) return;
  dovrik_lr_handle_resize(p->lr);
  if (!args) args = "";
  char summary[768];
  dovrik_tools_arg_summary(summary, sizeof summary, args);
  dovrik_lr_box_begin(p->lr, name, summary, box_kind(name, args));
  dovrik_footer_set_state(DOVRIK_FOOTER_TOOL, name);
  // Taken last, so that drawing the box isn't counted as the tool's time.
  p->tool_start = working_ms();
}

void tool_line(const char* text, size_t length, int stream, void* user) {
  dovrik_lr_box_line(self(user)->lr, text, length, stream);
}

void tool_input_prompt(int seconds_left, void* user) {
  dovrik_lr_box_input_prompt(self(user)->lr, seconds_left);
}

void tool_diff_line(const char* text, size_t length, int kind, void* user) {
  dovrik_lr_diff_line(self(user)->lr, text, length, kind);
}

std::optional<int> number_at(std::string_view text) {
  int value;
  // Reads the number at the very start and ignores what follows: "1 ; expected: 0,1" gives 1. A
  // leading blank, no digits or a number too large for an int give nothing.
  const auto result = std::from_chars(text.data(), text.data() + text.size(), value);
  if (result.ec != std::errc()) return {};
  return value;
}

// How a command ended, as "2]", or "1 ; expected: 0,1 ; status: accepted]". "" of other tools, and
// of text that only holds such a line.
std::string_view exit_note(const char* tool, std::string_view output) {
  const dovrik_tool_def_t* def = dovrik_tools_find(tool);
  const bool runs_command = def && (def->state == PROCESS || def->place == DOVRIK_PLACE_GIT ||
                                    def->place == DOVRIK_PLACE_SVN);
  // Only the last line can be the note: "hi\n[exit code: 2]" gives "2]". If more lines follow the
  // mark, or just a line feed, it is taken for output.
  const size_t mark = output.rfind('\n');
  return runs_command && mark != output.npos && output.substr(mark).starts_with(exit_mark)
             ? output.substr(mark + exit_mark.size())
             : "";
}

// What the footer of a tool's box says about its output, and about the end of a command.
std::string summarize(bool ok, long elapsed_ms, const char* output, std::string_view end) {
  const std::string time = std::to_string(elapsed_ms) + "ms · ";
  const std::string_view text = output ? output : "";
  // An exit code comes before all else, also for a failed call, as in "12ms · exit:2". Then come
  // the reason of a failure, the count of results and, when nothing better is known, the size.
  if (const auto code = number_at(end)) return time + "exit:" + std::to_string(*code);
  if (!ok) {
    // Errors are written for the model, as an object. One of its members is for people.
    char why[256];
    // "detail" is tried before "error". Text that is no object, or has neither member, is
    // shortened below.
    if (text.starts_with('{'))
      for (const char* member : {"detail", "error"})
        if (dovrik_json_peek_str(output, member, why, sizeof why)) return time + why;
    dovrik_tools_arg_summary(why, sizeof why, output ? output : "error");
    return time + why;
  }
  // The count stands between the last comma and the mark: "(12 files, 3 results)" leaves " 3", and
  // the blank must go because number_at doesn't skip it. Without a comma npos + 1 is 0, and the
  // text itself has to begin with the number.
  if (const size_t end = text.rfind(" results)"); end != std::string_view::npos) {
    std::string_view count = text.substr(0, end);
    count.remove_prefix(count.rfind(',') + 1);
    count.remove_prefix(std::min(count.find_first_not_of(" \t\n"), count.size()));
    if (const auto n = number_at(count); n && *n >= 0)
      return time + std::to_string(*n) + (*n == 1 ? " result" : " results");
  }
  return time + std::to_string(text.size()) + " bytes";
}

// Calls `show` for each line; a final line feed starts no line.
template <class F>
void each_line(std::string_view text, F show) {
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    show(line);
    // The last line may have no line feed to remove, hence the min. "a\n\nb\n" gives "a", "" and
    // "b".
    text.remove_prefix(std::min(line.size() + 1, text.size()));
  }
}

// How much of a text leaves the rest of the turn on the screen. A diff needs more: its first and
// last lines only surround the change.
struct excerpt_t {
  // `max` must be at least head + tail, or the count of hidden lines would wrap below zero.
  size_t max, head, tail;
};
// Nine lines of output are shown whole, since 5, the marker and 3 would take as many rows. Of ten
// lines, 5 and 3 remain around "2 more lines".
constexpr excerpt_t whole_text = {SIZE_MAX, 0, 0}, of_output = {9, 5, 3}, of_diff = {40, 30, 8};

// Calls `show` for all lines, or for those of the excerpt, with a line in place of the others for
// which `is_marker` is true.
template <class F>
void each_shown_line(std::string_view text, excerpt_t excerpt, F show) {
  const auto [max, head, tail] = excerpt;
  size_t count = 0, i = 0;
  // The lines are counted first, because where the tail begins depends on how many there are.
  each_line(text, [&](std::string_view) { count++; });
  each_line(text, [&](std::string_view line) {
    // The test of `max` stands first: for a text shorter than the tail, count - tail would wrap.
    if (count <= max || i < head || i >= count - tail)
      show(line, false);
    else if (i == head)
      show("… (" + std::to_string(count - head - tail) + " more lines)", true);
    i++;
  });
}

// What three rows hold of a line.
std::string start_of(std::string_view line) {
  // A box 84 columns wide gives 3 * 80 = 240 columns. In a very narrow one the product could reach
  // zero or less, so 20 is the least.
  const int widest = std::max(20, 3 * (dovrik_lr_box_width() - 4));
  return dovrik_text_columns(line) > widest ? dovrik_text_fit(stderr, line, true, widest)
                                            : std::string(line);
}

void show_output(dovrik_lr_t* lr, std::string_view text, bool whole) {
  const dovrik_lr_gather_t gather(lr);
  // The box's footer tells the exit code, so the note is cut off here. Without one rfind gives
  // npos, and the text stays whole.
  if (!whole) text = text.substr(0, text.rfind(exit_mark));
  each_shown_line(text, whole ? whole_text : of_output, [&](std::string_view line, bool is_marker) {
    const std::string shown = whole || is_marker ? std::string(line) : start_of(line);
    // The marker goes out as stream 1 and the output as stream 0, which sets them apart.
    dovrik_lr_box_line(lr, shown.data(), shown.size(), is_marker);
  });
}

// The kind of a diff line that comes without a colour.
int diff_kind(std::string_view line) {
  // The file headers are tested before the single signs, which they also begin with.
  if (line.starts_with("+++")) return 4;
  if (line.starts_with("---")) return 5;
  return line.starts_with('+') ? 1 : line.starts_with('-') ? 2 : line.starts_with('@') ? 3 : 0;
}

void show_diff(dovrik_lr_t* lr, std::string_view diff) {
  const dovrik_lr_gather_t gather(lr);
  each_shown_line(diff, of_diff, [&](std::string_view line, bool is_marker) {
    if (is_marker) return dovrik_lr_box_line(lr, line.data(), line.size(), 1);
    if (line.starts_with("\x1b[0m")) line.remove_prefix(4);  // ends the colour of the line before
    // The colour is split off so that it doesn't count as text and can't be cut in half:
    // "\x1b[32m+x" has a colour of 5 bytes before "+x". An escape without an "m" gives npos + 1,
    // thus 0, and the line counts as uncoloured. A line with its own colour is passed on with the
    // kind -1.
    const size_t color = line.starts_with("\x1b[") ? line.find('m') + 1 : 0;
    const std::string shown = std::string(line, 0, color) + start_of(line.substr(color));
    dovrik_lr_diff_line(lr, shown.data(), shown.size(), color ? -1 : diff_kind(line));
  });
}

// The result of a failed command repeats the end of its errors, in tags, for the model.
std::string without_error_block(std::string text) {
  // A size of 0 means that the text has no such block.
  const dovrik_error_echo_t echo = dovrik_error_echo_find(text);
  if (echo.size == 0) return text;
  // Where the output was cut or is binary, the block is all that there is of them.
  const std::string errors(echo.errors);
  // The last line of the errors is looked for ahead of the block. If it stands there, the output
  // already shows them and the block goes; if not, the errors stay without their tags. They were
  // copied above because replace changes the text they may point into.
  const bool repeats = text.find(errors.substr(errors.rfind('\n') + 1)) < echo.begin;
  return text.replace(echo.begin, echo.size, repeats ? "" : "\n" + errors);
}

void tool_end(const char* name, const char*, int ok, int64_t elapsed_ms, const char* output,
              const char* diff, void* user) {
  presenter_t* p = self(user);
  if (!p->lr) return;
  // Our own measure replaces the given time when tool_begin has run, as it leaves out the awaited
  // time. The -1 afterwards keeps a start from being used for a second tool.
  if (p->tool_start >= 0) elapsed_ms = working_ms() - p->tool_start;
  p->tool_start = -1;
  const long elapsed = static_cast<long>(std::max<int64_t>(0, elapsed_ms));
  dovrik_lr_handle_resize(p->lr);
  // `output` and later `end` point into this string, so it has to live until the box is finished.
  // A null output stays null.
  const std::string shown = without_error_block(output ? output : "");
  if (output) output = shown.c_str();
  if (ok && output && !is_notice(name))
    show_output(p->lr, output, dovrik_tools_is_task_tool(name, nullptr, dovrik_runtime_verbose()));
  if (ok && diff) show_diff(p->lr, diff);
  const std::string_view end = exit_note(name, shown);
  const std::string summary = ok && is_notice(name) ? "ok" : summarize(ok, elapsed, output, end);
  // `ok` alone isn't enough, as a command can run well and still end with "2]", which is not done.
  // "0]" is, and so is "1 ; expected: 0,1 ; status: accepted]", where the code was expected.
  const bool done = ok && (end.empty() || end.starts_with("0]") || end.ends_with("accepted]"));
  dovrik_lr_box_finish(p->lr, done, elapsed, summary.c_str());
  keep_footer_free(p);
  // The model's next words may take a while, and without a footer nothing else tells so.
  if (dovrik_footer_height() == 0) spin(p, "Waiting...");
}

// --- Progress ---

void api_upload_progress(size_t sent, size_t total, void* user) {
  presenter_t* p = self(user);
  // Nothing to send means no percentage, and the division below needs a total.
  if (total == 0) return;
  // The end of the upload is where the waiting begins, so the spinner is replaced and not just
  // relabelled.
  if (sent >= total) {
    end_upload(p);
    remove_spinner(p);
    spin(p, "Waiting...");
    dovrik_footer_set_state(DOVRIK_FOOTER_WAITING, nullptr);
    return;
  }
  // Rounded down, and `sent` is below `total` here, so 99 is the highest: 999 of 1000 bytes still
  // show 99%.
  const int percent = static_cast<int>(sent * 100 / total);
  // Many calls fall on the same percentage, and one drawing is enough for them.
  if (p->uploading && percent == p->upload_percent) return;
  p->uploading = true;
  p->upload_percent = percent;
  const std::string label = "Sending... " + std::to_string(percent) + "%";
  spin(p, label.c_str());
  dovrik_footer_set_state(DOVRIK_FOOTER_SENDING, label.c_str());
  keep_footer_free(p);
}

void turn_summary(int tokens_in, int tokens_out, int tokens_reasoning, int, int rounds,
                  int tokens_cached, void* user) {
  dovrik_lr_t* lr = self(user)->lr;
  dovrik_lr_handle_resize(lr);
  dovrik_lr_turn_summary(lr, tokens_in, tokens_out, tokens_reasoning, rounds, tokens_cached);
}

int mark(void* user) {
  // Held text becomes a block before the blocks are counted, so that a rewind to this mark keeps
  // it.
  release_text(self(user));
  return static_cast<int>(dovrik_lr_block_count(self(user)->lr));
}

void rewind(int position, void* user) {
  // Held text is newer than the mark, which released what was there before, so it goes together
  // with the later blocks.
  self(user)->held.clear();
  dovrik_lr_truncate(self(user)->lr, static_cast<size_t>(std::max(0, position)));
}

void flush(void* user) {
  presenter_t* p = self(user);
  keep_footer_free(p);
  dovrik_lr_handle_resize(p->lr);
}

// --- Questions ---

// 1 for the first of the two items. The selected one is taken when the time is up.
int ask(const presenter_t* p, const std::string& title, const char* go_on, const char* stop,
        int selected, int64_t countdown_ms) {
  // The picker needs keys and a screen. Where one of the three streams is no terminal, nobody can
  // answer, and the task stops.
  for (const int fd : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
    if (!dovrik_term_is_tty(fd)) return 0;
  const dovrik_picker_item_t items[] = {{"Continue", go_on, nullptr, 'c', 0},
                                        {"Stop", stop, nullptr, 's', 0}};
  dovrik_picker_spec_t spec = {};
  spec.title = title.c_str();
  spec.hint = "↑↓ · c/s · Enter · Esc=Stop";
  spec.items = items;
  spec.item_count = 2;
  spec.initial = spec.countdown_index = selected;
  // Limited before it is narrowed to int. The limit is INT_MAX rounded down to whole ten seconds,
  // 2147480000 ms.
  spec.countdown_ms = static_cast<int>(std::min<int64_t>(countdown_ms, INT_MAX / 10000 * 10000));
  spec.extra_fd = p->input_fd;
  // Any result but the first item means stop, and so does leaving the picker.
  return dovrik_picker_run(&spec) == 0;
}

int round_limit(int rounds, void* user) {
  // One second for each round so far: after 50 rounds the question waits 50 seconds, and then the
  // work goes on by itself. The product is made in 64 bits, so that it can't overflow.
  return ask(self(user),
             "Round limit reached (" + std::to_string(rounds) + " rounds so far). Continue?",
             "Extend the round limit and keep working", "Abort the current task (MAX_ROUNDS error)",
             0, int64_t{std::max(1, rounds)} * 1000);
}

int doom_loop(const char* tool, int repeats, void* user) {
  // Ten seconds for each repeat, thus 30 for 3 repeats. Unlike at the round limit, silence stops
  // the task, as "Stop" is the selected item.
  return ask(self(user),
             std::string("Same tool repeatedly called (") + (tool ? tool : "(unknown)") + " x " +
                 std::to_string(repeats) + "). Continue?",
             "Reset the repeat counter and keep working",
             "Treat this as a loop and stop the current task", 1,
             int64_t{std::max(1, repeats)} * 10000);
}

}  // namespace

// Overwrites the whole presenter, so one that still has a spinner or held text needs a reset
// first.
void dovrik_presenter_terminal_init(dovrik_presenter_terminal_t* presenter, dovrik_lr_t* lr) {
  *presenter = {};
  presenter->content_chunk = content_chunk;
  presenter->reasoning_chunk = reasoning_chunk;
  presenter->tool_begin = tool_begin;
  presenter->tool_line = tool_line;
  presenter->tool_input_prompt = tool_input_prompt;
  presenter->tool_diff_line = tool_diff_line;
  presenter->tool_end = tool_end;
  presenter->turn_summary = turn_summary;
  presenter->api_upload_progress = api_upload_progress;
  presenter->round_limit = round_limit;
  presenter->doom_loop = doom_loop;
  presenter->info_msg = info_msg;
  presenter->mark = mark;
  presenter->rewind = rewind;
  presenter->flush = flush;
  // The presenter points to itself, so after this it must not be moved, and a copy would still
  // work on the original.
  presenter->user = presenter;
  presenter->lr = lr;
  // For these three -1 means none, because 0 is a possible time, percentage and descriptor.
  presenter->tool_start = -1;
  presenter->upload_percent = -1;
  presenter->input_fd = -1;
}

void dovrik_presenter_terminal_set_input_fd(dovrik_presenter_terminal_t* presenter, int fd) {
  // Has to follow init, which puts the descriptor back to -1.
  if (presenter) presenter->input_fd = fd;
}

void dovrik_presenter_terminal_reset(dovrik_presenter_terminal_t* presenter) {
  // The spinner must go first, since the assignment loses the only pointer to it. Text still held
  // is lost as well, and the callbacks become null.
  remove_spinner(presenter);
  *presenter = {};
}

void dovrik_presenter_terminal_show_preparing(dovrik_presenter_terminal_t* presenter) {
  // What the last turn left behind is cleared before the region begins a new one, so that the
  // first text switches the footer again.
  presenter->responding = false;
  end_upload(presenter);
  remove_spinner(presenter);
  dovrik_lr_turn_begin(presenter->lr);
  spin(presenter, "Preparing...");
  dovrik_footer_set_state(DOVRIK_FOOTER_PREPARING, nullptr);
  keep_footer_free(presenter);
}

void dovrik_presenter_terminal_turn_summary(dovrik_presenter_terminal_t* presenter,
                                            const dovrik_context_t* context) {
  end_upload(presenter);
  remove_spinner(presenter);
  // Held text belongs to the answer, so it is released before the answer is closed and the figures
  // are put below it.
  release_text(presenter);
  dovrik_lr_assistant_end(presenter->lr);
  presenter->responding = false;
  if (context)
    dovrik_lr_turn_summary(
        presenter->lr, dovrik_context_turn_delta_in(context),
        dovrik_context_turn_delta_out(context), dovrik_context_turn_delta_reasoning(context),
        dovrik_context_round_count(context), dovrik_context_turn_delta_cached(context));
}

void dovrik_presenter_terminal_error(dovrik_presenter_terminal_t* presenter, int,
                                     const char* message) {
  end_upload(presenter);
  remove_spinner(presenter);
  // What the model said before the failure is shown above the error, also when it had been held.
  release_text(presenter);
  if (presenter->lr)
    dovrik_lr_error(presenter->lr, message ? message : "");
  else if (message && *message)
    dovrik_out_printf(stderr, "%s\n", message);
}

void dovrik_presenter_terminal_note_api_error(int code) {
  // A code that isn't listed leaves the footer as it was. A listed one stays there until another
  // is noted or the first text of a reply sets the status back to OK.
  switch (code) {
    case DOVRIK_ERR_API_AUTH:
    case DOVRIK_ERR_API_AUTH_EXPIRED:
      return dovrik_footer_set_api_status(DOVRIK_FOOTER_API_AUTH);
    case DOVRIK_ERR_API_RATELIMIT:
    case DOVRIK_ERR_API_QUOTA_EXHAUSTED:
      return dovrik_footer_set_api_status(DOVRIK_FOOTER_API_RATE_LIMIT);
    case DOVRIK_ERR_API_SERVER:
    case DOVRIK_ERR_API_MODEL_UNAVAIL:
      return dovrik_footer_set_api_status(DOVRIK_FOOTER_API_SERVER);
    case DOVRIK_ERR_API_CONNECT:
    case DOVRIK_ERR_API_TIMEOUT:
    case DOVRIK_ERR_TLS_HANDSHAKE:
    case DOVRIK_ERR_TLS_VERIFY:
    case DOVRIK_ERR_TLS_IO:
    case DOVRIK_ERR_HTTP_CONNECT:
    case DOVRIK_ERR_HTTP_DNS:
    case DOVRIK_ERR_HTTP_CONNECT_TIMEOUT:
    case DOVRIK_ERR_HTTP_TRUNCATED:
    case DOVRIK_ERR_HTTP_TIMEOUT:
    case DOVRIK_ERR_HTTP_EMPTY:
    case DOVRIK_ERR_HTTP_WRITE_TIMEOUT:
      return dovrik_footer_set_api_status(DOVRIK_FOOTER_API_NETWORK);
  }
}
