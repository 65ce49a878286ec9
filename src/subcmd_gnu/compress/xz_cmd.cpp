// xz, unxz, xzcat for both formats; lzma, unlzma, lzcat for the older one alone.
#include "compress/compress_lzma.h"
#include "compress/compress_xz.h"
#include "subcmd_gnu/compress/compressor.h"

// Defines six command words over one class that decompresses .xz and .lzma streams. The
// constructor's flag picks the names and help texts and decides whether .xz input is accepted.
// accept_call turns down a call that does not decompress, which is why make_encoder can simply
// return null. make_decoder then picks a reader for the job by looking at the first bytes of the
// input, so the file's suffix plays no part in that choice.
#define HELP(word, purpose)                                                    \
  "Usage: %s " word " [OPTIONS] FILE...\n" purpose "\n" DOVRIK_COMPRESSOR_HELP \
  "\nDecompress-only: compression is not implemented.\n"

namespace {

constexpr char xz_help[] =
    HELP("xz", "With -d decompresses .xz and .lzma files, with -t checks them.");
constexpr char unxz_help[] =
    HELP("unxz", "Decompresses each FILE.xz or FILE.lzma to FILE, FILE.txz to FILE.tar.");
constexpr char xzcat_help[] = HELP("xzcat", "Decompresses .xz and .lzma files to standard output.");
constexpr char lzma_help[] = HELP("lzma", "With -d decompresses .lzma files, with -t checks them.");
constexpr char unlzma_help[] =
    HELP("unlzma", "Decompresses each FILE.lzma to FILE, FILE.tlz to FILE.tar.");
constexpr char lzcat_help[] = HELP("lzcat", "Decompresses .lzma files to standard output.");

class xz_t final : public dovrik_compressor_t {
 public:
  explicit xz_t(bool lzma_alone) : lzma_alone_(lzma_alone) {
    compress_word = lzma_alone ? word_t{"lzma", lzma_help} : word_t{"xz", xz_help};
    decompress_word = lzma_alone ? word_t{"unlzma", unlzma_help} : word_t{"unxz", unxz_help};
    cat_word = lzma_alone ? word_t{"lzcat", lzcat_help} : word_t{"xzcat", xzcat_help};
    more_options = {dovrik_compressor_compress_option};
    suffix = ".xz";
    other_suffixes = {".lzma"};
    tar_suffixes = {".txz", ".tlz"};
    no_suffix_text = "%s: doesn't have a %s/.lzma suffix (use -f)";
  }

 private:
  // The message is printed only when decompress is unset, because || stops short otherwise. fail
  // gives a non-zero exit code, which the ! turns into a refusal.
  bool accept_call() override {
    return decompress || !command.fail(
                             "compression not implemented (LZMA/XZ encoder is decoder-only; use "
                             "unxz/xzcat to decompress)");
  }
  dovrik_sink_t* make_encoder(const job_t&) override { return nullptr; }

  dovrik_source_t* make_decoder(const job_t& job) override {
    constexpr size_t magic_len = sizeof dovrik_compress_xz_magic;
    dovrik_source_t* in = dovrik_source_peek(job.arena, job.in, magic_len);
    // Peeking leaves the bytes in place, so the chosen reader still starts at the magic. Input
    // shorter than the magic fails the at_hand test before memcmp could read past its end. It goes
    // to the .lzma reader like all else without the magic, since that older format has none to
    // look for.
    const bool is_xz = in && dovrik_source_fill(in) > 0 && in->at_hand() >= magic_len &&
                       memcmp(in->next, dovrik_compress_xz_magic, magic_len) == 0;
    if (!is_xz) return made(dovrik_compress_lzma_reader(job.arena, in));
    if (!lzma_alone_) return made(dovrik_compress_xz_reader(job.arena, in));
    pass_over(job.path,
              "looks like an .xz stream; use `dovrik unxz' or `dovrik xzcat' instead (unlzma is "
              ".lzma-alone only)");
    return nullptr;
  }

  bool lzma_alone_;
};

}  // namespace

DOVRIK_COMPRESSOR_WORD(xz, xz_t(false), xz_help, false, false);
DOVRIK_COMPRESSOR_WORD(unxz, xz_t(false), unxz_help, true, false);
DOVRIK_COMPRESSOR_WORD(xzcat, xz_t(false), xzcat_help, true, true);
DOVRIK_COMPRESSOR_WORD(lzma, xz_t(true), lzma_help, false, false);
DOVRIK_COMPRESSOR_WORD(unlzma, xz_t(true), unlzma_help, true, false);
DOVRIK_COMPRESSOR_WORD(lzcat, xz_t(true), lzcat_help, true, true);
