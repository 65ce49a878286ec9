// pdf/pictures/pdf_image_list.h — finds the pictures of a page; pdf_image.h takes them out.
#pragma once

#include <string>
#include <vector>

#include "pdf/file/pdf_doc.h"
#include "pdf/file/pdf_lexer.h"

// Valid while its document is open.
struct dovrik_pdf_image_ref_t {
  enum { xobject, soft_mask, in_content } kind;
  dovrik_pdf_value_t object;          // of the first two
  dovrik_pdf_value_t resources = {};  // of the last, as the rest
  std::string header = {}, data = {};

  dovrik_pdf_value_t dict() const {
    return kind == in_content ? dovrik_pdf_value_t{dovrik_pdf_kind_t::dict, header} : object;
  }
};

// The pictures that the page names, each once and followed by its soft mask, those of its forms
// among them; then those inside the content. Of resources that it may share with other pages only
// what it draws counts. After a failure `out` holds what could be found all the same.
int dovrik_pdf_page_image_list(dovrik_pdf_doc_t* doc, size_t page_index,
                               std::vector<dovrik_pdf_image_ref_t>* out);
