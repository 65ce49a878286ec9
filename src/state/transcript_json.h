// state/transcript_json.h — the lines of a transcript (state/transcript.h) as JSON: a header, then
// the messages. The stored conversations of subagents hold the same messages.
#pragma once

struct dovrik_api_message_t;
struct dovrik_arena_t;
struct dovrik_context_t;
struct dovrik_json_buf_t;
struct dovrik_json_t;
struct dovrik_session_meta_t;

// The header tells of the session, of the conversation's task and of the tools that it offers.
void dovrik_session_write_header(dovrik_json_buf_t* w, const dovrik_session_meta_t& meta,
                                 dovrik_context_t* context);

// Reads what it tells of the session. False when the object, which may be null, is no header that
// this version understands. The preview lives in the arena.
bool dovrik_session_read_header(const dovrik_json_t* object, dovrik_arena_t* arena,
                                dovrik_session_meta_t* out);
// And the rest, into the conversation.
void dovrik_session_read_state(const dovrik_json_t* object, dovrik_context_t* context);

// One message, without the data of attachments, and back into a conversation. False when the object
// is no message; the arena is for scratch. A new member must also be copied in state/context.cpp,
// which keeps the conversation.
void dovrik_session_write_message(dovrik_json_buf_t* w, const dovrik_api_message_t* message);
bool dovrik_session_read_message(const dovrik_json_t* object, dovrik_arena_t* arena,
                                 dovrik_context_t* context);
