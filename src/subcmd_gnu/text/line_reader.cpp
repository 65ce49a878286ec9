/*
 * Turns an input into blocks of whole lines held in one buffer that grows when needed. next()
 * moves the kept bytes and the unfinished last line to the front, then reads until at least one
 * line end has arrived. open() resets the state but keeps the buffer, so split_at_nul() must be
 * called after it.
 */
#include "subcmd_gnu/text/line_reader.h"

#include <algorithm>
#include <cassert>
#include <climits>

#include "base/byte_count.h"

namespace {

constexpr size_t block_size = 128 << 10;

// std::replace takes a byte at a time, which is half the work of searching a binary file.
void replace_nuls(char* at, char* end, char with) {
  for (; end - at >= 16; at += 16) {
    const dovrik_bytes16_t bytes = dovrik_bytes16_load(at);
    // The comparison gives all ones for a NUL byte, so only there the new byte is put in; other
    // bytes are combined with 0.
    const dovrik_bytes16_t replaced = bytes | (dovrik_bytes16_t(bytes == 0) & uint8_t(with));
    memcpy(at, &replaced, sizeof replaced);
  }
  std::replace(at, end, '\0', with);
}

}  // namespace

int dovrik_line_reader_t::open(const char* path, int flags, bool bytewise) {
  given_ = filled_ = 0;
  saw_nul_ = end_was_added_ = splits_at_nul_ = false;
  error_ = input_.open(path, flags);
  bytewise_ = bytewise && !S_ISREG(input_.info().st_mode);
  at_end_ = error_ != 0;
  return error_;
}

bool dovrik_line_reader_t::make_room() {
  if (capacity_ - filled_ >= block_size) return true;
  const size_t capacity = std::max(2 * block_size, 2 * capacity_);
  char* grown = static_cast<char*>(realloc(buffer_, capacity));
  if (!grown) return false;
  buffer_ = grown;
  capacity_ = capacity;
  return true;
}

std::string_view dovrik_line_reader_t::next(size_t keep) {
  assert(keep <= given_ && given_ <= filled_);
  if (at_end_) return {};
  if (given_ > keep) memmove(buffer_, buffer_ + given_ - keep, filled_ - given_ + keep);
  filled_ -= given_ - keep;
  given_ = keep;
  while (given_ == keep) {
    const ssize_t n = filled_ - keep >= INT_MAX - block_size ? -EFBIG
                      : !make_room()                         ? -ENOMEM
                                     : input_.read(buffer_ + filled_, bytewise_ ? 1 : block_size);
    if (n <= 0) {
      at_end_ = true;
      error_ = static_cast<int>(n);
      // An error drops the unfinished line; a plain end of input completes it with a line end, for
      // which make_room() has left space.
      if (n < 0 || filled_ == keep) return {};
      end_was_added_ = true;
      buffer_[filled_++] = line_end_;
      given_ = filled_;
      break;
    }
    char* const fresh = buffer_ + filled_;
    filled_ += n;
    // Comes before the search for the last line end, as replaced NULs count as ends.
    if (void* const nul = splits_at_nul_ ? memchr(fresh, 0, n) : nullptr) {
      saw_nul_ = true;
      replace_nuls(static_cast<char*>(nul), fresh + n, line_end_);
    }
    if (const void* last = memrchr(fresh, line_end_, n))
      given_ = static_cast<const char*>(last) + 1 - buffer_;
  }
  return {buffer_ + keep, given_ - keep};
}

void dovrik_line_reader_t::give_back(size_t unused) {
  assert(unused <= given_);
  // The unfinished line was read too, but an added line end never came from the input and is
  // subtracted.
  const size_t ahead = unused + filled_ - given_;
  if (ahead > 0) lseek(input_.fd(), -off_t(ahead - end_was_added_), SEEK_CUR);
}
