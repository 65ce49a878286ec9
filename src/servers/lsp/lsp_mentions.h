// servers/lsp/lsp_mentions.h — finds a project's files by plain search: those in which a name
// stands, whatever the server reads, and one for a server to begin with.
#pragma once

#include <functional>

#include "servers/lsp/lsp_servers.h"

// Does a line of the text match the regular expression?
bool dovrik_lsp_has_line(const std::string& text, const std::string& expression);

// The files below a folder that have such a line. Hidden files, node_modules and what git ignores
// are left out.
std::vector<std::string> dovrik_lsp_mentions(const std::string& root,
                                             const std::string& expression);

// Calls `take` with each file's path, its name and its open folder, until it returns false or some
// ten thousand entries were seen. Leaves out what is hidden, node_modules, and what git ignores.
void dovrik_lsp_walk(
    const std::string& root,
    const std::function<bool(const std::string& path, const char* name, int folder)>& take);

// A source file of the project for each server, "" where none was found.
std::vector<std::string> dovrik_lsp_sources(
    const std::vector<const dovrik_lsp_server_def_t*>& defs);
