// platform/output_file.h — a file that a command writes: a result that the user has named, or the
// successor of an input. It is a temporary sibling of the target until the commit gives it the
// name. Without a commit the temporary is removed, also when SIGINT, SIGQUIT, SIGTERM, SIGHUP,
// SIGPIPE or SIGXFSZ ends the process. Any thread may have some. Results are 0 or a negative errno.
#pragma once

#include <sys/stat.h>

#include <cerrno>
#include <optional>
#include <string>
#include <string_view>

#include "platform/fd_writer.h"
#include "platform/shim.h"

// Whether `path` is where standard output goes, by whatever name. "-" is one, "./-" a file.
bool dovrik_output_is_stdout(const char* path);

class dovrik_output_file_t {
 public:
  dovrik_output_file_t() = default;
  dovrik_output_file_t(const dovrik_output_file_t&) = delete;
  dovrik_output_file_t& operator=(const dovrik_output_file_t&) = delete;
  ~dovrik_output_file_t() { abort(); }

  // For a name that the user gave. A link is followed unless it leads nowhere, and an old file must
  // be writable. Devices, pipes and "/dev/fd/N" are written in place, standard output and error
  // from where they stand. The working directory may change afterwards, if it can be reached by its
  // name.
  int open(const char* path);

  // Writes in place to a copy of the descriptor.
  int open(int fd);

  // For the very entry `target`, existing or not: a link is replaced, not followed. -EISDIR or
  // -EINVAL for a folder, device, pipe or socket. The temporary is "TARGET.dovrik-tmp-PID", or
  // TARGET and `suffix`, whose closing "XXXXXX" is made unique; only its owner can read it.
  int replace(const std::string& target, std::string_view suffix = {});

  // Write through one of the two. A failure of out() shows on closing at the latest.
  dovrik_fd_writer_t& out() { return out_; }
  int fd() const { return fd_.get(); }  // or -1

  const std::string& temporary() const { return temporary_; }  // empty when written in place

  // Is this the target, old or new? An archive must not be packed into itself.
  bool is_itself(const struct stat& file) const;

  // A temporary inherits (platform/file_heritage.h) from the regular file that it replaces, else it
  // gets the mode of any new file. These choose another model, and its times too.
  void keep_mode_and_owner(const struct stat& model, std::string path);
  void keep_times(const struct stat& model);

  // Completes the file, so that a backup can be made before the commit. `durable` forces it to the
  // disk.
  int close(bool durable = false);

  // Closes, where that is still to do, and renames. Without `overwrite` an existing target is
  // -EEXIST. After a failure, as after abort, a target not written in place is as it was.
  int commit(bool overwrite = true);
  void abort();

 private:
  static void remove_all_and_die(int signal);
  int create_temporary(std::string name, bool make_unique);
  int start_writing();
  int apply_attributes();
  void forget_temporary();

  std::string target_, temporary_;
  dovrik_fd_t fd_;
  dovrik_fd_writer_t out_;
  int result_ = -EBADF;  // of closing
  struct stat old_ = {}, new_ = {};
  std::optional<struct stat> model_;
  std::string model_path_;
  timespec times_[2] = {};
  pid_t creator_ = 0;                      // a forked child leaves the temporary alone
  dovrik_output_file_t* older_ = nullptr;  // in the list of those with a temporary
};
