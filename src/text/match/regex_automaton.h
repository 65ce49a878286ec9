// text/match/regex_automaton.h — tells in one step per byte whether an outline matches in a line.
#pragma once

#include <cstdint>
#include <map>
#include <string_view>
#include <vector>

#include "text/match/regex_outline.h"

class dovrik_regex_automaton_t {
 public:
  static constexpr size_t none = std::string_view::npos;

  // `line_end` is the byte that ends lines, or -1 when every text is one line.
  dovrik_regex_automaton_t(const dovrik_regex_node_t& root, int line_end);

  // False when the outline repeats too much to be unrolled; nothing else may be called then.
  bool usable() const { return !too_large_; }

  // A place in the first line that matches, its end included, or `none`. What follows the last line
  // end is a line too, even when it is empty.
  size_t find(std::string_view text);

 private:
  struct step_t {
    enum kind_t { byte, line_start, line_end, fork, accept } kind;
    int32_t next = 0, other = 0;  // `other`: a fork's second way, a byte's set
  };
  using places_t = std::vector<int32_t>;

  int32_t add(step_t step);
  int32_t build(const dovrik_regex_node_t& node, int32_t next);
  void build_classes();
  bool close(places_t* places, bool at_start, bool at_end);
  bool accepts_at_end(int32_t state);
  int32_t state_of(places_t places);
  int32_t transition(int32_t state, uint8_t byte);
  void forget_states();

  const int line_end_;
  bool too_large_ = false;
  std::vector<step_t> steps_;
  std::vector<std::bitset<256>> sets_;
  int32_t entry_ = 0;
  size_t visits_ = 0;
  std::vector<uint64_t> seen_;
  uint64_t round_ = 0;

  uint8_t class_of_[256] = {};
  int32_t classes_ = 1;
  places_t first_, fresh_;  // where a match can begin: at a line's start, anywhere else
  bool always_ = false;
  bool wakes_[256] = {};  // the bytes that lead out of the idle state

  // A state is the index of its row in the table.
  std::vector<int32_t> table_;
  std::map<places_t, int32_t> states_;
  std::vector<const places_t*> places_of_;
  std::vector<int8_t> end_accepts_;
  size_t memory_ = 0;
  int32_t idle_ = 0;
};
