// The two endpoints that take a file.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "api/api_exchange.h"
#include "api/api_media.h"
#include "base/arena.h"
#include "base/fnv1a.h"
#include "base/json.h"
#include "base/strutils.h"
#include "platform/linkless.h"
#include "platform/shim.h"
#include "term/output.h"

namespace {

constexpr size_t kept_uploads = 8;
constexpr int64_t upload_life_ms = 3600 * 1000;

// Tells whether a file is still what it was.
struct version_t {
  int64_t size, seconds, nanoseconds;
  bool operator==(const version_t&) const = default;
};

version_t version_of(const struct stat& st) {
  return {st.st_size, st.st_mtim.tv_sec, st.st_mtim.tv_nsec};
}

struct file_t {
  std::unique_ptr<char, decltype([](char* data) { free(data); })> data;
  version_t version;
};

// Regular files only, and not through a link, which may lead to what nobody meant to send.
bool dovrik_api_read_file(const char* path, file_t* out) {
  const dovrik_fd_t fd(dovrik_linkless_open(path, O_RDONLY | O_NONBLOCK));
  struct stat st;
  if (!fd || fstat(fd.get(), &st) != 0 || !S_ISREG(st.st_mode)) return false;
  const size_t size = static_cast<size_t>(st.st_size);
  out->version = version_of(st);
  out->data.reset(static_cast<char*>(malloc(size + 1)));
  size_t len = 0;
  for (ssize_t n = 1; out->data && n != 0 && len <= size;) {
    n = read(fd.get(), out->data.get() + len, size + 1 - len);
    if (n > 0) len += static_cast<size_t>(n);
    if (n < 0 && errno != EINTR) return false;
  }
  return out->data && len == size;
}

// --- Files that the server has already ---

struct upload_t {
  std::string key;
  version_t version;
  std::string file_id;
  int64_t stored_at;  // monotonic
};

std::mutex g_lock;
std::vector<upload_t>& uploads() {  // the oldest first
  static auto* const list = new std::vector<upload_t>;
  return *list;
}

// An id is only good for the account and the purpose that it was made for.
std::string upload_key(const dovrik_api_config_t* config, const char* path, const char* purpose) {
  const char* key = config->api_key ? config->api_key : "";
  const uint64_t account = dovrik_fnv1a64(DOVRIK_FNV1A64_BASIS, key, strlen(key));
  return std::to_string(account) + "\n" + config->api_base + "\n" + purpose + "\n" + path;
}

// The id of an unchanged file in the arena, else NULL.
const char* find_upload(const std::string& key, const char* path, dovrik_arena_t* arena) {
  struct stat st;
  if (stat(path, &st) != 0) return nullptr;
  const std::lock_guard lock(g_lock);
  const int64_t now = dovrik_platform_monotonic_ms();
  std::erase_if(uploads(), [now](const auto& u) { return now - u.stored_at > upload_life_ms; });
  for (const upload_t& upload : uploads())
    if (upload.key == key && upload.version == version_of(st))
      return dovrik_arena_strdup(arena, upload.file_id.c_str());
  return nullptr;
}

void keep_upload(const std::string& key, const version_t& version, const char* file_id) {
  const std::lock_guard lock(g_lock);
  std::erase_if(uploads(), [&key](const auto& upload) { return upload.key == key; });
  if (uploads().size() == kept_uploads) uploads().erase(uploads().begin());
  uploads().push_back({key, version, file_id, dovrik_platform_monotonic_ms()});
}

// --- The exchange ---

dovrik_http_part_t field(const char* name, const char* text) {
  return {name, nullptr, "text/plain", text, strlen(text)};
}

dovrik_http_part_t file_part(const char* path, const char* type, const file_t& file) {
  const char* slash = strrchr(path, '/');
  return {"file", slash ? slash + 1 : path, type, file.data.get(),
          static_cast<size_t>(file.version.size)};
}

// Sends the parts and takes the member `key` out of the answer. `call` names the call to the user.
int send_parts(const dovrik_api_config_t* config, const char* call, const char* path,
               const std::vector<dovrik_http_part_t>& parts, const char* key, dovrik_arena_t* arena,
               const char** out) {
  const dovrik_api_exchange_t exchange = {.path = path,
                                          .parts = parts.data(),
                                          .part_count = parts.size(),
                                          .persistence = DOVRIK_API_ONCE};
  const int rc = dovrik_api_exchange_json(config, exchange, [=](const dovrik_json_t* root) -> int {
    const char* text = dovrik_json_str(dovrik_json_object_get(root, key), "");
    if (!*text) return DOVRIK_ERR_API_PARSE;
    *out = dovrik_arena_strdup(arena, text);
    return *out ? 0 : DOVRIK_ERR_API_REQUEST;
  });
  if (rc == DOVRIK_ERR_API_PARSE)
    dovrik_out_printf(stderr, "[api] %s: response missing '%s' field\n", call, key);
  return rc;
}

// The configured model usually holds the conversation and can't do this.
const char* transcriber(const dovrik_api_config_t* config) {
  for (const char* part : {"whisper", "transcribe"})
    if (config->model && strstr(config->model, part)) return config->model;
  return "whisper-1";
}

int unreadable(const char* call, const char* path) {
  dovrik_out_printf(stderr, "[api] %s: cannot read '%s'\n", call, path);
  return DOVRIK_ERR_API_REQUEST;
}

}  // namespace

int dovrik_api_upload_file(const dovrik_api_config_t* config, const char* path,
                           const char* mime_type, const char* purpose, dovrik_arena_t* arena,
                           const char** file_id) {
  if (!config || !dovrik_is_set(config->api_base) || !dovrik_is_set(path) ||
      !dovrik_is_set(mime_type) || !dovrik_is_set(purpose) || !arena || !file_id)
    return -EINVAL;
  const std::string key = upload_key(config, path, purpose);
  *file_id = find_upload(key, path, arena);
  if (*file_id) return 0;
  file_t file;
  if (!dovrik_api_read_file(path, &file)) return unreadable("upload_file", path);
  const int rc = send_parts(config, "upload_file", "/files",
                            {field("purpose", purpose), file_part(path, mime_type, file)}, "id",
                            arena, file_id);
  if (rc == 0) keep_upload(key, file.version, *file_id);
  return rc;
}

int dovrik_api_transcribe(const dovrik_api_config_t* config, const char* path, const char* language,
                          dovrik_arena_t* arena, const char** text) {
  if (!config || !dovrik_is_set(path) || !arena || !text) return -EINVAL;
  *text = nullptr;
  file_t file;
  if (!dovrik_api_read_file(path, &file)) return unreadable("transcribe", path);
  std::vector<dovrik_http_part_t> parts = {file_part(path, "application/octet-stream", file),
                                           field("model", transcriber(config))};
  if (dovrik_is_set(language)) parts.push_back(field("language", language));
  return send_parts(config, "transcribe", "/audio/transcriptions", parts, "text", arena, text);
}
