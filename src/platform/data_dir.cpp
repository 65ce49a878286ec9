/*
 * Builds the path of a data folder below the home directory and creates it, parents first.
 */
#include "platform/data_dir.h"

#include <cstdlib>

#include "base/path.h"
#include "platform/session_tmpdir.h"

std::string dovrik_data_dir(std::string_view name) {
  const char* home = getenv("HOME");
  // An empty HOME counts as unset; otherwise the path would begin at the root.
  return std::string(home && *home ? home : "/tmp").append("/.local/share/dovrik/").append(name);
}

int dovrik_data_dir_make(const std::string& folder) {
  const size_t slash = folder.rfind('/');
  if (slash != folder.npos && slash > 0 &&
      dovrik_path_mkdir_p(folder.substr(0, slash).c_str(), 0700) != 0)
    return -1;
  return dovrik_platform_private_dir_ensure(folder.c_str());
}
