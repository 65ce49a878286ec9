// servers/lsp/lsp_set.h — the running language servers of the process. For the modules of this
// folder; lsp.h has the rest.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "servers/lsp/lsp_instance.h"

struct dovrik_lsp_set_t {
  std::timed_mutex lock;  // held for a whole operation
  bool active = false;
  int timeout_ms = 30000;
  std::vector<std::unique_ptr<dovrik_lsp_instance_t>> instances;
  std::map<const dovrik_lsp_server_def_t*, int> deaths;
};

dovrik_lsp_set_t& dovrik_lsp_set();

// The living instance of a server, started when need be: then `file` tells which project it is
// about. Call it with the lock held. Results as in lsp_instance.h.
int dovrik_lsp_start(const dovrik_lsp_server_def_t* def, const std::string& file,
                     dovrik_lsp_instance_t** out, dovrik_rpc_reply_t* reply);
