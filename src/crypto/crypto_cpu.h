// crypto/crypto_cpu.h — the choice between portable code and code for one kind of processor.
#pragma once

inline thread_local bool dovrik_crypto_portable_only = false;

// While it lives, its thread runs the portable code, so that tests reach both on one machine. The
// two give the same bytes and share their contexts.
class dovrik_crypto_portable_t {
 public:
  dovrik_crypto_portable_t() { dovrik_crypto_portable_only = true; }
  ~dovrik_crypto_portable_t() { dovrik_crypto_portable_only = false; }
  dovrik_crypto_portable_t(const dovrik_crypto_portable_t&) = delete;
  dovrik_crypto_portable_t& operator=(const dovrik_crypto_portable_t&) = delete;
};

#ifdef __x86_64__
// Tells whether instructions such as "aes" or "avx2" may be used. The name must be a literal.
#define DOVRIK_CRYPTO_CPU_HAS(feature) \
  (!dovrik_crypto_portable_only && __builtin_cpu_supports(feature))
#endif
