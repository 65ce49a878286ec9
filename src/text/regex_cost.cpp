// The C library copies repeated parts as often as they repeat, recurses into groups, and for all
// choices that can be made without consuming a byte it keeps sets whose size is the square of their
// number: 100 bytes of pattern can take all memory. And where a loop can pass references to empty
// groups without consuming a byte, as in "(a*)(\1\1)*", its matcher recurses without end.
#include "text/regex_cost.h"

#include <algorithm>
#include <bitset>
#include <climits>
#include <cstdint>
#include <utility>
#include <vector>

#include "text/match/regex_outline.h"

namespace {

constexpr size_t max_depth = 250;
constexpr uint64_t max_nodes = 2'000'000;
constexpr uint64_t max_choices = 10'000;

struct cost_t {
  uint64_t nodes = 0;
  uint64_t choices = 0;  // alternatives, optional parts, loops and groups
  bool loops = false;
  bool may_be_empty = true;
  uint64_t idle_references = 0;  // that can be passed without consuming a byte

  void append(const cost_t& next) {
    nodes += next.nodes;
    choices += next.choices;
    loops |= next.loops;
    may_be_empty &= next.may_be_empty;
    idle_references += next.idle_references;
  }
  // In a loop. A reference alone, bare or in a group, is safe there.
  bool circles() const { return may_be_empty && idle_references > (nodes <= 3 ? 1 : 0); }
  bool is_affordable() const { return nodes <= max_nodes && choices <= max_choices; }
};

constexpr cost_t one_byte = {.nodes = 1, .may_be_empty = false}, anchor = {.nodes = 1};

// A group that is being read. Its last item stays apart until it is known whether that repeats.
struct group_t {
  size_t number = 0;
  cost_t sum = {}, last = {};  // sum.may_be_empty is about the branch at hand
  bool has_empty_branch = false;

  void add(const cost_t& item) { sum.append(std::exchange(last, item)); }
  void end_branch() {
    add({});
    has_empty_branch |= std::exchange(sum.may_be_empty, true);
  }
};

class meter_t {
 public:
  meter_t(std::string_view pattern, bool extended) : rest_(pattern), extended_(extended) {}

  bool run() {
    while (!rest_.empty())
      if (!token() || !open_.back().sum.is_affordable()) return false;
    return true;
  }

 private:
  std::string_view take(size_t count) {
    const std::string_view taken = rest_.substr(0, count);
    rest_.remove_prefix(taken.size());
    return taken;
  }

  bool token() {
    const bool escaped = rest_[0] == '\\' && rest_.size() > 1;
    const std::string_view text =
        take(rest_[0] == '[' ? dovrik_regex_bracket_end(rest_, 0) : 1 + escaped);
    const char c = text[escaped];
    const auto is_among = [c](std::string_view set) { return set.find(c) != set.npos; };
    if (is_among("(){|+?") && escaped != extended_) return special(c);
    if (c == '*' && !escaped) return repeat(0, -1);
    if (escaped && is_among("123456789") && empty_groups_[c - '0'])
      open_.back().add({.nodes = 1, .idle_references = 1});
    else
      open_.back().add(is_among(escaped ? "bB<>`'" : "^$") ? anchor : one_byte);
    return true;
  }

  bool special(char c) {
    switch (c) {
      case '(':
        open_.push_back({++groups_});
        return open_.size() <= max_depth + 1;
      case ')':
        if (open_.size() > 1) close_group();
        return true;
      case '|':
        open_.back().end_branch();
        open_.back().add({.nodes = 1, .choices = 1});
        return true;
      case '?':
        return repeat(0, 1);
      case '+':
        return repeat(1, -1);
      default:
        return interval();
    }
  }

  void close_group() {
    group_t group = open_.back();
    open_.pop_back();
    group.end_branch();
    group.sum.append({.nodes = 2, .choices = 1});
    group.sum.may_be_empty = group.has_empty_branch;
    if (group.number < empty_groups_.size()) empty_groups_[group.number] = group.has_empty_branch;
    open_.back().add(group.sum);
  }

  int64_t number(int64_t absent) {
    const std::string_view digits = take(rest_.find_first_not_of("0123456789"));
    int64_t value = 0;
    for (const char c : digits) value = std::min<int64_t>(value * 10 + (c - '0'), INT_MAX);
    return digits.empty() ? absent : value;
  }

  // A brace that opens no interval is itself, or a mistake.
  bool interval() {
    const int64_t min = number(0);
    const int64_t max = take(rest_.starts_with(',')).empty() ? min : number(-1);
    const std::string_view closing = extended_ ? "}" : "\\}";
    if (!rest_.starts_with(closing)) return open_.back().add(one_byte), true;
    take(closing.size());
    return repeat(min, max);
  }

  // Repeats the last item at least `min` times, at most `max` times or without end (-1).
  bool repeat(int64_t min, int64_t max) {
    if (min > RE_DUP_MAX || max > RE_DUP_MAX) return true;  // the compiler refuses it
    cost_t& last = open_.back().last;
    const uint64_t copies = max < 0 ? min + 1 : std::max<int64_t>(max, 1);
    const uint64_t optional = max < 0 ? 1 : std::max<int64_t>(max - min, 0);
    if (max < 0) {
      if (last.circles()) return false;
      if (last.loops) last.choices *= 4;  // sets are built anew for every loop around a loop
      last.loops = true;
    }
    last.nodes = last.nodes * copies + optional;
    last.choices = last.choices * copies + optional;
    last.idle_references *= copies;
    last.may_be_empty |= min == 0;
    return last.is_affordable();
  }

  std::string_view rest_;
  const bool extended_;
  std::vector<group_t> open_ = {group_t{}};  // the whole pattern first
  size_t groups_ = 0;
  std::bitset<10> empty_groups_;  // by number: it may match the empty text
};

}  // namespace

bool dovrik_regex_is_affordable(std::string_view pattern, bool extended) {
  return meter_t(pattern, extended).run();
}
