#include "subcmd_gnu/command.h"

#include <sys/resource.h>
#include <sys/wait.h>
#include <sys/xattr.h>

#include "selftest/shell.h"
#include "selftest/tap.h"

namespace {

// Names, modes and contents of the files in the working folder.
std::string folder() {
  int code;
  return dovrik_test_shell("for f in *; do stat --printf '%n %a ' $f; cat $f; done", &code);
}

// How a child ends that runs `work`: its exit code, or the negative signal.
template <class Work>
int in_child(Work work) {
  fflush(stdout);
  const pid_t child = fork();
  if (child == 0) _exit(work());
  int status;
  waitpid(child, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

int replace(const std::string& name, std::string_view content, bool overwrite = true) {
  dovrik_command_replacement_t successor;
  if (const int error = successor.open(name)) return error;
  successor.out().write(content);
  return successor.commit(overwrite);
}

}  // namespace

int test_command() {
  dovrik_test_plan(7);
  dovrik_test_write_file("f", "old");
  chmod("f", 0751);

  const int killed = in_child([] {
    signal(SIGTERM, SIG_DFL);
    dovrik_command_replacement_t first, second;
    if (first.open("f") == 0 && second.open("g", ".XXXXXX") == 0) raise(SIGTERM);
    return 0;
  });
  dovrik_test_ok(killed == -SIGTERM && folder() == "f 751 old", "a signal leaves no temporary");

  const int full = in_child([] {
    signal(SIGXFSZ, SIG_IGN);
    const rlimit two_bytes = {2, 2};
    setrlimit(RLIMIT_FSIZE, &two_bytes);
    return -replace("f", "too long");
  });
  dovrik_test_ok(full == EFBIG && folder() == "f 751 old", "a failed write keeps the old file");

  const int replaced = in_child([] {
    return replace("f", "unasked", false) != -EEXIST || replace("f", "new") != 0 ||
           replace("/dev/null", "") != -EINVAL;
  });
  dovrik_test_ok(replaced == 0 && folder() == "f 751 new", "only files are replaced, mode kept");

  constexpr char attributes[] = "extended attributes, an access list among them, are kept";
  if (setxattr("f", "user.note", "x", 1, 0) != 0)
    dovrik_test_skip(attributes, "the file system has none");
  else
    dovrik_test_ok(in_child([] { return -replace("f", "newer"); }) == 0 &&
                       getxattr("f", "user.note", nullptr, 0) == 1,
                   attributes);

  dovrik_test_ok(in_child([] { return -replace(std::string(255, 'n'), ""); }) == 0,
                 "the longest name has a temporary too");

  dovrik_command_reader_t reader;
  std::string text;
  dovrik_test_ok(reader.open("/proc/self/status") == 0 && reader.read_all(&text, 1 << 20) == 0 &&
                     text.starts_with("Name:"),
                 "a file that claims to be empty is read");
  dovrik_test_ok(reader.open("/dev/zero") == 0 && reader.read_all(&text, 100000) == -EFBIG &&
                     reader.open(".") == -EISDIR,
                 "endless input and folders are refused");
  return dovrik_test_done();
}
