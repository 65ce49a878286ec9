#include "packs/pack_call.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "base/utf8.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

std::string_view dovrik_pack_text(const dovrik_json_t* args, const char* key) {
  const dovrik_json_t* node = dovrik_json_object_get(args, key);
  if (!node || node->type != DOVRIK_JSON_STRING) return "";
  return {node->string.bytes, node->string.length};
}

std::span<const dovrik_json_t> dovrik_pack_items(const dovrik_json_t* args, const char* key) {
  const dovrik_json_t* node = dovrik_json_object_get(args, key);
  if (!node || node->type != DOVRIK_JSON_ARRAY) return {};
  return {node->array.items, node->array.count};
}

bool dovrik_pack_flag(const dovrik_json_t* args, const char* key, bool fallback) {
  return dovrik_json_bool(dovrik_json_object_get(args, key), fallback);
}

void dovrik_pack_show_head(const dovrik_tool_ctx_t* ctx, std::string_view text) {
  for (int i = 0; i < 40 && !text.empty(); i++) {
    const std::string_view line = text.substr(0, text.find('\n'));
    const size_t shown = dovrik_utf8_safe_len_n(line.data(), line.size(), 255);
    dovrik_tools_progress_printf(ctx, "%.*s%s", int(shown), line.data(),
                                 shown < line.size() ? "…" : "");
    text.remove_prefix(std::min(text.size(), line.size() + 1));
  }
  if (!text.empty()) dovrik_tools_progress_printf(ctx, "... (%zu bytes more)", text.size());
}

int dovrik_pack_call_t::answer(int rc, const char* format, ...) const {
  va_list values;
  va_start(values, format);
  char* text = nullptr;
  const bool formatted = vasprintf(&text, format, values) >= 0;
  va_end(values);
  if (!formatted) return dovrik_tools_answer(arena, out_text, -1, "out of memory");
  rc = dovrik_tools_answer(arena, out_text, rc, "%s", text);
  free(text);
  return rc;
}
