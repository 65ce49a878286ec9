// pdf/file/pdf_doc.h — opens a PDF file for reading.
//
// Opening reads the cross-reference and lists the pages; everything else is read when it is asked
// for. Damaged files are not repaired, and the work spent on one is bounded by its size. Results
// are 0 or a code of pdf/pdf_error.h, which also tells the reason. A document serves one thread at
// a time.
//
// From here: pdf_object.h and pdf_stream.h for its objects, pdf_page.h for its pages,
// pdf_metadata.h for what it says about itself, ../text/pdf_text.h for its text.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>

#include "base/arena.h"
#include "pdf/pdf_error.h"

struct dovrik_pdf_doc_t;

// Opens the file; *out is NULL after a failure. The document keeps what it needs on the heap and
// leaves nothing in `arena`. An encrypted file opens locked: see dovrik_pdf_check_unlocked.
int dovrik_pdf_open(const char* path, dovrik_arena_t* arena, dovrik_pdf_doc_t** out);

// The same, and unlocks an encrypted file with the user's or the owner's password (NULL: the empty
// one). DOVRIK_ERR_PDF_PASSWORD for a wrong one, DOVRIK_ERR_PDF_ENCRYPTED for an unknown scheme.
int dovrik_pdf_open_with_password(const char* path, dovrik_arena_t* arena, const char* password,
                                  dovrik_pdf_doc_t** out);

// As the two above, for an open file (the descriptor stays the caller's) and for bytes that outlive
// the document. With a NULL password it stays locked.
int dovrik_pdf_open_fd(int fd, const char* password, dovrik_pdf_doc_t** out);
int dovrik_pdf_open_memory(std::string_view bytes, const char* password, dovrik_pdf_doc_t** out);

void dovrik_pdf_close(dovrik_pdf_doc_t* doc);  // NULL is fine

struct dovrik_pdf_closer_t {
  void operator()(dovrik_pdf_doc_t* doc) const { dovrik_pdf_close(doc); }
};
using dovrik_pdf_doc_ptr_t = std::unique_ptr<dovrik_pdf_doc_t, dovrik_pdf_closer_t>;

// 0, or DOVRIK_ERR_PDF_ENCRYPTED with a reason that asks for the password. A locked document has
// no pages, so whoever loops over them asks this first.
int dovrik_pdf_check_unlocked(const dovrik_pdf_doc_t* doc);

size_t dovrik_pdf_page_count(const dovrik_pdf_doc_t* doc);  // 0 for NULL

struct dovrik_pdf_encrypt_info_t {
  int32_t revision;
  int32_t key_len;           // in bits
  int32_t encrypt_metadata;  // revisions 4 to 6, else 0
  int32_t permissions;
  int32_t version;  // revisions 5 and 6, else 0
};

// How a file is encrypted; needs no password. DOVRIK_ERR_PDF_NOT_ENCRYPTED for a plain one.
int dovrik_pdf_get_encrypt_info(const char* path, dovrik_arena_t* arena,
                                dovrik_pdf_encrypt_info_t* out);

bool dovrik_pdf_is_owner_password(const dovrik_pdf_doc_t* doc);
