// The tools that tell the model of its own situation: which tools it has, how full its window is,
// what the tree defines. And `suggestion`, whose calls the turn loop answers by itself.
#include <algorithm>
#include <cctype>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

#include "base/arena.h"
#include "base/fnmatch.h"
#include "base/json.h"
#include "base/utf8.h"
#include "packs/files/lsp_pack.h"
#include "packs/pack_call.h"
#include "servers/lsp/lsp_queries.h"
#include "state/map/repomap.h"
#include "tools/files/read_paths.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_advice.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"
#include "tools/tool_results.h"

namespace {

// Spelled as JSON wants it, since the results go into JSON as well as into plain text.
const char* truth(bool value) {
  return value ? "true" : "false";
}

// The name by which the model calls a tool. That of a server's tool stands here with a colon, which
// no request may have in a name.
std::string called(const dovrik_tool_def_t& def) {
  // The buffer ends with this function, so the name is returned as a string of its own.
  char name[DOVRIK_TOOL_API_NAME_CAP];
  dovrik_tools_api_name(&def, name);
  return name;
}

// Checks the call and echoes it. A bad one is answered with 0 as well, so only the "error" member
// in the text tells it from a good one.
int dovrik_tool_suggestion(const dovrik_pack_call_t& call) {
  const char* type = dovrik_json_str(dovrik_json_object_get(call.args, "type"), nullptr);
  const char* text = dovrik_json_str(dovrik_json_object_get(call.args, "text"), nullptr);
  const char* error = nullptr;
  // Comes before the test of the fields; otherwise arguments that are no object would be reported
  // as missing fields.
  if (!call.args || call.args->type != DOVRIK_JSON_OBJECT)
    error = "invalid_arguments";
  else if (!type || !text)
    error = "missing required field: type, text";
  else if (strcmp(type, "prompt") != 0 && strcmp(type, "caution") != 0 && strcmp(type, "info") != 0)
    error = "unknown type value";
  return error ? call.answer(0, R"({"error":"%s"})", error)
               : call.answer(0, "[suggestion: %s] %s", type, text);
}

// What language servers know of the query's first word of three letters or more; "" when they
// can't say. The map does without, and starts none: a server may run the project's own programs.
std::string lsp_rows_for(const char* query, const dovrik_tool_ctx_t* ctx) {
  // A longer word is asked for by its first 63 bytes.
  constexpr size_t max_word = 63;
  // Takes an unsigned char because isalnum is undefined for negative values, which the bytes of
  // non-ASCII text can have in a plain char.
  const auto is_inner = [](unsigned char c) { return c == '_' || isalnum(c); };
  // Each pass either takes the word at the front or steps over it. In "is a 3dmodel" the words
  // "is" and "a" are too short, the 3 can't begin a word, and so "dmodel" is asked for.
  for (std::string_view rest = query; dovrik_lsp_is_active() && !rest.empty();) {
    size_t length = 0;
    if (!isdigit(static_cast<unsigned char>(rest[0])))
      length = size_t(std::find_if_not(rest.begin(), rest.end(), is_inner) - rest.begin());
    if (length > 2) {
      const std::string word(rest.substr(0, std::min(length, max_word)));
      dovrik_lsp_answer_t answer;
      // A failed query ends the search; no later word is tried in its place.
      if (dovrik_lsp_workspace_symbol(word.c_str(), &answer, false) != 0) break;
      return dovrik_lsp_readable_rows(ctx, answer.text);
    }
    // At least one byte goes, or the loop would stand still at a space or a digit.
    rest.remove_prefix(std::max<size_t>(length, 1));
  }
  return "";
}

// Gets the map from the session's services if there are any, and else generates it directly. Both
// ways are given the same query, token limit and rows of the language servers.
int dovrik_tool_repository_map(const dovrik_pack_call_t& call) {
  const char* query = call.str("query");
  const std::string rows = lsp_rows_for(query, call.ctx);
  // Points into `rows`, which therefore has to live until the map is made.
  const char* lsp_rows = rows.c_str();
  // Without a context the limit is passed on as 0.
  const int tokens = call.ctx ? call.ctx->map_tokens : 0;
  const char* map =
      call.ctx && call.ctx->services
          ? call.ctx->services->repomap(call.ctx->services_user, call.arena, query, tokens,
                                        lsp_rows, call.ctx)
          : dovrik_repomap_generate_with_lsp(call.arena, query, tokens, lsp_rows, call.ctx);
  // Null stands for both failures, so the interrupt is asked about afterwards to tell them apart.
  if (!map)
    return call.answer(-1, "repository_map: %s",
                       dovrik_tools_interrupted(call.ctx) ? "interrupted" : "out of memory");
  // A colon at the end of a line is taken as the sign that the map lists symbols. A text without
  // one is not dropped, but put behind the message below.
  if (strstr(map, ":\n")) return call.answer(0, "%s", map);
  return call.answer(
      0,
      "No symbols found. The repository may be empty or contain only unsupported file types.%s%s",
      *map ? "\n" : "", map);  // what was not searched
}

// Builds the inside of a JSON array, which the caller puts into brackets. It stops at five
// entries, at the end of the set or at the first entry that does not fit, whichever comes first.
std::string read_paths_sample(const dovrik_read_paths_t* read, dovrik_arena_t* arena) {
  constexpr size_t max_entries = 5, max_bytes = 1535;
  std::string sample;
  const char* path;
  int64_t mtime_ns;
  for (size_t i = 0; i < max_entries && dovrik_read_paths_entry(read, i, &path, &mtime_ns) == 0;
       i++) {
    // The comma may hang on `i` alone, because the loop ends at the first entry that does not fit:
    // any entry after the first has one written before it. The time is cut down to whole seconds.
    const std::string entry = std::string(i ? "," : "") + R"({"path":")" +
                              dovrik_json_arena_escape(arena, path) + R"(","mtime":)" +
                              std::to_string(mtime_ns / 1'000'000'000) + "}";
    // Entries go in whole or not at all, so the JSON stays well-formed.
    if (sample.size() + entry.size() > max_bytes) break;
    sample += entry;
  }
  return sample;
}

// Turns the counters of the context into one flat JSON object, with a sample of the paths read so
// far at its end.
int dovrik_tool_session_status(const dovrik_pack_call_t& call) {
  if (!call.ctx) return call.answer(-1, "context_status: dispatch context unavailable");
  const dovrik_tool_stats_t& s = call.ctx->stats;
  // Both get the same signed type, as std::min and the table below need it.
  const auto budget = static_cast<int64_t>(s.budget), used = static_cast<int64_t>(s.token_estimate);
  // A new figure needs only a row here. used_pct is held to 0 to 100: 2000 tokens of a budget of
  // 8000 give 25, 9000 still give 100, and a budget of 0 gives 0 instead of a division by zero.
  // Where no bytes_per_token is known, 4 is reported.
  const struct {
    const char* key;
    int64_t value;
  } figures[] = {
      {"budget_max", budget},
      {"token_estimate", used},
      {"bytes_per_token", s.bytes_per_token ?: 4},
      {"used_pct", budget ? std::min(used, budget) * 100 / budget : 0},
      {"rounds", s.rounds},
      {"tokens_in", s.tokens_in},
      {"tokens_out", s.tokens_out},
      {"tokens_reasoning", s.tokens_reasoning},
      {"tokens_cached", s.tokens_cached},
      {"last_prompt_tokens", s.last_prompt_tokens},
      {"read_paths_count", static_cast<int64_t>(dovrik_read_paths_count(call.ctx->read_paths))},
  };
  // Each member may end with a comma, since read_paths_sample always follows. The keys are plain
  // constants and need no escaping.
  std::string members;
  for (const auto& figure : figures)
    members += std::string("\"") + figure.key + "\":" + std::to_string(figure.value) + ",";
  return call.answer(0, R"({%s"read_paths_sample":[%s]})", members.c_str(),
                     read_paths_sample(call.ctx->read_paths, call.arena).c_str());
}

// The tools that a call of list_tools asks for. Every name of them reaches the model in one answer:
// where that would be too long, the descriptions get shorter, and then all else goes but the names.
struct listing_t {
  // The schema of list_tools tells the model this number too, so the two have to change together.
  static constexpr size_t max_description = 240;
  static constexpr size_t max_bytes =
      DOVRIK_TOOL_RESULT_MAX - 300;  // leaves room for the last line

  // dovrik_tool_list_tools fills these members by position, so their order must match its list.
  bool include_mcp, verbose;
  // "" means that the filter is off.
  const char *group, *name_glob;
  dovrik_tool_ctx_t* ctx;
  dovrik_arena_t* arena;
  // Points to the registered definitions themselves, not to copies.
  std::vector<const dovrik_tool_def_t*> tools = {};

  // Called once for each registered tool; a tool has to pass all the filters that are set. One
  // without a group counts as being in "", which no group filter matches.
  void add(const dovrik_tool_def_t* def) {
    // The glob may fit either the registered name or the one the model calls it by, as the two
    // differ for a server's tool.
    if ((def->is_mcp && !include_mcp) ||
        (*group && strcmp(group, def->permission_group ?: "") != 0) ||
        (*name_glob && dovrik_fnmatch(name_glob, def->name, 0) != 0 &&
         dovrik_fnmatch(name_glob, called(*def).c_str(), 0) != 0))
      return;
    tools.push_back(def);
  }

  // Tries up to three forms, from the richest to the barest, and returns the first that fits.
  // Whoever asks for verbose gets whole descriptions whatever their length.
  std::string text() const {
    std::string full = lines(verbose ? SIZE_MAX : max_description, true);
    if (verbose || full.size() <= max_bytes) return full;
    constexpr const char* advice =
        R"({"note":"shortened to fit; tool_info has the rest of a tool, group and name_glob narrow )"
        R"(the list"})"
        "\n";
    // The size of the lines without flags or descriptions. What it leaves of max_bytes is shared
    // out evenly: 5000 spare bytes and 50 tools give each description 100. The list can't be empty
    // at the division, since an empty one has already been returned above.
    const size_t bare = lines(0, false).size();
    if (bare <= max_bytes) return lines((max_bytes - bare) / tools.size(), false) + advice;
    // The last resort is one JSON string with all names, separated by spaces. The test for a
    // closing quote is true while only the opening one is there, so the first name gets no space
    // before it.
    std::string names = R"({"names":")";
    // Counts names that found no room. A shorter name further on may still get in, so those
    // missing need not be the last.
    size_t dropped = 0;
    for (const dovrik_tool_def_t* def : tools)
      if (const std::string name = called(*def); names.size() + name.size() < max_bytes)
        names += std::string(names.ends_with('"') ? "" : " ") + escaped(name.c_str());
      else
        dropped++;
    names += "\"}\n";
    if (dropped) names += R"({"truncated":true,"dropped":)" + std::to_string(dropped) + "}\n";
    return names + advice;
  }

 private:
  // The escaped text lives in the arena, so it is good only as long as the caller's scratch scope.
  const char* escaped(const char* text) const { return dovrik_json_arena_escape(arena, text); }

  // Builds the whole text anew on each call, and text() may call it three times with different
  // limits.
  std::string lines(size_t description_max, bool with_flags) const {
    std::string text;
    for (const dovrik_tool_def_t* def : tools) text += line(*def, description_max, with_flags);
    return text;
  }

  std::string line(const dovrik_tool_def_t& def, size_t description_max, bool with_flags) const {
    std::string description = dovrik_tools_describe(ctx, arena, &def) ?: "";
    // The dots count towards the limit: at 240 bytes, up to 237 of the text remain, then "...". A
    // limit of 3 or less leaves nothing, which is how text() measures the bare lines with 0. `max`
    // keeps the unsigned subtraction from wrapping round.
    if (description.size() > description_max)
      description.replace(
          dovrik_utf8_safe_len(description.c_str(), std::max<size_t>(description_max, 3) - 3),
          description.npos, description_max > 3 ? "..." : "");
    // The description is escaped after it was cut, so that no escape sequence can be split.
    std::string text = std::string(R"({"name":")") + escaped(called(def).c_str()) +
                       R"(","description":")" + escaped(description.c_str()) + '"';
    // The shortened form goes without these, which leaves more room for descriptions.
    if (with_flags)
      text += std::string(R"(,"read_only":)") + truth(def.is_read_only) + R"(,"destructive":)" +
              truth(def.is_destructive) + R"(,"mcp":)" + truth(def.is_mcp) + R"(,"risk":)" +
              std::to_string(def.risk_level) + R"(,"group":")" +
              escaped(def.permission_group ?: "") + '"';
    return text + "}\n";
  }
};

// Collects the tools that pass the filters and answers with the text that listing_t makes of them.
int dovrik_tool_list_tools(const dovrik_pack_call_t& call) {
  const dovrik_arena_scope_t scratch;
  if (!scratch) return call.answer(-1, "out of memory");
  listing_t list = {call.flag("include_mcp", true),
                    call.flag("verbose"),
                    call.str("group"),
                    call.str("name_glob"),
                    call.ctx,
                    scratch};
  // The callback takes a plain pointer for its data, so the list travels through `user` and is
  // cast back.
  dovrik_tools_foreach(
      [](const dovrik_tool_def_t* def, void* user) { static_cast<listing_t*>(user)->add(def); },
      &list);
  // When filters leave nothing, the answer repeats them, so that the model sees what it asked for
  // instead of an empty text.
  if (list.tools.empty() && (*list.group || *list.name_glob))
    return call.answer(0, "{\"matched\":0,\"group\":\"%s\",\"name_glob\":\"%s\"}\n",
                       dovrik_json_arena_escape(scratch, list.group),
                       dovrik_json_arena_escape(scratch, list.name_glob));
  return call.answer(0, "%s", list.text().c_str());
}

// Finds one tool and prints its record as text or, if asked, as one JSON object. An unknown name
// is an error of the arguments.
int dovrik_tool_tool_info(const dovrik_pack_call_t& call) {
  const char* name = call.str("name");
  if (!*name) return call.missing("name");
  // Stays null for a tool that is registered, as the second lookup then does not run. That lookup
  // names the command a tool lacks, and from this alone "available" is worked out below.
  const char* missing = nullptr;
  const dovrik_tool_def_t* def =
      dovrik_tools_find(name) ?: dovrik_tools_optional_family_of(name, &missing);
  if (!def)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "tool_info: no tool named '%s' (try list_tools)",
                       name);
  const char* description = dovrik_tools_describe(call.ctx, call.arena, def);
  // Any other format, also none, gets the text form.
  if (strcmp(call.str("format"), "json") == 0) {
    const auto escaped = [&](const char* text) {
      return dovrik_json_arena_escape(call.arena, text);
    };
    // The schema goes in unescaped because it is JSON itself, so it has to be well-formed for the
    // whole answer to be; "{}" takes its place where there is none.
    return call.answer(
        0,
        R"({"name":"%s","group":"%s","risk":%d,"read_only":%s,"destructive":%s,)"
        R"("concurrency_safe":%s,"mcp":%s,"hidden":%s,"available":%s,"missing_command":"%s",)"
        R"("description":"%s","parameters_schema":%s})",
        escaped(called(*def).c_str()), escaped(def->permission_group), def->risk_level,
        truth(def->is_read_only), truth(def->is_destructive), truth(def->concurrency_safe),
        truth(def->is_mcp), truth(def->hidden), truth(!missing), escaped(missing),
        escaped(description), def->parameters_schema ?: "{}");
  }
  // Empty for a tool that is available, so the line then drops out of the text altogether. It
  // brings its own line break for that reason.
  const std::string unavailable =
      missing ? std::string("available: false (missing command: ") + missing + ")\n" : "";
  return call.answer(
      0,
      "name: %s\ngroup: %s\nrisk: %d\nread_only: %s\ndestructive: %s\nconcurrency_safe: %s\n"
      "mcp: %s\nhidden: %s\n%sdescription:\n  %s\nparameters_schema:\n  %s\n",
      called(*def).c_str(), def->permission_group ?: "", def->risk_level, truth(def->is_read_only),
      truth(def->is_destructive), truth(def->concurrency_safe), truth(def->is_mcp),
      truth(def->hidden), unavailable.c_str(), description ?: "(no description)",
      def->parameters_schema ?: "(no schema)");
}

// What the descriptions promise is made by the handlers above: the fields named for list_tools are
// those that line() writes, and tool_info's two formats are those it tells apart. A change to one
// side needs the other.
constexpr dovrik_tool_def_t meta_tools[] = {
    {
        .name = "suggestion",
        .description =
            "Suggest a next prompt, a caution or an info to the user. Optional, and only at the "
            "very end of your turn. It is one-way: do not act on it or assume that the user "
            "agrees. At most one call of each type a turn; combine all items into one text.",
        .parameters_schema = R"json({"type":"object","properties":{
"type":{"type":"string","enum":["prompt","caution","info"]},
"text":{"type":"string","minLength":1,"description":"For prompt: an input that the user can send as it is, in their language; not a question"}
},"required":["type","text"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_suggestion>,
        .state = PURE,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
        .hidden = true,
    },
    {
        .name = "repository_map",
        .description =
            "List the functions, structs, classes and methods of the working tree with file and "
            "line, ordered by relevance to the query. Call it before writing new code, to find "
            "what exists. Knows C, C++, Python, Go, JavaScript, TypeScript, Rust, Java, Ruby, C#, "
            "PHP, Swift, Kotlin and Shell.",
        .parameters_schema = R"json({"type":"object","properties":{
"query":{"type":"string","description":"A symbol's name, or keywords of names and paths; omit for an overview"}
},"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_repository_map>,
        .state = FS_READ,
        .brief = {"Find where functions, classes and types are defined, by name or keywords. "
                  "Without a query: an overview.",
                  "query"},
        .concurrency_safe = true,
        .one_at_a_time = true,  // its cache has no lock
        .is_read_only = true,
        .permission_group = "read",
        .touches = {.list = [](const dovrik_json_t*,
                               dovrik_touches_t* out) { out->add(DOVRIK_TOUCH_READ, "."); }},
    },
    {
        .name = "session_status",
        .description =
            "Return a JSON snapshot of the current conversation's token usage and budget. Use this "
            "to decide whether to compact or trim context. Read-only and free; safe to call any "
            "time.",
        .parameters_schema = R"({"type":"object","properties":{},"additionalProperties":false})",
        .handler = dovrik_pack_handler<dovrik_tool_session_status>,
        .state = SESSION,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
    },
    {
        .name = "list_tools",
        .description =
            "List the tools, one JSON object a line: name, description, read_only, destructive, "
            "mcp, risk, group. tool_info has a tool's full schema, session_status the budget.",
        .parameters_schema = R"json({"type":"object","properties":{
"include_mcp":{"type":"boolean","default":true},
"group":{"type":"string","description":"Only this permission group: read, edit, web, bash, or that of an MCP server"},
"name_glob":{"type":"string","description":"Only names that match, e.g. git_* or *_log"},
"verbose":{"type":"boolean","default":false,"description":"Whole descriptions, not their first 240 characters"}
},"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_list_tools>,
        .state = SESSION,
        .brief = {"List tools with what they do. name_glob selects by name, e.g. pdf_*.",
                  "name_glob"},
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
    },
    {
        .name = "tool_info",
        .description =
            "Show one tool's full record: description, parameters_schema and metadata. Also knows "
            "tools that are unavailable because their command is missing.",
        .parameters_schema = R"json({"type":"object","properties":{
"name":{"type":"string","description":"Exact, case-sensitive"},
"format":{"type":"string","enum":["text","json"],"default":"text","description":"json: one object with the schema inlined, for json_extract"}
},"required":["name"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_tool_info>,
        .state = SESSION,
        .brief = {"Describe a tool in full. It is then among yours from the next reply on.",
                  "name"},
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
    },
};

}  // namespace

// Passes on the result of the registration as it is. The table is static, so its entries can be
// pointed to for the whole run, as listing_t does.
int dovrik_tools_register_meta() {
  return dovrik_tools_register_all(meta_tools, std::size(meta_tools));
}
