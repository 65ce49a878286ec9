#include "shell/session_listing.h"

#include <string_view>

#include "base/time.h"
#include "state/transcript.h"
#include "term/text_layout.h"

namespace {

constexpr int64_t day = 24 * 3600;

std::string local_time(int64_t seconds, const char* format) {
  tm local;
  char text[64];
  return dovrik_time_strftime(text, sizeof text, format, dovrik_time_localtime(seconds, &local))
             ? text
             : "?";
}

}  // namespace

dovrik_session_words_t dovrik_session_words(const dovrik_session_meta_t& meta, int64_t now) {
  const bool dated = meta.modified > 0;
  // Seconds until the session expires. With 3600 left it expires soon, with 0 or less it is "due"
  // and no longer soon.
  const int64_t left = meta.modified + DOVRIK_SESSION_LIFETIME - now;
  const char* title = *meta.name ? meta.name : *meta.preview ? meta.preview : "(empty session)";
  return {.modified = dated ? local_time(meta.modified, "%Y-%m-%d %H:%M") : "-",
          .expires = !dated      ? "-"
                     : left <= 0 ? "due"
                                 : local_time(now + left, "%Y-%m-%d"),
          .model = dovrik_text_line(stdout, *meta.model ? meta.model : "(none)", false),
          .title = dovrik_text_line(stdout, title, false),
          .expires_soon = left > 0 && left <= day};
}

int dovrik_session_order(const char* word) {
  const std::string_view order = word ? word : "";
  if (order.empty() || order == "asc" || order == "ascending") return 1;
  return order == "desc" || order == "descending" ? 0 : -1;
}
