// archive/archive_dest.h — the folder that members are extracted into. Every reader writes through
// this, and nothing else decides what a name may do.
//
// Folders are entered by descriptor, one component at a time and never through a link, so nothing
// lands outside, even while another program changes the tree. Missing ones are made. What exists is
// replaced only by renaming a complete sibling; a member that fails leaves nothing.
#pragma once

#include <sys/stat.h>

#include <map>
#include <optional>
#include <unordered_set>

#include "archive/archive.h"
#include "compress/compress.h"
#include "platform/fileio.h"
#include "platform/shim.h"

class dovrik_archive_dest_t {
 public:
  // Writes a member's data and checks it; its error is the member's.
  using fill_fn = std::function<int(dovrik_sink_t* out)>;

  // Without `overwrite`, a member whose name is taken is passed over. `watch` may be NULL; with it
  // a name counts as taken only when it was before, so that of several versions the last one stays.
  explicit dovrik_archive_dest_t(bool overwrite, dovrik_archive_watch_t* watch = nullptr)
      : overwrite_(overwrite), watch_(watch) {}
  ~dovrik_archive_dest_t() {
    discard(false);
    set_folder_modes();
  }

  int open(const char* folder);  // and makes it, where it is missing

  // From now on members get their modes as they are, without regard to the umask.
  void keep_modes() { umask_ = 0; }

  // Names are as the archive has them; one that is refused is DOVRIK_ERR_ARCHIVE_UNSAFE_PATH. Of a
  // mode only the nine permission bits count, less the umask. A file without one keeps that of its
  // predecessor. A folder gets its own in the end, and only if it was made here.
  int add_folder(std::string_view name, std::optional<mode_t> mode = {});
  int add_file(std::string_view name, const fill_fn& fill, std::optional<mode_t> mode = {},
               std::optional<int64_t> mtime = {});
  int add_symlink(std::string_view name, const std::string& target);
  int add_hard_link(std::string_view name, std::string_view target);

  // Returns a member's result, and tells the watch if it is the first failure.
  int report(std::string_view name, int rc);

  // For an archive whose checksum comes last. From now on, members that replace something wait
  // beside it until commit. discard removes them, and if `all`, the new files and links too.
  void hold_back() { holds_back_ = true; }
  int commit();  // ends every extraction that went well, held back or not
  void discard(bool all);

 private:
  // Creates an entry exclusively, or returns -EEXIST. `old` is what it will replace, or NULL.
  using make_fn = std::function<int(const char* leaf, const struct stat* old)>;

  int enter(std::string_view folder, bool make);
  int enter_parent(std::string_view name, bool make, std::string* leaf);
  int admit(dovrik_archive_kind_t kind, std::string_view name, const std::string& target,
            std::string* clean);
  int place(const std::string& name, const make_fn& make);
  int put_in_place(const std::string& leaf);
  int set_folder_modes();
  std::string sibling_of(std::string_view leaf) const;
  template <class F>
  void drain(std::string* names, F act);

  const bool overwrite_;
  dovrik_archive_watch_t* const watch_;
  bool holds_back_ = false;
  mode_t umask_ = dovrik_fileio_umask();
  size_t root_length_ = 0;
  uint64_t token_ = 0;
  dovrik_fd_t root_, here_;
  std::string here_name_;          // the folder last entered: most members share it with the next
  std::string waiting_, created_;  // names, each with a NUL behind it
  std::map<std::string, std::optional<mode_t>> folders_;  // those made here
  std::unordered_set<std::string> versions_;              // files and links made here
  dovrik_arena_scope_t scratch_{256};
};
