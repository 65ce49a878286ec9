/*
 * Builds, as one string, the framed box that greets the user, and prints nothing itself. rows_of
 * turns the state into pairs of label and value and leaves out the optional ones that don't apply;
 * dovrik_repl_banner fits each value to one width, pads it and sets it between the borders. Widths
 * are counted in terminal columns, not bytes, so that the right border stays straight.
 */
#include "shell/banner.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "base/url_escape.h"
#include "base/utf8.h"
#include "base/version.h"
#include "config/cli_options.h"
#include "config/config.h"
#include "servers/mcp/mcp.h"
#include "shell/footer_text.h"
#include "shell/repl_state.h"
#include "state/rollout.h"
#include "state/session.h"
#include "term/output.h"
#include "term/text_layout.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_registry.h"

namespace {

using row_t = std::pair<const char*, std::string>;

// A count of zero or less gives an empty string, so a title wider than the box simply gets no
// dashes.
std::string dashes(int count) {
  std::string line;
  while (count-- > 0) line += "─";
  return line;
}

// A path loses its middle: its end tells most.
std::string short_path(const char* path, const char* note, int columns) {
  const std::string whole = dovrik_footer_tilde_path(path);
  // The note is never cut: its room comes off first. strlen counts bytes, so a note has to be
  // ASCII.
  columns -= static_cast<int>(strlen(note));
  if (dovrik_text_columns(whole) <= columns) return whole + note;
  // Five columns go to "/.../" and two thirds of the rest to the end. With 40 columns and an ASCII
  // path of 60 bytes, room is 35: the last 23 bytes and the first 12 stay, and 12 + 5 + 23 makes
  // 40.
  const auto room = static_cast<size_t>(std::max(3, columns - 5));
  // This may land inside a UTF-8 character. Bytes of the form 10xxxxxx continue one, so the tail
  // moves on to where the next begins.
  size_t tail = whole.size() - 2 * room / 3;
  while ((whole[tail] & 0xC0) == 0x80) tail++;
  const size_t head = dovrik_utf8_safe_len(whole.c_str(), room - 2 * room / 3);
  return whole.substr(0, head) + "/.../" + whole.substr(tail) + note;
}

std::string tools_text() {
  const int servers = dovrik_mcp_server_count();
  return std::to_string(dovrik_tools_count()) + " tools" +
         (servers > 0 ? " · " + std::to_string(servers) + " MCP" : "");
}

// Each label must be 8 columns wide, blanks included, for the box counts on that.
std::vector<row_t> rows_of(const dovrik_repl_state_t* state, int columns) {
  const dovrik_config_t& config = *state->config;
  const auto or_else = [](const char* text, const char* other) { return *text ? text : other; };
  const auto with_origin = [&](const std::string& value, const char* key) {
    return value + "  (" + dovrik_config_origin_name(&config, key) + ")";
  };
  std::vector<row_t> rows = {
      {"provider", or_else(config.provider, "(none — using globals)")},
      {"model   ", with_origin(config.model, "model")},
      {"api     ", with_origin(dovrik_url_shown(config.api_base), "api_base")},
      {"session ", std::string(or_else(state->session->id, "(new)")).substr(0, 8)},
      {"cwd     ", dovrik_footer_cwd()},
      {"perm    ", dovrik_permission_mode_name(config.permission_mode)}};
  if (!state->options->no_tools) rows.emplace_back("tools   ", tools_text());
  if (*config.verify_command) rows.emplace_back("verify  ", config.verify_command);
  if (state->options->minimal) rows.emplace_back("flags   ", "[minimal]");
  char path[DOVRIK_PATH_CAP];
  // The note tells a directory that exists but can't be both read and written from one that access
  // doesn't find.
  if (dovrik_tools_scratch_dir(path, sizeof path) == 0 && *path) {
    const char* note = access(path, R_OK | W_OK) == 0 ? ""
                       : access(path, F_OK) == 0      ? " (unusable)"
                                                      : " (absent)";
    rows.emplace_back("tmpdir  ", short_path(path, note, columns));
  }
  if (dovrik_rollout_path(state->session->id, path, sizeof path) == 0)
    rows.emplace_back("log     ", short_path(path, "", columns));
  return rows;
}

}  // namespace

std::string dovrik_repl_banner(const dovrik_repl_state_t* state, int width) {
  width = std::clamp(width, 40, 100);
  // The other 14 are 2 for the left border, 8 for the label, 2 blanks and 2 for the right border:
  // a width of 80 leaves 66.
  const int columns = width - 14;  // of a value
  const std::string title = " dovrik v" DOVRIK_VERSION " · your coding agent ";
  const std::string dim = dovrik_style_dim(), reset = dovrik_style_reset();
  // When this is odd, the right side gets the extra dash: 51 is split into 25 and 26.
  const int free = width - 2 - dovrik_text_columns(title);
  std::string box = dim + "╭" + dashes(free / 2) + reset + dovrik_style_bold() + title + reset +
                    dim + dashes(free - free / 2) + "╮" + reset + "\n";
  for (const auto& [label, value] : rows_of(state, columns)) {
    const std::string shown = dovrik_text_fit(stdout, value, false, columns);
    // The value must have been fitted before: a negative difference would become a huge size_t.
    const std::string blanks(static_cast<size_t>(columns - dovrik_text_columns(shown)), ' ');
    box += dim + "│ " + label + reset + "  " + shown + blanks + dim + " │" + reset + "\n";
  }
  return dovrik_out_glyphs(stdout, box + dim + "╰" + dashes(width - 2) + "╯\n" +
                                       "  Uses OpenSSL (Apache 2.0)" + reset +
                                       "\n\nType /help for commands and shortcuts.\n\n");
}
