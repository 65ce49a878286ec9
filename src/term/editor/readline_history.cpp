/*
 * Keeps the entered lines in memory and in a file with one escaped entry a line. Loading and
 * trimming read the file's end and pass each line through the same check as a new entry, which
 * drops the oldest when the list is full. Adding appends a single line, and saving rewrites the
 * file only when it has grown too long. Both take the same lock, so that a rewrite can't lose a
 * line appended meanwhile.
 */
#include "term/editor/readline_history.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdint>

#include "base/utf8.h"
#include "platform/data_dir.h"
#include "platform/fileio.h"
#include "platform/shim.h"

namespace {

constexpr size_t most_read = 32 << 20;  // of the file's end

std::string escaped(std::string_view text) {
  std::string line;
  for (const char c : text) {
    if (c == '\\' || c == '\n') line += '\\';
    line += c == '\n' ? 'n' : c;
  }
  return line + '\n';
}

std::string unescaped(std::string_view line) {
  std::string text;
  for (size_t i = 0; i < line.size(); i++) {
    // A backslash before another character, or at the end of the line, stands for itself. Pairs
    // are taken from the left, so `\\n` gives a backslash and an `n`, not a line feed.
    const char next = line[i] == '\\' && i + 1 < line.size() ? line[i + 1] : 0;
    text += next == 'n' ? '\n' : line[i];
    i += next == 'n' || next == '\\';
  }
  return text;
}

bool dovrik_readline_history_push(dovrik_readline_history_t* history, std::string text) {
  auto& entries = history->entries;
  // The result also tells dovrik_readline_history_add whether to write to the file, so what is
  // refused here never gets there.
  if (text.empty() || text.find('\0') != text.npos || !dovrik_utf8_valid(text) ||
      (!entries.empty() && entries.back() == text))
    return false;
  if (entries.size() == DOVRIK_READLINE_HISTORY_MAX) entries.pop_front();
  entries.push_back(std::move(text));
  return true;
}

// The newest whole lines. `*cut`: there are older ones.
std::string read_end(const std::string& path, bool* cut) {
  // O_NONBLOCK keeps the open from waiting for a writer if the path is a named pipe.
  const dovrik_fd_t fd(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  struct stat info;
  if (!fd || fstat(fd.get(), &info) != 0) return "";
  const auto size = static_cast<size_t>(info.st_size);
  std::string content(std::min(size, most_read), '\0');
  const ssize_t got =
      pread(fd.get(), content.data(), content.size(), static_cast<off_t>(size - content.size()));
  if (got != static_cast<ssize_t>(content.size())) return "";
  // The read may have begun inside a line, so everything through the first line feed goes. When
  // reading fails, `*cut` is left as it was.
  if ((*cut = size > most_read)) content.erase(0, content.find('\n') + 1);
  return content;
}

// Keeps an appended line from going into a file that is being replaced.
dovrik_fd_t lock(const std::string& path) {
  // The lock is on a file beside the history, since the history file itself is replaced.
  return dovrik_fd_t(dovrik_fileio_lock((path + ".lock").c_str(), true));
}

}  // namespace

void dovrik_readline_history_parse(dovrik_readline_history_t* history, std::string_view content) {
  // What follows the last line feed is not taken: it may be half a line.
  for (size_t end; (end = content.find('\n')) != content.npos; content.remove_prefix(end + 1))
    dovrik_readline_history_push(history, unescaped(content.substr(0, end)));
}

void dovrik_readline_history_load(dovrik_readline_history_t* history) {
  bool cut;
  dovrik_readline_history_parse(history, read_end(history->path, &cut));
}

void dovrik_readline_history_add(dovrik_readline_history_t* history, std::string_view text) {
  const std::string& path = history->path;
  if (!dovrik_readline_history_push(history, std::string(text)) || path.empty()) return;
  if (const size_t slash = path.rfind('/');
      slash != path.npos && dovrik_data_dir_make(path.substr(0, slash)) != 0)
    return;
  const dovrik_fd_t held = lock(path);
  const dovrik_fd_t fd(open(path.c_str(), O_RDWR | O_APPEND | O_CREAT | O_CLOEXEC, 0600));
  struct stat info;
  if (!fd || fstat(fd.get(), &info) != 0) return;
  if (S_ISREG(info.st_mode) && (info.st_mode & 077)) fchmod(fd.get(), 0600);
  char last = '\n';  // a full disk may have left half a line
  if (info.st_size > 0 && pread(fd.get(), &last, 1, info.st_size - 1) != 1) return;
  // A line feed in front closes such a half line, or the new entry would be glued to it.
  const std::string line = (last == '\n' ? "" : "\n") + escaped(text);
  while (write(fd.get(), line.data(), line.size()) < 0 && errno == EINTR) {
  }
}

void dovrik_readline_history_save(const dovrik_readline_history_t* history) {
  if (history->path.empty()) return;
  const dovrik_fd_t held = lock(history->path);
  bool cut = false;
  // Without the lock the content stays empty, and the check below then leaves the file alone.
  const std::string content = held ? read_end(history->path, &cut) : "";
  const auto lines = static_cast<size_t>(std::count(content.begin(), content.end(), '\n'));
  if (!cut && lines <= DOVRIK_READLINE_HISTORY_MAX) return;
  // Parsing does the trimming: of 1500 different entries the first 500 are pushed out again.
  dovrik_readline_history_t kept;
  dovrik_readline_history_parse(&kept, content);
  dovrik_atomic_writer_t writer;
  if (dovrik_atomic_writer_open(&writer, history->path.c_str()) != 0) return;
  FILE* file = dovrik_atomic_writer_file(&writer);
  fchmod(fileno(file), 0600);
  for (const std::string& entry : kept.entries) fputs(escaped(entry).c_str(), file);
  dovrik_atomic_writer_commit(&writer, false);
}
