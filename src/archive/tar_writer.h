// archive/tar_writer.h — writes ustar archives in one pass, compressing on the way. Names and
// numbers that a header has no room for become PAX records.
//
// One open, any number of adds, then finalize or abort. Until finalize has succeeded the target is
// as it was, unless it is a device or a pipe; a writer that just dies aborts.
#pragma once

#include <optional>

#include "archive/archive.h"
#include "archive/archive_walk.h"
#include "archive/tar_stream.h"
#include "platform/output_file.h"

struct dovrik_tar_writer_t {
  // What every member gets. Otherwise it has its own permission bits and time, and belongs to 0.
  struct overrides_t {
    uint32_t uid = 0, gid = 0;
    std::string uname, gname;
    std::optional<uint32_t> mode;
    std::optional<int64_t> mtime;
  } overrides;

  int is_open = 0;
  int status = 0;  // a failed write or an interrupt, after which nothing more can be added
  dovrik_output_file_t output;

  dovrik_arena_scope_t arena;
  dovrik_sink_t* sink = nullptr;
  uint8_t* buffer = nullptr;
  size_t used = 0;
  std::optional<uint64_t> appends_at;

  ~dovrik_tar_writer_t();
};

// A `kind` that is no dovrik_tar_compression_t is DOVRIK_ERR_ARCHIVE_METHOD.
int dovrik_tar_writer_open(dovrik_tar_writer_t* w, const char* path, int kind);
int dovrik_tar_writer_open_fd(dovrik_tar_writer_t* w, int fd, int kind);
// Takes the kind from the last suffix: .gz, .bz2, .Z, .taz, .xz, .txz or .zst.
int dovrik_tar_writer_open_auto(dovrik_tar_writer_t* w, const char* path);
// Goes on after the last member, in place; `visit` and the errors as for dovrik_tar_find_end.
int dovrik_tar_writer_open_append(dovrik_tar_writer_t* w, const char* path,
                                  const std::function<void(const dovrik_tar_entry_t&)>& visit = {});

// A file, a symbolic link, or a folder without what is in it; other kinds are
// DOVRIK_ERR_ARCHIVE_METHOD. The archive itself is passed over. A file that can't be opened leaves
// no trace; one that can't be read to its end, or has shrunk (-ENODATA), is filled up with zeros.
// The archive stays sound in both cases.
int dovrik_tar_add_item(dovrik_tar_writer_t* w, const dovrik_archive_item_t& item);

// The same by paths; -22 for the wrong kind. Only add_symlink does not follow a link. add_path adds
// a whole tree but for what has no place in an archive, and stops at the first error; add_dir a
// folder that need not exist.
int dovrik_tar_add_file(dovrik_tar_writer_t* w, const char* member_name, const char* fs_path);
int dovrik_tar_add_symlink(dovrik_tar_writer_t* w, const char* member_name, const char* fs_path);
int dovrik_tar_add_path(dovrik_tar_writer_t* w, const char* fs_path, const char* member_name);
int dovrik_tar_add_dir(dovrik_tar_writer_t* w, const char* member_name);

// Copies whole members of another, uncompressed archive as they are.
int dovrik_tar_add_range(dovrik_tar_writer_t* w, int fd, uint64_t start, uint64_t end);

int dovrik_tar_writer_finalize(dovrik_tar_writer_t* w);  // aborts when it fails
void dovrik_tar_writer_abort(dovrik_tar_writer_t* w);
