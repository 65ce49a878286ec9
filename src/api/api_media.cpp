/*
 * Sends the requests for speech, embeddings, pictures, moderation and videos, and turns the
 * answers into plain structures. Each entry point checks its arguments, clears the result, writes
 * a JSON body and hands it to the exchange together with a function that reads the answer. Bodies
 * live in a scratch arena that ends with the call, while text and arrays of the result are copied
 * into the caller's arena. Speech goes its own way, since its answer is sound and not JSON: a
 * check at the end of the exchange sorts out errors that look like success.
 */
#include "api/api_media.h"

#include <cerrno>
#include <cstring>
#include <string>
#include <string_view>

#include "api/api_dialect.h"
#include "api/api_exchange.h"
#include "api/api_writer.h"
#include "base/arena.h"
#include "base/json.h"
#include "base/split.h"
#include "base/strutils.h"
#include "base/url_escape.h"

namespace {

// --- Requests ---

// Newer models send pictures in one format only, and refuse to be told.
char* without_format(const dovrik_api_reply_t* reply, const char* sent, dovrik_arena_t* arena,
                     void*) {
  constexpr std::string_view member = R"(,"response_format":")";
  std::string body = sent ? sent : "";
  const size_t at = body.find(member);
  // Gives NULL when the body has no such member or the refusal is about something else. Text
  // inside a prompt can't match, because its quotes are escaped in JSON. The comma in the pattern
  // works as the member is never written first.
  if (at == body.npos || !strstr(reply->body, "response_format")) return nullptr;
  // Erases from the comma through the closing quote of the value.
  // {"prompt":"x","response_format":"url"} becomes {"prompt":"x"}, which is still valid JSON.
  return dovrik_arena_strdup(arena,
                             body.erase(at, body.find('"', at + member.size()) + 1 - at).c_str());
}

// Posts the object whose members `write` writes; `read` takes the answer.
template <class Write, class Read>
int post(const dovrik_api_config_t* config, const char* path, const char* model, Write write,
         Read read) {
  // Has to live until the exchange returns, because the body lies in it. Whatever read wants to
  // keep must go to another arena.
  const dovrik_arena_scope_t scratch;
  char* body = dovrik_api_make_body(scratch, write);
  if (!body) return DOVRIK_ERR_API_REQUEST;
  return dovrik_api_exchange_json(
      config, {.path = path, .body = body, .model = model, .on_refusal = without_format}, read);
}

// --- Answers ---

// A member that is text, else NULL.
const char* copy_text(dovrik_arena_t* arena, const dovrik_json_t* object, const char* key) {
  return dovrik_arena_strdup(arena, dovrik_json_str(dovrik_json_object_get(object, key), nullptr));
}

// Reads each element of an array with `read`, which returns 0 or the code to give up with.
template <class T, class Read>
int read_array(dovrik_arena_t* arena, const dovrik_json_t* array, T** out, size_t* count,
               Read read) {
  // A missing array is an answer of the wrong shape, while an empty one is fine and gives a count
  // of 0.
  if (!array || array->type != DOVRIK_JSON_ARRAY) return DOVRIK_ERR_API_PARSE;
  const size_t n = array->array.count;
  T* const items = dovrik_arena_array<T>(arena, n);
  if (n > 0 && !items) return DOVRIK_ERR_API_REQUEST;
  // The first element that fails ends the reading. out and count are set after the loop, so they
  // don't show a half-filled array.
  for (size_t i = 0; i < n; i++)
    if (const int rc = read(&array->array.items[i], i, &items[i])) return rc;
  *out = items;
  *count = n;
  return 0;
}

int dovrik_api_parse_embeddings(const dovrik_json_t* root, dovrik_arena_t* arena,
                                dovrik_api_embeddings_t* out) {
  const auto read_value = [](const dovrik_json_t* node, size_t, float* value) {
    *value = static_cast<float>(dovrik_json_num(node, 0));
    return 0;
  };
  // Passes its own array on to read_array, which also sets dim to the number of values. An item
  // without an array of values thus fails the whole answer.
  const auto read_item = [&](const dovrik_json_t* node, size_t i, dovrik_api_embedding_t* item) {
    const dovrik_json_t* index = dovrik_json_object_get(node, "index");
    // Without an index from the server the position in the array serves. Items stay in the order
    // they came in, whatever their index says.
    item->index = index ? dovrik_api_to_int(index) : static_cast<int>(i);
    item->object = copy_text(arena, node, "object");
    return read_array(arena, dovrik_json_object_get(node, "embedding"), &item->values, &item->dim,
                      read_value);
  };
  const dovrik_json_t* usage = dovrik_json_object_get(root, "usage");
  out->model = copy_text(arena, root, "model");
  out->prompt_tokens = dovrik_api_to_int(dovrik_json_object_get(usage, "prompt_tokens"));
  out->total_tokens = dovrik_api_to_int(dovrik_json_object_get(usage, "total_tokens"));
  return read_array(arena, dovrik_json_object_get(root, "data"), &out->items, &out->count,
                    read_item);
}

int dovrik_api_parse_images(const dovrik_json_t* root, dovrik_arena_t* arena,
                            dovrik_api_images_t* out) {
  // The texts are assigned by position, so their order must match the fields of the structure. A
  // picture may have either a url or its data, and the absent one is NULL.
  return read_array(arena, dovrik_json_object_get(root, "data"), &out->images, &out->count,
                    [arena](const dovrik_json_t* node, size_t, dovrik_api_image_t* image) {
                      *image = {copy_text(arena, node, "url"), copy_text(arena, node, "b64_json"),
                                copy_text(arena, node, "revised_prompt")};
                      return 0;
                    });
}

// Takes an object apart into its names and values.
template <class T, class Read>
int read_members(dovrik_arena_t* arena, const dovrik_json_t* object, const char*** names,
                 T** values, int* count, Read read) {
  // A missing or empty object is no error; names, values and count are then left as they were.
  if (!object || object->type != DOVRIK_JSON_OBJECT || object->object.count == 0) return 0;
  const size_t n = object->object.count;
  *names = dovrik_arena_array<const char*>(arena, n);
  *values = dovrik_arena_array<T>(arena, n);
  if (!*names || !*values) return DOVRIK_ERR_API_REQUEST;
  // Names and values are parallel arrays: entry i of one belongs to entry i of the other. count is
  // set last, after every name has been copied.
  for (size_t i = 0; i < n; i++) {
    const dovrik_json_member_t& member = object->object.members[i];
    (*names)[i] = dovrik_arena_strdup(arena, member.key);
    (*values)[i] = read(&member.value);
    if (!(*names)[i]) return DOVRIK_ERR_API_REQUEST;
  }
  *count = static_cast<int>(n);
  return 0;
}

int dovrik_api_parse_moderation(const dovrik_json_t* root, dovrik_arena_t* arena,
                                dovrik_api_moderation_t* out) {
  const auto read_flag = [](const dovrik_json_t* node) { return dovrik_json_bool(node, 0); };
  const auto read_score = [](const dovrik_json_t* node) {
    return static_cast<float>(dovrik_json_num(node, 0));
  };
  const auto read_result = [&](const dovrik_json_t* node, size_t,
                               dovrik_api_moderation_result_t* result) -> int {
    // Checked first, since everything below looks up members. What is missing inside the object is
    // tolerated, and a missing flag reads as 0.
    if (node->type != DOVRIK_JSON_OBJECT) return DOVRIK_ERR_API_PARSE;
    result->flagged = read_flag(dovrik_json_object_get(node, "flagged"));
    const int rc =
        read_members(arena, dovrik_json_object_get(node, "categories"), &result->category_names,
                     &result->category_flags, &result->category_count, read_flag);
    // Flags and scores keep separate lists of names, as the server sends two objects. A score is
    // therefore to be found by its name and not by the position of a category.
    return rc ? rc
              : read_members(arena, dovrik_json_object_get(node, "category_scores"),
                             &result->score_names, &result->scores, &result->score_count,
                             read_score);
  };
  out->id = copy_text(arena, root, "id");
  out->model = copy_text(arena, root, "model");
  return read_array(arena, dovrik_json_object_get(root, "results"), &out->results, &out->count,
                    read_result);
}

dovrik_api_video_status_t read_status(const dovrik_json_t* node) {
  // The order must be that of the enum, because the position becomes the value: "in_progress" is
  // found at 1 and returned as 1.
  static constexpr std::string_view name_list[] = {"queued", "in_progress", "completed", "failed"};
  const std::string_view name = dovrik_json_str(node, "");
  // The bound is tested before the list is read, so an unknown or missing name stops at
  // DOVRIK_API_VIDEO_UNKNOWN. That constant must not exceed the length of the list.
  int status = 0;
  while (status < DOVRIK_API_VIDEO_UNKNOWN && name_list[status] != name) status++;
  return static_cast<dovrik_api_video_status_t>(status);
}

int dovrik_api_parse_video(const dovrik_json_t* root, dovrik_arena_t* arena,
                           dovrik_api_video_t* out) {
  // Nothing can be asked about a video without an id, so such an answer counts as malformed.
  if (!dovrik_json_str(dovrik_json_object_get(root, "id"), nullptr)) return DOVRIK_ERR_API_PARSE;
  *out = {read_status(dovrik_json_object_get(root, "status")), copy_text(arena, root, "id"),
          copy_text(arena, root, "url"), copy_text(arena, root, "error")};
  // Some servers wrap the reason into an error object.
  if (!out->error) out->error = copy_text(arena, dovrik_json_object_get(root, "error"), "message");
  // The id was there at the top, so a NULL now means that copying it failed.
  return out->id ? 0 : DOVRIK_ERR_API_REQUEST;
}

// --- Speech ---

const char* dovrik_api_audio_mime(const char* format) {
  static constexpr struct {
    std::string_view format;
    const char* mime;
  } formats[] = {{"opus", "audio/ogg"},
                 {"aac", "audio/aac"},
                 {"flac", "audio/flac"},
                 {"wav", "audio/wav"},
                 {"pcm", "audio/pcm"}};
  // A format that is missing or not in the list, "mp3" among them, gets the type for MPEG audio.
  for (const auto& known : formats)
    if (format && known.format == format) return known.mime;
  return "audio/mpeg";
}

// Sound, unless it is JSON, the report of an error in whatever shape, or a page such as a network
// has for its login.
int check_sound(int rc, dovrik_api_reply_t* reply, void* user) {
  // An earlier failure passes through unchanged; the tests below are for answers that went well so
  // far.
  if (rc != 0) return rc;
  if (reply->body_len == 0) return DOVRIK_ERR_API_PARSE;
  const auto arena = static_cast<dovrik_arena_t*>(user);
  // Both signs are needed: the text type and a first character < after white space. Sound under a
  // wrong type is let through that way.
  if (std::string_view(reply->content_type).starts_with("text/") &&
      dovrik_trimmed({reply->body, reply->body_len}, DOVRIK_WHITE_SPACE).starts_with('<')) {
    // Replaces the page by a sentence, so that a report made from the reply doesn't print HTML.
    // The literal lives as long as the program does.
    reply->body = "a web page came in the place of sound";
    reply->body_len = strlen(reply->body);
    return DOVRIK_ERR_API_PARSE;
  }
  dovrik_json_t* root;
  // Sound may happen to begin with a brace, so only a body that also parses as JSON is turned
  // down. The test for an empty body above makes it possible to read the first byte.
  if (*reply->body != '{' || dovrik_json_parse({reply->body, reply->body_len}, arena, &root) != 0)
    return 0;
  // JSON is never taken for sound: when no error can be read from it, the code for a malformed
  // answer stands in.
  return dovrik_api_reply_error(root, arena, reply) ?: int{DOVRIK_ERR_API_PARSE};
}

int dovrik_api_speech_result(const dovrik_api_reply_t& reply, const char* format,
                             dovrik_arena_t* arena, dovrik_api_audio_t* out) {
  // The server's own word on the type comes first, as it may send another format than the one
  // asked for.
  const char* mime = *reply.content_type ? reply.content_type : dovrik_api_audio_mime(format);
  // The reply lies in the caller's scratch arena, so the bytes are copied. They get no terminator
  // and may contain zeros, which makes the length part of the result.
  char* const data = static_cast<char*>(dovrik_arena_push(arena, reply.body_len));
  if (!data) return DOVRIK_ERR_API_REQUEST;
  memcpy(data, reply.body, reply.body_len);
  *out = {data, reply.body_len, dovrik_arena_strdup(arena, mime)};
  return 0;
}

}  // namespace

int dovrik_api_speech(const dovrik_api_config_t* config, const dovrik_api_speech_req_t* request,
                      dovrik_arena_t* arena, dovrik_api_audio_t* out) {
  if (!config || !request || !arena || !out || !dovrik_is_set(request->model) ||
      !dovrik_is_set(request->input) || !dovrik_is_set(request->voice))
    return -EINVAL;
  *out = {};
  // Holds the body, the reply and the JSON that check_sound parses, and lasts until the sound has
  // been copied out.
  const dovrik_arena_scope_t scratch;
  char* body = dovrik_api_make_body(scratch, [request](const dovrik_api_writer_t& w) {
    w.text("model", request->model);
    w.text("input", request->input);
    w.text("voice", request->voice);
    w.opt_text("response_format", request->response_format);
    w.opt_number("speed", request->speed);
    w.opt_text("user", request->user);
  });
  if (!body) return DOVRIK_ERR_API_REQUEST;
  // Doesn't go through post, which expects JSON back. user hands the scratch arena to check_sound.
  const dovrik_api_exchange_t exchange = {.path = "/audio/speech",
                                          .body = body,
                                          .model = request->model,
                                          .direct = true,  // for the content type
                                          .on_end = check_sound,
                                          .user = scratch};
  dovrik_api_reply_t reply;
  // check_sound has run by now, so a page or a JSON error under a good status ends here and
  // doesn't reach the copy.
  if (const int rc = dovrik_api_exchange(config, &exchange, scratch, &reply)) return rc;
  return dovrik_api_speech_result(reply, request->response_format, arena, out);
}

int dovrik_api_embeddings(const dovrik_api_config_t* config, const dovrik_api_embed_req_t* request,
                          dovrik_arena_t* arena, dovrik_api_embeddings_t* out) {
  // A list takes precedence over the single input, which may then be missing. Computed before the
  // check, it has to test request itself.
  const bool several = request && request->inputs && request->input_count > 0;
  if (!config || !request || !arena || !out || !dovrik_is_set(request->model) ||
      (!several && !dovrik_is_set(request->input)))
    return -EINVAL;
  *out = {};
  const auto write = [=](const dovrik_api_writer_t& w) {
    w.text("model", request->model);
    if (several) {
      w.open_array("input");
      // A NULL entry is sent as an empty string and not skipped, so that the positions in the
      // answer still match those in inputs: "a", NULL, "b" keeps "b" at index 2.
      for (size_t i = 0; i < request->input_count; i++)
        dovrik_json_buf_string(w.w, request->inputs[i] ? request->inputs[i] : "");
      w.close_array();
    } else {
      w.text("input", request->input);
    }
    w.opt_count("dimensions", request->dimensions);
    w.opt_text("encoding_format", request->encoding_format);
    w.opt_text("user", request->user);
  };
  return post(config, "/embeddings", request->model, write, [=](const dovrik_json_t* root) {
    return dovrik_api_parse_embeddings(root, arena, out);
  });
}

int dovrik_api_image_generate(const dovrik_api_config_t* config,
                              const dovrik_api_image_req_t* request, dovrik_arena_t* arena,
                              dovrik_api_images_t* out) {
  if (!config || !request || !arena || !out || !dovrik_is_set(request->model) ||
      !dovrik_is_set(request->prompt))
    return -EINVAL;
  *out = {};
  // If the server refuses response_format, post has the means to offer the same body without it;
  // the other members stay as written.
  const auto write = [request](const dovrik_api_writer_t& w) {
    w.text("model", request->model);
    w.text("prompt", request->prompt);
    w.opt_count("n", request->n);
    w.opt_text("size", request->size);
    w.opt_text("quality", request->quality);
    w.opt_text("response_format", request->response_format);
    w.opt_text("style", request->style);
    w.opt_text("user", request->user);
  };
  return post(config, "/images/generations", request->model, write,
              [=](const dovrik_json_t* root) { return dovrik_api_parse_images(root, arena, out); });
}

int dovrik_api_moderate(const dovrik_api_config_t* config, const char* input, const char* model,
                        dovrik_arena_t* arena, dovrik_api_moderation_t* out) {
  // The model is optional here, unlike in the other requests that carry a body, and is left out
  // when it isn't given.
  if (!config || !dovrik_is_set(input) || !arena || !out) return -EINVAL;
  *out = {};
  const auto write = [=](const dovrik_api_writer_t& w) {
    w.text("input", input);
    w.opt_text("model", model);
  };
  return post(config, "/moderations", model, write, [=](const dovrik_json_t* root) {
    return dovrik_api_parse_moderation(root, arena, out);
  });
}

int dovrik_api_video_create(const dovrik_api_config_t* config,
                            const dovrik_api_video_req_t* request, dovrik_arena_t* arena,
                            dovrik_api_video_t* out) {
  if (!config || !request || !arena || !out || !dovrik_is_set(request->model) ||
      !dovrik_is_set(request->prompt))
    return -EINVAL;
  *out = {};
  const auto write = [request](const dovrik_api_writer_t& w) {
    w.text("model", request->model);
    w.text("prompt", request->prompt);
    w.opt_count("seconds", request->seconds);
    w.opt_text("user", request->user);
  };
  // The answer describes a job that may still be queued or in progress; its id is what
  // dovrik_api_video_get takes to ask again.
  return post(config, "/videos", request->model, write,
              [=](const dovrik_json_t* root) { return dovrik_api_parse_video(root, arena, out); });
}

int dovrik_api_video_get(const dovrik_api_config_t* config, const char* id, dovrik_arena_t* arena,
                         dovrik_api_video_t* out) {
  if (!config || !dovrik_is_set(id) || !arena || !out) return -EINVAL;
  *out = {};
  // Escaping keeps an id with a slash or a question mark within its one segment of the path. "a/b"
  // becomes "a%2Fb" and doesn't address something else.
  const std::string path = "/videos/" + dovrik_web_url_encode(id);
  // path is a named variable because the exchange gets just a pointer to its characters, which
  // must last for the whole call.
  return dovrik_api_exchange_json(config, {.path = path.c_str()}, [=](const dovrik_json_t* root) {
    return dovrik_api_parse_video(root, arena, out);
  });
}
