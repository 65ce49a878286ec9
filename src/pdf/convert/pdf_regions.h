// pdf/convert/pdf_regions.h — cuts pages into regions by the places of their text alone, from the
// top down, whatever order the file has.
#pragma once

#include "pdf/convert/pdf_block.h"
#include "pdf/file/pdf_doc.h"

// A PAGE for each page, with a TEXT block for each region; *out is NULL for a file without pages.
// Errors as dovrik_pdf_page_spans.
int dovrik_pdf_converter_layout_analyze(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena,
                                        dovrik_pdf_converter_document_t** out);
