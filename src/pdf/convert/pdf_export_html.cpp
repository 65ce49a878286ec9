// A converted document as a page of HTML.
#include "pdf/convert/pdf_classify.h"
#include "pdf/convert/pdf_export.h"
#include "pdf/pdf_append.h"

namespace {

using block_t = dovrik_pdf_block_t;
using enum dovrik_pdf_block_type_t;

constexpr char style[] = R"(  <style>
    body { font-family: -apple-system, BlinkMacSystemFont, 'Segoe UI', Roboto, Oxygen, Ubuntu, sans-serif; line-height: 1.6; margin: 2rem; max-width: 900px; margin-left: auto; margin-right: auto; }
    .page { margin: 2rem 0; padding: 1rem; border: 1px solid #ddd; border-radius: 4px; }
    .block { margin: 0.5rem 0; }
    h1, h2, h3, h4, h5, h6 { margin: 1rem 0 0.5rem; }
    pre { background: #f5f5f5; padding: 1rem; border-radius: 4px; overflow-x: auto; }
    code { font-family: 'SFMono-Regular', Consolas, 'Liberation Mono', Menlo, monospace; }
    table { border-collapse: collapse; width: 100%; margin: 1rem 0; }
    th, td { border: 1px solid #ddd; padding: 0.5rem; text-align: left; }
    th { background: #f5f5f5; font-weight: bold; }
    blockquote { border-left: 4px solid #ddd; margin: 1rem 0; padding-left: 1rem; color: #666; }
    .equation { text-align: center; margin: 1rem 0; font-size: 1.2em; }
    .figure { text-align: center; margin: 1rem 0; }
    .figure img { max-width: 100%; height: auto; }
    .caption { font-size: 0.9em; color: #666; margin-top: 0.5rem; }
    @media (max-width: 600px) { body { margin: 1rem; } }
  </style>
)";

// The hash is that of the file in this very version: change the two together.
constexpr char mathjax[] =
    "  <script id=\"MathJax-script\" async "
    "src=\"https://cdn.jsdelivr.net/npm/mathjax@3.2.2/es5/tex-mml-chtml.js\" "
    "integrity=\"sha384-Wuix6BuhrWbjDBs24bXrjf4ZQ5aFeFWBuKkFekO2t8xFU0iNaLQfp2K6/1Nxveei\" "
    "crossorigin=\"anonymous\"></script>\n";

// How a list counts. The list has one value for all its items, and each item's own marker is
// compared with it.
enum class numbering_t { none, digits, letters };

// Kind '1' gives digits and anything from 'a' up gives letters. The bullets '*', '+' and '-' and
// the zero kind sort below 'a', so they fall through to none.
numbering_t numbering_of(char marker) {
  return marker == '1'   ? numbering_t::digits
         : marker >= 'a' ? numbering_t::letters
                         : numbering_t::none;
}

// Gathers markup in out. walk goes down the tree and hands lists to list and item, which call each
// other for nested ones, and other blocks to own. The export uses a second writer for the head,
// just for wrap.
struct writer_t {
  std::string out = {};
  bool has_equation = false;

  // Writes nothing for NULL.
  void wrap(std::string_view before, const char* text, std::string_view after) {
    if (!text) return;
    // Only the text is escaped. What stands before and after it goes out raw, so it must be markup
    // built here and not words from the document.
    dovrik_pdf_append_html(&out.append(before), text);
    out += after;
  }

  // An item that is counted otherwise than its list keeps its marker in its text.
  void item(const block_t& block, numbering_t numbering) {
    const std::string_view text = block.text ? block.text : "";
    const dovrik_pdf_marker_t marker = dovrik_pdf_list_marker(text);
    const numbering_t own = numbering_of(marker.kind);
    // The value is written out, so a list that starts at 4 or skips a number still shows what the
    // text had. For a letter it is the place in the alphabet: 'c' - 'a' + 1 = 3.
    if (own == numbering && own != numbering_t::none)
      dovrik_pdf_buf_appendf(
          &out, "<li value=\"%d\">",
          marker.kind == '1' ? atoi(marker.label.data()) : marker.kind - 'a' + 1);
    else
      out += own == numbering ? "<li>" : "<li style=\"list-style: none\">";
    // Where the list draws the marker, it is cut from the text, or it would show twice. An item
    // that counts otherwise has its drawn marker hidden and so needs its full text.
    dovrik_pdf_append_html(&out, own == numbering ? marker.rest : text);
    if (block.child_count) list(block.kids());
    out += "</li>\n";
  }

  void list(std::span<const block_t* const> items) {
    // The first item settles the numbering of the whole list, so the span must not be empty. The
    // callers see to that: they check child_count first or pass a single block.
    const numbering_t numbering = numbering_of(items[0]->list_marker);
    out += numbering == numbering_t::none     ? "<ul>\n"
           : numbering == numbering_t::digits ? "<ol>\n"
                                              : "<ol type=\"a\">\n";
    for (const block_t* block : items) item(*block, numbering);
    out += numbering == numbering_t::none ? "</ul>\n" : "</ol>\n";
  }

  void figure(const block_t& block) {
    out += "<div class=\"figure\">\n";
    // The img tag is left open here and closed by the alt text on the next line. Both depend on
    // block.text, so the tag comes out whole or not at all.
    wrap("  <img src=\"", block.text, "\"");
    if (block.text) wrap(" alt=\"", block.alt_text ? block.alt_text : "Figure", "\">\n");
    wrap("  <p class=\"caption\">", block.caption, "</p>\n");
    out += "</div>\n";
  }

  void own(const block_t& block) {
    switch (block.type) {
      case SECTION_HEADER: {
        // The closing bracket is part of the tag, so it serves both ends: level 2 gives "h2>",
        // which only needs the opening characters in front.
        const std::string tag = "h" + std::to_string(block.heading_level()) + ">";
        return wrap("<" + tag, block.text, "</" + tag + "\n");
      }
      case BLOCKQUOTE:
        return wrap("<blockquote class=\"block\">\n", block.text, "\n</blockquote>\n");
      case EQUATION: {
        const std::string delimiter = block.is_inline ? "$" : "$$";
        // The export reads this after the walk to decide whether the head gets the MathJax script.
        has_equation = true;
        return wrap("<div class=\"equation\">" + delimiter, block.text, delimiter + "</div>\n");
      }
      case CODE:
        // The opening tag is put together in pieces, as the language may be missing. A NULL text
        // is passed as "", since wrap would otherwise write nothing and leave both tags open.
        out += "<pre><code";
        wrap(" class=\"language-", block.lang, "\"");
        return wrap(">", block.text ? block.text : "", "</code></pre>\n");
      case FIGURE:
      case PICTURE:
        return figure(block);
      case CAPTION:
        return wrap("<p class=\"caption\">", block.text, "</p>\n");
      case TABLE:
        // A table without cells still has its plain text, and pre keeps the line breaks in it.
        if (!block.has_cells()) return wrap("<pre>", block.text, "</pre>\n");
        out += dovrik_pdf_converter_table_to_html(block);
        return;
      default:
        return wrap("<p class=\"block\">", block.text, "</p>\n");
    }
  }

  void walk(const block_t* block) {
    // list writes the children itself, so walk must return here or they would come out twice.
    if (block->type == LIST_GROUP && block->child_count) return list(block->kids());
    // An item outside a group becomes a list of its own with one entry, which keeps its number
    // through the value attribute. The span points at the local pointer and is used only during
    // the call.
    if (block->type == LIST_ITEM && !block->is_furniture()) return list({&block, 1});
    if (block->type == PAGE)
      dovrik_pdf_buf_appendf(&out, "<div class=\"page\" id=\"page-%d\">\n", block->page_id);
    // Only the block's own content is held back for furniture; its children are still visited and
    // judged for themselves.
    if (!block->is_furniture()) own(*block);
    for (const block_t* child : block->kids()) walk(child);
    if (block->type == PAGE) out += "</div>\n";
  }
};

}  // namespace

std::string dovrik_pdf_converter_table_to_html(const block_t& table) {
  std::string out = "<table>\n";
  for (int32_t row = 0; row < table.nrows; row++) {
    const bool header = row == 0 && table.has_header;
    out += "  <tr>";
    for (int32_t column = 0; column < table.ncols; column++) {
      out += header ? "<th>" : "<td>";
      // An empty cell still gets its tags, so the cells after it stay in their columns.
      if (const char* text = table.cell(row, column)) dovrik_pdf_append_html(&out, text);
      out += header ? "</th>" : "</td>";
    }
    out += "</tr>\n";
  }
  return out + "</table>\n";
}

std::string dovrik_pdf_converter_export_html(const dovrik_pdf_converter_document_t& document,
                                             const dovrik_pdf_html_options_t& options) {
  // The body is written before the head, because only the finished walk tells whether there is an
  // equation. The head grows in a writer of its own and is put in front at the end.
  writer_t body,
      page = {"<!DOCTYPE html>\n<html lang=\"en\">\n<head>\n  <meta charset=\"UTF-8\">\n"};
  if (document.root) body.walk(document.root);
  if (options.viewport)
    page.out += "  <meta name=\"viewport\" content=\"width=device-width, initial-scale=1.0\">\n";
  if (options.include_metadata) {
    page.wrap("  <title>", document.title, "</title>\n");
    page.wrap("  <meta name=\"title\" content=\"", document.title, "\">\n");
    page.wrap("  <meta name=\"author\" content=\"", document.author, "\">\n");
  }
  // The link comes before the built-in style, so at equal specificity the built-in rules win over
  // those of the linked sheet.
  page.wrap("  <link rel=\"stylesheet\" href=\"", options.stylesheet_href, "\">\n");
  page.out.append(style).append(body.has_equation ? mathjax : "").append("</head>\n<body>\n");
  // append returns a reference, so without the move the whole page would be copied into the
  // result.
  return std::move(body.out.insert(0, page.out).append("</body>\n</html>\n"));
}
