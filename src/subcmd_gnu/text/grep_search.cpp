/*
 * Searches operands and the folders below them, and prints lines, counts or names.
 * search_operand() reaches search_file() directly or through walk() and visit(); search_file()
 * resets the state of one file, runs scan() block by block and prints the summary. Within a block
 * scan_block() finds lines, select() counts them and decides whether to go on, and print_group()
 * adds context. Pointers such as unprinted_ and counted_ lead into the reader's buffer and hold
 * only until the next read, whereas offsets and line numbers run through the file. Matches and
 * trouble add up over the operands for status().
 */
#include "subcmd_gnu/text/grep_search.h"

#include <algorithm>

#include "base/byte_count.h"
#include "base/fnmatch.h"
#include "platform/dir.h"
#include "subcmd_gnu/text/color_option.h"
#include "term/output.h"

namespace {

constexpr dovrik_command_t command = dovrik_grep_command;
// Differs from every offset a line can have. With 0 instead, a match at the start of a second file
// would seem to follow lines already printed, and print_group() would leave out the separator.
constexpr uint64_t nothing_printed = UINT64_MAX;

// A glob stands for the whole name or for any end of it behind a "/".
bool glob_matches(const std::string& glob, const char* name) {
  // For "src/a.c" the glob is tried on "src/a.c", then on "/a.c" and "a.c".
  for (const char* tail = name; tail; tail = strchr(tail + 1, '/')) {
    if (dovrik_fnmatch(glob.c_str(), tail, 0) == 0) return true;
    if (*tail == '/' && dovrik_fnmatch(glob.c_str(), tail + 1, 0) == 0) return true;
    // Only an empty name gets here with nothing at tail; the search from tail + 1 would then start
    // behind its end.
    if (!*tail) break;
  }
  return false;
}

}  // namespace

dovrik_grep_search_t::dovrik_grep_search_t(const dovrik_grep_opts_t& opts,
                                           dovrik_line_matcher_t& matcher)
    : o_(opts),
      matcher_(matcher),
      reader_(opts.line_end),
      flushes_(opts.line_buffered || isatty(STDOUT_FILENO)) {
  // search_file() compares this device and inode with those of its input.
  fstat(STDOUT_FILENO, &output_);
  // Styles left empty make print_colored() write plain text.
  if (!opts.color) return;
  name_style_ = dovrik_style_or(dovrik_style_bright_fg(5), "\033[95m");
  number_style_ = dovrik_style_or(dovrik_style_bright_fg(2), "\033[92m");
  offset_style_ = dovrik_style_or(dovrik_style_fg(2), "\033[32m");
  match_style_ = dovrik_style_or(dovrik_style_bright_fg(1), "\033[91m");
}

int dovrik_grep_search_t::status() const {
  // With quiet, a match outweighs trouble met earlier, such as a missing file. Otherwise trouble
  // comes first, then 0 for a match and 1 for none.
  if (any_selected_ && o_.report == o_.quiet) return 0;
  return trouble_ ? command.trouble : !any_selected_;
}

bool dovrik_grep_search_t::is_over() const {
  return (any_selected_ && o_.report == o_.quiet) || out_.error() || matcher_.failed();
}

void dovrik_grep_search_t::report_trouble(std::string_view name, const char* why) {
  if (!o_.no_messages) command.say("%s: %s", std::string(name).c_str(), why);
  // Set even when messages are suppressed, as the exit code must still tell.
  trouble_ = true;
}

// ---- Which files

bool dovrik_grep_search_t::admits_file(const char* name) const {
  // Goes backwards, so that the first hit is the last rule given.
  for (size_t i = o_.name_rules.size(); i-- > 0;)
    if (glob_matches(o_.name_rules[i].glob, name)) return o_.name_rules[i].includes;
  // Without a hit the first rule sets the default: after --include='*.c' a file c.h is left out,
  // after --exclude='*.c' it is searched.
  return o_.name_rules.empty() || !o_.name_rules[0].includes;
}

bool dovrik_grep_search_t::admits_folder(const char* name) const {
  return std::none_of(o_.exclude_dir.begin(), o_.exclude_dir.end(),
                      [&](const std::string& glob) { return glob_matches(glob, name); });
}

void dovrik_grep_search_t::search_operand(const char* operand) {
  if (is_over()) return;
  // Set anew for each operand, because a folder before this one may have turned names on.
  shows_name_ = o_.names == o_.always;
  if (operand && strcmp(operand, "-") == 0) return search_file("-", 0);
  struct stat info;
  // stat() follows links, so a link named as an operand is searched even where visit() would pass
  // it by.
  if (stat(operand ? operand : ".", &info) != 0)
    return report_trouble(operand ? operand : ".", strerror(errno));
  if (!S_ISDIR(info.st_mode)) {
    if (admits_file(operand) && (S_ISREG(info.st_mode) || !o_.devices_skip))
      search_file(operand, 0);
    return;
  }
  if (o_.directories == o_.skip || (operand && !admits_folder(operand))) return;
  if (o_.directories == o_.read)
    return report_trouble(operand, "Is a directory (use -r to search recursively)");
  shows_name_ = o_.names != o_.never;
  std::string folder = operand ? operand : "";
  while (folder.size() > 1 && folder.ends_with('/')) folder.pop_back();
  walk(folder, info);
}

void dovrik_grep_search_t::walk(const std::string& folder, const struct stat& info) {
  // Only the folders on the way down to this one are compared. That ends a loop of links, yet a
  // folder reached by two separate ways is searched twice.
  const std::pair identity(info.st_dev, info.st_ino);
  if (std::find(ancestry_.begin(), ancestry_.end(), identity) != ancestry_.end()) return;
  const char* name = folder.empty() ? "." : folder.c_str();
  dovrik_platform_dir_t entries(name);
  ancestry_.push_back(identity);
  const std::string prefix = folder.empty() || folder == "/" ? folder : folder + '/';
  for (const dovrik_platform_dirent_t* entry; !is_over() && (entry = entries.next());)
    visit(prefix + entry->name, entry->name, entry->type);
  if (entries.error()) report_trouble(name, strerror(entries.error()));
  ancestry_.pop_back();
}

void dovrik_grep_search_t::visit(const std::string& path, const char* name, int type) {
  struct stat info;
  // A folder needs the call for the device and inode that walk() compares, an unknown type or a
  // followed link for its real type. Other entries are spared it.
  if (type == DT_DIR || type == DT_UNKNOWN || (type == DT_LNK && o_.dereference)) {
    if ((o_.dereference ? stat : lstat)(path.c_str(), &info) != 0)
      return report_trouble(path, strerror(errno));
    type = IFTODT(info.st_mode);
  }
  if (type == DT_DIR && admits_folder(name)) walk(path, info);
  // Should it have become a pipe meanwhile, opening doesn't wait.
  if (type == DT_REG && admits_file(name)) search_file(path == "-" ? "./-" : path, O_NONBLOCK);
}

// ---- One file

void dovrik_grep_search_t::search_file(const std::string& path, int flags) {
  name_ = path == "-" ? o_.label : path;
  if (const int error = reader_.open(path.c_str(), flags))
    return report_trouble(name_, strerror(-error));
  const struct stat& info = reader_.input().info();
  const bool is_file = S_ISREG(info.st_mode);
  // Printed lines would come back as input, possibly without end. Counts and names are written
  // only after the scan, and a limit of one stops at the first line, so those are let through.
  if (is_file && o_.report == o_.lines && o_.max_count > 1 && info.st_ino == output_.st_ino &&
      info.st_dev == output_.st_dev)
    return report_trouble(name_, "input file is also the output");
  // Has to come after open(), which clears this setting.
  if (o_.binary_files != o_.text && o_.line_end != '\0') reader_.split_at_nul();
  // Wide enough for the largest number the file can need: 99 bytes with line numbers give 99 + 1 =
  // 100, hence three columns.
  if (o_.initial_tab)
    number_width_ = is_file ? std::to_string(info.st_size + o_.line_number).size() : 19;
  selected_ = after_due_ = 0;
  block_offset_ = 0;
  line_number_ = 1;
  printed_to_ = nothing_printed;
  binary_matched_ = false;
  scan();
  if (reader_.error())
    report_trouble(name_, reader_.error() == -EFBIG ? "line too long" : strerror(-reader_.error()));
  if (matcher_.failed()) report_trouble(name_, "the matcher ran out of memory");
  any_selected_ |= selected_ > 0;
  print_summary();
  if (flushes_) out_.flush();
}

void dovrik_grep_search_t::scan() {
  size_t keep = 0;
  while (o_.max_count > 0 && !is_over() && !(block_ = reader_.next(keep)).empty()) {
    // One NUL makes the whole file count as unmatched, whatever earlier blocks had selected.
    if (reader_.saw_nul() && o_.binary_files == o_.without_match) {
      selected_ = 0;
      return;
    }
    const char* const end = block_.data() + block_.size();
    // The bytes kept from the previous block lie right before this one and may still be printed as
    // context.
    unprinted_ = block_.data() - keep;
    counted_ = block_.data();
    // Once the limit is reached, further blocks are read only for the context still due, and
    // nothing in them is matched.
    const char* stop = selected_ < o_.max_count ? scan_block(block_) : end;
    // A stop below the limit comes from select(), which needed just one match or met binary data;
    // no context follows then.
    if (stop && selected_ < o_.max_count) return;
    print_after_context(end);
    if (stop && after_due_ == 0) {
      // Leaves standard input right behind the last selected line for the next program: with -m1 M
      // on "1\nM\n3\n", two bytes go back and a following cat prints 3.
      if (reader_.input().is_stdin()) reader_.give_back(end - stop);
      return;
    }
    // Keeps as many unprinted lines as the next block's first match could want before it; 0 bytes
    // without before-context.
    keep = end - context_start(end);
    if (o_.line_number) line_number_ += dovrik_byte_count({counted_, end}, o_.line_end);
    block_offset_ += block_.size();
    if (flushes_) out_.flush();
  }
}

// Selects the block's lines. Where no more are wanted it returns the place behind the last.
const char* dovrik_grep_search_t::scan_block(std::string_view block) {
  while (!block.empty()) {
    const char* const end = block.data() + block.size();
    std::string_view match;
    const bool found = matcher_.find_line(block, &match);
    // With invert, the lines up to the match, or up to the block's end without one, are those to
    // select. The matching line itself is then stepped over.
    for (const char* at = block.data(); o_.invert && at < (found ? match.data() : end);) {
      const std::string_view line = line_at(at);
      at += line.size() + 1;
      if (!select(line)) return at;
    }
    if (!found) break;
    block = {match.data() + match.size() + 1, end};
    if (!o_.invert && !select(match)) return block.data();
  }
  return nullptr;
}

// False when the search of this file is over.
bool dovrik_grep_search_t::select(std::string_view line) {
  selected_++;
  if (o_.report == o_.lines) {
    // In binary data the first selected line ends the search, and print_summary() writes a notice
    // in place of the line.
    binary_matched_ = reader_.saw_nul();
    if (binary_matched_) return false;
    print_group(line);
  }
  return (o_.report == o_.lines || o_.report == o_.count) && selected_ < o_.max_count;
}

void dovrik_grep_search_t::print_summary() {
  if (binary_matched_) out_.format("Binary file %s matches\n", name_.c_str());
  if (o_.report == o_.count) {
    if (shows_name_) print_name(':');
    out_.number(selected_);
    out_.put('\n');
  } else if (o_.report == (selected_ ? o_.files_with_matches : o_.files_without_match)) {
    print_name('\n');
  }
}

// ---- Printing lines

std::string_view dovrik_grep_search_t::line_at(const char* start) const {
  const size_t rest = block_.data() + block_.size() - start;
  return {start, static_cast<const char*>(memchr(start, o_.line_end, rest))};
}

// Where the context before a line begins.
const char* dovrik_grep_search_t::context_start(const char* line) const {
  for (int64_t n = 0; n < o_.before_context && line > unprinted_; n++) {
    // line - 1 is the end of the previous line, so the search stops short of it to find the end
    // before that. In "1\n2\nM\n", M is at 4; the end found at 1 puts the context at 2.
    const void* before = memrchr(unprinted_, o_.line_end, line - 1 - unprinted_);
    line = before ? static_cast<const char*>(before) + 1 : unprinted_;
  }
  return line;
}

void dovrik_grep_search_t::print_after_context(const char* limit) {
  if (reader_.saw_nul()) after_due_ = 0;
  for (; after_due_ > 0 && unprinted_ < limit; after_due_--) print_line(line_at(unprinted_), false);
}

void dovrik_grep_search_t::print_group(std::string_view line) {
  if (o_.before_context >= 0 || o_.after_context >= 0) {
    print_after_context(line.data());
    unprinted_ = context_start(line.data());
    // A gap shows as unequal offsets. In the test file m with one line of context, printing stops
    // at offset 8 behind "4", while the next group starts at 10 with "6", so a separator goes
    // between.
    const bool follows = printed_to_ == block_offset_ + (unprinted_ - block_.data());
    if (any_printed_ && !follows && o_.group_separator) out_.format("%s\n", o_.group_separator);
    while (unprinted_ < line.data()) print_line(line_at(unprinted_), false);
    after_due_ = std::max<int64_t>(o_.after_context, 0);
    any_printed_ = true;
  }
  print_line(line, true);
}

void dovrik_grep_search_t::print_line(std::string_view line, bool selected) {
  const char separator = selected ? ':' : '-';
  unprinted_ = line.data() + line.size() + 1;
  printed_to_ = block_offset_ + (unprinted_ - block_.data());
  const auto head = [&](std::string_view text) {
    print_head(text.data(), separator);
    if (o_.initial_tab && !text.empty() && (shows_name_ || o_.line_number || o_.byte_offset))
      out_.put('\t');
  };
  if (!o_.only_matching) head(line);
  size_t written = 0;
  // Matches lie in the selected lines or, with invert, in the context lines.
  if ((o_.only_matching || o_.color) && selected != o_.invert) {
    dovrik_regex_span_t span;
    for (size_t from = 0; from < line.size() && matcher_.find(line, from, {&span, 1});) {
      // An empty match moves on by one byte, or the loop would stand still. For 'a*' on "xaa a"
      // the empty matches at 0 and 3 are skipped, and "aa" at 1 and "a" at 4 are printed.
      from = std::max(span.end, span.start + 1);
      if (span.end == span.start) continue;
      const std::string_view match = line.substr(span.start, span.end - span.start);
      o_.only_matching ? head(match) : out_.write(line.substr(written, span.start - written));
      print_colored(match, match_style_);
      if (o_.only_matching) out_.put(o_.line_end);
      written = span.end;
    }
  }
  // One byte more than the line, since its line end follows it in the buffer.
  if (!o_.only_matching) out_.write(line.data() + written, line.size() + 1 - written);
}

void dovrik_grep_search_t::print_head(const char* at, char separator) {
  const auto print_number = [&](uint64_t number, const std::string& style) {
    std::string digits = std::to_string(number);
    if (number_width_ > int(digits.size())) digits.insert(0, number_width_ - digits.size(), ' ');
    print_colored(digits, style);
    out_.put(separator);
  };
  if (shows_name_) print_name(separator);
  if (o_.line_number) {
    // Context that was kept from the block before lies ahead of the lines counted.
    if (at < counted_)
      line_number_ -= dovrik_byte_count({at, counted_}, o_.line_end);
    else
      line_number_ += dovrik_byte_count({counted_, at}, o_.line_end);
    // line_number_ belongs to the line at this place, so only the line ends between two printed
    // places are counted, and none twice for several matches in one line.
    counted_ = at;
    print_number(line_number_, number_style_);
  }
  if (o_.byte_offset) print_number(block_offset_ + (at - block_.data()), offset_style_);
}

void dovrik_grep_search_t::print_name(char separator) {
  print_colored(name_, name_style_);
  out_.put(o_.null ? '\0' : separator);
}

void dovrik_grep_search_t::print_colored(std::string_view text, const std::string& style) {
  if (style.empty()) return out_.write(text);
  out_.write(style);
  out_.write(text);
  out_.write("\033[0m");
}
