// shell/setup/provider_wizard.h — adds or edits one provider section by asking the user. Both
// report their own failures and return 0, or a negative number with nothing written. `extra_fd` is
// a second source of keys, -1 for none.
#pragma once

struct dovrik_config_t;

// With `set_active` the record and the file use the new section afterwards.
int dovrik_setup_add_provider_flow(dovrik_config_t* config, bool set_active, int extra_fd);

// The same under a heading, when `interactive` says that there is a terminal to ask on.
int dovrik_setup_provider_add(dovrik_config_t* config, bool interactive, bool set_active,
                              int extra_fd);

// When the record uses that section, it takes the changes over.
int dovrik_setup_provider_edit(dovrik_config_t* config, const char* name, bool interactive,
                               int extra_fd);
