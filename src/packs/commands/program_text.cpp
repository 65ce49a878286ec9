/*
 * Copies the captured output with each NUL byte swapped for '?', and puts a truncation marker on a
 * line of its own after a capped run.
 */
#include "packs/commands/program_text.h"

#include <algorithm>

#include "tools/tool_output.h"

std::string dovrik_program_text(const dovrik_program_result_t& result, const char* hint,
                                dovrik_arena_t* arena) {
  std::string text = result.output;
  std::replace(text.begin(), text.end(), '\0', '?');
  if (result.status != DOVRIK_PROC_CAPPED) return text;
  const char* marker = dovrik_tools_truncation_marker(arena, "output", text.size(), 0, hint);
  return text + "\n" + (marker ? marker : "");
}
