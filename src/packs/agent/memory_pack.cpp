// The tools of the long-term memory (state/memory.h).
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/arena.h"
#include "base/json.h"
#include "base/split.h"
#include "base/utf8.h"
#include "packs/pack_call.h"
#include "state/memory.h"
#include "text/regex.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using call_t = dovrik_pack_call_t;

// The memory or the memories that a call speaks of. Texts are "" where it leaves them open.
struct address_t {
  // Must stay the first member: the initializers below read it, and members are initialized in the
  // order of their declaration.
  const dovrik_json_t* args;
  const char* scope = dovrik_tools_arg_str(args, "scope");
  const char* type = dovrik_tools_arg_str(args, "type");
  const char* name = dovrik_tools_arg_str(args, "name");

  // Whatever is not "project" counts as global, also "" and a misspelled scope. Callers that need
  // a real scope have to pass fault(true) first.
  int scope_code() const {
    return strcmp(scope, "project") == 0 ? DOVRIK_SCOPE_PROJECT : DOVRIK_SCOPE_GLOBAL;
  }
  // The one that is named, else both, beginning with `first`.
  std::vector<int> scopes(int first) const {
    // `1 - first` gives the other scope only as long as the two codes are 0 and 1. The braces
    // matter too: they list the elements, where parentheses would give a length and a value.
    return *scope ? std::vector{scope_code()} : std::vector{first, 1 - first};
  }
  // The fallback depends on the use: null for a lookup in the store, "*" for a text that is shown,
  // the entry's own type for a filter that lets it pass.
  const char* type_or(const char* fallback) const { return *type ? type : fallback; }
  std::string label() const { return std::string("[") + scope + "/" + type_or("*") + "] " + name; }

  // What is wrong with it, or null.
  const char* fault(bool must_be_whole) const {
    // Compares the scope with the name of the code it was mapped to. "team" maps to the global
    // code, whose name differs from it, and so is refused. An empty scope passes unless the
    // address must be whole.
    if ((*scope || must_be_whole) && strcmp(scope, dovrik_knowledge_scope_name(scope_code())) != 0)
      return "invalid 'scope' (must be 'global' or 'project')";
    // The type is not looked at here; memory_write tests for an empty one itself, and
    // memory_delete lets it stay open.
    if ((*name || must_be_whole) && !dovrik_memory_name_is_valid(name))
      return "invalid 'name' (must match [a-zA-Z0-9_-]{1,64})";
    return nullptr;
  }
  // A memory that can't be read, for whatever reason, counts as absent. Only the wording of the
  // dry runs hangs on this.
  bool exists(dovrik_arena_t* arena) const {
    dovrik_memory_entry_t entry;
    return dovrik_memory_read_named(scope_code(), type_or(nullptr), name, arena, &entry) == 0;
  }
};

// What all projects get to see is no matter of the edits in this one.
int ask_for_all_projects(const dovrik_json_t* args, const dovrik_tool_ctx_t*) {
  // Runs on the raw arguments, so a missing or misspelled scope counts as global here and leads to
  // the question as well.
  return address_t{args}.scope_code() == DOVRIK_SCOPE_GLOBAL ? ASK : 0;
}

// For arguments that the model can correct. Failures of the store itself are answered with -1
// instead.
int refuse(const call_t& call, const char* why) {
  return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "%s", why);
}

// Expects `rc` as a negated errno, which is why it is negated again for strerror.
int store_failed(const call_t& call, const char* tool, int rc) {
  return call.answer(-1, "%s failed: rc=%d (%s)", tool, rc,
                     rc == -ELOOP ? "a link leads out of the store" : strerror(-rc));
}

// One line for each memory, those of the project first. A scope that can't be listed gets a line
// of its own and does not keep the other from being shown.
std::string list_memories(const address_t& at, dovrik_arena_t* arena) {
  std::string text;
  for (const int scope : at.scopes(DOVRIK_SCOPE_PROJECT)) {
    const std::string head = std::string("[") + dovrik_knowledge_scope_name(scope);
    // Null and 0 make an empty span below if a failing call sets neither of them.
    dovrik_memory_entry_t* entries = nullptr;
    size_t count = 0;
    if (dovrik_memory_list(scope, arena, &entries, &count) != 0) text += head + ": unavailable]\n";
    for (const dovrik_memory_entry_t& entry : std::span(entries, count))
      if (strcmp(at.type_or(entry.type), entry.type) == 0)
        text += head + "/" + entry.type + "] " + entry.name + " — " +
                (entry.description ?: "(no description)") + "\n";
  }
  // A line about an unavailable scope counts as text, so "(no memories)" is said only when each
  // scope asked could be listed.
  return text.empty() ? "(no memories)" : text;
}

// Without a name this is a listing, and scope and type merely narrow it. With a name the first hit
// wins: when no scope is given, a memory of the project hides a global one of the same name.
int dovrik_tool_memory_read(const call_t& call) {
  const address_t at = {call.args};
  if (const char* fault = at.fault(false)) return refuse(call, fault);
  if (!*at.name) return call.answer(0, "%s", list_memories(at, call.arena).c_str());
  for (const int scope : at.scopes(DOVRIK_SCOPE_PROJECT)) {
    dovrik_memory_entry_t entry;
    // A failed read is not told from a missing memory: the loop goes on to the next scope, and in
    // the end the answer is "not found".
    if (dovrik_memory_read_named(scope, at.type_or(nullptr), at.name, call.arena, &entry) == 0)
      return call.answer(0, "name: %s\ntype: %s\ndescription: %s\n\n%s", entry.name, entry.type,
                         entry.description ?: "", entry.body);
  }
  if (!*at.scope)
    return call.answer(-1, "memory not found: name=%s (searched project + global)", at.name);
  return call.answer(-1, "memory not found: scope=%s type=%s name=%s", at.scope, at.type_or("*"),
                     at.name);
}

// Shows what a call would store, without checking the arguments or writing anything.
int preview_write(const dovrik_json_t* args, dovrik_arena_t*, dovrik_tool_ctx_t* ctx) {
  const auto show = [&](const char* label, std::string_view text) {
    dovrik_tools_progress_printf(ctx, "%s%s", label, std::string(text).c_str());
  };
  show("--- memory_write: ", address_t{args}.label() + " ---");
  std::string description = dovrik_tools_arg_str(args, "description");
  // Keeps the description on one line, so that its line breaks can't pass for further parts of the
  // preview.
  std::replace(description.begin(), description.end(), '\n', ' ');
  if (!description.empty()) show("description: ", description);
  std::string_view body = dovrik_tools_arg_str(args, "body");
  // The size has to be printed before the loop, which eats up `body` line by line.
  dovrik_tools_progress_printf(ctx, "body (%zu bytes):", body.size());
  // A body of 25 lines shows 20 of them and then "... (more)". One of exactly 20 lines is used up
  // by the loop and gets no such line.
  for (int lines = 0; lines < 20 && !body.empty(); lines++)
    show("", dovrik_take_until(&body, '\n'));
  if (!body.empty()) show("... (more)", "");
  return 0;
}

// The address is checked before the dry run, so a dry run refuses a bad scope or name just as a
// real call does. Whatever the store itself objects to shows up only in a real call.
int dovrik_tool_memory_write(const call_t& call) {
  const address_t at = {call.args};
  if (const char* fault = at.fault(true)) return refuse(call, fault);
  if (!*at.type) return refuse(call, "missing 'type' (user|feedback|project|reference)");
  const char* body = call.str("body");
  // Nothing is written; the store is only read, to choose between "overwrite" and "create".
  if (call.dry_run())
    return call.answer(0, "[dry_run] memory_write: would %s %s (%zu byte body)",
                       at.exists(call.arena) ? "overwrite" : "create", at.label().c_str(),
                       strlen(body));
  const int rc =
      dovrik_memory_write(at.scope_code(), at.type, at.name, call.str("description"), body);
  if (rc == 0) return call.answer(0, "Saved: %s", at.label().c_str());
  // These two go through refuse(), since other arguments can cure them.
  if (rc == -EINVAL) return refuse(call, "invalid arguments (type/name/scope)");
  if (rc == -EFBIG)
    return refuse(call, "body too large (limit ~60KB) — split into multiple memories");
  // ENOENT is explained by a missing HOME in the global scope only; for a project it falls through
  // to the general message.
  if (rc == -ENOENT && at.scope_code() == DOVRIK_SCOPE_GLOBAL)
    return call.answer(-1, "HOME is not set (required for global scope)");
  return store_failed(call, "memory_write", rc);
}

// The type may be left out here, unlike in memory_write; the store is then given null for it and
// the answers show "*".
int dovrik_tool_memory_delete(const call_t& call) {
  const address_t at = {call.args};
  if (const char* fault = at.fault(true)) return refuse(call, fault);
  if (call.dry_run())
    return call.answer(0, "[dry_run] memory_delete: would %s %s",
                       at.exists(call.arena) ? "unlink" : "no-op (not found)", at.label().c_str());
  const int rc = dovrik_memory_delete_named(at.scope_code(), at.type_or(nullptr), at.name);
  if (rc == 0) return call.answer(0, "Deleted: %s", at.label().c_str());
  if (rc == -ENOENT)
    return call.answer(-1, "memory not found: %s/%s/%s", at.scope, at.type_or("*"), at.name);
  return store_failed(call, "memory_delete", rc);
}

// The state of one search over all its scopes. `matches` counts every hit up to max_results,
// `written` only those whose row found room in `text`; where the two differ, run_search reports
// the loss.
struct search_t {
  // 32768 - 256 = 32512 bytes.
  static constexpr size_t max_output = (32 << 10) - 256;  // leaves room for the marker

  // Borrowed: run_search compiles it and frees it after the last scope.
  const dovrik_regex_t* regex;
  size_t max_results;
  // run_search also puts its lines about unavailable scopes in here. They take up room but are not
  // counted as matches.
  std::string text = {};
  size_t matches = 0, written = 0;

  bool full() const { return matches >= max_results; }

  // Of a line above `cap` bytes the surroundings of the match are shown.
  void try_line(const std::string& label, std::string_view line, size_t cap) {
    dovrik_regex_span_t match;
    if (full() || dovrik_regex_exec(regex, line.data(), line.size(), 0, &match, 1, nullptr, nullptr,
                                    nullptr) != 0)
      return;
    // Counted before the row is tested for size, so that a dropped row still shows up in the
    // total.
    matches++;
    // A match that ends within the cap leaves the line's start in view. Otherwise the row begins a
    // quarter of the cap before the match: with a cap of 1023 and a match at byte 5000, that is
    // 5000 - 255 = 4745, or a little less if a character would be split. `min` keeps the
    // subtraction from going below 0 when the match starts early but ends late.
    const size_t from = match.end <= cap
                            ? 0
                            : dovrik_utf8_safe_len_n(line.data(), line.size(),
                                                     match.start - std::min(match.start, cap / 4));
    line.remove_prefix(from);
    const size_t shown = dovrik_utf8_safe_len_n(line.data(), line.size(), cap);
    const std::string row = label + ": " + (from ? "…" : "") + std::string(line.substr(0, shown)) +
                            (shown < line.size() ? "…\n" : "\n");
    // Only this row is dropped. A later, shorter one may still fit, so the rows shown need not be
    // the first ones.
    if (text.size() + row.size() > max_output) return;
    text += row;
    written++;
  }

  void try_memory(int scope, const dovrik_memory_entry_t& listed) {
    // Holds one memory at a time. Rows that matched are copied into `text` and so outlive it.
    const dovrik_arena_scope_t scratch;
    dovrik_memory_entry_t entry;
    // The listing served for type and name; the body searched is the one read here. A memory that
    // can't be read is passed over silently.
    if (!scratch || dovrik_memory_read_named(scope, listed.type, listed.name, scratch, &entry) != 0)
      return;
    const std::string label =
        std::string(dovrik_knowledge_scope_name(scope)) + "/" + entry.type + "/" + entry.name;
    if (entry.description) try_line(label + " [description]", entry.description, 511);
    std::string_view body = entry.body;
    // Empty lines are counted too, so the number is the line's place in the body, from 1.
    for (int number = 1; !body.empty(); number++)
      try_line(label + ":" + std::to_string(number), dovrik_take_until(&body, '\n'), 1023);
  }
};

// Compiles the query once, runs it over the scopes and words the result. It is a function of its
// own so that memory_search can run it either directly or apart.
int run_search(const call_t& call) {
  const char* query = call.str("query");
  if (!*query) return call.missing("query");
  // A plain query is escaped into a pattern that matches it literally, so both kinds share the
  // code below.
  if (!call.flag("regex")) query = dovrik_regex_escape_ere(call.arena, query, strlen(query));
  dovrik_regex_options_t options = {};
  options.extended = options.icase = true;
  dovrik_regex_t* regex;
  const char* message = nullptr;
  if (dovrik_regex_compile(&regex, call.arena, query, &options, &message) != 0)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "memory_search: invalid regex: %s",
                       message ?: "compile failed");
  // A value out of range is not clamped but replaced by the default: 0 and 501 both give 100,
  // while 500 stays.
  const int wanted = dovrik_tools_arg_int(call.args, "max_results", 100);
  search_t search = {regex, static_cast<size_t>(wanted >= 1 && wanted <= 500 ? wanted : 100)};
  for (const int scope : address_t{call.args}.scopes(DOVRIK_SCOPE_GLOBAL)) {
    dovrik_memory_entry_t* entries = nullptr;
    size_t count = 0;
    if (dovrik_memory_list(scope, call.arena, &entries, &count) != 0)
      search.text += std::string("[") + dovrik_knowledge_scope_name(scope) + ": unavailable]\n";
    // Looks for an interrupt between two memories; what was found until then is still answered.
    for (size_t i = 0; i < count && !search.full() && !dovrik_tools_interrupted(call.ctx); i++)
      search.try_memory(scope, entries[i]);
  }
  dovrik_regex_free(regex);
  if (search.written == 0) return call.answer(0, "%s(no memory matches)", search.text.c_str());
  // Counting stops at max_results, so the marker tells only of rows dropped for lack of room. 120
  // hits under a limit of 100 give 100 matches, and if all were written there is no marker.
  if (search.written == search.matches) return call.answer(0, "%s", search.text.c_str());
  const char* marker = dovrik_tools_truncation_marker(
      call.arena, "matches", search.written, search.matches,
      "tighten the query, narrow scope, or use regex to surface the dropped matches");
  return call.answer(0, "%s%s\n", search.text.c_str(), marker ?: "");
}

// A pattern with back-references can take exponential time to match, so such a search is run
// apart. The flag is tested first because in a plain query a backslash and a digit are just text.
int dovrik_tool_memory_search(const call_t& call) {
  return call.flag("regex") && dovrik_regex_refers_back(call.str("query"))
             ? dovrik_pack_run_apart(call, "memory_search", run_search)
             : run_search(call);
}

// These are pieces of JSON that the compiler joins with the literals around them in the table.
// They hold no comma at either end, so each schema has to put its own.
#define SCOPE R"("scope":{"type":"string","enum":["global","project"]})"
#define TYPE R"("type":{"type":"string","enum":["user","feedback","project","reference"]})"
// The same rule stands in the message of fault() and is enforced by dovrik_memory_name_is_valid; a
// change has to reach all three.
#define NAME R"("name":{"type":"string","pattern":"^[a-zA-Z0-9_-]{1,64}$"})"

// The required fields of a schema go with its handler's checks: write needs a type, delete does
// not. Only the two tools that change nothing are marked as safe to run concurrently.
constexpr dovrik_tool_def_t memory_tools[] = {
    {
        .name = "memory_read",
        .description = "Read dovrik memory entries. With no arguments, lists all memories. With "
                       "'name', returns the full body of one memory.",
        .parameters_schema = R"({"type":"object","properties":{)" SCOPE "," TYPE "," NAME
                             R"(},"additionalProperties":false})",
        .handler = dovrik_pack_handler<dovrik_tool_memory_read>,
        .state = SESSION,
        .brief = {"Read a note of earlier sessions; without a name, list them.", "name"},
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
        .restraining_group = "memory",
    },
    {
        .name = "memory_write",
        .description =
            "Save or update a dovrik memory entry. Updates MEMORY.md index automatically.",
        .parameters_schema = R"({"type":"object","properties":{)" SCOPE "," TYPE "," NAME R"json(,
"description":{"type":"string","description":"One line for the index, which later sessions see"},
"body":{"type":"string","description":"Markdown, without front matter"},
"dry_run":{"type":"boolean"}
},"required":["scope","type","name","body"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_memory_write>,
        .state = SESSION,
        .brief = {"Keep a note for later sessions, when the user asks for it.",
                  "scope type name description body"},
        .check_permission = ask_for_all_projects,
        .risk_level = DOVRIK_RISK_WRITE,
        .preview = preview_write,
        .permission_group = "edit",
        .restraining_group = "memory",
        .subject = "scope type=* name",
    },
    {
        .name = "memory_delete",
        .description = "Delete a dovrik memory entry by (scope, type, name). Removes the matching "
                       "MEMORY.md line.",
        .parameters_schema = R"({"type":"object","properties":{)" SCOPE "," TYPE "," NAME R"json(,
"dry_run":{"type":"boolean"}
},"required":["scope","name"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_memory_delete>,
        .state = SESSION,
        .is_destructive = true,
        .check_permission = ask_for_all_projects,
        .risk_level = DOVRIK_RISK_DESTRUCTIVE,
        .permission_group = "edit",
        .restraining_group = "memory",
        .subject = "scope type=* name",
    },
    {
        .name = "memory_search",
        .description = "Substring (case-insensitive) search across memory bodies and descriptions. "
                       "Output: '<scope>/<type>/<name>:<line>: <text>'. Read-only.",
        .parameters_schema = R"({"type":"object","properties":{)" SCOPE R"json(,
"query":{"type":"string"},
"regex":{"type":"boolean","default":false,"description":"The query is a POSIX extended regular expression"},
"max_results":{"type":"integer","minimum":1,"maximum":500,"default":100}
},"required":["query"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_memory_search>,
        .state = SESSION,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
        .restraining_group = "memory",
    },
};

#undef SCOPE
#undef TYPE
#undef NAME

}  // namespace

// The table is static, so pointers to its entries stay valid for the whole run.
int dovrik_tools_register_memory() {
  return dovrik_tools_register_all(memory_tools, std::size(memory_tools));
}
