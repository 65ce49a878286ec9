// bzip2, bunzip2, bzcat.
#include "compress/compress_bzip2.h"
#include "subcmd_gnu/compress/compressor.h"

// `word` and `purpose` have to be string literals, since they are joined with their neighbours at
// compile time. The %s stays in the text for the program name that is passed to help.
#define HELP(word, purpose)                                                    \
  "Usage: %s " word " [OPTIONS] FILE...\n" purpose "\n" DOVRIK_COMPRESSOR_HELP \
  "  -z, --compress       Compress\n"                                          \
  "  -s, --small          Accepted; little memory is needed anyway\n"          \
  "  -1 ... -9            Blocks of 100 to 900 KB; --fast is -1, --best is -9, the default\n"

namespace {

constexpr char bzip2_help[] = HELP("bzip2", "Compresses each FILE to FILE.bz2.");
constexpr char bunzip2_help[] =
    HELP("bunzip2", "Decompresses each FILE.bz2 to FILE, FILE.tbz2 to FILE.tar.");
constexpr char bzcat_help[] = HELP("bzcat", "Decompresses bzip2 files to standard output.");

class bzip2_t final : public dovrik_compressor_t {
 public:
  bzip2_t() {
    compress_word = {"bzip2", bzip2_help};
    decompress_word = {"bunzip2", bunzip2_help};
    cat_word = {"bzcat", bzcat_help};
    more_options = {dovrik_compressor_compress_option, {"small", 's'}};
    add_options(dovrik_compressor_level_options);
    // Besides the exit code, this makes run rename the command after the options are read, so
    // `bzip2 -d` speaks as bunzip2.
    usage_exit = 1;
    level = 9;
    suffix = ".bz2";
    other_suffixes = {".bz"};
    tar_suffixes = {".tbz2", ".tbz"};
    no_suffix_text = "%s: doesn't have a %s suffix (use -f)";
    too_long_text = "path too long for output";
    kept_text = "not compressed";
  }

 private:
  bool take_option(const dovrik_option_item_t& item) override {
    // -s is taken and changes nothing. fail returns the command's exit code, 1, so the negation
    // gives false and run stops with usage_exit.
    return item.id == 's' || !command.fail("invalid option -- %s", item.spelling().c_str());
  }
  dovrik_sink_t* make_encoder(const job_t& job) override {
    return made(dovrik_compress_bzip2_writer(job.arena, job.out, level));
  }
  dovrik_source_t* make_decoder(const job_t& job) override {
    return made(dovrik_compress_bzip2_reader(job.arena, job.in));
  }
  // When compressing, shows the share of space saved: 1000 bytes in and 250 out give 75.0%, and
  // output larger than its input gives a negative figure. Empty input shows 0 instead of dividing
  // by zero.
  void report(const job_t& job) override {
    if (decompress) return dovrik_compressor_t::report(job);
    if (verbose && !to_stdout && !job.is_stdin())
      fprintf(stderr, "%s: %.1f%%\n", job.path,
              job.in->count ? 100 - 100.0 * job.out->count / job.in->count : 0);
  }
};

}  // namespace

// The family expression is evaluated inside the word's main, so each run starts with a fresh
// object. The two flags are the starting values of `decompress` and `to_stdout`.
DOVRIK_COMPRESSOR_WORD(bzip2, bzip2_t(), bzip2_help, false, false);
DOVRIK_COMPRESSOR_WORD(bunzip2, bzip2_t(), bunzip2_help, true, false);
DOVRIK_COMPRESSOR_WORD(bzcat, bzip2_t(), bzcat_help, true, true);
