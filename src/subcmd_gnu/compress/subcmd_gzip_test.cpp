// The driver of all compressors is tested here, through gzip.
// needs: gzip
#include "selftest/command_cases.h"

namespace {

// Rows start with f plain and z only as z.gz, since gzip removes its input. Many rows print what
// ls finds, so one more file here would change their output.
constexpr char fixture[] = "echo hi > f; echo old > z; gzip z";

// After input and output, a row may give the exit code, a part of the error text, its own setup,
// and false where the system's tool is not held to it. The exit code is that of the last command,
// so rows that go on after a failure print $? themselves. The 43893 bytes of seq 9000 exceed what
// ulimit -f 8 lets gunzip write, and ignoring XFSZ turns the signal into a failed write. The 100G
// file keeps gzip busy until the loop has seen its b.gz.* and the kill can interrupt it.
constexpr command_case_t cases[] = {
    // Files
    {"f; ls; gunzip f.gz z.gz; ls; cat f z", "", "f.gz\nz.gz\nf\nz\nhi\nold\n"},
    {"-9k f; ls", "", "f\nf.gz\nz.gz\n"},
    {"e; gunzip e.gz; wc -c < e", "", "0\n", 0, nullptr, ": > e"},
    {"f; gunzip f.gz; stat -c '%a %Y' f", "", "640 1000\n", 0, nullptr,
     "chmod 640 f; touch -d @1000 f"},
    {"-S .x f; ls f*; gunzip --suffix .x f.x; cat f", "", "f.x\nhi\n"},
    {"-- -k; ls ./-*", "", "./-k.gz\n", 0, nullptr, "mv f ./-k"},
    {"-r d; find d ! -type d | sort", "", "d/a.gz\nd/l\nd/s/b.gz\n", 0, nullptr,
     "mkdir -p d/s; touch d/a d/s/b; ln -s ../f d/l", false},
    {"n*; ls n*.gz | wc -l", "", "300\n", 0, nullptr, "touch $(seq -f n%g 300)"},
    {"-df p; ls p*; cat p", "", "p\nold\n", 0, nullptr, "mv z.gz p", false},

    // Streams
    {"| gzip -dc - z.gz", "data", "dataold\n"},
    {"- | gunzip -; ls", "data", "dataf\nz.gz\n"},
    {"-c f f > two.gz; gunzip two.gz; cat two f", "", "hi\nhi\nhi\n"},
    {"-t l.gz && zcat l.gz", "", "old\n", 0, nullptr, "ln -s z.gz l.gz", false},

    // What is never lost
    {"z; zcat z.gz; cat z", "", "old\nnew\n", 0, "z.gz already exists; not compressed (use -f)",
     "echo new > z"},
    {"-d z.gz; cat z; gunzip -f z.gz; cat z", "", "new\nold\n", 0,
     "dovrik gunzip: z already exists; not overwritten (use -f)", "echo new > z"},
    {"l p; echo $?; ls", "", "1\nf\nl\np\nz.gz\n", 0, "p: not a regular file",
     "ln -s f l; mkfifo p"},
    {"-d z.gz; echo $?; ls", "", "1\nf\nz.gz\n", 0, "z.gz: trailing garbage", "echo x >> z.gz",
     false},
    {"-d z.gz; echo $?; ls", "", "1\nf\nz.gz\n", 0, "z.gz: truncated data", "truncate -s -3 z.gz"},
    {"-d z.gz", "", "", 1, "z.gz: ISIZE mismatch", "truncate -s -1 z.gz; printf x >> z.gz"},
    {"-d f.gz; ls", "", "f.gz\nz.gz\n", 0, "f.gz: not in gzip format", "mv f f.gz"},
    {"-c f > /dev/full", "", "", 1, "f: write error: No space left"},
    {"-k b; rm b; (trap '' XFSZ; ulimit -f 8; gunzip b.gz; echo $?); ls b*", "", "1\nb.gz\n", 0,
     "b.gz: write error: File too large", "seq 9000 > b"},
    {"b & until [ -e b.gz.* ]; do :; done; stat -c %a b.gz.*; kill $!; wait $! 2>/dev/null; ls b*",
     "", "600\nb\n", 0, nullptr, "truncate -s 100G b", false},

    // Headers and reports
    {"-nc f | od -An -tx1 -N8", "", " 1f 8b 08 00 00 00 00 00\n"},
    {"-c d/f | head -c 12 | od -An -tx1", "", " 1f 8b 08 08 01 00 00 00 00 03 66 00\n", 0, nullptr,
     "mkdir d; touch -d @1 d/f"},
    {"-0 --name='\033' k; gzip -l k.gz", "", "      1025         1000     -2.5%   binary   \\033\n",
     0, nullptr, "truncate -s 1000 k", false},
    {"-0v k", "", "", 0, "k: -2.3%", "truncate -s 1000 k", false},
    {"-tv z.gz", "", "", 0, "z.gz: ok", nullptr, false},

    // Mistakes
    {"missing f; echo $?; ls f*", "", "1\nf.gz\n", 0, "dovrik gzip: missing: No such file"},
    {"-q missing .", "", "", 1, nullptr, nullptr, false},
    {"-dN z.gz; ls", "", "f\nz\n", 0, nullptr, nullptr, false},
    {"-d f", "", "", 1, "f: doesn't end with .gz suffix (use -f)", nullptr, false},
    {"f -S", "", "", 1, "dovrik gzip: -S: missing argument"},
    {"--bad f", "", "", 1, "dovrik gzip: invalid option"},
    {"-t z.gz; zcat f", "", "", 1, "dovrik zcat: f: not in gzip format", nullptr, false},
    {"-d --help | grep -c 'Usage: .* gunzip '", "", "1\n", 0, nullptr, nullptr, false},
};

}  // namespace

int test_subcmd_gzip() {
  // gzip stands first because the arguments of the rows are for it; gunzip and zcat are the other
  // words that the rows call.
  return dovrik_test_command("gzip gunzip zcat", cases, fixture);
}
