// A DEFLATE stream is a row of blocks, stored or Huffman-coded; a coded block holds literals and
// matches that repeat up to 258 bytes from the last 32 KiB.
//
// Output goes into a flat buffer behind those 32 KiB, so a match is a plain copy. Nearly all
// symbols are decoded by `run_fast`, which is entered only with room to spare on both sides and so
// checks neither: one table entry tells a symbol's kind, value and bits, and the next entry is
// fetched while a match is still being copied. The careful steps around it take input byte by byte
// and can stop anywhere; they never take a byte that the stream may not need.
#include "compress/compress_deflate.h"

#include "compress/codec_support.h"
#include "compress/deflate_tables.h"
#include "compress/huffman.h"
#include "compress/match_copy.h"

using namespace dovrik_deflate;

namespace {

using bit_reader_t = dovrik_bit_reader_t<dovrik_bit_order_t::low_first>;

constexpr int litlen_bits = 11, distance_bits = 8, header_bits = 7;
// Behind the window lies room for 256 KiB of output, so the window is moved once for that much and
// not for each call.
constexpr size_t buffer_size = window_size + (256 << 10);

// An entry holds its value from bit 16, flags from bit 12, the code's length in bits 8 to 11 and,
// in the low byte, the number of code and extra bits together.
constexpr uint32_t is_literal = 1u << 15;
constexpr uint32_t is_special = 1u << 12;  // its value is a special_t
constexpr uint32_t is_rare = is_special | dovrik_huffman_link | dovrik_huffman_invalid;
enum special_t : uint32_t { block_ends, reserved_length, reserved_distance };

constexpr auto litlen_payloads = [] {
  std::array<uint32_t, 288> p{};
  for (uint32_t i = 0; i < 256; i++) p[i] = i << 16 | is_literal;
  p[end_of_block] = block_ends << 16 | is_special;
  for (int i = 0; i < 29; i++) p[257 + i] = length_base[i] << 16 | length_extra(i);
  // These two symbols can have codes but stand for no length, so they are an error when met in the
  // data, not when the table is built.
  p[286] = p[287] = reserved_length << 16 | is_special;
  return p;
}();

constexpr auto distance_payloads = [] {
  std::array<uint32_t, 32> p{};
  for (int i = 0; i < 30; i++) p[i] = distance_base(i) << 16 | distance_extra(i);
  p[30] = p[31] = reserved_distance << 16 | is_special;
  return p;
}();

// The code lengths of a block's header; 16 to 18 are repeats, with a count in extra bits.
constexpr auto header_payloads = [] {
  std::array<uint32_t, 19> p{};
  for (uint32_t i = 0; i < 19; i++) p[i] = i << 16 | (i < 16 ? 0 : i == 16 ? 2 : i == 17 ? 3 : 7);
  return p;
}();

// The extra bits of an entry, from a reader that stands before its code.
[[gnu::always_inline]] inline size_t extra_of(uint32_t entry, const bit_reader_t& bits) {
  // Peeks at code and extra bits, then shifts the code out: with 7 bits of code and 2 of extra,
  // peek(9) >> 7.
  return bits.peek(entry & 0xFF) >> (entry >> 8 & 15);
}

// The values index `steps` in run, so both orders must agree. A step that stops for input or room
// is entered again later and goes on from what the decoder has kept.
enum class step_t {
  header,
  stored_size,
  stored,
  counts,
  header_code,
  lengths,
  symbol,
  distance,
  copy,
  done
};

// Results of a step, besides errors.
constexpr int go_on = 0, starved = 1, full = 2, finished = 3;

}  // namespace

struct dovrik_compress_deflate_decoder_t : dovrik_source_t {
  dovrik_source_t* in;  // of a reader

  dovrik_source_t input;         // the piece at hand: no step fetches another
  bit_reader_t bits;             // of `input`
  uint8_t *output, *output_end;  // in `buffer`, all of which before `output` is history

  step_t step;
  // The error that ended decoding; later runs return it at once, until a reset.
  int damage;
  bool last_block;
  bool fixed_tables;  // the tables hold the fixed code
  uint32_t pending;   // bytes left of a stored block or a match
  uint32_t match_distance;
  unsigned litlen_count, distance_count, header_count, lengths_read;

  // The counts reach 31 + 257 = 288 and 31 + 1 = 32, so the lengths of any header fit.
  uint8_t lengths[288 + 32];
  uint32_t header_table[1 << header_bits];
  uint32_t litlen_table[dovrik_huffman_table_size(288, litlen_bits, 15)];
  uint32_t distance_table[dovrik_huffman_table_size(32, distance_bits, 15)];
  uint8_t buffer[buffer_size];

  int produce();
};

namespace {

using decoder_t = dovrik_compress_deflate_decoder_t;

// Bytes already taken stay in `bits` when the input ends, so the step can simply be repeated.
bool need(decoder_t& d, int n) {
  while (d.bits.count < n)
    if (!d.bits.take_byte()) return false;
  return true;
}

// Takes a code with its extra bits, or nothing when the input ends within them.
bool take_code(decoder_t& d, const uint32_t* table, int root, uint32_t* entry, uint32_t* extra) {
  // Decodes on a copy and keeps it if the code and its extra bits were all there; otherwise one
  // more byte is taken and the look-up repeated. So no byte is taken beyond the last one needed,
  // and a failure leaves the code unread.
  do {
    bit_reader_t trial = d.bits;
    dovrik_huffman_look_up(trial, table, root, entry);
    *extra = extra_of(*entry, trial);
    trial.drop(*entry & 63);
    if (!trial.overrun()) return d.bits = trial, true;
  } while (d.bits.take_byte());
  return false;
}

int go_to(decoder_t& d, step_t step) {
  d.step = step;
  return go_on;
}

int end_block(decoder_t& d) {
  return go_to(d, d.last_block ? step_t::done : step_t::header);
}

int on_rare(decoder_t& d, uint32_t entry) {
  if (entry & dovrik_huffman_invalid) return DOVRIK_ERR_DEFLATE_DATA;
  if (entry >> 16 == block_ends) return end_block(d);
  return entry >> 16 == reserved_length ? DOVRIK_ERR_DEFLATE_LENGTH : DOVRIK_ERR_DEFLATE_DISTANCE;
}

int build_tables(decoder_t& d, const uint8_t* lengths, size_t litlens, size_t distances) {
  constexpr auto order = dovrik_bit_order_t::low_first;
  const bool sound = dovrik_huffman_build({lengths, litlens}, litlen_payloads.data(), order,
                                          litlen_bits, d.litlen_table) &&
                     dovrik_huffman_build({lengths + litlens, distances}, distance_payloads.data(),
                                          order, distance_bits, d.distance_table);
  // Tells the two origins of the lengths apart by address; a row of fixed blocks then builds the
  // tables once.
  d.fixed_tables = lengths == fixed_lengths.data();
  return sound ? go_to(d, step_t::symbol) : DOVRIK_ERR_DEFLATE_HUFFMAN;
}

int read_header(decoder_t& d) {
  // Asks for all three bits before taking one, or a repeated step would misread the rest.
  if (!need(d, 3)) return starved;
  d.last_block = d.bits.take(1);
  switch (d.bits.take(2)) {
    case 0:
      d.bits.align();
      return go_to(d, step_t::stored_size);
    case 1:
      return d.fixed_tables ? go_to(d, step_t::symbol)
                            : build_tables(d, fixed_lengths.data(), 288, 32);
    case 2:
      return go_to(d, step_t::counts);
  }
  return DOVRIK_ERR_DEFLATE_DATA;
}

// The second half must be the complement of the first: 0005 goes with FFFA, and their XOR is FFFF.
// Once these 32 bits are taken after the align, the reader holds none, so the data starts at
// input.next.
int read_stored_size(decoder_t& d) {
  if (!need(d, 32)) return starved;
  d.pending = d.bits.take(16);
  return (d.bits.take(16) ^ d.pending) == 0xFFFF ? go_to(d, step_t::stored)
                                                 : DOVRIK_ERR_DEFLATE_DATA;
}

int copy_stored(decoder_t& d) {
  const size_t room = d.output_end - d.output;
  const size_t n = std::min<size_t>({d.pending, d.input.at_hand(), room});
  if (n) memcpy(d.output, d.input.next, n);
  d.input.next += n, d.output += n, d.pending -= n;
  // A finished block comes before a full output, and one of size 0 ends at once. Otherwise
  // leftover input means that room ran out.
  return d.pending == 0 ? end_block(d) : d.input.at_hand() ? full : starved;
}

int read_counts(decoder_t& d) {
  if (!need(d, 14)) return starved;
  d.litlen_count = d.bits.take(5) + 257;
  d.distance_count = d.bits.take(5) + 1;
  d.header_count = d.bits.take(4) + 4;
  d.lengths_read = 0;
  // Lengths that the header doesn't send count as 0. The array serves the header's code first and
  // is overwritten once that table is built.
  memset(d.lengths, 0, 19);
  return go_to(d, step_t::header_code);
}

int read_header_code(decoder_t& d) {
  while (d.lengths_read < d.header_count) {
    if (!need(d, 3)) return starved;
    d.lengths[code_length_order[d.lengths_read++]] = static_cast<uint8_t>(d.bits.take(3));
  }
  d.lengths_read = 0;
  return dovrik_huffman_build({d.lengths, 19}, header_payloads.data(),
                              dovrik_bit_order_t::low_first, header_bits, d.header_table)
             ? go_to(d, step_t::lengths)
             : DOVRIK_ERR_DEFLATE_HUFFMAN;
}

int read_lengths(decoder_t& d) {
  const unsigned total = d.litlen_count + d.distance_count;
  while (d.lengths_read < total) {
    uint32_t entry, extra;
    if (!take_code(d, d.header_table, header_bits, &entry, &extra)) return starved;
    if (entry & dovrik_huffman_invalid) return DOVRIK_ERR_DEFLATE_DATA;
    const uint32_t symbol = entry >> 16;
    if (symbol < 16) {
      d.lengths[d.lengths_read++] = static_cast<uint8_t>(symbol);
      continue;
    }
    // 17 stands for 3 to 10 zeros and 18 for 11 to 138; 16 repeats the previous length 3 to 6
    // times and so can't come first.
    const unsigned repeat = extra + (symbol == 18 ? 11 : 3);
    if ((symbol == 16 && d.lengths_read == 0) || repeat > total - d.lengths_read)
      return DOVRIK_ERR_DEFLATE_HUFFMAN;
    memset(d.lengths + d.lengths_read, symbol == 16 ? d.lengths[d.lengths_read - 1] : 0, repeat);
    d.lengths_read += repeat;
  }
  return build_tables(d, d.lengths, d.litlen_count, d.distance_count);
}

// What one round of the fast loop may read and write.
constexpr size_t fast_input = 32;
// A round writes at most two literals, or one and a match of 258, and the copy may overrun by its
// slack.
constexpr ptrdiff_t fast_output = 2 + max_match + dovrik_match_slack;

// Works on local copies of input, bits and output and stores them back at the end. At the top of a
// round `entry` is looked up but its bits are not yet dropped, so leaving the loop there loses
// nothing.
[[gnu::always_inline]] inline int fast_loop(decoder_t& d) {
  dovrik_source_t in = d.input;
  bit_reader_t bits = {&in, d.bits.bits, d.bits.count}, before;
  uint8_t* out = d.output;
  const uint8_t* const in_stop = in.end - fast_input;
  const uint8_t* const out_stop = d.output_end - fast_output;
  const auto drop = [&](uint32_t entry) {
    // The bits as they stood before this code, from which extra_of can still get the extra bits
    // once they are dropped.
    before.bits = bits.bits;
    bits.drop(entry & 0xFF);
  };
  const auto look_up = [&] { return d.litlen_table[bits.peek(litlen_bits)]; };

  int rc = go_on;
  bits.take_word();
  uint32_t entry = look_up();
  do {
    drop(entry);
    if (entry & is_literal) {
      *out++ = static_cast<uint8_t>(entry >> 16);
      drop(entry = look_up());
      if (entry & is_literal) {
        *out++ = static_cast<uint8_t>(entry >> 16);
        entry = look_up();
        bits.take_word();
        // Goes to the loop's condition, so input and room are checked here too.
        continue;
      }
    }
    if (entry & is_rare) [[unlikely]] {
      // A code longer than 11 bits goes on in a second table. The entry found there may be a
      // literal, a length or a special one, so the tests are repeated.
      if (entry & dovrik_huffman_link)
        drop(entry = dovrik_huffman_follow(bits, d.litlen_table, entry));
      if (entry & is_rare) {
        rc = on_rare(d, entry);
        break;
      }
      if (entry & is_literal) {
        *out++ = static_cast<uint8_t>(entry >> 16);
        entry = look_up();
        bits.take_word();
        continue;
      }
    }
    const size_t length = (entry >> 16) + extra_of(entry, before);
    entry = d.distance_table[bits.peek(distance_bits)];
    bits.take_word();
    drop(entry);
    if (entry & is_rare) [[unlikely]] {
      if (entry & dovrik_huffman_link)
        drop(entry = dovrik_huffman_follow(bits, d.distance_table, entry));
      if (entry & is_rare) {
        rc = on_rare(d, entry);
        break;
      }
    }
    const size_t distance = (entry >> 16) + extra_of(entry, before);
    // The bytes from the buffer's start to `out` are all the history there is; a greater distance
    // would read in front of the buffer.
    if (distance > static_cast<size_t>(out - d.buffer)) [[unlikely]] {
      rc = DOVRIK_ERR_DEFLATE_DISTANCE;
      break;
    }
    entry = look_up();
    bits.take_word();
    dovrik_match_copy(out, distance, length);
    out += length;
  } while (in.next < in_stop && out < out_stop);

  assert(out <= d.output_end);
  // Returns whole bytes read ahead, so that input.next is right for the careful steps and for the
  // caller's position.
  bits.give_back();
  d.input.next = in.next;
  d.bits = {&d.input, bits.bits, bits.count};
  d.output = out;
  return rc;
}

#if defined(__x86_64__)
[[gnu::target("bmi2")]] int fast_loop_bmi2(decoder_t& d) {
  return fast_loop(d);
}
#endif

int run_fast(decoder_t& d) {
#if defined(__x86_64__)
  if (__builtin_cpu_supports("bmi2")) return fast_loop_bmi2(d);
#endif
  return fast_loop(d);
}

int read_symbol(decoder_t& d) {
  // With a whole byte in hand, the fast loop could give back one of an earlier piece of input.
  if (d.input.at_hand() > fast_input && d.output_end - d.output > fast_output && d.bits.count < 8)
    return run_fast(d);
  const bit_reader_t bits = d.bits;
  const uint8_t* const input = d.input.next;
  uint32_t entry, extra;
  if (!take_code(d, d.litlen_table, litlen_bits, &entry, &extra)) return starved;
  if (entry & is_rare) return on_rare(d, entry);
  if (!(entry & is_literal)) {
    d.pending = (entry >> 16) + extra;
    return go_to(d, step_t::distance);
  }
  // Room is checked only now because the end of a block needs none: output that fits exactly can
  // still reach it. The literal is put back, to be decoded again in the next run.
  if (d.output == d.output_end) {
    d.bits = bits, d.input.next = input;
    return full;
  }
  *d.output++ = static_cast<uint8_t>(entry >> 16);
  return go_on;
}

int read_distance(decoder_t& d) {
  uint32_t entry, extra;
  if (!take_code(d, d.distance_table, distance_bits, &entry, &extra)) return starved;
  if (entry & is_rare) return on_rare(d, entry);
  d.match_distance = (entry >> 16) + extra;
  return d.match_distance > d.output - d.buffer ? DOVRIK_ERR_DEFLATE_DISTANCE
                                                : go_to(d, step_t::copy);
}

int copy_match(decoder_t& d) {
  // A match may be spread over several runs; the window that run keeps still holds its source.
  const size_t n = std::min<ptrdiff_t>(d.pending, d.output_end - d.output);
  dovrik_match_copy_exact(d.output, d.match_distance, n);
  d.output += n, d.pending -= n;
  return d.pending ? full : go_to(d, step_t::symbol);
}

// Decodes up to `limit` bytes out of [*input, input_end); they begin at *start and end at d.output.
int run(decoder_t& d, const uint8_t** input, const uint8_t* input_end, size_t limit,
        const uint8_t** start) {
  static constexpr int (*steps[])(decoder_t&) = {
      read_header,      read_stored_size,
      copy_stored,      read_counts,
      read_header_code, read_lengths,
      read_symbol,      read_distance,
      copy_match,       [](decoder_t&) { return finished; }};
  // Moves the last 32 KiB to the front once the buffer is full. Earlier output is overwritten, so
  // the caller must be done with what the previous run gave it.
  if (d.output == d.buffer + buffer_size) {
    memcpy(d.buffer, d.output - window_size, window_size);
    d.output = d.buffer + window_size;
  }
  *start = d.output;
  d.output_end = d.output + std::min<size_t>(limit, d.buffer + buffer_size - d.output);
  d.input.next = *input, d.input.end = input_end;
  int rc = d.damage;
  while (rc == go_on) {
    // A long row of empty blocks never fills the output.
    if (d.step == step_t::header && dovrik_is_interrupted()) {
      *input = d.input.next;
      return -EINTR;
    }
    rc = steps[static_cast<int>(d.step)](d);
  }
  // The interruption returned above isn't kept as damage, so decoding can go on after it.
  if (rc < 0) d.damage = rc;
  *input = d.input.next;
  return rc;
}

}  // namespace

int decoder_t::produce() {
  for (;;) {
    const uint8_t* start;
    const int rc = run(*this, &in->next, in->end, buffer_size, &start);
    // Decoded bytes go out first; damage or the end comes back from the next run, since the
    // decoder keeps both.
    if (output > start) return dovrik_source_offer(this, start, output - start);
    if (rc != starved) return rc == finished ? 0 : rc;
    const int more = dovrik_source_fill(in);
    if (more <= 0) return more ? more : DOVRIK_ERR_DEFLATE_DATA;
  }
}

dovrik_source_t* dovrik_compress_deflate_reader(dovrik_arena_t* arena, dovrik_source_t* in) {
  auto* decoder = dovrik_source_make<decoder_t>(arena, in);
  dovrik_compress_deflate_decoder_reset(decoder);
  return decoder;
}

void dovrik_compress_deflate_reader_restart(dovrik_source_t* reader, dovrik_source_t* in) {
  *reader = {.refill = reader->refill};
  // The allocation and the refill function stay; the rest of the source starts afresh.
  auto* decoder = static_cast<decoder_t*>(reader);
  decoder->in = in;
  dovrik_compress_deflate_decoder_reset(decoder);
}

int dovrik_compress_deflate_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                       uint8_t** out, size_t* out_len, size_t* consumed) {
  if (!src || len == 0 || !arena || !out || !out_len) return -EINVAL;
  dovrik_arena_scope_t scratch;
  dovrik_source_t in = dovrik_source_from_memory(src, len);
  const int rc =
      dovrik_source_collect(dovrik_compress_deflate_reader(scratch, &in), arena, out, out_len);
  // The decoder holds no whole byte read ahead, so the position is just behind the stream.
  if (rc == 0 && consumed) *consumed = in.position();
  return rc;
}

int dovrik_compress_deflate_decoder_alloc(dovrik_arena_t* arena, decoder_t** out) {
  const int rc = dovrik_codec_alloc(arena, out);
  if (rc == 0) dovrik_compress_deflate_decoder_reset(*out);
  return rc;
}

void dovrik_compress_deflate_decoder_reset(decoder_t* d) {
  if (!d) return;
  // With the output at the buffer's start there is no history, so matches can't reach data from
  // before the reset. The tables aren't cleared but count as unknown, and the first fixed block
  // builds them.
  d->output = d->buffer;
  d->bits = {&d->input};
  d->step = step_t::header;
  d->damage = 0;
  d->fixed_tables = false;
}

int dovrik_compress_deflate_decode(decoder_t* d, const void* in, size_t in_len, void* out,
                                   size_t out_cap, size_t* produced, size_t* position) {
  if (!d || !in || !out || !produced || !position || *position > in_len) return -EINVAL;
  const auto* bytes = static_cast<const uint8_t*>(in);
  const uint8_t* input = bytes + *position;
  int rc;
  *produced = 0;
  // The buffer holds only part of a large output, which then needs several runs. Each result is
  // copied out, as the history for later matches must stay in the buffer.
  do {
    const uint8_t* start;
    rc = run(*d, &input, bytes + in_len, out_cap - *produced, &start);
    memcpy(static_cast<uint8_t*>(out) + *produced, start, d->output - start);
    *produced += d->output - start;
    if (rc == full && dovrik_is_interrupted()) rc = -EINTR;
  } while (rc == full && *produced < out_cap);
  *position = input - bytes;
  if (rc < 0) return rc;
  // Starved here means that the input ended inside the stream. It isn't kept as damage, and
  // `produced` and `position` are set even then.
  return rc == finished ? 0 : rc == full ? DOVRIK_ERR_COMPRESS_FULL : DOVRIK_ERR_DEFLATE_DATA;
}

void dovrik_compress_deflate_decoder_get_bits(const decoder_t* d, uint32_t* bits, int* count) {
  if (!d || !bits || !count) return;
  *bits = static_cast<uint32_t>(d->bits.bits);
  *count = static_cast<int>(d->bits.count);
}

void dovrik_compress_deflate_decoder_set_bits(decoder_t* d, uint32_t bits, int count) {
  if (!d) return;
  d->bits = {&d->input, bits, std::clamp(count, 0, 32)};
  // Clears what lies above `count`, so that it can't mix with the bytes that follow: 0xFF with a
  // count of 3 leaves 7.
  d->bits.bits = d->bits.peek(static_cast<int>(d->bits.count));
}
