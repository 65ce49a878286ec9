// platform/fswatch_backend.h — what the back ends of the file watcher share. Only fswatch*.cpp
// include it.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/fswatch.h"

struct dovrik_fswatch_record_t {
  std::string path;
  uint32_t kind;
  bool is_dir;
  uint64_t seq;
};

struct dovrik_fswatch_root_t {
  bool recursive = false;
  int uses = 0;  // times added: one consumer's remove must not blind another
};

struct dovrik_fswatch_t {
  explicit dovrik_fswatch_t(int k) : kind(k) {}
  virtual ~dovrik_fswatch_t() = default;
  dovrik_fswatch_t(const dovrik_fswatch_t&) = delete;
  dovrik_fswatch_t& operator=(const dovrik_fswatch_t&) = delete;

  virtual int add(const std::string& path, bool recursive) = 0;
  virtual void root_removed(const std::string& path) = 0;
  virtual void ignore_added() {}
  virtual int update() = 0;  // records what changed since the last update
  virtual int fd() const { return -1; }

  void record(std::string path, uint32_t event, bool is_dir);
  void record_loss() { lost = ++seq; }  // every consumer learns of it once
  bool is_ignored_name(std::string_view name) const;

  const int kind;
  std::map<std::string, dovrik_fswatch_root_t> roots;
  std::vector<std::string> ignored;
  std::deque<dovrik_fswatch_record_t> log;  // in order of seq
  uint64_t seq = 1;                         // of the newest event
  uint64_t lost = 0;                        // of the newest event that is not in the log any more
};

std::unique_ptr<dovrik_fswatch_t> dovrik_fswatch_polling_new();
std::unique_ptr<dovrik_fswatch_t> dovrik_fswatch_inotify_new();  // null when it cannot start
