// pdf/file/pdf_crypt.h — the password protection of a document.
//
// Files of other programs follow the standard security handler of ISO 32000, revisions 2 to 6.
// When a password doesn't fit by those rules, dovrik's own scheme is tried, which uses the same
// entries of /Encrypt with other checks and keys, and leaves strings in the clear.
#pragma once

#include <string>

#include "pdf/file/pdf_doc.h"

// Gives an encrypted document its `crypt`, which wipes its key when it goes.
// DOVRIK_ERR_PDF_PASSWORD for a wrong password, DOVRIK_ERR_PDF_ENCRYPTED for
// another handler, revision or cipher.
int dovrik_pdf_crypt_unlock(dovrik_pdf_doc_t* doc, std::string_view password);

// What /Encrypt says; a revision or key length that isn't supported is 0.
int dovrik_pdf_crypt_describe(dovrik_pdf_doc_t* doc, dovrik_pdf_encrypt_info_t* out);

enum class dovrik_pdf_sealed_t { string, stream };

// Decrypts, in place, a string or the data of that object. DOVRIK_ERR_PDF_ENCRYPTED while the
// document is locked, DOVRIK_ERR_PDF_STREAM for data that can't have come from the cipher.
int dovrik_pdf_crypt_decrypt(dovrik_pdf_doc_t* doc, int32_t object, dovrik_pdf_sealed_t what,
                             std::string* data);
