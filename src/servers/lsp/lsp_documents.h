// servers/lsp/lsp_documents.h — keeps what a language server knows of files in step with the disk,
// and waits until it has caught up. For the modules of this folder.
//
// Results as in lsp_instance.h.
#pragma once

#include "servers/lsp/lsp_instance.h"

// The means of one operation.
struct dovrik_lsp_link_t {
  dovrik_lsp_instance_t* instance;
  int64_t deadline;
  dovrik_rpc_reply_t* reply;
};

// Reads a regular file of at most 4 MiB. NULL, or why not.
const char* dovrik_lsp_read_file(const std::string& path, std::string* content, struct stat* seen);

// Sends the documents that have changed on disk, closes deleted ones and the oldest beyond 256, and
// names the other files that have changed.
int dovrik_lsp_sync(const dovrik_lsp_link_t& link);

// Opens the document, also anew when its diagnostics may be outdated. *out lives until the next
// sync.
int dovrik_lsp_did_open(const dovrik_lsp_link_t& link, const std::string& path,
                        dovrik_lsp_doc_t** out);

// Returns once the server has read the document as it was sent last.
int dovrik_lsp_await_reading(const dovrik_lsp_link_t& link, const dovrik_lsp_doc_t& doc);

// Fills doc->diagnostics, however long that takes.
int dovrik_lsp_await_diagnostics(const dovrik_lsp_link_t& link, dovrik_lsp_doc_t* doc);

// The member "textDocument" of a request's parameters.
std::string dovrik_lsp_document_member(const dovrik_lsp_doc_t& doc);
