/*
 * Makes numbered jobs from argument sources, from items on the input or from blocks of it, and
 * renders their commands and tags from templates parsed once. open() must succeed before next():
 * it reads the items, takes off the header, counts the jobs and parses the templates, in that
 * order, as each step uses the one before. Without `pipe`, next() maps a running number to a
 * combination of items; with it, each call reads one block. next() changes the state, while
 * command() and tag() only read what open() has set up.
 */
#include "parallel/parallel_jobs.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <numeric>
#include <random>

#include "base/io_interrupt.h"
#include "text/regex.h"
#include "text/regex_dialect.h"

namespace {

constexpr size_t read_size = 1 << 16;
constexpr size_t max_shuffled = 1 << 28;

}  // namespace

dovrik_regex_t* dovrik_parallel_compile_colsep(const char* pattern) {
  dovrik_regex_t* regex = nullptr;
  dovrik_regex_compile(&regex, nullptr, dovrik_regex_to_posix(pattern, nullptr).c_str(), nullptr,
                       nullptr);
  return regex;
}

void dovrik_parallel_split_columns(const dovrik_regex_t* separator, std::string_view text,
                                   std::vector<std::string>* columns) {
  size_t start = 0;
  dovrik_regex_span_t match;
  // An empty match moves the search on by one byte, otherwise the loop would find it again for
  // ever.
  for (size_t from = 0; separator && from < text.size();
       from = std::max(match.end, match.start + 1)) {
    if (dovrik_regex_exec(separator, text.data(), text.size(), from, &match, 1, nullptr, nullptr,
                          nullptr) != 0)
      break;
    if (match.end == match.start) continue;
    columns->emplace_back(text.substr(start, match.start - start));
    start = match.end;
  }
  // What follows the last match is added even when empty: split at commas, "a,,b" gives "a", ""
  // and "b", and "a," gives "a" and "".
  columns->emplace_back(text.substr(start));
}

dovrik_parallel_jobs_t::~dovrik_parallel_jobs_t() {
  dovrik_regex_free(separator_);
}

int dovrik_parallel_jobs_t::open(std::string_view command,
                                 std::span<const dovrik_parallel_source_t> sources, int input_fd) {
  sources_ = sources;
  input_fd_ = input_fd < 0 && !opts_.pipe ? STDIN_FILENO : input_fd;
  if (input_fd_ < 0) return DOVRIK_ERR_PARALLEL_NOMEM;
  for (const std::string_view text : {command, std::string_view(opts_.tagstring ?: "")})
    if (!dovrik_parallel_foreign_token(text).empty()) return -EINVAL;
  if (opts_.colsep && !(separator_ = dovrik_parallel_compile_colsep(opts_.colsep))) return -EINVAL;
  std::vector<std::string> names;
  if (!opts_.pipe) {
    // The items are read to the end here, because the number of jobs must be known before the
    // first one.
    if (const int rc = sources.empty() ? read_items() : 0) return rc;
    // first_ becomes 1, which keeps the header out of both the count and the columns. It is split
    // like the items, so a name's position is its column.
    if (opts_.header && sources_.size() == 1 && !sources_[0].empty())
      dovrik_parallel_split_columns(separator_, sources_[0][first_++], &names);
    if (const int rc = count_jobs()) return rc;
  }
  quote_ = command != "{}";  // then the items are the commands
  command_ = dovrik_parallel_parse(command, names);
  // A command that names no token gets the items at its end: "echo" becomes "echo {}".
  if (!command_.has_token && !opts_.pipe)
    command_ = dovrik_parallel_parse(std::string(command) + " {}", names);
  tag_ = dovrik_parallel_parse(opts_.tagstring ? opts_.tagstring
                               : opts_.pipe    ? "{#}"
                                               : "{}",
                               names);
  return 0;
}

int dovrik_parallel_jobs_t::count_jobs() {
  // Can't wrap: first_ is 1 only if the source had a header to give.
  count_ = sources_[0].size() - first_;
  if (sources_.size() == 1) {
    group_ = opts_.max_args > 1 ? opts_.max_args : std::max(opts_.max_lines, 1);
    // Rounded up, so 7 items in groups of 3 make 3 jobs, the last with a single item.
    count_ = (count_ + group_ - 1) / group_;
  }
  // With xapply the shortest source sets the count; otherwise it is the product, 2 and 3 items
  // giving 6 jobs, and one empty source gives none.
  for (const auto& source : sources_.subspan(1)) {
    if (opts_.xapply)
      count_ = std::min(count_, source.size());
    else if (__builtin_mul_overflow(count_, source.size(), &count_) || count_ > INT64_MAX)
      return DOVRIK_ERR_PARALLEL_NOMEM;
  }
  if (!opts_.shuf) return 0;
  // Too many jobs and a failed allocation both leave order_ null, which the next line reports.
  if (count_ <= max_shuffled) order_.reset(new (std::nothrow) size_t[count_]);
  if (!order_) return DOVRIK_ERR_PARALLEL_NOMEM;
  std::iota(order_.get(), order_.get() + count_, 0);
  std::shuffle(order_.get(), order_.get() + count_, std::mt19937_64(time(nullptr) ^ getpid()));
  return 0;
}

int dovrik_parallel_jobs_t::next(dovrik_parallel_job_t* job) {
  if (opts_.pipe) {
    if (const int rc = read_block(&job->block)) return rc;
    // An empty block means the end of the input, not a job without input.
    if (job->block.empty()) return 0;
    job->seq = ++count_;
    return 1;
  }
  if (taken_ == count_) return 0;
  const size_t index = order_ ? order_[taken_] : taken_;
  taken_++;
  // The number belongs to the combination and not to the turn, so a shuffled job keeps the number
  // it would have had unshuffled.
  job->seq = index + 1;
  job->grouped = group_ > 1;
  job->columns.clear();
  fill_columns(index, job);
  return 1;
}

void dovrik_parallel_jobs_t::fill_columns(size_t index, dovrik_parallel_job_t* job) const {
  if (sources_.size() == 1) {
    // Job index 2 in groups of 3 starts at item 6; of 7 items it gets just that one. The columns
    // of grouped items follow one another in one list.
    const size_t start = first_ + index * group_;
    for (size_t i = start; i < std::min(start + group_, sources_[0].size()); i++)
      dovrik_parallel_split_columns(separator_, sources_[0][i], &job->columns);
    return;
  }
  job->columns.resize(sources_.size());
  // The index is read as a number with one digit per source. For sources of 2 and 3 items, index 4
  // gives 4 % 3 = 1 for the last, then 4 / 3 = 1 for the first: the second item of both. With
  // xapply the index is below every size and picks the same position everywhere.
  for (size_t i = sources_.size(); i-- > 0;) {  // the last source turns fastest
    job->columns[i] = sources_[i][index % sources_[i].size()];
    if (!opts_.xapply) index /= sources_[i].size();
  }
}

const char* dovrik_parallel_jobs_t::command(const dovrik_parallel_job_t& job,
                                            std::string* out) const {
  if (dovrik_parallel_expand(command_, job, quote_, out) != 0)
    return "its input needs quotes, and the command has it in a place where none would hold";
  return out->find('\0') == out->npos ? nullptr : "its input holds a NUL byte";
}

std::string dovrik_parallel_jobs_t::tag(const dovrik_parallel_job_t& job) const {
  std::string tag;
  // Without quoting the expansion can't fail, so its result is not looked at.
  dovrik_parallel_expand(tag_, job, false, &tag);
  return tag;
}

// Appends what one read gives, `wanted` bytes at most.
int dovrik_parallel_jobs_t::read_more(std::string* text, size_t wanted) {
  char piece[read_size];
  // The short wait lets an interrupt be noticed within about 100 ms, even when the input is
  // silent. `wanted` must be above 0, or the read would look like the end of the input.
  for (pollfd input = {input_fd_, POLLIN, 0}; !dovrik_is_interrupted();) {
    if (poll(&input, 1, 100) <= 0) continue;
    const ssize_t n = read(input_fd_, piece, std::min(wanted, sizeof piece));
    if (n < 0 && (errno == EINTR || errno == EAGAIN)) continue;
    if (n < 0) return -errno;
    text->append(piece, n);
    input_ended_ = n == 0;
    return 0;
  }
  return DOVRIK_ERR_PARALLEL_INTERRUPTED;
}

int dovrik_parallel_jobs_t::read_items() {
  sources_ = {&read_, 1};
  const char end = opts_.null_sep ? '\0' : '\n';
  // `text` carries an unfinished item from one read to the next, and the search resumes behind it.
  // "ab\nc" and then "d\n" give "ab" and "cd". A last item needs no terminator, and a final
  // terminator adds no empty item.
  for (std::string text; !input_ended_;) {
    size_t from = text.size(), start = 0;
    if (const int rc = read_more(&text, read_size)) return rc;
    for (size_t at; (at = text.find(end, from)) != text.npos; start = from = at + 1)
      read_.push_back(text.substr(start, at - start));
    text.erase(0, start);
    if (input_ended_ && !text.empty()) read_.push_back(text);
  }
  return 0;
}

// A block ends with the last line that fits, or with the first where none does.
int dovrik_parallel_jobs_t::read_block(std::string* block) {
  const size_t size = opts_.block_size;
  block->assign(rest_);
  while (!input_ended_ && block->size() < size)
    if (const int rc = read_more(block, size - block->size())) return rc;
  // With a size of 8, "ab\ncd\nef" is cut behind the newline at 5: the block is "ab\ncd\n", and
  // "ef" waits in rest_. A block shorter than the size means that the input has ended, and it is
  // taken whole.
  size_t last = block->size() < size ? block->npos : block->rfind('\n', size - 1);
  for (size_t from = size; last == block->npos;) {
    if ((last = block->find('\n', from)) != block->npos || input_ended_) break;
    from = block->size();
    if (const int rc = read_more(block, read_size)) return rc;
  }
  const size_t end = last == block->npos ? block->size() : last + 1;
  rest_.assign(*block, end);
  block->resize(end);
  return 0;
}
