#include "tools/files/file_access.h"

#include <fcntl.h>
#include <linux/limits.h>
#include <linux/openat2.h>
#include <strings.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <new>
#include <string>

#include "base/arena.h"
#include "base/buffer.h"
#include "platform/file_lock.h"
#include "platform/shim.h"
#include "term/keys.h"
#include "tools/permission/approval.h"
#include "tools/tool_output.h"

namespace {

constexpr size_t block_size = 256 << 10;
// Nobody looks at the diff of larger files, nor at a longer diff.
constexpr size_t max_diffed = 64 << 20, max_diff = 1 << 20;

constexpr struct {
  const char *ending, *type;
} mime_types[] = {
    {".md", "text/markdown"},   {".markdown", "text/markdown"}, {".c", "text/x-c"},
    {".h", "text/x-c"},         {".cpp", "text/x-c++"},         {".cc", "text/x-c++"},
    {".hpp", "text/x-c++"},     {".hh", "text/x-c++"},          {".py", "text/x-python"},
    {".js", "text/javascript"}, {".mjs", "text/javascript"},    {".jsx", "text/javascript"},
    {".ts", "text/typescript"}, {".tsx", "text/typescript"},    {".json", "application/json"},
    {".yaml", "text/yaml"},     {".yml", "text/yaml"},          {".toml", "application/toml"},
    {".sh", "text/x-sh"},       {".bash", "text/x-sh"},         {".zsh", "text/x-sh"},
    {".html", "text/html"},     {".htm", "text/html"},          {".css", "text/css"},
    {".rs", "text/x-rust"},     {".go", "text/x-go"},           {".java", "text/x-java"},
    {".rb", "text/x-ruby"},     {".php", "text/x-php"},         {".swift", "text/x-swift"},
    {".kt", "text/x-kotlin"},   {".xml", "text/xml"},           {".svg", "image/svg+xml"},
    {".sql", "text/x-sql"},     {".csv", "text/csv"},
};

// open() that follows no link in any part of the path.
int open_linkless(const char* path, int flags) {
  open_how how = {};
  how.flags = uint64_t(flags | O_NOFOLLOW | O_CLOEXEC);
  how.resolve = RESOLVE_NO_SYMLINKS;
  const int fd = int(syscall(SYS_openat2, AT_FDCWD, path, &how, sizeof how));
  // Old kernels and some containers don't have the call.
  return fd < 0 && (errno == ENOSYS || errno == EPERM) ? open(path, int(how.flags)) : fd;
}

// A new file beside the target, removed unless it took the target's place.
class sibling_t {
 public:
  explicit sibling_t(const char* target) : path_(target) {
    path_.resize(path_.rfind('/') + 1);  // none: npos + 1 is 0
    path_ += ".dovrik_XXXXXX";
    fd_.reset(dovrik_platform_mkstemps(path_.data(), 0));
    exists_ = bool(fd_);
  }
  ~sibling_t() {
    if (exists_) unlink(path_.c_str());
  }
  explicit operator bool() const { return exists_; }
  const char* path() const { return path_.c_str(); }

  bool write_all(std::string_view content) {
    while (!content.empty()) {
      const ssize_t n = write(fd_.get(), content.data(), content.size());
      if (n < 0 && errno == EINTR) continue;
      if (n < 0) return false;
      content.remove_prefix(size_t(n));
    }
    return true;
  }

  bool finish(mode_t mode) { return fchmod(fd_.get(), mode) == 0 && close(fd_.release()) == 0; }

  // Takes over what belongs to a file besides its content, as far as the system allows. Returns the
  // permission bits to finish with.
  mode_t inherit(const char* from, const struct stat& old) {
    const bool group = fchown(fd_.get(), gid_t(-1), old.st_gid) == 0;
    const bool owner = fchown(fd_.get(), old.st_uid, gid_t(-1)) == 0;
    fremovexattr(fd_.get(), "system.posix_acl_access");  // what the folder gives to new files
    copy_attributes(from);
    if (owner && group) return old.st_mode & 07777;
    // Another group must not get the rights of the old one.
    return group ? old.st_mode & 0777 : (old.st_mode & 0707) | (old.st_mode & 07) << 3;
  }

  bool take_place_of(const char* target) {
    if (rename(path(), target) != 0) return false;
    exists_ = false;
    return true;
  }

 private:
  void copy_attributes(const char* from) {
    const ssize_t size = llistxattr(from, nullptr, 0);
    std::string names(size_t(std::max<ssize_t>(size, 0)), '\0');
    names.resize(size_t(std::max<ssize_t>(llistxattr(from, names.data(), names.size()), 0)));
    std::string value(XATTR_SIZE_MAX, '\0');
    for (size_t at = 0; at < names.size(); at += strlen(&names[at]) + 1) {
      const char* name = &names[at];
      if (strcmp(name, "security.capability") == 0) continue;  // every change takes these away
      const ssize_t length = lgetxattr(from, name, value.data(), value.size());
      if (length >= 0) fsetxattr(fd_.get(), name, value.data(), size_t(length), 0);
    }
  }

  std::string path_;
  dovrik_fd_t fd_;
  bool exists_;
};

bool is_unchanged(const char* path, const struct stat& seen) {
  struct stat now;
  return lstat(path, &now) == 0 && now.st_dev == seen.st_dev && now.st_ino == seen.st_ino &&
         now.st_size == seen.st_size && now.st_ctim.tv_sec == seen.st_ctim.tv_sec &&
         now.st_ctim.tv_nsec == seen.st_ctim.tv_nsec;
}

bool has_content(const char* path, std::string_view content) {
  const dovrik_file_ptr_t file(dovrik_tools_open_read(path));
  struct stat status;
  if (!file || fstat(fileno(file.get()), &status) != 0 || size_t(status.st_size) != content.size())
    return false;
  dovrik_buffer_t now;
  return dovrik_tools_read_rest(file.get(), content.size(), &now) == 0 && now.view() == content;
}

}  // namespace

int dovrik_tools_resolve_path(const char* tool, const char* key, const char* written,
                              int (*check)(const char* path, const char** reason),
                              char path[DOVRIK_PATH_CAP], dovrik_arena_t* arena, char** out_text) {
  if (!*written)
    return dovrik_tools_answer(arena, out_text, DOVRIK_ERR_TOOL_SCHEMA, "missing '%s'", key);
  if (dovrik_tools_path_normalize(written, path) != 0 &&
      dovrik_platform_copy_str(path, DOVRIK_PATH_CAP, written) != int(strlen(written)))
    return dovrik_tools_answer(arena, out_text, -1, "%s: %s", tool, strerror(ENAMETOOLONG));
  const char* reason = nullptr;
  if (check(path, &reason) == 0) return 0;
  return dovrik_tools_answer(arena, out_text, DENY, "%s: %s: %s", tool, path, reason);
}

int dovrik_tools_resolve_entry(const char* tool, const char* key, const char* written,
                               char path[DOVRIK_PATH_CAP], dovrik_arena_t* arena, char** out_text) {
  if (!*written)
    return dovrik_tools_answer(arena, out_text, DOVRIK_ERR_TOOL_SCHEMA, "missing '%s'", key);
  if (dovrik_tools_path_normalize_entry(written, path) != 0)
    return dovrik_tools_answer(arena, out_text, -1, "%s: path does not resolve", tool);
  const char* reason = nullptr;
  if (dovrik_tools_path_check_entry(path, &reason) == 0) return 0;
  return dovrik_tools_answer(arena, out_text, DENY, "%s: %s: %s", tool, path, reason);
}

dovrik_tools_place_t::dovrik_tools_place_t(const char* path) {
  const std::string whole = path;
  const size_t name = whole.rfind('/') + 1;  // none: npos + 1 is 0
  folder_.reset(open_linkless(name ? whole.substr(0, name).c_str() : ".", O_PATH | O_DIRECTORY));
  path_ = "/proc/self/fd/" + std::to_string(folder_.get()) + "/" + whole.substr(name);
  if (folder_ && access("/proc/self/fd", X_OK) != 0) path_ = whole;
}

FILE* dovrik_tools_open_read(const char* path) {
  if (!path) {
    errno = EINVAL;
    return nullptr;
  }
  dovrik_fd_t fd(open_linkless(path, O_RDONLY | O_NONBLOCK));
  FILE* file = fd ? fdopen(fd.get(), "rb") : nullptr;
  if (file) fd.release();
  return file;
}

int dovrik_tools_read_rest(FILE* file, size_t max, dovrik_buffer_t* out) {
  const std::unique_ptr<char[]> block(new (std::nothrow) char[block_size]);
  if (!block) return -ENOMEM;
  for (;;) {
    dovrik_term_poll();
    if (dovrik_tools_interrupted(nullptr)) return -EINTR;
    errno = 0;
    const size_t n = fread(block.get(), 1, std::min(block_size, max), file);
    out->append({block.get(), n});
    max -= n;
    if (out->failed()) return -ENOMEM;
    if (ferror(file)) return errno ? -errno : -EIO;
    if (feof(file)) return 0;
    if (max > 0) continue;
    const int next = getc(file);
    if (next == EOF) return 0;
    ungetc(next, file);
    return -EFBIG;
  }
}

const char* dovrik_tools_file_mime_by_extension(const char* path) {
  if (const char* dot = path ? strrchr(path, '.') : nullptr)
    for (const auto& row : mime_types)
      if (strcasecmp(dot, row.ending) == 0) return row.type;
  return "text/plain";
}

dovrik_tools_file_hold_t::dovrik_tools_file_hold_t(const dovrik_tool_ctx_t* ctx, const char* path)
    : locks_(ctx ? ctx->file_locks : nullptr), path_(path) {
  if (!locks_ || dovrik_file_lock_acquire(locks_, path, nullptr) == 0) return;
  locks_ = nullptr;
  failed_ = true;
}

dovrik_tools_file_hold_t::~dovrik_tools_file_hold_t() {
  if (locks_) dovrik_file_lock_release(locks_, path_);
}

int dovrik_tools_replace_file(const char* path, std::string_view content, const struct stat* seen,
                              dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx, char** error) {
  auto fail = [&](const char* step) {
    return dovrik_tools_answer(arena, error, -1, "%s: %s: %s", path, step, strerror(errno));
  };
  const dovrik_tools_place_t place(path);
  if (!place) return fail("mkstemp");
  struct stat old;
  const bool exists = lstat(place.path(), &old) == 0;
  sibling_t next(place.path());
  if (!next) return fail("mkstemp");
  if (!next.write_all(content)) return fail("write error");
  const mode_t mode = exists ? next.inherit(place.path(), old) : 0644 & ~dovrik_fileio_umask();
  if (!next.finish(mode)) return fail("flush error");
  // Of several runs of this program that have seen the same file, one replaces it. The others wait
  // here and then find it changed.
  const dovrik_fd_t turn(open(place.path(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  for (int i = 0; turn && i < 100 && flock(turn.get(), LOCK_EX | LOCK_NB) != 0; i++) usleep(1000);
  if (seen && !is_unchanged(place.path(), *seen)) return DOVRIK_FILE_CHANGED;
  const dovrik_fd_t fresh(open(next.path(), O_RDONLY | O_CLOEXEC));
  if (!next.take_place_of(place.path())) return fail("rename");
  // Only now: a run that is killed during a long diff would leave the new file beside the old one.
  if (ctx && ctx->diff_out &&
      std::max(content.size(), exists ? size_t(old.st_size) : 0) <= max_diffed) {
    const dovrik_arena_scope_t scratch;
    auto held = [](const dovrik_fd_t& fd) { return "/proc/self/fd/" + std::to_string(fd.get()); };
    const char* diff = dovrik_tools_approval_diff_text(exists ? held(turn).c_str() : "/dev/null",
                                                       held(fresh).c_str(), scratch, path);
    if (diff && strlen(diff) <= max_diff) *ctx->diff_out = dovrik_arena_strdup(arena, diff);
  }
  return 0;
}

const char* dovrik_tools_preview_change(const char* path, std::string_view content,
                                        dovrik_arena_t* arena) {
  if (has_content(path, content)) return "";
  char scratch[DOVRIK_PATH_CAP];
  const char* diff = nullptr;
  if (dovrik_tools_approval_temp_file(content.data(), content.size(), scratch, sizeof scratch) ==
      0) {
    const dovrik_tools_place_t place(path);
    diff = dovrik_tools_approval_diff_text(place.path(), scratch, arena, path);
    unlink(scratch);
  }
  return diff ? diff : "[the diff can't be shown]\n";
}
