// The tools string_hash, crc_string, random_bytes and uuid_v4.
#include <cinttypes>
#include <string>

#include "base/base64.h"
#include "base/crc.h"
#include "base/hex.h"
#include "base/random.h"
#include "crypto/sha2.h"
#include "packs/data/inline_text.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using view_t = std::string_view;

// Also sizes the stack buffers in random_bytes, so raising it costs about three bytes of stack for
// each byte allowed. The schema repeats the number.
constexpr int max_random_bytes = 4096;

// The length is passed along with the pointer, so a NUL inside the input is hashed like any other
// byte.
int dovrik_tool_string_hash(const dovrik_pack_call_t& call) {
  view_t input;
  if (const int rc = dovrik_inline_text_capped(call, "hash_string", "input", &input)) return rc;
  // 32 digest bytes make 64 hex digits, and one more holds the terminating NUL.
  char digest[65];
  dovrik_sha256_hex(input.data(), input.size(), digest);
  return call.answer(0, "sha256:%s", digest);
}

// Binds a CRC function and its start value at compile time. CRCs of different widths thus get one
// signature and fit in one table, with the narrower results widened to 64 bits.
template <auto crc, uint32_t start>
uint64_t checksum(view_t bytes) {
  return crc(start, bytes.data(), bytes.size());
}

// The names have to match the enum in the schema of crc_string. digits is the width of the CRC
// divided by four, so a 16-bit one prints 4. The names are also printed with %s, which needs the
// NUL that string literals bring.
constexpr struct {
  view_t name;
  int digits;
  uint64_t (*of)(view_t bytes);
} checksums[] = {
    {"crc32", 8, checksum<dovrik_crc32, 0xFFFFFFFF>},
    {"crc32c", 8, checksum<dovrik_crc32c, 0xFFFFFFFF>},
    {"crc16-ibm", 4, checksum<dovrik_crc16_ibm, 0>},
    {"crc16-ccitt", 4, checksum<dovrik_crc16_x25, 0xFFFF>},
    {"crc64-iso", 16, checksum<dovrik_crc64, 0>},
};

// A non-zero code from either text helper ends the call at once, before any checksum is computed.
int dovrik_tool_crc_string(const dovrik_pack_call_t& call) {
  view_t input, name;
  if (const int rc = dovrik_inline_text_capped(call, "crc_string", "input", &input)) return rc;
  if (const int rc = dovrik_inline_text(call, "algorithm", &name)) return rc;
  // The width comes from the table, so leading zeros are kept: the CRC-32 of an empty input is 0
  // and prints as 00000000.
  for (const auto& crc : checksums)
    if (crc.name == name)
      return call.answer(0, "%s:%0*" PRIx64, name.data(), crc.digits, crc.of(input));
  return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "crc_string: unknown algorithm '%s'", name.data());
}

// The default of 0 lies outside the range, so a call without a length is refused and not answered
// with an empty string.
int dovrik_tool_random_bytes(const dovrik_pack_call_t& call) {
  const int asked = dovrik_tools_arg_int(call.args, "length", 0);
  if (asked < 1 || asked > max_random_bytes)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "random_bytes: 'length' must be in [1, %d]",
                       max_random_bytes);
  // Converted only after the range check; a negative int would turn into a huge size.
  const auto len = static_cast<size_t>(asked);
  // Only the first len bytes are filled, so everything below has to use len and not sizeof bytes.
  uint8_t bytes[max_random_bytes];
  if (const int rc = dovrik_random_strong(bytes, len))
    return call.answer(-1, "random_bytes: CSPRNG draw failed (rc=%d)", rc);
  const view_t encoding = dovrik_pack_text(call.args, "encoding");
  // Hex is the default: a missing or empty encoding takes this branch.
  if (encoding.empty() || encoding == "hex") {
    // Two digits for each byte and the NUL: 8193 characters for the longest draw.
    char text[2 * max_random_bytes + 1];
    dovrik_hex_encode(bytes, len, text);
    return call.answer(0, "%s", text);
  }
  // Unknown names are turned away here, so past this point the comparison with "base64url" alone
  // decides between the two alphabets.
  if (encoding != "base64" && encoding != "base64url")
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "random_bytes: unknown encoding '%s'",
                       encoding.data());
  *call.out_text = dovrik_base64_encode(call.arena, bytes, len, encoding == "base64url");
  // The encoder is given the call's arena, and its text becomes the result directly, without
  // passing through answer(). A null result is reported as exhausted memory.
  return *call.out_text ? 0 : call.answer(-1, "out of memory");
}

// The lines are collected first and answered once, so a failed draw on a later UUID gives an error
// and no partial list.
int dovrik_tool_uuid_v4(const dovrik_pack_call_t& call) {
  const int count = dovrik_tools_arg_int(call.args, "count", 1);
  if (count < 1 || count > 64)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "uuid_v4: 'count' must be in [1, 64]");
  std::string lines;
  for (int i = 0; i < count; i++) {
    // Sixteen fresh bytes for every UUID; none are carried over from the round before.
    uint8_t bytes[16];
    if (const int rc = dovrik_random_strong(bytes, sizeof bytes))
      return call.answer(-1, "uuid_v4: CSPRNG draw failed (rc=%d)", rc);
    // The high half of byte 6 becomes 4 and the low half stays random: 0xAB turns into 0x4B.
    bytes[6] = (bytes[6] & 0x0F) | 0x40;  // version
    // Only the top two bits are fixed, to 10, so the hex digit there is 8, 9, a or b: 0xFF turns
    // into 0xBF.
    bytes[8] = (bytes[8] & 0x3F) | 0x80;  // variant
    char digits[33];
    dovrik_hex_encode(bytes, sizeof bytes, digits);
    std::string uuid = digits;
    // The offsets count the hyphens already inserted, so they have to run from left to right. The
    // 32 digits grow to 36 characters in groups of 8-4-4-4-12.
    for (const size_t at : {8, 13, 18, 23}) uuid.insert(at, 1, '-');
    // Every UUID ends with a newline, the last one too.
    lines += uuid + "\n";
  }
  return call.answer(0, "%s", lines.c_str());
}

// The schemas state limits that the handlers enforce themselves: 4096 bytes, 64 UUIDs and the
// known names. A change to one side has to be made on the other as well.
const dovrik_tool_def_t tools[] = {
    {.name = "string_hash",
     .description =
         "Compute SHA-256 of an inline string and return 'sha256:<64-hex>'.  Cap 1 MiB.  For files "
         "on disk use file_hash instead — this tool avoids the file-write + file_hash + delete "
         "dance for ephemeral values (test fixtures, content-addressed cache keys, idempotency "
         "tokens).  Pure compute; no filesystem access.",
     .parameters_schema =
         R"({"type":"object","additionalProperties":false,"properties":{)"
         R"("input":{"type":"string","description":"String to hash.  Cap 1 MiB.  SHA-256 (FIPS )"
         R"(180-4) of the UTF-8 byte sequence.  For binary content use file_hash on a file path )"
         R"(instead."})"
         R"(},"required":["input"]})",
     .handler = dovrik_pack_handler<dovrik_tool_string_hash>,
     .state = PURE,
     .place = DOVRIK_PLACE_SPARE,
     .concurrency_safe = true,
     .is_read_only = true,
     .permission_group = "read"},
    {.name = "crc_string",
     .description =
         "Compute CRC-32/16/64 of an inline string and return '<algo>:<hex>'.  Cap 1 MiB.  "
         "Algorithms: crc32 (IEEE 802.3), crc32c (Castagnoli), crc16-ibm (ARC/IBM), crc16-ccitt "
         "(X.25), crc64-iso (ECMA-182).  Pure compute; no filesystem access.",
     .parameters_schema =
         R"({"type":"object","additionalProperties":false,"properties":{)"
         R"("input":{"type":"string","description":"String to compute CRC for.  Cap 1 MiB."},)"
         R"("algorithm":{"type":"string", )"
         R"("enum":["crc32","crc32c","crc16-ibm","crc16-ccitt","crc64-iso"], "description":"CRC )"
         R"(algorithm.  crc32=IEEE 802.3 (ZIP/GZIP), crc32c=Castagnoli (iSCSI/Ext4), )"
         R"(crc16-ibm=ARC/IBM, crc16-ccitt=X.25, crc64-iso=ECMA-182."})"
         R"(},"required":["input","algorithm"]})",
     .handler = dovrik_pack_handler<dovrik_tool_crc_string>,
     .state = PURE,
     .place = DOVRIK_PLACE_SPARE,
     .concurrency_safe = true,
     .is_read_only = true,
     .permission_group = "read"},
    {.name = "random_bytes",
     .description = "Draw N bytes from the OS CSPRNG (getrandom / /dev/urandom) and encode as hex "
                    "(default), base64, or base64url.  1..4096 bytes.  Use for test fixtures, salt "
                    "material, ephemeral session tokens where deterministic test seeds are not "
                    "appropriate.  Not for cryptographic keys whose lifetime exceeds the tool call "
                    "— the value lands in the LLM transcript.",
     .parameters_schema =
         R"({"type":"object","additionalProperties":false,"properties":{)"
         R"("length":{"type":"integer","minimum":1,"maximum":4096, "description":"Number of )"
         R"(bytes to draw.  1..4096."},)"
         R"("encoding":{"type":"string","enum":["hex","base64","base64url"], )"
         R"("description":"Output encoding.  hex (lowercase 2N chars), base64 (standard )"
         R"(alphabet with =padding), base64url (URL-safe alphabet, padded)."})"
         R"(},"required":["length"]})",
     .handler = dovrik_pack_handler<dovrik_tool_random_bytes>,
     .state = PURE,
     .place = DOVRIK_PLACE_SPARE,
     .concurrency_safe = true,
     .is_read_only = true,
     .permission_group = "read"},
    {.name = "uuid_v4",
     .description = "Mint one or more RFC 4122 §4.4 random UUIDs (version 4, variant 1).  "
                    "Canonical 8-4-4-4-12 lowercase form, one per line.  Bits 6.high and 8.high "
                    "are set per the standard; remaining 122 bits are drawn from the OS CSPRNG.  "
                    "Use for stable test fixture IDs, idempotency tokens, mock request IDs.  Not a "
                    "substitute for domain-meaningful identifiers.",
     .parameters_schema =
         R"({"type":"object","additionalProperties":false,"properties":{)"
         R"("count":{"type":"integer","minimum":1,"maximum":64, "description":"How many UUIDs )"
         R"(to mint (1..64).  Default 1.  Output is one UUID per line."})"
         R"(}})",
     .handler = dovrik_pack_handler<dovrik_tool_uuid_v4>,
     .state = PURE,
     .place = DOVRIK_PLACE_SPARE,
     .concurrency_safe = true,
     .is_read_only = true,
     .permission_group = "read"},
};

}  // namespace

// The count comes from the array, so a tool added to the table is registered without a change
// here.
int dovrik_tools_register_codec() {
  return dovrik_tools_register_all(tools, std::size(tools));
}
