// The head of memories, skills and agent files.
#include <cstring>

#include "base/arena.h"
#include "fuzz.h"
#include "state/knowledge.h"

// Parsing must succeed on any input, and the body must be the tail of the text.
DOVRIK_FUZZ(input) {
  const dovrik_arena_scope_t arena;
  // c_str() cuts at the first NUL, so that ends_with() compares just what parse() was given.
  const std::string text = std::string(input).c_str();
  dovrik_knowledge_file_t file;
  dovrik_fuzz_require(file.parse(text.c_str(), arena) == 0 && text.ends_with(file.body));
  const char* value = file.text("description");
  dovrik_fuzz_require(!value || (*value && !strpbrk(value, "\n\r\033")));
  file.number("max_rounds", 0);
  file.flag("hidden");
}
