#include "tools/tool_output.h"

#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/json.h"
#include "base/split.h"
#include "base/utf8.h"
#include "platform/signals.h"
#include "term/presenter.h"
#include "term/text_width.h"

namespace {

constexpr char esc = 27, bel = 7, del = 127;

bool is_control(char c) {
  return static_cast<unsigned char>(c) < ' ' || c == del;
}

// What a control byte inside an escape sequence turns into.
char tame(char c, char allowed = 0) {
  return is_control(c) && c != allowed ? '?' : c;
}

// Copies text towards the front of its own buffer.
struct rewriter_t {
  char* buf;
  size_t len;
  size_t from = 0;
  size_t to = 0;

  void put(char c) { buf[to++] = c; }

  // Malformed bytes and U+0080 to U+009F, which terminals take for escape sequences, are shown as
  // "?".
  void character() {
    uint32_t cp = 0;
    const size_t n = dovrik_utf8_decode(buf + from, len - from, &cp);
    if (n == 1 || cp < 0xA0) {
      put('?');
    } else {
      memmove(buf + to, buf + from, n);
      to += n;
    }
    from += n;
  }

  // ESC "[" up to the final byte. Colours stay; the rest is spelled out.
  void control_sequence() {
    size_t end = from + 2;
    while (end < len && (buf[end] < '@' || buf[end] > '~')) end++;
    if (end < len && buf[end] == 'm') {
      put(esc);
      from++;
    } else {
      put('^');
      from++;
      if (end == len) {
        put('[');
        from = len;
        return;
      }
    }
    while (from <= end) put(tame(buf[from++]));
  }

  // ESC "]" and its kin up to BEL or ESC "\".
  void string_sequence() {
    put('^');
    put(buf[from + 1]);
    for (from += 2; from < len; from++) {
      const char c = buf[from];
      if (c == bel) {
        from++;
        return;
      }
      if (c == esc && from + 1 < len && buf[from + 1] == '\\') {
        from += 2;
        return;
      }
      put(tame(c, '\t'));
    }
  }

  void escape() {
    if (from + 1 == len) {
      put('^');
      from = len;
    } else if (buf[from + 1] == '[') {
      control_sequence();
    } else if (strchr("]^_PX", buf[from + 1]) && buf[from + 1]) {
      string_sequence();
    } else {
      put('^');
      put(tame(buf[from + 1], '\t'));
      from += 2;
    }
  }
};

constexpr const char* truncation_kinds[] = {"hook-stdout", "hook-stderr", "output", "results",
                                            "matches",     "timeout",     "line"};

}  // namespace

int dovrik_tools_answer(dovrik_arena_t* arena, char** out_text, int rc, const char* format, ...) {
  va_list values;
  va_start(values, format);
  rc = dovrik_tools_answer_list(arena, out_text, rc, format, values);
  va_end(values);
  return rc;
}

int dovrik_tools_answer_list(dovrik_arena_t* arena, char** out_text, int rc, const char* format,
                             va_list values) {
  static char no_memory[] = "out of memory";
  char* text = nullptr;
  const int len = vasprintf(&text, format, values);
  *out_text = len < 0 ? nullptr : dovrik_arena_strndup(arena, text, size_t(len));
  if (len >= 0) free(text);
  if (*out_text) return rc;
  *out_text = no_memory;
  return -1;
}

void dovrik_tools_notice(const dovrik_tool_ctx_t* ctx, int level, const char* icon,
                         const char* text) {
  if (!ctx || ctx->verbosity < level || !ctx->presenter || !ctx->presenter->tool_line) return;
  if (!icon) icon = "";
  if (!text) text = "";
  uint32_t first_icon = 0, first_text = 0;
  dovrik_utf8_decode(icon, strlen(icon), &first_icon);
  dovrik_utf8_decode(text, strlen(text), &first_text);
  char whole[1024], line[1024];
  if (!first_icon || first_icon == first_text)
    snprintf(whole, sizeof whole, "%s", text);
  else
    snprintf(whole, sizeof whole, "%s  %s", icon, text);
  const size_t n = dovrik_term_str_summarize(line, sizeof line, whole, 1020);
  ctx->presenter->tool_line(line, n, 1, ctx->presenter->user);
}

void dovrik_tools_sanitize_terminal(char* buf, size_t* len) {
  if (!buf || !len) return;
  rewriter_t text = {buf, *len};
  while (text.from < text.len) {
    const char c = buf[text.from];
    if (c == esc) {
      text.escape();
    } else if (static_cast<unsigned char>(c) >= 0x80) {
      text.character();
    } else {
      text.put(c == '\0' ? ' ' : c == del ? '?' : c);
      text.from++;
    }
  }
  *len = text.to;
  buf[text.to] = '\0';
}

bool dovrik_tools_looks_binary(const unsigned char* data, size_t len) {
  const size_t n = std::min<size_t>(len, 512);
  if (!n) return false;
  if (memchr(data, 0, n)) return true;
  const auto odd = std::count_if(data, data + n, [](unsigned char c) {
    return is_control(char(c)) && !strchr("\b\t\n\r\33", c);
  });
  return size_t(odd) * 100 / n > 30;
}

const char* dovrik_tools_binary_preview(const unsigned char* data, size_t len,
                                        dovrik_arena_t* arena) {
  constexpr size_t shown = 256, columns = 16, cap = 1408;
  auto* out = static_cast<char*>(dovrik_arena_push(arena, cap));
  if (!out) return "[binary output — preview unavailable]";
  const size_t n = std::min(len, shown);
  char* p = out + sprintf(out, "[binary output: %zu bytes]\n", len);
  for (size_t row = 0; row < n; row += columns) {
    p += sprintf(p, "%08zx  ", row);
    for (size_t i = 0; i < columns; i++) {
      p += row + i < n ? sprintf(p, "%02x ", data[row + i]) : sprintf(p, "   ");
      if (i == columns / 2 - 1) *p++ = ' ';
    }
    p += sprintf(p, " |");
    for (size_t i = row; i < std::min(n, row + columns); i++)
      *p++ = data[i] >= ' ' && data[i] < del ? char(data[i]) : '.';
    p += sprintf(p, "|\n");
  }
  *p = '\0';
  if (len > shown) sprintf(p, "[%zu more bytes truncated]\n", len - shown);
  return out;
}

const char* dovrik_tools_truncation_marker(dovrik_arena_t* arena, const char* kind, size_t captured,
                                           size_t total, const char* hint) {
  char total_text[24] = "unknown";
  if (total) snprintf(total_text, sizeof total_text, "%zu", total);
  const bool hinted = hint && *hint;
  return dovrik_arena_sprintf(arena, "[dovrik-truncated: kind=%s captured=%zu total=%s%s%s%s]",
                              kind && *kind ? kind : "output", captured, total_text,
                              hinted ? " hint=\"" : "", hinted ? hint : "", hinted ? "\"" : "");
}

const char* dovrik_tools_marker_kind(const char* text) {
  constexpr std::string_view marker = "[dovrik-truncated: ";
  const std::string_view all = text ? text : "";
  for (size_t at = all.rfind(marker); at != all.npos;
       at = at ? all.rfind(marker, at - 1) : all.npos) {
    if (at && all[at - 1] != '\n') continue;
    std::string_view rest = all.substr(at, all.find('\n', at) - at);
    const size_t value = rest.find("kind=");
    if (value == rest.npos) continue;
    rest.remove_prefix(value + 5);
    const std::string_view name = rest.substr(0, rest.find_first_of(" ]"));
    for (const char* kind : truncation_kinds)
      if (name == kind) return kind;
  }
  return nullptr;
}

const char* dovrik_tools_truncation_kind(const char* name) {
  for (const char* kind : truncation_kinds)
    if (name && strcmp(name, kind) == 0) return kind;
  return nullptr;
}

void dovrik_tools_note_truncation(dovrik_tool_ctx_t* ctx, const char* kind, size_t captured,
                                  size_t total, bool total_known, const char* hint) {
  if (!ctx || !ctx->truncation) return;
  const char* known = dovrik_tools_truncation_kind(kind);
  *ctx->truncation = {true, known ? known : "output", captured, total, total_known, hint};
}

void dovrik_tools_note_changed(dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena, const char* path) {
  if (!ctx || !ctx->changed) return;
  auto* entry = dovrik_arena_array<dovrik_tool_changed_t>(arena, 1);
  if (!entry || !(entry->path = dovrik_arena_strdup(arena, path))) return;
  entry->next = *ctx->changed;
  *ctx->changed = entry;
}

bool dovrik_tools_interrupted(const dovrik_tool_ctx_t* ctx) {
  if (ctx && ctx->services && ctx->services_user)
    return ctx->services->interrupted(ctx->services_user);
  return dovrik_is_interrupted() || dovrik_flag_get(&dovrik_interrupted);
}

bool dovrik_tools_switched_on(const char* variable) {
  const char* value = getenv(variable);
  return value && *value && strchr("1tT", *value);
}

bool dovrik_tools_arg_dry_run(const dovrik_json_t* args) {
  return dovrik_json_bool(dovrik_json_object_get(args, "dry_run"), 0);
}

const char* dovrik_tools_arg_str(const dovrik_json_t* args, const char* key) {
  return dovrik_json_str(dovrik_json_object_get(args, key), "");
}

int dovrik_tools_arg_int(const dovrik_json_t* args, const char* key, int fallback) {
  const double value = dovrik_json_num(dovrik_json_object_get(args, key), fallback);
  return int(std::clamp<double>(value, INT_MIN, INT_MAX));
}

int64_t dovrik_tools_arg_int64(const dovrik_json_t* args, const char* key, int64_t fallback) {
  const double value = dovrik_json_num(dovrik_json_object_get(args, key), double(fallback));
  return int64_t(std::clamp(value, -9e15, 9e15));
}

std::string dovrik_tools_find_program(const char* name, const char* folders) {
  if (!name || !*name) return "";
  if (strchr(name, '/')) return access(name, X_OK) == 0 ? name : "";
  for (const std::string_view folder : dovrik_split(folders ? folders : "", ':')) {
    const std::string file = std::string(folder.empty() ? "." : folder) + "/" + name;
    if (access(file.c_str(), X_OK) == 0) return file;
  }
  return "";
}

bool dovrik_tools_command_on_path(const char* name) {
  return !dovrik_tools_find_program(name, getenv("PATH")).empty();
}

void dovrik_tools_arg_summary(char* out, size_t cap, const char* args_json) {
  if (!out || !cap) return;
  *out = '\0';
  if (!args_json || !*args_json) return;
  // The value that the tool gets, not one that only looks like it. Text that is no JSON (yet) gets
  // a guess.
  const dovrik_arena_scope_t scratch;
  dovrik_json_t* args = nullptr;
  dovrik_json_parse(args_json, scratch, &args);
  for (const char* key : {"command", "query", "path", "file_path", "pattern", "source",
                          "destination", "url", "title", "message"}) {
    const size_t n =
        args ? dovrik_term_str_summarize(out, cap, dovrik_tools_arg_str(args, key), INT_MAX)
             : dovrik_json_peek_str(args_json, key, out, cap);
    if (!n) continue;
    std::replace_if(
        out, out + n, [](unsigned char c) { return c < ' '; }, ' ');
    return;
  }
  constexpr std::string_view ellipsis = "…";
  size_t n = 0;
  for (const char* p = args_json; *p; p++) {
    if (n + 1 + ellipsis.size() >= cap) {
      n = dovrik_utf8_safe_len_n(out, n, n);
      if (n + ellipsis.size() < cap) n += ellipsis.copy(out + n, ellipsis.size());
      break;
    }
    if (static_cast<unsigned char>(*p) >= ' ')
      out[n++] = *p;
    else if (strchr("\t\n\r", *p))
      out[n++] = ' ';
  }
  out[n] = '\0';
}
