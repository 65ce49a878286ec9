/*
 * Opens a PDF from a path, a descriptor or memory. All ways meet in read_structure(), which checks
 * the header, reads the cross-reference data, tries the password if there is one, and collects the
 * pages unless the document is still locked. An encrypted file opened with a NULL password is no
 * error: it stays locked, and dovrik_pdf_check_unlocked() reports that to whoever needs the
 * content. When opening fails, the half-built document is freed and the caller gets NULL.
 */
#include "pdf/file/pdf_doc.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstring>

#include "pdf/file/pdf_crypt.h"
#include "pdf/file/pdf_doc_state.h"
#include "pdf/file/pdf_object.h"
#include "pdf/file/pdf_page.h"
#include "pdf/file/pdf_xref.h"

namespace {

int read_header(dovrik_pdf_doc_t* doc) {
  std::string head;
  if (const int rc = dovrik_pdf_read_range(doc, 0, 8, &head)) return rc;
  if (!head.starts_with("%PDF-"))
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_HEADER, "not a PDF file: it does not begin with %%PDF-");
  // In "%PDF-1.7" the version runs to the end of the eight bytes; the search then finds nothing,
  // and substr takes all that is left, "1.7".
  doc->version = head.substr(5, head.find_first_not_of("0123456789.", 5) - 5);
  return 0;
}

int load_catalog(dovrik_pdf_doc_t* doc) {
  doc->catalog = dovrik_pdf_dict_get(doc, doc->trailer, "Root");
  const auto root = dovrik_pdf_dict_get(doc, doc->catalog, "Pages");
  if (root.error) return root.error;
  if (!root.is_dict()) return dovrik_pdf_fail(DOVRIK_ERR_PDF_OBJECT, "the file has no page tree");
  return dovrik_pdf_collect_pages(doc, root);
}

int read_structure(dovrik_pdf_doc_t* doc, const char* password) {
  if (!doc->texts) return -ENOMEM;
  int rc = read_header(doc);
  if (rc || (rc = dovrik_pdf_xref_read(doc))) return rc;
  // The trailer is known only once the cross-reference data has been read.
  doc->encrypted = !dovrik_pdf_dict_find(doc->trailer, "Encrypt").is_null();
  if (doc->encrypted && password && (rc = dovrik_pdf_crypt_unlock(doc, password))) return rc;
  // The page tree may lie in encrypted object streams, so it has to wait for the key. Until then
  // the page count is 0.
  return doc->locked() ? 0 : load_catalog(doc);
}

int open_file(const char* path, const char* password, dovrik_pdf_doc_t** out) {
  // Without O_NONBLOCK, a pipe would keep us waiting only to be refused.
  const dovrik_fd_t file(open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  // dovrik_pdf_open_fd works on a duplicate, so `file` can close its own descriptor on return.
  return file ? dovrik_pdf_open_fd(file.get(), password, out)
              : dovrik_pdf_fail(-errno, "%s", strerror(errno));
}

}  // namespace

// The arena is required but holds nothing of the document, which lives until dovrik_pdf_close.
int dovrik_pdf_open(const char* path, dovrik_arena_t* arena, dovrik_pdf_doc_t** out) {
  if (out) *out = nullptr;
  return path && arena && out ? open_file(path, nullptr, out) : -EINVAL;
}

int dovrik_pdf_open_with_password(const char* path, dovrik_arena_t* arena, const char* password,
                                  dovrik_pdf_doc_t** out) {
  if (out) *out = nullptr;
  // NULL becomes the empty password, so unlike dovrik_pdf_open this tries to unlock an encrypted
  // file.
  return path && arena && out ? open_file(path, password ? password : "", out) : -EINVAL;
}

int dovrik_pdf_open_fd(int fd, const char* password, dovrik_pdf_doc_t** out) {
  if (!out) return -EINVAL;
  *out = nullptr;
  dovrik_pdf_doc_ptr_t doc(new dovrik_pdf_doc_t);
  // The caller keeps its descriptor and may close it at any time.
  doc->file.reset(fcntl(fd, F_DUPFD_CLOEXEC, 0));
  struct stat info;
  if (!doc->file || fstat(doc->file.get(), &info) != 0)
    return dovrik_pdf_fail(-errno, "%s", strerror(errno));
  if (S_ISDIR(info.st_mode)) return dovrik_pdf_fail(-EISDIR, "%s", strerror(EISDIR));
  // Only a regular file has the fixed size that is taken from `info` below.
  if (!S_ISREG(info.st_mode))
    return dovrik_pdf_fail(-EIO, "a PDF can only be read from a regular file");
  doc->file_size = info.st_size;
  const int rc = read_structure(doc.get(), password);
  if (rc == 0) *out = doc.release();
  return rc;
}

int dovrik_pdf_open_memory(std::string_view bytes, const char* password, dovrik_pdf_doc_t** out) {
  if (!out) return -EINVAL;
  dovrik_pdf_doc_ptr_t doc(new dovrik_pdf_doc_t);
  doc->memory = bytes;
  doc->file_size = std::ssize(bytes);
  const int rc = read_structure(doc.get(), password);
  *out = rc ? nullptr : doc.release();
  return rc;
}

void dovrik_pdf_close(dovrik_pdf_doc_t* doc) {
  delete doc;
}

int dovrik_pdf_check_unlocked(const dovrik_pdf_doc_t* doc) {
  if (!doc) return -EINVAL;
  if (!doc->locked()) return 0;
  return dovrik_pdf_fail(DOVRIK_ERR_PDF_ENCRYPTED,
                         "the file is encrypted and needs a password, perhaps the empty one");
}

size_t dovrik_pdf_page_count(const dovrik_pdf_doc_t* doc) {
  return doc ? doc->pages.size() : 0;
}

// Opens without a password, as /Encrypt can be read while the file is locked. For a file that
// isn't encrypted, `out` is left untouched.
int dovrik_pdf_get_encrypt_info(const char* path, dovrik_arena_t* arena,
                                dovrik_pdf_encrypt_info_t* out) {
  dovrik_pdf_doc_t* opened;
  if (const int rc = out ? dovrik_pdf_open(path, arena, &opened) : -EINVAL) return rc;
  const dovrik_pdf_doc_ptr_t doc(opened);
  return doc->encrypted ? dovrik_pdf_crypt_describe(opened, out) : DOVRIK_ERR_PDF_NOT_ENCRYPTED;
}
