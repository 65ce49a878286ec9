/*
 * Lists a folder as indented text, depth first, with the details of each entry on its line. One
 * object serves the whole walk: it counts the entries over all levels and keeps the chain of open
 * folders, which gives the indentation and reveals links that lead back up.
 */
#include "tools/files/directory_listing.h"

#include <sys/stat.h>

#include <algorithm>
#include <climits>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/buffer.h"
#include "base/io_interrupt.h"
#include "base/time.h"
#include "base/utf8.h"
#include "platform/dir.h"
#include "platform/linkless.h"
#include "platform/shim.h"

namespace {

constexpr int max_entries = 1000;
constexpr size_t max_name = 500;

class listing_t {
 public:
  explicit listing_t(dovrik_buffer_t& out) : out_(out) {}

  // With `levels` at 1 only the entries of `path` itself are listed; each folder entered takes one
  // level off.
  void walk(const std::string& path, int levels) {
    dovrik_platform_dir_t dir(dovrik_linkless_open_folder(path));
    struct stat status;
    if (!dir || stat(path.c_str(), &status) != 0) return;
    // Taken before this folder joins the chain, so the entries of the first folder stand at the
    // margin.
    const size_t indent = 2 * above_.size();
    // Device and inode identify a folder whatever path leads to it. Each push needs the pop at the
    // end, which is why an interruption leaves the loop and does not return.
    above_.emplace_back(status.st_dev, status.st_ino);
    int left_out = 0;
    while (const auto* entry = dir.next()) {
      if (dovrik_is_interrupted()) break;
      if (entry->name[0] == '.') continue;
      const std::string child = path + "/" + entry->name;
      if (lstat(child.c_str(), &status) != 0) continue;
      // The limit holds for the whole walk, but what is left out is counted for each folder. A
      // folder beyond the limit is not entered, so its contents are not in that number.
      if (entries_ == max_entries) {
        left_out++;
        continue;
      }
      entries_++;
      out_.append(indent, ' ');
      line(child, entry->name, status);
      if (S_ISDIR(status.st_mode) && levels > 1) walk(child, levels - 1);
    }
    if (left_out) {
      out_.append(indent, ' ');
      out_.append("[" + std::to_string(left_out) + " more entries]\n");
    }
    above_.pop_back();
  }

 private:
  void line(const std::string& path, std::string_view name, const struct stat& status) {
    std::string shown(name);
    if (shown.size() > max_name) {
      // Cuts at a character boundary, so that a long name does not end in half a UTF-8 sequence.
      shown.resize(dovrik_utf8_safe_len(shown.c_str(), max_name));
      shown += "…";
    }
    char time[32] = "";
    struct tm tm;
    dovrik_time_strftime(time, sizeof time, "%Y-%m-%d %H:%M",
                         dovrik_time_localtime(status.st_mtime, &tm));
    if (S_ISLNK(status.st_mode))
      out_.append("[l]  " + shown + target_of(path) + "\n");
    else if (S_ISDIR(status.st_mode))
      out_.append("[d]  " + shown + "/  " + time + "\n");
    else
      out_.append("[f]  " + std::to_string(status.st_size) + "  " + time + "  " + shown + "\n");
  }

  std::string target_of(const std::string& link) {
    char target[PATH_MAX];
    // readlink writes no NUL at the end, so the string is later built from the length `n`.
    const ssize_t n = readlink(link.c_str(), target, sizeof target);
    if (n < 0) return "";
    struct stat status;
    // stat follows the link, unlike the lstat in walk. In a/b a link to ".." is circular, since a
    // is still being listed, while a link to a finished sibling folder is not. A dangling link
    // fails here and simply shows its target.
    const bool circular = stat(link.c_str(), &status) == 0 &&
                          std::find(above_.begin(), above_.end(),
                                    std::pair(status.st_dev, status.st_ino)) != above_.end();
    return " → " + (circular ? "[circular link]" : std::string(target, size_t(n)));
  }

  dovrik_buffer_t& out_;
  std::vector<std::pair<dev_t, ino_t>> above_;  // the directories that are being listed
  int entries_ = 0;
};

}  // namespace

void dovrik_tools_list_directory(const char* path, int levels, dovrik_buffer_t* out) {
  listing_t(*out).walk(path, levels);
  if (dovrik_is_interrupted()) out->append("[interrupted]\n");
}
