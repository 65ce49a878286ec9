// subcmd_gnu/documents/pdf_command.h — what the PDF commands share: options that are whole words
// ("-layout"), opening the file, the range of pages, and failures with their reason.
#pragma once

#include <initializer_list>
#include <vector>

#include "pdf/file/pdf_doc.h"
#include "subcmd_gnu/command.h"

// An option sets `flag` or takes the next argument as `value`.
struct dovrik_pdf_option_t {
  dovrik_pdf_option_t(const char* name, bool* flag) : name(name), flag(flag) {}
  dovrik_pdf_option_t(const char* name, const char** value) : name(name), value(value) {}

  const char* name;
  bool* flag = nullptr;
  const char** value = nullptr;
};

// Reads the arguments after argv[word], the command's name; all after "--" are operands. Returns
// -1 to go on, or the exit code once it has answered "-h", "--help" or a mistake with the usage
// text.
int dovrik_pdf_command_parse(const dovrik_command_t& command, const char* usage, int argc,
                             char** argv, int word,
                             std::initializer_list<dovrik_pdf_option_t> options,
                             std::vector<const char*>* operands, bool operand_optional = false);

// Tells the user that the operands after the first `used` play no part.
void dovrik_pdf_command_ignore(const dovrik_command_t& command,
                               const std::vector<const char*>& operands, size_t used);

// Whether writing `output` would destroy `input`, which may be NULL, or "-" for standard input.
// Says so if it would.
bool dovrik_pdf_output_clashes(const dovrik_command_t& command, const char* output,
                               const char* input);

// Says the library's reason for `rc`.
void dovrik_pdf_command_explain(const dovrik_command_t& command, int rc);

// Says the formatted line and explains `rc` in a second one. Returns 1.
int dovrik_pdf_command_fail(const dovrik_command_t& command, int rc, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// Opens the file, and unlocks it when there is a password. Says why not and returns NULL.
dovrik_pdf_doc_ptr_t dovrik_pdf_command_open(const dovrik_command_t& command, const char* path,
                                             const char* password);

// The values of "-f" and "-l", NULL where not given.
struct dovrik_pdf_range_t {
  const char* first = nullptr;
  const char* last = nullptr;

  bool check(const dovrik_command_t& command) const;  // false once it has said what is wrong
  size_t begin(size_t page_count) const;              // page indexes, the end exclusive
  size_t end(size_t page_count) const;
};
