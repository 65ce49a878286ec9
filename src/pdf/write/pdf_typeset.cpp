/*
 * Turns text into page contents and hands them to the writer page by page. set cuts the text at
 * line ends, show_start_of collects as much as fits on a line and returns the rest, and end_page
 * wraps the collected strings in a text object. Characters are encoded in Helvetica's WinAnsi
 * bytes or in the codes of the writer's embedded font, which also decides how strings are spelled.
 * The count of lost characters lives in the writer and so goes on from text to text.
 */
#include "pdf/write/pdf_typeset.h"

#include <array>
#include <cerrno>

#include "base/io_interrupt.h"
#include "base/split.h"
#include "base/utf8.h"
#include "pdf/pdf_encoding.h"
#include "pdf/write/pdf_embedded_font.h"

namespace {

dovrik_pdf_code_t encode_helvetica(uint32_t code_point) {
  static const std::array<int, 256> widths = [] {
    std::array<int, 256> table = {};
    const dovrik_pdf_standard_font_t* font = dovrik_pdf_standard_font("Helvetica");
    for (int byte = ' '; byte < 256; byte++)
      table[byte] =
          dovrik_pdf_standard_width(font, dovrik_pdf_decode_byte(DOVRIK_PDF_ENC_WINANSI, byte));
    // The no-break space and the soft hyphen are as wide as the plain ones.
    table[0xa0] = table[' '];
    table[0xad] = table['-'];
    return table;
  }();
  // ASCII is the same in WinAnsi. A negative result means that there is no byte for the character,
  // and "?" takes its place and its width.
  const int known = code_point < 0x7f ? code_point : dovrik_pdf_encode_winansi(code_point);
  const uint16_t byte = known < 0 ? '?' : known;
  return {byte, widths[byte], known < 0};
}

class typesetter_t {
 public:
  typesetter_t(dovrik_pdf_writer_t* writer, dovrik_pdf_embedded_font_t* font)
      : writer_(writer),
        font_(font),
        page_(writer->geometry),
        room_((page_.width - 2 * page_.margin) * 1000 / page_.font_size),
        lines_per_page_(page_.lines_per_page()) {}

  int set(std::string_view text) {
    // Both loops run at least once, so empty text still gives a page and an empty line still takes
    // up its place.
    do {
      std::string_view line = dovrik_take_until(&text, '\n');
      if (line.ends_with('\r')) line.remove_suffix(1);
      do {
        // A page ends when another line needs room, not when it is full: 48 lines in the default
        // geometry make one page with no blank one after it.
        if (const int rc = lines_ == lines_per_page_ ? end_page() : 0) return rc;
        line = show_start_of(line);
      } while (!line.empty());
    } while (!text.empty());
    return end_page();
  }

 private:
  // What stands for a character on the page; 0 for nothing.
  static uint32_t shown(uint32_t c) {
    if (c == '\f' || c == 0xfeff) return 0;
    if (c == '\t' || c == '\r') return ' ';
    return c < ' ' || (c >= 0x7f && c < 0xa0) ? '?' : c;
  }

  dovrik_pdf_code_t encode(uint32_t c) {
    const dovrik_pdf_code_t code = font_ ? font_->encode(c) : encode_helvetica(c);
    const bool is_dash = c == 0x2010 || c == 0x2011 || c == 0x2212;  // hyphens, the minus
    // The hyphen itself isn't in the list, so this recurses once at most.
    return code.is_substitute && is_dash ? encode('-') : code;
  }

  void put(uint16_t code) {
    // Helvetica takes literal strings of single bytes, the embedded font four hex digits per code,
    // as in 01AB.
    if (!font_) return dovrik_pdf_escape_byte(&shown_, static_cast<char>(code));
    for (int shift = 12; shift >= 0; shift -= 4) shown_ += "0123456789ABCDEF"[code >> shift & 15];
  }

  // Shows as much as fits on one line, and returns the rest.
  std::string_view show_start_of(std::string_view line) {
    shown_ += font_ ? '<' : '(';
    size_t at = 0, space_at = 0, shown_at_space = 0, lost = writer_->lost, lost_at_space = lost;
    bool inked = false;
    for (double width = 0; at < line.size();) {
      uint32_t c;
      const size_t length = dovrik_utf8_decode(&line[at], line.size() - at, &c);
      if ((c = shown(c))) {
        // Remembers the state before the first space of a gap, so a wrapped line ends without
        // blanks. Leading spaces don't count as places to break.
        if (c == ' ' && inked)
          std::tie(space_at, shown_at_space, lost_at_space) = std::tuple(at, shown_.size(), lost);
        inked = c != ' ';
        const dovrik_pdf_code_t code = encode(c);
        // The first character goes in even if it is too wide; otherwise the line would never get
        // shorter and set would loop forever.
        if ((width += code.width) > room_ && at > 0) break;
        if (code.is_substitute && !lost++) writer_->first_lost = c;
        put(code.code);
      }
      at += length;
    }
    // Goes back to the last gap. The lost count goes back as well, since the characters after it
    // are read again for the next line. "hello world" that overflows in "world" is cut at 5.
    if (at < line.size() && space_at) {
      at = space_at;
      lost = lost_at_space;
      shown_.resize(shown_at_space);
    }
    writer_->lost = lost;
    // The first line of a page is shown where Td put it; the ' operator of the later ones moves
    // down by the leading first.
    shown_.append(font_ ? ">" : ")").append(lines_++ ? " '\n" : " Tj\n");
    // Blanks at the break vanish, and a rest of nothing but blanks makes no further line.
    return line.substr(std::min(line.size(), line.find_first_not_of(" \t\f\r", at)));
  }

  int end_page() {
    if (dovrik_is_interrupted()) return -EINTR;
    const std::string name = font_ ? "/F2 " : "/F1 ";
    // The font name must match the key in the page's resources below, and TL must be set before
    // the ' operators in the text use it.
    const std::string content = "BT\n" + name + dovrik_pdf_numbers_text({page_.font_size}) +
                                "Tf\n" + dovrik_pdf_numbers_text({page_.leading}) + "TL\n" +
                                dovrik_pdf_numbers_text({page_.margin, page_.first_baseline()}) +
                                "Td\n" + shown_ + "ET\n";
    shown_.clear();
    lines_ = 0;
    const uint32_t object = font_ ? font_->object() : dovrik_pdf_writer_t::helvetica;
    return dovrik_pdf_writer_add_page(
        writer_, "/Font << " + name + dovrik_pdf_ref_text(object) + " >>", content);
  }

  dovrik_pdf_writer_t* writer_;
  dovrik_pdf_embedded_font_t* font_;  // NULL: Helvetica
  // Must stay declared before the two members below, which are computed from it.
  const dovrik_pdf_geometry_t& page_;
  double room_;  // of a line, in thousandths of the font size
  size_t lines_per_page_, lines_ = 0;
  std::string shown_;
};

int use_font(dovrik_pdf_writer_t* writer, const dovrik_ttf_font_t* font) {
  // Fonts are compared by address, so a second copy of the same font is refused.
  if (writer->font) return writer->font->font() == font ? 0 : -EINVAL;
  auto embedded = std::make_shared<dovrik_pdf_embedded_font_t>();
  const int rc = embedded->load(font, writer);
  // Stored after loading succeeds, so a font that fails to load doesn't take the one place.
  if (rc == 0) writer->font = std::move(embedded);
  return rc;
}

}  // namespace

int dovrik_pdf_writer_add_page_text(dovrik_pdf_writer_t* writer, std::string_view text) {
  return dovrik_pdf_writer_add_page_text_font(writer, text, nullptr);
}

int dovrik_pdf_writer_add_page_text_font(dovrik_pdf_writer_t* writer, std::string_view text,
                                         const dovrik_ttf_font_t* font) {
  if (const int rc = dovrik_pdf_writer_check_page(writer)) return rc;
  if (!writer->geometry.has_room())
    return dovrik_pdf_fail(-EINVAL, "the margins leave no room for text");
  // Comes after the other checks, so that a call they refuse doesn't tie the writer to a font.
  if (const int rc = font ? use_font(writer, font) : 0) return rc;
  return typesetter_t(writer, font ? writer->font.get() : nullptr).set(text);
}
