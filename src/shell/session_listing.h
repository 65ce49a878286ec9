// shell/session_listing.h — a saved session in words, for /sessions and `dovrik session list`.
#pragma once

#include <cstdint>
#include <string>

struct dovrik_session_meta_t;

// All safe for a terminal.
struct dovrik_session_words_t {
  std::string modified, expires, model, title;
  bool expires_soon;  // within a day
};
dovrik_session_words_t dovrik_session_words(const dovrik_session_meta_t& meta, int64_t now);

// 1 for ascending order, which null and "" mean too, 0 for descending, -1 for other words.
int dovrik_session_order(const char* word);
