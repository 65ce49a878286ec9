#include "cli/self_update.h"

#include <openssl/evp.h>
#include <unistd.h>

#include <iterator>

#include "base/hex.h"
#include "net/loopback.h"
#include "selftest/shell.h"
#include "selftest/tap.h"
#include "shell/repl_testing.h"

namespace {

struct signer_t {
  EVP_PKEY* key = EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519");
  char public_key[65];

  signer_t() {
    uint8_t raw[32];
    size_t length = sizeof raw;
    EVP_PKEY_get_raw_public_key(key, raw, &length);
    dovrik_hex_encode(raw, length, public_key);
  }
  ~signer_t() { EVP_PKEY_free(key); }

  std::string sign(const std::string& message) const {
    uint8_t signature[64];
    size_t length = sizeof signature;
    EVP_MD_CTX* ctx = EVP_MD_CTX_new();
    EVP_DigestSignInit(ctx, nullptr, nullptr, nullptr, key);
    EVP_DigestSign(ctx, signature, &length, reinterpret_cast<const uint8_t*>(message.data()),
                   message.size());
    EVP_MD_CTX_free(ctx);
    return {signature, signature + length};
  }
};

std::string answer(const std::string& body, size_t missing = 0) {
  return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size() + missing) +
         "\r\n\r\n" + body;
}

}  // namespace

int test_self_update() {
  const signer_t signer, stranger;
  const std::string release = "\177ELF" + std::string(5000, 'r'),
                    good = answer(signer.sign(release));
  const std::string foreign = "\177ELF" + std::string(5000, 'f');
  const struct {
    std::string program, signature;
    int code;
    const char* says;
  } cases[] = {
      {answer(release.substr(0, 99) + 's' + release.substr(100)), good, 69,
       "signature does not fit"},
      {answer(release), answer(stranger.sign(release)), 69, "signature does not fit"},
      {answer(release), answer(""), 69, "signature does not fit"},
      {answer(release), "HTTP/1.1 404 No\r\nContent-Length: 0\r\n\r\n", 69,
       "HTTP 404 for the signature"},
      {answer(release, 1), good, 69, "download failed"},
      {answer("<html>"), good, 69, "not a valid binary"},
      {answer(release.substr(0, 4095)), good, 69, "too small"},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n1\r\n\177\r\n138b\r\n" +
           release.substr(1) + "\r\n0\r\n\r\n",
       good, 0, "Updated successfully"},
      {answer(release), good, 0, "Already up to date"},
      {answer(foreign), answer(signer.sign(foreign)), 69, "another processor"},
  };
  dovrik_test_plan(std::size(cases) + 1);
  dovrik_test_write_file("bin/program", "old");
  bool updated = false;
  for (const auto& c : cases) {
    updated |= c.code == 0;
    const dovrik_loopback_t server([&](int fd) {
      dovrik_loopback_send(
          fd, dovrik_loopback_request(fd).starts_with("GET /r.sig ") ? c.signature : c.program);
    });
    int code = -1, ignored;
    const std::string said = dovrik_test_output_of([&] {
      code = dovrik_cli_update_install("http://127.0.0.1:" + std::to_string(server.port()) + "/r",
                                       signer.public_key, "bin/program");
    });
    dovrik_test_ok(code == c.code && said.find(c.says) != said.npos &&
                       dovrik_test_shell("ls bin; cat bin/*", &ignored) ==
                           "program\n" + (updated ? release : "old") &&
                       (access("bin/program", X_OK) == 0) == updated,
                   c.says);
  }
  dovrik_test_ok(dovrik_cli_size_text(1023) == "1023 B" &&
                     dovrik_cli_size_text(1048575) == "1024.0 KB" &&
                     dovrik_cli_size_text(1572864) == "1.5 MB",
                 "sizes in words");
  return dovrik_test_done();
}
