// needs: qpdf
#include "pdf/file/pdf_crypt.h"

#include "base/hex.h"
#include "pdf/file/pdf_keys.h"
#include "pdf/file/pdf_lexer.h"
#include "pdf/file/pdf_metadata.h"
#include "pdf/pdf_testing.h"
#include "platform/fileio.h"
#include "selftest/shell.h"
#include "selftest/tap.h"

namespace {

using namespace std::literals;

// The owner's password is "owner".
constexpr struct {
  int revision, bits;
  // `password` is the user's, `o` and `u` go into /O and /U as they stand, and `content` is the
  // encrypted content stream, all three in the hex notation of PDF strings.
  const char *password, *o, *u, *content;
} own_files[] = {
    {2, 40, "user", "<4f27b5422b876f7cf8b3ca2d7dae9a069963467853ba5b933559d5e441487c7d>",
     "<651205a589e0042adb758626315c29df32f96cf939cd16f4931c37927f0f5295>",
     "<9236c259a7d2425bc76607809fa08a74>"},
    {3, 128, "", "<0f3f77c2affbee52e46e1ff27024b4549db314c6f7e45015efc5c8dc3bd56a09>",
     "<95ec1c939b4a6940f62fab848e0be1da72396641273e772091bdbc5dea1ba3cd>",
     "<c6c786a71d34735f0990ac182360bec2>"},
    {4, 128, "user",
     "<404142434445464748494a4b4c4d4e4f505152535455565758595a5b5c5d5e5fded7f51dd9444becc6b6a229f888"
     "7ff5>",
     "<808182838485868788898a8b8c8d8e8f909192939495969798999a9b9c9d9e9f8bf9f71b9ee5eeaab8237b74a1cc"
     "f0ce>",
     "<56f331302f7ae84a7912df4c5f12ea94>"},
    {5, 256, "user",
     "<404142434445464748494a4b4c4d4e4f505152535455565758595a5b5c5d5e5fd72bd4b204b8ac8f3b498a9833a3"
     "36db>",
     "<808182838485868788898a8b8c8d8e8f909192939495969798999a9b9c9d9e9f4dede182cc8951add38a86160e1e"
     "3658>",
     "<5709b46d8d872999bfc969e6d5b3d66acc5ccdd7a725328b0ad0a49ff46ce313>"},
    {6, 256, "user",
     "<404142434445464748494a4b4c4d4e4f505152535455565758595a5b5c5d5e5fc3cd5e1e8ede5af176dd9f9f69e4"
     "f6a7>",
     "<808182838485868788898a8b8c8d8e8f909192939495969798999a9b9c9d9e9f257f797a3b8c7f461e72fa34cc5a"
     "2b52>",
     "<271b4a04f7b4599a74d9a9fbc8f6b6c6306e7cfa30d15b9c57e9a12ed13e6a7a>"},
};

// Each row has the revision that qpdf should produce and the end of its command line: the key
// length, the encryption options up to "--", then general ones. The options also name the test.
constexpr struct {
  int revision;
  const char* options;
} peer_files[] = {
    {2, "40 --"},
    {3, "128 --use-aes=n --"},
    {4, "128 --use-aes=n --force-V4 --"},
    {4, "128 --use-aes=y --cleartext-metadata --"},
    {5, "256 --force-R5 --"},
    {6, "256 -- --object-streams=generate --linearize"},
};

// `expected` is either the text of the page or "!" followed by an error code.
bool reads(const std::string& bytes, const char* password, const char* expected) {
  return dovrik_pdf_test_is(dovrik_pdf_test_text(bytes, "text", password), expected);
}

void check_primitives() {
  const auto md5 = [](std::initializer_list<std::string_view> pieces) {
    char hex[33];
    dovrik_hex_encode(dovrik_pdf_md5(pieces).data(), 16, hex);
    return std::string(hex);
  };
  const std::string forty = "1234567890123456789012345678901234567890";
  // The pieces must hash as if joined, so "a" and "bc" give the MD5 of "abc". Twice forty
  // characters make 80 bytes, which crosses MD5's 64-byte block.
  dovrik_test_ok(md5({}) == "d41d8cd98f00b204e9800998ecf8427e" &&
                     md5({"a", "bc"}) == "900150983cd24fb0d6963f7d28e17f72" &&
                     md5({forty, forty}) == "57edf4a22be3c955ac49da2e2107b67a",
                 "MD5");
  std::string text = "Plaintext";
  dovrik_pdf_rc4("Key", reinterpret_cast<uint8_t*>(text.data()), text.size());
  dovrik_test_ok(text == "\xbb\xf3\x16\xe8\xd9\x40\xaf\x0a\xd3", "RC4");
}

void check_own_scheme() {
  for (const auto& c : own_files) {
    std::string content;
    // The PDF string parser turns the hex into raw bytes, which then serve as the content stream.
    dovrik_pdf_parse_string({dovrik_pdf_kind_t::string, c.content}, &content);
    dovrik_pdf_test_file_t file(content);
    // Without /CF the key length comes from /Length, and without /Filter the handler counts as the
    // standard one. The standard check has to turn the password down before the own scheme gets
    // its turn.
    file.objects[6] = "<</R " + std::to_string(c.revision) + "/Length " + std::to_string(c.bits) +
                      "/P -4/O" + c.o + "/U" + c.u + ">>";
    file.trailer = "/Encrypt 6 0 R/ID[(0123456789abcdef)()]";
    // A NULL password makes no attempt at unlocking, while "" is a real try. That is why NULL must
    // fail even for the row whose password is empty.
    const std::string bytes = file.bytes();
    // There the owner's password leads to the key only when the user's is empty.
    dovrik_test_ok(reads(bytes, c.password, "Hello\n") && reads(bytes, "wrong", "!-1158") &&
                       reads(bytes, nullptr, "!-1157") &&
                       reads(bytes, "owner", *c.password ? "!-1158" : "Hello\n"),
                   ("our own scheme, revision " + std::to_string(c.revision)).c_str());
  }
  // The handler is refused before the password is looked at, so any password would do here.
  dovrik_pdf_test_file_t file;
  file.trailer = "/Encrypt<</Filter/Adobe.PubSec>>";
  dovrik_test_ok(reads(file.bytes(), "", "!-1157: the security handler"), "another handler");
}

// The title is a string, so this covers the cipher for strings, where the page's text covers the
// one for streams. It also checks whose password the document takes it for.
bool opens_with_title(const char* password, bool owner) {
  const dovrik_arena_scope_t arena;
  dovrik_pdf_doc_t* doc;
  if (dovrik_pdf_open_with_password("locked.pdf", arena, password, &doc)) return false;
  // Declared after the arena, so the document is closed before the arena goes.
  const dovrik_pdf_doc_ptr_t closer(doc);
  char* title;
  dovrik_pdf_metadata(doc, arena, &title, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  return title == "Secret"sv && dovrik_pdf_is_owner_password(doc) == owner;
}

void check_peer_files() {
  dovrik_pdf_test_file_t file;
  file.objects[6] = "<</Title(Secret)>>";
  file.trailer = "/Info 6 0 R";
  dovrik_test_write_file("plain.pdf", file.bytes());
  for (const auto& c : peer_files) {
    int code;
    // The user's password comes first, then the owner's. The "ü" makes the way through
    // PDFDocEncoding count up to revision 4, and qpdf needs --allow-weak-crypto to write the RC4
    // files.
    dovrik_test_shell("qpdf --warning-exit-0 --allow-weak-crypto --encrypt üser owner "s +
                          c.options + " plain.pdf locked.pdf 2>&1",
                      &code);
    // 127 is the shell's code for a command it can't find. A skipped test still counts towards the
    // plan.
    if (code == 127) {
      dovrik_test_skip(c.options, "qpdf is missing");
      continue;
    }
    const dovrik_arena_scope_t arena;
    dovrik_pdf_encrypt_info_t info = {};
    // No password is given here: the revision must be readable from a locked file.
    dovrik_pdf_get_encrypt_info("locked.pdf", arena, &info);
    std::string bytes;
    dovrik_fileio_read_text("locked.pdf", 1 << 20, &bytes);
    dovrik_test_ok(
        info.revision == c.revision && reads(bytes, "üser", "Hello\n") &&
            reads(bytes, "owner", "Hello\n") && reads(bytes, "", "!-1158") &&
            opens_with_title("üser", false) && opens_with_title("owner", true) &&
            dovrik_pdf_get_encrypt_info("plain.pdf", arena, &info) == DOVRIK_ERR_PDF_NOT_ENCRYPTED,
        c.options);
  }
}

}  // namespace

int test_pdf_crypt() {
  // 3 + 5 + 6 = 14: the three are MD5, RC4 and the foreign security handler, the others one for
  // each row of the two tables.
  dovrik_test_plan(3 + std::size(own_files) + std::size(peer_files));
  check_primitives();
  check_own_scheme();
  check_peer_files();
  return dovrik_test_done();
}
