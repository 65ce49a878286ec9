// A converted document as Markdown.
#include <algorithm>
#include <vector>

#include "pdf/convert/pdf_classify.h"
#include "pdf/convert/pdf_export.h"
#include "pdf/pdf_append.h"

namespace {

using block_t = dovrik_pdf_block_t;
using enum dovrik_pdf_block_type_t;

// Takes off all line feeds at the end, not just one: "a\n\n" gives "a". If there is nothing else,
// find_last_not_of returns npos, and npos + 1 wraps to 0, which gives an empty view.
std::string_view without_last_end(std::string_view text) {
  return text.substr(0, text.find_last_not_of('\n') + 1);
}

// Puts a backslash before each of `marked`, and `line_end` in place of each line feed.
void append_escaped(std::string* out, std::string_view text, std::string_view marked,
                    std::string_view line_end = "\n") {
  // A table by byte value, so each character costs one lookup. The casts to uint8_t matter: where
  // char is signed, a UTF-8 byte would give a negative index.
  bool is_marked[256] = {};
  for (const uint8_t c : marked) is_marked[c] = true;
  for (const char c : text) {
    if (is_marked[static_cast<uint8_t>(c)]) *out += '\\';
    if (c == '\n')
      *out += line_end;
    else
      *out += c;
  }
}

// Gathers the Markdown in out. walk goes down the tree, own picks the form of a block and
// with_text handles those that are nothing without text. Lists in a group take another way,
// through items. options is a reference and must outlive the writer.
struct writer_t {
  const dovrik_pdf_md_options_t& options;
  std::string out = {};

  void text(std::string_view text, std::string_view line_end = "\n") {
    // The dollar must stay first: substr(1) drops it when escape_dollar is off, and substr(0)
    // keeps the full set.
    constexpr std::string_view marked = "$!#()*+-.[\\]_`<";
    append_escaped(&out, text, marked.substr(!options.escape_dollar), line_end);
  }

  void paragraph(std::string_view own) {
    text(own);
    out += "\n\n";
  }

  // The fence is longer than any run of backticks inside.
  void fenced(const char* language, std::string_view code) {
    // Starting at 2 makes the fence at least three backticks. Code with a run of three sets
    // longest to 3 and gets a fence of four, so the run inside can't close it.
    size_t longest = 2, run = 0;
    for (const char c : code) longest = std::max(longest, run = c == '`' ? run + 1 : 0);
    out.append(longest + 1, '`').append(language ? language : "").append("\n");
    out.append(without_last_end(code)).append("\n").append(longest + 1, '`').append("\n");
  }

  // Needs a text; items and own check for it before they come here. The text loses its marker and
  // gets one that Markdown knows.
  void item(const block_t& block, size_t depth) {
    const dovrik_pdf_marker_t marker = dovrik_pdf_list_marker(block.text);
    std::string start(2 * depth, ' ');
    // Markdown takes a number only with '.' or ')' after it, so the last character of the label is
    // set to one of the two: "12)" stays as it is.
    if (marker.kind == '1')
      start.append(marker.label).back() = marker.label.ends_with(')') ? ')' : '.';
    else
      start += marker.kind == '*' || marker.kind == '+' ? marker.kind : '-';
    // Read from the right: start gets its space first and is then appended. Its size now includes
    // that space, which the indentation of further lines relies on. At depth 1 the label "12)"
    // gives "  12) ", so those lines begin with 6 spaces.
    out += start += ' ';
    // Markdown has no lists by letters, so the letter stays in the text.
    if (marker.kind >= 'a') text(std::string(marker.label) + " ");
    text(marker.rest, "\n" + std::string(start.size(), ' '));
    out += '\n';
  }

  // Goes down through groups and items alike, but only a LIST_ITEM makes its children one level
  // deeper, so a group inside an item doesn't indent them twice.
  void items(const block_t& parent, size_t depth) {
    for (const block_t* child : parent.kids()) {
      if (child->text && !child->is_furniture()) item(*child, depth);
      items(*child, depth + (child->type == LIST_ITEM));
    }
  }

  // The formula goes out unescaped, since backslashes and underscores are LaTeX. Only '<' is
  // replaced, as it could start an HTML tag. The space after \lt keeps it apart from a letter:
  // "a<b" becomes "a\lt b". A NULL delimiter writes nothing.
  void equation(const block_t& block) {
    const auto add = [&](const char* delimiter) { out += delimiter ? delimiter : ""; };
    if (!block.is_inline) out += '\n';
    add(block.is_inline ? options.inline_math_open : options.display_math_open);
    for (const char& c : std::string_view(block.text))
      out += c == '<' ? "\\lt " : std::string_view(&c, 1);
    add(block.is_inline ? options.inline_math_close : options.display_math_close);
    if (!block.is_inline) out += "\n\n";
  }

  void figure(const block_t& block) {
    if (block.text) {
      out += "![";
      text(block.alt_text ? block.alt_text : "Figure", " ");
      out += "](";
      for (const uint8_t c : std::string_view(block.text)) {
        // Bytes that would end or break the link target are percent-encoded: a space becomes %20
        // and '(' becomes %28. c is unsigned so that UTF-8 bytes don't count as less than a space.
        // '%' passes unchanged, which leaves a path that is already encoded as it was.
        const bool ends_path = c <= ' ' || std::string_view("\"()<>\\`").find(c) != out.npos;
        dovrik_pdf_buf_appendf(&out, ends_path ? "%%%02X" : "%c", c);
      }
      out += ")\n\n";
    }
    if (!block.caption) return;
    out += '*';
    // Line feeds become spaces and the last ones go, because a closing '*' right after white space
    // would not end the emphasis.
    text(without_last_end(block.caption), " ");
    out += "*\n\n";
  }

  void form(const block_t& block) {
    dovrik_pdf_buf_appendf(&out, "**Form Field**: `%s`", block.text ? block.text : "unknown");
    if (block.form_type) dovrik_pdf_buf_appendf(&out, " (%s)", block.form_type);
    if (block.form_value) dovrik_pdf_buf_appendf(&out, " = `%s`", block.form_value);
    out += "\n\n";
  }

  // own calls this only with a text that isn't NULL, and the string views made from it here depend
  // on that.
  void with_text(const block_t& block, size_t depth) {
    switch (block.type) {
      case SECTION_HEADER:
        out.append(block.heading_level(), '#').append(" ");
        // A heading with '#' ends with its line, so one of several lines is joined by spaces.
        text(without_last_end(block.text), " ");
        out += "\n\n";
        return;
      case BLOCKQUOTE:
        // Each line needs its own mark: "a\nb" gives "> a" and "> b". The last line feeds are cut
        // first, or an empty quoted line would follow.
        append_escaped(&out.append("> "), without_last_end(block.text), "\\<", "\n> ");
        out += "\n\n";
        return;
      case LIST_ITEM:
        item(block, depth);
        out += '\n';
        return;
      case EQUATION:
        return equation(block);
      case CODE:
        return fenced(block.lang, block.text);
      case CHEMICAL_BLOCK:
        out += '\n';
        fenced("chem", block.text);
        out += '\n';
        return;
      case TOC:
        out.append(2 * block.toc_level, ' ').append("- ");
        text(block.text, " ");
        return dovrik_pdf_buf_appendf(&out, " (p. %d)\n", block.toc_page);
      default:
        return paragraph(block.text);
    }
  }

  void own(const block_t& block, size_t depth) {
    // Figures and forms come before the test for text, as they have something to write without it:
    // a caption, or a field's type and value.
    if (block.type == FIGURE || block.type == PICTURE) return figure(block);
    if (block.type == FORM) return form(block);
    if (block.has_cells()) {
      out += options.tables_as_html ? dovrik_pdf_converter_table_to_html(block)
                                    : dovrik_pdf_converter_table_to_markdown(block);
      out += '\n';
    } else if (block.text) {
      with_text(block, depth);
    }
  }

  void walk(const block_t& block, size_t depth) {
    // items writes the whole group, so walk must not visit the children again.
    if (block.type == LIST_GROUP) {
      items(block, depth);
      // Appends one line feed or none, as the condition counts as 1 or 0: an empty group leaves no
      // gap.
      out.append(block.child_count > 0, '\n');
      return;
    }
    if (!block.is_furniture()) own(block, depth);
    // Pages start at depth 0 however the DOCUMENT was reached. Below them a block adds a level for
    // its children unless it is furniture, which writes nothing they could stand under.
    for (const block_t* child : block.kids())
      walk(*child, block.type == DOCUMENT ? 0 : depth + !block.is_furniture());
    if (block.type == PAGE && options.paginate)
      dovrik_pdf_buf_appendf(&out, "\n\n{%d}%s\n\n", block.page_id, options.page_separator);
  }
};

}  // namespace

// Works in two passes: the first escapes the cells and finds the column widths, the second writes
// the rows padded to them.
std::string dovrik_pdf_converter_table_to_markdown(const block_t& table) {
  constexpr size_t padding_limit = 80;  // or one long cell would blow up every row
  const size_t columns = table.ncols;
  std::vector<std::string> cells(table.nrows * columns);
  std::vector<size_t> widths(columns, 1);
  for (size_t i = 0; i < cells.size(); i++) {
    // A bare '|' would end the cell and a line feed would end the row, so one is escaped and the
    // other becomes a space.
    if (table.cells[i]) append_escaped(&cells[i], table.cells[i], "\\|<", " ");
    // The present width is the lower bound, so a column only grows, and it stays between 1 and the
    // limit, as clamp needs. Cells of 5 and 120 bytes give 5, then 80; the long one is still
    // written whole, because printf treats the width as a minimum.
    widths[i % columns] = std::clamp(cells[i].size(), widths[i % columns], padding_limit);
  }
  std::string out;
  const auto write_row = [&](const std::string* row) {
    for (size_t i = 0; i < columns; i++)
      dovrik_pdf_buf_appendf(&out, "| %-*s ", static_cast<int>(widths[i]),
                             row ? row[i].c_str() : "");
    out += "|\n";
  };
  // A Markdown table can't do without a header row. If the table has none, a blank one is written
  // and all its rows follow as data; otherwise the loop below starts at row 1.
  write_row(table.has_header ? cells.data() : nullptr);
  for (const size_t width : widths) out.append("|").append(width + 1, '-');
  out += "|\n";
  for (int32_t row = table.has_header; row < table.nrows; row++) write_row(&cells[row * columns]);
  return out;
}

std::string dovrik_pdf_converter_export_markdown(const dovrik_pdf_converter_document_t& document,
                                                 const dovrik_pdf_md_options_t& options) {
  writer_t writer = {options};
  if (document.root) writer.walk(*document.root, 0);
  return std::move(writer.out);
}
