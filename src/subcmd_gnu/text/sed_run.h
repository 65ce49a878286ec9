// subcmd_gnu/text/sed_run.h — runs a compiled sed script over files, to standard output or in
// place.
#pragma once

#include <span>

#include "subcmd_gnu/command.h"
#include "subcmd_gnu/text/sed_edit.h"

constexpr dovrik_command_t dovrik_sed_command = {"sed", 4};

struct dovrik_sed_opts_t {
  dovrik_sed_text_opts_t text;
  bool quiet = false, separate = false, unbuffered = false;
  bool in_place = false, follow_symlinks = false;
  std::string backup_suffix;  // empty: no backup
  size_t line_length = 70;
};

// Returns sed's exit code: that of "q", 1 for a fault of the script, 2 when an input couldn't be
// opened, 4 when reading or writing failed. Standard output is left to be flushed.
int dovrik_sed_run(dovrik_sed_script_t& script, std::span<const char* const> files,
                   const dovrik_sed_opts_t& opts);
