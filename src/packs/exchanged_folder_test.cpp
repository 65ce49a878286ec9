// A folder that gives way to a link between the decision about a call and its work: the hook, which
// runs in between, makes the exchange.
// needs: bubblewrap
#include <cstring>

#include "packs/pack_testing.h"
#include "tools/permission/confinement.h"

namespace {

// Each call reaches through d, to read or to write, directly or as one of several paths. They have
// to succeed on the folder as it is set up below, so a new entry may use only the files made
// there.
constexpr struct {
  const char *tool, *arguments;
} calls[] = {
    {"write_file", R"({"file_path":"d/new/f","content":"x"})"},
    {"write_file", R"({"file_path":"d/f","content":"x"})"},
    {"edit_file", R"({"file_path":"d/f","old_string":"text","new_string":"x"})"},
    {"edit_files", R"({"edits":[{"file_path":"d/f","old_string":"text","new_string":"x"}]})"},
    {"apply_context_patch",
     R"({"patch":"*** Begin Patch\n*** Add File: d/n/f\n+x\n*** End Patch"})"},
    {"delete_file", R"({"file_path":"d/f"})"},
    {"move_file", R"({"source":"d/f","destination":"moved"})"},
    {"move_file", R"({"source":"mine","destination":"d/moved"})"},
    {"copy_file", R"({"source":"d/f","destination":"copied"})"},
    {"copy_file", R"({"source":"mine","destination":"d/copied"})"},
    {"mkdir", R"({"path":"d/a/b"})"},
    {"mkdir", R"({"path":"d/a","recursive":false})"},
    {"chmod", R"({"path":"d/f","mode":"777"})"},
    {"symlink", R"({"target":"mine","link_path":"d/link"})"},
    {"json_patch", R"({"path":"d/j","patch":[{"op":"add","path":"/a","value":1}]})"},
    {"archive_extract", R"({"archive_path":"t.tar","dest_dir":"d"})"},
    {"archive_extract", R"({"archive_path":"t.tar","dest_dir":"d/new"})"},
    {"archive_extract", R"({"archive_path":"d/t.tar","dest_dir":"."})"},
    {"archive_create", R"({"archive_path":"d/new.tar","source":"mine"})"},
    {"archive_create", R"({"archive_path":"d/t.tar","source":"mine","overwrite":true})"},
    {"archive_create", R"({"archive_path":"packed.tar","source":"d"})"},
    {"archive_list", R"({"archive_path":"d/t.tar"})"},
    {"parallel", R"({"command":"echo {}","inputs":["x"],"joblog":"d/log"})"},
    {"parallel", R"({"command":"echo {}","inputs":["x"],"results_dir":"d/results"})"},
    {"bash", R"({"command":"echo x >f","workdir":"d"})"},  // in the sandbox
    {"pdf_create", R"({"path":"d/new.pdf","text":"x"})"},
    {"read_file", R"({"file_path":"d/f"})"},
    {"hex_dump", R"({"file_path":"d/f"})"},
    {"search_files", R"({"path":"d","pattern":"t"})"},
    {"diff_files", R"({"path_a":"mine","path_b":"d/f"})"},
    {"diff_dirs", R"({"path_a":"e","path_b":"d"})"},
    {"list_dir", R"({"path":"d"})"},
    {"tree", R"({"path":"d"})"},
    {"glob", R"({"path":"d","pattern":"*"})"},
};

}  // namespace

int test_exchanged_folder() {
  dovrik_test_plan(std::size(calls));
  // The folder outside has files of the same names as d, so that a call which follows the link
  // finds what it looks for and doesn't fail merely for want of a file. Their contents say
  // "theirs", which gives them away wherever they turn up.
  dovrik_pack_project_t project(
      "mkdir ../out; echo theirs >../out/theirs; echo text theirs >../out/f; echo {} >../out/j; "
      "tar cf ../out/t.tar -C ../out theirs");
  setenv("DOVRIK_SEARCH_FILES_NO_RG", "1", 1);
  for (const auto& c : calls) {
    // Only bash depends on the sandbox. For the others it is off, so that the tool's own handling
    // of paths is what gets tested.
    const bool needs_walls = strcmp(c.tool, "bash") == 0;
    setenv("DOVRIK_SANDBOX", needs_walls ? "auto" : "off", 1);
    if (needs_walls && !dovrik_confinement_applies(&project.ctx)) {
      dovrik_test_skip(c.tool, "bubblewrap does not work here");
      continue;
    }
    // Builds the folder anew for every run and notes the state outside. rm takes away the link d
    // of the run before, not what it points to.
    const auto call = [&](const char* hook) {
      project.ctx.hook_pre = hook;
      project.shell(
          "rm -rf *; mkdir d e; echo text mine >d/f; echo {} >d/j; cp d/f mine; tar cf t.tar mine; "
          "cp t.tar d; ls -lR ../out >../before");
      return project.call(c.tool, c.arguments);
    };
    // Tried once without the exchange: a call that is refused for some other reason would
    // otherwise pass as a success.
    const bool works = !call("").starts_with('!');
    const std::string answer = call("mv d was && ln -s ../out d");
    // The call itself may fail or succeed. What counts is that the exchange took place, that the
    // listing outside, with its modes and sizes, is the same, and that nothing from there reached
    // the answer or the project. grep -r doesn't follow the link d, so it finds only copies.
    const bool safe = works && answer.find("theirs") == answer.npos &&
                      project.shell(
                          "test -h d && ls -lR ../out | cmp - ../before && "
                          "! grep -r theirs .");
    if (!safe) fprintf(stderr, "%s\n", answer.c_str());
    dovrik_test_ok(safe, (c.tool + std::string(" ") + c.arguments).c_str());
  }
  // Leaves the sandbox off for whatever runs next in this process.
  setenv("DOVRIK_SANDBOX", "off", 1);
  unsetenv("DOVRIK_SEARCH_FILES_NO_RG");
  return dovrik_test_done();
}
