/*
 * Collects what the jobs of all workers write and passes it to the two streams, the result files
 * and the job log. open() comes first and close() last; in between, a job goes through
 * begin_attempt() for each try, add() for each piece and finish() once. Its text stays in its own
 * buffer until finish(), or until a line is complete with line_buffer; with keep_order a finished
 * job may wait further in waiting_. What the workers share is changed under lock_, apart from
 * error_, which is atomic and silences the streams once it is set.
 */
#include "parallel/parallel_report.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <chrono>
#include <cinttypes>
#include <cstring>
#include <utility>

#include "base/path.h"
#include "platform/fileio.h"
#include "platform/linkless.h"

namespace {

constexpr const char* stream_names[] = {"stdout", "stderr"};
constexpr int new_file = O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC;
constexpr int folder_only = O_RDONLY | O_DIRECTORY | O_CLOEXEC;

}  // namespace

int64_t dovrik_parallel_wall_ms() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

void dovrik_parallel_write_tagged(FILE* out, const char* tag, std::string_view data) {
  while (!data.empty()) {
    // Without a newline, find gives npos and the minimum takes all that is left. "a\nb" thus gets
    // two tags, and its last line stays open.
    const size_t length = tag ? std::min(data.find('\n'), data.size() - 1) + 1 : data.size();
    if (tag) fprintf(out, "%s\t", tag);
    fwrite(data.data(), 1, length, out);
    data.remove_prefix(length);
  }
}

// errno says why.
void dovrik_parallel_report_t::fail(const char* what) {
  // Copied at once, since later calls may change errno.
  const int error = errno;
  int none = 0;
  // The exchange succeeds for the first failure alone, so later ones neither replace it nor print.
  if (error_.compare_exchange_strong(none, -error) && error != EPIPE)  // `| head` has seen enough
    fprintf(streams_[1], "dovrik parallel: cannot write %s: %s\n", what, strerror(error));
}

void dovrik_parallel_report_t::store(const dovrik_fd_t& file, std::string_view data,
                                     const char* path) {
  // Does nothing without an open file, so callers need not ask whether results or a log are
  // wanted.
  if (file && !dovrik_fileio_write_all(file.get(), data)) fail(path);
}

int dovrik_parallel_report_t::open_named(const char* path, int flags) const {
  return opts_.follow_links ? ::open(path, flags, 0666) : dovrik_linkless_open(path, flags, 0666);
}

int dovrik_parallel_report_t::open() {
  if (opts_.results_dir) {
    if (opts_.follow_links)
      dovrik_path_mkdir_p(opts_.results_dir, 0755);
    else
      dovrik_linkless_mkdir(opts_.results_dir, 0755, true);
    // This open decides whether the folder is usable; the outcome of making it is not looked at.
    results_.reset(open_named(opts_.results_dir, folder_only));
    if (!results_) fail(opts_.results_dir);
  }
  // After a failure above, an existing log is not truncated.
  if (opts_.joblog && !error_) {
    log_.reset(open_named(opts_.joblog, new_file));
    if (!log_) fail(opts_.joblog);
    store(log_, "Seq\tStarttime\tJobRuntime\tExitCode\tSlot\n", opts_.joblog);
  }
  return error_;
}

// Links that lie in the results folder lead nowhere: only the folder itself was named.
dovrik_fd_t dovrik_parallel_report_t::create(const dovrik_parallel_output_t& job,
                                             const char* name) {
  // O_NONBLOCK makes the open of a FIFO without a reader fail instead of hanging the worker.
  dovrik_fd_t file(openat(job.folder.get(), name, new_file | O_NOFOLLOW | O_NONBLOCK, 0666));
  if (!file) fail(opts_.results_dir);
  return file;
}

// Drops the undelivered text of the try before, and the files are truncated when opened again.
// Lines already delivered can't be taken back.
void dovrik_parallel_report_t::begin_attempt(dovrik_parallel_output_t* job) {
  job->truncated = false;
  for (auto& stream : job->streams) stream.text.clear();
  if (!results_) return;
  const std::string name = std::to_string(job->seq);
  // The folder may exist from an earlier try or run and is then used again.
  if (mkdirat(results_.get(), name.c_str(), 0755) == 0 || errno == EEXIST)
    job->folder.reset(openat(results_.get(), name.c_str(), folder_only | O_NOFOLLOW));
  if (!job->folder) return fail(opts_.results_dir);
  for (const int stream : {0, 1}) job->streams[stream].file = create(*job, stream_names[stream]);
}

void dovrik_parallel_report_t::add(dovrik_parallel_output_t* job, int stream,
                                   std::string_view piece) {
  std::string& text = job->streams[stream].text;
  // Comes before any cut, so the file gets the whole piece whatever the cap or the run's limit
  // takes from the stream.
  store(job->streams[stream].file, piece, opts_.results_dir);
  if (!opts_.line_buffer) {
    // The text never outgrows the cap here, so this can't wrap. With room for 10 bytes, a piece of
    // 15 adds 10 and sets `truncated`.
    const size_t room = DOVRIK_PARALLEL_OUTPUT_CAP - text.size();
    job->truncated |= piece.size() > room;
    text += piece.substr(0, room);
    return;
  }
  // With "x" waiting, the piece "ab\ncd" delivers "xab\n" and keeps "cd".
  size_t ready = piece.rfind('\n') + 1;  // none: npos + 1 is 0
  // A line that has reached the cap goes out unfinished, so that the buffer can't grow without
  // end.
  if (!ready && text.size() >= DOVRIK_PARALLEL_OUTPUT_CAP) ready = piece.size();
  if (ready) {
    text += piece.substr(0, ready);
    const std::lock_guard hold(lock_);
    admit(&text);
    deliver(job, stream, text);
    text.clear();
  }
  text += piece.substr(ready);
}

// Cuts the text to what the run's limit leaves.
void dovrik_parallel_report_t::admit(std::string* text) {
  assert(!opts_.output_limit || admitted_ <= opts_.output_limit);
  // The caller holds lock_. With a limit of 100 and 90 admitted, a text of 15 bytes keeps 10 and
  // counts 5 as dropped; a limit of 0 means none.
  if (opts_.output_limit && text->size() > opts_.output_limit - admitted_) {
    dropped_ += text->size() - (opts_.output_limit - admitted_);
    *text = text->substr(0, opts_.output_limit - admitted_);
    text->shrink_to_fit();
  }
  admitted_ += text->size();
}

void dovrik_parallel_report_t::deliver(dovrik_parallel_output_t* job, int stream,
                                       std::string_view text) {
  if (text.empty() || error_) return;
  FILE* out = streams_[stream];
  // The rest of a line that was begun earlier goes out without a tag, since its start has one.
  // After "abc", the text "def\nghi\n" writes "def\n" bare and tags "ghi\n".
  const bool was_mid_line = std::exchange(job->streams[stream].mid_line, !text.ends_with('\n'));
  const size_t begun = was_mid_line ? std::min(text.find('\n'), text.size() - 1) + 1 : 0;
  dovrik_parallel_write_tagged(out, nullptr, text.substr(0, begun));
  dovrik_parallel_write_tagged(out, opts_.tag ? job->tag.c_str() : nullptr, text.substr(begun));
  if (fflush(out) != 0 || ferror(out)) fail("the output");
}

void dovrik_parallel_report_t::deliver(dovrik_parallel_output_t* job) {
  for (const int stream : {0, 1}) deliver(job, stream, job->streams[stream].text);
}

void dovrik_parallel_report_t::finish(dovrik_parallel_output_t job, size_t total_jobs) {
  if (job.folder)
    store(create(job, "exitcode"), std::to_string(job.exit_code) + "\n", opts_.results_dir);
  job.folder.reset();
  // Closed before the job may have to wait, so waiting jobs hold no descriptors. The result
  // counts, as close can report a late write error.
  for (auto& stream : job.streams)
    if (stream.file && ::close(stream.file.release()) != 0) fail(opts_.results_dir);
  // Four 64-bit numbers of up to 20 characters, an int of up to 11 and 5 separators make 96, so
  // the line fits.
  char line[128];
  snprintf(line, sizeof line, "%" PRId64 "\t%" PRId64 "\t%" PRId64 "\t%d\t%" PRId64 "\n", job.seq,
           job.start_ms, dovrik_parallel_wall_ms() - job.start_ms, job.exit_code, job.slot);

  const std::lock_guard hold(lock_);
  store(log_, line, opts_.joblog);
  // The limit is used up in the order of finishing, even where delivery comes later.
  for (auto& stream : job.streams) admit(&stream.text);
  if (opts_.keep_order && !opts_.line_buffer) {
    assert(job.seq > delivered_);
    waiting_.emplace(job.seq, std::move(job));
    // If job 2 was the last delivered and 4 waits, the arrival of 3 releases both, and delivered_
    // becomes 4.
    for (; !waiting_.empty() && waiting_.begin()->first == delivered_ + 1; delivered_++)
      deliver(&waiting_.extract(waiting_.begin()).mapped());
  } else {
    deliver(&job);
  }
  done_++;
  // The total is never below done_, so the subtraction for the estimate can't wrap; done_ is at
  // least 1 by now.
  show_progress(std::max(total_jobs, done_));
}

void dovrik_parallel_report_t::show_progress(size_t total) {
  if (!opts_.progress) return;
  FILE* err = streams_[1];
  const int64_t elapsed = dovrik_platform_monotonic_ms() - start_ms_;
  if (opts_.progress == DOVRIK_PARALLEL_ETA)
    fprintf(err, "dovrik parallel: %zu/%zu jobs, elapsed=%" PRId64 "ms, eta=%.0fms\n", done_, total,
            elapsed, double(elapsed) * double(total - done_) / double(done_));
  else if (opts_.progress == DOVRIK_PARALLEL_COUNTER)
    fprintf(err, "dovrik parallel: %zu/%zu jobs done\n", done_, total);
  else
    fprintf(err, isatty(fileno(err)) ? "\r[%zu/%zu]" : "dovrik parallel: %zu/%zu\n", done_, total);
  fflush(err);
}

int dovrik_parallel_report_t::close() {
  // Gaps in the numbers no longer matter here; the map still yields them in ascending order. No
  // lock is taken, so the workers must be done.
  for (auto& [seq, job] : waiting_) deliver(&job);
  if (done_ && opts_.progress == DOVRIK_PARALLEL_BAR && isatty(fileno(streams_[1])))
    fputc('\n', streams_[1]);
  if (log_ && ::close(log_.release()) != 0) fail(opts_.joblog);
  return error_;
}
