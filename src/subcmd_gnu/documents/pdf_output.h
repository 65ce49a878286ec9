// subcmd_gnu/documents/pdf_output.h — the file that a PDF command writes. It takes the place of an
// old one only when it is complete; devices and pipes are written directly, links are followed.
// Results are 0 or a negative errno.
#pragma once

#include "subcmd_gnu/command.h"

// Whether writing `output` would destroy `input`, which may be NULL, or "-" for standard input.
// Says so if it would.
bool dovrik_pdf_output_clashes(const dovrik_command_t& command, const char* output,
                               const char* input);

class dovrik_pdf_output_t {
 public:
  int open(const char* path);
  int write(std::string_view bytes);  // a failure may show only later, and sticks
  int commit();

  bool is_stdout() const { return is_stdout_; }  // by whatever name

 private:
  dovrik_command_writer_t& out() { return device_ ? direct_ : replacement_.out(); }

  dovrik_command_replacement_t replacement_;
  dovrik_fd_t device_;
  dovrik_command_writer_t direct_;
  bool is_stdout_ = false;
};
