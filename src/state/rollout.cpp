/*
 * Keeps one session log open for the process, as lines of JSON appended under a mutex, and finds,
 * reads and prunes such logs. Opening a session closes the log before it, and events pass through
 * one helper that adds type and UTC time. Reading and cleanup work by path and take neither the
 * mutex nor the open descriptor.
 */
#include "state/rollout.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>
#include <utility>

#include "base/io_interrupt.h"
#include "base/time.h"
#include "platform/data_dir.h"
#include "platform/dir.h"
#include "platform/shim.h"
#include "state/transcript.h"

namespace {

std::mutex g_mutex;
dovrik_fd_t g_log;

// One write a line, so that lines stay whole when two processes log the same session.
void append(const char* name, const char* fields) {
  char ts[32] = "";
  struct tm utc;
  dovrik_time_strftime(ts, sizeof ts, "%Y-%m-%dT%H:%M:%SZ",
                       dovrik_time_gmtime(dovrik_time_now(), &utc));
  std::string line = std::string("{\"ev\":\"") + name + "\",\"ts\":\"" + ts + "\"";
  if (fields && *fields) line.append(",").append(fields);
  line += "}\n";
  while (write(g_log.get(), line.data(), line.size()) < 0 && errno == EINTR) {
  }
}

// The caller holds g_mutex, so this must not lock it again. The event goes out before the reset,
// as append needs the descriptor.
void close_log() {
  if (!g_log) return;
  append("session_close", nullptr);
  g_log.reset();
}

}  // namespace

const char* dovrik_rollout_dir() {
  static std::string folder;
  if (const std::string now = dovrik_data_dir("rollout"); now != folder) folder = now;
  return folder.c_str();
}

int dovrik_rollout_path(const char* id, char* out, size_t cap) {
  if (!dovrik_session_id_valid(id) || !out) return -1;
  const int len = snprintf(out, cap, "%s/%s.jsonl", dovrik_rollout_dir(), id);
  // snprintf gives the length it wanted, so a length equal to cap means that the last character
  // was cut off.
  return len >= 0 && static_cast<size_t>(len) < cap ? 0 : -1;
}

void dovrik_rollout_open(const char* id) {
  const std::lock_guard hold(g_mutex);
  // Comes before the id is checked: a bad id leaves no log open.
  close_log();
  char path[4096];
  if (dovrik_rollout_path(id, path, sizeof path) != 0 ||
      dovrik_data_dir_make(dovrik_rollout_dir()) != 0)
    return;
  g_log.reset(open(path, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
  if (g_log) append("session_open", nullptr);
}

void dovrik_rollout_event(const char* name, const char* fields) {
  const std::lock_guard hold(g_mutex);
  if (g_log) append(name, fields);
}

void dovrik_rollout_close() {
  const std::lock_guard hold(g_mutex);
  close_log();
}

int dovrik_rollout_read(const char* path, const std::function<void(std::string_view)>& each) {
  // O_NONBLOCK keeps the open from waiting for a writer when the path is a pipe.
  const dovrik_fd_t fd(open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  std::string block(64 << 10, '\0');
  size_t kept = 0;        // the beginning of a line
  bool skipping = false;  // the rest of one that is too long
  while (fd && !dovrik_is_interrupted()) {
    const ssize_t got = read(fd.get(), &block[kept], block.size() - kept);
    // A last line without a newline, such as one half written, is not handed over.
    if (got <= 0) return static_cast<int>(got);
    std::string_view rest(block.data(), kept + static_cast<size_t>(got));
    for (size_t end; (end = rest.find('\n')) != rest.npos; rest.remove_prefix(end + 1))
      if (!std::exchange(skipping, false)) each(rest.substr(0, end));
    // Here 64 KiB without a newline fill the block. Starting again at 0 makes room; otherwise the
    // next read would ask for 0 bytes and look like the end of the file. The next newline ends the
    // skipping, and the tail before it is dropped.
    skipping |= rest.size() == block.size();
    kept = skipping ? 0 : rest.size();
    memmove(block.data(), rest.data(), kept);
  }
  return -1;
}

size_t dovrik_rollout_cleanup_old(const char* spared) {
  dovrik_platform_dir_t dir(dovrik_rollout_dir());
  const int64_t oldest = dovrik_time_now() - DOVRIK_SESSION_LIFETIME;
  size_t removed = 0;
  while (const auto* entry = dir.next()) {
    const std::string path = std::string(dovrik_rollout_dir()) + "/" + entry->name;
    if (spared && entry->name == std::string(spared) + ".jsonl") continue;
    dovrik_platform_stat_t info;
    if (path.ends_with(".jsonl") && dovrik_platform_lstat(path.c_str(), &info) == 0 &&
        info.mtime < oldest)
      removed += unlink(path.c_str()) == 0;
  }
  return removed;
}
