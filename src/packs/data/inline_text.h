// packs/data/inline_text.h — the text that a data tool is given in its call.
#pragma once

#include <string_view>

#include "base/json_scan.h"
#include "packs/pack_call.h"

// The argument `key` with its full length, NULs included; it may be empty but not missing. 0, or
// the result of the call.
inline int dovrik_inline_text(const dovrik_pack_call_t& call, const char* key,
                              std::string_view* text) {
  if (!dovrik_json_str(dovrik_json_object_get(call.args, key), nullptr)) return call.missing(key);
  *text = dovrik_pack_text(call.args, key);
  return 0;
}

// As dovrik_inline_text, for a text of at most 1 MiB.
inline int dovrik_inline_text_capped(const dovrik_pack_call_t& call, const char* tool,
                                     const char* key, std::string_view* text) {
  if (const int rc = dovrik_inline_text(call, key, text)) return rc;
  if (text->size() <= 1 << 20) return 0;
  return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "%s: %s exceeds 1 MiB cap (%zu bytes)", tool, key,
                     text->size());
}
