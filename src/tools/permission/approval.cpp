#include "tools/permission/approval.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/split.h"
#include "base/utf8.h"
#include "platform/fileio.h"
#include "platform/shim.h"
#include "term/foreign_text.h"
#include "term/output.h"
#include "term/picker.h"
#include "term/presenter.h"
#include "term/terminal.h"
#include "text/diff.h"
#include "text/diff_format.h"
#include "tools/permission/tool_gate.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"

namespace {

constexpr dovrik_picker_item_t choices[] = {
    {"Yes — apply once", nullptr, nullptr, 'y', 0},
    {"Always — allow for this session", nullptr, nullptr, 'a', 0},
    {"No  — cancel", nullptr, nullptr, 'n', DOVRIK_PICKER_EDITABLE},
    {"Edit — edit manually", nullptr, nullptr, 'e', 0},
};

void store_note(dovrik_tool_ctx_t* ctx, const char* note, const char* label) {
  if (!ctx || !ctx->user_note || ctx->user_note_cap == 0 || !*note || strcmp(note, label) == 0)
    return;
  dovrik_utf8_copy(ctx->user_note, ctx->user_note_cap, note);
}

int ask_with_picker(const char* prompt, dovrik_tool_ctx_t* ctx) {
  char note[512] = "";
  dovrik_picker_spec_t spec = {};
  spec.header = &prompt;
  spec.header_count = 1;
  spec.hint = "Up/Down * Enter * Esc * y/a/n/e * 1-4";
  spec.items = choices;
  spec.item_count = std::size(choices);
  spec.edit_buf = note;
  spec.edit_cap = sizeof note;
  spec.extra_fd = ctx ? ctx->extra_fd : 0;
  const int index = dovrik_picker_run(&spec);
  if (index < 0) return 'n';
  const dovrik_picker_item_t& item = choices[index];
  if (item.shortcut == 'n') store_note(ctx, note, item.label);
  return item.shortcut;
}

// The choice that a question like "delete a? [y/a/N]: " writes in a capital letter.
int shown_default(const char* prompt) {
  const char* keys = strrchr(prompt, '?');
  return keys && strchr(keys, 'Y') ? 'y' : 'n';
}

int ask_with_line(const char* prompt) {
  std::string shown = prompt;
  size_t length = shown.size();
  dovrik_tools_sanitize_terminal(shown.data(), &length);
  dovrik_out_printf(stderr, "%.*s", int(length), shown.c_str());
  dovrik_out_flush(stderr);
  const int key = dovrik_tools_prompt_key(0, 'n');
  if (key == '\n') return shown_default(prompt);
  const int index = dovrik_picker_find_shortcut(choices, std::size(choices), key);
  return index < 0 ? 'n' : choices[index].shortcut;
}

// A new file with that text. It lies beside the scratch directory: in that a command could still
// change what the user is about to judge. 0, or -1 when nothing is left behind.
int write_beside_scratch(const char* name, const char* text, size_t len, std::string* path) {
  char folder[DOVRIK_PATH_CAP];
  if (dovrik_tools_scratch_dir(folder, sizeof folder) != 0) return -1;
  *path = std::string(folder, strrchr(folder, '/')) + name;
  dovrik_fd_t fd(dovrik_platform_mkstemps(path->data(), 0));
  if (!fd) return -1;
  if (dovrik_fileio_write_all(fd.get(), {text, len}) && close(fd.release()) == 0) return 0;
  unlink(path->c_str());
  return -1;
}

enum { CONTEXT, ADDED, REMOVED, HUNK, NEW_FILE, OLD_FILE };

int kind_of(std::string_view line, int number) {
  if (number < 2) return number == 0 ? OLD_FILE : NEW_FILE;
  if (line.starts_with('+')) return ADDED;
  if (line.starts_with('-')) return REMOVED;
  return line.starts_with('@') ? HUNK : CONTEXT;
}

std::string_view read_side(const char* path, dovrik_arena_t* arena) {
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
  const std::string_view new_text = old_text.data() ? read_side(new_path, scratch) : old_text;
  if (!new_text.data()) return -1;
  auto label = [&](const char* path) {
    return name && strcmp(path, "/dev/null") != 0 ? name : path;
  };
  if (dovrik_diff_is_binary(old_text.data(), old_text.size()) ||
      dovrik_diff_is_binary(new_text.data(), new_text.size())) {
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

int dovrik_tools_approval_pick(const char* prompt, dovrik_tool_ctx_t* ctx) {
  const dovrik_tools_question_t terminal;
  if (!terminal) return 'n';
  dovrik_term_raw_suspend();
  const int key = dovrik_tools_can_pick() ? ask_with_picker(prompt, ctx) : ask_with_line(prompt);
  dovrik_term_raw_resume();
  return key;
}

int dovrik_tools_approval_temp_file(const char* text, size_t len, char* path, size_t cap) {
  std::string name;
  if (write_beside_scratch("/.dovrik_question_XXXXXX", text, len, &name) != 0) return -1;
  if (name.size() >= cap) {
    unlink(name.c_str());
    return -1;
  }
  memcpy(path, name.c_str(), name.size() + 1);
  return 0;
}

int dovrik_tools_approval_print_diff(const char* old_path, const char* new_path,
                                     const dovrik_tool_ctx_t* ctx, const char* name) {
  const dovrik_presenter_t* screen = ctx ? ctx->presenter : nullptr;
  const int result =
      for_each_line(old_path, new_path, name, [&](const std::string& line, int kind) {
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
  return result > 0 ? dovrik_arena_strdup(arena, text.c_str()) : nullptr;
}
