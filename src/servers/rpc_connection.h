// servers/rpc_connection.h — a server that runs as a child and speaks JSON-RPC over its standard
// input and output.
//
// Every wait ends at its deadline (a time of dovrik_platform_monotonic_ms) or when the thread is
// interrupted, reads while it writes, and answers the server's own requests. A failed call leaves
// the connection in step: the next one may succeed. One thread at a time.
#pragma once

#include <functional>

#include "platform/shim.h"
#include "servers/rpc_frames.h"
#include "servers/rpc_message.h"

class dovrik_rpc_connection_t {
 public:
  explicit dovrik_rpc_connection_t(dovrik_rpc_framing_t framing) : frames_(framing) {}
  ~dovrik_rpc_connection_t() { stop(0, 0); }

  // Sees every notification and request of the server; the tree dies after the call.
  std::function<void(const dovrik_json_t* message)> listener;

  // Runs the command through the shell, in a process group that ends with this program, however
  // that ends. 0 or a negative errno. Once for each object.
  int start(const char* command, const char* const* env_names = nullptr,
            const char* const* env_values = nullptr, size_t env_count = 0);

  // These return 0, or a code of servers/rpc_message.h with the cause in reply->error.

  // Sends a request and waits for its reply.
  int call(const char* method, std::string_view params, int64_t deadline,
           dovrik_rpc_reply_t* reply);
  // 0 means that the server will get it: what the pipe doesn't take now goes out with later waits.
  int notify(const char* method, std::string_view params, int64_t deadline,
             dovrik_rpc_reply_t* reply);
  // Listens until `done` holds; it is asked after every message and every 20 ms.
  int wait(const std::function<bool()>& done, int64_t deadline, dovrik_rpc_reply_t* reply);

  // Takes in what has arrived, without waiting. False when the server is gone.
  bool catch_up();

  // Closes the server's input and gives it `patience_ms` to end, then SIGTERM and `term_ms` more,
  // then SIGKILL. Nothing of its process group is left afterwards.
  void stop(int patience_ms, int term_ms);

 private:
  int send(const std::string& text, int64_t deadline, dovrik_rpc_reply_t* reply);
  int run(int64_t id, const std::function<bool()>& done, int64_t deadline,
          dovrik_rpc_reply_t* reply);
  int take_messages(int64_t id, dovrik_rpc_reply_t* reply);
  bool transfer(int timeout_ms);
  void write_some();
  bool has_ended(int within_ms);
  int fail_gone(dovrik_rpc_reply_t* reply);

  dovrik_rpc_frames_t frames_;
  int pid_ = 0, guard_pid_ = 0;
  dovrik_fd_t input_, output_, guard_input_;  // named as the server sees them
  std::string unsent_;
  size_t sent_ = 0;  // of unsent_
  int64_t last_id_ = 0;
  std::string ending_;  // how the server went
};
