/*
 * Finds settings that have no effect, or hardly the one meant, and words a message for each.
 * dovrik_config_check first works out the settings that count now, then walks the file's lines,
 * remembering the section header above each. check_line sorts a line into header, rule, provider
 * setting or plain key and passes it to the helper for that kind; variables of the environment go
 * through check_plain too. Throughout, an empty string means that there is nothing to say, so
 * callers can return a helper's answer as it is.
 */
#include "config/config_check.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <span>
#include <string_view>

#include "config/config.h"
#include "config/config_store.h"
#include "config/config_text.h"
#include "text/likeness.h"

namespace {

std::string quoted(std::string_view text) {
  return "\"" + dovrik_config_visible(text) + "\"";
}

bool is_url(std::string_view value) {
  return value.starts_with("http://") || value.starts_with("https://");
}

constexpr char rule_start[] = "permission.";

// The setting that was mistyped, or null.
const char* meant_by(std::string_view key) {
  size_t count;
  const dovrik_config_key_t* keys = dovrik_config_keys(&count);
  constexpr int most = 2;  // more is another word
  const dovrik_config_key_t* meant = dovrik_match_nearest(
      key, std::span(keys, count), most, [](const dovrik_config_key_t& row) { return row.name; });
  // A rule goes on after its first dot, so only the part up to that dot is compared.
  // "permision.bash.ls" gives "permision.", one letter short of rule_start and within the limit.
  // Without a dot, npos + 1 wraps to 0 and the start is empty.
  const std::string_view start = key.substr(0, key.find('.') + 1);
  if (!meant && dovrik_match_name_distance(start, rule_start) <= most) return rule_start;
  return meant ? meant->name : nullptr;
}

std::string unknown(std::string_view key, std::string_view value) {
  if (dovrik_config_may_be_address(key, value))
    return quoted(key) + " is no setting; the address of the model server is \"api_base\"";
  const char* meant = meant_by(key);
  return quoted(key) + " is no setting" +
         (meant ? std::string("; did you mean \"") + meant + "\"?" : " and does nothing");
}

// `now` holds what counts instead of a value that does nothing.
std::string check_plain(std::string_view key, std::string_view value, const dovrik_config_t& now) {
  // The lookup takes a C string and a view need not end in a null byte, hence the copy.
  const dovrik_config_key_t* row = dovrik_config_key_find(std::string(key).c_str());
  if (!row) return unknown(key, value);
  // The value is tried on a throwaway record, which leaves `now` as it was for the message below.
  // A result of 0 means it was accepted; then only a doubt can remain.
  dovrik_config_t scratch;
  dovrik_config_defaults(&scratch);
  if (dovrik_config_set_value(row, &scratch, std::string(value).c_str()) == 0)
    return dovrik_config_doubt(key, value);
  const std::string fault = "the value of \"" + std::string(key) + "\" does nothing",
                    takes = "; it takes " + dovrik_config_values(row);
  if (row->type == DOVRIK_CONFIG_STRING) return fault + takes;  // it may hold a key
  char held[32];
  // Shows the value that won. After "max_rounds = 5", the line "max_rounds = 7 # more" is refused,
  // and this prints 5.
  dovrik_config_format_value(row, &now, false, held, sizeof held);
  return fault + ": " + quoted(value) + takes + ", and is " + held + " now";
}

std::string check_section(std::string_view header) {
  // Comes before the known kinds, so "[provider a" is reported although its beginning is right.
  if (header.find(']') == header.npos) return quoted(header) + " lacks its \"]\" and does nothing";
  // The blank and the dot are part of the match: "[provider]" without a name is an unknown
  // section.
  if (header.starts_with("[provider ") || header.starts_with("[lsp.servers.")) return "";
  return dovrik_config_visible(header) +
         " is no section that dovrik knows; there are [provider NAME] and [lsp.servers.NAME]";
}

// `section`: the header above the line, empty for plain keys. `place`: where these hold.
std::string check_line(std::string_view line, std::string_view section, const dovrik_config_t& now,
                       const std::string& place) {
  if (line.empty() || line.starts_with('#') || line.starts_with("mcp.server.")) return "";
  if (line.starts_with('[')) return check_section(line);
  // Rules are judged before the section is looked at, so one below [provider a] is treated like
  // one at the top.
  if (dovrik_config_is_rule(line)) return dovrik_config_rule_fault(line);
  const bool in_provider = section.starts_with("[provider ") && section.find(']') != section.npos;
  std::string_view key, value;
  // In a section that is neither plain nor a finished provider header, a line without "=" passes
  // in silence.
  if (!dovrik_config_split(line, &key, &value))
    return section.empty() || in_provider ? quoted(line) + " lacks its \"=\" and does nothing" : "";
  if (section.empty()) return check_plain(key, value, now);
  if (in_provider && dovrik_config_is_provider_setting(key)) {
    // An empty value isn't compared with what the key takes. It goes on to dovrik_config_doubt,
    // which says nothing of values shorter than two characters.
    const char* takes = value.empty() ? nullptr : dovrik_config_provider_takes(key, value);
    return takes ? "the value of \"" + std::string(key) + "\" is not understood; it takes " + takes
                 : dovrik_config_doubt(key, value);
  }
  // A plain key below a header. The ending depends on that header: one without "]" is named as the
  // cause, a known one gets the advice where to move the line, and an unknown one gets neither, as
  // its own line has already been reported.
  if (dovrik_config_key_find(std::string(key).c_str()))
    return quoted(key) + " does nothing in " + dovrik_config_visible(section) +
           (section.find(']') == section.npos ? ", which lacks its \"]\""
            : check_section(section).empty()  ? place
                                              : "");
  return in_provider ? unknown(key, value) : "";
}

}  // namespace

bool dovrik_config_may_be_address(std::string_view name, std::string_view value) {
  // A proxy's value is a URL as well but isn't the model server's, so https_proxy is left out.
  return is_url(value) && !name.ends_with("proxy") && !name.ends_with("PROXY");
}

std::string dovrik_config_key_hint(std::string_view name, std::string_view value) {
  const std::string path = dovrik_config_path();
  if (dovrik_config_is_provider_setting(name))
    return " (write it into " + path + ", below [provider NAME])";
  // With a value the whole line to add can be shown; without one there is only the file to point
  // to.
  if (name.starts_with(rule_start))
    return value.empty()
               ? " (see " + path + ")"
               : " (add the line " + quoted(std::string(name).append(" = ").append(value)) +
                     " to " + path + ")";
  const char* meant = meant_by(name);
  return meant ? std::string(" (did you mean ") + meant + "?)" : "";
}

std::string dovrik_config_doubt(std::string_view key, std::string_view value) {
  const std::string_view names[] = {"api_base", "api_key", "api_key_env", "model", "provider"};
  // The size matters for the quote test below: a lone quote is both first and last character and
  // would pass for a quoted value.
  if (std::find(std::begin(names), std::end(names), key) == std::end(names) || value.size() < 2)
    return "";
  const std::string subject = "the value of \"" + std::string(key) + "\" ";
  if (value.find(" #") != value.npos || value.find("\t#") != value.npos)
    return subject + "goes on to the end of its line; put the comment above it";
  if (value.front() == value.back() && (value.front() == '"' || value.front() == '\''))
    return subject + "is taken with its quotes; leave them out";
  if (key == "api_base" && (value.find_first_of(" \t") != value.npos || !is_url(value)))
    return subject + "is no URL; it begins with http:// or https:// and holds no blanks";
  return "";
}

std::vector<std::string> dovrik_config_check(const char* path) {
  if (!path) path = dovrik_config_path();
  std::vector<std::string> messages;
  std::string text;
  dovrik_config_t now;
  // The environment goes on top of what was loaded, so messages name the value in force and not
  // just the file's.
  dovrik_config_load(path, &now);
  dovrik_config_apply_env(&now);
  // A file that can't be read skips only this block; the project's settings and the environment
  // are still checked.
  if (dovrik_config_read_raw(path, &text) == 0) {
    // A second record that the environment isn't applied to here: a line is held against the
    // file's own outcome.
    dovrik_config_t file;
    dovrik_config_load_file(path, &file);
    const auto lines = dovrik_config_lines(text);
    // A section above the block leaves no room for plain keys below it.
    bool above_block = std::ranges::any_of(lines, &dovrik_config_line_t::is_managed) &&
                       std::ranges::is_sorted(lines, {}, &dovrik_config_line_t::number);
    const std::string place = above_block
                                  ? "; move it between the managed block and the first section"
                                  : "; move it above the first section";
    std::string_view section;
    for (const dovrik_config_line_t& line : lines) {
      const std::string_view content = dovrik_config_trim(line.text);
      // Turns false at the first managed line and stays so. Overruled lines before the block are
      // told where to move, later ones aren't; `place` was fixed above and doesn't change with it.
      above_block &= !line.is_managed;
      std::string fault = check_line(content, section, now, place);
      // Only a plain line without another fault is tested for being overruled, so a line gets one
      // message at most. Managed lines are left out.
      if (fault.empty() && section.empty() && !line.is_managed) {
        fault = dovrik_config_overruled(content, file);
        if (!fault.empty() && above_block) fault += place;
      }
      if (!fault.empty())
        messages.push_back(std::string(path) + ":" + std::to_string(line.number) + ": " + fault);
      // A header without its end begins nothing, but ends the plain keys.
      if (content.starts_with('[') && (section.empty() || content.find(']') != content.npos))
        section = content;
    }
  }
  for (const std::string& fault : dovrik_config_project_faults()) messages.push_back(fault);
  for (const auto& [name, key] : dovrik_config_variables()) {
    const char* value = getenv(name);
    // A variable set to nothing counts as unset.
    if (!value || !*value) continue;
    if (const std::string fault = check_plain(key, value, now); !fault.empty())
      messages.push_back(std::string(name) + ": " + fault);
  }
  return messages;
}
