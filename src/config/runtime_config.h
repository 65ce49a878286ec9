// config/runtime_config.h — the configuration as a running process holds it: its record, its
// providers and its permission rules. Main thread only.
#pragma once

#include <cstddef>

struct dovrik_cli_options_t;
struct dovrik_config_t;
struct dovrik_perm_rule_t;

// Fills the record from file, project, environment, active provider and command line, and the
// process-wide list of providers. False, with a message, when an option doesn't fit; other problems
// don't stop a run.
bool dovrik_startup_configure(dovrik_config_t* config, const dovrik_cli_options_t* options);

// The last steps of that, for a record that dovrik_config_load filled.
bool dovrik_startup_settle(dovrik_config_t* config, const dovrik_cli_options_t* options);

// Decides anew to whom prompts go, after a change of the list of providers.
void dovrik_startup_decide(dovrik_config_t* config);

// False, with what to type on standard error, when nobody can tell to whom prompts go.
bool dovrik_startup_has_endpoint(const dovrik_config_t* config,
                                 const dovrik_cli_options_t* options);

// Only the first step of that: the result of dovrik_config_load for the user's file.
int dovrik_startup_load_config(dovrik_config_t* config);

// Reads the provider sections again; after every change of theirs.
void dovrik_startup_reload_providers();

// The permission rules of the configuration file, read on first use.
const dovrik_perm_rule_t* dovrik_startup_permissions(size_t* count);

// Frees them; the next use reads them again.
void dovrik_startup_forget_permissions();

// False, with a message, when a part of the configuration file could not be read. Having no file is
// fine.
bool dovrik_startup_config_is_whole();
