// pdf/pictures/pdf_image.h — takes a picture out of a PDF, as the bytes of a PNG or JPEG file.
//
// Pictures of 8 bits in gray, RGB, CMYK (which becomes RGB), by a profile or with a palette. A soft
// mask is a picture of its own.
#pragma once

#include "pdf/pictures/pdf_image_list.h"

struct dovrik_pdf_image_info_t {
  int64_t width, height;   // -1 when unknown
  const char* colorspace;  // "gray", "rgb", "cmyk", "indexed", "icc", "smask", "inline" or ""
};

dovrik_pdf_image_info_t dovrik_pdf_image_info(dovrik_pdf_doc_t* doc,
                                              const dovrik_pdf_image_ref_t& image);

struct dovrik_pdf_image_file_t {
  std::string bytes;
  const char* extension;  // ".png" or ".jpg"
};

// A PNG; with `native`, JPEG data stays as it is. DOVRIK_ERR_PDF_UNSUPPORTED for other kinds of
// picture and those above 256 MiB, DOVRIK_ERR_PDF_STREAM for too little data, or the code of the
// JPEG decoder; the reason is in pdf/pdf_error.h.
int dovrik_pdf_image_extract(dovrik_pdf_doc_t* doc, const dovrik_pdf_image_ref_t& image,
                             bool native, dovrik_pdf_image_file_t* out);
