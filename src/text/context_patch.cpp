#include "text/context_patch.h"

#include <algorithm>
#include <cstring>

#include "base/buffer.h"
#include "base/split.h"
#include "base/utf8.h"
#include "text/edit_match.h"

namespace {

using op_t = dovrik_context_patch_op_t;
using std::string_view;

constexpr size_t max_line = 8191;

constexpr string_view begin_mark = "*** Begin Patch", end_mark = "*** End Patch";
constexpr string_view headers[] = {
    "*** Add File: ", "*** Delete File: ", "*** Update File: "};  // in the order of the kinds

bool is_header(string_view line) {
  return std::any_of(std::begin(headers), std::end(headers),
                     [&](string_view header) { return line.starts_with(header); });
}

bool read_path(string_view line, string_view header, std::string* path) {
  if (!line.starts_with(header)) return false;
  line.remove_prefix(header.size());
  *path = line.substr(0, line.find_last_not_of(" \r") + 1);  // none: npos + 1 is 0
  return true;
}

class parser_t {
 public:
  std::vector<op_t> ops;

  // False for a line that means nothing where it stands. `whole` includes its line end.
  bool take(string_view line, string_view whole) {
    std::string path;
    for (size_t kind = 0; kind < std::size(headers); kind++) {
      if (!read_path(line, headers[kind], &path)) continue;
      ops.push_back({op_t::kind_t(kind), path});
      in_hunk_ = false;
      empty_lines_ = 0;
      return is_path(path);
    }
    if (line == "*** End of File" || line == begin_mark) return true;
    if (ops.empty()) return line.find_first_not_of(" \t\r") == line.npos;
    op_t& op = ops.back();
    if (read_path(line, "*** Move to: ", &path)) {
      op.move_path = path;
      return is_path(path) && op.kind == op_t::UPDATE;
    }
    if (line.starts_with("@@")) {
      in_hunk_ = false;
      return true;
    }
    if (op.kind == op_t::ADD) return add_line(line, &op.content);
    if (!line.empty() && line != "\r" && line.find_first_of(" -+") != 0) return false;
    if (op.kind == op_t::DELETE) return true;
    if (!in_hunk_) op.hunks.push_back(whole);
    const char* start = op.hunks.back().data();
    op.hunks.back() = {start, size_t(whole.data() + whole.size() - start)};
    in_hunk_ = true;
    return true;
  }

 private:
  static bool is_path(const std::string& path) {
    return !path.empty() && path.find('\0') == path.npos;
  }

  // Empty lines count only between others: around them they just set the operation apart.
  bool add_line(string_view line, std::string* content) {
    if (line.empty()) {
      empty_lines_ += !content->empty();
      return true;
    }
    content->append(empty_lines_, '\n').append(line.substr(1)) += '\n';
    empty_lines_ = 0;
    return line[0] == '+';
  }

  bool in_hunk_ = false;
  size_t empty_lines_ = 0;
};

std::string with_crlf(string_view text) {
  dovrik_buffer_t out;
  dovrik_match_append_crlf(&out, text);
  return std::string(out.view());
}

// From the best fit to the worst.
enum fit_t {
  whole_lines,
  but_last_empty_line,  // which may only have been meant to set the hunk apart
  inside_lines
};

struct match_t {
  size_t at, length;
  bool starts_line, ends_line;
};

// The size of the line end that the text begins with.
size_t leading_line_end(string_view text) {
  return text.starts_with('\n') ? 1 : text.starts_with("\r\n") ? 2 : 0;
}

bool is_line_start(string_view before) {
  return before.empty() || before.back() == '\n' || before == DOVRIK_UTF8_MARK;
}

// Adds the places where `block`, which lacks its last line end, fits that well; at most two.
void find(string_view text, string_view block, fit_t fit, std::vector<match_t>* found) {
  if ((fit == but_last_empty_line && !block.ends_with('\n')) ||
      (fit == inside_lines && block.empty()))
    return;
  for (size_t at = 0; at < text.size() && found->size() < 2; at++) {
    const void* hit = memmem(text.data() + at, text.size() - at, block.data(), block.size());
    if (!hit) return;
    at = size_t(static_cast<const char*>(hit) - text.data());
    const string_view before = text.substr(0, at), after = text.substr(at + block.size());
    const bool starts_line = is_line_start(before);
    const size_t line_end = leading_line_end(after);
    if (before.ends_with('\r') && block.starts_with('\n')) continue;  // half a line end
    if (fit == inside_lines || (fit == but_last_empty_line && starts_line)) {
      // An empty first line that has found the end of the line before: whole lines may follow.
      const size_t own_end = !starts_line && leading_line_end(block) ? line_end : 0;
      found->push_back({at, block.size() + own_end, starts_line, own_end > 0});
      continue;
    }
    if (fit == whole_lines && starts_line && (line_end || after.empty()))
      found->push_back({at, block.size() + line_end, true, line_end > 0});
    at = std::min(text.find('\n', at), text.size());
  }
}

// Whether lines are only added or only deleted at one end of a hunk, whose marks these are. What
// else stands in the old line there would then come to stand in another one.
bool is_loose(string_view marks) {
  return (marks.find('+') == marks.npos) != (marks.find('-') == marks.npos);
}

// Lets the match begin with its line. What that adds are blanks, or the answer is false.
bool take_indent(string_view text, match_t* match, string_view* indent) {
  const string_view before = text.substr(0, match->at);
  const size_t start = before.find_last_not_of(" \t") + 1;  // none: npos + 1 is 0
  *indent = before.substr(start);
  *match = {start, match->length + indent->size(), true, match->ends_line};
  return is_line_start(before.substr(0, start));
}

// The same for the end of its last line.
bool take_tail(string_view text, match_t* match, string_view* tail) {
  const string_view after = text.substr(match->at + match->length);
  *tail = after.substr(0, after.find_first_not_of(" \t"));
  const string_view rest = after.substr(tail->size());
  const size_t line_end = leading_line_end(rest);
  match->length += tail->size() + line_end;
  match->ends_line = line_end > 0;
  return line_end || rest.empty();
}

// By the line that holds `at`; for a last line without an end, by the one before.
bool ends_in_crlf(string_view text, size_t at) {
  size_t end = text.find('\n', at);
  if (end == text.npos) end = text.rfind('\n');
  return end != text.npos && end > 0 && text[end - 1] == '\r';
}

}  // namespace

dovrik_context_patch_t dovrik_context_patch_parse(string_view text) {
  parser_t parser;
  auto result = [&](std::string error) {
    return dovrik_context_patch_t{std::move(parser.ops), std::move(error)};
  };
  bool begun = false, ended = false;
  for (size_t number = 1; !text.empty(); number++) {
    const string_view rest = text, line = dovrik_take_until(&text, '\n');
    if (!ended && line.size() > max_line) return result("patch line exceeds 8191 bytes");
    ended |= line == end_mark;
    if (begun && (ended ? is_header(line) : !parser.take(line, rest.substr(0, line.size() + 1))))
      return result("line " + std::to_string(number) +
                    " is malformed: operations begin with '*** Add File: ', '*** Delete File: ' or "
                    "'*** Update File: ' and a path, all before '*** End Patch'; '*** Move to: ' "
                    "belongs to an update; each line of an added file has a leading '+', each "
                    "line of a hunk a leading ' ', '-' or '+'");
    begun |= !ended && line == begin_mark;
  }
  return result(!begun               ? "missing '*** Begin Patch' header"
                : !ended             ? "missing '*** End Patch' footer"
                : parser.ops.empty() ? "no file operations"
                                     : "");
}

int dovrik_tools_context_patch_apply_hunk(std::string* text, string_view hunk,
                                          std::string* old_block) {
  std::string from, to, marks;
  size_t first_old = 0, last_old = 0;  // where in `to` the one begins and the other ends
  while (!hunk.empty()) {
    string_view line = dovrik_take_until(&hunk, '\n');
    char mark = ' ';
    if (!line.empty() && line != "\r") mark = line[0], line.remove_prefix(1);
    marks += mark;
    if (from.empty()) first_old = to.size();
    if (mark == ' ' || mark == '-') from.append(line) += '\n';
    if (mark == ' ' || mark == '+') to.append(line) += '\n';
    if (mark == ' ') last_old = to.size() - 1;
  }
  old_block->clear();
  if (from.empty()) return DOVRIK_CONTEXT_HUNK_NOT_FOUND;
  from.pop_back();
  *old_block = from;

  const std::string crlf_from = with_crlf(from);
  std::vector<match_t> found;
  for (const fit_t fit : {whole_lines, but_last_empty_line, inside_lines}) {
    find(*text, from, fit, &found);
    if (crlf_from != from) find(*text, crlf_from, fit, &found);
    if (!found.empty()) break;
  }
  if (found.empty()) return DOVRIK_CONTEXT_HUNK_NOT_FOUND;
  if (found.size() > 1) return DOVRIK_CONTEXT_HUNK_AMBIGUOUS;
  match_t match = found[0];
  // An empty first or last line has found a line end, not a part of a line.
  const string_view all = marks;
  const bool first_moves = is_loose(all.substr(0, all.find(' '))) && !leading_line_end(from);
  const bool last_moves =
      is_loose(all.substr(all.rfind(' ') + 1)) && !from.ends_with('\n') && !match.ends_line;
  string_view indent, tail;
  if ((first_moves && !take_indent(*text, &match, &indent)) ||
      (last_moves && !take_tail(*text, &match, &tail))) {
    *old_block = text->substr(found[0].at, found[0].length);
    return DOVRIK_CONTEXT_HUNK_CUT_LINE;
  }
  if (marks.back() == '+') to.insert(last_old, tail);
  if (marks.front() == '+') to.insert(first_old, indent);
  const string_view old = string_view(*text).substr(match.at, match.length);
  if (!match.ends_line && !to.empty()) to.pop_back();
  // An empty first or last line may have found just the line end of its neighbour, which must stay.
  if (!match.ends_line && old.ends_with('\n') && !to.ends_with('\n') &&
      !(to.empty() && match.starts_line))
    to += '\n';
  if (!match.starts_line && leading_line_end(old) && !leading_line_end(to)) to.insert(0, 1, '\n');
  text->replace(match.at, match.length, ends_in_crlf(*text, match.at) ? with_crlf(to) : to);
  return 0;
}
