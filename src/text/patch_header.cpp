/*
 * Turns the header lines of a patch into file names and flags, and writes names back in the quoted
 * form that it reads. Labels and git's first line both try the quoted form first; that reader
 * leaves its input untouched when it fails, so the plain reading starts from the same place. A git
 * header is built from the names on its first line and then handed the following lines, one by
 * one, until take() returns false.
 */
#include "text/patch_header.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace {

// Parallel tables: the letter at an index stands for the byte at the same index, so 'n' at 3 pairs
// with the line feed at 3.
constexpr std::string_view letters = "abfnrtv\\\"", bytes = "\a\b\f\n\r\t\v\\\"";  // of escapes

// Unsigned, so that UTF-8 bytes from 128 up don't turn negative and pass for control characters.
bool is_control(unsigned char c) {
  return c < ' ' || c == 127;
}

bool is_octal(char c) {
  return c >= '0' && c <= '7';
}

// Reads a name in C's quotes off the front. False, and nothing read, when there is none.
bool read_quoted(std::string_view* text, std::string* out) {
  const std::string_view in = *text;
  if (!in.starts_with('"')) return false;
  std::string name;
  for (size_t i = 1; i < in.size(); i++) {
    if (in[i] == '"') {
      // An escape such as \000 can yield a NUL, which would cut the name short once it is kept as
      // a C string.
      if (name.find('\0') != name.npos) return false;
      *out = std::move(name);
      text->remove_prefix(i + 1);
      return true;
    }
    if (in[i] != '\\') {
      name += in[i];
    } else if (i + 3 < in.size() && is_octal(in[i + 1]) && is_octal(in[i + 2]) &&
               is_octal(in[i + 3])) {
      name += char((in[i + 1] - '0') << 6 | (in[i + 2] - '0') << 3 | (in[i + 3] - '0'));
      i += 3;
    } else if (++i < in.size() && letters.find(in[i]) != letters.npos) {
      name += bytes[letters.find(in[i])];
    } else {
      return false;
    }
  }
  return false;
}

// The stamp is in local time, and only its newer form tells the zone.
bool is_epoch(std::string_view stamp) {
  const std::string text(stamp.substr(0, 64));
  int year, month, day, hour, minute, second, zone, end = 0;
  if (sscanf(text.c_str(), "%4d-%2d-%2d %2d:%2d:%2d%n", &year, &month, &day, &hour, &minute,
             &second, &end) != 6)
    return (text.starts_with("Thu Jan  1 ") && text.find(":00 1970") != text.npos) ||
           (text.starts_with("Wed Dec 31 ") && text.find(":00 1969") != text.npos);
  // West of Greenwich the epoch falls on the evening before.
  const bool eve = year == 1969 && month == 12 && day == 31;
  if (second != 0 || (!eve && (year != 1970 || month != 1 || day != 1))) return false;
  // Starting behind the seconds skips a fraction such as ".000000000" and finds the blank before
  // the zone.
  const size_t blank = text.find(' ', size_t(end));
  if (blank == text.npos || sscanf(text.c_str() + blank, "%5d", &zone) != 1) return true;
  // For "1969-12-31 19:00:00 -0500" both sides are -300 minutes. Division truncates toward zero,
  // so hours and minutes of the zone both carry its sign.
  return (hour - (eve ? 24 : 0)) * 60 + minute == zone / 100 * 60 + zone % 100;
}

// Unquoted names may hold blanks. Unless the file moves they differ only in their prefix, which
// makes them equally long.
size_t gap_between(std::string_view names) {
  if (names.ends_with('"')) return names.find(" \"");
  // "a/x y b/x y" has 11 bytes and its middle one, at 5, is the gap, though the first blank is at
  // 3.
  if (names.size() % 2 == 1 && names[names.size() / 2] == ' ') return names.size() / 2;
  const size_t gap = names.find(" b/");
  return gap != names.npos ? gap : names.find(' ');
}

}  // namespace

dovrik_patch_label_t dovrik_patch_read_label(std::string_view rest) {
  dovrik_patch_label_t label{};
  if (!read_quoted(&rest, &label.name)) {
    // The explicit length 3 makes the NUL one of the terminators.
    label.name = rest.substr(0, rest.find_first_of(std::string_view("\t\r\0", 3)));
    // A blank that belongs to the name has a tab behind it.
    if (!rest.substr(label.name.size()).starts_with('\t'))
      label.name.resize(label.name.find_last_not_of(' ') + 1);
  }
  const size_t tab = rest.find('\t');
  label.at_epoch = tab != rest.npos && is_epoch(rest.substr(tab + 1));
  return label;
}

std::string dovrik_patch_quote_name(std::string_view name) {
  if (std::none_of(name.begin(), name.end(), is_control) && !name.starts_with('"') &&
      !name.starts_with(' ') && !name.ends_with(' '))
    return std::string(name);
  std::string quoted = "\"";
  for (const char c : name) {
    // Named escapes go first; other control characters become three octal digits, 27 giving \033.
    if (bytes.find(c) != bytes.npos)
      quoted += {'\\', letters[bytes.find(c)]};
    else if (is_control(c))
      quoted += {'\\', char('0' + (c >> 6)), char('0' + (c >> 3 & 7)), char('0' + (c & 7))};
    else
      quoted += c;
  }
  return quoted + '"';
}

dovrik_patch_git_header_t::dovrik_patch_git_header_t(std::string_view names) {
  if (names.ends_with('\r')) names.remove_suffix(1);
  if (!read_quoted(&names, &old_name)) {
    old_name = names.substr(0, gap_between(names));
    names.remove_prefix(old_name.size());
  }
  // Drops the blank between the names; the check is needed because the rest may be empty.
  if (!names.empty()) names.remove_prefix(1);
  if (!read_quoted(&names, &new_name)) new_name = names;
}

bool dovrik_patch_git_header_t::take(std::string_view line) {
  static constexpr struct {
    std::string_view start;
    const char* kind;
  } specials[] = {{"rename from ", "rename"},       {"rename to ", "rename"},
                  {"copy from ", "copy"},           {"copy to ", "copy"},
                  {"Binary files ", "binary file"}, {"GIT binary patch", "binary file"}};
  if (line.ends_with('\r')) line.remove_suffix(1);
  for (const auto& special : specials) {
    if (!line.starts_with(special.start)) continue;
    // The first special line decides. The kinds are string literals, so the pointer outlives this
    // header.
    if (!unsupported) unsupported = special.kind;
    return true;
  }
  if (line.starts_with("new file mode ")) {
    is_new = true;
    sets_mode = !line.ends_with(" 100644");
  } else if (line.starts_with("deleted file mode ")) {
    is_deleted = true;
  } else if (line.starts_with("old mode ") || line.starts_with("new mode ")) {
    sets_mode = true;
  } else if (!line.starts_with("index ")) {
    // These lines belong to the header but carry no mode, so they skip the link test that "index "
    // lines go on to.
    return line.starts_with("similarity index ") || line.starts_with("dissimilarity index ");
  }
  // A symbolic link, or the link to a submodule's commit.
  if (!unsupported && (line.ends_with(" 120000") || line.ends_with(" 160000")))
    unsupported = "link";
  return true;
}
