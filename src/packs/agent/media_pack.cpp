// The tools that have the session's endpoint make pictures, speech and videos.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>

#include "api/api_capability.h"
#include "api/api_exchange.h"
#include "api/api_media.h"
#include "base/arena.h"
#include "base/base64.h"
#include "base/strutils.h"
#include "base/time.h"
#include "base/utf8.h"
#include "packs/pack_call.h"
#include "term/keys.h"
#include "tools/files/file_access.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

// Sends prompts to the session's endpoint and brings back a saved picture, saved speech or the
// address of a video. Each handler wraps its call in a media_call_t and runs begin(), which checks
// the arguments and the destination, answers a dry run and may thereby end the call. After that it
// opens a scratch arena, sends the request and turns the response into an answer. Pictures and
// speech end in save(), which needs the path that begin() has resolved; a video is a job that is
// created and then polled every poll_ms milliseconds.
constexpr int poll_ms = 5000;

// One call of any of the three.
struct media_call_t : dovrik_pack_call_t {
  const char* tool;
  // The path as the caller wrote it, used in the messages. The resolved form goes into path, which
  // stays empty unless begin() is told that the tool saves.
  const char* save_to = str("save_to_path");
  char path[DOVRIK_PATH_CAP] = "";

  // The argument, else what is configured, else the fallback.
  const char* text(const char* key, const char* configured, const char* fallback) const {
    return *str(key) ? str(key) : dovrik_is_set(configured) ? configured : fallback;
  }
  int end(int rc, const std::string& words) const {
    return answer(rc, "%s: %s", tool, words.c_str());
  }
  // The reason comes from the API's last failure, so call this before another request is made. It
  // reads like "create failed (rc=-5): reason", and the last part is left out when there is none.
  int failed(const char* what, int rc) const {
    const std::string why = dovrik_api_last_failure();
    return end(rc, std::string(what) + " (rc=" + std::to_string(rc) + ")" +
                       (why.empty() ? "" : ": " + why));
  }

  // What all three do before they ask the endpoint. False when that ends the call, with *rc.
  bool begin(const char* product, const char* key, bool saves, int* rc) {
    const char* wish = str(key);
    if (!*wish || (saves && !*save_to)) {
      *rc = end(-EINVAL, std::string(*wish ? "save_to_path" : key) + " is required");
      return false;
    }
    // The place is checked before the dry run is answered, so a dry run also reports a destination
    // that can't be written. The endpoint's configuration is looked at last, and a dry run works
    // without it.
    if (saves && (*rc = find_place()) != 0) return false;
    if (dry_run()) {
      *rc = answer(0, "[dry_run] %s: would generate %s (%s=\"%.*s\")%s%s", tool, product, key,
                   static_cast<int>(dovrik_utf8_safe_len(wish, 100)), wish,
                   *save_to ? " → " : "(URL only)", save_to);
      return false;
    }
    if (ctx && ctx->api) return true;
    *rc = end(-EINVAL, "no API config available");
    return false;
  }

  // Nothing is paid for that has no place to go.
  int find_place() {
    if (const int rc = resolve(tool, "save_to_path", dovrik_tools_path_check_write, path))
      return rc;
    struct stat status;
    // lstat doesn't follow links, so a symbolic link left at the resolved path is refused just
    // like a directory. If nothing exists there yet, this is false and the next check decides.
    const bool is_other = lstat(path, &status) == 0 && !S_ISREG(status.st_mode);
    if (!is_other && dovrik_tools_place_t(path)) return 0;
    // Taken before the message is put together, since building strings may change errno.
    const int error = is_other ? EISDIR : errno;
    return end(-error, std::string("cannot open ") + save_to +
                           " for writing: " + (is_other ? "it is no file" : strerror(error)));
  }

  // Needs a path filled by find_place(). The hold lasts until the answer is made, so it covers the
  // whole replacement of the file.
  int save(const char* product, std::string_view data) const {
    const dovrik_tools_file_hold_t hold(ctx, path);
    char* error = nullptr;
    // If the hold fails, the replacement isn't tried and error stays null, which leads to the
    // words "it is in use".
    if (!hold || dovrik_tools_replace_file(path, data, nullptr, arena, nullptr, &error) != 0)
      return end(-EIO,
                 std::string("write to ") + save_to + " failed: " + (error ?: "it is in use"));
    return end(0, std::string("saved ") + product + " to " + save_to + " (" +
                      std::to_string(data.size()) + " bytes)");
  }
};

int dovrik_tool_image_generate(const dovrik_pack_call_t& given) {
  media_call_t call = {given, "image_generate"};
  if (int rc; !call.begin("image", "prompt", true, &rc)) return rc;
  const dovrik_arena_scope_t scratch;
  if (!scratch) return call.end(-ENOMEM, "arena alloc failed");
  // The api pointer can be used without a check because begin() returned true. The picture is
  // asked for as base64 so that it arrives within the response; an endpoint that sends a URL
  // instead is dealt with below.
  const dovrik_api_image_req_t request = {
      .model = call.text("model", call.ctx->api->media_image_model, call.ctx->api->model),
      .prompt = call.str("prompt"),
      .n = std::max(dovrik_tools_arg_int(call.args, "n", 1), 1),
      .size = call.str("size"),
      .quality = call.str("quality"),
      .response_format = "b64_json"};
  dovrik_api_images_t made;
  if (const int rc = dovrik_api_image_generate(call.ctx->api, &request, scratch, &made))
    return call.failed("API call failed", rc);
  // An empty response becomes an empty image, which has neither data nor a URL and so ends at "no
  // image data in response". Further images are ignored, whatever n was.
  const dovrik_api_image_t image = made.count ? made.images[0] : dovrik_api_image_t{};
  if (dovrik_is_set(image.b64_json)) {
    size_t size;
    const void* data = dovrik_base64_decode(scratch, image.b64_json, &size);
    // The decoded bytes lie in the scratch arena, so they have to be saved before this function
    // returns.
    if (data && size) return call.save("image", {static_cast<const char*>(data), size});
    return call.end(-EINVAL, std::string("failed to decode/write to ") + call.save_to +
                                 " (rc=-22): the answer holds no picture that can be decoded");
  }
  if (!dovrik_is_set(image.url)) return call.end(-EIO, "no image data in response");
  // Nothing has been written in this case, yet the call succeeds: the model has to fetch the
  // picture in a step of its own.
  return call.end(0, std::string("image URL: ") + image.url + " (save manually or use web_save)");
}

int dovrik_tool_audio_speak(const dovrik_pack_call_t& given) {
  media_call_t call = {given, "audio_speak"};
  if (int rc; !call.begin("audio", "input", true, &rc)) return rc;
  const dovrik_arena_scope_t scratch;
  if (!scratch) return call.end(-ENOMEM, "arena alloc failed");
  // The format isn't taken from the file's ending: without response_format, mp3 is requested even
  // for a path that ends in .wav.
  const dovrik_api_speech_req_t request = {
      .model = call.text("model", call.ctx->api->media_tts_model, call.ctx->api->model),
      .input = call.str("input"),
      .voice = call.text("voice", call.ctx->api->media_tts_voice, "alloy"),
      .response_format = call.text("response_format", nullptr, "mp3")};
  dovrik_api_audio_t audio;
  if (const int rc = dovrik_api_speech(call.ctx->api, &request, scratch, &audio))
    return call.failed("API call failed", rc);
  if (audio.len == 0) return call.end(-EIO, "no audio data in response");
  return call.save("audio", {audio.data, audio.len});
}

// False when the user has interrupted.
bool wait(int64_t ms, const dovrik_tool_ctx_t* ctx) {
  // Sleeps in slices so that an interrupt is noticed within about 50 ms: 120 ms become 50, 50 and
  // 20. The terminal is polled after each slice, and the last check catches an interrupt that came
  // during the final one.
  for (; ms > 0 && !dovrik_tools_interrupted(ctx); ms -= 50) {
    dovrik_time_sleep_ms(static_cast<int>(std::min<int64_t>(ms, 50)));
    dovrik_term_poll();
  }
  return !dovrik_tools_interrupted(ctx);
}

// save_to_path is optional here and is neither resolved nor written to; it only reappears in the
// answer as a hint for web_save.
int dovrik_tool_video_generate(const dovrik_pack_call_t& given) {
  media_call_t call = {given, "video_generate"};
  if (int rc; !call.begin("video", "prompt", false, &rc)) return rc;
  const dovrik_arena_scope_t scratch;
  if (!scratch) return call.end(-ENOMEM, "arena alloc failed");
  const dovrik_api_video_req_t request = {
      .model = call.text("model", nullptr, call.ctx->api->model),
      .prompt = call.str("prompt"),
      .seconds = dovrik_tools_arg_int(call.args, "seconds", 0)};
  dovrik_api_video_t job;
  if (const int rc = dovrik_api_video_create(call.ctx->api, &request, scratch, &job))
    return call.failed("create failed", rc);
  if (!dovrik_is_set(job.id)) return call.end(-EIO, "no video ID returned");
  // The job goes on and is paid for, however this call ends.
  const std::string id = job.id, named = " (job id: " + id + ")";
  // Only the waits are counted, not the time the requests take. A timeout of 12000 ms waits 5000,
  // 5000 and 2000 and polls after each; one of 0 or less never polls and reports a timeout at
  // once.
  for (int64_t left = dovrik_tools_arg_int64(call.args, "timeout_ms", 120000); left > 0;
       left -= poll_ms) {
    if (!wait(std::min<int64_t>(left, poll_ms), call.ctx))
      return call.end(-EINTR, "interrupted by user" + named);
    dovrik_arena_reset(scratch);
    // A single failed poll ends the call; it isn't tried again.
    if (const int rc = dovrik_api_video_get(call.ctx->api, id.c_str(), scratch, &job))
      return call.failed(("poll failed" + named).c_str(), rc);
    if (job.status == DOVRIK_API_VIDEO_FAILED)
      return call.end(-EIO,
                      std::string("video generation failed: ") + (job.error ?: "unknown error"));
    // Completion alone isn't enough: as long as the URL is missing, the loop goes on until the
    // time is used up.
    if (job.status == DOVRIK_API_VIDEO_COMPLETED && dovrik_is_set(job.url))
      return call.end(
          0,
          std::string("video ready. Download URL: ") + job.url +
              (*call.save_to ? std::string(" (save to ") + call.save_to + " using web_save)" : ""));
  }
  return call.end(-ETIMEDOUT, "polling timed out. Check video status manually." + named);
}

// Is there a model for it, by the settings or by the endpoint's list?
bool makes_images(const dovrik_api_config_t* api) {
  // A model in the settings is enough, whatever the endpoint's list says. Without a configuration
  // only the list counts.
  return (api && dovrik_is_set(api->media_image_model)) ||
         dovrik_api_caps_any(&dovrik_api_caps_t::supports_image_generation);
}
bool makes_speech(const dovrik_api_config_t* api) {
  return (api && dovrik_is_set(api->media_tts_model)) ||
         dovrik_api_caps_any(&dovrik_api_caps_t::supports_audio_output);
}
// The configuration isn't consulted, in keeping with the handler, which passes no configured video
// model to text().
bool makes_videos(const dovrik_api_config_t*) {
  return dovrik_api_caps_any(&dovrik_api_caps_t::supports_video);
}

// touches.writes names the argument that holds the destination, so renaming save_to_path means
// changing it here, in the schemas and in media_call_t together. is_of_use ties each tool to the
// check for a model that can do its work.
constexpr dovrik_tool_def_t media_tools[] = {
    {
        .name = "image_generate",
        .description =
            "Generate an image from a text prompt using an OpenAI-compatible image generation API "
            "(POST /v1/images/generations). The image is saved to save_to_path as a binary file. "
            "Subject to network policy and write path policy.",
        .parameters_schema = R"json({"type":"object","properties":{
"prompt":{"type":"string"},
"model":{"type":"string","description":"The configured image model by default"},
"size":{"type":"string","description":"e.g. 1024x1024"},
"quality":{"type":"string","description":"standard or hd"},
"n":{"type":"integer","default":1,"description":"Only the first image is saved"},
"save_to_path":{"type":"string"},
"dry_run":{"type":"boolean"}
},"required":["prompt","save_to_path"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_image_generate>,
        .state = NETWORK,
        .place = DOVRIK_PLACE_RARE,
        .is_of_use = makes_images,
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "media",
        .touches = {.writes = "save_to_path"},
    },
    {
        .name = "audio_speak",
        .description =
            "Generate speech audio from text using an OpenAI-compatible TTS API (POST "
            "/v1/audio/speech). The audio is saved to save_to_path as a binary file. Subject to "
            "network policy and write path policy.",
        .parameters_schema = R"json({"type":"object","properties":{
"input":{"type":"string","description":"The text to speak"},
"model":{"type":"string","description":"The configured speech model by default"},
"voice":{"type":"string"},
"response_format":{"type":"string","default":"mp3","description":"mp3, opus, aac, flac, wav or pcm"},
"save_to_path":{"type":"string"},
"dry_run":{"type":"boolean"}
},"required":["input","save_to_path"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_audio_speak>,
        .state = NETWORK,
        .place = DOVRIK_PLACE_RARE,
        .is_of_use = makes_speech,
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "media",
        .touches = {.writes = "save_to_path"},
    },
    {
        .name = "video_generate",
        .description =
            "Generate a video from a text prompt using an OpenAI-compatible video generation API "
            "(POST /v1/videos, async). Polls until the video is ready, then returns the download "
            "URL. Subject to network policy.",
        .parameters_schema = R"json({"type":"object","properties":{
"prompt":{"type":"string"},
"model":{"type":"string","description":"The session's model by default"},
"seconds":{"type":"integer"},
"save_to_path":{"type":"string","description":"Where you mean to save it with web_save"},
"timeout_ms":{"type":"integer","default":120000},
"dry_run":{"type":"boolean"}
},"required":["prompt"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_video_generate>,
        .state = NETWORK,
        .place = DOVRIK_PLACE_RARE,
        .is_of_use = makes_videos,
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "media",
        .touches = {.writes = "save_to_path"},
    },
};

}  // namespace

int dovrik_tools_register_media() {
  return dovrik_tools_register_all(media_tools, std::size(media_tools));
}
