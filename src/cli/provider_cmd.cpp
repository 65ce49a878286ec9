// The subcommands setup, provider, doctor and models: the model's endpoint from a shell.
#include <strings.h>
#include <unistd.h>

#include <cstring>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/strutils.h"
#include "base/utf8.h"
#include "cli/startup.h"
#include "cli/subcmd.h"
#include "config/cli_options.h"
#include "config/config_check.h"
#include "config/runtime_config.h"
#include "net/netpolicy.h"
#include "shell/setup/provider_probe.h"
#include "shell/setup/provider_wizard.h"
#include "shell/setup/providers.h"
#include "shell/setup/setup_input.h"
#include "shell/setup/setup_presets.h"
#include "shell/setup/wizard.h"
#include "state/run_config.h"
#include "term/output.h"
#include "term/text_layout.h"
#include "tools/permission/confinement.h"

namespace {

using call_t = const dovrik_subcmd_call_t&;

constexpr int usage_error = 2, unreachable = 69, save_failed = 70, load_failed = 78;

// Prints a message on standard error, behind what was printed so far, and returns the code.
__attribute__((format(printf, 2, 3))) int fail(int code, const char* format, ...) {
  fflush(stdout);
  va_list args;
  va_start(args, format);
  dovrik_out_vprintf(stderr, format, args);
  va_end(args);
  return code;
}

// The first option of those that describe a section; null when none was given.
const char* section_option(const dovrik_cli_options_t& o) {
  const std::pair<bool, const char*> options[] = {{o.provider_name, "--name"},
                                                  {o.provider_preset, "--preset"},
                                                  {o.provider_api_key_env, "--api-key-env"},
                                                  {o.api_base, "--api-base"},
                                                  {o.api_key, "--api-key"},
                                                  {o.model, "--model"},
                                                  {o.no_tls, "--no-tls"},
                                                  {o.insecure, "--insecure"},
                                                  {o.provider_force, "--force"}};
  for (const auto& [given, name] : options)
    if (given) return name;
  return nullptr;
}

// --- Probes ---

bool probe_models(const dovrik_provider_probe_t& probe, const char* label, const char* suffix) {
  const dovrik_arena_scope_t arena;
  dovrik_api_model_list_t list;
  if (const int rc = dovrik_api_list_models(&probe.api, arena, &list))
    return fail(false, "  %s FAILED (rc=%d, %s)\n", label, rc, dovrik_probe_strerror(rc));
  dovrik_out_printf(stdout, "  %s OK — %zu model(s)%s\n", label, list.count, suffix);
  dovrik_probe_print_some_models(list);
  if (list.count > 0 && !dovrik_api_list_has(list, probe.api.model))
    dovrik_out_printf(stdout, "    %s is not among them: `dovrik models` lists them all\n",
                      dovrik_text_line(stdout, probe.api.model, false).c_str());
  probe.print_capabilities();
  return true;
}

bool probe_chat(const dovrik_provider_probe_t& probe, const char* label) {
  dovrik_out_puts(stdout, label);
  dovrik_out_flush(stdout);
  const dovrik_api_message_t message = {.role = DOVRIK_API_ROLE_USER, .content = "ping"};
  const dovrik_api_request_t request = dovrik_probe_request(&probe.api, &message, 16);
  const dovrik_arena_scope_t arena;
  dovrik_api_response_t response = {};
  if (const int rc =
          dovrik_api_chat(&probe.api, &request, arena, nullptr, nullptr, nullptr, &response)) {
    dovrik_out_printf(stdout, "FAILED (rc=%d, %s)\n", rc, dovrik_probe_strerror(rc));
    return false;
  }
  const char* reply = response.content ? response.content : "";
  const size_t length = dovrik_utf8_safe_len(reply, 64);
  dovrik_out_printf(stdout, "OK — \"%s%s\"\n",
                    dovrik_text_line(stdout, {reply, length}, false).c_str(),
                    reply[length] ? "..." : "");
  return true;
}

// --- provider ---

int list(call_t call, const dovrik_provider_t&) {
  if (dovrik_providers().empty())
    puts("No providers registered. Run `dovrik provider add` to create one.");
  dovrik_providers_print(call.config);
  return 0;
}

int presets(call_t, const dovrik_provider_t&) {
  dovrik_setup_provider_presets_print(stdout);
  return 0;
}

// False when a value doesn't fit.
bool take_options(const dovrik_cli_options_t& o, dovrik_provider_t* p) {
  const std::pair<const char*, std::span<char>> texts[] = {
      {o.provider_name, p->name},
      {o.api_base, p->api_base},
      {o.model, p->model},
      {o.api_key, p->api_key},
      {o.provider_api_key_env, p->api_key_env}};
  for (const auto& [given, field] : texts) {
    if (given && (strlen(given) >= field.size() || strpbrk(given, "\r\n"))) return false;
    if (given) strcpy(field.data(), given);
  }
  if (o.provider_api_key_env)
    p->api_key[0] = '\0';
  else if (o.api_key)
    p->api_key_env[0] = '\0';
  p->no_key = !*p->api_key && !*p->api_key_env;
  p->no_tls = o.no_tls || (p->no_tls && !dovrik_config_is_https(p->api_base));
  p->insecure = o.insecure;
  return true;
}

int add(call_t call, const dovrik_provider_t&) {
  const dovrik_cli_options_t& o = *call.options;
  if (!section_option(o))
    return dovrik_setup_provider_add(call.config, isatty(STDIN_FILENO), false, -1) ? usage_error
                                                                                   : 0;
  const auto refuse = [](const std::string& why) {
    return fail(usage_error, "dovrik provider add: %s\n", why.c_str());
  };
  dovrik_provider_t p = {};
  if (o.provider_preset && dovrik_setup_provider_preset_apply(o.provider_preset, &p) != 0)
    return refuse(std::string("unknown preset '") + o.provider_preset +
                  "'.\n  Run `dovrik provider presets` for the list.");
  if (!take_options(o, &p)) return refuse("a value is too long or holds a line break.");
  if (!*p.name) return refuse("--name <name> is required (or use --preset <preset>).");
  if (!*p.api_base) return refuse("--api-base <url> is required (or use --preset to fill it in).");
  if (const char* why = dovrik_providers_refusal(p.name)) return refuse(why);
  if (const std::string why = dovrik_config_doubt("api_base", p.api_base); !why.empty())
    return refuse(why + ".");
  if (dovrik_providers_find(p.name) && !o.provider_force)
    return refuse(std::string("[provider ") + p.name +
                  "] already exists. Pass --force to replace it.");
  if (const int rc = dovrik_providers_save(p))
    return fail(save_failed, "dovrik provider: save failed: %s\n", dovrik_config_strerror(rc));
  printf("Saved [provider %s] to %s\n", p.name, dovrik_config_path());
  if (p.no_key && !o.api_key && !o.provider_preset &&
      *call.config->said[DOVRIK_ORIGIN_ENVIRONMENT].api_key)
    puts("  No key is sent to it; with --api-key-env OPENAI_API_KEY yours would be.");
  if (const int rc = dovrik_providers_use_first(call.config))
    return fail(save_failed, "config save failed: %s\n", dovrik_config_strerror(rc));
  if (strcmp(call.config->provider, p.name) != 0)
    printf("  To use it: dovrik provider use %s\n", p.name);
  return 0;
}

int edit(call_t call, const dovrik_provider_t& p) {
  return dovrik_setup_provider_edit(call.config, p.name, isatty(STDIN_FILENO), -1) ? usage_error
                                                                                   : 0;
}

int use(call_t call, const dovrik_provider_t& p) {
  dovrik_providers_use(call.config, p.name);
  const int rc = dovrik_providers_save_active(call.config);
  if (rc == DOVRIK_ERR_CONFIG_PARSE)
    return fail(load_failed,
                "config load failed: %s — refusing to save to avoid clobbering globals.\n",
                dovrik_config_strerror(rc));
  if (rc != 0) return fail(save_failed, "config save failed: %s\n", dovrik_config_strerror(rc));
  const char* model = *call.config->model ? call.config->model : "(unset)";
  dovrik_out_printf(stdout, "Active provider → %s (model=%s)\n", p.name,
                    dovrik_text_line(stdout, model, false).c_str());
  dovrik_providers_tell_target(call.config, false);
  return 0;
}

int remove(call_t call, const dovrik_provider_t& p) {
  const std::string question = std::string("Remove [provider ") + p.name +
                               "]? This deletes the section from " + dovrik_config_path() + ".";
  const bool approved = call.config->auto_approve || call.options->auto_approve;
  if (isatty(STDIN_FILENO) && !approved && dovrik_setup_confirm(question, -1) <= 0) {
    puts("Cancelled.");
    return 0;
  }
  const bool was_active = strcmp(call.config->provider, p.name) == 0;
  const int rc = dovrik_providers_remove(call.config, p.name);
  if (rc == DOVRIK_ERR_CONFIG_NOT_FOUND)
    return fail(usage_error, "No config file at %s\n", dovrik_config_path());
  if (rc != 0) return fail(save_failed, "remove failed: %s\n", dovrik_config_strerror(rc));
  printf("Removed [provider %s]\n", p.name);
  if (was_active) dovrik_providers_tell_target(call.config, true);
  return 0;
}

int show(call_t, const dovrik_provider_t& p) {
  dovrik_config_provider_show(stdout, &p);
  return 0;
}

int test(call_t call, const dovrik_provider_t& p) {
  const dovrik_provider_probe_t probe(*call.config, p);
  printf("Testing [provider %s]\n", p.name);
  probe.print_target(" (NOT SET in environment)");
  const bool works = probe_models(probe, "/v1/models", " returned") &&
                     (!call.options->provider_with_chat || probe_chat(probe, "  chat probe... "));
  return works ? 0 : unreachable;
}

constexpr struct verb_t {
  std::string_view word;
  std::string_view name;  // how its usage shows a provider's name; "" when it takes none
  int (*run)(call_t call, const dovrik_provider_t& provider);
} verbs[] = {{"list", "", list},         {"presets", "", presets},  {"add", "", add},
             {"edit", "<name>", edit},   {"use", "<name>", use},    {"remove", "<name>", remove},
             {"show", "[<name>]", show}, {"test", "[<name>]", test}};

int run_verb(call_t call, const verb_t& verb) {
  const bool named = !verb.name.empty(), optional = verb.name.starts_with('[');
  const std::string usage =
      "dovrik provider " + std::string(verb.word) + (named ? " " : "") + std::string(verb.name);
  if (const char* extra = call.word(named ? 3 : 2))
    return fail(usage_error, "dovrik provider: unexpected argument '%s'.\nUsage: %s\n", extra,
                usage.c_str());
  const char* option = verb.run == add ? nullptr : section_option(*call.options);
  if (!option && verb.run != test && call.options->provider_with_chat) option = "--with-chat";
  if (option)
    return fail(usage_error, "dovrik provider: option %s is not valid for this command.\n", option);
  if (!named) return verb.run(call, {});

  const char* name = call.word(2) ?: optional ? call.config->provider : "";
  if (!*name)
    return fail(usage_error, "Usage: %s%s\n", usage.c_str(),
                optional ? "   (no active provider — pass a name)" : "");
  if (const dovrik_provider_t* found = dovrik_providers_find(name))
    return verb.run(call, dovrik_provider_t(*found));  // the list is read again after a change
  dovrik_providers_not_found(stderr, name, verb.run == use ? ". Run `dovrik provider list`." : "");
  return usage_error;
}

int run_provider(call_t call) {
  for (const verb_t& verb : verbs)
    if (verb.word == (call.word(1) ?: "list")) return run_verb(call, verb);
  for (const verb_t& verb : verbs)
    fprintf(stderr, "%6s dovrik provider %-*s%s\n", &verb == verbs ? "Usage:" : "",
            verb.name.empty() ? 0 : 7, verb.word.data(), verb.name.data());
  return usage_error;
}

// --- doctor ---

void print_sandbox(const dovrik_config_t* config) {
  const char* source = dovrik_is_set(getenv("DOVRIK_SANDBOX")) ? "env DOVRIK_SANDBOX" : "config";
  const int mode = config->sandbox;
  const char* word = mode == DOVRIK_SANDBOX_OFF ? "off" : mode == DOVRIK_SANDBOX_ON ? "on" : "auto";
  char backend[64];
  dovrik_out_printf(stdout, "  sandbox:   %s (%s) ", word, source);
  dovrik_tool_ctx_t ctx = {};
  ctx.sandbox = mode;
  const dovrik_sandbox_t sandbox = dovrik_sandbox_now(&ctx);
  if (mode == DOVRIK_SANDBOX_OFF)
    dovrik_out_puts(stdout,
                    "— bash runs with no OS sandbox\n             commands can change any file of "
                    "yours; set sandbox=on for bwrap (Linux)\n");
  else if (dovrik_bash_sandbox_backend(backend, sizeof backend))
    dovrik_out_printf(stdout, "→ %s (%s)\n             commands: %s, may write below this folder\n",
                      sandbox.can_start ? "ACTIVE" : "bash will REFUSE to run", backend,
                      sandbox.has_network ? "network" : "no network");
  else if (mode == DOVRIK_SANDBOX_ON)
    dovrik_out_puts(stdout, "→ bash will REFUSE to run (no backend on this platform)\n");
  else
    dovrik_out_puts(stdout,
                    "→ INACTIVE (no backend)\n             install bwrap (Linux) for sandbox; "
                    "commands can change any file of yours otherwise\n");
}

void dovrik_cli_security_posture(const dovrik_config_t* config, const dovrik_api_config_t& api) {
  puts("\n  ---- security posture (global) ----");
  print_sandbox(config);
  dovrik_out_printf(
      stdout, "  tls:       %s\n",
      api.no_tls || !dovrik_config_is_https(api.api_base)
          ? "NONE (plain HTTP) — requests and key travel unencrypted"
      : api.insecure ? "INSECURE (--insecure on this provider) — certificate verification disabled"
                     : "verified (certificate chain checked)");
  printf("  permission: mode=%s, auto_approve=%s\n",
         dovrik_permission_mode_name(config->permission_mode),
         config->auto_approve ? "on (write/edit/bash skip prompts)" : "off");
  if (dovrik_netpolicy_network_blocked())
    dovrik_out_puts(stdout,
                    "  network:   BLOCKED (--no-network / DOVRIK_NO_NETWORK) — web_fetch / "
                    "web_search refuse\n");
  else if (const char* hosts = getenv("DOVRIK_WEB_ALLOWED_HOSTS"); dovrik_is_set(hosts))
    printf("  network:   enabled (allowed hosts: %s)\n", hosts);
  else
    dovrik_out_puts(stdout, "  network:   enabled (no host allowlist — any host)\n");
  dovrik_out_puts(stdout,
                  "  config:    write-protected (~/.config/dovrik/config) — bypass via "
                  "DOVRIK_ALLOW_WRITE_CONFIG=1\n");
}

// What a run would use; with a name, what it would use were that provider active.
int choose_target(call_t call, dovrik_config_t* config) {
  *config = *call.config;
  const char* name = call.word(1);
  if (!name) {
    if (!dovrik_startup_has_endpoint(config, call.options)) return usage_error;
    dovrik_settle_project_model(config);
    return 0;
  }
  config->said[DOVRIK_ORIGIN_PROJECT] = {};
  if (dovrik_providers_use(config, name)) return 0;
  dovrik_providers_not_found(stderr, name);
  return usage_error;
}

int run_doctor(call_t call) {
  dovrik_config_t config;
  if (const int code = choose_target(call, &config)) return code;
  dovrik_startup_report_config(config);
  const dovrik_provider_probe_t probe(config);
  if (*config.provider)
    printf("Doctor: [provider %s]\n", config.provider);
  else
    puts("Doctor: no provider");
  probe.print_target(" (NOT SET)");
  if (!probe_models(probe, "/v1/models:", "") || !probe_chat(probe, "  chat probe: "))
    return unreachable;
  call.config->auto_approve |= call.options->auto_approve;
  dovrik_cli_security_posture(call.config, probe.api);
  return 0;
}

int run_models(call_t call) {
  if (!dovrik_startup_has_endpoint(call.config, call.options)) return usage_error;
  const dovrik_provider_probe_t probe(*call.config);
  const dovrik_arena_scope_t arena;
  dovrik_api_model_list_t models;
  if (const int rc = dovrik_api_list_models(&probe.api, arena, &models))
    return fail(unreachable, "dovrik models: query failed\n  %s\n", dovrik_probe_strerror(rc));
  dovrik_probe_print_models(models);
  return 0;
}

int run_setup(call_t call) {
  const bool interactive = isatty(STDIN_FILENO);
  dovrik_setup_run(call.config, interactive, false, -1);
  return interactive ? 0 : usage_error;
}

}  // namespace

DOVRIK_SUBCMD(provider) = {.name = "provider",
                           .help = R"(Usage: %s provider <verb> [name] [options]

Verbs:
  list                      List registered [provider <name>] sections
  presets                   Built-in preset catalogue
  add  [options]            Add a provider (interactive if no flags)
  edit <name>               Re-prompt URL/credentials/model
  use  <name>               Switch active provider (persists)
  show [name]               Dump one section (api_key masked)
  test [name] [--with-chat] Probe /v1/models, optionally a 1-token chat
  remove <name>             Delete a [provider <name>] section

Non-interactive add options:
  --preset NAME             Preset (openai / openrouter / groq / ...)
  --name NAME               Section name
  --api-base URL            Endpoint base URL
  --api-key-env VAR         Read key from env var VAR at request time
  --api-key KEY             Literal key in config (less safe)
  --model NAME              Default model
  --no-tls                  Allow plain http:// endpoints
  --insecure                Skip TLS certificate verification
  --force                   Replace an existing [provider <name>] section

Examples:
  %s provider list
  %s provider presets
  %s provider add --preset openai
  %s provider add --name local --api-base http://localhost:11434/v1 \
                    --api-key-env OLLAMA_KEY --model llama3.2 --no-tls
  %s provider use openai
)",
                           .run = run_provider,
                           .takes_args = true};

DOVRIK_SUBCMD(doctor) = {.name = "doctor",
                         .help = R"(Usage: %s doctor [name] [--with-chat]
  End-to-end provider diagnostic.  Probes /v1/models and runs a short
  chat completion, with or without --with-chat.  Without a name it
  tests the address, key and model that a prompt would go to here.

Exit code: 0 OK, non-zero on any probe failure.
)",
                         .run = run_doctor,
                         .takes_args = true};

DOVRIK_SUBCMD(models) = {.name = "models",
                         .help = R"(Usage: %s models
  List models offered by the current endpoint (GET /v1/models).
  Use `provider use <name>` first to switch endpoints.
)",
                         .run = run_models,
                         .takes_args = true};

DOVRIK_SUBCMD(setup) = {.name = "setup",
                        .help = R"(Usage: %s setup
  Interactive configuration wizard.  Walks through provider
  selection, API key, model, and (on first run) permission mode.
  Re-running opens the active provider in edit mode with current
  values as defaults — press Enter to keep each.

  Requires a TTY.  For scripted setup, use
    %s provider add --preset <name> ...

See also: provider add, config set, doctor
)",
                        .run = run_setup};
