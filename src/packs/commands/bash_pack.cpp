// The bash tool: one shell command a call, in the foreground with captured output, or left running
// in the background.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/arena.h"
#include "base/json.h"
#include "packs/commands/bash_output.h"
#include "packs/commands/bgproc.h"
#include "packs/pack_call.h"
#include "platform/left_jobs.h"
#include "platform/process.h"
#include "platform/shim.h"
#include "term/keys.h"
#include "tools/error_echo.h"
#include "tools/permission/bash_policy.h"
#include "tools/permission/confinement.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"
#include "tools/tool_results.h"

namespace {

constexpr size_t max_command = 65536;
constexpr size_t max_output = 4 << 20;
constexpr int max_timeout_ms = 600'000;
constexpr int slice_ms = 100;
constexpr int term_grace_ms = 500;

enum stop_t { RUNNING, ENDED, LEFT_JOBS, INTERRUPTED, TIMED_OUT, CAPPED };

// A command in the foreground and what it has written so far.
class foreground_t {
 public:
  foreground_t(int timeout_ms, const dovrik_tool_ctx_t* ctx)
      : ctx_(ctx), deadline_(now() + timeout_ms) {}

  // The buffer takes one byte more than is kept, which tells full from too much, and a NUL.
  bool allocate() {
    output_.reset(static_cast<char*>(malloc(max_output + 2)));
    return output_ != nullptr;
  }

  // 0, or -1 with errno.
  int start(char* const* argv, const dovrik_proc_opts_t& opts) {
    int in = -1, out = -1, err = -1;
    if (dovrik_platform_proc_spawn_bidi(argv[0], argv, true, &opts, &proc_, &in, &out, &err,
                                        &pid_) != 0)
      return -1;
    close(in);
    out_.reset(out);
    err_.reset(err);
    watch_.emplace(pid_);
    return 0;
  }

  stop_t run() {
    stop_t stop;
    while ((stop = step()) == RUNNING) {
    }
    out_.reset();
    err_.reset();
    if (stop == LEFT_JOBS) jobs = dovrik_platform_group_commands(pid_);
    if (stop != ENDED) end_group();
    if (proc_) dovrik_platform_proc_wait(proc_, &exit_code);
    if (stop == INTERRUPTED) {
      constexpr std::string_view note = "\n[user interrupted]";
      if (length + note.size() < max_output) {
        memcpy(output_.get() + length, note.data(), note.size());
        length += note.size();
      }
    }
    return stop;
  }

  char* output() { return output_.get(); }
  size_t length = 0;
  int exit_code = -1;
  std::string jobs;  // that the command left running, and that were ended
  dovrik_bash_tail_t errors;

 private:
  static int64_t now() { return dovrik_platform_monotonic_ms(); }

  stop_t step() {
    if (dovrik_tools_interrupted(ctx_)) return INTERRUPTED;
    const int64_t left = deadline_ - now();
    if (left <= 0) return TIMED_OUT;
    const bool open = out_ || err_;
    if (watch_->has_ended() && !open) return ENDED;

    pollfd fds[] = {{out_.get(), POLLIN, 0}, {err_.get(), POLLIN, 0}, {watch_->fd(), POLLIN, 0}};
    const int ready = poll(fds, 3, int(std::min<int64_t>(left, watch_->wait_ms(slice_ms, open))));
    if (ready < 0 && errno != EINTR) return LEFT_JOBS;
    if (now() - polled_ms_ >= slice_ms) {
      polled_ms_ = now();
      dovrik_term_poll();
    }
    watch_->look(ready, fds[2].revents);
    if (watch_->only_jobs_left()) return LEFT_JOBS;
    if (ready <= 0) return RUNNING;
    for (const int i : {0, 1})
      if (fds[i].revents && !read_some(i == 0 ? out_ : err_, i == 1)) return CAPPED;
    return RUNNING;
  }

  // False when there is more than the buffer holds.
  bool read_some(dovrik_fd_t& fd, bool is_error) {
    char* to = output_.get() + length;
    const ssize_t n = read(fd.get(), to, std::min<size_t>(65536, max_output + 1 - length));
    if (n < 0 && errno == EINTR) return true;
    if (n <= 0) {
      fd.reset();
      return true;
    }
    watch_->note_output();
    if (is_error) errors.add(to, size_t(n));
    length = std::min(length + size_t(n), max_output);
    return to + n <= output_.get() + max_output;
  }

  // Ends everything that the command started and that is still in its group: with time to tidy up,
  // then by force.
  void end_group() {
    const int64_t patience = now() + term_grace_ms;
    dovrik_platform_pgrp_signal(pid_, SIGTERM);
    while (proc_ && now() < patience) {
      watch_->look(0, 0);
      if (!watch_->has_ended()) {
        poll(nullptr, 0, 5);
        continue;
      }
      dovrik_platform_proc_wait(proc_, &exit_code);
      proc_ = nullptr;
    }
    dovrik_platform_group_await_end(pid_, int(std::max<int64_t>(patience - now(), 0)));
  }

  struct free_t {
    void operator()(char* p) const { free(p); }
  };

  const dovrik_tool_ctx_t* ctx_;
  int64_t deadline_;
  std::unique_ptr<char, free_t> output_;
  dovrik_proc_t* proc_ = nullptr;
  int pid_ = -1;
  dovrik_fd_t out_, err_;
  std::optional<dovrik_program_watch_t> watch_;
  int64_t polled_ms_ = 0;  // when the terminal had its last turn
};

int default_timeout_ms() {
  const char* text = getenv("DOVRIK_BASH_TIMEOUT_MS");
  const char* end = text ? text + strlen(text) : nullptr;
  int value = 0;
  const auto [rest, error] = std::from_chars(text, end, value);
  if (error == std::errc::result_out_of_range) return max_timeout_ms;
  return error == std::errc() && rest == end && value > 0 ? value : max_timeout_ms;
}

int timeout_of(const dovrik_json_t* args) {
  const int64_t ms =
      dovrik_json_int(dovrik_json_object_get(args, "timeout_ms"), default_timeout_ms());
  return ms > 0 ? int(std::min<int64_t>(ms, max_timeout_ms)) : max_timeout_ms;
}

// " ; expected: 0,1 ; status: accepted", or nothing when the call names no exit codes. *failed says
// how the run is to be judged.
std::string judge(const dovrik_json_t* args, int exit_code, bool* failed) {
  const auto* expected = dovrik_json_object_get(args, "expected_exit_codes");
  *failed = exit_code != 0;
  if (!dovrik_json_array_get(expected, 0)) return "";
  std::string list;
  *failed = true;
  for (size_t i = 0; const auto* node = dovrik_json_array_get(expected, i); i++) {
    if (node->type != DOVRIK_JSON_INT) continue;
    if (node->integer == exit_code) *failed = false;
    list += (list.empty() ? "" : ",") + std::to_string(node->integer);
  }
  return " ; expected: " + list + " ; status: " + (*failed ? "rejected" : "accepted");
}

std::string why_stopped(stop_t stop, const foreground_t& run, int timeout_ms,
                        dovrik_arena_t* arena) {
  if (!run.jobs.empty()) return dovrik_ended_jobs_note(run.jobs);
  if (stop == TIMED_OUT)
    return std::string("\n") +
           dovrik_tools_truncation_marker(arena, "timeout", run.length, 0,
                                          "command did not finish within the deadline; try a "
                                          "smaller workload or longer timeout") +
           " [timeout=" + std::to_string(timeout_ms) + "ms]";
  if (stop == CAPPED)
    return std::string("\n") +
           dovrik_tools_truncation_marker(
               arena, "output", max_output, 0,
               "bash captured output exceeded cap; narrow the command or pipe through head/grep") +
           " [the command was ended there; to let it finish, send its output to a file]";
  return "";
}

std::string body_of(foreground_t& run, dovrik_arena_t* arena) {
  const auto* bytes = reinterpret_cast<const unsigned char*>(run.output());
  if (dovrik_tools_looks_binary(bytes, run.length))
    return dovrik_tools_binary_preview(bytes, run.length, arena);
  dovrik_bash_clean_output(run.output(), &run.length);
  return dovrik_bash_cut_lines(run.output(), run.length);
}

struct command_t {
  const char* text;
  const char* workdir;  // NULL: ours
  dovrik_program_t program;

  std::vector<char*> argv() const {
    std::vector<char*> words;
    for (const std::string& word : program.words) words.push_back(const_cast<char*>(word.c_str()));
    words.push_back(nullptr);
    return words;
  }

  dovrik_proc_opts_t opts() const {
    return {.stderr_mode = 0, .envp = program.environment, .cwd = workdir, .kept = program.kept};
  }

  std::string start_error() const {
    std::string error = strerror(errno);
    if (program.words[0] != "/bin/sh")
      return "DOVRIK_BASH_WRAP exec failed: " + program.words[0] + ": " + error;
    if (workdir) error += std::string(" (workdir ") + workdir + ")";
    return "posix_spawn failed: " + error;
  }
};

int run_foreground(const dovrik_pack_call_t& call, const command_t& command) {
  const int timeout_ms = timeout_of(call.args);
  foreground_t run(timeout_ms, call.ctx);
  if (!run.allocate()) return call.answer(-1, "out of memory");
  if (run.start(command.argv().data(), command.opts()) != 0)
    return call.answer(-1, "%s", command.start_error().c_str());
  const stop_t stop = run.run();
  if (dovrik_confine_again(command.program, {run.output(), run.length}))
    return run_foreground(call, command);
  bool failed;
  const std::string verdict = judge(call.args, run.exit_code, &failed);
  std::string text = body_of(run, call.arena) + why_stopped(stop, run, timeout_ms, call.arena);
  const std::string end = "\n[exit code: " + std::to_string(run.exit_code) + verdict + "]";
  const std::string errors = failed ? dovrik_error_echo_write(run.errors.text()) : "";
  // The block repeats what the output has. It must not be what makes the result too large to be
  // shown whole: a failed build would lose most of its messages.
  const size_t shown = text.size() + end.size();
  if (shown > DOVRIK_TOOL_RESULT_MAX || shown + errors.size() <= DOVRIK_TOOL_RESULT_MAX)
    text += errors;
  text += end;
  dovrik_tools_command_done();
  return call.answer(0, "%s", text.c_str());
}

int run_background(const dovrik_pack_call_t& call, const command_t& command, bool keep_stdin) {
  if (!dovrik_bgproc_has_room())
    return call.answer(
        -1,
        "background process limit reached (64 tracked, no reaped slots to evict); kill "
        "existing background processes before starting new ones");
  char log[PATH_MAX];
  if (dovrik_tools_scratch_dir(log, sizeof log) != 0)
    return call.answer(-1, "cannot resolve dovrik scratch directory for background log");
  constexpr std::string_view name = "/dovrik-bg-XXXXXX.log";
  if (strlen(log) + name.size() >= sizeof log)
    return call.answer(-1, "scratch dir too long for background log path");
  strcat(log, name.data());
  const dovrik_fd_t file(dovrik_platform_mkstemps(log, 4));
  if (!file) return call.answer(-1, "failed to create background log file: %s", strerror(errno));

  int pid = -1, stdin_w = -1;
  const std::vector<char*> argv = command.argv();
  const dovrik_proc_opts_t opts = command.opts();
  if (dovrik_platform_proc_spawn_bg(argv[0], argv.data(), true, &opts, log, true, keep_stdin,
                                    &stdin_w, &pid) != 0) {
    const std::string error = command.start_error();
    unlink(log);
    return call.answer(-1, "%s", error.c_str());
  }
  const bool in_sandbox = !command.program.ends_jobs;  // it does that itself
  dovrik_bgproc_track(pid, command.text, log, call.ctx, in_sandbox);
  if (keep_stdin && dovrik_bgproc_set_stdin(pid, stdin_w) != 0) close(stdin_w);
  return call.answer(0, "[background started: PID=%d]", pid);
}

int dovrik_tool_bash(const dovrik_pack_call_t& call) {
  const auto* node = dovrik_json_object_get(call.args, "command");
  command_t command = {dovrik_json_str(node, ""), nullptr, {}};
  const size_t length = node && node->type == DOVRIK_JSON_STRING ? node->string.length : 0;
  const char* error = nullptr;
  if (length == 0)
    error = "missing 'command'";
  else if (strlen(command.text) != length)
    error = "'command' must not contain NUL bytes";
  else if (length > max_command)
    error = "'command' exceeds 65536 byte limit";
  if (error) return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "%s", error);

  char folder[PATH_MAX];  // the very one that the permission was decided for
  const char* workdir = call.str("workdir");
  if (*workdir)
    command.workdir = dovrik_tools_path_normalize(workdir, folder) == 0 ? folder : workdir;
  command.program.words = {"/bin/sh", "-c", command.text};
  const bool in_background = call.flag("run_in_background");
  const bool keep_stdin = in_background && call.flag("keep_stdin");
  error = dovrik_confine(&command.program, call.ctx, call.arena,
                         {.workdir = command.workdir,
                          .env = dovrik_json_object_get(call.args, "env"),
                          .takes_input = keep_stdin,
                          .ends_jobs = true});
  if (error) return call.answer(-1, "%s", error);
  if (!in_background) return run_foreground(call, command);
  return run_background(call, command, keep_stdin);
}

constexpr dovrik_tool_def_t bash_tool = {
    .name = "bash",
    .description =
        "Execute a shell command. Returns combined stdout and stderr with an '[exit code N]' "
        "trailer.  Stdin is /dev/null and there is no controlling tty, so interactive commands "
        "(sudo, ssh password, gpg pinentry, less) fail fast rather than hang — use 'sudo -S' "
        "/ DEBIAN_FRONTEND=noninteractive / 'gpg --pinentry-mode loopback' / "
        "'run_in_background=true' + process_input.  On failure the stderr tail is echoed in a "
        "[dovrik-stderr]...[/dovrik-stderr] block before the exit-code trailer so the model can "
        "distinguish stderr-only diagnostics from merged output.",
    .parameters_schema = R"json({"type":"object","properties":{
"command":{"type":"string","description":"Shell command to execute.  Each call runs in a fresh process — cwd, exported env vars, shell variables, and any background jobs do NOT persist to the next bash call (chain with && / ; inside one command, or use the workdir / env args).  Runs with no controlling terminal and stdin=/dev/null, so interactive prompts fail fast rather than hang (use sudo -S, DEBIAN_FRONTEND=noninteractive, gpg --pinentry-mode loopback, or run_in_background+keep_stdin+process_input).  On failure the tail of stderr is echoed in a [dovrik-stderr]...[/dovrik-stderr] block before the [exit code] trailer.","examples":["make check","git status --short","DEBIAN_FRONTEND=noninteractive apt-get install -y curl","sudo -S -p '' apt update"]},
"description":{"type":"string","description":"Short human-readable description shown in spinner"},
"timeout_ms":{"type":"integer","minimum":1,"maximum":600000,"description":"Timeout in ms (default 600000, max 600000)"},
"workdir":{"type":"string","description":"Working directory for the command"},
"env":{"type":"object","additionalProperties":{"type":"string"},"description":"Per-call environment variables to set in the child (string values only). Keys matching read_env's secret-name patterns are rejected to prevent silent secret injection.","examples":[{"DEBIAN_FRONTEND":"noninteractive","LC_ALL":"C"}]},
"run_in_background":{"type":"boolean","description":"Run in new session; returns immediately with PID"},
"keep_stdin":{"type":"boolean","description":"Background mode only: keep child's stdin connected to a pipe so process_input can write to it. Default false (stdin → /dev/null)."},
"expected_exit_codes":{"type":"array","items":{"type":"integer","minimum":0,"maximum":255},"maxItems":16,"description":"Exit codes treated as success.  When set, the [exit code: N] trailer gets ' ; expected: ...' and a ' ; status: accepted|rejected' marker so the caller can tell whether the run met expectations without re-parsing.  Default semantics (unset) keep the legacy trailer unchanged."}
},"required":["command"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_bash>,
    .state = PROCESS,
    .place = DOVRIK_PLACE_ESSENTIAL,
    .brief = {"Run a shell command and get its output and exit code. Each call begins anew in the "
              "working directory: cd and variables do not last. Nobody can type, so commands must "
              "not ask. What goes on running, such as a server, needs run_in_background.",
              "command timeout_ms run_in_background"},
    .check_permission = dovrik_tool_bash_check,
    .risk_level = DOVRIK_RISK_WRITE,
    .permission_group = "bash",
    .touches = {.runs = "command", .others = "workdir"},
};

}  // namespace

int dovrik_tools_register_bash() {
  return dovrik_tools_register_all(&bash_tool, 1);
}
