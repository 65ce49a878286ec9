/*
 * Collects small writes in a buffer of 64 KiB and passes them to a descriptor. The inline write()
 * copies while there is room, write_beyond() empties the buffer first, and all output goes through
 * send(), which drops everything after the first error.
 */
#include "platform/fd_writer.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>

constexpr size_t writer_capacity = 64 << 10;

std::string dovrik_vformat(const char* format, va_list arguments) {
  // The first vsnprintf, which only measures, uses up `arguments`, so the second needs a copy.
  va_list again;
  va_copy(again, arguments);
  std::string text(std::max(0, vsnprintf(nullptr, 0, format, arguments)), '\0');
  vsnprintf(text.data(), text.size() + 1, format, again);
  va_end(again);
  return text;
}

void dovrik_fd_writer_t::number(uint64_t value) {
  // The largest 64-bit value has 20 digits, and no terminator is written.
  char digits[20];
  write(digits, std::to_chars(digits, std::end(digits), value).ptr - digits);
}

void dovrik_fd_writer_t::format(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  write(dovrik_vformat(format, arguments));
  va_end(arguments);
}

int dovrik_fd_writer_t::flush() {
  send({buffer_.get(), used_});
  used_ = 0;
  return error_;
}

void dovrik_fd_writer_t::write_beyond(std::string_view data) {
  flush();
  if (data.size() >= writer_capacity / 2) return send(data);
  // The buffer is made on first need: a capacity of 0 sends the first write here.
  if (!buffer_) buffer_.reset(new char[capacity_ = writer_capacity]);
  used_ = data.copy(buffer_.get(), data.size());
}

void dovrik_fd_writer_t::send(std::string_view data) {
  while (!data.empty() && !error_) {
    const ssize_t n = TEMP_FAILURE_RETRY(::write(fd_, data.data(), data.size()));
    if (n > 0)
      data.remove_prefix(n);
    else
      error_ = n < 0 ? -errno : -EIO;
  }
}
