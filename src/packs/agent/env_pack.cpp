// The tools that read the surroundings of the process: variables and the clock.
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <iterator>
#include <span>
#include <string>

#include "base/json.h"
#include "base/utf8.h"
#include "packs/pack_call.h"
#include "tools/permission/secret_variables.h"
#include "tools/tool_registry.h"

namespace {

// Answers two read-only tool calls: one turns a list of variable names into NAME=value lines, the
// other formats the current time as JSON. Each handler reads its arguments from the
// dovrik_pack_call_t and returns what answer() gives back; the table at the end binds the handlers
// to names and schemas, and the register function hands that table over. Neither handler keeps
// anything between calls. A value whose name looks secret is replaced before its line is built.
bool is_secret(const char* name) {
  // Substrings count, so this errs towards hiding: GIT_AUTHOR_NAME is held back because of "auth".
  // A change to these words also has to go into the tool's description below.
  for (const char* word : {"key", "secret", "token", "pass", "credential", "auth", "private"})
    if (strcasestr(name, word)) return true;
  return dovrik_bash_env_name_is_secret(name);
}

int dovrik_tool_read_env(const dovrik_pack_call_t& call) {
  constexpr size_t max_line = 4094;  // without its line feed
  const dovrik_json_t* names = dovrik_json_object_get(call.args, "names");
  if (!names || names->type != DOVRIK_JSON_ARRAY)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "missing 'names' array");
  std::string text;
  for (const dovrik_json_t& item : std::span(names->array.items, names->array.count)) {
    const char* name = dovrik_json_str(&item, "");
    if (!*name) continue;
    const char* value = getenv(name);
    // Unset is tested before secret, so the model learns that a secret variable is missing. A
    // variable set to nothing gives just "NAME=".
    std::string line = std::string(name) + "=" +
                       (!value            ? "(unset)"
                        : is_secret(name) ? "[REDACTED]"
                                          : value);
    // "…" takes 3 bytes in UTF-8, so at most 4091 bytes of the line are kept and the result stays
    // within 4094. The cut is asked of the UTF-8 helper so that it doesn't split a character.
    if (line.size() > max_line)
      line.replace(dovrik_utf8_safe_len(line.c_str(), max_line - strlen("…")), line.npos, "…");
    text += line + "\n";
  }
  return call.answer(0, "%s", text.c_str());
}

int dovrik_tool_now(const dovrik_pack_call_t& call) {
  const bool utc = strcmp(call.str("timezone"), "utc") == 0;
  timespec now;
  if (clock_gettime(CLOCK_REALTIME, &now) != 0)
    return call.answer(-1, "date_now: clock_gettime failed: %s", strerror(errno));
  struct tm day;
  if (!(utc ? gmtime_r : localtime_r)(&now.tv_sec, &day))
    return call.answer(-1, "date_now: %s failed", utc ? "gmtime_r" : "localtime_r");
  // %z writes five characters such as +0530, and the insert at 3 below makes that +05:30. UTC gets
  // a plain Z instead.
  char iso[64], zone[8];
  strftime(iso, sizeof iso, "%Y-%m-%dT%H:%M:%S", &day);
  strftime(zone, sizeof zone, "%z", &day);
  // tm_gmtoff is in seconds east of UTC: 19800 becomes 330 minutes, and zones west of it come out
  // negative.
  return call.answer(0,
                     R"({"iso":"%s%s","epoch_seconds":%ld,"epoch_nanos":%ld,"timezone":"%s",)"
                     R"("utc_offset_minutes":%ld})",
                     iso, utc ? "Z" : std::string(zone).insert(3, ":").c_str(), now.tv_sec,
                     now.tv_nsec, utc ? "utc" : "local", day.tm_gmtoff / 60);
}

constexpr dovrik_tool_def_t env_tools[] = {
    {
        .name = "read_env",
        .description =
            "Read the values of specified environment variables. Variables whose names contain "
            "KEY, SECRET, TOKEN, PASSWORD, PASS, CREDENTIAL, AUTH, or PRIVATE as a "
            "case-insensitive substring (e.g. AWS_SECRET_ACCESS_KEY, OAUTH_TOKEN) are redacted to "
            "prevent credential leakage into the LLM context.",
        .parameters_schema = R"json({"type":"object","properties":{
"names":{"type":"array","items":{"type":"string"},"maxItems":64}
},"required":["names"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_read_env>,
        .state = PURE,
        .place = DOVRIK_PLACE_SPARE,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
    },
    {
        .name = "now",
        .description =
            "Return the current time as a JSON object: iso (ISO 8601), epoch_seconds, epoch_nanos, "
            "timezone and utc_offset_minutes; epoch_seconds is always UTC.",
        .parameters_schema = R"json({"type":"object","properties":{
"timezone":{"type":"string","enum":["local","utc"],"default":"local"}
},"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_now>,
        .state = PURE,
        .place = DOVRIK_PLACE_SPARE,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
    },
};

}  // namespace

int dovrik_tools_register_env() {
  return dovrik_tools_register_all(env_tools, std::size(env_tools));
}
