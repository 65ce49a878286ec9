/*
 * Runs file-changing tools through a table of cases, then checks by hand what a table row cannot
 * express. The cases share one project folder and build on each other, so their order matters: f,
 * g, v, own and h/.ssh are made by one case and used by later ones. After the table come the texts
 * shown before a copy or move, and then three deletions answered from a file that takes the place
 * of standard input.
 */
#include <fcntl.h>

#include <memory>

#include "packs/pack_testing.h"
#include "platform/shim.h"

namespace {

// A new case must leave f and g in place, as the checks after the table still use them. The byte
// count for f follows from seq 100000: 18 + 270 + 3600 + 45000 + 540000 + 7 = 588895. The octal
// mode case changes own, a link to g, and therefore looks at the mode of g.
constexpr dovrik_pack_case_t cases[] = {
    {"folders", "", "mkdir", R"({"path":"a/b"})", "Directory created", "test -d a/b"},
    {"no parent", "", "mkdir", R"({"path":"x/y","recursive":false})", "!mkdir failed"},
    {"no folder behind a link", "ln -s nowhere dangling", "mkdir", R"({"path":"dangling"})",
     "!File exists", "! test -e nowhere"},
    {"a copy loses setuid", "seq 100000 >f; chmod 4750 f", "copy_file",
     R"({"source":"f","destination":"g"})", "(588895 bytes)",
     "cmp f g && test $(stat -c %a g) = 750"},
    {"a copy does not overwrite", "", "copy_file", R"({"source":"f","destination":"g"})",
     "!destination exists"},
    {"a file that lies about its size", "", "copy_file",
     R"({"source":"/proc/version","destination":"v"})", "Copied", "cmp v /proc/version"},
    {"no pipe is copied", "mkfifo pipe", "copy_file", R"({"source":"pipe","destination":"p"})",
     "!not a regular file"},
    {"no secret is copied", "mkdir -p h/.ssh; echo k >h/.ssh/id_rsa", "copy_file",
     R"({"source":"h/.ssh/id_rsa","destination":"k"})", "!permission denied"},
    {"nor moved with its folder", "", "move_file", R"({"source":"h/.ssh","destination":"k"})",
     "!permission denied"},
    {"a copy's destination is judged", "", "copy_file", R"({"source":"f","destination":".env"})",
     "!permission denied"},
    {"a move does not overwrite", "", "move_file", R"({"source":"v","destination":"g"})",
     "!destination exists"},
    {"unless told to", "", "move_file", R"({"source":"v","destination":"g","overwrite":true})",
     "Moved", "cmp g /proc/version && ! test -e v"},
    {"a link does not replace its target", "ln -s g own", "move_file",
     R"({"source":"own","destination":"g","overwrite":true})", "!link to the destination"},
    {"a link moves", "echo s >../out; ln -s ../out link", "move_file",
     R"({"source":"link","destination":"moved"})", "Moved", "test -L moved && test -f ../out"},
    {"a link goes", "", "delete_file", R"({"file_path":"moved"})", "Deleted",
     "! test -L moved && test -f ../out"},
    {"a link outside is judged where it is", "ln -s project/f ../in", "delete_file",
     R"({"file_path":"../in"})", "!permission required", "test -L ../in"},
    {"no folder is deleted", "", "delete_file", R"({"file_path":"a"})", "!Refusing"},
    {"a dry run", "", "delete_file", R"({"file_path":"f","dry_run":true})", "[dry_run]",
     "test -f f"},
    {"an octal mode", "", "chmod", R"({"path":"own","mode":"0o640"})", " -> 0640",
     "test $(stat -c %a g) = 640"},
    {"a decimal mode", "", "chmod", R"({"path":"g","mode":"999"})", "!octal digits only"},
    {"a relative link", "", "symlink", R"({"target":"../f","link_path":"a/l"})", "created",
     "test $(readlink a/l) = ../f"},
    {"a link's place is judged", "", "symlink", R"({"target":"project/f","link_path":"../l"})",
     "!permission required"},
    {"and its target", "", "symlink", R"({"target":"../h/.ssh/id_rsa","link_path":"a/k"})",
     "!permission denied"},
};

}  // namespace

int test_fs_mutation_pack() {
  // The 2 stands for the two dovrik_test_ok calls below; raise it when adding another.
  dovrik_test_plan(std::size(cases) + 2);
  dovrik_pack_project_t project;
  project.run(cases);
  dovrik_test_ok(
      project.shown_first("copy_file", R"({"source":"f","destination":"g","overwrite":true})") ==
              "copy_file: f → g (would overwrite existing)\n" &&
          project.shown_first("move_file", R"({"source":"f","destination":"n"})") ==
              "move_file: f → n\n",
      "who is asked hears that a file would be lost");

  const dovrik_test_quiet_t quiet;
  // There are two answers for three deletions: the first is refused, the second allowed, and the
  // third must pass without reading one.
  dovrik_test_write_file("answers", "n\na\n");
  // The duplicate of descriptor 0 is kept so that the real standard input can be put back
  // afterwards.
  const dovrik_fd_t input(dup(0)), answers(open("answers", O_RDONLY | O_CLOEXEC));
  dup2(answers.get(), 0);
  // The context only borrows this table, so it has to outlive the three deletions, which share
  // what is recorded in it.
  const auto rules = std::make_unique<dovrik_perm_table_t>();
  project.ctx.perm = {.auto_approve = false,
                      .mode = DOVRIK_PERMISSION_MODE_ALLOW,
                      .rules = nullptr,
                      .rule_count = 0,
                      .session_rules = rules.get()};
  project.ctx.interactive = 1;
  const auto deletion = [&] { return project.call("delete_file", R"({"file_path":"f"})"); };
  const std::string refused = deletion(), allowed = deletion();
  // The allowed deletion removed f, so the third one needs a new file to delete.
  dovrik_test_write_file("f", "again");
  const std::string again = deletion();
  // Restoring the descriptor does not reset the stdio stream, so clearerr drops an end-of-file
  // mark left by the answers.
  dup2(input.get(), 0);
  clearerr(stdin);
  // The missing config file shows that the permission was not saved beyond the session.
  dovrik_test_ok(refused.find("cancelled") != refused.npos && allowed == "Deleted: f" &&
                     again == allowed && access(dovrik_config_path(), F_OK) != 0,
                 "a deletion asks unless it was allowed, which holds for the session alone");
  return dovrik_test_done();
}
