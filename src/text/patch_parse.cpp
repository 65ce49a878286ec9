// A patch is found amid other text: a mail, a commit message, the chatter of `diff -r`. So a header
// counts only when it is complete, and a hunk ends where its own counts say, whatever its lines or
// the following ones look like.
#include <algorithm>
#include <cstring>
#include <vector>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/split.h"
#include "text/patch.h"
#include "text/patch_header.h"

namespace {

using std::string_view;

constexpr string_view git_mark = "diff --git ", hunk_stars = "***************";

// Walks over the lines of a text. Cheap to copy, which is how one looks ahead.
class cursor_t {
 public:
  explicit cursor_t(string_view text) : rest_(text) { advance(); }
  bool done() const { return done_; }
  string_view line() const { return line_; }  // empty at the end
  string_view bare() const { return line_.substr(0, line_.size() - line_.ends_with('\r')); }
  bool at(string_view start) const { return line_.starts_with(start); }
  void advance() {
    done_ = rest_.empty();
    line_ = dovrik_take_until(&rest_, '\n');
  }
  cursor_t next() const {
    cursor_t ahead = *this;
    ahead.advance();
    return ahead;
  }

 private:
  string_view rest_, line_;
  bool done_;
};

// ---- Shapes of lines

bool skip(string_view* at, string_view word) {
  if (!at->starts_with(word)) return false;
  at->remove_prefix(word.size());
  return true;
}

// "12" or "12,34". Numbers beyond 32 bits stop growing, and fail later as ranges.
struct numbers_t {
  int64_t first = 0, second = -1;  // -1: there is only one

  bool read(string_view* at) {
    return number(at, &first) && (!skip(at, ",") || number(at, &second));
  }
  int64_t span() const { return second < 0 ? 1 : second - first + 1; }  // as first and last line

 private:
  static bool number(string_view* at, int64_t* value) {
    const string_view digits = at->substr(0, at->find_first_not_of("0123456789"));
    *value = 0;
    for (const char c : digits) *value = std::min(*value * 10 + (c - '0'), int64_t{1} << 40);
    at->remove_prefix(digits.size());
    return !digits.empty();
  }
};

// An empty range names the line before it, any other its first line.
bool set_range(int64_t line, int64_t lines, int32_t* start, int32_t* count) {
  if (lines < 0 || line + lines >= INT32_MAX) return false;
  *start = int32_t(lines > 0 && line > 0 ? line - 1 : line);
  *count = int32_t(lines);
  return true;
}

bool read_unified_ranges(string_view line, numbers_t* before, numbers_t* after) {
  const auto read = [&](string_view sign, numbers_t* range) {
    while (skip(&line, " ")) continue;
    return skip(&line, sign) && range->read(&line);
  };
  return skip(&line, "@@") && read("-", before) && read("+", after);
}

bool is_unified_hunk(string_view line) {
  numbers_t before, after;
  return line.starts_with("@@ -") && read_unified_ranges(line, &before, &after);
}

// "3,4c5" of a normal diff, "3,4c" of an ed script.
struct command_t {
  int format = DOVRIK_PATCH_AUTO;  // no command
  char verb = 0;
  numbers_t before, after;

  explicit command_t(string_view line) {
    if (!before.read(&line) || line.find_first_of("acd") != 0) return;
    verb = line[0];
    line.remove_prefix(1);
    if (line.empty()) {
      format = DOVRIK_PATCH_ED;
    } else if (after.read(&line) && line.empty()) {
      format = DOVRIK_PATCH_NORMAL;
    }
  }
};

bool at_normal_hunk(const cursor_t& in) {
  const command_t command(in.bare());
  return command.format == DOVRIK_PATCH_NORMAL && in.next().at(command.verb == 'a' ? ">" : "<");
}

bool at_unified_header(const cursor_t& in) {
  return in.at("--- ") && in.next().at("+++ ");
}

bool at_context_header(const cursor_t& in) {
  return in.at("*** ") && in.next().at("--- ") && in.next().next().at(hunk_stars);
}

bool at_git_header(const cursor_t& in) {
  return in.at(git_mark) && dovrik_patch_git_header_t("").take(in.next().line());
}

// ---- Readers

using lines_t = std::vector<dovrik_diff_line_t>;

class reader_t {
 public:
  // `single` has rules of its own: read_single().
  reader_t(int format, bool single, dovrik_arena_t* arena)
      : format_(format), single_(single), arena_(arena) {}

  int run(string_view text, dovrik_patch_set_t* out) {
    if (text.size() >= INT32_MAX) return DOVRIK_ERR_DIFF_NO_MEMORY;
    char* const copy = static_cast<char*>(dovrik_arena_push(arena_, text.size() + 1));
    // Enough for every hunk. What they don't need is never touched.
    const size_t most_lines = size_t(std::count(text.begin(), text.end(), '\n')) + 1;
    lines_ = static_cast<dovrik_diff_line_t*>(
        dovrik_arena_push(arena_, most_lines * sizeof(dovrik_diff_line_t)));
    if (!copy || !lines_) return DOVRIK_ERR_DIFF_NO_MEMORY;
    memcpy(copy, text.data(), text.size());
    copy[text.size()] = 0;
    in_ = cursor_t({copy, text.size()});
    const int rc = read(out);
    std::replace(copy, copy + text.size(), '\n', '\0');  // the hunks' lines point into the copy
    return rc;
  }

 private:
  int read(dovrik_patch_set_t* out) {
    const bool sound = single_                           ? read_single()
                       : format_ == DOVRIK_PATCH_UNIFIED ? read_unified()
                       : format_ == DOVRIK_PATCH_CONTEXT ? read_context()
                                                         : read_commands();
    end_section();
    dovrik_patch_file_t* files = keep(files_);
    if (dovrik_is_interrupted()) return DOVRIK_ERR_DIFF_INTERRUPTED;
    if (exhausted_) return DOVRIK_ERR_DIFF_NO_MEMORY;
    if (!sound) return DOVRIK_ERR_DIFF_MALFORMED;
    *out = {files, int32_t(files_.size())};
    return 0;
  }

  bool more() const { return !in_.done() && !exhausted_ && !dovrik_is_interrupted(); }

  void skip_blank_lines() {
    while (!in_.done() && in_.bare().empty()) in_.advance();
  }

  // ---- Unified

  // Models put a diff amid prose or into a fence. In front of the names anything may stand, between
  // them and the first hunk nothing, and behind that nothing that could be a change or another
  // file.
  bool read_single() {
    begin_section();
    dovrik_patch_file_t& file = files_.back();
    for (; more() && !file.new_name && !in_.at("@@"); in_.advance()) {
      if (in_.at(no_newline_mark())) return false;
      if (in_.at("--- ") && !file.old_name) file.old_name = keep(label().name);
      if (in_.at("+++ ")) file.new_name = keep(label().name);
    }
    for (skip_blank_lines(); more(); skip_blank_lines()) {
      if (in_.at("@@")) {
        if (!read_unified_hunk()) return false;
        continue;
      }
      if (hunks_.empty() || in_.at(" ") || in_.at("-") || in_.at("+") ||
          in_.at(no_newline_mark()) || in_.at(git_mark))
        return false;
      in_.advance();
    }
    return true;
  }

  bool read_unified() {
    bool in_section = false;
    while (more()) {
      if (at_context_header(in_)) return false;  // its changes would be passed over
      if (at_git_header(in_) || at_unified_header(in_)) {
        begin_section();
        if (in_.at(git_mark)) read_git_header();
        if (at_unified_header(in_)) read_labels();
        in_section = true;
        while (more() && in_.at("@@ -")) {
          if (!read_unified_hunk()) return false;
          // A change beyond the counts. "--" begins the next file or a mail's signature.
          cursor_t beyond = in_;
          while (beyond.at(" ")) beyond.advance();
          if (beyond.at("+") || (beyond.at("-") && !beyond.at("--"))) return false;
          skip_blank_lines();
        }
        if (in_.at("@@")) return false;  // a hunk without its numbers
        continue;
      }
      // The next mail of a series may quote a hunk. Elsewhere one without a header would be lost.
      if (in_.at("From ") || in_.bare() == "-- ") in_section = false;
      if (in_section && is_unified_hunk(in_.line())) return false;
      in_.advance();
    }
    return true;
  }

  bool read_unified_hunk() {
    numbers_t before, after;
    dovrik_diff_hunk_t hunk{};
    if (!read_unified_ranges(in_.line(), &before, &after) ||
        !set_range(before.first, std::abs(before.second), &hunk.old_start, &hunk.old_count) ||
        !set_range(after.first, std::abs(after.second), &hunk.new_start, &hunk.new_count))
      return false;
    // Lines count from 1. GNU patch takes line 0 for the first.
    if (single_ && ((hunk.old_count && !before.first) || (hunk.new_count && !after.first)))
      return false;
    in_.advance();
    for (int32_t old_left = hunk.old_count, new_left = hunk.new_count; old_left || new_left;) {
      // Mailers and editors take the blank off an empty context line.
      const bool unmarked = in_.bare().empty();
      const size_t op = unmarked ? 0 : string_view(" -+").find(in_.line()[0]);
      if (!more() || op == string_view::npos) return false;
      if (op != DOVRIK_DIFF_INSERT && --old_left < 0) return false;
      if (op != DOVRIK_DIFF_DELETE && --new_left < 0) return false;
      add_line(take_line(int32_t(op), unmarked ? 0 : 1));
    }
    add_hunk(hunk);
    return true;
  }

  // ---- Context

  bool read_context() {
    while (more()) {
      if (at_context_header(in_)) {
        begin_section();
        read_labels();
      } else if (!files_.empty() && in_.at(hunk_stars) && in_.next().at("*** ")) {
        if (!read_context_hunk()) return false;
      } else if (at_unified_header(in_) && is_unified_hunk(in_.next().next().line())) {
        return false;  // its changes would be passed over
      } else {
        in_.advance();
      }
    }
    return true;
  }

  bool read_half_range(string_view mark, numbers_t* range) {
    string_view line = in_.line();
    in_.advance();
    return skip(&line, mark) && range->read(&line);
  }

  // Reads the lines of one half; `own` is the mark of those that only this side has.
  bool read_half(int64_t count, char own, lines_t* lines, bool* has_replacement) {
    for (; count > 0; count--) {
      const bool unmarked = in_.bare().empty();
      const char mark = unmarked ? ' ' : in_.line()[0];
      if (!more() || in_.at("--- ") || (mark != ' ' && mark != '!' && mark != own)) return false;
      *has_replacement |= mark == '!';
      const int32_t change = own == '-' ? DOVRIK_DIFF_DELETE : DOVRIK_DIFF_INSERT;
      const size_t margin = unmarked ? 0 : in_.line().substr(1).starts_with(' ') ? 2 : 1;
      lines->push_back(take_line(mark == ' ' ? DOVRIK_DIFF_CONTEXT : change, margin));
    }
    return true;
  }

  static int64_t context_in(const lines_t& lines) {
    return std::count_if(lines.begin(), lines.end(),
                         [](const auto& line) { return line.op == DOVRIK_DIFF_CONTEXT; });
  }

  // A lone number stands for one line or for none.
  static bool set_half_range(const numbers_t& range, int64_t lines, int32_t* start,
                             int32_t* count) {
    if (range.second < 0 ? lines > 1 : lines != std::max<int64_t>(range.span(), 0))
      return range.first == 0 && set_range(0, 0, start, count) && lines == 0;
    const bool backwards = lines == 0 && range.second >= 0 && range.first > 0;
    return set_range(range.first - backwards, lines, start, count);
  }

  // A half without changes of its own is left out.
  bool read_context_hunk() {
    numbers_t before, after;
    lines_t old_half, new_half;
    bool replaces = false;
    in_.advance();
    if (!read_half_range("*** ", &before)) return false;
    if (!in_.at("--- ") && !read_half(before.span(), '-', &old_half, &replaces)) return false;
    if (!read_half_range("--- ", &after)) return false;
    const int64_t kept = context_in(old_half);
    const bool has_new_half = old_half.empty() || replaces ||
                              (after.second < 0 ? kept == 0 && in_.at("+ ") : after.span() > kept);
    if (has_new_half && !read_half(after.span(), '+', &new_half, &replaces)) return false;
    if (!old_half.empty() && has_new_half && context_in(new_half) != kept) return false;

    for (size_t o = 0, n = 0; o < old_half.size() || n < new_half.size();) {
      const bool old_left = o < old_half.size(), new_left = n < new_half.size();
      if (old_left && old_half[o].op == DOVRIK_DIFF_DELETE) {
        add_line(old_half[o++]);
      } else if (!old_left || (new_left && new_half[n].op == DOVRIK_DIFF_INSERT)) {
        add_line(new_half[n++]);
      } else {
        add_line(old_half[o++]);
        n += new_left;
      }
    }
    dovrik_diff_hunk_t hunk{};
    if (!set_half_range(before, old_half.empty() ? context_in(new_half) : int64_t(old_half.size()),
                        &hunk.old_start, &hunk.old_count) ||
        !set_half_range(after, has_new_half ? int64_t(new_half.size()) : kept, &hunk.new_start,
                        &hunk.new_count))
      return false;
    add_hunk(hunk);
    return true;
  }

  // ---- Normal and ed

  bool read_commands() {
    while (more()) {
      const command_t command(in_.bare());
      // Before the first hunk, a lone "12a34" may be the short name of a commit.
      if (command.format != format_ ||
          (format_ == DOVRIK_PATCH_NORMAL && files_.empty() && !at_normal_hunk(in_))) {
        in_.advance();
        continue;
      }
      if (files_.empty()) begin_section();
      dovrik_diff_hunk_t hunk{};
      if (!set_range(command.before.first, command.verb == 'a' ? 0 : command.before.span(),
                     &hunk.old_start, &hunk.old_count) ||
          !(format_ == DOVRIK_PATCH_ED ? read_ed_text(command, &hunk)
                                       : read_normal_lines(command, &hunk)))
        return false;
      add_hunk(hunk);
    }
    return true;
  }

  bool read_normal_lines(const command_t& command, dovrik_diff_hunk_t* hunk) {
    auto read_side = [&](string_view mark, int32_t op, int32_t count) {
      for (; count > 0 && (in_.at(mark) || in_.bare() == mark.substr(0, 1)); count--)
        add_line(take_line(op, in_.at(mark) ? 2 : 1));
      return count == 0;
    };
    in_.advance();
    if (!set_range(command.after.first, command.verb == 'd' ? 0 : command.after.span(),
                   &hunk->new_start, &hunk->new_count) ||
        !read_side("< ", DOVRIK_DIFF_DELETE, hunk->old_count))
      return false;
    if (command.verb == 'c' && in_.bare() == "---") in_.advance();
    return read_side("> ", DOVRIK_DIFF_INSERT, hunk->new_count);
  }

  // A line that is a dot is written as two, followed by ".", "s/.//" and, to go on, "a".
  bool read_ed_text(const command_t& command, dovrik_diff_hunk_t* hunk) {
    const string_view dot = in_.line().ends_with('\r') ? ".\r" : ".";
    in_.advance();
    for (bool more_text = command.verb != 'd'; more_text;) {
      for (; !in_.done() && in_.line() != dot; in_.advance())
        add_line({DOVRIK_DIFF_INSERT, in_.line().data(), in_.line().size(), false});
      in_.advance();
      if (in_.bare() == "s/.//") {
        if (line_count_ == 0 || lines_[line_count_ - 1].len == 0) return false;
        lines_[line_count_ - 1].text++;
        lines_[line_count_ - 1].len--;
        in_.advance();
      }
      more_text = in_.bare() == "a";
      if (more_text) in_.advance();
    }
    hunk->new_start = hunk->old_start;
    hunk->new_count = line_count_;
    return true;
  }

  // ---- Building the result

  // Of "\ No newline at end of file", which comes in any language.
  string_view no_newline_mark() const { return single_ ? "\\ " : "\\"; }

  // Takes the current line without its first `margin` bytes, and the mark behind it.
  dovrik_diff_line_t take_line(int32_t op, size_t margin) {
    const string_view text = in_.line().substr(margin);
    in_.advance();
    const bool no_newline = in_.at(no_newline_mark());
    if (no_newline) in_.advance();
    return {op, text.data(), text.size(), no_newline};
  }

  void add_line(const dovrik_diff_line_t& line) { lines_[line_count_++] = line; }

  // Gives the hunk the lines that were added since the last one.
  void add_hunk(dovrik_diff_hunk_t hunk) {
    hunk.lines = lines_;
    hunk.line_count = line_count_;
    hunks_.push_back(hunk);
    lines_ += line_count_;
    line_count_ = 0;
  }

  void read_git_header() {
    dovrik_patch_git_header_t git(in_.line().substr(git_mark.size()));
    do in_.advance();
    while (git.take(in_.line()));
    dovrik_patch_file_t& file = files_.back();
    file.old_name = git.is_new ? "/dev/null" : keep(git.old_name);
    file.new_name = git.is_deleted ? "/dev/null" : keep(git.new_name);
    file.is_new_file = git.is_new;
    file.is_deleted_file = git.is_deleted;
    file.sets_mode = git.sets_mode;
    file.unsupported = git.unsupported;
    // A header without an index line has no hunks: what follows belongs to another file.
    if (at_unified_header(in_) && !git.unsupported && label().name != git.old_name &&
        dovrik_patch_read_label(in_.next().line().substr(4)).name != git.new_name)
      begin_section();
  }

  // What a line that begins with "--- ", "+++ " or "*** " names.
  dovrik_patch_label_t label() const { return dovrik_patch_read_label(in_.line().substr(4)); }

  void read_labels() {
    auto read = [&](const char** name, bool* absent, bool* at_epoch) {
      const dovrik_patch_label_t own = label();
      in_.advance();
      *name = keep(own.name);
      *absent |= own.name == "/dev/null";
      *at_epoch = own.at_epoch;
    };
    dovrik_patch_file_t& file = files_.back();
    read(&file.old_name, &file.is_new_file, &old_at_epoch_);
    read(&file.new_name, &file.is_deleted_file, &new_at_epoch_);
  }

  void begin_section() {
    end_section();
    files_.push_back({});
    files_.back().format = format_;
  }

  void end_section() {
    if (files_.empty()) return;
    dovrik_patch_file_t& file = files_.back();
    file.hunks = keep(hunks_);
    file.hunk_count = int32_t(hunks_.size());
    if (hunks_.size() == 1) {
      file.is_new_file |= old_at_epoch_ && hunks_[0].old_start == 0 && hunks_[0].old_count == 0;
      file.is_deleted_file |= new_at_epoch_ && hunks_[0].new_start == 0 && hunks_[0].new_count == 0;
    }
    hunks_.clear();
    old_at_epoch_ = new_at_epoch_ = false;
  }

  template <class T>
  T* keep(const std::vector<T>& items) {
    T* copy = dovrik_arena_array<T>(arena_, items.size());
    if (copy) std::copy(items.begin(), items.end(), copy);
    exhausted_ |= !copy && !items.empty();
    return copy;
  }

  const char* keep(const std::string& text) {
    const char* copy = dovrik_arena_strdup(arena_, text.c_str());
    exhausted_ |= !copy;
    return copy;
  }

  cursor_t in_{{}};
  const int format_;
  const bool single_;
  dovrik_diff_line_t* lines_ = nullptr;  // of the hunk that is being read
  int32_t line_count_ = 0;
  dovrik_arena_t* const arena_;
  std::vector<dovrik_patch_file_t> files_;
  std::vector<dovrik_diff_hunk_t> hunks_;  // of the last section
  bool old_at_epoch_ = false, new_at_epoch_ = false;
  bool exhausted_ = false;
};

}  // namespace

int dovrik_patch_detect_format(string_view text) {
  // An ed command or a lone hunk header is too easily met in prose: it counts when nothing better
  // follows.
  int guess = DOVRIK_PATCH_AUTO;
  bool dots_left = true;
  for (cursor_t in(text); !in.done(); in.advance()) {
    if (at_unified_header(in) || at_git_header(in)) return DOVRIK_PATCH_UNIFIED;
    if (at_context_header(in)) return DOVRIK_PATCH_CONTEXT;
    if (at_normal_hunk(in)) return DOVRIK_PATCH_NORMAL;
    if (!guess && is_unified_hunk(in.line())) guess = DOVRIK_PATCH_UNIFIED;
    const command_t command(in.bare());
    if (command.format != DOVRIK_PATCH_ED) continue;
    if (!guess) guess = DOVRIK_PATCH_ED;
    if (command.verb == 'd' || !dots_left) continue;
    // The text that a script inserts may be a patch itself.
    cursor_t dot = in;
    while (!dot.done() && dot.bare() != ".") dot.advance();
    dots_left = !dot.done();
    if (dots_left) in = dot;
  }
  return guess;
}

int dovrik_patch_parse(string_view text, int format, dovrik_arena_t* arena,
                       dovrik_patch_set_t* out) {
  if (!arena || !out) return DOVRIK_ERR_DIFF_ARGS;
  *out = {};
  if (format < DOVRIK_PATCH_AUTO || format > DOVRIK_PATCH_ED) return DOVRIK_ERR_DIFF_MALFORMED;
  if (text.empty()) return 0;
  if (format == DOVRIK_PATCH_AUTO) format = dovrik_patch_detect_format(text);
  if (format == DOVRIK_PATCH_AUTO) format = DOVRIK_PATCH_UNIFIED;
  return reader_t(format, false, arena).run(text, out);
}

int dovrik_diff_parse_unified(const char* text, dovrik_arena_t* arena, dovrik_diff_result_t* out) {
  if (!text || !arena || !out) return DOVRIK_ERR_DIFF_ARGS;
  *out = {};
  dovrik_patch_set_t set;
  if (const int rc = reader_t(DOVRIK_PATCH_UNIFIED, true, arena).run(text, &set)) return rc;
  const auto without_prefix = [](const char* label) {
    const string_view name = label ? label : "";
    return name.size() > 2 && (name.starts_with("a/") || name.starts_with("b/")) ? label + 2
                                                                                 : label;
  };
  const dovrik_patch_file_t& file = *set.files;
  out->old_label = without_prefix(file.old_name);
  out->new_label = without_prefix(file.new_name);
  out->hunks = file.hunks;
  out->hunk_count = file.hunk_count;
  return 0;
}
