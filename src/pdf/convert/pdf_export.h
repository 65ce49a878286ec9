// pdf/convert/pdf_export.h — writes a converted document as text.
//
// Every block that has text is written, except running heads and feet. What comes from the file is
// escaped, so it can't bring HTML or scripts of its own.
#pragma once

#include <string>

#include "pdf/convert/pdf_block.h"

struct dovrik_pdf_md_options_t {
  bool paginate = false;  // "{3}" and the separator after each page
  const char* page_separator = "------------------------------------------------";
  bool tables_as_html = false;
  const char *inline_math_open = "$", *inline_math_close = "$";
  const char *display_math_open = "$$", *display_math_close = "$$";
  bool escape_dollar = true;
};

std::string dovrik_pdf_converter_export_markdown(const dovrik_pdf_converter_document_t& document,
                                                 const dovrik_pdf_md_options_t& options = {});

struct dovrik_pdf_html_options_t {
  bool include_metadata = true;
  const char* stylesheet_href = nullptr;
  bool viewport = true;
};

// One page that needs nothing else; only with an equation it loads MathJax from the web.
std::string dovrik_pdf_converter_export_html(const dovrik_pdf_converter_document_t& document,
                                             const dovrik_pdf_html_options_t& options = {});

struct dovrik_pdf_json_options_t {
  bool omit_metadata = false;
  bool pretty = true;
  bool include_bbox = true;
};

// The whole tree.
std::string dovrik_pdf_converter_export_json(const dovrik_pdf_converter_document_t& document,
                                             const dovrik_pdf_json_options_t& options = {});

struct dovrik_pdf_chunks_options_t {
  size_t min_chars = 100;  // in bytes; shorter blocks give no chunk
  bool include_metadata = true;
  bool include_bbox = true;
  const char* doc_id = nullptr;  // starts the identifiers
};

// A JSON array with an object for each block, to feed a search index.
std::string dovrik_pdf_converter_export_chunks(const dovrik_pdf_converter_document_t& document,
                                               const dovrik_pdf_chunks_options_t& options = {});

// The export that "markdown", "html", "json" or "chunks" names, with its defaults; else NULL.
using dovrik_pdf_export_fn = std::string (*)(const dovrik_pdf_converter_document_t& document,
                                             bool paginate);
dovrik_pdf_export_fn dovrik_pdf_converter_exporter(std::string_view format);

// Of a TABLE that has cells.
std::string dovrik_pdf_converter_table_to_markdown(const dovrik_pdf_block_t& table);
std::string dovrik_pdf_converter_table_to_html(const dovrik_pdf_block_t& table);
