// The data and web tools beside jq, libyaml and curl.
// needs: jq libyaml-dev curl
// links: yaml
#include <benchmark/benchmark.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <yaml.h>

#include <algorithm>
#include <cstdio>

#include "base/buffer.h"
#include "base/json.h"
#include "bench.h"
#include "net/loopback.h"
#include "net/netpolicy.h"
#include "packs/web/web_tools.h"
#include "text/html_text.h"
#include "text/yaml.h"
#include "tools/tool_registry.h"

int dovrik_tools_register_json();

namespace {

// Adds jobs of less than 200 bytes each until fewer than 300 bytes are missing, so the text stays
// below 1 MiB.
std::string yaml_text() {
  std::string text = "jobs:\n";
  for (int i = 0; text.size() < (1 << 20) - 300; i++)
    text += "  job" + std::to_string(i) +
            ":\n    name: \"Build and test\" # nightly\n    os: [linux, bsd]\n    retries: 3\n"
            "    steps:\n      - uses: actions/checkout\n      - run: |\n          make all\n      "
            "    make check\n";
  return text;
}

void yaml_ours(benchmark::State& loop) {
  const std::string text = yaml_text();
  // Kept outside the loop, so the state is reused from one conversion to the next.
  dovrik_yaml_state_t state;
  for (auto _ : loop)
    if (dovrik_yaml_to_json(text.data(), text.size(), &state) != 0) abort();
}
BENCHMARK(yaml_ours)->Name("YAML, 1 MiB/dovrik");

void yaml_theirs(benchmark::State& loop) {
  const std::string text = yaml_text();
  for (auto _ : loop) {
    yaml_parser_t parser;
    yaml_parser_initialize(&parser);
    yaml_parser_set_input_string(&parser, reinterpret_cast<const unsigned char*>(text.data()),
                                 text.size());
    for (bool more = true; more;) {
      yaml_event_t event;
      if (!yaml_parser_parse(&parser, &event)) abort();
      // The type has to be read before the event is deleted, which clears it. Deleting each event
      // frees what the parser allocated for it.
      more = event.type != YAML_STREAM_END_EVENT;
      yaml_event_delete(&event);
    }
    yaml_parser_delete(&parser);
  }
}
BENCHMARK(yaml_theirs)->Name("YAML, 1 MiB/libyaml");

void html(benchmark::State& loop, const char* piece) {
  std::string page;
  while (page.size() < 1 << 20) page += piece;
  for (auto _ : loop) {
    dovrik_buffer_t text;
    dovrik_html_to_text(page, &text);
  }
}
// The peer here is another input, not another program: "a usual page" fills that column, so the
// ratio tells how much more a page of unclosed "<script" costs than ordinary text of the same
// size.
BENCHMARK_CAPTURE(html, scripts, "<script")->Name("HTML, 1 MiB of <script/dovrik");
BENCHMARK_CAPTURE(html, prose, "<p>Some <b>words</b> &amp; more\n")
    ->Name("HTML, 1 MiB of <script/a usual page");

struct cost_t {
  // Larger than a real time, so the first run replaces it.
  double seconds = 1e9;
  long megabytes = 0;
};

// The least processor time of three runs in a child, and its memory. `work` is true on success.
cost_t measure(const std::string& before, const std::function<bool()>& work) {
  cost_t best;
  for (int i = 0; i < 3; i++) {
    // Runs in the parent ahead of each child, so its cost is not part of the child's usage.
    dovrik_bench_shell(before);
    const pid_t child = fork();
    // Success becomes exit status 0. _exit skips the exit handlers and buffers that the child
    // inherited.
    if (child == 0) _exit(!work());
    int status = -1;
    rusage used;
    if (wait4(child, &status, 0, &used) != child || status != 0) abort();
    const double seconds = static_cast<double>(used.ru_utime.tv_sec + used.ru_stime.tv_sec) +
                           static_cast<double>(used.ru_utime.tv_usec + used.ru_stime.tv_usec) / 1e6;
    // Linux reports the peak memory in KiB, so the shift gives MiB. The time is the least of the
    // runs, but the memory is that of the last one.
    best = {std::min(best.seconds, seconds), used.ru_maxrss >> 10};
  }
  return best;
}

void compare(const std::string& work, const char* peer, const std::string& before, const char* tool,
             const std::string& arguments, const std::string& command) {
  // The tool runs inside the forked child, so what it allocates is gone with that process. It has
  // to be registered before this call, since the result of the lookup is used directly.
  const cost_t ours = measure(before, [&] {
    const dovrik_arena_scope_t arena;
    dovrik_json_t* args = nullptr;
    char* text = nullptr;
    return dovrik_json_parse(arguments, arena, &args) == 0 &&
           dovrik_tools_find(tool)->handler(args, arena, nullptr, &text, nullptr) == 0;
  });
  // wait4 includes the processes that the child has waited for, so the time of the shell and the
  // command is counted.
  const cost_t theirs = measure(before, [&] { return system(command.c_str()) == 0; });
  dovrik_bench_row(work + " (memory: " + std::to_string(ours.megabytes) + " and " +
                       std::to_string(theirs.megabytes) + " MB)",
                   peer, ours.seconds, theirs.seconds);
}

}  // namespace

DOVRIK_BENCH(json_patch) {
  dovrik_tools_register_json();
  // The lines of seq end in a comma, so a closing 0 serves as the last element and keeps the JSON
  // valid.
  dovrik_bench_shell(
      R"((echo '{"rows":['; seq 650000 | sed 's/.*/{"id": &, "name": "item &", "price": 19.99, "tags": ["a", "b"]},/'; echo '0]}') > original)");
  std::string patch;
  // Makes 128 pairs, 256 operations. The last replacement is at row 635001, when 127 removals have
  // left 649,874 of the 650,001 elements, so the paths stay in range.
  for (int i = 0; i < 128; i++)
    patch += R"({"op":"replace","path":"/rows/)" + std::to_string(i * 5000 + 1) +
             R"(/price","value":1.5},{"op":"remove","path":"/rows/0"},)";
  // Drops the comma behind the last operation.
  patch.pop_back();
  // The peer just reads and rewrites the document, without applying the patch.
  compare("json_patch, 256 operations on 50 MB", "jq -c .", "cp original in; rm -f out",
          "json_patch", R"({"path":"in","patch":[)" + patch + "]}", "jq -c . in > out");
}

DOVRIK_BENCH(web_save) {
  dovrik_tools_register_web();
  // 1000 blocks of 250,000 bytes make up the announced length; change them together. The server
  // starts before the children are forked, so its work is not charged to them.
  const dovrik_loopback_t server([](int fd) {
    dovrik_loopback_request(fd);
    dovrik_loopback_send(fd, "HTTP/1.1 200 OK\r\nContent-Length: 250000000\r\n\r\n");
    const std::string block(250'000, 'x');
    for (int i = 0; i < 1000; i++) dovrik_loopback_send(fd, block);
  });
  // The URL is on loopback. This is set before the fork, so the child inherits it.
  dovrik_netpolicy_set_allow_local(true);
  const std::string url = "http://127.0.0.1:" + std::to_string(server.port());
  compare("web_save, 250 MB", "curl", "rm -f out", "web_save",
          R"({"save_to_path":"out","url":")" + url + "\"}", "curl -sf --noproxy '*' -o out " + url);
}
