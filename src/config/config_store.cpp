/*
 * Turns file errors into configuration error codes and lets one session at a time edit the file.
 * An edit follows links to the real file, takes a lock beside it, and under that lock clears the
 * copies of killed saves. A failure on the way stays in its status, which reading and replacing
 * return before they touch the file.
 */
#include "config/config_store.h"

#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <system_error>

#include "base/path.h"
#include "config/config.h"
#include "config/config_text.h"
#include "platform/dir.h"
#include "platform/fileio.h"

namespace {

constexpr size_t max_size = 64 << 20;  // a larger file is no configuration

// Where a link leads in the end, whether or not there is a file yet.
std::string target_of(std::filesystem::path path) {
  // The bound ends a circle of links.
  for (int links = 0; links < 40; links++) {
    std::error_code error;
    const std::filesystem::path next = std::filesystem::read_symlink(path, error);
    if (error) break;
    // A relative target counts from the link's folder: /a/conf pointing to b/c gives /a/b/c. An
    // absolute one replaces the whole path.
    path = path.parent_path() / next;
  }
  return path;
}

// A save that was killed leaves its copy behind, API keys included.
void remove_leftovers(const std::string& path) {
  // Without a slash, rfind gives npos, and adding 1 wraps to 0: the whole path is the name.
  const size_t name = path.rfind('/') + 1;
  const std::string folder = name ? path.substr(0, name) : "./",
                    prefix = path.substr(name) + ".tmp.";
  dovrik_platform_dir_t dir(folder);
  while (const auto* entry = dir.next()) {
    const std::string_view file = entry->name;
    // For "conf", "conf.tmp.123" goes and "conf.tmp.bak" stays.
    if (file.starts_with(prefix) &&
        file.find_first_not_of("0123456789", prefix.size()) == file.npos)
      unlink((folder + entry->name).c_str());
  }
}

}  // namespace

int dovrik_config_read_raw(const char* path, std::string* text) {
  const int error = dovrik_fileio_read_text(path, max_size, text);
  if (error == -ENOENT || error == -ENOTDIR) return DOVRIK_ERR_CONFIG_NOT_FOUND;
  return error == 0 ? 0 : DOVRIK_ERR_CONFIG_PARSE;
}

int dovrik_config_read_text(const char* path, std::string* text) {
  std::string content;
  const int rc = dovrik_config_read_raw(path, &content);
  if (rc == 0) *text = dovrik_config_sections_last(content);
  return rc;
}

dovrik_config_edit_t::dovrik_config_edit_t(const char* path, bool make_folder)
    : status_(DOVRIK_ERR_CONFIG_WRITE), path_(target_of(path)), lock_path_(path_ + ".lock") {
  const size_t slash = path_.rfind('/');
  if (make_folder && slash != path_.npos && slash > 0 &&
      dovrik_path_mkdir_p(path_.substr(0, slash).c_str(), 0700) != 0) {
    status_ = DOVRIK_ERR_CONFIG_MKDIR;
    return;
  }
  // The lock's name comes from the resolved path, so sessions that reach one file through
  // different links meet at the same lock.
  lock_.reset(dovrik_fileio_lock(lock_path_.c_str(), true));
  if (!lock_) return;
  remove_leftovers(path_);  // nobody else writes now
  status_ = 0;
}

dovrik_config_edit_t::~dovrik_config_edit_t() {
  // Runs before lock_ is destroyed, so the name goes while the lock is held. An edit that got no
  // lock leaves the holder's file alone.
  if (lock_) unlink(lock_path_.c_str());
}

int dovrik_config_edit_t::read(std::string* text) const {
  if (status_ != 0) return status_;
  const int rc = dovrik_config_read_text(path_.c_str(), text);
  if (rc == DOVRIK_ERR_CONFIG_NOT_FOUND) text->clear();
  return rc == 0 || rc == DOVRIK_ERR_CONFIG_NOT_FOUND ? 0 : DOVRIK_ERR_CONFIG_WRITE;
}

int dovrik_config_edit_t::replace(std::string_view text) {
  if (status_ != 0) return status_;
  return dovrik_fileio_write_buf(path_.c_str(), text.data(), text.size(), true) == 0
             ? 0
             : DOVRIK_ERR_CONFIG_WRITE;
}
