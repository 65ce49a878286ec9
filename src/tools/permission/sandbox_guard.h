// tools/permission/sandbox_guard.h — the places that stay read-only inside the sandbox, because
// what is written there would later run outside of it.
//
// These are .git and .dovrik, what else git takes commands from (git_places.h), the folders on
// PATH, and the user's configuration. All of .git is meant: besides hooks and config, files such as
// commondir and the index tell git where to find further ones. So is .svn, which tells the svn
// tools what server to ask.
#pragma once

#include <string>
#include <vector>

// Real paths, to be mounted on themselves in this order.
struct dovrik_sandbox_guard_t {
  // Folders that stay writable but can't be renamed, which would take a mount out of the way.
  std::vector<std::string> pinned;
  std::vector<std::string> read_only;
};

// The mounts to put over the `writable` folders (real paths as well). A .git that the user has made
// writable `by_choice` stays writable but for its hooks and config.
//
// A folder that is missing in the working directory, the project's root or between them gets an
// empty one to mount on, until the program ends. False when one of .git, .dovrik and .svn can't be
// guarded: a mount does not keep a link from being replaced.
bool dovrik_sandbox_guarded_places(const std::vector<std::string>& writable,
                                   const std::vector<std::string>& by_choice,
                                   dovrik_sandbox_guard_t* out);
