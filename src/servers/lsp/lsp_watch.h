// servers/lsp/lsp_watch.h — tells a language server which folders it serves, and which files there
// have changed: servers leave watching to their client. For the modules of this folder.
//
// Results as in lsp_instance.h.
#pragma once

#include "servers/lsp/lsp_documents.h"

// Before the file is opened: adds its project when that is another one and the server takes more
// than one.
int dovrik_lsp_add_project(const dovrik_lsp_link_t& link, const std::string& file);

// Names the source files that are new, changed or gone since the last call, without those that are
// open. *any tells whether there are some. Looks at file times only, and at no more than some ten
// thousand entries.
int dovrik_lsp_tell_changes(const dovrik_lsp_link_t& link, bool* any);
