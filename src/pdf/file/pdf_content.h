// pdf/file/pdf_content.h — reads a content stream operator by operator.
//
//   for (dovrik_pdf_content_t content(bytes); content.next();)
//     if (content.op == "Do" && content.count == 1) ... content.operands[0] ...
//
// Comments are passed over. An inline picture is the one operator "BI": its operand is its header,
// as a dictionary with the keys as written (W or Width), and `picture` its stored bytes.
#pragma once

#include "pdf/file/pdf_lexer.h"

class dovrik_pdf_content_t {
 public:
  // The bytes must outlive the reader and its values.
  explicit dovrik_pdf_content_t(std::string_view bytes) : rest_(bytes) {}

  // False at the end, and at an inline picture that never ends.
  bool next();

  static constexpr size_t max_operands = 8;  // of more, the last ones are kept

  std::string_view op;
  dovrik_pdf_value_t operands[max_operands];
  size_t count = 0;
  std::string_view picture;
  bool cut_short = false;  // by an inline picture that never ends

 private:
  bool read_picture();

  std::string_view rest_;
};
