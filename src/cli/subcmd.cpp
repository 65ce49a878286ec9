#include "cli/subcmd.h"

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "cli/options.h"

// In the order in which help lists them.
// clang-format off
#define SUBCMDS(ROW) \
  ROW(api_base) ROW(brotli) ROW(brotlicat) ROW(bunzip2) ROW(bzcat) ROW(bzip2) ROW(chat) \
  ROW(config) ROW(diff) ROW(dig) ROW(doctor) ROW(entropy) ROW(file) ROW(grep) ROW(gunzip) \
  ROW(gzip) ROW(help) ROW(imgconvert) ROW(init) ROW(lz4) ROW(lz4cat) ROW(lzcat) ROW(lzma) \
  ROW(mcp) ROW(memory) ROW(model) ROW(models) ROW(nslookup) ROW(parallel) ROW(patch) \
  ROW(pdfconvert) ROW(pdfimages) ROW(pdfinfo) ROW(pdftohtml) ROW(pdftomd) ROW(pdftotext) \
  ROW(provider) ROW(remote_exec) ROW(replay) ROW(sed) ROW(selftest) ROW(serve) ROW(session) \
  ROW(setup) ROW(skill) ROW(tar) ROW(tools) ROW(txt2pdf) ROW(unbrotli) ROW(unlz4) ROW(unlzma) \
  ROW(unxz) ROW(update) ROW(usage) ROW(version) ROW(wc) ROW(xz) ROW(xzcat) ROW(zcat) ROW(zdiff)
// clang-format on

#define ROW(id) extern const dovrik_subcmd_info_t dovrik_subcmd_##id;
SUBCMDS(ROW)
#undef ROW

std::span<const dovrik_subcmd_info_t* const> dovrik_subcmd_all() {
#define ROW(id) &dovrik_subcmd_##id,
  static constexpr const dovrik_subcmd_info_t* rows[] = {SUBCMDS(ROW)};
#undef ROW
  return rows;
}

// The rows and their names lie all over the executable. Every start looks here, and would page them
// in if it did not go by their first letters.
const dovrik_subcmd_info_t* dovrik_subcmd_find(const char* name) {
  if (!name) return nullptr;
#define ROW(id) #id[0],
  static constexpr char initials[] = {SUBCMDS(ROW)};
#undef ROW
  const auto rows = dovrik_subcmd_all();
  for (size_t i = 0; i < rows.size(); i++)
    if (initials[i] == *name && strcmp(rows[i]->name, name) == 0) return rows[i];
  return nullptr;
}

int dovrik_subcmd_is_known(const char* name) {
  return dovrik_subcmd_find(name) != nullptr;
}

int dovrik_cli_dispatch(int argc, char** argv, dovrik_config_t* config,
                        const dovrik_cli_options_t* options) {
  const dovrik_subcmd_info_t* row =
      options->prompt_idx > 0 ? dovrik_subcmd_find(options->prompt) : nullptr;
  if (!row) return -1;
  if (row->main) {
    const int code = row->main(options, argc, argv, options->prompt_idx);
    return code == 0 ? dovrik_cli_check_output(0) : code;
  }
  const int code = row->run({argc, argv, options->prompt_idx, config, options});
  return code < 0 ? code : dovrik_cli_check_output(code);
}

int dovrik_cli_check_output(int code) {
  if (fflush(stdout) == 0 && !ferror(stdout)) return code;
  if (errno != EPIPE)  // `| head` has seen enough
    fprintf(stderr, "dovrik: cannot write the output: %s\n", strerror(errno));
  return code == 0 ? 70 : code;
}
