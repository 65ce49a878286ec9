// subcmd_gnu/compress/tar_cli.h — between tar's command line (tar_cmd.cpp) and its operations
// (tar_cli_read.cpp, tar_cli_write.cpp), each of which returns the exit code.
#pragma once

#include <unistd.h>

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "archive/tar_writer.h"
#include "subcmd_gnu/command.h"

inline constexpr dovrik_command_t dovrik_tar_command = {"tar", 1};
inline constexpr dovrik_command_t dovrik_tar_usage = {"tar", 2};

// An operand or a pattern, with the options that stand before it.
struct dovrik_tar_cli_name_t {
  std::string text;
  bool anchored = true, wildcards = false, wildcards_match_slash = true;
  bool recursive = true;   // also means what is below it
  size_t directories = 0;  // how many -C stand before it

  bool is_literal() const { return anchored && !wildcards; }

  // Does it match the path as a whole, or without `anchored` some last components of it?
  bool matches(const std::string& path) const;
};

// The options on matching, as they stand at some place of the command line.
struct dovrik_tar_cli_matching_t {
  std::optional<bool> anchored, wildcards;
  bool slash = true, recursive = true;

  // Names of members are whole and literal unless told otherwise, patterns of --exclude neither.
  dovrik_tar_cli_name_t name(std::string text, bool is_member) const {
    return {std::move(text), anchored.value_or(is_member), wildcards.value_or(!is_member), slash,
            recursive};
  }
};

struct dovrik_tar_cli_opts_t {
  int (*operation)(const dovrik_tar_cli_opts_t& opts) = nullptr;
  const char* archive = "-";
  std::vector<const char*> directories;  // each from the one before it
  unsigned compressions = 0;             // a bit for each kind asked for
  bool verbose = false, keep_old_files = false, to_stdout = false;
  bool touch = false, version = false, help = false;
  bool dereference = false, one_file_system = false;
  bool keep_modes = geteuid() == 0;  // when extracting, whatever the umask
  bool has_lists = false, null_lists = false;
  long strip_components = 0;
  dovrik_tar_writer_t::overrides_t overrides;
  dovrik_tar_cli_matching_t matching;
  std::vector<dovrik_tar_cli_name_t> excludes;
  std::vector<dovrik_tar_cli_name_t> operands;  // with the names of the lists

  bool is_piped() const { return strcmp(archive, "-") == 0; }
  bool names_members() const { return !operands.empty() || has_lists; }
  std::string directory() const;  // all -C together
};

int dovrik_tar_cli_extract(const dovrik_tar_cli_opts_t& opts);
int dovrik_tar_cli_list(const dovrik_tar_cli_opts_t& opts);
int dovrik_tar_cli_compare(const dovrik_tar_cli_opts_t& opts);

int dovrik_tar_cli_create(const dovrik_tar_cli_opts_t& opts);
int dovrik_tar_cli_append(const dovrik_tar_cli_opts_t& opts);
int dovrik_tar_cli_update(const dovrik_tar_cli_opts_t& opts);
int dovrik_tar_cli_catenate(const dovrik_tar_cli_opts_t& opts);
int dovrik_tar_cli_delete(const dovrik_tar_cli_opts_t& opts);

// The kind to write, by the options or else the archive's name; -1 when options conflict.
int dovrik_tar_cli_compression(const dovrik_tar_cli_opts_t& opts);

// Does --exclude name the path, or with `recursive` a folder above it?
bool dovrik_tar_cli_is_excluded(const dovrik_tar_cli_opts_t& opts, std::string_view path);

std::string_view dovrik_tar_cli_without_end_slashes(std::string_view name);

// Says "SUBJECT: words for the code", or "interrupted", and returns 1.
int dovrik_tar_cli_fail(const char* subject, int code);

// A line of -v: on standard error while standard output carries data. It is made printable.
void dovrik_tar_cli_show(const std::string& line, bool beside_data = false);

// The operands as names of members.
class dovrik_tar_cli_names_t {
 public:
  explicit dovrik_tar_cli_names_t(const std::vector<dovrik_tar_cli_name_t>& operands);

  bool match(std::string_view member);
  bool report_missing() const;  // false when every operand has matched

 private:
  const std::vector<dovrik_tar_cli_name_t>& operands_;
  std::vector<bool> matched_;                                          // by operand
  std::unordered_map<std::string_view, std::vector<size_t>> literal_;  // lists may be long
  std::vector<std::pair<size_t, dovrik_tar_cli_name_t>> patterns_;
};
