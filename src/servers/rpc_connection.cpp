#include "servers/rpc_connection.h"

#include <sys/wait.h>

#include <algorithm>

#include "base/io_interrupt.h"
#include "platform/process.h"
#include "platform/ui_hooks.h"

namespace {

constexpr int slice_ms = 20;
constexpr int hurried_ms = 150;  // of patience, when the user has pressed Ctrl-C
constexpr int go_on = 1;

void kill_and_reap(int pid) {
  dovrik_platform_pgrp_signal(pid, SIGKILL);
  while (waitpid(pid, nullptr, 0) < 0 && errno == EINTR) continue;
}

}  // namespace

int dovrik_rpc_connection_t::start(const char* command, const char* const* env_names,
                                   const char* const* env_values, size_t env_count) {
  int input, output;
  if (dovrik_platform_proc_spawn_sh(command, const_cast<const char**>(env_names),
                                    const_cast<const char**>(env_values), env_count, &pid_, &input,
                                    &output) != 0)
    return -errno;
  input_.reset(input);
  output_.reset(output);
  for (const int fd : {input, output}) fcntl(fd, F_SETFL, fcntl(fd, F_GETFL) | O_NONBLOCK);

  // When this program is killed, the guard's input closes, and it ends the server in our place.
  const std::string group = " -- -" + std::to_string(pid_);
  const std::string guard =
      "read x; kill -s TERM" + group + " && { sleep 1; kill -s KILL" + group + "; }";
  if (dovrik_platform_proc_spawn_sh(guard.c_str(), nullptr, nullptr, 0, &guard_pid_, &input,
                                    &output) == 0) {
    guard_input_.reset(input);
    close(output);
  }
  return 0;
}

int dovrik_rpc_connection_t::call(const char* method, std::string_view params, int64_t deadline,
                                  dovrik_rpc_reply_t* reply) {
  // The server would work on it for nobody, and keep later requests waiting.
  if (dovrik_platform_monotonic_ms() >= deadline)
    return reply->fail(-ETIMEDOUT, "timed out before it was asked");
  const int64_t id = ++last_id_;
  if (const int rc = send(dovrik_rpc_request_text(id, method, params), deadline, reply)) return rc;
  return run(id, nullptr, deadline, reply);
}

int dovrik_rpc_connection_t::notify(const char* method, std::string_view params, int64_t deadline,
                                    dovrik_rpc_reply_t* reply) {
  return send(dovrik_rpc_notification_text(method, params), deadline, reply);
}

int dovrik_rpc_connection_t::wait(const std::function<bool()>& done, int64_t deadline,
                                  dovrik_rpc_reply_t* reply) {
  return run(0, done, deadline, reply);
}

bool dovrik_rpc_connection_t::catch_up() {
  constexpr int max_reads = 256;  // a server may never fall silent
  dovrik_rpc_reply_t scratch;
  for (int reads = 0; reads < max_reads; reads++)
    if (take_messages(0, &scratch) == go_on && !transfer(0)) break;
  return output_ && input_ && !has_ended(0);
}

// A message is queued only behind an empty queue. So one that fails here never reaches the server,
// and one that is queued reaches it whole.
int dovrik_rpc_connection_t::send(const std::string& text, int64_t deadline,
                                  dovrik_rpc_reply_t* reply) {
  if (text.size() > DOVRIK_RPC_MESSAGE_MAX)
    return reply->fail(DOVRIK_RPC_TOO_LARGE, "the request is larger than 64 MiB");
  if (const int rc = wait([this] { return unsent_.empty(); }, deadline, reply)) return rc;
  if (dovrik_is_interrupted()) return reply->fail(-EINTR, "interrupted");
  if (!input_ || !output_) return fail_gone(reply);
  frames_.wrap(text, &unsent_);
  write_some();
  return 0;
}

int dovrik_rpc_connection_t::run(int64_t id, const std::function<bool()>& done, int64_t deadline,
                                 dovrik_rpc_reply_t* reply) {
  for (int64_t polled = dovrik_platform_monotonic_ms();;) {
    if (const int rc = take_messages(id, reply); rc != go_on) return rc;
    if (done && done()) return 0;
    if (!output_) return fail_gone(reply);
    const int64_t now = dovrik_platform_monotonic_ms();
    if (now - polled >= slice_ms) {
      dovrik_platform_ui_poll();
      polled = now;
    }
    if (dovrik_is_interrupted()) return reply->fail(-EINTR, "interrupted");
    if (now >= deadline)
      return reply->fail(-ETIMEDOUT, unsent_.empty() ? "timed out without an answer"
                                                     : "timed out; the server does not read");
    if (transfer(int(std::min<int64_t>(slice_ms, deadline - now)))) continue;
    // A child of the server may keep the pipe open. What was written last is still read.
    if ((!input_ || has_ended(0)) && !transfer(0)) return fail_gone(reply);
  }
}

// Handles the messages that are complete. The result of the call `id`, or go_on.
int dovrik_rpc_connection_t::take_messages(int64_t id, dovrik_rpc_reply_t* reply) {
  std::string_view text;
  for (dovrik_rpc_frame_t frame; (frame = frames_.next(&text)) != DOVRIK_FRAME_NONE;) {
    if (frame == DOVRIK_FRAME_BROKEN) {
      stop(0, 0);
      return reply->fail(DOVRIK_RPC_GARBLED, "the server sent a message without a length");
    }
    if (frame == DOVRIK_FRAME_TOO_LARGE) {
      if (id) return reply->fail(DOVRIK_RPC_TOO_LARGE, "the answer is larger than 64 MiB");
      continue;
    }
    const dovrik_rpc_kind_t kind = dovrik_rpc_parse(text, id, reply);
    if (kind == DOVRIK_RPC_RESULT) return 0;
    if (kind == DOVRIK_RPC_ERROR) return DOVRIK_RPC_REFUSED;
    if (kind == DOVRIK_RPC_REQUEST && input_ && unsent_.size() < 2 * DOVRIK_RPC_MESSAGE_MAX) {
      const bool idle = unsent_.empty();
      frames_.wrap(dovrik_rpc_answer_text(reply->message), &unsent_);
      if (idle) write_some();
    }
    if (listener && (kind == DOVRIK_RPC_REQUEST || kind == DOVRIK_RPC_NOTICE))
      listener(reply->message);
  }
  return go_on;
}

// Moves bytes in both directions. False when nothing could move in that time.
bool dovrik_rpc_connection_t::transfer(int timeout_ms) {
  pollfd fds[] = {{output_.get(), POLLIN, 0}, {unsent_.empty() ? -1 : input_.get(), POLLOUT, 0}};
  if (poll(fds, 2, timeout_ms) <= 0) return false;
  if (fds[1].revents) write_some();
  if (!fds[0].revents) return true;
  char block[65536];
  const ssize_t got = read(output_.get(), block, sizeof block);
  if (got > 0)
    frames_.feed({block, size_t(got)});
  else if (got == 0 || (errno != EAGAIN && errno != EINTR))
    output_.reset();
  return true;
}

void dovrik_rpc_connection_t::write_some() {
  const ssize_t put = write(input_.get(), unsent_.data() + sent_, unsent_.size() - sent_);
  if (put < 0 && (errno == EAGAIN || errno == EINTR)) return;
  if (put < 0) input_.reset();
  if (put >= 0 && (sent_ += size_t(put)) < unsent_.size()) return;
  std::string().swap(unsent_);
  sent_ = 0;
}

// Waits for the server to end, and leaves it to be reaped: until then its number is not given to
// another process, and its group can be signalled safely.
bool dovrik_rpc_connection_t::has_ended(int within_ms) {
  const int64_t deadline = dovrik_platform_monotonic_ms() + within_ms;
  while (pid_ > 0) {
    siginfo_t info = {};
    if (waitid(P_PID, id_t(pid_), &info, WEXITED | WNOHANG | WNOWAIT) != 0) return true;
    if (info.si_pid) {
      ending_ = (info.si_code == CLD_EXITED ? "exit status " : "signal ") +
                std::to_string(info.si_status);
      if (info.si_code == CLD_EXITED && info.si_status == 127) ending_ += ", command not found";
      return true;
    }
    if (dovrik_platform_monotonic_ms() >= deadline) return false;
    pollfd output = {output_.get(), POLLIN, 0};  // a full pipe would keep it from ending
    char block[4096];
    if (poll(&output, 1, 2) > 0 && read(output.fd, block, sizeof block) == 0) output_.reset();
  }
  return true;
}

int dovrik_rpc_connection_t::fail_gone(dovrik_rpc_reply_t* reply) {
  stop(500, 0);
  return reply->fail(DOVRIK_RPC_GONE, ending_.empty() ? "the server has closed the connection"
                                                      : "the server has ended (" + ending_ + ")");
}

void dovrik_rpc_connection_t::stop(int patience_ms, int term_ms) {
  input_.reset();
  unsent_.clear();
  sent_ = 0;
  if (pid_ > 0) {
    const int limit = dovrik_is_interrupted() ? hurried_ms : INT32_MAX;
    if (!has_ended(std::min(patience_ms, limit)) && term_ms > 0) {
      dovrik_platform_pgrp_signal(pid_, SIGTERM);
      has_ended(std::min(term_ms, limit));
    }
    if (guard_pid_ > 0) kill_and_reap(guard_pid_);
    kill_and_reap(pid_);
  }
  pid_ = guard_pid_ = 0;
  guard_input_.reset();
  output_.reset();
}
