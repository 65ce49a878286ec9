// servers/lsp/lsp_testing.h — a language server for tests: `dovrik selftest --mock-server
// --lsp-mode`, scripted by files in its working directory.
//
// It appends every message to "log". A request gets the text of "reply.NAME" behind its id, where
// NAME is the method's last word, else a null result. Of a document it publishes the array in the
// file "diagnostics" when its text holds "BAD", nothing for "MUTE", else an empty list; "BUSY"
// begins work that never ends, and "DIE" ends the server.
#pragma once

int dovrik_lsp_test_serve();
