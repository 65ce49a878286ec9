// config/runtime_config.h — the configuration as a running process holds it: its record, its
// providers and its permission rules. Main thread only.
#pragma once

#include <cstddef>

struct dovrik_config_t;
struct dovrik_perm_rule_t;

// Fills the record from file, project, environment and active provider, and the process-wide list
// of providers. Problems don't stop a run.
void dovrik_startup_configure(dovrik_config_t* config);

// Lets the active provider, if there is one, have its say in a record.
void dovrik_startup_use_provider(dovrik_config_t* config);

// Only the first step of that: the result of dovrik_config_load for the user's file.
int dovrik_startup_load_config(dovrik_config_t* config);

// Reads the provider sections again; after every change of theirs.
void dovrik_startup_reload_providers();

// The permission rules of the configuration file, read on first use.
const dovrik_perm_rule_t* dovrik_startup_permissions(size_t* count);

// Frees them; the next use reads them again.
void dovrik_startup_forget_permissions();

// False when a part of the configuration file could not be read. Having no file is fine.
bool dovrik_startup_config_is_whole();
