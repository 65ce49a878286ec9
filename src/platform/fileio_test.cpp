/*
 * Exercises the atomic writer and the file helpers on real files in a scratch folder, which is
 * removed at the end. The target's content carries over from check to check ("ORIGINAL", "new",
 * "newer"), so their order matters. After most writes the test also looks for the temporary
 * sibling, which must be gone whether the write succeeded or not.
 */
#include "platform/fileio.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>

#include "selftest/tap.h"

namespace {

// A failed read leaves the preset text alone, which tells a missing file from an empty one. Over
// 100 bytes would read as missing too.
std::string content(const std::string& path) {
  std::string text = "(missing)";
  dovrik_fileio_read_text(path.c_str(), 100, &text);
  return text;
}

}  // namespace

int test_fileio() {
  char dir[4096];
  if (dovrik_test_mkdtemp(dir, sizeof dir, "fileio") != 0) return 1;
  const std::string path = dir + std::string("/설정 파일");
  // Must match the name that dovrik_atomic_writer_open builds, or the leftover checks would look
  // at the wrong file.
  const std::string temp = path + ".tmp." + std::to_string(getpid());
  const char* target = path.c_str();
  auto left_over = [&] { return access(temp.c_str(), F_OK) == 0; };
  dovrik_test_plan(12);

  bool good = dovrik_fileio_write_buf(target, "hello", 5, false) == 0 && content(path) == "hello";
  good &= dovrik_fileio_write_buf(target, nullptr, 0, true) == 0 && content(path).empty();
  good &= dovrik_fileio_write_buf(target, "ORIGINAL", 8, true) == 0 && content(path) == "ORIGINAL";
  dovrik_test_ok(good && !left_over(), "a write replaces the whole file");

  dovrik_atomic_writer_t w, second;
  good = dovrik_atomic_writer_open(&w, target) == 0;
  fprintf(dovrik_atomic_writer_file(&w), "PARTIAL");
  // Moves the text from the stdio buffer into the temporary file; otherwise the target would be
  // unchanged merely because nothing was written yet.
  fflush(w.file);
  dovrik_test_ok(good && content(path) == "ORIGINAL", "the target is whole while a writer works");
  // Both writers have the same process id and so the same temporary name. The second finds the
  // file locked, even from inside one process, and must not remove it.
  dovrik_test_ok(dovrik_atomic_writer_open(&second, target) == -EEXIST && left_over(),
                 "a second writer of the same file is refused and spoils nothing");
  dovrik_atomic_writer_abort(&w);
  dovrik_test_ok(content(path) == "ORIGINAL" && !left_over() &&
                     dovrik_atomic_writer_commit(&w, false) == -EINVAL,
                 "an abort leaves the target and no temporary file");

  // Nobody locks this file, so the writer can lock it, unlink it and create its own on the next
  // attempt.
  fclose(dovrik_fopen(temp.c_str(), "wb"));
  dovrik_test_ok(dovrik_fileio_write_buf(target, "new", 3, false) == 0 && content(path) == "new",
                 "a leftover of an earlier process with this id is cleared away");
  // Opening the link fails because of O_NOFOLLOW, and the unlink then removes the link itself, not
  // the target.
  good = symlink(target, temp.c_str()) == 0;
  good &= dovrik_fileio_write_buf(target, "newer", 5, false) == 0 && content(path) == "newer";
  dovrik_test_ok(good, "a link in the temporary file's place is not followed");

  // /dev/full stands for a disk that fills up; the data is small enough to be buffered first.
  good = dovrik_atomic_writer_open(&w, target) == 0;
  fclose(w.file);
  w.file = dovrik_fopen("/dev/full", "wb");
  // Unbuffered, so fputs fails at once and marks the stream. The commit's fflush then has nothing
  // left to write, and only its ferror check can notice the loss.
  setvbuf(w.file, nullptr, _IONBF, 0);
  good &= fputs("lost", w.file) == EOF;
  dovrik_test_ok(good && dovrik_atomic_writer_commit(&w, false) < 0 && content(path) == "newer" &&
                     !left_over(),
                 "an earlier failed write fails the commit");

  // 5000 bytes exceed the 4096 of the writer's target field.
  const std::string endless(5000, 'x');
  dovrik_test_ok(dovrik_fileio_write_buf(nullptr, "x", 1, false) == -EINVAL &&
                     dovrik_fileio_write_buf(endless.c_str(), "x", 1, false) == -ENAMETOOLONG &&
                     dovrik_fileio_write_buf("/nowhere/at/all", "x", 1, false) == -ENOENT,
                 "impossible paths are refused");
  const std::string pipe = dir + std::string("/pipe");
  good = mkfifo(pipe.c_str(), 0600) == 0;
  good &= dovrik_fileio_write_buf(pipe.c_str(), "x", 1, false) == -EINVAL;
  struct stat st;
  dovrik_test_ok(good && stat(pipe.c_str(), &st) == 0 && S_ISFIFO(st.st_mode),
                 "pipes and devices are never replaced");
  std::string text;
  // "newer" has 5 bytes: a limit of 4 refuses it, a limit of 5 just fits. A folder can be opened
  // for reading, so its error comes from read.
  dovrik_test_ok(dovrik_fileio_read_text(target, 4, &text) == -EFBIG && text.empty() &&
                     dovrik_fileio_read_text(target, 5, &text) == 0 && text == "newer" &&
                     dovrik_fileio_read_text(dir, 5, &text) == -EISDIR,
                 "a file is read whole or not at all");

  char name[4096], other[4096];
  FILE* a = dovrik_fopen_tmp(target, "wb", name, sizeof name);
  FILE* b = dovrik_fopen_tmp(target, "wb", other, sizeof other);
  dovrik_test_ok(
      a && b && strcmp(name, other) != 0 && stat(name, &st) == 0 && (st.st_mode & 0777) == 0600,
      "temporary siblings are private and unique");
  if (a) fclose(a);
  if (b) fclose(b);
  // errno is compared right after each call, before the next one can change it.
  dovrik_test_ok(!dovrik_fopen_tmp(target, "wb", name, 10) && errno == ENAMETOOLONG &&
                     !dovrik_fopen_tmp(target, "ab", name, sizeof name) && errno == EINVAL &&
                     !dovrik_fopen(target, nullptr) && errno == EINVAL,
                 "wrong arguments are refused");
  dovrik_test_rm_rf(dir);
  return dovrik_test_done();
}
