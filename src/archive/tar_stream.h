// archive/tar_stream.h — reads a tar archive once from front to back, also from a pipe. Its
// compression is told by its first bytes.
//
//   dovrik_tar_stream_t stream;
//   int rc = stream.open(fd);
//   for (dovrik_tar_entry_t entry; rc >= 0 && (rc = stream.next(&entry)) > 0;) …
#pragma once

#include <optional>
#include <string>

#include "archive/archive_dest.h"
#include "archive/archive_input.h"
#include "archive/tar_format.h"

struct dovrik_tar_entry_t {
  const char* name;
  uint64_t size;
  uint32_t mode, uid, gid;
  int64_t mtime;
  char type;         // as stored; but every sparse file is 'S', and every folder '5'
  const char* link;  // or NULL
  // In the decoded archive: the member's first block, long names included; its own header; and the
  // block after its data.
  uint64_t start, offset, end;

  bool is_file() const { return type == '0' || type == 0 || type == '7'; }
  bool is_link() const { return type == '1' || type == '2'; }
  bool is_folder() const { return type == '5'; }
  bool is_label() const { return type == 'V'; }
  // Sparse files, devices, pipes and unknown kinds, which are not extracted.
  bool is_special() const { return !is_file() && !is_link() && !is_folder() && !is_label(); }
};

class dovrik_tar_stream_t {
 public:
  // Starts where the descriptor stands, which stays the caller's. A compressed archive that decodes
  // to more than `limit` bytes (0: any) ends with DOVRIK_ERR_ARCHIVE_LIMIT.
  int open(int fd, uint64_t limit = 0);
  dovrik_tar_compression_t kind() const { return kind_; }
  bool is_empty() const { return raw_->count == 0; }  // not one byte; it is read as no members

  // 1 with the next member, whose texts live until the next call. 0 at the end, once the checksums
  // of the compression were right. Or an error, which stays: DOVRIK_ERR_ARCHIVE_READ inside a
  // member, DOVRIK_ERR_ARCHIVE_IO inside a header, or the decoder's own.
  int next(dovrik_tar_entry_t* entry);
  int error() const { return status_ < 0 ? status_ : 0; }

  // Hands on the data of the member, once. The sink's errors don't stay.
  int copy_data(dovrik_sink_t* out);

  // Creates the member, as `entry` describes it; a special one is DOVRIK_ERR_ARCHIVE_METHOD.
  int extract(const dovrik_tar_entry_t& entry, dovrik_archive_dest_t* dest, bool preserve_times);
  // Ends the extraction of a whole archive. Compressed data counts only once its checksum, which
  // comes last, was right: until then no old file is replaced, and if the data proves damaged, the
  // new ones go too. Those of an archive that is merely cut stay.
  void begin_extraction(dovrik_archive_dest_t* dest) const;
  int end_extraction(dovrik_archive_dest_t* dest) const;

  // In a regular file that is not compressed: goes on at the member with this `start`.
  int seek(uint64_t start);
  // Where reading stands; after the end, where the members end.
  uint64_t position() const { return position_; }

 private:
  // What pseudo-members have said about the next member.
  struct overrides_t {
    std::optional<std::string> name, link, sparse_name;
    std::optional<int64_t> size, uid, gid, mtime;
    bool sparse = false;
  };

  int read_member(dovrik_tar_entry_t* entry);
  int read_header(dovrik_tar_header_t* header);
  int read_extension(const dovrik_tar_header_t& header, overrides_t* overrides);
  int read_sparse_map(const dovrik_tar_header_t& header);
  int skip(uint64_t len);
  int read_to_end();
  static bool parse_records(std::string_view text, overrides_t* overrides);

  dovrik_arena_scope_t arena_;
  dovrik_source_t* raw_ = nullptr;
  dovrik_source_t* in_ = nullptr;            // decoded
  dovrik_archive_range_t* range_ = nullptr;  // `in_`, when that can jump
  bool is_pipe_ = false;
  dovrik_tar_compression_t kind_ = DOVRIK_TAR_NONE;
  int status_ = -EINVAL;
  uint64_t origin_ = 0, position_ = 0;
  uint64_t data_left_ = 0, member_end_ = 0;
  std::string name_, link_;
};

// For changing an archive in a regular file: walks its headers and tells where the members end.
// DOVRIK_ERR_ARCHIVE_METHOD when it is compressed, DOVRIK_ERR_ARCHIVE_FORMAT when anything but
// zeros follows them. `visit` may be empty.
int dovrik_tar_find_end(int fd, uint64_t* end,
                        const std::function<void(const dovrik_tar_entry_t&)>& visit = {});
