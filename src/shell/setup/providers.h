// shell/setup/providers.h — what /provider, `dovrik provider` and the wizards all do with the
// sections of the configuration file. Every change reloads the process's list of providers.
#pragma once

#include <cstdio>
#include <span>
#include <string>

#include "config/config_provider.h"

std::span<const dovrik_provider_t> dovrik_providers();
const dovrik_provider_t* dovrik_providers_find(const char* name);  // or null

// Says that there is none of that name, and which may be meant; without a guess, `hint`.
void dovrik_providers_not_found(FILE* stream, const char* name, const char* hint = "");

std::string dovrik_providers_key_source(const dovrik_provider_t& provider);

// One line each on standard output, the active one marked.
void dovrik_providers_print(const dovrik_config_t* config);

// Why a section of that name can't be saved; null when it can.
const char* dovrik_providers_refusal(const char* name);

// These three return 0 or a code of config/config.h.
int dovrik_providers_save(const dovrik_provider_t& provider);
// Notes in the file which provider the record uses, and nothing else of the record.
int dovrik_providers_save_active(const dovrik_config_t* config);
// Where it was the active one, in the file or in the record, none is afterwards; a single one that
// is left takes its place.
int dovrik_providers_remove(dovrik_config_t* config, const char* name);
// After one was added: the first becomes the active one, where nobody else names an address. Tells
// the user.
int dovrik_providers_use_first(dovrik_config_t* config);

// Says to whom prompts go, when that is not the active provider or `always`.
void dovrik_providers_tell_target(const dovrik_config_t* config, bool always);

// Makes the record use it. False, with nothing changed, when there is none of that name.
bool dovrik_providers_use(dovrik_config_t* config, const char* name);
