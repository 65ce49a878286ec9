/*
 * Adds up the tokens of logged model rounds and prints them in all, by model and by day, with
 * costs where prices are set. The report reads each .jsonl file of the rollout folder and hands
 * its lines to dovrik_usage_add_line, which adds a matching round to the total and to both tables.
 * Printing starts only after all files are read. Prices come from the environment at each lookup.
 */
#include "shell/usage_report.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <vector>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/json.h"
#include "base/time.h"
#include "base/utf8.h"
#include "platform/dir.h"
#include "platform/shim.h"
#include "state/rollout.h"
#include "term/output.h"
#include "term/text_layout.h"

namespace {

using row_t = dovrik_usage_row_t;
using table_t = decltype(dovrik_usage_t::models);

// Compares before adding, because signed overflow is undefined. A sum that would pass LLONG_MAX
// stays there.
long long sum(long long a, long long b) {  // neither is negative
  return b > LLONG_MAX - a ? LLONG_MAX : a + b;
}

void add(row_t* to, const row_t& row) {
  for (const auto field :
       {&row_t::in, &row_t::out, &row_t::reasoning, &row_t::cached, &row_t::rounds})
    to->*field = sum(to->*field, row.*field);
}

void add(table_t* table, std::string_view name, const char* rest, const row_t& row) {
  constexpr size_t most_rows = 256;
  auto found = table->find(name);
  // The first 255 names get rows of their own. Later new names share the row called `rest`, so a
  // table has at most 256 rows and no round is dropped.
  if (found == table->end())
    found = table->try_emplace(table->size() + 1 < most_rows ? std::string(name) : rest).first;
  add(&found->second, row);
}

long long count_of(const dovrik_json_t* event, const char* key) {
  const double value = dovrik_json_num(dovrik_json_object_get(event, key), 0);
  // The limit lies just below LLONG_MAX, since converting a double that is out of range is
  // undefined. Missing, negative and NaN values count as 0.
  return value >= 9e18 ? LLONG_MAX : value > 0 ? static_cast<long long>(value) : 0;
}

std::string first_day(const char* days) {
  char* end = nullptr;
  long count = days ? strtol(days, &end, 10) : 0;
  // With null `days` the count is 0, so the test ends before it reads through the null `end`. "7"
  // gives 7, while "7d", "0" and "" give 30.
  if (count < 1 || count > 3650 || *end) count = 30;
  tm utc;
  char date[32] = "";
  // Whole days back from now in UTC. As the first day itself counts, 1 takes in yesterday and
  // today.
  dovrik_time_strftime(date, sizeof date, "%Y-%m-%d",
                       dovrik_time_gmtime(dovrik_time_now() - count * 86400, &utc));
  return date;
}

void print_total(const dovrik_usage_t& usage) {
  const row_t& total = usage.total;
  dovrik_out_printf(
      stdout, "Usage since %s (UTC):\n  rounds:    %lld\n  tokens in: %lld\n  tokens out:%lld\n",
      usage.since.c_str(), total.rounds, total.in, total.out);
  if (total.reasoning > 0) dovrik_out_printf(stdout, "  reasoning: %lld\n", total.reasoning);
  // The product with 100 may not fit 64 bits, as the sums can reach LLONG_MAX. 250 cached of 1000
  // give 25%; fractions are dropped.
  if (total.cached > 0 && total.in > 0)
    dovrik_out_printf(stdout, "  cached:    %lld (%lld%%)\n", total.cached,
                      static_cast<long long>(std::min<__int128>(
                          LLONG_MAX, static_cast<__int128>(total.cached) * 100 / total.in)));
}

void print_cost(const char* model, const row_t& row) {
  if (const auto dollars = dovrik_usage_cost(model, row.in, row.out, row.cached))
    dovrik_out_printf(stdout, " %8.4f", *dollars);
  else
    dovrik_out_printf(stdout, " %8s", "-");
}

// Returns whether any has a price.
bool print_models(const table_t& table) {
  // The map is sorted by name, so the rows are copied to be sorted by tokens, most first. The
  // stable sort leaves models with equal sums in the order of their names.
  std::vector<std::pair<std::string, row_t>> models(table.begin(), table.end());
  std::stable_sort(models.begin(), models.end(), [](const auto& a, const auto& b) {
    return sum(a.second.in, a.second.out) > sum(b.second.in, b.second.out);
  });
  // One priced model is enough for the USD column; models without a price then show a dash.
  const bool priced = std::any_of(models.begin(), models.end(), [](const auto& model) {
    return dovrik_usage_price(model.first.c_str(), "IN") > 0 ||
           dovrik_usage_price(model.first.c_str(), "OUT") > 0;
  });
  dovrik_out_printf(stdout, "\nBy model:\n  %-28s %8s %8s %8s %8s %6s%s\n", "model", "in", "out",
                    "reasoning", "cached", "rounds", priced ? "      USD" : "");
  for (const auto& [name, row] : models) {
    // 28 bytes for the column and one for the terminator. Only the shown name is cut; the price is
    // looked up by the full one.
    char shown[29];
    dovrik_utf8_copy(shown, sizeof shown, dovrik_text_line(stdout, name, false));
    dovrik_out_printf(stdout, "  %-28s %8lld %8lld %8lld %8lld %6lld", shown, row.in, row.out,
                      row.reasoning, row.cached, row.rounds);
    if (priced) print_cost(name.c_str(), row);
    dovrik_out_putc(stdout, '\n');
  }
  return priced;
}

void print_days(const table_t& days) {
  dovrik_out_printf(stdout, "\nBy day:\n  %-12s %8s %8s %6s\n", "date", "in", "out", "rounds");
  // Dates written year first sort by time as plain text. "(older)" and "(undated)" come before
  // them, since a parenthesis sorts before digits.
  for (const auto& [date, row] : days)
    dovrik_out_printf(stdout, "  %-12s %8lld %8lld %6lld\n",
                      dovrik_text_line(stdout, date, false).c_str(), row.in, row.out, row.rounds);
}

}  // namespace

void dovrik_usage_add_line(dovrik_usage_t* usage, std::string_view line, dovrik_arena_t* scratch) {
  constexpr std::string_view kind = "api_round";
  constexpr size_t date_length = 10, longest_name = 79;
  // The words may also stand elsewhere in a line, so "ev" is still compared after parsing.
  if (!memmem(line.data(), line.size(), kind.data(), kind.size()))
    return;  // most: spare the parser
  // Drops what the line before left, so memory doesn't grow with the length of the logs. Nothing
  // taken from `event` may be kept past this call; the tables make their own strings.
  dovrik_arena_reset(scratch);
  dovrik_json_t* event;
  if (dovrik_json_parse(line, scratch, &event) != 0) return;
  const auto text = [event](const char* key) -> std::string_view {
    return dovrik_json_str(dovrik_json_object_get(event, key), "");
  };
  // The first ten characters of the time are the day. A shorter time counts as undated, and such a
  // round is added whatever `since` says.
  const std::string_view date = text("ts").substr(0, date_length);
  const bool dated = date.size() == date_length;
  if (text("ev") != kind || (dated && date < usage->since)) return;
  const row_t round = {count_of(event, "in"), count_of(event, "out"), count_of(event, "reasoning"),
                       count_of(event, "cached"), 1};
  // Models whose names agree in the first 79 bytes share a row.
  const std::string_view model = text("model").substr(0, longest_name);
  add(&usage->total, round);
  add(&usage->models, model.empty() ? "(unknown)" : model, "(other)", round);
  add(&usage->days, dated ? date : "(undated)", "(older)", round);
}

int dovrik_slash_usage_report(const char* days) {
  const std::string folder = dovrik_rollout_dir();
  dovrik_platform_dir_t dir(folder);
  if (!dir) {
    dovrik_out_printf(
        stdout, "No rollout directory at %s.\n(/usage data accumulates from the next session.)\n",
        folder.c_str());
    return 0;
  }
  dovrik_usage_t usage = {};
  usage.since = first_day(days);
  const dovrik_arena_scope_t scratch;
  // No file is passed over for its age, because the days are checked line by line.
  while (const auto* entry = dir.next())
    if (std::string_view(entry->name).ends_with(".jsonl"))
      dovrik_rollout_read((folder + "/" + entry->name).c_str(), [&](std::string_view line) {
        dovrik_usage_add_line(&usage, line, scratch);
      });
  if (dovrik_is_interrupted()) return 0;  // half a sum would mislead
  // Asks for rounds and not tokens, so rounds that report no tokens still give a report.
  if (usage.total.rounds == 0) {
    dovrik_out_printf(stdout, "No api_round events since %s.\n", usage.since.c_str());
    return 0;
  }
  print_total(usage);
  const bool priced = print_models(usage.models);
  print_days(usage.days);
  if (!priced)
    dovrik_out_puts(stdout,
                    "\nPricing is set via environment variables (per-1M tokens):\n"
                    "  DOVRIK_PRICE_<MODEL>_IN / _OUT / _CACHED\n"
                    "  Example: export DOVRIK_PRICE_BIG_PICKLE_IN=2.50  "
                    "DOVRIK_PRICE_BIG_PICKLE_OUT=10\n");
  return 0;
}

double dovrik_usage_price(const char* model, const char* kind) {
  std::string key = std::string(model ? model : "").substr(0, 95);
  // "big-pickle" becomes BIG_PICKLE. The high bit is tested first, because isalnum is undefined
  // for negative characters. A price that can't be read as a number is 0, the same as none.
  for (char& c : key) c = c & 0x80 || !isalnum(c) ? '_' : static_cast<char>(toupper(c));
  const char* price = key.empty() ? nullptr : getenv(("DOVRIK_PRICE_" + key + "_" + kind).c_str());
  return price ? strtod(price, nullptr) : 0;
}

std::optional<double> dovrik_usage_cost(const char* model, int64_t in, int64_t out,
                                        int64_t cached) {
  const double in_price = dovrik_usage_price(model, "IN"),
               out_price = dovrik_usage_price(model, "OUT"),
               cached_price = dovrik_usage_price(model, "CACHED");
  if (in_price <= 0 && out_price <= 0 && cached_price <= 0) return {};
  // Cached tokens are taken out of `in` and charged at their own price. With 1,000,000 in, 400,000
  // of them cached, 100,000 out and prices of 2.50, 0.25 and 10, that is 1.50 + 0.10 + 1.00 = 2.60
  // dollars. More cached than `in` doesn't make the first part negative.
  return (double(std::max<int64_t>(in - cached, 0)) * in_price + double(cached) * cached_price +
          double(out) * out_price) /
         1e6;
}
