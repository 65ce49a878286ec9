// tools/permission/touch_verdict.h — the answer for one thing that a call touches, and how an
// answer follows from checks, rules and mode. Tools use tool_permission.h.
#pragma once

#include <string>
#include <vector>

#include "tools/permission/rule_book.h"
#include "tools/permission/tool_touches.h"

// What is known about a call, or about one thing that it touches.
struct dovrik_perm_facts_t {
  int opinion = 0;  // as of a check_permission
  int rule = DOVRIK_PERM_NO_RULE;
  bool exact = false;  // somebody allowed this very thing
  bool changes = false;
  bool destroys = false;
};

// The order of checks, rules, approvals and modes, which the test holds the code against. A letter
// for each mode: plan, deny, ask, allow, --auto-approve, bypass. "." runs, "?" is asked and may be
// remembered, "!" is asked each time, "x" is refused.
//
// By row: what the tool's check says, and whether the call changes anything. "outside": it destroys
// something outside the project; what else it writes there is "ask". By column: the rule.
inline constexpr const char* DOVRIK_PERM_ANSWERS =
    // none, allows this very thing, allows more, ask, must_ask, deny
    R"(
nothing  reads    .x....  ......  ......  ????..  !!!!..  xxxxxx
nothing  changes  xx?...  x.....  x.....  x???..  x!!!..  xxxxxx
scratch  reads    ......  ......  ......  ......  ......  xxxxxx
scratch  changes  x.....  x.....  x.....  x.....  x.....  xxxxxx
ask      reads    ?x?...  ......  ???...  ????..  !!!!..  xxxxxx
ask      changes  xx?...  x.....  x??...  x???..  x!!!..  xxxxxx
must_ask reads    !!!!.!  !!!!.!  !!!!.!  !!!!.!  !!!!.!  xxxxxx
must_ask changes  x!!!.!  x!!!.!  x!!!.!  x!!!.!  x!!!.!  xxxxxx
outside  reads    !!!!!!  !!!!!!  !!!!!!  !!!!!!  !!!!!!  xxxxxx
outside  changes  x!!!!!  x!!!!!  x!!!!!  x!!!!!  x!!!!!  xxxxxx
deny     reads    xxxxxx  xxxxxx  xxxxxx  xxxxxx  xxxxxx  xxxxxx
deny     changes  xxxxxx  xxxxxx  xxxxxx  xxxxxx  xxxxxx  xxxxxx
)";

// 0, DENY, ASK or MUST_ASK.
int dovrik_perm_answer(const dovrik_perm_facts_t& facts, const dovrik_perm_ctx_t& perm);
int dovrik_perm_stricter(int a, int b);

// The normalised path of a file that is touched; "" when it does not resolve.
std::string dovrik_touch_place(const dovrik_touch_t& touch);

struct dovrik_touch_verdict_t {
  int answer = 0;
  std::string what = {};         // the thing, or that in a folder which has decided
  const char* reason = nullptr;  // of some refusals
  bool by_mode = false;          // no check and no rule had anything to say
  bool each_time = false;        // no other approval stands in for this one
};

// Judges for one call. `def` and `args` may be NULL.
class dovrik_touch_judge_t {
 public:
  dovrik_touch_judge_t(const dovrik_tool_def_t* def, const dovrik_json_t* args,
                       const dovrik_tool_ctx_t& ctx);

  dovrik_touch_judge_t& quiet();                           // shows no notices
  void has_shown(const std::vector<std::string>& places);  // none for these
  void has_subject(bool is_so) { has_subject_ = is_so; }   // the call

  // `exact`: the user has allowed this tool this very thing.
  dovrik_touch_verdict_t verdict(const dovrik_touch_t& touch, bool exact = false);
  // See dovrik_tools_perm_may_touch.
  bool is_covered(const dovrik_touch_t& touch, const char* named);

 private:
  bool is_answered(const dovrik_perm_target_t& target) const;
  int rule_for(dovrik_touch_kind_t kind, const dovrik_perm_target_t& target) const;
  int bash_opinion(const std::string& command);
  dovrik_touch_verdict_t conclude(const dovrik_touch_t& touch, dovrik_perm_facts_t facts) const;
  dovrik_touch_verdict_t of_file(const dovrik_touch_t& touch, const std::string& place, bool exact,
                                 bool inside);
  void add_contents(dovrik_touch_kind_t kind, const std::string& folder,
                    dovrik_touch_verdict_t* so_far);

  const dovrik_tool_def_t* def_;
  const dovrik_json_t* args_;
  dovrik_tool_ctx_t ctx_;
  std::vector<std::string> shown_;
  bool has_subject_ = false;  // for handlers, too: their call has been let through
};
