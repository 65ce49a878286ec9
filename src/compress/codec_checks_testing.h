// compress/codec_checks_testing.h — the checks that every codec has to pass.
#pragma once

#include <span>

#include "compress/codec_testing.h"
#include "selftest/shell.h"
#include "selftest/tap.h"

namespace dovrik_codec_testing {

// `decode` drops the bytes of a failure, so a case with an error code leaves `output` empty. As a
// C string, an expected output ends at its first zero byte.
struct case_t {
  const char* name;
  const char* input;  // as for `bytes`
  int rc;
  const char* output = "";
};

// Whole and byte by byte.
inline void check_cases(reader_fn reader, std::span<const case_t> cases) {
  for (const case_t& c : cases) {
    const result_t want{c.rc, c.output}, got = decode(reader, bytes(c.input));
    dovrik_test_ok(got == want && decode(reader, bytes(c.input), 1) == want, c.name);
    if (got.rc != want.rc) printf("# got %d\n", got.rc);
  }
}

inline bool decodes_to(reader_fn reader, const std::string& packed, const std::string& plain) {
  const result_t want{0, plain};
  // Pieces of 61 bytes, no multiple of eight, make word-wise reads meet the piece ends at shifting
  // places. Single bytes are kept for shorter streams, since each piece costs a heap block.
  return decode(reader, packed) == want && decode(reader, packed, 61) == want &&
         (packed.size() > 100000 || decode(reader, packed, 1) == want);
}

inline void check_round_trips(writer_fn writer, reader_fn reader) {
  bool same = true, back = true;
  for (const std::string& plain : samples()) {
    const std::string packed = encode(writer, plain);
    // The first packing got the text in one piece, this one gets it in many. The odd 4099 keeps
    // them from lining up with a buffer whose size is a power of two.
    same &= encode(writer, plain, plain.size() > 100000 ? 4099 : 1) == packed;
    back &= decodes_to(reader, packed, plain);
  }
  dovrik_test_ok(same, "the size of the pieces written changes nothing");
  dovrik_test_ok(back, "what is written is read back, in pieces of any size");
}

inline void check_cuts(reader_fn reader, const std::string& packed) {
  bool refused = true;
  // Begins with the empty stream and decodes each prefix anew, so the work grows with the square
  // of the length: `packed` should be short.
  for (size_t len = 0; len < packed.size(); len++)
    refused &= decode(reader, packed.substr(0, len)).rc < 0;
  dovrik_test_ok(refused, "a stream that is cut anywhere is an error");
}

// For a decoder that keeps nothing from call to call.
template <class Decoder, class F>
void check_room(int (*alloc)(dovrik_arena_t*, Decoder**), F function, const std::string& packed,
                const std::string& plain) {
  dovrik_arena_scope_t arena;
  Decoder* decoder;
  // `plain` must not be empty, or its size minus one wraps around. One decoder serves both calls,
  // so the second also shows that running full left nothing behind in it.
  dovrik_test_ok(
      alloc(arena, &decoder) == 0 &&
          into_buffer(function, decoder, packed, plain.size() - 1).rc == DOVRIK_ERR_COMPRESS_FULL &&
          into_buffer(function, decoder, packed, plain.size()) == result_t{0, plain},
      "the caller's buffer is filled to its last byte, and not beyond");
}

// Whether the program of a command line is installed; reports a skip if not.
inline bool have_peer(const std::string& command) {
  int code;
  // Without a space `find` gives npos, and the whole command is taken as the program.
  dovrik_test_shell("command -v " + command.substr(0, command.find(' ')), &code);
  if (code) dovrik_test_skip(command.c_str(), "not installed");
  return code == 0;
}

inline result_t filter(const std::string& command, const std::string& input) {
  result_t result;
  dovrik_test_write_file("peer_input", input);
  result.bytes = dovrik_test_shell(command + " <peer_input", &result.rc);
  return result;
}

inline void check_peer_writes(const std::string& command, reader_fn reader) {
  if (!have_peer(command)) return;
  bool read = true;
  for (const std::string& plain : samples())
    read &= decodes_to(reader, filter(command, plain).bytes, plain);
  dovrik_test_ok(read, ("we read " + command).c_str());
}

inline void check_peer_reads(const std::string& command, writer_fn writer) {
  if (!have_peer(command)) return;
  // `command` has to unpack from standard input to standard output; a nonzero exit counts as a
  // failure even when the bytes are right.
  bool read = true;
  for (const std::string& plain : samples())
    read &= filter(command, encode(writer, plain)) == result_t{0, plain};
  dovrik_test_ok(read, (command + " reads us").c_str());
}

}  // namespace dovrik_codec_testing
