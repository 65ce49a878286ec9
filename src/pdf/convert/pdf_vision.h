// pdf/convert/pdf_vision.h — has a model cut the pages of a PDF into blocks.
//
// The model is shown a picture of the page, which the program pdftoppm draws. Failing that it is
// given the page's text, and failing that too, the page is read from its text layer alone.
#pragma once

#include <string>

#include "api/api.h"
#include "pdf/convert/pdf_block.h"
#include "pdf/file/pdf_doc.h"

// What asks the model from now on, in place of dovrik_api_chat; NULL: nothing does. Not while a
// document is being converted.
using dovrik_pdf_vlm_chat_fn = decltype(dovrik_api_chat)*;
void dovrik_pdf_converter_vlm_set_api(dovrik_pdf_vlm_chat_fn chat);

// One pass over the pages of one document.
class dovrik_pdf_vision_t {
 public:
  // `path` is the file of `doc`. `api` may be NULL: no model then. `model` replaces its model
  // unless NULL; `pdftoppm` is that program. All must outlive the pass.
  dovrik_pdf_vision_t(dovrik_pdf_doc_t* doc, const char* path, const dovrik_api_config_t* api,
                      const char* model, const char* pdftoppm);

  // A PAGE with its blocks. A page that the model doesn't read and that has no text layer is
  // DOVRIK_ERR_PDF_UNSUPPORTED; other errors as dovrik_pdf_page_spans.
  int read_page(size_t page_index, dovrik_arena_t* arena, dovrik_pdf_block_t** out);

  // The model's answer about one picture; NULL when it gives none.
  static const char* ask_about(const dovrik_api_config_t* api, const char* prompt,
                               std::string_view png, dovrik_arena_t* arena);

  // Tells of the pages so far whose picture the model did not read, and why; "" for none.
  std::string note() const;

 private:
  int ask(std::span<const dovrik_api_message_t> messages, dovrik_arena_t* arena, char** answer);
  int show(const char* prompt, std::string_view png, dovrik_arena_t* arena, char** answer);
  int ask_with_picture(size_t page_index, dovrik_arena_t* arena, char** answer);
  int ask_with_text(size_t page_index, const char* text, dovrik_arena_t* arena, char** answer);
  int read_text(size_t page_index, dovrik_arena_t* scratch, dovrik_pdf_block_t** page);

  dovrik_pdf_doc_t* doc_;
  const char *path_, *pdftoppm_;
  dovrik_api_config_t api_;
  bool out_of_reach_;    // asking again would only cost time
  std::string trouble_;  // the latest
  size_t from_text_ = 0, without_model_ = 0;
};

// A paragraph about a figure, and a table as JSON of the model's own making; NULL without an
// answer.
const char* dovrik_pdf_converter_vlm_describe_figure(std::string_view png,
                                                     const dovrik_api_config_t* api,
                                                     dovrik_arena_t* arena);
const char* dovrik_pdf_converter_vlm_extract_table(std::string_view png,
                                                   const dovrik_api_config_t* api,
                                                   dovrik_arena_t* arena);
