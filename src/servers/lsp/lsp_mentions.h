// servers/lsp/lsp_mentions.h — finds the project's files by plain search, for servers that have no
// index of it, and for those that read the rest only once they have seen one.
#pragma once

#include "servers/lsp/lsp_servers.h"
#include "servers/lsp/lsp_text.h"

// The project's files for this server that hold the word at a position (with a byte column) of the
// text. Hidden files and those that git ignores are left out.
std::vector<std::string> dovrik_lsp_mentions(const dovrik_lsp_text_t& text,
                                             dovrik_lsp_position_t at,
                                             const dovrik_lsp_server_def_t* def);

// A source file of the project for each server, "" where none was found. Looks at no more than some
// ten thousand entries.
std::vector<std::string> dovrik_lsp_sources(
    const std::vector<const dovrik_lsp_server_def_t*>& defs);
