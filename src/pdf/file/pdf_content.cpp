/*
 * Splits a content stream into operators and their operands. next() takes values off the front of
 * `rest_` and gathers them until a keyword comes. An inline picture puts raw bytes amid that text,
 * so read_picture() must find where they end: known_size() gives the place to start looking, and
 * ends_picture() judges an "EI" by what follows it.
 */
#include "pdf/file/pdf_content.h"

#include <algorithm>

namespace {

dovrik_pdf_value_t header_value(const dovrik_pdf_value_t& header, std::string_view brief,
                                std::string_view full) {
  const dovrik_pdf_value_t value = dovrik_pdf_dict_find(header, brief);
  return value.is_null() ? dovrik_pdf_dict_find(header, full) : value;
}

// How many bytes the picture has, where its header tells; else 0.
double known_size(const dovrik_pdf_value_t& header) {
  const auto length = header_value(header, "L", "Length");
  if (length.is_number()) return dovrik_pdf_number(length);
  if (!header_value(header, "F", "Filter").is_null()) return 0;
  const auto space = header_value(header, "CS", "ColorSpace");
  int components = 1;  // at least
  if (space.is_name("RGB") || space.is_name("DeviceRGB")) components = 3;
  if (space.is_name("CMYK") || space.is_name("DeviceCMYK")) components = 4;
  const auto dimension = [&](std::string_view brief, std::string_view full, int64_t max) {
    return std::clamp<int64_t>(dovrik_pdf_integer(header_value(header, brief, full)), 1, max);
  };
  const int64_t bits =
      dimension("W", "Width", INT32_MAX) * dimension("BPC", "BitsPerComponent", 16);
  // Rows fill whole bytes: 10 pixels of 1 bit take (10 + 7) / 8 = 2. The product is a double
  // because the limits let it pass 2^63.
  return static_cast<double>((bits * components + 7) / 8) * dimension("H", "Height", INT32_MAX);
}

// "EI" also occurs by chance among the bytes of a picture; the true one has operators after it.
bool ends_picture(std::string_view after) {
  if (!after.empty() && !dovrik_pdf_is_space(after[0])) return false;
  for (const char c : after.substr(0, 10)) {
    if (c == '(' || c == '%' || after.find("ID") < 10) break;
    if ((c < ' ' || c > '~') && (c == 0 || !dovrik_pdf_is_space(c))) return false;
  }
  return true;
}

}  // namespace

bool dovrik_pdf_content_t::next() {
  count = 0;
  picture = {};
  for (dovrik_pdf_value_t value; dovrik_pdf_parse_value(&rest_, &value, false);) {
    if (value.kind == dovrik_pdf_kind_t::keyword) {
      op = value.text;
      return op != "BI" || read_picture();
    }
    // When all eight places are taken, the oldest operand drops out and the rest move down by one.
    if (count == max_operands) std::copy(operands + 1, operands + count--, operands);
    operands[count++] = value;
  }
  return false;
}

bool dovrik_pdf_content_t::read_picture() {
  dovrik_pdf_skip_space(&rest_);
  const char* start = rest_.data();
  dovrik_pdf_value_t value;
  while (!value.is_keyword("ID"))
    if (!dovrik_pdf_parse_value(&rest_, &value, false)) return false;
  operands[0] = {dovrik_pdf_kind_t::dict, {start, static_cast<size_t>(value.text.data() - start)}};
  count = 1;
  // One byte of white space parts ID from the data; a second could already belong to the picture.
  if (!rest_.empty()) rest_.remove_prefix(1);

  const double size = known_size(operands[0]);
  const size_t least = size > 0 && size < rest_.size() ? static_cast<size_t>(size) : 0;
  for (size_t at = least; (at = rest_.find("EI", at)) != rest_.npos; at++) {
    // Right at `least` the data may end with nothing before EI. Elsewhere white space must part
    // them, or the '>' that closes ASCII-coded data.
    const bool apart = at == least || dovrik_pdf_is_space(rest_[at - 1]) || rest_[at - 1] == '>';
    if (!apart || !ends_picture(rest_.substr(at + 2, 12))) continue;
    picture = rest_.substr(0, at);
    rest_.remove_prefix(at + 2);
    return true;
  }
  rest_ = {};
  cut_short = true;
  return false;
}
