/*
 * Replaces the messages before `end` by a short front: a summary, some earlier requests, snapshots
 * of files, and the prompt if it was among them. One builder makes the texts both for the real
 * replacement and for the estimate of its gain. Most sizes are shares of the room, counted in
 * bytes. The marks that texts begin with let the next compaction recognize its own work and unwrap
 * or skip it instead of nesting it. Sections of the summary are also saved in the task state, to
 * fill gaps in later summaries.
 */
#include "agent/compact/compact_front.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string_view>
#include <vector>

#include "agent/compact/compact_prune.h"
#include "agent/compact/compaction.h"
#include "agent/compact/file_snapshots.h"
#include "api/api.h"
#include "base/split.h"
#include "base/utf8.h"
#include "state/context.h"
#include "state/session.h"
#include "text/excerpt.h"

namespace {

constexpr std::string_view heading = DOVRIK_CONTEXT_SUMMARY_HEADING;
// Taken off again when a kept request is read, so that it carries the mark once however often it
// is compacted.
constexpr std::string_view earlier_mark = "[earlier request]\n";
// What follows this line is written anew each time, so that it does not pile up.
constexpr std::string_view own_part = "[kept by dovrik]";
// The order is fixed: the code below uses these by index, and the results of the essence check
// follow it.
constexpr std::string_view essence[] = {"Objective", "Next Action", "Key Decisions",
                                        "Files Modified"};

// The content of the first section of that name that has any.
std::string_view section(std::string_view text, std::string_view name) {
  // The title matches as a prefix and the rest of its line is skipped, so "### Next Action:"
  // counts too.
  const std::string title = "### " + std::string(name);
  for (size_t at = text.find(title); at != text.npos; at = text.find(title, at + 1)) {
    std::string_view body = text.substr(std::min(text.find('\n', at), text.size()));
    // The body still begins with its newline, so a title that follows at once is found at 0 and
    // the section counts as empty.
    body = body.substr(0, body.find("\n### "));
    body = dovrik_trimmed(body.substr(0, body.find(own_part)), DOVRIK_WHITE_SPACE);
    if (!body.empty()) return body;
  }
  return {};
}

// A summary without its heading and without what was added here.
std::string_view models_part(std::string_view text) {
  // Undoes what summary_message wraps around a body, so that an old summary can be wrapped anew.
  text = dovrik_trimmed(text, DOVRIK_WHITE_SPACE);
  if (text.starts_with(heading)) text.remove_prefix(heading.size());
  return dovrik_trimmed(text.substr(0, text.find(own_part)), DOVRIK_WHITE_SPACE);
}

// Empty for other roles, for no message and for no content, so callers can compare without further
// tests.
std::string_view user_text(const dovrik_context_t* context, size_t index) {
  const dovrik_api_message_t* message = dovrik_context_message(context, index);
  return message && message->role == DOVRIK_API_ROLE_USER ? message->content ?: "" : "";
}

// As many of the last lines as fit.
std::string last_lines(std::string_view text, size_t max) {
  if (text.size() <= max) return std::string(text);
  // With "aa\nbb\ncc" and a maximum of 4 the cut falls on the second newline, which gives "(2
  // more)\ncc". The note comes on top of the maximum.
  const size_t cut = std::min(text.find('\n', text.size() - max), text.size());
  const auto gone = std::count(text.begin(), text.begin() + cut, '\n') + 1;
  return "(" + std::to_string(gone) + " more)" + std::string(text.substr(cut));
}

// A path a line, those marked that others have removed or renamed since.
std::string with_gone_marked(std::string_view files) {
  std::string text;
  while (!files.empty()) {
    const std::string line(dovrik_take_until(&files, '\n'));
    text.append("\n").append(line);
    // Only absolute paths are looked up; relative ones and the "(2 more)" line pass unmarked.
    if (line.starts_with('/') && access(line.c_str(), F_OK) != 0) text += " (gone)";
  }
  return text;
}

// The model's text comes first, then the mark, then all that is added here. With a room of 80000
// bytes the body may take 10000, a filled-in value 2000 and the list of files 6666.
std::string summary_message(const dovrik_compactor_t* c, std::string_view body, bool is_new,
                            bool task_state, size_t room) {
  const dovrik_task_state_t* state = dovrik_context_task_state(c->context);
  std::string text = std::string(heading) + "\n" + dovrik_excerpt(body, room / 8);
  // A copy, so that the tests for missing sections see what the model wrote and not what is
  // appended below.
  const std::string written = text;
  text.append("\n\n").append(own_part);
  text += "\n[The messages below are newer: what is called next here may be done by now.]";
  if (!is_new) text += "\n[Earlier conversation removed to free context.]";
  const auto fill_in = [&](std::string_view name, const char* value, const char* fallback) {
    if (!task_state || !section(written, name).empty()) return;
    text.append("\n### ").append(name).append("\n");
    text += *value ? dovrik_excerpt(value, room / 40) : fallback;
  };
  fill_in(essence[0], state->objective, "See the requests below.");
  fill_in(essence[1], state->next_action, "Go on with the last request.");
  fill_in(essence[2], state->key_decisions, "None recorded.");
  // A recorded list is added even if the model wrote its own; "None." appears only when both are
  // lacking and the task state is wanted.
  if (*state->files_modified || (task_state && section(written, essence[3]).empty()))
    text += "\n### Files Modified" +
            (*state->files_modified ? with_gone_marked(last_lines(state->files_modified, room / 12))
                                    : "\nNone.");
  if (const std::string items = dovrik_session_todo_open(c->session); !items.empty())
    text += "\n### Open Todo Items" + dovrik_excerpt(items, room / 8);
  return text;
}

// The newest requests before `end`, oldest first. A long one may take what the prompt leaves of its
// fifth: after "go on" it is the task.
std::vector<std::string> earlier_requests(const dovrik_compactor_t* c, size_t end, size_t room) {
  const size_t prompt = dovrik_context_message_bytes(c->context, c->prompt);
  // With a room of 80000 the fifth is 16000: a prompt of 500 bytes leaves 15500, one of 20000
  // leaves the minimum of 2000.
  const size_t longest = std::max(room / 5 - std::min(prompt, room / 5), room / 40);
  std::vector<std::string> kept;
  size_t total = 0;
  // Goes backwards from the newest. The condition keeps `total` below `longest`, so the
  // subtraction in the body can't wrap. One long request may pass the twelfth, and is then the
  // last one taken.
  for (size_t i = end; i-- > 0 && total < std::min(room / 12, longest);) {
    const std::string_view text = dovrik_compact_request(user_text(c->context, i));
    // The prompt is left out because front_texts puts it in itself.
    if (i == c->prompt || text.empty()) continue;
    std::string copy = std::string(earlier_mark) + dovrik_excerpt(text, longest - total);
    if (std::find(kept.begin(), kept.end(), copy) != kept.end()) continue;
    total += copy.size();
    kept.push_back(std::move(copy));
  }
  std::reverse(kept.begin(), kept.end());
  return kept;
}

// A section that the summary lacks leaves the older value in place, and an empty summary changes
// nothing.
void remember(std::string_view summary, dovrik_task_state_t* state) {
  if (const std::string_view next = section(summary, essence[1]); !next.empty())
    dovrik_utf8_copy(state->next_action, sizeof state->next_action, next);
  if (const std::string_view decisions = section(summary, essence[2]); !decisions.empty())
    dovrik_utf8_copy(state->key_decisions, sizeof state->key_decisions, decisions);
}

size_t bytes_between(const dovrik_context_t* context, size_t from, size_t to) {
  size_t bytes = 0;
  for (size_t i = from; i < to; i++) bytes += dovrik_context_message_bytes(context, i);
  return bytes;
}

// Snapshots may take a tenth of the room, but must not bring the next compaction near.
size_t snapshot_budget(const dovrik_compactor_t* c, size_t room, size_t taken) {
  const auto threshold = static_cast<size_t>(dovrik_compact_threshold(&c->config->compact));
  // Three quarters of the threshold, taken as a percentage. With a room of 100000 and a threshold
  // of 80 that is 60000: if 55000 are taken, 5000 remain for snapshots, and from 60000 on none.
  const size_t roomy = room * threshold * 3 / 400;
  return std::min(room / 10, roomy - std::min(roomy, taken));
}

// Turns the room from tokens into bytes, the unit of the budgets here.
size_t room_bytes(const dovrik_context_t* context) {
  const dovrik_context_fill_t fill = dovrik_context_fill(context);
  return static_cast<size_t>(static_cast<double>(fill.room) * fill.bytes_per_token);
}

// The messages of the front but for the snapshots. An empty `fresh` keeps the last summary.
std::vector<std::string> front_texts(const dovrik_compactor_t* c, size_t end,
                                     std::string_view fresh, bool task_state) {
  const size_t room = room_bytes(c->context);
  const std::string_view first = user_text(c->context, 0);
  // The first message counts as the last summary only if it has the heading; otherwise the body
  // stays empty.
  const std::string_view last = first.starts_with(heading) ? models_part(first) : "";
  std::vector<std::string> texts = earlier_requests(c, end, room);
  texts.insert(texts.begin(),
               summary_message(c, fresh.empty() ? last : fresh, !fresh.empty(), task_state, room));
  // The prompt must be the last text: the replacement shortens the last one and puts snapshots
  // before it.
  if (c->prompt < end)
    texts.push_back(dovrik_excerpt(
        dovrik_compact_text_of(*dovrik_context_message(c->context, c->prompt)), room / 5));
  return texts;
}

size_t size_of(const std::vector<std::string>& texts) {
  size_t size = 0;
  for (const std::string& text : texts) size += text.size();
  return size;
}

}  // namespace

// What the user asked, as a view into the argument. Messages that start with one of the program's
// own marks give an empty view, as do those that lost an attachment.
std::string_view dovrik_compact_request(std::string_view text) {
  constexpr std::string_view ours[] = {
      heading,          DOVRIK_NUDGE_LENGTH, DOVRIK_NUDGE_TODO,     DOVRIK_SNAPSHOT_MARK,
      "[verify failed", "[review findings]", "[attachments dropped"};
  if (text.find("[attachment removed]") != text.npos ||
      std::any_of(std::begin(ours), std::end(ours),
                  [text](std::string_view start) { return text.starts_with(start); }))
    return {};
  return text.substr(text.starts_with(earlier_mark) ? earlier_mark.size() : 0);
}

int dovrik_compact_replace_old(dovrik_compactor_t* c, size_t end,
                               const dovrik_compact_front_t& front) {
  dovrik_context_t* context = c->context;
  const std::string fresh(models_part(front.summary ?: ""));
  std::vector<std::string> texts = front_texts(c, end, fresh, front.task_state);
  const bool moves_prompt = c->prompt < end;

  std::vector<dovrik_snapshot_t> snapshots;
  if (front.automatic) {
    const size_t room = room_bytes(context), size = size_of(texts);
    const size_t old_size = bytes_between(context, 0, end);
    // A front that isn't smaller than what it replaces is refused before anything has changed.
    if (size >= old_size) return DOVRIK_ERR_CONTEXT_NOTHING;
    const size_t tail = bytes_between(context, end, dovrik_context_message_count(context));
    const int count = c->config->compact.restore_file_count;
    // Snapshots get at most half of what is saved: if 50000 bytes shrink to 10000, no more than
    // 20000.
    snapshots = dovrik_snapshots_take_changes(
        context, c->config, count > 0 ? count : 5,
        std::min(snapshot_budget(c, room, size + tail), (old_size - size) / 2));
  }
  // The excerpt served for the sizes above; the prompt gets its final form here, while its message
  // is still in the conversation.
  if (moves_prompt)
    texts.back() = dovrik_compact_shorten_request(
        dovrik_compact_text_of(*dovrik_context_message(context, c->prompt)),
        room_bytes(context) / 5);
  // Subtracting the bool goes one place back when the prompt is last, so that it stays last.
  for (const dovrik_snapshot_t& snapshot : snapshots)
    texts.insert(texts.end() - moves_prompt, snapshot.message);

  // These messages point into `texts`, which must not change until the front is replaced.
  std::vector<dovrik_api_message_t> messages;
  for (const std::string& text : texts)
    messages.push_back({.role = DOVRIK_API_ROLE_USER, .content = text.c_str()});
  // On failure the compactor and the task state keep their values, as all updates come after this.
  if (const int rc = dovrik_context_replace_front(context, end, messages.data(), messages.size()))
    return rc;
  // Only the first replacement is recorded: later ones count messages of a front that was itself
  // made here.
  if (c->replaced == 0) c->replaced = end, c->summary = fresh;
  // With `end` 10 and four new texts, a prompt at 12 moves to 6, and one that was replaced is now
  // at 3.
  if (c->prompt != c->no_prompt)
    c->prompt = moves_prompt ? texts.size() - 1 : c->prompt - end + texts.size();
  for (const dovrik_snapshot_t& snapshot : snapshots)
    dovrik_snapshot_note_seen(snapshot, context, c->config);
  remember(fresh, dovrik_context_task_state(context));
  return 0;
}

// Counts what a compaction hasn't handled yet: not the prompt, nor a summary, kept request or
// snapshot. Replies and tool results count, as user_text is empty for them.
size_t dovrik_compact_old_bytes(const dovrik_compactor_t* c, size_t end) {
  size_t bytes = 0;
  for (size_t i = 0; i < end; i++) {
    const std::string_view text = user_text(c->context, i);
    if (i != c->prompt && !text.starts_with(heading) && !text.starts_with(earlier_mark) &&
        !text.starts_with(DOVRIK_SNAPSHOT_MARK))
      bytes += dovrik_context_message_bytes(c->context, i);
  }
  return bytes;
}

size_t dovrik_compact_gain(const dovrik_compactor_t* c, size_t end) {
  // The summary isn't written yet, so its length is assumed to be a sixteenth of the room. Having
  // no sections, it also gets all of them filled in.
  const std::string usual(room_bytes(c->context) / 16, '.');
  const size_t before = bytes_between(c->context, 0, end);
  const size_t after = size_of(front_texts(c, end, usual, true));
  // Zero if only the prompt and earlier compactions' texts would be replaced, even if they could
  // shrink further.
  return dovrik_compact_old_bytes(c, end) > 0 ? before - std::min(before, after) : 0;
}

// The heading alone is not enough; some text has to follow it.
bool dovrik_context_summary_is_structured(const char* text) {
  const std::string_view view = text ?: "";
  return view.starts_with(heading) &&
         !dovrik_trimmed(view.substr(heading.size()), DOVRIK_WHITE_SPACE).empty();
}

// The first four results stand for the sections in the order of `essence`; the fifth is 1 only if
// all four have content. A null text gives five zeros.
void dovrik_context_verify_essence(const char* text, int out[5]) {
  out[4] = 1;
  for (size_t i = 0; i < std::size(essence); i++) {
    out[i] = !section(text ?: "", essence[i]).empty();
    out[4] &= out[i];
  }
}
