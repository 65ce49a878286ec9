/*
 * Goes over a piece twice: first for words and characters, sixteen bytes at a time, then for line
 * ends, leaping from one LF or CR to the next. What a piece leaves open is carried into the next:
 * whether it ended in white space or with a CR, and the length of the line so far. Empty pieces
 * are dropped first, since the word count reads the first and the last byte.
 */
#include "text/text_census.h"

#include <algorithm>
#include <cstring>

namespace {

// The compiler's own vectors: every processor gets the instructions that it has.
using lanes_t = unsigned char __attribute__((vector_size(16)));

template <class Bytes>
auto is_space(Bytes b) {
  return (b == ' ') | ((b >= '\t') & (b <= '\r'));
}

lanes_t load(const char* at) {
  lanes_t lanes;
  memcpy(&lanes, at, sizeof lanes);
  return lanes;
}

int sum(lanes_t lanes) {
  int total = 0;
  for (size_t i = 0; i < sizeof lanes; i++) total += lanes[i];
  return total;
}

}  // namespace

void dovrik_text_census_t::count_words(std::string_view piece) {
  auto count_one = [&](unsigned char b, bool after_space) {
    words += after_space && !is_space(b);
    characters += (b & 0xC0) != 0x80;
  };
  count_one(piece[0], after_space_);
  size_t at = 1;
  while (at + sizeof(lanes_t) <= piece.size()) {
    lanes_t starts = {}, leads = {};  // a comparison that holds is -1
    // A lane is one byte and grows by at most 1 a round, so 255 rounds, or 4080 bytes, are the
    // most before it must be summed.
    for (int n = 0; n < 255 && at + sizeof(lanes_t) <= piece.size(); n++, at += sizeof(lanes_t)) {
      const lanes_t now = load(&piece[at]);
      // The same bytes shifted by one: a word starts where the byte before is a space and this one
      // is not.
      starts -= lanes_t(is_space(load(&piece[at - 1])) & ~is_space(now));
      leads -= lanes_t((now & 0xC0) != 0x80);
    }
    words += sum(starts);
    characters += sum(leads);
  }
  for (; at < piece.size(); at++) count_one(piece[at], is_space(piece[at - 1]));
  after_space_ = is_space(piece.back());
}

void dovrik_text_census_t::end_line() {
  lines++;
  max_line_bytes = std::max(max_line_bytes, line_bytes_);
  line_bytes_ = 0;
}

void dovrik_text_census_t::count_lines(std::string_view piece) {
  size_t lf = piece.find('\n'), cr = piece.find('\r');
  for (size_t at = 0; at < piece.size();) {
    // A CR waits for the next byte, which may be in the next piece: only when that is no LF has
    // the CR ended a line alone.
    if (after_cr_ && at != lf) end_line();
    const size_t end = std::min({lf, cr, piece.size()});
    line_bytes_ += int64_t(end - at);
    if (end > at) ends_with_newline = after_cr_ = false;
    at = end + 1;
    if (end == lf) {
      (after_cr_ ? has_crlf : has_lf) = true;
      ends_with_newline = true;
      end_line();
    }
    after_cr_ = end == cr;
    if (end == lf) lf = piece.find('\n', at);
    if (end == cr) cr = piece.find('\r', at);
  }
}

void dovrik_text_census_t::add(std::string_view piece) {
  if (piece.empty()) return;
  bytes += int64_t(piece.size());
  count_words(piece);
  count_lines(piece);
}

void dovrik_text_census_t::finish() {
  if (line_bytes_ > 0) end_line();
}
