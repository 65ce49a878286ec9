/*
 * Collects what tools attach during a turn and turns it into one user message. A push copies its
 * texts into the queue's own arena; delivery asks whether the model takes every kind, adds either
 * the message or a note, then clears the queue and gives it a fresh arena. The lock covers only
 * the check for room and the push, so counting, clearing and delivering must not overlap with
 * pushes from other threads.
 */
#include "agent/attachments.h"

#include <cerrno>
#include <mutex>
#include <string>

#include "api/api.h"
#include "api/api_capability.h"
#include "base/arena.h"
#include "base/strutils.h"
#include "state/context.h"
#include "term/output.h"

namespace {

constexpr size_t queue_block = 256 << 10;

// Recursive because a push holds it while it asks for room, which locks it again.
std::recursive_mutex push_lock;  // one for all queues: pushes are few

// The attachment kinds are those of the content parts.
static_assert(DOVRIK_ATTACH_TEXT == +DOVRIK_API_PART_TEXT &&
              DOVRIK_ATTACH_IMAGE == +DOVRIK_API_PART_IMAGE_URL &&
              DOVRIK_ATTACH_FILE == +DOVRIK_API_PART_FILE_DATA &&
              DOVRIK_ATTACH_FILE_ID == +DOVRIK_API_PART_FILE_ID &&
              DOVRIK_ATTACH_AUDIO == +DOVRIK_API_PART_INPUT_AUDIO);

// The kind decides which field gets the payload: text, file id, or url for images, files and
// audio. The part borrows the queue's strings and is valid no longer than they are.
dovrik_api_part_t api_part(const dovrik_attach_part_t& queued) {
  dovrik_api_part_t part = {.kind = queued.kind, .mime_type = queued.mime};
  if (queued.kind == DOVRIK_ATTACH_TEXT)
    part.text = queued.payload;
  else if (queued.kind == DOVRIK_ATTACH_FILE_ID)
    part.file_id = queued.payload;
  else
    part.url = queued.payload;
  return part;
}

// The word for the first queued kind that the model doesn't take, for use in the note; null when
// it takes all.
const char* missing_input(const dovrik_attach_queue_t* queue, const dovrik_api_caps_t* caps) {
  for (size_t i = 0; i < queue->count; i++) {
    const int kind = queue->parts[i].kind;
    if (dovrik_api_caps_take_part(caps, kind)) continue;
    return kind == DOVRIK_ATTACH_IMAGE ? "images" : kind == DOVRIK_ATTACH_AUDIO ? "audio" : "files";
  }
  return nullptr;
}

}  // namespace

dovrik_attach_queue_t* dovrik_harness_attach_queue_new(dovrik_arena_t* arena) {
  auto* queue = arena ? dovrik_arena_array<dovrik_attach_queue_t>(arena, 1) : nullptr;
  if (!queue) return nullptr;
  queue->arena = dovrik_arena_alloc(queue_block);
  return queue->arena ? queue : nullptr;
}

size_t dovrik_harness_attach_queue_count(const dovrik_attach_queue_t* queue) {
  return queue ? queue->count : 0;
}

void dovrik_harness_attach_queue_clear(dovrik_attach_queue_t* queue) {
  if (!queue) return;
  dovrik_arena_free(queue->arena);
  // Without an arena the queue has no room, so pushes get -ENOMEM until a delivery puts a new one
  // in.
  queue->arena = nullptr;
  queue->count = 0;
}

int dovrik_attach_queue_room(const dovrik_attach_queue_t* queue) {
  if (!queue) return -EOPNOTSUPP;
  const std::lock_guard hold(push_lock);
  return queue->arena && queue->count < DOVRIK_HARNESS_ATTACH_MAX ? 0 : -ENOMEM;
}

int dovrik_attach_queue_push(dovrik_attach_queue_t* queue, int kind, const char* mime,
                             const char* payload, const char* hint) {
  const std::lock_guard hold(push_lock);
  if (const int rc = dovrik_attach_queue_room(queue)) return rc;
  if (kind < DOVRIK_ATTACH_TEXT || kind > DOVRIK_ATTACH_AUDIO || !dovrik_is_set(payload))
    return -EINVAL;
  bool copied = true;
  // An empty text becomes null and is no failure; `copied` turns false only when memory ran out.
  auto copy = [&](const char* text) -> const char* {
    if (!dovrik_is_set(text)) return nullptr;
    text = dovrik_arena_strdup(queue->arena, text);
    copied &= text != nullptr;
    return text;
  };
  const dovrik_attach_part_t part = {kind, copy(mime), copy(payload), copy(hint), nullptr};
  // The count is untouched, so the queue looks as before; copies already made stay in the arena
  // until it is cleared.
  if (!copied) return -ENOMEM;
  queue->parts[queue->count++] = part;
  return 0;
}

int dovrik_attachments_deliver(dovrik_attach_queue_t* queue, dovrik_context_t* context,
                               const dovrik_api_caps_t* caps) {
  if (dovrik_harness_attach_queue_count(queue) == 0) return 0;
  int rc = 0;
  if (const char* input = missing_input(queue, caps)) {
    const std::string note =
        std::string("[attachments dropped: ") + caps->model_id + " does not take " + input + "]";
    dovrik_out_printf(stderr, "%s\n", note.c_str());
    rc = dovrik_context_add_user(context, note.c_str());
  } else {
    // Twice the maximum, as each attachment may bring a hint, which goes right before it.
    dovrik_api_part_t parts[2 * DOVRIK_HARNESS_ATTACH_MAX];
    size_t count = 0;
    for (size_t i = 0; i < queue->count; i++) {
      const dovrik_attach_part_t& queued = queue->parts[i];
      if (queued.hint) parts[count++] = {.kind = DOVRIK_API_PART_TEXT, .text = queued.hint};
      parts[count++] = api_part(queued);
    }
    const dovrik_api_message_t message = {
        .role = DOVRIK_API_ROLE_USER, .parts = parts, .part_count = count};
    // The parts still point into the queue's arena, so clearing has to wait until after this call.
    rc = dovrik_context_add(context, &message);
  }
  // Later rounds may queue more.
  dovrik_harness_attach_queue_clear(queue);
  // If this fails, the queue stays without room, and the result of the delivery is unchanged.
  queue->arena = dovrik_arena_alloc(queue_block);
  return rc;
}
