// tools/files/file_access.h — how tools read and replace the files of the working tree.
//
// Paths are normalised ones (tools/permission/tool_paths.h). None of these follows a link, not even
// one that has taken a folder's place since.
#pragma once

#include <sys/stat.h>

#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "platform/fileio.h"
#include "platform/shim.h"
#include "tools/permission/tool_paths.h"

class dovrik_buffer_t;

// Holds the folder of a file or entry open, so that calls which know only names reach that very
// one.
class dovrik_tools_place_t {
 public:
  explicit dovrik_tools_place_t(const char* path);
  explicit operator bool() const { return bool(folder_); }  // false: errno tells why
  const char* path() const { return path_.c_str(); }        // valid as long as this object

 private:
  dovrik_fd_t folder_;
  std::string path_;
};

// Holds a file or folder itself, for what takes a path and would follow links in it.
class dovrik_tools_held_t {
 public:
  explicit dovrik_tools_held_t(const char* path);
  explicit operator bool() const { return bool(fd_); }  // false: errno tells why
  const char* path() const { return path_.c_str(); }    // valid as long as this object

 private:
  dovrik_fd_t fd_;
  std::string path_;
};

// Opens a file for reading bytes. Never waits for a pipe or device. NULL with errno.
FILE* dovrik_tools_open_read(const char* path);

// Appends what is left of the file, whatever size it claims to have; reads at most `max` bytes. 0,
// or a negative errno: -EFBIG when there is more, -EINTR when the turn is interrupted.
int dovrik_tools_read_rest(FILE* file, size_t max, dovrik_buffer_t* out);

// The same for a whole regular file (else -EISDIR or -EINVAL), with its state before the reading.
int dovrik_tools_load_file(const char* path, size_t max, dovrik_buffer_t* out, struct stat* seen);

// The type that goes with the name's ending; "text/plain" for unknown ones.
const char* dovrik_tools_file_mime_by_extension(const char* path);

// Keeps other threads of the run from changing the file for the rest of a scope.
class dovrik_tools_file_hold_t {
 public:
  dovrik_tools_file_hold_t(const dovrik_tool_ctx_t* ctx, const char* path);  // `ctx` may be NULL
  ~dovrik_tools_file_hold_t();
  dovrik_tools_file_hold_t(const dovrik_tools_file_hold_t&) = delete;
  dovrik_tools_file_hold_t& operator=(const dovrik_tools_file_hold_t&) = delete;
  explicit operator bool() const { return !failed_; }  // false: the lock could not be had

 private:
  dovrik_file_lock_manager_t* locks_;
  const char* path_;
  bool failed_ = false;
};

// The same for several files, without the risk that two threads wait for each other.
class dovrik_tools_files_hold_t {
 public:
  dovrik_tools_files_hold_t(const dovrik_tool_ctx_t* ctx, std::vector<std::string> paths);
  ~dovrik_tools_files_hold_t();
  dovrik_tools_files_hold_t(const dovrik_tools_files_hold_t&) = delete;
  dovrik_tools_files_hold_t& operator=(const dovrik_tools_files_hold_t&) = delete;
  explicit operator bool() const { return !failed_; }

 private:
  dovrik_file_lock_manager_t* locks_ = nullptr;
  std::vector<std::string> paths_;
  std::vector<const char*> names_;
  bool failed_ = false;
};

enum { DOVRIK_FILE_CHANGED = 1 };

// Puts the content in the file's place, so that readers see the old or the new one, never a part.
// Owner, group, permission bits and extended attributes stay as far as the system allows; a new
// file gets 0644. Leaves the user a diff where the context asks for one. Call it while holding the
// file. `seen` is the file that the content was made from, NULL when it does not matter. For
// several files at once there is staging.h.
//
// 0; -1 with the reason in *error; or DOVRIK_FILE_CHANGED when another program has changed the file
// since it was seen. Then, as on failure, the file stays as it is.
int dovrik_tools_replace_file(const char* path, std::string_view content, const struct stat* seen,
                              dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx, char** error);

// What that would change, for a dry run: a diff, a note when there is none to show, "" when the
// file has this very content.
const char* dovrik_tools_preview_change(const char* path, std::string_view content,
                                        dovrik_arena_t* arena);
