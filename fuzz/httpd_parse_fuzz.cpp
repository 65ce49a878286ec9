// The head of a request: what is taken lies within the input, and is taken without what follows it.
#include "base/arena.h"
#include "fuzz.h"
#include "httpd/httpd_parse.h"

DOVRIK_FUZZ(input) {
  const dovrik_arena_scope_t arena;
  dovrik_httpd_head_t head;
  const auto parse = [&](size_t size) {
    return dovrik_httpd_parse_request(input.data(), size, arena, nullptr, &head) ==
           DOVRIK_HTTPD_PARSE_OK;
  };
  if (!parse(input.size())) return;
  dovrik_fuzz_require(head.head_len <= input.size() && !(head.chunked && head.has_content_length));
  dovrik_fuzz_require(parse(head.head_len));
}
