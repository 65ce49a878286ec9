// One input for the three readers, each of which knows its own by the first bytes. Members are
// unpacked for real, and nothing lands beside their folder.
#include <sys/mman.h>
#include <unistd.h>

#include <filesystem>

#include "archive/archive_7z.h"
#include "archive/archive_tar.h"
#include "archive/archive_zip.h"
#include "base/byte_order.h"
#include "base/crc.h"
#include "fuzz.h"

// Headers get right checksums, or hardly a changed one would be parsed.
static std::string with_checksums(std::string bytes) {
  if (bytes.starts_with("7z") && bytes.size() > 32) {
    const size_t offset = dovrik_load_le64(&bytes[12]) % (bytes.size() - 32);
    const size_t size = bytes.size() - 32 - offset;
    dovrik_store_le64(&bytes[12], offset);
    dovrik_store_le64(&bytes[20], size);
    dovrik_store_le32(&bytes[28], dovrik_crc32(~0u, &bytes[32 + offset], size));
    dovrik_store_le32(&bytes[8], dovrik_crc32(~0u, &bytes[12], 20));
    return bytes;
  }
  for (size_t at = 0; at + dovrik_tar_block <= bytes.size(); at += dovrik_tar_block) {
    auto* header = reinterpret_cast<dovrik_tar_header_t*>(&bytes[at]);
    if (header->magic[0] == 'u')
      snprintf(header->chksum, sizeof header->chksum, "%o", dovrik_tar_checksum(*header));
  }
  return bytes;
}

namespace fs = std::filesystem;

// The modes of folders may keep their owner out, who then could not remove them.
static void open_up(const fs::path& folder) {
  fs::permissions(folder, fs::perms::owner_all);
  for (const auto& entry : fs::directory_iterator(folder))
    if (entry.symlink_status().type() == fs::file_type::directory) open_up(entry);
}

DOVRIK_FUZZ(given) {
  const std::string input = with_checksums(std::string(given));
  constexpr uint64_t max_bytes = 1 << 20;
  constexpr int max_members = 16;
  const dovrik_fd_t file(memfd_create("archive", MFD_CLOEXEC));
  dovrik_fuzz_require(write(file.get(), input.data(), input.size()) == ssize_t(input.size()));
  const std::string path = "/proc/self/fd/" + std::to_string(file.get());
  const std::string top = fs::temp_directory_path() / ("archive-fuzz-" + std::to_string(getpid()));
  const std::string out = top + "/out";
  const dovrik_arena_scope_t arena;

  if (dovrik_tar_t * tar; dovrik_tar_open_limited(path.c_str(), arena, max_bytes, &tar) == 0) {
    dovrik_tar_extract_all(tar, out.c_str(), 1, max_members);
    dovrik_tar_close(tar);
  }
  if (dovrik_zip_t * zip; dovrik_zip_open(path.c_str(), arena, &zip) == 0) {
    dovrik_zip_extract_all_limited(zip, out.c_str(), 1, max_members, max_bytes);
    dovrik_zip_close(zip);
  }
  if (dovrik_7z_t * archive; dovrik_7z_open(path.c_str(), arena, &archive) == 0) {
    dovrik_7z_extract_all_limited(archive, out.c_str(), 1, max_members, max_bytes);
    dovrik_7z_close(archive);
  }
  if (fs::exists(out)) open_up(out);
  fs::remove_all(out);
  dovrik_fuzz_require(rmdir(top.c_str()) == 0 || errno == ENOENT);
}
