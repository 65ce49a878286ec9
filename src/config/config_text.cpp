#include "config/config_text.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <span>
#include <utility>

#include "base/split.h"
#include "config/config.h"
#include "platform/ui_hooks.h"

namespace {

constexpr std::string_view blanks = " \t\r\n";
constexpr std::string_view begin_marker = "BEGIN auto-managed (dovrik)";
constexpr std::string_view end_marker = "END auto-managed (dovrik)";
constexpr std::string_view managed_note = "# Auto-managed by dovrik.";
constexpr std::string_view shadow_note = "# Shadowed by [provider ";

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
// was refused: nothing else holds that text. `now`: what the block will say.
std::string user_lines(std::string_view text, const dovrik_config_t& now) {
  std::string kept;
  dovrik_config_t scratch, before;
  dovrik_config_defaults(&scratch);
  dovrik_config_defaults(&before);
  dovrik_config_parse(text, &before);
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
        (decoration || line.starts_with("# dovrik config file") || set_plain_key(line, &scratch))) {
      const std::string fault = in_block ? "" : dovrik_config_overruled(line, before);
      if (!fault.empty() && !dovrik_config_overruled(line, now).empty())
        dovrik_platform_notice(("dovrik: config: " + fault + "; it is removed now\n").c_str());
      continue;
    }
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

std::vector<dovrik_config_line_t> dovrik_config_lines(std::string_view text) {
  std::vector<dovrik_config_line_t> plain, sections;
  // Some editors begin a file with a byte order mark, which would hide the first key or rule.
  if (text.starts_with("\uFEFF")) text.remove_prefix(3);
  bool in_block = false;
  for (int number = 1; !text.empty(); number++) {
    const std::string_view line = dovrik_config_next_line(&text);
    const bool is_header = dovrik_config_trim(line).starts_with('[');
    if (is_marker(line, begin_marker)) in_block = block_ends(text);
    if (is_header) in_block = false;
    const bool is_plain = in_block || (sections.empty() && !is_header);
    (is_plain ? plain : sections).push_back({line, number, in_block});
    if (is_marker(line, end_marker)) in_block = false;
  }
  plain.insert(plain.end(), sections.begin(), sections.end());
  return plain;
}

std::string dovrik_config_sections_last(std::string_view text) {
  std::string result;
  for (const dovrik_config_line_t& line : dovrik_config_lines(text)) {
    if (!result.empty() && !result.ends_with('\n')) result += '\n';
    result += line.text;
  }
  return result;
}

void dovrik_config_parse(std::string_view text, dovrik_config_t* config) {
  bool in_section = false, in_block = false, chose_address = false;
  const dovrik_endpoint_t& built_in = config->said[DOVRIK_ORIGIN_BUILT_IN];
  // The managed block always holds an address and a model. The built-in ones there are nobody's
  // choice: prompts go to the server that a line above the block names.
  const auto is_choice = [&](std::string_view line) {
    std::string_view key, value;
    return !in_block || !dovrik_config_split(line, &key, &value) ||
           !(key == "api_base" ? value == built_in.api_base
                               : key == "model" && value == built_in.model);
  };
  while (!text.empty()) {
    const std::string_view line = dovrik_config_next_line(&text);
    in_section |= dovrik_config_trim(line).starts_with('[');
    if (is_marker(line, begin_marker)) in_block = block_ends(text);
    if (is_marker(line, end_marker)) in_block = false;
    if (!in_section && is_choice(line) && set_plain_key(line, config) && !in_block)
      chose_address |= dovrik_config_trim(line).starts_with("api_base");
    dovrik_config_gate_parse(line, &config->gates);
  }
  dovrik_endpoint_t& said = config->said[DOVRIK_ORIGIN_FILE];
  said = {};
  if (chose_address || strcmp(config->api_base, built_in.api_base) != 0)
    strcpy(said.api_base, config->api_base);
  if (strcmp(config->model, built_in.model) != 0) strcpy(said.model, config->model);
  strcpy(said.api_key, config->api_key);
  said.no_tls = config->no_tls;
  said.insecure = config->insecure;
}

std::string dovrik_config_overruled(std::string_view line, const dovrik_config_t& file) {
  std::string_view key, value;
  if (!dovrik_config_split(line, &key, &value)) return "";
  const dovrik_config_key_t* row = dovrik_config_key_find(std::string(key).c_str());
  dovrik_config_t own = file;
  if (!row || dovrik_config_set_value(row, &own, std::string(value).c_str()) != 0) return "";
  char said[4200], held[4200];
  dovrik_config_format_value(row, &own, false, said, sizeof said);
  dovrik_config_format_value(row, &file, false, held, sizeof held);
  if (strcmp(said, held) == 0) return "";
  return "\"" + std::string(key) + "\" does nothing: a later line overrules it";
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
  size_t count;
  const dovrik_config_key_t* keys = dovrik_config_keys(&count);
  bool written = false;
  using enum dovrik_config_paragraph_t;
  for (auto paragraph = ENDPOINT; paragraph <= PROVIDER;
       paragraph = static_cast<dovrik_config_paragraph_t>(static_cast<int>(paragraph) + 1)) {
    for (const dovrik_config_key_t& key : std::span(keys, count)) {
      if (key.paragraph != paragraph) continue;
      char value[4200], usual[4200];
      dovrik_config_format_value(&key, config, 0, value, sizeof(value));
      dovrik_config_format_value(&key, &defaults, 0, usual, sizeof(usual));
      const bool chosen = config->chose_double_buffer &&
                          key.offset == offsetof(dovrik_config_t, compact_double_buffer);
      if (!key.always_written && !chosen && strcmp(value, usual) == 0) continue;
      text.append(key.name).append(" = ").append(value).append("\n");
      written = true;
    }
    if (paragraph != SCREEN && paragraph != PROVIDER && std::exchange(written, false)) text += '\n';
  }
  text.append("# === ").append(end_marker).append(" ===\n");
  const std::string kept = user_lines(old, *config);
  if (!kept.empty()) text.append("\n").append(kept);
  return text;
}
