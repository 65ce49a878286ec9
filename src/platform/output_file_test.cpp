#include "platform/output_file.h"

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
  dovrik_output_file_t successor;
  if (const int error = successor.replace(name)) return error;
  successor.out().write(content);
  return successor.commit(overwrite);
}

int write_named(const char* name, std::string_view content) {
  dovrik_output_file_t file;
  if (const int error = file.open(name)) return error;
  file.out().write(content);
  return file.commit();
}

void check_named_files() {
  const int linked = in_child([] {
    return chmod("f", 04751) || symlink("f", "l") || write_named("l", "linked") ||
           symlink(".loop", ".loop") || write_named(".loop", "") != -ELOOP;
  });
  dovrik_test_ok(linked == 0 && folder() == "f 751 linkedl 777 linked",
                 "a named link is followed, and set-user-ID is not passed on");
  unlink("l");

  const dovrik_fd_t pipe(open(".pipe", O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  char byte;
  dovrik_test_ok(write_named(".pipe", "x") == 0 && read(pipe.get(), &byte, 1) == 1,
                 "a named pipe is written in place");

  const int appended = in_child([] {
    dup2(open("f", O_WRONLY | O_APPEND | O_CLOEXEC), STDOUT_FILENO);
    return -write_named("f", "+");
  });
  dovrik_test_ok(appended == 0 && folder() == "f 751 linked+", "standard output is not cut");

  const int forked = in_child([] {
    signal(SIGTERM, SIG_DFL);
    dovrik_output_file_t file;
    return file.open("f") || in_child([] { return raise(SIGTERM); }) != -SIGTERM || chdir("..") ||
           file.commit();
  });
  dovrik_test_ok(forked == 0 && folder() == "f 751 ",
                 "the temporary outlasts a child's death and a change of folder");
}

}  // namespace

int test_output_file() {
  dovrik_test_plan(9);
  dovrik_test_write_file("f", "old");
  chmod("f", 0751);

  const int killed = in_child([] {
    signal(SIGTERM, SIG_DFL);
    dovrik_output_file_t first, second;
    if (first.replace("f") == 0 && second.replace("g", ".XXXXXX") == 0) raise(SIGTERM);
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
    mkfifo(".pipe", 0600);
    return replace("f", "unasked", false) != -EEXIST || replace("f", "new") != 0 ||
           replace(".pipe", "") != -EINVAL;
  });
  dovrik_test_ok(replaced == 0 && folder() == "f 751 new", "only files are replaced, mode kept");

  constexpr char attributes[] = "extended attributes, an access list among them, are kept";
  if (setxattr("f", "user.note", "x", 1, 0) != 0)
    dovrik_test_skip(attributes, "the file system has none");
  else
    dovrik_test_ok(in_child([] { return -replace("f", "newer"); }) == 0 &&
                       getxattr("f", "user.note", nullptr, 0) == 1,
                   attributes);

  check_named_files();

  dovrik_test_ok(in_child([] { return -replace(std::string(255, 'n'), ""); }) == 0,
                 "the longest name has a temporary too");
  return dovrik_test_done();
}
