// shell/setup/wizard.h — the setup wizard: provider, tool server, permission mode, other keys.
#pragma once

struct dovrik_config_t;

// Changes the record and saves the keys that the user changed, no others: the record may hold what
// environment, project and command line said. Without `interactive` it only tells how to set up
// from a script. `extra_fd` is a second source of keys, -1 for none.
void dovrik_setup_run(dovrik_config_t* config, bool interactive, bool first_run, int extra_fd);
