// packs/files/archive_pack.h — the handlers of the archive tools, and the formats that they tell by
// a file's name.
#pragma once

#include <string>

#include "packs/pack_call.h"

enum dovrik_archive_family_t { DOVRIK_ARCHIVE_ZIP, DOVRIK_ARCHIVE_7Z, DOVRIK_ARCHIVE_TAR };

struct dovrik_archive_format_t {
  const char* name;  // NULL for one that can't be written
  dovrik_archive_family_t family;
  int compression;  // of a tar archive
  const char* suffixes[2];
};

// By the suffix, in any case; by the exact name. NULL when there is none.
const dovrik_archive_format_t* dovrik_archive_format_from_path(std::string_view path);
const dovrik_archive_format_t* dovrik_archive_format_named(std::string_view name);

// "ZIP", "7z" or "TAR".
const char* dovrik_archive_family_title(dovrik_archive_family_t family);

// Normalises the path that the argument `key` holds and puts it to `check`; a step of a handler.
int dovrik_archive_resolve(const dovrik_pack_call_t& call, const char* tool, const char* key,
                           const char* written, int (*check)(const char*, const char**),
                           std::string* path);

// What a call has left out or changed for one reason.
class dovrik_archive_left_out_t {
 public:
  bool unless(bool allowed, const std::string& name);  // returns `allowed`
  size_t count() const { return count_; }
  // Further lines for the result, "VERB COUNT WHY:" and the names; or "".
  std::string note(const char* why, const char* verb = "Left out") const;

 private:
  size_t count_ = 0;
  std::string names_;
};

int dovrik_tool_archive_create(const dovrik_pack_call_t& call);
int dovrik_tool_archive_extract(const dovrik_pack_call_t& call);
int dovrik_tool_archive_list(const dovrik_pack_call_t& call);
