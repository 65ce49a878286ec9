#include "cli/options.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "base/option_scan.h"
#include "base/version.h"
#include "cli/subcmd.h"
#include "term/terminal.h"

namespace {

std::string& complaint() {
  static std::string text;
  return text;
}

__attribute__((format(printf, 1, 2))) void complain(const char* format, ...) {
  char text[1024];
  va_list args;
  va_start(args, format);
  vsnprintf(text, sizeof text, format, args);
  va_end(args);
  fputs(text, stderr);
  complaint() += text;
}

using options_t = dovrik_cli_options_t;

constexpr int finished = 1;  // the option printed what was asked for

// What an option sets: one of the fields after the letter, or none for those that apply() knows.
struct option_t {
  std::string_view name;
  char letter = 0;
  uint8_t options_t::*flag = nullptr;
  const char* options_t::*text = nullptr;
  int32_t options_t::*number = nullptr;
  int min = 0, max = 0;  // of the number
  int (*parse)(options_t*, const char* value) = nullptr;

  constexpr bool takes_value() const { return text || number || parse; }
};

int invalid(const char* option, const char* value, const char* expected) {
  complain("dovrik: invalid %s: %s (expected %s)\n", option, value, expected);
  return DOVRIK_ERR_CLI_UNKNOWN_FLAG;
}

int set_prompt(options_t* o, const char* value) {
  o->prompt = value;
  o->interactive = 0;
  return 0;
}

int add_file(options_t* o, const char* value) {
  o->files[o->file_count++] = value;
  return 0;
}

int set_temperature(options_t* o, const char* value) {
  char* end;
  const double t = strtod(value, &end);
  if (end == value || *end || !(t >= 0 && t <= 2)) return invalid("temperature", value, "0.0–2.0");
  o->temperature = t;
  return 0;
}

int set_schema_mode(options_t* o, const char* value) {
  if (strcmp(value, "full") != 0 && strcmp(value, "compact") != 0)
    return invalid("tool-schema-mode", value, "full or compact");
  o->tool_schema_mode = value;
  return 0;
}

int set_output(options_t* o, const char* value) {
  o->output_json = strcmp(value, "json") == 0;
  if (o->output_json || strcmp(value, "text") == 0) return 0;
  complain("dovrik: unknown output format: %s\n", value);
  return DOVRIK_ERR_CLI_UNKNOWN_FLAG;
}

int parse_number(const char* name, const char* value, int min, int max, int32_t* out) {
  char* end;
  const long n = strtol(value, &end, 10);
  if (end == value || *end || n < min || n > max) {
    complain("dovrik: invalid %s: %s (expected %d–%d)\n", name, value, min, max);
    return DOVRIK_ERR_CLI_UNKNOWN_FLAG;
  }
  *out = static_cast<int32_t>(n);
  return 0;
}

// The layout of everything that is printed from now on depends on it.
int set_right_margin(options_t* o, const char* value) {
  const int rc = parse_number("terminal-right-margin", value, 0, 10, &o->terminal_right_margin);
  if (rc != 0) return rc;
  dovrik_term_set_right_margin(o->terminal_right_margin);
  dovrik_term_right_margin_explicit = 1;
  return 0;
}

constexpr option_t table[] = {
    {.name = "prompt", .letter = 'p', .parse = set_prompt},
    {.name = "file", .letter = 'f', .parse = add_file},
    {.name = "session", .text = &options_t::session_id},
    {.name = "api-base", .text = &options_t::api_base},
    {.name = "api-key", .text = &options_t::api_key},
    {.name = "model", .letter = 'm', .text = &options_t::model},
    {.name = "no-tls", .flag = &options_t::no_tls},
    {.name = "insecure", .flag = &options_t::insecure},
    {.name = "temperature", .letter = 't', .parse = set_temperature},
    {.name = "max-tokens", .number = &options_t::max_tokens, .min = 1, .max = 1000000},
    {.name = "reasoning-effort", .text = &options_t::reasoning_effort},
    {.name = "system", .text = &options_t::system_prompt},
    {.name = "auto-approve", .flag = &options_t::auto_approve},
    {.name = "no-tools", .flag = &options_t::no_tools},
    {.name = "no-stream", .flag = &options_t::no_stream},
    {.name = "no-color", .flag = &options_t::no_color},
    {.name = "no-auto-compact", .flag = &options_t::no_auto_compact},
    {.name = "compact-threshold", .number = &options_t::compact_threshold, .min = 1, .max = 99},
    {.name = "compact-keep-tokens", .number = &options_t::compact_keep_tokens, .max = 1000000},
    {.name = "no-compact-auto-continue", .flag = &options_t::no_compact_auto_continue},
    {.name = "no-compact-essence-verify", .flag = &options_t::no_compact_essence_verify},
    {.name = "no-compact-preemptive", .flag = &options_t::no_compact_preemptive},
    {.name = "no-compact-double-buffer", .flag = &options_t::no_compact_double_buffer},
    {.name = "no-max-tokens-auto-continue", .flag = &options_t::no_max_tokens_auto_continue},
    {.name = "compact-checkpoint-at",
     .number = &options_t::compact_checkpoint_at,
     .min = 1,
     .max = 99},
    {.name = "compact-swap-at", .number = &options_t::compact_swap_at, .min = 1, .max = 99},
    {.name = "minimal", .flag = &options_t::minimal},
    {.name = "no-system-prompt", .flag = &options_t::no_system_prompt},
    {.name = "no-footer", .flag = &options_t::no_footer},
    {.name = "no-network", .flag = &options_t::no_network},
    {.name = "allow-local", .flag = &options_t::allow_local},
    {.name = "terminal-right-margin", .parse = set_right_margin},
    {.name = "tool-prompt-compat", .flag = &options_t::tool_prompt_compat},
    {.name = "tool-schema-mode", .parse = set_schema_mode},
    {.name = "review", .flag = &options_t::review},
    {.name = "max-rounds", .number = &options_t::max_rounds, .min = 1, .max = 10000},
    {.name = "output", .parse = set_output},
    {.name = "verbose", .letter = 'v'},
    {.name = "help", .letter = 'h'},
    {.name = "version"},
    {.name = "name", .text = &options_t::provider_name},
    {.name = "preset", .text = &options_t::provider_preset},
    {.name = "api-key-env", .text = &options_t::provider_api_key_env},
    {.name = "force", .flag = &options_t::provider_force},
    {.name = "with-chat", .flag = &options_t::provider_with_chat},
    {.name = "bind", .text = &options_t::serve_bind},
    {.name = "port", .text = &options_t::serve_port},
    {.name = "docroot", .text = &options_t::serve_docroot},
    {.name = "threads", .text = &options_t::serve_threads},
    {.name = "keepalive-timeout", .text = &options_t::serve_keepalive_timeout},
    {.name = "cert", .text = &options_t::serve_cert},
    {.name = "key", .text = &options_t::serve_key},
    {.name = "fcgi", .text = &options_t::serve_fcgi},
};

constexpr char usage[] = R"(Usage: %s [options] [prompt]

Options:
  -p, --prompt TEXT          One-shot prompt
  -f, --file FILE            Add context file (repeatable)
  --session ID               Resume session
  --api-base URL             API base URL
  --api-key KEY              API key
  -m, --model NAME           Model name
  --no-tls                   Use HTTP without TLS
  --insecure                 Skip TLS certificate verification
  -t, --temperature FLOAT    Sampling temperature (omitted for o1/o3/o4)
  --max-tokens N             Token limit (max_completion_tokens for o1+)
  --reasoning-effort LEVEL   Reasoning effort: low/medium/high (o1/o3/o4)
  --system TEXT              Override system prompt
  --auto-approve             Auto-approve tool use
  --no-tools                 Disable tools
  --no-stream                Disable streaming
  --no-color                 Disable colored output
  --minimal                  Minimize system prompt (omit project-docs/memory/skills)
  --no-system-prompt         Omit system prompt entirely (raw API client)
  --no-footer                Disable REPL bottom status bar (tmux scrollback compatible)
  --no-network               Disable network-backed tools
  --allow-local              Allow private/loopback targets (SSRF bypass)
  --terminal-right-margin N  Reserve rightmost N columns (0-10, default 1) for TUI edge cases
  --tool-schema-mode MODE    API tool schema payload: full|compact
  --no-auto-compact          Disable proactive auto-compaction
  --compact-threshold N      Token-use %% (1-99) that triggers proactive compaction
  --compact-keep-tokens N    Minimum tokens to preserve after compaction
  --no-compact-auto-continue Disable auto-continue after compaction
  --no-compact-essence-verify Disable structured summary essence verification
  --no-compact-preemptive    Disable assistant/tool-result preemptive compaction
  --no-compact-double-buffer Disable checkpoint pre-summary compaction
  --compact-checkpoint-at N  Token-use %% (1-99) to create checkpoint summary
  --compact-swap-at N        Token-use %% (1-99) to swap checkpoint summary
  --review                   Review mode: activate code-/design-level sweep + anti-pattern rejection (AGENTS.md §Review·Think·Design)
  --tool-prompt-compat       Add stronger tool-call guidance for weak models
  --max-rounds N             Max tool round count
  --output FORMAT            Output format: text (default), json
  -v, --verbose              Verbose output (repeat for more)
  -h, --help                 Show this help
  --version                  Print version
)";

constexpr char closing[] = R"(
Run 'dovrik <subcommand> --help' for detailed usage.
Every subcommand honours --help; -h may differ (e.g. grep -h = --no-filename).

Run with no arguments to enter interactive REPL mode.
)";

// The table as the scanner wants it: an option's id is its place.
constexpr auto scan_table = [] {
  std::array<dovrik_option_t, std::size(table)> rows;
  for (size_t i = 0; i < rows.size(); i++)
    rows[i] = {table[i].name, table[i].letter,
               table[i].takes_value() ? DOVRIK_OPTION_REQUIRED : DOVRIK_OPTION_FLAG, int(i)};
  return rows;
}();

class parser_t {
 public:
  parser_t(int argc, char** argv, options_t* options)
      : argc_(argc), argv_(argv), o_(options), end_(argc) {}

  int run() {
    const int command = first_word();
    const dovrik_subcmd_info_t* row = command ? dovrik_subcmd_find(argv_[command]) : nullptr;
    if (row && wants_help(command, row) &&
        dovrik_cli_subcmd_usage(stdout, argv_[0], row->name) == 0)
      return finished;
    if (row && (row->main || row->own_options)) end_ = command;
    if (const int rc = parse_options(); rc != 0) return rc;
    if (const int rc = take_words(); rc != 0) return rc;
    const auto is = [this](const char* name) {
      return o_->prompt_idx > 0 && strcmp(o_->prompt, name) == 0;
    };
    const bool for_provider = o_->provider_name || o_->provider_preset ||
                              o_->provider_api_key_env || o_->provider_force ||
                              (o_->provider_with_chat && !is("doctor"));
    if (for_provider && !is("provider")) {
      complain("dovrik: provider options require the provider subcommand.\n");
      return DOVRIK_ERR_CLI_UNKNOWN_FLAG;
    }
    return 0;
  }

 private:
  // The first word that is neither an option nor its value; 0 when there is none before "--".
  int first_word() const {
    dovrik_option_scan_t scan(scan_table, argc_, argv_, 1);
    for (dovrik_option_item_t item; scan.next(&item) && !scan.options_ended();)
      if (item.id == DOVRIK_OPTION_OPERAND) return item.index;
    return 0;
  }

  // Whether help was asked for around a subcommand. What follows a tool's name is left to the
  // tool: in `grep -e --help` it is a pattern.
  bool wants_help(int command, const dovrik_subcmd_info_t* row) const {
    dovrik_option_scan_t scan(scan_table, row->main ? command : argc_, argv_, 1);
    for (dovrik_option_item_t item; scan.next(&item);)
      if (item.id >= 0 && table[item.id].letter == 'h') return *row->help;
    return false;
  }

  int parse_options() {
    dovrik_option_scan_t scan(scan_table, end_, argv_, 1);
    int sorted = 1;  // the words before this one are in options_ or words_
    for (dovrik_option_item_t item; scan.next(&item);) {
      if (item.id != DOVRIK_OPTION_OPERAND) {
        if (const int rc = parse_option(item); rc != 0) return rc;
        continue;
      }
      options_.insert(options_.end(), argv_ + sorted, argv_ + item.index);
      words_.push_back(argv_[item.index]);
      sorted = item.index + 1;
    }
    options_.insert(options_.end(), argv_ + sorted, argv_ + end_);
    return 0;
  }

  int parse_option(const dovrik_option_item_t& item) {
    if (item.id == DOVRIK_OPTION_MISSING_VALUE) {
      complain("dovrik: %s requires an argument.\n", item.word);
      return DOVRIK_ERR_CLI_MISSING_ARG;
    }
    if (item.id < 0) return unknown(item.word, item.option ? std::string_view() : item.name);
    return item.value ? take(table[item.id], item.value) : apply(table[item.id]);
  }

  int take(const option_t& option, const char* value) {
    if (option.parse) return option.parse(o_, value);
    if (option.number)
      return parse_number(option.name.data(), value, option.min, option.max, &(o_->*option.number));
    o_->*option.text = value;
    return 0;
  }

  int apply(const option_t& option) {
    if (option.flag) {
      o_->*option.flag = 1;
      return 0;
    }
    if (option.letter == 'v') {
      o_->verbose++;
      return 0;
    }
    option.letter == 'h' ? dovrik_cli_print_usage(stdout, argv_[0])
                         : dovrik_cli_print_version(stdout);
    return finished;
  }

  // Options are never abbreviated: a script must not break when a new one gets a similar name.
  int unknown(const char* word, std::string_view name) const {
    const option_t* full = nullptr;
    int candidates = 0;
    for (const option_t& option : table) {
      if (name.empty() || !option.name.starts_with(name)) continue;
      full = &option;
      candidates++;
    }
    if (candidates == 1) {
      complain("dovrik: --%.*s is an abbreviation of --%s; spell the option in full.\n",
               static_cast<int>(name.size()), name.data(), full->name.data());
      return DOVRIK_ERR_CLI_UNKNOWN_FLAG;
    }
    complain("dovrik: unknown option: %s\n", word);
    if (std::any_of(argv_ + 1, argv_ + argc_, [](char* w) { return strcmp(w, "provider") == 0; }))
      complain("  See `dovrik provider --help` for the flag list.\n");
    return DOVRIK_ERR_CLI_UNKNOWN_FLAG;
  }

  int take_words() {
    const int first = 1 + static_cast<int>(options_.size());
    std::copy(options_.begin(), options_.end(), argv_ + 1);
    std::copy(words_.begin(), words_.end(), argv_ + first);
    if (first == argc_) return 0;
    const char* word = argv_[first];
    const bool is_setup = strcmp(word, "setup") == 0;
    const dovrik_subcmd_info_t* row = dovrik_subcmd_find(word);
    const bool may_follow = row && !is_setup && (row->main || row->takes_args || row->own_options);
    if ((o_->prompt && !is_setup) || (first + 1 < argc_ && !may_follow)) {
      complain("dovrik: duplicate prompt argument.  A prompt of several words stands in quotes.\n");
      return DOVRIK_ERR_CLI_DUPLICATE_PROMPT;
    }
    o_->interactive = 0;
    o_->setup_mode = is_setup;
    if (is_setup) return 0;
    o_->prompt = word;
    o_->prompt_idx = first;
    return 0;
  }

  const int argc_;
  char** const argv_;
  options_t* const o_;
  int end_;  // the words from here on belong to the subcommand
  std::vector<char*> options_;
  std::vector<char*> words_;
};

}  // namespace

int dovrik_cli_parse(int argc, char** argv, dovrik_cli_options_t* options) {
  if (!argv || !options) return DOVRIK_ERR_CLI_MISSING_ARG;
  *options = {};
  options->interactive = 1;
  options->prompt_idx = -1;
  options->temperature = NAN;
  options->files = static_cast<const char**>(calloc(static_cast<size_t>(argc) + 1, sizeof(char*)));
  if (!options->files) return DOVRIK_ERR_CLI_MISSING_ARG;
  return argc > 1 ? parser_t(argc, argv, options).run() : 0;
}

void dovrik_cli_options_free(dovrik_cli_options_t* options) {
  if (!options) return;
  free(options->files);
  options->files = nullptr;
  options->file_count = 0;
}

std::string dovrik_cli_prompt(int argc, char** argv, const dovrik_cli_options_t* options) {
  if (!options->prompt || options->prompt_idx < 1) return options->prompt ? options->prompt : "";
  std::string prompt;
  const bool is_chat = strcmp(options->prompt, "chat") == 0;
  for (int i = options->prompt_idx + is_chat; i < argc; i++) {
    if (!prompt.empty()) prompt += ' ';
    prompt += argv[i];
  }
  return prompt;
}

void dovrik_cli_print_version(FILE* stream) {
  fputs(DOVRIK_VERSION_LINE, stream);
}

void dovrik_cli_print_usage(FILE* stream, const char* program) {
  fputs(dovrik_subcmd_help_text(usage, program).c_str(), stream);
  fputs("\nSubcommands:\n", stream);
  int width = 0, column = 0;
  for (const dovrik_subcmd_info_t* row : dovrik_subcmd_all())
    width = std::max(width, static_cast<int>(strlen(row->name)) + 2);
  const int per_line = std::max(1, 78 / std::max(1, width));
  for (const dovrik_subcmd_info_t* row : dovrik_subcmd_all()) {
    fprintf(stream, "  %-*s", width, row->name);
    if (++column % per_line == 0) fputc('\n', stream);
  }
  if (column % per_line != 0) fputc('\n', stream);
  fputs(closing, stream);
}

void dovrik_cli_print_misuse(const char* program) {
  dovrik_cli_print_usage(stderr, program);
  fprintf(stderr, "\n%s", complaint().c_str());
}

int dovrik_cli_subcmd_usage(FILE* stream, const char* program, const char* name) {
  const dovrik_subcmd_info_t* row = stream ? dovrik_subcmd_find(name) : nullptr;
  if (!row) return -1;
  fputs(dovrik_subcmd_help_text(row->help, program).c_str(), stream);
  return 0;
}
