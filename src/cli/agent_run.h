// cli/agent_run.h — a run of the agent, from the configuration to the end of the last turn.
#pragma once

struct dovrik_cli_options_t;
struct dovrik_config_t;

// Sets up what the agent works with, holds the conversation or runs the prompt of the options
// (null: standard input) and takes everything down again. Completes options and configuration by
// each other. Returns the exit code.
int dovrik_agent_run(dovrik_cli_options_t* options, dovrik_config_t* config);
