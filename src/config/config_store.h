// config/config_store.h — reads the configuration file whole and lets one session at a time change
// it. For the modules of this folder.
#pragma once

#include <string>
#include <string_view>

#include "platform/shim.h"

// Reads the whole file, sections last (dovrik_config_sections_last). 0, -1010 when there is none,
// -1011 when it can't be read; `text` is written only on success.
int dovrik_config_read_text(const char* path, std::string* text);

// The same with the lines as they lie in the file.
int dovrik_config_read_raw(const char* path, std::string* text);

// One change of a file, from the read to the replacement. While it lives, every other session waits
// that wants to change the same file. A file that is a link stays one: its target changes.
class dovrik_config_edit_t {
 public:
  // A missing folder is made when `make_folder` is set.
  dovrik_config_edit_t(const char* path, bool make_folder);
  ~dovrik_config_edit_t();
  dovrik_config_edit_t(const dovrik_config_edit_t&) = delete;
  dovrik_config_edit_t& operator=(const dovrik_config_edit_t&) = delete;

  // 0, or why the file can't be changed: -1012 or -1014. Then the operations fail with it.
  int status() const { return status_; }

  int read(std::string* text) const;   // a missing file reads as empty; 0 or -1012
  int replace(std::string_view text);  // 0 or -1012 with the file unchanged

 private:
  int status_;
  std::string path_;
  std::string lock_path_;
  dovrik_fd_t lock_;
};
