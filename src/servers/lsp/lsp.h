// servers/lsp/lsp.h — the client of language servers: its life, and what its operations
// (lsp_queries.h, lsp_edits.h) have in common.
//
// A server starts when a file of its kind is first asked about, and again after its death, three
// times at most. Before every request it is told what has changed on disk. Operations may be called
// from any thread and take turns; each ends within 30 s, not counting a server's start.
#pragma once

#include <string>

// Operations return 0, -EINTR or one of these.
enum {
  DOVRIK_ERR_LSP_UNAVAILABLE = -1370,  // no server is installed, or it does not start
  DOVRIK_ERR_LSP_PROTOCOL = -1371,     // bad arguments, an unreadable file, a broken exchange
  DOVRIK_ERR_LSP_TIMEOUT = -1372,
  DOVRIK_ERR_LSP_NOT_INIT = -1373,  // there is no server for this file
  DOVRIK_ERR_LSP_ENCODING = -1374,  // the server counts columns in an unknown way
  DOVRIK_ERR_LSP_SERVER = -1375,    // it answered with an error
};

// A file by its normalised path, and a place in it: lines and byte columns from 0.
struct dovrik_lsp_place_t {
  const char* path;
  int line = 0, character = 0;
  int end_line = -1, end_character = 0;  // of a range; a negative line makes it a point
};

// Why a question about the place can't be meant: no name stands there.
std::string dovrik_lsp_no_name(const dovrik_lsp_place_t& place);

struct dovrik_lsp_answer_t {
  std::string text;
  std::string error;          // of a failed operation, in words
  bool incomplete = false;    // the server may still have been reading the project
  const char* gap = nullptr;  // why there may be more, in words, whenever one asks
  std::string name;           // what stands at the place that was asked about; "" for no name
};

// Lets operations start servers. DOVRIK_ERR_LSP_UNAVAILABLE when none of lsp_servers.h is there.
int dovrik_lsp_init();
int dovrik_lsp_is_active();

// Stops all servers and forgets the user's definitions. Harmless when there are none.
void dovrik_lsp_shutdown();

// For tests: another time limit in place of the 30 s, until the shutdown.
void dovrik_lsp_set_timeout(int ms);
