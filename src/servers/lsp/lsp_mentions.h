// servers/lsp/lsp_mentions.h — finds the project's files by plain search, for servers that have no
// index of it, and for those that read the rest only once they have seen one.
#pragma once

#include <functional>

#include "servers/lsp/lsp_servers.h"
#include "servers/lsp/lsp_text.h"

// The project's files for this server that hold the word at a position (with a byte column) of the
// text. Hidden files and those that git ignores are left out.
std::vector<std::string> dovrik_lsp_mentions(const dovrik_lsp_text_t& text,
                                             dovrik_lsp_position_t at,
                                             const dovrik_lsp_server_def_t* def);

// Calls `take` with each file's path, its name and its open folder, until it returns false or some
// ten thousand entries were seen. Leaves out what is hidden, node_modules, and what git ignores.
void dovrik_lsp_walk(
    const std::string& root,
    const std::function<bool(const std::string& path, const char* name, int folder)>& take);

// A source file of the project for each server, "" where none was found.
std::vector<std::string> dovrik_lsp_sources(
    const std::vector<const dovrik_lsp_server_def_t*>& defs);
