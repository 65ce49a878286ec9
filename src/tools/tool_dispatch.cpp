/*
 * Takes one tool call from the model's request to its finished result. dovrik_tools_dispatch leads
 * a road_t through finding the tool, parsing, dry run, validation, permission, the pre hook, the
 * handler and the post hook. A step that returns a code other than 0 ends the call, with the error
 * already in the shared result. The arguments can be changed on the way by this code, the user or
 * the hook, so steps read them from road_t, and the ones a hook puts in their place are judged
 * again. Texts made for the result live in the caller's arena.
 */
#include "tools/tool_dispatch.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>

#include "api/api.h"
#include "base/arena.h"
#include "base/json.h"
#include "base/json_scan.h"
#include "base/split.h"
#include "base/strutils.h"
#include "base/utf8.h"
#include "tools/error_echo.h"
#include "tools/files/read_paths.h"
#include "tools/permission/sandbox_walls.h"
#include "tools/permission/tool_gate.h"
#include "tools/permission/tool_paths.h"
#include "tools/permission/tool_permission.h"
#include "tools/permission/way_out.h"
#include "tools/tool_advice.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"
#include "tools/tool_results.h"
#include "tools/tool_schema.h"
#include "tools/tools_hooks.h"

namespace {

// At most `max` bytes, cut between characters.
std::string clip(std::string_view text, size_t max) {
  return std::string(text.substr(0, dovrik_utf8_safe_len_n(text.data(), text.size(), max)));
}

using members_t = std::initializer_list<std::pair<const char*, const char*>>;

// Members without a value are left out.
char* json_object(dovrik_arena_t* arena, members_t members) {
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_begin_object(w);
  for (const auto& [key, value] : members) {
    // Callers rely on this for optional members: when next() finds that a tool can't be called,
    // "suggested_next_tool" is simply missing from the object.
    if (!value) continue;
    dovrik_json_buf_key(w, key);
    dovrik_json_buf_string(w, value);
  }
  dovrik_json_buf_end_object(w);
  return dovrik_json_buf_finish(w);
}

// How the result of a call begins that needs an approval which nobody can give, or that is refused,
// and what the model can do instead, for dovrik_tools_advice.
constexpr struct group_hints_t {
  // The row without a group ends the search and serves all kinds that have no row of their own, so
  // it must stay last.
  const char *group, *ask, *deny, *instead;
} group_hints[] = {
    {"bash", "Bash approval required.  ", "Bash blocked by policy.  ",
     "{search_files:  To read and search, there are search_files and read_file.}"},
    {"edit", "Edit approval required.  ", "Edit blocked.  ", ""},
    {"web", "Network call requires approval.  ", "Network access blocked.  ", ""},
    {"git", "VCS write requires approval.  ", "VCS write blocked.  ",
     "{git_status:  To inspect, there are git_status, git_diff and git_log.}"},
    {"svn", "VCS write requires approval.  ", "VCS write blocked.  ", ""},
    {nullptr, "Approval required in this mode.  ", "Tool blocked by policy.  ", ""},
};

// Why the call does not run and what helps.
std::string refusal_hint(const dovrik_tool_def_t* def, const dovrik_json_t* args,
                         const dovrik_tool_ctx_t* ctx, int decision) {
  const std::string_view name = def->name;
  const bool is_vcs = name.starts_with("git_") || name.starts_with("svn_");
  // Version control tools are sorted by name, so "git_commit" gives "git". A call that is shown to
  // be reading gets the general row, because the texts of the other rows speak of a write.
  const std::string_view kind = !is_vcs ? def->permission_group ?: ""
                                : dovrik_tools_call_proves_reading(def, args) ? ""
                                                                              : name.substr(0, 3);
  const group_hints_t* row = group_hints;
  while (row->group && kind != row->group) row++;
  const std::string lead = decision == DENY ? row->deny : row->ask;
  // Set by dovrik_tools_way_out. In that case the row's alternative is left off.
  bool is_ban = false;
  const std::string way = dovrik_tools_way_out(def, args, ctx, decision, &is_ban);
  return lead + way + (is_ban ? "" : row->instead);
}

// Members that come twice are a way to show one value and use another: only the first one stays, at
// every depth.
void drop_repeated_members(dovrik_json_t* node) {
  // Repeated names can hide in objects inside a list, so its items are walked too.
  if (node->type == DOVRIK_JSON_ARRAY)
    for (auto& item : std::span(node->array.items, node->array.count)) drop_repeated_members(&item);
  if (node->type != DOVRIK_JSON_OBJECT) return;
  auto& o = node->object;
  // The views point at the keys in the tree and cost no copies; the set lives for this one object.
  std::unordered_set<std::string_view> seen;
  size_t kept = 0;
  for (size_t i = 0; i < o.count; i++) {
    if (!seen.insert(o.members[i].key).second) continue;
    // `kept` is never ahead of `i`, so moving a member forward overwrites none that is still to be
    // read. {"a":1,"b":2,"a":3} becomes {"a":1,"b":2}. The member is moved first and cleaned in
    // its new place.
    o.members[kept] = o.members[i];
    drop_repeated_members(&o.members[kept++].value);
  }
  o.count = kept;
}

// Generated media that is given no absolute path goes to the configured folder. The argument itself
// changes, so that hooks, rules and the question all see the place that is written.
void place_media(dovrik_json_t* args, const char* folder, dovrik_arena_t* arena) {
  dovrik_json_t* path = dovrik_json_object_get(args, "save_to_path");
  const char* written = dovrik_json_str(path, "");
  // A missing path reads as "" and stays missing. Paths that begin with '/' or '~' already name
  // their place.
  if (!dovrik_is_set(folder) || !*written || *written == '/' || *written == '~') return;
  const char* slash = dovrik_endswith(folder, "/") ? "" : "/";
  // "/m" and "a.png" give "/m/a.png", and so do "/m/" and "a.png". When memory runs out, the path
  // stays as the model wrote it.
  if (char* placed = dovrik_arena_sprintf(arena, "%s%s%s", folder, slash, written))
    path->string = {DOVRIK_JSON_STRING, static_cast<uint32_t>(strlen(placed)), placed};
}

// Sets a boolean member, adding it when it is missing. False when memory runs out.
bool set_member(dovrik_json_t* object, const char* key, bool value, dovrik_arena_t* arena) {
  dovrik_json_t node = {};
  node.type = DOVRIK_JSON_BOOL;
  node.boolean = value;
  // The old value is replaced whatever its type, so a "dry_run" of "no" or 0 can't survive.
  if (auto* member = dovrik_json_object_get(object, key)) {
    *member = node;
    return true;
  }
  // The members are copied to an array with room for one more. The object changes only after both
  // allocations have worked, so a failure leaves it whole.
  auto& o = object->object;
  auto* members = dovrik_arena_array<dovrik_json_member_t>(arena, o.count + 1);
  char* name = dovrik_arena_strdup(arena, key);
  if (!members || !name) return false;
  std::copy_n(o.members, o.count, members);
  members[o.count] = {name, node};
  o.members = members;
  o.count++;
  return true;
}

// The code in a last line like "[exit code: 3]", else -1.
int32_t exit_code_of(std::string_view text) {
  constexpr std::string_view lead = "[exit code: ";
  // Line breaks at the end don't hide the last line. For a text of nothing else npos + 1 is 0, and
  // an empty text is left.
  text = text.substr(0, text.find_last_not_of('\n') + 1);
  text.remove_prefix(text.rfind('\n') + 1);  // none: npos + 1 is 0
  if (!text.starts_with(lead)) return -1;
  text.remove_prefix(lead.size());
  const bool negative = text.starts_with('-');
  if (negative) text.remove_prefix(1);
  const size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
  // Ten digits fit easily into 64 bits, so the sum below can't overflow. A number that reaches the
  // end of the text has no bracket behind it and doesn't count.
  if (digits == 0 || digits > 10 || digits == text.size()) return -1;
  if (text[digits] != ']' && text[digits] != ' ') return -1;
  int64_t value = 0;
  for (const char c : text.substr(0, digits)) value = value * 10 + (c - '0');
  // A number that is too large is cut to the largest code: 9999999999 becomes 2147483647.
  const auto code = int32_t(std::min<int64_t>(value, INT32_MAX));
  return negative ? -code : code;
}

// Tools whose names are a typing mistake away, or advice where to look.
std::string suggest_names(const dovrik_tool_ctx_t* ctx, const char* name) {
  // A known alias in other letters is a surer guess than a near spelling, so it is tried first.
  // Names that this context may not call are not mentioned here or below.
  if (const char* meant = dovrik_tools_alias_in_any_case(name);
      meant && dovrik_tools_can_call(ctx, meant))
    return std::string("did you mean: ") + meant;
  struct search_t {
    const dovrik_tool_ctx_t* ctx;
    const char* name;
    int best;
    int found;
    // `best` starts as the largest distance that still counts as a typing mistake: 2 for a name of
    // 6 letters, 4 for one of 12.
    std::string hint;
  } search = {ctx, name, std::max(2, int(strlen(name)) / 3), 0, ""};
  // The limit of 2 would make an empty name look like a misspelling of a very short one.
  if (*name) {
    dovrik_tools_foreach(
        [](const dovrik_tool_def_t* def, void* user) {
          auto& s = *static_cast<search_t*>(user);
          const int distance = dovrik_tools_name_distance(s.name, def->name);
          if (distance > s.best || !dovrik_tools_can_call(s.ctx, def->name)) return;
          // A nearer tool throws away the farther ones. Distances of 2, 1 and 1 leave the last two
          // names. `found` goes on counting behind the third name, but no more are added.
          if (distance < s.best || !s.found) {
            s.best = distance;
            s.found = 0;
            s.hint = "did you mean: ";
          }
          if (s.found++ < 3) s.hint += (s.found > 1 ? ", " : "") + std::string(def->name);
        },
        &search);
  }
  // The braces make the advice depend on list_tools: dovrik_tools_advice leaves the sentence out
  // when that tool can't be called.
  return search.found ? search.hint : "{list_tools:Call list_tools to discover available tools.}";
}

// One call on its way. Each step returns 0 to go on, or the code that ends the call, with the
// result filled.
struct road_t {
  const dovrik_tool_call_t* call;
  dovrik_arena_t* arena;
  dovrik_tool_ctx_t* ctx;
  dovrik_tool_result_t* result;
  // Set by find_tool, and needed by the steps behind it; `args` likewise by parse_arguments. That
  // is why the order of the steps is fixed.
  const dovrik_tool_def_t* def = nullptr;
  dovrik_json_t* args = nullptr;

  // For errors that bring their own JSON. The hint is stored as it is, so advice in braces must be
  // expanded before. Without content the result keeps the text it had.
  int stop(int code, const char* error_code, const char* hint, const char* next_tool,
           char* content) {
    result->is_error = true;
    result->error_code = error_code;
    result->hint = hint;
    result->suggested_next_tool = next_tool;
    if (content) result->content = content;
    return code;
  }

  int refuse(int code, const char* error_code, const char* hint, const char* detail) {
    // Takes the hint with its braces, as the function called here expands them. The tool is passed
    // along so that ask_user_question is not proposed as the cure for its own failure.
    dovrik_tools_result_set_error(result, arena, ctx, error_code, hint, detail, def);
    return code;
  }

  // The tool to try next, or NULL when the model can't call it.
  const char* next(const char* tool) const {
    return dovrik_tools_can_call(ctx, tool) ? tool : nullptr;
  }

  int find_tool();
  int parse_arguments();
  int force_dry_run();
  int validate();
  int permit();
  int precheck();
  int ask_user(int decision, bool insist);
  void note_edit(const dovrik_json_t* approved);
  int ask_for_hook(int decision, bool insist);
  int run_pre_hook();
  int obey_pre_hook(int status, const char* out, const char* err);
  int replace_arguments(dovrik_json_t* reply, bool insist);
  int run_handler();
  void finish_content(const dovrik_tool_truncation_t& cut);
  void add_sandbox_advice();
  void run_post_hook();
  char* hook_payload(bool finished);
};

int road_t::find_tool() {
  const char* name = dovrik_tools_canonical_name(call->name);
  // The name comes from the model and goes back into the result, so its length is limited.
  const std::string shown = clip(call->name ? call->name : "", 120);
  def = dovrik_tools_find(name);
  if (!def) {
    const char* hint = dovrik_tools_advice(ctx, arena, suggest_names(ctx, shown.c_str()).c_str());
    return stop(DOVRIK_ERR_TOOL_NOT_FOUND, "TOOL_NOT_FOUND", hint, next("list_tools"),
                json_object(arena, {{"error", "tool_not_found"},
                                    {"error_code", "TOOL_NOT_FOUND"},
                                    {"tool", shown.c_str()},
                                    {"hint", hint},
                                    {"suggested_next_tool", next("list_tools")}}));
  }
  // A call without a context has no whitelist to obey.
  if (!ctx || dovrik_tools_is_listed(def, ctx->whitelist, ctx->whitelist_count)) return 0;
  constexpr const char* hint = "This tool is not in the allowed whitelist.";
  return stop(DENY, "TOOL_WHITELIST_DENY", hint, next("list_tools"),
              json_object(arena, {{"error", "tool_not_in_whitelist"},
                                  {"error_code", "TOOL_WHITELIST_DENY"},
                                  {"tool", shown.c_str()},
                                  {"hint", hint},
                                  {"suggested_next_tool", next("list_tools")}}));
}

// Where and why a text is no JSON, so that its writer can mend just that.
std::string complaint_about(std::string_view text) {
  // The first byte that can't be part of valid JSON. With 50 good bytes the message quotes bytes
  // 11 to 50 and names byte 51, counted from 1.
  const size_t at = dovrik_json_good_until(text);
  const std::string_view before =
      text.substr(at - std::min<size_t>(at, 40), std::min<size_t>(at, 40));
  const char found = at < text.size() ? text[at] : '\0';
  // The end must be tested first: `found` is then a zero, which would otherwise pass for a control
  // character.
  const char* why =
      at == text.size() ? "the text ends too early"
      : found == '\\'   ? "a backslash in a string is written \\\\"
      : static_cast<unsigned char>(found) < 0x20
          ? "a line break in a string is written \\n, a tab \\t"
          : "a quotation mark in a string is written \\\", and members are parted by a "
            "comma";
  return "The arguments are no JSON: byte " + std::to_string(at + 1) + " of " +
         std::to_string(text.size()) + ", behind " + std::string(before) + " — " + why + ".";
}

int road_t::parse_arguments() {
  // A call without arguments is one with an empty object, so a tool that needs none can be called
  // that way.
  const char* text = call->arguments && *call->arguments ? call->arguments : "{}";
  if (dovrik_json_parse(text, arena, &args) != 0) {
    const char* hint = dovrik_arena_strdup(arena, complaint_about(text).c_str());
    return stop(DOVRIK_ERR_TOOL_SCHEMA, "ARGS_INVALID", hint, nullptr,
                json_object(arena, {{"error", "invalid_arguments_json"},
                                    {"error_code", "ARGS_INVALID"},
                                    {"hint", hint}}));
  }
  // Must come before validation and permission, so that rules, user, hook and handler all read the
  // same value.
  drop_repeated_members(args);
  // Let through on purpose: validate answers it with the message for the wrong type.
  if (args->type != DOVRIK_JSON_OBJECT) return 0;
  if (ctx && ctx->api && std::string_view(def->permission_group ?: "") == "media")
    place_media(args, ctx->api->media_output_dir, arena);
  // Models that know the shell tool by its alias also know its time limit by another name.
  if (strcmp(def->name, "bash") == 0 && strcmp(call->name, "bash") != 0 &&
      !dovrik_json_object_get(args, "timeout_ms"))
    for (size_t i = 0; i < args->object.count; i++)
      if (strcmp(args->object.members[i].key, "timeout") == 0)
        args->object.members[i].key = dovrik_arena_strdup(arena, "timeout_ms");
  return 0;
}

// In a dry run every changing tool previews, whatever the model says. One that can't must not run.
int road_t::force_dry_run() {
  // Runs again after the user or a hook has put other arguments in place, since those may lack the
  // flag. Calls that only read go on unchanged.
  if (!ctx || !ctx->dry_run || args->type != DOVRIK_JSON_OBJECT ||
      dovrik_tools_call_only_reads(def, args))
    return 0;
  dovrik_json_t* schema = nullptr;
  dovrik_json_parse(def->parameters_schema, arena, &schema);
  // The tool's own schema tells whether it has a preview. Without the property, adding the flag
  // would not keep the tool from making the change.
  if (!dovrik_json_object_get(dovrik_json_object_get(schema, "properties"), "dry_run"))
    return refuse(DENY, "PERMISSION_DENIED",
                  "This is a dry run and the tool has no preview.  Pick a tool with a dry_run "
                  "argument, or describe the change instead.",
                  "permission denied: dry run");
  if (set_member(args, "dry_run", true, arena)) return 0;
  return refuse(-ENOMEM, "OOM", "Retry with a smaller argument payload.", "out of memory");
}

int road_t::validate() {
  const char* message = nullptr;
  int rc = dovrik_tools_validate_args(def, args, arena, &message);
  // Catches a value that is no object when the tool's schema has let it pass. Later steps look up
  // members by name.
  if (rc == 0 && args->type != DOVRIK_JSON_OBJECT) {
    rc = DOVRIK_ERR_TOOL_SCHEMA;
    message = "$: expected object";
  }
  // Built-in tools take only arguments that they know.
  if (const char* stray =
          rc == 0 && def->is_mcp ? dovrik_tools_perm_stray_subject(def, args) : nullptr) {
    rc = DOVRIK_ERR_TOOL_SCHEMA;
    message = dovrik_arena_sprintf(arena, "$: unexpected property '%s'", stray);
  }
  if (rc == 0) return 0;
  const char* hint = dovrik_tools_advice(
      ctx, arena,
      (std::string(def->instead ?: "") +
       "Correct the argument and retry{tool_info: — call tool_info to see the exact schema}.")
          .c_str());
  // The message can quote the model's own arguments, so it is cut to 500 bytes.
  const std::string detail = clip(message ? message : "invalid tool arguments", 500);
  return stop(rc, "ARGS_INVALID", hint, next("tool_info"),
              json_object(arena, {{"error", "schema_validation_failed"},
                                  {"error_code", "ARGS_INVALID"},
                                  {"detail", detail.c_str()},
                                  {"hint", hint},
                                  {"suggested_next_tool", next("tool_info")}}));
}

int road_t::permit() {
  std::string why;
  const int decision = dovrik_tools_check_permission(def, args, ctx, &why);
  if (decision == 0) return 0;
  // A denial is final and is not put to the user. Other decisions are, when someone can answer;
  // otherwise the call ends here with a hint on what else would work.
  if (decision != DENY && dovrik_tools_gate_available(ctx)) return ask_user(decision, false);
  const std::string hint = refusal_hint(def, args, ctx, decision);
  return decision == DENY ? refuse(DENY, "PERMISSION_DENIED", hint.c_str(),
                                   ("permission denied" + (why.empty() ? "" : ": " + why)).c_str())
                          : refuse(decision, "PERMISSION_ASK", hint.c_str(),
                                   "permission required — awaiting user approval");
}

int road_t::precheck() {
  // Lets the tool object before the user is bothered with a call that can't succeed.
  if (!def->precheck) return 0;
  char* text = nullptr;
  // The tool gets a copy of the context, so the changes end with this call. next_tool points into
  // the result, where refuse picks up the tool's proposal.
  dovrik_tool_ctx_t own = *ctx;
  own.tool = def;
  own.next_tool = &result->suggested_next_tool;
  const int rc = def->precheck(args, arena, &own, &text, def->user);
  return rc ? refuse(rc, "TOOL_ERROR", "The tool returned an error.", text) : 0;
}

// The model and the screen know the call as it was made, and would take the rest for done.
void road_t::note_edit(const dovrik_json_t* approved) {
  const auto text_of = [&](const dovrik_json_t* node) {
    dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
    dovrik_json_buf_value(w, node);
    return dovrik_json_buf_finish(w) ?: "?";
  };
  const char* text = text_of(approved);
  // Compares the written form, so other spacing is no change. `args` still holds the old arguments
  // here, which is why ask_user calls this before it replaces them.
  if (strcmp(text, text_of(args)) == 0) return;
  // run_handler later puts this text before the result, so the model learns what really ran.
  result->arguments = text;
  dovrik_tools_progress_printf(ctx, "✎ changed to %s", text);
}

int road_t::ask_user(int decision, bool insist) {
  // A precheck that fails ends the call without a question.
  if (const int rc = precheck()) return rc;
  const dovrik_json_t* approved = args;
  // The gate may point `approved` at other arguments, which then replace ours.
  const int answer = dovrik_tools_approval_gate(def, &approved, arena, ctx, decision, insist);
  // What the user has done meanwhile is not the call's work.
  if (ctx) dovrik_read_paths_look(ctx->read_paths);
  switch (answer) {
    case DOVRIK_GATE_PROCEED:
      if (approved != args) note_edit(approved);
      args = const_cast<dovrik_json_t*>(approved);  // ours, or parsed by the gate into our arena
      // The user may have edited the flag away.
      return force_dry_run();
    case DOVRIK_GATE_EDIT_DENIED:
      return refuse(DENY, "PERMISSION_DENIED",
                    "edit_args denied after hook_pre rewrite — the edited path fell under a deny "
                    "rule that the original path did not",
                    "permission denied");
    default:
      return refuse(DENY, "PERMISSION_DENIED",
                    "The user said no.  Don't reach for the same by another way: go on without it, "
                    "or ask what they want instead.",
                    "user denied permission");
  }
}

// A question after the hook has run: it also gets to see what the user makes of the arguments.
int road_t::ask_for_hook(int decision, bool insist) {
  const dovrik_json_t* seen = args;
  // The pointer tells whether the arguments were replaced. If so, the hook runs on the new ones
  // and may ask again; this goes on until a question leaves them as they are or a step ends the
  // call.
  const int rc = ask_user(decision, insist);
  return rc || args == seen ? rc : run_pre_hook();
}

// Hooks see the tool's own name, so that one that guards "bash" also sees what the model calls
// "Bash".
char* road_t::hook_payload(bool finished) {
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_begin_object(w);
  dovrik_json_buf_key(w, "tool");
  dovrik_json_buf_string(w, def->name);
  dovrik_json_buf_key(w, "args");
  dovrik_json_buf_value(w, args);
  // Only the post hook learns whether the call failed. The output of the tool is not part of the
  // payload.
  if (finished) {
    dovrik_json_buf_key(w, "is_error");
    dovrik_json_buf_bool(w, result->is_error);
  }
  dovrik_json_buf_end_object(w);
  return dovrik_json_buf_finish(w);
}

int road_t::run_pre_hook() {
  if (!ctx->hook_pre || !*ctx->hook_pre) return 0;
  const char* payload = hook_payload(false);
  if (!payload)
    return refuse(-ENOMEM, "OOM", "Retry with a smaller argument payload.",
                  "hook_pre payload allocation failed");
  char out[4096], err[4096];
  // Starts as a failure, so that a hook that can't be started blocks the call instead of letting
  // it pass. Statuses from 126 up are turned into the same value below.
  int status = -1;
  if (dovrik_tools_run_hook(ctx->hook_pre, payload, out, sizeof out, err, sizeof err, &status,
                            ctx) != 0)
    snprintf(err, sizeof err, "the hook could not be started");
  // The shell's own codes: the command can't be run, or a signal has ended it.
  if (status >= 126) status = -1;
  return obey_pre_hook(status, out, err);
}

int road_t::obey_pre_hook(int status, const char* out, const char* err) {
  dovrik_json_t* reply = nullptr;
  dovrik_json_parse(out, arena, &reply);
  // Output that is no object counts as no reply. That is harmless for a hook that just prints
  // something, and an error only when its status promises new arguments.
  if (reply && reply->type != DOVRIK_JSON_OBJECT) reply = nullptr;
  const std::string_view decision = dovrik_json_str(dovrik_json_object_get(reply, "decision"), "");
  // Status 1, a negative status or the word "deny" each suffice. 2 brings new arguments, and the
  // others go on unless the reply says "ask". So {"decision":"deny"} with status 0 blocks the
  // call.
  if (status == 1 || status < 0 || decision == "deny") {
    const char* reason = dovrik_json_str(dovrik_json_object_get(reply, "reason"), "");
    // The hook's own reason comes first, then its error output, then a general text.
    if (!*reason)
      reason = *err ? err : status < 0 ? "hook timed out or was killed" : "no reason given";
    return refuse(DENY, "HOOK_DENIED",
                  "Operator-configured PreToolUse hook blocked this call.  Try a different tool or "
                  "argument shape.",
                  ("hook_pre denied: " + clip(dovrik_trimmed(reason, " \t\r\n"), 992)).c_str());
  }
  const bool asks = decision == "ask";
  if (asks && !dovrik_tools_gate_available(ctx))
    return refuse(ASK, "PERMISSION_ASK", "PreToolUse hook requested confirmation.",
                  "hook_pre requested ASK — awaiting user approval");
  // The hook wants a question even where the rules already allow the call, hence MUST_ASK with
  // `insist` set.
  if (status != 2) return asks ? ask_for_hook(MUST_ASK, true) : 0;
  if (!reply)
    return refuse(DOVRIK_ERR_TOOL_SCHEMA, "ARGS_INVALID",
                  "hook_pre stdout JSON must be an object when exit code is 2.",
                  "hook_pre replacement args are invalid JSON");
  return replace_arguments(reply, asks);
}

int road_t::replace_arguments(dovrik_json_t* reply, bool insist) {
  dovrik_json_t* replacement = dovrik_json_object_get(reply, "args");
  // Two forms are accepted: {"args":{"path":"a"}} or the bare {"path":"a"}. An object with a
  // "decision" but no "args" is clearly not meant as arguments and is refused, or the decision
  // would reach the tool as one.
  if (!replacement || replacement->type != DOVRIK_JSON_OBJECT) {
    if (dovrik_json_object_get(reply, "decision"))
      return refuse(DOVRIK_ERR_TOOL_SCHEMA, "ARGS_INVALID",
                    "Include an 'args' object in hook_pre stdout JSON to replace tool arguments.",
                    "hook_pre replacement args are missing");
    replacement = reply;
  }
  // Set before the checks, so that each of them judges what would run. What was found out about
  // the old arguments doesn't hold for these.
  args = replacement;
  drop_repeated_members(args);
  if (const int rc = force_dry_run()) return rc;
  const char* message = nullptr;
  if (const int rc = dovrik_tools_validate_args(def, args, arena, &message))
    return refuse(rc, "ARGS_INVALID", "hook_pre replacement args failed schema validation.",
                  message ? message : "invalid tool arguments");
  const int decision = dovrik_tools_check_permission(def, args, ctx);
  if (decision == DENY)
    return refuse(DENY, "PERMISSION_DENIED", "hook_pre replacement args still blocked by policy.",
                  "hook_pre replacement args denied permission");
  // A question that the hook asks for is not dropped because the rules are content.
  if (decision == 0 && !insist) return 0;
  if (dovrik_tools_gate_available(ctx)) return ask_for_hook(insist ? MUST_ASK : decision, insist);
  return refuse(decision, "PERMISSION_ASK", "hook_pre replacement args require approval.",
                "hook_pre replacement args require user approval");
}

int road_t::run_handler() {
  char* text = nullptr;
  dovrik_tool_truncation_t cut = {};
  // Filled only when there is a context; without one the handler gets null. As a copy it keeps the
  // caller's context unchanged.
  dovrik_tool_ctx_t own;
  if (ctx) {
    own = *ctx;
    own.tool = def;
    // Tells the handler that the question of permission has been settled by the steps before.
    own.gate_approved = true;
    own.risk_level = def->risk_level;
    // This and the pointers below let the handler write straight into the result, and into `cut`
    // for what finish_content needs.
    own.diff_out = &result->display_preview;
    own.truncation = &cut;
    own.changed = &result->changed;
    own.next_tool = &result->suggested_next_tool;
  }
  const int rc = def->handler(args, arena, ctx ? &own : nullptr, &text, def->user);

  if (text) result->content = text;
  // The handler's text becomes the detail of the error object, so it is not lost when the call
  // fails.
  if (rc != 0)
    dovrik_tools_result_set_error(result, arena, ctx, "TOOL_ERROR", "The tool returned an error.",
                                  result->content, def);
  // Output of MCP tools is not searched for markers, exit codes or sandbox trouble. The truncation
  // marker must be in place before the advice is fitted in.
  if (!def->is_mcp) finish_content(cut), add_sandbox_advice();
  if (result->arguments)
    if (char* content =
            dovrik_arena_sprintf(arena, "[The user changed the call. Only this ran: %s]\n%s",
                                 clip(result->arguments, 2000).c_str(), result->content))
      result->content = content;
  return rc;
}

void road_t::finish_content(const dovrik_tool_truncation_t& cut) {
  const char* marked = dovrik_tools_marker_kind(result->content);
  // The handler's own report counts more than a marker found in the text, as it also has the
  // sizes. A marker is added only when there is none, so it doesn't stand there twice.
  if (cut.set) {
    result->truncated = true;
    result->truncation_kind = cut.kind;
    result->captured = cut.captured;
    result->total = cut.total;
    result->total_known = cut.total_known;
    result->truncation_hint = cut.hint;
    if (!marked) {
      // Puts the marker on a line of its own. An unknown total is passed on as 0.
      const size_t len = strlen(result->content);
      char* content = dovrik_arena_sprintf(
          arena, "%s%s%s", result->content, len && result->content[len - 1] != '\n' ? "\n" : "",
          dovrik_tools_truncation_marker(arena, cut.kind, cut.captured,
                                         cut.total_known ? cut.total : 0, cut.hint));
      if (content) result->content = content;
    }
  } else if (marked) {
    result->truncated = true;
    result->truncation_kind = marked;
  }
  result->exit_code = exit_code_of(result->content);
}

// The advice stands behind the output, but before the repeated errors and the exit code, which end
// the result of a command.
void road_t::add_sandbox_advice() {
  std::string advice = dovrik_sandbox_advice(ctx, def, args, *result);
  if (advice.empty()) return;
  std::string content = result->content;
  // The earlier of the two places wins; without an exit code rfind gives npos, which is larger
  // than a real position. In "out\n[exit code: 1]" it finds 3, the line break, so the advice lands
  // behind "out" and the code stays on the last line.
  const size_t end =
      std::min(dovrik_error_echo_find(content).begin, content.rfind("\n[exit code: "));
  advice.pop_back();
  if (end > 0 && content[end - 1] != '\n') advice.insert(0, "\n");
  if (char* text = dovrik_arena_strdup(arena, content.insert(end, advice).c_str()))
    result->content = text;
}

void road_t::run_post_hook() {
  // Reached only by calls whose handler has run, whether it failed or not.
  if (!ctx || !ctx->hook_post || !*ctx->hook_post) return;
  const char* payload = hook_payload(true);
  if (!payload)
    return dovrik_tools_progress_printf(ctx,
                                        "dovrik: hook_post payload allocation failed — skipping.");
  char out[256], err[256];
  int status = 0;
  // The work is done, so a hook that can't be started is only reported. Its output and status
  // change nothing in the result.
  if (dovrik_tools_run_hook(ctx->hook_post, payload, out, sizeof out, err, sizeof err, &status,
                            ctx) != 0)
    dovrik_tools_progress_printf(ctx, "dovrik: hook_post spawn failed — skipping.");
}

}  // namespace

char* dovrik_tools_error_json(dovrik_arena_t* arena, const char* error_code, const char* hint,
                              const char* detail, const char* next_tool) {
  constexpr size_t max = 8000;
  std::string text = clip(detail ? detail : "", max);
  // A byte left behind the clipped text means that something was cut. 9000 ASCII bytes keep 8000
  // and a note about 1000. The test for a null detail must come first.
  if (detail && detail[text.size()])
    text += "\n[… " + std::to_string(strlen(detail) - text.size()) + " bytes left out …]";
  return json_object(arena, {{"error_code", error_code},
                             {"hint", hint},
                             {"detail", text.c_str()},
                             {"suggested_next_tool", next_tool}});
}

void dovrik_tools_result_set_error(dovrik_tool_result_t* result, dovrik_arena_t* arena,
                                   const dovrik_tool_ctx_t* ctx, const char* error_code,
                                   const char* hint, const char* detail,
                                   const dovrik_tool_def_t* failed) {
  static constexpr char ask[] = "ask_user_question";
  // A tool that was proposed earlier, for instance by the handler, is kept; asking the user is the
  // default. The comparison below is by address, so it drops this default only.
  const char* next_tool = result->suggested_next_tool ?: ask;
  // Nobody answers where nobody is, nor for the tool that has just failed to ask.
  if (next_tool == ask &&
      ((failed && strcmp(failed->name, ask) == 0) || (ctx && ctx->services && !ctx->interactive)))
    next_tool = nullptr;
  result->is_error = true;
  result->error_code = error_code;
  // Expanded here for all callers, which can pass hints with tool names in braces.
  result->hint = dovrik_tools_advice(ctx, arena, hint);
  result->suggested_next_tool =
      next_tool && dovrik_tools_can_call(ctx, next_tool) ? next_tool : nullptr;
  char* content =
      dovrik_tools_error_json(arena, error_code, result->hint, detail, result->suggested_next_tool);
  // Without memory for the object the bare detail has to do, and without that the old content
  // stays. `detail` may be that same content, so it is replaced last.
  if (!content) content = dovrik_arena_strdup(arena, detail);
  if (content) result->content = content;
}

int dovrik_tools_dispatch(const dovrik_tool_call_t* call, dovrik_arena_t* arena,
                          dovrik_tool_ctx_t* ctx, dovrik_tool_result_t* result) {
  // Content is thus never null on the way, and later steps can measure and search it without a
  // check.
  static char nothing[] = "";
  *result = {};
  // Means that no exit code is known; 0 would read as success.
  result->exit_code = -1;
  result->call_id = call->id;
  result->content = nothing;
  road_t road = {call, arena, ctx, result};
  dovrik_tools_settled_paths_t paths;
  // Rules and user judge the arguments in the form in which they will run. Only the hook comes
  // later: what it changes is checked and judged anew.
  for (const auto step : {&road_t::find_tool, &road_t::parse_arguments, &road_t::force_dry_run,
                          &road_t::validate, &road_t::permit})
    if (const int rc = (road.*step)()) return rc;
  if (ctx)
    if (const int rc = road.run_pre_hook()) return rc;
  // Comes after the last step that can change the arguments and right before the tool runs.
  paths.settle();
  const int rc = road.run_handler();
  road.run_post_hook();
  // Comes last, when the text has its final form with marker, advice and notes. Tools marked
  // never_stored skip it.
  if (!road.def->never_stored) dovrik_tools_spill_result(result, arena);
  return rc;
}
