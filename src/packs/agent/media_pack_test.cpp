// The media tools against a scripted endpoint.
#include <unistd.h>

#include <cstdlib>
#include <mutex>
#include <string>

#include "api/api.h"
#include "base/arena.h"
#include "net/loopback.h"
#include "packs/builtins.h"
#include "selftest/tap.h"
#include "tools/tool_testing.h"

namespace {

// One row drives one tool call. The loop below resets ~/out, hands `reply` to the endpoint and
// makes the call, then checks error flag, text, request and file as a single test.
struct case_t {
  const char *tool, *arguments;
  // A video row's one reply has to serve both the POST that starts the job and the GET that asks
  // after it, so it carries id and status together.
  const char* reply;    // to every request
  const char* request;  // is part of the last one; null: there is none
  // A bare "!" leaves an empty text to look for, which is found in any answer, so only the error
  // flag counts then.
  const char* result;   // behind a "!": the call fails
  const char* file;     // what ~/out holds afterwards
};
constexpr const char* picture = R"({"prompt":"cat","n":0,"save_to_path":"~/out"})";
constexpr case_t cases[] = {
    {"image_generate", picture, R"({"data":[{"b64_json":"UE5H"},{"b64_json":"eA=="}]})",
     R"("model":"painter")", "saved image to ~/out (3 bytes)", "PNG"},
    {"image_generate", picture, R"({"data":[{"b64_json":"UE5H!"}]})", "b64_json",
     "!failed to decode", "old"},
    {"image_generate", picture, R"({"data":[{"url":"https://example.com/a"}]})", "cat",
     "image URL: https:", "old"},
    {"image_generate", R"({"prompt":"cat","save_to_path":"~/out","dry_run":true})", "", nullptr,
     "would generate image (prompt=\"cat\") → ~/out", "old"},
    {"audio_speak", R"({"input":"hi","save_to_path":"~/out"})", "MP3", R"("voice":"alloy")",
     "saved audio", "MP3"},
    {"audio_speak", R"({"input":"hi","save_to_path":"out"})", "MP3", "hi", "saved audio to ~/out",
     "MP3"},
    {"audio_speak", R"({"input":"hi","save_to_path":".netrc"})", "MP3", nullptr, "!", "old"},
    {"audio_speak", R"({"input":"hi","save_to_path":"~/key.pem"})", "MP3", nullptr, "!", "old"},
    {"audio_speak", R"({"input":"hi","save_to_path":"~/no/folder"})", "MP3", nullptr,
     "!cannot open", "old"},
    {"video_generate", R"({"prompt":"cat","timeout_ms":1})",
     R"({"id":"v7","status":"completed","url":"https://example.com/v"})", "GET /v1/videos/v7",
     "Download URL: https://example.com/v", "old"},
    {"video_generate", R"({"prompt":"cat","timeout_ms":1})", R"({"id":"v7","status":"queued"})",
     "GET", "!timed out. Check video status manually. (job id: v7)", "old"},
};

}  // namespace

int test_media_pack() {
  const dovrik_arena_scope_t arena;
  dovrik_tools_register_builtins();
  std::mutex lock;
  std::string reply, request;
  // Declared after the lock and the strings that its handler refers to, so it is destroyed before
  // them.
  const dovrik_loopback_t server([&](int fd) {
    const std::string got = dovrik_loopback_request(fd);
    // Taken once the request is read, so that a slow read does not hold up the test.
    const std::lock_guard hold(lock);
    request = got;
    dovrik_loopback_send(fd, "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " +
                                 std::to_string(reply.size()) + "\r\n\r\n" + reply);
  });
  const std::string base = "http://127.0.0.1:" + std::to_string(server.port()) + "/v1";
  // The run overwrites this file, so HOME must be set and name a folder whose `out` may be lost.
  const std::string out = std::string(getenv("HOME")) + "/out";
  dovrik_api_config_t api = {};
  api.api_base = base.c_str();
  api.model = "talker";
  api.media_image_model = "painter";
  // Takes the row with a plain "out" to ~/out.
  api.media_output_dir = "~/";
  api.timeout_ms = 20000;
  dovrik_tool_ctx_t ctx = {};
  ctx.perm.mode = DOVRIK_PERMISSION_MODE_BYPASS;
  ctx.perm.auto_approve = true;
  ctx.api = &api;

  dovrik_test_plan(std::size(cases) + 1);
  dovrik_tool_result_t result;
  for (const case_t& c : cases) {
    dovrik_test_write_file(out, "old");
    std::unique_lock hold(lock);
    reply = c.reply;
    request = "";
    // The handler needs the lock to answer; held through the call, it would block the reply.
    hold.unlock();
    const std::string text =
        dovrik_test_tool_call(&result, c.tool, c.arguments, arena, &ctx)->content;
    hold.lock();
    const bool fails = *c.result == '!';
    // Adding `fails` as 0 or 1 steps over the "!", so "!cannot open" is looked for as "cannot
    // open".
    dovrik_test_ok(result.is_error == fails && text.find(c.result + fails) != text.npos &&
                       (c.request ? request.find(c.request) != request.npos : request.empty()) &&
                       std::string(dovrik_test_read_file(out.c_str(), arena)) == c.file,
                   (c.tool + (": " + text.substr(0, 90))).c_str());
  }

  // Static, so that the lambda can count in it without a capture.
  static int looks;
  looks = 0;
  dovrik_harness_services_t services = {};
  // Says no three times, and yes from the fourth look on.
  services.interrupted = [](void*) { return ++looks > 3; };
  ctx.services = &services;
  ctx.services_user = &services;
  // The endpoint still holds the last row's reply, a queued job v7, so the job never completes and
  // its id is known.
  dovrik_test_tool_call(&result, "video_generate", R"({"prompt":"cat"})", arena, &ctx);
  const std::lock_guard hold(lock);
  dovrik_test_ok(
      std::string(result.content).find("interrupted by user (job id: v7)") != request.npos &&
          request.starts_with("POST"),
      "an interrupt ends the wait for a video before the first poll");
  return dovrik_test_done();
}
