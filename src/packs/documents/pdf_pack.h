// packs/documents/pdf_pack.h — what the PDF tools share. pdf_pack.cpp has those that read, and
// registers the whole family.
#pragma once

#include <string>

#include "packs/pack_call.h"
#include "pdf/file/pdf_doc.h"
#include "tools/permission/tool_paths.h"

// The records of pdf_write_pack.cpp and pdf_convert_pack.cpp.
extern const dovrik_tool_def_t dovrik_tool_pdf_create_def;
extern const dovrik_tool_def_t dovrik_tool_pdf_image_extract_def;
extern const dovrik_tool_def_t dovrik_tool_pdf_embed_image_def;
extern const dovrik_tool_def_t dovrik_tool_pdf_convert_def;

inline constexpr size_t dovrik_pdf_pack_output_cap = 1 << 20;

// A text argument; NULL when it is missing, since an empty password is a password.
const char* dovrik_pdf_pack_given(const dovrik_pack_call_t& call, const char* key);

// As dovrik_pack_call_t::resolve.
int dovrik_pdf_pack_path(const dovrik_pack_call_t& call, const char* tool, const char* key,
                         dovrik_tools_path_check_fn* check, char path[DOVRIK_PATH_CAP]);

// Opens a resolved path, with the call's password if it has one. Leaves the answer to the caller.
int dovrik_pdf_pack_open(const dovrik_pack_call_t& call, const char* path,
                         dovrik_pdf_doc_ptr_t* out);

// Answers with the text, cut to the cap and marked so when it is longer or `incomplete`, and then
// the note, unless it is NULL or empty. `total` is 0 when it isn't known.
int dovrik_pdf_pack_answer(const dovrik_pack_call_t& call, const char* tool, std::string text,
                           bool incomplete, size_t total, const char* hint, const char* note);

// Answers with the formatted line and, in a second one, the library's reason for `rc`.
int dovrik_pdf_pack_fail(const dovrik_pack_call_t& call, int rc, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
