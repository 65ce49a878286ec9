// pdf/convert/pdf_layout.h — turns the text layer of a page into blocks.
#pragma once

#include "pdf/convert/pdf_block.h"
#include "pdf/file/pdf_doc.h"

// A PAGE with its paragraphs in reading order, each classified, and list items in groups. With
// `structure` tables and equations are looked for too. Errors as dovrik_pdf_page_spans.
int dovrik_pdf_converter_text_blocks(dovrik_pdf_doc_t* doc, size_t page_index, bool structure,
                                     dovrik_arena_t* arena, dovrik_pdf_block_t** out);
