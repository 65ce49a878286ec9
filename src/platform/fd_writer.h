// platform/fd_writer.h — buffered writing to a descriptor, bytes as they are.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

// What vprintf would print.
std::string dovrik_vformat(const char* format, va_list arguments);

// Buffers bytes for a descriptor that it doesn't own. The first failure sticks, and what follows is
// dropped: look at error() now and then, and flush at the end. Nothing is flushed by itself.
class dovrik_fd_writer_t {
 public:
  explicit dovrik_fd_writer_t(int fd = -1) : fd_(fd) {}

  void write(std::string_view data) {
    if (data.size() >= capacity_ - used_) return write_beyond(data);
    data.copy(buffer_.get() + used_, data.size());
    used_ += data.size();
  }
  void write(const void* data, size_t len) { write({static_cast<const char*>(data), len}); }
  void put(char byte) { write(&byte, 1); }
  void number(uint64_t value);
  void format(const char* format, ...) __attribute__((format(printf, 2, 3)));

  int flush();  // returns error(): 0 or a negative errno
  int error() const { return error_; }
  int fd() const { return fd_; }

 private:
  void write_beyond(std::string_view data);
  void send(std::string_view data);

  int fd_;
  int error_ = 0;
  std::unique_ptr<char[]> buffer_;
  size_t used_ = 0, capacity_ = 0;
};
