#include "tools/permission/approval.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>

#include "base/utf8.h"
#include "platform/fileio.h"
#include "platform/shim.h"
#include "term/output.h"
#include "term/picker.h"
#include "term/terminal.h"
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

}  // namespace

int dovrik_tools_approval_pick(const char* prompt, dovrik_tool_ctx_t* ctx) {
  const dovrik_tools_question_t terminal;
  if (!terminal) return 'n';
  dovrik_term_raw_suspend();
  const int key = dovrik_tools_can_pick() ? ask_with_picker(prompt, ctx) : ask_with_line(prompt);
  dovrik_term_raw_resume();
  dovrik_tools_look_at_files(ctx);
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
