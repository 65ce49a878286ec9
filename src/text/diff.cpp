/*
 * Splits texts into lines, matches the lines of two texts and builds hunks of deleted and inserted
 * lines from what stays unmatched. The line arrays point into the caller's text, which must
 * therefore outlive them, while the lines in hunks are copies in the arena. A comparison records,
 * for the old lines, the new line that they match; build_hunks then reads the gaps between those
 * matches. Normalized texts, when given, replace the originals in the comparison alone, so hunks
 * still show the original lines. Filtering is a separate step on a finished result. An
 * interruption during splitting or comparing ends in -1.
 */
#include "text/diff.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/arena.h"
#include "base/buffer.h"
#include "base/byte_count.h"
#include "base/io_interrupt.h"
#include "base/strutils.h"
#include "platform/fileio.h"
#include "platform/shim.h"

namespace {

// ---- Splitting

struct line_end_t {
  size_t len;         // of the line
  size_t terminator;  // 0 at the end of the text
};

// Bounded by `rest`, so zero bytes may stand within a line. A '\r' before the line feed stays part
// of the line.
line_end_t line_feed_end(const char* line, size_t rest) {
  const void* end = memchr(line, '\n', rest);
  if (!end) return {rest, 0};
  return {static_cast<size_t>(static_cast<const char*>(end) - line), 1};
}

// Ignores the size and relies on a terminating zero, so the text has to be a C string. "a\r\nb"
// gives length 1 and terminator 2; a lone '\r' ends a line as well.
line_end_t any_end(const char* line, size_t) {
  const size_t len = strcspn(line, "\r\n");
  if (!line[len]) return {len, 0};
  return {len, size_t{1} + (line[len] == '\r' && line[len + 1] == '\n')};
}

template <line_end_t (*find_end)(const char*, size_t)>
int split(const char* text, size_t len, dovrik_arena_t* arena, dovrik_diff_lines_t* out) {
  // After this check *out is empty on every failure. A null text fails even when its length is 0,
  // whereas an empty text succeeds with no lines.
  if (!out) return -1;
  *out = {};
  if (!text || !arena) return -1;
  if (len == 0) return 0;
  // Both arrays are sized before the lines are known. "a\nb" needs the extra one, "a\n" leaves it
  // unused, and a CR LF pair counts twice under any_end.
  size_t count = dovrik_byte_count({text, len}, '\n') + 1;  // at most
  if (find_end == any_end) count += dovrik_byte_count({text, len}, '\r');
  if (count > INT32_MAX) return -1;
  dovrik_diff_lines_t lines{};
  lines.line = static_cast<const char**>(dovrik_arena_push(arena, count * sizeof(char*)));
  lines.len = static_cast<int32_t*>(dovrik_arena_push(arena, count * sizeof(int32_t)));
  if (!lines.line || !lines.len) return -1;
  // Stops at the end of the text, so a final line end opens no further empty line: "a\n" is one
  // line, with last_line_has_newline set.
  for (size_t at = 0; at < len; lines.count++) {
    const line_end_t end = find_end(text + at, len - at);
    if (end.len > INT32_MAX || (lines.count % 1024 == 0 && dovrik_is_interrupted())) return -1;
    lines.line[lines.count] = text + at;
    lines.len[lines.count] = static_cast<int32_t>(end.len);
    lines.last_line_has_newline = end.terminator != 0;
    at += end.len + end.terminator;
  }
  *out = lines;
  return 0;
}

// ---- Finding the changes

constexpr int32_t none = -1;

// too_many_edits is no failure: run() goes on from the way found so far, and run_within() leaves
// the next step to its caller.
enum class outcome_t { done, too_many_edits, interrupted };

// Fills in, for each old line, the new line that it stays, or none: a longest common subsequence,
// by the greedy algorithm of Myers. For every number of edits it knows how far each diagonal gets;
// which of two ways led there takes one bit, and the way is walked again once its end is known.
//
// Texts with very many changes are done in stages: after edits_limit the way that has got furthest
// counts as found. That keeps time linear and memory small where nobody looks for the shortest
// list any more.
template <class Equal>
class matcher_t {
 public:
  // `equal` must give the same answer whenever it is asked about a pair, because walk() compares
  // lines again to retrace what search() found.
  matcher_t(int32_t old_count, int32_t new_count, Equal equal)
      : old_count_(old_count), new_count_(new_count), equal_(equal) {}

  // Calls found(old index, new index) for each pair in order.
  template <class Found>
  outcome_t run(Found found) {
    // Each walk moves x_ and y_ to the end of its stage, where the next search begins. Once one
    // side is used up, the rest of the other can't match.
    while (x_ < old_count_ && y_ < new_count_) {
      if (search(edits_limit) == outcome_t::interrupted) return outcome_t::interrupted;
      walk(found);
    }
    return outcome_t::done;
  }

  // The same for texts that differ little; finds nothing when there are more edits.
  template <class Found>
  outcome_t run_within(int32_t edits, Found found) {
    // Nothing is reported before the search has succeeded, so after too_many_edits a caller can
    // start afresh with the same `found`.
    const outcome_t outcome = search(edits);
    if (outcome == outcome_t::done) walk(found);
    return outcome;
  }

 private:
  // Row d has at most d + 1 diagonals, so a full stage keeps some 8.4 million bits, about 1 MiB.
  static constexpr int32_t edits_limit = 4096;

  struct row_t {
    int32_t low;   // its lowest diagonal
    size_t first;  // its first word in ways_
  };

  // The length of the run of equal lines from this pair on. Takes indices into the whole sides,
  // not ones relative to x_ and y_.
  int32_t snake(int32_t x, int32_t y) const {
    const int32_t start = x;
    while (x < old_count_ && y < new_count_ && equal_(x, y)) x++, y++;
    return x - start;
  }

  // Searches from the current place on.
  outcome_t search(int32_t max_edits) {
    const int32_t n = old_count_ - x_, m = new_count_ - y_;
    // Deleting all n lines and inserting all m always works, so the search can fail only when
    // max_edits is below n + m.
    const int32_t limit = std::min(max_edits, n + m);
    // Room for the diagonals from -limit - 1 to limit + 1, as the loop reads a neighbour on both
    // sides: a limit of 2 takes 7 entries, with diagonal 0 at index 3.
    reach_.assign(static_cast<size_t>(2 * limit + 3), none);
    int32_t* const reach = reach_.data() + limit + 1;  // by diagonal, x counted from x_
    rows_.clear();
    ways_.clear();
    // A seed for row 0: diagonal 0 counts as reached by an insertion from here and so starts at x
    // = 0, y = 0. walk() stops before row 0 and never retraces this step.
    reach[1] = 0;
    int32_t low = 0, high = 0;
    for (int32_t d = 0; d <= limit; d++) {
      if (dovrik_is_interrupted()) return outcome_t::interrupted;
      // Diagonals that have left the table can't lead back.
      low = -(d - 2 * std::max(0, d - m));
      // Diagonal k is x - y. With n = 2 and d = 3 this gives 1, as diagonal 3 would need three old
      // lines. Taking off twice the excess keeps k as odd or even as d.
      high = d - 2 * std::max(0, d - n);
      rows_.push_back({low, ways_.size()});
      // Diagonals are two apart, so a word of 64 bits covers a span of 128. Row 64 may run from
      // -64 to 64, which is 65 diagonals and takes two words. New words are zero, as the |= below
      // needs.
      ways_.resize(ways_.size() + static_cast<size_t>((high - low) / 128 + 1));
      // Taken only after the resize, which may move the storage.
      uint64_t* const ways = &ways_[rows_.back().first];
      // A row touches only diagonals as odd or even as d, so both neighbours still hold the values
      // of row d - 1 and one array is enough.
      for (int32_t k = low; k <= high; k += 2) {
        // An insertion comes from diagonal k + 1 and keeps x; a deletion comes from k - 1 and adds
        // one to it. At the outer edges just one neighbour exists. On a tie the deletion wins,
        // since it ends further on.
        const bool insert = k == -d || (k != d && reach[k - 1] < reach[k + 1]);
        const size_t bit = static_cast<size_t>((k - low) / 2);
        ways[bit / 64] |= uint64_t{insert} << bit % 64;
        int32_t x = insert ? reach[k + 1] : reach[k - 1] + 1;
        x += snake(x_ + x, y_ + x - k);
        reach[k] = x;
        if (x >= n && x - k >= m) {
          end_ = {d, k};
          return outcome_t::done;
        }
      }
    }
    // `low` and `high` still describe the last row. Ways that have run past either text are passed
    // over, since walk() would count lines that don't exist.
    int32_t furthest = none;
    for (int32_t k = low; k <= high; k += 2) {
      const int32_t x = reach[k], y = x - k;
      if (x > n || y > m || x + y <= furthest) continue;
      furthest = x + y;
      end_ = {limit, k};
    }
    return outcome_t::too_many_edits;
  }

  // Goes back through the rows to learn the edits, then forward from x_ and y_ to report the
  // matches in rising order.
  template <class Found>
  void walk(Found found) {
    inserts_.resize(static_cast<size_t>(end_.edits));
    int32_t k = end_.diagonal;
    for (int32_t d = end_.edits; d > 0; d--) {
      // Needs the rows and bits of the latest search, which the next one clears.
      const row_t& row = rows_[static_cast<size_t>(d)];
      const size_t bit = static_cast<size_t>((k - row.low) / 2);
      const bool insert = ways_[row.first + bit / 64] >> bit % 64 & 1;
      inserts_[static_cast<size_t>(d - 1)] = insert;
      // Undoes the edit: an insertion had come from the diagonal above, a deletion from the one
      // below.
      k += insert ? 1 : -1;
    }
    auto keep = [&] {
      // The length is taken once, before x_ and y_ move along with the matches.
      for (int32_t length = snake(x_, y_); length > 0; length--) found(x_++, y_++);
    };
    // Lines that match before the first edit.
    keep();
    for (const bool insert : inserts_) {
      (insert ? y_ : x_)++;
      keep();
    }
  }

  const int32_t old_count_, new_count_;
  const Equal equal_;
  int32_t x_ = 0, y_ = 0;  // how far the matches are known
  struct {
    int32_t edits, diagonal;
  } end_{};  // of the way that the last search found
  // Members rather than locals, so that later stages reuse the memory.
  std::vector<int32_t> reach_;
  std::vector<row_t> rows_;
  std::vector<uint64_t> ways_;  // one bit for each diagonal of a row: reached by an insertion
  std::vector<bool> inserts_;
};

// Gives equal lines of both texts the same number.
class numbering_t {
 public:
  // Has to be told at least as many lines as will be numbered. The table is then at most half
  // full, and the probing in number() always meets a free slot: 100 lines take 256 slots.
  explicit numbering_t(size_t lines) {
    size_t size = 64;
    while (size < 2 * lines) size *= 2;
    slots_.assign(size, 0);
    keys_.reserve(lines + 1);
    // A placeholder for number 0, which marks a free slot. Real numbers begin at 1.
    keys_.push_back({});
  }

  // The text is kept as a view and must outlive this object. The same text with and without a
  // newline gets two numbers.
  uint32_t number(std::string_view text, bool newline) {
    const size_t hash = std::hash<std::string_view>()(text) + newline;
    for (size_t at = hash;; at++) {
      // The mask replaces a division, which works because the size is a power of two. Taken slots
      // lead on to the next one.
      uint32_t& slot = slots_[at & (slots_.size() - 1)];
      if (slot == 0) {
        slot = static_cast<uint32_t>(keys_.size());
        keys_.push_back({hash, text, newline});
        return slot;
      }
      const key_t& key = keys_[slot];
      if (key.hash == hash && key.newline == newline && key.text == text) return slot;
    }
  }

  // Includes the placeholder, so an array of this size can be indexed by any number given out.
  size_t count() const { return keys_.size(); }

 private:
  struct key_t {
    size_t hash;
    std::string_view text;
    bool newline;
  };
  std::vector<uint32_t> slots_;
  std::vector<key_t> keys_;
};

// What stands for the lines of one text in the comparison.
struct side_t {
  // Asked for line ends and the count only; what is compared comes from `texts` and `lens`, which
  // may be normalized.
  const dovrik_diff_lines_t* lines;
  const char* const* texts;
  const int32_t* lens;
  bool ignore_missing_newline;

  std::string_view text(int32_t i) const { return {texts[i], static_cast<size_t>(lens[i])}; }
  bool newline(int32_t i) const {
    return ignore_missing_newline || dovrik_diff_has_newline(lines, i);
  }
};

// The lines of a text that the other one has, too, with their numbers.
struct kept_t {
  uint32_t number;
  int32_t line;
};

// Lines that only one side has can't match and are left out: unrelated texts shrink to little.
void number_common_lines(const side_t& old_side, const side_t& new_side, std::vector<kept_t>& a,
                         std::vector<kept_t>& b) {
  // Room for the case that no two lines are equal.
  numbering_t numbering(static_cast<size_t>(old_side.lines->count) +
                        static_cast<size_t>(new_side.lines->count));
  auto number = [&](const side_t& side, std::vector<kept_t>& all) {
    for (int32_t i = 0; i < side.lines->count; i++)
      all.push_back({numbering.number(side.text(i), side.newline(i)), i});
  };
  number(old_side, a);
  number(new_side, b);
  // Bit 1 marks a number seen in the old text, bit 2 one seen in the new text. With old lines a,
  // b, c and new lines b, c, d, only b and c reach 3 and stay on both sides.
  std::vector<uint8_t> sides(numbering.count());
  for (const kept_t& line : a) sides[line.number] |= 1;
  for (const kept_t& line : b) sides[line.number] |= 2;
  const auto single = [&](const kept_t& line) { return sides[line.number] != 3; };
  // Keeps the order of the remaining lines, on which the matching rests. Lines removed here are
  // never reported as matches and so end up in hunks.
  std::erase_if(a, single);
  std::erase_if(b, single);
}

template <class Found>
outcome_t match_sides(const side_t& old_side, const side_t& new_side, Found found) {
  // Mostly little has changed. Then a plain comparison is done before any number is given.
  static constexpr int32_t few_edits = 512;
  matcher_t quick(old_side.lines->count, new_side.lines->count, [&](int32_t i, int32_t j) {
    return old_side.text(i) == new_side.text(j) && old_side.newline(i) == new_side.newline(j);
  });
  const outcome_t outcome = quick.run_within(few_edits, found);
  // An interruption is passed on as well; only too many edits lead to the second attempt.
  if (outcome != outcome_t::too_many_edits) return outcome;

  std::vector<kept_t> a, b;
  number_common_lines(old_side, new_side, a, b);
  const kept_t *const pa = a.data(), *const pb = b.data();
  // Comparing two lines now costs one comparison of integers, however long they are.
  matcher_t matcher(static_cast<int32_t>(a.size()), static_cast<int32_t>(b.size()),
                    [=](int32_t i, int32_t j) { return pa[i].number == pb[j].number; });
  // Positions in the shortened lists are turned back into line indices of the full texts.
  return matcher.run([&](int32_t i, int32_t j) { found(pa[i].line, pb[j].line); });
}

// Fills a part of a hunk with copies of lines.
bool copy_lines(const dovrik_diff_lines_t& from, int32_t start, int32_t count, int32_t op,
                dovrik_arena_t* arena, dovrik_diff_line_t* out) {
  for (int32_t i = start; i < start + count; i++, out++) {
    const size_t len = static_cast<size_t>(from.len[i]);
    // Copied with a terminating zero, so hunks don't depend on the source text.
    char* text = static_cast<char*>(dovrik_arena_push(arena, len + 1));
    if (!text) return false;
    memcpy(text, from.line[i], len);
    text[len] = 0;
    *out = {op, text, len, !dovrik_diff_has_newline(&from, i)};
  }
  return true;
}

// Turns what lies between the matches into hunks.
int build_hunks(const dovrik_diff_lines_t& old_lines, const dovrik_diff_lines_t& new_lines,
                const std::vector<int32_t>& matches, dovrik_arena_t* arena,
                dovrik_diff_result_t* out) {
  std::vector<dovrik_diff_hunk_t> hunks;
  int32_t old_at = 0, new_at = 0;
  size_t changed = 0;
  // Goes one round past the last old line. That round acts as a match just behind both texts and
  // closes a hunk at the end, also when the old text is empty.
  for (int32_t i = 0; i <= old_lines.count; i++) {
    const int32_t j = i < old_lines.count ? matches[static_cast<size_t>(i)] : new_lines.count;
    if (j == none) continue;
    // Matches {0, none, 2} between two texts of three lines leave a gap at i = 2, j = 2, where
    // both starts are 1: one line deleted, one inserted.
    if (i > old_at || j > new_at) {
      hunks.push_back({old_at, i - old_at, new_at, j - new_at, nullptr, i - old_at + j - new_at});
      changed += static_cast<size_t>(hunks.back().line_count);
    }
    old_at = i + 1;
    new_at = j + 1;
  }
  if (hunks.empty()) {
    out->no_change = true;
    return 0;
  }
  // One array serves all hunks, which take consecutive slices of it; `changed` is the sum of their
  // line counts.
  auto* lines = dovrik_arena_array<dovrik_diff_line_t>(arena, changed);
  auto* copy = dovrik_arena_array<dovrik_diff_hunk_t>(arena, hunks.size());
  if (!lines || !copy) return -1;
  for (dovrik_diff_hunk_t& hunk : hunks) {
    if (dovrik_is_interrupted()) return -1;
    hunk.lines = lines;
    // Deleted lines come first in a hunk, inserted ones right after them.
    if (!copy_lines(old_lines, hunk.old_start, hunk.old_count, DOVRIK_DIFF_DELETE, arena, lines) ||
        !copy_lines(new_lines, hunk.new_start, hunk.new_count, DOVRIK_DIFF_INSERT, arena,
                    lines + hunk.old_count))
      return -1;
    lines += hunk.line_count;
  }
  // std::copy returns the end of the copies; going back by their number gives the first.
  out->hunks = std::copy(hunks.begin(), hunks.end(), copy) - hunks.size();
  out->hunk_count = static_cast<int32_t>(hunks.size());
  return 0;
}

// A line feed isn't among these, but a carriage return is.
bool is_white(char c) {
  return c == ' ' || c == '\t' || c == '\v' || c == '\f' || c == '\r';
}

}  // namespace

int dovrik_diff_split_text(const char* text, size_t len, dovrik_arena_t* arena,
                           dovrik_diff_lines_t* out) {
  return split<line_feed_end>(text, len, arena, out);
}

// The text ends at its first zero byte. Null skips strlen and is turned down by split().
int dovrik_diff_split_lines(const char* text, dovrik_arena_t* arena, dovrik_diff_lines_t* out) {
  return split<any_end>(text, text ? strlen(text) : 0, arena, out);
}

// Returns the content in the arena with a zero behind it, or null with the reason in errno.
// *out_len is set on success only.
char* dovrik_diff_read_file(const char* path, dovrik_arena_t* arena, size_t* out_len) {
  const auto fail = [](int error) -> char* {
    errno = error;
    return nullptr;
  };
  struct stat st;
  if (!path || !arena || !out_len) return fail(EINVAL);
  if (stat(path, &st) != 0) return nullptr;
  if (!S_ISREG(st.st_mode)) return fail(S_ISDIR(st.st_mode) ? EISDIR : EINVAL);
  // O_NONBLOCK keeps open() from waiting if the path has become a FIFO since the stat().
  const dovrik_fd_t fd(open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  if (!fd) return nullptr;

  const size_t size = static_cast<size_t>(st.st_size);
  // The extra byte shows whether the file has grown and otherwise holds the final zero.
  char* data = static_cast<char*>(dovrik_arena_push(arena, size + 1));
  if (!data) return fail(ENOMEM);
  size_t len = 0;
  while (len <= size) {  // a byte more, if there is one
    const ssize_t n = read(fd.get(), data + len, size + 1 - len);
    // A signal alone just repeats the read; it ends the reading when an interruption was asked
    // for.
    if (n < 0 && errno == EINTR && !dovrik_is_interrupted()) continue;
    if (n < 0) return nullptr;
    if (n == 0) break;
    len += static_cast<size_t>(n);
  }
  if (len < size) return fail(EIO);  // somebody is cutting the file
  // Files of the kernel say that they are empty; others may have grown.
  if (len > size) {
    std::string whole;
    // The function reports errors as negative errno values, hence the sign.
    if (const int rc = dovrik_fileio_read_text(path, SIZE_MAX, &whole); rc != 0) return fail(-rc);
    len = whole.size();
    data = static_cast<char*>(dovrik_arena_push(arena, len + 1));
    if (!data) return fail(ENOMEM);
    memcpy(data, whole.data(), len);
  }
  data[len] = 0;
  *out_len = len;
  return data;
}

// Only the first 8192 bytes are looked at, so a zero byte further on goes unnoticed. Null counts
// as text.
int dovrik_diff_is_binary(const char* buf, size_t len) {
  return buf && memchr(buf, 0, std::min(len, size_t{8192})) != nullptr;
}

int dovrik_diff_compute(const dovrik_diff_lines_t* old_lines, const dovrik_diff_lines_t* new_lines,
                        dovrik_arena_t* arena, dovrik_diff_result_t* out) {
  return dovrik_diff_compute_cmp(old_lines, new_lines, arena, out, nullptr, nullptr);
}

int dovrik_diff_compute_cmp(const dovrik_diff_lines_t* old_lines,
                            const dovrik_diff_lines_t* new_lines, dovrik_arena_t* arena,
                            dovrik_diff_result_t* out, dovrik_diff_line_cmp_fn cmp, void* user) {
  if (!old_lines || !new_lines || !arena || !out) return -1;
  *out = {};
  const int32_t n = old_lines->count, m = new_lines->count;
  // Keeps n + m within int32_t, on which the search and the line counts of hunks rely.
  if (n > INT32_MAX - m) return -1;
  // An entry left at none is a deleted line; a new line that no entry names is an inserted one.
  std::vector<int32_t> matches(static_cast<size_t>(n), none);
  auto record = [&](int32_t i, int32_t j) { matches[static_cast<size_t>(i)] = j; };
  outcome_t outcome;
  if (!cmp) {
    outcome = match_sides({old_lines, old_lines->line, old_lines->len, false},
                          {new_lines, new_lines->line, new_lines->len, false}, record);
  } else if (cmp == dovrik_diff_normalized_equal && user) {
    // This comparison is known to be equality of prepared texts, so its lines can be numbered like
    // plain ones instead of being compared through calls.
    const auto& norm = *static_cast<const dovrik_diff_norm_lines_t*>(user);
    outcome = match_sides({old_lines, norm.old_texts, norm.old_lens, norm.ignore_missing_newline},
                          {new_lines, norm.new_texts, norm.new_lens, norm.ignore_missing_newline},
                          record);
  } else {
    // Nothing can be hashed for a foreign comparison, so it is called for pairs of lines, some of
    // them more than once.
    matcher_t matcher(
        n, m, [=](int32_t i, int32_t j) { return cmp(old_lines, i, new_lines, j, user) != 0; });
    outcome = matcher.run(record);
  }
  // Only an interruption gets here: too_many_edits is dealt with inside run() and match_sides().
  if (outcome != outcome_t::done) return -1;
  return build_hunks(*old_lines, *new_lines, matches, arena, out);
}

// Returns the length without the final zero, or -1 when `dst` is too small. A `cap` of len + 1 is
// enough, as no step makes the line longer.
int dovrik_diff_normalize_line(const char* src, size_t len, char* dst, size_t cap,
                               const dovrik_diff_normalize_opts_t* opts) {
  static constexpr dovrik_diff_normalize_opts_t plain_opts{};
  const dovrik_diff_normalize_opts_t& o = opts ? *opts : plain_opts;
  if (o.strip_trailing_cr && len > 0 && src[len - 1] == '\r') len--;
  // Each of the three space options drops white space at the end of the line.
  if (o.ignore_all_space || o.ignore_space_change || o.ignore_trailing_space)
    while (len > 0 && is_white(src[len - 1])) len--;
  size_t n = 0;
  for (size_t i = 0; i < len; i++) {
    char c = src[i];
    if (is_white(c) && (o.ignore_all_space || o.ignore_space_change)) {
      // Of a run of white space the first character becomes a blank and the others are skipped: "a
      // \t b" turns into "a b". A run at the start shrinks to one blank but doesn't vanish.
      if (o.ignore_all_space || (i > 0 && is_white(src[i - 1]))) continue;
      c = ' ';
    }
    if (n + 1 >= cap) return -1;
    dst[n++] = o.ignore_case ? dovrik_ascii_lower(c) : c;
  }
  // Also catches a `cap` of 0 for an empty line, which never enters the loop.
  if (n >= cap || n > INT_MAX) return -1;
  dst[n] = 0;
  return static_cast<int>(n);
}

int dovrik_diff_compute_normalized(const dovrik_diff_lines_t* lines, dovrik_arena_t* arena,
                                   const dovrik_diff_normalize_opts_t* opts,
                                   const char*** out_texts, int32_t** out_lens) {
  if (!lines || !arena || !out_texts || !out_lens) return -1;
  // At least one element, so that an empty text asks for arrays of nonzero size too.
  const size_t count = static_cast<size_t>(std::max(lines->count, 1));
  auto* texts = dovrik_arena_array<const char*>(arena, count);
  auto* lens = dovrik_arena_array<int32_t>(arena, count);
  if (!texts || !lens) return -1;
  dovrik_buffer_t expanded;
  for (int32_t i = 0; i < lines->count; i++) {
    std::string_view line(lines->line[i], static_cast<size_t>(lines->len[i]));
    if (opts && opts->ignore_tab_expansion && line.find('\t') != line.npos) {
      expanded.clear();
      for (const char c : line) {
        if (c == '\t') {
          // Fills up to the next multiple of 8, counted in bytes: a tab after "ab" becomes 6
          // blanks.
          expanded.append(8 - expanded.size() % 8, ' ');
        } else {
          expanded.append(c);
        }
      }
      if (expanded.failed()) return -1;
      line = expanded.view();
    }
    // Sized by the expanded line, which may be longer than the original.
    char* text = static_cast<char*>(dovrik_arena_push(arena, line.size() + 1));
    if (!text) return -1;
    lens[i] = dovrik_diff_normalize_line(line.data(), line.size(), text, line.size() + 1, opts);
    if (lens[i] < 0) return -1;
    texts[i] = text;
  }
  *out_texts = texts;
  *out_lens = lens;
  return 0;
}

// Treats lines as different when `user` is null or an index is out of range. Its address also
// tells dovrik_diff_compute_cmp that `user` holds normalized lines.
int dovrik_diff_normalized_equal(const dovrik_diff_lines_t* old_lines, int32_t old_index,
                                 const dovrik_diff_lines_t* new_lines, int32_t new_index,
                                 void* user) {
  const auto* norm = static_cast<const dovrik_diff_norm_lines_t*>(user);
  if (!norm || old_index < 0 || old_index >= old_lines->count || new_index < 0 ||
      new_index >= new_lines->count)
    return 0;
  if (!norm->ignore_missing_newline && dovrik_diff_has_newline(old_lines, old_index) !=
                                           dovrik_diff_has_newline(new_lines, new_index))
    return 0;
  // The lengths are compared first, so memcmp stays within both texts.
  return norm->old_lens[old_index] == norm->new_lens[new_index] &&
         memcmp(norm->old_texts[old_index], norm->new_texts[new_index],
                static_cast<size_t>(norm->old_lens[old_index])) == 0;
}

int dovrik_diff_filter(const dovrik_diff_result_t* in, dovrik_arena_t* arena,
                       const dovrik_diff_filter_opts_t* opts, dovrik_diff_result_t* out) {
  if (!in || !arena || !opts || !out) return -1;
  auto ignored = [&](const dovrik_diff_line_t& line) {
    // An empty line counts as blank, too, because all_of is true for an empty range.
    return (opts->ignore_blank_lines && std::all_of(line.text, line.text + line.len, is_white)) ||
           (opts->match && opts->match(line.text, line.len, opts->match_user, line.op));
  };
  // A hunk goes only if all its changed lines are ignored; a deleted blank line next to an
  // inserted "x" keeps the hunk whole. One with context lines alone stays.
  auto dropped = [&](const dovrik_diff_hunk_t& hunk) {
    bool changed = false;
    for (int32_t i = 0; i < hunk.line_count; i++) {
      if (hunk.lines[i].op == DOVRIK_DIFF_CONTEXT) continue;
      if (!ignored(hunk.lines[i])) return false;
      changed = true;
    }
    return changed;
  };
  // Fields other than the hunks are carried over. *out is written last, so it may be the same
  // object as *in.
  dovrik_diff_result_t result = *in;
  result.hunks = nullptr;
  result.hunk_count = 0;
  if (in->hunk_count > 0) {
    result.hunks =
        dovrik_arena_array<dovrik_diff_hunk_t>(arena, static_cast<size_t>(in->hunk_count));
    if (!result.hunks) return -1;
  }
  // Copies the hunk records but not their lines, which stay shared with the input.
  for (int32_t i = 0; i < in->hunk_count; i++)
    if (!dropped(in->hunks[i])) result.hunks[result.hunk_count++] = in->hunks[i];
  *out = result;
  return 0;
}
