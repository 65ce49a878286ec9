// archive/zip_writer.h — writes ZIP files of stored members, without ZIP64: at most 65,535 members
// (DOVRIK_ERR_ARCHIVE_LIMIT) and less than 4 GiB (DOVRIK_ERR_ARCHIVE_IO).
//
// One open, any number of adds, then finalize or abort. Until finalize has succeeded the target is
// as it was; a writer that just dies aborts. An add that fails leaves no member.
#pragma once

#include "archive/archive.h"
#include "archive/archive_walk.h"
#include "platform/output_file.h"

struct dovrik_zip_writer_t {
  dovrik_output_file_t output;
  uint64_t end = 0;  // of the last member
  uint32_t count = 0;
  std::string directory;
  bool finalized = false;        // adds are -1 then
  const char* reason = nullptr;  // static words for the last DOVRIK_ERR_ARCHIVE_IO
};

int dovrik_zip_writer_open(dovrik_zip_writer_t* w, const char* path);
// Writes in place, to a copy of the descriptor, which must allow seeking.
int dovrik_zip_writer_open_fd(dovrik_zip_writer_t* w, int fd);

// A file, or a folder without what is in it; links and other kinds are DOVRIK_ERR_ARCHIVE_METHOD.
// The archive itself is passed over.
int dovrik_zip_writer_add_item(dovrik_zip_writer_t* w, const dovrik_archive_item_t& item);

// The same by paths: a file, also behind a link; and a folder that need not exist, whose name ends
// with "/". A name above 65,535 bytes is -22.
int dovrik_zip_writer_add_file(dovrik_zip_writer_t* w, const char* name, const char* path);
int dovrik_zip_writer_add_dir(dovrik_zip_writer_t* w, const char* name);

int dovrik_zip_writer_finalize(dovrik_zip_writer_t* w);  // aborts when it fails
void dovrik_zip_writer_abort(dovrik_zip_writer_t* w);
