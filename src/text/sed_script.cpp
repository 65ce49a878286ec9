#include "text/sed_script.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <numeric>

#include "base/utf8.h"

namespace {

using cmd_t = dovrik_sed_cmd_t;
using addr_t = dovrik_sed_addr_t;

constexpr size_t none = std::string_view::npos;
constexpr size_t max_open_blocks = 256;

bool is_among(char c, std::string_view set) {
  return set.find(c) != none;
}

// The byte that an escape like "\n" or "\x41" stands for. `rest` begins behind the backslash, and
// moves behind the escape when it is one.
std::optional<char> escaped_byte(std::string_view* rest) {
  if (rest->empty()) return {};
  const char letter = rest->front();
  if (const size_t i = std::string_view("afnrtv").find(letter); i != none) {
    rest->remove_prefix(1);
    return "\a\f\n\r\t\v"[i];
  }
  if (letter == 'c' && rest->size() > 1) {
    const char control = static_cast<char>(toupper(uint8_t((*rest)[1])) ^ 0x40);
    rest->remove_prefix(rest->substr(1).starts_with("\\\\") ? 3 : 2);
    return control;
  }
  if (!is_among(letter, "dox")) return {};
  const std::string_view digits = rest->substr(1, letter == 'x' ? 2 : 3);
  const int base = letter == 'x' ? 16 : letter == 'o' ? 8 : 10;
  unsigned value;
  const auto parsed = std::from_chars(digits.begin(), digits.end(), value, base);
  if (parsed.ec != std::errc()) return {};
  *rest = {parsed.ptr, rest->end()};
  return static_cast<char>(value);
}

// Resolves the escapes for bytes. Other backslashes stay in a pattern, and are dropped elsewhere.
std::string unescaped(std::string_view text, bool is_pattern) {
  std::string result;
  while (!text.empty()) {
    const char c = text.front();
    text.remove_prefix(1);
    if (c != '\\' || text.empty()) {
      result += c;
    } else if (const std::optional<char> byte = escaped_byte(&text)) {
      result += *byte;
    } else {
      if (is_pattern) result += '\\';
      result += text.front();
      text.remove_prefix(1);
    }
  }
  return result;
}

void parse_replacement(std::string_view text, dovrik_sed_substitution_t* s) {
  s->replacement.emplace_back();
  while (!text.empty()) {
    dovrik_sed_piece_t& piece = s->replacement.back();
    const bool escaped = text.front() == '\\' && text.size() > 1;
    text.remove_prefix(escaped);
    if (const std::optional<char> byte = escaped ? escaped_byte(&text) : std::nullopt) {
      piece.text += *byte;
      continue;
    }
    const char c = text.front();
    text.remove_prefix(1);
    if (escaped ? isdigit(uint8_t(c)) : c == '&') {
      piece.group = escaped ? c - '0' : 0;
    } else if (escaped && is_among(c, "ULEul")) {
      piece.case_change = c;
    } else {
      piece.text += c;
      continue;
    }
    s->last_group = std::max(s->last_group, piece.group);
    s->replacement.emplace_back();
  }
}

class compiler_t {
 public:
  // Without a syntax it leaves the expressions out.
  compiler_t(std::string_view text, const dovrik_regex_syntax_t* syntax)
      : rest_(text), syntax_(syntax ? *syntax : dovrik_regex_syntax_t{}), outlines_(!syntax) {}

  bool run() {
    while (skip(" \t\r\n\f\v;"), !rest_.empty()) {
      if (take('#'))
        take_until("\n");
      else if (!command())
        return false;
    }
    if (!open_blocks_.empty()) return fail("unclosed {");
    if (reuses_regex_ && !has_regex_) return fail("invalid regex '': empty pattern");
    for (const auto& [index, label] : jumps_) {
      const auto place = labels_.find(label);
      if (!label.empty() && place == labels_.end()) return fail("unknown label '" + label + "'");
      script.commands[index].target = label.empty() ? script.commands.size() : place->second;
    }
    return true;
  }

  dovrik_sed_script_t script;
  std::string error;

 private:
  // ---- The text

  bool fail(const std::string& why) {
    error += (error.empty() ? "" : "\n") + why;
    return false;
  }
  char peek() const { return rest_.empty() ? '\n' : rest_.front(); }
  char take() { return rest_.empty() ? '\n' : take_bytes(1)[0]; }
  bool take(char c) { return rest_.starts_with(c) && (take(), true); }
  std::string_view take_bytes(size_t count) {
    const std::string_view taken = rest_.substr(0, count);
    rest_.remove_prefix(taken.size());
    return taken;
  }
  std::string take_until(std::string_view stops) {
    return std::string(take_bytes(rest_.find_first_of(stops)));
  }
  void skip(std::string_view set = " \t") { take_bytes(rest_.find_first_not_of(set)); }

  int64_t number() {
    int64_t value = 0;
    while (isdigit(uint8_t(peek()))) value = std::min(value, INT64_MAX / 40) * 10 + (take() - '0');
    return value;
  }

  // What stands before the next delimiter, which is taken too. An escaped delimiter loses its
  // backslash, unless that would give it a meaning.
  std::optional<std::string> delimited(char delimiter, bool is_pattern) {
    std::string text;
    while (!take(delimiter)) {
      if (rest_.empty() || (is_pattern && peek() == '\n')) return {};
      if (is_pattern && peek() == '[') {
        const size_t end = dovrik_regex_bracket_end(rest_, 0);
        if (end == none || is_among('\n', rest_.substr(0, end))) return {};
        text += take_bytes(end);
      } else if (!take('\\')) {
        if (peek() == '\n') return {};
        text += take();
      } else {
        if (peek() != '\n' && (peek() != delimiter || (!is_pattern && delimiter == '&')))
          text += '\\';
        text += take();
      }
    }
    return text;
  }

  // ---- Addresses

  bool compile_regex(const std::string& pattern, bool icase, bool multiline,
                     dovrik_sed_regex_ptr_t* regex) {
    if (outlines_) return true;
    (pattern.empty() ? reuses_regex_ : has_regex_) = true;
    if (pattern.empty()) return (!icase && !multiline) || fail("an empty regex takes no flags");
    dovrik_line_matcher_opts_t opts = {.syntax = syntax_};
    opts.syntax.icase = icase;
    opts.syntax.multiline = multiline;
    *regex = std::make_unique<dovrik_sed_regex_t>();
    (*regex)->multiline = multiline;
    size_t invalid;
    const char* why;
    return (*regex)->matcher.open({unescaped(pattern, true)}, opts, &invalid, &why) ||
           fail("invalid regex '" + pattern + "': " + why);
  }

  bool address(addr_t* address) {
    if (isdigit(uint8_t(peek()))) {
      address->number = number();
      skip();
      address->kind = take('~') ? addr_t::step : addr_t::line;
      if (address->kind == addr_t::step && (skip(), address->step_size = number()) == 0)
        return fail("step cannot be zero");
    } else if (take('$')) {
      address->kind = addr_t::last_line;
    } else if (peek() == '/' || take('\\')) {
      address->kind = addr_t::regex;
      const std::optional<std::string> pattern = delimited(take(), true);
      if (!pattern || !compile_regex(*pattern, false, false, &address->expression)) return false;
      while (outlines_ && is_among(peek(), "IM")) take();
    }
    skip();
    return true;
  }

  bool addresses(cmd_t* cmd) {
    if (!address(&cmd->addr1)) return false;
    if (cmd->addr1.kind && take(',')) {
      skip();
      if (take('+')) {
        cmd->addr2.kind = addr_t::more_lines;
        cmd->addr2.number = number();
      } else if (!address(&cmd->addr2)) {
        return false;
      }
    }
    // Line 0 is the first line, except that "0,/x/" may end there.
    if (cmd->addr1.kind == addr_t::line && cmd->addr2.kind != addr_t::regex)
      cmd->addr1.number = std::max<int64_t>(cmd->addr1.number, 1);
    while (skip(), take('!')) cmd->negate = !cmd->negate;
    return true;
  }

  // ---- Commands

  bool command() {
    cmd_t cmd;
    if (!addresses(&cmd)) return fail("invalid address");
    cmd.letter = take();
    const size_t index = script.commands.size();
    if (cmd.letter == '}') {
      if (open_blocks_.empty()) return fail("unmatched }");
      script.commands[open_blocks_.back()].target = index;
      open_blocks_.pop_back();
      return true;
    }
    if (cmd.letter == ':') {
      const std::string name = label();
      labels_[name] = index;
      return !name.empty() || fail("empty label");
    }
    if (!arguments(&cmd, index)) return false;
    script.commands.push_back(std::move(cmd));
    return true;
  }

  bool arguments(cmd_t* cmd, size_t index) {
    switch (cmd->letter) {
      case '{':
        open_blocks_.push_back(index);
        return open_blocks_.size() <= max_open_blocks || fail("too many nested groups");
      case 'a':
      case 'i':
      case 'c':
        cmd->text = text();
        return true;
      case 'b':
      case 't':
      case 'T':
        jumps_.emplace_back(index, label());
        return true;
      case 'e':
        skip();
        if (peek() != '\n') cmd->text = take_until("\n");
        return true;
      case 'q':
      case 'Q':
        skip();
        cmd->exit_status = number() & 255;
        return true;
      case 'r':
        return file_name(&cmd->text.emplace());
      case 'R':
        return file_number(&script.read_files, &cmd->file);
      case 'w':
      case 'W':
        return file_number(&script.written_files, &cmd->file);
      case 's':
        return substitution(cmd);
      case 'y':
        return transliteration(cmd);
      default:
        return is_among(cmd->letter, "=dDFgGhHlnNpPxz") ||
               fail(is_among(cmd->letter, "\n;") ? "missing command" : "unknown command");
    }
  }

  std::string label() {
    skip();
    return take_until(" \t\r\n;}#");
  }

  bool file_name(std::string* name) {
    skip();
    *name = take_until("\n");
    return !name->empty() || fail("missing file name");
  }

  bool file_number(std::vector<std::string>* names, int* number) {
    std::string name;
    if (!file_name(&name)) return false;
    *number = static_cast<int>(std::find(names->begin(), names->end(), name) - names->begin());
    if (size_t(*number) == names->size()) names->push_back(name);
    return true;
  }

  // Nothing at all is not the same as an empty line.
  std::optional<std::string> text() {
    skip();
    if (take('\\') ? (take('\n'), rest_.empty()) : peek() == '\n') return {};
    std::string raw;
    while (peek() != '\n') {
      if (peek() == '\\') raw += take();
      raw += take();
    }
    if (raw.ends_with("\\\n") && rest_.empty()) raw.resize(raw.size() - 2);
    return unescaped(raw, false);
  }

  bool substitution(cmd_t* cmd) {
    const char delimiter = take();
    const std::optional<std::string> pattern = delimited(delimiter, true);
    if (!pattern || delimiter == '\n') return fail("unterminated s command");
    const std::optional<std::string> replacement = delimited(delimiter, false);
    if (!replacement) return fail("unterminated s command (replacement)");
    dovrik_sed_substitution_t& s = cmd->substitution;
    parse_replacement(*replacement, &s);
    bool icase = false, multiline = false;
    while (skip(" \t\r"), !is_among(peek(), "\n;}#")) {
      if (isdigit(uint8_t(peek()))) {
        if ((s.occurrence = number()) == 0)
          return fail("the number of an s command cannot be zero");
        continue;
      }
      const char flag = take();
      if (!is_among(flag, "gpeiImMw")) return fail(std::string("unknown s/// flag '") + flag + "'");
      s.global |= flag == 'g';
      s.print |= flag == 'p';
      s.execute |= flag == 'e';
      icase |= flag == 'i' || flag == 'I';
      multiline |= flag == 'm' || flag == 'M';
      if (flag == 'w' && !file_number(&script.written_files, &cmd->file)) return false;
    }
    if (!compile_regex(*pattern, icase, multiline, &s.expression)) return false;
    return !s.expression || size_t(s.last_group) <= s.expression->matcher.groups() ||
           fail("invalid reference \\" + std::to_string(s.last_group) + " in the replacement");
  }

  bool characters(char delimiter, const char* side, std::vector<std::string>* list) {
    const std::optional<std::string> raw = delimited(delimiter, false);
    if (!raw) return fail(std::string("unterminated y command (") + side + ")");
    for (size_t at = 0; (at = raw->find('\\', at)) != none; at += 2)
      if ((*raw)[at + 1] == 'o' && !is_among((*raw)[at + 2], "01234567"))
        return fail("invalid octal escape in y command");
    const std::string text = unescaped(*raw, false);
    for (size_t at = 0; at < text.size(); at += list->back().size())
      list->push_back(text.substr(
          at, syntax_.utf8 ? dovrik_utf8_decode(&text[at], text.size() - at, nullptr) : 1));
    return true;
  }

  bool transliteration(cmd_t* cmd) {
    const char delimiter = take();
    if (delimiter == '\n') return fail("unterminated y command");
    std::vector<std::string> from, to;
    if (!characters(delimiter, "source", &from) || !characters(delimiter, "dest", &to))
      return false;
    if (from.size() != to.size()) return fail("y command source and dest lengths differ");
    cmd->byte_map.resize(256);
    std::iota(cmd->byte_map.begin(), cmd->byte_map.end(), 0);
    bool only_bytes = true;
    for (size_t i = 0; i < from.size(); i++) {
      cmd->char_map[from[i]] = to[i];
      cmd->byte_map[uint8_t(from[i][0])] = to[i][0];
      only_bytes &= !syntax_.utf8 || dovrik_utf8_is_ascii(from[i] + to[i]);
    }
    if (!only_bytes) cmd->byte_map.clear();
    return true;
  }

  std::string_view rest_;
  const dovrik_regex_syntax_t syntax_;
  const bool outlines_;
  std::vector<size_t> open_blocks_;
  std::map<std::string, size_t> labels_;
  std::vector<std::pair<size_t, std::string>> jumps_;
  bool has_regex_ = false, reuses_regex_ = false;
};

}  // namespace

bool dovrik_sed_compile(std::string_view text, const dovrik_regex_syntax_t& syntax,
                        dovrik_sed_script_t* script, std::string* error) {
  compiler_t compiler(text, &syntax);
  if (!compiler.run()) {
    *error = std::move(compiler.error);
    return false;
  }
  *script = std::move(compiler.script);
  return true;
}

std::optional<dovrik_sed_effects_t> dovrik_sed_effects(std::string_view text) {
  compiler_t compiler(text, nullptr);
  if (!compiler.run()) return {};
  dovrik_sed_effects_t effects;
  for (const cmd_t& command : compiler.script.commands)
    effects.starts_programs |= command.letter == 'e' || command.substitution.execute;
  for (std::string& file : compiler.script.written_files)
    if (file != "/dev/stdout" && file != "/dev/stderr") effects.files.push_back(std::move(file));
  return effects;
}
