// Whatever converts is JSON.
#include <algorithm>

#include "base/utf8.h"
#include "fuzz.h"
#include "text/json_document.h"
#include "text/yaml.h"

DOVRIK_FUZZ(input) {
  dovrik_yaml_state_t state;
  if (dovrik_yaml_to_json(input.data(), input.size(), &state) != 0)
    return dovrik_fuzz_require(state.error[0] && dovrik_utf8_valid(state.error));
  dovrik_fuzz_require(dovrik_utf8_valid(state.out));
  // The reader of JSON stops at a depth that YAML may pass.
  int depth = 0, deepest = 0;
  for (const char c : state.out)
    deepest = std::max(deepest, depth += (c == '[' || c == '{') - (c == ']' || c == '}'));
  dovrik_fuzz_require(dovrik_json_document_t().load(state.out) || deepest > 100);
}
