#include "config/config_check.h"

#include <string_view>

#include "config/config.h"
#include "config/config_store.h"
#include "config/config_text.h"

std::vector<std::string> dovrik_config_check(const char* path) {
  if (!path) path = dovrik_config_path();
  std::vector<std::string> messages;
  std::string text;
  if (dovrik_config_read_raw(path, &text) != 0) return messages;
  std::string_view section;
  for (const dovrik_config_line_t& line : dovrik_config_lines(text)) {
    const std::string_view content = dovrik_config_trim(line.text);
    if (content.starts_with('[')) section = content;
    std::string_view key, value;
    if (section.empty() || !dovrik_config_split(content, &key, &value) ||
        !dovrik_config_key_find(std::string(key).c_str()) ||
        (section.starts_with("[provider ") && dovrik_config_is_provider_setting(key)))
      continue;
    messages.push_back(std::string(path) + ":" + std::to_string(line.number) + ": \"" +
                       std::string(key) + "\" does nothing in " + dovrik_config_visible(section) +
                       "; move it above the first section");
  }
  return messages;
}
