// servers/lsp/lsp_queries.h — questions to language servers, answered as rows of text.
//
// Results as in lsp.h. Rows count lines and byte columns from 1. An element of an answer that is
// malformed gives no row.
#pragma once

#include <span>

#include "servers/lsp/lsp.h"

// Rows "SEVERITY:LINE:COLUMN: MESSAGE", or "(no diagnostics)" when the server has said so. `filter`
// is "error", "warning" or "hint" for those and the graver ones; anything else keeps all.
int dovrik_lsp_diagnostics(const char* path, const char* filter, dovrik_lsp_answer_t* out);
// The same under "=== PATH ===" for each file that has some or fails. No further file begins after
// `max_lines`, when that is above 0.
int dovrik_lsp_workspace_diagnostics(std::span<const std::string> paths, const char* filter,
                                     int max_lines, dovrik_lsp_answer_t* out);

// Rows "PATH:LINE:COLUMN", or "(no definition)" and the like.
int dovrik_lsp_definition(const dovrik_lsp_place_t& place, dovrik_lsp_answer_t* out);
int dovrik_lsp_references(const dovrik_lsp_place_t& place, dovrik_lsp_answer_t* out);
int dovrik_lsp_implementation(const dovrik_lsp_place_t& place, dovrik_lsp_answer_t* out);
int dovrik_lsp_type_definition(const dovrik_lsp_place_t& place, dovrik_lsp_answer_t* out);

// The server's words, or "(no hover info)".
int dovrik_lsp_hover(const dovrik_lsp_place_t& place, dovrik_lsp_answer_t* out);

// Rows of path, line, column, the protocol's number of the kind, and name, between tabs; or "".
//
// Asks all running servers, and starts those for which the project has both a root marker and
// files; when that makes none, the first for which it has files. Without `may_start` none is
// started.
int dovrik_lsp_workspace_symbol(const char* query, dovrik_lsp_answer_t* out, bool may_start = true);
int dovrik_lsp_document_symbols(const char* path, dovrik_lsp_answer_t* out);
int dovrik_lsp_call_hierarchy(const dovrik_lsp_place_t& place, bool incoming,
                              dovrik_lsp_answer_t* out);

// Rows of kind and title, or "".
int dovrik_lsp_code_actions(const dovrik_lsp_place_t& place, dovrik_lsp_answer_t* out);
