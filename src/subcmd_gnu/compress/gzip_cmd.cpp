// gzip, gunzip, zcat.
#include <cinttypes>
#include <ctime>

#include "base/printable.h"
#include "compress/compress_gzip.h"
#include "subcmd_gnu/compress/compressor.h"
#include "term/output.h"

// Both arguments have to be string literals, since they are pasted to the text at compile time.
// The %s makes the result a printf format, so a percent sign in either would have to be doubled.
#define HELP(word, purpose)                                                            \
  "Usage: %s " word " [OPTIONS] FILE...\n" purpose "\n" DOVRIK_COMPRESSOR_HELP         \
  "  -l, --list           Show sizes, ratio and stored name of compressed files\n"     \
  "  -r, --recursive      Work on the files below directories\n"                       \
  "  -S, --suffix=SUFFIX  Use SUFFIX in place of .gz\n"                                \
  "  -0 ... -9            Store only; --fast is -1, --best is -9, the default is -6\n" \
  "  -n                   Store neither name nor time; -N undoes it. Decompressing\n"  \
  "                       restores neither, with -N too\n"                             \
  "      --rsyncable      Accepted; the result is the same\n"                          \
  "      --no-name        Store no name\n"                                             \
  "      --name=NAME      Store this name\n"                                           \
  "      --synchronous    Force the result to the disk before the input is removed\n"

namespace {

constexpr char gzip_help[] = HELP("gzip", "Compresses each FILE to FILE.gz.");
constexpr char gunzip_help[] = HELP("gunzip", "Decompresses each FILE.gz to FILE.");
constexpr char zcat_help[] = HELP("zcat", "Decompresses gzip files to standard output.");

enum { name_option = DOVRIK_OPTION_FIRST_ID, no_name_option, synchronous_option, ignored_option };

// A row with a letter and a long name gives the letter as id for both spellings. A bare --name
// reaches take_option() with a null value and leaves an earlier name as it was.
constexpr dovrik_option_t options[] = {
    {"list", 'l'},
    {"recursive", 'r'},
    {"suffix", 'S', DOVRIK_OPTION_REQUIRED},
    {"", '0'},
    {"", 'n'},
    {"", 'N'},
    {"name", 0, DOVRIK_OPTION_OPTIONAL, name_option},
    {.name = "no-name", .id = no_name_option},
    {.name = "synchronous", .id = synchronous_option},
    {.name = "rsyncable", .id = ignored_option},
};

// The space saved, in percent with one decimal.
std::string ratio(uint64_t packed, uint64_t plain) {
  if (plain == 0) return "0.0";
  // The wide product cannot overflow, and plain / 2 rounds to the nearest tenth. 1025 bytes for
  // 1000 give (1025000 + 500) / 1000 = 1025, so tenths is -25 and the text "-2.5".
  const auto tenths = 1000 - static_cast<int64_t>((packed * __uint128_t{1000} + plain / 2) / plain);
  // The sign is written apart, since -5 / 10 is 0 and -0.5 would lose it.
  return (tenths < 0 ? "-" : "") + std::to_string(std::abs(tenths) / 10) + "." +
         std::to_string(std::abs(tenths) % 10);
}

class gzip_t final : public dovrik_compressor_t {
 public:
  gzip_t() {
    compress_word = {"gzip", gzip_help};
    decompress_word = {"gunzip", gunzip_help};
    cat_word = {"zcat", zcat_help};
    add_options(options);
    add_options(dovrik_compressor_level_options);
    usage_exit = 1;
    level = 6;
    suffix = ".gz";
    no_suffix_text = "%s: doesn't end with %s suffix (use -f)";
    too_long_text = "path too long for output";
    kept_text = "not compressed";
  }

 private:
  bool take_option(const dovrik_option_item_t& item) override {
    switch (item.id) {
      case 'l':
        // Listing has to decompress: report() takes the plain size from the bytes put out and the
        // name from the decoder's header.
        list = decompress = true;
        break;
      case 'r':
        recursive = true;
        break;
      case 'n':
        anonymous_ = true;
        break;
      case 'N':
        // The last of -n and -N wins. --no-name has a flag of its own, which -N leaves set.
        anonymous_ = false;
        break;
      case name_option:
        name_ = item.value ? item.value : name_;
        break;
      case no_name_option:
        nameless_ = true;
        break;
      case synchronous_option:
        synchronous = true;
        break;
      case ignored_option:
        break;
      case 'S':
        suffix = item.value;
        // Up to 63 bytes pass.
        return suffix.size() < 64 || !command.fail("suffix too long");
      case DOVRIK_OPTION_MISSING_VALUE:
        return !command.fail("%s: missing argument", item.spelling().c_str());
      default:
        dovrik_out_printf(stderr, "dovrik %s: invalid option — %s\n", command.name,
                          item.spelling().c_str());
        return false;
    }
    return true;
  }

  // Empty for none.
  std::string stored_name(const job_t& job) const {
    // --name goes before the other options and standard input, so -n --name=x stores x with time
    // 0. An empty one ends as no name in make_encoder().
    if (name_) return name_;
    if (anonymous_ || nameless_ || job.is_stdin()) return "";
    const char* slash = strrchr(job.path, '/');
    return slash ? slash + 1 : job.path;
  }

  dovrik_sink_t* make_encoder(const job_t& job) override {
    const std::string name = stored_name(job);
    if (name.size() > 255) {
      command.say("encoder init failed: %d", -ENAMETOOLONG);
      return nullptr;
    }
    const time_t mtime = anonymous_ ? 0 : job.is_stdin() ? time(nullptr) : job.info.st_mtime;
    // The header's time field has 32 bits and 0 in it means no time, so times before 1970 or past
    // 2106 are stored as 0.
    return made(dovrik_compress_gzip_writer(job.arena, job.out,
                                            name.empty() ? nullptr : name.c_str(),
                                            mtime > 0 && mtime <= UINT32_MAX ? mtime : 0, level));
  }

  dovrik_source_t* make_decoder(const job_t& job) override {
    return made(dovrik_compress_gzip_reader(job.arena, job.in));
  }

  const char* error_text(const job_t& job, int code) override {
    // Without a decoder there is no header to ask about, so this test goes first.
    if (!job.decoder) return dovrik_compress_error_text(code);
    if (!dovrik_compress_gzip_info(job.decoder).header_read)
      return code == DOVRIK_ERR_GZIP_TRUNCATED ? "truncated input"
                                               : dovrik_compress_error_text(code);
    if (list) return "decompression error during --list";
    // Once the header has been read, this code is worded as a wrong length; before that it gets
    // the general text, as the file may not be gzip at all.
    return code == DOVRIK_ERR_GZIP_FORMAT ? "ISIZE mismatch" : dovrik_compress_error_text(code);
  }

  void report(const job_t& job) override {
    // When decompressing, read is the packed size and written the plain one. Compressing turns
    // this round, so the arguments of ratio() trade places below.
    const uint64_t read = job.in->count, written = job.out->count;
    if (list) {
      const dovrik_compress_gzip_header_t& header = dovrik_compress_gzip_info(job.decoder).header;
      dovrik_command_stdout().format(
          "%10" PRIu64 "   %10" PRIu64 "   %6s%%   %s   %s\n", read, written,
          ratio(read, written).c_str(), header.flags & 1 ? "ascii" : "binary",
          dovrik_printable(header.name ? header.name : job.path).c_str());
    } else if (verbose && decompress) {
      const std::string result = test || job.is_stdin() ? "ok" : ratio(read, written) + "%";
      fprintf(stderr, "%s: %s\n", job.path, result.c_str());
    } else if (verbose && !to_stdout && !job.is_stdin()) {
      // The name and its final zero byte are left out of the ratio. With -0, 1000 bytes stored
      // under the name k take 1025, of which 1025 - 1 - 1 = 1023 count: -2.3%, where -l shows
      // -2.5%.
      const size_t name_len = stored_name(job).size();
      fprintf(stderr, "%s: %s%%\n", job.path,
              ratio(written - name_len - (name_len > 0), read).c_str());
    }
  }

  const char* name_ = nullptr;
  bool anonymous_ = false;  // neither name nor time
  bool nameless_ = false;
};

}  // namespace

// One class serves all three words. The first flag is set for the two that decompress, the second
// for zcat alone, which writes to standard output.
DOVRIK_COMPRESSOR_WORD(gzip, gzip_t(), gzip_help, false, false);
DOVRIK_COMPRESSOR_WORD(gunzip, gzip_t(), gunzip_help, true, false);
DOVRIK_COMPRESSOR_WORD(zcat, gzip_t(), zcat_help, true, true);
