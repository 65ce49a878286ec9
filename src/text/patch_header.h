// text/patch_header.h — what the lines in front of a patch's hunks say about a file.
#pragma once

#include <string>
#include <string_view>

// The rest of a line behind "--- ", "+++ " or "*** ".
struct dovrik_patch_label_t {
  std::string name;
  bool at_epoch;  // the time stamp with which `diff -N` marks an absent file
};
dovrik_patch_label_t dovrik_patch_read_label(std::string_view rest);

// A name as a header or a message can hold it: in C's quotes when it has a control character, a
// blank at an end or a quote in front.
std::string dovrik_patch_quote_name(std::string_view name);

// git's "diff --git" line and those that follow it.
struct dovrik_patch_git_header_t {
  std::string old_name, new_name;  // with their prefixes
  bool is_new = false, is_deleted = false, sets_mode = false;
  const char* unsupported = nullptr;

  explicit dovrik_patch_git_header_t(std::string_view names);  // the rest of the first line
  bool take(std::string_view line);  // false: the line is no part of the header
};
