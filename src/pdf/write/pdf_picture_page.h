// pdf/write/pdf_picture_page.h — adds a page that shows one picture, centred and as large as the
// margins allow.
//
// `file` is the bytes of the picture's file. Only opaque gray and RGB pictures will do. Errors as
// pdf_writer.h says, and those of the decoder, with their reason in pdf/pdf_error.h.
#pragma once

#include "pdf/write/pdf_writer.h"

inline constexpr size_t dovrik_pdf_picture_limit = size_t{256} << 20;  // a file, and its pixels

// PNG, BMP or GIF: the pixels are stored without loss.
int dovrik_pdf_writer_add_page_image(dovrik_pdf_writer_t* writer, std::string_view file);

// The file goes in unchanged.
int dovrik_pdf_writer_add_page_jpeg(dovrik_pdf_writer_t* writer, std::string_view file);
