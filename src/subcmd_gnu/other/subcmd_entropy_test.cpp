/*
 * Checks the entropy command by its printed report, exit status and error text. The rows cover the
 * ways to pass input (hex, base64, standard input, a named file), the choice of estimators, the
 * restart test and the refusals that exit with 2.
 */
#include "selftest/command_cases.h"

namespace {

// In the first row, symbol 1 makes up 8 of the 20 samples, the largest share. The reported total
// is 20 times 0.5364, so 10.73 bits. With --restart-rows=2, 8 bytes give 2 rows of 4, while the 3
// bytes of "odd" cannot be divided. The text "01" fails for --alphabet=2 because the character '0'
// is sample 48.
constexpr command_case_t cases[] = {
    {"--hex 0001010200010202000100010100020201000201 --alphabet 3 --estimator=mcv --estimator "
     "markov",
     "",
     "dovrik entropy — NIST SP 800-90B min-entropy estimation\n"
     "  input        hex input (20 bytes, 160.00 bits)\n"
     "  alphabet     3 symbols\n"
     "  read         20 of 4194304 byte limit\n\n"
     "  Min-entropy estimates (bits/sample):\n"
     "  mcv              0.5364 bits/sample\n"
     "  (1 estimator(s) not applicable -- use --verbose for details)\n\n"
     "  SUMMARY   min-entropy = 0.5364 bits/sample  (non-IID track, 1/2 estimates)\n"
     "            total       = 10.73 bits (1.34 bytes)\n"},
    {"| grep input", "abcdef", "  input        stdin (6 bytes, 48.00 bits)\n"},
    {"--b64=aGVsbG8= -n3 | grep input", "", "  input        base64 input (3 bytes, 24.00 bits)\n"},
    {"--limit=16 text | grep input", "", "  input        text (16 bytes, 128.00 bits)\n"},
    {"/proc/version | grep -c SUMMARY", "", "1\n"},
    {"--iid-only text | tail -1", "", "  IID assumption: REJECTED\n"},
    {"--iid-only > out; echo $?; tail -1 out", "short",
     "2\n  IID test error: -1090 (insufficient data?)\n"},
    {"--alphabet=2 --verbose | grep -A1 'markov  *stats'", "\1\1\1\1",
     "  markov       stats: [non-IID, binary-only]\n"
     "    P0=0.0000  P1=1.0000  P00=1.0000  P01=0.0000  P10=0.0000  P11=1.0000  binary_only=0\n"},
    {"--restart-rows 2 | tail -1", "abcdefgh",
     "  Restart     PASSED (2 rows x 4 cols, initial_H=0.0000)\n"},
    {"--restart-rows=2", "odd", "", 2, "not divisible"},
    {"--alphabet=2", "01", "", 2, "sample 48 at offset 0"},
    {"> out", "", "", 2, "rc=-1090"},
    {"--hex=0g", "", "", 2, "invalid hex input"},
    {"--estimator=foo", "", "", 2, "unknown estimator: foo"},
    {"missing", "", "", 2, "cannot open 'missing'"},
    {"text > /dev/full", "", "", 2, "No space left"},
};

}  // namespace

int test_subcmd_entropy() {
  // The 300 numbers take 1092 bytes, so --limit=16 really cuts the input short.
  return dovrik_test_command("entropy", cases, "seq 300 > text");
}
