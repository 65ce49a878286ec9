// shell/usage_report.h — what the model was asked for and what that cost, from the sessions' logs.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

struct dovrik_arena_t;

// Prints the sums of the last `days` (a number from 1 to 3650; anything else and null mean 30) on
// standard output, in all, by model and by day. Returns 0.
int dovrik_slash_usage_report(const char* days);

// Dollars a million tokens, from DOVRIK_PRICE_<MODEL>_<KIND>; 0 when not given. `kind` is "IN",
// "OUT" or "CACHED".
double dovrik_usage_price(const char* model, const char* kind);

// What those tokens cost in dollars; the cached ones are among `in`. Nothing without any price.
std::optional<double> dovrik_usage_cost(const char* model, int64_t in, int64_t out, int64_t cached);

// The report's parts. Sums stop at the largest number; a full table ends in one row for the rest.
struct dovrik_usage_row_t {
  long long in, out, reasoning, cached, rounds;
};
struct dovrik_usage_t {
  std::string since;  // a date; older rounds don't count
  dovrik_usage_row_t total;
  std::map<std::string, dovrik_usage_row_t, std::less<>> models, days;
};

// Counts a line of a log when it tells of a round. Empties `scratch`.
void dovrik_usage_add_line(dovrik_usage_t* usage, std::string_view line, dovrik_arena_t* scratch);
