// packs/documents/pdf_pack.h — what the PDF tools share. pdf_pack.cpp has those that read, and
// registers the whole family.
#pragma once

#include "packs/pack_call.h"
#include "pdf/file/pdf_doc.h"

// The records of the tools that write.
extern const dovrik_tool_def_t dovrik_tool_pdf_create_def;
extern const dovrik_tool_def_t dovrik_tool_pdf_image_extract_def;
extern const dovrik_tool_def_t dovrik_tool_pdf_embed_image_def;
extern const dovrik_tool_def_t dovrik_tool_pdf_convert_def;

// Answers with the formatted line and, in a second one, the library's reason for `rc`.
int dovrik_pdf_pack_fail(const dovrik_pack_call_t& call, int rc, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
