// pdf/file/pdf_metadata.h — what a document says about itself: title, dates, features, links,
// bookmarks, form fields.
//
// Results live in the caller's arena. Texts are valid UTF-8 without control characters but tab and
// line feed, and "" when absent. What can't be loaded is left out; a list ends at 100,000 records.
// Errors are -22, -12, -4, DOVRIK_ERR_PDF_UNSUPPORTED for a list that asks for absurdly much work
// and, where said, DOVRIK_ERR_PDF_ENCRYPTED for a locked document.
#pragma once

#include "pdf/file/pdf_doc.h"
#include "pdf/file/pdf_lexer.h"

// The strings of the Info dictionary; all "" in a locked document. NULL outputs are skipped.
int dovrik_pdf_metadata(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena, char** title, char** author,
                        char** producer, char** creator, char** keywords, char** subject,
                        size_t* page_count);

// Width and height are the first page's MediaBox, 0 without one; the dates are as stored
// ("D:20230115103000Z"). NULL outputs are skipped.
int dovrik_pdf_doc_info(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena, char** version,
                        bool* encrypted, double* width, double* height, int64_t* file_size,
                        char** creation_date, char** mod_date);

struct dovrik_pdf_doc_flags_t {
  bool tagged;
  bool linearized;
  int32_t page_rot;  // of the first page, as written
  bool has_form;
  bool has_javascript;
  bool has_custom_metadata;
  bool has_metadata_stream;
  bool user_properties;
  bool suspects;
};

// This and all that follow refuse a locked document.
int dovrik_pdf_doc_flags(dovrik_pdf_doc_t* doc, dovrik_pdf_doc_flags_t* out);

struct dovrik_pdf_link_t {
  const char* uri;
  size_t page;  // from 0
};

// The links that lead out of the document, page by page.
int dovrik_pdf_links(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena, dovrik_pdf_link_t** out,
                     size_t* count);

struct dovrik_pdf_outline_t {
  const char* title;
  int32_t level;       // 0 at the top
  int32_t page_index;  // -1 when it leads through a name or an action
};

// The bookmarks in reading order.
int dovrik_pdf_outlines(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena, dovrik_pdf_outline_t** out,
                        size_t* count);

struct dovrik_pdf_form_field_t {
  const char* name;  // with those of its ancestors: "a.b.c"
  const char* type;  // "/Tx", "/Btn", ...
  const char* value;
};

int dovrik_pdf_form_fields(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena,
                           dovrik_pdf_form_field_t** out, size_t* count);

// Whether people have written on a page: filled fields, or notes with words. Neither is part of its
// text.
bool dovrik_pdf_has_entries(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& page);

// How many named destinations there are.
int dovrik_pdf_dest_count(dovrik_pdf_doc_t* doc, size_t* count);
