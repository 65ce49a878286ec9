// servers/lsp/lsp_instance.h — one running language server and the documents that it has been
// given. For the modules of this folder.
//
// Functions return 0, or a code of servers/rpc_message.h or lsp.h with the cause in reply->error.
#pragma once

#include <sys/stat.h>

#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "servers/lsp/lsp_servers.h"
#include "servers/lsp/lsp_text.h"
#include "servers/rpc_connection.h"

struct dovrik_lsp_doc_t {
  std::string path, uri;
  dovrik_lsp_text_t text{};          // what the server's positions refer to
  struct stat seen = {};             // the file as that was read
  int64_t read_ns = 0, sent_ns = 0;  // by the clock of file times
  int version = 0;
  uint64_t last_use = 0;

  std::string diagnostics{};  // a JSON array; "" until the server has judged this version
  bool awaited = false;       // requests wait until they are published
  bool outdated = false;      // they may no longer be true: a file that it depends on has changed
};

// A project that the server was told of.
struct dovrik_lsp_folder_t {
  std::string path;
  bool looked = false;  // its files are known
};

struct dovrik_lsp_file_t {
  int64_t changed_ns = 0;
  uint64_t look = 0;  // at which it was seen last
};

struct dovrik_lsp_instance_t {
  const dovrik_lsp_server_def_t* def;
  std::string file;  // for which it was started; may be ""
  dovrik_rpc_connection_t rpc{DOVRIK_RPC_HEADERS};
  dovrik_lsp_units_t units = DOVRIK_LSP_UTF16;
  bool diag_provider = false;  // diagnostics are asked for, not published
  bool versioned = false;      // published ones say which version of the text they are about
  bool announces = false;      // has told of work that goes on
  bool unconfirmed = false;    // some have come that others may follow
  int64_t started_ns = 0;
  int64_t last_traffic_ms = 0;
  int64_t created_ms = 0;  // when it was last told of a new file
  uint64_t uses = 0, looks = 0;
  bool takes_folders = false;  // also later than at its start
  std::vector<dovrik_lsp_folder_t> folders{};
  std::unordered_map<std::string, dovrik_lsp_file_t> files{};  // of the folders, by path
  std::map<std::string, dovrik_lsp_doc_t> docs{};              // by path
  std::map<std::string, int64_t> progress{};  // announced work: until when its token counts
};

// Starts the server of instance->def and shakes hands.
int dovrik_lsp_initialize(dovrik_lsp_instance_t* instance, int64_t deadline,
                          dovrik_rpc_reply_t* reply);
void dovrik_lsp_stop(dovrik_lsp_instance_t* instance);

// Is work that the server has announced still going on?
bool dovrik_lsp_is_busy(const dovrik_lsp_instance_t& instance);

// Until when the server may miss a new file of which it was told; 0 for most.
int64_t dovrik_lsp_new_files_ms(const dovrik_lsp_instance_t& instance);

// The normalised path behind a URI; "" when it names no file.
std::string dovrik_lsp_real_path(std::string_view uri);

// The clock that stamps files, in nanoseconds; and when a file or its place last changed.
int64_t dovrik_lsp_file_clock();
int64_t dovrik_lsp_changed_ns(const struct stat& status);
inline constexpr int64_t dovrik_lsp_stamp_grain_ns = 2'000'000'000;  // of the coarsest file systems

// A folder as the protocol names it.
std::string dovrik_lsp_folder_json(const std::string& path);
