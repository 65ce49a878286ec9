// needs: gzip
#include "compress/compress_gzip.h"

#include "compress/codec_checks_testing.h"

using namespace dovrik_codec_testing;

// The ten fixed bytes of a header without optional fields: magic, method 8, no flags, an mtime of
// 0, xfl 0 and os 3.
#define HEADER "1F 8B 08 00 00 00 00 00 00 03 "
// 4B 04 00 is one final DEFLATE block. The trailer behind it is little-endian: CRC-32 0xE8B7BE43,
// then size 1.
#define DATA "4B 04 00 43 BE B7 E8 01 00 00 00 "  // "a" and its trailer

namespace {

// Gives the writer the signature the shared checks expect. The mtime is a fixed 1, so that equal
// input gives equal bytes.
dovrik_sink_t* writer(dovrik_arena_t* arena, dovrik_sink_t* out) {
  return dovrik_compress_gzip_writer(arena, out, "name", 1, 6);
}

void check_header_fields() {
  // Flags 1E set bits 1 to 4: header checksum, extra field, name and comment. D2 02 96 49 is
  // 0x499602D2, or 1234567890, and 02 00 is the length of 'xy'.
  std::string packed = bytes("1F 8B 08 1E D2 02 96 49 02 03 02 00 'xy' 'test.txt' 00 'note' 00");
  const uint32_t crc = dovrik_compress_gzip_crc32(packed.data(), packed.size());
  // The header's checksum is the low half of the CRC-32 over all header bytes before it, so it has
  // to be computed before anything is appended.
  packed += {static_cast<char>(crc), static_cast<char>(crc >> 8)};
  packed += bytes(DATA);
  dovrik_compress_gzip_header_t header;
  uint64_t trailer;
  dovrik_test_ok(
      one_shot(dovrik_compress_gzip_decompress, packed, &header, &trailer).bytes == "a" &&
          header.mtime == 1234567890 && header.xfl == 2 && header.os == 3 &&
          header.extra_len == 2 && *header.extra == 'x' && header.name == std::string("test.txt") &&
          header.comment == std::string("note") && trailer == 0x1E8B7BE43,
      "every field of the header, and the trailer");
  dovrik_test_ok(decodes_to(dovrik_compress_gzip_reader, packed, "a"), "all fields from a pipe");
  check_cuts(dovrik_compress_gzip_reader, packed);
  // Byte 15 is the 'e' of "test.txt": ten fixed bytes, two of length, two of extra and the 't'
  // come before it. Data and trailer stay valid, so only the header's checksum can notice.
  packed[15] ^= 1;
  dovrik_test_ok(decode(dovrik_compress_gzip_reader, packed).rc == DOVRIK_ERR_GZIP_CRC,
                 "the header's own checksum");
}

void check_stdio() {
  const std::string plain = prose(300000);
  FILE* file = tmpfile();
  dovrik_compress_gzip_encoder_t* encoder = nullptr;
  dovrik_test_ok(dovrik_compress_gzip_encoder_open(file, std::string(256, 'n').c_str(), 0, 6,
                                                   &encoder) == -ENAMETOOLONG,
                 "a name of 256 bytes is refused");
  uint64_t size = 0, trailer = 0;
  dovrik_compress_gzip_encoder_open_default(file, "s.txt", 0, &encoder);
  dovrik_compress_gzip_encoder_feed(encoder, plain.data(), plain.size());
  // Around the DEFLATE data are 24 bytes: 10 of fixed header, 6 for "s.txt" and its NUL, 8 of
  // trailer. The position also shows that the refused open wrote nothing to the file.
  dovrik_test_ok(dovrik_compress_gzip_encoder_close(encoder, &size) == 0 &&
                     ftell(file) == static_cast<long>(size + 24),
                 "the encoder tells the size of its DEFLATE data");
  // Stdio demands a repositioning or a flush between writing to a stream and reading from it.
  rewind(file);
  dovrik_compress_gzip_decoder_t* decoder = nullptr;
  dovrik_compress_gzip_header_t header;
  std::string back;
  // Without captures the lambda converts to the plain function pointer of the sink, so the string
  // comes in through `user`. Returning 0 lets the decoding go on.
  const auto gather = [](const uint8_t* data, size_t len, void* all) {
    static_cast<std::string*>(all)->append(data, data + len);
    return 0;
  };
  // The operands run in order: open, read, close. The mtime is above 0 because the encoder was
  // opened with 0, which stands for now, and the trailer's high half is the size.
  dovrik_test_ok(dovrik_compress_gzip_decoder_open(file, &header, &decoder) == 0 &&
                     header.name == std::string("s.txt") && header.mtime > 0 &&
                     dovrik_compress_gzip_decoder_read(decoder, 0, gather, &back) == 256 &&
                     dovrik_compress_gzip_decoder_close(decoder, &trailer) == 0 && back == plain &&
                     trailer >> 32 == plain.size(),
                 "a stream is read back");
  fclose(file);

  // Each write to this device fails with ENOSPC. The few bytes of an empty member fit in the stdio
  // buffer, so the error shows up only when the close flushes.
  file = fopen("/dev/full", "we");
  dovrik_compress_gzip_encoder_open_default(file, nullptr, 0, &encoder);
  dovrik_test_ok(dovrik_compress_gzip_encoder_close(encoder, nullptr) == -ENOSPC,
                 "a failed flush fails the close");
  fclose(file);
}

}  // namespace

int test_compress_gzip() {
  constexpr auto reader = dovrik_compress_gzip_reader;
  // In the case about matches, 03 02 00 is a block that begins with a match of length 3 at
  // distance 1. The 'a' of the first member would satisfy it if the history outlived a member.
  static constexpr case_t cases[] = {
      {"all members are decoded", HEADER DATA HEADER DATA, 0, "aa"},
      {"zeros may follow", HEADER DATA "00 00 00", 0, "a"},
      {"nothing else may", HEADER DATA "00 'x'", DOVRIK_ERR_COMPRESS_TRAILING},
      {"a second member that is cut", HEADER DATA HEADER "4B", DOVRIK_ERR_GZIP_TRUNCATED},
      {"no match reaches into the member before", HEADER DATA HEADER "03 02 00",
       DOVRIK_ERR_DEFLATE_DISTANCE},
      {"plain text", "'text'", DOVRIK_ERR_GZIP_FORMAT},
      {"another method", "1F 8B 07 00 00 00 00 00 00 03" DATA, DOVRIK_ERR_GZIP_METHOD},
      {"a reserved flag", "1F 8B 08 20 00 00 00 00 00 03" DATA, DOVRIK_ERR_GZIP_FLAGS},
      {"a wrong checksum", HEADER "4B 04 00 43 BE B7 E9 01 00 00 00", DOVRIK_ERR_GZIP_CRC},
      {"a wrong size", HEADER "4B 04 00 43 BE B7 E8 02 00 00 00", DOVRIK_ERR_GZIP_FORMAT},
  };
  check_cases(reader, cases);
  check_header_fields();
  check_stdio();
  // An mtime of 1 keeps the two outputs comparable, as the one-shot function would replace 0 by
  // the current time.
  dovrik_test_ok(one_shot(dovrik_compress_gzip_compress, prose(3000), "name", 1, 6) ==
                     result_t{0, encode(writer, prose(3000))},
                 "one call writes what the stream does");
  check_peer_writes("gzip -1", reader);
  check_peer_writes("gzip -9", reader);
  check_peer_reads("gzip -d", writer);
  return dovrik_test_done();
}
