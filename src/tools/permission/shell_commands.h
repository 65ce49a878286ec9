// tools/permission/shell_commands.h — finds the single commands in a shell text, for rules that
// speak of one command.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct dovrik_shell_command_t {
  std::string written;     // as it stands there; substitutions are commands of their own: "ls $()"
  std::string plain = {};  // program and arguments without folder, quotes, variables, redirections
  bool writes = false;     // sends output to a file
  bool changes = false;    // may change something by itself
  size_t reach = 0;        // in `written`, see dovrik_command_reach
  std::string bare = {};   // of git: `plain` as dovrik_git_call puts it
};

struct dovrik_shell_text_t {
  std::vector<dovrik_shell_command_t> commands;
  bool clear = true;        // false when it may run more than the commands found
  bool runs_input = false;  // a shell in it takes its commands from standard input
  std::string trap = {};    // see dovrik_command_reach_t
};

// Takes `;`, `&&`, pipes, line feeds, groups, control words and substitutions for the joints
// between commands. What programs such as `sudo`, `xargs` or `find -exec` run counts as a command
// too, next to the one that runs it. So does literal text that is handed to a shell.
// Here-documents, `eval`, `sh -c`, computed program names, arithmetic, unusual redirections and
// anything unbalanced are never clear. Linear in the length of the text. `folder`: where it starts.
dovrik_shell_text_t dovrik_shell_read(std::string_view text, std::string_view folder = "");
// Is the text known to change nothing?
bool dovrik_shell_only_reads(std::string_view text);
