// A response head, line by line.
#include "fuzz.h"
#include "net/http_head.h"

// Input whose first line is no status line is dropped; the other lines go in as fields.
DOVRIK_FUZZ(input) {
  const auto next_line = [&] {
    const std::string_view line = input.substr(0, input.find('\n'));
    // A last line without a line end would make size + 1 pass the end.
    input.remove_prefix(std::min(input.size(), line.size() + 1));
    return line;
  };
  dovrik_http_head_t head;
  if (!dovrik_http_head_status(&head, std::string(next_line()).c_str())) return;
  while (!input.empty()) dovrik_http_head_field(&head, next_line());
  dovrik_fuzz_require(head.content_length >= -1 && head.retry_after >= 0 &&
                      head.fields.size() <= 32);
}
