// subcmd_gnu/text/patch_files.h — applies the sections of a patch to files: finds each target, and
// writes results, backups and rejects.
#pragma once

#include <map>
#include <set>
#include <string>

#include "subcmd_gnu/command.h"
#include "text/patch.h"

constexpr dovrik_command_t dovrik_patch_command = {"patch", 2};

struct dovrik_patch_cli_opts_t {
  int strip = 1, fuzz = 2, format = DOVRIK_PATCH_AUTO;
  bool reverse = false, force = false, batch = false, forward = false;
  bool ignore_whitespace = false, merge = false;
  bool dry_run = false, remove_empty = false, verbose = false, quiet = false;
  bool backup = false, backup_if_mismatch = false, no_backup_if_mismatch = false;
  const char* target = nullptr;  // in place of the names in the patch
  const char* output = nullptr;
  const char* reject_file = nullptr;
  const char* ifdef = nullptr;
  const char* backup_prefix = nullptr;
  const char* backup_suffix = nullptr;  // ".orig", unless there is a prefix
  std::string_view version_control;
};

class dovrik_patch_files_t {
 public:
  explicit dovrik_patch_files_t(const dovrik_patch_cli_opts_t& opts);

  // 0 applied; 1 hunks were rejected, in conflict or already there, or a file to remove holds more;
  // 2 trouble. All is reported.
  int apply(const dovrik_patch_file_t& section);

  // Prints the closing line of a run with this status.
  void summarise(int status);

 private:
  std::string find_target(const dovrik_patch_file_t& section) const;
  int patch_text(const dovrik_patch_file_t& section, const std::string& target,
                 const std::string& text, const dovrik_diff_lines_t& lines, bool exists);
  void save_rejects(const dovrik_patch_file_t& section, const std::string& target,
                    const dovrik_diff_result_t& rejects, dovrik_arena_t* arena);
  int back_up(const std::string& target, const std::string& text);
  std::string backup_name(const std::string& target) const;
  int store(const std::string& target, const dovrik_diff_pieces_t& result, bool removes);

  const dovrik_patch_cli_opts_t& o_;
  dovrik_fd_writer_t standard_error_{STDERR_FILENO};
  dovrik_fd_writer_t& news_;  // gives way when the result goes to standard output
  std::string name_;          // of the target at hand, for messages
  std::set<std::string> backed_up_;
  std::map<std::string, std::string> rejects_;  // by the name of their file
  int rejected_ = 0;
};
