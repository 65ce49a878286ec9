// pdf/convert/pdf_converter.h — converts a PDF into the tree of pdf_block.h, which pdf_export.h
// writes as Markdown, HTML, JSON or chunks.
#pragma once

#include "pdf/convert/pdf_block.h"
#include "pdf/file/pdf_doc.h"

struct dovrik_api_config_t;

enum class dovrik_pdf_mode_t : int32_t {
  TEXT_ONLY,  // paragraphs, headings, lists and code from the text layer
  STRUCTURE,  // also tables and equations
  OCR,        // a model reads the pages: see pdf_vision.h
  VLM,        // the same
};

struct dovrik_pdf_converter_options_t {
  dovrik_pdf_mode_t mode = dovrik_pdf_mode_t::TEXT_ONLY;
  const dovrik_api_config_t* api = nullptr;  // where the model is
  const char* vlm_model = nullptr;           // NULL: that of `api`
  const char* pdftoppm = "pdftoppm";         // the program that draws a page for the model
  bool no_ocr = false;                       // no model, whatever else is said
  bool force_ocr = false;                    // the model, whatever the mode
  int32_t first_page = 1, last_page = 0;     // from 1; a last page of 0 is the file's last
  int32_t max_pages = 0;                     // 0: no limit
  const char* password = nullptr;

  // These take "text_only", "structure", "ocr" or "vlm", and "3" or "2-5"; false for anything else.
  bool set_mode(std::string_view name);
  bool set_pages(const char* range);

  bool uses_model() const { return !no_ocr && (force_ocr || mode >= dovrik_pdf_mode_t::OCR); }
};

// The document lives in `arena`; tell the user its `note`. A page that can't be read fails the
// whole, with a code and a reason of pdf/pdf_error.h.
int dovrik_pdf_converter_convert(const dovrik_pdf_converter_options_t& options, const char* path,
                                 dovrik_arena_t* arena, dovrik_pdf_converter_document_t** out);

// The same for the file at `path` that is open already. A result beyond 256 MiB is an error.
int dovrik_pdf_converter_convert_doc(const dovrik_pdf_converter_options_t& options,
                                     dovrik_pdf_doc_t* doc, const char* path, dovrik_arena_t* arena,
                                     dovrik_pdf_converter_document_t** out);

// Two names for the same with the model asked, whatever the options' mode.
int dovrik_pdf_converter_vlm_ocr(dovrik_pdf_converter_options_t options, dovrik_pdf_doc_t* doc,
                                 const char* path, dovrik_arena_t* arena,
                                 dovrik_pdf_converter_document_t** out);
inline constexpr auto dovrik_pdf_converter_hybrid_analyze = dovrik_pdf_converter_vlm_ocr;
