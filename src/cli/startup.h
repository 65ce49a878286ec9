// cli/startup.h — how a run comes to its configuration.
#pragma once

struct dovrik_cli_options_t;
struct dovrik_config_t;

// Fills the record from file, project, environment and active provider, and the process-wide list
// of providers. Problems don't stop a run; the steps report them. Returns the result of the load.
int dovrik_startup_configure(dovrik_config_t* config);

// Whether nobody has told yet which model to talk to: no file, provider, key or endpoint.
bool dovrik_startup_is_first_run(int load_result, const dovrik_config_t* config,
                                 const dovrik_cli_options_t* options);

// Before anything that runs tools: lets the members of the project's settings act that could run
// commands or send the key elsewhere, when the user says so. Asks once for each content; without a
// terminal they stay out, with a warning. Call it before options change the record.
void dovrik_startup_confirm_project(const dovrik_cli_options_t* options, dovrik_config_t* config);

// Reads the provider sections again; after every change of theirs.
void dovrik_startup_reload_providers();
