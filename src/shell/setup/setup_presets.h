// shell/setup/setup_presets.h — the providers that dovrik knows by itself.
#pragma once

#include <cstdio>
#include <span>

#include "config/config_provider.h"

// Texts are "" where there is nothing to say.
struct dovrik_setup_preset_t {
  const char* key;
  const char* label;
  const char* description;
  const char* api_base = "";
  const char* model = "";
  const char* key_variable = "";
  const char* key_page = "";
  unsigned abilities = 0;  // as dovrik_setup_preset_to_provider reads them
};

// The first is "custom", which fills in nothing.
std::span<const dovrik_setup_preset_t> dovrik_setup_presets();

// A section with the preset's name and settings.
dovrik_provider_t dovrik_setup_preset_to_provider(const dovrik_setup_preset_t& preset);

// The same by its key. 0, or -1 for "custom" and unknown keys.
int dovrik_setup_provider_preset_apply(const char* key, dovrik_provider_t* provider);

void dovrik_setup_provider_presets_print(FILE* stream);
