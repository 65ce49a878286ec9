/*
 * Tries one reader on three operands in turn: a /proc file whose size is given as 0 though it
 * holds text, a device that never ends, and a folder.
 */
#include "subcmd_gnu/command.h"

#include "selftest/tap.h"

int test_command() {
  dovrik_test_plan(2);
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
