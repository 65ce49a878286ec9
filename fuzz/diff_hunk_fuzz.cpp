// A unified diff, a NUL, and the text that it is applied to.
#include "base/arena.h"
#include "fuzz.h"
#include "text/patch.h"

DOVRIK_FUZZ(input) {
  const std::string patch(input.substr(0, input.find('\0')));
  const std::string text(input.substr(std::min(input.size(), patch.size() + 1)));
  const dovrik_arena_scope_t arena;
  dovrik_diff_result_t diff;
  if (dovrik_diff_parse_unified(patch.c_str(), arena, &diff) != 0) return;
  char* out;
  size_t length;
  if (dovrik_diff_apply(text.c_str(), text.size(), &diff, arena, &out, &length) == 0)
    dovrik_fuzz_require(out[length] == '\0');
}
