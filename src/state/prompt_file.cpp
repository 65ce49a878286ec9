/*
 * Turns files into text for a prompt and takes the head off them. Both readers end in read_text(),
 * which limits, checks and masks the bytes; the one for projects first resolves the path and asks
 * objection(). Failures travel in errno, so the report has to come before another call that may
 * change it. Splitting works inside the caller's buffer, and the head it yields is what
 * dovrik_skills_frontmatter_get() searches.
 */
#include "state/prompt_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/split.h"
#include "base/utf8.h"
#include "platform/shim.h"
#include "term/foreign_text.h"
#include "tools/files/file_access.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"

namespace {

// Reads until `cap` bytes or the end; -1 with errno.
ssize_t read_up_to(int fd, char* buf, size_t cap) {
  size_t length = 0;
  // One read() may give less than asked, as from a pipe, so only 0 counts as the end.
  while (length < cap) {
    const ssize_t n = read(fd, buf + length, cap - length);
    if (n < 0 && errno == EINTR) continue;
    if (n < 0) return -1;
    if (n == 0) break;
    length += static_cast<size_t>(n);
  }
  return static_cast<ssize_t>(length);
}

char* read_text(int fd, size_t cap, dovrik_arena_t* arena) {
  struct stat st;
  if (fstat(fd, &st) != 0) return nullptr;
  const auto size = S_ISREG(st.st_mode) && st.st_size > 0 ? static_cast<size_t>(st.st_size) : 0;
  // With a cap of 100, a file of 40 bytes gets room for 41 and one of 500 room for 101; the 101st
  // byte shows that it must be cut. Pipes and files that report no size get the full room.
  const size_t room = size > 0 && size < cap ? size + 1 : cap + 1;  // one more tells a longer file
  auto* text = static_cast<char*>(dovrik_arena_push(arena, room + 1));
  if (!text) {
    errno = ENOMEM;
    return nullptr;
  }
  const ssize_t got = read_up_to(fd, text, room);
  if (got < 0) return nullptr;
  size_t length = static_cast<size_t>(got);
  // A zero byte would end the C string early and silently hide the rest, so such a file is
  // refused.
  if (memchr(text, 0, length) ||
      dovrik_tools_looks_binary(reinterpret_cast<unsigned char*>(text), length)) {
    errno = EILSEQ;
    return nullptr;
  }
  const bool cut = length > cap;
  // Cutting right at `cap` could split a character of several bytes.
  if (cut) length = dovrik_utf8_safe_len_n(text, length, cap);
  text[length] = 0;
  dovrik_utf8_mask(text);
  if (!cut) return text;
  const char* marker = dovrik_tools_truncation_marker(arena, "file", length, size, nullptr);
  return marker ? dovrik_arena_sprintf(arena, "%s\n%s\n", text, marker) : nullptr;
}

// Drops a carriage return too, so "---\r\n" also counts as a line "---".
std::string_view line_at(const char* text) {
  std::string_view line(text, strcspn(text, "\n"));
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

// On the last line it returns the terminating zero and not what lies behind it; loops can stop on
// that.
char* after_line(char* text) {
  text += strcspn(text, "\n");
  return *text ? text + 1 : text;
}

// Why a file of the project must not go out with a prompt, as an errno; 0 when it may.
int objection(const char* path, const char* real) {
  // A link may also aim at what the user has put into the project and never committed.
  if (dovrik_tools_path_is_secret(path) ||
      dovrik_secret_is_write_credential(real) != dovrik_secret_is_write_credential(path) ||
      dovrik_tools_path_runs_later(real))
    return EACCES;
  char cwd[DOVRIK_PATH_CAP];
  if (!dovrik_tools_path_in_project(real) &&
      !(getcwd(cwd, sizeof cwd) && dovrik_tools_path_in_folder(real, cwd)))
    return EXDEV;
  dovrik_perm_rule_t* rules = nullptr;
  dovrik_tool_ctx_t ctx = {};
  dovrik_config_load_permissions(nullptr, &rules, &ctx.perm.rule_count);
  ctx.perm.rules = rules;
  // Anything but 0 refuses, also a verdict that would mean asking. The context borrows the rules,
  // so they are freed only afterwards.
  const int verdict = dovrik_tools_perm_verdict(&ctx, DOVRIK_TOUCH_READ, path);
  dovrik_config_free_permissions(rules);
  return verdict == 0 ? 0 : EPERM;
}

}  // namespace

char* dovrik_prompt_file_read(const char* path, size_t cap, dovrik_arena_t* arena) {
  const dovrik_fd_t fd(open(path, O_RDONLY | O_CLOEXEC));
  return fd ? read_text(fd.get(), cap, arena) : nullptr;
}

char* dovrik_prompt_file_read_project(const char* path, size_t cap, dovrik_arena_t* arena) {
  struct stat st;
  char real[DOVRIK_PATH_CAP];
  if (stat(path, &st) != 0) return nullptr;
  const bool resolves = S_ISREG(st.st_mode) && dovrik_tools_path_normalize(path, real) == 0;
  // `real` is filled only when the path resolves, so objection() must not run otherwise. Folders
  // and devices end in EACCES as well.
  if (const int refusal = resolves ? objection(path, real) : EACCES) {
    errno = refusal;
    return nullptr;
  }
  // Opens the resolved path, the one that objection() has judged.
  const dovrik_file_ptr_t file(dovrik_tools_open_read(real));
  return file ? read_text(fileno(file.get()), cap, arena) : nullptr;
}

void dovrik_prompt_file_report(const char* path, const char* consequence) {
  // Picked first, because the filtering and printing below may change errno.
  const char* reason = errno == EILSEQ  ? "it is no text"
                       : errno == EXDEV ? "it leads out of the project"
                       : errno == EPERM ? "your rules keep it from being read"
                                        : strerror(errno);
  fprintf(stderr, "dovrik: %s %s: %s\n", dovrik_text_filtered(path, false).c_str(), consequence,
          reason);
}

void dovrik_prompt_file_split(char* text, const char** head, const char** body) {
  *head = "";
  *body = text;
  if (line_at(text) != "---") return;
  char* const start = after_line(text);
  char* line = start;
  while (*line && line_at(line) != "---") line = after_line(line);
  // Without a closing "---" the text stays whole and is all body.
  if (!*line) return;
  // Has to be found before the zero is set, which ends the text at `line`. "---\nname:
  // a\n---\n\nHi" gives the head "name: a\n" and the body "Hi".
  char* rest = after_line(line);
  *line = 0;
  *head = start;
  *body = rest + strspn(rest, "\r\n");
}

char* dovrik_skills_frontmatter_get(const char* head, const char* key, dovrik_arena_t* arena) {
  const size_t key_length = strlen(key);
  for (const char* line = head; *line;) {
    const size_t length = strcspn(line, "\n");
    // The colon must stand right behind the key, so "name" doesn't match "names: x".
    if (length > key_length && memcmp(line, key, key_length) == 0 && line[key_length] == ':') {
      std::string value(
          dovrik_trimmed({line + key_length + 1, length - key_length - 1}, DOVRIK_WHITE_SPACE));
      const bool is_below = value == ">" || value == ">-" || value == "|" || value == "|-";
      if (is_below) value.clear();
      // `line` stands on a line feed here and line[1] begins the next line; testing *line first
      // keeps this inside the text. "description: >\n  one\n  two\nname: a" gives "one two". An
      // empty line ends the value.
      for (line += length; is_below && *line && (line[1] == ' ' || line[1] == '\t');) {
        const size_t size = strcspn(++line, "\n");
        value.append(value.empty() ? "" : " ")
            .append(dovrik_trimmed({line, size}, DOVRIK_WHITE_SPACE));
        line += size;
      }
      return dovrik_arena_strdup(arena, value.c_str());
    }
    // The last line may lack a line feed; `line` then stops on the terminating zero.
    line += length + (line[length] == '\n');
  }
  return nullptr;
}
