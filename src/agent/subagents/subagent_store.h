// agent/subagents/subagent_store.h — what subagents said and did, so that a later one can go on
// from there: one private file a run, "<id>.json", under ~/.local/share/dovrik/subagents.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

struct dovrik_context_t;

inline constexpr int DOVRIK_SUBAGENT_STORE_KEEP = 100;

// The folder, which is made when it is missing. 0 or -1.
int dovrik_subagent_store_dir(char* buf, size_t cap);

struct dovrik_subagent_header_t {
  const char *id, *agent, *model;
  int rc;
};

// 0 or a negative errno. From any thread.
int dovrik_subagent_store_save(const dovrik_subagent_header_t& header,
                               const dovrik_context_t* context);

// Appends the messages of a run. 0 or a DOVRIK_ERR_SESSION_ code of state/transcript.h, after which
// the conversation may hold some of them. An id is 1 to 64 letters, digits, "_" and "-".
int dovrik_subagent_store_load(const char* id, dovrik_context_t* context);

// The ids in a folder, in byte order. Only regular files count. 0 or -1.
int dovrik_subagent_store_list(const char* folder, std::vector<std::string>* ids);

// Deletes all but the newest `keep`. How many went, or -1 when that failed for any.
int dovrik_subagent_store_prune(const char* folder, size_t keep);
