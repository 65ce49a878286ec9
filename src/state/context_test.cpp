/*
 * Checks the conversation store through its public operations and prints one test result per
 * claim. The sequence and removal tests put short scripts of words into a context and compare what
 * comes back in the same notation, so a wrong order or a lost message shows as a different string.
 * The tests of token counts, fill and files feed made-up figures whose results can be worked out
 * by hand. Each test makes and frees its own context, so none depends on what another left behind.
 */
#include "state/context.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>

#include "api/api.h"
#include "base/arena.h"
#include "selftest/tap.h"

namespace {

// Adds messages written as words: "u" a user's, "a" an answer, "c12" an answer with the calls 1 and
// 2, "r1" the result of call 1.
void add_all(dovrik_context_t* context, const std::string& script) {
  // The search for the next word starts where the last one ended. Past the last word it gives
  // npos, which is not below the size and ends the loop.
  for (size_t at = 0; at < script.size(); at = script.find_first_not_of(' ', at)) {
    const std::string word = script.substr(at, script.find(' ', at) - at);
    at += word.size();
    if (word[0] == 'u') {
      dovrik_context_add_user(context, "question");
      continue;
    }
    // Each id is one character, and a word has room for four: "c12" makes calls "1" and "2". The
    // strings and calls live for this word only, which is enough because the context stores
    // copies.
    std::string ids[4];
    dovrik_api_tool_call_t calls[4] = {};
    for (size_t i = 1; i < word.size(); i++) {
      ids[i - 1] = word[i];
      calls[i - 1] = {.id = ids[i - 1].data(), .name = const_cast<char*>("tool")};
    }
    dovrik_api_message_t message = {.role = DOVRIK_API_ROLE_ASSISTANT, .content = "text"};
    if (word[0] == 'r') {
      message.role = DOVRIK_API_ROLE_TOOL;
      message.tool_call_id = ids[0].c_str();
    } else {
      message.tool_calls = calls;
      message.tool_call_count = word.size() - 1;
    }
    dovrik_context_add(context, &message);
  }
}

// Writes what a request would send in the notation of add_all, with "s" for the system prompt and
// "-" for a result that the export made up. "c12 r1" thus comes back as "c12 r1 -2" after the
// system prompt.
std::string exported(const dovrik_context_t* context) {
  const dovrik_arena_scope_t arena;
  size_t count;
  const dovrik_api_message_t* messages = dovrik_context_export_messages(context, arena, &count);
  std::string text;
  for (size_t i = 0; i < count; i++) {
    const dovrik_api_message_t& m = messages[i];
    text += i ? " " : "";
    // The tool role is tested first because the string at the end has letters for only the three
    // other roles, in the order of their values.
    text += m.role == DOVRIK_API_ROLE_TOOL && !strcmp(m.content, "[no result]") ? '-'
            : m.role == DOVRIK_API_ROLE_TOOL                                    ? 'r'
            : m.tool_call_count                                                 ? 'c'
                                                                                : "sua"[m.role];
    for (size_t k = 0; k < m.tool_call_count; k++) text += m.tool_calls[k].id;
    if (m.tool_call_id) text += m.tool_call_id;
  }
  return text;
}

// Shows how the export pairs calls with results. In the fourth script the first two r1 come before
// any call, the r1 right after c1 answers it, and the next r1 and r3 find no open call. In the
// last script two calls share the id 1, so both results stay.
void test_sequences() {
  static constexpr struct {
    const char *script, *sent, *label;
  } cases[] = {
      {"u c12 r1 r2 a", "s u c12 r1 r2 a", "a whole turn goes out as it is"},
      {"u c12 r2", "s u c12 r2 -1", "an open call gets a result at the end"},
      {"u c12 r1 u a", "s u c12 r1 -2 u a", "and before the next message"},
      {"r1 u r1 c1 r1 r1 r3 a", "s u c1 r1 a", "results without a call are left out"},
      {"u c11 r1 r1 a", "s u c11 r1 r1 a", "calls may share an id"},
  };
  for (const auto& c : cases) {
    dovrik_context_t* context = dovrik_context_new();
    dovrik_context_set_system(context, "system");
    add_all(context, c.script);
    const std::string sent = exported(context);
    dovrik_test_ok(sent == c.sent, c.label);
    if (sent != c.sent) printf("# got %s\n", sent.c_str());
    dovrik_context_free(context);
  }
}

void test_removal() {
  dovrik_context_t* context = dovrik_context_new();
  dovrik_context_set_system(context, "system");
  add_all(context, "u a u c1 r1 a");
  const size_t before = dovrik_context_byte_size(context);
  // The last message is an answer here, so nothing may go and all six messages stay.
  dovrik_context_drop_last_user(context);
  dovrik_test_ok(dovrik_context_message_count(context) == 6, "an answered question stays");
  dovrik_context_undo(context);
  dovrik_test_ok(exported(context) == "s u a", "undo takes the last question with its answers");
  // Puts back exactly what undo took, so the byte count must return to its former value; a size
  // not subtracted on removal would show here. After clearing, the 6 bytes left are those of
  // "system".
  add_all(context, "u c1 r1 a");
  dovrik_test_ok(dovrik_context_byte_size(context) == before, "sizes follow what is dropped");
  dovrik_context_clear(context);
  dovrik_test_ok(exported(context) == "s" && dovrik_context_byte_size(context) == 6,
                 "only the system prompt survives clearing");
  dovrik_context_free(context);
}

void test_usage() {
  dovrik_context_t* context = dovrik_context_new();
  dovrik_context_add_user(context, std::string(600, 'x').c_str());
  dovrik_test_ok(dovrik_context_token_estimate(context) == 150, "four bytes a token at first");
  // Forty rounds are more than the 32 calls kept for the speeds, so totals and speeds must differ
  // in what they cover. Each round reports 3100 bytes for 1000 tokens, about 3 bytes a token,
  // which turns the 600 bytes of the question into 200 tokens.
  for (int i = 1; i <= 40; i++) {
    const dovrik_context_usage_t usage = {.tokens_in = 1000,
                                          .tokens_out = 11,
                                          .reported = true,
                                          .request_bytes = 3100,
                                          .streamed = true,
                                          .first_token_ms = i,
                                          .total_ms = i + 100};
    // The mark is set before the last round is added, so the turn holds that round alone: 1000
    // tokens of the 40000.
    if (i == 40) dovrik_context_mark_turn_start(context);
    dovrik_context_add_usage(context, &usage);
  }
  dovrik_test_ok(
      dovrik_context_token_estimate(context) == 200 && dovrik_context_calibrated(context),
      "reported prompts measure the bytes of a token");
  dovrik_test_ok(dovrik_context_total_tokens_in(context) == 40000 &&
                     dovrik_context_turn_delta_in(context) == 1000 &&
                     dovrik_context_round_count(context) == 40,
                 "tokens add up, for the session and the turn");
  dovrik_context_call_stats_t stats;
  dovrik_context_compaction_stats(context, &stats);
  // Calls 9 to 40 remain. Half of 32 is the 16th, whose first token took 24 ms, and the 99th
  // percentile is the last, 40 ms. After the first token each call runs 100 ms: 10 gaps between 11
  // tokens give 10 ms each, and 11 tokens in that time give 110 a second.
  dovrik_test_ok(stats.calls == 32 && stats.first_token_ms[0] == 24 &&
                     stats.first_token_ms[3] == 40 && stats.inter_token_ms[0] == 10 &&
                     stats.tokens_per_second[0] == 110,
                 "speeds come from the last 32 calls");
  dovrik_context_free(context);
}

// The texts and schemas make 3500 + 14000 + 7000 = 24500 bytes, the size that the usage record
// names. At 7000 tokens that is 3.5 bytes a token: 1000 tokens of system prompt, 4000 of schemas
// and 1000 for the reply leave 4000 of the 10000, and the question takes 2000 of them.
void test_fill() {
  dovrik_context_t* context = dovrik_context_new();
  dovrik_context_set_window(context, 10000);
  dovrik_context_set_system(context, std::string(3500, 's').c_str());
  dovrik_context_set_overhead(context, 14000, 1000);
  dovrik_context_add_user(context, std::string(7000, 'x').c_str());
  dovrik_context_usage_t usage = {.tokens_in = 7000, .reported = true, .request_bytes = 24500};
  dovrik_context_add_usage(context, &usage);
  dovrik_context_fill_t fill = dovrik_context_fill(context);
  dovrik_test_ok(fill.room == 4000 && fill.used == 2000 && fill.percent == 50,
                 "the fill counts on the room, at 3.5 bytes a token");
  // Without request_bytes the ratio stays at 3.5. The estimate for the prompt is 7000 tokens, so
  // the 1000 counted beyond it go to the messages: 3000 of 4000 is 75 percent.
  usage = {.tokens_in = 8000, .reported = true};
  dovrik_context_add_usage(context, &usage);
  dovrik_test_ok(dovrik_context_fill(context).percent == 75,
                 "what the server counts beyond the estimate fills the room too");
  // 14000 tokens for 24500 bytes would mean 1.75 bytes a token. System prompt and schemas alone
  // would then take 10000 tokens, the whole window, although the request was answered. Such a
  // count must leave the fill at 75.
  for (const int64_t tokens : {14000, 1'000'000}) {
    usage = {.tokens_in = tokens, .reported = true, .request_bytes = 24500};
    dovrik_context_add_usage(context, &usage);
    dovrik_test_ok(dovrik_context_fill(context).percent == 75,
                   "a count by which the answered request had no room measures nothing");
  }
  dovrik_context_free(context);
}

void test_files() {
  dovrik_context_t* context = dovrik_context_new();
  // Two touches put this file ahead of the forty that get one each, so it must outlast them
  // although it is the oldest.
  dovrik_context_note_file(context, "noted", DOVRIK_NOTED_READ);
  dovrik_context_note_file(context, "noted", DOVRIK_NOTED_MODIFIED);
  for (int i = 0; i < 40; i++)
    dovrik_context_note_file(context, ("file" + std::to_string(i)).c_str(), DOVRIK_NOTED_LISTED);
  size_t count;
  const dovrik_context_file_t* files = dovrik_context_files(context, &count);
  dovrik_test_ok(count == 32 && !strcmp(files[0].path, "noted"), "the least touched make room");
  dovrik_context_free(context);
}

}  // namespace

int test_context() {
  // The plan counts each case of the loops: 5 sequences, 4 for removal, 4 for usage, 4 for the
  // fill (its last loop gives two) and 1 for files.
  dovrik_test_plan(18);
  test_sequences();
  test_removal();
  test_usage();
  test_fill();
  test_files();
  return dovrik_test_done();
}
