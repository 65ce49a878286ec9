/*
 * Holds a fixed table of well-known tool servers, looks rows up by key, turns a row into a server
 * record and prints the whole table. The row "custom" is the only one without a command: lookup
 * finds it, but applying it fails and the count leaves it out. Filled records point straight into
 * the table, which is constant and lives as long as the program, so nothing here is allocated for
 * them or has to be freed. A row's variable, hint and argument prompt don't reach the record; a
 * caller reads them from the row itself.
 */
#include "servers/mcp/mcp_presets.h"

#include <cstring>

namespace {

// npx takes a program, and the settings for its download, from the folder that it starts in, which
// may be a stranger's project. So only what works with the project's files starts there.
constexpr dovrik_mcp_preset_t presets[] = {
    {.label = "Custom",
     .key = "custom",
     .command = nullptr,
     .description = "Manually enter command, env, and filters"},
    {.label = "GitHub",
     .key = "github",
     .command = "cd && npx -y @modelcontextprotocol/server-github",
     .env_key = "GITHUB_PERSONAL_ACCESS_TOKEN",
     .env_hint = "GitHub PAT — https://github.com/settings/tokens",
     .includes = {"list_*", "get_*"},
     .description = "Issues / PRs / repo metadata"},
    {.label = "Filesystem",
     .key = "filesystem",
     .command = "npx -y @modelcontextprotocol/server-filesystem",
     .arg_prompt = "Root directory path (e.g. /home/user/project)",
     .includes = {"read_*", "write_*", "list_*"},
     .description = "Read / write / search files in a root"},
    {.label = "Git",
     .key = "git",
     .command = "uvx mcp-server-git",
     .arg_prompt = "Repository path (e.g. /home/user/project)",
     .includes = {"git_status", "git_log", "git_diff"},
     .description = "Operate on a local git repository"},
    {.label = "SQLite",
     .key = "sqlite",
     .command = "uvx mcp-server-sqlite --db-path",
     .arg_prompt = "Database file path (e.g. /tmp/test.db)",
     .includes = {"read_query", "list_tables"},
     .description = "Query a SQLite database"},
    {.label = "Brave Search",
     .key = "brave-search",
     .command = "cd && npx -y @modelcontextprotocol/server-brave-search",
     .env_key = "BRAVE_API_KEY",
     .env_hint = "Brave Search API key — https://brave.com/search/api/",
     .includes = {"brave_web_search", "brave_local_search"},
     .description = "Web and local search"},
    {.label = "Fetch",
     .key = "fetch",
     .command = "uvx mcp-server-fetch",
     .includes = {"fetch"},
     .description = "Fetch a URL and convert to markdown"},
    {.label = "Puppeteer",
     .key = "puppeteer",
     .command = "cd && npx -y @modelcontextprotocol/server-puppeteer",
     .description = "Headless browser automation"},
    {.label = "Memory",
     .key = "memory",
     .command = "cd && npx -y @modelcontextprotocol/server-memory",
     .description = "Knowledge-graph memory store"},
    {.label = "Time",
     .key = "time",
     .command = "uvx mcp-server-time",
     .includes = {"get_current_time", "convert_time"},
     .description = "Current time and timezone conversion"},
    {.label = "Sequential Thinking",
     .key = "sequential-thinking",
     .command = "cd && npx -y @modelcontextprotocol/server-sequential-thinking",
     .includes = {"sequentialthinking"},
     .description = "Step-by-step reasoning tool"},
    {.label = "PostgreSQL",
     .key = "postgres",
     .command = "cd && npx -y @modelcontextprotocol/server-postgres",
     .arg_prompt = "Connection string (e.g. postgresql://localhost/mydb)",
     .includes = {"query", "list_tables", "describe_table"},
     .description = "Read-only PostgreSQL database access"},
    {.label = "Google Drive",
     .key = "google-drive",
     .command = "cd && npx -y @modelcontextprotocol/server-gdrive",
     .env_key = "GOOGLE_APPLICATION_CREDENTIALS",
     .env_hint = "Path to service account JSON",
     .description = "Search and read Google Drive files"},
    {.label = "Google Maps",
     .key = "google-maps",
     .command = "cd && npx -y @modelcontextprotocol/server-google-maps",
     .env_key = "GOOGLE_MAPS_API_KEY",
     .env_hint =
         "Google Maps API key — https://console.cloud.google.com/google/maps-apis/credentials",
     .includes = {"maps_geocode", "maps_directions", "maps_search_places"},
     .description = "Geocoding / directions / places"},
    {.label = "Slack",
     .key = "slack",
     .command = "cd && npx -y @modelcontextprotocol/server-slack",
     .env_key = "SLACK_BOT_TOKEN",
     .env_hint = "Slack bot token (xoxb-...) — https://api.slack.com/apps",
     .includes = {"slack_list_channels", "slack_post_message", "slack_search_messages"},
     .description = "Channel management and messaging"},
    {.label = "Sentry",
     .key = "sentry",
     .command = "uvx mcp-server-sentry",
     .env_key = "SENTRY_AUTH_TOKEN",
     .env_hint = "Sentry auth token — https://sentry.io/settings/account/api/auth-tokens/",
     .includes = {"sentry_get_issue", "sentry_list_issues", "sentry_search_issues"},
     .description = "Retrieve and analyze Sentry issues"},
    {.label = "GitLab",
     .key = "gitlab",
     .command = "cd && npx -y @modelcontextprotocol/server-gitlab",
     .env_key = "GITLAB_PERSONAL_ACCESS_TOKEN",
     .env_hint = "GitLab PAT — https://gitlab.com/-/user_settings/personal_access_tokens",
     .includes = {"search_*", "get_*"},
     .description = "GitLab API: projects / issues / MRs"},
    {.label = "Redis",
     .key = "redis",
     .command = "cd && npx -y @modelcontextprotocol/server-redis",
     .description = "Interact with a Redis key-value store"},
    {.label = "EverArt",
     .key = "everart",
     .command = "cd && npx -y @modelcontextprotocol/server-everart",
     .env_key = "EVERART_API_KEY",
     .env_hint = "EverArt API key",
     .includes = {"generate_image"},
     .description = "AI image generation"},
    {.label = "AWS KB Retrieval",
     .key = "aws-kb-retrieval",
     .command = "cd && npx -y @modelcontextprotocol/server-aws-kb-retrieval",
     .env_key = "AWS_ACCESS_KEY_ID",
     .env_hint = "AWS access key id (also set AWS_SECRET_ACCESS_KEY, AWS_REGION, KB_ID env)",
     .includes = {"retrieve_from_aws_kb"},
     .description = "Retrieve from AWS Knowledge Base via Bedrock"},
    {.label = "Everything",
     .key = "everything",
     .command = "cd && npx -y @modelcontextprotocol/server-everything",
     .description = "Reference test server (prompts + resources + tools)"},
    {.label = "Notion",
     .key = "notion",
     .command = "cd && npx -y @notionhq/notion-mcp-server",
     .env_key = "OPENAPI_MCP_HEADERS",
     .env_hint = "JSON headers with Authorization and Notion-Version",
     .includes = {"API-post-search", "API-post-page", "API-patch-page"},
     .description = "Search / read / create Notion pages"},
    {.label = "Stripe",
     .key = "stripe",
     .command = "cd && npx -y @stripe/mcp",
     .env_key = "STRIPE_SECRET_KEY",
     .env_hint = "Stripe secret key (sk_...) — https://dashboard.stripe.com/apikeys",
     .includes = {"create_customer", "list_customers", "create_product"},
     .description = "Customers / payments / subscriptions"},
    {.label = "Playwright",
     .key = "playwright",
     .command = "npx -y @playwright/mcp",
     .includes = {"browser_*", "page_*", "locator_*"},
     .description = "Browser automation via Playwright (Microsoft)"},
    {.label = "MongoDB",
     .key = "mongodb",
     .command = "cd && npx -y mongodb-mcp-server",
     .env_key = "MDB_MCP_CONNECTION_STRING",
     .env_hint = "MongoDB connection string (mongodb://...) — https://cloud.mongodb.com",
     .includes = {"connect", "list-connections", "list-databases", "list-collections",
                  "collection-schema", "find", "count", "explain"},
     .description = "Query MongoDB databases and Atlas clusters"},
    {.label = "Linear",
     .key = "linear",
     .command = "cd && npx -y linear-mcp-server",
     .env_key = "LINEAR_API_KEY",
     .env_hint = "Linear API key (lin_api_...) — https://linear.app/settings/api",
     .includes = {"linear_create_issue", "linear_search_issues", "linear_update_issue"},
     .description = "Manage Linear issues / projects / teams"},
};

}  // namespace

// The span includes "custom" at index 0, so it is one longer than the count below says. Code that
// numbers the presets for a user has to allow for that first row.
std::span<const dovrik_mcp_preset_t> dovrik_mcp_preset_table() {
  return presets;
}

// The 1 taken off is the row "custom". This holds while exactly one row lacks a command; a second
// such row would make the number larger than that of the rows that can be applied, and the test
// compares the two.
int dovrik_mcp_preset_count() {
  return int(std::size(presets)) - 1;
}

// Compares keys exactly, case included: "github" is found, the label "GitHub" is not. The first
// match wins, so a second row with the same key could never be reached. The result points into the
// constant table and stays valid throughout the run. Since "custom" is found as well, a caller has
// to check the command for null before using it.
const dovrik_mcp_preset_t* dovrik_mcp_preset_find(const char* key) {
  // strcmp must not be given a null pointer, so the key is tested before it; a null key passes
  // every row without a match and ends at the null below.
  for (const auto& preset : presets)
    if (key && strcmp(preset.key, key) == 0) return &preset;
  return nullptr;
}

// Replaces the whole record, so nothing that it held before survives and the fields not named here
// take their defaults. The include list is not copied but points to the row's own array, and the
// loop counts its patterns up to the first null: "git" gives 3. That needs a null in every row:
// "mongodb" fills eight of the nine places, and a row with nine patterns would send the loop past
// the array. Some commands are incomplete until the caller adds the argument, as "sqlite", which
// ends in --db-path.
int dovrik_mcp_preset_apply(const char* key, dovrik_mcp_server_config_t* out) {
  const dovrik_mcp_preset_t* preset = dovrik_mcp_preset_find(key);
  // The tests run from left to right, so the command is read only from a row that was found.
  // "custom" fails by its null command, and on every failure the record stays as it was.
  if (!preset || !preset->command || !out) return -1;
  *out = {.name = preset->key, .command = preset->command, .include = preset->includes};
  while (preset->includes[out->include_count]) out->include_count++;
  return 0;
}

// Gives each row two lines, label with command and then key with description, in columns of the
// same width so that the right-hand texts line up.
void dovrik_mcp_presets_print(FILE* stream) {
  if (!stream) return;
  fputs("Built-in MCP server presets (use `dovrik mcp add <key>`):\n\n", stream);
  for (const auto& preset : presets) {
    fprintf(stream, "  %-22s %s\n", preset.label, preset.command ?: "(manual command)");
    // "custom" gets a blank in place of its key, because it is no word that can be applied. The
    // two leading blanks set a key off from its label and count towards the 22 columns:
    // "sequential-thinking" takes 21 with them, and a key longer than 20 would push its
    // description out of line.
    const std::string key = preset.command ? std::string("  ") + preset.key : "";
    fprintf(stream, "  %-22s %s\n", key.c_str(), preset.description);
  }
  fputs("\nA `Custom` slot is also available for arbitrary MCP servers.\n", stream);
}
