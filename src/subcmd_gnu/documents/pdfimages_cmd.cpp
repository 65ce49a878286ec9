// pdfimages: lists the pictures of a PDF, or writes them to files.
#include <climits>

#include "pdf/pdf_append.h"
#include "pdf/pictures/pdf_image.h"
#include "platform/output_file.h"
#include "subcmd_gnu/documents/pdf_command.h"

namespace {

constexpr dovrik_command_t command = {"pdfimages", 1};

constexpr char usage[] = R"(usage: dovrik pdfimages [-all] [-list] [-p]
                        [-f FIRST] [-l LAST] FILE [OUTDIR]
  Extract all images from FILE.pdf into OUTDIR
  (default: current directory).  Files are named
  dovrik_img_iIMG.EXT, or dovrik_img_pPAGE_iIMG.EXT with -p,
  where EXT is png or jpg.
  -all   JPEG (DCTDecode) images are extracted verbatim as .jpg
         (lossless); other images decode to .png.  Without -all
         every image is decoded and re-encoded as .png.
  -list  list image metadata (page, index) instead of extracting.
  -p     include the page number in output filenames.
  -f FIRST   First page (1-based, default 1)
  -l LAST    Last page (1-based, default last)
)";

// The options of one run, the open document and a running count. The parser fills the flags
// through pointers, and do_page takes the struct by pointer because it advances the count.
struct call_t {
  bool native = false, list = false, by_page = false;
  const char* folder = ".";
  dovrik_pdf_doc_ptr_t doc;
  // Counts the pictures met on all pages of the run, and numbers the files when -p is off. A
  // number taken from the page alone would start again at 0 on the next page and repeat names.
  size_t pictures = 0;  // so far
};

// Prints one row under the heading that main writes. Both page and index come in counted from 0,
// but only the page is shifted to count from 1.
void list_picture(const call_t& call, size_t page, size_t index,
                  const dovrik_pdf_image_ref_t& ref) {
  const dovrik_pdf_image_info_t info = dovrik_pdf_image_info(call.doc.get(), ref);
  // A negative width or height is shown as 0, and an empty colorspace as "image", so no column is
  // left blank.
  dovrik_command_stdout().format(
      "%5zu  %5zu  %6jd  %6jd  %s\n", page + 1, index, std::max<intmax_t>(info.width, 0),
      std::max<intmax_t>(info.height, 0), *info.colorspace ? info.colorspace : "image");
}

int save_picture(const call_t& call, size_t page, size_t index, const dovrik_pdf_image_ref_t& ref) {
  dovrik_pdf_image_file_t file;
  int rc = dovrik_pdf_image_extract(call.doc.get(), ref, call.native, &file);
  if (rc)
    return dovrik_pdf_command_fail(command, rc, "page %zu image %zu extract failed (rc=%d)", page,
                                   index, rc);
  // With page 2, index 0 and three pictures already met, the name ends in "_i003" without -p and
  // in "_p003_i000" with it. The extension is added as it stands, so it has to bring its own dot.
  std::string name = std::string(call.folder) + "/dovrik_img";
  if (call.by_page) dovrik_pdf_buf_appendf(&name, "_p%03zu", page + 1);
  dovrik_pdf_buf_appendf(&name, "_i%03zu%s", call.by_page ? index : call.pictures, file.extension);
  // PATH_MAX counts the closing null, so a name of exactly that length is already too long.
  if (name.size() >= PATH_MAX) return command.fail("output path too long for '%s'", call.folder);
  dovrik_output_file_t output;
  // A failed open skips both the write and the commit, and a failure of either open or commit ends
  // in the same message. The name is printed only once the commit has succeeded.
  if ((rc = output.open(name.c_str())) == 0) output.out().write(file.bytes);
  if (rc || (rc = output.commit()))
    return dovrik_pdf_command_fail(command, rc, "cannot write '%s'", name.c_str());
  dovrik_command_stdout().format("  %s\n", name.c_str());
  return 0;
}

// Handles one page and returns 0 or the gathered failure bits. A failure is remembered but does
// not stop the loop, so the remaining pictures and pages still get their turn.
int do_page(call_t* call, size_t page) {
  std::vector<dovrik_pdf_image_ref_t> refs;
  const int rc = dovrik_pdf_page_image_list(call->doc.get(), page, &refs);
  int code =
      rc ? dovrik_pdf_command_fail(command, rc, "page %zu extract failed (rc=%d)", page, rc) : 0;
  // Left out with -list, where it would break up the table.
  if (!call->list) dovrik_command_stdout().format("page %zu: %zu image(s)\n", page, refs.size());
  // The count moves on after a failed save too, so a number in a file name tells which picture it
  // was, not how many files were written.
  for (size_t i = 0; i < refs.size(); i++, call->pictures++) {
    if (call->list)
      list_picture(*call, page, i, refs[i]);
    else
      code |= save_picture(*call, page, i, refs[i]);
  }
  return code;
}

int dovrik_cmd_pdfimages_main(const dovrik_cli_options_t*, int argc, char** argv, int word) {
  call_t call;
  dovrik_pdf_range_t range;
  std::vector<const char*> operands;
  int code = dovrik_pdf_command_parse(command, usage, argc, argv, word,
                                      {{"-all", &call.native},
                                       {"-list", &call.list},
                                       {"-p", &call.by_page},
                                       {"-f", &range.first},
                                       {"-l", &range.last}},
                                      &operands);
  // A negative result means that the run should go on; anything else is already the exit status.
  if (code >= 0) return code;
  if (!range.check(command)) return 2;
  dovrik_pdf_command_ignore(command, operands, 2);
  // An empty OUTDIR keeps ".", since joining it with "/dovrik_img" would point at the root
  // directory.
  if (operands.size() > 1 && *operands[1]) call.folder = operands[1];
  if (!(call.doc = dovrik_pdf_command_open(command, operands[0], nullptr))) return 1;
  if (const int rc = dovrik_pdf_check_unlocked(call.doc.get())) {
    command.say("cannot open '%s' (rc=%d)", operands[0], rc);
    command.say("the file is encrypted, and pdfimages takes no password: decrypt it first");
    return 1;
  }

  // The column widths repeat those of the format in list_picture, so change both together.
  if (call.list) dovrik_command_stdout().write(" page  index   width  height  type\n");
  const size_t count = dovrik_pdf_page_count(call.doc.get());
  code = 0;
  // Pages are counted from 0 here and the end is exclusive. OR-ing the codes keeps an early
  // failure even when later pages succeed.
  for (size_t page = range.begin(count); page < range.end(count); page++)
    code |= do_page(&call, page);
  return command.finish(code);
}

}  // namespace

DOVRIK_SUBCMD(pdfimages) = {.name = "pdfimages", .help = usage, .main = dovrik_cmd_pdfimages_main};
