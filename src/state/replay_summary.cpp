/*
 * Boils an event log down to a few lines of counts, recent entries and warnings. add() wants the
 * lines in the order of the log: only the first can name the resume source, and newer rounds and
 * fan-outs push out older ones. text() changes nothing and may be called at any point; it searches
 * the kept lines again for their values, and a value that can't be found becomes a default instead
 * of an error.
 */
#include "state/replay_summary.h"

#include <charconv>
#include <utility>

namespace {

constexpr size_t npos = std::string_view::npos;

// The order must match the enum in the class, which indexes both this table and counts_. A new
// kind needs the same place in both.
constexpr struct {
  std::string_view event, label;
} kinds[] = {{"session_open", "open"},         {"session_resume", "resume"},
             {"session_close", "close"},       {"tool_begin", "tool_begin"},
             {"tool_end", "tool_end"},         {"api_request", "api_request"},
             {"api_response", "api_response"}, {"subagent_fanout_ready", "subagent_fanout_ready"},
             {"api_round", "api_round"}};

// What follows the first member of that name.
std::string_view value_of(std::string_view line, std::string_view key) {
  // The quotes make "in" match only the whole name. The value has to follow the colon directly:
  // after a blank, the readers below take it as missing.
  const std::string start = '"' + std::string(key) + "\":";
  const size_t at = line.find(start);
  return at == npos ? "" : line.substr(at + start.size());
}

std::string text_of(std::string_view line, std::string_view key, const char* missing) {
  const std::string_view value = value_of(line, key);
  if (!value.starts_with('"') || value.starts_with("\"\"")) return missing;
  // Without a closing quote, as in a line cut short, the rest of the line is taken, 63 bytes at
  // most. Escapes are not decoded, so an escaped quote ends the text.
  return std::string(value.substr(1, value.find('"', 1) - 1).substr(0, 63));
}

std::string number_of(std::string_view line, std::string_view key, long number = 0) {
  const std::string_view value = value_of(line, key);
  // from_chars() leaves `number` alone when there are no digits or the value doesn't fit, so the
  // default stands. "12.5" gives 12.
  std::from_chars(value.begin(), value.end(), number);
  return std::to_string(number);
}

const char* safety_of(std::string_view line, const char* missing) {
  const std::string_view value = value_of(line, "parallel_safe");
  return value.starts_with("true") ? "true" : value.starts_with("false") ? "false" : missing;
}

std::string jobs_of(std::string_view line) {
  size_t count = 0;
  // Counts the objects that begin with "kind", wherever they are in the line.
  for (size_t at = 0; (at = line.find("{\"kind\"", at)) != npos; at++) count++;
  return std::to_string(count);
}

void keep(std::deque<std::string>* recent, std::string_view line) {
  if (recent->size() == 3) recent->pop_front();
  recent->emplace_back(line);
}

}  // namespace

void dovrik_replay_summary_t::add(std::string_view line) {
  // Only the very first line is asked, so a "resume" member further on changes nothing.
  if (lines_++ == 0) resume_source_ = text_of(line, "resume", "").substr(0, 16);
  const std::string event = text_of(line, "ev", "");
  for (int kind = 0; kind < KINDS; kind++) counts_[kind] += event == kinds[kind].event;
  if (event == kinds[ROUND].event) keep(&rounds_, line);
  if (event == kinds[FANOUT].event) keep(&fanouts_, line);
}

std::string dovrik_replay_summary_t::fanout_lines() const {
  if (fanouts_.empty()) return "";
  const std::string& last = fanouts_.back();
  // The newest fan-out comes first, with "?" and -1 for missing values; the list behind it runs
  // from the oldest, [1], and uses "false" and 0 instead.
  std::string text = std::string("# replay fanout: parallel_safe=") + safety_of(last, "?") +
                     " tools=" + number_of(last, "fanout_tools", -1) +
                     " candidate_jobs=" + jobs_of(last) + "\n# replay fanout recent:";
  int n = 0;
  for (const std::string& line : fanouts_)
    text += " [" + std::to_string(++n) + "]=id=" + text_of(line, "call_id", "?") +
            " safe=" + safety_of(line, "false") + " tools=" + number_of(line, "fanout_tools") +
            " jobs=" + jobs_of(line);
  return text + '\n';
}

std::string dovrik_replay_summary_t::round_line() const {
  if (rounds_.empty()) return "";
  std::string text = "# replay api_round: model=" + text_of(rounds_.back(), "model", "");
  int n = 0;
  for (const std::string& line : rounds_) {
    text += " [" + std::to_string(++n) + "]=" + text_of(line, "model", "?");
    for (const char* key : {"in", "out", "reasoning", "cached"})
      text.append(" ").append(key).append("=").append(number_of(line, key));
  }
  return text + '\n';
}

std::string dovrik_replay_summary_t::text() const {
  std::string text;
  if (!resume_source_.empty()) text = "# replay resume source: " + resume_source_ + '\n';
  text += "# replay summary:";
  for (int kind = 0; kind < KINDS; kind++)
    text.append(" ").append(kinds[kind].label).append("=").append(std::to_string(counts_[kind]));
  // Both parts are empty strings when no such event was kept, so they leave no blank lines.
  text += '\n' + fanout_lines() + round_line();
  if (counts_[ROUND] && !counts_[REQUEST] && !counts_[RESPONSE])
    text += "# replay note: api_round present without api_request/api_response events\n";
  if (counts_[FANOUT] && !counts_[TOOL_BEGIN] && !counts_[TOOL_END])
    text += "# replay note: subagent_fanout_ready present without tool events\n";
  // Compares totals, not single events: two tool_begin and one tool_end give "(2 vs 1)", while a
  // missing begin and a missing end cancel out.
  for (const auto& [a, b] : {std::pair{OPEN, CLOSE}, {TOOL_BEGIN, TOOL_END}, {REQUEST, RESPONSE}})
    if (counts_[a] != counts_[b])
      text += "# replay warning: " + std::string(kinds[a].event) + "/" +
              std::string(kinds[b].event) + " count mismatch (" + std::to_string(counts_[a]) +
              " vs " + std::to_string(counts_[b]) + ")\n";
  return text;
}
