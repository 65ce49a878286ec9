// archive/archive_7z_header.h — parses the header of a 7z archive, for archive_7z.cpp.
//
// A header is a tree of properties, each led by an id. It describes the packed streams, the folders
// that decode them, how what comes out is cut into members, and the members' names. Mostly it is
// packed itself, and the file then holds only an "encoded header" that describes that one folder.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "archive/archive_7z.h"

struct dovrik_7z_folder_t {
  uint64_t method = 0;
  uint8_t properties[5] = {};  // the first ones: no known coder has more
  size_t property_count = 0;
  uint64_t packed_offset = 0, packed_size = 0;  // from the end of the signature header
  uint64_t size = 0;
  std::optional<uint32_t> crc;
  uint64_t member_count = 1;
};

struct dovrik_7z_header_t {
  bool is_encoded = false;  // then there is one folder, which holds the true header
  std::vector<dovrik_7z_folder_t> folders;
  std::span<dovrik_7z_entry_t> entries;  // in the arena
};

int dovrik_7z_parse_header(std::string_view bytes, dovrik_arena_t* arena, dovrik_7z_header_t* out);
