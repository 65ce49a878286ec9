// pdf/file/pdf_page.h — a page: its size, its resources, its content. Indexes count from 0.
#pragma once

#include <string>

#include "pdf/file/pdf_doc.h"
#include "pdf/file/pdf_lexer.h"

// With what the page inherits from the tree above it.
struct dovrik_pdf_page_t {
  dovrik_pdf_value_t dict;
  dovrik_pdf_value_t resources;      // a dictionary or null
  double box[4] = {0, 0, 612, 792};  // the MediaBox: x0 y0 x1 y1, lower left corner first
  bool has_box = false;
  int rotation = 0;              // clockwise: 0, 90, 180 or 270
  int32_t written_rotation = 0;  // such as -90 or 450

  // As it is shown, after the rotation: the space of spans and lines.
  double width() const { return rotation % 180 ? box[3] - box[1] : box[2] - box[0]; }
  double height() const { return rotation % 180 ? box[2] - box[0] : box[3] - box[1]; }
};

// -22 for an index beyond the pages, DOVRIK_ERR_PDF_ENCRYPTED for a locked document, or why the
// page or its resources can't be loaded.
int dovrik_pdf_page_load(dovrik_pdf_doc_t* doc, size_t index, dovrik_pdf_page_t* out);

// The decoded content streams, joined by line feeds. Empty for a page without any.
int dovrik_pdf_page_contents(dovrik_pdf_doc_t* doc, const dovrik_pdf_page_t& page,
                             std::string* out);

// The MediaBox, [0 0 612 792] when there is none. NULL outputs are skipped.
int dovrik_pdf_page_mediabox(dovrik_pdf_doc_t* doc, size_t index, double* x0, double* y0,
                             double* x1, double* y1);

// " (A4)", " (letter landscape)" and the like for a size in points, else "".
const char* dovrik_pdf_page_size_name(double width, double height);

// Walks the page tree from its root and lists the leaves in the document; a step of opening. A kid
// that can't be loaded counts as a page, which fails when it is read.
int dovrik_pdf_collect_pages(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& root);
