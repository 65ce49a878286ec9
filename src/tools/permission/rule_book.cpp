#include "tools/permission/rule_book.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <mutex>
#include <string_view>

#include "base/fnmatch.h"
#include "net/url.h"
#include "tools/permission/shell_commands.h"
#include "tools/permission/tool_paths.h"

namespace {

using target_t = dovrik_perm_target_t;
constexpr int no_opinion = DOVRIK_PERM_NO_RULE;

// One lock for all session tables: there is one a run.
std::mutex session_rules_lock;

bool is_blanket(const dovrik_perm_rule_t& rule) {
  return !*rule.pattern || strcmp(rule.pattern, "*") == 0;
}

bool is_glob(const char* pattern) {
  for (; *pattern; pattern++) {
    if (strchr("*?[", *pattern)) return true;
    if (*pattern == '\\' && pattern[1]) pattern++;
  }
  return false;
}

// How much of a text the pattern spells out before its first "*".
size_t spelled_out(const char* pattern) {
  size_t count = 0;
  for (; *pattern && !strchr("*?[", *pattern); pattern++, count++)
    if (*pattern == '\\' && pattern[1]) pattern++;
  return count;
}

// May the rule speak for the target, should its pattern match? What allows `git *` knows nothing of
// files that the shell writes, of other programs that git starts, and of commands that can't be
// made out.
bool covers(const dovrik_perm_rule_t& rule, const target_t& target) {
  if (rule.decision != DOVRIK_PERM_DECISION_ALLOW) return true;
  if (target.is_part) return false;
  if (is_blanket(rule) || !is_glob(rule.pattern)) return true;
  return target.is_clear && (!target.writes || strchr(rule.pattern, '>')) &&
         spelled_out(rule.pattern) >= target.reach;
}

// The pattern for absolute paths, with the links in its folder followed: the user may know a place
// by another name than the system.
std::string real_pattern(const char* pattern) {
  const std::string_view plain(pattern, strcspn(pattern, "*?[\\"));
  const std::string folder(plain.substr(0, plain.rfind('/') + 1));  // none: npos + 1 is 0
  char real[DOVRIK_PATH_CAP];
  if (*pattern == '*' || folder == "/" ||
      dovrik_tools_path_normalize(folder.empty() ? "." : folder.c_str(), real) != 0)
    return pattern;
  return (strcmp(real, "/") == 0 ? "" : dovrik_perm_pattern_of(real)) + "/" +
         (pattern + folder.size());
}

// A rule that restricts a command means it with and without arguments: "rm" also `rm -r x`, and
// "date *" a bare `date`.
bool restricts_program(std::string pattern, const char* command) {
  if (pattern.ends_with(" *"))
    pattern.resize(pattern.size() - 2);
  else if (pattern.find_first_of(" *?[") == pattern.npos)
    pattern += " *";
  else
    return false;
  return dovrik_fnmatch(pattern.c_str(), command, 0) == 0;
}

bool names_place(const std::string& pattern, const std::string& real) {
  return dovrik_fnmatch(real_pattern(pattern.c_str()).c_str(), real.c_str(), 0) == 0;
}

// A rule that restricts a folder means what is in it, too, with or without a slash at its end.
bool restricts_place(std::string pattern, const std::string& real) {
  const bool is_kind = is_glob(pattern.c_str() + (pattern.rfind('/') + 1));  // none: npos + 1 is 0
  while (pattern.ends_with('/')) pattern.pop_back();
  if (names_place(pattern, real)) return true;
  pattern += "/*";
  if (!names_place(pattern, real + "/")) return false;
  // But `*.js` does not mean the project "next.js".
  char here[DOVRIK_PATH_CAP];
  return !is_kind || dovrik_tools_path_normalize(".", here) != 0 ||
         !names_place(pattern, std::string(here) + "/");
}

bool glob_matches(const dovrik_perm_rule_t& rule, const target_t& target) {
  const char* pattern = *rule.pattern ? rule.pattern : "*";
  const bool allows = rule.decision == DOVRIK_PERM_DECISION_ALLOW;
  const bool text_counts = !(allows && target.is_file && is_glob(pattern));
  if (text_counts && dovrik_fnmatch(pattern, target.text, 0) == 0) return true;
  if (!allows && strcmp(pattern, target.saved) == 0) return true;
  if (target.whole) {
    const char* other = !allows ? target.plain : is_glob(pattern) ? nullptr : target.whole;
    if (dovrik_fnmatch(pattern, other, 0) == 0) return true;
    if (!allows && (restricts_program(pattern, target.plain) ||
                    (*target.bare && dovrik_fnmatch(pattern, target.bare, 0) == 0)))
      return true;
  }
  if (target.real.empty()) return false;
  if (dovrik_fnmatch(pattern, target.real.c_str(), 0) == 0) return true;
  if (!target.is_file) return false;
  return allows ? names_place(pattern, target.real) : restricts_place(pattern, target.real);
}

// The host of a URL, in lower case; "" when there is none. What precedes an "@" is no host.
std::string host_of(std::string_view url) {
  const size_t scheme = url.find("://");
  if (scheme == url.npos || url.find_first_of(" \t\n/") < scheme) return "";
  std::string_view host = url.substr(scheme + 3);
  host = host.substr(0, host.find_first_of("/?#"));
  if (const size_t at = host.rfind('@'); at != host.npos) host.remove_prefix(at + 1);
  if (host.starts_with('[')) {
    const size_t end = host.find(']');
    host = end == host.npos ? "" : host.substr(1, end - 1);
  } else {
    host = host.substr(0, host.find(':'));
    if (host.ends_with('.')) host.remove_suffix(1);  // "a.b." is another name for "a.b"
  }
  if (host.size() > 255) return "";
  std::string lower(host);
  for (char& c : lower)
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  return lower;
}

bool host_matches(const char* pattern, const target_t& target) {
  const std::string host = host_of(target.text);
  return !host.empty() && dovrik_fnmatch(pattern, host.c_str(), 0) == 0;
}

// A web address as its server understands it: host as above, no usual port, at least "/" as path.
bool plain_url_matches(const char* pattern, const target_t& target) {
  dovrik_url_t url;
  if (dovrik_url_parse(target.text, &url) != 0) return false;
  std::string host = host_of(target.text);
  if (host.find(':') != host.npos) host = "[" + host + "]";
  if (url.port != (url.use_tls ? 443 : 80)) host += ":" + std::to_string(url.port);
  const std::string path(url.path, strcspn(url.path, "#"));
  return dovrik_fnmatch(pattern, ((url.use_tls ? "https://" : "http://") + host + path).c_str(),
                        0) == 0;
}

using rules_t = std::span<const dovrik_perm_rule_t>;

bool speaks_for(const dovrik_perm_rule_t& rule, const target_t& target) {
  if (!covers(rule, target)) return false;
  const bool by_host = strncmp(rule.pattern, "web:", 4) == 0;
  if (by_host) return host_matches(rule.pattern + 4, target);
  return glob_matches(rule, target) ||
         (rule.decision != DOVRIK_PERM_DECISION_ALLOW && plain_url_matches(rule.pattern, target));
}

int match(rules_t rules, bool is_group, const char* owner, const target_t& target,
          bool skips_blanket = false) {
  for (const auto& rule : rules) {
    if (rule.is_group != is_group || (*rule.tool && (!owner || strcmp(rule.tool, owner) != 0)))
      continue;
    if (!(skips_blanket && is_blanket(rule)) && speaks_for(rule, target)) return rule.decision;
  }
  return no_opinion;
}

// Searches the configured rules, then those of the session.
template <class F>
int first_opinion(const dovrik_perm_ctx_t& perm, F search) {
  int decision = perm.rules ? search(rules_t(perm.rules, perm.rule_count)) : no_opinion;
  if (decision == DOVRIK_PERM_DECISION_UNREADABLE) {
    const bool asks = !perm.auto_approve && perm.mode != DOVRIK_PERMISSION_MODE_BYPASS;
    decision = asks ? DOVRIK_PERM_DECISION_MUST_ASK : DOVRIK_PERM_DECISION_DENY;
  }
  if (decision != no_opinion || !perm.session_rules) return decision;
  const std::lock_guard hold(session_rules_lock);
  return search(rules_t(perm.session_rules->rules, perm.session_rules->count));
}

// One command of a whole text.
target_t part_of(const target_t& text, const dovrik_shell_command_t& command) {
  return {.text = command.written.c_str(),
          .real = command.written == text.text ? text.real : "",
          .is_part = text.is_part,
          .plain = command.plain.c_str(),
          .bare = command.bare.c_str(),
          .whole = text.text,
          .is_clear = text.is_clear,
          .writes = command.writes,
          .reach = command.reach};
}

// How little a decision lets through. Where no rule speaks, the mode does.
int strictness(int decision, int mode) {
  switch (decision) {
    case DOVRIK_PERM_DECISION_ALLOW:
      return 0;
    case DOVRIK_PERM_DECISION_ASK:
      return 2;
    case DOVRIK_PERM_DECISION_MUST_ASK:
      return 3;
    case DOVRIK_PERM_DECISION_DENY:
      return 5;
    default:
      return mode == DOVRIK_PERMISSION_MODE_DENY ? 4 : 1;
  }
}

}  // namespace

dovrik_perm_target_t dovrik_perm_target(const char* written) {
  char real[DOVRIK_PATH_CAP];
  const bool exists = strcmp(written, "*") != 0 &&
                      dovrik_tools_path_normalize(written, real) == 0 && access(real, F_OK) == 0;
  return {.text = written, .real = exists ? real : ""};
}

int dovrik_rule_book_t::decide_by_name(const target_t& target) const {
  const auto search = [&](rules_t rules) {
    return match(rules, false, tool, target, skips_blanket);
  };
  const int decision = first_opinion(perm, search);
  if (decision != no_opinion) return decision;
  // Last, so that the user's own can lift them. They mean files, not the folder ".env" of packages.
  size_t count = 0;
  const dovrik_perm_rule_t* builtin = dovrik_config_builtin_rules(&count);
  target_t name = target;
  name.is_file = false;
  return match({builtin, count}, false, tool, name, skips_blanket);
}

int dovrik_rule_book_t::decide(const target_t& target) const {
  const int decision = decide_by_name(target);
  if (decision != no_opinion || !group || !*group) return decision;
  return first_opinion(
      perm, [&](rules_t rules) { return match(rules, true, group, target, skips_blanket); });
}

int dovrik_rule_book_t::decide_command(target_t target) const {
  const dovrik_shell_text_t read = dovrik_shell_read(target.text, target.folder);
  target.is_clear = read.clear;
  int strictest = decide(target);
  if (strictest == no_opinion && read.clear && !read.commands.empty())
    strictest = DOVRIK_PERM_DECISION_ALLOW;
  for (const auto& command : read.commands) {
    if (strictest == DOVRIK_PERM_DECISION_DENY) break;
    const int decision = decide(part_of(target, command));
    if (strictness(decision, perm.mode) > strictness(strictest, perm.mode)) strictest = decision;
  }
  return strictest;
}

bool dovrik_rule_book_t::allows_exactly(const char* subject) const {
  const std::string pattern = dovrik_perm_pattern_of(subject);
  // Without a subject both kinds of rules speak of all calls, and the tool's own come first.
  const bool is_named = !subject && decide_by_name(dovrik_perm_target("*")) != no_opinion;
  const auto search = [&](rules_t rules) -> int {
    for (const auto& rule : rules) {
      if (rule.is_group && is_named) continue;
      const char* owner = rule.is_group ? group : tool;  // "bash" is a tool and its group
      if (rule.decision == DOVRIK_PERM_DECISION_ALLOW && owner && strcmp(rule.tool, owner) == 0 &&
          rule.pattern == pattern)
        return rule.decision;
    }
    return no_opinion;
  };
  return first_opinion(perm, search) != no_opinion;
}

const dovrik_perm_rule_t* dovrik_perm_forestalls(rules_t rules) {
  const dovrik_perm_rule_t& last = rules.back();
  if (last.decision == DOVRIK_PERM_DECISION_ALLOW ||
      last.decision == DOVRIK_PERM_DECISION_UNREADABLE)
    return nullptr;
  std::string meant = last.pattern;
  std::erase(meant, '*');
  while (meant.ends_with(' ')) meant.pop_back();
  for (const auto& rule : rules.first(rules.size() - 1)) {
    if (rule.decision != DOVRIK_PERM_DECISION_ALLOW || rule.is_group != last.is_group ||
        strcmp(rule.tool, last.tool) != 0 ||
        dovrik_fnmatch(*rule.pattern ? rule.pattern : "*", last.pattern, 0) != 0)
      continue;
    // What allows `git *` leaves `git clone` to others.
    dovrik_perm_ctx_t perm = {};
    perm.rules = &rule;
    perm.rule_count = 1;
    const dovrik_rule_book_t book = {perm, nullptr, last.tool};
    if (strcmp(last.tool, "bash") != 0 || book.decide_command({.text = meant.c_str()}) == 0)
      return &rule;
  }
  return nullptr;
}

std::string dovrik_perm_pattern_of(const char* subject) {
  if (!subject) return "*";
  std::string pattern(2 * strlen(subject) + 1, '\0');
  dovrik_config_escape_pattern(subject, pattern.data(), pattern.size());
  pattern.resize(strlen(pattern.c_str()));
  // The configuration file takes none of these.
  for (char& c : pattern)
    if (strchr("=\r\n", c)) c = '?';
  return pattern;
}

int dovrik_tools_perm_rule_add(dovrik_perm_table_t* t, const char* tool, const char* pattern,
                               int decision) {
  if (!pattern || !*pattern) pattern = "*";
  if (!t || !tool || !*tool || strlen(tool) >= sizeof t->rules[0].tool ||
      strlen(pattern) >= sizeof t->rules[0].pattern)
    return -EINVAL;
  if (decision < DOVRIK_PERM_DECISION_ALLOW || decision > DOVRIK_PERM_DECISION_ASK) return -EINVAL;
  const std::lock_guard hold(session_rules_lock);
  if (t->count >= DOVRIK_PERM_TABLE_MAX) return DOVRIK_ERR_TOOL_FULL;
  dovrik_perm_rule_t& rule = t->rules[t->count++];
  rule = {};
  strcpy(rule.tool, tool);
  strcpy(rule.pattern, pattern);
  rule.decision = decision;
  return 0;
}

void dovrik_tools_perm_rules_clear(dovrik_perm_table_t* t) {
  const std::lock_guard hold(session_rules_lock);
  if (t) t->count = 0;
}

size_t dovrik_tools_perm_rules_count(const dovrik_perm_table_t* t) {
  const std::lock_guard hold(session_rules_lock);
  return t ? t->count : 0;
}

bool dovrik_tools_perm_rules_allow(const dovrik_perm_table_t* t, const char* tool,
                                   const char* subject) {
  if (!t || !subject) return false;
  const target_t target = dovrik_perm_target(subject);
  const std::lock_guard hold(session_rules_lock);
  return match({t->rules, t->count}, false, tool, target) == DOVRIK_PERM_DECISION_ALLOW;
}
