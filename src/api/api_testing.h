// api/api_testing.h — for self-tests: a model endpoint that answers from a script.
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "api/api.h"
#include "net/loopback.h"

class dovrik_api_endpoint_t {
 public:
  // Whole HTTP answers, one a request; the last one stands for all further requests. An empty
  // answer leaves the client waiting.
  explicit dovrik_api_endpoint_t(std::vector<std::string> answers)
      : answers_(std::move(answers)), server_([this](int fd) { serve(fd); }) {
    base_ = "http://127.0.0.1:" + std::to_string(server_.port()) + "/v1";
  }

  const char* base() const { return base_.c_str(); }
  int requests() const { return server_.accepted(); }

  // The newest request, head and body.
  std::string request() const {
    const std::lock_guard lock(lock_);
    return request_;
  }

  // Settings that reach the endpoint, without a worker pool.
  dovrik_api_config_t config(const char* model = "test-model") const {
    dovrik_api_config_t config = {};
    config.api_base = base();
    config.model = model;
    config.timeout_ms = 3000;
    return config;
  }

 private:
  void serve(int fd) {
    const std::string request = dovrik_loopback_request(fd);
    if (request.empty()) return;
    std::string answer;
    {
      const std::lock_guard lock(lock_);
      request_ = request;
      answer = answers_.front();
      if (answers_.size() > 1) answers_.erase(answers_.begin());
    }
    dovrik_loopback_send(fd, answer);
    if (answer.empty()) dovrik_loopback_linger(fd);
  }

  std::vector<std::string> answers_;
  std::string request_, base_;
  mutable std::mutex lock_;
  dovrik_loopback_t server_;  // last: its threads use the rest
};

// A 200 answer whose length is known.
inline std::string dovrik_api_answer(const std::string& body,
                                     const char* type = "application/json") {
  return std::string("HTTP/1.1 200 OK\r\nContent-Type: ") + type +
         "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

inline std::string dovrik_api_refusal(const char* status, const std::string& body,
                                      const char* headers = "") {
  return std::string("HTTP/1.1 ") + status + "\r\n" + headers +
         "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}
