/*
 * Finds agent definitions by name in the project's folder, then the global one, then among the
 * built-in texts, and turns them into dovrik_agent_t records. Both public functions go through
 * load, so a listed agent is the same one that loading its name gives. Files and built-in texts
 * share one format and are filled in by the same code. The records and the strings copied for them
 * live in the caller's arena, which must outlast them.
 */
#include "state/agents.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "base/arena.h"
#include "state/knowledge.h"
#include "tools/tool_registry.h"

namespace {

// The order is the precedence: a project's agent hides a global one of the same name.
constexpr int scopes[] = {DOVRIK_SCOPE_PROJECT, DOVRIK_SCOPE_GLOBAL};

// `reads_history` stands here and not in the text, so a definition in a file can't claim it.
constexpr struct {
  const char* name;
  const char* text;
  bool reads_history = false;
} built_in[] = {
    {"explorer", R"(---
description: Finds its way through the code and reports what it found; changes nothing
whenToUse: A question takes many searches and reads, and only the answer matters
---
Find out what you are asked by searching and reading. Search widely first, then read only the
ranges that matter, and follow calls until you know rather than guess. Report the answer first,
then the places that prove it as path:line, then what you could not find.
)"},
    {"reviewer", R"(---
description: Reviews a change for faults; changes nothing
whenToUse: A change is done and a second pair of eyes should look for what is wrong with it
---
Review the change that you are given. Read the changed code, its callers and its tests. Look for
wrong results, crashes, lost data, unsafe handling of input and errors that go unreported. Each
finding names path:line, what goes wrong for which input, and a fix; the worst comes first. Leave
out taste and praise. When you find nothing, say so.
)",
     true},
};

// Brackets and quotes count as separators, so that ["a", "b"] means what its writer meant.
bool read_tools(const dovrik_knowledge_file_t& file, dovrik_agent_t* agent) {
  constexpr const char* separators = ", \t[]\"'";
  const char* list = file.text("tools");
  if (!list) return true;
  // Names are at least one character long with a separator between them, so half the length and
  // one more is enough: "a,b,c" has 5 characters and room for 3.
  agent->tools = dovrik_arena_array<const char*>(file.arena, strlen(list) / 2 + 1);
  if (!agent->tools) return false;
  while (*(list += strspn(list, separators))) {
    const size_t length = strcspn(list, separators);
    const char* tool = dovrik_arena_strndup(file.arena, list, length);
    if (!tool) return false;
    agent->tools[agent->tool_count++] = dovrik_tools_canonical_name(tool);
    list += length;
  }
  // A list without names, such as [], is treated as if none were given.
  if (agent->tool_count == 0) agent->tools = nullptr;
  return true;
}

int fill(const dovrik_knowledge_file_t& file, const char* name, const std::string& path,
         const char* scope, dovrik_agent_t* out) {
  // Zero and negative limits fall back to the default. The priority is read without this, so it
  // may be 0 or less.
  auto positive = [&](const char* key, int fallback) {
    const int value = file.number(key, fallback);
    return value > 0 ? value : fallback;
  };
  dovrik_agent_t agent = {
      .name = dovrik_arena_strdup(file.arena, name),
      .description = file.text("description"),
      .when_to_use = file.text("whenToUse"),
      .version = file.text("version"),
      .author = file.text("author"),
      .model = file.text("model"),
      .tools = nullptr,
      .tool_count = 0,
      .reads_history = false,
      .max_rounds = positive("max_rounds", 100),
      .priority = file.number("priority", 10),
      .depth_limit = positive("depth_limit", 3),
      .parallel = file.flag("parallel"),
      .resume = file.flag("resume"),
      .hidden = file.flag("hidden"),
      .system_prompt_append = file.text("system_prompt_append"),
      .body = file.body,
      .path = dovrik_arena_strdup(file.arena, path.c_str()),
      .scope = scope,
  };
  // The name and path are copied because the caller's strings may go away. `out` is written only
  // once everything has succeeded.
  if (!agent.name || !agent.path || !read_tools(file, &agent)) return -ENOMEM;
  *out = agent;
  return 0;
}

// Sets *skipped when it passes over a damaged file.
int load(const char* name, const char* root, dovrik_arena_t* arena, dovrik_agent_t* out,
         bool* skipped) {
  dovrik_knowledge_file_t file;
  for (const int scope : scopes) {
    const std::string folder = dovrik_knowledge_folder(scope, "agents", root);
    if (folder.empty()) continue;
    // The form with a folder of its own wins over the single file in the same scope.
    for (const char* ending : {"/AGENT.md", ".md"}) {
      const std::string path = folder + "/" + name + ending;
      const int rc = file.read(scope, path, arena);
      if (rc == 0) return fill(file, name, path, dovrik_knowledge_scope_name(scope), out);
      if (rc == -ENOMEM) return rc;
      // Any other failure is noted and the search goes on, so a damaged project file lets the
      // global or built-in agent of that name take its place.
      if (rc != -ENOENT) *skipped = true;
    }
  }
  // Reached only when no file could be used, so a file named "explorer" or "reviewer" replaces the
  // built-in one, and `reads_history` is then false.
  for (const auto& agent : built_in) {
    if (strcmp(agent.name, name) != 0) continue;
    int rc = file.parse(agent.text, arena);
    if (rc == 0) rc = fill(file, name, "<built-in>", "built-in", out);
    if (rc == 0) out->reads_history = agent.reads_history;
    return rc;
  }
  return -ENOENT;
}

// In the order of the scopes; a name may come again.
std::vector<std::string> candidates(const char* root) {
  std::vector<std::string> names;
  for (const int scope : scopes) {
    const std::string folder = dovrik_knowledge_folder(scope, "agents", root);
    for (std::string& name : dovrik_knowledge_names_in(folder)) {
      // Both forms give the same name: "x.md" is cut to "x", and a folder "x" stays as it is.
      if (name.ends_with(".md")) name.resize(name.size() - 3);
      if (name != "README" && dovrik_knowledge_name_is_valid(name)) names.push_back(name);
    }
  }
  for (const auto& agent : built_in) names.emplace_back(agent.name);
  return names;
}

}  // namespace

int dovrik_agent_load(const char* name, const char* root, dovrik_arena_t* arena,
                      dovrik_agent_t* out) {
  // The name becomes part of a path, so it is checked before load builds one.
  if (!name || !arena || !out || !dovrik_knowledge_name_is_valid(name)) return -EINVAL;
  bool skipped = false;
  return load(name, root, arena, out, &skipped);
}

int dovrik_agent_list(const char* root, dovrik_arena_t* arena, dovrik_agent_t** out,
                      size_t* count) {
  auto* agents = dovrik_arena_array<dovrik_agent_t>(arena, DOVRIK_AGENTS_MAX);
  size_t found = 0;
  bool skipped = !agents;
  for (const std::string& name : candidates(root)) {
    const auto is_namesake = [&name](const dovrik_agent_t& agent) { return name == agent.name; };
    // load already picks the winner among the scopes, so a name that comes again is passed over.
    // One that failed before isn't in the list and is tried again.
    if (!agents || std::any_of(agents, agents + found, is_namesake)) continue;
    // Comes after the check for namesakes, so a full list counts as cut short only when a new name
    // is left.
    if (found == DOVRIK_AGENTS_MAX) {
      skipped = true;
      break;
    }
    // Fills the next free place, which is kept only on success; after a failure the next agent
    // overwrites it.
    const int rc = load(name.c_str(), root, arena, &agents[found], &skipped);
    found += rc == 0;
    skipped |= rc == -ENOMEM;
  }
  // Lower priorities come first, and equal ones go by name. Without memory `found` is 0, so the
  // null range is empty.
  std::sort(agents, agents + found, [](const dovrik_agent_t& a, const dovrik_agent_t& b) {
    return a.priority != b.priority ? a.priority < b.priority : strcmp(a.name, b.name) < 0;
  });
  *out = agents;
  *count = found;
  // The caller gets what was found even with -1, which only says that the list may be incomplete.
  return skipped ? -1 : 0;
}
