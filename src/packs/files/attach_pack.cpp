// attach_file: puts a picture, PDF, sound or video in front of the model with its next request.
// Small files go inline, large ones are uploaded, and sound that the model can't take is written
// down.
#include <algorithm>
#include <cerrno>
#include <string>

#include "agent/attachments.h"
#include "api/api_capability.h"
#include "api/api_exchange.h"
#include "api/api_media.h"
#include "base/base64.h"
#include "base/buffer.h"
#include "base/strutils.h"
#include "packs/pack_call.h"
#include "text/mime.h"
#include "tools/files/file_access.h"
#include "tools/tool_registry.h"

namespace {

// Inline content grows by a third as base64: 8 MiB become 11184812 characters, not counting the
// head of the URI.
constexpr size_t mib = 1 << 20, max_upload = 50 * mib, max_inline = 8 * mib;

// A fifth of the room that is left in the conversation. Not for pictures, of which a model reads
// the pixels: few servers take them in any other way.
size_t inline_cap(const dovrik_tool_stats_t& stats) {
  // Without this the subtraction below could wrap around to a huge number. It also covers
  // statistics that are all zero, where nothing is known about the window.
  if (stats.token_estimate >= stats.window) return max_inline;
  const size_t bytes_per_token = stats.bytes_per_token > 0 ? size_t(stats.bytes_per_token) : 4;
  // With 150000 tokens left at 4 bytes each, a fifth is 120000 bytes, which is raised to the lower
  // bound of 256 KiB. With 1000000 tokens left it is 800000 bytes, taken as it is. The upper bound
  // keeps the result within what put_inline() is willing to load.
  return std::clamp((stats.window - stats.token_estimate) * bytes_per_token / 5, mib / 4,
                    max_inline);
}

// Counts in tenths and rounds halves up, without floating point: 1.25 MiB are 12.5 tenths, become
// 13 and read "1.3 MiB".
std::string in_mib(size_t size) {
  const size_t tenths = (size * 10 + mib / 2) / mib;
  return std::to_string(tenths / 10) + "." + std::to_string(tenths % 10) + " MiB";
}

// One call of the tool. The base is copied from the call first, so the initialisers below can
// already read ctx. After that examine() fills path, mime and size, and the other methods rely on
// them. The methods return 0 or an error code, with the answer already worded.
struct attachment_t : dovrik_pack_call_t {
  char path[DOVRIK_PATH_CAP] = "";
  const char* mime = nullptr;
  size_t size = 0;
  // NULL without a context or an endpoint. Inline attachments do without it; upload() and
  // transcribe() ask for it through check_can_send().
  const dovrik_api_config_t* api = ctx ? ctx->api : nullptr;
  dovrik_attach_queue_t* queue = ctx ? ctx->attach_queue : nullptr;
  const size_t cap = inline_cap(ctx ? ctx->stats : dovrik_tool_stats_t{});

  // Chooses the way by the kind of file, then by what the model takes, then by size. A file of
  // exactly the cap still goes inline.
  int run() {
    if (const int rc = examine()) return rc;
    // What is not known about the model counts as supported.
    const dovrik_api_caps_t* caps =
        api && dovrik_is_set(api->model) ? dovrik_api_capabilities(api->model) : nullptr;
    switch (dovrik_mime_classify(mime)) {
      case DOVRIK_MIME_IMAGE:
        if (caps && !caps->supports_vision)
          return answer(-1,
                        "attach_file: %s is an image but the current model '%s' does not support "
                        "vision input.  Switch to a vision-capable model to attach images.",
                        path, api->model);
        // Measured against the fixed limit and not against cap, since a picture has no second way:
        // too large means refused, with a command that makes a smaller one.
        if (size > max_inline)
          return answer(-1,
                        "attach_file: %s: image too large (~%s, at most %zu MiB). A smaller one "
                        "will do (e.g. %s).",
                        path, in_mib(size).c_str(), max_inline / mib, to_shrink().c_str());
        return put_inline(DOVRIK_ATTACH_IMAGE);
      case DOVRIK_MIME_DOCUMENT:
        if (caps && !caps->supports_pdf)
          return answer(
              -1,
              "attach_file: %s is a document but the current model '%s' does not support PDF/file "
              "input.  Switch to a model that supports document input to attach PDFs.",
              path, api->model);
        return size > cap ? upload() : put_inline(DOVRIK_ATTACH_FILE);
      case DOVRIK_MIME_VIDEO:
        // A video is uploaded whatever its size, so it needs an endpoint even when it is tiny.
        // Asked here, because the message of check_can_send() speaks of a file too large to go
        // inline.
        if (!api)
          return answer(-1,
                        "attach_file: %s is a video file — file upload is required but no API "
                        "config is available in this context",
                        path);
        // There is no flag for video; the one for PDF stands for file input as a whole.
        if (caps && !caps->supports_pdf)
          return answer(-1,
                        "attach_file: %s is a video file but the current model '%s' does not "
                        "support file/video input.  Switch to a model that supports file input "
                        "(e.g. a vision-capable model) to attach video.",
                        path, api->model);
        return upload();
      default:
        // Sound arrives here, as examine() has turned away the kinds from DOVRIK_MIME_TEXT on.
        // Above the cap a transcription is the one way, and its failure is the result of the call.
        if (size > cap) return transcribe();
        // For small sound a failed transcription does not end the call: the file is then queued
        // inline.
        if (caps && !caps->supports_audio_input && transcribe() == 0) return 0;
        return put_inline(DOVRIK_ATTACH_AUDIO);
    }
  }

 private:
  // Checks from the cheap to the costly, and returns 0 with path, mime and size set.
  int examine() {
    if (const int rc = resolve("attach_file", "path", dovrik_tools_path_check_proc, path))
      return rc;
    struct stat status;
    if (stat(path, &status) != 0) return answer(-1, "attach_file: %s: %s", path, strerror(errno));
    // Has to come before the type is detected from the content: opening a pipe to read it would
    // wait for a writer.
    if (!S_ISREG(status.st_mode)) return answer(-1, "attach_file: %s: not a regular file", path);
    mime = dovrik_mime_detect_path(path);
    if (!mime)
      return answer(DOVRIK_ERR_TOOL_SCHEMA, "attach_file: could not detect file type for '%s'",
                    str("path"));
    // Depends on the order of the enumeration: what can be attached stands before
    // DOVRIK_MIME_TEXT. A new kind must be put on the right side of it.
    if (dovrik_mime_classify(mime) >= DOVRIK_MIME_TEXT)
      return answer(
          DOVRIK_ERR_TOOL_SCHEMA,
          "attach_file: %s is not supported for attachment (supported: image, PDF, audio, "
          "video)%s",
          mime, strncmp(mime, "text/", 5) == 0 ? "; read_file shows a text" : "");
    size = size_t(status.st_size);
    if (size <= max_upload) return 0;
    return answer(-1, "attach_file: %s: file too large (%zu bytes, ~%s; upload cap %zu MiB)", path,
                  size, in_mib(size).c_str(), max_upload / mib);
  }

  // Words the result of a question to the queue.
  int queue_answer(int rc, const char* what) const {
    // The queue reports in negative errno values. For 0 no answer is worded, so the caller can go
    // on and word its own.
    if (rc == -EOPNOTSUPP)
      return answer(
          -1,
          "attach_file: not running inside a harness; %s attachment unavailable in this context",
          what);
    if (rc == -ENOMEM)
      return answer(-1, "attach_file: attachment queue full or arena exhausted (max %zu per round)",
                    DOVRIK_HARNESS_ATTACH_MAX);
    return rc ? answer(-1, "attach_file: queue rejected attachment (rc=%d)", rc) : 0;
  }

  // The hint travels with each kind of attachment. A type is given just for inline content; an
  // uploaded file and a transcription pass nullptr.
  int push(int kind, const char* type, const char* payload, const char* what) const {
    return queue_answer(dovrik_attach_queue_push(queue, kind, type, payload, str("hint")), what);
  }

  // Nothing is sent to the endpoint that could not be used afterwards.
  int check_can_send(const char* service, const char* what) const {
    // Asks for room before anything is sent. Otherwise a full queue would show itself after the
    // upload, when the time and the request are already spent.
    if (api) return queue_answer(dovrik_attach_queue_room(queue), what);
    return answer(-1,
                  "attach_file: %s: file too large for inline attachment (%zu bytes, ~%s; inline "
                  "cap %zu bytes) and %s is not available (no API config)",
                  path, size, in_mib(size).c_str(), cap, service);
  }

  int upload() const {
    if (const int rc = check_can_send("file upload", "file")) return rc;
    const char* id = nullptr;
    // The id is placed in the arena of the call and not in a scratch one, so it is still there
    // when push() hands it on.
    if (const int rc = dovrik_api_upload_file(api, path, mime, "vision", arena, &id))
      return answer(rc,
                    "attach_file: %s: file upload failed (rc=%d). The backend may not support the "
                    "Files API for this file type. %s",
                    path, rc, dovrik_api_last_failure());
    if (const int rc = push(DOVRIK_ATTACH_FILE_ID, nullptr, id, "file")) return rc;
    return answer(0,
                  "Attached %s (%zu bytes, %s) via file upload.  The file will be visible to the "
                  "model on the next round.",
                  path, size, mime);
  }

  int transcribe() const {
    if (const int rc = check_can_send("transcription", "transcription")) return rc;
    const char* text = nullptr;
    if (const int rc = dovrik_api_transcribe(api, path, nullptr, arena, &text))
      return answer(rc, "attach_file: %s: audio transcription failed (rc=%d): %s", path, rc,
                    dovrik_api_last_failure());
    if (const int rc = push(DOVRIK_ATTACH_TEXT, nullptr, text, "transcription")) return rc;
    return answer(0,
                  "Attached %s (%zu bytes, %s) — transcribed to text.  The transcription will be "
                  "visible to the model on the next round.",
                  path, size, mime);
  }

  // Loads the file anew under max_inline, so a file that has grown since examine() fails here
  // instead of being sent at any size.
  int put_inline(int kind) const {
    dovrik_buffer_t content;
    struct stat status;
    if (const int rc = dovrik_tools_load_file(path, max_inline, &content, &status))
      return answer(-1, "attach_file: %s: %s", path, strerror(-rc));
    // Holds both the base64 text and the URI built from it, together more than twice the size of
    // the file. They are gone when this method returns, so the queue must have its own copy of the
    // payload by then.
    const dovrik_arena_scope_t scratch;
    const char* encoded =
        dovrik_base64_encode(scratch, content.view().data(), content.size(), false);
    if (!encoded) return answer(-1, "attach_file: base64 encode failed");
    const char* uri = dovrik_arena_sprintf(scratch, "data:%s;base64,%s", mime, encoded);
    if (!uri) return answer(-1, "attach_file: out of memory building data URI");
    if (const int rc = push(kind, mime, uri, "image")) return rc;
    // The string from advice() is a temporary, which lives until the end of this whole statement,
    // and so long enough for its c_str() to be formatted. The advice is added for pictures above 2
    // MiB; a larger one than 8 MiB did not get here.
    return answer(
        0,
        "Attached %s (%zu bytes, %s).  The file will be visible to the model on the next round.%s",
        path, size, mime, kind == DOVRIK_ATTACH_IMAGE && size > 2 * mib ? advice().c_str() : "");
  }

  std::string advice() const {
    return "  Note: this image is large (~" + in_mib(size) +
           ") and will consume significant context tokens.  Consider downscaling it before "
           "attaching for better token efficiency (e.g. " +
           to_shrink() + ").";
  }

  // A command that leaves the original alone by writing to a second name. "/tmp/big.png" gives
  // "/tmp/big-small.png".
  std::string to_shrink() const {
    std::string smaller = path;
    const size_t dot = smaller.rfind('.');
    // A dot counts if it stands behind the last slash. In "/a.b/pic" it belongs to the folder, so
    // the addition goes to the end: "/a.b/pic-small".
    smaller.insert(dot != smaller.npos && dot > smaller.rfind('/') ? dot : smaller.size(),
                   "-small");
    return std::string("'convert ") + path + " -resize 1024x1024 " + smaller + "'";
  }
};

int dovrik_tool_attach_file(const dovrik_pack_call_t& call) {
  return attachment_t{call}.run();
}

// The schema demands just the path. The handler is made from dovrik_tool_attach_file, which builds
// a fresh attachment_t per call, so no state is carried from one call to the next except in the
// queue.
constexpr dovrik_tool_def_t attach_file = {
    .name = "attach_file",
    .description =
        "Attach a local file (image / PDF / audio / video) to the next LLM round.  The file is "
        "sent as a multimodal input part on the synthetic next-user-turn message; the current tool "
        "result returns a confirmation string.  MIME type is auto-detected from magic bytes (with "
        "extension fallback).  Small files (≤ 8 MiB) are sent inline as base64 data URIs; an "
        "image must be one.  Other large files are uploaded via the Files API (POST /v1/files) and "
        "referenced by file_id when an API config is available.  Audio files on models without "
        "audio input support are "
        "automatically transcribed to text via Whisper.  The model must support the corresponding "
        "input modality (vision for images/PDF/video, audio for audio) — unsupported modalities "
        "will see a stderr warning at round start and the attachment will be silently dropped.",
    .parameters_schema = R"json({"type":"object","properties":{
"path":{"type":"string","description":"Absolute or CWD-relative path to a file (image: .png/.jpg/.jpeg/.gif/.webp/.bmp, PDF: .pdf, audio: .wav/.mp3/.ogg/.flac, video: .mp4/.webm).  Large files are uploaded via the Files API when available; audio on non-audio-capable models is transcribed to text."},
"hint":{"type":"string","description":"Optional caption emitted as the leading text part of the synthetic next-user-turn message."}
},"required":["path"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_attach_file>,
    .state = FS_READ,
    .concurrency_safe = true,
    .one_at_a_time = true,  // the queue has no lock
    .is_read_only = true,
    .permission_group = "read",
    .touches = {.reads = "path"},
};

}  // namespace

int dovrik_tools_register_attach_file() {
  return dovrik_tools_register_all(&attach_file, 1);
}
