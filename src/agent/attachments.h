// agent/attachments.h — files that tools put in front of the model: queued while a turn's tools
// run, shown with the next request.
#pragma once

#include "tools/tool.h"

struct dovrik_api_caps_t;

// The queue lives in `arena`, what it holds in an arena of its own that clearing frees. Null
// without an arena or memory.
dovrik_attach_queue_t* dovrik_harness_attach_queue_new(dovrik_arena_t* arena);
size_t dovrik_harness_attach_queue_count(const dovrik_attach_queue_t* queue);  // 0 for null
void dovrik_harness_attach_queue_clear(dovrik_attach_queue_t* queue);          // null is fine

// The next two may be called from several threads at once. 0; -EOPNOTSUPP without a queue, -ENOMEM
// when it is full, -EINVAL for an unknown kind or an empty payload.
int dovrik_attach_queue_room(const dovrik_attach_queue_t* queue);
// Queues copies of the texts; `mime` and `hint` may be null or empty.
int dovrik_attach_queue_push(dovrik_attach_queue_t* queue, int kind, const char* mime,
                             const char* payload, const char* hint);

// Moves what is queued into one user message of the conversation. When the model lacks the kind of
// input for any of it, a note to the model and standard error takes the place of all. 0 or
// DOVRIK_ERR_CONTEXT_NOMEM.
int dovrik_attachments_deliver(dovrik_attach_queue_t* queue, dovrik_context_t* context,
                               const dovrik_api_caps_t* caps);
