// agent/compact/compact_prune.h — makes messages shorter where they stand, without a model. Their
// number and order stay, and so does what the user wrote, unless it says otherwise.
#pragma once

#include <cstddef>
#include <string>

struct dovrik_api_message_t;
struct dovrik_compact_opts_t;
struct dovrik_context_t;

// The text of a message and its parts, with a note in the place of each attachment.
std::string dovrik_compact_text_of(const dovrik_api_message_t& message);

// A request of the user's in `max` bytes. What is longer keeps its two ends and an id under which
// the model can read the whole.
std::string dovrik_compact_shorten_request(const std::string& text, size_t max);

// Where the newest messages begin that take at most `bytes`; never at a result. However much they
// take, the tail holds what the model has not answered: the last calls with all that follows them,
// or the last message when it is a user's.
size_t dovrik_compact_tail_start(const dovrik_context_t* context, size_t bytes);

// The next two return the bytes that they freed, and do nothing when that would be below `least`.

// Before `end`, long results keep only their beginning, and attachments go.
size_t dovrik_compact_prune(dovrik_context_t* context, size_t end, size_t least);

// Long results and answers lose a share of their middle that goes by their zone.
size_t dovrik_compact_zones(dovrik_context_t* context, const dovrik_compact_opts_t& options,
                            size_t least);

// The others tell whether they changed anything.

// Drops the attachments of all messages but the last. With a reason for the model to read, those of
// the last as well, beginning with the message `first`.
bool dovrik_compact_drop_attachments(dovrik_context_t* context, const std::string& why = "",
                                     size_t first = 0);

// Moves the largest results that the model has not seen to the result store, until they take at
// most `bytes` together.
bool dovrik_compact_store_results(dovrik_context_t* context, size_t bytes);

// The last resort: no text of the unanswered messages keeps more than `bytes`, not even the user's.
bool dovrik_compact_squeeze(dovrik_context_t* context, size_t bytes);
