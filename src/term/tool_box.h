// term/tool_box.h — the rows of the box around a tool's output, as text that ends each row with a
// line feed.
//
// Everything that comes from outside is filtered here. A styled box may hold colours; one without
// styles holds no escape sequence at all.
#pragma once

#include <string>
#include <string_view>

struct dovrik_tool_box_t {
  int width;
  bool styled;
  bool compact;  // no right border
  int kind;      // 0 tool, 1 info, 2 warning, 3 error
};

std::string dovrik_tool_box_header(const dovrik_tool_box_t& box, std::string_view name,
                                   std::string_view summary);
// One row, or more when the text is long or holds line feeds. Rows of a second stream look like the
// border.
std::string dovrik_tool_box_line(const dovrik_tool_box_t& box, std::string_view text,
                                 bool second_stream);
std::string dovrik_tool_box_footer(const dovrik_tool_box_t& box, bool ok, std::string_view summary);

// The beginning of a row in which the user types; without a line feed. 0 seconds or less: no limit.
std::string dovrik_tool_box_prompt(const dovrik_tool_box_t& box, int seconds_left);
