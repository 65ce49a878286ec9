/*
 * Checks the conversion end to end: small page contents are written to a PDF, converted in
 * STRUCTURE mode and compared with the exact Markdown expected. The same cases then feed the
 * checks of the HTML, JSON and chunk exports, and further pages serve the utilities and
 * classifiers. All documents share one arena, so earlier ones stay usable while the PDF on disk is
 * overwritten for the next.
 */
#include "pdf/convert/pdf_converter.h"

#include <vector>

#include "base/json.h"
#include "pdf/convert/pdf_classify.h"
#include "pdf/convert/pdf_export.h"
#include "pdf/pdf_testing.h"
#include "selftest/tap.h"

namespace {

using document_t = dovrik_pdf_converter_document_t;
using enum dovrik_pdf_block_type_t;

// Each piece is a text object of its own, so x and y are absolute, measured from the page's lower
// left corner. The text goes into a PDF string as it is: "\\225" in a case reaches the file as an
// octal escape, and a lone parenthesis would have to be escaped.
std::string at(int x, int y, const char* text, const char* font = "/F1 10") {
  return "BT " + std::string(font) + " Tf " + std::to_string(x) + " " + std::to_string(y) +
         " Td (" + text + ") Tj ET\n";
}

// Two tables with a padding of 4 pixels and a paragraph behind each, as Chromium draws them: it
// moves the pen to each cell, and writes the spaces between words.
std::string browser_page() {
  // The heads of the first table stand further right than the cells below them, at 61 against 51,
  // so columns can't be told by equal left edges. In the second, "holds a bolt" at 523 and "in its
  // place" at 504 lie around the row's baseline of 513 and must end up in one cell.
  static constexpr struct {
    int x, y;
    const char* text;
  } drawn[] = {{61, 692, "Item"},         {113, 692, "Count"}, {174, 692, "Price"},
               {51, 663, "Widget"},       {113, 663, "3"},     {170, 663, "9.99"},
               {51, 634, "Gadget"},       {113, 634, "12"},    {170, 634, "120.00"},
               {45, 593, "Abroad also:"}, {51, 552, "Item"},   {127, 552, "Use"},
               {200, 552, "Price"},       {51, 513, "Nut"},    {94, 523, "holds a bolt"},
               {94, 504, "in its place"}, {51, 475, "Cog"},    {94, 475, "turns"},
               {200, 513, "0.05"},        {200, 475, "7"},     {45, 434, "Ask for more."}};
  std::string content;
  for (const auto& text : drawn) content += at(text.x, text.y, text.text, "/F1 16");
  return content;
}

// A writer that moves the pen to a word in another font as to the cells of a table.
std::string words_like_cells() {
  // These moves are relative: "q" starts at 95.9 and "flows." at 104.7. A Courier letter at size
  // 10 is 6 wide, so 2.8 is left between them, the width of a space and not of a column gap.
  return "BT /F1 10 Tf 72 712 Td (Heat) Tj /F2 10 Tf 23.9 0 Td (q) Tj /F1 10 Tf 8.8 0 Td "
         "(flows.) Tj ET\n" +
         at(72, 700, "Item") + at(110, 700, "Count of it") + at(180, 700, "Price") +
         at(72, 688, "Nut") + at(110, 688, "3 of all") + at(180, 688, "9.99");
}

// F2 is known by its name, while F3 has no name and just a descriptor, so the last case can tell a
// font's look from its name.
constexpr char resources[] =
    "/Font<</F1 5 0 R/F2<</BaseFont/Courier>>/F3<</FontDescriptor<</Flags 1>>>>>>";

// The result code is dropped on purpose. A failed conversion leaves the pointer at the empty
// document made here, so the case fails on its comparison and not on a NULL pointer.
document_t* convert(const std::string& content, dovrik_arena_t* arena) {
  dovrik_test_write_file("a.pdf", dovrik_pdf_test_file_t(content, resources).bytes());
  document_t* document = dovrik_pdf_document_new(arena);
  dovrik_pdf_converter_convert({.mode = dovrik_pdf_mode_t::STRUCTURE}, "a.pdf", arena, &document);
  return document;
}

bool holds(const std::string& text, std::initializer_list<const char*> parts) {
  // A text that lacks the part can't equal it either, so the comparison fails and yields the false
  // that is wanted.
  for (const char* part : parts)
    if (text.find(part) == text.npos) return dovrik_pdf_test_is(text, part);
  return true;
}

struct case_t {
  const char* what;
  std::string content;
  const char* markdown;
};

// check_exports picks cases 1, 2 and 5 by their position, so a new case belongs at the end.
std::vector<case_t> make_cases() {
  // Some expectations follow from numbers. In the code case the second line starts 12 points
  // further right, two Courier letters at size 10, hence two spaces; its three backticks call for
  // a fence of four. "well-known words" is centred and has a hyphen, yet its long words keep it
  // from being an equation. In the last case "3 Tr" hides what follows, and that setting outlives
  // the text object, so "hidden" and "named" are both invisible, and only the one in a font named
  // Courier is code.
  return {
      {"spans join to lines and lines to paragraphs, and two indents are no table",
       at(90, 700, "one") + at(110, 700, "two") + at(72, 688, "well-known") + at(72, 676, "<b>") +
           at(72, 650, "next"),
       "one two\nwell\\-known\n\\<b>\n\n\nnext\n\n\n"},
      {"each marker starts an item and is written once",
       at(72, 700, "Do:") + at(72, 688, "\\225") + at(100, 688, "this") + at(100, 676, "too") +
           at(72, 664, "\\225") + at(100, 664, "that") + at(72, 652, "12. count") +
           at(72, 620, "-v is none"),
       "Do:\n\n\n  - this\n    too\n  - that\n  12. count\n\n\\-v is none\n\n\n"},
      {"a table stands in place of its lines, with its columns from the left",
       at(72, 730, "Before") + at(200, 700, "Age") + at(300, 700, "City") + at(72, 688, "Al|ice") +
           at(200, 688, "30") + at(300, 688, "New") + at(300, 676, "York") + at(72, 640, "After"),
       "Before\n\n\n|         | Age | City     |\n|--------|----|---------|\n"
       "| Al\\|ice | 30  | New York |\n\nAfter\n\n\n"},
      {"code keeps its indentation and stays inside its fence",
       at(72, 700, "def f:   ```", "/F2 10") + at(84, 688, "- x    ```", "/F2 10"),
       "````python\ndef f:   ```\n  - x    ```\n````\n"},
      {"headings go by their size", at(260, 700, "A title", "/F1 24") + at(72, 600, "USAGE"),
       "# A title\n\n### USAGE\n\n"},
      {"a centred formula is an equation, centred words are not",
       at(285, 400, "a = b + 1") + at(270, 300, "well-known words"),
       "\n$$a = b + 1$$\n\nwell\\-known words\n\n\n"},
      {"the cells of narrow tables stay apart, and the paragraphs between them whole",
       browser_page(),
       "| Item   | Count | Price  |\n|-------|------|-------|\n"
       "| Widget | 3     | 9.99   |\n| Gadget | 12    | 120.00 |\n\nAbroad also:\n\n\n"
       "| Item | Use                       | Price |\n|-----|--------------------------|------|\n"
       "| Nut  | holds a bolt in its place | 0.05  |\n| Cog  | turns                     | 7     "
       "|\n\n"
       "Ask for more\\.\n\n\n"},
      {"a word in another font is no cell", words_like_cells(),
       "Heat q flows\\.\n\n\n| Item | Count of it | Price |\n|-----|------------|------|\n"
       "| Nut  | 3 of all    | 9.99  |\n\n"},
      {"cells that are shown at once stay apart, also by the width of a space",
       "BT /F1 10 Tf 72 700 Td [(all of the nuts)-300(3 for each)] TJ 0 -12 Td "
       "[(half of them)-1700(none at all)] TJ ET",
       "| all of the nuts | 3 for each  |\n|----------------|------------|\n"
       "| half of them    | none at all |\n\n"},
      {"contents are no table",
       at(72, 700, "One") + at(100, 700, ". . . . 3") + at(72, 688, "Two") +
           at(100, 688, ". . . . 5"),
       "One \\. \\. \\. \\. 3\nTwo \\. \\. \\. \\. 5\n\n\n"},
      {"options with their texts are no table",
       at(72, 700, "-a") + at(100, 700, "all of it") + at(72, 688, "-b") + at(100, 688, "brief") +
           at(72, 676, "--colour") + at(100, 664, "in colours"),
       "\\-a all of it\n\\-b brief\n\\-\\-colour\nin colours\n\n\n"},
      {"the hidden text of a scan is code only by its look or the name of its font",
       at(72, 700, "seen", "/F3 10") + "3 Tr " + at(72, 670, "hidden", "/F3 10") +
           at(72, 640, "named", "/F2 10"),
       "```\nseen\n```\nhidden\n\n\n```\nnamed\n```\n"},
  };
}

void check_exports(const std::vector<case_t>& cases, dovrik_arena_t* arena) {
  const document_t* list = convert(cases[1].content, arena);
  // The numbered item has to keep its own label although it follows bullets, and a page without
  // equations must not bring in a script.
  const std::string html = dovrik_pdf_converter_export_html(*list);
  dovrik_test_ok(holds(html, {"<ul>\n<li>this\ntoo</li>\n<li>that</li>\n", ">12. count"}) &&
                     html.find("<script") == html.npos,
                 "HTML has the list, and no script");
  dovrik_test_ok(holds(dovrik_pdf_converter_export_html(*convert(cases[5].content, arena)),
                       {"integrity=\"sha384-", "well-known words"}),
                 "an equation brings a checked script");
  // The empty corner of the table has to come out as null, not as an empty string.
  const std::string json = dovrik_pdf_converter_export_json(*convert(cases[2].content, arena));
  dovrik_test_ok(dovrik_json_is_valid(json) &&
                     holds(json, {R"([null, "Age", "City"],)", R"("text": "After\n")"}),
                 "JSON has the cells");
  // "Do:" is shorter than 9 characters and must give no chunk. The quotation mark as document id
  // shows whether ids are escaped, for the JSON would be invalid otherwise.
  const std::string chunks =
      dovrik_pdf_converter_export_chunks(*list, {.min_chars = 9, .doc_id = "\""});
  dovrik_test_ok(dovrik_json_is_valid(chunks) && holds(chunks, {"-p1-ListItem"}) &&
                     chunks.find("Do:") == chunks.npos,
                 "blocks that are long enough give chunks");
}

void check_utilities(dovrik_arena_t* arena) {
  document_t* document = convert(
      at(72, 760, "head") + at(72, 600, "one") + at(72, 500, "two") + at(72, 40, "foot"), arena);
  // Has to run before the merge: all four texts have one font size and are neighbours, so merging
  // first would join head and foot to the body.
  dovrik_pdf_converter_detect_headers_footers(document);
  dovrik_pdf_converter_merge_text_blocks(document, arena);
  dovrik_pdf_block_t** found;
  size_t count;
  char* path;
  // The order of the tests matters: `found` is read only once the search has succeeded with
  // exactly one block, and `path` only once it has been set.
  dovrik_test_ok(!dovrik_pdf_converter_find_blocks(document, TEXT, arena, &found, &count) &&
                     count == 1 && !dovrik_pdf_converter_get_block_path(*found, arena, &path) &&
                     path == std::string("Page1/Text") &&
                     dovrik_pdf_converter_export_markdown(*document) == "one\n two\n\n\n",
                 "heads and feet are left out, the rest merges");
  // The double spaces are right: one comes from the command, the other from the text. Ω has no
  // command and stays.
  dovrik_test_ok(dovrik_pdf_latex_from_text("α ≤ Ω", arena) == std::string("\\alpha  \\leq  Ω"),
                 "LaTeX");
}

void check_classifiers(dovrik_arena_t* arena) {
  document_t* document = convert(at(72, 700, "one") + at(72, 600, "two"), arena);
  const auto blocks = document->pages[0]->kids();
  // Conversion has already classified this block and left it as TEXT, so changing its text is
  // enough for the next call to type it.
  blocks.back()->text = "- two\n";
  dovrik_test_ok(dovrik_pdf_converter_classify_document(document, 612) == 0 &&
                     blocks.front()->type == TEXT && blocks.back()->type == LIST_ITEM,
                 "a document is classified anew after a change");

  // Takes the text by value to have a buffer of its own that the line can point to during the
  // call.
  const auto math = [](std::string text, double y) {
    dovrik_pdf_text_line_t line = {};
    // The middle is 281 + 25 = 306, exactly half of 612, so that height and content alone decide
    // the results.
    line.text = text.data(), line.x = 281, line.y = y, line.width = 50;
    return dovrik_pdf_converter_equation_detect(&line, 612, 792);
  };
  // The band for lines is 0.3, so the baseline must lie between 237.6 and 554.4: 400 does, 200
  // does not. "words" has no operator or symbol and gives 0 even in the middle.
  dovrik_test_ok(
      math("a = b + 1", 400) == 2 && math("a = b + 1", 200) == 1 && math("words", 400) == 0,
      "a line is an equation only in the middle of the page");
}

}  // namespace

int test_pdf_converter() {
  const std::vector<case_t> cases = make_cases();
  // The 8 are four checks of exports, two of utilities and two of classifiers; a check added there
  // has to be counted here.
  dovrik_test_plan(std::size(cases) + 8);
  const dovrik_arena_scope_t arena;
  for (const auto& c : cases)
    dovrik_test_ok(
        dovrik_pdf_test_is(dovrik_pdf_converter_export_markdown(*convert(c.content, arena)),
                           c.markdown),
        c.what);
  check_exports(cases, arena);
  check_utilities(arena);
  check_classifiers(arena);
  return dovrik_test_done();
}
