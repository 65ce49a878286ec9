// A turn of the live region, each piece behind a byte that says what it is: the region's own checks
// hold, beside rows at the bottom and without them, active or not.
#include <algorithm>
#include <cstdio>

#include "fuzz.h"
#include "term/live_region.h"
#include "term/terminal.h"

DOVRIK_FUZZ(input) {
  static char screen[4096];
  static FILE* const sink = stdout = stderr = fmemopen(screen, sizeof screen, "w");
  if (input.empty()) return;
  const char mode = input[0];
  dovrik_term_set_reserved_rows(mode & 4 ? 3 : 0);
  dovrik_lr_t* lr = dovrik_lr_alloc();
  dovrik_lr_set_active(lr, mode & 1);
  dovrik_lr_set_interactive(lr, mode & 2);
  dovrik_lr_turn_begin(lr);
  input.remove_prefix(1);
  for (size_t mark = 0; !input.empty();) {
    const size_t end = std::min(input.find_first_of("\1\2\3\4\5\6\7", 1), input.size());
    const std::string text(input.substr(1, end - 1));
    switch (input[0]) {
      case 1:
        dovrik_lr_reasoning_chunk(lr, text.c_str());
        break;
      case 2:
        dovrik_lr_box_begin(lr, "tool", text.c_str(), 0);
        break;
      case 3:
        dovrik_lr_box_line(lr, text.data(), text.size(), 0);
        break;
      case 4:
        dovrik_lr_box_finish(lr, 1, 0, text.c_str());
        break;
      case 5:
        mark = dovrik_lr_block_count(lr);
        break;
      case 6:
        dovrik_lr_truncate(lr, mark);
        break;
      case 7:
        dovrik_lr_mark_resize(lr);
        break;
      default:
        dovrik_lr_assistant_chunk(lr, text.c_str());
    }
    input.remove_prefix(end);
  }
  dovrik_lr_info(lr, "end");
  dovrik_lr_free(lr);
  rewind(sink);
}
