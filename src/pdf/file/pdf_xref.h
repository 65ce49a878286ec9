// pdf/file/pdf_xref.h — reads the cross-reference, which says where each object is.
//
// A file ends with the offset of its newest section, a table or a stream; each section names the
// one before it. The newest section that mentions an object holds, also when it frees it.
#pragma once

struct dovrik_pdf_doc_t;

// Fills the document's `xref` and `trailer`. A circle of sections, an offset outside the file and
// an older table without a trailer end the chain quietly; other damage is an error.
int dovrik_pdf_xref_read(dovrik_pdf_doc_t* doc);
