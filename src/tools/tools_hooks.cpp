#include "tools/tools_hooks.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>

#include "platform/process.h"
#include "tools/tool_registry.h"

namespace {

constexpr int timeout_ms = 5000;

// Adds a marker behind the text, which gives up its oldest lines when there is no room.
void append_marker(char* err, size_t cap, std::string_view marker) {
  if (!err || marker.size() >= cap) return;
  std::string text = err;
  if (!text.empty() && text.size() + 1 + marker.size() >= cap) {
    text.erase(0, text.size() + 2 + marker.size() - cap);
    const size_t line_end = text.find('\n');
    text.erase(0, line_end == text.npos ? text.size() : line_end + 1);
  }
  if (!text.empty()) text += ' ';
  text += marker;
  memcpy(err, text.c_str(), text.size() + 1);
}

void set_text(char* err, size_t cap, const char* text) {
  if (err && cap) snprintf(err, cap, "%s", text);
}

}  // namespace

int dovrik_tools_run_hook(const char* command, const char* payload, char* out, size_t out_cap,
                          char* err, size_t err_cap, int* status, const dovrik_tool_ctx_t* ctx) {
  set_text(out, out_cap, "");
  set_text(err, err_cap, "");
  *status = -1;
  char shell[] = "sh", flag[] = "-c";
  std::string script = command;
  char* const argv[] = {shell, flag, script.data(), nullptr};
  dovrik_proc_t* proc = nullptr;
  dovrik_proc_io_t io = {};
  int pid = -1;
  const int rc = dovrik_platform_proc_spawn_bidi("/bin/sh", argv, false, nullptr, &proc,
                                                 &io.stdin_fd, &io.stdout_fd, &io.stderr_fd, &pid);
  if (rc != 0) {
    dovrik_tools_progress_printf(ctx, "[tools] hook spawn_bidi failed: rc=%d (%s)", rc,
                                 strerror(errno));
    return -1;
  }
  io.input = payload;
  io.out_cap = out ? out_cap : 0;
  io.err_cap = err ? err_cap : 0;
  io.timeout_ms = timeout_ms;
  io.check_interrupt = true;
  dovrik_proc_bidi_result_t captured = {};
  int exit_code = -1;
  switch (dovrik_platform_proc_capture_bidi(proc, &io, out, err, &captured, &exit_code)) {
    case DOVRIK_PROC_OK:
      *status = captured.out_truncated ? -1 : exit_code;  // half an answer must not count as one
      if (captured.out_truncated)
        append_marker(err, err_cap, "[dovrik-truncated: kind=hook-stdout]");
      if (captured.err_truncated)
        append_marker(err, err_cap, "[dovrik-truncated: kind=hook-stderr]");
      break;
    case DOVRIK_PROC_TIMEOUT: {
      char text[64];
      snprintf(text, sizeof text, "hook timed out after %d ms", timeout_ms);
      set_text(err, err_cap, text);
      break;
    }
    default:
      if (err && err_cap && !*err) set_text(err, err_cap, "hook capture failed");
  }
  return 0;
}
