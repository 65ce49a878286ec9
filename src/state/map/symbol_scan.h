// state/map/symbol_scan.h — finds the definitions in source text by the look of single lines.
//
// A line is judged without what stands above it, so a search may jump to any line; the price is
// that a definition inside a long comment or string counts too. Work is linear for any input.
#pragma once

#include <cstddef>
#include <string_view>

struct dovrik_language_t;

// By the ending of the file's name: C, C++, Python, Go, JavaScript, TypeScript, Rust, Java, Ruby,
// C#, PHP, Swift, Kotlin, shell. Null for others.
const dovrik_language_t* dovrik_symbol_language(std::string_view file_name);

struct dovrik_symbol_t {
  std::string_view name;  // in the text
  const char* kind;       // static: "function", "method", "class", "struct", "macro", …
};

// Does the line that begins at `start` define something?
bool dovrik_symbol_scan_line(const dovrik_language_t& language, std::string_view text, size_t start,
                             dovrik_symbol_t* out);

// Calls each(symbol, line number) for all definitions of the text.
template <class Each>
void dovrik_symbol_scan(const dovrik_language_t& language, std::string_view text, Each each) {
  dovrik_symbol_t symbol;
  int line = 1;
  for (size_t start = 0; start < text.size(); line++) {
    if (dovrik_symbol_scan_line(language, text, start, &symbol)) each(symbol, line);
    const size_t end = text.find('\n', start);
    start = end == text.npos ? text.size() : end + 1;
  }
}

// Letters, digits, "_", "$" and all that is not ASCII.
inline bool dovrik_symbol_is_name_byte(char c) {
  const auto byte = static_cast<unsigned char>(c);
  return unsigned((byte | 32) - 'a') < 26 || unsigned(byte - '0') < 10 || c == '_' || c == '$' ||
         byte >= 0x80;
}
