// pdf/pdf_error.h — the codes of the PDF library, and the words that go with them.
//
// A code says what kind of thing went wrong, the reason says what it was:
//
//   return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "filter %s is not supported", name);
//   ...
//   fprintf(stderr, "  %s\n", dovrik_pdf_reason(rc));
//
// Beside these codes the library returns negative errno values (-22 bad argument, -12 no memory,
// -4 interrupted).
#pragma once

enum : int {
  DOVRIK_ERR_PDF_HEADER = -1150,       // not a PDF file
  DOVRIK_ERR_PDF_XREF = -1151,         // the cross-reference is missing or damaged
  DOVRIK_ERR_PDF_OBJECT = -1152,       // an object is missing or not what it must be
  DOVRIK_ERR_PDF_STREAM = -1153,       // stream data doesn't decode
  DOVRIK_ERR_PDF_TRUNCATED = -1155,    // the file ends early
  DOVRIK_ERR_PDF_UNSUPPORTED = -1156,  // a construct that isn't supported, or a limit
  DOVRIK_ERR_PDF_ENCRYPTED = -1157,    // locked, or encrypted in a way that isn't supported
  DOVRIK_ERR_PDF_PASSWORD = -1158,
  DOVRIK_ERR_PDF_PAGE_LIMIT = -1159,  // a writer holds 100,000 pages already
  DOVRIK_ERR_PDF_NOT_ENCRYPTED = -1160,
};

// Notes for the calling thread why `code` is about to be returned, and returns it. Any negative
// code will do. Bytes that aren't printable text become "?", so names from a file may be quoted.
int dovrik_pdf_fail(int code, const char* format, ...) __attribute__((format(printf, 2, 3)));

// The reason that this thread noted last, if it was for `code`; else general words for the code.
// One line without its end, never NULL, valid until the thread's next failure.
const char* dovrik_pdf_reason(int code);
