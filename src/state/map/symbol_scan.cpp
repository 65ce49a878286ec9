// Most languages open a definition with a keyword, perhaps behind modifiers: a table says which.
// The C family and the methods of JavaScript have none; there a name and a list in parentheses
// define a function when a body follows.
#include "state/map/symbol_scan.h"

#include <algorithm>

namespace {

using text_t = std::string_view;

constexpr size_t max_line = 512;   // bytes of a line in which a definition must begin
constexpr size_t max_list = 2048;  // of a list in brackets
constexpr size_t max_name = 200;

// Is the word one of those that the list has between blanks?
bool is_among(text_t word, text_t list) {
  if (word.empty()) return false;
  for (size_t at = 1; (at = list.find(word, at)) != list.npos; at++)
    if (list[at - 1] == ' ' && list[at + word.size()] == ' ') return true;
  return false;
}

// A place in the text. Beyond the end it reads NULs.
struct cursor_t {
  text_t rest;

  char peek(size_t ahead = 0) const { return ahead < rest.size() ? rest[ahead] : 0; }
  void skip(size_t count) { rest.remove_prefix(std::min(count, rest.size())); }
  bool at_line_end() const { return peek() == '\n' || peek() == '\r' || peek() == 0; }
  void skip_blanks() {
    while (peek() == ' ' || peek() == '\t') skip(1);
  }
  bool take(text_t mark) {
    if (!rest.starts_with(mark)) return false;
    skip(mark.size());
    skip_blanks();
    return true;
  }

  // `also` are further bytes that belong to it.
  text_t word(text_t also = "") {
    size_t n = 0;
    while (n < rest.size() &&
           (dovrik_symbol_is_name_byte(rest[n]) || also.find(rest[n]) != also.npos))
      n++;
    const text_t found = rest.substr(0, n);
    skip(n);
    skip_blanks();
    return found;
  }
  text_t next_word() const { return cursor_t(*this).word(); }

  // Goes behind the list that opens here. The bound on nesting keeps a text of nothing but openings
  // from being read again for each of its lines.
  bool skip_list(char open, char close) {
    if (peek() != open) return false;
    int depth = 0;
    for (size_t i = 0; i < std::min(rest.size(), max_list) && depth < 8; i++) {
      depth += (rest[i] == open) - (rest[i] == close);
      if (depth > 0) continue;
      skip(i + 1);
      skip_blanks();
      return true;
    }
    return false;
  }
};

bool found(text_t name, const char* kind, dovrik_symbol_t* out) {
  if (name.empty() || name.size() > max_name || (name[0] >= '0' && name[0] <= '9')) return false;
  *out = {name, kind};
  return true;
}

// Behind a parameter list or a type's name: does a body open, with nothing but qualifiers, bases, a
// result type or initialisers before it?
bool body_follows(cursor_t c) {
  bool lists = false;  // commas are part of it
  bool blank_line = false;
  for (int lines = 0, steps = 0; lines < 5 && steps < 200; steps++) {
    c.skip_blanks();
    const char next = c.peek();
    if (next == '{') return true;
    if (next == '\n' && blank_line) return false;
    if (next != '\r') blank_line = next == '\n';
    if (c.rest.starts_with("//")) {
      c.skip(std::min(c.rest.substr(0, max_line).find('\n'), max_line));
    } else if (next == '(') {
      if (!c.skip_list('(', ')')) return false;
    } else if (dovrik_symbol_is_name_byte(next)) {
      lists |= c.word() == "throws";
    } else {
      lists |= next == ':' || next == '<';
      lines += next == '\n';
      if (next == ',' ? !lists : text_t(":<>-&*[]|?.\r\n").find(next) == text_t::npos) return false;
      c.skip(1);
    }
  }
  return false;
}

// "TYPE name(…) {". Where `needs_type` is set, "name(…) {" is a loop made by a macro or the like.
bool callable(cursor_t c, bool needs_type, const char* kind, dovrik_symbol_t* out) {
  constexpr text_t statements =
      " if else for foreach while switch case do return new throw catch try using lock sizeof "
      "typedef await yield function synchronized ";
  const char* const limit = c.rest.data() + std::min(c.rest.size(), max_line);
  const text_t line = c.rest.substr(0, max_line);
  if (line.substr(0, line.find('\n')).find('(') == line.npos) return false;
  text_t first, name;
  int words = 0;
  while (c.rest.data() < limit) {
    const char next = c.peek();
    if (dovrik_symbol_is_name_byte(next) || next == '~') {
      name = c.word(":~");
      if (words++ == 0) first = name;
    } else if (next == '(') {
      if (!c.skip_list('(', ')')) return false;
      if (name.starts_with("__") && words > 1 && dovrik_symbol_is_name_byte(c.peek()) &&
          !c.rest.starts_with("__") && !c.rest.starts_with("const"))
        continue;  // an attribute with arguments
      // In a script, a call needs no ";", and the next statement may open a block.
      if (words == 1 && text_t(kind) == "method" && c.peek() != '{' && c.peek() != ':')
        return false;
      return (words > 1 || !needs_type) && (body_follows(c) || (words > 1 && c.take("=>"))) &&
             !is_among(first, statements) && !is_among(name, statements) && found(name, kind, out);
    } else if (next == '<') {
      if (words == 0 || !c.skip_list('<', '>')) return false;
    } else if (words > 0 && text_t("*&[]?.").find(next) != text_t::npos) {
      name = "";
      c.skip(1);
      c.skip_blanks();
    } else {
      return false;
    }
  }
  return false;
}

// ---- What keywords alone don't tell. The cursor stands behind the line's indentation.

bool c_type(cursor_t c, dovrik_symbol_t* out) {
  text_t word = c.word();
  if (word == "using") return word = c.word(), c.peek() == '=' && found(word, "type", out);
  if (word == "template" && c.skip_list('<', '>')) word = c.word();
  const bool is_typedef = word == "typedef";
  if (is_typedef) {
    const text_t line = c.rest.substr(0, std::min(c.rest.substr(0, max_line).find('\n'), max_line));
    if (const size_t pointer = line.find("(*"); pointer != line.npos && line.find('{') == line.npos)
      return found(cursor_t{line.substr(pointer + 2)}.word(), "type", out);
    if (const size_t end = line.rfind(';'); end != line.npos) {
      size_t begin = end;
      while (begin > 0 && dovrik_symbol_is_name_byte(line[begin - 1])) begin--;
      return found(line.substr(begin, end - begin), "type", out);
    }
    word = c.word();
  }
  for (const char* kind : {"struct", "class", "union", "enum"}) {
    if (word != kind) continue;
    text_t name = c.word();
    if (name == "class" || name == "struct") name = c.word();
    // The first of two words is a mark for the linker.
    if (word == "class" && !c.next_word().empty() && c.next_word() != "final") name = c.word();
    if (c.next_word() == "final") c.word();
    const char next = c.peek();
    const bool opens = next == '{' || (next == ':' && c.peek(1) != ':') || c.at_line_end();
    if (c.at_line_end()) {  // or else it is the result type of a function in the next line
      while (c.peek() == '\r' || c.peek() == '\n') c.skip(1);
      c.skip_blanks();
      if (c.peek() != '{' && c.peek() != ':') return false;
    }
    return opens && body_follows(c) && found(name, kind, out);
  }
  return false;
}

bool cpp_line(cursor_t c, bool indented, dovrik_symbol_t* out) {
  if (c.take("#")) return c.word() == "define" && found(c.word(), "macro", out);
  if (!indented && c.take("}")) {  // the end of a typedef
    const text_t name = c.word();
    return c.peek() == ';' && !name.starts_with("__") && found(name, "type", out);
  }
  if (!dovrik_symbol_is_name_byte(c.peek())) return false;
  return c_type(c, out) || callable(c, indented, indented ? "method" : "function", out);
}

bool c_line(cursor_t c, bool indented, dovrik_symbol_t* out) {
  return !indented && cpp_line(c, false, out);
}

bool java_line(cursor_t c, bool, dovrik_symbol_t* out) {
  return callable(c, true, "method", out);
}

bool script_line(cursor_t c, bool indented, dovrik_symbol_t* out) {
  cursor_t value = c;
  text_t word = value.word();
  if (word == "export") word = value.word();
  if (!is_among(word, " const let var ")) return indented && callable(c, false, "method", out);
  const text_t name = value.word();
  const text_t line =
      value.rest.substr(0, std::min(value.rest.substr(0, max_line).find('\n'), max_line));
  value.skip(line.find("= ") == line.npos ? 0 : line.find("= "));
  if (!value.take("=")) return false;
  if (value.next_word() == "async") value.word();
  if (!value.skip_list('(', ')') && value.word() == "function") return found(name, "function", out);
  return (value.take("=>") || value.take(":")) && found(name, "function", out);
}

bool go_line(cursor_t c, bool indented, dovrik_symbol_t* out) {
  if (indented) return false;
  const text_t word = c.word();
  if (word == "func") {
    const bool method = c.skip_list('(', ')');
    return found(c.word(), method ? "method" : "function", out);
  }
  if (word != "type") return false;
  const text_t name = c.word();
  c.skip_list('[', ']');
  const text_t what = c.word();
  return found(name, what == "struct" ? "struct" : what == "interface" ? "interface" : "type", out);
}

bool rust_line(cursor_t c, bool, dovrik_symbol_t* out) {
  return c.take("macro_rules!") && found(c.word(), "macro", out);
}

bool shell_line(cursor_t c, bool, dovrik_symbol_t* out) {
  const text_t name = c.word("-:.");
  if (name == "function") return found(c.word("-:."), "function", out);
  return c.take("(") && c.take(")") && found(name, "function", out);
}

struct keyword_t {
  text_t word;
  const char* kind;
};
constexpr keyword_t keywords[] = {
    {"def", "function"},  {"fn", "function"},         {"fun", "function"},
    {"func", "function"}, {"function", "function"},   {"class", "class"},
    {"record", "class"},  {"actor", "class"},         {"object", "object"},
    {"struct", "struct"}, {"union", "union"},         {"enum", "enum"},
    {"trait", "trait"},   {"interface", "interface"}, {"protocol", "interface"},
    {"type", "type"},     {"typealias", "type"},      {"module", "module"},
};

}  // namespace

struct dovrik_language_t {
  text_t endings;   // lists as is_among takes them
  text_t defining;  // of the keywords above
  bool (*other)(cursor_t c, bool indented, dovrik_symbol_t* out) = nullptr;
  text_t name_bytes = "";  // beyond the usual ones
};

namespace {

constexpr dovrik_language_t languages[] = {
    {" c ", "", c_line},
    {" h cc cpp cxx hh hpp hxx ", "", cpp_line},
    {" py pyi ", " def class "},
    {" go ", "", go_line},
    {" js jsx mjs cjs ", " function class ", script_line},
    {" ts tsx mts cts ", " function class interface type enum ", script_line},
    {" rs ", " fn struct enum union trait type ", rust_line},
    {" java ", " class interface enum record ", java_line},
    {" cs ", " class interface enum record struct ", java_line},
    {" rb rake ", " def class module ", nullptr, "?!:"},
    {" php ", " function class interface trait enum "},
    {" swift ", " func class struct enum protocol actor typealias "},
    {" kt kts ", " fun class interface object enum typealias "},
    {" sh bash zsh ", "", shell_line},
};

constexpr text_t modifiers =
    " abstract annotation async companion const data declare default export extern external "
    "fileprivate final indirect infix inline inner internal mutating nonisolated open operator "
    "override partial private protected pub public readonly sealed static suspend tailrec unsafe "
    "value ";

bool by_keyword(const dovrik_language_t& language, cursor_t c, bool indented,
                dovrik_symbol_t* out) {
  text_t word;
  for (int words = 0;; words++) {
    const bool annotation = c.take("@");
    word = c.word();
    if (!annotation && is_among(word, language.defining)) break;
    if (words == 8 || !(annotation || is_among(word, modifiers))) return false;
    c.skip_list('(', ')');  // pub(crate)
    c.take("\"C\"");
  }
  // Of "enum class" and "class func" the second word counts.
  if (cursor_t after = c; is_among(after.word(), language.defining) && !after.next_word().empty())
    word = c.word();
  c.take("*") || c.take("&") || c.skip_list('<', '>');
  text_t name = c.word(language.name_bytes);
  while (c.take(".")) name = c.word(language.name_bytes);  // self.name, Receiver.name
  // Running text in a comment goes on with more words.
  const text_t more = c.next_word();
  if (word != "def" && !more.empty() &&
      !is_among(more, " extends implements where constructor private internal permits "))
    return false;
  const char* kind =
      std::find_if(std::begin(keywords), std::end(keywords), [&](const keyword_t& k) {
        return k.word == word;
      })->kind;
  return found(name, indented && text_t(kind) == "function" ? "method" : kind, out);
}

}  // namespace

const dovrik_language_t* dovrik_symbol_language(std::string_view file_name) {
  const size_t dot = file_name.rfind('.');
  const text_t ending = dot == file_name.npos ? "" : file_name.substr(dot + 1);
  if (ending.find(' ') != ending.npos) return nullptr;
  for (const dovrik_language_t& language : languages)
    if (is_among(ending, language.endings)) return &language;
  return nullptr;
}

bool dovrik_symbol_scan_line(const dovrik_language_t& language, std::string_view text, size_t start,
                             dovrik_symbol_t* out) {
  cursor_t c = {text.substr(start, 2 * max_list)};
  if (start == 0) c.take("\xEF\xBB\xBF");
  const bool indented = c.peek() == ' ' || c.peek() == '\t';
  c.skip_blanks();
  return (!language.defining.empty() && by_keyword(language, c, indented, out)) ||
         (language.other && language.other(c, indented, out));
}
