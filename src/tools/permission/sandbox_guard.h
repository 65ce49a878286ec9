// tools/permission/sandbox_guard.h — the places that stay read-only inside the sandbox, because
// what is written there would later run outside of it.
//
// These are .git and .dovrik, and the user's configuration. All of .git is meant: besides hooks and
// config, files such as commondir and the index tell git where to find further ones.
#pragma once

#include <string>
#include <vector>

// The real paths to mount read-only over the `writable` folders (real paths as well). A .git that
// the user has made writable `by_choice` stays writable but for its hooks and config.
//
// A place that is missing in the working directory or the project's root gets an empty folder to
// mount on, until the program ends. False when one can't be guarded: a mount does not keep a link
// from being replaced.
bool dovrik_sandbox_guarded_places(const std::vector<std::string>& writable,
                                   const std::vector<std::string>& by_choice,
                                   std::vector<std::string>* out);
