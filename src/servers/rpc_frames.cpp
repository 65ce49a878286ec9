/*
 * Collects the bytes of a stream in one buffer and hands out the messages in it as views, without
 * copying them. feed() drops what was handed out and appends; next() goes on from start_ with the
 * cutter for the framing, and consume() moves start_ forward. Both cutters remember in searched_
 * how far they looked and in skipping_ that an oversized message is still being dropped, so a
 * message may arrive in pieces of any size.
 */
#include "servers/rpc_frames.h"

#include <strings.h>

#include <algorithm>
#include <charconv>

namespace {

constexpr size_t header_max = 8192;
constexpr size_t kept_capacity = 1 << 20;
constexpr std::string_view header_end = "\r\n\r\n";

// The last length that the header lines name; npos without one.
size_t announced_length(std::string_view header) {
  constexpr std::string_view name = "Content-Length:";
  size_t length = header.npos;
  while (!header.empty()) {
    std::string_view line = header.substr(0, header.find("\r\n"));
    // The last line has no line end behind it, so its size plus 2 would reach past the header.
    header.remove_prefix(std::min(header.size(), line.size() + 2));
    if (line.size() <= name.size() || strncasecmp(line.data(), name.data(), name.size()) != 0)
      continue;
    // With only blanks after the colon the search gives npos, and the line becomes empty.
    line.remove_prefix(std::min(line.size(), line.find_first_not_of(" \t", name.size())));
    // Without digits, or with a number too large for size_t, from_chars leaves length as it was:
    // an earlier value or npos.
    std::from_chars(line.data(), line.data() + line.size(), length);
  }
  return length;
}

}  // namespace

void dovrik_rpc_frames_t::feed(std::string_view bytes) {
  // Erasing here and not in consume() keeps the views valid between feeds and moves the rest only
  // once.
  if (start_ > 0) {
    buffer_.erase(0, start_);
    start_ = 0;
    // Gives memory back after a large message: above 1 MiB of capacity with less than 256 KiB in
    // use.
    if (buffer_.capacity() > kept_capacity && buffer_.size() < kept_capacity / 4)
      buffer_.shrink_to_fit();
  }
  buffer_.append(bytes);
}

dovrik_rpc_frame_t dovrik_rpc_frames_t::next(std::string_view* body) {
  return framing_ == DOVRIK_RPC_LINES ? next_line(body) : next_counted(body);
}

// With line framing the body must not contain a newline, or the receiver would see two messages.
void dovrik_rpc_frames_t::wrap(std::string_view body, std::string* out) const {
  if (framing_ == DOVRIK_RPC_LINES)
    out->append(body).push_back('\n');
  else
    out->append("Content-Length: " + std::to_string(body.size())).append(header_end).append(body);
}

void dovrik_rpc_frames_t::consume(size_t count) {
  start_ += count;
  // searched_ counts from start_, so it is void once start_ moves.
  searched_ = 0;
}

dovrik_rpc_frame_t dovrik_rpc_frames_t::next_line(std::string_view* body) {
  for (;;) {
    const std::string_view bytes = held();
    const size_t end = bytes.find('\n', searched_);
    const bool whole = end != bytes.npos, told = skipping_;
    const std::string_view line = bytes.substr(0, end);
    if (!told && line.size() <= max_) {
      searched_ = line.size();
      if (!whole) return DOVRIK_FRAME_NONE;
      consume(end + 1);
      *body = line;
      return DOVRIK_FRAME_MESSAGE;
    }
    // Drops what is here of the long line. With a limit of 8, "123456789" without its newline is
    // reported at once and sets skipping_; when "01\nb\n" follows, three bytes go silently and the
    // loop returns "b".
    consume(line.size() + whole);
    skipping_ = !whole;
    if (!told) return DOVRIK_FRAME_TOO_LARGE;
    if (!whole) return DOVRIK_FRAME_NONE;
  }
}

dovrik_rpc_frame_t dovrik_rpc_frames_t::next_counted(std::string_view* body) {
  if (skipping_) {
    // While skipping, length_ counts the bytes of the body that are still to be dropped.
    const size_t count = std::min(length_, held().size());
    consume(count);
    if ((length_ -= count) > 0) return DOVRIK_FRAME_NONE;
    skipping_ = false;
    length_ = unknown;
  }
  if (length_ == unknown) {
    const std::string_view bytes = held().substr(0, header_max);
    const size_t end = bytes.find(header_end, searched_);
    if (end == bytes.npos) {
      // The last three bytes are searched again, since the four of header_end may be split between
      // two feeds.
      searched_ = bytes.size() - std::min(bytes.size(), header_end.size() - 1);
      return bytes.size() == header_max ? DOVRIK_FRAME_BROKEN : DOVRIK_FRAME_NONE;
    }
    length_ = announced_length(bytes.substr(0, end));
    // The header is not consumed, so a further call reports the same again; a caller that loops
    // until NONE must leave here.
    if (length_ == unknown) return DOVRIK_FRAME_BROKEN;
    consume(end + header_end.size());
    skipping_ = length_ > max_;
    if (skipping_) return DOVRIK_FRAME_TOO_LARGE;
  }
  // length_ stays set, so the header is not read again when more bytes arrive. A length of 0 gives
  // an empty message at once.
  if (held().size() < length_) return DOVRIK_FRAME_NONE;
  *body = held().substr(0, length_);
  consume(length_);
  length_ = unknown;
  return DOVRIK_FRAME_MESSAGE;
}
