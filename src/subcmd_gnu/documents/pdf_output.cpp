/*
 * Routes a PDF command's output: open() picks a replacement file or a direct descriptor, write()
 * feeds the chosen one, and commit() finishes it and reports late errors.
 */
#include "subcmd_gnu/documents/pdf_output.h"

#include <fcntl.h>

#include <climits>
#include <cstdlib>

bool dovrik_pdf_output_clashes(const dovrik_command_t& command, const char* output,
                               const char* input) {
  struct stat written, read;
  if (!output || !input || stat(output, &written) != 0 || !S_ISREG(written.st_mode)) return false;
  if ((strcmp(input, "-") ? stat(input, &read) : fstat(STDIN_FILENO, &read)) != 0) return false;
  if (written.st_dev != read.st_dev || written.st_ino != read.st_ino) return false;
  command.say("'%s' is both input and output", output);
  return true;
}

int dovrik_pdf_output_t::open(const char* path) {
  struct stat info, standard;
  // An empty path also yields ENOENT, but must not create a file.
  if (stat(path, &info) != 0) return errno == ENOENT && *path ? replacement_.open(path) : -errno;
  is_stdout_ = fstat(STDOUT_FILENO, &standard) == 0 && standard.st_dev == info.st_dev &&
               standard.st_ino == info.st_ino;
  if (S_ISREG(info.st_mode) && !is_stdout_) {
    char real[PATH_MAX];
    // Resolving links first replaces their target, not the link. The access test keeps a
    // write-protected file from being replaced.
    return realpath(path, real) && access(real, W_OK) == 0 ? replacement_.open(real) : -errno;
  }
  // Standard output is duplicated so that commit() can close its descriptor and leave the original
  // open.
  device_.reset(is_stdout_ ? fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 0)
                           : ::open(path, O_WRONLY | O_NOCTTY | O_CLOEXEC));
  direct_ = dovrik_command_writer_t(device_.get());
  return device_ ? 0 : -errno;
}

int dovrik_pdf_output_t::write(std::string_view bytes) {
  out().write(bytes);
  return out().error();
}

int dovrik_pdf_output_t::commit() {
  if (!device_) return replacement_.commit();
  if (const int rc = direct_.flush()) return rc;
  // Released first, so that device_ doesn't close it again.
  return close(device_.release()) == 0 ? 0 : -errno;
}
