/*
 * Prints the registered tools as a table or one tool in detail, and lays out JSON schemas for
 * reading. The registry hands its tools to collect, which gathers them into vectors; these are
 * split by origin, counted and printed row by row. Names and descriptions pass through the
 * terminal text filters before they are printed, since they may come from elsewhere.
 */
#include "shell/tools_listing.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "base/arena.h"
#include "base/strutils.h"
#include "base/utf8.h"
#include "term/foreign_text.h"
#include "term/output.h"
#include "term/terminal.h"
#include "term/text_layout.h"
#include "tools/tool_advice.h"
#include "tools/tool_registry.h"

namespace {

using tools_t = std::vector<const dovrik_tool_def_t*>;

void collect(const dovrik_tool_def_t* def, void* tools) {
  if (!def->hidden) static_cast<tools_t*>(tools)->push_back(def);
}

// As the model gets it.
std::string description_of(const dovrik_tool_def_t* def) {
  // The text may lie in the scratch arena, so it is copied into the returned string before the
  // scope ends. No arena or no text gives an empty description.
  const dovrik_arena_scope_t scratch;
  const char* text = scratch ? dovrik_tools_describe(nullptr, scratch, def) : nullptr;
  return text ? text : "";
}

// Counts bytes, not columns. With a width of 39, a text of 40 bytes keeps at most 36 and gets
// "...", fewer when the cut would split a UTF-8 character. The width must be at least 3, or the
// subtraction wraps around.
std::string shortened(const char* description, int width) {
  const std::string text = dovrik_text_line(stdout, description ? description : "", false);
  const auto room = static_cast<size_t>(width);
  if (text.size() <= room) return text;
  return text.substr(0, dovrik_utf8_safe_len(text.c_str(), room - 3)) + "...";
}

void print_rows(const tools_t& tools, const char* note, int width) {
  for (const dovrik_tool_def_t* def : tools)
    dovrik_out_printf(stdout, "    %-22s %s  %s%s\n",
                      dovrik_text_line(stdout, def->name, false).c_str(),
                      def->is_read_only     ? "[read-only]  "
                      : def->is_destructive ? "[destructive]"
                                            : "[write]      ",
                      note, shortened(description_of(def).c_str(), width).c_str());
}

}  // namespace

void dovrik_slash_tools_print() {
  const int content = dovrik_term_content_width();
  // An unknown width is treated like 80 columns, which also give 39. The lower bound of 20 leaves
  // 6 for unavailable tools, whose note takes 14, and that is still enough for shortened.
  const int width = content < 1 ? 39 : std::clamp(content - 41, 20, 100);
  tools_t builtin, unavailable, served;
  dovrik_tools_foreach(collect, &builtin);
  dovrik_tools_foreach_unavailable(collect, &unavailable);
  const auto is_served = [](const dovrik_tool_def_t* def) { return def->is_mcp; };
  // Copy before erasing, or the served tools would be lost. Unavailable ones count as built-in: 3
  // usable, 1 unavailable and 2 served print as 6 in all, 4 builtin and 2 mcp.
  std::copy_if(builtin.begin(), builtin.end(), std::back_inserter(served), is_served);
  std::erase_if(builtin, is_served);
  const size_t own = builtin.size() + unavailable.size();
  dovrik_out_printf(stdout, "Tools (%zu):\n", own + served.size());
  if (own > 0) dovrik_out_printf(stdout, "  builtin (%zu):\n", own);
  print_rows(builtin, "", width);
  print_rows(unavailable, "[unavailable] ", width - 14);
  if (!served.empty()) dovrik_out_printf(stdout, "  mcp (%zu):\n", served.size());
  print_rows(served, "", width);
}

bool dovrik_slash_tool_print(const char* name) {
  const char* missing = nullptr;
  const dovrik_tool_def_t* def = dovrik_tools_find(name);
  // A name that isn't registered may still belong to an optional family. Only that lookup can set
  // `missing`, so it stays null for a tool that was found directly.
  if (!def && !(def = dovrik_tools_optional_family_of(name, &missing))) return false;
  dovrik_out_printf(stdout, "Tool: %s  (%s)", dovrik_text_line(stdout, def->name, false).c_str(),
                    def->is_mcp ? "mcp" : "builtin");
  if (missing) dovrik_out_printf(stdout, " [unavailable — %s(1) not in PATH]", missing);
  dovrik_out_putc(stdout, '\n');
  if (const std::string description = description_of(def); !description.empty())
    dovrik_out_printf(stdout, "  Description: %s\n",
                      dovrik_text_filtered(description, false).c_str());
  const auto word = [](bool yes) { return yes ? "yes" : "no"; };
  const bool has_schema = dovrik_is_set(def->parameters_schema);
  dovrik_out_printf(
      stdout, "  Flags: read-only=%s destructive=%s concurrency-safe=%s\n  Parameters schema:%s\n",
      word(def->is_read_only), word(def->is_destructive), word(def->concurrency_safe),
      has_schema ? "" : " (none)");
  if (has_schema) dovrik_slash_schema_print(stdout, def->parameters_schema, 2);
  return true;
}

void dovrik_slash_schema_print(FILE* stream, const char* json, int level) {
  // Reads `level` anew at each call, so it follows the changes below; a negative level indents by
  // nothing.
  const auto indent = [&] { return std::string(2 * static_cast<size_t>(std::max(0, level)), ' '); };
  std::string text = indent();
  bool in_string = false, opened = false;
  for (const char* p = json; *p; p++) {
    if (in_string) {
      text += *p;
      // An escaped character is taken along with its backslash, so \" doesn't end the string. The
      // check of p[1] keeps a backslash at the very end from skipping the terminator.
      if (*p == '\\' && p[1])
        text += *++p;
      else
        in_string = *p != '"';
    } else if (!strchr(" \t\r\n", *p)) {
      const bool closes = *p == '}' || *p == ']';
      level -= closes;
      // A line breaks after an opening bracket unless it closes at once, and before a closing one
      // unless it has just opened. So {"a":[]} becomes {, then "a": [] one level deeper, then },
      // with the empty array kept together.
      if (opened != closes) text += '\n' + indent();
      text += *p;
      level += opened = *p == '{' || *p == '[';
      in_string = *p == '"';
      if (*p == ':') text += ' ';
      if (*p == ',') text += '\n' + indent();
    }
  }
  dovrik_out_printf(stream, "%s\n", dovrik_text_filtered(text, false).c_str());
}
