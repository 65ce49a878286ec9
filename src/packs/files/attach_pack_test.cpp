/*
 * Runs attach_file against one queue, first without an endpoint and then with one that has two
 * prepared answers. The parts pile up across both tables: two pictures, an upload and a
 * transcription fill the queue, and the last online case depends on that. The payloads and the
 * number of requests are checked afterwards. At the end the queue is emptied and filled directly
 * from several threads.
 */
#include <algorithm>
#include <thread>
#include <vector>

#include "agent/attachments.h"
#include "api/api_capability.h"
#include "api/api_testing.h"
#include "packs/pack_testing.h"

namespace {

// The file big.png grows from case to case, from 3 MiB, which is queued with advice, to 9 MiB,
// which is refused.
constexpr dovrik_pack_case_t offline[] = {
    {"a picture", R"(printf '\211PNG\r\n\032\n' >p.png)", "attach_file",
     R"({"path":"p.png","hint":"look"})", "(8 bytes, image/png)"},
    {"a text", "echo x >t.txt", "attach_file", R"({"path":"t.txt"})", "!not supported"},
    {"a pipe", "mkfifo pipe.png", "attach_file", R"({"path":"pipe.png"})", "!not a regular file"},
    {"advice that keeps the original", "cp p.png big.png; truncate -s 3M big.png", "attach_file",
     R"({"path":"big.png"})", "/big-small.png')"},
    {"a picture that must be smaller", "truncate -s 9M big.png", "attach_file",
     R"({"path":"big.png"})", "!~9.0 MiB, at most 8 MiB). A smaller one will do (e.g. 'convert "},
    {"too large without an endpoint", "truncate -s 9M big.pdf", "attach_file",
     R"({"path":"big.pdf"})", "!~9.0 MiB; inline cap 8388608 bytes"},
};

constexpr dovrik_pack_case_t online[] = {
    {"an upload", "echo film >v.mp4", "attach_file", R"({"path":"v.mp4"})", "via file upload"},
    {"a transcription", "echo sound >s.wav", "attach_file", R"({"path":"s.wav"})", "transcribed"},
    {"no upload without room", "echo other >v.mp4", "attach_file", R"({"path":"v.mp4"})",
     "!queue full"},
};

}  // namespace

int test_attach_pack() {
  dovrik_test_plan(std::size(offline) + std::size(online) + 2);
  dovrik_pack_project_t project;
  const dovrik_arena_scope_t arena;
  dovrik_attach_queue_t* queue = project.ctx.attach_queue = dovrik_harness_attach_queue_new(arena);
  project.run(offline);
  // The answers are used up in order: the first serves the upload, the second the transcription.
  const dovrik_api_endpoint_t endpoint(
      {dovrik_api_answer(R"({"id":"file-1"})"), dovrik_api_answer(R"({"text":"hello"})")});
  const dovrik_api_config_t api = endpoint.config("deaf-model");
  // The tool looks up the same record by the model's name, so what is set here decides its way:
  // video passes, sound has to be transcribed.
  dovrik_api_caps_t* caps = dovrik_api_capabilities(api.model);
  caps->supports_pdf = 1;
  caps->supports_audio_input = 0;
  project.ctx.api = &api;
  project.run(online);
  auto payload = [&](size_t i) { return std::string_view(queue->parts[i].payload); };
  dovrik_test_ok(queue->count == 4 && payload(0) == "data:image/png;base64,iVBORw0KGgo=" &&
                     payload(2) == "file-1" && payload(3) == "hello" && endpoint.requests() == 2,
                 "what is queued and what was sent");

  queue->count = 0;
  int refused[8];
  {
    // The block ends before the results are counted, because a jthread joins when it is destroyed.
    std::vector<std::jthread> threads;
    for (int& rc : refused)
      threads.emplace_back([&rc, queue] {
        rc = dovrik_attach_queue_push(queue, DOVRIK_ATTACH_TEXT, nullptr, "x", nullptr);
      });
  }
  // Eight pushes meet four places, so exactly four may return 0.
  dovrik_test_ok(std::count(refused, refused + 8, 0) == 4, "calls side by side share the room");
  dovrik_harness_attach_queue_clear(queue);
  return dovrik_test_done();
}
