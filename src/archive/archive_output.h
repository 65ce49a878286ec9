// archive/archive_output.h — the file that an archive is written to. It is a sibling of the target,
// "TARGET.tmp.PID", until it is complete; devices and pipes are written in place.
#pragma once

#include <sys/stat.h>

#include "platform/fileio.h"
#include "platform/shim.h"

class dovrik_archive_output_t {
 public:
  dovrik_archive_output_t() = default;
  dovrik_archive_output_t(const dovrik_archive_output_t&) = delete;
  dovrik_archive_output_t& operator=(const dovrik_archive_output_t&) = delete;
  ~dovrik_archive_output_t() { abort(); }

  // A link is followed, and an old target passes on its mode and owner. The working directory may
  // change afterwards.
  int open(const char* path);
  // Writes in place to a copy of the descriptor.
  int open(int fd);

  int fd() const { return sibling_.open ? fileno(sibling_.file) : direct_.get(); }  // or -1

  // Is this the archive, old or new? It must not be packed into itself.
  bool is_itself(const struct stat& file) const;

  int commit();
  void abort();  // the target stays as it was

 private:
  dovrik_atomic_writer_t sibling_ = {};
  dovrik_fd_t direct_;
  struct stat old_ = {}, new_ = {};
};
