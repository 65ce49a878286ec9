/*
 * Registers user-defined servers from a scratch configuration and checks which server takes a file
 * name, then which folder counts as its project's root. The definitions and the disabled list
 * belong to the process, so the checks up to dovrik_lsp_forget_servers build on what the earlier
 * ones left behind. The later ones search upward from the working directory, which moves into a/b
 * once the marker files are written.
 */
#include "servers/lsp/lsp_servers.h"

#include <unistd.h>

#include <cerrno>

#include "selftest/tap.h"

namespace {

std::string routed(const char* path) {
  const dovrik_lsp_server_def_t* def = dovrik_lsp_route(path);
  return def ? def->id : "";
}

// The command is fixed, so a refusal can come only from the id, the extensions or the number of
// definitions.
int add(const char* id, const char* extensions) {
  const dovrik_lsp_user_def_t def = {id, "x", extensions, nullptr, nullptr};
  return dovrik_lsp_register_user(&def);
}

}  // namespace

int test_lsp_servers() {
  using words_t = std::vector<std::string>;
  dovrik_test_plan(9);
  dovrik_test_ok(routed("a/Foo.TS") == "tsserver" && routed("a.c/Makefile").empty(),
                 "a file goes by its extension, in any case");
  // The section half has no extensions and [other] is no server's, so three of five are taken. In
  // args the empty word is dropped, while the space inside "--log x" stays.
  dovrik_test_write_file(
      "config",
      "[lsp.servers.gleam]\ncmd = /opt/gleam\nextensions = .gleam, .py\n"
      "# args = no\nargs = lsp,,--log x \n[other]\ncmd = no\n"
      "[lsp.servers.half]\ncmd = x\n[lsp.servers.zls]\ncmd=zls\nextensions=.zig\n"
      "[lsp.servers.mine]\ncmd = clangd\nextensions = .c");
  dovrik_test_ok(dovrik_lsp_load_user_servers("config") == 3 && routed("a.zig") == "zls" &&
                     dovrik_lsp_route("a.gleam")->command == "/opt/gleam" &&
                     dovrik_lsp_route("a.gleam")->args == words_t{"lsp", "--log x"},
                 "sections of the configuration define servers");
  const bool builtin_wins = routed("a.py") == "pyright";
  dovrik_lsp_set_disabled(" PyRight , clangds");
  dovrik_test_ok(builtin_wins && routed("a.py") == "gleam" && routed("a.c") == "clangd",
                 "a built-in server wins until it is disabled");
  const std::string fault = dovrik_lsp_disabled_fault();
  // A command in the list stands for built-in servers only: mine also runs clangd, yet it stays
  // and takes over a.c.
  dovrik_lsp_set_disabled("pyright-langserver,gleam,clangd");
  dovrik_test_ok(routed("a.py").empty() && routed("a.c") == "mine" &&
                     dovrik_lsp_disabled_fault().empty() &&
                     fault.find(" clangds; there are clangd ") != fault.npos,
                 "its command stands for a built-in server, and what is none is named");
  // Three definitions came from the configuration, so the ids 3 to 15 bring them to 16 and the
  // next one is refused.
  int rc = 0, count = 3;
  const bool refused = add("Clangd", ".x") == -EINVAL && add("n", " , ") == -EINVAL;
  while ((rc = add(std::to_string(count).c_str(), ".x")) == 0) count++;
  dovrik_test_ok(refused && rc == -ENOMEM && count == 16, "definitions that can't be are refused");
  // Clears the disabled list too; otherwise clangd, whose args_fn is called in the last check,
  // would not be routed to.
  dovrik_lsp_forget_servers();
  dovrik_test_ok(dovrik_lsp_language_id("a.tsx") == "typescriptreact" &&
                     dovrik_lsp_language_id("a.go") == "go",
                 "each file has its own language");

  char top[4096];
  dovrik_test_write_file("go.mod", "");
  dovrik_test_write_file("build/compile_commands.json", "");
  dovrik_test_write_file("a/b/x", "");
  const bool moved = getcwd(top, sizeof top) && chdir("a/b") == 0;
  dovrik_test_ok(moved && dovrik_lsp_find_root(*dovrik_lsp_route("x.go")) == top &&
                     dovrik_lsp_find_root(*dovrik_lsp_route("x.json")).empty(),
                 "the root is the nearest folder with a marker");
  const std::string start = std::string(top) + "/a/b";
  dovrik_test_write_file("c/go.mod", "");
  const auto nearest = [&](const char* path, const char* from, size_t size) {
    // The "-" shows up in the result if a successful search writes nothing.
    char root[4096] = "-";
    const int rc = dovrik_lsp_nearest_root(path, from, root, size);
    return rc ? std::to_string(rc) : root;
  };
  // A size of 3 leaves room for two characters and the terminator. The relative "c/d" need not
  // exist.
  dovrik_test_ok(nearest("x.go", start.c_str(), 4096) == top &&
                     nearest("x.go", "c/d", 4096) == "c" &&
                     nearest("x.json", start.c_str(), 4096) == start &&
                     nearest("x.xyz", start.c_str(), 3) == start.substr(0, 2) &&
                     nearest("x.go", nullptr, 9) == "-1" && nearest("x.go", "/", 0) == "-1",
                 "a search without a marker ends where it began");
  dovrik_test_ok(dovrik_lsp_route("x.c")->args_fn() ==
                     words_t{"--background-index=true", "--log=error",
                             "--compile-commands-dir=" + std::string(top) + "/build"},
                 "clangd is told of a compilation database above");
  return dovrik_test_done();
}
