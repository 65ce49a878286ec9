/*
 * Holds a table of known providers and turns an entry into a provider section. The wizard shows
 * the whole table and converts the entry picked; dovrik_setup_provider_preset_apply() finds one by
 * its key instead. Each entry packs its abilities into one set of bits, which
 * dovrik_setup_preset_to_provider() spreads over the section's separate fields.
 */
#include "shell/setup/setup_presets.h"

#include <cstring>

#include "base/strutils.h"
#include "base/utf8.h"

namespace {

// Each ability is a bit of its own, so sets combine with |. HOSTED is 1 + 2 + 8 + 32 = 43;
// JSON_MODE and PARALLEL_CALLS are left out of it and added by the entries that have them.
enum : unsigned {
  CHAT = 1,  // chat completions with tools and temperature
  TOOL_CHOICE = 2,
  JSON_MODE = 4,
  JSON_SCHEMA = 8,
  PARALLEL_CALLS = 16,
  STREAM_USAGE = 32,
  HOSTED = CHAT | TOOL_CHOICE | JSON_SCHEMA | STREAM_USAGE,
};

// "custom" must stay first, since the lookup by key and the printed list skip entry 0. Fields left
// out at the end of an entry are "" or 0, so "litellm" has no abilities.
constexpr dovrik_setup_preset_t presets[] = {
    {"custom", "Custom", "Manually enter URL, model, and credentials"},
    {"opencode", "opencode zen", "Default dovrik endpoint, single bundled model",
     DOVRIK_DEFAULT_API_BASE, "big-pickle", "OPENCODE_API_KEY", "https://opencode.ai/auth", HOSTED},
    {"openai", "OpenAI", "GPT family; native tools, temperature, json_schema",
     "https://api.openai.com/v1", "gpt-4o-mini", "OPENAI_API_KEY",
     "https://platform.openai.com/api-keys", HOSTED | JSON_MODE | PARALLEL_CALLS},
    {"openrouter", "OpenRouter", "Multi-provider proxy; OpenAI-compatible",
     "https://openrouter.ai/api/v1", "openrouter/auto", "OPENROUTER_API_KEY",
     "https://openrouter.ai/keys", HOSTED | JSON_MODE},
    {"groq", "Groq", "Llama / Mixtral / Whisper at low latency", "https://api.groq.com/openai/v1",
     "llama-3.3-70b-versatile", "GROQ_API_KEY", "https://console.groq.com/keys",
     HOSTED | PARALLEL_CALLS},
    {"ollama-cloud", "Ollama cloud", "Hosted Ollama; same wire format as the local server",
     "https://ollama.com/v1", "gpt-oss:120b", "OLLAMA_API_KEY", "https://ollama.com/settings/keys",
     CHAT},
    {"local", "Ollama local", "Local Ollama on :11434, no API key needed",
     "http://localhost:11434/v1", "llama3.1", "", "", CHAT},
    {"litellm", "LiteLLM proxy", "Local LiteLLM router; capability set per upstream",
     "http://localhost:4000/v1", "", "", "https://docs.litellm.ai/"},
    {"vllm", "vLLM", "Local vLLM server, OpenAI-compatible", "http://localhost:8000/v1", "", "",
     "https://docs.vllm.ai/", CHAT},
};

}  // namespace

std::span<const dovrik_setup_preset_t> dovrik_setup_presets() {
  return presets;
}

dovrik_provider_t dovrik_setup_preset_to_provider(const dovrik_setup_preset_t& preset) {
  const auto has = [&](unsigned ability) { return preset.abilities & ability ? 1 : 0; };
  // Fields not set below stay zero or empty, among them the key and the context limit.
  dovrik_provider_t p = {};
  // The key, not the label, becomes the section's name, so keys must be valid provider names.
  dovrik_utf8_copy(p.name, sizeof p.name, preset.key);
  dovrik_utf8_copy(p.api_base, sizeof p.api_base, preset.api_base);
  dovrik_utf8_copy(p.model, sizeof p.model, preset.model);
  dovrik_utf8_copy(p.api_key_env, sizeof p.api_key_env, preset.key_variable);
  p.no_tls = dovrik_startswith(preset.api_base, "http://") ? 1 : 0;
  // -1 with CHAT and 0 without: "vllm" gets -1, "litellm" 0.
  p.api_mode = -has(CHAT);
  p.caps.supports_tools = p.caps.supports_temperature = has(CHAT);
  p.caps.supports_tool_choice = has(TOOL_CHOICE);
  // For groq, 43 | 16 = 59 lacks the bit 4, so this is 0 while parallel calls below become 1.
  p.caps.supports_json_mode = has(JSON_MODE);
  p.caps.supports_json_schema = has(JSON_SCHEMA);
  p.caps.supports_parallel_tool_calls = has(PARALLEL_CALLS);
  p.caps.supports_stream_usage = has(STREAM_USAGE);
  return p;
}

// On success the whole section is overwritten, its name included; on -1 it is left untouched.
int dovrik_setup_provider_preset_apply(const char* key, dovrik_provider_t* provider) {
  if (!key || !provider) return -1;
  for (const dovrik_setup_preset_t& preset : dovrik_setup_presets().subspan(1)) {
    if (strcmp(preset.key, key) != 0) continue;
    *provider = dovrik_setup_preset_to_provider(preset);
    return 0;
  }
  return -1;
}

void dovrik_setup_provider_presets_print(FILE* stream) {
  if (!stream) return;
  fputs("Built-in presets (use `dovrik provider add`):\n", stream);
  for (const dovrik_setup_preset_t& p : dovrik_setup_presets().subspan(1))
    fprintf(stream, "  %-14s %-32s %-16s %s\n", p.key, p.api_base, p.model,
            *p.key_variable ? p.key_variable : "(no key)");
  fputs(
      "\nA `Custom` slot is also available in the picker for arbitrary OpenAI-compatible "
      "endpoints.\n",
      stream);
}
