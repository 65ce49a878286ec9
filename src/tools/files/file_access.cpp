/*
 * Opens, reads, locks, replaces and compares files for the tools. Opening goes through calls that
 * refuse links, and an open descriptor then serves as the name for code that takes only paths.
 * Reading is done in blocks with a size limit and can be interrupted. Replacing is left to a
 * staging object, and the preview writes the new content to a temporary file and diffs against
 * that.
 */
#include "tools/files/file_access.h"

#include <fcntl.h>
#include <strings.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <new>
#include <string>

#include "base/arena.h"
#include "base/buffer.h"
#include "platform/file_lock.h"
#include "platform/linkless.h"
#include "platform/shim.h"
#include "term/keys.h"
#include "tools/files/change_diff.h"
#include "tools/files/staging.h"
#include "tools/permission/approval.h"
#include "tools/tool_output.h"

namespace {

constexpr size_t block_size = 256 << 10;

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

// A name for what is open. Where /proc is missing there is none but its path.
std::string name_of(const dovrik_fd_t& fd, const std::string& path) {
  const bool has_names = !fd || access("/proc/self/fd", X_OK) == 0;
  return has_names ? "/proc/self/fd/" + std::to_string(fd.get()) : path;
}

bool has_content(const char* path, std::string_view content) {
  const dovrik_file_ptr_t file(dovrik_tools_open_read(path));
  struct stat status;
  // Different sizes settle the question without reading. If the file grows after this, the read
  // below ends with -EFBIG, which counts as different content too.
  if (!file || fstat(fileno(file.get()), &status) != 0 || size_t(status.st_size) != content.size())
    return false;
  dovrik_buffer_t now;
  return dovrik_tools_read_rest(file.get(), content.size(), &now) == 0 && now.view() == content;
}

}  // namespace

dovrik_tools_place_t::dovrik_tools_place_t(const char* path) {
  const std::string whole = path;
  const size_t name = whole.rfind('/') + 1;  // none: npos + 1 is 0
  // The slash stays with the folder, so "/x" gives "/" and not an empty name. "a/b" gives "a/" and
  // "b", and a bare "b" is looked up in ".".
  const std::string folder = name ? whole.substr(0, name) : ".";
  folder_.reset(dovrik_linkless_open(folder.c_str(), O_PATH | O_DIRECTORY));
  path_ = name_of(folder_, folder) + "/" + whole.substr(name);
}

// path_ is made from fd_, so fd_ has to stay declared before it in the class.
dovrik_tools_held_t::dovrik_tools_held_t(const char* path)
    : fd_(dovrik_linkless_open(path, O_PATH)), path_(name_of(fd_, path)) {}

FILE* dovrik_tools_open_read(const char* path) {
  if (!path) {
    errno = EINVAL;
    return nullptr;
  }
  dovrik_fd_t fd(dovrik_linkless_open(path, O_RDONLY | O_NONBLOCK));
  FILE* file = fd ? fdopen(fd.get(), "rb") : nullptr;
  // From here fclose closes the descriptor. If fdopen failed, `fd` still owns it and closes it on
  // return.
  if (file) fd.release();
  return file;
}

int dovrik_tools_read_rest(FILE* file, size_t max, dovrik_buffer_t* out) {
  const std::unique_ptr<char[]> block(new (std::nothrow) char[block_size]);
  if (!block) return -ENOMEM;
  for (;;) {
    dovrik_term_poll();
    if (dovrik_tools_interrupted(nullptr)) return -EINTR;
    // Cleared so that an old value is not reported for a read error that sets none; that case
    // becomes -EIO.
    errno = 0;
    const size_t n = fread(block.get(), 1, std::min(block_size, max), file);
    // What was read is appended before the checks, so after an error `out` can hold the beginning
    // of the file.
    out->append({block.get(), n});
    max -= n;
    if (out->failed()) return -ENOMEM;
    if (ferror(file)) return errno ? -errno : -EIO;
    if (feof(file)) return 0;
    if (max > 0) continue;
    // The limit is used up, and only one more byte tells an exact fit from a file that is too
    // long. With max 10, a file of 10 bytes gives 0 and one of 11 gives -EFBIG with 10 bytes in
    // `out`. The byte is put back, so the caller can go on reading from there.
    const int next = getc(file);
    if (next == EOF) return 0;
    ungetc(next, file);
    return -EFBIG;
  }
}

int dovrik_tools_load_file(const char* path, size_t max, dovrik_buffer_t* out, struct stat* seen) {
  const dovrik_file_ptr_t file(dovrik_tools_open_read(path));
  // Asks the open file and not the path, so type and size belong to the very file that is read.
  if (!file || fstat(fileno(file.get()), seen) != 0) return -errno;
  if (!S_ISREG(seen->st_mode)) return S_ISDIR(seen->st_mode) ? -EISDIR : -EINVAL;
  // The size only allows an early refusal. A file that grows afterwards is still held to `max` by
  // the reading.
  return size_t(seen->st_size) > max ? -EFBIG : dovrik_tools_read_rest(file.get(), max, out);
}

const char* dovrik_tools_file_mime_by_extension(const char* path) {
  // The last dot of the whole path counts, in either case of letters: "x.test.JS" is JavaScript.
  // For "a.d/README" the ending is ".d/README", which matches no row and falls through to plain
  // text.
  if (const char* dot = path ? strrchr(path, '.') : nullptr)
    for (const auto& row : mime_types)
      if (strcasecmp(dot, row.ending) == 0) return row.type;
  return "text/plain";
}

// Without a lock manager the hold counts as successful and does nothing. Only the pointer to the
// path is kept, so the caller's string must outlive this object.
dovrik_tools_file_hold_t::dovrik_tools_file_hold_t(const dovrik_tool_ctx_t* ctx, const char* path)
    : locks_(ctx ? ctx->file_locks : nullptr), path_(path) {
  if (!locks_ || dovrik_file_lock_acquire(locks_, path, nullptr) == 0) return;
  // Makes the destructor skip the release of a lock that was not obtained; failed_ tells this
  // apart from having no manager.
  locks_ = nullptr;
  failed_ = true;
}

dovrik_tools_file_hold_t::~dovrik_tools_file_hold_t() {
  if (locks_) dovrik_file_lock_release(locks_, path_);
}

dovrik_tools_files_hold_t::dovrik_tools_files_hold_t(const dovrik_tool_ctx_t* ctx,
                                                     std::vector<std::string> paths)
    : paths_(std::move(paths)) {
  if (!ctx || !ctx->file_locks || paths_.empty()) return;
  // One common order keeps two threads from each holding a file that the other waits for.
  // Duplicates go because the same lock would otherwise be requested twice.
  std::sort(paths_.begin(), paths_.end());
  paths_.erase(std::unique(paths_.begin(), paths_.end()), paths_.end());
  // These pointers lead into paths_, so they are taken after sorting and erasing, and paths_ must
  // not change until the release.
  for (const std::string& path : paths_) names_.push_back(path.c_str());
  std::vector<dovrik_mutex_t*> locks(names_.size());
  failed_ = dovrik_file_lock_acquire_sorted(ctx->file_locks, names_.data(), names_.size(),
                                            locks.data()) != 0;
  if (!failed_) locks_ = ctx->file_locks;
}

dovrik_tools_files_hold_t::~dovrik_tools_files_hold_t() {
  if (locks_) dovrik_file_lock_release_sorted(locks_, names_.data(), names_.size());
}

int dovrik_tools_replace_file(const char* path, std::string_view content, const struct stat* seen,
                              dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx, char** error) {
  dovrik_tools_staged_t file = {path};
  if (seen) file.seen = *seen;
  dovrik_tools_staging_t staging;
  // A failed write skips the commit. Results of the commit other than -1, such as
  // DOVRIK_FILE_CHANGED, go straight to the caller without an error text.
  const int rc = staging.write(std::move(file), content) ? staging.commit(arena, ctx) : -1;
  if (rc != -1) return rc;
  return dovrik_tools_answer(arena, error, -1, "%s: %s: %s", path, staging.failure().step,
                             staging.failure().reason);
}

const char* dovrik_tools_preview_change(const char* path, std::string_view content,
                                        dovrik_arena_t* arena) {
  // Has to come first: the diff below is NULL for equal files as well as on failure, and would
  // turn "no change" into the note at the end.
  if (has_content(path, content)) return "";
  char scratch[DOVRIK_PATH_CAP];
  const char* diff = nullptr;
  if (dovrik_tools_approval_temp_file(content.data(), content.size(), scratch, sizeof scratch) ==
      0) {
    const dovrik_tools_place_t place(path);
    // `path` goes along as the name for the headers, which would otherwise show the descriptor's
    // name and the temporary file.
    diff = dovrik_tools_approval_diff_text(place.path(), scratch, arena, path, false);
    // The diff is already text in the arena, so the temporary file is no longer needed.
    unlink(scratch);
  }
  return diff ? diff : "[the diff can't be shown]\n";
}
