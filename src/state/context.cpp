/*
 * Keeps one conversation: its messages, system text, token counts, call timings and touched files.
 * Messages come in as deep copies with their sizes, and each change to the list also updates the
 * running size, the transcript mark and, where needed, the checkpoint. The export rebuilds the
 * list so that calls and results pair up. Reported usage flows back to correct the ratio of bytes
 * to tokens, from which the fill of the window is estimated. Most functions take a null context
 * and then do nothing or return a neutral value.
 */
#include "state/context.h"

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <memory>
#include <new>
#include <span>
#include <string_view>
#include <vector>

#include "api/api.h"
#include "base/arena.h"

namespace {

// In tokens; also stands in when a window of 0 is set.
constexpr size_t default_window = 131072;
constexpr int default_bytes_per_token = 4;
constexpr size_t tokens_per_medium = 1500;  // what an image or a document costs, roughly
constexpr size_t files_max = 32;
constexpr size_t calls_max = 32;

// Media are counted apart from text because their price in bytes follows the ratio of bytes to
// tokens, which can change after the message was measured.
struct size_count_t {
  size_t text = 0;
  size_t media = 0;
};

// A message lives in an arena of its own, so that a dropped one gives its memory back once it is
// not held either.
struct stored_t {
  // Owns the memory that `message` points into. Copying a stored_t shares the arena, so it is
  // freed with the last copy.
  std::shared_ptr<dovrik_arena_t> arena;
  dovrik_api_message_t* message;
  size_count_t size;
};

struct tokens_t {
  int64_t in = 0, out = 0, reasoning = 0, cached = 0;
};

size_t length(const char* text) {
  return text ? strlen(text) : 0;
}

}  // namespace

struct dovrik_context_t {
  // `held` is a second list over the same arenas, so holding copies no message texts.
  std::vector<stored_t> messages, held;
  char* system = nullptr;
  size_count_t size;  // of `messages`

  size_t window = default_window;
  int bytes_per_token = default_bytes_per_token;
  // The ratio for the fill of the window; the whole number above is its rounded form for budgets
  // and rough estimates.
  double exact_bytes_per_token = default_bytes_per_token;
  size_t schema_bytes = 0, reply_tokens = 0;
  size_t uncounted = 0;  // tokens of the last prompt that its estimate missed
  size_t held_uncounted = 0;
  // `locked` means the caller has fixed the ratio, and calibrate() then leaves it alone.
  bool locked = false, calibrated = false;

  tokens_t total, turn_start;
  int64_t last_prompt = 0;
  int rounds = 0;
  dovrik_context_upkeep_t upkeep = {};
  char model[128] = "";
  // The next call goes to slot call_count % 32. Only the first min(call_count, 32) slots hold
  // calls.
  dovrik_context_usage_t calls[calls_max];  // a ring
  size_t call_count = 0;                    // ever

  std::vector<dovrik_context_file_t> files;
  dovrik_task_state_t state = {};
  dovrik_context_tools_t tools;
};

namespace {

// --- Copies of messages ---

const dovrik_api_part_t* copy_parts(dovrik_arena_t* arena,
                                    std::span<const dovrik_api_part_t> parts) {
  // A null result means that memory ran out; copy_message relies on this and asks only when there
  // are parts.
  auto* copy = dovrik_arena_array<dovrik_api_part_t>(arena, parts.size());
  for (size_t i = 0; copy && i < parts.size(); i++) {
    const dovrik_api_part_t& part = parts[i];
    copy[i] = {part.kind,
               dovrik_arena_strdup(arena, part.text),
               dovrik_arena_strdup(arena, part.url),
               dovrik_arena_strdup(arena, part.detail),
               dovrik_arena_strdup(arena, part.file_id),
               dovrik_arena_strdup(arena, part.mime_type)};
    if ((part.url && !copy[i].url) || (part.text && !copy[i].text)) return nullptr;
  }
  return copy;
}

const dovrik_api_tool_call_t* copy_calls(dovrik_arena_t* arena,
                                         std::span<const dovrik_api_tool_call_t> calls) {
  auto* copy = dovrik_arena_array<dovrik_api_tool_call_t>(arena, calls.size());
  for (size_t i = 0; copy && i < calls.size(); i++) {
    const dovrik_api_tool_call_t& call = calls[i];
    // Missing ids and names become "" and missing arguments "{}", so later code can compare and
    // measure them without null checks.
    copy[i].id = dovrik_arena_strdup(arena, call.id ? call.id : "");
    copy[i].name = dovrik_arena_strdup(arena, call.name ? call.name : "");
    copy[i].arguments = dovrik_arena_strdup(arena, call.arguments ? call.arguments : "{}");
    if (!copy[i].id || !copy[i].name || !copy[i].arguments) return nullptr;
    // Measured on the copy, so that it also fits the "{}" put in for missing arguments.
    copy[i].arguments_len = strlen(copy[i].arguments);
    copy[i].invalid_json = call.invalid_json;
    copy[i].echo = dovrik_arena_strdup(arena, call.echo);
  }
  return copy;
}

// False when memory runs out.
bool copy_message(dovrik_arena_t* arena, const dovrik_api_message_t& from,
                  dovrik_api_message_t* to) {
  *to = {.role = from.role,
         .content = dovrik_arena_strdup(arena, from.content),
         .note = dovrik_arena_strdup(arena, from.note),
         .echo = dovrik_arena_strdup(arena, from.echo),
         .origin = dovrik_arena_strdup(arena, from.origin),
         .tool_call_id = dovrik_arena_strdup(arena, from.tool_call_id)};
  if (from.part_count > 0) {
    to->parts = copy_parts(arena, {from.parts, from.part_count});
    to->part_count = from.part_count;
    if (!to->parts) return false;
  }
  if (from.tool_call_count > 0) {
    to->tool_calls = copy_calls(arena, {from.tool_calls, from.tool_call_count});
    to->tool_call_count = from.tool_call_count;
    if (!to->tool_calls) return false;
  }
  // A null copy is a failure only where the source had a text: a message made of calls alone may
  // well have no content.
  return (to->content || !from.content) && (to->tool_call_id || !from.tool_call_id);
}

// --- Sizes ---

size_count_t size_of(const dovrik_api_message_t& message) {
  // Notes and echoes take room in a request as well, so they count like content.
  size_count_t size = {length(message.content) + length(message.note) + length(message.echo), 0};
  for (const auto& call : std::span(message.tool_calls, message.tool_call_count))
    size.text += length(call.name) + call.arguments_len + length(call.echo);
  for (const auto& part : std::span(message.parts, message.part_count))
    if (part.kind == DOVRIK_API_PART_TEXT)
      size.text += length(part.text);
    else
      size.media++;
  return size;
}

// Adds one message to the running size. Call it once for each message appended, or through
// count_anew after any other change.
void count_message(dovrik_context_t* context, size_t index) {
  const stored_t& stored = context->messages[index];
  context->size.text += stored.size.text;
  context->size.media += stored.size.media;
}

// Also forgets `uncounted`, since that correction was measured on a list that no longer exists.
void count_anew(dovrik_context_t* context) {
  context->size = {};
  context->uncounted = 0;
  for (size_t i = 0; i < context->messages.size(); i++) count_message(context, i);
}

// With 4 bytes per token a medium weighs 1500 * 4 = 6000 bytes, so 1000 bytes of text and two
// media give 13000.
size_t bytes_of(const dovrik_context_t* context, const size_count_t& size) {
  const double medium = tokens_per_medium * context->exact_bytes_per_token;
  return size.text + size.media * static_cast<size_t>(medium);
}

// Divides by the same ratio that bytes_of multiplies with, so a medium stays at about 1500 tokens
// whatever the ratio. The 13000 bytes above give 3250 tokens: 250 for text, 3000 for media.
size_t tokens_of(const dovrik_context_t* context, size_t bytes) {
  return static_cast<size_t>(static_cast<double>(bytes) / context->exact_bytes_per_token);
}

// --- Adding and dropping ---

// False when memory runs out.
bool keep(const dovrik_api_message_t& message, stored_t* out) {
  // The message and its texts share one arena. It passes to the shared pointer in `out` at the
  // end; before that a failure must free it here, and `out` stays as it was.
  dovrik_arena_t* arena = dovrik_arena_alloc(256);
  auto* copy = arena ? dovrik_arena_array<dovrik_api_message_t>(arena, 1) : nullptr;
  if (!copy || !copy_message(arena, message, copy)) {
    dovrik_arena_free(arena);
    return false;
  }
  *out = {{arena, dovrik_arena_free}, copy, size_of(*copy)};
  return true;
}

// A transcript can only grow by what is new.
void note_change(dovrik_context_t* context, size_t index) {
  // With 5 messages transcribed, a change at index 5 keeps the mark, while one at index 4 sets it
  // to 0 and the transcript starts over. Call this before the list shrinks, or the assertion
  // compares with the wrong length.
  assert(context->upkeep.transcribed <= context->messages.size());
  if (index < context->upkeep.transcribed) context->upkeep.transcribed = 0;
}

// Not a summary, nor what the model has attached for itself.
bool is_users(const dovrik_api_message_t& message) {
  // Messages with parts don't count, whoever wrote them; null content is taken as empty.
  return message.role == DOVRIK_API_ROLE_USER && message.part_count == 0 &&
         !std::string_view(message.content ?: "").starts_with(DOVRIK_CONTEXT_SUMMARY_HEADING);
}

}  // namespace

// Null when memory runs out, as nothing here throws for the object itself.
dovrik_context_t* dovrik_context_new() {
  return new (std::nothrow) dovrik_context_t;
}

void dovrik_context_free(dovrik_context_t* context) {
  if (!context) return;
  // Goes through truncation because the checkpoint is a bare pointer with its own release
  // function, which the destructor would not call.
  dovrik_context_truncate(context, 0);
  free(context->system);
  delete context;
}

// Copies the message, so the caller keeps its own. Without a context or a message this is a
// success that adds nothing.
int dovrik_context_add(dovrik_context_t* context, const dovrik_api_message_t* message) {
  if (!context || !message) return 0;
  stored_t stored;
  if (!keep(*message, &stored)) return DOVRIK_ERR_CONTEXT_NOMEM;
  context->messages.push_back(std::move(stored));
  // Counts just the new message and keeps `uncounted`, which still holds for the messages before
  // it.
  count_message(context, context->messages.size() - 1);
  return 0;
}

// The pointer is good until the message is replaced or dropped, unless a hold still shares it. The
// count is 0 for a null context, so the index check covers that too.
const dovrik_api_message_t* dovrik_context_message(const dovrik_context_t* context, size_t index) {
  return index < dovrik_context_message_count(context) ? context->messages[index].message : nullptr;
}

size_t dovrik_context_message_bytes(const dovrik_context_t* context, size_t index) {
  if (index >= dovrik_context_message_count(context)) return 0;
  return bytes_of(context, context->messages[index].size);
}

// An index beyond the end changes nothing and still returns 0. The new copy is made first, so the
// old message survives when memory runs out.
int dovrik_context_replace(dovrik_context_t* context, size_t index,
                           const dovrik_api_message_t* message) {
  if (index >= dovrik_context_message_count(context)) return 0;
  stored_t stored;
  if (!keep(*message, &stored)) return DOVRIK_ERR_CONTEXT_NOMEM;
  context->messages[index] = std::move(stored);
  note_change(context, index);
  // The old size has to leave the sum as well, so everything is added up again.
  count_anew(context);
  return 0;
}

// Puts `count` messages in place of the first `old_count`: with 10 messages, 7 replaced by 2 leave
// 5.
int dovrik_context_replace_front(dovrik_context_t* context, size_t old_count,
                                 const dovrik_api_message_t* messages, size_t count) {
  if (!context) return 0;
  // All copies are made before anything is touched. A failure leaves the context unchanged, and
  // `messages` may point into the context itself.
  std::vector<stored_t> next(count);
  for (size_t i = 0; i < count; i++)
    if (!keep(messages[i], &next[i])) return DOVRIK_ERR_CONTEXT_NOMEM;
  dovrik_context_drop_checkpoint(context);
  note_change(context, 0);
  const std::span<const stored_t> old = context->messages;
  // The limit keeps subspan within the list when old_count is too large. The tail is shared, not
  // copied again.
  for (const stored_t& stored : old.subspan(std::min(old_count, old.size())))
    next.push_back(stored);
  context->messages = std::move(next);
  count_anew(context);
  return 0;
}

int dovrik_context_add_user(dovrik_context_t* context, const char* text) {
  const dovrik_api_message_t message = {.role = DOVRIK_API_ROLE_USER, .content = text ? text : ""};
  return dovrik_context_add(context, &message);
}

int dovrik_context_set_system(dovrik_context_t* context, const char* text) {
  if (!context) return 0;
  // Copied before the old text is freed: a failure keeps the old one, and `text` may even be the
  // present system text. Null or "" removes it.
  char* copy = text && *text ? strdup(text) : nullptr;
  if (text && *text && !copy) return DOVRIK_ERR_CONTEXT_NOMEM;
  free(context->system);
  context->system = copy;
  return 0;
}

const char* dovrik_context_system(const dovrik_context_t* context) {
  return context ? context->system : nullptr;
}

// Stored ids are never null, thanks to copy_calls; `id` must not be null either.
bool dovrik_context_has_call(const dovrik_context_t* context, const char* id) {
  if (!context) return false;
  for (const stored_t& stored : context->messages)
    for (const auto& call : std::span(stored.message->tool_calls, stored.message->tool_call_count))
      if (strcmp(call.id, id) == 0) return true;
  return false;
}

// Looks at the last message alone and at its role alone, so a summary in the user's role is
// returned too.
const char* dovrik_context_question(const dovrik_context_t* context) {
  if (!context || context->messages.empty()) return nullptr;
  const dovrik_api_message_t* last = context->messages.back().message;
  return last->role == DOVRIK_API_ROLE_USER ? last->content : nullptr;
}

bool dovrik_context_has_note(const dovrik_context_t* context, const char* first_lines) {
  if (!context) return false;
  const std::string_view lines = first_lines ?: "";
  return std::any_of(context->messages.begin(), context->messages.end(), [lines](auto& stored) {
    const std::string_view note = stored.message->note ?: "";
    // Matches whole lines: "ab" fits the notes "ab" and "ab\ncd" but not "abc". An empty text asks
    // for any note that is not empty.
    return note.starts_with(lines) &&
           (lines.empty() ? !note.empty()
                          : note.size() == lines.size() || note[lines.size()] == '\n');
  });
}

dovrik_context_tools_t* dovrik_context_tools(dovrik_context_t* context) {
  return context ? &context->tools : nullptr;
}

// Keeps the first `index` messages; an index at or beyond the end does nothing.
void dovrik_context_truncate(dovrik_context_t* context, size_t index) {
  if (index >= dovrik_context_message_count(context)) return;
  note_change(context, index);
  assert(!context->upkeep.checkpoint || context->upkeep.checkpoint_end <= context->messages.size());
  // A cut right at the checkpoint's end drops it too: with checkpoint_end 6, index 6 drops it and
  // index 7 doesn't.
  if (index <= context->upkeep.checkpoint_end) dovrik_context_drop_checkpoint(context);
  context->messages.resize(index);
  count_anew(context);
}

void dovrik_context_drop_last_user(dovrik_context_t* context) {
  if (context && !context->messages.empty() && is_users(*context->messages.back().message))
    dovrik_context_truncate(context, context->messages.size() - 1);
}

// Searches backwards for the newest message that is the user's own and drops it with all that
// follows. Without one the list stays as it is.
void dovrik_context_undo(dovrik_context_t* context) {
  if (!context) return;
  // The test comes before the decrement, so the unsigned index ends the loop at 0 instead of
  // wrapping round.
  for (size_t i = context->messages.size(); i-- > 0;)
    if (is_users(*context->messages[i].message)) return dovrik_context_truncate(context, i);
}

// Starts the conversation over but keeps what describes the setup: system text, window, ratio,
// overhead and model.
void dovrik_context_clear(dovrik_context_t* context) {
  if (!context) return;
  dovrik_context_truncate(context, 0);
  // Both go together, or the next difference for a turn would be negative.
  context->total = context->turn_start = {};
  context->last_prompt = 0;
  context->rounds = 0;
  context->upkeep.compactions = 0;
  context->upkeep.failed_summaries = 0;
  // Enough to empty the ring, since its slots are read only up to this count.
  context->call_count = 0;
  context->files.clear();
  context->state = {};
}

// Remembers the present list until dovrik_context_let_go. A second hold replaces the first.
void dovrik_context_hold(dovrik_context_t* context) {
  if (!context) return;
  context->held = context->messages;
  context->held_uncounted = context->uncounted;
}

// With `put_back` the list returns to its state at the hold, so a hold must have come before:
// otherwise an empty list is put back. Token totals are not rolled back.
void dovrik_context_let_go(dovrik_context_t* context, bool put_back) {
  if (!context) return;
  if (put_back) {
    dovrik_context_drop_checkpoint(context);
    note_change(context, 0);
    context->messages.swap(context->held);
    count_anew(context);
    // Must follow count_anew, which sets it to 0.
    context->uncounted = context->held_uncounted;
  }
  context->held.clear();
}

// --- Export ---

namespace {

// Writes messages in an order that servers take: after a message with calls exactly one result for
// each of them, and results nowhere else.
class exporter_t {
 public:
  // `out` has room for every message that is added and for a result to each of its calls.
  exporter_t(dovrik_arena_t* arena, std::span<dovrik_api_message_t> out)
      : arena_(arena), out_(out) {}

  // Example: after calls a and b, a result for b and then a user's message, the output is the
  // calls, the result for b, "[no result]" for a, and the user's message.
  void add(const dovrik_api_message_t& message) {
    if (message.role == DOVRIK_API_ROLE_TOOL) {
      const auto call = std::find_if(open_.begin(), open_.end(), [&](const char* id) {
        return strcmp(id, message.tool_call_id ? message.tool_call_id : "") == 0;
      });
      // A result that no open call waits for is left out. That includes a second one for the same
      // id, as the first has closed the call.
      if (call == open_.end()) return;
      open_.erase(call);
      return put(message);
    }
    close_calls();
    put(message);
    // Points into the source message, so the context must not change before finish().
    for (size_t i = 0; i < message.tool_call_count; i++) open_.push_back(message.tool_calls[i].id);
  }

  // Ends the sequence; 0 when memory ran out.
  size_t finish() {
    close_calls();
    return complete_ ? count_ : 0;
  }

 private:
  void close_calls() {
    for (const char* id : open_)
      put({.role = DOVRIK_API_ROLE_TOOL, .content = "[no result]", .tool_call_id = id});
    open_.clear();
  }

  // After one failed copy the condition stops further copying, and finish() reports 0 instead of a
  // sequence with gaps.
  void put(const dovrik_api_message_t& message) {
    assert(count_ < out_.size());
    complete_ = complete_ && copy_message(arena_, message, &out_[count_++]);
  }

  dovrik_arena_t* arena_;
  std::span<dovrik_api_message_t> out_;
  size_t count_ = 0;
  bool complete_ = true;
  std::vector<const char*> open_;  // ids of calls without a result
};

}  // namespace

dovrik_api_message_t* dovrik_context_export_messages(const dovrik_context_t* context,
                                                     dovrik_arena_t* arena, size_t* count) {
  *count = 0;
  if (!context) return nullptr;
  size_t room = context->system ? 1 : 0;
  // An upper bound: one place for the message and one for a placeholder to each call. Results that
  // are left out only leave places unused.
  for (const stored_t& stored : context->messages) room += 1 + stored.message->tool_call_count;
  auto* out = dovrik_arena_array<dovrik_api_message_t>(arena, room);
  if (!out) return nullptr;

  exporter_t exporter(arena, {out, room});
  if (context->system) exporter.add({.role = DOVRIK_API_ROLE_SYSTEM, .content = context->system});
  for (const stored_t& stored : context->messages) exporter.add(*stored.message);
  *count = exporter.finish();
  // Null stands for an empty context as well as for lack of memory.
  return *count > 0 ? out : nullptr;
}

// --- Sizes and the window ---

size_t dovrik_context_message_count(const dovrik_context_t* context) {
  return context ? context->messages.size() : 0;
}

size_t dovrik_context_byte_size(const dovrik_context_t* context) {
  // `size` covers the messages only, so the system text is added here.
  return context ? length(context->system) + bytes_of(context, context->size) : 0;
}

// The whole window, with nothing taken off for schemas or the reply: 131072 tokens at 4 bytes are
// 524288.
size_t dovrik_context_byte_budget(const dovrik_context_t* context) {
  return context ? context->window * static_cast<size_t>(context->bytes_per_token) : 0;
}

void dovrik_context_set_window(dovrik_context_t* context, size_t tokens) {
  if (context) context->window = tokens > 0 ? tokens : default_window;
}

size_t dovrik_context_window(const dovrik_context_t* context) {
  return context ? context->window : default_window;
}

// A positive value fixes the ratio against calibration. Zero or less lifts that and returns to 4
// until the next usable measurement.
void dovrik_context_set_bytes_per_token(dovrik_context_t* context, int bytes) {
  if (!context) return;
  context->locked = bytes > 0;
  context->bytes_per_token = bytes > 0 ? bytes : default_bytes_per_token;
  context->exact_bytes_per_token = context->bytes_per_token;
  context->calibrated = false;
}

int dovrik_context_bytes_per_token(const dovrik_context_t* context) {
  return context ? context->bytes_per_token : default_bytes_per_token;
}

bool dovrik_context_calibrated(const dovrik_context_t* context) {
  return context && context->calibrated;
}

// A rough value from the rounded ratio; dovrik_context_fill uses the exact one and adds what the
// last estimate missed.
size_t dovrik_context_token_estimate(const dovrik_context_t* context) {
  return dovrik_context_byte_size(context) /
         static_cast<size_t>(dovrik_context_bytes_per_token(context));
}

void dovrik_context_set_overhead(dovrik_context_t* context, size_t schema_bytes,
                                 size_t reply_tokens) {
  if (!context) return;
  context->schema_bytes = schema_bytes;
  context->reply_tokens = reply_tokens;
}

dovrik_context_fill_t dovrik_context_fill(const dovrik_context_t* context) {
  if (!context) return {0, default_window, 0, 0, default_bytes_per_token};
  // What each request needs whatever the messages: system text, schemas and the tokens reserved
  // for the reply.
  const size_t fixed =
      tokens_of(context, length(context->system) + context->schema_bytes) + context->reply_tokens;
  // The minimum keeps the unsigned difference from wrapping when the fixed part exceeds the
  // window.
  const size_t room = context->window - std::min(context->window, fixed);
  const size_t used = tokens_of(context, bytes_of(context, context->size)) + context->uncounted;
  // A window of 131072 with 11072 fixed has room for 120000; 60000 used make 50 percent. No room
  // counts as full, and the cap keeps the value within an int.
  const size_t percent = room > 0 ? std::min<size_t>(used * 100 / room, 1'000'000) : 100;
  return {used, room, fixed, static_cast<int>(percent), context->exact_bytes_per_token};
}

// --- Usage ---

namespace {

constexpr int64_t measurable_tokens = 1000;  // short prompts are mostly the server's own markup

// Some servers count more than the request: their own searches, or all rounds so far. A token has a
// byte at least, and a request that was answered has had room. To believe otherwise would be final,
// since without room no request follows that could correct it. Others count less: what is left of
// the request once they have dropped the beginning.
bool is_credible(const dovrik_context_t* context, const dovrik_context_usage_t& usage) {
  // Too little to judge by. calibrate() skips the same cases, so such a report can't move the
  // ratio.
  if (usage.request_bytes == 0 || usage.tokens_in < measurable_tokens) return true;
  const double tokens_per_byte =
      static_cast<double>(usage.tokens_in) / static_cast<double>(usage.request_bytes);
  // Prices the fixed part at the reported rate: 100000 tokens for 400000 bytes are 0.25 per byte,
  // so 40000 fixed bytes would take 10000 tokens.
  const auto fixed = static_cast<size_t>(
      static_cast<double>(length(context->system) + context->schema_bytes) * tokens_per_byte);
  return tokens_per_byte <= 1 && tokens_per_byte >= 1.0 / DOVRIK_CONTEXT_MOST_BYTES &&
         fixed + context->reply_tokens + DOVRIK_CONTEXT_LEAST_ROOM < context->window;
}

void calibrate(dovrik_context_t* context, const dovrik_context_usage_t& usage) {
  if (context->locked || usage.request_bytes == 0 || usage.tokens_in < measurable_tokens) return;
  const double ratio =
      static_cast<double>(usage.request_bytes) / static_cast<double>(usage.tokens_in);
  // A ratio of 3.6 is kept exactly and rounded to 4; one of 1.3 is kept too, but its whole number
  // becomes 2, the least allowed there.
  context->exact_bytes_per_token = std::clamp(ratio, 1.0, 8.0);
  context->bytes_per_token = static_cast<int>(std::lround(std::clamp(ratio, 2.0, 8.0)));
  context->calibrated = true;
}

}  // namespace

// Adds to the totals only. Rounds, last prompt, call statistics and the ratio stay untouched.
void dovrik_context_add_tokens(dovrik_context_t* context, const dovrik_context_usage_t* usage) {
  if (!context || !usage) return;
  context->total.in += usage->tokens_in;
  context->total.out += usage->tokens_out;
  context->total.reasoning += usage->tokens_reasoning;
  context->total.cached += usage->tokens_cached;
}

// Compares the report with the context as it stands now, so call it before the reply is added, or
// the estimate covers more than the prompt did.
void dovrik_context_add_usage(dovrik_context_t* context, const dovrik_context_usage_t* usage) {
  if (!context || !usage) return;
  // The 33rd call overwrites slot 0. Calls without a usage report are kept as well, for their
  // timings.
  context->calls[context->call_count++ % calls_max] = *usage;
  if (!usage->reported) return;
  dovrik_context_add_tokens(context, usage);
  context->last_prompt = usage->tokens_in;
  context->rounds++;
  // A doubtful report still counts towards totals and rounds, but must not shift the estimates.
  if (!is_credible(context, *usage)) return;
  // Comes before the estimate below, which is to use the new ratio.
  calibrate(context, *usage);
  const auto counted = static_cast<size_t>(std::max<int64_t>(usage->tokens_in, 0));
  const size_t estimate =
      tokens_of(context, dovrik_context_byte_size(context) + context->schema_bytes);
  // 5000 counted against 4200 estimated leave 800; if the estimate is higher, the result is 0
  // rather than a wrapped difference.
  context->uncounted = counted - std::min(counted, estimate);
}

int64_t dovrik_context_total_tokens_in(const dovrik_context_t* context) {
  return context ? context->total.in : 0;
}

int64_t dovrik_context_total_tokens_out(const dovrik_context_t* context) {
  return context ? context->total.out : 0;
}

int64_t dovrik_context_total_tokens_reasoning(const dovrik_context_t* context) {
  return context ? context->total.reasoning : 0;
}

int64_t dovrik_context_total_tokens_cached(const dovrik_context_t* context) {
  return context ? context->total.cached : 0;
}

int64_t dovrik_context_last_prompt_tokens(const dovrik_context_t* context) {
  return context ? context->last_prompt : 0;
}

int dovrik_context_round_count(const dovrik_context_t* context) {
  return context ? context->rounds : 0;
}

void dovrik_context_set_model(dovrik_context_t* context, const char* model) {
  // Longer names are cut to 127 bytes; null keeps the present one.
  if (context && model) snprintf(context->model, sizeof context->model, "%s", model);
}

const char* dovrik_context_model(const dovrik_context_t* context) {
  return context ? context->model : "";
}

// A snapshot that turn_delta subtracts from the running totals.
void dovrik_context_mark_turn_start(dovrik_context_t* context) {
  if (context) context->turn_start = context->total;
}

namespace {

int turn_delta(const dovrik_context_t* context, int64_t tokens_t::*which) {
  return context ? static_cast<int>(context->total.*which - context->turn_start.*which) : 0;
}

}  // namespace

int dovrik_context_turn_delta_in(const dovrik_context_t* context) {
  return turn_delta(context, &tokens_t::in);
}

int dovrik_context_turn_delta_out(const dovrik_context_t* context) {
  return turn_delta(context, &tokens_t::out);
}

int dovrik_context_turn_delta_reasoning(const dovrik_context_t* context) {
  return turn_delta(context, &tokens_t::reasoning);
}

int dovrik_context_turn_delta_cached(const dovrik_context_t* context) {
  return turn_delta(context, &tokens_t::cached);
}

namespace {

// Percentiles by nearest rank; all 0 without samples.
void percentiles(std::vector<double>& samples, double out[4]) {
  // Sorts the caller's samples in place. The rank is rounded up: of 10 samples, 95 percent gives
  // (950 + 99) / 100 = 10, the last one, and 50 percent gives the fifth. A single sample serves
  // for all four.
  std::sort(samples.begin(), samples.end());
  constexpr size_t percents[] = {50, 90, 95, 99};
  for (size_t i = 0; i < std::size(percents); i++)
    out[i] = samples.empty() ? 0 : samples[(percents[i] * samples.size() + 99) / 100 - 1];
}

}  // namespace

// Covers the last 32 calls at most. Each list has its own number of samples, since not every call
// has every timing.
int dovrik_context_compaction_stats(const dovrik_context_t* context,
                                    dovrik_context_call_stats_t* out) {
  if (!context || !out) return -EINVAL;
  *out = {};
  std::vector<double> first, total, between, speed;
  for (const auto& call : std::span(context->calls, std::min(context->call_count, calls_max))) {
    out->calls++;
    out->errors += call.failed;
    out->streamed += call.streamed;
    total.push_back(static_cast<double>(call.total_ms));
    if (call.first_token_ms >= 0) first.push_back(static_cast<double>(call.first_token_ms));
    // Tokens of a blocking call all come at its end: its whole time made them.
    const auto writing =
        static_cast<double>(call.total_ms - std::max<int64_t>(call.first_token_ms, 0));
    // One token has no gap to a next one, and a time of 0 can't be divided by.
    if (call.tokens_out < 2 || writing <= 0) continue;
    if (call.first_token_ms >= 0)
      between.push_back(writing / static_cast<double>(call.tokens_out - 1));
    // With the first token at 200 ms, the end at 1200 ms and 11 tokens, writing took 1000 ms: 100
    // ms between tokens and 11 tokens per second.
    speed.push_back(static_cast<double>(call.tokens_out) * 1000 / writing);
  }
  percentiles(first, out->first_token_ms);
  percentiles(total, out->total_ms);
  percentiles(between, out->inter_token_ms);
  percentiles(speed, out->tokens_per_second);
  return 0;
}

// --- Upkeep ---

dovrik_context_upkeep_t* dovrik_context_upkeep(dovrik_context_t* context) {
  // Hands out the context's own record. Whoever changes it must keep `transcribed` within the
  // message count, and set free_checkpoint along with a checkpoint.
  return context ? &context->upkeep : nullptr;
}

void dovrik_context_drop_checkpoint(dovrik_context_t* context) {
  if (!context || !context->upkeep.checkpoint) return;
  context->upkeep.free_checkpoint(context->upkeep.checkpoint);
  // Makes a second call harmless.
  context->upkeep.checkpoint = nullptr;
}

unsigned dovrik_context_compaction_count(const dovrik_context_t* context) {
  return context ? context->upkeep.compactions : 0;
}

void dovrik_context_reset_compact_fails(dovrik_context_t* context) {
  if (context) context->upkeep.failed_summaries = 0;
}

// --- Files ---

namespace {

// Finds or adds the entry. The pointer goes into a vector and is good only until the next entry is
// added or removed.
dovrik_context_file_t* file_entry(dovrik_context_t* context, const char* path) {
  auto& files = context->files;
  const auto known = std::find_if(files.begin(), files.end(), [path](const auto& file) {
    return strcmp(file.path, path) == 0;
  });
  if (known != files.end()) return &*known;
  if (files.size() >= files_max)
    files.erase(std::min_element(files.begin(), files.end(), [](const auto& a, const auto& b) {
      // When 32 files are known, the least touched one makes way; among equals it is the one added
      // first.
      return a.touches < b.touches;
    }));
  dovrik_context_file_t& added = files.emplace_back();
  // Relies on the length check in dovrik_context_note_file; the extra byte is the terminating
  // null.
  memcpy(added.path, path, strlen(path) + 1);
  return &added;
}

}  // namespace

void dovrik_context_note_file(dovrik_context_t* context, const char* path,
                              dovrik_context_touch_t how) {
  // A path that doesn't fit with its null is ignored, since a shortened one would name another
  // file.
  if (!context || !path || !*path || strlen(path) >= sizeof dovrik_context_file_t::path) return;
  dovrik_context_file_t* file = file_entry(context, path);
  // The flags add up, so a file that was read and later modified carries both.
  file->modified |= how == DOVRIK_NOTED_MODIFIED;
  file->read |= how == DOVRIK_NOTED_READ;
  file->listed |= how == DOVRIK_NOTED_LISTED;
  file->touches++;
  // Line numbers noted before a change may no longer fit the file.
  if (how == DOVRIK_NOTED_MODIFIED) file->first_line = file->line_count = 0;
}

// Works only for files already noted. For a modified file call it after dovrik_context_note_file,
// which resets the lines.
void dovrik_context_note_lines(dovrik_context_t* context, const char* path, int first, int count) {
  if (!context) return;
  for (dovrik_context_file_t& file : context->files)
    if (strcmp(file.path, path) == 0) file.first_line = first, file.line_count = count;
}

// The array belongs to the context and may move or shrink with the next noted file.
const dovrik_context_file_t* dovrik_context_files(const dovrik_context_t* context, size_t* count) {
  *count = context ? context->files.size() : 0;
  return *count > 0 ? context->files.data() : nullptr;
}

void dovrik_context_clear_files(dovrik_context_t* context) {
  if (context) context->files.clear();
}

// The address stays the same for the context's life, but dovrik_context_clear resets what it
// points to.
dovrik_task_state_t* dovrik_context_task_state(dovrik_context_t* context) {
  return context ? &context->state : nullptr;
}
