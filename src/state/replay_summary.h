// state/replay_summary.h — what a session's log tells at a glance: how many events of each kind,
// the last rounds and fan-outs, and what doesn't pair up. Lines are taken as text, so a damaged one
// does no harm, and memory doesn't grow with them.
#pragma once

#include <cstddef>
#include <deque>
#include <string>
#include <string_view>

class dovrik_replay_summary_t {
 public:
  void add(std::string_view line);
  std::string text() const;  // lines that begin with "# replay"

 private:
  enum { OPEN, RESUME, CLOSE, TOOL_BEGIN, TOOL_END, REQUEST, RESPONSE, FANOUT, ROUND, KINDS };

  std::string fanout_lines() const;
  std::string round_line() const;

  size_t lines_ = 0, counts_[KINDS] = {};
  std::string resume_source_;
  std::deque<std::string> rounds_, fanouts_;  // the last three lines of each
};
