/*
 * Collects standing instructions from the Markdown files of one scope and sets up the folders they
 * live in. Collecting lists the names, cuts the list to the limit, reads each file's head and body
 * into the arena and then sorts by priority. Setting up makes folders and explanatory README files
 * but leaves a README that exists as it is. The setup for the user's folder ends with the one for
 * a project's, since both have the same instructions folder.
 */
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
#include "platform/fileio.h"
#include "state/knowledge.h"

namespace {

// Holds for each call, and so for each scope by itself.
constexpr size_t max_files = 64;

constexpr std::string_view user_readme = R"(# Your dovrik folder

What lies here holds in every project; `./.dovrik/` of a project has the same folders for that
project alone.

- `instructions/*.md`: standing instructions, part of every system prompt
- `agents/<name>/AGENT.md`: agents for special tasks
- `skills/<name>/SKILL.md`: procedures that you hand to the agent with `/skill <name>`
- `memories/`: what the agent noted for later
- `config`: settings, see `dovrik config`

How an instruction file looks: `instructions/README.md`.
)";

// Describes the keys that read_entry takes from a head and its default priority of 10, so a change
// there belongs here too. names_in skips README.md, which keeps this text out of the prompt.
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

std::vector<std::string> names_in(const std::string& folder) {
  std::vector<std::string> names = dovrik_knowledge_names_in(folder);
  std::erase_if(names,
                [](const std::string& n) { return !n.ends_with(".md") || n == "README.md"; });
  return names;
}

// False when the file can't be read or its name can't be copied; `out` may then be half filled and
// must not be used. A missing text key becomes "", so the texts taken from the head are never
// null.
bool read_entry(const std::string& folder, const std::string& name, int scope,
                dovrik_arena_t* arena, dovrik_instruction_t* out) {
  dovrik_knowledge_file_t file;
  if (file.read(scope, folder + "/" + name, arena) != 0) return false;
  auto value = [&](const char* key) {
    const char* found = file.text(key);
    return found ? found : "";
  };
  out->file = dovrik_arena_strdup(arena, name.c_str());
  out->description = value("description");
  out->mode = value("mode");
  out->apply_to = value("applyTo");
  out->priority = file.number("priority", 10);
  out->always = file.flag("always");
  out->body = file.body;
  return out->file;
}

// 1 when the file was made, 0 when it was there, or a negative errno.
int provide(const std::string& path, std::string_view text) {
  if (access(path.c_str(), F_OK) == 0) return 0;
  const int rc = dovrik_fileio_write_buf(path.c_str(), text.data(), text.size(), false);
  return rc == 0 ? 1 : rc;
}

}  // namespace

int dovrik_instructions_collect(int scope, dovrik_arena_t* arena, dovrik_instruction_t** out,
                                size_t* count, int* truncated) {
  if ((scope != DOVRIK_INSTRUCTIONS_PROJECT && scope != DOVRIK_INSTRUCTIONS_USER) || !arena)
    return -EINVAL;
  // The two sets of scope constants are separate, so they are matched by name and not passed
  // through.
  const int where =
      scope == DOVRIK_INSTRUCTIONS_PROJECT ? DOVRIK_SCOPE_PROJECT : DOVRIK_SCOPE_GLOBAL;
  const std::string folder = dovrik_knowledge_folder(where, "instructions");
  const std::vector<std::string> names = names_in(folder);
  // The cut comes before any file is read, so a name beyond the 64th is left out even if its head
  // gives priority 1.
  const size_t wanted = std::min(names.size(), max_files);
  auto* entries = dovrik_arena_array<dovrik_instruction_t>(arena, wanted);
  if (!entries && wanted > 0) return -ENOMEM;
  // Moves on only after a successful read, so the next file overwrites a failed entry and the
  // array has no gaps.
  size_t read = 0;
  for (size_t i = 0; i < wanted; i++)
    read += read_entry(folder, names[i], where, arena, &entries[read]);
  // Stable, so files of equal priority keep the order in which their names were listed.
  std::stable_sort(entries, entries + read,
                   [](const dovrik_instruction_t& a, const dovrik_instruction_t& b) {
                     return a.priority < b.priority;
                   });
  *out = entries;
  *count = read;
  *truncated = names.size() > wanted;
  return 0;
}

// `folder` must not be null. Missing parents are made as well.
int dovrik_instructions_init_project(const char* folder) {
  const std::string place = std::string(folder) + "/instructions";
  if (dovrik_path_mkdir_p(place.c_str(), 0755) != 0) return -errno;
  return provide(place + "/README.md", instructions_readme);
}

int dovrik_instructions_init_global(const char* home) {
  if (!home) home = getenv("HOME");
  if (!home || !*home) return -ENOENT;
  const std::string place = std::string(home) + "/.config/dovrik";
  // An existing instructions folder ends the setup here, even if other folders are gone. It is
  // made after those, so when one of them fails, the next call tries again.
  if (access((place + "/instructions").c_str(), F_OK) == 0) return 0;
  for (const char* name : {"", "/agents", "/memories", "/skills"})
    if (dovrik_path_mkdir_p((place + name).c_str(), 0700) != 0) return -errno;
  const int readme = provide(place + "/README.md", user_readme);
  const int made = dovrik_instructions_init_project(place.c_str());
  // Both READMEs are tried before an error is returned, that of the outer folder first. Otherwise
  // the result is 1, because the instructions folder was new.
  return readme < 0 ? readme : made < 0 ? made : 1;
}
