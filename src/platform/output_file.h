// platform/output_file.h — a file that the user has named for a result, an archive or a picture
// say. It is a sibling of the target until it is complete; devices and pipes are written in place.
// Results are 0 or a negative errno.
#pragma once

#include <sys/stat.h>

#include "platform/fileio.h"
#include "platform/shim.h"

class dovrik_output_file_t {
 public:
  dovrik_output_file_t() = default;
  dovrik_output_file_t(const dovrik_output_file_t&) = delete;
  dovrik_output_file_t& operator=(const dovrik_output_file_t&) = delete;
  ~dovrik_output_file_t() { abort(); }

  // A link is followed, and an old target passes on its mode and owner. The working directory may
  // change afterwards.
  int open(const char* path);
  // Writes in place to a copy of the descriptor.
  int open(int fd);

  int fd() const { return sibling_.open ? fileno(sibling_.file) : direct_.get(); }  // or -1

  // Is this the target, old or new? An archive must not be packed into itself.
  bool is_itself(const struct stat& file) const;

  int commit();
  void abort();  // the target stays as it was

 private:
  dovrik_atomic_writer_t sibling_ = {};
  dovrik_fd_t direct_;
  struct stat old_ = {}, new_ = {};
};
