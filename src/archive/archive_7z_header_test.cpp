/*
 * Feeds short headers written by hand to dovrik_7z_parse_header, each with a fresh arena, and
 * compares the codes it returns; what it parsed is not looked at.
 */
#include "archive/archive_7z_header.h"

#include "selftest/tap.h"

namespace {

using namespace std::string_view_literals;

// The literals need the sv suffix, for they all hold zero bytes, where a plain C string would end.
constexpr struct {
  const char* what;
  std::string_view bytes;
  int result;
} headers[] = {
    {"no members", "\1\0"sv, 0},
    {"a header that ends early", "\1\5\2\x11\x09\0a"sv, -1002},
    {"too many members", "\1\5\xCF\x41\x42\0\0"sv, -1005},
    {"a member whose data is nowhere", "\1\5\1\0\0"sv, -1001},
    {"sizes above the folder's",
     "\1\4\6\0\1\x09\5\0\7\x0B\1\0\1\1\0\x0C\5\0\x08\x0D\2\x09\6\0\0\0"sv, -1001},
};

}  // namespace

int test_archive_7z_header() {
  dovrik_test_plan(std::size(headers));
  for (const auto& c : headers) {
    const dovrik_arena_scope_t arena;
    dovrik_7z_header_t header;
    dovrik_test_ok(dovrik_7z_parse_header(c.bytes, arena, &header) == c.result, c.what);
  }
  return dovrik_test_done();
}
