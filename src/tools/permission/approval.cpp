/*
 * Asks the user about a pending change and returns the answer as a key letter. Both kinds of
 * question go through ask(), which leaves raw mode for the time and uses either the list or a
 * typed line; what it returns as 0 or 'd' is dealt with here and doesn't reach the caller. Texts
 * that the user is to see or edit are written to files of their own beside the scratch directory.
 * Without a terminal a question is answered with 'n' and an edit fails.
 */
#include "tools/permission/approval.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/utf8.h"
#include "platform/fileio.h"
#include "platform/shim.h"
#include "term/output.h"
#include "term/picker.h"
#include "term/terminal.h"
#include "tools/files/change_diff.h"
#include "tools/files/read_paths.h"
#include "tools/permission/question.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"
#include "tools/user_editor.h"

namespace {

// The letter of the chosen entry is what the caller gets. Number and order must fit the digits and
// letters in the hint, which is written out separately.
constexpr dovrik_picker_item_t choices[] = {
    {"Yes — apply once", nullptr, nullptr, 'y', 0},
    {"Always — allow for this session", nullptr, nullptr, 'a', 0},
    {"No  — cancel", nullptr, nullptr, 'n', DOVRIK_PICKER_EDITABLE},
    {"Edit — edit manually", nullptr, nullptr, 'e', 0},
};
constexpr dovrik_picker_item_t diff_choices[] = {
    {"Yes  — apply once", nullptr, nullptr, 'y', 0},
    {"Always — allow for this session", nullptr, nullptr, 'a', 0},
    {"No   — cancel", nullptr, nullptr, 'n', DOVRIK_PICKER_EDITABLE},
    {"Edit — edit manually", nullptr, nullptr, 'e', 0},
    {"Diff — show diff again", nullptr, nullptr, 'd', 0},
    {"Skip — skip this one", nullptr, nullptr, 's', 0},
};

struct question_t {
  const char* prompt;
  std::span<const dovrik_picker_item_t> items;
  const char* hint;
};

// An empty note, or one that is just the entry's own label, says nothing and leaves the caller's
// buffer as it was.
void store_note(dovrik_tool_ctx_t* ctx, const char* note, const char* label) {
  if (!ctx || !ctx->user_note || ctx->user_note_cap == 0 || !*note || strcmp(note, label) == 0)
    return;
  dovrik_utf8_copy(ctx->user_note, ctx->user_note_cap, note);
}

int ask_with_picker(const question_t& question, dovrik_tool_ctx_t* ctx) {
  char note[512] = "";
  dovrik_picker_spec_t spec = {};
  spec.header = &question.prompt;
  spec.header_count = 1;
  spec.hint = question.hint;
  spec.items = question.items.data();
  spec.item_count = question.items.size();
  spec.edit_buf = note;
  spec.edit_cap = sizeof note;
  spec.extra_fd = ctx ? ctx->extra_fd : 0;
  const int index = dovrik_picker_run(&spec);
  // A negative index means that no entry was chosen, which must not pass for consent.
  if (index < 0) return 'n';
  const dovrik_picker_item_t& item = question.items[index];
  if (item.shortcut == 'n') store_note(ctx, note, item.label);
  return item.shortcut;
}

// The choice that a question like "delete a? [y/a/N]: " writes in a capital letter.
int shown_default(const char* prompt) {
  // Only what follows the last question mark counts, so a capital in a file name doesn't: "forget
  // Y? [y/a/N]: " leaves " [y/a/N]: " and gives 'n'. A prompt without a question mark gives 'n'
  // too.
  const char* keys = strrchr(prompt, '?');
  return keys && strchr(keys, 'Y') ? 'y' : 'n';
}

// 0 for an answer that is none.
int ask_with_line(const question_t& question) {
  // A copy, because the text is sanitized in place. The new length then limits what is printed.
  std::string shown = question.prompt;
  size_t length = shown.size();
  dovrik_tools_sanitize_terminal(shown.data(), &length);
  dovrik_out_printf(stderr, "%.*s", int(length), shown.c_str());
  dovrik_out_flush(stderr);
  const int key = dovrik_tools_prompt_key(question.items, 0, 'n');
  if (key == '\n') return shown_default(question.prompt);
  const int index = dovrik_picker_find_shortcut(question.items.data(), question.items.size(), key);
  return index < 0 ? 0 : question.items[index].shortcut;
}

int ask(const question_t& question, dovrik_tool_ctx_t* ctx) {
  const dovrik_tools_question_t terminal;
  // This return has to stay ahead of the suspension below, as only the path that suspends raw mode
  // also resumes it.
  if (!terminal) return 'n';
  dovrik_term_raw_suspend();
  const int key =
      dovrik_tools_can_pick() ? ask_with_picker(question, ctx) : ask_with_line(question);
  dovrik_term_raw_resume();
  // The user may have worked on the files meanwhile: that is not the call's doing.
  if (ctx) dovrik_read_paths_look(ctx->read_paths);
  return key;
}

// A new file with that text. It lies beside the scratch directory: in that a command could still
// change what the user is about to judge. 0, or -1 when nothing is left behind.
int write_beside_scratch(const char* name, const char* text, size_t len, std::string* path) {
  char folder[DOVRIK_PATH_CAP];
  // Cutting at the last slash gives the parent: "/x/scratch" with "/.dovrik_edit_XXXXXX" becomes
  // "/x/.dovrik_edit_XXXXXX". So the name has to bring its own slash.
  if (dovrik_tools_scratch_dir(folder, sizeof folder) != 0) return -1;
  *path = std::string(folder, strrchr(folder, '/')) + name;
  dovrik_fd_t fd(dovrik_platform_mkstemps(path->data(), 0));
  if (!fd) return -1;
  // The descriptor is released so that close() happens once and its result can be checked; an
  // error there counts like a failed write.
  if (dovrik_fileio_write_all(fd.get(), {text, len}) && close(fd.release()) == 0) return 0;
  unlink(path->c_str());
  return -1;
}

}  // namespace

int dovrik_tools_approval_pick(const char* prompt, dovrik_tool_ctx_t* ctx) {
  // An answer that is none declines here at once, while the question with a diff is put again.
  return ask({prompt, choices, "Up/Down * Enter * Esc * y/a/n/e * 1-4"}, ctx) ?: 'n';
}

int dovrik_tools_approval_pick_diff(const char* prompt, const char* old_path, const char* new_path,
                                    dovrik_tool_ctx_t* ctx) {
  const bool has_diff = old_path && new_path;
  // A copy, so that the diff entry can be dropped when there is nothing to compare. The question
  // only points into it, so it has to live as long as the loop.
  std::vector items(std::begin(diff_choices), std::end(diff_choices));
  if (!has_diff) std::erase_if(items, [](const auto& item) { return item.shortcut == 'd'; });
  const question_t question = {prompt, items,
                               has_diff ? "Up/Down * Enter * Esc * y/a/n/e/d/s * 1-6"
                                        : "Up/Down * Enter * Esc * y/a/n/e/s * 1-5"};
  for (;;) {
    const int key = ask(question, ctx);
    if (key == 'd')
      dovrik_tools_approval_print_diff(old_path, new_path, ctx);
    else if (key)
      return key;
  }
}

int dovrik_tools_approval_temp_file(const char* text, size_t len, char* path, size_t cap) {
  std::string name;
  if (write_beside_scratch("/.dovrik_question_XXXXXX", text, len, &name) != 0) return -1;
  // The 0 byte needs room too, hence >= and not >. The caller learns no path in this case, so the
  // file has to be removed here.
  if (name.size() >= cap) {
    unlink(name.c_str());
    return -1;
  }
  memcpy(path, name.c_str(), name.size() + 1);
  return 0;
}

long dovrik_tools_approval_edit_text(const char* text, size_t len, char* out, size_t cap,
                                     const dovrik_tool_ctx_t* ctx) {
  const dovrik_tools_question_t terminal;
  std::string path, edited;
  if (!terminal || cap == 0 || write_beside_scratch("/.dovrik_edit_XXXXXX", text, len, &path) != 0)
    return -1;
  dovrik_tools_run_editor(path.c_str(), ctx);  // whatever it returns: the file tells
  // With cap 6 at most 5 bytes are read, which leaves one for the 0 byte; "three\n" with its 6 is
  // turned down, not cut. The test for cap 0 above keeps this subtraction from wrapping round.
  // `out` is written only after success.
  const int rc = dovrik_fileio_read_text(path.c_str(), cap - 1, &edited);
  unlink(path.c_str());
  if (ctx) dovrik_read_paths_look(ctx->read_paths);
  if (rc != 0) return -1;
  memcpy(out, edited.c_str(), edited.size() + 1);
  return static_cast<long>(edited.size());
}
