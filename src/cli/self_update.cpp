#include "cli/self_update.h"

#include <elf.h>
#include <fcntl.h>
#include <openssl/evp.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <memory>

#include "base/version.h"
#include "net/http.h"
#include "net/tls.h"
#include "net/url.h"
#include "platform/fileio.h"
#include "platform/shim.h"
#include "platform/ui_hooks.h"
#include "shell/setup/provider_probe.h"
#include "term/output.h"
#include "term/terminal.h"

namespace {

constexpr int bad_url = 2, unavailable = 69, internal = 70;
constexpr size_t min_size = 4096, max_size = 512 << 20, signature_size = 64;
constexpr std::string_view elf_magic = "\177ELF";

__attribute__((format(printf, 2, 3))) int fail(int code, const char* format, ...) {
  va_list args;
  va_start(args, format);
  dovrik_out_puts(stderr, "dovrik update: ");
  dovrik_out_vprintf(stderr, format, args);
  va_end(args);
  return code;
}

// Ed25519 takes its message in one piece, so a download stays in memory until it is believed.
struct dovrik_update_progress_t {
  bool is_program;
  std::string bytes = {};
  int64_t total = -1;
  int64_t drawn = -1;  // the percentage, or without a total the count of 64 KiB

  bool may_be_right() const {
    if (!is_program) return bytes.size() <= signature_size;
    return bytes.size() <= max_size &&
           elf_magic.starts_with(std::string_view(bytes).substr(0, elf_magic.size()));
  }

  void draw() {
    const int64_t step =
        total > 0 ? int64_t(bytes.size()) * 100 / total : int64_t(bytes.size() >> 16);
    if (step == drawn) return;
    drawn = step;
    std::string line = "  " + dovrik_cli_size_text(bytes.size());
    if (total > 0) {
      line += " / " + dovrik_cli_size_text(total) + " [";
      for (int cell = 0; cell < 20; cell++) line += cell < step / 5 ? "█" : "░";
    }
    line += total > 0 ? "] " + std::to_string(step) + "%" : " downloaded";
    dovrik_out_puts(stdout, line.c_str());
    dovrik_term_erase_to_eol(stdout);
    dovrik_out_puts(stdout, "\r");
    dovrik_out_flush(stdout);
  }
};

int dovrik_cli_update_progress(const void* data, size_t len, void* user) {
  auto* progress = static_cast<dovrik_update_progress_t*>(user);
  progress->bytes.append(static_cast<const char*>(data), len);
  if (!progress->may_be_right()) return -1;
  if (progress->is_program && dovrik_term_stream_is_tty(stdout)) progress->draw();
  return 0;
}

// 0 or the exit code, as what follows.
int download(const std::string& url, dovrik_update_progress_t* progress) {
  dovrik_url_t place;
  if (dovrik_url_parse(url.c_str(), &place) != 0)
    return fail(bad_url, "bad update URL: %s\n", url.c_str());
  dovrik_http_conn_t* conn;
  char detail[256] = "";
  if (const int rc =
          dovrik_http_connect_ex(place.host, place.port, place.use_tls, false, 0,
                                 dovrik_platform_ui_poll, &conn, nullptr, detail, sizeof detail)) {
    fail(unavailable, "connection failed (%d): %s\n", rc, dovrik_probe_strerror(rc));
    if (*detail)
      dovrik_out_printf(
          stderr,
          "  TLS detail: %s\n  Hint: system CA store may be missing or outdated. Try:\n"
          "    --ca-bundle /path/to/ca-certificates.crt\n",
          detail);
    return unavailable;
  }
  int status = 0;
  int rc = dovrik_http_stream(conn, {.path = place.path},
                              {.status = &status, .content_length = &progress->total},
                              dovrik_cli_update_progress, progress);
  dovrik_http_close(conn);
  if (progress->drawn >= 0) dovrik_out_puts(stdout, "\n");
  if (rc == 0 && progress->total >= 0 && size_t(progress->total) != progress->bytes.size())
    rc = DOVRIK_ERR_HTTP_TRUNCATED;
  if (!progress->may_be_right())
    return fail(unavailable, "downloaded data is not a valid %s\n",
                progress->is_program ? "binary" : "signature");
  if (rc == DOVRIK_ERR_HTTP_STATUS)
    return fail(unavailable, "server returned HTTP %d%s\n", status,
                progress->is_program ? "" : " for the signature");
  return rc ? fail(unavailable, "download failed (%d): %s\n", rc, dovrik_probe_strerror(rc)) : 0;
}

bool is_signed(const std::string& message, const std::string& signature, const char* public_key) {
  dovrik_tls_prepare();
  const auto bytes = [](const std::string& text) {
    return reinterpret_cast<const uint8_t*>(text.data());
  };
  uint8_t raw[32];
  size_t length = 0;
  if (!OPENSSL_hexstr2buf_ex(raw, sizeof raw, &length, public_key, '\0')) return false;
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
      EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, raw, length), EVP_PKEY_free);
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> check(EVP_MD_CTX_new(),
                                                                      EVP_MD_CTX_free);
  return key && check &&
         EVP_DigestVerifyInit(check.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
         EVP_DigestVerify(check.get(), bytes(signature), signature.size(), bytes(message),
                          message.size()) == 1;
}

// One key signs the releases for all processors, so a server could hand out another's.
bool is_for_other_processor(std::string_view program, std::string_view present) {
  constexpr size_t field = offsetof(Elf64_Ehdr, e_machine), size = sizeof(Elf64_Half);
  return present.starts_with(elf_magic) && present.size() >= field + size &&
         present.substr(field, size) != program.substr(field, size);
}

int complete(dovrik_fd_t file, std::string_view content) {
  if (!dovrik_fileio_write_all(file.get(), content))
    return fail(internal, "write error: %s\n", strerror(errno));
  if (fchmod(file.get(), 0755) != 0) return fail(internal, "chmod failed: %s\n", strerror(errno));
  if (fsync(file.get()) != 0 || close(file.release()) != 0)
    return fail(internal, "write error: %s\n", strerror(errno));
  return 0;
}

int replace(const std::string& url, const char* public_key, const std::string& path,
            const std::string& temporary, dovrik_fd_t file) {
  dovrik_update_progress_t program = {true}, signature = {false};
  if (const int code = download(url, &program)) return code;
  if (program.bytes.size() < min_size)
    return fail(unavailable, "binary too small (%zu bytes)\n", program.bytes.size());
  if (const int code = download(url + ".sig", &signature)) return code;
  // Comes before anything looks into the download.
  if (!is_signed(program.bytes, signature.bytes, public_key))
    return fail(unavailable, "the signature does not fit the download; nothing was installed\n");
  std::string present;
  dovrik_fileio_read_text(path.c_str(), max_size, &present);
  if (is_for_other_processor(program.bytes, present))
    return fail(unavailable, "the download is for another processor; nothing was installed\n");
  if (present == program.bytes)
    return dovrik_out_puts(stdout, "Already up to date (" DOVRIK_VERSION ").\n"), 0;
  if (const int code = complete(std::move(file), program.bytes)) return code;
  if (rename(temporary.c_str(), path.c_str()) != 0)
    return fail(internal, "failed to replace binary: %s\n", strerror(errno));
  dovrik_out_puts(stdout,
                  "Updated successfully (" DOVRIK_VERSION " → latest).\nPlease re-run dovrik.\n");
  return 0;
}

}  // namespace

std::string dovrik_cli_size_text(size_t bytes) {
  if (bytes < 1024) return std::to_string(bytes) + " B";
  const size_t unit = bytes < 1 << 20 ? 1 << 10 : 1 << 20;
  const size_t tenths = bytes / unit * 10 + (bytes % unit * 10 + unit / 2) / unit;
  return std::to_string(tenths / 10) + "." + std::to_string(tenths % 10) +
         (unit == 1024 ? " KB" : " MB");
}

int dovrik_cli_update_install(const std::string& url, const char* public_key,
                              const std::string& path) {
  // A name of its own: two updates at once must not install each other's unfinished file.
  std::string temporary = path + ".update-XXXXXX";
  dovrik_fd_t file(mkostemp(temporary.data(), O_CLOEXEC));
  if (!file) return fail(internal, "cannot create %s.update: %s\n", path.c_str(), strerror(errno));
  const int code = replace(url, public_key, path, temporary, std::move(file));
  unlink(temporary.c_str());
  return code;
}
