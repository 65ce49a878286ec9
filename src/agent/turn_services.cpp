/*
 * Fills one constant table of functions through which tools reach the running turn's session and
 * its conversation. The entries that take a void* expect the session in it, unpack it with
 * session_of and pass the call on. Those that work on the conversation take a dovrik_context_t*
 * instead, which a tool can get from session_context first. The table keeps no state of its own.
 */
#include "agent/turn_services.h"

#include "agent/compact/compaction.h"
#include "base/io_interrupt.h"
#include "state/context.h"
#include "state/map/repomap.h"
#include "state/session.h"

namespace {

dovrik_session_t* session_of(void* user) {
  return static_cast<dovrik_session_t*>(user);
}

bool interrupted(void* user) {
  // The flag is read from the session that dovrik_session_top finds, so an interrupt there also
  // counts for a session below it.
  return dovrik_flag_get(&dovrik_session_top(session_of(user))->interrupt) != 0;
}

void todo_set(void* user, const char* content, const char* status, int index) {
  dovrik_session_todo_set(session_of(user), index, content, status);
}

}  // namespace

// Lambdas without captures turn into plain function pointers. token_estimate and window are the
// used and room of the same dovrik_context_fill, so one can be measured against the other.
const dovrik_harness_services_t dovrik_turn_services = {
    .interrupted = interrupted,
    .todo_clear = [](void* user) { dovrik_session_todo_clear(session_of(user)); },
    .todo_set = todo_set,
    .todo_count = [](void* user) { return dovrik_session_todo_count(session_of(user)); },
    .todo_status = [](void* user,
                      int index) { return dovrik_session_todo_status(session_of(user), index); },
    .todo_content = [](void* user,
                       int index) { return dovrik_session_todo_content(session_of(user), index); },
    .repomap = [](void* user,
                  auto... request) { return dovrik_session_repomap(session_of(user), request...); },
    .shared_memory = [](void* user) { return session_of(user)->shared_memory; },
    .event_queue = [](void* user) { return session_of(user)->events; },
    .session_context = [](void* user) { return session_of(user)->context; },
    .message_count = [](dovrik_context_t* c) { return dovrik_context_message_count(c); },
    .token_estimate = [](dovrik_context_t* c) { return dovrik_context_fill(c).used; },
    .window = [](dovrik_context_t* c) { return dovrik_context_fill(c).room; },
    .byte_size = [](dovrik_context_t* c) { return dovrik_context_byte_size(c); },
    .byte_budget = [](dovrik_context_t* c) { return dovrik_context_byte_budget(c); },
    .compaction_count = [](dovrik_context_t* c) { return dovrik_context_compaction_count(c); },
    .collapse = dovrik_context_collapse,
    .preserve_tail = dovrik_context_compact_preserve_tail,
    .three_zone = [](dovrik_context_t* c,
                     int tokens) { return dovrik_context_compact_3zone(c, nullptr, tokens); },
    .staircase = dovrik_context_compact_staircase,
};
