/*
 * Runs imgconvert on shell command lines and compares output, exit code and messages. Each case
 * starts from a.gif, a one-pixel picture that the printf at the end writes.
 */
#include "selftest/command_cases.h"

namespace {

// BMP sizes are 54 bytes of headers plus rows padded to four bytes: 54 + 4 = 58 for one pixel, 54
// + 2 * 12 = 78 for 3x2. Invert turns the pixel "xyz" (78 79 7a hex) into 87 86 85, stored blue
// first. The last case hits a file size limit while converting b onto itself: b must stay intact
// and no partial file remain.
constexpr command_case_t cases[] = {
    {"a.gif -o b.jpg", "", "Converted a.gif (gif) → b.jpg (jpeg)\n"},
    {"a.gif -o b -f BMP -w 3 -h 2 --rgba --bg 00ff00 >/dev/null; wc -c <b", "", "78\n"},
    {"a.gif -o b.bmp --filter Invert >/dev/null; tail -c4 b.bmp | tr -d '\\0'", "", "\x85\x86\x87"},
    {"a.gif -o b.png >/dev/null; stat -c %a b.png", "", "644\n"},
    {"a.gif -o l.bmp >/dev/null; stat -c '%a %s' b; readlink l.bmp", "", "640 58\nb\n", 0, nullptr,
     "touch b; chmod 640 b; ln -s b l.bmp"},
    {"a.gif -f bmp -o /dev/fd/1 | wc -c; dovrik imgconvert a.gif -f bmp -o /dev/fd/1 >b; wc -c <b",
     "", "58\n58\n"},
    {"a.gif -o b.bin", "", "", 2, "cannot determine output format"},
    {"a.gif -o b -f svg", "", "", 2, "unknown format 'svg'"},
    {"a.gif -o b.jpg -q best", "", "", 2, "invalid value 'best' for -q"},
    {"a.gif -o b.jpg -w 4294967301 -h 5", "", "", 2, "for -w"},
    {"a.gif -o b.jpg -w 9", "", "", 2, "-w and -h are only taken together"},
    {"a.gif -o b.bmp -w 0 -h 0 --resize cubic --dither --filter-param 1 >/dev/null; wc -c <b.bmp",
     "", "58\n"},
    {"a.gif -o b.jpg --filter-param nan", "", "", 2, "for --filter-param"},
    {"a.gif -o b.jpg --bg '#1234567'", "", "", 2, "invalid --bg color"},
    {"-h", "", "", 2, "unknown option '-h'\nUsage:"},
    {"missing -o b.png", "", "", 1, "input format\ndovrik imgconvert: missing: No such file"},
    {"a.gif -o b.webp -w 16385 -h 1", "", "", 1, "(rc=-22)\ndovrik imgconvert: WebP holds at most"},
    {"--help >/dev/null; cp a.gif b; (ulimit -f 1; dovrik imgconvert b -o b -f bmp "
     "-w 99 -h 99); cmp a.gif b && ls",
     "", "a.gif\nb\n", 0, "File too large"},
};

}  // namespace

int test_imgconvert_cmd() {
  return dovrik_test_command(
      "imgconvert", cases,
      R"(printf 'GIF87a\1\0\1\0\200\0\0abcxyz,\0\0\0\0\1\0\1\0\0\2\2L\1\0;' > a.gif)");
}
