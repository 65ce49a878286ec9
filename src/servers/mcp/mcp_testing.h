// servers/mcp/mcp_testing.h — what the tests of tool servers share.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <string>
#include <utility>

#include "selftest/tap.h"
#include "tools/tool.h"

// The command that runs this program as a tool server; see mcp_test.cpp for its modes.
inline std::string dovrik_mcp_test_server(const char* mode = "") {
  char program[4096];
  dovrik_test_bin_path(program, sizeof program);
  return std::string("'") + program + "' selftest --mock-server " + mode;
}

// A context in which every call is approved.
inline dovrik_tool_ctx_t dovrik_mcp_test_context() {
  dovrik_tool_ctx_t ctx = {};
  ctx.perm.auto_approve = true;
  return ctx;
}

// Collects what is written to `stderr` while it lives.
class dovrik_mcp_test_complaints_t {
 public:
  dovrik_mcp_test_complaints_t() : saved_(std::exchange(stderr, open_memstream(&text_, &size_))) {}
  ~dovrik_mcp_test_complaints_t() {
    fclose(std::exchange(stderr, saved_));
    free(text_);
  }
  bool has(const char* words) const {
    fflush(stderr);
    return std::string(text_, size_).find(words) != std::string::npos;
  }

 private:
  char* text_ = nullptr;
  size_t size_ = 0;
  FILE* saved_;
};
