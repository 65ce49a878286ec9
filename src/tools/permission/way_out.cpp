/*
 * Explains a refused or unapproved call by deciding the same call again under changed rules and
 * modes. dovrik_tools_way_out builds one case_t, which copies the context and the configured
 * rules, and takes a refusal or an approval text from it. Both rely on rules_that_allow, which
 * appends each set of candidates to the copied rules and names the first set with which decide
 * returns 0. Since trials work on copies, the caller's context and rules stay as they are.
 */
#include "tools/permission/way_out.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string_view>
#include <utility>
#include <vector>

#include "net/url.h"
#include "tools/permission/bash_policy.h"
#include "tools/permission/rule_book.h"
#include "tools/permission/tool_paths.h"
#include "tools/permission/tool_permission.h"
#include "tools/permission/tool_touches.h"
#include "tools/permission/touch_verdict.h"
#include "tools/tool_output.h"

namespace {

using rules_t = std::vector<dovrik_perm_rule_t>;

constexpr size_t max_line = 300;  // of a rule that is to be typed
constexpr size_t max_rules = 3;   // for one call

// A name or pattern too long for the record is cut. The trial and the printed line both use the
// cut rule, so one that no longer lets the call through is not offered.
void add(rules_t* rules, const char* tool, const std::string& pattern) {
  dovrik_perm_rule_t& rule = rules->emplace_back();
  snprintf(rule.tool, sizeof rule.tool, "%s", tool);
  snprintf(rule.pattern, sizeof rule.pattern, "%s", pattern.c_str());
  rule.is_group = dovrik_config_is_perm_group(tool, strlen(tool));
}

class case_t {
 public:
  case_t(const dovrik_tool_def_t* def, const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx)
      : def_(def), args_(args), ctx_(ctx ? *ctx : dovrik_tool_ctx_t{}) {
    ctx_.presenter = nullptr;  // its notices have been shown
    if (ctx_.perm.rules) rules_.assign(ctx_.perm.rules, ctx_.perm.rules + ctx_.perm.rule_count);
  }

  std::string refusal(bool* is_ban) const;
  std::string approval() const;

 private:
  // Uses the first `count` of `rules` in place of those in `perm`, which supplies the mode,
  // auto-approval and session rules. The separate count lets refusal try a prefix without copying.
  int decide(const dovrik_perm_ctx_t& perm, const rules_t& rules, size_t count) const {
    dovrik_tool_ctx_t ctx = ctx_;
    ctx.perm = perm;
    ctx.perm.rules = rules.data();
    ctx.perm.rule_count = count;
    return dovrik_tools_check_permission(def_, args_, &ctx);
  }
  std::vector<rules_t> candidates() const;
  std::string rules_that_allow() const;
  std::string credential_file() const;

  const dovrik_tool_def_t* def_;
  const dovrik_json_t* args_;
  dovrik_tool_ctx_t ctx_;
  rules_t rules_;
};

// Rules that the user may like to add, the handier ones first.
std::vector<rules_t> case_t::candidates() const {
  // A command as it stands: its folder may be missing in the next checkout.
  std::string subject = dovrik_tools_arg_str(args_, "command");
  if (subject.empty()) subject = dovrik_tools_perm_lasting_subject(def_, args_);
  const std::string_view group = def_->permission_group ?: "";
  std::vector<rules_t> found;
  const auto add_one = [&](const char* tool, const std::string& pattern) {
    add(&found.emplace_back(), tool, pattern);
  };
  if (group == "edit") add_one("edit", "*");
  dovrik_url_t url;
  const bool is_web = dovrik_url_parse(dovrik_tools_arg_str(args_, "url"), &url) == 0;
  const std::string own = is_web ? "web:" + dovrik_perm_pattern_of(url.host) : "*";
  if (is_web) add_one(def_->name, own);
  // Of a call that names nothing the rule for the whole tool is handier, but it lifts bans.
  const bool has_bans = std::any_of(rules_.begin(), rules_.end(), [](const auto& rule) {
    return rule.decision == DOVRIK_PERM_DECISION_DENY ||
           rule.decision == DOVRIK_PERM_DECISION_MUST_ASK;
  });
  // For the subject "*" without a deny or must-ask rule this candidate is left out, and the rule
  // built from `own` comes next.
  if (subject != "*" || has_bans) add_one(def_->name, dovrik_perm_pattern_of(subject.c_str()));
  if (strcmp(def_->name, "bash") == 0) return found;
  add_one(def_->name, own);
  // What the call does besides its own work needs leave, too.
  rules_t all = found.back();
  bool edits = false;
  for (const dovrik_touch_t& touch : dovrik_tools_touches(def_, args_)) {
    if (touch.kind == DOVRIK_TOUCH_RUN)
      add(&all, "bash", dovrik_perm_pattern_of(touch.what.c_str()));
    // One edit rule for "*" serves all files, so only the first change adds it. A call that runs
    // one command and changes two files ends with three rules, just within max_rules; a second
    // command makes four, and rules_that_allow skips the set.
    if (dovrik_touch_changes_file(touch.kind) && !std::exchange(edits, true))
      add(&all, "edit", "*");
  }
  found.push_back(std::move(all));
  return found;
}

std::string case_t::rules_that_allow() const {
  for (const rules_t& more : candidates()) {
    std::string lines;
    for (const dovrik_perm_rule_t& rule : more) {
      const std::string line = dovrik_tools_rule_line(rule);
      // One unusable line spoils the whole set, since its rules are tried and named together.
      if (line.empty() || line.size() > max_line || more.size() > max_rules) {
        lines.clear();
        break;
      }
      lines += (lines.empty() ? "" : " and ") + line;
    }
    if (lines.empty()) continue;
    rules_t rules = rules_;
    rules.insert(rules.end(), more.begin(), more.end());
    // Tried with the call's real mode and session rules, so a line that would not help under them
    // is not printed.
    if (decide(ctx_.perm, rules, rules.size()) == 0)
      return "The user can allow it with the configuration line" +
             std::string(more.size() > 1 ? "s " : " ") + lines;
  }
  return "";
}

// One that the call may not touch because of its name; "" for none.
std::string case_t::credential_file() const {
  // Changes are judged by the resolved entry, reads by the path as the call gives it.
  for (const dovrik_touch_t& touch : dovrik_tools_touches(def_, args_)) {
    if (!dovrik_touch_is_file(touch.kind)) continue;
    const bool is_one =
        dovrik_touch_changes(touch.kind)
            ? dovrik_tools_path_entry_scope(dovrik_touch_place(touch).c_str(), nullptr) == DENY
            : dovrik_tools_path_is_secret(touch.what.c_str());
    if (is_one) return touch.what;
  }
  return "";
}

std::string case_t::refusal(bool* is_ban) const {
  // Takes the mode, auto-approval and session grants out of the question, so that a DENY which
  // remains is put down to checks or configured rules.
  dovrik_perm_ctx_t plain = ctx_.perm;
  plain.mode = DOVRIK_PERMISSION_MODE_ASK;
  plain.auto_approve = false;
  plain.session_rules = nullptr;
  if (decide(plain, rules_, rules_.size()) != DENY) {
    if (ctx_.perm.mode == DOVRIK_PERMISSION_MODE_PLAN)
      return "Plan mode changes nothing: describe the change instead.";
    const std::string way = rules_that_allow();
    return way.empty() ? "The user's configuration refuses what it would ask about." : way + ".";
  }
  // Still refused without a single configured rule, so no line of the configuration is blamed.
  if (decide(plain, rules_, 0) == DENY) {
    const std::string file = credential_file();
    return "No rule and no approval allows this" +
           (file.empty() ? "."
                         : ": by its name, " + file + " holds credentials.  Leave it to the user.");
  }
  // The first rule with which it is refused. There is none when files have changed meanwhile.
  size_t low = 0, high = rules_.size();
  // Bisects over prefixes: the first `low` rules were seen not to refuse, the first `high` to
  // refuse. With four rules of which the third bans, middle 2 tries three rules and sets high to
  // 2, then middle 1 tries two and sets low to 2, so rules_[2] is named.
  while (low < high) {
    const size_t middle = (low + high) / 2;
    if (decide(plain, rules_, middle + 1) == DENY)
      high = middle;
    else
      low = middle + 1;
  }
  if (low == rules_.size()) return "No rule and no approval allows this.";
  *is_ban = true;
  // *is_ban is written on this path alone; otherwise it keeps the caller's value.
  const std::string line = dovrik_tools_rule_line(rules_[low]);
  return "The user forbids it" + (line.empty() ? "" : " by the rule " + line) +
         ".  Go on without it; don't reach for the same by another way.";
}

std::string case_t::approval() const {
  if (strcmp(def_->name, "bash") == 0 && dovrik_bash_changes_surroundings(args_))
    return "Rules cover only the command itself.  Leave out env, a workdir outside the project and "
           "git "
           "in a folder that poses as a repository.";
  const std::string way = rules_that_allow();
  if (!way.empty()) return way + ", or approve it at a terminal.";
  // The option is named only if it is off and would let this call run. By DOVRIK_PERM_ANSWERS,
  // destroying something outside the project is asked about even with it.
  dovrik_perm_ctx_t perm = ctx_.perm;
  perm.auto_approve = true;
  const bool helps = !ctx_.perm.auto_approve && decide(perm, rules_, rules_.size()) == 0;
  return std::string("No rule allows this.  The user can approve it at a terminal") +
         (helps ? ", or run dovrik with --auto-approve." : ".");
}

}  // namespace

std::string dovrik_tools_rule_line(const dovrik_perm_rule_t& rule) {
  const std::string line = dovrik_config_permission_line(rule.tool, rule.pattern, rule.decision);
  // For the pattern "*" the ".*" is cut out: "NAME.* = V" becomes "NAME = V". Other patterns that
  // end in ".*" stay whole.
  const size_t end = line.find(".* = ");
  return end == line.npos || strcmp(rule.pattern, "*") != 0
             ? line
             : line.substr(0, end) + line.substr(end + 2);
}

std::string dovrik_tools_way_out(const dovrik_tool_def_t* def, const dovrik_json_t* args,
                                 const dovrik_tool_ctx_t* ctx, int decision, bool* is_ban) {
  const case_t one(def, args, ctx);
  return decision == DENY ? one.refusal(is_ban) : one.approval();
}
