/*
 * Shortens messages of a conversation where they stand, to free room without asking a model. Each
 * pass reads the context, collects shorter versions in a changes_t and applies them together at
 * the end, so the indexes and texts that it works with hold still until then. What the model has
 * not answered yet begins at unanswered_start: the tail search and the zones leave that part
 * whole, while the storing of results and the squeeze work on nothing else. Text that goes is,
 * where possible, put in the result store first, and an id stays in its place.
 */
#include "agent/compact/compact_prune.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "agent/harness.h"
#include "api/api.h"
#include "base/arena.h"
#include "base/utf8.h"
#include "state/context.h"
#include "text/excerpt.h"
#include "tools/tool_results.h"

namespace {

// A result of 501 bytes or more is cut to about 200 and a short note. That is well under the
// limit, so a later pass leaves a pruned result alone.
constexpr size_t pruned_above = 500, pruned_keeps = 200;
constexpr size_t zoned_above = 400;

// Looks back for the newest assistant message. With user, assistant with calls, result, result it
// gives 1; with user, assistant without calls, user it gives 2; when an assistant message without
// calls is the last, it gives the count, which means that nothing is open.
size_t unanswered_start(const dovrik_context_t* context) {
  const size_t count = dovrik_context_message_count(context);
  for (size_t i = count; i-- > 0;) {
    const dovrik_api_message_t* message = dovrik_context_message(context, i);
    if (message->role != DOVRIK_API_ROLE_ASSISTANT) continue;
    // Starting at the calls keeps them together with their results. Calls further back have been
    // answered, so the search ends at the first assistant message either way.
    if (message->tool_call_count > 0) return i;
    break;
  }
  const dovrik_api_message_t* last = dovrik_context_message(context, count - 1);
  return last && last->role == DOVRIK_API_ROLE_USER ? count - 1 : count;
}

// Shorter versions of messages, collected before any of them is applied.
class changes_t {
 public:
  explicit changes_t(dovrik_context_t* context) : context_(context) {}

  // A text that is not shorter is refused, so callers may offer one without checking. The message
  // must have content, since its length is taken here.
  void set_content(size_t index, const std::string& text) {
    const size_t old_size = strlen(dovrik_context_message(context_, index)->content);
    const char* copy = dovrik_arena_strdup(arena_, text.c_str());
    if (!copy || text.size() >= old_size) return;
    edit(index)->content = copy;
    gain_ += old_size - text.size();
  }

  // Servers that insist on it are told of the calls in words from then on.
  void drop_reasoning(size_t index) {
    const dovrik_api_message_t* message = dovrik_context_message(context_, index);
    if (!message->echo) return;
    gain_ += strlen(message->echo);
    edit(index)->echo = nullptr;
  }

  // What stays is plain text.
  void drop_attachments(size_t index, const std::string& why = "") {
    const dovrik_api_message_t* message = dovrik_context_message(context_, index);
    // A message with nothing but text parts keeps them as they are; one attachment is enough to
    // turn the whole message into a single text.
    if (std::any_of(message->parts, message->parts + message->part_count,
                    [](const auto& part) { return part.kind != DOVRIK_API_PART_TEXT; }))
      set_text(index, dovrik_compact_text_of(*message) + (why.empty() ? "" : "\n[" + why + "]"));
  }

  // In the place of all parts.
  void set_text(size_t index, const std::string& text) {
    const size_t bytes = dovrik_context_message_bytes(context_, index);
    const char* copy = dovrik_arena_strdup(arena_, text.c_str());
    if (!copy) return;
    *edit(index) = {.role = dovrik_context_message(context_, index)->role, .content = copy};
    // The notes can make the text longer than what it replaces; the gain is then 0 instead of
    // wrapping round.
    gain_ += bytes - std::min(bytes, text.size());
  }

  // Arguments must stay JSON, so long ones go altogether.
  void drop_arguments(size_t index, size_t max) {
    const dovrik_api_message_t* message = dovrik_context_message(context_, index);
    // The pending message still points at the context's own array of calls, so the changes go into
    // a copy. When there is no memory for it, the loop does not run and the arguments stay.
    auto* calls = dovrik_arena_array<dovrik_api_tool_call_t>(arena_, message->tool_call_count);
    for (size_t i = 0; calls && i < message->tool_call_count; i++) {
      calls[i] = message->tool_calls[i];
      if (calls[i].arguments_len <= max) continue;
      calls[i].arguments =
          dovrik_arena_sprintf(arena_, R"({"bytes_left_out":%zu})", calls[i].arguments_len);
      edit(index)->tool_calls = calls;
      gain_ += calls[i].arguments_len - strlen(calls[i].arguments ?: "");
    }
  }

  // The estimate decides whether anything happens, but the return value is measured on the context
  // before and after. With a `least` of 0 whatever was collected is applied.
  size_t apply(size_t least) {
    if (gain_ < least) return 0;
    const size_t before = dovrik_context_byte_size(context_);
    for (const change_t& change : changes_)
      dovrik_context_replace(context_, change.index, &change.message);
    return before - std::min(before, dovrik_context_byte_size(context_));
  }

 private:
  struct change_t {
    size_t index;
    dovrik_api_message_t message;
  };

  // The changes of one message come in a row.
  dovrik_api_message_t* edit(size_t index) {
    // The first edit copies the message and later ones add to that copy, so one message can lose
    // its reasoning and its arguments in one change. The pointer holds only until another message
    // is edited, as the vector may move.
    if (changes_.empty() || changes_.back().index != index)
      changes_.push_back({index, *dovrik_context_message(context_, index)});
    return &changes_.back().message;
  }

  dovrik_context_t* context_;
  dovrik_arena_scope_t arena_;
  std::vector<change_t> changes_;
  size_t gain_ = 0;
};

// The view points into the message itself, so the passes use it before they apply their changes,
// not after.
std::string_view content_at(const dovrik_context_t* context, size_t index) {
  return dovrik_context_message(context, index)->content ?: "";
}

int role_at(const dovrik_context_t* context, size_t index) {
  return dovrik_context_message(context, index)->role;
}

// What stands for a result in about `size` bytes.
std::string stored_form(std::string_view content, size_t size, size_t page) {
  const std::string advice =
      "\n[too large for the context window: page it with read_tool_result, max_bytes " +
      std::to_string(page) + "]";
  // This result is in the store already: its first line has the id, and the rest can go.
  if (content.starts_with("[dovrik-tool-result: id="))
    return std::string(content.substr(0, content.find('\n'))) + advice;
  const dovrik_arena_scope_t arena;
  const char* marked = dovrik_tools_store_result(content, std::min<size_t>(size / 3, 1000), arena);
  return marked ? marked + advice : dovrik_excerpt(content, size);
}

bool is_prunable(const dovrik_context_t* context, size_t index) {
  return role_at(context, index) == DOVRIK_API_ROLE_TOOL &&
         content_at(context, index).size() > pruned_above;
}

// " id=…" under which the whole text can be read again; "" when it can't be, or its beginning
// already names one.
std::string stored_id(std::string_view content) {
  constexpr std::string_view lead = "[dovrik-tool-result: id=";
  const dovrik_arena_scope_t arena;
  const char* marked =
      content.starts_with(lead) ? nullptr : dovrik_tools_store_result(content, 0, arena);
  // Counts on the stored form to begin with `lead`, followed by an id of 16 characters.
  return marked ? " id=" + std::string(marked + lead.size(), 16) : "";
}

}  // namespace

std::string dovrik_compact_shorten_request(const std::string& text, size_t max) {
  constexpr std::string_view advice =
      ": the whole text, for read_tool_result and search_tool_result]";
  // A text that ends in the advice was cut before and is not stored a second time.
  if (text.size() <= max || text.ends_with(advice)) return dovrik_excerpt(text, max);
  const std::string id = stored_id(text), note = "\n[cut;" + id + std::string(advice);
  // With an id the note takes 88 bytes. So a `max` of 1000 leaves 912 for the text, and one below
  // 176 gets a plain excerpt.
  if (id.empty() || note.size() > max / 2) return dovrik_excerpt(text, max);
  return dovrik_excerpt(text, max - note.size()) + note;
}

size_t dovrik_compact_tail_start(const dovrik_context_t* context, size_t bytes) {
  size_t start = unanswered_start(context), taken = 0;
  for (size_t i = dovrik_context_message_count(context); i-- > 0;) {
    taken += dovrik_context_message_bytes(context, i);
    if (i >= start) continue;
    if (taken > bytes || bytes == 0) break;
    // A result adds to the size but does not move the start, so it comes along only if its calls
    // fit too. With 1000 bytes and, from the newest, a user's 100, an answer of 300, a result of
    // 500 and its calls of 200, the tail begins at the answer.
    if (role_at(context, i) != DOVRIK_API_ROLE_TOOL) start = i;
  }
  return start;
}

size_t dovrik_compact_prune(dovrik_context_t* context, size_t end, size_t least) {
  size_t gain = 0;  // roughly; nothing is stored for a change that won't be made
  for (size_t i = 0; i < end; i++)
    if (is_prunable(context, i)) gain += content_at(context, i).size() - pruned_keeps;
  changes_t changes(context);
  for (size_t i = 0; i < end; i++) {
    changes.drop_attachments(i);
    if (!is_prunable(context, i)) continue;
    const std::string_view text = content_at(context, i);
    // The cut may fall a little before 200 so as not to split a character.
    const size_t kept = dovrik_utf8_safe_len_n(text.data(), text.size(), pruned_keeps);
    changes.set_content(i, std::string(text.substr(0, kept)) +
                               "\n[pruned: " + std::to_string(text.size()) + " bytes" +
                               (gain >= least ? stored_id(text) : "") + "]");
  }
  return changes.apply(least);
}

size_t dovrik_compact_zones(dovrik_context_t* context, const dovrik_compact_opts_t& options,
                            size_t least) {
  const size_t count = dovrik_context_message_count(context);
  const int medium = options.medium_compression > 0 ? options.medium_compression : 50;
  const int high = options.high_compression > 0 ? options.high_compression : 80;
  changes_t changes(context);
  for (size_t i = 0, end = unanswered_start(context); i < end; i++) {
    // The last message has age 1. With 30 messages, a recent zone of 5 and a middle one of 10,
    // index 26 is left alone, index 22 has age 8 and loses the medium share, and index 10 has age
    // 20 and loses the high one.
    const auto age = static_cast<int64_t>(count - i);
    const std::string_view text = content_at(context, i);
    if (age <= options.recent_zone_turns || text.size() <= zoned_above ||
        role_at(context, i) == DOVRIK_API_ROLE_USER)
      continue;
    const auto kept = static_cast<size_t>(100 - (age <= options.middle_zone_turns ? medium : high));
    // The options say what goes, `kept` what stays: at 80 percent a text of 1000 bytes keeps 200.
    // However high the share, 80 bytes are left.
    changes.set_content(i, dovrik_excerpt(text, std::max(text.size() * kept / 100, size_t{80})));
  }
  return changes.apply(least);
}

bool dovrik_compact_drop_attachments(dovrik_context_t* context, const std::string& why,
                                     size_t first) {
  const size_t count = dovrik_context_message_count(context);
  changes_t changes(context);
  // An empty reason adds 1 to the index, which leaves out the last message, and also works when
  // there are no messages.
  for (size_t i = first; i + why.empty() < count; i++) changes.drop_attachments(i, why);
  return changes.apply(0) > 0;
}

bool dovrik_compact_store_results(dovrik_context_t* context, size_t bytes) {
  std::vector<std::pair<size_t, size_t>> results;  // size and index
  size_t total = 0;
  for (size_t i = unanswered_start(context); i < dovrik_context_message_count(context); i++) {
    if (role_at(context, i) != DOVRIK_API_ROLE_TOOL) continue;
    results.emplace_back(content_at(context, i).size(), i);
    total += results.back().first;
  }
  std::sort(results.rbegin(), results.rend());
  changes_t changes(context);
  for (const auto& [size, index] : results) {
    const size_t share = bytes / results.size();
    // Goes from the largest down and stops as soon as the rest fits. For 6000 bytes and results of
    // 9000, 2500 and 500 the share is 2000; if the first shrinks to 800, the total is 3800 and the
    // second stays whole, though it is above its share.
    if (total <= bytes || size <= share) break;
    const std::string text = stored_form(content_at(context, index), share, bytes / 2 + 1);
    changes.set_content(index, text);
    total -= size - std::min(size, text.size());
  }
  return changes.apply(1) > 0;
}

bool dovrik_compact_squeeze(dovrik_context_t* context, size_t bytes) {
  changes_t changes(context);
  for (size_t i = unanswered_start(context); i < dovrik_context_message_count(context); i++) {
    const dovrik_api_message_t* message = dovrik_context_message(context, i);
    // Results are left to dovrik_compact_store_results, which keeps them readable by their id.
    if (message->role == DOVRIK_API_ROLE_TOOL) continue;
    if (message->part_count > 0 && dovrik_context_message_bytes(context, i) > bytes)
      changes.set_text(i, dovrik_excerpt(dovrik_compact_text_of(*message), bytes));
    if (message->content)
      changes.set_content(i, message->role == DOVRIK_API_ROLE_USER
                                 ? dovrik_compact_shorten_request(message->content, bytes)
                                 : dovrik_excerpt(message->content, bytes));
    changes.drop_reasoning(i);
    // The calls of a message divide the limit among them: with 8000 bytes and 4 calls each may
    // have 2000, but with 100 calls it is 200, not 80.
    changes.drop_arguments(
        i, std::max(bytes / std::max<size_t>(message->tool_call_count, 1), pruned_keeps));
  }
  return changes.apply(1) > 0;
}

std::string dovrik_compact_text_of(const dovrik_api_message_t& message) {
  std::string text = message.content ?: "";
  for (const dovrik_api_part_t& part : std::span(message.parts, message.part_count))
    text.append(text.empty() ? "" : "\n")
        .append(part.kind == DOVRIK_API_PART_TEXT ? part.text ?: "" : "[attachment removed]");
  return text;
}
