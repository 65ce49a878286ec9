// subcmd_gnu/text/grep_search.h — searches files and trees, and prints what grep prints.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "subcmd_gnu/text/line_reader.h"
#include "text/match/line_matcher.h"

constexpr dovrik_command_t dovrik_grep_command = {"grep", 2};

struct dovrik_grep_opts_t {
  // Which lines
  bool invert = false;
  int64_t max_count = INT64_MAX;
  char line_end = '\n';

  // What is printed
  enum report_t { lines, count, files_with_matches, files_without_match, quiet } report = lines;
  enum names_t { below_folders, always, never } names = below_folders;
  bool only_matching = false, line_number = false, byte_offset = false, initial_tab = false;
  bool null = false;  // behind names
  bool color = false, line_buffered = false, no_messages = false;
  int64_t before_context = -1, after_context = -1;  // -1: not asked for
  const char* group_separator = "--";
  const char* label = "(standard input)";

  // Which files
  enum binary_t { binary, text, without_match } binary_files = binary;
  enum folders_t { read, skip, recurse } directories = read;
  bool dereference = false, devices_skip = false;
  struct name_rule_t {
    std::string glob;
    bool includes;
  };
  std::vector<name_rule_t> name_rules;  // the last one that matches decides
  std::vector<std::string> exclude_dir;
};

class dovrik_grep_search_t {
 public:
  dovrik_grep_search_t(const dovrik_grep_opts_t& opts, dovrik_line_matcher_t& matcher);

  // A file, a folder or "-"; null for the working folder, whose names get no "./".
  void search_operand(const char* operand);

  // grep's exit code for all that was searched.
  int status() const;

 private:
  bool is_over() const;
  void report_trouble(std::string_view name, const char* why);
  bool admits_file(const char* name) const;
  bool admits_folder(const char* name) const;
  void walk(const std::string& folder, const struct stat& info);
  void visit(const std::string& path, const char* name, int type);
  void search_file(const std::string& path, int flags);
  void scan();
  const char* scan_block(std::string_view block);
  bool select(std::string_view line);
  void print_summary();

  std::string_view line_at(const char* start) const;
  const char* context_start(const char* line) const;
  void print_after_context(const char* limit);
  void print_group(std::string_view line);
  void print_line(std::string_view line, bool selected);
  void print_head(const char* at, char separator);
  void print_name(char separator);
  void print_colored(std::string_view text, const std::string& style);

  const dovrik_grep_opts_t& o_;
  dovrik_line_matcher_t& matcher_;
  dovrik_fd_writer_t& out_ = dovrik_command_stdout();
  dovrik_line_reader_t reader_;
  struct stat output_ = {};
  bool flushes_;  // after every block, for those who watch
  std::string name_style_, number_style_, offset_style_, match_style_;
  std::vector<std::pair<dev_t, ino_t>> ancestry_;
  bool any_selected_ = false, any_printed_ = false, trouble_ = false;

  // Of the file at hand
  std::string name_;
  bool shows_name_ = false, binary_matched_ = false;
  int64_t selected_ = 0, after_due_ = 0;
  std::string_view block_;
  uint64_t block_offset_ = 0;
  const char* unprinted_ = nullptr;  // where the lines begin that may still become context
  uint64_t printed_to_ = 0;          // the offset behind the last line printed
  const char* counted_ = nullptr;    // the lines before this place are in line_number_
  uint64_t line_number_ = 0;
  int number_width_ = 0;
};
