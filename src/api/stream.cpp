#include "api/stream.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstring>
#include <string_view>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/json_scan.h"

namespace {

constexpr size_t default_line_max = 65536;
constexpr size_t default_event_max = 524288;
constexpr size_t poll_bytes = 512;
constexpr int interrupted_rc = -4;

// Text in an arena that grows up to a limit.
struct buffer_t {
  char* bytes;
  size_t len, cap, max;

  // Makes room for `n` more bytes, of which the last is never used; false above the limit.
  bool reserve(dovrik_arena_t* arena, size_t n) {
    const size_t need = len + n + 1;
    if (need <= cap) return true;
    if (need > max) return false;
    const size_t wanted = std::min(std::bit_ceil(std::max<size_t>(need, 256)), max);
    char* grown = static_cast<char*>(dovrik_arena_push(arena, wanted));
    if (!grown) return false;
    if (len) memcpy(grown, bytes, len);
    bytes = grown;
    cap = wanted;
    return true;
  }

  void append(std::string_view text) {
    assert(text.size() < cap - len);  // reserved before
    memcpy(bytes + len, text.data(), text.size());
    len += text.size();
  }

  std::string_view view() const { return {bytes, len}; }
};

}  // namespace

struct dovrik_stream_t {
  dovrik_arena_t* arena;
  dovrik_stream_event_fn on_event;
  void* user;
  buffer_t line;
  buffer_t data;         // of the event, each line with a "\n" behind it
  char event_name[256];  // "" when there is none
  bool line_overflow;    // the rest of the line is being dropped
  bool event_overflow;   // the event will be dropped
  bool oversize_dropped;
  bool in_string;  // inside a JSON string of the line
  bool escape;     // after a backslash inside a string
};

namespace {

// The line without the byte order mark that some servers begin with.
std::string_view line_of(const dovrik_stream_t* s) {
  std::string_view line = s->line.view();
  if (line.starts_with("\xef\xbb\xbf")) line.remove_prefix(3);
  return line;
}

// Quotation marks only mean strings where JSON is expected.
bool holds_json(const dovrik_stream_t* s) {
  const std::string_view line = line_of(s);
  return line.starts_with("data:") || line.starts_with("error: {") ||
         (s->data.len == 0 && (line.starts_with('{') || line.starts_with('[')));
}

void put(dovrik_stream_t* s, std::string_view text) {
  if (s->line_overflow) return;
  if (s->line.reserve(s->arena, text.size()))
    s->line.append(text);
  else
    s->line_overflow = s->oversize_dropped = true;
}

void clear_line(dovrik_stream_t* s) {
  s->line.len = 0;
  s->line_overflow = s->in_string = s->escape = false;
}

void clear_event(dovrik_stream_t* s) {
  s->event_name[0] = '\0';
  s->data.len = 0;
  s->event_overflow = false;
}

int dispatch(dovrik_stream_t* s) {
  if (s->event_overflow) {
    clear_event(s);
    return DOVRIK_ERR_STREAM_ABORTED;
  }
  if (s->data.len == 0) return 0;  // a name stays for the next event
  while (s->data.len > 0 && s->data.bytes[s->data.len - 1] == '\n') s->data.len--;
  s->data.bytes[s->data.len] = '\0';
  const dovrik_stream_event_t event = {*s->event_name ? s->event_name : nullptr, s->data.bytes,
                                       s->data.len};
  const int rc = s->on_event(&event, s->user);
  clear_event(s);
  return rc < 0 ? DOVRIK_ERR_STREAM_ABORTED : 0;
}

void add_data(dovrik_stream_t* s, std::string_view value) {
  if (!s->data.reserve(s->arena, value.size() + 1)) {
    s->event_overflow = s->oversize_dropped = true;
    return;
  }
  s->data.append(value);
  s->data.append("\n");
}

int end_line(dovrik_stream_t* s) {
  if (s->line_overflow) return 0;
  std::string_view line = line_of(s);
  if (line.empty()) return dispatch(s);
  const auto take_field = [&line](std::string_view name) {
    if (!line.starts_with(name)) return false;
    line.remove_prefix(name.size());
    if (line.starts_with(' ')) line.remove_prefix(1);
    return true;
  };
  if (take_field("data:")) {
    add_data(s, line);
  } else if (take_field("event:")) {
    const size_t len = line.copy(s->event_name, sizeof s->event_name - 1);
    s->event_name[len] = '\0';
  } else if (take_field("error:")) {
    if (const int rc = dispatch(s)) return rc;
    strcpy(s->event_name, "error");
    add_data(s, line);
  } else if (holds_json(s)) {
    add_data(s, line);
  }
  return 0;
}

// Takes one byte that may have a meaning of its own.
int take_special(dovrik_stream_t* s, char c) {
  switch (c) {
    case '\r':
      return 0;
    case '\n': {
      if (s->in_string) {  // some servers forget to escape it
        s->escape = false;
        put(s, "\\n");
        return 0;
      }
      const int rc = end_line(s);
      clear_line(s);
      return rc;
    }
    case '"':
      if (!s->escape) s->in_string = !s->in_string && holds_json(s);
      s->escape = false;
      break;
    case '\\':
      s->escape = s->in_string && !s->escape;
      break;
    default:
      s->escape = false;
  }
  put(s, {&c, 1});
  return 0;
}

int take(dovrik_stream_t* s, const char* p, const char* end) {
  while (p < end) {
    const char* special = dovrik_json_find_special(p, end);
    if (special > p) {
      s->escape = false;
      put(s, {p, special});
    }
    if (special == end) return 0;
    if (const int rc = take_special(s, *special)) return rc;
    p = special + 1;
  }
  return 0;
}

}  // namespace

dovrik_stream_t* dovrik_stream_new(dovrik_arena_t* arena, dovrik_stream_event_fn on_event,
                                   void* user, size_t line_max, size_t event_max) {
  dovrik_stream_t* s = arena ? dovrik_arena_array<dovrik_stream_t>(arena, 1) : nullptr;
  if (!s) return nullptr;
  s->arena = arena;
  s->on_event = on_event;
  s->user = user;
  s->line.max = line_max ? line_max : default_line_max;
  s->data.max = event_max ? event_max : default_event_max;
  return s;
}

int dovrik_stream_feed(dovrik_stream_t* stream, const char* bytes, size_t n) {
  for (const char *p = bytes, *end = bytes + n; p < end;) {
    if (dovrik_is_interrupted()) return interrupted_rc;
    const char* stop = p + std::min<size_t>(end - p, poll_bytes);
    if (const int rc = take(stream, p, stop)) return rc;
    p = stop;
  }
  return 0;
}

void dovrik_stream_reset(dovrik_stream_t* stream) {
  clear_line(stream);
  clear_event(stream);
}

int dovrik_stream_oversize_dropped(const dovrik_stream_t* stream) {
  return stream && stream->oversize_dropped;
}
