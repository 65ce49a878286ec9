// One input for the three readers, each of which knows its own by the first bytes. Members are
// unpacked for real, and nothing lands beside their folder.
#include <sys/mman.h>
#include <unistd.h>

#include <filesystem>

#include "archive/archive_7z.h"
#include "archive/archive_tar.h"
#include "archive/archive_zip.h"
#include "fuzz.h"

DOVRIK_FUZZ(input) {
  namespace fs = std::filesystem;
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
  fs::remove_all(out);
  dovrik_fuzz_require(rmdir(top.c_str()) == 0 || errno == ENOENT);
}
