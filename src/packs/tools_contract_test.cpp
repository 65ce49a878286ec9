// What every built-in tool must keep to, whoever wrote it.

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>

#include "packs/files/lsp_pack.h"
#include "packs/pack_testing.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_class.h"
#include "tools/tool_registry.h"
#include "tools/tool_testing.h"

namespace {

// Checks the registered tools in three ways. The predicates in this table look at each definition,
// except those of MCP tools, and the first tool that breaks one is named. A set of calls then
// shows that previews and edits don't reveal files that may not be read. Finally reading_calls_t
// makes up arguments from each schema, runs what counts as reading and compares checksums of the
// project. The tools must be registered first, since the definitions come from the registry.
constexpr struct {
  const char* name;
  bool (*holds)(const dovrik_tool_def_t& def);
} rules[] = {
    {"the schema forbids unknown arguments",
     [](const dovrik_tool_def_t& def) {
       // This compares text, so a schema has to be written without a space after the colon. The
       // second search keeps a nested object from allowing what the outer one forbids.
       return strstr(def.parameters_schema, "\"additionalProperties\":false") &&
              !strstr(def.parameters_schema, "\"additionalProperties\":true");
     }},
    {"what changes something carries a risk",
     [](const dovrik_tool_def_t& def) {
       // A tool marked both read-only and destructive needs a risk level too.
       return (def.is_read_only && !def.is_destructive) || def.risk_level != DOVRIK_RISK_NONE;
     }},
    {"what changes files has a dry run, except in version control",
     [](const dovrik_tool_def_t& def) {
       return (def.state != FS_WRITE && !def.touches.writes) || def.place == DOVRIK_PLACE_GIT ||
              def.place == DOVRIK_PLACE_SVN || strstr(def.parameters_schema, "\"dry_run\"");
     }},
    {"names are snake_case",
     [](const dovrik_tool_def_t& def) {
       // strspn gives the index of the first character outside the set. For "read_file" that is
       // the terminating zero, for "read-file" the dash at index 4. The test of the first
       // character also rejects an empty name.
       return *def.name >= 'a' && *def.name <= 'z' &&
              !def.name[strspn(def.name, "abcdefghijklmnopqrstuvwxyz0123456789_")];
     }},
    {"the permission group is known",
     [](const dovrik_tool_def_t& def) {
       return !def.permission_group ||
              dovrik_config_is_perm_group(def.permission_group, strlen(def.permission_group));
     }},
    {"every path, command and URL is declared (tools/permission/tool_touches.h)",
     [](const dovrik_tool_def_t& def) {
       const std::string name = dovrik_test_touches_mismatch(&def);
       if (!name.empty()) printf("# %s: look at the argument \"%s\"\n", def.name, name.c_str());
       return name.empty();
     }},
    {"the record says what the tool works on (.state, see tools/tool.h)",
     [](const dovrik_tool_def_t& def) { return def.state != DOVRIK_TOOL_UNCLASSED; }},
    {"no name is too long for endpoints",
     [](const dovrik_tool_def_t& def) { return strlen(def.name) <= 64; }},
};

// A diff shows the file, and so does whether a text is found in it. Each file here may be written,
// but not read.
constexpr dovrik_pack_case_t unreadable[] = {
    {"write_file previews no secret", "", "write_file",
     R"({"file_path":".ssh/work","content":"","dry_run":true})", "-hidden"},
    {"nor a file under a rule", "", "write_file",
     R"({"file_path":"no","content":"","dry_run":true})", "-hidden"},
    {"edit_file", "", "edit_file",
     R"({"file_path":"no","old_string":"h","new_string":"","dry_run":true})", "!denied"},
    {"multi_edit", "", "multi_edit",
     R"({"file_path":".ssh/work","edits":[{"old_string":"h","new_string":""}]})", "!denied"},
    {"edit_files", "", "edit_files",
     R"({"edits":[{"path":"no","old_string":"h","new_string":""}],"dry_run":true})", "!denied"},
    {"apply_context_patch", "", "apply_context_patch",
     R"({"patch":"*** Begin Patch\n*** Update File: no\n@@\n-hidden\n+x\n*** End Patch\n"})",
     "!denied"},
    {"apply_unified_diff", "", "apply_unified_diff",
     R"({"patch":"--- a/no\n+++ b/no\n@@ -1 +1 @@\n-hidden\n+x\n"})", "!denied"},
};

// Both files hold "hidden", and the edits look for text that is really there, so a refusal can't
// be mistaken for a failed match. Only "no" gets a rule; .ssh/work has to be withheld without one.
void test_unreadable_files() {
  dovrik_pack_project_t project("mkdir .ssh && echo hidden | tee no >.ssh/work");
  const auto rules = std::make_unique<dovrik_perm_table_t>();
  dovrik_tools_perm_rule_add(rules.get(), "read_file", "no", DOVRIK_PERM_DECISION_DENY);
  project.ctx.perm.session_rules = rules.get();
  project.run(unreadable);
}

// Whatever counts as reading must change nothing and need no answer. Each tool is called with each
// of its operations, in a project where "topic" is a file, a branch, a tag and a remote.
class reading_calls_t {
 public:
  // Counts the calls that were really made. The test demands a minimum, or it would also pass if
  // the filters in try_call skipped everything.
  int count = 0;
  // The first complaint, empty while all is well. Once it is set, the later checks are skipped.
  std::string offender;

  // Builds a usual set of arguments from the schema, calls the tool with it, and then once more
  // for each variant: true for a boolean, and each value of an enum. Variants are made of "op" and
  // "action", or of all properties if the tool only reads.
  void try_tool(const dovrik_tool_def_t* def) {
    const dovrik_arena_scope_t arena;
    dovrik_json_t* schema = nullptr;
    dovrik_json_parse(def->parameters_schema, arena, &schema);
    const dovrik_json_t* known = dovrik_json_object_get(schema, "properties");
    std::string usual;
    const int calls_before = count;
    const dovrik_json_t* required = dovrik_json_object_get(schema, "required");
    for (size_t i = 0; const dovrik_json_t* name = dovrik_json_array_get(required, i); i++)
      usual += member(known, dovrik_json_str(name, ""));
    // These are often optional, but without them a tool may have nothing to look at. A name that
    // is already among the required ones isn't added twice.
    for (const char* name : {"name", "path", "index"})
      if (usual.find(std::string("\"") + name + "\":") == usual.npos) usual += member(known, name);
    try_call(def, usual);
    for (const auto& [name, rule] : std::span(known->object.members, known->object.count)) {
      const bool chooses =
          def->only_reads || strcmp(name, "op") == 0 || strcmp(name, "action") == 0;
      if (!chooses) continue;
      const std::string key = std::string("\"") + name + "\":";
      if (type_of(&rule) == "boolean") try_call(def, key + "true," + usual);
      const dovrik_json_t* values = dovrik_json_object_get(&rule, "enum");
      // The variant goes in front, because the first of two equal keys counts: with
      // "op":"show","op":"list" the call is a show.
      for (size_t i = 0; const dovrik_json_t* value = dovrik_json_array_get(values, i); i++)
        try_call(def, key + "\"" + dovrik_json_str(value, "") + "\"," + usual);
    }
    // The project is never reset, so after one change every later tool would seem guilty; hence
    // only the first is named. state() starts a shell and therefore stands last in the condition.
    const bool ran = count > calls_before && def->state != PURE && def->state != SESSION;
    if (ran && offender.empty() && state() != before_)
      offender = std::string(def->name) + " changes something";
  }

 private:
  static std::string_view type_of(const dovrik_json_t* rule) {
    return dovrik_json_str(dovrik_json_object_get(rule, "type"), "string");
  }

  // Gives one argument with a trailing comma, such as "path":"topic", or "index":0, and an empty
  // string if the schema doesn't know the name. A text with an enum gets its first value.
  static std::string member(const dovrik_json_t* known, const char* name) {
    const dovrik_json_t* rule = dovrik_json_object_get(known, name);
    if (!rule) return "";
    const std::string_view type = type_of(rule);
    const dovrik_json_t* values = dovrik_json_object_get(rule, "enum");
    const char* text = dovrik_json_str(dovrik_json_array_get(values, 0), "topic");
    return std::string("\"") + name + "\":" +
           (type == "integer" || type == "number" ? "0"
            : type == "array"                     ? "[\"topic\"]"
            : type == "object"                    ? "{}"
                                                  : "\"" + std::string(text) + "\"") +
           ",";
  }

  void try_call(const dovrik_tool_def_t* def, std::string arguments) {
    if (arguments.ends_with(',')) arguments.pop_back();
    arguments = "{" + arguments + "}";
    const dovrik_arena_scope_t arena;
    dovrik_json_t* args = nullptr;
    dovrik_json_parse(arguments, arena, &args);
    // Whatever may write is left out here, not reported: the same tool can read with one operation
    // and write with another.
    if (!dovrik_tools_call_only_reads(def, args)) return;
    const bool connects = dovrik_tools_call_uses_network(def, args);
    // Git may connect, because its remote "topic" is the folder ../bare. Such calls are run, but
    // not asked about below.
    if (connects && def->place != DOVRIK_PLACE_GIT) return;
    for (const int mode : {DOVRIK_PERMISSION_MODE_ASK, DOVRIK_PERMISSION_MODE_PLAN})
      if (!connects && offender.empty() && project_.decide(def->name, arguments.c_str(), mode) != 0)
        offender = std::string(def->name) + " asks about " + arguments;
    const dovrik_test_quiet_t quiet;
    // The answer doesn't matter. A call that fails on the made-up arguments must leave the project
    // unchanged as well.
    project_.call(def->name, arguments);
    count++;
  }

  // What git and svn keep for themselves may change.
  static std::string state() {
    int code;
    // Packing the parent folder includes ../bare and ../repo, so changes there are noticed too.
    // With all times set to 0, merely rewriting a file with the same content makes no difference.
    return dovrik_test_shell(
        "tar -C .. -cf - --mtime=@0 --exclude=.svn --exclude=.git/objects --exclude=FETCH_HEAD "
        "--exclude=refs/remotes . | cksum",
        &code);
  }

  // The file holds 1 in the commit, 2 in the stash and 3 in the working copy, so that commands
  // which show differences or stashes have something to work on.
  dovrik_pack_project_t project_{
      "git init -qb main; git config user.name T; git config user.email t@t; echo 1 >topic;"
      "git add .; git commit -qm topic; echo 2 >topic; git stash -q; echo 3 >topic;"
      "git branch topic; git tag topic; git clone -q --bare . ../bare; git remote add topic "
      "../bare;"
      "svnadmin create ../repo && svn co -q file://$(realpath ../repo) . && svn add -q topic"};
  // Must be declared after project_: members are initialized in this order, and the checksum has
  // to be taken once the project is set up.
  const std::string before_ = state();
};

void test_reading_calls() {
  reading_calls_t calls;
  dovrik_tools_foreach([](const dovrik_tool_def_t* def,
                          void* user) { static_cast<reading_calls_t*>(user)->try_tool(def); },
                       &calls);
  dovrik_test_ok(calls.count > 80 && calls.offender.empty(),
                 ("reading calls change nothing and ask nothing " + calls.offender).c_str());
}

}  // namespace

int test_tools_contract() {
  const int count = dovrik_tools_register_builtins();
  dovrik_lsp_tools_register();
  // The 2 are the check of the registration and the one in test_reading_calls.
  dovrik_test_plan(2 + std::size(rules) + std::size(unreadable));
  // The first registration may add nothing if the tools were there already, but a second one must
  // add nothing.
  dovrik_test_ok(count >= 0 && dovrik_tools_count() > 0 && dovrik_tools_register_builtins() == 0,
                 "the built-in tools register once");
  for (const auto& rule : rules) {
    struct search_t {
      bool (*holds)(const dovrik_tool_def_t& def);
      const dovrik_tool_def_t* offender;
    } search = {rule.holds, nullptr};
    // The callback can't capture anything, so the predicate and its result travel through the user
    // pointer.
    dovrik_tools_foreach(
        [](const dovrik_tool_def_t* def, void* user) {
          auto* s = static_cast<search_t*>(user);
          if (!def->is_mcp && !s->offender && !s->holds(*def)) s->offender = def;
        },
        &search);
    std::string text = rule.name;
    if (const auto* def = search.offender) {
      const std::string_view file = def->file;
      text.append(": not so in ").append(def->name).append(", see ");
      // Shortens a path like /x/src/packs/a.cpp to src/packs/a.cpp. Without "src/" rfind gives
      // npos, and min turns that into an empty rest instead of an exception.
      text += file.substr(std::min(file.size(), file.rfind("src/")));
    }
    dovrik_test_ok(!search.offender, text.c_str());
  }
  test_unreadable_files();
  test_reading_calls();
  return dovrik_test_done();
}
