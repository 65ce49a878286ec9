// Keys for the line editor, in pieces of any size: its text stays UTF-8, its cursor at the start of
// a character, and its picture within the room.
#include "base/utf8.h"
#include "fuzz.h"
#include "term/editor/readline_keys.h"

DOVRIK_FUZZ(input) {
  if (input.size() < 2) return;
  dovrik_readline_t editor;
  editor.columns = 4 + (input[0] & 15);
  editor.rows = 1 + (input[0] >> 4 & 3);
  editor.history.entries = {"한글 line", "two\nlines"};
  editor.suggestion = "/help 한";
  editor.complete = [](std::string_view, std::string_view word) {
    return std::vector<std::string>{std::string(word) + "한", std::string(word) + "할"};
  };
  dovrik_readline_reset(&editor, "\33[1m❯\33[0m ");
  const size_t piece = 1 + (input[1] & 7);
  for (size_t at = 2; at < input.size() && editor.text.size() < 4096; at += piece) {
    editor.inputs[0].bytes += input.substr(at, piece);
    if (dovrik_readline_feed(&editor, &editor.inputs[0], input[1] & 8) != DOVRIK_READLINE_GOES_ON)
      dovrik_readline_reset(&editor, "> ");
    const std::string& text = editor.text;
    dovrik_fuzz_require(editor.cursor <= text.size() && (text[editor.cursor] & 0xC0) != 0x80 &&
                        dovrik_utf8_valid(text));
    if (input[at] == '~') {
      editor.columns = 4 + (editor.columns + 5) % 16;
      editor.picture.start_over(input[1] & 16 ? editor.picture.cursor_at(editor.columns).row : -1);
    }
    dovrik_readline_draw(&editor, false);
    dovrik_fuzz_require(editor.picture.rows() >= 1 && editor.picture.rows() <= editor.rows);
    editor.out.clear();
  }
}
