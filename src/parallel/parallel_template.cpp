/*
 * Reads a command text into words made of characters and tokens, and writes it out for a job with
 * the values in place of the tokens. Parsing finds the tokens first and then groups the pieces
 * into words, the unit that a grouped job repeats. Expanding makes a fresh expansion_t for each
 * call and leaves the template alone, so one template serves many jobs. Both halves run the text
 * through a shell writer: the first to learn where words may end, the second to quote a value for
 * the place where it lands.
 */
#include "parallel/parallel_template.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <optional>

#include "parallel/shell_writer.h"

namespace {

using enum dovrik_parallel_change_t;
using change_t = dovrik_parallel_change_t;
using piece_t = dovrik_parallel_template_t::piece_t;
using word_t = std::vector<piece_t>;

constexpr std::string_view blanks = " \t\n\v\f\r";

bool is_text_of(const piece_t& piece, std::string_view set) {
  return piece.change == TEXT && set.find(piece.text) != set.npos;
}

bool is_all_columns(const piece_t& piece) {
  // Relies on the enum having the changes of a column from AS_IS to STEM without a break. Column 0
  // stands for all columns.
  return piece.change >= AS_IS && piece.change <= STEM && piece.column == 0;
}

// ---- Reading

std::optional<piece_t> token_of(change_t change, std::string_view rest,
                                std::span<const std::string> names) {
  if (rest.empty()) return piece_t{change};
  // A change in front is dropped here: "{/#}" is the job number like "{#}".
  if (rest == "#" || rest == "%") return piece_t{rest == "#" ? JOB_NUMBER : SLOT};
  int32_t number = 0;
  const auto [end, error] = std::from_chars(rest.begin(), rest.end(), number);
  // Numbers win over names, so a header called "2" can't be reached by its name. "2x" and "0" are
  // looked up as names.
  if (error == std::errc() && end == rest.end() && number > 0)
    return piece_t{change, 0, size_t(number)};
  const auto name = std::find(names.begin(), names.end(), rest);
  if (name == names.end()) return {};
  return piece_t{change, 0, size_t(name - names.begin()) + 1};
}

// `inside` is what stands between the braces.
std::optional<piece_t> read_token(std::string_view inside, std::span<const std::string> names) {
  // The order counts: "/" also begins "//" and "/.", so it must come after them.
  constexpr std::pair<std::string_view, change_t> marks[] = {
      {"//", FOLDER}, {"/.", STEM}, {"/", BASE}, {".", NO_EXTENSION}};
  for (const auto& [mark, change] : marks)
    if (inside.starts_with(mark)) return token_of(change, inside.substr(mark.size()), names);
  // Tried before the trailing marks, so a header named "a." is found as such and not as "a"
  // without its extension.
  if (const auto token = token_of(AS_IS, inside, names)) return token;
  for (const auto& [mark, change] : marks)
    if (inside.ends_with(mark))
      return token_of(change, inside.substr(0, inside.size() - mark.size()), names);
  return {};
}

word_t read_pieces(std::string_view text, std::span<const std::string> names) {
  word_t pieces;
  for (size_t at = 0; at < text.size(); at++) {
    // A blank or another brace ends the search, so "{a b}" stays text, and in "{{}" the first
    // brace is text and the rest a token. What is no known token goes in character by character.
    const size_t end = text[at] == '{' ? text.find_first_of("{} \t\n\v\f\r", at + 1) : text.npos;
    std::optional<piece_t> token;
    if (end != text.npos && text[end] == '}')
      token = read_token(text.substr(at + 1, end - at - 1), names);
    pieces.push_back(token.value_or(piece_t{TEXT, text[at]}));
    if (token) at = end;
  }
  return pieces;
}

// Is it one token in quotes?
bool is_quoted_token(std::span<const piece_t> word) {
  // Peels matching quotes from both ends, so "'{}'" inside double quotes counts too. A single
  // piece without quotes also passes.
  while (word.size() > 2 && is_text_of(word.front(), "'\"") && word.back().change == TEXT &&
         word.back().text == word.front().text)
    word = word.subspan(1, word.size() - 2);
  return word.size() == 1;
}

// Words are what a grouped job repeats, so none may reach over an operator of the shell or open a
// quote that it does not close: "{};" would make the second item a command.
std::vector<word_t> read_words(const word_t& pieces) {
  std::vector<word_t> words;
  dovrik_shell_writer_t shell;
  word_t word;
  size_t depth = 0;
  const auto end_word = [&] {
    // A word that leaves a quote or substitution open, or is just a quoted token, has its quotes
    // set apart as words of their own. The repetition then stays inside them: '{}' with a and b
    // becomes 'a b', whereas x{}.c becomes xa.c xb.c.
    const bool cut_at_quotes = shell.depth() != depth || is_quoted_token(word);
    words.emplace_back();
    for (const piece_t& piece : word) {
      if (cut_at_quotes && is_text_of(piece, "'\"`"))
        words.insert(words.end(), {word_t{piece}, word_t{}});
      else
        words.back().push_back(piece);
    }
    word.clear();
  };
  for (const piece_t& piece : pieces) {
    const bool quoted =
        shell.place() == shell.SINGLE_QUOTES || shell.place() == shell.DOUBLE_QUOTES;
    // Blanks part words even within quotes, operators only outside them. Both are kept as words,
    // so the words in a row give the text back unchanged.
    const bool between = is_text_of(piece, blanks) || (!quoted && is_text_of(piece, ";&|<>()"));
    if (between) {
      end_word();
      words.push_back({piece});
    } else {
      if (word.empty()) depth = shell.depth();
      word.push_back(piece);
    }
    // Fed after the checks above, which need the state in front of the piece. A token counts as a
    // plain letter, which opens and closes nothing.
    shell.text(piece.change == TEXT ? std::string_view(&piece.text, 1) : "x");
  }
  end_word();
  return words;
}

// ---- Writing

// A part of `value`, but for the folder of a bare name.
std::string_view changed(std::string_view value, change_t change) {
  const size_t slash = value.rfind('/'), base = slash + 1;  // none: npos + 1 is 0
  const size_t dot = value.rfind('.');
  // The dot must lie behind the first character of the name, so "d/.rc" and "a.d/b" have no
  // extension. For "a/b.tar.gz" the stem is "b.tar".
  const size_t stem_end = dot != value.npos && dot > base ? dot : value.size();
  switch (change) {
    case NO_EXTENSION:
      return value.substr(0, stem_end);
    case BASE:
      return value.substr(base);
    case STEM:
      return value.substr(base, stem_end - base);
    case FOLDER:
      // "/x" gives "/" and not an empty folder; "x" gives ".".
      return slash == value.npos ? "." : value.substr(0, std::max<size_t>(slash, 1));
    default:
      return value;
  }
}

class expansion_t {
 public:
  expansion_t(const dovrik_parallel_job_t& job, bool quote) : job_(job), quote_(quote) {}

  void word(const word_t& word) {
    if (!job_.grouped || std::none_of(word.begin(), word.end(), is_all_columns))
      return word_once(word, 0);
    for (size_t column = 1; column <= job_.columns.size(); column++) {
      if (column > 1) shell.text(" ");
      word_once(word, column);
    }
  }

  dovrik_shell_writer_t shell;
  bool failed = false;

 private:
  void word_once(const word_t& word, size_t for_column) {
    for (const piece_t& piece : word) {
      // A token's own number wins over the column of the repetition: "{1}-{}" with a and b gives
      // "a-a a-b".
      const size_t column = piece.column ? piece.column : for_column;
      if (piece.change == TEXT)
        shell.text({&piece.text, 1});
      else if (piece.change == JOB_NUMBER || piece.change == SLOT)
        shell.text(std::to_string(piece.change == SLOT ? job_.slot : job_.seq));
      else if (column == 0)
        all_columns(piece.change);
      else if (column <= job_.columns.size())
        value(changed(job_.columns[column - 1], piece.change));
    }
  }

  // The change applies to the joined columns; what it leaves of each is a value of its own.
  void all_columns(change_t change) {
    std::string whole;
    for (const std::string& column : job_.columns) whole.append(column).push_back(' ');
    if (!whole.empty()) whole.pop_back();
    const std::string_view kept = changed(whole, change);
    // This "." may be a literal outside `whole`, and the pointer subtraction below needs both in
    // one buffer.
    if (change == FOLDER && kept == ".") return value(kept);
    // The kept range is mapped back to the columns. For "a/b" and "c/d", FOLDER keeps "a/b c",
    // bytes 0 to 5: the first column gives "a/b", the second, from byte 4, gives "c". BASE keeps
    // just "d", and the first column drops out.
    const size_t from = kept.data() - whole.data(), to = from + kept.size();
    size_t start = 0;
    for (const std::string& column : job_.columns) {
      const size_t first = std::max(start, from), end = std::min(start + column.size(), to);
      if (start > from && start <= to) shell.text(" ");
      // Equal bounds pass as well, so an empty column is still written as a value.
      if (first <= end) value(std::string_view(whole).substr(first, end - first));
      start += column.size() + 1;
    }
  }

  void value(std::string_view value) {
    if (quote_)
      failed |= !shell.value(value);
    else
      shell.text(value);
  }

  const dovrik_parallel_job_t& job_;
  const bool quote_;
};

}  // namespace

std::string dovrik_parallel_foreign_token(std::string_view text) {
  for (size_t at = 0; (at = text.find('{', at)) != text.npos; at++) {
    const std::string_view rest = text.substr(at);
    if (rest.starts_with("{=")) {
      // Without an end mark the opening alone is returned, so the result is still not empty.
      const size_t end = rest.find("=}", 2);
      return end == rest.npos ? "{=" : std::string(rest.substr(0, end + 2));
    }
    // Finds a negative column with marks on either side, such as "{-1}" or "{/-2.}". At least one
    // digit is needed, so "{-}" passes as text.
    const size_t digits = rest.find_first_not_of("./", 1);
    if (digits == rest.npos || rest[digits] != '-') continue;
    const size_t mark = std::min(rest.find_first_not_of("0123456789", digits + 1), rest.size());
    const size_t end = rest.find_first_not_of("./", mark);
    if (mark > digits + 1 && end != rest.npos && rest[end] == '}')
      return std::string(rest.substr(0, end + 1));
  }
  return "";
}

dovrik_parallel_template_t dovrik_parallel_parse(std::string_view text,
                                                 std::span<const std::string> names) {
  const word_t pieces = read_pieces(text, names);
  dovrik_parallel_template_t pattern = {read_words(pieces)};
  for (const piece_t& piece : pieces) {
    pattern.has_token |= piece.change != TEXT;
    pattern.has_slot |= piece.change == SLOT;
  }
  return pattern;
}

int dovrik_parallel_expand(const dovrik_parallel_template_t& pattern,
                           const dovrik_parallel_job_t& job, bool quote, std::string* out) {
  expansion_t expansion(job, quote);
  for (const word_t& word : pattern.words) expansion.word(word);
  // `out` keeps its old content on failure.
  if (expansion.failed) return -EINVAL;
  *out = expansion.shell.written();
  return 0;
}
