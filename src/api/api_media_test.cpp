/*
 * Runs the media calls against a local endpoint that plays back canned answers, and checks both
 * directions: the request that was sent and the result that was read from the answer. Wrappers of
 * one common signature flatten each result into a string, so that a single table can describe the
 * calls that speak JSON. Uploads and transcripts stand apart because they need a file on disk and
 * a sequence of answers, and the missing arguments because they need no server. The entry point
 * silences the retry pauses, shares one worker pool and announces a number of checks that must
 * match what the functions report.
 */
#include "api/api_media.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <functional>
#include <string>

#include "api/api_retry.h"
#include "api/api_testing.h"
#include "base/arena.h"
#include "net/worker.h"
#include "selftest/tap.h"

namespace {

using call_fn = std::function<int(const dovrik_api_config_t*, dovrik_arena_t*, std::string*)>;

// Shows NULL as "-", so that an expected text tells it from an empty string: "u - p;" is an image
// with a URL, no b64_json and a revised prompt.
std::string text(const char* s) {
  return s ? s : "-";
}

// The sound is taken by its length, not as a C string. After a failure `seen` stays empty, which
// is what the rows with an error code expect.
int speak(const dovrik_api_config_t* config, dovrik_arena_t* arena, std::string* seen) {
  // The quotes must arrive escaped in the JSON, and the NULL user must leave no member behind.
  const dovrik_api_speech_req_t request = {"tts-1", "Hi \"you\"", "alloy", "wav", 1.5, nullptr};
  dovrik_api_audio_t out;
  const int rc = dovrik_api_speech(config, &request, arena, &out);
  if (rc == 0) *seen = std::string(out.data, out.len) + " " + text(out.mime);
  return rc;
}

// The request comes first, so that a row can fix it in a lambda and pass the other three arguments
// on.
int embed(const dovrik_api_embed_req_t& request, const dovrik_api_config_t* config,
          dovrik_arena_t* arena, std::string* seen) {
  dovrik_api_embeddings_t out;
  const int rc = dovrik_api_embeddings(config, &request, arena, &out);
  if (rc != 0) return rc;
  // Values are printed as whole hundredths, which avoids float formatting: 0.5 becomes "50," and
  // 0.25 becomes "25,". An element that is no number, such as "x", is expected as "0,", and an
  // item without an index as 0.
  for (size_t i = 0; i < out.count; i++) {
    *seen += std::to_string(out.items[i].index) + ":";
    for (size_t k = 0; k < out.items[i].dim; k++)
      *seen += std::to_string(static_cast<int>(out.items[i].values[k] * 100)) + ",";
  }
  *seen += " " + text(out.model) + " " + std::to_string(out.prompt_tokens) + "/" +
           std::to_string(out.total_tokens);
  return 0;
}

// Flattens each image to its three texts and a semicolon. The style is NULL here, so the expected
// body goes from response_format straight to user.
int draw(const dovrik_api_config_t* config, dovrik_arena_t* arena, std::string* seen) {
  const dovrik_api_image_req_t request = {"dall-e-3", "a cat", 1,       "1024x1024",
                                          "hd",       "url",   nullptr, "me"};
  dovrik_api_images_t out;
  const int rc = dovrik_api_image_generate(config, &request, arena, &out);
  for (size_t i = 0; i < out.count; i++)
    *seen += text(out.images[i].url) + " " + text(out.images[i].b64_json) + " " +
             text(out.images[i].revised_prompt) + ";";
  return rc;
}

// A name is followed by "!" when its flag is set or its score is above 0.5, else by ".".
// Categories come before scores, so h false, k true, h 0.001 and k 0.987 give "h.k!h.k!" behind
// "flagged".
int moderate(const dovrik_api_config_t* config, dovrik_arena_t* arena, std::string* seen) {
  dovrik_api_moderation_t out;
  const int rc = dovrik_api_moderate(config, "some text", nullptr, arena, &out);
  // This loop also runs after a failure, so the row that expects a parse error and an empty text
  // needs a count of 0 from the call.
  for (size_t i = 0; i < out.count; i++) {
    const dovrik_api_moderation_result_t& result = out.results[i];
    *seen += result.flagged ? "flagged" : "fine";
    for (int k = 0; k < result.category_count; k++)
      *seen += text(result.category_names[k]) + (result.category_flags[k] ? "!" : ".");
    for (int k = 0; k < result.score_count; k++)
      *seen += text(result.score_names[k]) + (result.scores[k] > 0.5 ? "!" : ".");
  }
  return rc;
}

// The status is printed as its number, so a queued job with the id "v1" reads "0 v1".
int film(const dovrik_api_config_t* config, dovrik_arena_t* arena, std::string* seen) {
  const dovrik_api_video_req_t request = {"sora-2", "a cat", 5, nullptr};
  dovrik_api_video_t out;
  const int rc = dovrik_api_video_create(config, &request, arena, &out);
  if (rc == 0) *seen = std::to_string(out.status) + " " + out.id;
  return rc;
}

int watch(const dovrik_api_config_t* config, dovrik_arena_t* arena, std::string* seen) {
  dovrik_api_video_t out;
  // The id holds a slash and a question mark, which would change the path if they went out as they
  // are; the row expects "..%2Fv%3F1".
  const int rc = dovrik_api_video_get(config, "../v?1", arena, &out);
  if (rc == 0) *seen = std::to_string(out.status) + " " + text(out.url) + " " + text(out.error);
  return rc;
}

// Each with a worker pool and without one.
void json_calls(dovrik_worker_t* pool) {
  // The row with two inputs captures this array by reference, so it has to live as long as the
  // table.
  const char* const several[] = {"a", "b"};
  const struct {
    const char* what;
    call_fn call;
    std::string answer;
    // The code that the call must return; the rows with an error leave the head at "POST" and the
    // body empty.
    int rc;
    // Head and body are compared as prefix and suffix, so an empty text matches whatever was sent
    // and leaves that end unchecked.
    const char* head;  // of the request,
    const char* body;  // which ends in this
    // NULL asks just for more than 1 MiB of text, for the image that is too large to spell out.
    const char* seen;
    // When set, the endpoint sends this first and `answer` second, and the request that is checked
    // is the repeated one. That is how the row with the unknown response_format sees that the
    // member is gone from the second body.
    std::string refusal = "";  // of a first attempt
  } cases[] = {
      {"speech", speak, dovrik_api_answer("RIFF", "audio/wav"), 0, "POST /v1/audio/speech ",
       R"({"model":"tts-1","input":"Hi \"you\"","voice":"alloy","response_format":"wav","speed":1.5})",
       "RIFF audio/wav"},
      {"speech that is an error", speak, dovrik_api_answer(R"({"error":{"code":404}})"),
       DOVRIK_ERR_API_MODEL_UNAVAIL, "POST", "", ""},
      {"or other JSON", speak, dovrik_api_answer(R"({"detail":"no"})"), DOVRIK_ERR_API_PARSE,
       "POST", "", ""},
      {"or a web page", speak, dovrik_api_answer("\n<html>", "text/html"), DOVRIK_ERR_API_PARSE,
       "POST", "", ""},
      {"an embedding",
       [](auto... arg) { return embed({.input = "a", .model = "e", .dimensions = 2}, arg...); },
       dovrik_api_answer(
           R"({"data":[{"embedding":[0.5,1,"x"]}],"model":"e1","usage":{"prompt_tokens":4,"total_tokens":5e99}})"),
       0, "POST /v1/embeddings ", R"({"model":"e","input":"a","dimensions":2})",
       "0:50,100,0, e1 4/0"},
      {"embeddings of several texts",
       [&several](auto... arg) {
         // The pack stands for the configuration, the arena and `seen`, in the order of call_fn.
         return embed({.inputs = several, .input_count = 2, .model = "e"}, arg...);
       },
       dovrik_api_answer(R"({"data":[{"index":1,"embedding":[0.25]},{"index":0,"embedding":[]}]})"),
       0, "POST", R"({"model":"e","input":["a","b"]})", "1:25,0: - 0/0"},
      {"an embedding without numbers",
       [](auto... arg) { return embed({.input = "a", .model = "e"}, arg...); },
       dovrik_api_answer(R"({"data":[{}]})"), DOVRIK_ERR_API_PARSE, "POST", "", ""},
      {"images", draw,
       dovrik_api_answer(R"({"data":[{"url":"u","revised_prompt":"p"},{"b64_json":"QQ=="}]})"), 0,
       "POST /v1/images/generations ",
       R"({"model":"dall-e-3","prompt":"a cat","n":1,"size":"1024x1024","quality":"hd","response_format":"url","user":"me"})",
       "u - p;- QQ== -;"},
      {"images of a model that has one format", draw, dovrik_api_answer(R"({"data":[]})"), 0,
       "POST", R"("quality":"hd","user":"me"})", "",
       dovrik_api_refusal("400 Bad Request",
                          R"({"error":{"message":"Unknown parameter: 'response_format'."}})")},
      {"a large image", draw,
       dovrik_api_answer(R"({"data":[{"url":")" + std::string(1 << 20, 'A') + "\"}]}"), 0, "POST",
       "", nullptr},
      {"a moderation", moderate,
       dovrik_api_answer(
           R"({"results":[{"flagged":true,"categories":{"h":false,"k":true},"category_scores":{"h":0.001,"k":0.987}}]})"),
       0, "POST /v1/moderations ", R"({"input":"some text"})", "flaggedh.k!h.k!"},
      {"a moderation of nothing", moderate, dovrik_api_answer(R"({"results":[1]})"),
       DOVRIK_ERR_API_PARSE, "POST", "", ""},
      {"a new video", film, dovrik_api_answer(R"({"id":"v1","status":"queued"})"), 0,
       "POST /v1/videos ", R"({"model":"sora-2","prompt":"a cat","seconds":5})", "0 v1"},
      {"a video", watch, dovrik_api_answer(R"({"id":"v1","status":"completed","url":"u"})"), 0,
       "GET /v1/videos/..%2Fv%3F1 ", "", "2 u -"},
      {"a video that failed", watch,
       dovrik_api_answer(R"({"id":"v1","status":"failed","error":{"message":"no"}})"), 0, "GET", "",
       "3 - no"},
  };
  for (const auto& c : cases) {
    // Gathers both runs of a row, so that a row reports one check and the plan can count rows.
    bool pass = true;
    // The cast gives both elements one type, from which the list is deduced.
    for (dovrik_worker_t* worker : {pool, static_cast<dovrik_worker_t*>(nullptr)}) {
      std::vector<std::string> answers = {c.answer};
      if (!c.refusal.empty()) answers.insert(answers.begin(), c.refusal);
      // Each run gets its own endpoint, because the answers are used up in order; a shared one
      // would start the second run behind the refusal.
      const dovrik_api_endpoint_t server(answers);
      const dovrik_arena_scope_t arena;
      dovrik_api_config_t config = server.config();
      config.worker_pool = worker;
      // Must be new for each run, since several wrappers append to it.
      std::string seen;
      const int rc = c.call(&config, arena, &seen);
      const std::string sent = server.request();
      // The shift binds tighter than the comparison, so the limit is 1048576 characters.
      const bool ok = rc == c.rc && sent.starts_with(c.head) && sent.ends_with(c.body) &&
                      (c.seen ? seen == c.seen : seen.size() > 1 << 20);
      // Cuts the result at 200 characters, so that a failure of the large image does not flood the
      // output.
      if (!ok) printf("# %d %.200s\n# %s\n", rc, seen.c_str(), sent.c_str());
      pass &= ok;
    }
    dovrik_test_ok(pass, c.what);
  }
}

// Each call lacks one thing that it needs: a voice, an input, a prompt, a configuration, a model,
// an id, a MIME type or a path. The empty voice and the empty id show that "" counts as missing,
// like NULL.
void missing_arguments() {
  dovrik_api_config_t config = {};
  // The configuration has an address, so that the endpoint is not what the calls find missing.
  config.api_base = "http://127.0.0.1:1";
  const dovrik_arena_scope_t arena;
  const dovrik_api_speech_req_t speech = {"m", "text", "", nullptr, 0, nullptr};
  const dovrik_api_embed_req_t embed = {.model = "m"};
  const dovrik_api_image_req_t image = {.model = "m"};
  const dovrik_api_video_req_t video = {.prompt = "p"};
  dovrik_api_audio_t audio;
  dovrik_api_embeddings_t embeddings;
  dovrik_api_images_t images;
  dovrik_api_moderation_t moderation;
  dovrik_api_video_t job;
  const char* text;
  const int results[] = {
      dovrik_api_speech(&config, &speech, arena, &audio),
      dovrik_api_embeddings(&config, &embed, arena, &embeddings),
      dovrik_api_image_generate(&config, &image, arena, &images),
      dovrik_api_moderate(nullptr, "x", nullptr, arena, &moderation),
      dovrik_api_video_create(&config, &video, arena, &job),
      dovrik_api_video_get(&config, "", arena, &job),
      dovrik_api_upload_file(&config, "x", nullptr, "vision", arena, &text),
      dovrik_api_transcribe(&config, nullptr, nullptr, arena, &text),
  };
  bool all = true;
  // A single other code, such as that of a failed connection, turns the whole check false.
  for (const int rc : results) all &= rc == -EINVAL;
  dovrik_test_ok(all, "missing arguments");
}

// Replaces the contents of an existing file. There is no O_CREAT, so dovrik_test_mkstemp must have
// made it before.
void write_file(const char* path, const char* text) {
  const int fd = open(path, O_WRONLY | O_TRUNC);
  (void)!write(fd, text, strlen(text));
  close(fd);
}

// The steps build on each other: the endpoint hands out file-1, file-2, file-3 and an answer
// without an id in that order, so the id and the request count together tell which calls went out.
// A new step in between shifts all that follow.
void uploads() {
  char path[512];
  close(dovrik_test_mkstemp(path, sizeof path, "api_upload"));
  write_file(path, "first");
  const dovrik_arena_scope_t arena;
  const char* id;
  const dovrik_api_endpoint_t server(
      {dovrik_api_answer(R"({"id":"file-1"})"), dovrik_api_answer(R"({"id":"file-2"})"),
       dovrik_api_answer(R"({"id":"file-3"})"), dovrik_api_answer(R"({"status":"?"})")});
  dovrik_api_config_t config = server.config();
  // Captures by reference, so that the later change of the key takes effect and each call writes
  // to the same `id`.
  const auto upload = [&](const char* purpose) {
    return dovrik_api_upload_file(&config, path, "image/png", purpose, arena, &id);
  };
  // The code is tested first because `id` has no value before a successful call.
  const bool sent = upload("vision") == 0 && strcmp(id, "file-1") == 0;
  const std::string request = server.request();
  // Both form parts are matched with their headers and line ends, and the file name must be the
  // last component of the path, without its directory.
  dovrik_test_ok(
      sent && request.starts_with("POST /v1/files ") &&
          request.find("name=\"purpose\"\r\nContent-Type: text/plain\r\n\r\nvision\r\n") !=
              request.npos &&
          request.find(std::string("filename=\"") + (strrchr(path, '/') + 1) +
                       "\"\r\nContent-Type: image/png\r\n\r\nfirst\r\n") != request.npos,
      "an upload");
  // A second request would have brought file-2, so the old id and the count of 1 both show that
  // nothing was sent.
  dovrik_test_ok(upload("vision") == 0 && strcmp(id, "file-1") == 0 && server.requests() == 1,
                 "an unchanged file is not sent twice");
  // The new text is also one byte longer, so the change shows in the size as well as in the
  // contents.
  write_file(path, "second");
  const bool changed = upload("vision") == 0 && strcmp(id, "file-2") == 0;
  // File and purpose stay the same here, so the key alone must cause the third request.
  config.api_key = "another";
  dovrik_test_ok(changed && upload("vision") == 0 && strcmp(id, "file-3") == 0,
                 "a changed file is, and so is one for another account");
  // A new purpose forces a request too, the fourth. Its answer parses as JSON but has no id, which
  // must give the parse error and clear `id`.
  dovrik_test_ok(upload("other") == DOVRIK_ERR_API_PARSE && !id && server.requests() == 4,
                 "an upload without an id");
  unlink(path);
  // The count stays at 4, so the call fails before it sends anything, although this path was
  // uploaded earlier.
  dovrik_test_ok(upload("vision") == DOVRIK_ERR_API_REQUEST && server.requests() == 4,
                 "a file that is gone");
}

void transcripts() {
  char path[512];
  close(dovrik_test_mkstemp(path, sizeof path, "api_transcribe"));
  // The contents need not be sound, since the endpoint answers without listening to them.
  write_file(path, "audio");
  const dovrik_arena_scope_t arena;
  const dovrik_api_endpoint_t server({dovrik_api_answer(R"({"text":"hello world"})"),
                                      dovrik_api_refusal("429 Too Many Requests", "{}")});
  // A chat model, whose name does not say that it can transcribe, so the request has to name
  // whisper-1 instead.
  const dovrik_api_config_t config = server.config("gpt-4o");
  const char* text;
  const bool heard = dovrik_api_transcribe(&config, path, "en", arena, &text) == 0 &&
                     strcmp(text, "hello world") == 0;
  const std::string request = server.request();
  // The blank line before and the line end after make each pattern match the whole value of a form
  // part.
  dovrik_test_ok(heard && request.starts_with("POST /v1/audio/transcriptions ") &&
                     request.find("\r\n\r\nwhisper-1\r\n") != request.npos &&
                     request.find("\r\n\r\nen\r\n") != request.npos,
                 "a transcript");
  // One request for the transcript and one for the refusal make 2; a retry after the 429 would
  // make 3.
  dovrik_test_ok(
      dovrik_api_transcribe(&config, path, nullptr, arena, &text) == DOVRIK_ERR_API_RATELIMIT &&
          server.requests() == 2,
      "a transcript that is refused is not asked for again");
  unlink(path);
}

}  // namespace

int test_api_media() {
  dovrik_worker_t* pool = dovrik_worker_alloc(1, 1, 1000);
  // One check for each of the 15 table rows, one for the missing arguments, five for the uploads
  // and two for the transcripts. A new row or check has to be added here too.
  dovrik_test_plan(15 + 1 + 5 + 2);
  // Pauses between attempts take no time from here on. The NULL at the end undoes this, so that
  // later tests do not inherit it.
  dovrik_api_set_sleep([](int) {});
  json_calls(pool);
  missing_arguments();
  uploads();
  transcripts();
  dovrik_api_set_sleep(nullptr);
  dovrik_worker_free(pool);
  return dovrik_test_done();
}
