// api/api_media.h — the endpoints besides the conversation: embeddings, images, moderation, speech,
// transcription, files and videos.
//
// Each call is one request. It returns 0 with *out filled in the arena, -22 for a missing argument,
// or a negative code as dovrik_api_chat does. Optional texts are NULL or empty, optional numbers 0
// or NaN.
#pragma once

#include <cstddef>

#include "api/api.h"

struct dovrik_api_speech_req_t {
  const char *model{}, *input{}, *voice{};
  const char* response_format{};  // optional: "mp3", "wav", …
  double speed{};                 // optional
  const char* user{};             // optional
};

struct dovrik_api_audio_t {
  char* data;
  size_t len;
  const char* mime;  // or NULL
};

int dovrik_api_speech(const dovrik_api_config_t* config, const dovrik_api_speech_req_t* request,
                      dovrik_arena_t* arena, dovrik_api_audio_t* out);

struct dovrik_api_embed_req_t {
  const char* input{};          // one text, or
  const char* const* inputs{};  // several
  size_t input_count{};
  const char* model{};
  const char* encoding_format{};  // optional, as the rest
  int dimensions{};
  const char* user{};
};

struct dovrik_api_embedding_t {
  int index;  // of the input
  float* values;
  size_t dim;
  const char* object;  // or NULL
};

struct dovrik_api_embeddings_t {
  dovrik_api_embedding_t* items;
  size_t count;
  const char* model;  // or NULL
  int prompt_tokens;
  int total_tokens;
};

int dovrik_api_embeddings(const dovrik_api_config_t* config, const dovrik_api_embed_req_t* request,
                          dovrik_arena_t* arena, dovrik_api_embeddings_t* out);

struct dovrik_api_image_req_t {
  const char *model{}, *prompt{};
  int n{};  // optional, as the rest
  const char *size{}, *quality{}, *response_format{}, *style{}, *user{};
};

struct dovrik_api_image_t {
  const char *url, *b64_json, *revised_prompt;  // each may be NULL
};

struct dovrik_api_images_t {
  dovrik_api_image_t* images;
  size_t count;
};

int dovrik_api_image_generate(const dovrik_api_config_t* config,
                              const dovrik_api_image_req_t* request, dovrik_arena_t* arena,
                              dovrik_api_images_t* out);

struct dovrik_api_moderation_result_t {
  int flagged;
  const char** category_names;
  int* category_flags;
  const char** score_names;
  float* scores;
  int category_count;
  int score_count;
};

struct dovrik_api_moderation_t {
  dovrik_api_moderation_result_t* results;
  size_t count;
  const char *id, *model;  // each may be NULL
};

// `model` is optional.
int dovrik_api_moderate(const dovrik_api_config_t* config, const char* input, const char* model,
                        dovrik_arena_t* arena, dovrik_api_moderation_t* out);

struct dovrik_api_video_req_t {
  const char *model{}, *prompt{};
  int seconds{};       // optional
  const char* user{};  // optional
};

enum dovrik_api_video_status_t : int {
  DOVRIK_API_VIDEO_QUEUED = 0,
  DOVRIK_API_VIDEO_IN_PROGRESS = 1,
  DOVRIK_API_VIDEO_COMPLETED = 2,
  DOVRIK_API_VIDEO_FAILED = 3,
  DOVRIK_API_VIDEO_UNKNOWN = 4,
};

struct dovrik_api_video_t {
  dovrik_api_video_status_t status;
  const char *id, *url, *error;  // each but the id may be NULL
};

// Start a video job and ask how far it is.
int dovrik_api_video_create(const dovrik_api_config_t* config,
                            const dovrik_api_video_req_t* request, dovrik_arena_t* arena,
                            dovrik_api_video_t* out);
int dovrik_api_video_get(const dovrik_api_config_t* config, const char* id, dovrik_arena_t* arena,
                         dovrik_api_video_t* out);

// The next two send a regular file, whose path holds no link, in a single attempt.

// Uploads a file for use in messages and gives its id. An unchanged file is not sent again within
// an hour.
int dovrik_api_upload_file(const dovrik_api_config_t* config, const char* path,
                           const char* mime_type, const char* purpose, dovrik_arena_t* arena,
                           const char** file_id);

// The words of an audio file. The configured model writes them down when its name says that it can,
// else "whisper-1". `language` is optional.
int dovrik_api_transcribe(const dovrik_api_config_t* config, const char* path, const char* language,
                          dovrik_arena_t* arena, const char** text);
