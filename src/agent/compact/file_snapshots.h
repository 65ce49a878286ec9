// agent/compact/file_snapshots.h — shows the model again the files that it was working on.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct dovrik_context_t;
struct dovrik_harness_config_t;

inline constexpr char DOVRIK_SNAPSHOT_MARK[] = "[restored file snapshot: ";

struct dovrik_snapshot_t {
  std::string path;
  int64_t mtime_ns;
  std::string message;  // the text of a user message
};

// Reads up to `count` of the conversation's noted files, modified ones first, then read, then
// listed ones; the messages take at most `bytes` together. What is no text, no regular file, or not
// for the model's eyes is passed over; with a pre-tool hook, also what has not been read before.
std::vector<dovrik_snapshot_t> dovrik_snapshots_take(const dovrik_context_t* context,
                                                     const dovrik_harness_config_t* config,
                                                     int count, size_t bytes);

// The same for the lines around the last change of each file that the agent has changed, where they
// are known: a whole file, or its beginning, says little of the work.
std::vector<dovrik_snapshot_t> dovrik_snapshots_take_changes(const dovrik_context_t* context,
                                                             const dovrik_harness_config_t* config,
                                                             int count, size_t bytes);

// Learns from a unified diff where in the noted files something was changed.
void dovrik_snapshots_note_diff(dovrik_context_t* context, std::string_view diff);

// For a snapshot that went into the conversation: the file counts as read.
void dovrik_snapshot_note_seen(const dovrik_snapshot_t& snapshot, dovrik_context_t* context,
                               const dovrik_harness_config_t* config);
