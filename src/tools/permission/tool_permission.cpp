#include "tools/permission/tool_permission.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/arena.h"
#include "base/fnmatch.h"
#include "base/json.h"
#include "base/path.h"
#include "tools/permission/shell_commands.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"

namespace {

constexpr int no_opinion = -1;

// One lock for all session tables: there is one a run.
std::mutex session_rules_lock;

// What rules are held against: the argument as written, and the file that it names.
struct target_t {
  const char* text;
  std::string real;
  // The tool takes the text for a file, there or not. Where that is counts, not how it is written:
  // "src/../x" is not in src.
  bool is_file = false;
  // The text does not tell all: what allows it says nothing about the rest.
  bool is_part = false;

  // Of shell commands:
  const char* plain = nullptr;  // also looked at by rules that don't allow
  const char* whole = nullptr;  // the text that it is one command of; who allows it allows this
  bool is_clear = true;
  bool writes = false;

  explicit target_t(const char* written) : text(written) {
    char buf[DOVRIK_PATH_CAP];
    if (strcmp(text, "*") != 0 && dovrik_tools_path_normalize(text, buf) == 0 &&
        access(buf, F_OK) == 0)
      real = buf;
  }

  // One command of a whole text.
  target_t(const dovrik_shell_command_t& command, const target_t& text)
      : text(command.written.c_str()),
        is_part(text.is_part),
        plain(command.plain.c_str()),
        whole(text.text),
        is_clear(text.is_clear),
        writes(command.writes) {
    if (command.written == text.text) real = text.real;
  }

  void set_place(const char* path) {
    real = path;
    is_file = true;
  }
};

bool is_glob(const char* pattern) {
  for (; *pattern; pattern++) {
    if (strchr("*?[", *pattern)) return true;
    if (*pattern == '\\' && pattern[1]) pattern++;
  }
  return false;
}

// May the rule speak for the target, should its pattern match? What allows `git *` knows nothing of
// files that the shell writes, and nothing of commands that can't be made out.
bool covers(const dovrik_perm_rule_t& rule, const target_t& target) {
  if (rule.decision != DOVRIK_PERM_DECISION_ALLOW) return true;
  if (target.is_part) return false;
  const char* pattern = rule.pattern;
  if (!*pattern || strcmp(pattern, "*") == 0 || !is_glob(pattern)) return true;
  return target.is_clear && (!target.writes || strchr(pattern, '>'));
}

bool restricts(int decision) {
  return decision == DOVRIK_PERM_DECISION_DENY || decision == DOVRIK_PERM_DECISION_MUST_ASK;
}

std::string pattern_of(const char* subject) {
  if (!subject) return "*";
  std::string pattern(2 * strlen(subject) + 1, '\0');
  dovrik_config_escape_pattern(subject, pattern.data(), pattern.size());
  pattern.resize(strlen(pattern.c_str()));
  return pattern;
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
  return (strcmp(real, "/") == 0 ? "" : pattern_of(real)) + "/" + (pattern + folder.size());
}

bool glob_matches(const dovrik_perm_rule_t& rule, const target_t& target) {
  const char* pattern = *rule.pattern ? rule.pattern : "*";
  const bool allows = rule.decision == DOVRIK_PERM_DECISION_ALLOW;
  const bool text_counts = !(allows && target.is_file && is_glob(pattern));
  if (text_counts && dovrik_fnmatch(pattern, target.text, 0) == 0) return true;
  if (target.whole) {
    const char* other = !allows ? target.plain : is_glob(pattern) ? nullptr : target.whole;
    if (dovrik_fnmatch(pattern, other, 0) == 0) return true;
  }
  if (target.real.empty()) return false;
  if (dovrik_fnmatch(pattern, target.real.c_str(), 0) == 0) return true;
  return target.is_file &&
         dovrik_fnmatch(real_pattern(pattern).c_str(), target.real.c_str(), 0) == 0;
}

// The host of a URL, in lower case; "" when there is none. What precedes an "@" is no host.
std::string host_of(std::string_view url) {
  const size_t scheme = url.find("://");
  if (scheme == url.npos) return "";
  std::string_view host = url.substr(scheme + 3);
  host = host.substr(0, host.find_first_of("/?#"));
  if (const size_t at = host.find('@'); at != host.npos) host.remove_prefix(at + 1);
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

using rules_t = std::span<const dovrik_perm_rule_t>;

int match_tool(rules_t rules, const char* tool, const target_t& target) {
  for (const auto& rule : rules) {
    if (rule.is_group || (*rule.tool && (!tool || strcmp(rule.tool, tool) != 0))) continue;
    if (!covers(rule, target)) continue;
    const bool by_host = strncmp(rule.pattern, "web:", 4) == 0;
    if (by_host ? host_matches(rule.pattern + 4, target) : glob_matches(rule, target))
      return rule.decision;
  }
  return no_opinion;
}

int match_group(rules_t rules, const char* group, const target_t& target) {
  for (const auto& rule : rules)
    if (rule.is_group && (!*rule.tool || strcmp(rule.tool, group) == 0) && covers(rule, target) &&
        glob_matches(rule, target))
      return rule.decision;
  return no_opinion;
}

// All rule tables in order of rank. The first rule that matches decides.
struct rule_book_t {
  rules_t configured, builtin;
  const dovrik_perm_table_t* session;
  const char* tool;
  const char* group;

  rule_book_t(const dovrik_tool_def_t* def, const dovrik_perm_ctx_t& perm)
      : session(perm.session_rules),
        tool(def ? def->name : nullptr),
        group(def ? def->permission_group : nullptr) {
    if (perm.rules) configured = {perm.rules, perm.rule_count};
    size_t count = 0;
    const auto* rules = dovrik_config_builtin_rules(&count);
    builtin = {rules, count};
  }

  template <class F>
  int in_session(F match) const {
    if (!session) return no_opinion;
    const std::lock_guard hold(session_rules_lock);
    return match(rules_t(session->rules, session->count));
  }

  int decide(const target_t& target) const {
    auto by_tool = [&](rules_t rules) { return match_tool(rules, tool, target); };
    auto by_group = [&](rules_t rules) { return match_group(rules, group, target); };
    int decision = by_tool(configured);
    if (decision == no_opinion) decision = in_session(by_tool);
    if (decision == no_opinion) decision = by_tool(builtin);
    if (!group || !*group) return decision;
    if (decision == no_opinion) decision = by_group(configured);
    if (decision == no_opinion) decision = in_session(by_group);
    return decision;
  }

  // Does a rule allow exactly this pattern? A broader one does not count.
  bool allows_exactly(const char* pattern) const {
    auto find = [&](rules_t rules) {
      return std::any_of(rules.begin(), rules.end(), [&](const dovrik_perm_rule_t& rule) {
        const char* owner = rule.is_group ? group : tool;  // "bash" is a tool and its group
        return rule.decision == DOVRIK_PERM_DECISION_ALLOW && owner &&
               strcmp(rule.tool, owner) == 0 && strcmp(rule.pattern, pattern) == 0;
      });
    };
    return find(configured) || in_session([&](rules_t rules) { return int(find(rules)); }) > 0;
  }
};

constexpr const char* subject_keys[] = {"command", "path",        "file_path", "pattern",
                                        "source",  "destination", "url"};
constexpr const char* file_keys[] = {"path", "file_path", "source", "destination"};

// A text that is not empty, or NULL.
const char* string_arg(const dovrik_json_t* args, const char* key) {
  const char* value = dovrik_json_str(dovrik_json_object_get(args, key), nullptr);
  return value && *value ? value : nullptr;
}

// The primary argument, or NULL.
const char* subject_of(const dovrik_json_t* args) {
  for (const char* key : subject_keys)
    if (const char* value = string_arg(args, key)) return value;
  return nullptr;
}

// Does the call change what its command does? With another PATH, or outside the project, `make` is
// not the `make` that somebody allowed.
bool changes_surroundings(const dovrik_json_t* args) {
  const dovrik_json_t* env = dovrik_json_object_get(args, "env");
  if (env && env->type == DOVRIK_JSON_OBJECT && env->object.count) return true;
  const char* workdir = string_arg(args, "workdir");
  return workdir && dovrik_tools_path_write_scope(workdir, nullptr) != 0;
}

// Adds the files that the arguments name to those that the tool's check looked at.
void add_named_files(const dovrik_json_t* args, std::vector<std::string>* files) {
  char path[DOVRIK_PATH_CAP];
  for (const char* key : file_keys)
    if (dovrik_tools_path_normalize(string_arg(args, key), path) == 0 &&
        std::find(files->begin(), files->end(), path) == files->end())
      files->emplace_back(path);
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

// Rules for shell commands speak of one command. A text of several may do what each of them may,
// unless a rule speaks against the whole.
int decide_command(const rule_book_t& book, target_t target, int mode) {
  const dovrik_shell_text_t read = dovrik_shell_read(target.text);
  target.is_clear = read.clear;
  int strictest = book.decide(target);
  if (strictest == no_opinion && read.clear && !read.commands.empty())
    strictest = DOVRIK_PERM_DECISION_ALLOW;
  for (const auto& command : read.commands) {
    if (strictest == DOVRIK_PERM_DECISION_DENY) break;
    const int decision = book.decide(target_t(command, target));
    if (strictness(decision, mode) > strictness(strictest, mode)) strictest = decision;
  }
  return strictest;
}

// One call held against the rules.
struct verdict_t {
  int decision;  // dovrik_perm_decision or no_opinion
  bool exact;    // somebody allowed this very call
};

verdict_t ask_rules(const dovrik_tool_def_t* def, const dovrik_json_t* args,
                    const dovrik_perm_ctx_t& perm, std::vector<std::string> files) {
  const rule_book_t book(def, perm);
  const char* subject = subject_of(args);
  target_t target(subject ? subject : "*");
  target.is_part = changes_surroundings(args);
  add_named_files(args, &files);
  char own[DOVRIK_PATH_CAP] = "";
  if (!files.empty() && subject) dovrik_tools_path_normalize(subject, own);
  bool others = false;  // does the call touch files that its subject does not name?
  for (const auto& path : files) others |= path != own;
  if (std::find(files.begin(), files.end(), own) != files.end()) target.set_place(own);

  int decision =
      string_arg(args, "command") ? decide_command(book, target, perm.mode) : book.decide(target);
  for (const auto& path : files) {
    if (path == own || decision == DOVRIK_PERM_DECISION_DENY) continue;
    target_t file(path.c_str());
    file.set_place(path.c_str());
    if (const int other = book.decide(file); restricts(other)) decision = other;
  }
  // Who allowed this very call has also answered what a broader rule asks.
  const bool exact = !restricts(decision) && !others && !target.is_part &&
                     (book.allows_exactly(pattern_of(subject).c_str()) ||
                      (target.is_file && book.allows_exactly(pattern_of(own).c_str())));
  return {exact ? int(DOVRIK_PERM_DECISION_ALLOW) : decision, exact};
}

int by_decision(int decision) {
  switch (decision) {
    case DOVRIK_PERM_DECISION_ALLOW:
      return 0;
    case DOVRIK_PERM_DECISION_DENY:
      return DENY;
    case DOVRIK_PERM_DECISION_MUST_ASK:
      return MUST_ASK;
    default:
      return ASK;
  }
}

// Joins the write scopes of several paths of one call.
class scopes_t {
 public:
  explicit scopes_t(const dovrik_tool_ctx_t* ctx) : ctx_(ctx) {}
  void add(const char* path) {
    char real[DOVRIK_PATH_CAP];
    if (!path || dovrik_tools_path_normalize(path, real) != 0) return;
    joined_ = dovrik_tools_path_scope_join(joined_, dovrik_tools_path_write_scope(real, ctx_));
    any_ = true;
  }
  int result() const { return any_ ? joined_ : 0; }

 private:
  const dovrik_tool_ctx_t* ctx_;
  int joined_ = SCRATCH_SAFE;
  bool any_ = false;
};

// Held against the rules as a call of read_file.
int decide_reading(const dovrik_tool_ctx_t* ctx, const char* path) {
  static constexpr dovrik_tool_def_t reader = {.name = "read_file",
                                               .description = nullptr,
                                               .parameters_schema = nullptr,
                                               .handler = nullptr,
                                               .is_read_only = true,
                                               .check_permission = dovrik_tool_read_check,
                                               .permission_group = "read"};
  char key[] = "file_path";
  std::string text = path;
  dovrik_json_member_t member = {key, {}};
  member.value.string = {DOVRIK_JSON_STRING, uint32_t(text.size()), text.data()};
  dovrik_json_t args;
  args.object = {DOVRIK_JSON_OBJECT, 1, &member};
  dovrik_tool_ctx_t own = ctx ? *ctx : dovrik_tool_ctx_t{};
  // This mode has been overruled for the call that asks.
  if (own.perm.mode == DOVRIK_PERMISSION_MODE_DENY) own.perm.mode = DOVRIK_PERMISSION_MODE_ALLOW;
  return dovrik_tools_check_permission(&reader, &args, &own);
}

}  // namespace

int dovrik_tools_check_permission(const dovrik_tool_def_t* def, const dovrik_json_t* args,
                                  const dovrik_tool_ctx_t* ctx) {
  const dovrik_perm_ctx_t perm = ctx ? ctx->perm : dovrik_perm_ctx_t{};
  const bool reads = def && def->is_read_only;
  std::vector<std::string> examined;
  int opinion = 0;
  if (def && def->check_permission) {
    auto* outer = dovrik_tools_path_trail(&examined);
    opinion = def->check_permission(args, ctx);
    dovrik_tools_path_trail(outer);
  }
  if (opinion == DENY) return DENY;
  if (opinion == SCOPE_ASK)  // what destroys outside the project is never waved through
    opinion = def->risk_level >= DOVRIK_RISK_DESTRUCTIVE ? SCOPE_ASK : ASK;
  const bool must_ask = opinion == MUST_ASK || opinion == SCOPE_ASK;
  // Modes and general approvals answer for the user, but lift none of their bans.
  const verdict_t rules = ask_rules(def, args, perm, std::move(examined));
  if (rules.decision == DOVRIK_PERM_DECISION_DENY) return DENY;

  if (perm.mode == DOVRIK_PERMISSION_MODE_PLAN) {
    if (!reads) return DENY;
    if (!must_ask || (opinion == MUST_ASK && perm.auto_approve)) return 0;
    return MUST_ASK;
  }
  if (opinion == SCRATCH_SAFE) return 0;
  if (perm.mode == DOVRIK_PERMISSION_MODE_BYPASS) return must_ask ? MUST_ASK : 0;
  if (perm.auto_approve) return opinion == SCOPE_ASK ? MUST_ASK : 0;

  if (must_ask) return MUST_ASK;
  if (opinion == ASK && perm.mode == DOVRIK_PERMISSION_MODE_ASK) {
    if (restricts(rules.decision)) return by_decision(rules.decision);
    return rules.exact ? 0 : ASK;
  }
  if (rules.decision != no_opinion) return by_decision(rules.decision);
  if (perm.mode == DOVRIK_PERMISSION_MODE_ALLOW) return 0;
  if (perm.mode == DOVRIK_PERMISSION_MODE_DENY) return DENY;
  return reads ? 0 : ASK;
}

bool dovrik_tools_perm_may_read(const dovrik_tool_ctx_t* ctx, const char* path, const char* named) {
  const int decision = decide_reading(ctx, path);
  // Who was asked about the folder has answered for what is in it.
  return decision == 0 || (decision != DENY && decide_reading(ctx, named) != 0);
}

const char* dovrik_tools_perm_subject(const dovrik_json_t* args) {
  const char* subject = subject_of(args);
  return subject ? subject : "*";
}

const char* dovrik_tools_perm_lasting_subject(const dovrik_json_t* args,
                                              char path[DOVRIK_PATH_CAP]) {
  const char* subject = subject_of(args);
  const bool is_file =
      subject && std::any_of(std::begin(file_keys), std::end(file_keys),
                             [&](const char* key) { return string_arg(args, key) == subject; });
  return is_file && dovrik_tools_path_normalize(subject, path) == 0 ? path : subject;
}

bool dovrik_tools_perm_can_remember(const dovrik_json_t* args) {
  const auto files =
      std::count_if(std::begin(file_keys), std::end(file_keys),
                    [&](const char* key) { return string_arg(args, key) != nullptr; });
  return files < 2 && !changes_surroundings(args);
}

const char* dovrik_tools_perm_stray_subject(const dovrik_tool_def_t* def,
                                            const dovrik_json_t* args) {
  const dovrik_arena_scope_t scratch;
  dovrik_json_t* schema = nullptr;
  dovrik_json_parse(def->parameters_schema, 0, scratch, &schema);
  const dovrik_json_t* known = dovrik_json_object_get(schema, "properties");
  if (!known || known->type != DOVRIK_JSON_OBJECT || !known->object.count) return nullptr;
  for (const char* key : subject_keys)
    if (string_arg(args, key) && !dovrik_json_object_get(known, key)) return key;
  return nullptr;
}

int dovrik_tools_remember_approval(const dovrik_tool_ctx_t* ctx, const char* tool,
                                   const char* subject, bool for_good) {
  constexpr int allow = DOVRIK_PERM_DECISION_ALLOW;
  const std::string pattern = pattern_of(subject);
  int places = 0;
  if (for_good) {
    const std::string file = dovrik_config_path();
    dovrik_path_mkdir_p(file.substr(0, file.rfind('/') + 1).c_str(), 0700);
    if (dovrik_config_append_permission(nullptr, tool, pattern.c_str(), allow) == 0)
      places |= DOVRIK_REMEMBERED_CONFIG;
  }
  if (ctx && dovrik_tools_perm_rule_add(ctx->perm.session_rules, tool, pattern.c_str(), allow) == 0)
    places |= DOVRIK_REMEMBERED_SESSION;
  return places;
}

int dovrik_tools_perm_match(const dovrik_perm_rule_t* rules, size_t n, const char* tool_name,
                            const char* subject) {
  if (!rules || !subject) return no_opinion;
  return match_tool({rules, n}, tool_name, target_t(subject));
}

int dovrik_tools_perm_group_match(const dovrik_perm_rule_t* rules, size_t n, const char* group,
                                  const char* subject) {
  if (!rules || !group || !*group) return no_opinion;
  return match_group({rules, n}, group, target_t(subject ? subject : ""));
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
  const target_t target(subject);
  const std::lock_guard hold(session_rules_lock);
  return match_tool({t->rules, t->count}, tool, target) == DOVRIK_PERM_DECISION_ALLOW;
}

int dovrik_tool_read_check(const dovrik_json_t* args, const dovrik_tool_ctx_t*) {
  if (dovrik_tools_switched_on("DOVRIK_READ_ALLOW_SECRETS")) return 0;
  for (const char* key : {"file_path", "path", "path_a", "path_b"})
    if (dovrik_tools_path_is_secret(string_arg(args, key))) return DENY;
  return 0;
}

int dovrik_tool_write_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx) {
  scopes_t scopes(ctx);
  const char* path = string_arg(args, "file_path");
  scopes.add(path ? path : string_arg(args, "path"));
  return scopes.result();
}

int dovrik_tool_move_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx) {
  scopes_t scopes(ctx);
  scopes.add(string_arg(args, "source"));
  scopes.add(string_arg(args, "destination"));
  return scopes.result();
}

int dovrik_tool_context_patch_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx) {
  scopes_t scopes(ctx);
  for (const std::string& path : dovrik_tools_context_patch_files(string_arg(args, "patch")))
    scopes.add(path.c_str());
  return scopes.result();
}
