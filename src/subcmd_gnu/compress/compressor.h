// subcmd_gnu/compress/compressor.h — the one driver behind gzip, bzip2, xz, lz4, brotli and their
// sister words. A family brings its codec, its further options and its wording.
//
// A file's successor is written beside it and gets its mode, owner and time. It takes its name only
// when it is complete and checked, and only then is the input removed.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "compress/compress.h"
#include "platform/output_file.h"
#include "subcmd_gnu/command.h"

// The lines of a help text for the options that every family has.
#define DOVRIK_COMPRESSOR_HELP                                                   \
  "With no FILE, or for -, reads standard input and writes standard output.\n\n" \
  "  -c, --stdout         Write to standard output and keep the input\n"         \
  "  -d, --decompress     Decompress\n"                                          \
  "  -t, --test           Check compressed files and write nothing\n"            \
  "  -k, --keep           Keep the input, which is otherwise removed\n"          \
  "  -f, --force          Replace existing files; decompress without a suffix\n" \
  "  -q, --quiet          Say nothing of files that are passed over\n"           \
  "  -v, --verbose        Report on every file\n"                                \
  "  -h, --help           Show this help\n"                                      \
  "  -V, --version        Show the version\n"                                    \
  "  -L, --license        Show the licence\n"

// Options that several families have. A digit is a level.
inline constexpr dovrik_option_t dovrik_compressor_compress_option = {"compress", 'z'};
inline constexpr dovrik_option_t dovrik_compressor_level_options[] = {
    {"fast", '1'}, {"", '2'}, {"", '3'}, {"", '4'},    {"", '5'},
    {"", '6'},     {"", '7'}, {"", '8'}, {"best", '9'}};

// The work on one operand.
struct dovrik_compressor_job_t {
  const char* path;
  const struct stat& info;
  dovrik_arena_t* arena;
  dovrik_source_t* in;
  dovrik_sink_t* out;
  dovrik_source_t* decoder = nullptr;  // when decompressing

  bool is_stdin() const { return path == std::string_view("-"); }
};

class dovrik_compressor_t {
 public:
  // Runs the word at argv[index] and returns the exit code.
  int run(int argc, char** argv, int index, bool decompresses, bool cat);

 protected:
  using job_t = dovrik_compressor_job_t;
  ~dovrik_compressor_t() = default;

  // ---- Set by a family's constructor

  struct word_t {
    const char* name;
    const char* help;
  };
  word_t compress_word, decompress_word, cat_word;
  std::vector<dovrik_option_t> more_options;
  // Where mistakes on the command line end with 1 and not 2, as in the two oldest families,
  // messages also name what is being done and not the word that was typed.
  int usage_exit = 2;
  std::string suffix;                            // that compressing adds
  std::vector<std::string_view> other_suffixes;  // that decompressing removes too
  std::vector<std::string_view> tar_suffixes;    // that decompressing turns into ".tar"
  const char* no_suffix_text = nullptr;          // a format for the path and `suffix`
  const char* too_long_text = "output path too long";
  const char* kept_text = "not overwritten";  // when the compressed file exists

  // ---- Set by the command line

  dovrik_command_t command = {"", 1};
  bool decompress = false, to_stdout = false, test = false, keep = false, force = false;
  bool quiet = false, verbose = false, list = false, recursive = false, synchronous = false;
  int level = 0;

  // ---- A family's own ways. Whatever returns false or NULL has said why.

  // Gets its own options, and mistakes.
  virtual bool take_option(const dovrik_option_item_t& item);
  virtual bool accept_call() { return true; }
  virtual dovrik_sink_t* make_encoder(const job_t& job) = 0;
  virtual dovrik_source_t* make_decoder(const job_t& job) = 0;
  virtual const char* error_text(const job_t&, int code) {
    return dovrik_compress_error_text(code);
  }
  // After a job that went well.
  virtual void report(const job_t& job);

  void add_options(std::span<const dovrik_option_t> options) {
    for (const dovrik_option_t& option : options) more_options.push_back(option);
  }
  // Says why, unless quiet, and returns false.
  bool pass_over(const std::string& path, const char* why);

  // Passes a codec on; for NULL says that memory ran out.
  template <class T>
  T* made(T* codec) {
    if (!codec) command.say("out of memory");
    return codec;
  }

 private:
  bool take_common_option(int id);
  bool operand(const std::string& path);
  bool walk(const std::string& folder);
  bool name_output(const std::string& path, std::string* output);
  bool process(const std::string& path);
  bool convert(job_t& job);
  bool commit(const job_t& job, const std::string& output, dovrik_output_file_t& successor);

  bool writes_files() const { return !to_stdout && !test && !list; }

  bool help_ = false, version_ = false, license_ = false;
};

// Defines dovrik_cmd_WORD_main and the word's row.
#define DOVRIK_COMPRESSOR_WORD(word, family, help_text, decompresses, cat)                \
  static int dovrik_cmd_##word##_main(const dovrik_cli_options_t*, int argc, char** argv, \
                                      int index) {                                        \
    return (family).run(argc, argv, index, decompresses, cat);                            \
  }                                                                                       \
  DOVRIK_SUBCMD(word) = {.name = #word, .help = help_text, .main = dovrik_cmd_##word##_main}
