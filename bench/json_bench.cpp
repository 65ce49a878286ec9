// Parsing 50 MB of JSON beside RapidJSON's DOM.
// needs: rapidjson-dev
#include <benchmark/benchmark.h>
#include <rapidjson/document.h>

#include <cstdio>
#include <string>

#include "base/json.h"

namespace {

constexpr size_t size = 50'000'000;

template <class Item>
std::string array_of(Item item) {
  std::string text = "[";
  for (unsigned i = 0; text.size() < size; i++) {
    if (i) text += ',';
    char buf[1024];
    text.append(buf, snprintf(buf, sizeof buf, item(), i, i * 7919 % 1000003, i % 97));
  }
  return text + "]";
}

// What a service sends: small objects with a bit of everything.
const std::string& records() {
  static const std::string text = array_of([] {
    return R"({"id":%u,"name":"user %u","score":%u.25,"active":true,"tags":["alpha","beta"],)"
           R"("address":{"street":"Long Street 12","city":null,"position":[52.51,13.40]}})";
  });
  return text;
}

// The same in the layout of a file for people.
const std::string& indented() {
  static const std::string text = array_of([] {
    return "\n    {\n        \"id\": %u,\n        \"name\": \"user %u\",\n        \"score\": "
           "%u.25,\n"
           "        \"tags\": [\n            \"alpha\",\n            \"beta\"\n        ]\n    }";
  });
  return text;
}

// Among others coordinates with as many digits as doubles are printed with.
const std::string& numbers() {
  static const std::string text = array_of([] { return "[%u,%u.420273,-%u.613616999999977]"; });
  return text;
}

// Source code inside strings, as in a conversation with a model.
const std::string& code() {
  static const std::string text = array_of([] {
    return R"({"role":"assistant","content":"#include <cstdio>\n\nint main(int argc, char **argv) {\n)"
           R"(\tif (argc < %u)\n\t\treturn 1;\n\tprintf(\"%%s %u\\n\", argv[%u]);\n\treturn 0;\n}\n"})";
  });
  return text;
}

template <auto document>
void dovrik(benchmark::State& state) {
  const std::string& text = document();
  for (auto _ : state) {
    dovrik_arena_scope_t arena;
    dovrik_json_t* root;
    if (dovrik_json_parse(text, arena, &root) != 0) state.SkipWithError("not parsed");
  }
  state.SetBytesProcessed(state.iterations() * text.size());
}

template <auto document>
void rapidjson(benchmark::State& state) {
  const std::string& text = document();
  for (auto _ : state) {
    ::rapidjson::Document root;
    if (root.Parse(text.data(), text.size()).HasParseError()) state.SkipWithError("not parsed");
  }
  state.SetBytesProcessed(state.iterations() * text.size());
}

#define PAIR(document)                       \
  BENCHMARK(rapidjson<document>)             \
      ->Name("JSON " #document "/rapidjson") \
      ->Unit(benchmark::kMillisecond);       \
  BENCHMARK(dovrik<document>)->Name("JSON " #document "/dovrik")->Unit(benchmark::kMillisecond)
PAIR(records);
PAIR(indented);
PAIR(numbers);
PAIR(code);

}  // namespace
