// base/buffer.h — a text that grows on the heap, for results whose size is not known beforehand.
//
// Appending never fails visibly: when memory runs out the buffer remembers it, ignores what
// follows, and yields nothing at the end.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "base/arena.h"

class dovrik_buffer_t {
 public:
  dovrik_buffer_t() = default;
  dovrik_buffer_t(const dovrik_buffer_t&) = delete;
  dovrik_buffer_t& operator=(const dovrik_buffer_t&) = delete;
  ~dovrik_buffer_t() { free(data_); }

  void append(std::string_view bytes) {
    if (bytes.empty() || !reserve(bytes.size())) return;
    memcpy(data_ + len_, bytes.data(), bytes.size());
    len_ += bytes.size();
  }
  void append(char c) { append(std::string_view(&c, 1)); }
  void append(size_t count, char c) {
    if (count == 0 || !reserve(count)) return;
    memset(data_ + len_, c, count);
    len_ += count;
  }

  void clear() { len_ = 0; }
  void drop_last(size_t count) { len_ -= std::min(count, len_); }

  bool failed() const { return failed_; }
  size_t size() const { return len_; }
  std::string_view view() const { return {data_, len_}; }

  // NUL-terminated copy in the arena, NULL when memory ran out.
  char* copy_to(dovrik_arena_t* arena) const {
    char* copy = failed_ ? nullptr : static_cast<char*>(dovrik_arena_push(arena, len_ + 1));
    if (!copy) return nullptr;
    if (len_) memcpy(copy, data_, len_);
    copy[len_] = 0;
    return copy;
  }

  // Hands the NUL-terminated bytes to the caller, who frees them. NULL when memory ran out.
  char* release() {
    if (!reserve(0)) return nullptr;
    data_[len_] = 0;
    char* data = data_;
    data_ = nullptr;
    len_ = capacity_ = 0;
    return data;
  }

 private:
  // Makes room for `more` bytes and a NUL.
  bool reserve(size_t more) {
    if (failed_) return false;
    if (data_ && more < capacity_ - len_) return true;
    const size_t wanted = std::max({size_t{4096}, capacity_ * 2, len_ + more + 1});
    void* grown =
        more > SIZE_MAX / 4 || capacity_ > SIZE_MAX / 4 ? nullptr : realloc(data_, wanted);
    if (!grown) return !(failed_ = true);
    data_ = static_cast<char*>(grown);
    capacity_ = wanted;
    return true;
  }

  char* data_ = nullptr;
  size_t len_ = 0;
  size_t capacity_ = 0;
  bool failed_ = false;
};
