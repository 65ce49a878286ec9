/*
 * Builds small PDF files in memory, writes them to disk and runs the PDF commands on them,
 * comparing what comes out with tables of expected results. Each table belongs to one command, and
 * its rows give the arguments, the expected output and, where it matters, the exit status and a
 * piece of the messages. The rows refer to the files by name, so all of them have to be written
 * before the first table runs. One document is made rich enough to serve most rows; the others
 * each bring about a single special condition.
 */
#include "pdf/pdf_testing.h"
#include "selftest/tap.h"
#include "subcmd_gnu/documents/pdf_command_testing.h"

namespace {

// In the second row é fits Latin-1 as E9 and € turns into '?', each line ends in \r\n, and no form
// feed stands between the pages. The row with -f 9 asks for a page past the end and expects
// neither text nor an error. No file called "missing" is created, on purpose.
constexpr command_case_t pdftotext_cases[] = {
    {"a.pdf", "", "é€\n\ftwo\n\fé€\n"},
    {"-nopgbrk -eol dos -enc latin-1 -l 2 a.pdf", "", "\xe9?\r\ntwo\r\n"},
    {"a.pdf -f 2 -l 2 -enc koi8-r", "", "two\n", 0, "unsupported -enc 'koi8-r'"},
    {"-f 9 a.pdf"},
    {"-f 0 a.pdf", "", "", 2, "-f must be >= 1"},
    {"-eol crlf a.pdf", "", "", 2, "invalid -eol 'crlf'"},
    {"--bogus", "", "", 2, "unknown option '--bogus'\nusage: dovrik pdftotext"},
    {"a.pdf -l", "", "", 2, "usage:"},
    {"missing", "", "", 1, "(rc=-2)\ndovrik pdftotext: No such file"},
    {"a.pdf > /dev/full", "", "", 1, "No space"},
    {"blank.pdf", "", "", 0, "hold no text"},
    {"unmapped.pdf", "", "\ufffd\n", 0, "U+FFFD"},
    {"locked.pdf", "", "", 1,
     "(rc=-1157)\ndovrik pdftotext: the file is encrypted and needs a password, perhaps the empty "
     "one: "
     "try -pwd ''"},
    {"-pwd x locked.pdf", "", "", 1, "(wrong password)"},
};

constexpr command_case_t pdftomd_cases[] = {
    {"-h | head -1", "", "usage: dovrik pdftomd [-f FIRST] [-l LAST] [-pwd PASSWORD] FILE\n"},
    {"-l 2 a.pdf", "", "é€\n\n---\n\ntwo\n"},
};

// Pages 2 and 3 follow each other directly, as HTML output has no page separator.
constexpr command_case_t pdftohtml_cases[] = {
    {"-f 2 a.pdf", "", "<p>two</p>\n<p>é€</p>\n"},
};

// The grep filters drop lines that would tie a row to the exact size of the test file or repeat
// page details. ModDate has no zone and is therefore shown in local time, so the expected "UTC"
// holds only where the tests run in that zone.
constexpr command_case_t pdfinfo_cases[] = {
    {"locked.pdf | grep -v size", "", "PDF version:     1.7\nEncrypted:       yes\n", 0,
     "needs a password"},
    {"-isodates a.pdf | grep Date", "",
     "CreationDate:    2023-01-15T10:30:00+05:30\nModDate:         2023-01-01T00:00:00\n"},
    {"-box -dests a.pdf | grep -v 'File size\\|^Page [23]'", "",
     R"(Pages:           3
Title:           Ж😀
Author:          a•€
Creator:         
Producer:        
PDF version:     1.7
Page size:       612 x 792 pts (letter)
Encrypted:       no
Tagged:          yes
Form:            AcroForm
JavaScript:      no
Page rot:        -90
Optimized:       no
Custom Metadata: no
Metadata Stream: no
UserProperties:  no
Suspects:        no
CreationDate:    Sun Jan 15 10:30:00 2023 +0530
ModDate:         Sun Jan 01 00:00:00 2023 UTC
Links:    1
  [0] page 1: https://example.org/
Outlines: 3
  [0] (page 1) One
    [1] (page -1) Inner
  [2] (page -1) Two
Form:     4 field(s)
  [0] name=a type=/Tx value=
  [1] name=a.b type=/Tx value=
  [2] name=a.b.c type=/Tx value=John
  [3] name=box type=/Btn value=Yes
Page boxes:
Page 1 size:      612 x 792 pts (letter)
Page 1 MediaBox:  [0 0 612 792]
Named destinations: 3
)"},
};

// The document behind a.pdf. Several of its structures lead back to themselves: outline 12 names
// 10 as its next, field 13 is among its own descendants, and name tree node 14 is its own child.
// The expected counts of 3 outlines, 4 fields and 3 destinations hold only if readers stop at what
// they have already seen.
std::string full_document() {
  dovrik_pdf_test_file_t file("(\\351\\200)Tj");
  file.add(1,
           "/MarkInfo 7 0 R/Outlines<</First 10 0 R>>/AcroForm<</Fields[13 0 "
           "R<</T(box)/FT/Btn/V/Yes>>]>>"
           "/Dests<</old[3 0 R]>>/Names<</Dests 14 0 R>>");
  // Object 3 is listed twice, so pages 1 and 3 show the same text.
  file.add(2, "/Kids[3 0 R 8 0 R 3 0 R]");
  file.add(3, "/Rotate -90");
  file.trailer = "/Info 6 0 R";
  // Object 6 has one full date and one with only a year, for both paths through the date defaults.
  // In object 8 only the second annotation is a link; the widget has a URI as well but must not be
  // counted.
  file.objects.insert({
      {6,
       "<</Title<FEFF0416D83DDE00>/Author(a\\001\\200\\240)/Trapped/False/"
       "CreationDate(D:20230115103000+05'30')/ModDate(D:2023)>>"},
      {7, "<</Marked true>>"},
      {8,
       "<</Contents 9 0 "
       "R/Annots[<</Subtype/Widget/URI(no)>><</Subtype/Link/A<</S/URI/URI(https://example.org/"
       ")>>>>]>>"},
      {9, dovrik_pdf_test_stream("(two)Tj")},
      {10, "<</Title(\\376\\377\\0O\\0n\\0e)/Dest[8 0 R/Fit]/First 11 0 R/Next 12 0 R>>"},
      {11, "<</Title(Inner)/Dest(name)>>"},
      {12, "<</Title(Two)/Next 10 0 R>>"},
      {13, "<</T(a)/FT/Tx/Kids[<</T(b)/Kids[<</T(c)/V(John)>>13 0 R]>>]>>"},
      {14, "<</Kids[<</Names[(a)[](b)[]]>>14 0 R]>>"},
  });
  return file.bytes();
}

}  // namespace

int test_pdftotext_cmd() {
  dovrik_pdf_test_file_t unmapped("/F1 9 Tf<0041>Tj"), locked;
  // Replaces the font with one that says nothing about its characters, so the text can only come
  // out as U+FFFD.
  unmapped.objects[5] = "<</Subtype/Type0>>";
  locked.trailer = "/Encrypt<</R 3>>";
  dovrik_test_write_file("a.pdf", full_document());
  dovrik_test_write_file("blank.pdf", dovrik_pdf_test_file_t("").bytes());
  dovrik_test_write_file("unmapped.pdf", unmapped.bytes());
  dovrik_test_write_file("locked.pdf", locked.bytes());
  // The plan is announced before the checks run and has to match their number. New rows are
  // counted by std::size, but a new table needs a term of its own.
  dovrik_test_plan(4 + std::size(pdftotext_cases) + std::size(pdftomd_cases) +
                   std::size(pdftohtml_cases) + std::size(pdfinfo_cases));
  dovrik_pdf_test_command("pdftotext", pdftotext_cases);
  dovrik_pdf_test_command("pdftomd", pdftomd_cases);
  dovrik_pdf_test_command("pdftohtml", pdftohtml_cases);
  dovrik_pdf_test_command("pdfinfo", pdfinfo_cases);
  return dovrik_test_done();
}
