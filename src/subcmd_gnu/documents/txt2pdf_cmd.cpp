// txt2pdf: plain text as a PDF file.
#include <cmath>
#include <cstdlib>

#include "base/buffer.h"
#include "base/split.h"
#include "pdf/write/pdf_typeset.h"
#include "platform/output_file.h"
#include "subcmd_gnu/documents/pdf_command.h"

namespace {

constexpr dovrik_command_t command = {"txt2pdf", 1};

constexpr char usage[] = R"(usage: dovrik txt2pdf [-o OUT.pdf] [-font TTF] [-title T]
                      [-author A] [-producer P] [-pagesize SIZE]
                      [-fontsize N] [-margin N] [-leading N]
                      [FILE]
  Read text from FILE (or stdin) and write a PDF to OUT.pdf
  (default: out.pdf).  Input is paginated to fit the page geometry.
  -font TTF embeds the caller-supplied TrueType font as a subset
  (enables CJK/non-Latin; without it non-Latin chars become '?').
  -title/-author/-producer set /Info metadata.  -pagesize SIZE
  sets the page geometry: letter (default), a4, legal, or WxH
  (points, e.g. 595x842).  -fontsize N sets the font size in
  points (default 12).  -margin N sets the page margin in points
  (default 50).  -leading N sets the line leading in points
  (default: font_size * 1.2).
)";

// The options as typed, together with the page geometry that read_geometry works out from them.
// Sizes stay text until then, so the defaults pass the same checks as values from the command
// line.
struct call_t {
  const char *output = "out.pdf", *font_path = nullptr;
  const char *title = nullptr, *author = nullptr, *producer = nullptr;
  // A leading of "0" means that none was chosen; write_file then derives it from the font size.
  const char *page_size = "letter", *font_size = "12", *margin = "50", *leading = "0";
  std::vector<const char*> operands;
  dovrik_pdf_geometry_t page;
};

// -1 for what is no number.
double points(const char* text) {
  char* end;
  const double value = strtod(text, &end);
  // Refuses text with no number, text with something after it such as "12pt", and the "inf" and
  // "nan" that strtod accepts. A real negative number may pass, but callers refuse those as well,
  // so -1 needs no separate check.
  return end != text && !*end && std::isfinite(value) ? value : -1;
}

// False once it has said what is wrong.
bool read_geometry(call_t* call) {
  // Each step of the chain stores its value and then tests it, and the first failure ends it with
  // one message. has_room comes last because it needs the finished geometry. A margin of 0 is
  // allowed, a font size of 0 is not.
  dovrik_pdf_geometry_t& page = call->page;
  if (!page.set_page_size(call->page_size))
    command.say("invalid -pagesize '%s'", call->page_size);
  else if ((page.font_size = points(call->font_size)) <= 0)
    command.say("-fontsize must be > 0");
  else if ((page.margin = points(call->margin)) < 0)
    command.say("-margin must be >= 0");
  else if ((page.leading = points(call->leading)) < 0)
    command.say("-leading must be >= 0");
  else if (!page.has_room())
    command.say("the margins leave no room for text");
  else
    return true;
  return false;
}

// The buffer grows in place, so a pipe costs no more memory than a file.
int read_input(const char* path, dovrik_buffer_t* text) {
  dovrik_command_reader_t reader;
  if (const int rc = reader.open(path)) return rc;
  char block[65536];
  ssize_t size;
  // Ends at the end of input, on a read error or when the buffer could not grow.
  while ((size = reader.read(block, sizeof block)) > 0 && !text->failed())
    text->append({block, static_cast<size_t>(size)});
  // A failed buffer comes first, since size may then still be a positive count. Otherwise size is
  // 0 or the negative error of the last read.
  return text->failed() ? -ENOMEM : static_cast<int>(size);
}

// Reads the whole font, up to the size limit, and parses its directory. The caller owns both
// results and keeps the bytes for as long as the font is in use.
int read_font(const char* path, std::string* bytes, dovrik_ttf_font_t* font) {
  dovrik_command_reader_t reader;
  int rc = reader.open(path);
  if (rc || (rc = reader.read_all(bytes, dovrik_ttf_size_limit))) return rc;
  return dovrik_ttf_parse_directory(*bytes, font);
}

// Sends the text through the PDF writer into the output file. Every failure returns before the
// commit, which comes only after the writer has finished.
int write_file(const call_t& call, std::string_view text, const dovrik_ttf_font_t* font) {
  dovrik_output_file_t output;
  // The writer hands its bytes to this function and learns of a failed write from the result. It
  // refers to output, which therefore has to outlive the writer.
  const auto write = [&](std::string_view bytes) {
    output.out().write(bytes);
    return output.out().error();
  };
  dovrik_pdf_writer_t* writer = nullptr;
  int rc = output.open(call.output);
  if (rc || (rc = dovrik_pdf_writer_open(&writer, write)))
    return dovrik_pdf_command_fail(command, rc, "cannot open '%s' (rc=%d)", call.output, rc);
  // Frees the writer on every return from here on. Declared after output, it is destroyed before
  // it.
  const dovrik_pdf_writer_ptr_t owner(writer);
  const dovrik_pdf_geometry_t& page = call.page;
  dovrik_pdf_writer_set_geometry(writer, page.width, page.height, page.margin);
  // With no leading chosen, a 12 point font gets 14.4 points.
  dovrik_pdf_writer_set_font(writer, page.font_size,
                             page.leading > 0 ? page.leading : 1.2 * page.font_size);
  dovrik_pdf_writer_set_info(writer, call.title, call.author, call.producer);
  // The body runs at least once, so empty input still makes a PDF with a page. A form feed at the
  // end, alone or followed by one newline, adds no blank page: after "a" the rest of "a\f\n" is
  // just "\n", and the loop ends.
  do {
    const std::string_view part = dovrik_take_until(&text, '\f');
    if ((rc = dovrik_pdf_writer_add_page_text_font(writer, part, font)))
      return dovrik_pdf_command_fail(command, rc, "page %zu write failed (rc=%d)",
                                     dovrik_pdf_writer_page_count(writer), rc);
  } while (!text.empty() && text != "\n" && text != "\r\n");
  // finalize may still send bytes through write, so it has to succeed before the file is
  // committed.
  if ((rc = dovrik_pdf_writer_finalize(writer)) || (rc = output.commit()))
    return dovrik_pdf_command_fail(command, rc, "finalize failed (rc=%d)", rc);
  // Not said when the PDF itself goes to standard output, where this line would end up among its
  // bytes.
  if (!dovrik_output_is_stdout(call.output))
    dovrik_command_stdout().format("Created %s (%zu page(s))\n", call.output,
                                   dovrik_pdf_writer_page_count(writer));
  // Characters that the font could not show are reported, but the file stands and the command does
  // not fail.
  if (const std::string lost = dovrik_pdf_writer_lost(writer); !lost.empty())
    command.say("%s; name one that has them with -font", lost.c_str());
  return command.finish(0);
}

int dovrik_cmd_txt2pdf_main(const dovrik_cli_options_t*, int argc, char** argv, int word) {
  call_t call;
  const int code = dovrik_pdf_command_parse(command, usage, argc, argv, word,
                                            {{"-o", &call.output},
                                             {"-font", &call.font_path},
                                             {"-title", &call.title},
                                             {"-author", &call.author},
                                             {"-producer", &call.producer},
                                             {"-pagesize", &call.page_size},
                                             {"-fontsize", &call.font_size},
                                             {"-margin", &call.margin},
                                             {"-leading", &call.leading}},
                                            &call.operands, true);
  if (code >= 0) return code;
  dovrik_pdf_command_ignore(command, call.operands, 1);
  // Without an operand the input is "-", for standard input.
  const char* input = call.operands.empty() ? "-" : call.operands[0];
  // Done before anything is read or the output is opened, so that writing cannot destroy the text
  // or the font it is made from.
  if (!read_geometry(&call) || dovrik_pdf_output_clashes(command, call.output, input) ||
      dovrik_pdf_output_clashes(command, call.output, call.font_path))
    return 2;

  // Declared here so that the font data lasts until write_file returns.
  std::string font_bytes;
  dovrik_ttf_font_t font;
  if (const int rc = call.font_path ? read_font(call.font_path, &font_bytes, &font) : 0)
    return dovrik_pdf_command_fail(command, rc, "cannot open '%s' (rc=%d)", call.font_path, rc);
  // The input is read to its end before write_file opens the output, so unreadable input leaves an
  // existing output file alone.
  dovrik_buffer_t text;
  if (const int rc = read_input(input, &text))
    return dovrik_pdf_command_fail(command, rc, "cannot read input (%s)",
                                   strcmp(input, "-") ? input : "stdin");
  // A null font tells the writer that none was supplied; the local font object is then left
  // unparsed.
  return write_file(call, text.view(), call.font_path ? &font : nullptr);
}

}  // namespace

DOVRIK_SUBCMD(txt2pdf) = {.name = "txt2pdf", .help = usage, .main = dovrik_cmd_txt2pdf_main};
