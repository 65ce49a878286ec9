// tools/permission/tool_paths.h — turns the paths that the model writes into real ones and says
// which of them may be read, written, watched or linked; and the scratch directory.
//
// A tool checks the path that it will open: normalise first, then check and open the result.
// Checks return 0, or -1 with a static reason for the tool's error text.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "tools/permission/secret_places.h"
#include "tools/tool.h"

inline constexpr size_t DOVRIK_PATH_CAP = 4096;

// The absolute path that the system would reach: "~" expanded, links followed in the order of the
// components, so that ".." leaves a link's target. What does not exist yet is kept as written below
// its deepest existing ancestor. 0, or -1 for "", a missing home, a circle of links or a path that
// is too long; `out` is then untouched.
int dovrik_tools_path_normalize(const char* path, char out[DOVRIK_PATH_CAP]);

// The same for the entry itself, which unlink() and rename() mean: a final link is not followed.
int dovrik_tools_path_normalize_entry(const char* path, char out[DOVRIK_PATH_CAP]);
// The absolute path as a program has it that takes dots out of the text and looks at no link.
// "" for "~" without a home and for what is too long.
std::string dovrik_tools_path_as_written(const char* path);
// Is the path the folder or something below it? Both are normalised.
bool dovrik_tools_path_in_folder(std::string_view path, std::string_view folder);

// In its scope, paths of this thread that were looked up before settle() keep their meaning. So a
// tool opens what its permission was decided for, even when somebody puts a link in the way.
class dovrik_tools_settled_paths_t {
 public:
  dovrik_tools_settled_paths_t();
  ~dovrik_tools_settled_paths_t();
  dovrik_tools_settled_paths_t(const dovrik_tools_settled_paths_t&) = delete;
  dovrik_tools_settled_paths_t& operator=(const dovrik_tools_settled_paths_t&) = delete;

  void settle() { settled_ = true; }
  const char* find(const char* path) const;
  void note(const char* path, const char* real);

 private:
  std::unordered_map<std::string, std::string> known_;
  bool settled_ = false;
  dovrik_tools_settled_paths_t* outer_;
  dovrik_secret_snapshot_t secrets_;
};

using dovrik_tools_path_check_fn = int(const char* path, const char** reason);

// Memory, arguments and environment of processes hold keys: never to be read, under whatever name.
int dovrik_tools_path_check_proc(const char* path, const char** reason);
// A file or folder of credentials, as the path is written or where it leads?
bool dovrik_tools_path_is_secret(const char* path);
// For every path that a tool will create, change, move or delete.
int dovrik_tools_path_check_write(const char* path, const char** reason);
// The same for a normalised path, which is taken as it is: it may be a link.
int dovrik_tools_path_check_entry(const char* real, const char** reason);
int dovrik_tools_path_check_watch(const char* path, const char** reason);
// For what a new link points at; a relative target starts from the link's folder.
int dovrik_tools_path_check_symlink(const char* target, const char* link_path, const char** reason);

// For check_permission callbacks, with a normalised path: DENY for a credential file, SCRATCH_SAFE,
// SCOPE_ASK outside the project, else 0. Refusals and questions show a notice.
int dovrik_tools_path_write_scope(const char* abs_path, const dovrik_tool_ctx_t* ctx);
// The same for a normalised path, which is taken as it is: it may be a link.
int dovrik_tools_path_entry_scope(const char* real, const dovrik_tool_ctx_t* ctx);
// Does what is written here run later without a question, or send svn to a server? So it is below
// .git and .svn, and with a project's settings. Takes a normalised path.
bool dovrik_tools_path_runs_later(const char* real);
// The same for places that are such by a link, by git's configuration or by what lies beside them.
// Looks at the disk.
bool dovrik_tools_path_leads_to_running(const char* real);
// Would git take the folder, or one around it, for the inside of a repository and obey its config?
// A HEAD is enough for that: the rest may lie elsewhere.
bool dovrik_tools_path_in_repository(std::string_view real);

// Makes this thread note every path that write_scope and is_secret look at, so that the permission
// decision can hold rules against what a callback examined. NULL ends it; returns the former list.
std::vector<std::string>* dovrik_tools_path_trail(std::vector<std::string>* trail);

// Comma-separated patterns that limit writes; NULL or "" lifts a limit. Not while tools run.
void dovrik_tools_path_lists(const char* allow, const char* deny);

// The nearest folder that holds .git, else the working directory, as it was on first use. NULL when
// there is none.
const char* dovrik_tools_project_root();
void dovrik_tools_project_forget();  // the next use looks again; not while tools run
bool dovrik_tools_path_in_project(const char* path);

// PATH for what starts outside of the sandbox: without the folders of the project, where the model
// can put programs of its own. All of it when the project is "/".
std::string dovrik_tools_outer_path();
// Where that has the program, else "", which can't be started.
std::string dovrik_tools_outer_program(const char* name);

// The private folder of this process, made on first use: 0, or -1.
int dovrik_tools_scratch_dir(char* buf, size_t cap);
void dovrik_tools_scratch_cleanup_orphans();  // of processes that are gone
void dovrik_tools_scratch_cleanup_self();
