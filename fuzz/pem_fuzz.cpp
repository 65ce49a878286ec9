// PEM bundles. Every block that was read can be written, and gives the same bytes again.
#include <cstring>

#include "crypto/cert/pem.h"
#include "fuzz.h"

DOVRIK_FUZZ(input) {
  const dovrik_arena_scope_t arena;
  const std::string text(input);
  for (const char* at = text.c_str(); at && *at; at = strstr(at + 1, "-----BEGIN ")) {
    uint8_t *bytes, *again;
    size_t len, again_len;
    if (dovrik_pem_decode(at, arena, &bytes, &len, nullptr)) {
      dovrik_fuzz_require(!bytes && len == SIZE_MAX);
      continue;
    }
    const char* written = dovrik_pem_encode("DATA", bytes, len, arena);
    dovrik_fuzz_require(!dovrik_pem_decode(written, arena, &again, &again_len, nullptr) &&
                        again_len == len && !memcmp(bytes, again, len));
  }
}
