// "$TAR" is GNU tar: it makes what we must read, and reads what we make.
// needs: tar gzip bzip2 xz-utils zstd ncompress
#include <cstdlib>

#include "selftest/command_cases.h"
#include "selftest/tap.h"

namespace {

// The two long names have 2 + 120 + 1 = 123 characters and differ only in the last. That is over
// the 100 bytes of a tar header's name field, so cutting them there would make them one file. The
// fixed mode and dates let rows check more than contents.
constexpr char fixture[] =
    "mkdir -p d/sub out; echo one > d/a; seq 3000 > d/sub/b; chmod 750 d/a; ln -s a d/link;"
    "touch -d 2001-02-03 d/a d/sub/b; long=d/$(printf %0120d 0); echo 1 > ${long}1; echo 2 > "
    "${long}2";

// For rows that GNU tar is not held to, which the final false says. The setup stands first here,
// though it comes near the end of a row.
constexpr command_case_t ours(const char* before, const char* arguments, std::string_view output,
                              int exit = 0, const char* error = nullptr) {
  return {arguments, "", output, exit, error, before, false};
}

// Leaves the last field at its default, so the row holds for both programs; it has to exit with 0.
constexpr command_case_t both(const char* before, const char* arguments, std::string_view output) {
  return {arguments, "", output, 0, nullptr, before};
}

// Where a row ends in grep -c and expects a count of 0, its exit code 1 comes from grep, not from
// tar. head -c 5000 cuts the 13893 bytes of d/sub/b after 512 of header and 4488 of data. printf
// 12345678 replaces the last 8 bytes of a gzip file, so only its checksum and length are wrong;
// the old d/a must survive that.
constexpr command_case_t cases[] = {
    // Both ways
    both(nullptr, "cf t.tar d && $TAR xf t.tar -C out && diff -r d out/d && stat -c %a out/d/a",
         "750\n"),
    both(nullptr, "cfz t.tgz d/ && $TAR tzf t.tgz | grep /b", "d/sub/b\n"),
    ours(nullptr, "-V > v; for z in -j -J -Z --zstd; do tar -c $z d | $TAR -xO $z d/a; done",
         "one\none\none\none\n"),
    both("$TAR -cJf t -C d .",
         "xf t -C out && tar xf t -C out && diff -r d out && date -r out/a +%F", "2001-02-03\n"),
    both("$TAR -cf t --format=pax d", "xf - -C out < t && diff -r d out/d", ""),
    both("ln d/a d/hard; $TAR -cf t d/a d/hard",
         "xf t -C out --strip-components=1; stat -c %h out/hard", "2\n"),
    both("$TAR -cf t d", "tf t --exclude=sub --exclude='*0*' | sort", "d/\nd/a\nd/link\n"),
    both("$TAR -cf t d; seq -f d/%g 600 | xargs touch; seq -f d/%g 600 > list",
         "cf t -T list; $TAR tf t | wc -l", "600\n"),
    both("ln d/a d/hard; $TAR -cf t d", "df t", ""),

    // Changing an archive
    both("$TAR -cf t --format=pax d/*01 d/a", "--delete -f t d/*01; $TAR tf t", "d/a\n"),
    both("head -c 2048 /dev/zero > z; $TAR -cf t z; $TAR -cf u d/a", "-Af t u; $TAR tf t",
         "z\nd/a\n"),
    both("$TAR -cf t d; echo new > d/sub/b", "-uf t d; $TAR xOf t d/sub/b | tail -2",
         "3000\nnew\n"),
    ours("$TAR -czf t d; cp t old", "-rf t d/a; cmp t old", "", 0, "compressed archive"),
    ours("$TAR -czf t d; cp t old", "--delete -f t d/a; cmp t old", "", 0, "compressed archives"),
    ours(nullptr, "cf d/t d; $TAR tf d/t | grep -c '/t'", "0\n", 1, "not added to itself"),
    ours(nullptr, "cf t missing d/a; echo $?; $TAR tf t", "1\nd/a\n", 0, "missing: No such file"),
    ours(nullptr, "cf /dev/full d", "", 1, "No space left"),

    // Hostile and damaged archives
    ours("$TAR -cPf t d/../d/a $PWD/d/a", "xf t -C out; echo $?; ls out", "1\n", 0, "d/../d/a"),
    ours("ln -s ../d l; $TAR -cf t l", "xf t -C out; echo $?; ls out", "1\n", 0, "l: "),
    ours("$TAR -cf t d/a; mkdir v; ln -s ../v out/d", "xf t -C out; echo $?; ls v", "1\n", 0,
         "d/a: "),
    ours("chmod 4755 d/a; $TAR -cf t d/a", "xf t -C out; stat -c %a out/d/a", "755\n"),
    ours("mkfifo p; $TAR -cf t p d/a", "xf t -C out; echo $?; ls out", "1\nd\n", 0,
         "p: not extracted"),
    ours("$TAR -c d/sub/b | head -c 5000 > t; echo old > d/sub/b",
         "xf t; echo $?; cat d/sub/*; tar tf t; echo $?", "1\nold\nd/sub/b\n1\n", 0,
         "dovrik tar: t: "),
    ours("$TAR -cz d/a | head -c -8 > t; printf 12345678 >> t; echo old > d/a",
         "xf t; echo $?; cat d/a; ls -A d | grep -c dovrik", "1\nold\n0\n", 1, "dovrik tar: t: "),
    ours("$TAR -cf t d/a; echo two > d/a; touch -d 2001-02-03 d/a", "df t",
         "d/a: Contents differ\n", 1),
    ours("$TAR -cf t d", "tf t d/a nothing", "d/a\n", 2, "nothing"),
    ours("$TAR -cf t d", "xf t --strip-components=one", "", 2, "not supported"),
};

}  // namespace

int test_subcmd_tar() {
  // ls fails if one of the names is missing, and the test is then skipped, not failed.
  if (system("cd /usr/bin && ls tar gzip bzip2 xz zstd compress >/dev/null 2>&1") != 0)
    return dovrik_test_skip_all("GNU tar or one of its compressors is missing");
  // Set before the rows run, since their shells inherit it. The full path keeps $TAR apart from
  // the plain word tar, which means ours in the rows.
  setenv("TAR", "/usr/bin/tar", 1);
  return dovrik_test_command("tar", cases, fixture);
}
