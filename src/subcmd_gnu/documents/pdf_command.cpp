/*
 * Gives the PDF commands a common front end. The parser fills the caller's variables through the
 * pointers in its option table and collects operands; the caller then opens the document and turns
 * -f and -l into page indexes. Messages go through the caller's command object, so they carry its
 * name, and failures add the library's reason.
 */
#include "subcmd_gnu/documents/pdf_command.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

namespace {

// Text without leading digits reads as 0, which check() refuses for -f and end() takes as no limit
// for -l.
long page_number(const char* text, long fallback) {
  return text ? strtol(text, nullptr, 10) : fallback;
}

}  // namespace

int dovrik_pdf_command_parse(const dovrik_command_t& command, const char* usage, int argc,
                             char** argv, int word,
                             std::initializer_list<dovrik_pdf_option_t> options,
                             std::vector<const char*>* operands, bool operand_optional) {
  const auto misuse = [&] {
    fputs(usage, stderr);
    return 2;
  };
  for (int i = word + 1; i < argc; i++) {
    const std::string_view argument = argv[i];
    // Compares the whole word, so "-layout" is one option and not a bundle of letters.
    const auto* option = std::find_if(options.begin(), options.end(),
                                      [&](const auto& known) { return known.name == argument; });
    if (!argument.starts_with('-')) {
      operands->push_back(argv[i]);
    } else if (argument == "--") {
      operands->insert(operands->end(), argv + i + 1, argv + argc);
      break;
    } else if (argument == "-h" || argument == "--help") {
      // Tested before the caller's table is used, so a command can't give -h or --help another
      // meaning.
      dovrik_command_stdout().write(usage);
      return command.finish(0);
    } else if (option == options.end()) {
      command.say("unknown option '%s'", argv[i]);
      return misuse();
    } else if (option->flag) {
      *option->flag = true;
    } else {
      // Takes the next argument as it stands, even if it begins with a dash. An option at the very
      // end has no value and gets the usage text.
      if (++i == argc) return misuse();
      *option->value = argv[i];
    }
  }
  return operands->empty() && !operand_optional ? misuse() : -1;
}

void dovrik_pdf_command_ignore(const dovrik_command_t& command,
                               const std::vector<const char*>& operands, size_t used) {
  for (size_t i = used; i < operands.size(); i++)
    command.say("ignoring extra operand '%s'", operands[i]);
}

bool dovrik_pdf_output_clashes(const dovrik_command_t& command, const char* output,
                               const char* input) {
  struct stat written, read;
  // A path that doesn't exist yet, a device or a pipe has no contents to lose.
  if (!output || !input || stat(output, &written) != 0 || !S_ISREG(written.st_mode)) return false;
  if ((strcmp(input, "-") ? stat(input, &read) : fstat(STDIN_FILENO, &read)) != 0) return false;
  // Device and inode together identify a file, so links and different spellings of a path are
  // caught too.
  if (written.st_dev != read.st_dev || written.st_ino != read.st_ino) return false;
  command.say("'%s' is both input and output", output);
  return true;
}

void dovrik_pdf_command_explain(const dovrik_command_t& command, int rc) {
  command.say("%s%s", dovrik_pdf_reason(rc), rc == DOVRIK_ERR_PDF_ENCRYPTED ? ": try -pwd ''" : "");
}

int dovrik_pdf_command_fail(const dovrik_command_t& command, int rc, const char* format, ...) {
  char line[4352];
  va_list args;
  va_start(args, format);
  vsnprintf(line, sizeof line, format, args);
  va_end(args);
  command.say("%s", line);
  dovrik_pdf_command_explain(command, rc);
  return 1;
}

dovrik_pdf_doc_ptr_t dovrik_pdf_command_open(const dovrik_command_t& command, const char* path,
                                             const char* password) {
  const dovrik_arena_scope_t arena;
  dovrik_pdf_doc_t* doc = nullptr;
  // Only NULL means no password. An empty one still takes the unlocking path, which is what the
  // hint "-pwd ''" relies on.
  const int rc = password ? dovrik_pdf_open_with_password(path, arena, password, &doc)
                          : dovrik_pdf_open(path, arena, &doc);
  if (!arena)
    command.say("out of memory");
  else if (rc == DOVRIK_ERR_PDF_PASSWORD)
    command.say("cannot open '%s' (wrong password)", path);
  else if (rc == DOVRIK_ERR_PDF_ENCRYPTED)
    dovrik_pdf_command_fail(command, rc, "cannot open '%s' (encrypted, unsupported algorithm)",
                            path);
  else if (rc)
    dovrik_pdf_command_fail(command, rc, "cannot open '%s' (rc=%d)", path, rc);
  return dovrik_pdf_doc_ptr_t(doc);
}

bool dovrik_pdf_range_t::check(const dovrik_command_t& command) const {
  if (page_number(first, 1) >= 1) return true;
  command.say("-f must be >= 1");
  return false;
}

size_t dovrik_pdf_range_t::begin(size_t page_count) const {
  // Turns a page number into an index: -f 3 gives 2. Capping makes a start beyond the last page an
  // empty range; check() must have passed first.
  return std::min<size_t>(page_number(first, 1) - 1, page_count);
}

size_t dovrik_pdf_range_t::end(size_t page_count) const {
  // The inclusive last page equals the exclusive end index: -f 3 -l 5 covers indexes 2 to 4.
  const long number = page_number(last, 0);
  return number > 0 ? std::min<size_t>(number, page_count) : page_count;
}
