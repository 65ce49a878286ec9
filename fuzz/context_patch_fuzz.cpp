// A context patch, a NUL, and the text that its hunks are applied to.
#include "fuzz.h"
#include "text/context_patch.h"

DOVRIK_FUZZ(input) {
  const std::string_view patch = input.substr(0, input.find('\0'));
  std::string text(input.substr(std::min(input.size(), patch.size() + 1))), block;
  for (const auto& op : dovrik_context_patch_parse(patch).ops) {
    for (const std::string_view hunk : op.hunks) {
      const std::string before = text;
      if (dovrik_tools_context_patch_apply_hunk(&text, hunk, &block) != 0)
        dovrik_fuzz_require(text == before);
    }
  }
}
