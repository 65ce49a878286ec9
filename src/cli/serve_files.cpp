#include "cli/serve_files.h"

#include <sys/stat.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <string>

#include "base/arena.h"
#include "platform/shim.h"

namespace {

constexpr off_t max_buffered = 256 << 10;

const char* content_type(std::string_view path) {
  static constexpr struct {
    std::string_view extension;
    const char* type;
  } types[] = {
      {".html", "text/html; charset=utf-8"},
      {".htm", "text/html; charset=utf-8"},
      {".css", "text/css; charset=utf-8"},
      {".js", "application/javascript"},
      {".json", "application/json"},
      {".txt", "text/plain; charset=utf-8"},
      {".svg", "image/svg+xml"},
      {".png", "image/png"},
      {".jpg", "image/jpeg"},
      {".jpeg", "image/jpeg"},
      {".gif", "image/gif"},
      {".bmp", "image/bmp"},
      {".ico", "image/x-icon"},
      {".wasm", "application/wasm"},
  };
  for (const auto& row : types)
    if (path.ends_with(row.extension)) return row.type;
  return "application/octet-stream";
}

// Opens a path step by step and follows no link behind its first `trusted` bytes, so that nobody
// can lead it elsewhere between a check and the opening. ELOOP or ENOTDIR at a link.
dovrik_fd_t open_without_links(const std::string& path, size_t trusted) {
  dovrik_fd_t folder;
  size_t start = 0;
  const auto next = [&](size_t end, int flags) {
    return dovrik_fd_t(openat(folder ? folder.get() : AT_FDCWD,
                              path.substr(start, end - start).c_str(),
                              flags | O_NOFOLLOW | O_CLOEXEC));
  };
  for (size_t name = trusted;;) {
    name = path.find_first_not_of('/', name);
    if (folder) start = name;
    const size_t end = path.find('/', name);
    if (end == path.npos) return next(end, O_RDONLY | O_NONBLOCK | O_NOCTTY);
    if (!(folder = next(end, O_PATH | O_DIRECTORY))) return folder;
    name = end;
  }
}

bool is_inside(const std::string& root, const char* real) {
  return (std::string(real) + "/").starts_with(root + "/");
}

// Whether a path that names nothing has left the root by the time it breaks off.
bool breaks_off_outside(const std::string& root, const std::string& path) {
  bool outside = false;
  char real[PATH_MAX];
  for (size_t end = root.size();
       (end = path.find('/', end + 1)) != path.npos && realpath(path.substr(0, end).c_str(), real);)
    outside = !is_inside(root, real);
  return outside;
}

// `path` begins with `root`, and neither ends with "/". EACCES for what lies outside, and for what
// would: nobody learns which names exist there.
dovrik_fd_t open_inside(const std::string& root, const std::string& path) {
  dovrik_fd_t file = open_without_links(path, root.size());
  if (file || (errno != ELOOP && errno != ENOTDIR)) return file;
  char real[PATH_MAX];
  const int error = realpath(path.c_str(), real) ? 0 : errno;
  if (error == 0 && is_inside(root, real)) return open_without_links(real, root.size());
  errno = error == 0 || breaks_off_outside(root, path) ? EACCES : error;
  return file;
}

bool is_folder(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

// 200 with the file and its status, or the status code of the refusal.
int find_file(const std::string& root, std::string* path, dovrik_fd_t* file, struct stat* status) {
  const bool is_index = path->ends_with('/');
  if (is_index) *path += "index.html";
  if (path->size() >= PATH_MAX) return 404;
  *file = open_inside(root, *path);
  const int error = *file && fstat(file->get(), status) == 0 ? 0 : errno;
  if (error == 0 && S_ISREG(status->st_mode)) return 200;
  if (!is_index && is_folder(*path)) return find_file(root, &path->append("/"), file, status);
  if (error == EMFILE || error == ENFILE || error == ENOMEM || error == EIO) return 500;
  return error == EACCES ? 403 : 404;
}

int send_small(int fd, size_t size, dovrik_httpd_response_t* resp) {
  char* bytes = static_cast<char*>(dovrik_arena_push(resp->arena, std::max<size_t>(size, 1)));
  if (!bytes) return -1;
  for (size_t done = 0; done < size;) {
    const ssize_t got = read(fd, bytes + done, size - done);
    if (got <= 0) return -1;
    done += got;
  }
  return dovrik_httpd_set_body(resp, bytes, size);
}

}  // namespace

int dovrik_cli_serve_static_handler(const dovrik_httpd_request_t* req,
                                    dovrik_httpd_response_t* resp, void* user) {
  const bool head_only = strcmp(req->method, "HEAD") == 0;
  if (!head_only && strcmp(req->method, "GET") != 0) {
    dovrik_httpd_set_status(resp, 405);
    return dovrik_httpd_set_header(resp, "Allow", "GET, HEAD");
  }
  std::string root = static_cast<const char*>(user);
  if (root == "/") root.clear();
  std::string path = root + req->path;
  dovrik_fd_t file;
  struct stat status;
  if (const int code = find_file(root, &path, &file, &status); code != 200)
    return dovrik_httpd_set_status(resp, code);

  dovrik_httpd_set_header(resp, "Content-Type", content_type(path));
  if (head_only) return dovrik_httpd_set_body(resp, nullptr, status.st_size);
  if (status.st_size <= max_buffered) return send_small(file.get(), status.st_size, resp);
  if (dovrik_httpd_stream_begin(resp) != 0) return -1;
  return dovrik_httpd_stream_file(resp, file.release(), status.st_size);
}
