/*
 * Decides whether a tool call may run, must be asked about or is refused. A call is reduced to a
 * subject, the text that rules are matched with, and to the touches that it makes on files,
 * programs and other places. The tool's own check comes first, then the rule book, then a verdict
 * on each touch, and the strictest answer wins. That order matters, as the rules are also held
 * against the files that the tool's check looked at. The functions that describe and remember
 * approvals derive the subject in the same way, so that a saved rule fits the later call.
 */
#include "tools/permission/tool_permission.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/arena.h"
#include "base/json.h"
#include "base/path.h"
#include "base/shell_word.h"
#include "base/split.h"
#include "tools/permission/bash_policy.h"
#include "tools/permission/touch_verdict.h"
#include "tools/tool_output.h"

namespace {

// The order decides: the first of these that has a text is the subject, so a call with both
// "command" and "path" goes by its command.
constexpr const char* subject_keys[] = {"command", "path",        "file_path", "pattern",
                                        "source",  "destination", "url"};
constexpr const char* file_keys[] = {"path", "file_path", "source", "destination"};

// A text that is not empty, or NULL.
const char* string_arg(const dovrik_json_t* args, const char* key) {
  const char* value = dovrik_json_str(dovrik_json_object_get(args, key), nullptr);
  return value && *value ? value : nullptr;
}

// The values of the arguments that the record names, such as "create/force".
std::string named_subject(std::string_view names, const dovrik_json_t* args) {
  // Each word is a key, with an optional fallback after "=". For "action=list force" and the
  // arguments {"force": true} the first key is missing and gives "list", the second is true and
  // gives its own name: "list/force". A key with neither text nor fallback is left out, without a
  // stray slash.
  std::string subject;
  while (!names.empty()) {
    std::string_view fallback = dovrik_take_until(&names, ' ');
    const std::string key(dovrik_take_until(&fallback, '='));
    const dovrik_json_t* value = dovrik_json_object_get(args, key.c_str());
    const std::string text = dovrik_json_bool(value, 0) ? key : dovrik_json_str(value, "");
    if (text.empty() && fallback.empty()) continue;
    subject.append(subject.empty() ? "" : "/").append(text.empty() ? fallback : text);
  }
  return subject;
}

// "" when the arguments have none.
std::string subject_of(const dovrik_tool_def_t* def, const dovrik_json_t* args) {
  // The tool's record comes first. A tool that is known by its command goes by the first program
  // that it starts, and only then do the plain arguments count.
  if (def && def->subject) return named_subject(def->subject, args);
  if (def && def->known_by_command)
    for (const dovrik_touch_t& touch : dovrik_tools_touches(def, args))
      if (touch.kind == DOVRIK_TOUCH_START) return touch.what;
  for (const char* key : subject_keys)
    if (const char* value = string_arg(args, key)) return value;
  return "";
}

// Adds the files that the arguments name to those that the tool's check looked at.
void add_named_files(const dovrik_json_t* args, std::vector<std::string>* files) {
  // Paths are normalised before they are compared, so two spellings of one file give one entry.
  // What can't be normalised is left out.
  char path[DOVRIK_PATH_CAP];
  for (const char* key : file_keys)
    if (dovrik_tools_path_normalize(string_arg(args, key), path) == 0 &&
        std::find(files->begin(), files->end(), path) == files->end())
      files->emplace_back(path);
}

// Who lets a URL be read has not agreed to have something sent there, or deleted.
bool acts_on_url(const dovrik_json_t* args) {
  // Without a method the call counts as reading. The comparison heeds case, so "get" counts as
  // acting, which errs towards asking.
  const char* method = string_arg(args, "method");
  return method && string_arg(args, "url") && strcmp(method, "GET") != 0 &&
         strcmp(method, "HEAD") != 0;
}

// A plain ASK is not among them: it gives way to an approval of the exact call, while these two do
// not.
bool restricts(int decision) {
  return decision == DOVRIK_PERM_DECISION_DENY || decision == DOVRIK_PERM_DECISION_MUST_ASK;
}

bool in_group(const dovrik_tool_def_t* def, std::string_view group) {
  return def && def->permission_group && def->permission_group == group;
}

// One call on its way to a decision.
struct call_t {
  const dovrik_tool_def_t* def;
  const dovrik_json_t* args;
  // A reference, so the context must outlive the call.
  const dovrik_tool_ctx_t& ctx;
  // The defaults from here on read the members above them, which works only in this order of
  // declaration.
  std::string subject = subject_of(def, args);
  std::vector<dovrik_touch_t> touches = dovrik_tools_touches(def, args);
  dovrik_rule_book_t book = {ctx.perm, def ? def->name : nullptr,
                             def ? def->permission_group : nullptr};
  std::vector<std::string> examined = {};  // by the tool's own check

  bool is_subject(const dovrik_touch_t& touch) const { return touch.what == subject; }
  // A subject that the record makes up tells all touches apart.
  bool tells(const dovrik_touch_t& touch) const {
    // Otherwise an approval speaks only for the touch that has the subject's own text, and not for
    // other places that the call reaches.
    return (def && def->subject) || is_subject(touch);
  }
  std::string place_of_subject(const std::vector<std::string>& files) const;
  std::string lasting_subject(const std::string& place) const;
  void ask_rules(dovrik_perm_facts_t* facts) const;
  int decide(std::string* why);
};

// The file that the subject names, "" when it is something else.
std::string call_t::place_of_subject(const std::vector<std::string>& files) const {
  // From the end: where a link is both read and removed, the link is the subject.
  for (auto touch = touches.rbegin(); touch != touches.rend(); ++touch)
    if (is_subject(*touch) && dovrik_touch_is_file(touch->kind)) return dovrik_touch_place(*touch);
  // No touch has named it, so the subject is a file only if its normalised path is among the files
  // already found. A command such as "ls" would normalise too, but is not in that list.
  char own[DOVRIK_PATH_CAP];
  const bool is_file = !files.empty() && dovrik_tools_path_normalize(subject.c_str(), own) == 0 &&
                       std::find(files.begin(), files.end(), own) != files.end();
  return is_file ? own : "";
}

// `place`: of the subject. Who lets `rm -r *` run in one folder has said nothing of the others.
std::string call_t::lasting_subject(const std::string& place) const {
  if (!place.empty()) return place;
  if (subject.empty()) return "*";
  const char* workdir = string_arg(args, "workdir");
  if (!workdir || !string_arg(args, "command")) return subject;
  char folder[DOVRIK_PATH_CAP], here[DOVRIK_PATH_CAP];
  const bool is_known = dovrik_tools_path_normalize(workdir, folder) == 0;
  // A workdir that is the current folder adds nothing, so the same command with and without it
  // shares one rule. For another folder the subject begins with a "cd" there, and a folder that
  // can't be normalised is quoted as it was written.
  if (is_known && dovrik_tools_path_normalize(".", here) == 0 && strcmp(folder, here) == 0)
    return subject;
  // Not "&&": without the folder the second half of `ls; rm -r *` would run here.
  return "cd " + dovrik_shell_quote(is_known ? folder : workdir) + " || exit; " + subject;
}

// Fills in the rule and whether it allows this exact call. It needs the opinion and the examined
// files of the tool's check, so it runs after that.
void call_t::ask_rules(dovrik_perm_facts_t* facts) const {
  std::vector<std::string> files = examined;
  // Touches get their own verdicts in decide(). Only a call without any has its file arguments
  // held against the rules here.
  if (touches.empty()) add_named_files(args, &files);
  const std::string own = place_of_subject(files);
  const std::string lasting = lasting_subject(own);
  const std::string saved = dovrik_perm_pattern_of(lasting.c_str());
  dovrik_perm_target_t target = dovrik_perm_target(subject.empty() ? "*" : subject.c_str());
  target.folder = dovrik_tools_arg_str(args, "workdir");
  // The target keeps a pointer into `saved`, which therefore has to stay alive and unchanged while
  // the target is in use.
  target.saved = saved.c_str();
  target.is_part = dovrik_bash_changes_surroundings(args);
  if (!own.empty()) target.real = own, target.is_file = true;

  int decision = string_arg(args, "command") ? book.decide_command(target) : book.decide(target);
  // A group's patterns mean files: `permission.edit.*.html = allow` doesn't allow `make a.html`.
  if (def && def->known_by_command && book.decide_by_name(target) == DOVRIK_PERM_NO_RULE)
    decision = book.decide({.text = "*"});
  bool others = false;  // does the call touch files that its subject does not name?
  for (const auto& path : files) {
    if (path == own || decision == DOVRIK_PERM_DECISION_DENY) continue;
    others = true;
    // Further files can only tighten the decision. An ALLOW for one of them changes nothing, a
    // MUST_ASK or DENY replaces what was found, and after a DENY the rest is skipped.
    const int other = book.decide({.text = path.c_str(), .real = path, .is_file = true});
    if (restricts(other)) decision = other;
  }
  // Who allowed this very call has also answered what a broader rule asks.
  facts->exact = !restricts(decision) && !others && !target.is_part && !acts_on_url(args) &&
                 (book.allows_exactly(subject.empty() ? nullptr : subject.c_str()) ||
                  book.allows_exactly(lasting.c_str()));
  facts->rule = facts->exact ? int(DOVRIK_PERM_DECISION_ALLOW) : decision;
  // Where a tool asks about some of its operations, a rule that names the tool has answered.
  if (facts->opinion == ASK && def && def->subject &&
      book.decide_by_name(target) == DOVRIK_PERM_DECISION_ALLOW)
    facts->opinion = 0;
  if (!def || !def->restraining_group ||
      book.decide_by_name(target) != DOVRIK_PERM_NO_RULE)  // which comes before a group's
    return;
  // The group is asked alone, without the tool's name, so that rules for the tool itself don't
  // count a second time.
  const int restraint =
      dovrik_rule_book_t{ctx.perm, nullptr, def->restraining_group}.decide(target);
  // The group can only make things stricter. ALLOW becomes ASK when the group asks, but a MUST_ASK
  // is not weakened to ASK, and a DENY stays. Where the group takes over, the exact approval is
  // lost as well.
  const bool asks = restraint == DOVRIK_PERM_DECISION_ASK && !restricts(facts->rule);
  if (!asks && (!restricts(restraint) || facts->rule == DOVRIK_PERM_DECISION_DENY)) return;
  facts->rule = restraint;
  facts->exact = false;
}

// `facts.rule` holds a DOVRIK_PERM_DECISION value, while the opinion and the answers are 0, ASK or
// DENY; the two kinds must not be mixed.
int call_t::decide(std::string* why) {
  dovrik_perm_facts_t facts = {.changes = !dovrik_tools_call_proves_reading(def, args),
                               .destroys = def && def->risk_level >= DOVRIK_RISK_DESTRUCTIVE};
  if (def && def->check_permission) {
    // The paths that the callback looks at are gathered in `examined`. The former list is put back
    // at once, so that an outer call goes on with its own.
    auto* outer = dovrik_tools_path_trail(&examined);
    facts.opinion = def->check_permission(args, &ctx);
    dovrik_tools_path_trail(outer);
  }
  // The tool's own refusal is final: no rule is even looked up.
  if (facts.opinion == DENY) return DENY;
  ask_rules(&facts);

  dovrik_touch_judge_t judge(def, args, ctx);
  judge.has_shown(examined);
  judge.has_subject(!subject.empty());
  int answer = 0;
  bool changes_files = false;
  for (const auto& touch : touches) {
    if (touch.kind == DOVRIK_TOUCH_RUN && is_subject(touch) && strcmp(def->name, "bash") == 0)
      continue;  // judged above
    // An exact approval is passed on only for touches that the subject tells of. Others are judged
    // as if it had not been given.
    const dovrik_touch_verdict_t verdict = judge.verdict(touch, facts.exact && tells(touch));
    if (verdict.answer == DENY) {
      // An explanation is given only where it adds something: a reason, a place other than the
      // subject, or the program behind a tool that is known by its command.
      if (why && (verdict.reason || verdict.what != subject || def->known_by_command))
        *why = verdict.what + (verdict.reason ? std::string(": ") + verdict.reason : "");
      return DENY;
    }
    answer = dovrik_perm_stricter(answer, verdict.answer);
    changes_files |= dovrik_touch_changes_file(touch.kind);
  }
  // To change files is all that an editing tool does: their answers are the whole answer.
  if (changes_files && in_group(def, "edit") && !def->check_permission &&
      facts.rule == DOVRIK_PERM_NO_RULE)
    return answer;
  const int own = dovrik_perm_answer(facts, ctx.perm);
  // Such a tool is spared only the question that comes from having no rule. The verdicts on its
  // touches still count, and so does a rule that asks.
  if (own == ASK && def && def->needs_no_approval && facts.rule == DOVRIK_PERM_NO_RULE)
    return answer;
  return dovrik_perm_stricter(answer, own);
}

// It stands in for a NULL context and lives as long as the program, because call_t and the judge
// are handed a reference to it.
constexpr dovrik_tool_ctx_t no_context = {};

}  // namespace

// `why` may be NULL. It is written only when a touch is denied; a refusal by the tool's check or
// by a rule leaves it as it was.
int dovrik_tools_check_permission(const dovrik_tool_def_t* def, const dovrik_json_t* args,
                                  const dovrik_tool_ctx_t* ctx, std::string* why) {
  return call_t{def, args, ctx ? *ctx : no_context}.decide(why);
}

// Judges one place outside of a whole call, with the context's tool and without arguments.
int dovrik_tools_perm_verdict(const dovrik_tool_ctx_t* ctx, dovrik_touch_kind_t kind,
                              const char* what) {
  if (!ctx) ctx = &no_context;
  return dovrik_touch_judge_t(ctx->tool, nullptr, *ctx).quiet().verdict({kind, what}).answer;
}

bool dovrik_tools_perm_may_touch(const dovrik_tool_ctx_t* ctx, dovrik_touch_kind_t kind,
                                 const char* what, const char* named) {
  if (!ctx) ctx = &no_context;
  return dovrik_touch_judge_t(ctx->tool, nullptr, *ctx).quiet().is_covered({kind, what}, named);
}

bool dovrik_tools_perm_may_read(const dovrik_tool_ctx_t* ctx, const char* path, const char* named) {
  return dovrik_tools_perm_may_touch(ctx, DOVRIK_TOUCH_READ, path, named);
}

std::string dovrik_tools_perm_subject(const dovrik_tool_def_t* def, const dovrik_json_t* args) {
  const std::string subject = subject_of(def, args);
  return subject.empty() ? "*" : subject;
}

// The tool's check is not run here, so only touches and file arguments can turn the subject into a
// normalised path.
std::string dovrik_tools_perm_lasting_subject(const dovrik_tool_def_t* def,
                                              const dovrik_json_t* args) {
  const call_t call = {def, args, no_context};
  std::vector<std::string> files;
  if (call.touches.empty()) add_named_files(args, &files);
  return call.lasting_subject(call.place_of_subject(files));
}

// A saved rule has room for one subject. A call that names both a source and a destination has two
// files, so approving it for later would leave one of them unsaid.
bool dovrik_tools_perm_can_remember(const dovrik_tool_def_t* def, const dovrik_json_t* args) {
  const call_t call = {def, args, no_context};
  for (const auto& touch : call.touches)
    if (dovrik_touch_needs_leave(touch.kind) && !call.tells(touch)) return false;
  const auto files =
      std::count_if(std::begin(file_keys), std::end(file_keys),
                    [&](const char* key) { return string_arg(args, key) != nullptr; });
  return files < 2 && !acts_on_url(args) && !dovrik_bash_changes_surroundings(args);
}

// Finds an argument that would serve as the subject although the tool's schema does not know it: a
// "command" given to a tool without one would be what the rules judge. `def` must not be NULL, and
// a schema without properties gives NULL.
const char* dovrik_tools_perm_stray_subject(const dovrik_tool_def_t* def,
                                            const dovrik_json_t* args) {
  // The parsed schema lives in this arena and ends with the scope. The returned key comes from the
  // constant table and outlasts it.
  const dovrik_arena_scope_t scratch;
  dovrik_json_t* schema = nullptr;
  dovrik_json_parse(def->parameters_schema, scratch, &schema);
  const dovrik_json_t* known = dovrik_json_object_get(schema, "properties");
  if (!known || known->type != DOVRIK_JSON_OBJECT || !known->object.count) return nullptr;
  for (const char* key : subject_keys)
    if (string_arg(args, key) && !dovrik_json_object_get(known, key)) return key;
  return nullptr;
}

// Returns the places that took the rule as bits, 0 when none did. The pattern is made by the same
// function that ask_rules() uses for the saved form.
int dovrik_tools_remember_approval(const dovrik_tool_ctx_t* ctx, const char* tool,
                                   const char* subject, bool for_good) {
  constexpr int allow = DOVRIK_PERM_DECISION_ALLOW;
  const std::string pattern = dovrik_perm_pattern_of(subject);
  int places = 0;
  if (for_good) {
    const std::string file = dovrik_config_path();
    // The folder has to exist before the rule is appended. The cut after the last slash turns
    // "/a/b/conf" into "/a/b/".
    dovrik_path_mkdir_p(file.substr(0, file.rfind('/') + 1).c_str(), 0700);
    if (dovrik_config_append_permission(nullptr, tool, pattern.c_str(), allow) == 0)
      places |= DOVRIK_REMEMBERED_CONFIG;
  }
  // Also done when the config file has the rule, so that the running session has it too.
  if (ctx && dovrik_tools_perm_rule_add(ctx->perm.session_rules, tool, pattern.c_str(), allow) == 0)
    places |= DOVRIK_REMEMBERED_SESSION;
  return places;
}

// One secret among the four possible paths is enough to refuse the call, unless the switch lifts
// the check.
int dovrik_tool_read_check(const dovrik_json_t* args, const dovrik_tool_ctx_t*) {
  if (dovrik_tools_switched_on("DOVRIK_READ_ALLOW_SECRETS")) return 0;
  for (const char* key : {"file_path", "path", "path_a", "path_b"})
    if (dovrik_tools_path_is_secret(string_arg(args, key))) return DENY;
  return 0;
}

// "file_path" wins over "path" when both are given. The scope is judged on the normalised path, so
// a link is judged by where it leads.
int dovrik_tool_write_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx) {
  const char* path = string_arg(args, "file_path");
  char real[DOVRIK_PATH_CAP];
  return dovrik_tools_path_normalize(path ? path : string_arg(args, "path"), real) == 0
             ? dovrik_tools_path_write_scope(real, ctx)
             : 0;
}
