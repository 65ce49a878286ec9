// pdftotext: its speed beside MuPDF and poppler, and how far its words agree with poppler's.
// pdfconvert: its speed beside our pdftotext.
// needs: poppler-utils mupdf-tools python3
#include "bench.h"

namespace {

// Words are runs of letters and digits after NFKC. Agreement is twice what two texts have in common
// over what both have, for words and for pairs of neighbouring words.
constexpr char agreement[] = R"py(
import re, subprocess, sys, unicodedata
from collections import Counter
def words(*command):
    text = subprocess.run(command, capture_output=True, check=True).stdout.decode()
    return re.findall(r"[^\W_]+", unicodedata.normalize("NFKC", text))
def agree(a, b):
    a, b = Counter(a), Counter(b)
    return 200 * (a & b).total() / (a.total() + b.total())
for name in sys.argv[1:]:
    a, b = words("dovrik", "pdftotext", name), words("pdftotext", "-raw", name, "-")
    print(f"{name:20} words {agree(a, b):6.2f} %   pairs {agree(zip(a, a[1:]), zip(b, b[1:])):6.2f} %")
)py";

// The manuals are taken from their packages without installing these.
void fetch(const std::string& packages) {
  dovrik_bench_shell("apt-get download " + packages + R"sh( >/dev/null 2>&1 &&
      for package in *.deb; do dpkg -x "$package" unpacked; done &&
      find unpacked -type f -name '*.pdf*' -exec mv {} . ';' &&
      find . -maxdepth 1 -name '*.pdf.gz' -exec gunzip -f {} +)sh");
}

}  // namespace

DOVRIK_BENCH(pdf_text_agreement) {
  fetch("bash-doc debian-policy maint-guide-ja auctex");
  dovrik_bench_shell("pdftocairo -pdf policy.pdf cairo.pdf");
  dovrik_bench_shell(
      "python3 - bashref.pdf bash.pdf policy.pdf fhs-3.0.pdf maint-guide.ja.pdf tex-ref.pdf "
      "cairo.pdf >&2 <<'END'" +
      std::string(agreement) + "END");
}

DOVRIK_BENCH(pdf_text_speed) {
  fetch("r-doc-pdf");
  const dovrik_bench_options_t options = {.runs = 3, .processor_time = true};
  dovrik_bench_commands("pdftotext, 2,415 pages", "mutool",
                        "dovrik pdftotext fullrefman.pdf 2>/dev/null",
                        "mutool draw -F txt fullrefman.pdf 2>/dev/null", options);
  dovrik_bench_commands("pdftotext, page 2,000 alone", "poppler",
                        "dovrik pdftotext -f 2000 -l 2000 fullrefman.pdf",
                        "pdftotext -f 2000 -l 2000 fullrefman.pdf -", options);
  dovrik_bench_commands("pdfconvert -m structure, 2,415 pages", "own pdftotext",
                        "dovrik pdfconvert -m structure fullrefman.pdf 2>/dev/null",
                        "dovrik pdftotext fullrefman.pdf 2>/dev/null", options);
}
