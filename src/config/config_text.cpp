#include "config/config_text.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "base/split.h"
#include "config/config.h"

namespace {

constexpr std::string_view blanks = " \t\r\n";
constexpr std::string_view begin_marker = "BEGIN auto-managed (dovrik)";
constexpr std::string_view end_marker = "END auto-managed (dovrik)";
constexpr std::string_view managed_note = "# Auto-managed by dovrik.";
constexpr std::string_view shadow_note = "# Shadowed by [provider ";

// The managed block: keys in groups that a blank line ends. Most are left out at their default.
struct entry_t {
  const char* key;  // null ends a group
  bool always = false;
};

constexpr entry_t layout[] = {
    {"api_base", true},
    {"api_key"},
    {"model", true},
    {nullptr},
    {"timeout_ms", true},
    {"max_rounds", true},
    {"map_tokens"},
    {"context_bytes_per_token"},
    {"context_limit"},
    {"lsp_disable"},
    {nullptr},
    {"no_tls"},
    {"insecure"},
    {nullptr},
    {"sandbox", true},
    {nullptr},
    {"permission_mode", true},
    {"auto_approve"},
    {"parallel"},
    {nullptr},
    {"gate_ro_timeout_ms", true},
    {"gate_timeout_ms", true},
    {"gate_timeout_default"},
    {nullptr},
    {"compact_auto_continue"},
    {"max_tokens_auto_continue"},
    {"stop_auto_continue"},
    {"stop_auto_continue_max"},
    {"compact_threshold"},
    {"compact_keep_tokens"},
    {"compact_essence_verify"},
    {"compact_enabled"},
    {"compact_preemptive"},
    {"compact_double_buffer"},
    {"compact_checkpoint_at"},
    {"compact_swap_at"},
    {"compact_tier1_pct"},
    {"compact_tier2_pct"},
    {"compact_tier3_pct"},
    {"compact_tier4_pct"},
    {"compact_summary_token_limit"},
    {"compact_restore_file_count"},
    {"compact_circuit_breaker"},
    {"compact_tier4_essence"},
    {"compact_recent_zone_turns"},
    {"compact_middle_zone_turns"},
    {"compact_medium_compression"},
    {"compact_high_compression"},
    {nullptr},
    {"no_color"},
    {"mouse"},
    {"tool_prompt_compat"},
    {"tool_schema_mode"},
    {"project_instructions"},
    {nullptr},
    {"instructions"},
    {"verify_command"},
    {"review_prompt"},
    {"review_inherit_safety"},
    {nullptr},
    {"hook_pre_tool_use"},
    {"hook_post_tool_use"},
    {"hook_file_change"},
    {"hook_session_start"},
    {"hook_session_end"},
    {"hook_user_prompt_submit"},
    {"hook_stop"},
    {nullptr},
    {"media_output_dir"},
    {"media_image_model"},
    {"media_tts_model"},
    {"media_tts_voice"},
    {nullptr},
    {"provider"},
};

bool is_marker(std::string_view line, std::string_view marker) {
  return dovrik_config_trim(line).starts_with('#') && line.find(marker) != line.npos;
}

bool is_own_comment(std::string_view line) {
  return line.starts_with(managed_note) || line.starts_with(shadow_note);
}

bool set_plain_key(std::string_view line, dovrik_config_t* config) {
  std::string_view key, value;
  if (!dovrik_config_split(line, &key, &value)) return false;
  const dovrik_config_key_t* row = dovrik_config_key_find(std::string(key).c_str());
  return row && dovrik_config_set_value(row, config, std::string(value).c_str()) == 0;
}

// A block whose end was lost must not take the user's lines behind it along.
bool block_ends(std::string_view rest) {
  while (!rest.empty()) {
    const std::string_view line = dovrik_config_next_line(&rest);
    if (is_marker(line, begin_marker)) return false;
    if (is_marker(line, end_marker)) return true;
  }
  return false;
}

// Everything that the managed block doesn't stand for. Lines of a known key stay when their value
// was refused: nothing else holds that text.
std::string user_lines(std::string_view text) {
  std::string kept;
  dovrik_config_t scratch;
  dovrik_config_defaults(&scratch);
  bool in_block = false, in_section = false;
  while (!text.empty()) {
    const std::string_view line = dovrik_config_next_line(&text);
    if (is_marker(line, begin_marker)) {
      in_block = block_ends(text);
      continue;
    }
    if (is_marker(line, end_marker)) {
      in_block = false;
      continue;
    }
    const std::string_view content = dovrik_config_trim(line);
    in_section |= content.starts_with('[');
    const bool decoration = in_block && (content.empty() || is_own_comment(content));
    if (!in_section &&
        (decoration || line.starts_with("# dovrik config file") || set_plain_key(line, &scratch)))
      continue;
    kept += line;
  }
  return kept.substr(std::min(kept.find_first_not_of('\n'), kept.size()));
}

}  // namespace

std::string_view dovrik_config_next_line(std::string_view* rest) {
  const size_t end = rest->find('\n');
  const std::string_view line = rest->substr(0, end == rest->npos ? end : end + 1);
  rest->remove_prefix(line.size());
  return line;
}

std::string_view dovrik_config_trim(std::string_view text) {
  return dovrik_trimmed(text, blanks);
}

bool dovrik_config_split(std::string_view line, std::string_view* key, std::string_view* value) {
  const size_t equals = line.find('=');
  if (equals == line.npos) return false;
  *key = dovrik_config_trim(line.substr(0, equals));
  *value = dovrik_config_trim(line.substr(equals + 1));
  return true;
}

std::string dovrik_config_visible(std::string_view text) {
  std::string shown;
  for (size_t i = 0; i < text.size(); i++) {
    const unsigned char c = text[i], next = i + 1 < text.size() ? text[i + 1] : 0;
    const bool steers =
        (c < 0x20 && c != '\t') || c == 0x7f || (c == 0xc2 && next >= 0x80 && next < 0xa0);
    char escape[8];
    snprintf(escape, sizeof(escape), steers ? "\\x%02x" : "%c", c);
    shown += escape;
  }
  return shown;
}

bool dovrik_config_is_name(std::string_view text) {
  return !text.empty() && text.find_first_not_of(
                              "abcdefghijklmnopqrstuvwxyz0123456789-._"
                              "ABCDEFGHIJKLMNOPQRSTUVWXYZ") == text.npos;
}

std::string dovrik_config_sections_last(std::string_view text) {
  std::string plain, sections;
  bool in_block = false;
  while (!text.empty()) {
    const std::string_view line = dovrik_config_next_line(&text);
    const bool is_header = dovrik_config_trim(line).starts_with('[');
    if (is_marker(line, begin_marker)) in_block = block_ends(text);
    if (is_header) in_block = false;
    const bool is_plain = in_block || (sections.empty() && !is_header);
    (is_plain ? plain : sections) += line;
    if (is_marker(line, end_marker)) in_block = false;
  }
  if (!sections.empty() && !plain.empty() && !plain.ends_with('\n')) plain += '\n';
  return plain + sections;
}

void dovrik_config_parse(std::string_view text, dovrik_config_t* config) {
  bool in_section = false;
  while (!text.empty()) {
    const std::string_view line = dovrik_config_next_line(&text);
    in_section |= dovrik_config_trim(line).starts_with('[');
    if (!in_section) set_plain_key(line, config);
    dovrik_config_gate_parse(line, &config->gates);
  }
}

std::string dovrik_config_render(const dovrik_config_t* config, std::string_view old) {
  dovrik_config_t defaults;
  dovrik_config_defaults(&defaults);
  std::string text = "# === ";
  text.append(begin_marker).append(" — do not edit between markers ===\n");
  text.append(managed_note).append(" Edit via `dovrik config` / `dovrik provider`.\n");
  if (config->provider[0])
    text.append(shadow_note)
        .append(config->provider)
        .append("] — api_base/api_key/model below are dormant.\n");
  bool group_written = false;
  for (const entry_t& entry : layout) {
    if (!entry.key) {
      if (std::exchange(group_written, false)) text += '\n';
      continue;
    }
    const dovrik_config_key_t* key = dovrik_config_key_find(entry.key);
    char value[4200], usual[4200];
    dovrik_config_format_value(key, config, 0, value, sizeof(value));
    dovrik_config_format_value(key, &defaults, 0, usual, sizeof(usual));
    if (!entry.always && strcmp(value, usual) == 0) continue;
    text.append(entry.key).append(" = ").append(value).append("\n");
    group_written = true;
  }
  text.append("# === ").append(end_marker).append(" ===\n");
  const std::string kept = user_lines(old);
  if (!kept.empty()) text.append("\n").append(kept);
  return text;
}
