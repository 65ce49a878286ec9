/*
 * Runs RC4: the setup shuffles a 256-entry table by the key, and the cipher goes on shuffling it,
 * storing both indexes so that the next call carries on.
 */
#include "pdf/file/pdf_rc4.h"

#include <numeric>
#include <utility>

void dovrik_rc4_init(dovrik_rc4_t* state, const uint8_t* key, size_t key_len) {
  *state = {};
  if (!key || key_len == 0) return;
  std::iota(state->s, state->s + 256, 0);
  // Eight bits wide, so the sums wrap and stay valid indexes.
  uint8_t j = 0;
  for (size_t k = 0; k < 256; k++) {
    j += state->s[k] + key[k % key_len];
    std::swap(state->s[k], state->s[j]);
  }
}

void dovrik_rc4_crypt(dovrik_rc4_t* state, const uint8_t* in, uint8_t* out, size_t len) {
  uint8_t *s = state->s, i = state->i, j = state->j;
  for (size_t k = 0; k < len; k++) {
    j += s[++i];
    std::swap(s[i], s[j]);
    out[k] = (in ? in[k] : 0) ^ s[static_cast<uint8_t>(s[i] + s[j])];
  }
  state->i = i;
  state->j = j;
}
