/*
 * Asks wizard questions on the terminal and cleans up the answers. dovrik_setup_read_line() does
 * the reading; the field and yes/no questions build on it, while dovrik_setup_pick() runs a
 * picker. Cancelling comes back as false or a negative number, and the caller's value is then
 * unchanged.
 */
#include "shell/setup/setup_input.h"

#include <cstdlib>

#include "base/io_interrupt.h"
#include "base/strutils.h"
#include "base/utf8.h"
#include "term/line_input.h"
#include "term/output.h"
#include "term/terminal.h"
#include "term/text_layout.h"

bool dovrik_setup_read_line(const std::string& prompt, std::string* line, size_t size, bool echo,
                            int extra_fd) {
  dovrik_out_puts(stdout, prompt.c_str());
  dovrik_out_flush(stdout);
  dovrik_line_buf_t buf = {};
  const int rc = echo ? dovrik_tools_read_line_stdin_ex(&buf, 0, nullptr, extra_fd)
                      : dovrik_tools_read_secret_line(&buf, extra_fd);
  std::string typed = buf.data ? buf.data : "";
  free(buf.data);
  // No Enter has ended the prompt's line in these cases.
  if (rc == DOVRIK_LINE_FAILED || dovrik_is_interrupted()) dovrik_out_putc(stdout, '\n');
  dovrik_flag_set(dovrik_out_midline_flag(stdout), 0);  // the line has ended, on whichever stream
  if (rc != 0) return false;
  // Taken as unsigned, the bytes of UTF-8 characters are above 127 and stay.
  std::erase_if(typed, [](unsigned char c) { return c < ' ' || c == 127; });
  size_t length;
  const char* text = dovrik_trim_view(typed.c_str(), &length);
  if (length >= size)
    dovrik_out_printf(stderr,
                      "dovrik: wizard: input truncated at %zu bytes — value may be incomplete\n",
                      size - 1);
  // One byte is left for a terminator: with size 64 at most 63 are kept, fewer if a character
  // would be split. `size` must be at least 1.
  line->assign(text, dovrik_utf8_safe_len_n(text, length, size - 1));
  return true;
}

bool dovrik_setup_ask_field(const char* label, const char* none, std::span<char> field,
                            int extra_fd) {
  const std::string present = field[0] ? dovrik_text_line(stdout, field.data(), false) : none;
  std::string answer;
  if (!dovrik_setup_read_line(label + (" [" + present + "]: "), &answer, field.size(), true,
                              extra_fd))
    return false;
  // Enter keeps the field, so a filled one can't be emptied here.
  if (!answer.empty()) dovrik_utf8_copy(field.data(), field.size(), answer);
  return true;
}

int dovrik_setup_confirm(const std::string& question, int extra_fd) {
  std::string answer;
  if (!dovrik_setup_read_line(question + " [y/N]: ", &answer, 64, true, extra_fd)) return -1;
  return answer.starts_with('y') || answer.starts_with('Y');
}

int dovrik_setup_pick(const char* title, const char* hint,
                      std::span<const dovrik_picker_item_t> items, int initial, int extra_fd) {
  dovrik_picker_spec_t spec = {};
  spec.title = title;
  spec.hint = hint;
  spec.items = items.data();
  spec.item_count = static_cast<int>(items.size());
  spec.initial = initial;
  spec.extra_fd = extra_fd;
  const int choice = dovrik_picker_run(&spec);
  // Codes below DOVRIK_PICKER_CANCELLED mean that no list was shown; a plain cancel stays silent.
  if (choice < DOVRIK_PICKER_CANCELLED)
    dovrik_out_printf(stderr, "%s: this terminal cannot show the list.\n", title);
  return choice;
}
