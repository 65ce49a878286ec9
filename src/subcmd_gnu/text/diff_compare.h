// subcmd_gnu/text/diff_compare.h — compares two files or two trees and prints what differs.
//
// Results are diff's exit codes: 0 the same, 1 different, 2 trouble, which has been reported.
#pragma once

#include <string>
#include <vector>

#include "subcmd_gnu/command.h"
#include "text/diff_format.h"

struct dovrik_regex_t;

constexpr dovrik_command_t dovrik_diff_command = {"diff", 2};

struct dovrik_diff_cli_opts_t {
  enum format_t { normal, unified, context, ed, rcs, ifdef };
  format_t format = normal;
  int context_lines = 3;
  dovrik_diff_format_opts_t layout = {};
  const char* ifdef_name = nullptr;
  const char* group_formats[8] = {};  // in the order of dovrik_diff_format_groups
  bool group_formats_set = false;
  bool brief = false, report_identical = false, text = false, color = false;

  dovrik_diff_normalize_opts_t normalisation = {};
  bool ignore_blank_lines = false;
  std::vector<dovrik_regex_t*> ignored_lines;
  dovrik_regex_t* function_line = nullptr;

  bool recursive = false;
  bool absent_is_empty[2] = {};  // on the old side, on the new side
  std::vector<std::string> exclude_patterns;
  std::string command_line = "diff";  // with the options: stands above each file's diff in a walk
};

struct dovrik_diff_cli_side_t {
  std::string path;             // "-" is standard input
  const char* label = nullptr;  // shown in place of name and time
  bool absent = false;          // compared as an empty file from the epoch
};

int dovrik_diff_cli_compare_files(const dovrik_diff_cli_side_t& old_side,
                                  const dovrik_diff_cli_side_t& new_side,
                                  const dovrik_diff_cli_opts_t& opts);

// Walks both folders in the order of their names, and stops at the first trouble.
int dovrik_diff_cli_compare_dirs(const dovrik_diff_cli_side_t& old_side,
                                 const dovrik_diff_cli_side_t& new_side,
                                 const dovrik_diff_cli_opts_t& opts);
