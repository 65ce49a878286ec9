/*
 * Runs diff_files and diff_dirs on small files and trees and compares their answers with an
 * expected text. Each row holds a title, a shell setup, a tool name, its JSON arguments and that
 * text. The rows share one project and build on each other: f from the first row serves later
 * ones, and the folders a and b made for "trees" serve every row after it, so a row can't be moved
 * or dropped alone.
 */
#include "packs/pack_testing.h"

namespace {

// In "trees", echo writes one newline to b/d/x while a/d/x stays empty, hence 0 -> 1 bytes.
constexpr dovrik_pack_case_t cases[] = {
    {"a text against a file", "echo one >f", "diff_files", R"({"path_a":"f","content_b":"two\n"})",
     "\n-one\n+two\n"},
    {"equal files", "cp f g", "diff_files", R"({"path_a":"f","path_b":"g"})", "identical"},
    {"a difference behind a NUL", R"(printf 'a\0b' >f; printf 'a\0c' >g)", "diff_files",
     R"({"path_a":"f","path_b":"g"})", "Binary files"},
    {"the environment", "", "diff_files", R"({"path_a":"/proc/self/environ","content_b":""})",
     "-!PATH="},
    {"a device", "", "diff_files", R"({"path_a":"f","path_b":"/dev/zero"})", "!read path_b"},
    {"trees", "mkdir -p a/d a/k b/d; touch a/old b/new b/k a/d/x; echo >b/d/x", "diff_dirs",
     R"({"path_a":"a","path_b":"b"})",
     "\n~ d/x  (0 -> 1 bytes)\n~ k  (dir -> file)\n+ new  (size=0)\n- old  (size=0)\n---\n"
     "added: 1  removed: 1  modified: 2\n"},
    {"too many", "", "diff_dirs", R"({"path_a":"a","path_b":"b","max_entries":1})",
     "captured=1 total=unknown hint=\"compare_dirs hit max_entries"},
    {"too deep", "", "diff_dirs", R"({"path_a":"a","path_b":"b","max_depth":1})", "hit max_depth"},
    {"links to ancestors", "ln -s .. a/d/up; ln -s ../.. a/d/top", "diff_dirs",
     R"({"path_a":"a","path_b":"b","follow_symlinks":true})", "\n- d/top/\n- d/up/\n~ d/x"},
    {"a folder that is not read is named", "mkdir b/.ssh; touch b/.ssh/id_rsa", "diff_dirs",
     R"({"path_a":"a","path_b":"b"})", "\n! .ssh/  (not read in path_b"},
};

}  // namespace

int test_compare_pack() {
  dovrik_test_plan(std::size(cases));
  dovrik_pack_project_t().run(cases);
  return dovrik_test_done();
}
