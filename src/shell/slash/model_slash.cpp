// /model, /models, /api-base, /setup and /doctor: to whom the conversation talks.
#include <unistd.h>

#include <cstring>
#include <string>

#include "api/api_error.h"
#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/strutils.h"
#include "base/url_escape.h"
#include "base/utf8.h"
#include "config/config_check.h"
#include "config/runtime_config.h"
#include "shell/agent_error.h"
#include "shell/footer.h"
#include "shell/repl_endpoint.h"
#include "shell/repl_state.h"
#include "shell/setup/provider_probe.h"
#include "shell/setup/providers.h"
#include "shell/setup/wizard.h"
#include "shell/slash.h"
#include "term/editor/readline.h"
#include "term/output.h"
#include "term/picker.h"
#include "term/terminal.h"
#include "term/text_layout.h"

namespace {

// Runs the commands that show, change and test the endpoint a conversation talks to. Changes go
// into the shared configuration through change_endpoint, which saves the value, reloads the
// providers and refreshes the endpoint; requests and printed values then read the result through
// api(). The order matters, since a value printed before the refresh would still be the old one.
// The setup command leaves the change to the wizard and only settles which origin wins afterwards.
// The doctor command alters no setting: it sends a row of requests and reports each one by its
// return code.
dovrik_config_t* config() {
  return dovrik_repl_current->config;
}

// Handlers read the endpoint in use from here and change it only through config(); writing here
// directly would bypass saving.
const dovrik_api_config_t* api() {
  return &dovrik_repl_current->api;
}

// Text must not be null, for its first byte is read to tell an empty value, which prints as
// "(unset)". Callers use c_str() on the returned temporary inside the same print call, where it is
// still alive.
std::string shown(const char* text) {
  return dovrik_text_line(stdout, *text ? text : "(unset)", false);
}

// The value holds from the next turn on, even when it can't be saved; false then.
template <size_t N>
bool change_endpoint(const char* key, char (dovrik_endpoint_t::*field)[N],
                     const std::string& value) {
  // Zero means saved. N comes from the field's own array type, so the fallback copy below can't be
  // given the wrong size.
  const bool saved = dovrik_config_set_and_save(nullptr, config(), key, value.c_str()) == 0;
  if (!saved) {
    // A value that could not be saved is recorded as if it had been given as an option, cut to N
    // bytes at most.
    dovrik_utf8_copy(config()->said[DOVRIK_ORIGIN_OPTION].*field, N, value);
    // The effective settings are worked out again from what each origin said; without this the
    // value just stored would not take effect.
    dovrik_config_decide(config());
  }
  // Saving may have changed a provider section, so the list is read again before the endpoint is
  // refreshed.
  dovrik_startup_reload_providers();
  dovrik_slash_endpoint_refresh();
  return saved;
}

// Where endpoint keys are saved, or `plain`.
std::string saved_to(const char* plain) {
  // The name counts only while a section with that name exists. With provider "local" and such a
  // section the result is "saved to [provider local]"; otherwise the caller's wording is returned.
  const char* provider = config()->provider;
  return dovrik_providers_find(provider) ? std::string("saved to [provider ") + provider + "]"
                                         : plain;
}

void dovrik_slash_set_model(const char* name) {
  // A name that is too long is cut, not refused. One byte is kept for the terminator, and the cut
  // falls between UTF-8 characters: were the field 8 bytes, a name of six letters and a two-byte
  // character would keep only the six letters.
  const std::string model(name, dovrik_utf8_safe_len(name, sizeof config()->model - 1));
  const std::string outcome = change_endpoint("model", &dovrik_endpoint_t::model, model)
                                  ? saved_to("saved to ~/.config/dovrik/config")
                                  : "persist failed — applies to this session only";
  // Prints the model now in use, not the argument, so a shortened name shows as it will be sent.
  dovrik_out_printf(stdout, "Model: %s  (%s)\n", shown(api()->model).c_str(), outcome.c_str());
}

// False when no list could be shown.
bool pick_model() {
  // The list is allocated in this arena, so the chosen id has to be used before the function
  // returns.
  const dovrik_arena_scope_t arena;
  dovrik_api_model_list_t list;
  // The count decides, not rc: an empty list ends here even when the query succeeded, and rc 0 is
  // then worded as "it is empty".
  if (const int rc = dovrik_api_list_models(api(), arena, &list); list.count == 0) {
    dovrik_out_printf(stdout, "Model list query failed (%d, %s) — type directly: /model <name>\n",
                      rc, rc ? dovrik_probe_strerror(rc) : "it is empty");
    // True because the user has already been told; false would make the caller print the current
    // model as well.
    return true;
  }
  // The extra descriptor is the browser mirror's input while one runs, so the choice can be made
  // from there too.
  const int choice = dovrik_probe_pick_model(list, api()->model, "(current)",
                                             "Up/Down/jk move * Enter select * q/Esc cancel",
                                             dovrik_repl_extra_fd());
  if (choice >= 0) dovrik_slash_set_model(list.ids[choice]);
  // A cancelled picker counts as handled. Only results below DOVRIK_PICKER_CANCELLED give false,
  // and the caller then falls back to printing the model.
  return choice >= DOVRIK_PICKER_CANCELLED;
}

// The argument is an empty string, never null, when nothing was typed; the handlers here read its
// first byte unchecked. The picker is tried only where line editing works, since the || skips it
// otherwise.
int dovrik_slash_cmd_model(const char* name, void*) {
  if (*name)
    dovrik_slash_set_model(name);
  else if (!dovrik_readline_edits() || !pick_model())
    dovrik_out_printf(stdout, "Model: %s\n", shown(api()->model).c_str());
  return 0;
}

int dovrik_slash_cmd_models(const char*, void*) {
  const dovrik_arena_scope_t arena;
  dovrik_api_model_list_t list;
  const int rc = dovrik_api_list_models(api(), arena, &list);
  // Tested before rc, so that a query the user stopped is reported as interrupted and not as a
  // failure.
  if (dovrik_is_interrupted())
    dovrik_out_puts(stdout, "Interrupted.\n");
  else if (rc != 0)
    dovrik_out_printf(stdout, "Model list query failed (%d, %s).\n", rc, dovrik_probe_strerror(rc));
  else
    dovrik_probe_print_models(list);
  return 0;
}

// Every check comes before change_endpoint, so a refused address leaves both the configuration and
// the running endpoint as they were.
int dovrik_slash_cmd_api_base(const char* url, void*) {
  if (!*url) {
    dovrik_out_printf(stdout, "API base URL: %s\n",
                      shown(dovrik_url_shown(api()->api_base).c_str()).c_str());
    return 0;
  }
  // Bytes are taken as unsigned so that UTF-8 passes: 0xC3 is 195 and is accepted, while as a
  // signed char it would be negative and fall below the space. A tab (0x09) or DEL (127) is
  // refused.
  for (const unsigned char byte : std::string_view(url)) {
    if (byte >= ' ' && byte != 127) continue;
    dovrik_out_printf(stderr, "API base URL contains a control character (0x%02x).\n", byte);
    return 0;
  }
  // The terminator needs a byte too, hence >=. Unlike a model name, an address is not cut, for the
  // shortened one would point elsewhere.
  if (strlen(url) >= sizeof config()->api_base) {
    dovrik_out_puts(stderr, "API base URL is too long.\n");
    return 0;
  }
  // An empty answer means there is no objection; anything else is the reason to print.
  if (const std::string doubt = dovrik_config_doubt("api_base", url); !doubt.empty()) {
    dovrik_out_printf(stderr, "Not saved: %s\n", doubt.c_str());
    return 0;
  }
  const bool saved = change_endpoint("api_base", &dovrik_endpoint_t::api_base, url);
  dovrik_out_printf(stdout, "API base URL → %s (%s)\n",
                    shown(dovrik_url_shown(url).c_str()).c_str(),
                    saved ? saved_to("saved").c_str() : "save failed");
  return 0;
}

int dovrik_slash_cmd_setup(const char*, void*) {
  // Copied by value, because the wizard changes the configuration in place and the comparison
  // needs the earlier state. The provider name is copied for the same reason.
  const dovrik_endpoint_t before = config()->said[DOVRIK_ORIGIN_PROVIDER];
  const std::string provider = config()->provider;
  dovrik_setup_run(config(), dovrik_term_is_tty(STDIN_FILENO), false, dovrik_repl_extra_fd());
  // What was just chosen comes before what the command line said.
  if (provider != config()->provider ||
      memcmp(&before, &config()->said[DOVRIK_ORIGIN_PROVIDER], sizeof before) != 0) {
    // Overrides go first and the decision follows; the other way round, the command line's values
    // would still be in effect.
    dovrik_config_drop_overrides(config());
    dovrik_config_decide(config());
  }
  // Runs even if the provider stayed the same, so the endpoint matches whatever the wizard left
  // behind.
  dovrik_slash_endpoint_refresh();
  return 0;
}

// --- /doctor ---

bool report(const char* check, int rc) {
  // Prints one line per check and returns whether it passed. A code without a text of its own is
  // printed as a bare number.
  if (rc == 0)
    dovrik_out_printf(stdout, "ok   %s\n", check);
  else if (const char* why = dovrik_agent_strerror(rc))
    dovrik_out_printf(stdout, "fail %s: %s (%d)\n", check, why, rc);
  else
    dovrik_out_printf(stdout, "fail %s: error %d\n", check, rc);
  // After an interrupt the failure says nothing about the provider, so no hints are given.
  if (rc != 0 && !dovrik_is_interrupted()) dovrik_api_print_fix_hints(check, rc);
  return rc == 0;
}

void check_chat(const char* check, const char* text, bool stream, const dovrik_api_tool_t* tool) {
  // Once interrupted, the remaining chat checks pass by without a line.
  if (dovrik_is_interrupted()) return;
  // The request is given this message's address, so it must live until the chat call returns.
  const dovrik_api_message_t message = {.role = DOVRIK_API_ROLE_USER, .content = text};
  dovrik_api_request_t request = dovrik_probe_request(api(), &message, 0);
  request.no_stream = !stream;
  request.tools = tool;
  // The count follows the pointer: a null tool gives 0, a real one gives 1.
  request.tool_count = tool ? 1 : 0;
  const dovrik_arena_scope_t arena;
  dovrik_api_response_t response = {};
  report(check, dovrik_api_chat(api(), &request, arena, nullptr, nullptr, nullptr, &response));
}

// The switches are ints, not bools, because a value can be more than on or off; run_checks treats
// a negative supports_tools as off.
void print_switches(const dovrik_api_config_t& a) {
  const std::pair<const char*, int> switches[] = {
      {"stream_usage", a.supports_stream_usage},
      {"tools", a.supports_tools},
      {"tool_choice", a.supports_tool_choice},
      {"parallel_tools", a.supports_parallel_tool_calls},
      {"json_mode", a.supports_json_mode},
      {"json_schema", a.supports_json_schema},
      {"temperature", a.supports_temperature},
      {"reasoning_effort", a.supports_reasoning_effort},
      {"developer_role", a.uses_developer_role},
      {"completion_tokens", a.uses_max_completion_tokens}};
  dovrik_out_puts(stdout, "Capabilities:");
  for (const auto& [name, value] : switches)
    dovrik_out_printf(stdout, " %s=%s", name, dovrik_probe_switch_name(value));
  dovrik_out_putc(stdout, '\n');
}

void run_checks() {
  static constexpr dovrik_api_tool_t tool = {
      "diagnose_readonly", "Read-only diagnostic placeholder.",
      R"({"type":"object","properties":{"query":{"type":"string"}},"required":["query"],)"
      R"("additionalProperties":false})"};
  // Nothing between here and the last line returns early, so the footer gets back to ready even
  // when checks fail.
  dovrik_footer_set_state(DOVRIK_FOOTER_RESPONDING, nullptr);
  dovrik_out_printf(stdout, "Doctor API: %s  model=%s\n",
                    shown(dovrik_url_shown(api()->api_base).c_str()).c_str(),
                    shown(api()->model).c_str());
  print_switches(*api());
  const dovrik_arena_scope_t arena;
  dovrik_api_model_list_t list;
  // A failed model list does not end the run; the chat checks still follow.
  if (report("/v1/models", dovrik_api_list_models(api(), arena, &list)))
    dovrik_out_printf(stdout, "     models returned: %zu\n", list.count);
  check_chat("chat completions", "ping", false, nullptr);
  check_chat("streaming chat", "ping", true, nullptr);
  // Only a negative value skips the check; zero still lets it run.
  if (api()->supports_tools < 0)
    dovrik_out_puts(stdout, "skip tool schema: provider capability says tools=off\n");
  else
    check_chat("tool schema", "Reply with ok. Do not call tools.", false, &tool);
  dovrik_footer_set_state(DOVRIK_FOOTER_READY, nullptr);
}

// No argument means the same as "api". Without a model there is nothing to send a chat to, so the
// checks don't start.
int dovrik_slash_cmd_doctor(const char* args, void*) {
  if (*args && strcmp(args, "api") != 0)
    dovrik_out_puts(stdout, "usage: /doctor api\n");
  else if (!dovrik_is_set(api()->model))
    dovrik_out_puts(stdout, "API config is incomplete. Run /setup or set /api-base and /model.\n");
  else
    run_checks();
  return 0;
}

}  // namespace

DOVRIK_SLASH(model) = {.name = "model",
                       .synopsis = "[name]",
                       .description = "Show/change model",
                       .help = R"(Show or change the active model.

  /model                Choose from the endpoint's list
  /model <name>         Use that model from the next turn on

The choice is saved, in the active provider's section when there is one.)",
                       .handler = dovrik_slash_cmd_model};

// Marked as waiting because the handler blocks on a request to the endpoint; /doctor is marked for
// the same reason.
DOVRIK_SLASH(models) = {.name = "models",
                        .description = "List models from API",
                        .help = R"(List the model ids offered by the active endpoint.

  /models               Each with its window and what it can do)",
                        .handler = dovrik_slash_cmd_models,
                        .waits = true};

DOVRIK_SLASH(api_base) = {.name = "api-base",
                          .synopsis = "[url]",
                          .description = "Show/change API base URL",
                          .help = R"(Show or change the API base URL.

  /api-base             Print the address in use
  /api-base <url>       Use and save that address

The key stays the same and goes there too; /provider changes both.)",
                          .handler = dovrik_slash_cmd_api_base};

DOVRIK_SLASH(setup) = {.name = "setup",
                       .description = "Reconfigure API key/model/permission mode",
                       .help = R"(Lifecycle command for the active provider.  Requires a TTY.

  /setup                Add, edit or choose a provider, then other settings

Enter keeps the value in brackets, Esc cancels.)",
                       .handler = dovrik_slash_cmd_setup};

DOVRIK_SLASH(doctor) = {.name = "doctor",
                        .synopsis = "api",
                        .description = "Diagnose API/provider compatibility",
                        .help = R"(End-to-end provider health check.

  /doctor api           Try the model list, a chat, streaming and a tool

It sends three small requests to the model.)",
                        .handler = dovrik_slash_cmd_doctor,
                        .waits = true};
