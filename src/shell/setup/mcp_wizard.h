// shell/setup/mcp_wizard.h — adds a tool server to mcp.json, or changes one, by asking the user.
//
// Both return 0, or -1 when the user cancelled or after a message.
#pragma once

// `extra_fd` is a second source of keys, -1 for none.
int dovrik_setup_mcp_add(int interactive, int extra_fd);
int dovrik_setup_mcp_edit(const char* name, int extra_fd);
