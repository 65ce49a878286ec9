// The outline is unrolled into steps, and a state is the set of steps that matches under way have
// reached. States are made only when a text leads to them, and all are dropped when they take too
// much memory. Bytes that no set tells apart share a column of the table. Most of a text passes in
// the idle state, where no match is under way: there a simpler loop looks for a byte to begin with.
#include "text/match/regex_automaton.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <unordered_set>
#include <utility>

namespace {

using node_t = dovrik_regex_node_t;

constexpr size_t max_visits = 2'000'000;
constexpr size_t max_memory = 2 << 20;

// In the table, in place of a state.
constexpr int32_t unknown = -1, matched = -2, to_idle = -3;
constexpr int32_t line_begins = 0;  // the first state

}  // namespace

dovrik_regex_automaton_t::dovrik_regex_automaton_t(const node_t& root, int line_end)
    : line_end_(line_end) {
  entry_ = build(root, add({step_t::accept}));
  if (too_large_) return;
  build_classes();
  seen_.resize(steps_.size());
  first_ = fresh_ = {entry_};
  always_ = close(&first_, true, false);
  close(&fresh_, false, false);
  std::bitset<256> begins;
  for (const int32_t place : fresh_)
    if (steps_[place].kind == step_t::byte) begins |= sets_[steps_[place].other];
  for (int byte = 0; byte < 256; byte++) wakes_[byte] = begins[byte] || byte == line_end;
  forget_states();
}

int32_t dovrik_regex_automaton_t::add(step_t step) {
  steps_.push_back(step);
  return static_cast<int32_t>(steps_.size() - 1);
}

// Adds the steps of a node, which lead on to `next`, and returns the first.
int32_t dovrik_regex_automaton_t::build(const node_t& node, int32_t next) {
  too_large_ |= ++visits_ > max_visits;
  if (too_large_) return next;
  int32_t first = next;
  switch (node.kind) {
    case node_t::byte:
      if (sets_.empty() || sets_.back() != node.bytes) sets_.push_back(node.bytes);
      return add({step_t::byte, next, static_cast<int32_t>(sets_.size() - 1)});
    case node_t::line_start:
      return add({step_t::line_start, next});
    case node_t::line_end:
      return add({step_t::line_end, next});
    case node_t::sequence:
      for (size_t i = node.parts.size(); i-- > 0;) first = build(node.parts[i], first);
      return first;
    case node_t::choice:
      first = build(node.parts[0], next);
      for (size_t i = 1; i < node.parts.size(); i++)
        first = add({step_t::fork, build(node.parts[i], next), first});
      return first;
    default:
      if (node.max < 0) {
        first = add({step_t::fork, next});
        const int32_t body = build(node.parts[0], first);
        steps_[first].other = body;
      }
      for (int i = node.min; i < node.max && !too_large_; i++)
        first = add({step_t::fork, build(node.parts[0], first), next});
      for (int i = 0; i < node.min && !too_large_; i++) first = build(node.parts[0], first);
      return first;
  }
}

void dovrik_regex_automaton_t::build_classes() {
  std::unordered_set<std::bitset<256>> distinct(sets_.begin(), sets_.end());
  if (line_end_ >= 0) distinct.insert(std::bitset<256>().set(line_end_));
  for (const std::bitset<256>& set : distinct) {
    int16_t split[256][2] = {};
    classes_ = 0;
    for (int byte = 0; byte < 256; byte++) {
      int16_t& number = split[class_of_[byte]][set[byte]];
      if (!number) number = ++classes_;
      class_of_[byte] = number - 1;
    }
  }
}

// Follows every way that takes no byte, and leaves the steps that wait for a byte or the line's
// end. True when a match is complete.
bool dovrik_regex_automaton_t::close(places_t* places, bool at_start, bool at_end) {
  places_t open;
  open.swap(*places);
  round_++;
  while (!open.empty()) {
    const int32_t place = open.back();
    open.pop_back();
    if (std::exchange(seen_[place], round_) == round_) continue;
    const step_t& step = steps_[place];
    if (step.kind == step_t::accept) return true;
    if (step.kind == step_t::fork) open.push_back(step.other);
    if (step.kind == step_t::byte || (step.kind == step_t::line_end && !at_end))
      places->push_back(place);
    else if (step.kind != step_t::line_start || at_start)
      open.push_back(step.next);
  }
  std::sort(places->begin(), places->end());
  return false;
}

bool dovrik_regex_automaton_t::accepts_at_end(int32_t state) {
  int8_t& known = end_accepts_[state / classes_];
  if (known < 0) {
    places_t places = *places_of_[state / classes_];
    places.push_back(entry_);
    known = close(&places, state == line_begins, true);
  }
  return known;
}

int32_t dovrik_regex_automaton_t::state_of(places_t places) {
  const auto [entry, is_new] = states_.emplace(std::move(places), table_.size());
  if (is_new) {
    table_.resize(table_.size() + classes_, unknown);
    places_of_.push_back(&entry->first);
    end_accepts_.push_back(-1);
    assert(table_.size() == places_of_.size() * classes_ &&
           places_of_.size() == end_accepts_.size());
    memory_ += (entry->first.size() + classes_) * sizeof(int32_t) + 100;
  }
  return entry->second;
}

void dovrik_regex_automaton_t::forget_states() {
  states_.clear();
  memory_ = 0;
  table_.assign(classes_, unknown);
  places_of_ = {&first_};
  end_accepts_ = {-1};
  idle_ = state_of({});
}

int32_t dovrik_regex_automaton_t::transition(int32_t state, uint8_t byte) {
  const size_t cell = state + class_of_[byte];
  if (byte == line_end_) return table_[cell] = accepts_at_end(state) ? matched : line_begins;
  places_t places;
  for (const places_t* from : {places_of_[state / classes_], &std::as_const(fresh_)})
    for (const int32_t place : *from)
      if (steps_[place].kind == step_t::byte && sets_[steps_[place].other][byte])
        places.push_back(steps_[place].next);
  if (close(&places, false, false)) return table_[cell] = matched;
  if (places.empty()) return table_[cell] = to_idle;
  const bool is_full = memory_ > max_memory;
  if (is_full) forget_states();
  const int32_t next = state_of(std::move(places));
  return is_full ? next : table_[cell] = next;
}

size_t dovrik_regex_automaton_t::find(std::string_view text) {
  if (always_) return 0;
  const auto* const bytes = reinterpret_cast<const uint8_t*>(text.data());
  const size_t size = text.size();
  int32_t state = line_begins;
  for (size_t at = 0; at < size;) {
    const int32_t* const table = table_.data();
    int32_t next;
    while ((next = table[state + class_of_[bytes[at]]]) >= 0) {
      state = next;
      if (++at == size) return accepts_at_end(state) ? size : none;
    }
    if (next == unknown) next = transition(state, bytes[at]);
    if (next == matched) return at;
    at++;
    state = next == to_idle ? idle_ : next;
    if (next != to_idle) continue;
    if (!fresh_.empty())
      while (at < size && !wakes_[bytes[at]]) at++;
    else
      at = line_end_ < 0 ? size : text.find(static_cast<char>(line_end_), at);
  }
  return accepts_at_end(state) ? size : none;
}
