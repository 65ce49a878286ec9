/*
 * Turns the rule and timer lines of the configuration file into records, explains faulty ones and
 * writes new rules. Each line goes through after_prefix, which finds the word before the first
 * dot, and parse_entry, which splits the remainder; parse_rule then makes a rule of it, or
 * dovrik_config_gate_parse a timer, and is_timer keeps timers from being read as rules. A new rule
 * is built as text and read back by the same parser before it is appended. The built-in rules are
 * made at compile time, and the timers live in a table that the caller owns.
 */
#include "config/config_permission.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/strutils.h"
#include "config/config.h"
#include "config/config_store.h"
#include "config/config_text.h"
#include "text/likeness.h"

namespace {

constexpr std::string_view prefix = "permission.";
// The order is that of dovrik_perm_decision, as the index of a word is its decision. The
// static_assert below checks only their number.
constexpr const char* decisions[] = {"allow", "deny", "ask", "must_ask"};
constexpr std::string_view groups[] = {"read", "edit",   "bash", "web",   "git",
                                       "svn",  "memory", "misc", "write", "media"};

// Files that hold credentials. Tools that can't usefully change one have no rule for it.
struct secret_t {
  std::string_view pattern;
  bool multi_edit;
};

constexpr secret_t secrets[] = {
    {"*.env", true},
    {"*.env.*", true},
    {"*/.envrc", true},
    {"*id_rsa", false},
    {"*id_ed25519", false},
    {"*id_ecdsa", false},
    {"*/.ssh/*", true},
    {"*.pem", true},
    {"*.key", true},
    {"*/.aws/credentials", true},
    {"*/.aws/config", true},
    {"*/.netrc", false},
    {"*/.gnupg/*", false},
    {"*/.kube/config", false},
    {"*/.docker/config.json", false},
    {"*/.azure/*", false},
    {"*/.config/gcloud/*", false},
    {"*/.config/gh/hosts.yml", false},
};

constexpr auto builtin_rules = [] {
  // The 8 secrets with multi_edit give 5 rules each and the other 10 give 4, so 40 + 40 = 80
  // entries. The size must follow each change to `secrets`: too small doesn't compile, and too
  // large leaves zeroed entries, which read as allow rules with an empty tool.
  std::array<dovrik_perm_rule_t, 80> rules{};
  size_t count = 0;
  for (const secret_t& secret : secrets) {
    for (const std::string_view tool :
         {"write_file", "edit_file", "multi_edit", "delete_file", "move_file"}) {
      if (tool == "multi_edit" && !secret.multi_edit) continue;
      dovrik_perm_rule_t& rule = rules[count++];
      tool.copy(rule.tool, sizeof(rule.tool) - 1);
      secret.pattern.copy(rule.pattern, sizeof(rule.pattern) - 1);
      rule.decision = DOVRIK_PERM_DECISION_MUST_ASK;
    }
  }
  return rules;
}();

// "permission.<category>.<rest> = <value>"; `rest` is empty when the category stands alone.
struct entry_t {
  std::string_view category, rest, value;
  bool lacks_equals;
};

// The line from the dot of "permission." on; empty when it is no rule.
std::string_view after_prefix(std::string_view line) {
  line = dovrik_config_trim(line);
  const std::string_view word = prefix.substr(0, prefix.size() - 1);
  // Without a dot this is the size of the line, so `rest` is empty and the line counts as no rule.
  const size_t dot = std::min(line.find('.'), line.size());
  const std::string_view rest = line.substr(dot);
  if (line.substr(0, dot) == word || rest.empty()) return rest;
  // What forbids is obeyed also when it is mistyped.
  const std::string_view decision = line.substr(line.find_last_of("= \t") + 1);
  // Each slip changes the length by one at most, so a word of more than 12 letters can't be within
  // 2 slips of the 10 in "permission". "permision.bash.rm* = deny" has one slip and holds; the
  // same line with "allow" is no rule.
  if (dot > word.size() + 2 ||
      !std::all_of(line.begin(), line.begin() + dot, [](unsigned char c) { return isalpha(c); }) ||
      (decision != "deny" && decision != "ask" && decision != "must_ask"))
    return {};
  const int slips = dovrik_match_edit_distance(line.data(), dot, word.data(), word.size());
  return slips >= 0 && slips < 3 ? rest : std::string_view();
}

// "touch *" of "touch * deny" and "touch *: deny", which lack their "=".
std::string_view without_decision(std::string_view line) {
  const size_t blank = line.find_last_of(" \t");
  // A last word that is no decision belongs to the pattern, so ".bash.git push" stays whole.
  if (blank == line.npos || std::find(std::begin(decisions), std::end(decisions),
                                      line.substr(blank + 1)) == std::end(decisions))
    return line;
  line = dovrik_config_trim(line.substr(0, blank));
  if (line.ends_with(':')) line.remove_suffix(1);
  return dovrik_config_trim(line);
}

bool parse_entry(std::string_view line, entry_t* entry) {
  std::string_view key;
  line = after_prefix(line);
  if (line.empty()) return false;
  entry->lacks_equals = !dovrik_config_split(line, &key, &entry->value);
  if (entry->lacks_equals) {
    key = without_decision(line);
    entry->value = "";
  }
  key.remove_prefix(std::min(size_t(1), key.size()));
  // Only the first dot divides: "bash.cat a.txt" gives the category "bash" and the rest "cat
  // a.txt".
  const size_t dot = key.find('.');
  entry->category = dovrik_config_trim(key.substr(0, dot));
  entry->rest = dot == key.npos ? std::string_view() : dovrik_config_trim(key.substr(dot + 1));
  // A category alone is fine and later stands for all its calls. A dot with nothing behind it is
  // refused, so "permission.bash. = allow" doesn't quietly allow all of bash.
  return dot == key.npos || !entry->rest.empty();
}

// The word must match exactly, so "Deny" or "deny  # never" gives 4, the index behind the last
// word.
int32_t parse_decision(std::string_view word) {
  const auto known = std::find(std::begin(decisions), std::end(decisions), word);
  return static_cast<int32_t>(known - std::begin(decisions));  // the end: unreadable
}
static_assert(std::size(decisions) == DOVRIK_PERM_DECISION_UNREADABLE);

bool is_group(std::string_view category) {
  return dovrik_config_is_perm_group(category.data(), category.size());
}

// Any name that begins with "gate_" counts, also an unknown one, so a mistyped timer of a group
// doesn't turn into a pattern.
bool is_timer(const entry_t& entry) {
  return is_group(entry.category) && entry.rest.size() > 5 && entry.rest.starts_with("gate_");
}

// Null, or why the line is no rule.
const char* parse_rule(std::string_view line, dovrik_perm_rule_t* rule) {
  entry_t entry;
  if (!parse_entry(line, &entry)) return "it is not of the form permission.TOOL.PATTERN = DECISION";
  if (is_timer(entry)) return "it is a timer";
  std::string pattern(entry.rest.empty() ? "*" : entry.rest);
  if (pattern.starts_with("~/")) {
    const char* home = getenv("HOME");
    if (!home) return "HOME is not set";
    pattern.replace(0, 1, home);
  }
  *rule = {};
  if (entry.category.empty()) return "it names no tool";
  // Both limits leave a byte for the null: 63 bytes for the tool and 4095 for the pattern,
  // measured after HOME has been put in.
  if (entry.category.size() >= sizeof(rule->tool) || pattern.size() >= sizeof(rule->pattern))
    return "it is too long";
  entry.category.copy(rule->tool, sizeof(rule->tool) - 1);
  // Only tool servers have names with capitals.
  if (!strchr(rule->tool, ':'))
    for (char& c : rule->tool) c = dovrik_ascii_lower(c);
  pattern.copy(rule->pattern, sizeof(rule->pattern) - 1);
  // Looks at the lower-cased copy, so "Bash" counts as the group "bash" too.
  rule->is_group =
      is_group(rule->tool) || (entry.rest.empty() && entry.category.starts_with("mcp:"));
  rule->decision = parse_decision(entry.value);
  return nullptr;
}

// Does the line hold this very rule? A blank at the pattern's end is lost, for one, and some names
// of commands are timers.
bool reads_back(std::string_view line, const char* category, std::string_view pattern) {
  dovrik_perm_rule_t rule;
  // A category such as "Bash" fails here, because the parser gives back "bash".
  if (parse_rule(line, &rule) || strcmp(rule.tool, category) != 0) return false;
  if (pattern.starts_with("~/")) pattern.remove_prefix(1);  // read as a path below HOME
  // HOME now stands in front of what was "~/x", so only the end "/x" can be compared.
  return std::string_view(rule.pattern).ends_with(pattern);
}

bool is_yes(std::string_view value) {
  return !value.empty() && strchr("1tTyY", value[0]);
}

// Reads the leading digits alone: "5s" gives 5 and "abc" gives 0. Clamping comes before the cast,
// so a huge number becomes INT_MAX and doesn't wrap to a negative one, which
// dovrik_config_gate_set would ignore.
int parse_timer(std::string_view text) {
  return static_cast<int>(std::clamp(strtol(std::string(text).c_str(), nullptr, 10),
                                     static_cast<long>(INT_MIN), static_cast<long>(INT_MAX)));
}

}  // namespace

int dovrik_config_load_permissions(const char* path, dovrik_perm_rule_t** rules, size_t* count) {
  *rules = nullptr;
  *count = 0;
  std::string text;
  const int rc = dovrik_config_read_text(path ? path : dovrik_config_path(), &text);
  if (rc != 0) return rc;
  // An upper bound for the array: timers and faulty rules are counted too, though they take no
  // entry.
  size_t lines = 0;
  for (std::string_view rest = text; !rest.empty();)
    lines += dovrik_config_is_rule(dovrik_config_next_line(&rest));
  if (lines == 0) return 0;
  auto* list = static_cast<dovrik_perm_rule_t*>(calloc(lines, sizeof(dovrik_perm_rule_t)));
  if (!list) return DOVRIK_ERR_CONFIG_NOMEM;
  size_t used = 0;
  // A refused line leaves `used` as it is, so the next one takes the same entry. Once the array is
  // full, `list[used]` points past its end, but parse_rule turns down lines that are no rules
  // before it writes, and each line it does write for was counted above.
  for (std::string_view rest = text; !rest.empty();)
    used += !parse_rule(dovrik_config_next_line(&rest), &list[used]);
  if (used == 0) {
    free(list);
    return 0;
  }
  *rules = list;
  *count = used;
  return 0;
}

bool dovrik_config_is_rule(std::string_view line) {
  return !after_prefix(line).empty();
}

std::string dovrik_config_rule_fault(std::string_view line) {
  entry_t entry;
  const auto quoted = [&] { return "\"" + dovrik_config_visible(entry.value) + "\" "; };
  // Timers come first, since parse_rule would report each of them as a rule that does nothing.
  if (parse_entry(line, &entry) && is_timer(entry)) {
    const bool is_word = entry.rest == "gate_timeout_default";
    if (!is_word && entry.rest != "gate_timeout_ms" && entry.rest != "gate_ro_timeout_ms")
      return "there is no such timer; this line does nothing";
    if (is_word) {
      const int meant = dovrik_parse_bool(std::string(entry.value).c_str());
      // is_yes is what the timer goes by. The line is sound only when the general reading of the
      // word agrees with it.
      return meant == is_yes(entry.value) ? "" : quoted() + "counts as no; write yes or no";
    }
    // Stricter than parse_timer: "5s" would run as 5 milliseconds, so it is reported.
    const bool is_number =
        !entry.value.empty() && entry.value.find_first_not_of("0123456789") == entry.value.npos;
    return is_number ? "" : quoted() + "is no number of milliseconds";
  }
  dovrik_perm_rule_t rule;
  if (const char* why = parse_rule(line, &rule))
    return std::string("this rule does nothing: ") + why;
  if (rule.decision != DOVRIK_PERM_DECISION_UNREADABLE)
    return line.starts_with(prefix) ? ""
                                    : "\"" + dovrik_config_visible(line.substr(0, line.find('.'))) +
                                          "\" is taken for \"permission\": this rule holds";
  // In "permission.bash.rm* deny" the last word is cut from the pattern, but the value stays
  // empty. The decision is therefore 4 and not deny, which is what this text tells the user.
  return (entry.lacks_equals ? "the \"=\" is missing"
                             : quoted() + "is none of allow, ask, must_ask and deny") +
         ": this rule asks each time, and refuses where nobody is asked";
}

void dovrik_config_free_permissions(dovrik_perm_rule_t* rules) {
  free(rules);
}

std::string dovrik_config_permission_line(const char* category, const char* pattern, int decision) {
  const auto fits = [](const char* text, size_t max) {
    return text && *text && strlen(text) <= max && !strpbrk(text, "=\r\n");
  };
  // An "=" would split the line at the wrong place and a line break would start a second line. The
  // range admits 0 to 3, so the unreadable decision can't be written.
  if (!fits(category, 63) || !fits(pattern, 899) || decision < 0 ||
      decision >= static_cast<int>(std::size(decisions)))
    return "";
  std::string line(prefix);
  line.append(category).append(".").append(pattern).append(" = ").append(decisions[decision]);
  // For bash, the pattern "gate_x" would come back as a timer and "ls " without its blank, so both
  // give "".
  return reads_back(line, category, pattern) ? line : "";
}

int dovrik_config_append_permission(const char* path, const char* category, const char* pattern,
                                    int decision) {
  const std::string line = dovrik_config_permission_line(category, pattern, decision);
  if (line.empty()) return DOVRIK_ERR_CONFIG_WRITE;
  dovrik_config_edit_t edit(path ? path : dovrik_config_path(), false);
  std::string text;
  if (const int rc = edit.read(&text); rc != 0) return rc;
  // Without this, a file that ends in "model = a" would get the rule glued to that value.
  if (!text.empty() && !text.ends_with('\n')) text += '\n';
  return edit.replace(text + line + "\n");
}

int dovrik_config_escape_pattern(const char* text, char* out, size_t size) {
  std::string pattern;
  // "~/a" becomes "\~/a", which no longer starts with "~/". The loop adds the "~" itself.
  if (*text == '~') pattern += '\\';  // or it would stand for HOME when the rule is read
  for (; *text; text++) {
    if (strchr("\\*?[", *text)) pattern += '\\';
    pattern += *text;
  }
  // Equal is too long already, since the null needs a byte: "a*" becomes 3 bytes and needs a size
  // of 4.
  if (pattern.size() >= size) return -ENAMETOOLONG;
  memcpy(out, pattern.c_str(), pattern.size() + 1);
  return 0;
}

const dovrik_perm_rule_t* dovrik_config_builtin_rules(size_t* count) {
  if (count) *count = builtin_rules.size();
  return builtin_rules.data();
}

std::span<const std::string_view> dovrik_config_perm_groups() {
  return groups;
}

int dovrik_config_is_perm_group(const char* name, size_t len) {
  const std::string_view group(name, len);
  if (std::find(std::begin(groups), std::end(groups), group) != std::end(groups)) return 1;
  return group.starts_with("mcp:") && dovrik_config_is_name(group.substr(4));
}

void dovrik_config_gate_parse(std::string_view line, dovrik_config_gate_table_t* table) {
  entry_t entry;
  // Unlike a rule, a timer without its "=" has no effect.
  if (!parse_entry(line, &entry) || entry.lacks_equals || !is_group(entry.category)) return;
  const std::string category(entry.category);
  if (entry.rest == "gate_ro_timeout_ms")
    dovrik_config_gate_set(table, category.c_str(), parse_timer(entry.value), -1, -1);
  else if (entry.rest == "gate_timeout_ms")
    dovrik_config_gate_set(table, category.c_str(), -1, parse_timer(entry.value), -1);
  else if (entry.rest == "gate_timeout_default")
    dovrik_config_gate_set(table, category.c_str(), -1, -1, is_yes(entry.value));
}

void dovrik_config_gate_set(dovrik_config_gate_table_t* table, const char* category,
                            int ro_timeout_ms, int timeout_ms, int timeout_default) {
  // A name of 32 bytes or more is dropped and not cut, since a cut name could hit the row of
  // another category.
  if (strlen(category) >= sizeof(table->rows[0].category)) return;
  const auto end = table->rows + table->row_count;
  auto row = std::find_if(table->rows, end,
                          [&](const auto& r) { return strcmp(r.category, category) == 0; });
  // `end` is one past the last used row, so with room left `row` already points to the one to
  // fill. With all 16 rows in use a new category is ignored, while known ones can still be
  // changed.
  if (row == end) {
    if (table->row_count == std::size(table->rows)) return;
    table->row_count++;
    *row = {{}, -1, -1, -1};
    strcpy(row->category, category);
  }
  if (ro_timeout_ms >= 0) row->ro_timeout_ms = ro_timeout_ms;
  if (timeout_ms >= 0) row->timeout_ms = timeout_ms;
  if (timeout_default >= 0) row->timeout_default = timeout_default;
}

void dovrik_config_gate_timeouts(const dovrik_config_gate_table_t* table, const char* group,
                                 int* ro_timeout_ms, int* timeout_ms, int* timeout_default) {
  dovrik_config_gate_t timers = {};
  if (table) {
    // The global values come first and the row replaces only what it sets: with a global
    // timeout_ms of 60000 and an "edit" row of -1, 5000, -1, "edit" gets 5000 and keeps the other
    // two.
    timers = {{}, table->gate_ro_timeout_ms, table->gate_timeout_ms, table->gate_timeout_default};
    for (size_t i = 0; group && *group && i < table->row_count; i++) {
      const dovrik_config_gate_t& row = table->rows[i];
      if (strcmp(row.category, group) != 0) continue;
      if (row.ro_timeout_ms >= 0) timers.ro_timeout_ms = row.ro_timeout_ms;
      if (row.timeout_ms >= 0) timers.timeout_ms = row.timeout_ms;
      if (row.timeout_default >= 0) timers.timeout_default = row.timeout_default;
      // dovrik_config_gate_set keeps one row for each category, so no later row can match.
      break;
    }
  }
  if (ro_timeout_ms) *ro_timeout_ms = timers.ro_timeout_ms;
  if (timeout_ms) *timeout_ms = timers.timeout_ms;
  if (timeout_default) *timeout_default = timers.timeout_default;
}
