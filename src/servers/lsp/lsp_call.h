// servers/lsp/lsp_call.h — one operation on its way: holds the client's lock, finds the server,
// brings it up to date and asks it. For the modules of this folder.
//
// Steps return 0, or the operation's result with the answer's error set.
#pragma once

#include <set>

#include "platform/teamwork.h"
#include "servers/lsp/lsp.h"
#include "servers/lsp/lsp_documents.h"

class dovrik_lsp_call_t {
 public:
  explicit dovrik_lsp_call_t(dovrik_lsp_answer_t* answer);

  // Makes this server the one that is asked, and starts the time limit. First of all steps. `file`
  // as for dovrik_lsp_start.
  int attach(const dovrik_lsp_server_def_t* def, const std::string& file = "");
  // The same for the server of a file, which becomes the document.
  int open(const char* path);
  // Waits for the server to catch up, and notes in the answer when it has not. For an edit that is
  // a failure.
  int settle(bool for_edit = false);

  // After success result() is the reply's, until the next step.
  int request(const char* method, const std::string& params);
  // With the document and a position or range in it; `more` are further members, each behind a
  // comma.
  int request_at(const char* method, const dovrik_lsp_place_t& place, const std::string& more = "");
  int request_code_actions(const dovrik_lsp_place_t& place);
  const dovrik_json_t* result() const { return reply_.result; }

  // A position of the server in any file, with a byte column.
  dovrik_lsp_position_t in_bytes(const std::string& path, const dovrik_json_t* position);

  int finish(int rc);  // for what a function of lsp_documents.h returns
  int fail(int rc, std::string why);
  // dovrik_lsp_knows_project, of the project that the document belongs to.
  bool knows_project() const;
  // For lists from the whole project. Before settle(): opens what clangd has not seen since it was
  // changed, unless that is too much. After the request: notes in the answer what the server may
  // not know, or not tell where there are `many` rows: clangd stops at 1,000 references, and those
  // in the document count twice.
  int show_changes();
  void note_gaps(size_t many = 500);
  // Opens the files, but for those that can't be read.
  int show(const std::vector<std::string>& files);
  bool has_turn() const { return bool(turn_); }

  dovrik_lsp_link_t link = {};
  dovrik_lsp_doc_t* doc = nullptr;

 private:
  dovrik_lsp_position_t for_server(int line, int character) const;
  const dovrik_lsp_text_t& text_of(const std::string& path);
  std::vector<std::string> unseen_changes() const;

  dovrik_turn_lock_t turn_;
  dovrik_lsp_answer_t* answer_;
  dovrik_rpc_reply_t reply_;
  std::set<const dovrik_lsp_server_def_t*> synced_;
  std::map<std::string, dovrik_lsp_text_t> unopened_;  // read for their columns alone
  size_t unopened_bytes_ = 0;
};
