/*
 * Writes one page as text in the form the caller names. The raw form takes glyphs straight from
 * dovrik_pdf_page_glyphs as the file shows them; the others get finished lines in a scratch arena
 * and hand them to a writer chosen from a table, which also fixes the order of the lines. The
 * writers append to one string, which dovrik_pdf_page_text copies into the caller's arena only if
 * all went well.
 */
#include "pdf/text/pdf_text.h"

#include <algorithm>
#include <cerrno>

#include "base/utf8.h"
#include "pdf/pdf_append.h"
#include "pdf/text/pdf_accent.h"
#include "pdf/text/pdf_glyphs.h"
#include "pdf/text/pdf_lines.h"

namespace {

using lines_t = std::span<const dovrik_pdf_text_line_t>;

// Spaces where the file shows them or leaves a gap within a run; its moves add nothing.
class raw_writer_t final : public dovrik_pdf_glyph_sink_t {
 public:
  explicit raw_writer_t(std::string* out) : out_(*out) {}

  void show(const dovrik_pdf_glyph_t& g) override {
    // The gap runs from the end of the last glyph along the direction of the new one. It counts
    // only if that glyph wasn't a space and the pen hasn't been moved since; at size 10 it takes
    // more than 1.5.
    const double gap = dovrik_pdf_offset(end_x_, end_y_, g.dx, g.dy, g.x, g.y).along;
    const bool apart = in_word_ && gap > dovrik_pdf_word_gap * g.size;
    if (g.character->is_space || apart) out_ += ' ';
    out_ += g.character->text;
    in_word_ = !g.character->is_space;
    end_x_ = g.x + g.width * g.dx;
    end_y_ = g.y + g.width * g.dy;
  }
  bool add_accent(char32_t mark) override { return dovrik_pdf_add_accent(&out_, mark); }
  void moved() override { in_word_ = false; }
  void ended_line() override {
    // No break at the very start, and no more than one empty line in a row, however many text
    // objects end without showing text.
    if (!out_.empty() && !out_.ends_with("\n\n")) out_ += '\n';
    in_word_ = false;
  }

 private:
  std::string& out_;
  bool in_word_ = false;
  double end_x_ = 0, end_y_ = 0;
};

void write_line(const dovrik_pdf_text_line_t& line, std::string* out) {
  out->append(line.spans[0].spaces_before, ' ');
  *out += line.text;
  *out += '\n';
}

void write_text(lines_t lines, std::string* out) {
  for (const auto& line : lines) {
    if (line.starts_paragraph && !out->empty()) *out += '\n';
    write_line(line, out);
  }
}

void write_layout(lines_t lines, std::string* out) {
  for (const auto& line : lines) write_line(line, out);
}

void write_html(lines_t lines, std::string* out) {
  for (const auto& line : lines) {
    *out += "<p>";
    dovrik_pdf_append_html(out, line.text);
    *out += "</p>\n";
  }
}

// Takes the marker of a list item off the line and returns it as Markdown writes it; else "".
std::string take_list_marker(std::string_view* line) {
  std::string marker = "- ";
  size_t length = dovrik_pdf_bullet_length(*line);
  if (line->starts_with("- ") || line->starts_with("* ")) length = 1;
  // "12. Foo" has two digits, so the marker is "12. " and "Foo" remains; "3) Foo" gives "3. ".
  // "3.5 mm" and a bare "12" are no list items and stay whole.
  if (const size_t digits = line->find_first_not_of("0123456789"); digits && digits != line->npos) {
    const std::string_view after = line->substr(digits, 2);
    if (after != ". " && after != ") ") return "";
    marker = std::string(line->substr(0, digits)) + ". ";
    length = digits + 1;
  }
  if (length == 0) return "";
  // With nothing after the marker the search returns npos, and the minimum then takes the whole
  // line.
  line->remove_prefix(std::min(line->size(), line->find_first_not_of(' ', length)));
  return marker;
}

// The limits are in bytes, and only ASCII capitals and digits may start a heading: "2 Methods"
// passes, "Methods:" doesn't.
bool looks_like_heading(std::string_view line) {
  return line.size() >= 3 && line.size() <= 79 &&
         ((line[0] >= 'A' && line[0] <= 'Z') || (line[0] >= '0' && line[0] <= '9')) &&
         std::string_view("!),.:;?]").find(line.back()) == line.npos;
}

void write_markdown(lines_t lines, std::string* out) {
  const auto end_line = [&] {
    if (!out->empty() && !out->ends_with('\n')) *out += '\n';
  };
  for (size_t i = 0; i < lines.size(); i++) {
    std::string_view line = lines[i].text;
    if (lines[i].starts_paragraph && !out->empty() && !out->ends_with("\n\n")) {
      end_line();
      *out += '\n';
    }
    const bool alone =
        lines[i].starts_paragraph && (i + 1 == lines.size() || lines[i + 1].starts_paragraph);
    // The marker is tried before the heading, so "1. Scope" on a line of its own becomes a list
    // item.
    if (const std::string marker = take_list_marker(&line); !marker.empty()) {
      end_line();
      out->append(marker).append(line).append("\n");
    } else if (alone && looks_like_heading(line)) {
      out->append("## ").append(line).append("\n\n");
    } else {
      // Lines of a paragraph are joined by a space. After a list item the text goes on in the next
      // line, which Markdown still reads as part of the item.
      if (!out->empty() && !out->ends_with('\n')) *out += ' ';
      *out += line;
    }
  }
  end_line();
}

int write_page(dovrik_pdf_doc_t* doc, size_t page_index, std::string_view format,
               std::string* out) {
  static constexpr struct {
    std::string_view name;
    dovrik_pdf_order_t order;
    void (*write)(lines_t, std::string*);
  } formats[] = {{"text", dovrik_pdf_order_t::file, write_text},
                 {"layout", dovrik_pdf_order_t::layout, write_layout},
                 {"markdown", dovrik_pdf_order_t::file, write_markdown},
                 {"html", dovrik_pdf_order_t::file, write_html}};
  if (format == "raw") {
    raw_writer_t writer(out);
    return dovrik_pdf_page_glyphs(doc, page_index, &writer);
  }
  for (const auto& known : formats) {
    if (known.name != format) continue;
    const dovrik_arena_scope_t scratch;
    dovrik_pdf_text_line_t* lines;
    size_t count;
    const int rc =
        scratch ? dovrik_pdf_page_lines(doc, page_index, scratch, &lines, &count, known.order)
                : -ENOMEM;
    // The lines live in the scratch arena, which ends with this scope, so they must be written out
    // here.
    if (rc == 0) known.write({lines, count}, out);
    return rc;
  }
  return dovrik_pdf_fail(-EINVAL, "the format is none of text, raw, layout, markdown and html");
}

}  // namespace

int dovrik_pdf_page_text(dovrik_pdf_doc_t* doc, size_t page_index, const char* format,
                         dovrik_arena_t* arena, char** out) {
  if (!doc || !arena || !out) return -EINVAL;
  *out = nullptr;
  std::string text;
  int rc = dovrik_pdf_check_unlocked(doc);
  if (rc || (rc = write_page(doc, page_index, format ? format : "text", &text))) return rc;
  *out = dovrik_arena_strdup(arena, text.c_str());
  return *out ? 0 : -ENOMEM;
}

size_t dovrik_pdf_bullet_length(std::string_view line) {
  // The last two are how word processors pass on the bullets of Symbol and Wingdings.
  constexpr std::u32string_view bullets = U"•‣⁃∙■□▪▫▶▸►◆◇○●◦❖➢➤\uf0a7\uf0b7";
  uint32_t first = 0;
  // The length is in UTF-8 bytes, 3 for "•", so that take_list_marker() can cut the bullet off.
  const size_t length = dovrik_utf8_decode(line.data(), line.size(), &first);
  return bullets.find(first) == bullets.npos ? 0 : length;
}
