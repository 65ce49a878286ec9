// needs: poppler-utils fonts-dejavu-core
#include "pdf/text/pdf_text.h"

#include <cmath>

#include "pdf/pdf_testing.h"
#include "platform/fileio.h"
#include "selftest/shell.h"
#include "selftest/tap.h"

namespace {

using file_t = dovrik_pdf_test_file_t;
using namespace std::literals;
constexpr auto stream = dovrik_pdf_test_stream;
// Opens a text object at (50, 700) with a font size of 10 and a leading of 12. So in what follows,
// T* and ' go 12 down, and a number in a TJ array moves the pen by a hundredth of itself,
// backwards if it is positive.
constexpr char start[] = "BT /F1 10 Tf 12 TL 50 700 Td ";

// `content` goes behind `start`, and `text` is the whole output expected, down to its last line
// end; one that begins with ! is an error code instead. The numbers in a row decide where spaces
// fall: in the first, -30 opens a gap of 0.3 and 80 takes back 0.8, neither of which is a space,
// while -250 opens 2.5, which is one. In the second, "in" is 7.78 wide in Helvetica, so a move of
// 7.8 lands where the pen is.
constexpr struct {
  const char *what, *content, *text;
  // A row that names no format is read as "text"; the others test what a format does differently
  // with the same operators.
  const char* format = "text";
} contents[] = {
    {"kerning is no space", "[(do)-30(cu)80(ment)-250(ation)]TJ", "document ation\n"},
    {"a move to where the pen is", "(in)Tj 7.8 0 Td(vo)Tj ET BT 68.4 700 Td(ke)Tj 15 0 Td(it)Tj",
     "invoke it\n"},
    {"spacings make and unmake spaces", "(a)Tj 3 Tc(sa)Tj 0 Tc -2.7 Tw(lo gin)Tj", "as a login\n"},
    {"shown spaces stay", "(  a   b )Tj(c)'", "  a   b\nc\n"},
    {"a larger step is an empty line", "(a)Tj(b)'(c)' 0 -18 Td(d)Tj", "a\nb\nc\n\nd\n"},
    {"raised text stays in its line", "(x)Tj 4 Ts(2)Tj 0 Ts( y)Tj", "x2 y\n"},
    {"a fraction is no number",
     "(factor )Tj/F1 7 Tf 4 Ts(1)Tj -3 Ts[556(2)]TJ/F1 10 Tf 0 Ts( or 2)Tj/F1 7 Tf 4 Ts(3)Tj "
     "-3 Ts[556(4)]TJ/F1 10 Tf 0 Ts( cups, )Tj/F1 7 Tf 4 Ts(5)Tj -3 Ts[834(10)]TJ 4 Ts( 10)Tj "
     "-3 Ts[834(5)]TJ",
     "factor 1 2 or 2 3 4 cups, 5 10 10 5\n"},
    {"a number that is printed twice for bold",
     "(7)Tj .3 0 Td(7)Tj 50 0 Td(27)Tj .3 0 Td(27)Tj 50 0 Td(110)Tj", "7 7 27 27 110\n"},
    {"and in a narrow font", "80 Tz(27)Tj .3 0 Td(27)Tj", "27 27\n"},
    {"logos, formulas and powers are whole",
     "(L)Tj/F1 7 Tf 2 Ts[514(A)]TJ/F1 10 Tf 0 Ts[150(T)]TJ -2 Ts[167(E)]TJ 0 Ts[125(X )]TJ(H)Tj"
     "/F1 7 Tf -2 Ts(2)Tj/F1 10 Tf 0 Ts(O 10)Tj/F1 7 Tf 4 Ts(2)Tj",
     "LATEX H2O 102\n"},
    {"a comma under a footnote's sign", "(Li)Tj/F1 7 Tf 4 Ts(*)Tj/F1 10 Tf 0 Ts[389(, Wu)]TJ",
     "Li*, Wu\n"},
    {"a move far back is a new line", "(A)Tj -40 0 Td(B)Tj", "A\nB\n"},
    {"BT keeps the leading", "(a)Tj ET BT 50 700 Td T*(b)Tj 0 0(c)\"", "a\nb\nc\n"},
    {"only showing operators show", "/P<</Lang(en-US)>>BDC % (no) Tj\n(x)Tw(yes)Tj EMC", "yes\n"},
    {"inline pictures",
     "ET BI/W 11/H 1/BPC 8/CS/G ID  EI (no) Tj EI BI/F/Fl ID \1 EI \2(no)Tj\nEI BT(yes)Tj",
     "yes\n"},
    {"an inline picture without an end", "BI/W 1 ID (a)Tj", "!-1153"},
    {"control bytes", "(a\\001\\tb\\200)Tj", "a\ufffd b€\n"},
    {"raw: moves add nothing", "(A)Tj 50 -20 Td[(B)-20(C)-300(D)]TJ(E)' ET", "ABC D\nE\n", "raw"},
    {"layout follows the matrix",
     "ET 1 0 0 -1 0 792 cm BT 1 0 0 -1 50 90 Tm(low)Tj 0 20 Td(high)Tj", "high\nlow\n", "layout"},
    {"layout keeps the right end of a line", "(one)Tj 400 0 Td(end)Tj -400 -12 Td(two)Tj",
     "one end\ntwo\n", "layout"},
    {"layout reads columns, under their title",
     "150 0 Td(A title across the gutter)Tj -150 0 Td(a)'(b)'(c)' 200 36 Td(d)'(e)'(f)'",
     "A title across the gutter\na\nb\nc\nd\ne\nf\n", "layout"},
    {"layout keeps the rows of a table",
     "(a)Tj 200 0 Td(1)Tj -200 0 Td(b)' 200 0 Td(2)Tj -200 0 Td(c)' 200 0 Td(3)Tj ",
     "a 1\nb 2\nc 3\n", "layout"},
    {"html", "(a<b & \"c\")Tj 0 -50 Td(d)Tj", "<p>a&lt;b &amp; &quot;c&quot;</p>\n<p>d</p>\n",
     "html"},
    {"markdown",
     "(Introduction)Tj T*(Some text)'(more text)'(\\225 one)'(* two)'(3\\) three)' T*(Done.)'",
     "## Introduction\n\nSome text more text\n- one\n- two\n3. three\n\nDone.\n", "markdown"},
    {"markdown: only bullets are bullets", "(\\200 5)Tj(\\223so\\224)'", "€ 5 “so”\n", "markdown"},
    {"an unknown format", "", "!-22", "Text"},
};

// The font is object 5, `data` the stream 6.
constexpr struct {
  // `font` holds entries for the font's dictionary, without its brackets, and `shown` lacks its
  // last Tj, which the loop adds. The rows on widths test them by moves: in /Widths, a is 2000
  // wide, so at size 10 it ends 20 further on, just where the Td puts b, and no space appears. b
  // is 100 wide and ends after 1, so the next move of 3 leaves a gap of 2, which is a space.
  const char *what, *font, *data, *shown, *text;
} fonts[] = {
    {"differences", "/Encoding<</Differences[65/Aacute/uni0416/f_i/u1F600/a.sc/afii10017/g17]>>",
     "", "(ABCDEFG)", "ÁЖfi😀aАG\n"},
    {"MacRoman", "/Encoding/MacRomanEncoding", "", "<808a>", "Ää\n"},
    {"StandardEncoding", "/Encoding/StandardEncoding", "", "<27aeb1e880>", "’ﬁ–Ł?\n"},
    {"Symbol", "/BaseFont/Symbol", "", "<61b9>", "α≠\n"},
    {"ZapfDingbats", "/BaseFont/ZapfDingbats", "", "<34ac>", "✔①\n"},
    {"a Type 1 font's own encoding", "/FontDescriptor<</FontFile 6 0 R>>",
     "%!PS\n/Encoding 256 array 0 1 255{1 index exch/.notdef put}for dup 123/endash put readonly "
     "def eexec",
     "(1988{2022)", "1988–2022\n"},
    {"a glyph with a name of its own is not the letter of its code",
     "/Encoding<</Differences[65/gear/g66/angbracketleft/summationdisplay]>>", "", "(ABCD)",
     "\ufffdB⟨∑\n"},
    {"the second hyphen and the bullets of WinAnsi", "/Encoding/WinAnsiEncoding", "", "<61ad6281>",
     "a-b•\n"},
    {"a font that is not embedded has curly quotes", "/Subtype/Type1/BaseFont/Times-Roman", "",
     "<276093>", "’‘“\n"},
    {"a map to nothing says nothing", "/ToUnicode 6 0 R/Encoding<</Differences[27/f_i]>>",
     "beginbfchar<1B><>endbfchar", "<1b>", "fi\n"},
    {"a simple font's codes are one byte; a miss falls back", "/ToUnicode 6 0 R",
     "begincodespacerange<0000><FFFF>endcodespacerange beginbfchar<0041><0058>endbfchar", "(AB)",
     "XB\n"},
    {"ranges", "/Subtype/Type0/Encoding/Identity-H/ToUnicode 6 0 R",
     "beginbfrange<0001><0002><00660069><0003><0004>[<D83DDE00><D800>]<0010><FFFF><0061>endbfrange "
     "beginbfchar<0011><005F>endbfchar",
     "<0001000200030004001000110012>", "fifj😀\ufffda_c\n"},
    {"glyph numbers are no letters", "/Subtype/Type0/Encoding/Identity-H", "", "<00410042>",
     "\ufffd\ufffd\n"},
    {"unless they are those of a known collection",
     "/Subtype/Type0/Encoding/Identity-H/DescendantFonts[<</CIDSystemInfo<</Ordering(Japan1)>>>>]",
     "", "<0022034b20c0ffff>", "Aあ倢\ufffd\n"},
    {"codes that are Unicode", "/Subtype/Type0/Encoding/UniJIS-UCS2-H", "", "<65e5672c>", "日本\n"},
    {"/W",
     "/Subtype/Type0/Encoding/Identity-H/ToUnicode 6 0 R/DescendantFonts[<</DW 100/W[1[500]2 3 "
     "700]>>]",
     "beginbfrange<0001><0009><0061>endbfrange", "<00010002>Tj 12 0 Td<0004>Tj 3 0 Td<0001>",
     "abd a\n"},
    {"/Widths", "/FirstChar 97/Widths[2000 100]", "", "(a)Tj 20 0 Td(b)Tj 3 0 Td(a)", "ab a\n"},
    {"accents that are drawn over their letters",
     "/FirstChar 96/Widths[5 500 500 500 500 500 500 500 500 500]/Encoding<</Differences[103/acute/"
     "cedilla/dotlessi]>>",
     "", "[(abg)500(e)-600(c)500(h)]TJ 50 3 Td(g)Tj 0 -3 Td(i)", "abé ç í\n"},
    {"an arrow over a letter", "/FirstChar 97/Widths[500]/Encoding<</Differences[97/vector]>>", "",
     "(a)Tj 0 -3 Td(B)", "\u20d7B\n"},
    {"letters that a browser gives as radicals",
     "/ToUnicode 6 0 R/Subtype/Type0/Encoding/Identity-H",
     "beginbfrange<0001><0002>[<2F49><2EE9>]endbfrange", "<00010002>", "月黄\n"},
    {"an unreadable map", "/ToUnicode 9 0 R", "", "(a)", "!-1152: object 9"},
};

// Builds the PDF from the objects as they are at the call, so a check may change one object of a
// file and call this again.
void expect(const file_t& file, const char* text, const char* what, const char* format = "text") {
  dovrik_test_ok(dovrik_pdf_test_is(dovrik_pdf_test_text(file.bytes(), format), text), what);
}

// Made with fontTools: the glyphs fi, B, phi and quoteright for the codes 1, 65, 66 and 39, and "A"
// for 133.
void check_cff() {
  // The codes in hex are 1, 65, 66, 39 and 133. Code 65 has to give B and 66 phi, so a reader that
  // took them for ASCII would give A and B and be caught. The s makes a std::string, as two
  // character arrays can't be added.
  file_t file(start + "<0141422785>Tj"s);
  // There is no /Encoding here, so what the codes mean can come only from the font file.
  file.objects[5] = "<</Subtype/Type1/FontDescriptor<</FontFile3 6 0 R>>>>";
  // The filter lets the binary font stand in the source as hex digits.
  file.objects[6] = stream(
      "01000401000101010254000101010f8b8b949405b20ff2108bf212c1110001010104706869000000006d002301"
      "870008000401414227000501010911192129f8888b169494060ef8888b169494060ef8888b169494060ef8888b"
      "169494060ef8888b169494060e810301004101270001850022",
      "/Filter/ASCIIHexDecode");
  expect(file, "ﬁBφ’A\n", "a CFF font's own encoding");
}

void check_forms() {
  // The forms below have no /Resources of their own, so they find F1 and X only in these, which
  // are the page's.
  const std::string resources = "/Font<</F1 5 0 R/F2<</BaseFont/Symbol>>>>/XObject<</X 6 0 R>>";
  // The form is drawn while Symbol is set, so its b is β, until it sets F1 for its c. Q then
  // brings back F1, and a is a plain a. The form's matrix lifts its text to 24 and the page's text
  // is at 12, so in layout the form's line comes first.
  file_t file("/F1 10 Tf q/F2 10 Tf/X Do Q 1 0 0 1 0 12 cm(a)Tj", resources);
  file.objects[6] = stream("(b)Tj/F1 10 Tf(c)Tj", "/Subtype/Form/Matrix[1 0 0 1 0 24]");
  expect(file, "βc\na\n", "a form has its caller's font and resources; Q restores the font",
         "layout");
  // A form may hold text, so a filter that can't be undone has to fail the page and not quietly
  // leave the text out.
  file.objects[6] = stream("x", "/Subtype/Form/Filter/LZWDecode");
  expect(file, "!-1156: filter LZW", "an unreadable form");
  // A filter for pictures does no harm here, as an image holds no text to read.
  file.objects[6] = stream("x", "/Subtype/Image/Filter/JPXDecode");
  expect(file, "a\n", "pictures are not opened");
  // X is found again through the page's resources. The inner call has to be dropped and the page
  // read on to its a.
  file.objects[6] = stream("/X Do", "/Subtype/Form");
  expect(file, "a\n", "a form that calls itself");
  // Each run calls the form four times, so the levels would have 4, 16, 64 runs and so on, and the
  // comment behind % makes each run 1000 bytes longer. This is expected to end in an error, not in
  // a text that is cut short.
  file.objects[6] = stream("/X Do/X Do/X Do/X Do%" + std::string(1000, 'x'), "/Subtype/Form");
  expect(file, "!-1156: the forms", "forms that call each other many times over");
}

void check_span() {
  // The size is spread over three places: 1 from Tf, 6 from Tm and 2 from cm make 12. The start
  // (25, 350) is doubled to (50, 700).
  file_t file("2 0 0 2 0 0 cm BT/F1 1 Tf 6 0 0 6 25 350 Tm[(AV)-5000(cell)]TJ");
  // Object 3 is the page. Turned clockwise, a point (x, y) comes to (y, 612 - x) on a page 612
  // wide, so (50, 700) becomes (700, 562), and the text runs downwards, which is a `dy` of -1.
  file.add(3, "/Rotate 90");
  const std::string bytes = file.bytes();
  const dovrik_arena_scope_t arena;
  dovrik_pdf_doc_t* doc;
  dovrik_pdf_span_t* spans;
  size_t count;
  dovrik_pdf_open_memory(bytes, nullptr, &doc);
  dovrik_pdf_page_spans(doc, 0, arena, &spans, &count);
  // A and V are 667 wide each in Helvetica, which makes 1334 * 12 / 1000 = 16.008. The -5000 adds
  // 5 * 12 = 60, so the second span starts 76.008 further down, at about 486. The gap is wide
  // enough to split the line into two spans.
  dovrik_test_ok(count == 2 && spans[0].text == "AV"sv && spans[0].x == 700 && spans[0].y == 562 &&
                     spans[0].font_size == 12 && std::abs(spans[0].width - 16.008) < 0.01 &&
                     spans[0].dy == -1 && std::abs(spans[1].y - 486) < 0.1 &&
                     dovrik_pdf_text_note(doc).empty(),
                 "a span has its true start, width and size");
  // The array is the caller's to free, and only now, as the check above still reads it.
  free(spans);
  dovrik_pdf_close(doc);
}

// Gives the note that reading the first page leaves, with one annotation on that page. A failure
// gives "!", which is neither empty nor holds any part that is looked for, so it can't pass for a
// good note.
std::string note_of(const char* content, const std::string& annotation) {
  file_t file(content);
  file.add(3, "/Annots[<<" + annotation + ">>]");
  const std::string bytes = file.bytes();
  const dovrik_arena_scope_t arena;
  dovrik_pdf_doc_t* doc;
  dovrik_pdf_open_memory(bytes, nullptr, &doc);
  // Closes the document on return, after the result has been made.
  const dovrik_pdf_doc_ptr_t owner(doc);
  char* text;
  return dovrik_pdf_page_text(doc, 0, "text", arena, &text) ? "!" : dovrik_pdf_text_note(doc);
}

void check_entries() {
  const auto has = [](const std::string& note, const char* part) {
    return note.find(part) != note.npos;
  };
  // As LibreOffice writes a field with a value, and a comment.
  const std::string filled = note_of("", "/Subtype/Widget/Parent<</FT/Tx/T(city)/V(Lisbon)>>");
  // Type, name and value stand in the /Parent and not in the widget, so the reader has to look
  // there. The page itself shows no text, yet with a filled field the note must name the tools
  // that give its value and not suggest OCR.
  dovrik_test_ok(has(filled, "pdfinfo and pdf_metadata") && !has(filled, "OCR") &&
                     has(note_of("BT(a)Tj", "/Subtype/Text/Contents(A note)"), "typed notes"),
                 "what was filled in or noted is not left out in silence");
  // A button that is /Off counts as empty, so the bare page still gets the advice on OCR. A link's
  // /Contents is no typed note, so a page with text gets no note at all.
  dovrik_test_ok(has(note_of("", "/Subtype/Widget/FT/Btn/V/Off"), "OCR") &&
                     note_of("BT(a)Tj", "/Subtype/Link/Contents(where to)").empty(),
                 "empty fields and links are no matter");
}

// Reads a file from another program, whose fonts, codes and moves are not those of the test's own
// files.
void check_peer() {
  const char* what = "a page that cairo has written anew";
  dovrik_test_write_file("in.pdf", file_t(start + "(The first line)Tj(second line)' ET"s).bytes());
  int code;
  dovrik_test_shell("pdftocairo -pdf in.pdf out.pdf 2>&1", &code);
  // 127 is the shell's code for a command that isn't found. Other failures are not looked at here;
  // they show in the text.
  if (code == 127) return dovrik_test_skip(what, "pdftocairo is missing");
  std::string bytes;
  dovrik_fileio_read_text("out.pdf", 1 << 24, &bytes);
  dovrik_test_ok(
      dovrik_pdf_test_is(dovrik_pdf_test_text(bytes, "layout"), "The first line\nsecond line\n"),
      what);
}

}  // namespace

int test_pdf_text() {
  // The 10 are one from check_cff, five from check_forms, one from check_span, two from
  // check_entries and one from check_peer, which counts even when it is skipped. A new check
  // outside the tables must raise it.
  dovrik_test_plan(std::size(contents) + std::size(fonts) + 10);
  for (const auto& c : contents)
    expect(file_t(start + std::string(c.content)), c.text, c.what, c.format);
  for (const auto& c : fonts) {
    file_t file(start + std::string(c.shown) + "Tj");
    file.objects[5] = "<<"s + c.font + ">>";
    // Set in every case, even if empty; the fonts of rows without data don't refer to it.
    file.objects[6] = stream(c.data, "");
    expect(file, c.text, c.what);
  }
  check_cff();
  check_forms();
  check_span();
  check_entries();
  check_peer();
  return dovrik_test_done();
}
