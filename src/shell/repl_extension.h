// shell/repl_extension.h — how a family of slash commands takes part in the conversation's life
// beyond its commands. In its file in shell/slash:
//
//   DOVRIK_REPL_EXTENSION(mcp) = {.before_turn = reload_if_changed, .mcp_count = count_servers};
#pragma once

#include <vector>

struct dovrik_config_t;

// All are called on the main thread. Empty slots are skipped.
struct dovrik_repl_extension_t {
  void (*before_turn)() = nullptr;  // a prompt is about to be sent
  void (*on_end)() = nullptr;       // the user leaves; the screen and the state are still there
  int (*mcp_count)() = nullptr;     // running tool servers, for the banner
  // The user answered yes to the setup wizard's question for a tool server. The wizard also runs
  // without a conversation.
  void (*mcp_wizard)(dovrik_config_t* config, int interactive, int extra_fd) = nullptr;
};

inline std::vector<const dovrik_repl_extension_t*>& dovrik_repl_extensions() {
  static std::vector<const dovrik_repl_extension_t*> all;
  return all;
}

#define DOVRIK_REPL_EXTENSION(id)                                          \
  extern const dovrik_repl_extension_t dovrik_repl_extension_##id;         \
  [[maybe_unused]] static const auto* const dovrik_repl_extended_by_##id = \
      dovrik_repl_extensions().emplace_back(&dovrik_repl_extension_##id);  \
  const dovrik_repl_extension_t dovrik_repl_extension_##id
