/*
 * Searches or replaces in a child process, so that an expression that runs for too long or takes
 * too much memory can be stopped without harm to the caller. The two public functions pack their
 * arguments into a job and pass it to run, which starts the child and waits for its outcome. In
 * the child, in_child limits the memory, compiles the pattern and calls find or replace, which
 * write the answer to a descriptor. Back in the parent, run takes the status line off the buffer
 * and turns it into a result code; for replacements the count line comes off after that.
 */
#include "text/regex_isolated.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "base/arena.h"
#include "base/buffer.h"
#include "platform/fileio.h"
#include "platform/process.h"

// The child answers with a status word on a line of its own, then the report, the new text behind
// a line "replacements=N", or a message.

namespace {

// Comes on top of what is mapped when the child starts; it is not the total.
constexpr size_t memory_limit = size_t{512} << 20;
// The marker takes at most 123 bytes, even with a count of 20 digits.
constexpr size_t marker_room = 160;  // kept free in the report for the truncation marker

// Holds pointers and views, not copies: the pattern and the texts must stay valid until run
// returns.
struct job_t {
  const char* pattern;
  const dovrik_regex_options_t* options;
  std::string_view text;
  size_t max_matches;  // find
  bool find_all;
  std::string_view template_text;  // replace
  int expand;
  bool replace_all;
  size_t max_replacements;
  // Size of the caller's buffer. The child fits its results into it, status line included.
  size_t cap;
};

// The limit is what the process has mapped already plus what the expression may use.
void limit_memory() {
  unsigned long pages = 0;
  FILE* file = fopen("/proc/self/statm", "re");
  // Without this file the limit stays as it is, and the work goes on under the timeout alone.
  if (!file) return;
  const bool known = fscanf(file, "%lu", &pages) == 1;
  fclose(file);
  rlimit limit;
  if (!known || getrlimit(RLIMIT_AS, &limit) != 0) return;
  // With 10,000 pages of 4096 bytes mapped this is 40,960,000 + 536,870,912 = 577,830,912 bytes.
  const rlim_t wanted = pages * static_cast<rlim_t>(sysconf(_SC_PAGESIZE)) + memory_limit;
  // Only ever lowers the limit: a stricter one that was inherited stays in force.
  if (wanted >= limit.rlim_cur) return;
  limit.rlim_cur = wanted;
  setrlimit(RLIMIT_AS, &limit);
}

int send(int fd, std::string_view bytes) {
  return dovrik_fileio_write_all(fd, bytes) ? 0 : 1;
}

// The status brings its own newline. Returns 0 once the answer is written, since a refused pattern
// is still a proper answer; 1 means that the parent gets none.
int send_failure(int fd, const char* status, const char* message) {
  dovrik_buffer_t answer;
  answer.append(status);
  answer.append(message ? message : "out of memory");
  answer.append('\n');
  return answer.failed() ? 1 : send(fd, answer.view());
}

// Collects the answer of a search in memory, so that it is sent in one go and never exceeds cap_.
// Ordinary pieces stop short of the end by marker_room; only put_cut may use that rest.
class report_t {
 public:
  explicit report_t(size_t cap) : cap_(cap) { put_cut("OK\n"); }

  // A piece is written whole or not at all, so that a long match does not hide its groups.
  void put(std::string_view piece) {
    if (out_.size() + piece.size() + marker_room <= cap_) {
      out_.append(piece);
    } else {
      truncated = true;
    }
  }

  // Expects spans[0] to be a real match. Groups that took no part are left out, while a group that
  // matched the empty text gets a line with nothing behind the colon.
  void put_match(size_t number, std::string_view text, const dovrik_regex_span_t* spans,
                 size_t count) {
    char line[96];
    const size_t len = spans[0].end - spans[0].start;
    snprintf(line, sizeof line, "#%zu offset=%zu len=%zu\n  match: ", number, spans[0].start, len);
    put(line);
    put(text.substr(spans[0].start, len));
    put("\n");
    for (size_t i = 1; i < count; i++) {
      if (!spans[i].matched) continue;
      snprintf(line, sizeof line, "  group %zu: ", i);
      put(line);
      put(text.substr(spans[i].start, spans[i].end - spans[i].start));
      put("\n");
    }
  }

  // Call it last, as the marker uses up the reserved room. The view points into this report and is
  // valid only as long as that lives.
  std::string_view finish(size_t matches) {
    if (truncated) {
      char marker[marker_room];
      snprintf(marker, sizeof marker,
               "[dovrik-truncated: kind=matches captured=%zu total=unknown "
               "hint=\"narrow the pattern or shorten the text\"]\n",
               matches);
      put_cut(marker);
    }
    return out_.view();
  }

  bool failed() const { return out_.failed(); }
  bool truncated = false;

 private:
  void put_cut(std::string_view bytes) {
    // Both ways of adding keep the size within cap_, or this subtraction would wrap around.
    const size_t room = cap_ - out_.size();
    truncated |= bytes.size() > room;
    out_.append(bytes.substr(0, room));
  }

  dovrik_buffer_t out_;
  const size_t cap_;
};

// What a child does with its job once the pattern is compiled.
typedef int (*work_fn)(int fd, const job_t& job, dovrik_regex_t* regex, dovrik_arena_t* arena);

// The work function is a template argument because the child's entry point has room for just one
// pointer, which the job takes.
template <work_fn work>
int in_child(int fd, void* arg) {
  const job_t& job = *static_cast<const job_t*>(arg);
  // Must come before the compilation, which can take as much memory as the search.
  limit_memory();
  const dovrik_arena_scope_t arena;
  if (!arena) return 1;
  const char* msg;
  dovrik_regex_t* regex;
  if (dovrik_regex_compile(&regex, arena, job.pattern, job.options, &msg) != 0)
    return send_failure(fd, "ECOMPILE\n", msg);
  return work(fd, job, regex, arena);
}

int find(int fd, const job_t& job, dovrik_regex_t* regex, dovrik_arena_t* arena) {
  const char* msg;
  // The whole match and groups 1 to 9; later groups are not reported. Match n, counted from 0,
  // begins at spans[n * groups].
  constexpr size_t groups = 10;
  dovrik_regex_span_t* spans;
  size_t found;
  // One match beyond the last shows that there are more.
  if (dovrik_regex_find_all(regex, job.text.data(), job.text.size(),
                            job.find_all ? job.max_matches + 1 : 1, groups, arena, &spans, &found,
                            &msg) != 0)
    return send_failure(fd, "EEXEC\n", msg);
  if (found == 0) return send(fd, "NOMATCH\n");
  report_t report(job.cap);
  size_t count = 0;
  for (; count < std::min(found, job.max_matches) && !report.truncated; count++)
    report.put_match(count + 1, job.text, spans + count * groups, groups);
  // With max_matches 2 and five matches in the text, three are asked for and two written, so 2 < 3
  // adds the marker. The status stays "OK" even then.
  report.truncated |= count < found;
  const std::string_view answer = report.finish(count);
  return report.failed() ? 1 : send(fd, answer);
}

int replace(int fd, const job_t& job, dovrik_regex_t* regex, dovrik_arena_t* arena) {
  const char* msg;
  char* text;
  size_t len, count;
  if (dovrik_regex_replace(regex, job.text.data(), job.text.size(), job.template_text.data(),
                           job.template_text.size(), job.expand, job.replace_all,
                           job.max_replacements, arena, &text, &len, &count, &msg) != 0)
    return send_failure(fd, "EEXEC\n", msg);

  char line[48];
  const size_t line_len =
      static_cast<size_t>(snprintf(line, sizeof line, "replacements=%zu\n", count));
  // The text must fit together with "OK\n" and the count line. With a cap of 100 and
  // "replacements=1\n" (15 bytes), 82 bytes fit. For 83 the longer status word makes the head 25
  // bytes, and only the first 75 bytes of text are sent.
  const bool fits = len < job.cap && job.cap - len >= line_len + 3;
  const size_t head = (fits ? 3 : strlen("TRUNCATED\n")) + line_len;
  const size_t room = job.cap > head ? job.cap - head : 0;
  if (send(fd, fits ? "OK\n" : "TRUNCATED\n") != 0 || send(fd, {line, line_len}) != 0) return 1;
  return send(fd, {text, len < room ? len : room});
}

// Takes the first line off the front of the buffer.
bool take_line(char* buf, size_t* len, char* line, size_t line_cap) {
  const char* end = static_cast<const char*>(memchr(buf, '\n', *len));
  // Without a newline the length becomes line_cap, which the next check refuses just like a line
  // that is too long. The buffer is then unchanged.
  const size_t n = end ? static_cast<size_t>(end - buf) : line_cap;
  if (n >= line_cap) return false;
  memcpy(line, buf, n);
  line[n] = 0;
  *len -= n + 1;
  // The ranges may overlap. "OK\nabc" of length 6 becomes "abc" of length 3; ending it with a NUL
  // is left to the callers.
  memmove(buf, end + 1, *len);
  return true;
}

// The parent's half. *out_len and *out_msg are set only after a known status word; on a timeout,
// an interruption or an error they keep what the public functions put there.
int run(dovrik_isolated_fn child, job_t* job, int timeout_ms, char* buf, size_t cap,
        size_t* out_len, const char** out_msg, dovrik_arena_t* arena) {
  static constexpr struct {
    const char* word;
    int status;
  } answers[] = {{"OK", DOVRIK_REGEX_ISOLATED_OK},
                 {"NOMATCH", DOVRIK_REGEX_ISOLATED_NOMATCH},
                 {"ECOMPILE", DOVRIK_REGEX_ISOLATED_ECOMPILE},
                 {"EEXEC", DOVRIK_REGEX_ISOLATED_EEXEC},
                 {"TRUNCATED", DOVRIK_REGEX_ISOLATED_TRUNCATED}};
  size_t len = 0;
  int outcome;
  if (dovrik_platform_run_isolated(child, job, timeout_ms, buf, cap, &len, &outcome) != 0)
    return DOVRIK_REGEX_ISOLATED_ERROR;
  if (outcome == DOVRIK_ISOLATED_TIMEOUT) return DOVRIK_REGEX_ISOLATED_TIMEOUT;
  if (outcome == DOVRIK_ISOLATED_INTERRUPTED) return DOVRIK_REGEX_ISOLATED_INTERRUPTED;
  char word[16];
  if (outcome != DOVRIK_ISOLATED_OK || !take_line(buf, &len, word, sizeof word))
    return DOVRIK_REGEX_ISOLATED_ERROR;
  for (const auto& answer : answers) {
    if (strcmp(word, answer.word) != 0) continue;
    // At least the three bytes of "OK\n" came off, so even a buffer filled to the cap has room for
    // the NUL.
    if (len < cap) buf[len] = 0;
    if (out_len) *out_len = len;
    // The message outlives the buffer as a copy in the arena, without the newline from
    // send_failure. *out_len still counts that newline.
    if ((answer.status == DOVRIK_REGEX_ISOLATED_ECOMPILE ||
         answer.status == DOVRIK_REGEX_ISOLATED_EEXEC) &&
        out_msg && arena) {
      while (len > 0 && buf[len - 1] == '\n') len--;
      *out_msg = dovrik_arena_strndup(arena, buf, len);
    }
    return answer.status;
  }
  return DOVRIK_REGEX_ISOLATED_ERROR;
}

}  // namespace

int dovrik_regex_isolated_find(const char* pattern, const dovrik_regex_options_t* options,
                               const char* text, size_t len, bool find_all, size_t max_matches,
                               int timeout_ms, char* out_buf, size_t out_cap, size_t* out_len,
                               const char** out_msg, dovrik_arena_t* arena) {
  if (out_len) *out_len = 0;
  if (out_msg) *out_msg = nullptr;
  if (!pattern || !text || !out_buf || !out_cap) return DOVRIK_REGEX_ISOLATED_ERROR;
  job_t job{};
  job.pattern = pattern;
  job.options = options;
  job.text = {text, len};
  job.find_all = find_all;
  // With 0 a match could be found but none written.
  job.max_matches = max_matches ? max_matches : 1;
  job.cap = out_cap;
  return run(in_child<find>, &job, timeout_ms, out_buf, out_cap, out_len, out_msg, arena);
}

int dovrik_regex_isolated_replace(const char* pattern, const dovrik_regex_options_t* options,
                                  const char* text, size_t len, const char* template_text,
                                  size_t template_len, int expand, bool replace_all,
                                  size_t max_replacements, int timeout_ms, char* out_buf,
                                  size_t out_cap, size_t* out_len, size_t* out_count,
                                  const char** out_msg, dovrik_arena_t* arena) {
  if (out_len) *out_len = 0;
  if (out_count) *out_count = 0;
  if (out_msg) *out_msg = nullptr;
  if (!pattern || !text || !template_text || !out_buf || !out_cap)
    return DOVRIK_REGEX_ISOLATED_ERROR;
  job_t job{};
  job.pattern = pattern;
  job.options = options;
  job.text = {text, len};
  job.template_text = {template_text, template_len};
  job.expand = expand;
  job.replace_all = replace_all;
  // Here 0 passes unchanged and means no limit, unlike max_matches in the search.
  job.max_replacements = max_replacements;
  job.cap = out_cap;
  // Needed even when out_len is NULL, because the count line still has to come off.
  size_t used = 0;
  const int status =
      run(in_child<replace>, &job, timeout_ms, out_buf, out_cap, &used, out_msg, arena);
  // Only these two answers carry a count line; behind the others stands a message, which stays in
  // the buffer as it is.
  if (status == DOVRIK_REGEX_ISOLATED_OK || status == DOVRIK_REGEX_ISOLATED_TRUNCATED) {
    char line[48];
    static constexpr std::string_view prefix = "replacements=";
    if (!take_line(out_buf, &used, line, sizeof line) ||
        !std::string_view(line).starts_with(prefix))
      return DOVRIK_REGEX_ISOLATED_ERROR;
    if (out_count) *out_count = strtoull(line + prefix.size(), nullptr, 10);
    // The text has moved to the front, so the NUL that run wrote is no longer at its end.
    if (used < out_cap) out_buf[used] = 0;
  }
  if (out_len) *out_len = used;
  return status;
}
