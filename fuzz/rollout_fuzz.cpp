// The readers of a session's log: no sum overflows, and every round is in both tables.
#include "base/arena.h"
#include "fuzz.h"
#include "shell/usage_report.h"
#include "state/replay_summary.h"

DOVRIK_FUZZ(input) {
  const dovrik_arena_scope_t scratch;
  dovrik_usage_t usage = {};
  usage.since = "2020-01-01";
  dovrik_replay_summary_t summary;
  for (size_t end; (end = input.find('\n')) != input.npos; input.remove_prefix(end + 1)) {
    dovrik_usage_add_line(&usage, input.substr(0, end), scratch);
    summary.add(input.substr(0, end));
  }
  long long rounds = 0;
  for (const auto* table : {&usage.models, &usage.days})
    for (const auto& row : *table) rounds += row.second.rounds;
  dovrik_fuzz_require(usage.total.in >= 0 && usage.total.out >= 0 &&
                      rounds == 2 * usage.total.rounds);
  dovrik_fuzz_require(summary.text().starts_with("# replay "));
}
