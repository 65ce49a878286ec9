/*
 * Tells a file's type from its first bytes, which it gets through a caller's read function and so
 * never opens anything itself. Tests run from the most certain to the vaguest: fixed signatures,
 * ELF and Mach-O headers, byte order marks, a shebang line, the MIME detector, and last whether
 * the bytes look like text. The first that fits decides, so their order is part of the result.
 * Only ELF files cause further reads, at places which their headers name; all else is judged by
 * the one sample.
 */
#include "subcmd_gnu/text/file_type.h"

#include <elf.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <span>

#include "base/utf8.h"
#include "text/mime.h"

namespace {

using namespace std::literals;

// Compared with the start of the file. A signature that holds a NUL needs the `sv` suffix, as a
// plain literal would end at it. The first byte of the XZ entry is in octal because a hex escape
// would take the 7 behind it as one more digit.
constexpr struct {
  std::string_view start;
  const char *description, *mime;
} signatures[] = {
    {"\x1F\x8B", "gzip compressed data", "application/gzip"},
    {"\x1F\x9D", "compress'd data (LZW)", "application/x-compress"},
    {"BZh", "bzip2 compressed data", "application/x-bzip2"},
    {"\3757zXZ\0"sv, "XZ compressed data", "application/x-xz"},
    {"\x28\xB5\x2F\xFD", "Zstandard compressed data", "application/zstd"},
    {"\x04\x22\x4D\x18", "LZ4 compressed data", "application/x-lz4"},
    {"7z\xBC\xAF\x27\x1C", "7-zip archive data", "application/x-7z-compressed"},
    {"PK\3\4", "Zip archive data", "application/zip"},
    {"PK\5\6", "Zip archive data", "application/zip"},
    {"PK\7\10", "Zip archive data", "application/zip"},
};

// Wording for types that the MIME detector reports. A type missing here comes out as plain text if
// its bytes look like text, or else under its MIME name.
constexpr struct {
  std::string_view mime;
  const char* description;
} mime_descriptions[] = {
    {"image/png", "PNG image data"},
    {"image/jpeg", "JPEG image data"},
    {"image/gif", "GIF image data"},
    {"image/webp", "WebP image data"},
    {"image/bmp", "BMP image data"},
    {"image/tiff", "TIFF image data"},
    {"application/pdf", "PDF document"},
    {"audio/wav", "RIFF (WAV) audio"},
    {"audio/flac", "FLAC audio data"},
    {"audio/ogg", "Ogg audio data"},
    {"audio/mpeg", "MPEG audio data"},
    {"video/mp4", "ISO Media, MP4 video"},
    {"video/webm", "WebM video"},
    {"video/x-matroska", "Matroska video"},
    {"video/x-msvideo", "AVI video"},
    {"video/quicktime", "QuickTime video"},
    {"application/rtf", "Rich Text Format data"},
};

// ---- Programs

struct name_t {
  uint32_t number;
  const char* name;
};

// clang-format off
constexpr name_t elf_types[] = {
    {ET_NONE, "unknown"}, {ET_REL, "relocatable"}, {ET_EXEC, "executable"},
    {ET_DYN, "shared object"}, {ET_CORE, "core file"}};

constexpr name_t elf_machines[] = {
    {EM_NONE, "None"}, {EM_M32, "AT&T WE 32100"}, {EM_SPARC, "SPARC"}, {EM_386, "Intel 80386"},
    {EM_68K, "Motorola 68000"}, {EM_88K, "Motorola 88000"}, {EM_IAMCU, "Intel MCU"},
    {EM_860, "Intel 80860"}, {EM_MIPS, "MIPS"}, {EM_S370, "IBM System/370"},
    {EM_MIPS_RS3_LE, "MIPS RS3000 LE"}, {EM_PARISC, "HPPA"}, {EM_960, "Intel 80960"},
    {EM_PPC, "PowerPC"}, {EM_PPC64, "PowerPC 64-bit"}, {EM_S390, "S390"}, {EM_ARM, "ARM"},
    {EM_ALPHA, "DEC Alpha"}, {EM_SH, "SuperH"}, {EM_SPARCV9, "SPARC v9 (64-bit)"},
    {EM_TRICORE, "TriCore"}, {EM_ARC, "ARC"}, {EM_H8_300, "H8/300"}, {EM_H8_300H, "H8/300H"},
    {EM_H8S, "H8S"}, {EM_H8_500, "H8/500"}, {EM_IA_64, "IA-64"}, {EM_MIPS_X, "Stanford MIPS"},
    {EM_ST100, "STMicroelectronics ST100"}, {EM_X86_64, "x86-64"}, {EM_M32R, "M32R"},
    {EM_TI_C6000, "TMS320C6000"}, {EM_TI_PRU, "Pru"}, {EM_AARCH64, "AArch64"},
    {EM_TILEPRO, "TILEPro"}, {EM_CUDA, "CUDA"}, {EM_TILEGX, "TILE-Gx"}, {EM_ARCV2, "ARCv2"},
    {EM_RISCV, "RISC-V"}, {EM_BPF, "BPF"}, {EM_CSKY, "CSKY"}, {EM_LOONGARCH, "LoongArch"}};

// Written as numbers, since elf.h has no names for Mach-O.
constexpr name_t mach_types[] = {
    {1, "object"}, {2, "executable"}, {3, "FVM library"}, {4, "core dump"}, {5, "preloaded"},
    {6, "dynamically linked shared library"}, {7, "dynamic linker"}, {8, "bundle"},
    {9, "dylib stub"}, {10, "debug symbols"}, {11, "kernel extension bundle"}};

// A 64-bit processor has the number of its 32-bit relative plus 0x1000000: 7 is i386, 0x1000007 is
// x86_64.
constexpr name_t mach_processors[] = {
    {7, "i386"}, {0x1000007, "x86_64"}, {12, "arm"}, {0x100000C, "arm64"},
    {18, "powerpc"}, {0x1000012, "powerpc64"}};
// clang-format on

// An item of a description.
std::string item(std::span<const name_t> names, uint64_t number, const char* unknown_format) {
  // Each result starts with a comma, so callers can simply append it: 2 among the ELF types gives
  // ", executable", and an unlisted 0xfe00 gives ", type 0xfe00". The format must take exactly one
  // unsigned number.
  for (const name_t& name : names)
    if (name.number == number) return ", "s + name.name;
  char text[32];
  snprintf(text, sizeof text, unknown_format, static_cast<unsigned>(number));
  return ", "s + text;
}

// Reads numbers from a header; what lies beyond its end is 0.
struct fields_t {
  std::string_view bytes;
  bool big_endian;

  // Collects bytes from the most significant down, so a little-endian number is read backwards:
  // the bytes 02 00 give 2, or 0x0200 if big-endian. A number that is only partly within the bytes
  // counts as 0 as a whole.
  uint64_t operator()(size_t at, size_t size) const {
    uint64_t value = 0;
    for (size_t i = 0; i < size && at + size <= bytes.size(); i++)
      value = value << 8 | uint8_t(bytes[big_endian ? at + i : at + size - 1 - i]);
    return value;
  }
};

// Walks the ELF program headers for the interpreter and the dynamic segment. The paired offsets
// are those of the 64-bit and the 32-bit header; the result is empty if neither segment is found,
// as in a static program.
std::string describe_linking(const fields_t& header, bool wide, const dovrik_file_read_fn& read) {
  const size_t word = wide ? 8 : 4;
  const size_t entry_size = header(wide ? 54 : 42, 2), count = header(wide ? 56 : 44, 2);
  // Files without program headers may give 0 here. The check also keeps the loop below moving,
  // which advances by this size.
  if (entry_size < (wide ? sizeof(Elf64_Phdr) : sizeof(Elf32_Phdr))) return "";
  // Count and entry size are 16-bit numbers from the file, whose product can near 4 GiB, so at
  // most 1 MiB is read.
  const std::string table =
      read(header(wide ? 32 : 28, word), std::min<size_t>(count * entry_size, 1 << 20));
  const fields_t entries = {table, header.big_endian};
  std::string interpreter;
  bool dynamic = false;
  // Stops before an entry that is cut off by the end of the file or by the limit above.
  for (size_t at = 0; at + entry_size <= table.size(); at += entry_size) {
    dynamic |= entries(at, 4) == PT_DYNAMIC;
    // Offset and size of a segment lie one and four words into its entry in both classes: at 8 and
    // 32 with 64 bits, at 4 and 16 with 32 bits. The path ends at its NUL, and `c_str` drops what
    // follows.
    if (entries(at, 4) == PT_INTERP)
      interpreter =
          read(entries(at + word, word), std::min<uint64_t>(entries(at + 4 * word, word), 300))
              .c_str();
  }
  return (interpreter.empty() ? "" : ", interpreter " + interpreter) +
         (dynamic ? ", dynamically linked" : "");
}

std::string describe_elf(std::string_view sample, const dovrik_file_read_fn& read) {
  // Type and machine lie at 16 and 18 in both classes, so 20 bytes are enough to read them.
  if (sample.size() < 20) return "ELF (truncated)";
  const bool wide = sample[EI_CLASS] == ELFCLASS64, known = wide || sample[EI_CLASS] == ELFCLASS32;
  const std::string bits = wide ? "64-bit" : "32-bit";
  // A full header takes 64 bytes, or 52 in a 32-bit file. Shorter samples stop here, since missing
  // fields would read as 0.
  if (known && sample.size() < (wide ? sizeof(Elf64_Ehdr) : sizeof(Elf32_Ehdr)))
    return "ELF " + bits + " (truncated)";
  const fields_t header = {sample, sample[EI_DATA] == ELFDATA2MSB};
  std::string text = known ? "ELF, " + bits : "ELF";
  text += header.big_endian                ? ", MSB"
          : sample[EI_DATA] == ELFDATA2LSB ? ", LSB"
                                           : ", unknown endian";
  text += item(elf_types, header(16, 2), "type 0x%04x");
  text += item(elf_machines, header(18, 2), "machine 0x%04x") + ", version 1 (SYSV)";
  // Beyond byte 20 the layout depends on the class, so nothing more can be read from an unknown
  // one.
  if (!known) return text;
  return text + describe_linking(header, wide, read) +
         (header(wide ? 62 : 50, 2) == 0 ? ", stripped" : "");
}

// Empty for what is no such program.
std::string describe_mach(std::string_view sample) {
  // Tries both byte orders, and the one in which the magic number comes out right is the file's.
  // The bytes CF FA ED FE don't match as big-endian but give 0xFEEDFACF as little-endian.
  for (const bool big_endian : {true, false}) {
    const fields_t header = {sample, big_endian};
    const uint64_t magic = header(0, 4);
    const std::string order = big_endian ? ", MSB" : ", LSB";
    // Must precede the next test, where a missing count would read as 0 and pass for a fat binary.
    if (magic == 0xCAFEBABE && sample.size() < 8) return "Mach-O fat binary (truncated)";
    // A Java class has its version there, which is 45 at least.
    if (magic == 0xCAFEBABE && header(4, 4) < 45) return "Mach-O, fat binary, 32-bit" + order;
    const bool wide = magic == 0xFEEDFACF;
    if (!wide && magic != 0xFEEDFACE) continue;
    const std::string bits = wide ? "64-bit" : "32-bit";
    if (sample.size() < (wide ? 32u : 28u)) return "Mach-O " + bits + " (truncated)";
    return "Mach-O, " + bits + order + item(mach_types, header(12, 4), "type 0x%08x") +
           item(mach_processors, header(4, 4), "cpu 0x%08x");
  }
  return "";
}

// ---- Texts

std::string describe_script(std::string_view line) {
  const auto skip_blanks = [&] {
    // With nothing but blanks left the search gives npos, which the size caps, so the line becomes
    // empty.
    line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
  };
  // Needs a line that starts with "#!", which the caller has checked. The line end is cut first,
  // then the two characters. "#! /usr/bin/env python3 -u" ends up as "env script (env python3
  // -u)", and "#!/bin/sh" as "sh script".
  line = line.substr(0, line.find_first_of("\n\r\0"sv)).substr(2);
  skip_blanks();
  if (line.empty()) return "script (empty shebang)";
  const std::string_view path = line.substr(0, line.find_first_of(" \t"));
  // Without a slash `rfind` gives npos, and adding 1 wraps to 0, so the whole word is the name.
  const std::string name(path.substr(path.rfind('/') + 1, 256));
  line.remove_prefix(path.size());
  skip_blanks();
  if (line.empty()) return name + " script";
  return name + " script (" + name + ' ' + std::string(line.substr(0, 128)) + ')';
}

// Null without a byte order mark.
const char* marked_charset(std::string_view sample) {
  if (sample.starts_with("\0\0\xFE\xFF"sv)) return "utf-32be";
  // Must be tested before UTF-16, whose little-endian mark is the first half of this one.
  if (sample.starts_with("\xFF\xFE\0\0"sv)) return "utf-32le";
  if (sample.starts_with("\xFF\xFE")) return "utf-16le";
  return sample.starts_with("\xFE\xFF") ? "utf-16be" : nullptr;
}

// `bytes` reaches a character beyond the sample, where the file does.
const char* charset(std::string_view bytes) {
  const std::string_view sample = bytes.substr(0, DOVRIK_FILE_SAMPLE_BYTES);
  // Matches 1 to 6 and 14 to 31 except escape, which coloured text contains. NUL is left to the
  // count below, which lets a single one pass.
  const auto is_control = [](uint8_t c) {
    return (c > 0 && c < '\a') || (c > '\r' && c < ' ' && c != 033);
  };
  if (std::count(sample.begin(), sample.end(), '\0') > 1 ||
      std::any_of(sample.begin(), sample.end(), is_control))
    return "binary";
  if (dovrik_utf8_is_ascii(sample)) return "us-ascii";
  for (size_t at = 0, length; at < sample.size(); at += length) {
    // Decodes from `bytes` rather than `sample`, so a character of four bytes that starts at the
    // last place, 511, is still seen whole.
    length = dovrik_utf8_decode(&bytes[at], bytes.size() - at, nullptr);
    // No byte above 127 is a character by itself in UTF-8, so a length of 1 means that the
    // sequence is broken.
    if (length == 1 && uint8_t(bytes[at]) > 127) return "iso-8859-1";
  }
  return "utf-8";
}

}  // namespace

dovrik_file_type_t dovrik_file_classify(const dovrik_file_read_fn& read) {
  // Three bytes more than the sample, enough to complete a UTF-8 character that begins on its last
  // byte.
  const std::string bytes = read(0, DOVRIK_FILE_SAMPLE_BYTES + 3);
  if (bytes.empty()) return {"empty", "application/x-empty"};
  // Files under four bytes match no signature, even those with a shorter one.
  for (const auto& signature : signatures)
    if (bytes.size() >= 4 && bytes.starts_with(signature.start))
      return {signature.description, signature.mime};
  if (bytes.starts_with(ELFMAG)) return {describe_elf(bytes, read), "application/x-executable"};
  if (std::string text = describe_mach(bytes); !text.empty())
    return {text, "application/x-mach-binary"};
  // Has to come before `charset`, which would call UTF-16 text binary for its many NULs.
  if (const char* marked = marked_charset(bytes)) return {"text", "text/plain", marked};
  const char* encoding = charset(bytes);
  // "#![" begins an attribute of a Rust source.
  if (bytes.starts_with("#!") && !bytes.starts_with("#!["))
    return {describe_script(bytes), "text/x-shellscript", encoding};

  const char* mime =
      dovrik_mime_detect_buf(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
  // PDF and RTF keep the encoding that was found, as they can consist of plain text; pictures,
  // sound and video are reported as binary whatever their bytes.
  for (const auto& known : mime_descriptions)
    if (mime && known.mime == mime)
      return {known.description, mime,
              known.mime.starts_with("application/") ? encoding : "binary"};
  // Bytes that look like text win over a detected type that has no description above.
  if (encoding != "binary"sv) return {"text", "text/plain", encoding};
  return mime ? dovrik_file_type_t{mime, mime} : dovrik_file_type_t{"data"};
}
