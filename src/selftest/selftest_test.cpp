/*
 * Tests the self-test's own ground: the size and last row of its table, the counting of
 * substrings, and the removal of a tree that holds a link to a folder outside it.
 */
#include "selftest/selftest.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <string>

#include "selftest/tap.h"

int test_selftest() {
  dovrik_test_plan(3);
  dovrik_test_ok(
      dovrik_selftest_count == 155 && strcmp(dovrik_selftest_table[154].name, "test_wizard") == 0,
      "the table is whole");
  dovrik_test_ok(dovrik_test_count_substr("aaaa", "aa") == 2, "occurrences don't overlap");

  char outside[4096], tree[4096];
  bool made = dovrik_test_mkdtemp(outside, sizeof outside, "target") == 0 &&
              dovrik_test_mkdtemp(tree, sizeof tree, "tree") == 0 &&
              symlink(outside, (std::string(tree) + "/link").c_str()) == 0;
  // Runs before the check, which needs the tree gone and the link's target still there.
  dovrik_test_rm_rf(tree);
  struct stat st;
  dovrik_test_ok(made && lstat(tree, &st) != 0 && stat(outside, &st) == 0,
                 "removing a tree leaves the target of its links alone");
  dovrik_test_rm_rf(outside);
  return dovrik_test_done();
}
