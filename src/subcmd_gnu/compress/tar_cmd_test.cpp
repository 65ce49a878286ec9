// tar's operations on an archive that exists: compare, append, update, catenate, delete.
#include "selftest/command_cases.h"

namespace {

// z holds whole blocks of zeros, and $long needs a header of its own.
constexpr char fixture[] =
    "mkdir d; echo one > d/f; ln -s f d/l; echo top > t; head -c 2000 /dev/zero > z; "
    "long=$(printf %0120d 1); echo long > $long; touch -d @1000 d/f d; "
    "names() { tar tf $1 | sed s/$long/LONG/ | xargs; }; tar cf a --no-recursion d d/f d/l z";

constexpr command_case_t cases[] = {
    {"df a", "", "", 0, nullptr, "touch d; touch -h -d @5 d/l"},
    {"df a", "", "d/f: Size differs\n", 1, nullptr, "echo CHANGED > d/f", false},
    {"df a", "", "d/f: Contents differ\nd/l: Symlink differs\n", 1, nullptr,
     "echo two > d/f; touch -d @1000 d/f; ln -sf g d/l"},
    {"df a", "", "d/f: Mod time differs\n", 1, "z: Warning: Cannot stat", "touch d/f; rm z"},

    {"rf a t; tar rf a -C d f; names a", "", "d/ d/f d/l z t f\n"},
    {"uf a d t; tar uf a d t; tar tf a | sort | xargs", "", "d/ d/f d/f d/l t z\n", 0, nullptr,
     "touch -d @2000 d/f"},
    {"Af a b; names a", "", "d/ d/f d/l z z t\n", 0, nullptr, "tar cf b z t"},
    {"rf - t", "", "", 2, "requires an archive file"},

    {"--delete -f a $long d; names a; stat -c %a a", "", "z t\n600\n", 0, nullptr,
     "tar rf a $long t; chmod 600 a"},
    {"--delete -f a z no; echo $?; names a", "", "2\nd/ d/f d/l\n", 0, "no: Not found in archive"},

    // Refused before anything is touched: what is compressed, text, and data behind a zero block.
    {"czf c t; cat z t > image; cksum a c t image > before; for f in c t image; do "
     "for o in -r -u --delete; do tar $o -f $f z; echo $?; done; tar Af $f a; echo $?; "
     "tar Af a a $f; echo $?; done | uniq; cksum a c t image | cmp - before",
     "", "1\n", 0, "--delete is not supported on compressed archives", nullptr, false},
};

}  // namespace

int test_tar_cmd() {
  return dovrik_test_command("tar", cases, fixture);
}
