// servers/lsp/lsp_servers.h — which language servers there are, built in or defined by the user,
// and which one serves a file. Set up at start-up; read from any thread afterwards.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct dovrik_lsp_server_def_t {
  std::string id;
  std::string command;                    // a name on PATH, or a path
  std::vector<std::string> extensions;    // with their dot
  std::vector<std::string> root_markers;  // names that mark the top folder of a project
  std::vector<std::string> args;
  std::vector<std::string> (*args_fn)() = nullptr;  // in place of `args`
};

// The last three are lists with commas; the last two may be NULL.
struct dovrik_lsp_user_def_t {
  const char *id, *cmd, *extensions, *root_markers, *args;
};

// A list with commas, in any case, of ids and of the built-in servers' commands; NULL for none.
void dovrik_lsp_set_disabled(const char* ids);
int dovrik_lsp_is_disabled(const char* id);
// Says which words of the list are no server's; "" when there are none.
std::string dovrik_lsp_disabled_fault();

// 0; -22 without id, command or extensions, or for an id that is taken; -12 for the 17th.
int dovrik_lsp_register_user(const dovrik_lsp_user_def_t* def);
// Registers the "[lsp.servers.NAME]" sections of a file (NULL: the configuration file) and returns
// how many were taken.
int dovrik_lsp_load_user_servers(const char* path);
// Forgets the user's definitions and the disabled list.
void dovrik_lsp_forget_servers();

// Those that are not disabled and whose command is there: built-in ones first.
std::vector<const dovrik_lsp_server_def_t*> dovrik_lsp_available();

// The first server that is not disabled and takes the file's extension, or NULL.
const dovrik_lsp_server_def_t* dovrik_lsp_route(std::string_view path);

// Does one of the available servers take a file below the working directory? Looks at the first
// entries only, folder by folder from the top.
bool dovrik_lsp_serves_project();

// What the protocol calls the file's language.
std::string dovrik_lsp_language_id(std::string_view path);

// The nearest folder from the working directory upward that holds one of the server's markers. When
// there is none, the nearest above `file`, which may be a project of its own further down; else "".
// "/" is never looked at.
std::string dovrik_lsp_find_root(const dovrik_lsp_server_def_t& def, std::string_view file = "");

// The nearest folder from `start_dir` upward that holds a marker of the server for `path`, else
// `start_dir`; of a relative one only as far as it is written. 0, or -1 without a start or a place
// for the result, which is cut to it.
int dovrik_lsp_nearest_root(const char* path, const char* start_dir, char* out, size_t out_size);

// The own project of a file that has a server: the nearest folder above it with .git or a marker,
// else the one that the session is about.
std::string dovrik_lsp_own_project(const std::string& file);
// The repository around a project, whose other projects may use its files; else the project. For a
// submodule that is the session's project, where it lies in there.
std::string dovrik_lsp_repository(const std::string& project);

// Does clangd find out by itself how the file is compiled? It looks in the folders above.
bool dovrik_lsp_has_flags(const std::string& file);

// Does the server find the project's files by itself? Without a root marker, and clangd without its
// index, it may know only those that are open. `file` as above.
bool dovrik_lsp_knows_project(const dovrik_lsp_server_def_t& def, std::string_view file);
