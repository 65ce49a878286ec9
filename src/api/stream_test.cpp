/*
 * Feeds event texts to the stream parser and JSON reply chunks to dovrik_stream_accumulate, then
 * compares what comes out with expected strings. The parser tests pass note as the callback, which
 * flattens the events into one std::string reached through the user pointer, so a whole run is
 * compared at once. The accumulation tests go round the parser and hand over events built by hand.
 * Arenas are scoped to a single run or case, so nothing carries over to the next. test_stream
 * announces the number of checks before it runs the groups.
 */
#include "api/stream.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "api/api_dialect.h"
#include "base/arena.h"
#include "base/io_interrupt.h"
#include "selftest/tap.h"

namespace {

// Each event as "name|data;".
int note(const dovrik_stream_event_t* event, void* user) {
  std::string& out = *static_cast<std::string*>(user);
  // A length that disagrees with the terminating NUL spoils the collected text, so the comparison
  // in events fails without a check of its own.
  if (event->length != strlen(event->data)) out += "(wrong length)";
  if (event->name) out += event->name;
  out += '|';
  out += event->data;
  out += ';';
  // A negative result stops the parser, which reports DOVRIK_ERR_STREAM_ABORTED and does not pass
  // the -77 on.
  return strcmp(event->data, "stop") == 0 ? -77 : 0;
}

// `rc` is the result of the last feed and `dropped` that of dovrik_stream_oversize_dropped. Cases
// that leave both out expect the whole text to be taken with nothing lost.
struct events_case_t {
  const char* what;
  std::string text;
  std::string events;
  int rc = 0;
  int dropped = 0;
};

// The sizes fit the limits of 128 and 256 that events sets, and a buffer keeps one byte unused.
// "data: " and 121 letters are 127 bytes and just fit; 122 letters make 128 and are dropped. Each
// line of 120 letters adds 121 bytes to the event with its line break, so two take 242 and the
// third goes beyond 256. Change the limits and these cases together.
const events_case_t raw_events[] = {
    {"line ends with and without CR", "data: hello\r\n\r\ndata:world\n\n", "|hello;|world;"},
    {"a byte order mark",
     "\xef\xbb\xbf"
     "data: {\"a\":\"\n\"}\n\ndata: 2\n\n",
     "|{\"a\":\"\\n\"};|2;"},
    {"several data lines, one blank dropped", "data: a\ndata:  b\n\n", "|a\n b;"},
    {"a name survives an empty line without data", "event: late\n\ndata: 1\n\ndata: 2\n\n",
     "late|1;|2;"},
    {"comments, other fields and text are no data",
     ": say \"hi\nid: 7\nretry: 1\nit's a \"test\ndata: x\n\n", "|x;"},
    {"a bare JSON line", "{\"a\":1}\n\n[2]\n\n", "|{\"a\":1};|[2];"},
    {"a raw line break inside a string", "data: {\"a\":\"1\n\n2\\\"\n\",\"b\":\"\\n\"}\n\n",
     "|{\"a\":\"1\\n\\n2\\\"\\n\",\"b\":\"\\n\"};"},
    {"a quoted backslash ends its string", "data: {\"a\":\"\\\\\"}\n\n", "|{\"a\":\"\\\\\"};"},
    {"a callback that stops", "data: stop\n\ndata: more\n\n", "|stop;", DOVRIK_ERR_STREAM_ABORTED},
    {"a long line fits", "data: " + std::string(121, 'x') + "\n\n",
     "|" + std::string(121, 'x') + ";"},
    {"a longer one is dropped, not the next",
     "data: " + std::string(122, 'x') + "\n\ndata: next\n\n", "|next;", 0, 1},
    {"an event beyond the limit ends the feed",
     "data: " + std::string(120, 'x') + "\ndata: " + std::string(120, 'x') +
         "\ndata: " + std::string(120, 'x') + "\n\ndata: next\n\n",
     "", DOVRIK_ERR_STREAM_ABORTED, 1},
};

void events() {
  for (const events_case_t& c : raw_events) {
    bool pass = true;
    // Single bytes put a feed boundary inside each field name, escape and line end, so the parser
    // has to keep that state between calls. Steps of 7 mix runs of plain text with cuts, and the
    // last size gives the whole text at once.
    for (const size_t step : {size_t{1}, size_t{7}, c.text.size()}) {  // cut anywhere
      const dovrik_arena_scope_t arena;
      std::string seen;
      dovrik_stream_t* stream = dovrik_stream_new(arena, note, &seen, 128, 256);
      int rc = 0;
      // Stops at the first result that is not 0, because the bytes after such an end are lost;
      // feeding on would hide the code that the case expects.
      for (size_t at = 0; at < c.text.size() && rc == 0; at += step)
        rc = dovrik_stream_feed(stream, c.text.data() + at, std::min(step, c.text.size() - at));
      pass &= seen == c.events && rc == c.rc && dovrik_stream_oversize_dropped(stream) == c.dropped;
    }
    dovrik_test_ok(pass, c.what);
  }
}

void reset() {
  const dovrik_arena_scope_t arena;
  std::string seen;
  dovrik_stream_t* stream = dovrik_stream_new(arena, note, &seen, 0, 0);
  // Leaves two kinds of unfinished state: a complete data line whose event has not ended, and a
  // line cut inside a JSON string. If the open string outlived the reset, the line breaks of the
  // next feed would be taken as text and no event would come.
  const std::string text = "data: old\ndata: {\"half";
  dovrik_stream_feed(stream, text.data(), text.size());
  dovrik_stream_reset(stream);
  dovrik_stream_feed(stream, "data: new\n\n", 11);
  dovrik_test_ok(seen == "|new;", "a reset forgets what was unfinished");

  // The flag is set before the feed starts, and the feed looks at it before it takes the first
  // bytes. So `seen` must stay as the first check left it.
  int flag = 1;
  const dovrik_interrupt_scope_t interruptible(&flag);
  dovrik_test_ok(dovrik_stream_feed(stream, "data: x\n\n", 9) == -4 && seen == "|new;",
                 "an interrupt ends the feed");
}

// Makes a missing id, name or arguments visible as "-", which an empty string would not be.
std::string text_of(const char* s) {
  return s ? s : "-";
}

// Replies of the chat-completions API, one event a line.
void accumulation() {
  static constexpr struct {
    const char* what;
    const char* events;
    const char* calls;  // "id name arguments;" for each
  } cases[] = {
      {"arguments in pieces",
       R"({"choices":[{"delta":{"tool_calls":[{"index":0,"id":"a","function":{"name":"f","arguments":""}}]}}]}
{"choices":[{"delta":{"tool_calls":[{"index":0,"function":{"arguments":"{\"x\""}}]}}]}
{"choices":[{"delta":{"tool_calls":[{"index":0,"function":{"arguments":":1}"}}]}}]})",
       "a f {\"x\":1};"},
      {"an id and name repeated with each piece",
       R"({"choices":[{"delta":{"tool_calls":[{"index":0,"id":"a","function":{"name":"f","arguments":"{"}}]}}]}
{"choices":[{"delta":{"tool_calls":[{"index":0,"id":"a","function":{"name":"f","arguments":"}"}}]}}]})",
       "a f {};"},
      {"whole calls under one index, the second in pieces",
       R"({"choices":[{"delta":{"tool_calls":[{"index":0,"id":"a","function":{"name":"f","arguments":"{}"}}]}}]}
{"choices":[{"delta":{"tool_calls":[{"index":0,"id":"b","function":{"name":"g","arguments":"["}}]}}]}
{"choices":[{"delta":{"tool_calls":[{"index":0,"function":{"arguments":"]"}}]}}]})",
       "a f {};b g [];"},
      {"gaps close, absurd and negative indexes are ignored",
       R"({"choices":[{"delta":{"tool_calls":[{"index":3,"id":"d","function":{"name":"f"}}]}}]}
{"choices":[{"delta":{"tool_calls":[{"index":1,"id":"b","function":{"name":"g","arguments":"{"}}]}}]}
{"choices":[{"delta":{"tool_calls":[{"index":2000000000,"id":"x","function":{"name":"x"}}]}}]}
{"choices":[{"delta":{"tool_calls":[{"index":-1,"id":"x","function":{"name":"x"}}]}}]})",
       "b g {!;d f {};"},
      {"a whole message instead of pieces",
       R"({"choices":[{"message":{"tool_calls":[{"function":{"name":"f"}},{"function":{"name":"g"}}]}}]})",
       "- f {};- g {};"},
  };
  // A new zeroed response for each case, as accumulation adds to what the response already holds.
  for (const auto& c : cases) {
    const dovrik_arena_scope_t arena;
    dovrik_api_response_t response = {};
    const std::string text = c.events;
    for (size_t at = 0; at < text.size();) {
      // The last line has no line break, so find returns npos and the size of the text takes its
      // place. `at` then ends one past the size, which ends the loop.
      const size_t end = std::min(text.find('\n', at), text.size());
      const std::string line = text.substr(at, end - at);
      const dovrik_stream_event_t event = {nullptr, line.c_str(), line.size()};
      dovrik_stream_accumulate(&event, arena, &response);
      at = end + 1;
    }
    // The expected calls are those after this step, so it has to come before the loop that reads
    // them. A call without arguments is expected as "{}", and one whose arguments stop at "{" as
    // marked invalid.
    dovrik_api_tool_calls_finish(arena, &response);
    std::string calls;
    for (size_t i = 0; i < response.tool_call_count; i++) {
      const dovrik_api_tool_call_t& call = response.tool_calls[i];
      calls += text_of(call.id) + " " + text_of(call.name) + " " + text_of(call.arguments) +
               (call.invalid_json ? "!;" : ";");
    }
    dovrik_test_ok(calls == c.calls, c.what);
  }
}

void long_reply() {
  const dovrik_arena_scope_t arena;
  dovrik_api_response_t response = {};
  const std::string data = R"({"choices":[{"delta":{"content":"four"}}]})";
  const dovrik_stream_event_t event = {nullptr, data.c_str(), data.size()};
  // 100000 pieces of 4 bytes make 400000 bytes of text. Copying the text into the arena anew for
  // each piece would take about 20 GB, so the bound of 2 MB passes only if the buffer grows in
  // larger steps.
  for (int i = 0; i < 100000; i++) dovrik_stream_accumulate(&event, arena, &response);
  dovrik_test_ok(response.content_len == 400000 && strlen(response.content) == 400000 &&
                     dovrik_arena_used(arena) < 2'000'000,
                 "small pieces take memory in proportion to the text");
}

}  // namespace

int test_stream() {
  // 2 checks come from reset, 5 from the cases in accumulation and 1 from long_reply. New entries
  // in raw_events count themselves; a new case elsewhere needs its number changed here.
  dovrik_test_plan(std::size(raw_events) + 2 + 5 + 1);
  events();
  reset();
  accumulation();
  long_reply();
  return dovrik_test_done();
}
