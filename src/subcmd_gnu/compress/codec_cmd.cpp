// lz4, unlz4, lz4cat and brotli, unbrotli, brotlicat, from their rows in compress/codec_desc.h.
#include "compress/codec_desc.h"
#include "subcmd_gnu/compress/compressor.h"

// As the pieces are joined at compile time, both arguments must be literals. The level options are
// left out because this family doesn't add them to its table.
#define HELP(word, purpose)                                                    \
  "Usage: %s " word " [OPTIONS] FILE...\n" purpose "\n" DOVRIK_COMPRESSOR_HELP \
  "  -z, --compress       Compress\n"

namespace {

// To compress, to decompress, to decompress to standard output.
using helps_t = const char* const[3];
constexpr helps_t lz4_helps = {
    HELP("lz4", "Stores each FILE as the LZ4 frame FILE.lz4; the data is not made smaller."),
    HELP("unlz4", "Decompresses each FILE.lz4 to FILE, FILE.tlz4 to FILE.tar."),
    HELP("lz4cat", "Decompresses LZ4 files to standard output."),
};
constexpr helps_t brotli_helps = {
    HELP("brotli", "Stores each FILE as the Brotli stream FILE.br; the data is not made smaller."),
    HELP("unbrotli",
         "Unpacks each FILE.br to FILE, FILE.tbr to FILE.tar; only stored data is read."),
    HELP("brotlicat", "Unpacks Brotli files to standard output; only stored data is read."),
};

// Fits any codec descriptor to the driver: names and suffixes are copied or pointed to once in the
// constructor, and the codec's functions are called through the descriptor for each job.
class codec_t final : public dovrik_compressor_t {
 public:
  codec_t(const dovrik_codec_desc_t& desc, const helps_t& helps) : desc_(desc) {
    // The indexes follow the order fixed at helps_t, so a new set of texts must keep it.
    compress_word = {desc.compress_command, helps[0]};
    decompress_word = {desc.decompress_command, helps[1]};
    cat_word = {desc.cat_command, helps[2]};
    more_options = {dovrik_compressor_compress_option};
    suffix = desc.suffix;
    tar_suffixes = {desc.tar_suffix};
    no_suffix_text = "%s: does not have %s suffix (use -f)";
  }

 private:
  dovrik_sink_t* make_encoder(const job_t& job) override {
    return made(desc_.writer(job.arena, job.out));
  }
  dovrik_source_t* make_decoder(const job_t& job) override {
    return made(desc_.reader(job.arena, job.in));
  }
  const char* error_text(const job_t&, int code) override {
    // The codec's own wording comes first; where it returns NULL for a code, the text shared by
    // all codecs is used.
    const char* own = desc_.error_text(code);
    return own ? own : dovrik_compress_error_text(code);
  }
  void report(const job_t& job) override {
    // A test that went well stays silent, even with -v.
    if (!test) dovrik_compressor_t::report(job);
  }

  // Only a reference, so the descriptor must outlive the object.
  const dovrik_codec_desc_t& desc_;
};

codec_t lz4() {
  return {dovrik_codec_lz4, lz4_helps};
}
codec_t brotli() {
  return {dovrik_codec_brotli, brotli_helps};
}

}  // namespace

// The row's text and the flags have to agree: index 0 goes with false, false, index 1 with true,
// false, and index 2 with true, true. The same text is reached through the word chosen in run when
// --help is given.
DOVRIK_COMPRESSOR_WORD(lz4, lz4(), lz4_helps[0], false, false);
DOVRIK_COMPRESSOR_WORD(unlz4, lz4(), lz4_helps[1], true, false);
DOVRIK_COMPRESSOR_WORD(lz4cat, lz4(), lz4_helps[2], true, true);
DOVRIK_COMPRESSOR_WORD(brotli, brotli(), brotli_helps[0], false, false);
DOVRIK_COMPRESSOR_WORD(unbrotli, brotli(), brotli_helps[1], true, false);
DOVRIK_COMPRESSOR_WORD(brotlicat, brotli(), brotli_helps[2], true, true);
