// A patch, a NUL, and the text that it is applied to; through each of the four readers.
#include "base/arena.h"
#include "fuzz.h"
#include "text/patch.h"

namespace {

// Variant 0 is the file as parsed, with strict settings; variant 1 is the reversed file, with
// INT32_MAX in place of the 0 and both switches on.
void apply(const dovrik_patch_file_t& file, const std::string& text, int variant,
           dovrik_arena_t* arena) {
  char* out;
  size_t length;
  dovrik_diff_result_t rejects;
  dovrik_diff_lines_t lines;
  if (dovrik_diff_split_text(text.data(), text.size(), arena, &lines) == 0)
    dovrik_patch_looks_applied(lines, &file, variant ? INT32_MAX : 0, variant);
  const int rc = dovrik_patch_apply(text.data(), text.size(), &file, variant ? INT32_MAX : 0,
                                    variant, variant, nullptr, arena, &out, &length, &rejects);
  // Past this return `out` and `rejects` are read, so every other code must have set them.
  if (rc == DOVRIK_ERR_DIFF_UNSUPPORTED) return;
  // A result of 0 goes with no rejected hunk, and any other code with at least one.
  dovrik_fuzz_require(out[length] == '\0' && (rc == 0) == (rejects.hunk_count == 0));
  if (rc == DOVRIK_ERR_DIFF_NO_MATCH) dovrik_fuzz_require(std::string_view(out, length) == text);
  dovrik_patch_format_rejects(&file, &rejects, arena);
}

}  // namespace

DOVRIK_FUZZ(input) {
  const std::string_view patch = input.substr(0, input.find('\0'));
  // Without a NUL the patch is the whole input, and the bound keeps substr from throwing: the text
  // is then empty.
  const std::string text(input.substr(std::min(input.size(), patch.size() + 1)));
  for (int format = DOVRIK_PATCH_AUTO; format <= DOVRIK_PATCH_ED; format++) {
    const dovrik_arena_scope_t arena;
    dovrik_patch_set_t set;
    if (dovrik_patch_parse(patch, format, arena, &set) != 0) continue;
    for (int32_t i = 0; i < set.count; i++) {
      apply(set.files[i], text, 0, arena);
      // Reverses in place, so it must come after the forward pass.
      dovrik_patch_reverse_file(&set.files[i]);
      apply(set.files[i], text, 1, arena);
    }
  }
}
