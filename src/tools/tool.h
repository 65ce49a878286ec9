// tools/tool.h — the records of the tool framework: what a tool is, one call of it, its result, and
// the context that every call runs in.
//
// The model names a tool and sends JSON arguments; dovrik_tools_dispatch turns that call into one
// result. A tool is a static dovrik_tool_def_t that its family registers at start-up.
#pragma once

#include <cstddef>
#include <cstdint>

#include "config/config.h"

struct dovrik_agentq_t;
struct dovrik_api_config_t;
struct dovrik_arena_t;
struct dovrik_context_t;
struct dovrik_file_lock_manager_t;
struct dovrik_fswatch_t;
struct dovrik_json_t;
struct dovrik_presenter_t;
struct dovrik_read_paths_t;
struct dovrik_session_t;
struct dovrik_shm_t;
struct dovrik_tool_ctx_t;
struct dovrik_touches_t;

enum {
  DOVRIK_ERR_TOOL_NOT_FOUND = -1300,
  DOVRIK_ERR_TOOL_SCHEMA = -1301,  // a record that can't be registered, or arguments that don't fit
  DOVRIK_ERR_TOOL_DUPLICATE = -1302,
  DOVRIK_ERR_TOOL_FULL = -1303,
};

// Answers of the permission code. 0 lets the call run; check_permission callbacks return 0 when
// they have no opinion, and only they return the last two.
enum {
  DENY = -1304,          // refuse, whatever the mode
  ASK = -1305,           // ask; the answer may hold for the session or for good
  MUST_ASK = -1306,      // ask every time
  SCOPE_ASK = -1307,     // the call writes outside the project
  SCRATCH_SAFE = -1308,  // the call writes nowhere but in the scratch directory
};

enum {
  DOVRIK_RISK_NONE = 0,
  DOVRIK_RISK_WRITE = 1,
  DOVRIK_RISK_DESTRUCTIVE = 2,
  DOVRIK_RISK_PRIVILEGED = 3,
};

// What a tool works on.
enum {
  DOVRIK_TOOL_UNCLASSED = -1,  // not said: trusted with nothing; no built-in tool may leave it so
  PURE = 0,                    // its arguments alone
  FS_READ = 1,
  FS_WRITE = 2,
  PROCESS = 3,
  SESSION = 4,
  NETWORK = 5,
};

// Its claim to a place in a request, which holds so many tools. When there are more, the spare ones
// go first, then the rare ones, the usual ones and those of servers. The model hears their names.
enum {
  DOVRIK_PLACE_USUAL = 0,
  DOVRIK_PLACE_ESSENTIAL,  // never left out: no work gets done without it
  DOVRIK_PLACE_SERVED,     // needs a server that the user has set up
  DOVRIK_PLACE_RARE,
  DOVRIK_PLACE_SPARE,  // a line of shell does the same
  DOVRIK_PLACE_GIT,
  DOVRIK_PLACE_SVN,
};

// Does the work. `args` is an object that fits the tool's schema; `ctx` is the call's own copy and
// NULL for calls without one. Leaves the result text, or on failure its explanation in words, in
// *out_text (arena memory or static; NULL counts as ""). 0, or a negative code when the tool
// failed: -1301 for bad arguments, -1304 for a refused path, -1 for the rest.
typedef int (*dovrik_tool_handler_fn)(const dovrik_json_t* args, dovrik_arena_t* arena,
                                      dovrik_tool_ctx_t* ctx, char** out_text, void* user);

// Judges one call by its arguments: 0 or one of the permission answers above. `ctx` may be NULL.
typedef int (*dovrik_tool_check_fn)(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx);

// Draws through ctx->presenter what the call will do, before the user is asked. 1 when the question
// must still list the arguments.
typedef int (*dovrik_tool_preview_fn)(const dovrik_json_t* args, dovrik_arena_t* arena,
                                      dovrik_tool_ctx_t* ctx);

// What a call touches, by the names of its arguments. The manual, with examples, is
// tools/permission/tool_touches.h.
struct dovrik_tool_touches_t {
  const char* reads = nullptr;
  const char* reads_all = nullptr;  // a folder goes along with all that is in it
  const char* writes = nullptr;
  const char* replaces = nullptr;  // the entry itself, also when it is a link; as the next
  const char* removes = nullptr;
  const char* runs = nullptr;     // shell commands
  const char* fetches = nullptr;  // URLs
  // Adds what names can't say. Changes nothing and trusts no argument to be there.
  void (*list)(const dovrik_json_t* args, dovrik_touches_t* out) = nullptr;
  const char* others = nullptr;  // look like one of the above, but are none or are left to `list`
};

// How a tool is described where the window is small and only the few are offered that do nearly all
// work. tool_info has the rest.
struct dovrik_tool_brief_t {
  const char* text = nullptr;       // all that a model must know to call it right, as advice
  const char* arguments = nullptr;  // the names of those that it gets to see, blanks between them
};

// Written with designated initializers; what is left out is off.
struct dovrik_tool_def_t {
  const char* name;               // snake_case; "server:tool" for a tool of a tool server
  const char* description;        // for the model, see dovrik_tools_describe; may be NULL
  const char* parameters_schema;  // JSON Schema of the arguments, as text
  dovrik_tool_handler_fn handler;
  int state = DOVRIK_TOOL_UNCLASSED;  // what it works on: PURE, FS_READ, …
  int place = DOVRIK_PLACE_USUAL;     // DOVRIK_PLACE_…
  // Could a call do anything where the program stands, and with this endpoint? Asked before each
  // request, from any thread; `api` may be NULL. NULL: always.
  bool (*is_of_use)(const dovrik_api_config_t* api) = nullptr;
  dovrik_tool_brief_t brief = {};  // of the few
  bool concurrency_safe = false;   // may run beside other calls
  bool one_at_a_time = false;      // but not beside one of its own kind
  bool main_thread_only = false;   // not for subagents on threads: it waits for a person, say
  bool is_read_only = false;       // no call changes anything outside the process
  bool is_destructive = false;     // deletes or overwrites: approval never defaults to yes
  // Of a tool that can do both: does this call change nothing? Answers yes only to what it knows.
  bool (*only_reads)(const dovrik_json_t* args) = nullptr;
  dovrik_tool_check_fn check_permission = nullptr;  // may be NULL
  void* user = nullptr;                             // handed to the handler
  bool is_mcp = false;                              // comes from a tool server
  int32_t risk_level = DOVRIK_RISK_NONE;            // DOVRIK_RISK_…
  // Called before the user is asked: fails like the handler when the call is bound to fail, so that
  // nobody approves it in vain. May be NULL.
  dovrik_tool_handler_fn precheck = nullptr;
  dovrik_tool_preview_fn preview = nullptr;  // may be NULL
  bool shows_diff = false;                   // its own approval shows a diff of the change
  bool unstable_primary_arg = false;         // no approval holds for another call
  const char* permission_group = nullptr;    // "read", "edit", …, "mcp:SERVER" or NULL
  const char* restraining_group = nullptr;   // a second one, whose rules may forbid or ask
  // The arguments that rules, the question and remembered answers know a call by, where "command",
  // "path", "url" and the like don't do: "op=list force". "=TEXT" stands in for a missing one. They
  // must tell apart whatever the call may touch.
  const char* subject = nullptr;
  bool known_by_command = false;  // instead of that: by the command that the tool puts together
  bool hidden = false;            // the agent loop handles its calls itself
  bool never_stored = false;  // its result is a page of a stored one and must not go there again
  dovrik_tool_touches_t touches = {};
  // Asked about only where a rule says so: it changes nothing but what the agents of the run share,
  // or only through further calls, each of which is decided on its own.
  bool needs_no_approval = false;
  bool for_every_subagent = false;  // the agents of a run work together through it
  bool shows_file = false;          // its result is what the file holds, not only facts about it
  // What the conversation says of an empty result, which a model reads past.
  const char* empty_result = "[no output]";
  bool shows_whole_result = false;  // to the user, who else sees the first lines
  const char* instead = nullptr;    // advice for a call with wrong arguments: the tool often meant
  const char* file = __builtin_FILE();  // where the record stands, for whoever has to mend it
};

struct dovrik_tool_call_t {
  const char* id;
  const char* name;       // as the model sent it
  const char* arguments;  // JSON text; NULL or "" for none
};

// A list of normalised paths.
struct dovrik_tool_changed_t {
  const char* path;
  const dovrik_tool_changed_t* next;
};

// Strings are static or live in the arena that the call was dispatched with.
struct dovrik_tool_result_t {
  const char* call_id;
  const char* arguments;  // those that ran, when the user has changed them, else NULL
  char* content;          // never NULL after dispatch
  char* display_preview;  // a diff or note for the user's eyes, or NULL
  bool is_error;
  const char* error_code;  // machine-readable, e.g. "TOOL_ERROR"
  const char* hint;        // advice for the model
  const char* suggested_next_tool;
  bool truncated;
  const char* truncation_kind;
  size_t captured;  // bytes or items kept
  size_t total;     // of how many
  bool total_known;
  const char* truncation_hint;
  int32_t exit_code;                     // of the command that ran, -1 when none
  const dovrik_tool_changed_t* changed;  // see dovrik_tools_note_changed
};

// How a handler reports that it cut its output: see dovrik_tools_note_truncation.
struct dovrik_tool_truncation_t {
  bool set;
  const char* kind;
  size_t captured;
  size_t total;
  bool total_known;
  const char* hint;
};

inline constexpr size_t DOVRIK_PERM_TABLE_MAX = 64;

// Rules that the user granted during the run. Shared by all threads: change and read it only
// through the dovrik_tools_perm_rule… functions, which hold its lock.
struct dovrik_perm_table_t {
  dovrik_perm_rule_t rules[DOVRIK_PERM_TABLE_MAX];
  size_t count;
};

struct dovrik_perm_ctx_t {
  bool auto_approve;
  int mode;                         // dovrik_permission_mode_t
  const dovrik_perm_rule_t* rules;  // of the configuration file
  size_t rule_count;
  dovrik_perm_table_t* session_rules;
};

// What tools may ask of the running turn; one static table serves every session. The first group
// takes the session, the second the conversation that session_context returns. A slot for something
// that the agent cannot do is NULL.
struct dovrik_harness_services_t {
  bool (*interrupted)(void* session);
  void (*todo_clear)(void* session);
  void (*todo_set)(void* session, const char* content, const char* status, int index);
  int (*todo_count)(void* session);
  const char* (*todo_status)(void* session, int index);
  const char* (*todo_content)(void* session, int index);
  char* (*repomap)(void* session, dovrik_arena_t* arena, const char* query, int tokens,
                   const char* lsp_rows, const dovrik_tool_ctx_t* ctx);
  dovrik_shm_t* (*shared_memory)(void* session);
  dovrik_agentq_t* (*event_queue)(void* session);
  dovrik_context_t* (*session_context)(void* session);

  size_t (*message_count)(dovrik_context_t* context);
  size_t (*token_estimate)(dovrik_context_t* context);  // of the messages
  size_t (*window)(dovrik_context_t* context);          // the room that they have
  size_t (*byte_size)(dovrik_context_t* context);
  size_t (*byte_budget)(dovrik_context_t* context);
  unsigned (*compaction_count)(dovrik_context_t* context);
  // 0, or a negative code (-1400: nothing to compact). `summary` may be NULL.
  int (*collapse)(dovrik_context_t* context, const char* summary);
  int (*preserve_tail)(dovrik_context_t* context, const char* summary, int tokens);
  int (*three_zone)(dovrik_context_t* context, int tokens);
  int (*staircase)(dovrik_context_t* context, int tokens);
};

inline constexpr size_t DOVRIK_HARNESS_ATTACH_MAX = 4;

enum {
  DOVRIK_ATTACH_TEXT = 0,
  DOVRIK_ATTACH_IMAGE = 1,    // data URI
  DOVRIK_ATTACH_FILE = 2,     // data URI
  DOVRIK_ATTACH_FILE_ID = 3,  // from an upload
  DOVRIK_ATTACH_AUDIO = 4,    // data URI
};

struct dovrik_attach_part_t {
  int kind;
  const char* mime;  // may be NULL, as the next but one and the last
  const char* payload;
  const char* hint;
  const char* extra;
};

// What the next request of the turn shows to the model besides the conversation. Strings are copies
// in the queue's own arena.
struct dovrik_attach_queue_t {
  dovrik_arena_t* arena;
  size_t count;
  dovrik_attach_part_t parts[DOVRIK_HARNESS_ATTACH_MAX];
};

// The state of the conversation, as the turn loop last counted it.
struct dovrik_tool_stats_t {
  size_t budget;          // the room that the messages have, in tokens
  size_t token_estimate;  // what they take of it
  int bytes_per_token;
  int rounds;
  int64_t tokens_in;
  int64_t tokens_out;
  int64_t tokens_reasoning;
  int64_t tokens_cached;
  int64_t last_prompt_tokens;
  size_t window;  // in tokens
};

// The surroundings of a call. Whoever dispatches fills it; an all-zero record is valid, and so is a
// NULL context, which means: no limits, no prompts, no hooks. Handlers get a copy of their own.
struct dovrik_tool_ctx_t {
  dovrik_perm_ctx_t perm;            // first
  dovrik_config_gate_table_t gates;  // how long approval prompts wait
  int interactive;                   // a person can answer prompts
  uint8_t no_person;                 // nobody watches: skip previews
  dovrik_presenter_t* presenter;     // may be NULL
  int verbosity;                     // notices above this level are dropped

  // Set by dispatch in the handler's copy.
  const dovrik_tool_def_t* tool;          // the running one
  bool gate_approved;                     // the call is permitted: ask nobody about it
  int risk_level;                         // of the running tool
  char** diff_out;                        // where to leave text that shows the user the change
  dovrik_tool_truncation_t* truncation;   // see dovrik_tools_note_truncation
  const dovrik_tool_changed_t** changed;  // see dovrik_tools_note_changed
  const char** next_tool;                 // where a failure names the tool that helps

  const char* hook_pre;  // shell commands around every call, NULL or "" for none
  const char* hook_post;
  int dry_run;             // changing tools only preview
  const char** whitelist;  // tools that may run; NULL: all
  int whitelist_count;
  int sandbox;  // dovrik_sandbox_mode_t

  dovrik_read_paths_t* read_paths;         // NULL: files may be changed unread
  dovrik_file_lock_manager_t* file_locks;  // may be NULL
  dovrik_fswatch_t* fswatch;               // may be NULL

  char* user_note;  // what the user typed while declining; becomes a message of theirs
  size_t user_note_cap;
  int extra_fd;                               // second source of key input, 0 or less for none
  dovrik_session_t* session;                  // may be NULL
  const dovrik_harness_services_t* services;  // both NULL outside a turn
  void* services_user;                        // the session that the services serve
  dovrik_attach_queue_t* attach_queue;        // may be NULL

  const dovrik_api_config_t* api;  // may be NULL
  int map_tokens;                  // budget of the repository map, 0: its default
  dovrik_tool_stats_t stats;
};
