// pdf/write/pdf_writer.h — writes a new PDF file, page after page.
//
// Open, set what differs from the defaults, add pages (pdf_typeset.h, pdf_picture_page.h),
// finalize, close. Pages leave as they are made, so memory hardly grows with the document. Results
// are 0, a negative errno or a code of pdf/pdf_error.h; after finalize every call is -22. Once
// the output has failed, every further page and finalize fail with its code.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "pdf/pdf_error.h"

struct dovrik_pdf_writer_t;

inline constexpr size_t dovrik_pdf_page_limit = 100000;

// In points.
struct dovrik_pdf_geometry_t {
  double width = 612, height = 792, margin = 50;
  double font_size = 12, leading = 14.4;

  // Takes "letter", "a4", "legal" or "595x842"; false, and no change, for anything else.
  bool set_page_size(std::string_view name);
  bool has_room() const;  // for at least one character inside the margins
  double first_baseline() const;
  size_t lines_per_page() const;  // at least 1
};

// Takes the next bytes of the file: 0 or a negative errno.
using dovrik_pdf_write_fn = std::function<int(std::string_view)>;

int dovrik_pdf_writer_open(dovrik_pdf_writer_t** out, dovrik_pdf_write_fn write);
void dovrik_pdf_writer_close(dovrik_pdf_writer_t* writer);  // NULL is fine

struct dovrik_pdf_writer_closer_t {
  void operator()(dovrik_pdf_writer_t* writer) const { dovrik_pdf_writer_close(writer); }
};
using dovrik_pdf_writer_ptr_t = std::unique_ptr<dovrik_pdf_writer_t, dovrik_pdf_writer_closer_t>;

// Only before the first page. A margin below 0 and other values not above 0 change nothing.
int dovrik_pdf_writer_set_geometry(dovrik_pdf_writer_t* writer, double width, double height,
                                   double margin);
int dovrik_pdf_writer_set_font(dovrik_pdf_writer_t* writer, double font_size, double leading);

// UTF-8; NULL leaves one out.
int dovrik_pdf_writer_set_info(dovrik_pdf_writer_t* writer, const char* title, const char* author,
                               const char* producer);

size_t dovrik_pdf_writer_page_count(const dovrik_pdf_writer_t* writer);

// Tells of text that is not on the pages: '2 characters (first "Ł") are not in the font'; "" when
// all of it is.
std::string dovrik_pdf_writer_lost(const dovrik_pdf_writer_t* writer);

// Writes what makes the pages a file.
int dovrik_pdf_writer_finalize(dovrik_pdf_writer_t* writer);
