// Tools for the commands that bash left running in the background: list them, read their output,
// signal them, write to them, wait for them, see what they use.
#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <string>
#include <vector>

#include "base/io_interrupt.h"
#include "base/json.h"
#include "base/utf8.h"
#include "packs/commands/bash_output.h"
#include "packs/commands/bgproc.h"
#include "packs/pack_call.h"
#include "platform/fileio.h"
#include "platform/process.h"
#include "platform/shim.h"
#include "term/keys.h"
#include "tools/permission/shell_commands.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"
#include "tools/tool_results.h"

namespace {

int pid_of(const dovrik_json_t* args) {
  const int64_t pid = dovrik_tools_arg_int64(args, "pid", 0);
  return pid > 0 && pid <= INT32_MAX ? int(pid) : 0;
}

constexpr const char* bad_pid = "missing or invalid 'pid'";
constexpr const char* not_live = "PID %d is not a live dovrik background process";
constexpr const char* not_tracked = "PID %d is not tracked as a dovrik background process";

struct word_t {
  char text[32];
  explicit word_t(const dovrik_bgproc_status_t& status) { dovrik_bgproc_state_word(&status, text); }
};

int dovrik_tool_process_list(const dovrik_pack_call_t& call) {
  std::vector<dovrik_bgproc_status_t> all(dovrik_bgproc_count());
  all.resize(dovrik_bgproc_snapshot_all(all.data(), all.size()));
  if (all.empty()) return call.answer(0, "no background processes tracked");
  std::string list =
      std::to_string(all.size()) + " background process" + (all.size() == 1 ? "" : "es") + ":\n\n";
  for (const auto& status : all) {
    char head[128];
    snprintf(head, sizeof head, "  PID %d  %s  elapsed %lds  output %zu bytes", status.pid,
             word_t(status).text, long(status.elapsed_ms / 1000), size_t(status.output_bytes));
    list += std::string(head) + "\n    command: " + (*status.command ? status.command : "(empty)") +
            "\n    log:     " + (*status.log_path ? status.log_path : "(none)") + "\n";
  }
  return call.answer(0, "%s", list.c_str());
}

int dovrik_tool_process_output(const dovrik_pack_call_t& call) {
  constexpr size_t max_chunk = DOVRIK_TOOL_RESULT_MAX - 500;  // with the words around it
  const int pid = pid_of(call.args);
  if (!pid) return call.answer(DOVRIK_ERR_TOOL_SCHEMA, bad_pid);
  const int64_t offset = dovrik_tools_arg_int64(call.args, "offset", 0);
  if (offset < 0) return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "'offset' must be >= 0");
  dovrik_bgproc_status_t status;
  if (dovrik_bgproc_snapshot(pid, &status) != 0) return call.answer(DENY, not_tracked, pid);
  if (!*status.log_path)
    return call.answer(-1, "background process has no log file (registry entry without path)");
  const int64_t total = status.output_bytes;
  if (offset > total)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "offset %lld exceeds total output %zu",
                       (long long)offset, size_t(total));

  std::string text;
  const size_t wanted = size_t(std::min<int64_t>(total - offset, max_chunk));
  const int rc = wanted ? dovrik_fileio_read_range(status.log_path, offset, wanted, &text) : 0;
  if (rc != 0 && rc != -ENOENT)
    return call.answer(-1, "process_output: reading '%s' failed: %s", status.log_path,
                       strerror(-rc));
  // A character that continues behind this piece comes with the next one.
  if (const size_t whole = dovrik_utf8_safe_len_n(text.data(), text.size(), text.size()); whole)
    text.resize(whole);
  const size_t bytes_read = text.size();
  const int64_t next = offset + int64_t(bytes_read);
  const bool more = bytes_read && next < total;
  size_t shown = bytes_read;
  dovrik_bash_clean_output(text.data(), &shown);
  text.resize(shown);
  const char* marker = more ? dovrik_tools_truncation_marker(
                                  call.arena, "output", bytes_read, size_t(total - offset),
                                  "call process_output again with offset=next_offset")
                            : "";
  return call.answer(
      0, "[PID %d %s | offset=%lld bytes_read=%zu next_offset=%lld total=%zu%s]\n%s%s%s", pid,
      word_t(status).text, (long long)offset, bytes_read, (long long)next, size_t(total),
      more ? " more=yes" : "", text.c_str(), more ? "\n" : "", marker);
}

int dovrik_tool_process_kill(const dovrik_pack_call_t& call) {
  constexpr struct {
    const char* name;
    int number;
  } signals[] = {{"SIGHUP", SIGHUP},   {"SIGINT", SIGINT},   {"SIGQUIT", SIGQUIT},
                 {"SIGUSR1", SIGUSR1}, {"SIGUSR2", SIGUSR2}, {"SIGTERM", SIGTERM},
                 {"SIGKILL", SIGKILL}, {"SIGCONT", SIGCONT}};
  const int pid = pid_of(call.args);
  if (!pid) return call.answer(DOVRIK_ERR_TOOL_SCHEMA, bad_pid);
  const char* name = dovrik_json_str(dovrik_json_object_get(call.args, "signal"), "SIGTERM");
  const auto* row = std::find_if(std::begin(signals), std::end(signals),
                                 [&](const auto& s) { return strcmp(s.name, name) == 0; });
  if (row == std::end(signals))
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA,
                       "'signal' must be one of "
                       "SIGHUP/SIGINT/SIGQUIT/SIGUSR1/SIGUSR2/SIGTERM/SIGKILL/SIGCONT");
  const int rc = dovrik_bgproc_signal(pid, row->number);
  if (rc == 0) return call.answer(0, "[signaled PID %d with %s]", pid, name);
  if (rc == -ENOENT) return call.answer(DENY, not_live, pid);
  return call.answer(-1, "process_kill: kill(%d, %s) failed: %s", pid, name, strerror(-rc));
}

int dovrik_tool_process_input(const dovrik_pack_call_t& call) {
  const int pid = pid_of(call.args);
  if (!pid) return call.answer(DOVRIK_ERR_TOOL_SCHEMA, bad_pid);
  const auto* data = dovrik_json_object_get(call.args, "data");
  if (!data || data->type != DOVRIK_JSON_STRING) return call.missing("data");
  const size_t length = data->string.length;
  const ssize_t written = dovrik_bgproc_write_stdin(pid, data->string.bytes, length);
  switch (written) {
    case -ENOSTR:
      return call.answer(-1, "PID %d was not started with keep_stdin=true; stdin is /dev/null",
                         pid);
    case -EPIPE:
      return call.answer(-1, "PID %d closed its stdin", pid);
    case -ENOENT:
      return call.answer(DENY, not_live, pid);
  }
  if (written < 0)
    return call.answer(-1, "process_input: write failed: %s", strerror(int(-written)));
  if (size_t(written) < length)
    return call.answer(
        -1, "process_input: PID %d took only %zd of %zu bytes; send the rest once it reads on", pid,
        written, length);
  const char* suffix = "";
  if (call.flag("close")) {
    dovrik_bgproc_close_stdin(pid);
    suffix = "; stdin closed";
  }
  return call.answer(0, "[wrote %zd bytes to PID %d%s]", written, pid, suffix);
}

// What is written to a shell is a command like any other.
void list_input(const dovrik_json_t* args, dovrik_touches_t* out) {
  const auto* data = dovrik_json_object_get(args, "data");
  dovrik_bgproc_status_t status;
  if (!data || data->type != DOVRIK_JSON_STRING ||
      dovrik_bgproc_snapshot(pid_of(args), &status) != 0 ||
      !dovrik_shell_read(status.command).runs_input)
    return;
  std::string text(data->string.bytes, data->string.length);
  std::erase(text, '\0');  // as shells do
  out->add(DOVRIK_TOUCH_RUN, text);
}

int waited(const dovrik_pack_call_t& call, const dovrik_bgproc_status_t& status) {
  char state[64];
  if (!status.reaped)
    snprintf(state, sizeof state, "\"%s\"", status.alive ? "alive" : "gone");
  else if (status.signal)
    snprintf(state, sizeof state, "\"killed\",\"signal\":%d", status.signal);
  else
    snprintf(state, sizeof state, "\"exited\",\"exit_code\":%d", status.exit_code);
  return call.answer(
      0, "{\"pid\":%d,\"state\":%s,\"timed_out\":%s,\"elapsed_ms\":%lld,\"output_bytes\":%zu}",
      status.pid, state, status.reaped ? "false" : "true", (long long)status.elapsed_ms,
      size_t(status.output_bytes));
}

int dovrik_tool_process_wait(const dovrik_pack_call_t& call) {
  constexpr int slice_ms = 50, default_ms = 30'000, max_ms = 300'000;
  const int pid = pid_of(call.args);
  if (!pid) return call.answer(DOVRIK_ERR_TOOL_SCHEMA, bad_pid);
  const int64_t timeout =
      std::clamp<int64_t>(dovrik_tools_arg_int64(call.args, "timeout_ms", default_ms), 0, max_ms);
  const int64_t deadline = dovrik_platform_monotonic_ms() + timeout;
  dovrik_bgproc_status_t status;
  if (dovrik_bgproc_snapshot(pid, &status) != 0) return call.answer(DENY, not_live, pid);
  while (!status.reaped && !dovrik_is_interrupted()) {
    const int64_t left = deadline - dovrik_platform_monotonic_ms();
    if (left <= 0) break;
    dovrik_platform_poll(nullptr, 0, int(std::min<int64_t>(left, slice_ms)));
    dovrik_term_poll();
    if (dovrik_bgproc_snapshot(pid, &status) != 0) break;
  }
  return waited(call, status);
}

int dovrik_tool_process_status(const dovrik_pack_call_t& call) {
  const int pid = pid_of(call.args);
  if (!pid) return call.answer(DOVRIK_ERR_TOOL_SCHEMA, bad_pid);
  dovrik_bgproc_status_t status;
  if (dovrik_bgproc_snapshot(pid, &status) != 0) return call.answer(DENY, not_tracked, pid);
  char head[160];
  snprintf(head, sizeof head, "[process_status pid=%d] state=%s elapsed_ms=%lld output_bytes=%zu",
           pid, word_t(status).text, (long long)status.elapsed_ms, size_t(status.output_bytes));
  if (status.reaped)
    return call.answer(0, "%s\n  (process has exited; resource counters no longer available)",
                       head);
  dovrik_platform_procinfo_t info;
  const int rc = dovrik_platform_proc_info(pid, &info);
  if (rc == -ENOSYS)
    return call.answer(0, "%s\n  (no resource backend on this OS — /proc not available)", head);
  if (rc == -ESRCH)
    return call.answer(
        0,
        "[process_status pid=%d] state=gone (registry shows alive but kernel has no such "
        "PID; will reap on next process_list)",
        pid);
  if (rc != 0)
    return call.answer(-1, "process_status: resource_usage(%d) failed (%s)", pid, strerror(-rc));
  return call.answer(0,
                     "%s\n  proc_state=%c threads=%d\n  cpu_user_ms=%lld cpu_system_ms=%lld\n  "
                     "rss_bytes=%zu vsize_bytes=%zu",
                     head, info.state ? info.state : '?', info.threads, (long long)info.utime_ms,
                     (long long)info.stime_ms, size_t(info.rss_bytes), size_t(info.vm_size_bytes));
}

constexpr dovrik_tool_def_t process_tools[] = {
    {
        .name = "process_list",
        .description =
            "List background processes started by bash run_in_background=true. Each entry shows "
            "PID, state (alive / exited(N) / killed(sig N)), elapsed seconds, captured output size "
            "in bytes, the original command, and the path of the temp log file.  Use this to find "
            "PIDs to pass to process_output or process_kill.",
        .parameters_schema = R"({"type":"object","properties":{},"additionalProperties":false})",
        .handler = dovrik_pack_handler<dovrik_tool_process_list>,
        .state = PROCESS,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
    },
    {
        .name = "process_output",
        .description =
            "Read accumulated stdout+stderr output from a background process started by bash "
            "run_in_background=true.  Returns a header line (state, offset, bytes_read, "
            "next_offset, total) followed by the captured bytes.  Pass the previous next_offset "
            "back as 'offset' for incremental reads.  Each call returns at most 15,500 bytes.",
        .parameters_schema = R"json({"type":"object","properties":{
"pid":{"type":"integer","description":"PID of a background process started via bash run_in_background"},
"offset":{"type":"integer","minimum":0,"default":0,"description":"Byte offset into the captured log to start reading from. Pass the previous next_offset for incremental reads."}
},"required":["pid"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_process_output>,
        .state = PROCESS,
        .brief = {"Get what a command that runs in the background has printed. offset is the "
                  "next_offset of the last call.",
                  "pid offset"},
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
    },
    {
        .name = "process_kill",
        .description =
            "Send a POSIX signal to a background process started by bash run_in_background=true.  "
            "Despite the historical name, this tool also supports non-fatal signals: SIGHUP "
            "(config reload), SIGUSR1/SIGUSR2 (app-defined), SIGCONT (resume).  Default signal is "
            "SIGTERM; full set is SIGHUP/SIGINT/SIGQUIT/SIGUSR1/SIGUSR2/SIGTERM/SIGKILL/SIGCONT.  "
            "Only PIDs tracked by dovrik are accepted; arbitrary external PIDs are rejected.  "
            "After a fatal signal, call process_output to drain any final captured bytes.",
        .parameters_schema = R"json({"type":"object","properties":{
"pid":{"type":"integer","description":"PID of a background process started via bash run_in_background"},
"signal":{"type":"string","enum":["SIGHUP","SIGINT","SIGQUIT","SIGUSR1","SIGUSR2","SIGTERM","SIGKILL","SIGCONT"],"default":"SIGTERM","description":"POSIX signal to deliver.  SIGTERM (default) asks the process to terminate gracefully; SIGKILL forces it.  The non-fatal signals (SIGHUP/USR1/USR2/CONT) are useful for daemon reload tests or resuming a stopped child.  SIGSTOP is intentionally excluded because the bg reaper cannot wait(2) on a stopped child and the entry would leak in the registry."}
},"required":["pid"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_process_kill>,
        .state = PROCESS,
        .brief = {"End a command that runs in the background.", "pid signal"},
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "edit",
    },
    {
        .name = "process_input",
        .description =
            "Write bytes to the stdin of a background process started by bash with "
            "keep_stdin=true. Optionally closes the pipe after the write to send EOF. Only "
            "dovrik-tracked PIDs are accepted.",
        .parameters_schema = R"json({"type":"object","properties":{
"pid":{"type":"integer","description":"PID of a bg process started with keep_stdin=true."},
"data":{"type":"string","description":"Bytes to write to the child's stdin."},
"close":{"type":"boolean","description":"After writing, close the parent's stdin pipe so the child observes EOF (default false)."}
},"required":["pid","data"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_process_input>,
        .state = PROCESS,
        .risk_level = DOVRIK_RISK_WRITE,
        .unstable_primary_arg = true,  // to a shell, each input is another command
        .permission_group = "edit",
        .touches = {.list = list_input},
    },
    {
        .name = "process_wait",
        .description =
            "Block until a dovrik background process exits, or timeout_ms (default 30 s, max 5 "
            "min) elapses. Returns JSON with state (alive/exited/killed/gone), exit_code or signal "
            "when terminated, timed_out flag, elapsed_ms and output_bytes. Polls the registry "
            "every 50 ms. SIGINT (Ctrl-C) breaks the wait early.",
        .parameters_schema = R"json({"type":"object","properties":{
"pid":{"type":"integer","description":"PID of a dovrik-tracked background process."},
"timeout_ms":{"type":"integer","minimum":0,"maximum":300000,"description":"Max time to block in milliseconds. Default 30000 (30 s). 0 returns the current state immediately. Capped at 300000 (5 min)."}
},"required":["pid"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_process_wait>,
        .state = PROCESS,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
    },
    {
        .name = "process_status",
        .description =
            "Runtime resource snapshot for a dovrik background process: CPU user/system ms, RSS, "
            "VmSize, OS state code (R/S/D/Z/T), thread count.  Complements process_list (which "
            "gives registry-side elapsed/bytes only).  Use to tell apart a stuck process (state=D, "
            "cpu_user_ms flat) from a slowly-progressing one (cpu_user_ms climbing).  On hosts "
            "without /proc the tool still returns alive/elapsed but reports '(no resource "
            "backend)' for usage fields.",
        .parameters_schema = R"json({"type":"object","properties":{
"pid":{"type":"integer","description":"PID of a background process started via bash run_in_background.  Must be in the dovrik registry; external PIDs are rejected (no /proc snooping of unrelated processes)."}
},"required":["pid"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_process_status>,
        .state = PROCESS,
        .place = DOVRIK_PLACE_RARE,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
    },
};

}  // namespace

int dovrik_tools_register_process() {
  return dovrik_tools_register_all(process_tools, std::size(process_tools));
}
