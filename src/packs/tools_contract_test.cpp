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

namespace {

constexpr struct {
  const char* name;
  bool (*holds)(const dovrik_tool_def_t& def);
} rules[] = {
    {"the schema forbids unknown arguments",
     [](const dovrik_tool_def_t& def) {
       return strstr(def.parameters_schema, "\"additionalProperties\":false") &&
              !strstr(def.parameters_schema, "\"additionalProperties\":true");
     }},
    {"what changes something carries a risk",
     [](const dovrik_tool_def_t& def) {
       return (def.is_read_only && !def.is_destructive) || def.risk_level != DOVRIK_RISK_NONE;
     }},
    {"what changes files has a dry run, except in version control",
     [](const dovrik_tool_def_t& def) {
       return (def.state != FS_WRITE && !def.touches.writes) || def.place == DOVRIK_PLACE_GIT ||
              def.place == DOVRIK_PLACE_SVN || strstr(def.parameters_schema, "\"dry_run\"");
     }},
    {"names are snake_case",
     [](const dovrik_tool_def_t& def) {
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
       const std::string name = dovrik_tools_touches_mismatch(&def);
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

void test_unreadable_files() {
  dovrik_pack_project_t project("mkdir .ssh && echo hidden | tee no >.ssh/work");
  const auto rules = std::make_unique<dovrik_perm_table_t>();
  dovrik_tools_perm_rule_add(rules.get(), "read_file", "no", DOVRIK_PERM_DECISION_DENY);
  project.ctx.perm.session_rules = rules.get();
  project.run(unreadable);
}

}  // namespace

int test_tools_contract() {
  const int count = dovrik_tools_register_builtins();
  dovrik_lsp_tools_register();
  dovrik_test_plan(1 + std::size(rules) + std::size(unreadable));
  dovrik_test_ok(count >= 0 && dovrik_tools_count() > 0 && dovrik_tools_register_builtins() == 0,
                 "the built-in tools register once");
  for (const auto& rule : rules) {
    struct search_t {
      bool (*holds)(const dovrik_tool_def_t& def);
      const dovrik_tool_def_t* offender;
    } search = {rule.holds, nullptr};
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
      text += file.substr(std::min(file.size(), file.rfind("src/")));
    }
    dovrik_test_ok(!search.offender, text.c_str());
  }
  test_unreadable_files();
  return dovrik_test_done();
}
