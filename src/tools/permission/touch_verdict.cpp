#include "tools/permission/touch_verdict.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "base/io_interrupt.h"
#include "base/json.h"
#include "platform/dir.h"
#include "tools/permission/bash_policy.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"

namespace {

constexpr int no_rule = DOVRIK_PERM_NO_RULE;
constexpr int allow = DOVRIK_PERM_DECISION_ALLOW;

int by_decision(int decision) {
  switch (decision) {
    case allow:
      return 0;
    case DOVRIK_PERM_DECISION_DENY:
      return DENY;
    case DOVRIK_PERM_DECISION_MUST_ASK:
      return MUST_ASK;
    default:
      return ASK;
  }
}

int rank(int answer) {
  return answer == DENY ? 3 : answer == MUST_ASK ? 2 : answer == ASK;
}

bool restricts(int decision) {
  return decision == DOVRIK_PERM_DECISION_DENY || decision == DOVRIK_PERM_DECISION_MUST_ASK;
}

// Of two books' decisions; one that has none leaves it to the other.
int stricter_rule(int a, int b) {
  if (a == no_rule || b == no_rule) return a == no_rule ? b : a;
  return rank(by_decision(b)) > rank(by_decision(a)) ? b : a;
}

// The tool whose rules hold for everything that does the same.
struct model_t {
  const char *tool, *group;
};

model_t model_for(dovrik_touch_kind_t kind) {
  if (kind == DOVRIK_TOUCH_RUN) return {"bash", "bash"};
  if (kind == DOVRIK_TOUCH_FETCH || kind == DOVRIK_TOUCH_CONNECT) return {"web_fetch", "web"};
  return dovrik_touch_changes(kind) ? model_t{"write_file", "edit"} : model_t{"read_file", "read"};
}

bool is_folder(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

}  // namespace

int dovrik_perm_stricter(int a, int b) {
  return rank(b) > rank(a) ? b : a;
}

int dovrik_perm_answer(const dovrik_perm_facts_t& facts, const dovrik_perm_ctx_t& perm) {
  // Modes and general approvals answer for the user, but lift none of their bans.
  if (facts.opinion == DENY || facts.rule == DOVRIK_PERM_DECISION_DENY) return DENY;
  // What destroys outside the project is never waved through.
  const int opinion = facts.opinion == SCOPE_ASK && !facts.destroys ? ASK : facts.opinion;
  const bool must_ask = opinion == MUST_ASK || opinion == SCOPE_ASK;

  // A project may choose "plan" or "deny" unasked, so neither lets through what "ask" would stop.
  if (perm.mode == DOVRIK_PERMISSION_MODE_PLAN && facts.changes) return DENY;
  if (opinion == SCRATCH_SAFE) return 0;
  if (perm.mode == DOVRIK_PERMISSION_MODE_BYPASS) return must_ask ? MUST_ASK : 0;
  if (perm.auto_approve) return opinion == SCOPE_ASK ? MUST_ASK : 0;

  // What the tool itself doubts is let through by a rule for this very call, not by a broad one: so
  // its opinion comes before the rules.
  if (must_ask || facts.rule == DOVRIK_PERM_DECISION_MUST_ASK) return MUST_ASK;
  if (facts.rule == no_rule && perm.mode == DOVRIK_PERMISSION_MODE_DENY) return DENY;
  if (opinion == ASK && perm.mode != DOVRIK_PERMISSION_MODE_ALLOW) return facts.exact ? 0 : ASK;
  if (facts.rule != no_rule) return by_decision(facts.rule);
  return facts.changes && perm.mode != DOVRIK_PERMISSION_MODE_ALLOW ? ASK : 0;
}

std::string dovrik_touch_place(const dovrik_touch_t& touch) {
  const bool is_entry = touch.kind == DOVRIK_TOUCH_REPLACE || touch.kind == DOVRIK_TOUCH_REMOVE;
  const auto normalize = is_entry ? dovrik_tools_path_normalize_entry : dovrik_tools_path_normalize;
  char real[DOVRIK_PATH_CAP];
  return normalize(touch.what.c_str(), real) == 0 ? real : "";
}

dovrik_touch_judge_t::dovrik_touch_judge_t(const dovrik_tool_def_t* def, const dovrik_json_t* args,
                                           const dovrik_tool_ctx_t& ctx)
    : def_(def), args_(args), ctx_(ctx) {}

dovrik_touch_judge_t& dovrik_touch_judge_t::quiet() {
  ctx_.presenter = nullptr;
  return *this;
}

void dovrik_touch_judge_t::has_shown(const std::vector<std::string>& places) {
  shown_ = places;
}

// Has the user allowed such calls of the tool as have no subject, and is this one? That answers
// what rules for all tools ask about the things that it touches, but lifts none of their bans.
bool dovrik_touch_judge_t::is_answered(const dovrik_perm_target_t& target) const {
  if (!def_ || has_subject_) return false;
  const dovrik_rule_book_t own = {ctx_.perm, def_->name, nullptr};
  return own.decide(target) == no_rule && own.decide({.text = "*"}) == allow;
}

// The rules of the tool itself and those of its model: the stricter ones hold.
int dovrik_touch_judge_t::rule_for(dovrik_touch_kind_t kind,
                                   const dovrik_perm_target_t& target) const {
  const model_t model = model_for(kind);
  dovrik_rule_book_t theirs = {ctx_.perm, model.tool, model.group};
  const auto ask = [&](const dovrik_rule_book_t& book) {
    return kind == DOVRIK_TOUCH_RUN ? book.decide_command(target) : book.decide(target);
  };
  if (!def_ || strcmp(def_->name, model.tool) == 0) return ask(theirs);
  dovrik_rule_book_t own = {ctx_.perm, def_->name, def_->permission_group};
  const bool is_web = own.group && strcmp(own.group, "web") == 0;
  // Who lets a tool read the working copy has said nothing of servers, unless the rule names one.
  if (kind == DOVRIK_TOUCH_FETCH && !is_web) own.group = nullptr, own.skips_blanket = true;
  const bool answered = !own.skips_blanket && is_answered(target);
  int decision = ask(own);
  if (answered && !restricts(decision)) decision = allow;
  // Who lets a tool fetch or run things has said nothing about files, and commands are bash's.
  const bool is_its_trade =
      kind != DOVRIK_TOUCH_RUN &&
      !(dovrik_touch_changes(kind) &&
        (def_->is_read_only || is_web || def_->touches.fetches || def_->touches.runs ||
         (own.group && strcmp(own.group, "bash") == 0)));
  if (!is_its_trade) return stricter_rule(ask(theirs), decision == allow ? no_rule : decision);
  // A rule that names the tool ranks above its group, and above what is said of another tool.
  if (own.group && strcmp(own.group, model.group) == 0) theirs.group = nullptr;
  theirs.skips_blanket = answered ? !restricts(ask(theirs)) : own.decide_by_name(target) == allow;
  const int other = ask(theirs);
  // What write_file may do, a tool that removes or moves may not for that.
  return stricter_rule(decision, other == allow && !theirs.group ? no_rule : other);
}

int dovrik_touch_judge_t::bash_opinion(const std::string& command) {
  const char* workdir = dovrik_tools_arg_str(args_, "workdir");
  const int opinion = dovrik_bash_check_command(command.c_str(), workdir, &ctx_);
  if (opinion != 0) quiet();  // one warning does for a thousand jobs
  return opinion;
}

dovrik_touch_verdict_t dovrik_touch_judge_t::conclude(const dovrik_touch_t& touch,
                                                      dovrik_perm_facts_t facts) const {
  facts.changes = dovrik_touch_needs_leave(touch.kind);
  const bool by_mode = facts.rule == no_rule && facts.opinion == 0;
  // A mode that refuses everything has been overruled for the call itself.
  if ((facts.rule == no_rule && !facts.changes) ||
      (facts.exact && (facts.rule == no_rule || facts.rule == DOVRIK_PERM_DECISION_ASK)))
    facts.rule = allow;
  return {.answer = dovrik_perm_answer(facts, ctx_.perm), .what = touch.what, .by_mode = by_mode};
}

// `inside`: it is not named, but lies in a folder that is.
dovrik_touch_verdict_t dovrik_touch_judge_t::of_file(const dovrik_touch_t& touch,
                                                     const std::string& place, bool exact,
                                                     bool inside) {
  const char* reason = "path does not resolve";
  const bool changes = dovrik_touch_changes(touch.kind);
  const auto check = changes ? dovrik_tools_path_check_entry : dovrik_tools_path_check_proc;
  if (place.empty() || check(place.c_str(), &reason) != 0)
    return {.answer = DENY, .what = touch.what, .reason = reason};

  dovrik_perm_facts_t facts = {.exact = exact};
  facts.rule = rule_for(touch.kind, {.text = touch.what.c_str(), .real = place, .is_file = true});
  // Rules against another name of it hold too, and those for what a new folder would bring along.
  for (const std::string& name : {dovrik_secret_other_name(place.c_str()),
                                  touch.kind == DOVRIK_TOUCH_REPLACE ? place + "/" : ""}) {
    if (name.empty()) continue;
    const int rule = rule_for(touch.kind, {.text = name.c_str(), .real = name, .is_file = true});
    if (restricts(rule)) facts.rule = stricter_rule(facts.rule, rule);
  }
  if (!changes) {
    if (!dovrik_tools_switched_on("DOVRIK_READ_ALLOW_SECRETS") &&
        dovrik_tools_path_is_secret(touch.what.c_str()))
      facts.opinion = DENY;
    return conclude(touch, facts);
  }
  const bool silent = inside || std::count(shown_.begin(), shown_.end(), place);
  facts.opinion = dovrik_tools_path_entry_scope(place.c_str(), silent ? nullptr : &ctx_);
  facts.destroys =
      touch.kind == DOVRIK_TOUCH_REMOVE || (def_ && def_->risk_level >= DOVRIK_RISK_DESTRUCTIVE);
  // Folders of packages are full of sample keys: the user may let those go.
  if (inside && facts.opinion == DENY) facts.opinion = MUST_ASK;
  // Whoever brings a whole folder along brings the settings in it.
  const bool brings_settings = touch.kind == DOVRIK_TOUCH_REPLACE &&
                               (place.ends_with("/.dovrik") || place.ends_with("/.config/dovrik") ||
                                place.ends_with("/.config"));
  const bool runs_later = dovrik_tools_path_runs_later(place.c_str()) || brings_settings ||
                          (!inside && (dovrik_tools_path_runs_later(("/" + touch.what).c_str()) ||
                                       dovrik_tools_path_leads_to_running(place.c_str())));
  dovrik_touch_verdict_t verdict = conclude(touch, facts);
  if (runs_later && verdict.answer != DENY)
    verdict = {.answer = MUST_ASK, .what = touch.what, .each_time = true};
  return verdict;
}

void dovrik_touch_judge_t::add_contents(dovrik_touch_kind_t kind, const std::string& folder,
                                        dovrik_touch_verdict_t* so_far) {
  const dovrik_secret_snapshot_t secrets;
  std::vector<std::string> pending = {folder};
  while (!pending.empty() && so_far->answer != DENY) {
    const std::string parent = std::move(pending.back());
    pending.pop_back();
    dovrik_platform_dir_t listing(parent);
    while (const auto* entry = listing.next()) {
      const std::string path = (parent == "/" ? "" : parent) + "/" + entry->name;
      if (dovrik_is_interrupted()) {
        *so_far = {.answer = DENY, .what = folder, .reason = "interrupted"};
        return;
      }
      // A link goes along as a link: what it leads to is not read.
      if (entry->is_symlink && kind == DOVRIK_TOUCH_READ_ALL) continue;
      dovrik_touch_verdict_t verdict = of_file({kind, path}, path, false, true);
      if (!verdict.by_mode && rank(verdict.answer) > rank(so_far->answer))
        *so_far = std::move(verdict);
      if (entry->is_dir) pending.push_back(path);
    }
  }
}

dovrik_touch_verdict_t dovrik_touch_judge_t::verdict(const dovrik_touch_t& touch, bool exact) {
  if (dovrik_touch_is_file(touch.kind)) {
    const std::string place = dovrik_touch_place(touch);
    dovrik_touch_verdict_t verdict = of_file(touch, place, exact, false);
    if ((touch.kind == DOVRIK_TOUCH_READ_ALL || touch.kind == DOVRIK_TOUCH_REMOVE) &&
        is_folder(place))
      add_contents(touch.kind, place, &verdict);
    return verdict;
  }
  dovrik_perm_target_t target = {.text = touch.what.c_str()};
  dovrik_perm_facts_t facts = {.exact = exact};
  if (touch.kind == DOVRIK_TOUCH_START) {
    const int rule = dovrik_rule_book_t{ctx_.perm, "bash", "bash", true}.decide_command(target);
    return conclude(touch, {.rule = restricts(rule) ? rule : allow});
  }
  // The repository's own server is no URL that a rule could mean.
  if (touch.kind == DOVRIK_TOUCH_CONNECT && touch.what.find("://") == touch.what.npos) return {};
  if (touch.kind == DOVRIK_TOUCH_RUN) {
    target.folder = dovrik_tools_arg_str(args_, "workdir");
    target.is_part = dovrik_bash_changes_surroundings(args_, target.text);
    facts.opinion = bash_opinion(touch.what);
    facts.exact |= !target.is_part &&
                   dovrik_rule_book_t{ctx_.perm, "bash", "bash"}.allows_exactly(target.text);
  }
  facts.rule = rule_for(touch.kind, target);
  return conclude(touch, facts);
}

bool dovrik_touch_judge_t::is_covered(const dovrik_touch_t& touch, const char* named) {
  const dovrik_touch_verdict_t found = verdict(touch);
  if (found.answer == 0) return true;
  if (!named || found.each_time) return false;
  // The call was let at a folder, and so at what is in it.
  const dovrik_touch_t declared = {
      dovrik_touch_changes_file(touch.kind) ? DOVRIK_TOUCH_WRITE : touch.kind, named};
  const bool within =
      touch.what == named ||
      (dovrik_touch_is_file(touch.kind) &&
       dovrik_tools_path_in_folder(dovrik_touch_place(touch), dovrik_touch_place(declared)));
  if (within && found.by_mode) return ctx_.perm.mode != DOVRIK_PERMISSION_MODE_PLAN;
  if (found.answer == DENY) return false;
  // Who was asked has answered the same question for this one.
  dovrik_touch_verdict_t asked = verdict(declared);
  if (found.by_mode)
    return asked.answer != 0 ||
           (touch.kind == DOVRIK_TOUCH_FETCH && def_ &&
            dovrik_rule_book_t{ctx_.perm, def_->name, nullptr}.allows_exactly(named));
  if (!within) return false;
  // A remembered answer is a rule for the tool and the folder alone. Where the tool has none for
  // what is in it, those for all tools tell what was asked.
  const auto own_rule = [&] {
    return dovrik_rule_book_t{ctx_.perm, def_->name, nullptr}.decide(
        {.text = touch.what.c_str(), .real = dovrik_touch_place(touch), .is_file = true});
  };
  if (def_ && touch.kind == DOVRIK_TOUCH_READ && asked.answer == 0 && found.answer == ASK &&
      own_rule() == no_rule)
    asked = dovrik_touch_judge_t(nullptr, nullptr, ctx_).verdict(declared);
  return !asked.by_mode && rank(asked.answer) >= rank(found.answer);
}
