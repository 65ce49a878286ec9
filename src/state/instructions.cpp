#include "state/instructions.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <string>
#include <string_view>
#include <vector>

#include "base/arena.h"
#include "base/path.h"
#include "base/strutils.h"
#include "platform/fileio.h"
#include "platform/shim.h"
#include "state/prompt_file.h"

namespace {

constexpr size_t max_files = 64;
constexpr size_t max_bytes = 64 << 10;

constexpr std::string_view user_readme = R"(# Your dovrik folder

What lies here holds in every project; `./.dovrik/` of a project has the same folders for that
project alone.

- `instructions/*.md`: standing instructions, part of every system prompt
- `agents/<name>/AGENT.md`: agents for special tasks
- `skills/<name>/SKILL.md`: procedures that the agent follows when they are called for
- `memories/`: what the agent noted for later
- `config`: settings, see `dovrik config`

How an instruction file looks: `instructions/README.md`.
)";

constexpr std::string_view instructions_readme = R"(# Instructions

Every `.md` file in this folder is part of the system prompt, but for this one. A head is optional:

    ---
    description: How we write commit messages
    mode: repl
    priority: 5
    ---
    Write the subject in the imperative, below 72 characters.

- `mode`: `plan`, `repl` or `oneshot`; the file then holds in that mode only
- `always: true`: it holds in every mode all the same
- `priority`: lower numbers come first; 10 when not given
- `applyTo`: patterns of the files that it is about; it is then named, and read when it is needed
)";

std::string folder_of(int scope) {
  if (scope == DOVRIK_INSTRUCTIONS_PROJECT) return "./.dovrik/instructions";
  const char* home = getenv("HOME");
  return home && *home ? std::string(home) + "/.config/dovrik/instructions" : "";
}

std::vector<std::string> names_in(const std::string& folder) {
  std::vector<std::string> names;
  dovrik_platform_dir_t* dir = folder.empty() ? nullptr : dovrik_platform_dir_open(folder.c_str());
  if (!dir) return names;
  while (const auto* entry = dovrik_platform_dir_next(dir)) {
    const std::string_view name = entry->name;
    if (name.ends_with(".md") && !name.starts_with('.') && name != "README.md" && !entry->is_dir)
      names.emplace_back(name);
  }
  dovrik_platform_dir_close(dir);
  std::sort(names.begin(), names.end());
  return names;
}

bool read_entry(const std::string& folder, const std::string& name, int scope,
                dovrik_arena_t* arena, dovrik_instruction_t* out) {
  const std::string path = folder + "/" + name;
  char* text = scope == DOVRIK_INSTRUCTIONS_PROJECT
                   ? dovrik_prompt_file_read_project(path.c_str(), max_bytes, arena)
                   : dovrik_prompt_file_read(path.c_str(), max_bytes, arena);
  if (!text) {
    dovrik_prompt_file_report(path.c_str(), "is left out");
    return false;
  }
  const char* head;
  dovrik_prompt_file_split(text, &head, &out->body);
  auto value = [&](const char* key) {
    const char* found = dovrik_skills_frontmatter_get(head, key, arena);
    return found ? found : "";
  };
  out->file = dovrik_arena_strdup(arena, name.c_str());
  out->description = value("description");
  out->mode = value("mode");
  out->apply_to = value("applyTo");
  const char* priority = value("priority");
  out->priority = *priority ? atoi(priority) : 10;
  out->always = dovrik_parse_bool(value("always")) == 1;
  return out->file;
}

// 1 when the file was made, 0 when it was there, or a negative errno.
int provide(const std::string& path, std::string_view text) {
  if (access(path.c_str(), F_OK) == 0) return 0;
  const int rc = dovrik_fileio_write_buf(path.c_str(), text.data(), text.size(), false);
  return rc == 0 ? 1 : rc;
}

}  // namespace

int dovrik_instructions_collect(int scope, int, dovrik_arena_t* arena, dovrik_instruction_t** out,
                                size_t* count, int* truncated) {
  if ((scope != DOVRIK_INSTRUCTIONS_PROJECT && scope != DOVRIK_INSTRUCTIONS_USER) || !arena)
    return -EINVAL;
  const std::string folder = folder_of(scope);
  const std::vector<std::string> names = names_in(folder);
  const size_t wanted = std::min(names.size(), max_files);
  auto* entries = dovrik_arena_array<dovrik_instruction_t>(arena, wanted);
  if (!entries && wanted > 0) return -ENOMEM;
  size_t read = 0;
  for (size_t i = 0; i < wanted; i++)
    read += read_entry(folder, names[i], scope, arena, &entries[read]);
  std::stable_sort(entries, entries + read,
                   [](const dovrik_instruction_t& a, const dovrik_instruction_t& b) {
                     return a.priority < b.priority;
                   });
  *out = entries;
  *count = read;
  *truncated = names.size() > wanted;
  return 0;
}

int dovrik_instructions_init_project(const char* folder) {
  const std::string place = std::string(folder) + "/instructions";
  if (dovrik_path_mkdir_p(place.c_str(), 0755) != 0) return -errno;
  return provide(place + "/README.md", instructions_readme);
}

int dovrik_instructions_init_global(const char* home) {
  if (!home) home = getenv("HOME");
  if (!home || !*home) return -ENOENT;
  const std::string place = std::string(home) + "/.config/dovrik";
  if (access((place + "/instructions").c_str(), F_OK) == 0) return 0;
  for (const char* name : {"", "/agents", "/memories", "/skills"})
    if (dovrik_path_mkdir_p((place + name).c_str(), 0700) != 0) return -errno;
  const int readme = provide(place + "/README.md", user_readme);
  const int made = dovrik_instructions_init_project(place.c_str());
  return readme < 0 ? readme : made < 0 ? made : 1;
}
