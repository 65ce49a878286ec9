// config/config_project.h — what refines the configuration file for one run: the project's
// ./.dovrik/settings.json and the environment.
//
// The settings file comes with a cloned repository, so its hooks, endpoint, key and whatever undoes
// a precaution of the user's act only once the user has confirmed the file. dovrik_config_load
// applies the rest, and these members as well when this very content was confirmed before. Before a
// run in which they would act:
//
//   dovrik_config_project_t held;
//   if (dovrik_config_project_pending(&config, &held)) {
//     dovrik_config_project_print(stderr, &held);
//     if (asked && dovrik_config_project_confirm(&held) == 0)
//       dovrik_config_project_apply(&held, &config);
//   }
//
// straight after dovrik_config_load; later, repeat the environment and the provider afterwards.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <span>

struct dovrik_config_t;

// The members that wait for the user's word. Empty strings, false and -1: not held.
struct dovrik_config_project_t {
  char path[4096];  // canonical path of the settings file
  char sha256[65];  // of the content that the values below come from
  char api_base[512];
  char api_key[512];
  int32_t permission_mode;
  bool project_instructions;  // on, where the user has them off
  char instructions[4096];    // likewise
  bool review_without_safety;
  char hook_pre_tool_use[512];
  char hook_post_tool_use[512];
  char hook_file_change[512];
};

// Applies what needs no word of the user's, or has it: a step of dovrik_config_load.
void dovrik_config_project_load(dovrik_config_t* config);

// 1 when the project's settings hold members that would change `config` and aren't confirmed, with
// all such members in *held, also those that would act in other runs only; else 0. `config` is a
// record that dovrik_config_load filled, with what the other sources say of the endpoint.
int dovrik_config_project_pending(const dovrik_config_t* config, dovrik_config_project_t* held);

// Prints one line for each held member, safe for a terminal, the key only as its length.
void dovrik_config_project_print(FILE* stream, const dovrik_config_project_t* held);

// Remembers that the user confirmed this file with this content, in the user's own folder.
// 0 or a DOVRIK_ERR_CONFIG_ code.
int dovrik_config_project_confirm(const dovrik_config_project_t* held);

// Lets the held members act on the record.
void dovrik_config_project_apply(const dovrik_config_project_t* held, dovrik_config_t* config);

// The variables that hold words or switches, each with its key.
struct dovrik_config_variable_t {
  const char *name, *key;
};
std::span<const dovrik_config_variable_t> dovrik_config_variables();

// Applies the environment variables (OPENAI_API_KEY, DOVRIK_YES, NO_COLOR …) to the record. Words
// that a variable doesn't know change nothing.
void dovrik_config_apply_env(dovrik_config_t* config);
