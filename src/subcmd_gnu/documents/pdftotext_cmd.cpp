// pdftotext, pdftomd, pdftohtml: the text of a PDF's pages on standard output.
#include "base/utf8.h"
#include "pdf/text/pdf_text.h"
#include "subcmd_gnu/documents/pdf_command.h"

namespace {

constexpr char text_usage[] =
    R"(usage: dovrik pdftotext [-layout] [-raw] [-nopgbrk]
          [-eol unix|dos|mac] [-enc NAME]
          [-f FIRST] [-l LAST] [-pwd PASSWORD] FILE
  Extract plain text from FILE.pdf to stdout.
  -f FIRST      1-based first page to extract (default: 1).
  -l LAST       1-based last page to extract (default: last page).
  -layout       preserve layout (column-aware) text extraction.
  -raw          raw stream-order text (no line-break heuristics).
  -nopgbrk      suppress the form-feed page separator.
  -eol MODE     end-of-line convention: unix (\n, default),
                dos (\r\n), or mac (\r).
  -enc NAME     output encoding: UTF-8 (default) or Latin-1
                (ISO-8859-1); other names warn and use UTF-8.
  -pwd PASSWORD password for encrypted PDF (empty for no password).

)";

constexpr char markdown_usage[] =
    R"(usage: dovrik pdftomd [-f FIRST] [-l LAST] [-pwd PASSWORD] FILE
  Extract text from FILE.pdf as Markdown to stdout.
  -f FIRST   First page (1-based, default 1)
  -l LAST    Last page (1-based, default last)
  -pwd PASSWORD password for encrypted PDF (empty for no password).

)";

constexpr char html_usage[] =
    R"(usage: dovrik pdftohtml [-f FIRST] [-l LAST] [-pwd PASSWORD] FILE
  Extract text from FILE.pdf as an HTML fragment to stdout.
  Each non-blank line is wrapped in <p> tags; special characters
  are escaped.  No <html>/<body> wrapper -- the caller assembles
  the document.
  -f FIRST   First page (1-based, default 1)
  -l LAST    Last page (1-based, default last)
  -pwd PASSWORD password for encrypted PDF (empty for no password).

)";

// The settings with which the three commands share print_pages. Command, format and separator are
// given by position where a call_t is built, so the order of these first members matters.
struct call_t {
  dovrik_command_t command;
  const char* format;
  std::string_view separator;  // between pages
  // Written after every line, the last one included. The page separator is written as it is and
  // does not follow -eol.
  std::string_view line_end = "\n";
  bool latin1 = false;
  dovrik_pdf_range_t range = {};
  const char* password = nullptr;
  std::vector<const char*> operands = {};
};

void print_line(const call_t& call, std::string_view line) {
  dovrik_fd_writer_t& out = dovrik_command_stdout();
  // In Latin-1 mode the loop uses up the whole line, so the write below has nothing left to do. In
  // UTF-8 mode the loop is skipped and the bytes go out unchanged.
  while (call.latin1 && !line.empty()) {
    uint32_t code_point;
    // The decoder returns how many bytes it used; the loop relies on that being at least one.
    line.remove_prefix(dovrik_utf8_decode(line.data(), line.size(), &code_point));
    // Latin-1 bytes equal the first 256 code points, so é (U+00E9) becomes the byte E9, while €
    // (U+20AC) has none and becomes '?'.
    out.put(code_point < 256 ? static_cast<char>(code_point) : '?');
  }
  out.write(line);
  out.write(call.line_end);
}

// Splits the text at newlines and gives each line the chosen ending. A final newline adds no empty
// line, and a last line without one still gets an ending.
void print_page(const call_t& call, std::string_view text) {
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    print_line(call, line);
    // The last line may have no newline to skip. For "ab" the line is 2 long, and removing 3
    // characters would run past the end, so the smaller number is taken.
    text.remove_prefix(std::min(text.size(), line.size() + 1));
  }
}

// The part common to all three commands, run once the options are parsed. Returns the exit status:
// 2 for a bad range, found before the file is opened, and 1 if the file cannot be opened.
int print_pages(const call_t& call) {
  const dovrik_command_t& command = call.command;
  if (!call.range.check(command)) return 2;
  dovrik_pdf_command_ignore(command, call.operands, 1);
  const dovrik_arena_scope_t arena;
  if (!arena) return command.fail("out of memory");
  const dovrik_pdf_doc_ptr_t doc =
      dovrik_pdf_command_open(command, call.operands[0], call.password);
  if (!doc) return 1;
  const auto fail = [&](size_t page, int rc) {
    return dovrik_pdf_command_fail(command, rc, "page %zu extract failed (rc=%d)", page, rc);
  };
  // No page has been reached yet, so the message carries page 0.
  if (const int rc = dovrik_pdf_check_unlocked(doc.get())) return fail(0, rc);

  const size_t count = dovrik_pdf_page_count(doc.get());
  // When -f lies past the last page the loop does not run, and the command ends without text but
  // also without an error.
  const size_t begin = call.range.begin(count), end = call.range.end(count);
  // Stops at the first output error, since extracting more pages would be wasted work.
  for (size_t page = begin; page < end && !dovrik_command_stdout().error(); page++) {
    char* text;
    if (const int rc = dovrik_pdf_page_text(doc.get(), page, call.format, arena, &text))
      return fail(page, rc);
    // Written ahead of every page but the first one printed, so none trails at the end. The
    // comparison is with begin, not 0, because -f may start later.
    if (page != begin) dovrik_command_stdout().write(call.separator);
    print_page(call, text);
    // The page text was requested from the arena, so it must not be used after this. Resetting for
    // each page keeps memory from growing with the length of the document.
    dovrik_arena_reset(arena);
  }
  // A remark about the text, given after the pages; it does not change the exit status.
  if (const std::string note = dovrik_pdf_text_note(doc.get()); !note.empty())
    command.say("%s", note.c_str());
  return command.finish(0);
}

// Takes call by value, because the option table needs the address of its fields and the callers
// pass a temporary.
int run_plainly(call_t call, const char* usage, int argc, char** argv, int word) {
  const int code = dovrik_pdf_command_parse(
      call.command, usage, argc, argv, word,
      {{"-f", &call.range.first}, {"-l", &call.range.last}, {"-pwd", &call.password}},
      &call.operands);
  return code >= 0 ? code : print_pages(call);
}

int dovrik_cmd_pdftotext_main(const dovrik_cli_options_t*, int argc, char** argv, int word) {
  call_t call = {{"pdftotext", 1}, "text", "\f"};
  bool layout = false, raw = false, no_breaks = false;
  const char *eol = "unix", *encoding = "UTF-8";
  const int code = dovrik_pdf_command_parse(call.command, text_usage, argc, argv, word,
                                            {{"-f", &call.range.first},
                                             {"-l", &call.range.last},
                                             {"-pwd", &call.password},
                                             {"-layout", &layout},
                                             {"-raw", &raw},
                                             {"-nopgbrk", &no_breaks},
                                             {"-eol", &eol},
                                             {"-enc", &encoding}},
                                            &call.operands);
  if (code >= 0) return code;
  // With both options given, -layout wins.
  if (layout || raw) call.format = layout ? "layout" : "raw";
  if (no_breaks) call.separator = "";

  // As views these compare by content; comparing the bare pointers would not.
  const std::string_view mode = eol, name = encoding;
  // A wrong -eol stops the command before the file is touched, whereas an unknown -enc below only
  // warns and goes on in UTF-8.
  if (mode != "unix" && mode != "dos" && mode != "mac") {
    call.command.say("invalid -eol '%s'", eol);
    return 2;
  }
  if (mode != "unix") call.line_end = mode == "dos" ? "\r\n" : "\r";
  // Only these spellings count. Another mix of capitals, such as "LATIN-1", gets the warning and
  // UTF-8.
  call.latin1 =
      name == "Latin-1" || name == "latin-1" || name == "ISO-8859-1" || name == "iso-8859-1";
  if (!call.latin1 && name != "UTF-8" && name != "utf-8")
    call.command.say("unsupported -enc '%s' (using UTF-8)", encoding);
  return print_pages(call);
}

int dovrik_cmd_pdftomd_main(const dovrik_cli_options_t*, int argc, char** argv, int word) {
  // The separator opens with a newline to leave a blank line above the rule. Directly under text,
  // Markdown would read "---" as the mark of a heading.
  return run_plainly({{"pdftomd", 1}, "markdown", "\n---\n\n"}, markdown_usage, argc, argv, word);
}

int dovrik_cmd_pdftohtml_main(const dovrik_cli_options_t*, int argc, char** argv, int word) {
  return run_plainly({{"pdftohtml", 1}, "html", ""}, html_usage, argc, argv, word);
}

}  // namespace

DOVRIK_SUBCMD(pdftotext) = {
    .name = "pdftotext", .help = text_usage, .main = dovrik_cmd_pdftotext_main};
DOVRIK_SUBCMD(pdftomd) = {
    .name = "pdftomd", .help = markdown_usage, .main = dovrik_cmd_pdftomd_main};
DOVRIK_SUBCMD(pdftohtml) = {
    .name = "pdftohtml", .help = html_usage, .main = dovrik_cmd_pdftohtml_main};
