/*
 * Turns result codes into words and decides from a member's name and the folders on disk whether
 * it may be created below a destination. A name is first cleaned as text, then the destination is
 * resolved, and last the folders between the two are looked at with lstat, so links are seen as
 * links. The answer describes the disk at the time of the call.
 */
#include "archive/archive.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>

#include "compress/compress.h"

namespace {

// In the order of the codes, which count down from DOVRIK_ERR_ARCHIVE_FORMAT: -1006 gives index 5.
// A new code needs its text in the same place.
constexpr const char* error_texts[] = {
    "not an archive of this kind, or a damaged one",
    "unexpected end of archive",
    "not supported: this compression method, filters, encryption or ZIP64",
    "unsafe name or link target (absolute, with '..' or a backslash, or through a link)",
    "too many members or bytes",
    "a file or block could not be read or written in full",
    "checksum mismatch: damaged, or not an archive",
    "the compressor could not be set up",
};

// Looks at every folder on the way to `path`, from the "/" after position `from` on.
template <class F>
bool all_parents(const std::string& path, size_t from, F is_fine) {
  for (size_t at = from; (at = path.find('/', at + 1)) != path.npos;) {
    const std::string parent = path.substr(0, at);
    struct stat info;
    // Below a folder that does not exist nothing can be in the way, so the walk ends well there.
    // Other errors, such as a denied search, count as a refusal.
    if (lstat(parent.c_str(), &info) != 0) return errno == ENOENT;
    if (!is_fine(parent, info)) return false;
  }
  return true;
}

bool resolve_destination(const char* destination, std::string* base) {
  char real[PATH_MAX];
  if (realpath(destination, real)) return *base = real, true;
  if (errno != ENOENT || *destination != '/') return false;
  *base = destination;
  // A missing destination may still lie behind links, but each existing parent must lead
  // somewhere: a dangling link passes lstat and fails in realpath.
  return all_parents(*base, 0, [&](const std::string& parent, const struct stat& info) {
    return (S_ISDIR(info.st_mode) || S_ISLNK(info.st_mode)) && realpath(parent.c_str(), real);
  });
}

}  // namespace

const char* dovrik_archive_error_text(int code) {
  if (code <= DOVRIK_ERR_ARCHIVE_FORMAT && code >= DOVRIK_ERR_ARCHIVE_CODEC)
    return error_texts[DOVRIK_ERR_ARCHIVE_FORMAT - code];
  return dovrik_compress_error_text(code);
}

int dovrik_archive_io_code(int code) {
  // System errors lie between 0 and -1001, so -13 becomes the IO code while -1003 passes
  // unchanged.
  const bool is_errno = code < 0 && code > DOVRIK_ERR_ARCHIVE_FORMAT;
  return is_errno && code != -EINTR && code != -ENOMEM ? DOVRIK_ERR_ARCHIVE_IO : code;
}

bool dovrik_archive_clean_name(std::string_view name, std::string* clean) {
  if (name.empty() || name.find('\\') != name.npos) return false;
  const char letter = name[0] | 0x20;
  if (letter >= 'a' && letter <= 'z' && name.substr(1).starts_with(':')) return false;
  std::string result;
  // "a/./b/" becomes "a/b". A leading "/" or a "//" shows up as an empty component and is refused,
  // while a final "/" leaves nothing to read and ends the loop.
  while (!name.empty()) {
    const std::string_view component = name.substr(0, name.find('/'));
    if (component.empty() || component == "..") return false;
    if (component != ".") result.append(result.empty() ? "" : "/").append(component);
    name.remove_prefix(std::min(name.size(), component.size() + 1));
  }
  *clean = std::move(result);
  return true;
}

bool dovrik_archive_link_is_safe(std::string_view target) {
  std::string clean;
  return dovrik_archive_clean_name(target, &clean);
}

int dovrik_archive_path_is_safe(const char* name, const char* destination) {
  std::string clean, base;
  if (!name || !destination || !dovrik_archive_clean_name(name, &clean)) return 0;
  if (!resolve_destination(destination, &base)) return 0;
  std::string path = base + '/' + clean;
  if (path.size() >= PATH_MAX) return 0;
  // all_parents looks only at what stands before a "/", so this adds the last component to the
  // check. Starting at base.size() leaves out the destination itself, which may be reached through
  // a link.
  if (!clean.empty() && std::string_view(name).ends_with('/')) path += '/';
  return all_parents(path, base.size(), [](const std::string&, const struct stat& info) {
    return S_ISDIR(info.st_mode);
  });
}
