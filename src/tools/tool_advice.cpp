/*
 * Writes out advice by walking the text once with a cursor and keeping the words of a conditional
 * part according to whether its tool can be called. write_out calls itself for those words, so
 * parts nest, and dovrik_tools_can_call settles each condition through the registry and the
 * whitelist.
 */
#include "tools/tool_advice.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string>

#include "base/arena.h"
#include "tools/tool_registry.h"

namespace {

// The tool's name at the start of a conditional part; "" when it is no such part.
std::string condition(const char* at) {
  const size_t length = strspn(at, "abcdefghijklmnopqrstuvwxyz0123456789_");
  return at[length] == ':' ? std::string(at, length) : "";
}

// Reads up to one of the bytes of `ends`, or to the end of the text.
std::string write_out(const dovrik_tool_ctx_t* ctx, const char** at, const char* ends) {
  std::string out;
  while (**at && !strchr(ends, **at)) {
    const std::string tool = **at == '{' ? condition(*at + 1) : "";
    if (tool.empty()) {
      out += *(*at)++;
      continue;
    }
    const bool callable = dovrik_tools_can_call(ctx, tool.c_str());
    *at += tool.size() + 2;
    // Both halves are read even when one is dropped, since reading is what moves the cursor past
    // them. "Use {grep:grep|a shell}." becomes "Use grep." or "Use a shell."
    const std::string words = write_out(ctx, at, "|}");
    std::string others;
    if (**at == '|') others = write_out(ctx, &++*at, "}");
    // A part left unclosed ends with the text, where there is no brace to skip.
    if (**at) ++*at;
    out += callable ? words : others;
  }
  return out;
}

}  // namespace

bool dovrik_tools_is_listed(const dovrik_tool_def_t* def, const char* const* names, int count) {
  if (!names || count <= 0) return true;
  const std::span list(names, size_t(count));
  return std::any_of(list.begin(), list.end(),
                     [def](const char* name) { return dovrik_tools_find(name) == def; });
}

bool dovrik_tools_can_call(const dovrik_tool_ctx_t* ctx, const char* name) {
  const dovrik_tool_def_t* def = dovrik_tools_find(name);
  // `def` is tested first, as NULL would match a whitelist name that is not found either.
  return def && (!ctx || dovrik_tools_is_listed(def, ctx->whitelist, ctx->whitelist_count));
}

const char* dovrik_tools_advice(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena,
                                const char* text) {
  const std::string out = write_out(ctx, &text, "");
  return out.empty() ? nullptr : dovrik_arena_strdup(arena, out.c_str());
}

const char* dovrik_tools_describe(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena,
                                  const dovrik_tool_def_t* def) {
  // Text from a tool server is passed on as it stands, braces included.
  return def->is_mcp || !def->description ? def->description
                                          : dovrik_tools_advice(ctx, arena, def->description);
}
