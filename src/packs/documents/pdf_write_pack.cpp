// pdf_create, pdf_embed_image: new PDF files, of text or of one picture.
#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <vector>

#include "base/buffer.h"
#include "packs/documents/pdf_pack.h"
#include "pdf/write/pdf_picture_page.h"
#include "pdf/write/pdf_typeset.h"
#include "tools/files/file_access.h"
#include "tools/tool_output.h"

namespace {

// A PDF that grows in memory and replaces the file at `path` when it is whole.
struct draft_t : dovrik_pack_call_t {
  // Starts the error messages, so it has to be the tool's registered name.
  const char* tool;
  // Empty until resolve() has succeeded; save() writes to it without checking it again.
  char path[DOVRIK_PATH_CAP] = {};
  // Declared before the writer, so it is destroyed after it: the writer's sink appends here.
  dovrik_buffer_t bytes = {};
  dovrik_pdf_writer_ptr_t writer = nullptr;

  // Comes first of the three steps, and also in a dry run, so that a forbidden target is refused
  // there too.
  int resolve() {
    return dovrik_pdf_pack_path(*this, tool, "path", dovrik_tools_path_check_write, path);
  }

  // The sink keeps `this`, so a draft must stay where it is from here on: a copy or a move would
  // leave the writer appending to the old object.
  int open() {
    dovrik_pdf_writer_t* opened = nullptr;
    // A buffer that can't grow turns into an error of the writer, which then surfaces from
    // whichever writer call was adding bytes.
    const int rc = dovrik_pdf_writer_open(&opened, [this](std::string_view more) {
      bytes.append(more);
      return bytes.failed() ? -ENOMEM : 0;
    });
    // Taken over before rc is looked at, so that a writer handed out along with an error is freed
    // as well.
    writer.reset(opened);
    return rc ? dovrik_pdf_pack_fail(*this, rc, "%s: open failed: %d", tool, rc) : 0;
  }

  // Finalizing still adds bytes, so it has to precede the replacement. The lock is taken only then
  // and held just for the exchange; if a step before it fails, the file at `path` hasn't been
  // touched. The replacement is given out_text, so its failure gets no second answer here.
  int save() {
    if (const int rc = dovrik_pdf_writer_finalize(writer.get()))
      return dovrik_pdf_pack_fail(*this, rc, "%s: finalize failed: %d", tool, rc);
    const dovrik_tools_file_hold_t hold(ctx, path);
    if (!hold) return answer(-1, "%s %s: failed to acquire lock", tool, path);
    return dovrik_tools_replace_file(path, bytes.view(), nullptr, arena, ctx, out_text) ? -1 : 0;
  }
};

// Reports a failed read by way of dovrik_pdf_fail, so that callers can pass the code on to
// dovrik_pdf_pack_fail just as they do with one from the PDF library.
int load(const char* path, size_t limit, dovrik_buffer_t* out) {
  struct stat seen;
  const int rc = dovrik_tools_load_file(path, limit, out, &seen);
  return rc ? dovrik_pdf_fail(rc, "%s: %s", path, strerror(-rc)) : 0;
}

// Pieces of that many lines; one more than the limit of pages at most.
std::vector<std::string_view> cut_into_pages(std::string_view text, size_t lines) {
  // The pieces are views into `text` and together make up all of it, unless the limit stops the
  // loop. `lines` must be at least 1, or the pieces would be empty and the text never get shorter.
  std::vector<std::string_view> pieces;
  while (!text.empty() && pieces.size() <= dovrik_pdf_page_limit) {
    size_t end = 0;
    // A last line without a newline ends at the end of the text: for "a\nb" and one line per page,
    // `end` is 2 for "a\n"; then find gives npos, which min lowers to 0, and `end` is 1 for "b". A
    // final newline doesn't open another page.
    for (size_t n = 0; n < lines && end < text.size(); n++)
      end = std::min(text.find('\n', end), text.size() - 1) + 1;
    pieces.push_back(text.substr(0, end));
    text.remove_prefix(end);
  }
  return pieces;
}

// A missing number reads as -1 and leaves the default in place, as does a negative one. A margin
// of 0 is accepted, a font size of 0 is not.
void read_numbers(const dovrik_json_t* args, dovrik_pdf_geometry_t* page) {
  const auto number = [&](const char* key) {
    return dovrik_json_num(dovrik_json_object_get(args, key), -1);
  };
  if (number("font_size") > 0) page->font_size = number("font_size");
  if (number("margin") >= 0) page->margin = number("margin");
  // Has to follow the font size, from which the default derives: 12 points give 14.4, 20 give 24.
  page->leading = number("leading") > 0 ? number("leading") : page->font_size * 1.2;
}

// What make_plan works out before anything is opened. The pieces point into the call's arguments
// and must not outlive them; the estimate is only the bytes of text plus a flat allowance, not the
// size of the file.
struct plan_t {
  dovrik_pdf_geometry_t page;
  std::vector<std::string_view> pieces;  // each starts a page
  size_t page_count;                     // if no line wraps
  long long estimate = 0;
};

// The order matters: page size, then margins and leading, then the check for room, since
// lines_per_page() builds on all of them. When both are given, `pages` wins over `text`.
int make_plan(const dovrik_pack_call_t& call, plan_t* plan) {
  const auto pages = dovrik_pack_items(call.args, "pages");
  const std::string_view text = dovrik_pack_text(call.args, "text");
  if (pages.empty() && text.empty())
    return call.answer(
        DOVRIK_ERR_TOOL_SCHEMA,
        "either 'pages' (non-empty array) or 'text' (non-empty string) must be provided");
  const char* size = dovrik_pdf_pack_given(call, "page_size");
  if (size && !plan->page.set_page_size(size))
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "pdf_create: invalid page_size '%s'", size);
  read_numbers(call.args, &plan->page);
  // On a letter page, 612 points wide, a margin of 306 on both sides leaves nothing and is refused
  // here.
  if (!plan->page.has_room())
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "pdf_create: the margins leave no room for text");

  // An entry that isn't a string still takes its place, as an empty page, so that the numbering of
  // the others holds. "Hello PDF tools" and "Größe" are 15 and 7 bytes: 22 + 2 * 256 gives an
  // estimate of 534.
  for (const dovrik_json_t& page : pages) {
    const bool is_text = page.type == DOVRIK_JSON_STRING;
    plan->pieces.emplace_back(is_text ? page.string.bytes : "", is_text ? page.string.length : 0);
    plan->estimate += plan->pieces.back().size() + 256;
  }
  // A number outside 1 to 999 counts as not given and isn't an error.
  const int lines = dovrik_tools_arg_int(call.args, "lines_per_page", 0);
  const bool lines_given = lines >= 1 && lines <= 999;
  if (pages.empty()) {
    plan->pieces = cut_into_pages(text, lines_given ? lines : plan->page.lines_per_page());
    plan->estimate = text.size() + 256;
  }
  // Counted before the pieces may be joined again below, or the plan would report one page for a
  // text of many.
  plan->page_count = plan->pieces.size();
  // Left in one piece it fills its pages, also where lines wrap.
  if (pages.empty() && !lines_given) plan->pieces = {text};
  return plan->page_count > dovrik_pdf_page_limit
             ? call.answer(DOVRIK_ERR_TOOL_SCHEMA, "too many pages")
             : 0;
}

int dovrik_tool_pdf_create(const dovrik_pack_call_t& call) {
  // Both are declared before the draft, so the writer, which is handed &font, is gone before the
  // font and the bytes it was parsed from.
  dovrik_buffer_t font_bytes;
  dovrik_ttf_font_t font;
  draft_t draft = {call, "pdf_create"};
  plan_t plan;
  char font_path[DOVRIK_PATH_CAP] = "";
  int rc = draft.resolve();
  if (rc || (rc = make_plan(call, &plan))) return rc;
  // From here on an empty font_path means that none was given.
  if (dovrik_pdf_pack_given(call, "font_path") &&
      (rc = dovrik_pdf_pack_path(call, draft.tool, "font_path", dovrik_tools_path_check_proc,
                                 font_path)))
    return rc;
  // By now the arguments and paths have been checked as for a real call, but the font hasn't been
  // read: a file that is no font shows up only without dry_run.
  if (call.dry_run())
    return call.answer(0, "[dry_run] pdf_create: %zu page(s), ~%lld bytes → %s", plan.page_count,
                       plan.estimate, draft.path);

  if ((rc = draft.open())) return rc;
  dovrik_pdf_writer_t* writer = draft.writer.get();
  dovrik_pdf_writer_set_geometry(writer, plan.page.width, plan.page.height, plan.page.margin);
  dovrik_pdf_writer_set_font(writer, plan.page.font_size, plan.page.leading);
  dovrik_pdf_writer_set_info(writer, dovrik_pdf_pack_given(call, "title"),
                             dovrik_pdf_pack_given(call, "author"),
                             dovrik_pdf_pack_given(call, "producer"));
  // An error isn't answered here but carried into the loop, which reports it at its first piece.
  // That relies on there being at least one piece, which make_plan ensures by refusing a call with
  // neither pages nor text.
  if (*font_path && (rc = load(font_path, dovrik_ttf_size_limit, &font_bytes)) == 0)
    rc = dovrik_ttf_parse_directory(font_bytes.view(), &font);
  for (size_t i = 0; i < plan.pieces.size(); i++)
    if (rc || (rc = dovrik_pdf_writer_add_page_text_font(writer, plan.pieces[i],
                                                         *font_path ? &font : nullptr)))
      return dovrik_pdf_pack_fail(call, rc, "pdf_create: page %zu failed: %d", i, rc);
  if ((rc = draft.save())) return rc;
  // Characters the font lacks don't fail the call: the file is already in place and the answer
  // just adds the note. The page count comes from the writer, not the plan, since a piece can run
  // on to further pages.
  std::string lost = dovrik_pdf_writer_lost(writer);
  if (!lost.empty()) lost = "\n" + lost + "; name one that has them in font_path";
  return call.answer(0, "Created %s (%zu page(s), ~%lld bytes)%s", draft.path,
                     dovrik_pdf_writer_page_count(writer), plan.estimate, lost.c_str());
}

int dovrik_tool_pdf_embed_image(const dovrik_pack_call_t& call) {
  draft_t draft = {call, "pdf_embed_image"};
  char image_path[DOVRIK_PATH_CAP];
  int rc = draft.resolve();
  if (rc || (rc = dovrik_pdf_pack_path(call, draft.tool, "image_path", dovrik_tools_path_check_proc,
                                       image_path)))
    return rc;
  // Takes the last dot of the whole path. If that is in a folder's name, as in "a.b/picture", the
  // suffix is ".b/picture", which matches nothing, and the call is refused.
  const char* suffix = strrchr(image_path, '.');
  const auto is = [&](const char* wanted) { return suffix && strcasecmp(suffix, wanted) == 0; };
  const bool jpeg = is(".jpg") || is(".jpeg");
  if (!jpeg && !is(".png")) return call.answer(-EINVAL, "image_path must be .png or .jpg/.jpeg");
  if (call.dry_run())
    return call.answer(0, "[dry_run] pdf_embed_image: %s → %s (%s, 1 page)", image_path, draft.path,
                       jpeg ? "JPEG/DCTDecode" : "PNG/FlateDecode");

  if ((rc = draft.open())) return rc;
  // The suffix alone decides how the bytes are read; contents of another kind are left for the
  // chosen function to refuse.
  const auto add_page = jpeg ? dovrik_pdf_writer_add_page_jpeg : dovrik_pdf_writer_add_page_image;
  // Lives until after save(), as the writer gets only a view of it.
  dovrik_buffer_t file;
  if ((rc = load(image_path, dovrik_pdf_picture_limit, &file)) ||
      (rc = add_page(draft.writer.get(), file.view())))
    return dovrik_pdf_pack_fail(call, rc, "pdf_embed_image: embed failed: %d", rc);
  if ((rc = draft.save())) return rc;
  return call.answer(0, "Created %s (1 image page, %s)", draft.path, jpeg ? "JPEG" : "PNG");
}

}  // namespace

// External in spite of const because pdf_pack.h declares it extern; without that include
// pdf_pack.cpp couldn't link to it. `touches` names arguments, not paths: its entries must match
// keys of the schema, so that the font is judged as a read and the output as a write.
constinit const dovrik_tool_def_t dovrik_tool_pdf_create_def = {
    .name = "pdf_create",
    .description =
        "Create a PDF file from an array of page texts.  Each array entry becomes one page "
        "rendered with the Base-14 Helvetica font.  Non-Latin characters become '?'.  dry_run "
        "returns a plan without writing.",
    .parameters_schema = R"json({"type":"object","properties":{
"path":{"type":"string","description":"Output .pdf; overwritten when it exists."},
"pages":{"type":"array","items":{"type":"string"},"description":"One entry per page; what does not fit goes on to further pages. Either pages or text must be given."},
"text":{"type":"string","description":"One text, split into pages of lines_per_page lines."},
"lines_per_page":{"type":"integer","description":"1 to 999; by default as many as fit."},
"font_size":{"type":"number","description":"In points; default 12."},
"margin":{"type":"number","description":"In points; default 50."},
"leading":{"type":"number","description":"Line distance in points; default font_size * 1.2."},
"font_path":{"type":"string","description":"A TrueType font that you supply, embedded as a subset. Enables non-Latin (CJK) text; without it non-Latin characters become '?'."},
"title":{"type":"string","description":"Title of the document."},
"author":{"type":"string","description":"Author of the document."},
"producer":{"type":"string","description":"Producer of the document."},
"page_size":{"type":"string","description":"'letter' (default), 'a4', 'legal' or WxH in points, e.g. 595x842."},
"dry_run":{"type":"boolean","description":"Report a plan without writing."}
},"required":["path"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_pdf_create>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_RARE,
    .risk_level = DOVRIK_RISK_WRITE,
    .unstable_primary_arg = true,
    .permission_group = "edit",
    .touches = {.reads = "font_path", .writes = "path"},
};

// The schema closes with additionalProperties false, so an argument that the handler starts to
// read must be added there as well.
constinit const dovrik_tool_def_t dovrik_tool_pdf_embed_image_def = {
    .name = "pdf_embed_image",
    .description =
        "Create a single-page PDF embedding an image.  .png embeds via FlateDecode; .jpg/.jpeg "
        "embeds via DCTDecode.  dry_run returns a plan without writing.",
    .parameters_schema = R"json({"type":"object","properties":{
"path":{"type":"string","description":"Output .pdf; overwritten when it exists."},
"image_path":{"type":"string","description":"Input image. .png embeds via FlateDecode; .jpg/.jpeg embeds via DCTDecode."},
"dry_run":{"type":"boolean","description":"Report a plan without writing."}
},"required":["path","image_path"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_pdf_embed_image>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_RARE,
    .risk_level = DOVRIK_RISK_WRITE,
    .unstable_primary_arg = true,
    .permission_group = "edit",
    .touches = {.reads = "image_path", .writes = "path"},
};
