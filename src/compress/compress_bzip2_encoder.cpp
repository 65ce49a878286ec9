// Writes bzip2: runs of four equal bytes get a count, the block is sorted (block_sort.h), its bytes
// become places in a move-to-front list, and every 50 of those are written with the best of up to
// six Huffman tables.
#include <numeric>

#include "base/crc.h"
#include "compress/block_sort.h"
#include "compress/bzip2_format.h"
#include "compress/codec_support.h"
#include "compress/compress_bzip2.h"
#include "compress/huffman.h"

using namespace dovrik_bzip2;

namespace {

using bit_writer_t = dovrik_bit_writer_t<dovrik_bit_order_t::high_first>;

// A sum in refine_tables has ten bits: 50 symbols of 17 bits cost 850, which stays below 1024.
constexpr int max_code_length = 17;
constexpr uint32_t longest_run = 255;

int sound_level(int level) {
  return level >= 1 && level <= 9 ? level : 6;
}

// The stages after the sort.
struct symbol_encoder_t {
  uint16_t* symbols;
  uint32_t count;
  bool used[256];
  int alphabet;
  int table_count;
  uint8_t lengths[max_tables][max_symbols];
  uint8_t selectors[max_block / group_size + 1];

  uint32_t groups() const { return (count + group_size - 1) / group_size; }
  std::span<const uint16_t> group(uint32_t i) const {
    return {symbols + i * group_size, std::min(group_size, count - i * group_size)};
  }

  // Loads eight bytes at a time, even across `len`, so eight more bytes must be readable behind
  // the block. Runs of the front byte become digits 0 and 1, other bytes their place plus 1.
  void make_symbols(const uint8_t* block, uint32_t len) {
    memset(used, 0, sizeof used);
    for (uint32_t i = 0; i < len; i++) used[block[i]] = true;
    uint8_t list[256] = {};
    int in_use = 0;
    for (int byte = 0; byte < 256; byte++)
      if (used[byte]) list[in_use++] = static_cast<uint8_t>(byte);

    uint16_t* out = symbols;
    uint8_t front = list[0];
    for (uint32_t i = 0;;) {
      const uint32_t start = i;
      // The XOR has zero bytes where the block repeats `front`, so its trailing zeros count them.
      // The padding can match as well and take `i` past `len`, hence the min below.
      for (unsigned same = 8; same == 8 && i < len; i += same)
        same = std::countr_zero(dovrik_load_le64(block + i) ^ front * 0x0101010101010101u) / 8;
      // Digits are worth 1 or 2 times a power of two, lowest first: the bits of length + 1 without
      // the top one. A run of 5 gives 6, binary 110, so 0 then 1, and 1 + 2 * 2 = 5. No run writes
      // nothing.
      for (uint32_t run = std::min(i, len) - start + 1; run > 1; run /= 2) *out++ = run & 1;
      if (i >= len) break;
      front = block[i++];
      // The run has taken the bytes equal to the front, so the place is at least 1 and the symbol
      // at least 2, apart from the digits.
      unsigned place = first_zero_byte(dovrik_load_le64(list) ^ front * 0x0101010101010101u);
      if (place == 8) place = static_cast<uint8_t*>(memchr(list, front, sizeof list)) - list;
      move_to_front(list, place);
      *out++ = static_cast<uint16_t>(place + 1);
    }
    *out++ = static_cast<uint16_t>(in_use + 1);
    count = static_cast<uint32_t>(out - symbols);
    alphabet = in_use + 2;
  }

  // To begin with, each table favours a range of symbols with an equal share of the block.
  void seed_tables() {
    uint32_t frequencies[max_symbols] = {};
    for (uint32_t i = 0; i < count; i++) frequencies[symbols[i]]++;
    table_count = 2 + (count >= 200) + (count >= 600) + (count >= 1200) + (count >= 2400);
    // Costs for the first pass, not real code lengths: 0 in a table's own range and 15 elsewhere,
    // so a group picks the table whose range covers it best.
    memset(lengths, 15, sizeof lengths);
    uint32_t left = count;
    for (int tables = table_count, from = 0; tables > 0; tables--) {
      int to = from;
      uint32_t sum = 0;
      while (sum < left / tables && to < alphabet) sum += frequencies[to++];
      if (to > from + 1 && tables > 1 && (table_count - tables) % 2) sum -= frequencies[--to];
      std::fill(&lengths[tables - 1][from], &lengths[tables - 1][0] + to, 0);
      left -= sum;
      from = to;
    }
  }

  // Gives every group its cheapest table, then fits each table to its groups.
  void refine_tables() {
    uint64_t costs[max_symbols] = {};  // ten bits a table: one addition serves all six
    static_assert(group_size * max_code_length < 1024);
    for (int table = 0; table < table_count; table++)
      for (int symbol = 0; symbol < alphabet; symbol++)
        costs[symbol] |= uint64_t{lengths[table][symbol]} << 10 * table;
    uint32_t frequencies[max_tables][max_symbols] = {};
    for (uint32_t i = 0; i < groups(); i++) {
      uint64_t sums = 0;
      for (const uint16_t symbol : group(i)) sums += costs[symbol];
      uint64_t best = UINT64_MAX;
      for (int table = 0; table < table_count; table++)
        best = std::min(best, (sums >> 10 * table & 1023) << 3 | table);
      selectors[i] = best & 7;
      for (const uint16_t symbol : group(i)) frequencies[best & 7][symbol]++;
    }
    for (int table = 0; table < table_count; table++) {
      // put_tables sends a length for the whole alphabet, so a symbol that this table hasn't met
      // needs a code too.
      for (uint32_t& frequency : frequencies[table]) frequency += frequency == 0;
      dovrik_huffman_lengths({frequencies[table], size_t(alphabet)}, max_code_length,
                             lengths[table]);
    }
  }

  void put_tables(bit_writer_t& bits) const {
    uint32_t ranges = 0, maps[16] = {};
    for (int byte = 0; byte < 256; byte++) maps[byte / 16] |= used[byte] << (15 - byte % 16);
    for (const uint32_t map : maps) ranges = ranges << 1 | (map != 0);
    bits.write(ranges, 16);
    for (const uint32_t map : maps)
      if (map) bits.write(map, 16);

    bits.write(table_count, 3);
    bits.write(groups(), 15);
    uint8_t recent[16] = {0, 1, 2, 3, 4, 5};
    for (uint32_t i = 0; i < groups(); i++) {
      const unsigned place =
          first_zero_byte(dovrik_load_le64(recent) ^ selectors[i] * 0x0101010101010101u);
      move_to_front(recent, place);
      // As many ones as the place, then a zero: place 3 gives 16 - 2 = 14, binary 1110, in 4 bits.
      bits.write((2u << place) - 2, place + 1);
    }
    for (int table = 0; table < table_count; table++) {
      int length = lengths[table][0];
      bits.write(length, 5);
      // Each length is reached in steps from the previous one: 10 is one more, 11 one less, 0
      // ends. From 5 to 7 goes 10, 10, 0.
      for (int symbol = 0; symbol < alphabet; symbol++) {
        for (; length < lengths[table][symbol]; length++) bits.write(2, 2);
        for (; length > lengths[table][symbol]; length--) bits.write(3, 2);
        bits.write(0, 1);
      }
    }
  }

  void put_symbols(bit_writer_t& writer) const {
    uint32_t codes[max_tables][max_symbols];
    for (int table = 0; table < table_count; table++)
      dovrik_huffman_codes({lengths[table], size_t(alphabet)}, dovrik_bit_order_t::high_first,
                           codes[table]);
    // Byte stores could alias the writer's own fields; a local copy spares reloading them for each
    // symbol. It must be stored back, or the position and the bits not yet written are lost.
    bit_writer_t bits = writer;
    for (uint32_t i = 0; i < groups(); i++) {
      const int table = selectors[i];
      for (const uint16_t symbol : group(i))
        bits.write(codes[table][symbol], lengths[table][symbol]);
    }
    writer = bits;
  }
};

struct writer_t : dovrik_sink_t {
  dovrik_sink_t* out;
  int level;
  // Whether the stream's header is out; encode_block sets it beforehand to get none.
  bool started = false;
  uint32_t capacity;
  uint8_t* block;
  uint32_t len = 0;
  uint32_t run = 0;  // how often the latest byte came in a row
  uint8_t latest = 0;
  uint32_t block_crc = 0, combined_crc = 0;

  // The sort's scratch space; afterwards it holds the symbols and, behind them, the coded block.
  int32_t* scratch;
  // Kept from block to block: blocks needn't end at whole bytes, so leftover bits go in front of
  // the next one.
  bit_writer_t bits;
  symbol_encoder_t encoder;

  // In front lie up to capacity + 1 symbols of two bytes. A capacity of 3 needs 8 bytes, and 3 / 2
  // + 1 is 2 words of four.
  uint8_t* coded() { return reinterpret_cast<uint8_t*>(scratch + capacity / 2 + 1); }

  // Adds as much to the block as fits, and returns how much that is.
  size_t gather(const uint8_t* data, size_t size) {
    uint8_t* const to = block;
    uint32_t n = len, repeats = run;
    uint8_t before = latest;
    size_t i = 0;
    for (const uint32_t room = capacity; i < size; i++) {
      const uint8_t byte = data[i];
      // The mask is all ones when the byte continues a run shorter than 255, else zero, so `now`
      // is the byte's place in its run.
      const uint32_t now = 1 + (repeats & -uint32_t((byte == before) & (repeats < longest_run)));
      // From the fifth byte on just the count grows, so even a full block takes them: nine times
      // 'a' is four 'a' and a 5.
      if (now > 4) {
        to[n - 1] = static_cast<uint8_t>(now - 4);
      } else {
        if (n + (now == 4) >= room) break;
        // The zero is the count after a fourth byte; otherwise the next byte replaces it. It can
        // land right behind `capacity`, in the spare bytes from make_writer.
        to[n] = byte, to[n + 1] = 0;
        n += 1 + (now == 4);
      }
      repeats = now, before = byte;
    }
    len = n, run = repeats, latest = before;
    block_crc = dovrik_crc32_bzip2(block_crc, data, i);
    return i;
  }

  void begin_output() {
    bits.next = coded();
    if (!started) bits.write(0x425A6830 + level, 32);  // "BZh" and the digit
    started = true;
  }
  int end_output() { return dovrik_sink_write(out, coded(), bits.next - coded()); }

  int put_block() {
    if (dovrik_is_interrupted()) return -EINTR;
    const uint32_t origin = dovrik_block_sort(block, len, scratch);
    memset(block + len, 0, 8);
    encoder.symbols = reinterpret_cast<uint16_t*>(scratch);
    encoder.make_symbols(block, len);
    assert(reinterpret_cast<uint8_t*>(encoder.symbols + encoder.count) <= coded());
    encoder.seed_tables();
    // A pass picks selectors by the lengths it finds and then fits new lengths to them, so the
    // tables written are those made for the selectors written.
    for (int pass = 0; pass < 4; pass++) encoder.refine_tables();
    begin_output();
    bits.write(block_magic, 48);
    bits.write(block_crc, 32);
    bits.write(origin, 25);  // behind the bit for "not randomised"
    encoder.put_tables(bits);
    encoder.put_symbols(bits);
    combined_crc = combine_crc(combined_crc, block_crc);
    // A run carried into the empty block would put its count at to[n - 1] with n = 0, so `run`
    // must restart with `len`.
    len = run = block_crc = 0;
    return end_output();
  }

  // A block is written once a further byte doesn't fit. What is left, even a full block, waits for
  // more data or for close.
  int consume(const uint8_t* data, size_t size) {
    for (size_t done = 0; (done += gather(data + done, size - done)) < size;)
      if (const int rc = put_block()) return rc;
    return 0;
  }

  int close() {
    if (const int rc = len ? put_block() : 0) return rc;
    begin_output();
    bits.write(end_magic, 48);
    bits.write(combined_crc, 32);
    bits.align();
    return end_output();
  }
};

// Its buffers are no larger than `most` bytes of input need.
writer_t* make_writer(dovrik_arena_t* arena, dovrik_sink_t* out, int level, size_t most) {
  auto* writer = dovrik_sink_make<writer_t>(arena, out);
  if (!writer) return nullptr;
  constexpr size_t tables_room = 8 << 10;  // bytes that the tables of a tiny block may take
  most = std::min<size_t>(most, max_block);
  writer->level = sound_level(level);
  // At worst each four bytes become five: 8 bytes in two runs of four take 10 places. The 1 keeps
  // the capacity above zero for empty input.
  writer->capacity = std::min<uint32_t>(writer->level * level_size, most + most / 4 + 1);
  writer->block = static_cast<uint8_t*>(dovrik_arena_push(arena, writer->capacity + 8));
  writer->scratch = static_cast<int32_t*>(
      dovrik_arena_push(arena, 4 * dovrik_block_sort_scratch(writer->capacity) + tables_room));
  return writer->block && writer->scratch ? writer : nullptr;
}

}  // namespace

dovrik_sink_t* dovrik_compress_bzip2_writer(dovrik_arena_t* arena, dovrik_sink_t* out, int level) {
  return make_writer(arena, out, level, max_block);
}

int dovrik_compress_bzip2_compress(const void* src, size_t len, int level, dovrik_arena_t* arena,
                                   uint8_t** out, size_t* out_len) {
  return dovrik_codec_encode_all(src, len, arena, out, out_len, [=](auto& scratch, auto* sink) {
    return make_writer(scratch, sink, level, len);
  });
}

int dovrik_compress_bzip2_compress_block(const void* src, size_t len, dovrik_arena_t* arena,
                                         uint8_t** out, size_t* out_len) {
  // Runs of four grow by a quarter, so input near the limit can still be written as two blocks.
  if (!src || len > max_block) return -EINVAL;
  return dovrik_compress_bzip2_compress(src, len, 9, arena, out, out_len);
}

int dovrik_compress_bzip2_encoder_alloc(int level, dovrik_arena_t* arena,
                                        dovrik_compress_bzip2_encoder_t** out) {
  const int rc = dovrik_codec_alloc(arena, out);
  if (rc == 0) **out = {sound_level(level), 0xFFFFFFFF};
  return rc;
}

int dovrik_compress_bzip2_encode_block(dovrik_compress_bzip2_encoder_t* encoder,
                                       dovrik_arena_t* scratch, const void* data, size_t len,
                                       void* out, size_t out_cap, size_t* written) {
  if (!encoder || !scratch || !data || !out || !written || len > max_block) return -EINVAL;
  dovrik_span_sink_t sink(out, out_cap, -ENOMEM);
  if (len > 0) {
    writer_t* writer = make_writer(scratch, &sink, 9, len);
    if (!writer) return -ENOMEM;
    // One call has to take all the data, since there is no second block to go on with.
    if (writer->gather(static_cast<const uint8_t*>(data), len) < len) return -EINVAL;
    // Read before put_block, which sets the writer's checksum back to 0.
    encoder->block_crc = writer->block_crc;
    writer->started = true;
    if (const int rc = writer->put_block()) return rc;
    // put_block has handed over its bytes but not the bits of an unfinished one; this round pads
    // and sends them.
    writer->begin_output();
    writer->bits.align();
    if (const int rc = writer->end_output()) return rc;
  }
  *written = sink.used;
  return 0;
}
