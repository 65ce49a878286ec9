// pdf_convert, pdf_image_extract: the structure of a PDF, and its pictures.
#include <fcntl.h>

#include <cerrno>
#include <cstring>

#include "base/strutils.h"
#include "packs/documents/pdf_pack.h"
#include "pdf/convert/pdf_converter.h"
#include "pdf/convert/pdf_export.h"
#include "pdf/pdf_append.h"
#include "pdf/pictures/pdf_image.h"
#include "platform/data_dir.h"
#include "platform/fileio.h"
#include "platform/session_tmpdir.h"
#include "platform/shim.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"

namespace {

// Checked between pictures, so the sum can exceed it by the last one. The note about 1 GiB in
// dovrik_tool_pdf_image_extract has to change with it.
constexpr size_t written_cap = size_t{1} << 30;  // of the pictures of one call

// All arguments are checked before the PDF is opened, so a wrong word costs no parsing and a dry
// run answers without opening the document.
int dovrik_tool_pdf_convert(const dovrik_pack_call_t& call) {
  char path[DOVRIK_PATH_CAP];
  int rc = dovrik_pdf_pack_path(call, "pdf_convert", "path", dovrik_tools_path_check_proc, path);
  if (rc) return rc;
  // The fallback stands in for a missing key or a value that isn't a string. An empty string
  // counts as given and is passed on as it is.
  const auto word = [&](const char* key, const char* fallback) {
    const char* given = dovrik_pdf_pack_given(call, key);
    return given ? given : fallback;
  };
  const char *format = word("format", "markdown"), *mode = word("mode", "text_only");
  const char* range = word("page_range", nullptr);
  // Kept in a local because options holds a pointer into it; a temporary would be gone before the
  // conversion runs.
  const std::string pdftoppm = dovrik_tools_outer_program("pdftoppm");
  dovrik_pdf_converter_options_t options = {.api = call.ctx ? call.ctx->api : nullptr,
                                            .pdftoppm = pdftoppm.c_str()};
  const dovrik_pdf_export_fn exporter = dovrik_pdf_converter_exporter(format);
  if (!exporter)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "pdf_convert: invalid format '%s'", format);
  if (!options.set_mode(mode))
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "pdf_convert: invalid mode '%s'", mode);
  if (dovrik_is_set(range) && !options.set_pages(range))
    return call.answer(-EINVAL, "pdf_convert: invalid page_range '%s'", range);
  // Asked separately from the parsing of the range, so that a start below page 1 gets a message of
  // its own.
  if (options.first_page < 1) return call.answer(-EINVAL, "pdf_convert: page number must be >= 1");
  if (call.dry_run())
    return call.answer(0, "[dry_run] pdf_convert: %s → %s (mode=%s, range=%s)", path, format, mode,
                       range ? range : "all");

  // The converted document lives in this arena. The exported text is a string of its own, but
  // document->note is still read in the last statement, so the arena must last until the return.
  const dovrik_arena_scope_t scratch;
  dovrik_pdf_doc_ptr_t doc;
  dovrik_pdf_converter_document_t* document;
  // A failed open skips the conversion, and rc holds the code of whichever step failed.
  if ((rc = dovrik_pdf_pack_open(call, path, &doc)) ||
      (rc = dovrik_pdf_converter_convert_doc(options, doc.get(), path, scratch, &document)))
    return dovrik_pdf_pack_fail(call, rc, "pdf_convert: conversion failed: %d", rc);
  std::string text = exporter(*document, false);
  // Taken before the move below: arguments are evaluated in no fixed order, so text.size() inside
  // that call might see an emptied string.
  const size_t total = text.size();
  return dovrik_pdf_pack_answer(call, "pdf_convert", std::move(text), false, total,
                                "narrow page_range or use a smaller format", document->note);
}

// The files are the caller's from now on: they outlive the process.
int hand_over(const char* prefix, const dovrik_pdf_image_file_t& file, std::string* path) {
  const std::string folder = dovrik_data_dir("pdf_images");
  if (dovrik_data_dir_make(folder) != 0) return -EIO;
  *path = folder + "/" + prefix + "XXXXXX" + file.extension;
  // mkostemps creates the file and replaces the six X in place, so path holds the real name
  // afterwards. The length keeps the extension behind them: for ".png" it is 4. The descriptor is
  // closed at once, as the file is there to reserve the name and is then written by path.
  if (!dovrik_fd_t(mkostemps(path->data(), strlen(file.extension), O_CLOEXEC))) return -errno;
  const int rc =
      dovrik_fileio_write_buf(path->c_str(), file.bytes.data(), file.bytes.size(), false);
  // Without this a failed write would leave an empty or partial file that no answer mentions.
  if (rc) unlink(path->c_str());
  return rc;
}

// The call together with what it has produced so far: the report in lines, the number of pictures
// saved and their bytes. It derives from the call so that args, ctx and flag are at hand, and each
// added member has an initializer so that {call} is enough to build it.
struct extraction_t : dovrik_pack_call_t {
  dovrik_pdf_doc_ptr_t doc = nullptr;
  std::string lines = {};
  size_t extracted = 0, written = 0;

  // Tells a missing key from one given with the default's value. An img_index of -1 must be
  // refused, while a missing one, also read as -1, means every picture. A JSON null counts as
  // missing.
  bool has(const char* key) const {
    const dovrik_json_t* value = dovrik_json_object_get(args, key);
    return value && value->type != DOVRIK_JSON_NULL;
  }
  // A small file can show one large picture on every page, and nobody is asked before this runs.
  bool full() const { return lines.size() > dovrik_pdf_pack_output_cap || written >= written_cap; }

  int extract(const dovrik_pdf_image_ref_t& ref, std::string* path) {
    dovrik_pdf_image_file_t file;
    if (const int rc = dovrik_pdf_image_extract(doc.get(), ref, flag("native"), &file)) return rc;
    // Counted before the file is saved, so pictures whose saving fails use up the allowance too.
    written += file.bytes.size();
    return hand_over(ref.kind == ref.soft_mask ? "dovrik_pdf_mask_" : "dovrik_pdf_img_", file,
                     path);
  }

  // `only` is below 0 for all its pictures.
  void add_page(size_t page, int64_t only) {
    std::vector<dovrik_pdf_image_ref_t> refs;
    // A failed listing doesn't end the page: the pictures found up to then are still extracted,
    // and the report says that some may be absent.
    const int listed = dovrik_pdf_page_image_list(doc.get(), page, &refs);
    dovrik_pdf_buf_appendf(&lines, "page %zu: %zu image(s)\n", page, refs.size());
    if (listed)
      dovrik_pdf_buf_appendf(&lines, "  the list may be incomplete: %s\n",
                             dovrik_pdf_reason(listed));
    // With only = 2 the loop runs from 2 up to 3, one picture. The size_t makes the addition
    // unsigned, so even the largest int64_t can't overflow.
    const size_t end = only < 0 ? refs.size() : only + size_t{1};
    // The limits and the interruption are looked at before each picture, since a single page can
    // hold a great many.
    for (size_t i = only < 0 ? 0 : only; i < end && !full() && !dovrik_tools_interrupted(ctx);
         i++) {
      std::string path;
      // An index past the page's pictures becomes a failure line, not silence. A failure is only
      // reported, and the loop goes on, so one bad picture doesn't cost the others.
      const int rc = i < refs.size() ? extract(refs[i], &path)
                                     : dovrik_pdf_fail(-EINVAL, "the page has no such image");
      extracted += rc == 0;
      if (rc == 0)
        dovrik_pdf_buf_appendf(&lines, "  image %zu: %s\n", i, path.c_str());
      else
        dovrik_pdf_buf_appendf(&lines, "  image %zu: extract failed (rc=%d)\n    %s\n", i, rc,
                               dovrik_pdf_reason(rc));
    }
  }
};

// Walks the chosen pages and lets add_page do the extracting. Failures of single pictures are
// lines in a successful answer; failing to open the PDF, a bad index or an interruption ends the
// call.
int dovrik_tool_pdf_image_extract(const dovrik_pack_call_t& call) {
  constexpr char tool[] = "pdf_image_extract";
  extraction_t job = {call};
  char path[DOVRIK_PATH_CAP];
  int rc = dovrik_pdf_pack_path(call, tool, "path", dovrik_tools_path_check_proc, path);
  if (rc) return rc;
  // An encrypted PDF may open and still be locked, so that is asked before any page is counted.
  if ((rc = dovrik_pdf_pack_open(call, path, &job.doc)) ||
      (rc = dovrik_pdf_check_unlocked(job.doc.get())))
    return dovrik_pdf_pack_fail(call, rc, "%s: open failed: %d", tool, rc);
  const size_t count = dovrik_pdf_page_count(job.doc.get());
  if (count == 0) return call.answer(0, "%s: no pages", tool);
  const int64_t first = dovrik_tools_arg_int64(call.args, "page_index", 0);
  // The sign is tested before the cast, which would turn -1 into a huge index. count is at least 1
  // here, so count - 1 can't wrap around.
  if (first < 0 || static_cast<size_t>(first) >= count)
    return call.answer(-EINVAL, "%s: page_index %jd out of range (0..%zu)", tool, intmax_t{first},
                       count - 1);
  const int64_t only = dovrik_tools_arg_int64(call.args, "img_index", -1);
  if (job.has("img_index") && only < 0)
    return call.answer(-EINVAL, "%s: img_index must be >= 0", tool);

  // first is 0 when no page was named, so the range is then the whole document; with page_index 4
  // it is page 4 alone.
  const size_t end = job.has("page_index") ? first + 1 : count;
  for (size_t page = first; page < end && !job.full(); page++) {
    job.add_page(page, only);
    // add_page stops early when interrupted but returns nothing, so the question is asked again
    // here before its partial report could pass for a complete one.
    if (dovrik_tools_interrupted(call.ctx)) return call.answer(-EINTR, "%s: interrupted", tool);
  }
  if (!job.full())
    return call.answer(0, "Extracted %zu image(s).\n%s", job.extracted, job.lines.c_str());
  // Reached when a limit was hit. The text is marked incomplete even if it is short, because the
  // limit may have been the bytes of pictures and not the report; the note tells which. The total
  // is unknown, hence 0.
  return dovrik_pdf_pack_answer(
      call, tool, std::move(job.lines), true, 0, "narrow page_index/img_index",
      job.written >= written_cap ? "stopped after 1 GiB of pictures" : nullptr);
}

}  // namespace

// Defined outside the unnamed namespace because dovrik_tools_register_pdf, in another source file,
// takes its address.
constinit const dovrik_tool_def_t dovrik_tool_pdf_convert_def = {
    .name = "pdf_convert",
    .description =
        "Convert a PDF to Markdown, JSON, HTML, or chunks using the high-level converter "
        "pipeline.  Supports four modes: text_only (fast text-layer extraction), structure "
        "(heuristic layout analysis), ocr (VLM-based OCR), and vlm (advanced VLM analysis).  "
        "ocr/vlm require an API key. Output is truncated at 1 MiB.",
    .parameters_schema = R"json({"type":"object","properties":{
"path":{"type":"string","description":"Absolute or CWD-relative path to a .pdf file."},
"format":{"type":"string","enum":["markdown","html","json","chunks"],"description":"Form of the result; default markdown."},
"mode":{"type":"string","enum":["text_only","structure","ocr","vlm"],"description":"Default text_only. structure also finds tables and equations; scans need ocr."},
"page_range":{"type":"string","description":"One-based page N or pages A-B. Omit for all pages."},
"dry_run":{"type":"boolean","description":"Return a plan only."},
"password":{"type":"string","description":"Password of an encrypted PDF; may be empty."}
},"required":["path"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_pdf_convert>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_RARE,
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "read",
    .touches = {.reads = "path"},
};

// In the read group although it creates files: they go to the program's own pdf_images folder, not
// to a path the caller picks. Calls can run side by side since mkostemps gives each file a unique
// name.
constinit const dovrik_tool_def_t dovrik_tool_pdf_image_extract_def = {
    .name = "pdf_image_extract",
    .description =
        "Extract images from a PDF as temporary PNG/JPG files and return their paths.  Pass "
        "page_index and img_index for a single image, or omit to scan all pages/images.  "
        "native=true preserves JPEG streams verbatim as .jpg.  The caller owns the temp files "
        "(unlink when done).",
    .parameters_schema = R"json({"type":"object","properties":{
"path":{"type":"string","description":"Absolute or CWD-relative path to a .pdf file."},
"page_index":{"type":"integer","description":"Zero-based page. Omit for all pages."},
"img_index":{"type":"integer","description":"Zero-based image within the page. Omit for every image."},
"native":{"type":"boolean","description":"Keep JPEG streams as .jpg files; other images still become .png. Default false."}
},"required":["path"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_pdf_image_extract>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_RARE,
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "read",
    .touches = {.reads = "path"},
};
