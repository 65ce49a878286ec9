// subcmd_gnu/documents/pdf_command_testing.h — runs the tables of the PDF commands.
#pragma once

#include <unistd.h>

#include <string>
#include <vector>

#include "selftest/command_cases.h"

// Runs the cases among copies of the PDF files of the working folder. The installed namesakes have
// other options and words, so they take no part.
inline void dovrik_pdf_test_command(const char* name, std::span<const command_case_t> cases) {
  char here[4096];
  const std::string fixture = "cp '" + std::string(getcwd(here, sizeof here)) + "'/*.pdf .";
  std::vector<command_case_t> own(cases.begin(), cases.end());
  for (command_case_t& c : own) c.peer = false;
  dovrik_test_command_cases(name, own, fixture.c_str());
}
