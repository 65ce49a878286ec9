// pdf/file/pdf_stream.h — the data of streams: read, decrypted, passed through their filters.
//
// A stream is named by its dictionary, as the getters of pdf_object.h give it; a failed value gives
// its error. Data is never kept by the document. `out` is replaced, and only on success.
#pragma once

#include <string>

#include "pdf/file/pdf_lexer.h"

struct dovrik_pdf_doc_t;

// More than this, stored or decoded, is DOVRIK_ERR_PDF_UNSUPPORTED.
inline constexpr size_t dovrik_pdf_stream_limit = size_t{256} << 20;

// The stored bytes, decrypted but with the filters still on. DOVRIK_ERR_PDF_STREAM for what is no
// stream.
int dovrik_pdf_get_stream_raw(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& stream,
                              std::string* out);

// The decoded bytes of a stream with at most one filter (an array of one is fine).
int dovrik_pdf_get_stream(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& stream,
                          std::string* out);

// Undoes one filter in place: FlateDecode with the PNG predictors that `parms` (a dictionary or
// null) asks for, ASCIIHexDecode or ASCII85Decode. Any other, and the TIFF predictor, is
// DOVRIK_ERR_PDF_UNSUPPORTED; damaged data is DOVRIK_ERR_PDF_STREAM.
int dovrik_pdf_unfilter(dovrik_pdf_doc_t* doc, std::string_view filter,
                        const dovrik_pdf_value_t& parms, std::string* data);
