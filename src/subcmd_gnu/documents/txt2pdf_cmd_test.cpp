// txt2pdf, pdfconvert and pdfimages.
// needs: qpdf poppler-utils fonts-dejavu-core
#include <unistd.h>

#include "pdf/pdf_testing.h"
#include "selftest/model_server.h"
#include "selftest/shell.h"
#include "selftest/tap.h"
#include "subcmd_gnu/documents/pdf_command_testing.h"

namespace {

using namespace std::literals;

// Runs txt2pdf, pdfconvert and pdfimages through a shell and compares what they print, their exit
// status and their messages. A row holds arguments, input, expected output and, where needed, an
// exit status, a piece of the message and a shell command that sets the scene. The driver at the
// end writes the PDF files that the rows name, so it must do that before it runs the tables. Two
// checks follow that fit no table: a round trip through qpdf and poppler, and a conversion that
// asks a model server.
constexpr command_case_t txt2pdf_cases[] = {
    {"&& dovrik pdftotext out.pdf", "a\0b\fc\f\n"sv, "Created out.pdf (2 page(s))\na?b\n\fc\n"},
    {"&& dovrik pdftotext out.pdf", "Łódź, −5 °C", "Created out.pdf (1 page(s))\n?ód?, -5 °C\n", 0,
     "2 characters (first \"Ł\") are not in the font"},
    {"-o o", "a\u200bb", "Created o (1 page(s))\n", 0, "1 character (\"<U+200B>\") is not in"},
    {"-o o -- -n", "", "Created o (3 page(s))\n", 0, nullptr, "seq 120 > -n"},
    {"-o /dev/stdout | tail -1", "a", "%%EOF\n"},
    {"-o - | tail -1", "a", "%%EOF\n"},
    {"-o link && test -L link && head -c4 old", "a", "Created link (1 page(s))\n%PDF", 0, nullptr,
     "touch old; ln -s old link"},
    {"-o /dev/full", "a", "", 1, "No space"},
    {"-font a.pdf -o old; cat old", "a", "kept\n", 0, "no TrueType", "echo kept > old"},
    {"-o t < t || cat t", "", "kept\n", 0, "is both input and output", "echo kept > t"},
    {"t t.pdf", "", "Created out.pdf (1 page(s))\n", 0, "ignoring extra operand 't.pdf'",
     "touch t"},
    {"-pagesize A4", "", "", 2, "invalid -pagesize 'A4'"},
    {"-fontsize nan", "", "", 2, "-fontsize must be > 0"},
    {"-margin 400", "", "", 2, "no room"},
    {"missing", "", "", 1, "cannot read input (missing)"},
};

// The range 2-9 is accepted though a.pdf has two pages, while 0 and the list 1,2 exit with 2. Rows
// that end in "kept" prove that a refused run leaves an existing output file as it was.
constexpr command_case_t pdfconvert_cases[] = {
    {"-p 2-9 --paginate a.pdf", "",
     "Hello\n\n\n\n\n{2}------------------------------------------------\n\n"},
    {"-p 1 -o old a.pdf && cat old", "", "Hello\n\n\n", 0, nullptr, "echo gone > old"},
    {"-o ./a.pdf a.pdf || head -c4 a.pdf", "", "%PDF", 0, "is both input and output"},
    {"-o old locked.pdf; cat old", "", "kept\n", 0, "needs a password", "echo kept > old"},
    {"-o /dev/full a.pdf", "", "", 1, "No space"},
    {"-p 1,2 a.pdf", "", "", 2, "invalid page range '1,2'"},
    {"-p 0 a.pdf", "", "", 2, "page number must be >= 1"},
    {"-f yaml a.pdf", "", "", 2, "unknown format 'yaml'"},
    {"a.pdf b.pdf", "", "", 2, "unexpected operand 'b.pdf'"},
    {"missing", "", "", 1, "conversion failed: file not found"},
    {"bad.pdf", "", "", 1, "page 1: filter LZWDecode is not supported"},
};

// The plain listing counts pages from 0, but -list and the names made with -p count from 1, hence
// p002. In the "nowhere" row the page line is still expected, as it is printed before the write
// fails.
constexpr command_case_t pdfimages_cases[] = {
    {"a.pdf", "",
     "page 0: 1 image(s)\n  ./dovrik_img_i000.png\npage 1: 1 image(s)\n  ./dovrik_img_i001.png\n"},
    {"-p -f 2 a.pdf d >/dev/null && ls d", "", "dovrik_img_p002_i000.png\n", 0, nullptr, "mkdir d"},
    {"-list -l 1 a.pdf", "",
     " page  index   width  height  type\n    1      0       2       1  inline\n"},
    {"-l 1 a.pdf nowhere", "", "page 0: 1 image(s)\n", 1, "cannot write 'nowhere/"},
    {"locked.pdf", "", "", 1, "takes no password"},
};

void check_peers(const std::string& dovrik) {
  const std::string font = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";
  const char* what = "qpdf finds no fault, and poppler reads every word back";
  // Returns after a single skip, which takes the place of the single result at the end, so the
  // planned count holds either way.
  for (const char* needed : {font.c_str(), "/usr/bin/qpdf", "/usr/bin/pdftotext"})
    if (access(needed, R_OK) != 0) return dovrik_test_skip(what, "no qpdf, poppler or DejaVu");
  int code;
  // The 900 numbered lines are joined into one long line, so txt2pdf has to wrap it and break
  // pages. On the way back tr turns each run of line and page breaks into one space, and cmp can
  // then compare byte for byte with t.
  dovrik_test_shell(
      "seq -f 'Größe Привет %g' 900 | tr '\\n' ' ' > t && " + dovrik + " txt2pdf -margin 0 -font " +
          font +
          " t && qpdf --check out.pdf && pdftotext -raw out.pdf - | tr -s '\\n\\f' '  ' | cmp - t",
      &code);
  dovrik_test_ok(code == 0, what);
}

}  // namespace

int test_txt2pdf_cmd() {
  dovrik_pdf_test_file_t file("BT (Hello) Tj ET BI/W 2/H 1/BPC 8/CS/G ID ab EI"), locked, bad;
  // Lists one page object twice, which gives a.pdf two pages with the same text and image.
  file.add(2, "/Kids[3 0 R 3 0 R]");
  locked.trailer = "/Encrypt<</R 3>>";
  bad.add(4, "/Filter/LZWDecode");
  dovrik_test_write_file("a.pdf", file.bytes());
  dovrik_test_write_file("locked.pdf", locked.bytes());
  dovrik_test_write_file("bad.pdf", bad.bytes());
  // The table sizes are counted here, so a new row needs no change, but a new check outside the
  // tables must raise the 5.
  dovrik_test_plan(5 + std::size(txt2pdf_cases) + std::size(pdfconvert_cases) +
                   std::size(pdfimages_cases));
  dovrik_pdf_test_command("txt2pdf", txt2pdf_cases);
  dovrik_pdf_test_command("pdfconvert", pdfconvert_cases);
  dovrik_pdf_test_command("pdfimages", pdfimages_cases);

  char program[4096];
  dovrik_test_bin_path(program, sizeof program);
  // The quotes keep a path with spaces one word in both shell commands below.
  const std::string dovrik = "'"s + program + "'";
  check_peers(dovrik);
  dovrik_model_server_t server(std::vector<dovrik_model_reply_t>{{R"([{"content":"seen"}])"}});
  int code;
  const std::string output = dovrik_test_shell(
      dovrik + " --api-base " + server.base() + " pdfconvert -m ocr -p 1 a.pdf", &code);
  // Only the start is compared, since the page text may be followed by line breaks.
  dovrik_test_ok(code == 0 && output.starts_with("seen"), "the configured model is asked");
  return dovrik_test_done();
}
