// A history file gives entries that the editor can hold.
#include "base/utf8.h"
#include "fuzz.h"
#include "term/editor/readline_history.h"

DOVRIK_FUZZ(input) {
  dovrik_readline_history_t history;
  dovrik_readline_history_parse(&history, input);
  dovrik_fuzz_require(history.entries.size() <= DOVRIK_READLINE_HISTORY_MAX);
  for (const std::string& entry : history.entries)
    dovrik_fuzz_require(!entry.empty() && entry.find('\0') == entry.npos &&
                        dovrik_utf8_valid(entry));
}
