// servers/rpc_frames.h — cuts what a server writes into messages: one a line (MCP), or each behind
// a Content-Length header (LSP). No byte is searched twice, and memory stays below the limit.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

inline constexpr size_t DOVRIK_RPC_MESSAGE_MAX = size_t{64} << 20;

enum dovrik_rpc_framing_t { DOVRIK_RPC_LINES, DOVRIK_RPC_HEADERS };

enum dovrik_rpc_frame_t {
  DOVRIK_FRAME_NONE,  // more bytes are needed
  DOVRIK_FRAME_MESSAGE,
  DOVRIK_FRAME_TOO_LARGE,  // told once; the message is skipped as it arrives
  DOVRIK_FRAME_BROKEN,     // a header without a length: nobody knows where the next one starts
};

class dovrik_rpc_frames_t {
 public:
  explicit dovrik_rpc_frames_t(dovrik_rpc_framing_t framing, size_t max = DOVRIK_RPC_MESSAGE_MAX)
      : framing_(framing), max_(max) {}

  // Call next() until it yields nothing before feeding more.
  void feed(std::string_view bytes);
  // *body is valid until the next feed.
  dovrik_rpc_frame_t next(std::string_view* body);

  // Appends a message as it goes over the wire.
  void wrap(std::string_view body, std::string* out) const;

 private:
  dovrik_rpc_frame_t next_line(std::string_view* body);
  dovrik_rpc_frame_t next_counted(std::string_view* body);
  std::string_view held() const { return std::string_view(buffer_).substr(start_); }
  void consume(size_t count);

  static constexpr size_t unknown = std::string::npos;
  dovrik_rpc_framing_t framing_;
  size_t max_;
  std::string buffer_;
  size_t start_ = 0;         // of the bytes not yet handed out
  size_t searched_ = 0;      // so many of them hold no end of a line or header
  size_t length_ = unknown;  // of the body whose header was read
  bool skipping_ = false;
};
