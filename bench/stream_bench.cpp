// 100 MB of a model's reply in small events, beside finding its line ends with memchr: what is left
// is the price of taking nothing for granted.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "api/api_dialect.h"
#include "api/stream.h"
#include "base/arena.h"

namespace {

constexpr size_t size = 100'000'000;
constexpr size_t chunk = 4096;  // as the HTTP client hands it over

const std::string& reply() {
  static const std::string text = [] {
    std::string out;
    while (out.size() < size)
      out +=
          "data: {\"id\":\"c1\",\"object\":\"chat.completion.chunk\",\"created\":1,\"model\":\"m\","
          "\"choices\":[{\"index\":0,\"delta\":{\"content\":\"four\"},\"finish_reason\":null}]}"
          "\r\n\r\n";
    return out;
  }();
  return text;
}

void memchr_lines(benchmark::State& state) {
  const std::string& text = reply();
  for (auto _ : state) {
    size_t lines = 0;
    const char *p = text.data(), *const end = p + text.size();
    while ((p = static_cast<const char*>(memchr(p, '\n', end - p)))) p++, lines++;
    benchmark::DoNotOptimize(lines);
  }
  state.SetBytesProcessed(state.iterations() * text.size());
}

void feed(benchmark::State& state, dovrik_stream_event_fn on_event, void* user) {
  const std::string& text = reply();
  for (auto _ : state) {
    const dovrik_arena_scope_t arena;
    dovrik_stream_t* stream = dovrik_stream_new(arena, on_event, user, 0, 0);
    for (size_t at = 0; at < text.size(); at += chunk)
      if (dovrik_stream_feed(stream, text.data() + at, std::min(chunk, text.size() - at)) != 0)
        state.SkipWithError("not parsed");
  }
  state.SetBytesProcessed(state.iterations() * text.size());
}

void dovrik_events(benchmark::State& state) {
  feed(
      state, [](const dovrik_stream_event_t*, void*) { return 0; }, nullptr);
}

struct reply_t {
  dovrik_arena_t* arena;
  dovrik_api_response_t response;
};

void dovrik_reply(benchmark::State& state) {
  const dovrik_arena_scope_t arena;
  reply_t reply = {arena, {}};
  feed(
      state,
      [](const dovrik_stream_event_t* event, void* user) {
        reply_t* to = static_cast<reply_t*>(user);
        return dovrik_stream_accumulate(event, to->arena, &to->response);
      },
      &reply);
}

BENCHMARK(memchr_lines)->Name("events/memchr")->Unit(benchmark::kMillisecond);
BENCHMARK(dovrik_events)->Name("events/dovrik")->Unit(benchmark::kMillisecond);
BENCHMARK(dovrik_reply)->Name("reply/dovrik")->Unit(benchmark::kMillisecond);

}  // namespace
