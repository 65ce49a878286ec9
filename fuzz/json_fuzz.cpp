// What the parser takes, the validator takes too.
#include "base/arena.h"
#include "base/json.h"
#include "fuzz.h"

DOVRIK_FUZZ(input) {
  if (input.empty()) return;  // length 0 means: up to the NUL
  const dovrik_arena_scope_t arena;
  dovrik_json_t* root;
  if (dovrik_json_parse(input, arena, &root) == 0) dovrik_fuzz_require(dovrik_json_is_valid(input));
}
