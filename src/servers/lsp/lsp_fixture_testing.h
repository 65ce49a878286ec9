// servers/lsp/lsp_fixture_testing.h — a client whose files "*.fake" go to the server of
// lsp_testing.h, in the working directory.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <string>

#include "platform/fileio.h"
#include "platform/shim.h"
#include "selftest/tap.h"
#include "servers/lsp/lsp.h"
#include "servers/lsp/lsp_servers.h"
#include "servers/lsp/lsp_text.h"

struct dovrik_lsp_test_client_t {
  char program[4096];
  const std::string folder = std::filesystem::current_path().string() + "/";

  dovrik_lsp_test_client_t() {
    dovrik_platform_signal_install(SIGPIPE, SIG_IGN);  // as the running program has it
    dovrik_test_bin_path(program, sizeof program);
    const dovrik_lsp_user_def_t def = {"fake", program, ".fake", nullptr,
                                       "selftest,--mock-server,--lsp-mode"};
    dovrik_lsp_register_user(&def);
    dovrik_lsp_init();
  }
  ~dovrik_lsp_test_client_t() { dovrik_lsp_shutdown(); }

  // Returns the file's path.
  std::string write(const std::string& name, std::string_view content) const {
    dovrik_test_write_file(name, content);
    return folder + name;
  }
  static std::string read(const std::string& name) {
    std::string text;
    dovrik_fileio_read_text(name.c_str(), 1 << 24, &text);
    return text;
  }
  // What the server has received since the last call.
  static std::string log() {
    const std::string text = read("log");
    unlink("log");
    return text;
  }
  void reply(const std::string& method, const std::string& result) const {
    write("reply." + method, R"("result":)" + result);
  }

  // Pieces of answers.
  std::string uri(const std::string& name) const {
    return '"' + dovrik_lsp_uri_of(folder + name) + '"';
  }
  static std::string range(int from, int to) {
    return R"({"start":{"line":0,"character":)" + std::to_string(from) +
           R"(},"end":{"line":0,"character":)" + std::to_string(to) + "}}";
  }
  static std::string edits(int from, int to, const std::string& text) {
    return R"([{"range":)" + range(from, to) + R"(,"newText":")" + text + "\"}]";
  }
};
