// api/stream.h — incremental parser for server-sent events, as model endpoints send them.
//
// It also takes bare JSON lines without "data:", and repairs raw line breaks inside JSON strings.
// A line "error: TEXT" is an event named "error".
// Memory is bounded: what exceeds the limits is dropped and remembered.
#pragma once

#include "api/api.h"

struct dovrik_stream_t;

struct dovrik_stream_event_t {
  const char* name;  // NULL when the event has none
  const char* data;  // NUL-terminated, valid during the callback
  size_t length;
};

// A negative result stops the feed.
using dovrik_stream_event_fn = int (*)(const dovrik_stream_event_t* event, void* user);

// A parser for lines below `line_max` bytes (0: 65536) and events below `event_max` (0: 524288). It
// lives in the arena; its buffers grow with what arrives. NULL without an arena or memory.
dovrik_stream_t* dovrik_stream_new(dovrik_arena_t* arena, dovrik_stream_event_fn on_event,
                                   void* user, size_t line_max, size_t event_max);

// Parses the next bytes and calls the callback for each complete event; an empty line completes
// one, so feed "\n\n" at the end to get a last event that lacks it. Returns 0; -4 when the thread's
// interrupt flag is set; DOVRIK_ERR_STREAM_ABORTED when the callback asked to stop or an event was
// too big. The bytes after such an end are lost.
int dovrik_stream_feed(dovrik_stream_t* stream, const char* bytes, size_t n);

// Forgets the unfinished line and event.
void dovrik_stream_reset(dovrik_stream_t* stream);

// 1 once anything was dropped for its size, else 0 (also for NULL).
int dovrik_stream_oversize_dropped(const dovrik_stream_t* stream);
