// state/map/symbol_cache.h — reads source files and remembers their definitions for as long as size
// and modification time stay. Threads may share a cache.
#pragma once

#include <sys/stat.h>

#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "state/map/ctags.h"

struct dovrik_language_t;

inline constexpr size_t DOVRIK_SOURCE_PARSED_MAX = 512 << 10;  // larger files are only searched

// One file after the other in the same memory.
class dovrik_source_reader_t {
 public:
  enum result_t { TEXT, TOO_LARGE, NO_SOURCE };  // the last: binary, no regular file, unreadable
  result_t read(const std::string& path, size_t max);

  std::string_view text;  // until the next call
  struct stat status = {};

 private:
  std::unique_ptr<char[]> bytes_;
  size_t capacity_ = 0;
};

struct dovrik_file_symbols_t {
  off_t size;
  timespec changed;
  std::vector<dovrik_tag_t> scanned;
  bool refined = false;                   // ctags was asked,
  std::vector<dovrik_tag_t> parsed = {};  // and found these
};

struct dovrik_repomap_cache_t {
  using entry_t = std::shared_ptr<const dovrik_file_symbols_t>;

  // Null for what is no source text or too large to be parsed.
  entry_t get(const std::string& path, const dovrik_language_t& language);
  // Has ctags go over those of the files that it has not seen as they are, when it is installed.
  void refine(const std::vector<std::string>& paths);

 private:
  entry_t find(const std::string& path);
  void put(const std::string& path, entry_t entry);

  std::mutex lock_;
  std::unordered_map<std::string, entry_t> files_;
  size_t weight_ = 0;  // symbols put in since it was last empty
};
