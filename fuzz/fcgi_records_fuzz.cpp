// What an application's records mean does not depend on the pieces that they arrive in.
#include "fuzz.h"
#include "httpd/fcgi_records.h"

static std::string meaning(std::string_view input, size_t piece) {
  std::string all;
  dovrik_fcgi_reader_t reader;
  reader.on_field = [&](const char* name, const char* value) { all.append(name).append(value); };
  reader.on_head = [&](int status) { return all += std::to_string(status), true; };
  reader.on_body = [&](std::string_view bytes) { return all += bytes, true; };
  auto result = reader.more;
  for (size_t at = 0; at < input.size() && result == reader.more; at += piece)
    result = reader.feed(input.substr(at, piece));
  return all + char(result);
}

DOVRIK_FUZZ(input) {
  dovrik_fuzz_require(meaning(input, 1) == meaning(input, input.size()));
}
