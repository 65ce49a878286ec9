/*
 * Runs a compiled sed script over input lines. For each line, run_stream fills the pattern space,
 * lets run_script test addresses and carry out commands, prints the result unless told not to, and
 * then writes what was queued for the end of the cycle. Input is looked at one line ahead, across
 * files, to know the last line. Commands steer the loop through next_t, while stopped_ and
 * abandoned_ end it from anywhere. In-place editing runs the same loop with out_ pointed at a
 * temporary file that then replaces the original.
 */
#include "subcmd_gnu/text/sed_run.h"

#include <climits>
#include <deque>
#include <utility>

#include "platform/output_file.h"
#include "subcmd_gnu/text/line_reader.h"

namespace {

using cmd_t = dovrik_sed_cmd_t;
using addr_t = dovrik_sed_addr_t;

constexpr dovrik_command_t command = dovrik_sed_command;
constexpr int bad_script = 1, bad_input = 2;

// The pattern space or the hold space.
class space_t {
 public:
  std::string_view text() const { return std::string_view(bytes_).substr(dropped_); }
  void append(std::string_view more) { bytes_ += more; }
  void append(char byte) { bytes_ += byte; }
  void clear() { bytes_.clear(), dropped_ = 0; }

  // Takes over *text, which gets memory to use again.
  void take(std::string* text) { bytes_.swap(*text), dropped_ = 0; }

  // Seldom moves the rest: "D" may work its way through a whole file.
  void drop_front(size_t count) {
    // Erases only once more than half of the bytes are dropped, so the cost of moving stays in
    // proportion. Of 10 bytes, dropping 3 just moves the mark; dropping 3 more makes 6, which is
    // over 5, and the last 4 move to the front.
    if ((dropped_ += count) > bytes_.size() / 2) bytes_.erase(0, std::exchange(dropped_, 0));
  }

  bool has_end = true;  // false for a last line that had none

 private:
  std::string bytes_;
  size_t dropped_ = 0;
};

// A missing line end stays missing until more follows.
struct output_t {
  dovrik_fd_writer_t* writer;
  char line_end;
  bool owes_end = false;

  void write(std::string_view text) {
    // Pays the line end owed by the write before. If the last line "b" had no end and is printed
    // twice, the output is "b", a line end and "b", again without one at the end.
    if (std::exchange(owes_end, false)) writer->put(line_end);
    writer->write(text);
  }
  void write_line(std::string_view text, bool has_end = true) {
    write(text);
    if (has_end) writer->put(line_end);
    owes_end = !has_end;
  }
};

// Hands out an input line by line.
struct input_t {
  explicit input_t(char line_end) : reader(line_end), line_end(line_end) {}

  // Asks the reader for more only when `rest` is used up, so asking twice in a row loses nothing.
  bool has_line() { return !rest.empty() || !(rest = reader.next()).empty(); }

  // Without its end; valid until has_line is asked again.
  std::string_view take_line() {
    const std::string_view line = rest.substr(0, rest.find(line_end));
    // Counts on a line end behind each line in `rest`; the reader adds one where the input lacks
    // it.
    rest.remove_prefix(line.size() + 1);
    return line;
  }
  bool line_had_end() const { return !reader.end_was_added(); }

  dovrik_line_reader_t reader;
  char line_end;
  std::string_view rest;
};

class machine_t {
 public:
  machine_t(dovrik_sed_script_t& script, const dovrik_sed_opts_t& opts)
      : script_(script),
        o_(opts),
        line_end_(opts.text.line_end),
        flushes_(opts.unbuffered || isatty(STDOUT_FILENO)),
        input_(line_end_),
        standard_output_{&dovrik_command_stdout(), line_end_} {}

  int run(std::span<const char* const> files) {
    // Comes before any input is read, so the files of "w" are created or emptied even if no line
    // ever reaches the command.
    if (!open_written_files()) return bad_script;
    // As one stream, line numbers, ranges and the hold space run on across files. Separate files
    // each get a stream of their own, and "-" is never edited in place.
    if (!o_.separate) run_stream(files);
    for (size_t i = 0; o_.separate && i < files.size() && !stopped_; i++) {
      const bool edits = o_.in_place && strcmp(files[i], "-") != 0;
      edits ? edit_in_place(files[i]) : run_stream(files.subspan(i, 1));
    }
    for (size_t i = 0; i < written_.size(); i++) {
      // Closing can report a write that failed late, so its error counts too, unless flushing
      // already gave one. The standard streams have no fd here and stay open.
      int error = written_[i].writer.flush();
      if (written_[i].fd && close(written_[i].fd.release()) != 0 && !error) error = errno;
      if (error) abandon(command.fail_on(script_.written_files[i], error));
    }
    return status_;
  }

 private:
  enum class next_t { command, jump, restart, end_printing, end_silently };

  struct range_t {
    enum { waiting, open, closed } state = waiting;
    int64_t last_line = 0;  // for "+N"
  };

  struct written_file_t {
    dovrik_fd_t fd;
    dovrik_fd_writer_t writer;
    output_t output = {};
  };

  struct appended_t {
    std::string text;
    bool is_file = false;  // then `text` is its name
  };

  // The first status other than 0 stays; only abandon replaces it.
  void note_status(int status) {
    if (!status_) status_ = status;
  }

  // Ends the run, and drops an edit in place that is under way.
  void abandon(int status) {
    status_ = status;
    stopped_ = abandoned_ = true;
  }

  // ---- Files

  bool open_written_files() {
    for (const std::string& name : script_.written_files) {
      written_file_t& file = written_.emplace_back();
      const bool is_standard = name == "/dev/stdout" || name == "/dev/stderr";
      if (!is_standard) {
        file.fd.reset(open(name.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
        if (!file.fd) return !command.fail("cannot open %s for writing", name.c_str());
      }
      // For /dev/stdout this writer stays unused, because `output` points at the writer of
      // standard output instead.
      file.writer = dovrik_fd_writer_t(is_standard ? STDERR_FILENO : file.fd.get());
      file.output = {name == "/dev/stdout" ? standard_output_.writer : &file.writer, line_end_};
    }
    return true;
  }

  void write_to_file(int number, std::string_view text, bool has_end) {
    // Text for /dev/stdout goes through standard_output_ itself, not the entry's own output_t, so
    // that both agree on whether a line end is still owed.
    written_file_t& file = written_[number];
    (file.output.writer == standard_output_.writer ? standard_output_ : file.output)
        .write_line(text, has_end);
    // An entry without an fd of its own is a standard stream, whose text should show at once.
    if (flushes_ || !file.fd) file.writer.flush();
    if (file.writer.error()) abandon(command.trouble);
  }

  // Before anybody may read them.
  void flush_written_files() {
    for (written_file_t& file : written_) file.writer.flush();
  }

  bool open_input(const char* name) {
    // Drops what is left of the file before, whose text the reader is about to give up.
    input_.rest = {};
    open_name_ = name;
    const int error = input_.reader.open(name, 0, o_.unbuffered);
    // A file that can't be opened doesn't end the run; has_line goes on to the next one.
    if (error) command.say("cannot open %s: %s", name, strerror(-error));
    if (error) note_status(bad_input);
    return is_open_ = !error;
  }

  // Moves on to the waiting files until one has a line, so a trailing empty file doesn't hide the
  // last line. This can change open_name_ while the current line is still being worked on.
  bool has_line() {
    while (!input_.has_line()) {
      // Clearing is_open_ here makes an error be reported once, though has_line may be asked again
      // at the end.
      if (const int error = input_.reader.error(); std::exchange(is_open_, false) && error)
        abandon(error == -EFBIG ? command.fail("%s: line too long", open_name_)
                                : command.fail_on(open_name_, error));
      if (waiting_.empty() || stopped_) return false;
      open_input(waiting_.front());
      waiting_ = waiting_.subspan(1);
    }
    return true;
  }

  // Adds the next line, which must be there, to the pattern space.
  void read_line() {
    // Adds rather than replaces: the caller has either cleared the pattern space or, for "N", put
    // a line end behind it.
    pattern_.append(input_.take_line());
    pattern_.has_end = input_.line_had_end();
    line_name_ = open_name_;
    line_number_++;
    substituted_ = false;
  }

  void run_stream(std::span<const char* const> files) {
    waiting_ = files;
    line_number_ = 0;
    hold_.clear();
    read_files_.clear();
    ranges_.assign(script_.commands.size(), {});
    for (size_t i = 0; i < ranges_.size(); i++)
      if (const addr_t& first = script_.commands[i].addr1;
          first.kind == first.line && !first.number)
        ranges_[i].state = range_t::open;
    while (!stopped_ && !out_->writer->error() && has_line()) {
      pattern_.clear();
      read_line();
      // Queued text is written however the script ended, so "d" doesn't lose what "a" has queued;
      // "Q" empties the queue itself.
      if (run_script() == next_t::end_printing && !o_.quiet) print(pattern_);
      write_appended();
      if (flushes_) out_->writer->flush();
    }
    // Hands back the input that was read ahead but not used, so that whoever reads standard input
    // next can go on from there.
    if (stopped_ && input_.reader.input().is_stdin()) input_.reader.give_back(input_.rest.size());
  }

  void edit_in_place(const char* name) {
    // Asked before opening, as opening a FIFO could block. If stat fails, open_input below reports
    // why.
    struct stat info;
    if (stat(name, &info) == 0 && !S_ISREG(info.st_mode))
      return note_status(command.fail("cannot edit %s: not a regular file", name));
    if (!open_input(name)) return;
    char resolved[PATH_MAX];
    // Mode and owner come with the resolved name either way; follow_symlinks decides whether the
    // link's target or the link itself is replaced.
    const char* real = realpath(name, resolved) ? resolved : name;
    const std::string path = o_.follow_symlinks ? real : name;
    dovrik_output_file_t successor;
    if (const int error = successor.replace(path, ".dovrik-sed-XXXXXX")) {
      command.say("cannot create temp file: %s", strerror(-error));
      return note_status(bad_input);
    }
    successor.keep_mode_and_owner(input_.reader.input().info(), real);
    output_t output = {&successor.out(), line_end_};
    out_ = &output;
    // No files wait, since the input is already open; "$" therefore means the last line of this
    // file.
    run_stream({});
    out_ = &standard_output_;
    // An abandoned edit leaves the original as it was. A stop by "q" isn't one: the file is
    // replaced and ends with what was written up to then.
    if (abandoned_) return;
    if (const int error = successor.close()) return abandon(command.fail_on(path, error));
    put_in_place(successor, path);
  }

  void put_in_place(dovrik_output_file_t& successor, const std::string& path) {
    const std::string backup = path + o_.backup_suffix;
    // Without a suffix both names are equal and nothing is renamed. Otherwise the original moves
    // away first, and moves back if the new file can't take its place.
    if (backup != path && rename(path.c_str(), backup.c_str()) != 0)
      return note_status(
          command.fail("cannot create backup %s: %s", backup.c_str(), strerror(errno)));
    if (const int error = successor.commit()) {
      if (backup != path) rename(backup.c_str(), path.c_str());
      command.say("cannot replace %s: %s", path.c_str(), strerror(-error));
      note_status(bad_input);
    }
  }

  // ---- Output

  void print(const space_t& space) { out_->write_line(space.text(), space.has_end); }

  void write_appended() {
    for (const appended_t& entry : appended_) {
      // For a file the empty write only pays a line end still owed, because the blocks below go
      // straight to the writer.
      out_->write(entry.is_file ? "" : std::string_view(entry.text));
      if (!entry.is_file) continue;
      // The file may be one that "w" writes to, so its buffered text has to be there first. One
      // that can't be opened is passed over silently.
      flush_written_files();
      dovrik_command_reader_t file;
      if (file.open(entry.text == "/dev/stdin" ? "-" : entry.text.c_str()) != 0) continue;
      char block[16384];
      ssize_t n = 0;
      while (!out_->writer->error() && (n = file.read(block, sizeof block)) > 0)
        out_->writer->write(block, n);
      if (n < 0) abandon(command.fail_on(entry.text, static_cast<int>(n)));
    }
    appended_.clear();
  }

  void append_line_of(int number) {
    // Each file keeps its reader between calls, so every "R" gets the line after the one before.
    // At the end of the file nothing is queued.
    const auto [entry, is_new] = read_files_.try_emplace(number, line_end_);
    input_t& file = entry->second;
    const std::string& name = script_.read_files[number];
    flush_written_files();
    if (is_new) file.reader.open(name == "/dev/stdin" ? "-" : name.c_str());
    if (!file.has_line()) return;
    appended_.push_back({std::string(file.take_line())});
    if (file.line_had_end()) appended_.back().text += line_end_;
  }

  // Adds what a command of the shell prints to the pattern space.
  void execute(const std::string& line) {
    // The command may read the written files, and what it prints itself must come behind our
    // output so far.
    flush_written_files();
    out_->writer->flush();
    FILE* shell = popen(line.c_str(), "re");
    if (!shell)
      return command.say("cannot execute command '%s': %s", line.c_str(), strerror(errno));
    std::string output;
    char block[4096];
    while (const size_t n = fread(block, 1, sizeof block, shell)) output.append(block, n);
    pclose(shell);
    // The pattern space holds its text without the last line end, so one newline goes.
    if (output.ends_with('\n')) output.pop_back();
    pattern_.append(output);
  }

  void execute_pattern() {
    // A copy, because clearing the pattern space would take the text away from under the view.
    const std::string line(pattern_.text());
    pattern_.clear();
    execute(line);
  }

  // ---- Addresses

  dovrik_sed_regex_t* use(const dovrik_sed_regex_ptr_t& regex) {
    // A null expression stands for the one used last while running, whether by an address or by
    // "s". If there was none, the run is abandoned and the result is null.
    if (regex) last_regex_ = regex.get();
    if (!last_regex_) {
      command.say("no previous regular expression");
      abandon(bad_script);
    }
    return last_regex_;
  }

  bool checked(const dovrik_sed_regex_t& regex, bool matched) {
    if (regex.matcher.failed()) abandon(command.fail("substitution error: out of memory"));
    return matched;
  }

  bool matches(const addr_t& address) {
    switch (address.kind) {
      case addr_t::line:
        return line_number_ == address.number;
      case addr_t::last_line:
        // Looks ahead, and may open the next file to do so.
        return !has_line();
      case addr_t::step:
        return line_number_ >= address.number &&
               (line_number_ - address.number) % address.step_size == 0;
      case addr_t::regex: {
        dovrik_sed_regex_t* regex = use(address.expression);
        return regex && checked(*regex, regex->matcher.matches(pattern_.text()));
      }
      default:
        return true;
    }
  }

  // Commands like "n" and "d" can carry the input past the number of either end.
  bool in_range(const cmd_t& cmd, range_t& range) {
    const addr_t &first = cmd.addr1, &last = cmd.addr2;
    const bool opens = range.state != range.open;
    if (opens) {
      // A first address that is a line number opens its range only once, and also on a later line
      // if the exact one was skipped. Other kinds can open the range again after it has closed.
      if (first.kind == first.line ? range.state == range.closed || line_number_ < first.number
                                   : !matches(first))
        return false;
      range = {range.open, line_number_ + last.number};
      if (last.kind == last.regex) return true;
    }
    // Tested on the opening line too, so a range may open and close on one line.
    if (last.kind == last.line         ? line_number_ >= last.number
        : last.kind == last.more_lines ? line_number_ >= range.last_line
                                       : matches(last))
      range.state = range.closed;
    return last.kind != last.line || line_number_ <= last.number || (opens && matches(first));
  }

  // ---- Commands

  next_t run_script() {
    const std::vector<cmd_t>& commands = script_.commands;
    for (size_t at = 0; at < commands.size();) {
      const cmd_t& cmd = commands[at];
      // `at` already points to the next command here, so next_t::command needs no further step.
      range_t& range = ranges_[at++];
      const bool applies =
          (cmd.addr2.kind ? in_range(cmd, range) : matches(cmd.addr1)) != cmd.negate;
      // Testing an address can abandon the run, and then its result means nothing.
      if (abandoned_) return next_t::end_silently;
      const next_t next = applies             ? run_command(cmd, range)
                          : cmd.letter == '{' ? next_t::jump
                                              : next_t::command;
      if (next == next_t::end_printing || next == next_t::end_silently) return next;
      // A block that doesn't apply is left through its target; a restart goes back to the first
      // command without reading a line.
      if (next != next_t::command) at = next == next_t::jump ? cmd.target : 0;
    }
    return abandoned_ ? next_t::end_silently : next_t::end_printing;
  }

  next_t run_command(const cmd_t& cmd, const range_t& range) {
    const std::string_view text = pattern_.text();
    // clang-format off
    switch (cmd.letter) {
      case '=': out_->write_line(std::to_string(line_number_)); break;
      case 'F': out_->write_line(line_name_); break;
      case 'p': print(pattern_); break;
      case 'w': write_to_file(cmd.file, text, pattern_.has_end); break;
      case 'P': case 'W': write_first_line(cmd); break;
      case 'i': if (cmd.text) out_->write_line(*cmd.text); break;
      case 'a': appended_.push_back({cmd.text ? *cmd.text + line_end_ : ""}); break;
      case 'r': appended_.push_back({*cmd.text, true}); break;
      case 'R': append_line_of(cmd.file); break;
      case 'g': pattern_ = hold_; break;
      case 'h': hold_ = pattern_; break;
      case 'G': append(pattern_, hold_); break;
      case 'H': append(hold_, pattern_); break;
      case 'x': std::swap(pattern_, hold_); break;
      case 'z': pattern_.clear(); break;
      case 's': substitute(cmd); break;
      // `text` views the pattern space, so the result is built in scratch_ and swapped in
      // afterwards.
      case 'y': dovrik_sed_transliterate(cmd, text, &scratch_); pattern_.take(&scratch_); break;
      case 'e': cmd.text ? execute(*cmd.text) : execute_pattern(); break;
      case 'n': case 'N': return read_next(cmd.letter == 'N');
      case 'b': return next_t::jump;
      case 'd': return next_t::end_silently;
      // clang-format on
      case 't':
      case 'T':
        // "t" jumps if something was substituted, "T" if nothing was; both clear the flag.
        return std::exchange(substituted_, false) == (cmd.letter == 't') ? next_t::jump
                                                                         : next_t::command;
      case 'c':
        if (cmd.text && range.state != range.open) out_->write_line(*cmd.text);
        return next_t::end_silently;
      case 'D': {
        const size_t end = text.find(line_end_);
        if (end == text.npos) return next_t::end_silently;
        // Keeps what follows the first line and runs the script on it again.
        pattern_.drop_front(end + 1);
        return next_t::restart;
      }
      case 'l':
        dovrik_sed_list(text, o_.line_length, line_end_, &scratch_);
        out_->write_line(scratch_);
        break;
      case 'q':
      case 'Q':
        // Only marks the end: "q" still gets its line printed and the queued text written, while
        // "Q" gives up both.
        stopped_ = true;
        note_status(cmd.exit_status);
        if (cmd.letter == 'q') return next_t::end_printing;
        appended_.clear();
        return next_t::end_silently;
    }
    return next_t::command;
  }

  void append(space_t& to, const space_t& from) const {
    to.append(line_end_);
    to.append(from.text());
    to.has_end = from.has_end;
  }

  void write_first_line(const cmd_t& cmd) {
    const size_t end = pattern_.text().find(line_end_);
    const std::string_view line = pattern_.text().substr(0, end);
    // A first line with more text behind it had an end, even if the pattern space as a whole has
    // none.
    const bool has_end = pattern_.has_end || end != std::string::npos;
    cmd.letter == 'P' ? out_->write_line(line, has_end) : write_to_file(cmd.file, line, has_end);
  }

  next_t read_next(bool appends) {
    // Without a next line the script ends here, and the pattern space is printed unless quiet.
    // stopped_ stays unset, so further separate files still get their turn.
    if (!has_line()) return next_t::end_printing;
    if (!appends && !o_.quiet) print(pattern_);
    // Queued text belongs behind the current line, so it goes out before the next one is read.
    write_appended();
    appends ? pattern_.append(line_end_) : pattern_.clear();
    read_line();
    return next_t::command;
  }

  void substitute(const cmd_t& cmd) {
    const dovrik_sed_substitution_t& s = cmd.substitution;
    dovrik_sed_regex_t* regex = use(s.expression);
    // When nothing was replaced, scratch_ means nothing and the pattern space stays as it is.
    if (!regex ||
        !checked(*regex, dovrik_sed_substitute(s, *regex, pattern_.text(), o_.text, &scratch_)))
      return;
    pattern_.take(&scratch_);
    substituted_ = true;
    if (cmd.file >= 0) write_to_file(cmd.file, pattern_.text(), pattern_.has_end);
    if (s.print) print(pattern_);
    if (s.execute) execute_pattern();
  }

  dovrik_sed_script_t& script_;
  const dovrik_sed_opts_t& o_;
  // Has to stay ahead of input_ and standard_output_, which are initialized from it in the order
  // of declaration.
  const char line_end_;
  const bool flushes_;

  input_t input_;
  bool is_open_ = false;
  std::span<const char* const> waiting_;  // the files behind the open one
  const char* open_name_ = "";
  const char* line_name_ = "";  // differs once the end of a file has been looked beyond
  int64_t line_number_ = 0;

  output_t standard_output_;
  output_t* out_ = &standard_output_;
  // A deque, because an entry's output may point at the writer in the same entry and adding
  // entries must not move it.
  std::deque<written_file_t> written_;
  std::map<int, input_t> read_files_;
  std::vector<appended_t> appended_;

  space_t pattern_, hold_;
  // take swaps it with the pattern space, so the two buffers change places and their memory is
  // used again.
  std::string scratch_;
  std::vector<range_t> ranges_;  // one for each command
  dovrik_sed_regex_t* last_regex_ = nullptr;
  bool substituted_ = false, stopped_ = false, abandoned_ = false;
  int status_ = 0;
};

}  // namespace

int dovrik_sed_run(dovrik_sed_script_t& script, std::span<const char* const> files,
                   const dovrik_sed_opts_t& opts) {
  return machine_t(script, opts).run(files);
}
