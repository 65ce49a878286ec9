// cli/startup.h — what start-up does for every kind of run, and what subcommands ask of it again:
// the project's settings, network policy, tools.
#pragma once

struct dovrik_cli_options_t;
struct dovrik_config_t;

// Before anything that runs tools: lets the members of the project's settings act that could run
// commands or send the key elsewhere, when the user says so. Asks once for each content; without a
// terminal they stay out, with a warning. Call it before options change the record. False, with a
// message, when the configuration file can't be read: nothing may run then, for nobody knows what
// its rules forbid and to whom the code may be sent.
bool dovrik_startup_confirm_project(const dovrik_cli_options_t* options, dovrik_config_t* config);

// Names on standard error what in the configuration doesn't act as it reads.
void dovrik_startup_report_config(const dovrik_config_t& config);

// Names there the permission rules that do nothing, which shows once the tools are loaded: those
// for tools that don't exist, and those behind another that always decides first.
void dovrik_startup_report_rules();

// Says where the network tools may go. An environment that switches the network off sets the
// option.
void dovrik_startup_set_network_policy(dovrik_cli_options_t* options);

// Registers the tools, once, unless the options (may be null) switch them off.
void dovrik_startup_load_tools(const dovrik_cli_options_t* options);

// Ends and frees all that start-up began for the process. Calling it again is harmless.
void dovrik_startup_shutdown();
