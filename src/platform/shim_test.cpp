/*
 * Exercises the system wrappers on real objects: a temporary folder, a locked file, /dev/null and
 * a pseudo-terminal. The steps build on each other, as the link needs the folder made before it
 * and the tee writes into the file that the lock check opened. What can't be had everywhere, the
 * pseudo-terminal, is skipped and still counts towards the plan.
 */
#include "platform/shim.h"

#include <sys/stat.h>

#include <cstring>
#include <string>

#include "selftest/tap.h"

int test_shim() {
  dovrik_test_plan(10);
  char root[512];
  dovrik_test_mkdtemp(root, sizeof root, "shim");
  const std::string dir = std::string(root) + "/d", link = std::string(root) + "/l";

  dovrik_platform_stat_t st;
  dovrik_test_ok(dovrik_platform_mkdir(dir.c_str(), 0700) == 0 &&
                     dovrik_platform_mkdir(dir.c_str(), 0700) == -EEXIST &&
                     dovrik_platform_mkdir(nullptr, 0700) == -EINVAL,
                 "file calls return negative error numbers");
  // The relative target is looked up from the link's own folder, so it finds `dir`. Its single
  // character is what the buffer sizes below are measured against.
  dovrik_platform_symlink("d", link.c_str());
  // Kept in a variable because the lstat below overwrites st.
  const bool followed = dovrik_platform_stat(link.c_str(), &st) == 0 && st.is_dir && !st.is_symlink;
  dovrik_test_ok(followed && dovrik_platform_lstat(link.c_str(), &st) == 0 && st.is_symlink,
                 "only lstat sees a link");
  char target[2];
  size_t len = 0;
  dovrik_test_ok(dovrik_platform_readlink(link.c_str(), target, 2, &len) == 0 && len == 1 &&
                     dovrik_platform_readlink(link.c_str(), target, 1, &len) == -ENAMETOOLONG,
                 "a target that fills the buffer may be longer");

  std::string log = std::string(root) + "/x-XXXXXX.log";
  // The 4 is the length of ".log". The X characters are replaced in place, so `log` then holds the
  // real name for the second open.
  const dovrik_fd_t file(dovrik_platform_mkstemps(log.data(), 4));
  // A second open, not a duplicate: flock locks belong to an opening, so the two descriptors
  // compete although one process holds both.
  const dovrik_fd_t other(open(log.c_str(), O_RDWR | O_CLOEXEC));
  dovrik_test_ok(
      file && other && dovrik_platform_flock(file.get(), DOVRIK_FLOCK_EX) == 0 &&
          dovrik_platform_flock(other.get(), DOVRIK_FLOCK_EX | DOVRIK_FLOCK_NB) == -EWOULDBLOCK &&
          dovrik_platform_flock(file.get(), DOVRIK_FLOCK_NB) == -1,
      "a locked file is locked for others");

  std::string copy;
  FILE* tee = dovrik_platform_fd_tee_open(
      file.get(),
      [](const char* data, size_t n, void* user) {
        // Appends, because one print call may arrive in several pieces.
        static_cast<std::string*>(user)->append(data, n);
      },
      &copy);
  fprintf(tee, "a %s", "line");
  // Closing frees the tee's record but not the descriptor, which the pread below still uses.
  fclose(tee);
  char text[16] = {};
  // Reading at offset 0 ignores the position that the writes left behind. At most 15 of the 16
  // zeroed bytes are filled, so text stays terminated.
  dovrik_test_ok(pread(file.get(), text, 15, 0) == 6 && copy == "a line" && copy == text,
                 "a tee writes to both sides and leaves the descriptor open");

  int cols = 0, rows = 0;
  struct termios settings;
  const dovrik_fd_t null(open("/dev/null", O_RDWR | O_CLOEXEC));
  dovrik_test_ok(dovrik_platform_term_size(null.get(), &cols, &rows) == -1 && cols == 80 &&
                     rows == 24 && dovrik_platform_term_save(null.get(), &settings) == -1 &&
                     dovrik_platform_is_tty(null.get()) == 0 && dovrik_platform_is_tty(-1) == -1,
                 "what is no terminal says so");
  // O_NOCTTY keeps the new terminal from becoming the controlling one of the test program.
  const dovrik_fd_t master(posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC));
  // The other side can't be opened before it is unlocked.
  if (master && grantpt(master.get()) == 0 && unlockpt(master.get()) == 0) {
    const dovrik_fd_t tty(open(ptsname(master.get()), O_RDWR | O_NOCTTY | O_CLOEXEC));
    struct termios raw = {}, back = {};
    dovrik_platform_term_save(tty.get(), &settings);
    dovrik_platform_term_raw(tty.get(), &settings);
    // Reads the settings back from the terminal, so the check sees what took effect and not what
    // was asked for. The same is done after the restore.
    dovrik_platform_term_save(tty.get(), &raw);
    dovrik_platform_term_restore(tty.get(), &settings);
    dovrik_platform_term_save(tty.get(), &back);
    dovrik_test_ok(!(raw.c_lflag & (ICANON | ECHO)) && (raw.c_lflag & ISIG) &&
                       back.c_lflag == settings.c_lflag && (back.c_lflag & ECHO),
                   "raw mode keeps signals and can be undone");
  } else {
    dovrik_test_skip("raw mode keeps signals and can be undone", "no pseudo-terminal");
  }

  // Starts with text in it, so an untouched buffer would not pass for a cut or an emptied one.
  char small[4] = "old";
  dovrik_test_ok(dovrik_platform_copy_str(small, 4, "abcdef") == 3 && !strcmp(small, "abc") &&
                     dovrik_platform_copy_str(small, 4, nullptr) == -1 && !small[0],
                 "a copied string is cut and terminated");
  // Zeroed, so bytes that were not filled show up as zeros. Random data has about 1000 / 256, or
  // 4, of them; a limit of 50 leaves ample room for chance but catches a missing stretch of 100.
  unsigned char random[1000] = {};
  int zeros = 0;
  const int filled = dovrik_platform_random_bytes(random, sizeof random);
  for (const auto byte : random) zeros += byte == 0;
  dovrik_test_ok(filled == 0 && zeros < 50 && dovrik_platform_random_bytes(random, 0) == -1,
                 "randomness fills buffers of any length");
  const int64_t now = dovrik_platform_monotonic_ms();
  // Two readings may fall into the same millisecond, so equal values are accepted.
  dovrik_test_ok(now > 0 && dovrik_platform_monotonic_ms() >= now, "the clock runs forward");
  dovrik_test_rm_rf(root);
  return dovrik_test_done();
}
