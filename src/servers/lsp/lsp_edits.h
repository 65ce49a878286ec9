// servers/lsp/lsp_edits.h — asks a language server for a change and works out the new content of
// each file. Nothing is written, and no path is judged.
//
// Results as in lsp.h. While the server is still reading the project, these fail: its edit might
// cover only some of the files.
#pragma once

#include <sys/stat.h>

#include <vector>

#include "servers/lsp/lsp.h"

struct dovrik_lsp_file_edit_t {
  std::string path;  // normalised
  std::string content;
  struct stat seen;  // the file that it was made from
};

struct dovrik_lsp_edits_t : dovrik_lsp_answer_t {
  std::vector<dovrik_lsp_file_edit_t> files;  // those that change, in the server's order
  // Of a rename: the repository, and its files in which the old name then still stands, code first.
  std::string repository;
  std::vector<std::string> left_alone;
};

int dovrik_lsp_rename(const dovrik_lsp_place_t& place, const char* new_name,
                      dovrik_lsp_edits_t* out);
int dovrik_lsp_format(const char* path, int tab_size, bool insert_spaces, dovrik_lsp_edits_t* out);
// The first action with exactly that title; no files when there is none. Actions that run a
// command, or make, rename or delete files, fail.
int dovrik_lsp_code_action_edits(const dovrik_lsp_place_t& place, const char* title,
                                 dovrik_lsp_edits_t* out);
