#include "state/session_memory.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "base/split.h"
#include "base/utf8.h"
#include "platform/data_dir.h"
#include "platform/fileio.h"
#include "platform/shim.h"
#include "state/context.h"
#include "state/session.h"
#include "state/transcript.h"
#include "tools/files/read_paths.h"
#include "tools/permission/tool_paths.h"

namespace {

// Ties a heading to a text field of the task state by its place and size, so that saving and
// loading walk the same table. The fields must be char arrays: a pointer would give the wrong size
// and contents.
struct section_t {
  const char* title;
  size_t offset, size;
};
#define SECTION(title, member) \
  { title, offsetof(dovrik_task_state_t, member), sizeof(dovrik_task_state_t::member) }
constexpr section_t sections[] = {
    SECTION("Objective", objective),
    SECTION("Next Action", next_action),
    SECTION("Key Decisions", key_decisions),
    SECTION("Files Modified", files_modified),
};
#undef SECTION

constexpr char todo_title[] = "Todo", read_title[] = "Files Read";
constexpr size_t max_file = 16 << 20;  // we hardly ever write as much

// A text may hold lines that look like headings; Markdown takes them as text behind a backslash.
bool looks_like_heading(std::string_view line) {
  // Backslashes in front are passed over, so a line already escaped counts too. A line of nothing
  // but backslashes gives npos, which min turns into an empty rest.
  return line.substr(std::min(line.find_first_not_of('\\'), line.size())).starts_with('#');
}

void append_text(std::string* out, std::string_view text) {
  while (!text.empty()) {
    const std::string_view line = dovrik_take_until(&text, '\n');
    // "# x" becomes "\# x", and "\# x" becomes "\\# x". Loading takes one backslash off such
    // lines, which restores both.
    if (looks_like_heading(line)) *out += '\\';
    out->append(line).append("\n");
  }
}

constexpr struct {
  std::string_view box;
  const char* status;
} boxes[] = {{"- [x] ", "completed"}, {"- [~] ", "in_progress"}, {"- [ ] ", "pending"}};

std::string_view box_of(std::string_view status) {
  for (const auto& row : boxes)
    if (status == row.status) return row.box;
  // An unknown or blank status is saved as pending, the last row.
  return std::end(boxes)[-1].box;
}

void append_todo(std::string* out, const dovrik_session_t* session) {
  if (session->todo_count > 0) out->append("\n## ").append(todo_title).append("\n");
  for (int i = 0; i < session->todo_count; i++) {
    std::string item = session->todo[i].content;
    // A line break would end the item early, and the rest would have no box to be recognised by.
    std::replace(item.begin(), item.end(), '\n', ' ');
    out->append(box_of(session->todo[i].status)).append(item).append("\n");
  }
}

// Appends at the current count, so items keep the order of the file; the setter ignores those past
// its maximum. Lines without a known box are passed over.
void read_todo(std::string_view line, dovrik_session_t* session) {
  for (const auto& row : boxes)
    if (line.starts_with(row.box))
      dovrik_session_todo_set(session, session->todo_count,
                              std::string(line.substr(row.box.size())).c_str(), row.status);
}

// Each with the time of the state that is known, in nanoseconds.
void append_files(std::string* out, const dovrik_read_paths_t* read) {
  const char* path;
  int64_t mtime_ns;
  bool whole;
  std::string lines;
  char scratch[DOVRIK_PATH_CAP] = "";  // goes with this process
  if (dovrik_tools_scratch_dir(scratch, sizeof scratch) == 0)
    dovrik_tools_path_normalize(scratch, scratch);
  for (size_t i = 0; dovrik_read_paths_entry(read, i, &path, &mtime_ns, &whole) == 0; i++) {
    // A path with a line break would not fit the format of one file a line.
    if (strchr(path, '\n') || mtime_ns < 0 || dovrik_tools_path_in_folder(path, scratch)) continue;
    lines.append("- ").append(path).append(" (").append(std::to_string(mtime_ns));
    // The ending tells the reader whether the whole file was read or just some lines.
    lines.append(whole ? ")\n" : ") in part\n");
  }
  if (!lines.empty()) out->append("\n## ").append(read_title).append("\n").append(lines);
}

void read_file_line(std::string_view line, dovrik_read_paths_t* read) {
  // The last " (" counts, since a path may hold one itself: "- a (1).txt (17)" gives the path "a
  // (1).txt".
  const size_t end = line.rfind(" (");
  // In "- (5)" the match is at 1, before the path could begin, and end - 2 would wrap around.
  if (!line.starts_with("- ") || end == line.npos || end < 2) return;
  const std::string path(line.substr(2, end - 2));
  // Older notes have "12 bytes, 1700000000.000000001".
  std::string time(line.substr(end + 2));
  // The older form leaves " 1700000000.000000001)", and without its point 1700000000000000001
  // nanoseconds. strtoll skips the space and stops at the bracket.
  time.erase(0, time.find(',') + 1);  // none: npos + 1 is 0
  std::erase(time, '.');
  const int64_t mtime_ns = strtoll(time.c_str(), nullptr, 10);
  if (line.ends_with(')'))
    dovrik_read_paths_record(read, path.c_str(), mtime_ns);
  else
    dovrik_read_paths_record_lines(read, path.c_str(), mtime_ns);
}

// Drops the line breaks that saving puts after the text and before the next heading; those at the
// end of the text itself go too. What is longer than the field is cut.
void store(std::string_view text, const section_t& section, dovrik_task_state_t* out) {
  while (text.ends_with('\n')) text.remove_suffix(1);
  dovrik_utf8_copy(reinterpret_cast<char*>(out) + section.offset, section.size, text);
}

}  // namespace

int dovrik_session_memory_path(const char* id, char* buf, size_t cap) {
  if (!dovrik_session_id_valid(id) || !buf) return -1;
  const int len = snprintf(buf, cap, "%s/%s.memory.md", dovrik_data_dir("sessions").c_str(), id);
  return len >= 0 && static_cast<size_t>(len) < cap ? 0 : -1;
}

int dovrik_session_memory_save(const char* path, const dovrik_session_t* session,
                               const dovrik_read_paths_t* read) {
  const dovrik_task_state_t* state =
      session ? dovrik_context_task_state(session->context) : nullptr;
  // Having nothing to save counts as success.
  if (!path || !state) return 0;
  std::string text = "# Session memory\n";
  for (const section_t& section : sections) {
    text.append("\n## ").append(section.title).append("\n");
    append_text(&text, reinterpret_cast<const char*>(state) + section.offset);
  }
  append_todo(&text, session);
  append_files(&text, read);
  std::string saved;
  // An unchanged file is left alone and keeps its time. One that can't be read is simply written.
  if (dovrik_fileio_read_text(path, max_file, &saved) == 0 && saved == text) return 0;
  // A bare file name has no folder to make.
  const std::string folder(path, strrchr(path, '/') ? strrchr(path, '/') - path : 0);
  if (!folder.empty() && dovrik_data_dir_make(folder) != 0) return -EACCES;
  return dovrik_fileio_write_buf(path, text.data(), text.size(), false);
}

int dovrik_session_memory_load(const char* path, dovrik_task_state_t* out) {
  std::string text;
  if (dovrik_fileio_read_text(path, max_file, &text) != 0 || text.empty()) return -ENOENT;
  // Filled aside, so that the caller's state stays as it was when loading fails.
  dovrik_task_state_t state = {};
  std::string_view rest = text;
  const section_t* current = nullptr;
  std::string body;
  // Stores the section read so far. It runs at each heading and once more after the loop, as no
  // heading follows the last section.
  auto finish = [&] {
    if (current) store(body, *current, &state);
    current = nullptr;
    body.clear();
  };
  while (!rest.empty()) {
    std::string_view line = dovrik_take_until(&rest, '\n');
    if (line.starts_with("#")) {
      finish();
      for (const section_t& section : sections)
        if (line.starts_with("## ") && line.substr(3) == section.title) current = &section;
    } else if (current) {
      if (line.starts_with('\\') && looks_like_heading(line)) line.remove_prefix(1);
      body.append(line).append("\n");
    }
  }
  finish();
  *out = state;
  return 0;
}

void dovrik_session_memory_resume(const char* path, dovrik_session_t* session,
                                  dovrik_read_paths_t* read) {
  std::string text;
  if (dovrik_fileio_read_text(path, max_file, &text) != 0) return;
  // Cleared after the file was read, so a missing file leaves the present list alone. Files read
  // are added to those already recorded.
  dovrik_session_todo_clear(session);
  // The title is a view into text and stays valid through the loop; before the first heading it is
  // empty and matches neither list.
  std::string_view rest = text, title;
  while (!rest.empty()) {
    const std::string_view line = dovrik_take_until(&rest, '\n');
    if (line.starts_with("## "))
      title = line.substr(3);
    else if (title == todo_title)
      read_todo(line, session);
    else if (title == read_title)
      read_file_line(line, read);
  }
}
