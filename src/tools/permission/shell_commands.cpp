/*
 * Splits a shell text into the commands that it would run, including those in substitutions, in
 * scripts handed to a shell, and behind programs that start others. reader_t goes through the text
 * once, gathers words in the draft of the current level, and turns each finished draft into
 * entries of the result. Texts within the text get readers of their own, which share the result
 * and a budget. Where shells may differ or the reading is uncertain, `clear` becomes false and
 * stays so; dovrik_shell_only_reads() relies on that.
 */
#include "tools/permission/shell_commands.h"

#include <algorithm>
#include <cctype>
#include <initializer_list>
#include <iterator>
#include <optional>
#include <utility>

#include "tools/permission/command_reach.h"

namespace {

using text_t = std::string_view;

constexpr size_t max_programs = 32;  // `env nice nohup …` of one command
constexpr size_t inner_share = 8;    // bytes read of texts within the text, for each of its own

bool is_number(text_t text) {
  return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

using word_t = dovrik_command_word_t;
using words_t = dovrik_command_words_t;
using folders_t = std::vector<std::string>;

// NAME=value
bool is_assignment(const word_t& word) {
  // `A=1` and `A+=1` pass. `1A=x` doesn't, as a name can't begin with a digit, nor does `=x`,
  // where `end` is 0.
  const size_t end = text_t(word.text).find_first_not_of(dovrik_name_letters);
  return end != text_t::npos && end > 0 && !is_number({&word.text[0], 1}) &&
         (word.text[end] == '=' || word.text.compare(end, 2, "+=") == 0);
}

// Would a shell or "." read this operand's script from its input?
bool names_input(text_t word) {
  // "<()" is what remains of a word like `<(date)`: the commands within go to a level of their
  // own.
  return dovrik_is_one_of(word, {"/dev/stdin", "/dev/fd/0", "<()"});
}

// Where the first operand behind the program's own ones stands; the count of words for none.
size_t find_operand(const words_t& words, size_t program, const dovrik_program_row_t& row) {
  // Only a program that runs another has operands of its own to skip. With `operands` 1, `p 5 rm
  // x` spends that one on the 5 and stops at index 2, the rm.
  size_t others = row.kind == row.runs ? row.operands : 0;
  size_t i = program + 1;
  for (; i < words.size(); i++) {
    const text_t word = words[i].text;
    if (word.starts_with('-') || (word.starts_with('+') && row.kind == row.shell))
      i += word.find('=') == word.npos && (dovrik_option_end(word, row.valued) == word.size() ||
                                           dovrik_option_end(word, row.strays) == word.size());
    else if (!(row.kind == row.runs && is_assignment(words[i])) && others-- == 0)
      break;
  }
  // An option that wants a value but is the last word moves `i` beyond the end.
  return std::min(i, words.size());
}

// One command while it is being read.
struct draft_t {
  // The command's text with its quotes and redirections, but with runs of blanks made one. `begin`
  // and `end` of a word are offsets in it.
  std::string written;
  words_t words;
  word_t word;
  // What the next word is for: '>' a file to write, '&' a descriptor or such a file, '<' input,
  // 's' the text itself, 'h' and 't' the end mark of a here-document, 't' when its lines may begin
  // with tabs.
  char target = 0;
  bool redirected = false;
  // Set by a redirection into a file, not by what the program itself does.
  bool writes = false;

  // Is a control word due?
  bool at_start() const {
    // `time` may stand before a control word, as in `time { make; }`, so it doesn't end the start.
    return !redirected && (words.empty() || (words.size() == 1 && words[0].text == "time"));
  }
};

// Keeps only a view, so the text must outlive the reader. References from level() and draft() die
// when a level is pushed or popped, which even end_word() can do.
class reader_t {
 public:
  // `budget` is what may be read of texts within this one.
  reader_t(text_t text, const folders_t& folders, size_t* budget, dovrik_shell_text_t* out)
      : text_(text), budget_(budget), out_(out) {
    levels_.emplace_back();
    level().folders = folders;
  }
  void read_script();
  // Only substitutions count in a here-document.
  void read_document();

 private:
  // A command list: of the whole text, or one that ends at `closer`.
  struct level_t {
    char closer = 0;  // ')', '`', or 'e' for "esac"
    // Belongs to the level, because in "$(…)" the quoting starts afresh and the outer quotes go on
    // afterwards.
    bool quoted = false;
    bool substitutes = false;  // part of a word of the level above
    folders_t folders = {};    // where its next command may start
    draft_t draft = {};
  };
  struct document_t {
    // `mark` ends the document. `tabs` takes leading tabs off its lines, and `literal` means that
    // the mark was quoted, so nothing in the document is expanded.
    std::string mark;
    bool tabs, literal;
  };

  level_t& level() { return levels_.back(); }
  draft_t& draft() { return levels_.back().draft; }
  char peek(size_t ahead = 1) const {
    return at_ + ahead < text_.size() ? text_[at_ + ahead] : '\0';
  }
  void unclear() { out_->clear = false; }

  void add(text_t written, text_t plain);
  void add_next(size_t n) {
    add(text_.substr(at_, n), text_.substr(at_, n));
    at_ += n;
  }
  // The level gets a copy of the folders: in `(cd a); rm x` the cd must not move the rm.
  void push_level(char closer) {
    levels_.push_back({.closer = closer, .folders = level().folders});
  }
  void mark_computed(bool has_words);
  void open(char closer, text_t sign);
  void close();
  void read_plain();
  void read_brace();
  void read_quoted();
  void read_blank();
  void read_escape();
  void read_literal();
  void read_expansion();
  void read_braces();
  void read_backquote();
  void read_redirection();
  void read_parenthesis();
  void end_word();
  void end_target(const word_t& word);
  bool take_control_word(const word_t& word);
  void end_command();
  void skip_documents();
  bool may_read(text_t inner);
  void read_inner_script(text_t text);
  void keep_literal(text_t text);
  bool read_script_options(const words_t& words, size_t program, const dovrik_program_row_t& row);
  void read_git_scripts(const words_t& call);
  void add_program(const draft_t& command, size_t at, std::string written, const char* more,
                   bool writes);
  void record(const draft_t& command);
  void record_program(const draft_t& command, size_t program, std::vector<size_t>* programs);

  text_t text_;
  size_t* budget_;
  dovrik_shell_text_t* out_;
  size_t at_ = 0;
  std::vector<level_t> levels_;  // never empty
  // Announced in the current line; their bodies begin behind its line feed.
  std::vector<document_t> documents_;
  std::vector<std::string> literals_;  // what documents, echo and printf put out
  bool shell_reads_input_ = false;     // and may get any of that
  bool lost_end_ = false;              // of a document, and what follows is read as commands
  // 0 or 1: a second backquote closes the first instead of opening another. It matches the levels
  // whose closer is a backquote.
  int backquotes_ = 0;
  // Once "#" may be part of arithmetic or an expansion, it no longer hides the rest of a line, so
  // that no command goes unseen.
  bool has_comments_ = true;
};

void reader_t::read_script() {
  while (at_ < text_.size()) {
    if (level().quoted)
      read_quoted();
    else
      read_plain();
  }
  end_word();
  // Whatever is still open at the end is closed by force, so that its commands are recorded,
  // though the text is no longer clear.
  while (levels_.size() > 1 || level().quoted) {
    unclear();
    level().quoted = false;
    if (levels_.size() > 1) close();
  }
  end_command();
  if (!shell_reads_input_) return;
  out_->runs_input = true;
  unclear();
  // Which literal reaches the shell isn't worked out, so all are read as scripts: `echo 'rm x' |
  // sh` yields an rm.
  for (const std::string& literal : literals_) read_inner_script(literal);
}

// The bottom level is the document itself. What gathers in its draft is dropped, as no
// end_command() is called there; just the levels that substitutions open record commands.
void reader_t::read_document() {
  while (at_ < text_.size()) {
    if (levels_.size() > 1) {
      level().quoted ? read_quoted() : read_plain();
    } else if (text_[at_] == '\\') {
      at_ += 2;
    } else if (text_[at_] == '$' || text_[at_] == '`') {
      read_expansion();
    } else {
      at_++;
    }
  }
  end_word();
  while (levels_.size() > 1) close();
}

// `written` keeps the quotes and `plain` is what the program gets. An empty `plain` opens the word
// too, so that "" counts as an empty argument.
void reader_t::add(text_t written, text_t plain) {
  draft_t& d = draft();
  if (!d.word.open) {
    d.word.open = true;
    d.word.begin = d.written.size();
  }
  d.written += written;
  d.word.text += plain;
  d.word.end = d.written.size();
}

// What follows in this word is known only when the shell gets there.
void reader_t::mark_computed(bool has_words) {
  // The offsets keep their smallest value: in `src/$x/$y` the word is unknown from 4 on.
  // `has_words` stands for an expansion that holds a text of its own, as `$(…)` or `${x:-y}` do.
  word_t& word = draft().word;
  word.computed = true;
  word.splits |= !level().quoted;
  word.unknown = std::min(word.unknown, word.text.size());
  if (has_words) word.worded = std::min(word.worded, word.text.size());
}

// Commands that are part of a word.
void reader_t::open(char closer, text_t sign) {
  // The mark and the sign belong to the outer word, so both come before the new level. The mark
  // goes first, so that `unknown` points at the sign and not behind it.
  mark_computed(true);
  add(sign, sign);
  at_ += sign.size();
  push_level(closer);
  level().substitutes = true;
}

// Needs the last word to have ended: it may close a level itself.
void reader_t::close() {
  end_command();
  const level_t closed = std::move(level());
  levels_.pop_back();
  if (closed.closer == '`') backquotes_--;
  // The outer word keeps just the signs: `x$(date)y` becomes `x$()y`.
  if (closed.substitutes) add({&closed.closer, 1}, {&closed.closer, 1});
}

void reader_t::read_plain() {
  switch (text_[at_]) {
    case ' ':
    case '\t':
      return read_blank();
    case '\n':
      // Must come before skip_documents(): the word that it ends may be the mark of a document.
      end_command();
      at_++;
      return skip_documents();
    case ';':
    case '&':
    case '|':
      // The second sign of `&&` or `||` finds an empty draft and records nothing. `make &>log`
      // becomes `make` and a redirection without a program, which counts as writing.
      end_command();
      at_++;
      return;
    case '(':
    case ')':
      return read_parenthesis();
    case '<':
    case '>':
      return read_redirection();
    case '\\':
      return read_escape();
    case '\'':
      return read_literal();
    case '"':
      level().quoted = true;
      add("\"", "");
      draft().word.quoted = true;
      at_++;
      return;
    case '$':
    case '`':
      return read_expansion();
    case '#':
      if (draft().word.open || !has_comments_ || backquotes_) return add_next(1);
      // Stops at the line feed, not behind it, because that still has to end the command.
      at_ = std::min(text_.find('\n', at_), text_.size());
      return;
    case '*':
    case '?':
    case '[':
      draft().word.computed = true;
      draft().word.unknown = std::min(draft().word.unknown, draft().word.text.size());
      return add_next(1);
    case '{':
    case '}':
    case ',':
    case '.':
      return read_brace();
    default:
      add_next(1);
  }
}

// Some shells make several words of a{b,c} and a{1..9}, all with the same beginning.
void reader_t::read_brace() {
  word_t& word = draft().word;
  const char c = text_[at_];
  if (c == '{' && word.braces++ == 0) word.brace = std::min(word.brace, word.text.size());
  if (c == '}') word.braces--;
  // In `a{b,c}` the comma makes the word unknown from the brace at 1. Without an open brace a
  // comma or ".." is just text, and so is a single dot.
  if (word.braces > 0 && (c == ',' || (c == '.' && peek() == '.'))) {
    word.computed = true;
    word.unknown = std::min(word.unknown, word.brace);
    word.worded = std::min(word.worded, word.brace);
  }
  add_next(1);
}

void reader_t::read_quoted() {
  const char c = text_[at_];
  if (c == '\\') return read_escape();
  if (c == '$' || c == '`') return read_expansion();
  if (c != '"') return add_next(1);
  level().quoted = false;
  add("\"", "");
  at_++;
}

void reader_t::read_blank() {
  const bool behind_word = draft().word.open;
  end_word();
  std::string& written = draft().written;
  if (!written.empty() && (behind_word || written.back() != ' ')) written += ' ';
  at_++;
}

void reader_t::read_escape() {
  if (backquotes_) unclear();  // what it escapes depends on how deep it is
  const char next = peek();
  if (next == '\n') {  // the line goes on, and so may a sign like "$("
    // The line feed vanishes, so `$` before it and `(` behind it may make one sign, which this
    // reader would miss. Behind a blank there is nothing to join.
    if (at_ > 0 && !dovrik_is_one_of(text_.substr(at_ - 1, 1), {" ", "\t"})) unclear();
    at_ += 2;
    return;
  }
  // In double quotes the backslash stays in front of other characters: "\d" is \d there, but d
  // outside.
  const bool stays = level().quoted && !dovrik_is_one_of({&next, 1}, {"\"", "\\", "$", "`"});
  const text_t both = text_.substr(at_, 2);
  add(both, stays ? both : both.substr(1));
  // Also keeps `\if` from being taken for a control word.
  draft().word.quoted = true;
  at_ += both.size();
}

void reader_t::read_literal() {
  const size_t end = text_.find('\'', at_ + 1);
  if (end == text_.npos) {
    // Without an end the quote counts as an ordinary character, so that the rest is still read for
    // commands.
    unclear();
    return add_next(1);
  }
  const text_t inside = text_.substr(at_ + 1, end - at_ - 1);
  if (backquotes_ && inside.find('`') != text_.npos) unclear();
  add(text_.substr(at_, end + 1 - at_), inside);
  draft().word.quoted = true;
  at_ = end + 1;
}

void reader_t::read_expansion() {
  if (text_[at_] == '`') return read_backquote();
  if (peek() == '{') return read_braces();
  if (peek() == '(') {
    if (peek(2) == '(') {  // arithmetic, or not: shells differ
      // Still read as a substitution with a parenthesis in it, so that commands are found if it is
      // no arithmetic.
      unclear();
      has_comments_ = false;
    }
    return open(')', "$(");
  }
  if (peek() == '[') has_comments_ = false;
  if (peek() == '[' || (peek() == '\'' && !level().quoted))
    unclear();  // not the same in all shells
  // Takes just the "$"; the letters of the name follow as ordinary ones, so `$x` stays readable in
  // the word.
  mark_computed(false);
  add_next(1);
}

void reader_t::read_braces() {
  const size_t end = text_.find_first_of("}$`'\"\\\n", at_ + 2);
  const bool plain = end != text_.npos && text_[end] == '}' &&
                     !dovrik_is_one_of({&text_[at_ + 2], 1}, {" ", "\t", "|"});
  // Then just "${" is taken and the rest read as usual, so that the substitution in `${x:-$(rm
  // y)}` is found.
  if (!plain) {
    unclear();
    has_comments_ &= level().quoted;
  }
  const size_t name_end = text_.find_first_not_of(dovrik_name_letters, at_ + 2);
  // In `${x}` the name reaches up to the brace; in `${x:-y}` it ends before, and the expansion may
  // bring words of its own.
  mark_computed(name_end != end);
  add_next(plain ? end + 1 - at_ : 2);
}

void reader_t::read_backquote() {
  if (!backquotes_) {
    backquotes_++;
    return open('`', "`");
  }
  // It ends the outer one, whatever is still open within.
  end_word();
  // Finds its level for certain, since the count is above 0 just while one with this closer is
  // open.
  while (level().closer != '`') {
    unclear();
    close();
  }
  if (level().quoted) unclear();
  close();
  at_++;
}

void reader_t::read_redirection() {
  if (peek() == '(') return open(')', text_[at_] == '<' ? "<(" : ">(");
  draft_t& d = draft();
  if (!d.target && !d.word.quoted && is_number(d.word.text)) {
    // /dev/stdout opens anew, for writing, whatever descriptor 1 was opened on for reading.
    if (d.word.text.size() > 1 || (text_[at_] == '<' && d.word.text != "0")) unclear();
    // In `2>x` the digit is no argument, though it stays in `written`. In `2 >x` the blank has
    // already ended the word, and it is one.
    d.word = {};  // the descriptor
  } else {
    end_word();
  }
  const size_t start = at_;
  char target = text_[at_++];
  const char next = peek(0);
  // `>>`, `>|` and `<>` all count as a file to write, the last because it opens for both. `>&` may
  // name a descriptor or a file, which end_target() decides.
  if (next == '&' || next == '>' || (target == '>' && next == '|')) {
    at_++;
    if (target == '<' && next == '&') unclear();
    target = next == '&' ? (target == '>' ? '&' : '<') : '>';
  } else if (target == '<' && next == '<') {
    unclear();
    const char third = peek();
    at_ += third == '<' || third == '-' ? 2 : 1;
    target = third == '<' ? 's' : third == '-' ? 't' : 'h';
  }
  // draft() is asked anew, since end_word() may have closed the level that `d` was in, as with
  // `esac>x`.
  draft().written += text_.substr(start, at_ - start);
  draft().target = target;
  draft().redirected = true;
}

void reader_t::read_parenthesis() {
  end_word();
  if (text_[at_] == '(') {
    if (!draft().words.empty()) unclear();  // a function, an array
    if (peek() == '(') {
      unclear();
      has_comments_ = false;
    }
    end_command();
    push_level(')');
  } else if (level().closer == ')') {
    close();
  } else {
    // In a `case` this ends a pattern, which gets recorded like a command; `case` has made the
    // text unclear anyway.
    if (level().closer != 'e') unclear();
    end_command();
  }
  at_++;
}

void reader_t::end_word() {
  draft_t& d = draft();
  if (!d.word.open) return;
  // Taken out first: a control word may call end_command(), which ends the word again and must
  // find none open.
  word_t word = std::exchange(d.word, {});
  if (d.target) return end_target(word);
  if (!word.quoted && take_control_word(word)) return;
  d.words.push_back(std::move(word));
}

void reader_t::end_target(const word_t& word) {
  draft_t& d = draft();
  const char target = std::exchange(d.target, '\0');
  // Descriptors 1 and 2 are known, others may lead anywhere. An input is unclear when its name is
  // computed or when some shells would open a connection for it.
  if ((target == '&' && is_number(word.text) && !dovrik_is_one_of(word.text, {"1", "2"})) ||
      (target == '<' &&
       (word.computed || word.text.starts_with("/dev/tcp/") || word.text.starts_with("/dev/udp/"))))
    unclear();
  if (target == 's')
    literals_.push_back(word.text);
  else if (target == 'h' || target == 't')
    documents_.push_back({word.text, target == 't', word.quoted});
  else if (target == '>' || (target == '&' && word.text != "-" && !is_number(word.text)))
    d.writes |= !dovrik_is_one_of(word.text, {"/dev/null", "/dev/stdout", "/dev/stderr"});
}

// Words behind which a new command begins.
bool reader_t::take_control_word(const word_t& word) {
  draft_t& d = draft();
  if (d.words.size() == 2 && dovrik_is_one_of(word.text, {"do", "{"}) &&
      dovrik_is_one_of(d.words[0].text, {"for", "select", "function"})) {
    // In `for x do rm y` the `do` is cut off again, so `for x` is recorded and the rm begins a
    // command of its own.
    d.written.resize(word.begin);
    end_command();
    return true;
  }
  if (!d.at_start() ||
      !dovrik_is_one_of(word.text, {"!", "{", "}", "if", "then", "elif", "else", "fi", "while",
                                    "until", "do", "done", "case", "esac", "coproc"}))
    return false;
  // Drops the control word and a `time` before it.
  d = {};
  if (word.text == "case") {
    unclear();
    // The level keeps the ")" of a pattern from closing a substitution around the `case`.
    push_level('e');
  } else if (word.text == "esac" && level().closer == 'e') {
    close();
  }
  return true;
}

void reader_t::end_command() {
  end_word();
  draft_t command = std::exchange(draft(), {});
  // For nothing but blanks, npos + 1 is 0 and the text becomes empty.
  command.written.resize(command.written.find_last_not_of(" \t") + 1);
  // A redirection alone counts too, since `> x` creates or empties the file.
  if (!command.words.empty() || command.writes) record(command);
}

void reader_t::skip_documents() {
  for (const document_t& document : std::exchange(documents_, {})) {
    if (lost_end_) return;
    const size_t begin = at_;
    size_t end = at_;
    bool found = false;
    // `end` stops before the line with the mark. For the lines "a" and "E" with the mark E, the
    // body is "a" with its line feed, and `at_` goes on behind the E.
    while (at_ < text_.size() && !found) {
      end = at_;
      text_t line = text_.substr(at_, text_.find('\n', at_) - at_);
      at_ = std::min(text_.size(), at_ + line.size() + 1);
      if (document.tabs) line.remove_prefix(std::min(line.find_first_not_of('\t'), line.size()));
      found = line == document.mark;
      if (!found) end = at_;
    }
    const text_t body = text_.substr(begin, end - begin);
    if (!document.literal && may_read(body))
      reader_t(body, level().folders, budget_, out_).read_document();
    if (found) {
      literals_.emplace_back(body);
      continue;
    }
    // Shells end it with the substitution that it is in, so commands may follow.
    lost_end_ = true;
    at_ = begin;
  }
}

// A refusal leaves commands unread. That is bearable because both callers deal with texts that are
// unclear already: by "<<", or by read_inner_script() itself.
bool reader_t::may_read(text_t inner) {
  if (inner.size() > *budget_) return false;
  *budget_ -= inner.size();
  return true;
}

// The inner reader begins in the folders of this moment; where its own cd leads stays with it.
void reader_t::read_inner_script(text_t text) {
  unclear();
  if (may_read(text)) reader_t(text, level().folders, budget_, out_).read_script();
}

// Uses the plain texts, so the quotes are gone: two words and one with a blank in it look alike.
std::string join(const words_t& words, size_t from, size_t count = word_t::none) {
  std::string text;
  for (size_t i = from; i < words.size() && i - from < count; i++)
    text.append(i > from ? " " : "").append(words[i].text);
  return text;
}

text_t base_name(text_t path) {
  return path.substr(path.rfind('/') + 1);  // none: npos + 1 is 0
}

// Of echo and printf, which make line feeds of "\n".
void reader_t::keep_literal(text_t text) {
  std::string& kept = literals_.emplace_back();
  for (size_t i = 0; i < text.size(); i++) {
    const bool feed = text.substr(i, 2) == "\\n";
    kept += feed ? '\n' : text[i];
    i += feed;
  }
}

// Reads the texts that options have a shell run. False when there are none.
bool reader_t::read_script_options(const words_t& words, size_t program,
                                   const dovrik_program_row_t& row) {
  if (row.scripts.empty()) return false;
  // Behind the operand of these two, the words are those of the command that it names.
  const bool is_env = row.names == "env";
  // For other programs an option may also stand behind the operands, so all words are searched.
  const size_t end =
      is_env || row.names == "flock" ? find_operand(words, program, row) : words.size();
  for (size_t i = program + 1, next; i < end; i++) {
    const auto script = dovrik_option_value(words, i, row.scripts, &next);
    if (!script) continue;
    // env puts the words that follow behind the text of its option, so they are read as one
    // command.
    read_inner_script(std::string(*script) + (is_env ? " " + join(words, next) : ""));
    // False when env or flock also has an operand, so that record_program() goes on to that as
    // well.
    return end == words.size();
  }
  return false;
}

// Reads what git is told to run.
void reader_t::read_git_scripts(const words_t& call) {
  if (call.empty()) return;
  if (const auto* row = dovrik_find_program("git-" + call[0].text))
    read_script_options(call, 0, *row);
  for (size_t i = 1; i < call.size(); i++) {
    if (!(call[0].text == "submodule" && call[i].text == "foreach") &&
        !(call[0].text == "bisect" && call[i].text == "run"))
      continue;
    // Skips the options of the subcommand; what is left is joined into the script.
    while (++i < call.size() && call[i].text.starts_with('-')) {
    }
    return read_inner_script(join(call, i));
  }
}

void reader_t::add_program(const draft_t& command, size_t at, std::string written, const char* more,
                           bool writes) {
  const auto& words = command.words;
  const text_t name = base_name(words[at].text);
  // How much of the command comes before this program: for the rm in `env rm x` it is 4.
  // `reach.end` is made to count from the shorter text and never drops below 0.
  const size_t left_out = command.written.size() - written.size();
  const auto reach = dovrik_command_reach(words, at, *more, level().folders);
  if (!reach.trap.empty()) out_->trap = reach.trap;
  // `plain` loses the folder of the program: of `/bin/rm x`, 7 - 2 = 5 bytes are cut and `rm x` is
  // left.
  out_->commands.push_back(
      {.written = std::move(written) + more,
       .plain = join(words, at).substr(words[at].text.size() - name.size()) + more,
       .writes = writes,
       .changes = reach.changes,
       .reach = reach.end == word_t::none ? reach.end : reach.end - std::min(reach.end, left_out)});
  if (name == "git")
    out_->commands.back().bare = "git " + join(dovrik_git_call(words, at), 0) + more;
}

void reader_t::record(const draft_t& command) {
  const auto& words = command.words;
  // In `A=1 rm x` the program is the rm, but the assignment stays in its written text.
  const size_t program =
      std::find_if_not(words.begin(), words.end(), is_assignment) - words.begin();
  if (program == words.size())
    return out_->commands.push_back({.written = command.written, .writes = command.writes});
  // Only this first entry carries the redirection's `writes`; the programs it starts get false, so
  // it counts once.
  add_program(command, program, command.written, "", command.writes);
  std::vector<size_t> programs = {program};
  // The list grows while it is worked through: `env nice rm x` adds nice in the first round and rm
  // in the second. Hence the index, as a push may move the elements.
  for (size_t i = 0; i < programs.size(); i++) {
    if (i == max_programs) return unclear();
    record_program(command, programs[i], &programs);
  }
}

// Adds the commands that the program runs.
void reader_t::record_program(const draft_t& command, size_t program,
                              std::vector<size_t>* programs) {
  const auto& words = command.words;
  const text_t name = base_name(words[program].text);
  const auto add_operand = [&](size_t at) {
    if (at >= words.size()) return;
    // More arguments follow, so that `rm` is no `rm` without any.
    const char* more = name == "xargs" ? " " : "";
    add_program(command, at, command.written.substr(words[at].begin), more, false);
    programs->push_back(at);
  };
  // "[" makes a word computed because it begins a pattern, but here it is the name of the test.
  if (words[program].computed && !dovrik_is_one_of(name, {"[", "[["})) {
    unclear();
    add_operand(program + 1);  // `$SUDO rm x`, be it empty or not
  }
  if (name == "echo" || name == "printf") {
    size_t first = program + 1;
    while (first < words.size() && dovrik_is_one_of(words[first].text, {"-e", "-n", "--"})) first++;
    return keep_literal(join(words, first));
  }
  if (name == "git") return read_git_scripts(dovrik_git_call(words, program));
  // The word `parallel` is looked up like a program in the next round, without an entry of its
  // own.
  if (name == "dovrik" && program + 1 < words.size() && words[program + 1].text == "parallel")
    return programs->push_back(program + 1);
  const dovrik_program_row_t* row = dovrik_find_program(name);
  if (!row || read_script_options(words, program, *row)) return;
  const size_t operand = find_operand(words, program, *row);
  if (name == "trap" && program + 1 < words.size() && words[program + 1].text == "-") return;
  // Looks only before the operand; options behind it belong to the script or the command.
  const auto has_option = [&](text_t option) {
    return std::any_of(
        words.begin() + program + 1, words.begin() + operand,
        [&](const word_t& word) { return dovrik_option_end(word.text, option) != word_t::none; });
  };
  if (name == "cd" || name == "pushd") {
    // Without any words cd goes home. With nothing but options the folders stay as they are.
    const bool goes_home = words.size() == program + 1;
    if (goes_home || operand < words.size())
      dovrik_enter_folder(&level().folders, goes_home ? word_t{.text = "~"} : words[operand]);
  } else if (row->kind == row->shell) {
    // Without `-c`, a shell with no operand reads its input, unless its last word is a long
    // option. With one it reads a file, unless there is `-s` or the operand is the input itself.
    if (has_option("-c") && operand < words.size())
      read_inner_script(words[operand].text);
    else if (operand == words.size()
                 ? program + 1 == words.size() || !words.back().text.starts_with("--")
                 : has_option("-s") || names_input(words[operand].text))
      shell_reads_input_ = true;
  } else if (row->kind == row->texts) {
    if (operand < words.size() && words[operand].text == ":::")  // items as commands
      for (size_t i = operand + 1; i < words.size(); i++) read_inner_script(words[i].text);
    else
      read_inner_script(join(words, operand, row->operands ?: word_t::none));
  } else if (row->kind == row->runs) {
    if (name != "command" || !has_option("-vV")) add_operand(operand);  // these only look for it
  } else if (!row->commands.empty()) {
    // Several such options may each bring a command, so the search goes on behind the first; the
    // limit keeps the list short.
    for (size_t i = program + 1; i < words.size() && programs->size() <= max_programs; i++)
      if (dovrik_option_end(words[i].text, row->commands) == words[i].text.size())
        add_operand(i + 1);
  }
}

}  // namespace

dovrik_shell_text_t dovrik_shell_read(text_t text, text_t folder) {
  dovrik_shell_text_t out;
  // A text of 100 bytes allows 800 for texts within it. All inner readers draw on the same sum,
  // which bounds the work for deeply nested scripts.
  size_t budget = inner_share * text.size();
  reader_t(text, {std::string(folder.empty() ? "." : folder)}, &budget, &out).read_script();
  return out;
}

// Doubt means no: an unclear text, one with a script inside, or one without commands doesn't pass.
bool dovrik_shell_only_reads(text_t text) {
  const dovrik_shell_text_t read = dovrik_shell_read(text);
  return read.clear && !read.commands.empty() &&
         std::none_of(read.commands.begin(), read.commands.end(),
                      [](const auto& command) { return command.changes || command.writes; });
}
