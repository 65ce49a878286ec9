// pdf_read, pdf_info, pdf_metadata: the text of a PDF and what it says about itself.
#include "packs/documents/pdf_pack.h"

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "base/utf8.h"
#include "pdf/file/pdf_lexer.h"
#include "pdf/file/pdf_metadata.h"
#include "pdf/file/pdf_page.h"
#include "pdf/text/pdf_text.h"
#include "tools/files/file_access.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

// Collecting stops around this length, and dovrik_pdf_pack_answer makes the exact cut.
constexpr size_t output_cap = dovrik_pdf_pack_output_cap;

// Zero-based and half-open: the pages 5-7 are begin 4 and end 7.
struct page_run_t {
  size_t begin, end;  // indexes
};

// "1,3,5-7", cut to the document. Empty when it is malformed or selects nothing.
std::vector<page_run_t> parse_page_range(std::string_view text, size_t page_count) {
  // Skips spaces, then consumes the wanted character if it comes next. The spaces are gone even
  // when it returns false, which is why "3 " leaves nothing behind and passes the final check. min
  // covers a text of spaces alone, where the search gives npos.
  const auto take = [&](char wanted) {
    text.remove_prefix(std::min(text.size(), text.find_first_not_of(' ')));
    if (!text.starts_with(wanted)) return false;
    text.remove_prefix(1);
    return true;
  };
  std::vector<page_run_t> runs;
  do {
    int64_t first, last;
    // Pages count from 1, so a 0 makes the whole range malformed, as does a comma with no number
    // after it.
    if (!dovrik_pdf_parse_uint(&text, &first) || first < 1) return {};
    last = first;
    if (take('-') && (!dovrik_pdf_parse_uint(&text, &last) || last < first)) return {};
    // In a document of 5 pages "3-9" becomes {2, 5}, while "8" becomes {7, 5}, which is empty and
    // dropped below. Runs keep the order written and may repeat: "3,1,3" reads page 3 twice.
    const page_run_t run = {static_cast<size_t>(first - 1), std::min<size_t>(last, page_count)};
    if (run.begin < run.end) runs.push_back(run);
  } while (take(','));
  // Anything left over, like the x in "1,2x", refuses the whole range and not just its tail.
  return text.empty() ? runs : std::vector<page_run_t>();
}

// One call that reads a PDF: the open document and the text collected from it. open must succeed
// before the other methods run, and finish comes last because it moves the text away.
struct reading_t : dovrik_pack_call_t {
  const char* tool;
  dovrik_pdf_doc_ptr_t doc = nullptr;
  std::string text = {};
  bool full = false;  // something didn't fit into `text`

  const char* given(const char* key) const { return dovrik_pdf_pack_given(*this, key); }

  // Returns 0, or the code of an answer already given. A wrong password and an unsupported
  // encryption get messages of their own, as the caller can mend the first but not the second.
  int open() {
    char path[DOVRIK_PATH_CAP];
    int rc = dovrik_pdf_pack_path(*this, tool, "path", dovrik_tools_path_check_proc, path);
    if (rc) return rc;
    rc = dovrik_pdf_pack_open(*this, path, &doc);
    if (rc == DOVRIK_ERR_PDF_PASSWORD) return answer(rc, "%s: wrong password for '%s'", tool, path);
    if (rc == DOVRIK_ERR_PDF_ENCRYPTED)
      return dovrik_pdf_pack_fail(*this, rc, "%s: '%s' is encrypted (unsupported algorithm)", tool,
                                  path);
    return rc ? dovrik_pdf_pack_fail(*this, rc, "%s: open failed: %d", tool, rc) : 0;
  }

  // Appends one formatted piece. The attribute counts the hidden this as the first argument, so
  // the format is the second.
  void add(const char* format, ...) __attribute__((format(printf, 2, 3))) {
    // A text that reached the cap takes no more, and full records that something was dropped. The
    // piece that crosses the cap is kept whole here and cut later.
    if ((full = text.size() >= output_cap)) return;
    va_list values;
    va_start(values, format);
    char* line = nullptr;
    const int len = vasprintf(&line, format, values);
    va_end(values);
    // After a failure the contents of line can't be relied on, so it is neither appended nor
    // freed.
    if ((full = len < 0)) return;
    text.append(line, len);
    free(line);
  }

  // `total` is 0 when it isn't known.
  int finish(size_t total, const char* hint) {
    // The note's temporary string lives until the end of this statement, which covers the whole
    // call that reads it.
    return dovrik_pdf_pack_answer(*this, tool, std::move(text), full, total, hint,
                                  dovrik_pdf_text_note(doc.get()).c_str());
  }

  // Each page gets an arena of its own, released on return, so a long document doesn't pile up
  // working memory. That is why the page's text is copied into text first. page_text is set only
  // on success.
  int add_page(size_t page) {
    const dovrik_arena_scope_t scratch;
    char* page_text;
    const int rc =
        dovrik_tools_interrupted(ctx)
            ? -EINTR
            : dovrik_pdf_page_text(doc.get(), page, given("format"), scratch, &page_text);
    if (rc == 0) text += page_text;
    return rc;
  }

  // The caller has already answered for a document without pages, so count - 1 in the message
  // can't wrap around.
  int read_one_page() {
    const int64_t page = dovrik_tools_arg_int64(args, "page_index", 0);
    const size_t count = dovrik_pdf_page_count(doc.get());
    if (page < 0 || static_cast<size_t>(page) >= count)
      return answer(-EINVAL, "pdf_read: page_index %jd out of range (0..%zu)", intmax_t{page},
                    count - 1);
    if (const int rc = add_page(page))
      return dovrik_pdf_pack_fail(*this, rc, "pdf_read: extract failed: %d", rc);
    return finish(text.size(), "narrow page_index or read pages individually");
  }

  // Reads the runs in order into one text. A page that fails ends the call with an error, and the
  // pages before it aren't returned.
  int read_pages(const std::vector<page_run_t>& runs, const char* hint) {
    const char* separator = "";
    for (const page_run_t& run : runs) {
      // The cap is tested only when another page is due, so full means that a page was left
      // unread. A last page that overshoots doesn't set it; dovrik_pdf_pack_answer sees that by
      // the length.
      for (size_t page = run.begin; page < run.end && !(full = text.size() >= output_cap); page++) {
        // exchange returns the old separator and leaves a form feed behind: nothing before the
        // first page, "\f" before each later one, also across runs.
        text += std::exchange(separator, "\f");
        if (const int rc = add_page(page))
          return dovrik_pdf_pack_fail(*this, rc, "pdf_read: page %zu extract failed: %d", page, rc);
      }
    }
    // The size of the pages left unread isn't known, so no total is given.
    return finish(0, hint);
  }

  // The list is allocated from the call's arena and isn't freed here. The count is printed even
  // when it is 0, so an empty section can be told from one that wasn't asked for.
  int add_links() {
    dovrik_pdf_link_t* links;
    size_t count;
    if (const int rc = dovrik_pdf_links(doc.get(), arena, &links, &count)) return rc;
    add("Links: %zu\n", count);
    for (size_t i = 0; i < count; i++)
      add("  [%zu] page %zu: %s\n", i, links[i].page, links[i].uri);
    add("\n");
    return 0;
  }

  int add_outlines() {
    dovrik_pdf_outline_t* marks;
    size_t count;
    if (const int rc = dovrik_pdf_outlines(doc.get(), arena, &marks, &count)) return rc;
    add("Outlines: %zu\n", count);
    // The width of an empty string makes the indent: two spaces a level, so 6 at level 3, and held
    // at 40 from level 20 on so that deep nesting can't fill the output with spaces.
    for (size_t i = 0; i < count; i++)
      add("%*s[%zu] (page %d) %s\n", std::min(2 * marks[i].level, 40), "", i, marks[i].page_index,
          marks[i].title);
    add("\n");
    return 0;
  }

  int add_fields() {
    dovrik_pdf_form_field_t* fields;
    size_t count;
    if (const int rc = dovrik_pdf_form_fields(doc.get(), arena, &fields, &count)) return rc;
    add("Form fields: %zu\n", count);
    for (size_t i = 0; i < count; i++)
      add("  [%zu] name=%s type=%s value=%s\n", i, fields[i].name, fields[i].type, fields[i].value);
    return 0;
  }

  int add_strings() {
    char *title, *author, *producer, *creator, *keywords;
    size_t pages;
    const int rc = dovrik_pdf_metadata(doc.get(), arena, &title, &author, &producer, &creator,
                                       &keywords, nullptr, &pages);
    if (rc == 0)
      add("Pages:    %zu\nTitle:    %s\nAuthor:   %s\nCreator:  %s\nProducer: %s\nKeywords: %s\n",
          pages, title, author, creator, producer, keywords);
    return rc;
  }

  // Returns nothing because these facts are extras: if they can't be had, the answer goes out
  // without them.
  void add_file_facts() {
    char *version, *created, *modified;
    bool encrypted;
    double width, height;
    int64_t size;
    if (dovrik_pdf_doc_info(doc.get(), arena, &version, &encrypted, &width, &height, &size,
                            &created, &modified))
      return;
    add("Version:  %s\n", version);
    // A page size that is zero or negative is left out instead of being printed as a fact, and
    // empty dates are treated likewise.
    if (width > 0 && height > 0)
      add("Page size: %.0f x %.0f pts%s\n", width, height,
          dovrik_pdf_page_size_name(width, height));
    add("Encrypted: %s\nFile size: %jd bytes\n", encrypted ? "yes" : "no", intmax_t{size});
    if (*created) add("Created:  %s\n", created);
    if (*modified) add("Modified: %s\n", modified);
  }
};

// page_index wins over page_range, and without either all pages are read. A locked document is
// refused before its pages are counted.
int dovrik_tool_pdf_read(const dovrik_pack_call_t& call) {
  reading_t reading = {call, "pdf_read"};
  if (const int rc = reading.open()) return rc;
  if (const int rc = dovrik_pdf_check_unlocked(reading.doc.get()))
    return dovrik_pdf_pack_fail(call, rc, "pdf_read: extract failed: %d", rc);
  const size_t count = dovrik_pdf_page_count(reading.doc.get());
  if (count == 0) return call.answer(0, "%s", "");
  // A JSON null counts as no index, so the call goes on to page_range.
  if (const dovrik_json_t* index = dovrik_json_object_get(call.args, "page_index");
      index && index->type != DOVRIK_JSON_NULL)
    return reading.read_one_page();
  const std::string_view range = dovrik_pack_text(call.args, "page_range");
  if (range.empty())
    return reading.read_pages({{0, count}}, "read individual pages with page_index");
  const std::vector<page_run_t> runs = parse_page_range(range, count);
  if (runs.empty()) return call.answer(-EINVAL, "pdf_read: invalid page_range '%s'", range.data());
  return reading.read_pages(runs, "narrow page_range");
}

// A locked document still gets an answer: the strings are skipped, while the file's facts and the
// reason for the lock are given.
int dovrik_tool_pdf_info(const dovrik_pack_call_t& call) {
  reading_t reading = {call, "pdf_info"};
  if (const int rc = reading.open()) return rc;
  const int locked = dovrik_pdf_check_unlocked(reading.doc.get());
  if (const int rc = locked ? 0 : reading.add_strings())
    return dovrik_pdf_pack_fail(call, rc, "pdf_info: metadata failed: %d", rc);
  reading.add_file_facts();
  if (locked) reading.add("[pdf_info: %s]\n", dovrik_pdf_reason(locked));
  return reading.finish(0, nullptr);
}

// Runs the wanted sections in the order of the table. A new section needs a row here, a method
// that returns 0 or an error code, and its name in the schema.
int dovrik_tool_pdf_metadata(const dovrik_pack_call_t& call) {
  static constexpr struct {
    const char* name;
    int (reading_t::*add)();
  } sections[] = {{"links", &reading_t::add_links},
                  {"outlines", &reading_t::add_outlines},
                  {"form", &reading_t::add_fields}};
  reading_t reading = {call, "pdf_metadata"};
  if (const int rc = reading.open()) return rc;
  const std::string_view wanted = dovrik_pack_text(call.args, "section");
  // wanted is a string_view, so this compares characters and not pointers.
  const auto is_wanted = [&](const auto& section) { return section.name == wanted; };
  // True when no row matches, so a missing section, "all" and an unknown word all list everything.
  const bool all = std::none_of(std::begin(sections), std::end(sections), is_wanted);
  for (const auto& section : sections)
    if (const int rc = all || is_wanted(section) ? (reading.*section.add)() : 0)
      return dovrik_pdf_pack_fail(call, rc, "pdf_metadata: %s extract failed: %d", section.name,
                                  rc);
  return reading.finish(0, "narrow section or read pages individually");
}

// The three definitions here stay private to this source, since dovrik_tools_register_pdf below is
// what needs them. Each call builds its own reading_t, so calls running side by side share no text
// or document.
constexpr dovrik_tool_def_t pdf_read = {
    .name = "pdf_read",
    .description =
        "Extract plain text from a PDF file.  Local text extraction (complements attach_file which "
        "uploads to vision models).  Pass page_index for a single page, or omit for all pages "
        "joined with form-feed separators.  Output is truncated at 1 MiB.",
    .parameters_schema = R"json({"type":"object","properties":{
"path":{"type":"string","description":"Absolute or CWD-relative path to a .pdf file."},
"page_index":{"type":"integer","description":"Zero-based page to read. Omit for all pages."},
"format":{"type":"string","enum":["text","markdown","html","layout"],"description":"Form of the text; default text. layout sorts lines by their place on the page, column by column."},
"page_range":{"type":"string","description":"One-based pages such as 1-5, 3 or 1,3,5-7. Ignored when page_index is given."},
"password":{"type":"string","description":"Password of an encrypted PDF; may be empty."}
},"required":["path"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_pdf_read>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_RARE,
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "read",
    .touches = {.reads = "path"},
};

constexpr dovrik_tool_def_t pdf_info = {
    .name = "pdf_info",
    .description =
        "Extract document metadata from a PDF: page count, title, author, producer, PDF version, "
        "page size, encryption flag, file size, and creation/modification dates.  Parity with the "
        "pdfinfo subcmd.",
    .parameters_schema = R"json({"type":"object","properties":{
"path":{"type":"string","description":"Absolute or CWD-relative path to a .pdf file."}
},"required":["path"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_pdf_info>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_RARE,
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "read",
    .touches = {.reads = "path"},
};

constexpr dovrik_tool_def_t pdf_metadata = {
    .name = "pdf_metadata",
    .description =
        "Extract structural metadata from a PDF: hyperlinks (page annotation URIs), outline "
        "bookmarks (depth-first, flattened with page index), and interactive form (AcroForm) "
        "fields.  Pass section to select one category, or omit for all.",
    .parameters_schema = R"json({"type":"object","properties":{
"path":{"type":"string","description":"Absolute or CWD-relative path to a .pdf file."},
"section":{"type":"string","enum":["links","outlines","form","all"],"description":"Which category to list; default all."}
},"required":["path"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_pdf_metadata>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_RARE,
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "read",
    .touches = {.reads = "path"},
};

}  // namespace

// Null means missing or not a string, while an empty string is returned as such. Callers rely on
// the difference: an empty password is still a password, and an empty path gets an error of its
// own.
const char* dovrik_pdf_pack_given(const dovrik_pack_call_t& call, const char* key) {
  const dovrik_json_t* value = dovrik_json_object_get(call.args, key);
  return value && value->type == DOVRIK_JSON_STRING ? call.str(key) : nullptr;
}

// Stops an empty path here; a missing one is left to call.resolve.
int dovrik_pdf_pack_path(const dovrik_pack_call_t& call, const char* tool, const char* key,
                         dovrik_tools_path_check_fn* check, char path[DOVRIK_PATH_CAP]) {
  if (const char* written = dovrik_pdf_pack_given(call, key); written && !*written)
    return call.answer(-EINVAL, "%s resolve failed", key);
  return call.resolve(tool, key, check, path);
}

// The file is closed on return while the document lives on, so the document can't count on this
// descriptor later.
int dovrik_pdf_pack_open(const dovrik_pack_call_t& call, const char* path,
                         dovrik_pdf_doc_ptr_t* out) {
  const dovrik_file_ptr_t file(dovrik_tools_open_read(path));
  if (!file) return dovrik_pdf_fail(-errno, "%s", strerror(errno));
  dovrik_pdf_doc_t* doc = nullptr;
  const int rc =
      dovrik_pdf_open_fd(fileno(file.get()), dovrik_pdf_pack_given(call, "password"), &doc);
  // Handed over before rc is looked at, so whatever the open produced has an owner even when it
  // failed.
  out->reset(doc);
  return rc;
}

// The common end of the successful answers: cut, marker, note. The note is added after the cut, so
// it survives however long the text was.
int dovrik_pdf_pack_answer(const dovrik_pack_call_t& call, const char* tool, std::string text,
                           bool incomplete, size_t total, const char* hint, const char* note) {
  if (incomplete || text.size() > output_cap) {
    // Cuts at the cap or a little before it, so that a character of several bytes is dropped whole
    // and the answer stays valid UTF-8.
    text.resize(dovrik_utf8_safe_len_n(text.data(), text.size(), output_cap));
    const char* marker =
        dovrik_tools_truncation_marker(call.arena, "output", output_cap, total, hint);
    if (!marker) return -ENOMEM;
    text.append("\n").append(marker);
  }
  if (note && *note)
    text.append(text.empty() ? "[" : "\n[").append(tool).append(": ").append(note).append("]");
  // The text goes in as an argument and not as the format, since a PDF may well contain percent
  // signs.
  return call.answer(0, "%s", text.c_str());
}

// Answers with the formatted line and, below it, the reason for rc. The buffer has room for one
// full path and 256 more bytes; anything longer is cut by vsnprintf.
int dovrik_pdf_pack_fail(const dovrik_pack_call_t& call, int rc, const char* format, ...) {
  char line[DOVRIK_PATH_CAP + 256];
  va_list args;
  va_start(args, format);
  vsnprintf(line, sizeof line, format, args);
  va_end(args);
  return call.answer(rc, "%s\n%s", line, dovrik_pdf_reason(rc));
}

// Returns the number of tools, 7, or the first error. Tools registered before the failing one
// aren't taken back.
int dovrik_tools_register_pdf() {
  const dovrik_tool_def_t* const tools[] = {&pdf_read,
                                            &dovrik_tool_pdf_create_def,
                                            &pdf_metadata,
                                            &pdf_info,
                                            &dovrik_tool_pdf_image_extract_def,
                                            &dovrik_tool_pdf_embed_image_def,
                                            &dovrik_tool_pdf_convert_def};
  for (const dovrik_tool_def_t* tool : tools)
    if (const int rc = dovrik_tools_register(tool)) return rc;
  return std::size(tools);
}
