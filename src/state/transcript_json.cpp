/*
 * Turns a conversation into JSON objects and back: a header with the session's data, the task
 * state and the tool names, then one object for each message. The writers add to the caller's
 * buffer, and the readers take an object that is already parsed, so the keys on both sides must
 * stay the same. The header is read in two steps, because its session data can be had without a
 * conversation, while the task state and the tools go straight into one. A message is put together
 * from pointers into the parsed object, which therefore has to live until the conversation has
 * taken the message in.
 */
#include "state/transcript_json.h"

#include <strings.h>

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "api/api.h"
#include "base/arena.h"
#include "base/json.h"
#include "base/utf8.h"
#include "state/context.h"
#include "state/transcript.h"

namespace {

// The fallback decides how a missing member looks. Null keeps "absent" apart from "", and
// write_text then leaves the key out again at the next save.
const char* text_of(const dovrik_json_t* object, const char* key, const char* fallback = nullptr) {
  return dovrik_json_str(dovrik_json_object_get(object, key), fallback);
}

// N is deduced from the array itself, so the limit cannot differ from the real size of the field,
// and a mere pointer does not compile. A missing member is copied as "".
template <size_t N>
void copy_text(char (&out)[N], const dovrik_json_t* object, const char* key) {
  dovrik_utf8_copy(out, N, text_of(object, key, ""));
}

// Null leaves the key out, but "" is written. A message without a note thus has no "note" key and
// comes back with a null note, not with an empty one.
void write_text(dovrik_json_buf_t* w, const char* key, const char* text) {
  if (!text) return;
  dovrik_json_buf_key(w, key);
  dovrik_json_buf_string(w, text);
}

void write_number(dovrik_json_buf_t* w, const char* key, int64_t value) {
  dovrik_json_buf_key(w, key);
  dovrik_json_buf_int(w, value);
}

// Where a text of the task state lies and how big it is. Writing and reading walk the same table,
// so a field added there is both saved and restored.
struct state_member_t {
  const char* key;
  size_t offset, size;
};
// The member's name is also its JSON key, so renaming a member changes the format: older
// transcripts would give "" for it. sizeof is the copy limit on reading, so members must be char
// arrays, not pointers.
#define STATE_MEMBER(name) \
  { #name, offsetof(dovrik_task_state_t, name), sizeof(dovrik_task_state_t::name) }
constexpr state_member_t state_members[] = {
    STATE_MEMBER(objective),
    STATE_MEMBER(next_action),
    STATE_MEMBER(key_decisions),
    STATE_MEMBER(files_modified),
};
#undef STATE_MEMBER

void write_names(dovrik_json_buf_t* w, const char* key, const std::vector<std::string>& names) {
  dovrik_json_buf_key(w, key);
  dovrik_json_buf_begin_array(w);
  for (const std::string& name : names) dovrik_json_buf_string(w, name.c_str());
  dovrik_json_buf_end_array(w);
}

// There is no count to go by: the loop ends at the first null item. The "" fallback is needed
// because a std::string must not be built from null.
std::vector<std::string> read_names(const dovrik_json_t* object, const char* key) {
  std::vector<std::string> names;
  const dovrik_json_t* list = dovrik_json_object_get(object, key);
  for (size_t i = 0; const dovrik_json_t* item = dovrik_json_array_get(list, i); i++)
    names.emplace_back(dovrik_json_str(item, ""));
  return names;
}

void write_part(dovrik_json_buf_t* w, const dovrik_api_part_t& part) {
  const bool embedded = part.url && strncasecmp(part.url, "data:", 5) == 0;
  dovrik_json_buf_begin_object(w);
  write_number(w, "kind", embedded ? DOVRIK_API_PART_TEXT : part.kind);
  write_text(w, "text", embedded ? "[attachment not saved]" : part.text);
  if (!embedded) {
    write_text(w, "url", part.url);
    write_text(w, "detail", part.detail);
    write_text(w, "file_id", part.file_id);
    write_text(w, "mime_type", part.mime_type);
  }
  dovrik_json_buf_end_object(w);
}

// Gives the bytes inside the parsed object, not a copy, because the fields of a tool call are not
// const. Null when the member is missing or not a string.
char* mutable_text(const dovrik_json_t* object, const char* key) {
  const dovrik_json_t* value = dovrik_json_object_get(object, key);
  return value && value->type == DOVRIK_JSON_STRING ? value->string.bytes : nullptr;
}

// A view of an array member; empty when it is none.
std::pair<const dovrik_json_t*, size_t> items_of(const dovrik_json_t* object, const char* key) {
  const dovrik_json_t* value = dovrik_json_object_get(object, key);
  if (!value || value->type != DOVRIK_JSON_ARRAY) return {nullptr, 0};
  return {value->array.items, value->array.count};
}

// A missing list, an empty one and a member that is no array all mean "no calls" and succeed.
// False is only for an arena without room.
bool read_calls(const dovrik_json_t* object, dovrik_arena_t* arena, dovrik_api_message_t* out) {
  const auto [items, count] = items_of(object, "tool_calls");
  if (count == 0) return true;
  auto* calls = dovrik_arena_array<dovrik_api_tool_call_t>(arena, count);
  if (!calls) return false;
  for (size_t i = 0; i < count; i++) {
    calls[i].id = mutable_text(&items[i], "id");
    calls[i].name = mutable_text(&items[i], "name");
    calls[i].arguments = mutable_text(&items[i], "arguments");
    calls[i].arguments_len = calls[i].arguments ? strlen(calls[i].arguments) : 0;
    // Neither the length nor this flag is stored; both are worked out from the text. Arguments cut
    // off as {"pa are marked invalid again, and missing ones are judged as the empty text.
    calls[i].invalid_json = !dovrik_json_is_valid(calls[i].arguments ?: "");
    calls[i].echo = mutable_text(&items[i], "echo");
  }
  out->tool_calls = calls;
  out->tool_call_count = count;
  return true;
}

bool read_parts(const dovrik_json_t* object, dovrik_arena_t* arena, dovrik_api_message_t* out) {
  const auto [items, count] = items_of(object, "parts");
  if (count == 0) return true;
  auto* parts = dovrik_arena_array<dovrik_api_part_t>(arena, count);
  if (!parts) return false;
  for (size_t i = 0; i < count; i++) {
    // Stored as a number, so the values of the DOVRIK_API_PART_ constants belong to the file
    // format and must not be renumbered.
    parts[i].kind = static_cast<int>(dovrik_json_int(dovrik_json_object_get(&items[i], "kind"), 0));
    // A text part never gets a null text. For other kinds null stays null, so an image without
    // words comes back as it was.
    parts[i].text =
        text_of(&items[i], "text", parts[i].kind == DOVRIK_API_PART_TEXT ? "" : nullptr);
    parts[i].url = text_of(&items[i], "url");
    parts[i].detail = text_of(&items[i], "detail");
    parts[i].file_id = text_of(&items[i], "file_id");
    parts[i].mime_type = text_of(&items[i], "mime_type");
  }
  out->parts = parts;
  out->part_count = count;
  // The writer stores null content as "", so this makes it null again for a message that consists
  // of parts.
  out->content = nullptr;
  return true;
}

}  // namespace

void dovrik_session_write_header(dovrik_json_buf_t* w, const dovrik_session_meta_t& meta,
                                 dovrik_context_t* context) {
  dovrik_json_buf_begin_object(w);
  // Must agree with the number that dovrik_session_read_header accepts, otherwise no saved
  // transcript can be read again.
  write_number(w, "version", 1);
  write_text(w, "id", meta.id);
  write_text(w, "name", meta.name);
  write_text(w, "parent", meta.parent);
  write_text(w, "resume", meta.resume);
  write_text(w, "model", meta.model);
  write_text(w, "schema_mode", meta.schema_mode);
  write_number(w, "created", meta.created);
  write_number(w, "modified", meta.modified);
  write_number(w, "messages", static_cast<int64_t>(meta.message_count));
  write_text(w, "preview", meta.preview);
  write_number(w, "fixed_tokens", static_cast<int64_t>(meta.fixed_tokens));
  const dovrik_task_state_t* state = dovrik_context_task_state(context);
  dovrik_json_buf_key(w, "task_state");
  dovrik_json_buf_begin_object(w);
  for (const state_member_t& m : state_members)
    write_text(w, m.key, reinterpret_cast<const char*>(state) + m.offset);
  dovrik_json_buf_end_object(w);
  write_names(w, "tools", dovrik_context_tools(context)->offered);
  write_names(w, "joined_tools", dovrik_context_tools(context)->joined);
  dovrik_json_buf_end_object(w);
}

bool dovrik_session_read_header(const dovrik_json_t* object, dovrik_arena_t* arena,
                                dovrik_session_meta_t* out) {
  // Checked before anything is written, so a refused header leaves *out as it was. A missing
  // version counts as 0 and is refused too.
  if (dovrik_json_int(dovrik_json_object_get(object, "version"), 0) != 1) return false;
  *out = {};
  copy_text(out->id, object, "id");
  copy_text(out->name, object, "name");
  copy_text(out->parent, object, "parent");
  copy_text(out->resume, object, "resume");
  copy_text(out->model, object, "model");
  copy_text(out->schema_mode, object, "schema_mode");
  out->preview = dovrik_arena_strdup(arena, text_of(object, "preview", ""));
  out->created = dovrik_json_int(dovrik_json_object_get(object, "created"), 0);
  out->modified = dovrik_json_int(dovrik_json_object_get(object, "modified"), 0);
  // Negative numbers become 0 before the cast. Otherwise a stored -1 would turn into the largest
  // size_t.
  const auto count = [object](const char* key) {
    return static_cast<size_t>(
        std::max<int64_t>(0, dovrik_json_int(dovrik_json_object_get(object, key), 0)));
  };
  out->message_count = count("messages");
  out->fixed_tokens = count("fixed_tokens");
  // A missing preview is copied as "", so null can only come from the copy into the arena. By then
  // the other fields are already filled.
  return out->preview;
}

// Replaces rather than merges: a field missing from the header becomes "", and both tool lists are
// overwritten. Whatever is to win over the header must be applied afterwards.
void dovrik_session_read_state(const dovrik_json_t* object, dovrik_context_t* context) {
  const dovrik_json_t* state = dovrik_json_object_get(object, "task_state");
  auto* out = reinterpret_cast<char*>(dovrik_context_task_state(context));
  for (const state_member_t& m : state_members)
    dovrik_utf8_copy(out + m.offset, m.size, text_of(state, m.key, ""));
  *dovrik_context_tools(context) = {read_names(object, "tools"),
                                    read_names(object, "joined_tools")};
}

void dovrik_session_write_message(dovrik_json_buf_t* w, const dovrik_api_message_t* message) {
  dovrik_json_buf_begin_object(w);
  // The role is stored by name, so its number must be a valid index into DOVRIK_API_ROLES.
  write_text(w, "role", DOVRIK_API_ROLES[message->role]);
  write_text(w, "content", message->content ? message->content : "");
  write_text(w, "note", message->note);
  write_text(w, "echo", message->echo);
  write_text(w, "origin", message->origin);
  if (message->tool_call_count > 0) {
    dovrik_json_buf_key(w, "tool_calls");
    dovrik_json_buf_begin_array(w);
    for (size_t i = 0; i < message->tool_call_count; i++) {
      // arguments_len and invalid_json are not written, since read_calls derives them from the
      // arguments.
      const dovrik_api_tool_call_t& call = message->tool_calls[i];
      dovrik_json_buf_begin_object(w);
      write_text(w, "id", call.id);
      write_text(w, "name", call.name);
      write_text(w, "arguments", call.arguments);
      write_text(w, "echo", call.echo);
      dovrik_json_buf_end_object(w);
    }
    dovrik_json_buf_end_array(w);
  }
  write_text(w, "tool_call_id", message->tool_call_id);
  if (message->part_count > 0) {
    dovrik_json_buf_key(w, "parts");
    dovrik_json_buf_begin_array(w);
    for (size_t i = 0; i < message->part_count; i++) write_part(w, message->parts[i]);
    dovrik_json_buf_end_array(w);
  }
  dovrik_json_buf_end_object(w);
}

bool dovrik_session_read_message(const dovrik_json_t* object, dovrik_arena_t* arena,
                                 dovrik_context_t* context) {
  const std::string_view role = text_of(object, "role", "");
  const auto known = std::find(std::begin(DOVRIK_API_ROLES), std::end(DOVRIK_API_ROLES), role);
  // The index of the name in the table is the role's number. An unknown or missing role is refused
  // here, before the conversation is touched.
  if (known == std::end(DOVRIK_API_ROLES)) return false;
  dovrik_api_message_t message = {};
  message.role = static_cast<int>(known - DOVRIK_API_ROLES);
  message.content = text_of(object, "content", "");
  message.note = text_of(object, "note");
  message.echo = text_of(object, "echo");
  message.origin = text_of(object, "origin");
  message.tool_call_id = text_of(object, "tool_call_id");
  // Adding comes last, so a message whose calls or parts could not be read never gets into the
  // conversation.
  return read_calls(object, arena, &message) && read_parts(object, arena, &message) &&
         dovrik_context_add(context, &message) == 0;
}
