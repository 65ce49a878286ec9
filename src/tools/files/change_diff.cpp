/*
 * Compares two files and hands their unified diff to a callback, line by line, each with a number
 * for its kind. A shared template reads both sides, treats binary content apart and makes the
 * lines fit to show. One public function sends them to the presenter or to stderr, the other
 * gathers them as text in the caller's arena.
 */
#include "tools/files/change_diff.h"

#include <cstring>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/split.h"
#include "term/foreign_text.h"
#include "term/live_region.h"
#include "term/output.h"
#include "term/presenter.h"
#include "text/diff.h"
#include "text/diff_format.h"

namespace {

// These values index the style tables of both public functions and also go to the presenter as
// `kind`, so a new order must be made in all of these places.
enum { CONTEXT, ADDED, REMOVED, HUNK, NEW_FILE, OLD_FILE };

// The headers are told by their position, since their text is ambiguous: a removed line "-- x"
// reads "--- x" in the diff and must still count as REMOVED.
int kind_of(std::string_view line, int number) {
  if (number < 2) return number == 0 ? OLD_FILE : NEW_FILE;
  if (line.starts_with('+')) return ADDED;
  if (line.starts_with('-')) return REMOVED;
  return line.starts_with('@') ? HUNK : CONTEXT;
}

std::string_view read_side(const char* path, dovrik_arena_t* arena) {
  // A view without data means failure, while "" has a data pointer and stands for an empty side.
  if (!path || !*path) return {};
  if (strcmp(path, "/dev/null") == 0) return "";
  size_t len = 0;
  const char* text = dovrik_diff_read_file(path, arena, &len);
  return {text, text ? len : 0};
}

// Calls fn(line, kind) for every line of the diff. 1, 0 when the files are equal, -1.
template <class F>
int for_each_line(const char* old_path, const char* new_path, const char* name, F fn) {
  const dovrik_arena_scope_t scratch;
  if (!scratch) return -1;
  const std::string_view old_text = read_side(old_path, scratch);
  // A failed old side is passed on as the new one, so that the check below covers both.
  const std::string_view new_text = old_text.data() ? read_side(new_path, scratch) : old_text;
  if (!new_text.data()) return -1;
  // An empty side keeps "/dev/null" in its header even when there is a name, so one can still see
  // that the file is created or removed.
  auto label = [&](const char* path) {
    return name && strcmp(path, "/dev/null") != 0 ? name : path;
  };
  if (dovrik_diff_is_binary(old_text.data(), old_text.size()) ||
      dovrik_diff_is_binary(new_text.data(), new_text.size())) {
    // Equal binary files must give 0 like equal texts, so this comes before anything is handed to
    // fn.
    if (old_text == new_text) return 0;
    fn("--- " + dovrik_text_spelled_out(label(old_path)), OLD_FILE);
    fn("+++ " + dovrik_text_spelled_out(label(new_path)), NEW_FILE);
    fn("no text: " + std::to_string(old_text.size()) + " bytes before, " +
           std::to_string(new_text.size()) + " after",
       CONTEXT);
    return 1;
  }
  const char* diff = dovrik_diff_unified(old_text.data(), new_text.data(), label(old_path),
                                         label(new_path), 3, scratch);
  if (!diff) return -1;
  int number = 0;
  for (std::string_view rest = diff; !rest.empty(); number++) {
    const std::string_view line = dovrik_take_until(&rest, '\n');
    const int kind = kind_of(line, number);
    // The diff has line ends only where they differ.
    const bool names_end = (kind == ADDED || kind == REMOVED) && line.ends_with('\r');
    // Without the mark, a change from "one\n" to "one\r\n" would show as "-one" and "+one", with
    // no visible difference.
    fn(dovrik_text_spelled_out(line) + (names_end ? "<U+000D>" : ""), kind);
  }
  return *diff != '\0';
}

void print_line(const std::string& line, int kind) {
  const std::string styles[] = {
      dovrik_style_dim(),
      std::string(dovrik_style_bg(2).text) + dovrik_style_fg(0).text,
      std::string(dovrik_style_bg(1).text) + dovrik_style_fg(0).text,
      dovrik_style_fg(6).text,
      dovrik_style_bold() + std::string(dovrik_style_bright_fg(2).text),
      dovrik_style_bold() + std::string(dovrik_style_bright_fg(1).text),
  };
  dovrik_out_printf(stderr, "%s%s\n%s", styles[kind].c_str(), line.c_str(), dovrik_style_reset());
}

}  // namespace

int dovrik_tools_approval_print_diff(const char* old_path, const char* new_path,
                                     const dovrik_tool_ctx_t* ctx, const char* name) {
  const dovrik_presenter_t* screen = ctx ? ctx->presenter : nullptr;
  const dovrik_lr_gather_t gather(screen ? dovrik_lr_current : nullptr);
  const int result =
      for_each_line(old_path, new_path, name, [&](const std::string& line, int kind) {
        // A presenter may leave this callback unset; the lines then go to stderr as they do
        // without a presenter.
        if (screen && screen->tool_diff_line)
          screen->tool_diff_line(line.data(), line.size(), kind, screen->user);
        else
          print_line(line, kind);
      });
  dovrik_out_flush(stderr);
  return result;
}

char* dovrik_tools_approval_diff_text(const char* old_path, const char* new_path,
                                      dovrik_arena_t* arena, const char* name, bool coloured) {
  const char* const styles[] = {dovrik_style_theme_dim(),     dovrik_style_theme_added(),
                                dovrik_style_theme_removed(), dovrik_style_theme_cyan(),
                                dovrik_style_theme_success(), dovrik_style_theme_error()};
  std::string text;
  const int result =
      for_each_line(old_path, new_path, name, [&](const std::string& line, int kind) {
        if (coloured) text += styles[kind];
        text.append(line).append("\n");
        if (coloured) text += dovrik_style_reset();
      });
  // Equal files and failure both end as NULL here. A caller that must tell them apart has to
  // compare the files itself, as dovrik_tools_preview_change does beforehand.
  return result > 0 ? dovrik_arena_strdup(arena, text.c_str()) : nullptr;
}
