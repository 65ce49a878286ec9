// A document, a line end, then a patch or a dotted path. What comes out is JSON.
#include <algorithm>

#include "fuzz.h"
#include "text/json_patch.h"

// The second part chooses the way: a JSON array is applied as a patch, and anything else, even
// text that does not parse, is taken as a path to extract. Both ways write to out.
DOVRIK_FUZZ(input) {
  const std::string text(input.substr(0, input.find('\n')));
  const std::string request(input.substr(std::min(input.size(), text.size() + 1)));
  const bool shallow =
      std::count_if(input.begin(), input.end(), [](char c) { return c == '[' || c == '{'; }) < 128;
  dovrik_json_document_t document;
  if (!document.load(text)) return;
  const dovrik_arena_scope_t arena;
  dovrik_json_t* patch = nullptr;
  dovrik_buffer_t out;
  std::string error;
  if (dovrik_json_parse(request, arena, &patch) != 0 || patch->type != DOVRIK_JSON_ARRAY)
    dovrik_json_extract(&document, request, &out, &error);
  else if (dovrik_json_patch_apply(&document, {patch->array.items, patch->array.count}, &error) ==
           0)
    document.write(*document.root(), &out);
  // The brackets are counted over both parts, since a patch can put its own nesting inside the
  // document's.
  dovrik_fuzz_require(!error.empty() || !shallow || dovrik_json_document_t().load(out.view()));
}
