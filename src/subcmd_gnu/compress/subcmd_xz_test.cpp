// needs: xz-utils
#include "selftest/command_cases.h"

namespace {

// "hi" and a line end, in both formats.
constexpr char fixture[] =
    "printf '"
    "\\375\\67\\172\\130\\132\\0\\0\\4\\346\\326\\264\\106\\2\\0\\41\\1\\14"
    "\\0\\0\\0\\217\\230\\101\\234\\1\\0\\2\\150\\151\\12\\0\\0\\373\\173"
    "\\350\\350\\52\\130\\103\\117\\0\\1\\33\\3\\13\\57\\271\\20\\37\\266\\363"
    "\\175\\1\\0\\0\\0\\0\\4\\131\\132"
    "' > f.xz; printf '"
    "\\135\\0\\0\\4\\0\\377\\377\\377\\377\\377\\377\\377\\377\\0\\64\\32\\75"
    "\\120\\53\\337\\377\\377\\370\\2\\0\\0"
    "' > g.lzma";

// The fixture is spelled out in bytes, as the word xz only decompresses, which the last row
// checks. Bad data or a missing file must exit with 1, an unknown option with 2. A refused input
// has to stay: the rows with trailing garbage and with a link list it again after the failure.
constexpr command_case_t cases[] = {
    {"f.xz g.lzma; ls; cat f g", "", "f\ng\nhi\nhi\n"},
    {"-k t.txz; ls t*", "", "t.tar\nt.txz\n", 0, nullptr, "mv f.xz t.txz"},
    {"- < f.xz; ls", "", "hi\nf.xz\ng.lzma\n"},
    {"-t f.xz && cat f.xz f.xz | xzcat && lzcat g.lzma", "", "hi\nhi\nhi\n"},
    {"l.xz; ls l*", "", "l.xz\n", 0, "l.xz: not a regular file", "ln -s f.xz l.xz"},
    {"f.xz; ls f*", "", "f.xz\n", 0, "trailing garbage", "echo more text than a header >> f.xz"},
    {"bad.xz", "", "", 1, "unxz: bad.xz: invalid LZMA properties",
     "echo not an xz stream > bad.xz"},
    {"missing.xz", "", "", 1, "dovrik unxz: missing.xz: No such file"},
    {"-kv f.xz", "", "", 0, "f.xz: done", nullptr, false},
    {"f", "", "", 1, "f: doesn't have a .xz/.lzma suffix (use -f)", "mv f.xz f", false},
    {"-kx f.xz", "", "", 2, "dovrik unxz: unknown option: -x", nullptr, false},
    {"-t f.xz; unlzma f.xz", "", "", 1, "looks like an .xz stream", nullptr, false},
    {"-t f.xz; xz g.lzma", "", "", 1, "dovrik xz: compression not implemented", nullptr, false},
};

}  // namespace

int test_subcmd_xz() {
  // unxz stands first, as the arguments of the rows are for it.
  return dovrik_test_command("unxz xz xzcat unlzma lzcat", cases, fixture);
}
