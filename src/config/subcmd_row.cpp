#include "config/subcmd_row.h"

std::string dovrik_subcmd_help_text(std::string_view help, const char* program) {
  std::string text;
  for (size_t i = 0; i < help.size(); i++) {
    const char next = help[i] == '%' && i + 1 < help.size() ? help[i + 1] : 0;
    if (next == 's')
      text += program ? program : "dovrik";
    else
      text += help[i];
    i += next == 's' || next == '%';
  }
  return text;
}
