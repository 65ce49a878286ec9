// A converted document as JSON: the whole tree, or chunks for a search index.
#include <cmath>
#include <cstring>

#include "base/json.h"
#include "pdf/convert/pdf_export.h"
#include "pdf/pdf_append.h"

namespace {

using block_t = dovrik_pdf_block_t;
using enum dovrik_pdf_block_type_t;

// Appends a quoted JSON string, or null for a NULL pointer. Table cells rely on the null to keep
// their column, while tree_writer_t::text leaves out the whole key instead.
void append_string(std::string* out, const char* text) {
  if (!text) {
    *out += "null";
    return;
  }
  const size_t start = out->append("\"").size(), length = strlen(text);
  out->resize(start + 6 * length + 8);
  out->resize(start + dovrik_json_escape_n(&(*out)[start], out->size() - start, text, length));
  *out += '"';
}

void append_box(std::string* out, const block_t& block) {
  // JSON has no form for infinity or NaN, and printf would write them as words that break the
  // parse, so they become 0.
  const auto finite = [](double value) { return std::isfinite(value) ? value : 0; };
  dovrik_pdf_buf_appendf(out, R"({"x": %.2f, "y": %.2f, "width": %.2f, "height": %.2f})",
                         finite(block.x), finite(block.y), finite(block.width),
                         finite(block.height));
}

// Writes the tree as nested objects. open and close must pair up, and element or key must come
// before each value inside, as they place the commas and line breaks. options is a reference, so
// it has to outlive the writer.
struct tree_writer_t {
  const dovrik_pdf_json_options_t& options;
  std::string out = {};
  size_t level = 0;
  // One flag is enough for all levels. open sets it; close clears it, because the object just
  // closed is itself an element of the one around it, so the next element there gets its comma.
  bool empty = true;  // the innermost object or array, so far

  void new_line() {
    if (options.pretty) out.append("\n").append(2 * level, ' ');
  }
  void open(char bracket) {
    out += bracket;
    level++;
    empty = true;
  }
  void close(char bracket) {
    level--;
    new_line();
    out += bracket;
    empty = false;
  }
  void element() {
    if (!empty) out += ',';
    empty = false;
    new_line();
  }
  // Returns the output so that the caller can append the value. That has to happen at once, before
  // another key or element is written.
  std::string* key(const char* name) {
    element();
    return &out.append("\"").append(name).append("\": ");
  }
  void text(const char* name, const char* value) {
    if (value) append_string(key(name), value);
  }

  void table(const block_t& block) {
    // The key call places only the first name. The format carries the two others, so the three
    // share a line and need no commas from element.
    dovrik_pdf_buf_appendf(key("nrows"), R"(%d, "ncols": %d, "has_header": %s)", block.nrows,
                           block.ncols, block.has_header ? "true" : "false");
    key("cells");
    open('[');
    for (int32_t row = 0; row < block.nrows; row++) {
      element();
      // Each row is built by hand on one line, such as ["a", null], past open and close. The empty
      // flag is therefore untouched, and element still separates the rows.
      for (int32_t column = 0; column < block.ncols; column++)
        append_string(&out.append(column ? ", " : "["), block.cell(row, column));
      out += ']';
    }
    close(']');
  }

  void content(const block_t& block) {
    // A table with cells gives its cells alone; text and caption are written only for blocks
    // without them.
    if (block.has_cells()) return table(block);
    text(block.type == EQUATION ? "latex" : block.type == CODE ? "code" : "text", block.text);
    if (block.type == EQUATION) *key("is_inline") += block.is_inline ? "true" : "false";
    text("lang", block.lang);
    text("caption", block.caption);
  }

  void write(const block_t& block) {
    open('{');
    text("type", dovrik_pdf_converter_block_type_name(block.type));
    *key("page_id") += std::to_string(block.page_id);
    if (options.include_bbox) append_box(key("bbox"), block);
    key("content");
    open('{');
    // Running heads and feet stay in the tree with type, page and box, but their content is an
    // empty object.
    if (!block.is_furniture()) content(block);
    close('}');
    if (block.child_count) {
      key("children");
      open('[');
      for (const block_t* child : block.kids()) {
        element();
        write(*child);
      }
      close(']');
    }
    close('}');
  }
};

// Writes a flat array: walk visits parents before children, and chunk adds an object for each text
// that is long enough.
struct chunk_writer_t {
  const dovrik_pdf_chunks_options_t& options;
  std::string out = {};

  void chunk(const block_t& block, const char* text) {
    // The test for an empty text counts when min_chars is 0, which would let it through.
    if (!text || !*text || strlen(text) < options.min_chars) return;
    const char* type = dovrik_pdf_converter_block_type_name(block.type);
    std::string id = options.doc_id ? options.doc_id : "chunk";
    dovrik_pdf_buf_appendf(&id, "-p%d-%s", block.page_id, type);
    // A comma goes in front of each chunk but the first, so skipped blocks leave no stray one. The
    // identifier is escaped because doc_id comes from the caller.
    append_string(&out.append(out.empty() ? "" : ",\n").append("{\n  \"chunk_id\": "), id.c_str());
    append_string(&out.append(",\n  \"content\": "), text);
    dovrik_pdf_buf_appendf(&out, ",\n  \"block_type\": \"%s\",\n  \"page_id\": %d", type,
                           block.page_id);
    if (options.include_bbox) append_box(&out.append(",\n  \"bbox\": "), block);
    dovrik_pdf_buf_appendf(&out, ",\n  \"confidence\": %.3f", block.confidence);
    if (options.include_metadata)
      out +=
          ",\n  \"metadata\": {\n    \"source_type\": \"pdf\",\n    \"extracted_at\": \"auto\"\n  "
          "}";
    out += "\n}\n";
  }

  void walk(const block_t& block) {
    // The Markdown of a table is a temporary string that lives until chunk returns, so its pointer
    // is good for the call but must not be kept. A caption is preferred to the text, which for a
    // figure is the image's path.
    if (!block.is_furniture())
      chunk(block, block.has_cells() ? dovrik_pdf_converter_table_to_markdown(block).c_str()
                   : block.caption   ? block.caption
                                     : block.text);
    for (const block_t* child : block.kids()) walk(*child);
  }
};

}  // namespace

std::string dovrik_pdf_converter_export_json(const dovrik_pdf_converter_document_t& document,
                                             const dovrik_pdf_json_options_t& options) {
  tree_writer_t writer = {options};
  writer.open('{');
  // Without a root the "document" key is left out and the result is still a valid object.
  if (document.root) {
    writer.key("document");
    writer.write(*document.root);
  }
  if (!options.omit_metadata) {
    writer.key("metadata");
    writer.open('{');
    writer.text("title", document.title);
    writer.text("author", document.author);
    writer.close('}');
  }
  writer.close('}');
  return std::move(writer.out);
}

std::string dovrik_pdf_converter_export_chunks(const dovrik_pdf_converter_document_t& document,
                                               const dovrik_pdf_chunks_options_t& options) {
  chunk_writer_t writer = {options};
  if (document.root) writer.walk(*document.root);
  // With no chunks this is still a valid, empty array.
  return "[\n" + writer.out + "\n]\n";
}
