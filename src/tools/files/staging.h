// tools/files/staging.h — changes several files as one: all new versions are written beside their
// files first, and only when none of the files has changed meanwhile do they take their places.
//
// Hold the files (file_access.h) from before reading them until after the commit. Paths are
// normalised ones; no link is followed. What is not committed leaves nothing behind.
#pragma once

#include <sys/stat.h>

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tools/tool.h"

struct dovrik_tools_staged_t {
  std::string path;
  std::optional<struct stat> seen = {};  // the file as the change was made from it
  bool is_new = false;                   // nothing may have the name by then
  // Owner, group, permission bits and extended attributes are those of this file as far as the
  // system allows; without a name those of `path`. Where there is no such file, 0644.
  std::string like = {};
  std::optional<mode_t> mode = {};  // these bits instead, and nothing from another file
};

class dovrik_tools_staging_t {
 public:
  dovrik_tools_staging_t() = default;
  ~dovrik_tools_staging_t();
  dovrik_tools_staging_t(const dovrik_tools_staging_t&) = delete;
  dovrik_tools_staging_t& operator=(const dovrik_tools_staging_t&) = delete;

  // Stage one change; a path may come once. `fill` writes the content to the descriptor and fails
  // with errno. Devices, pipes and sockets are not replaced. After a failure nothing may be
  // committed.
  bool write(dovrik_tools_staged_t file, std::string_view content);
  bool write(dovrik_tools_staged_t file, const std::function<bool(int fd)>& fill);
  void remove(dovrik_tools_staged_t file);

  // Makes the changes in their order and leaves the user a diff where the context (may be NULL)
  // asks for one. 0; DOVRIK_FILE_CHANGED, and nothing is changed; or -1, and the changes before
  // failure().index are made.
  int commit(dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx);

  struct failure_t {
    size_t index;      // of the change
    const char* path;  // valid as long as this object
    const char* step;  // "mkstemp", "write error", "flush error", "rename", "unlink", "check"
    const char* reason;
  };
  const failure_t& failure() const { return failure_; }

 private:
  struct change_t {
    dovrik_tools_staged_t file;
    bool removes;
    std::string sibling;  // name of the new version, as long as it has one of its own
  };
  bool fail(size_t index, const char* step);
  bool apply(size_t index);

  std::vector<change_t> changes_;
  failure_t failure_ = {};
};
