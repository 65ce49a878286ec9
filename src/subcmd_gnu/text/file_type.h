// subcmd_gnu/text/file_type.h — tells what a file is by its first bytes.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

constexpr size_t DOVRIK_FILE_SAMPLE_BYTES = 512;

struct dovrik_file_type_t {
  std::string description;
  const char* mime = "application/octet-stream";
  const char* encoding = "binary";
};

// Gives up to `len` bytes from a place in the file; none from beyond its end.
using dovrik_file_read_fn = std::function<std::string(uint64_t offset, size_t len)>;

// Looks at a sample from the start, and for programs at the headers that it points to.
dovrik_file_type_t dovrik_file_classify(const dovrik_file_read_fn& read);
