#include "packs/commands/bash_output.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "base/utf8.h"
#include "tools/tool_output.h"

namespace {

constexpr size_t max_line = 2000, max_tail = 8192;
constexpr char esc = 27, bel = 7;

bool strips_ansi() {
  static const bool on = dovrik_tools_switched_on("DOVRIK_BASH_STRIP_ANSI");
  return on;
}

// Where the escape sequence that starts at `at` ends.
size_t escape_end(std::string_view text, size_t at) {
  if (at + 1 >= text.size()) return text.size();
  const char kind = text[at + 1];
  at += 2;
  if (kind == '[') {
    while (at < text.size() && (text[at] < '@' || text[at] > '~')) at++;
    return std::min(at + 1, text.size());
  }
  if (!kind || !strchr("]^_PX", kind)) return at;
  for (; at < text.size(); at++) {
    if (text[at] == bel) return at + 1;
    if (text[at] == esc && at + 1 < text.size() && text[at + 1] == '\\') return at + 2;
  }
  return at;
}

}  // namespace

void dovrik_bash_strip_ansi(char* buf, size_t* len) {
  const std::string_view text(buf, *len);
  size_t to = 0;
  for (size_t from = 0; from < text.size();) {
    const size_t end = std::min(text.find(esc, from), text.size());
    memmove(buf + to, buf + from, end - from);
    to += end - from;
    from = end < text.size() ? escape_end(text, end) : end;
  }
  *len = to;
  buf[to] = '\0';
}

void dovrik_bash_clean_output(char* buf, size_t* len) {
  if (strips_ansi()) dovrik_bash_strip_ansi(buf, len);
  dovrik_tools_sanitize_terminal(buf, len);
}

std::string dovrik_bash_cut_lines(const char* text, size_t len) {
  std::string out;
  out.reserve(len);
  for (std::string_view rest(text, len); !rest.empty();) {
    const std::string_view line = rest.substr(0, rest.find('\n'));
    const size_t whole = std::min(line.size() + 1, rest.size());
    if (line.size() <= max_line) {
      out += rest.substr(0, whole);
    } else {
      out += line.substr(0, dovrik_utf8_safe_len_n(line.data(), line.size(), max_line));
      out += "[dovrik-truncated: kind=line bytes=2000]\n";
    }
    rest.remove_prefix(whole);
  }
  return out;
}

void dovrik_bash_tail_t::add(const char* data, size_t len) {
  bytes_.append(data, len);
  if (bytes_.size() <= 2 * max_tail) return;
  bytes_.erase(0, bytes_.size() - max_tail);
  cut_ = true;
}

std::string dovrik_bash_tail_t::text() const {
  std::string_view tail = bytes_;
  if (cut_ || tail.size() > max_tail) {
    tail.remove_prefix(tail.size() - std::min(tail.size(), max_tail));
    while (!tail.empty() && (tail[0] & 0xC0) == 0x80) tail.remove_prefix(1);
    const size_t line_end = tail.find('\n');
    if (line_end + 1 < tail.size() && line_end != tail.npos) tail.remove_prefix(line_end + 1);
  }
  std::string text(tail);
  size_t len = text.size();
  dovrik_bash_clean_output(text.data(), &len);
  text.resize(len);
  return text;
}
