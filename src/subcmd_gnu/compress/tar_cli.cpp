#include "subcmd_gnu/compress/tar_cli.h"

#include <fnmatch.h>

#include <algorithm>
#include <bit>

#include "base/printable.h"

int dovrik_tar_cli_compression(const dovrik_tar_cli_opts_t& opts) {
  static constexpr struct {
    std::string_view suffix;
    int kind;
  } kinds[] = {
      {".tar.gz", DOVRIK_TAR_GZIP},    {".tgz", DOVRIK_TAR_GZIP},
      {".tar.bz2", DOVRIK_TAR_BZIP2},  {".tbz2", DOVRIK_TAR_BZIP2},
      {".tbz", DOVRIK_TAR_BZIP2},      {".tar.Z", DOVRIK_TAR_COMPRESS},
      {".tar.z", DOVRIK_TAR_COMPRESS}, {".taz", DOVRIK_TAR_COMPRESS},
      {".tar.xz", DOVRIK_TAR_XZ},      {".txz", DOVRIK_TAR_XZ},
      {".tar.zst", DOVRIK_TAR_ZSTD},
  };
  if (opts.compressions)
    return std::has_single_bit(opts.compressions) ? std::countr_zero(opts.compressions) : -1;
  for (const auto& row : kinds)
    if (std::string_view(opts.archive).ends_with(row.suffix)) return row.kind;
  return DOVRIK_TAR_NONE;
}

bool dovrik_tar_cli_is_excluded(const dovrik_tar_cli_opts_t& opts, const std::string& path) {
  const char* last = path.c_str() + (path.rfind('/') + 1);
  return std::any_of(opts.excludes.begin(), opts.excludes.end(), [&](const char* pattern) {
    return fnmatch(pattern, last, 0) == 0 || fnmatch(pattern, path.c_str(), 0) == 0;
  });
}

std::string_view dovrik_tar_cli_without_end_slashes(std::string_view name) {
  return name.substr(0, name.find_last_not_of('/') + 1);
}

int dovrik_tar_cli_fail(const char* subject, int code) {
  if (code == -EINTR) return dovrik_tar_command.fail("interrupted");
  return dovrik_tar_command.fail("%s: %s", dovrik_printable(subject).c_str(),
                                 code == DOVRIK_ERR_ARCHIVE_IO
                                     ? "not a tar archive, or it ends inside a header"
                                 : code == -ENODATA ? "file shrank while it was read"
                                                    : dovrik_archive_error_text(code));
}

void dovrik_tar_cli_show(const std::string& line, bool beside_data) {
  if (beside_data) return void(fprintf(stderr, "%s\n", dovrik_printable(line).c_str()));
  static const bool is_watched = isatty(STDOUT_FILENO);
  dovrik_fd_writer_t& out = dovrik_command_stdout();
  out.write(dovrik_printable(line));
  out.put('\n');
  if (is_watched) out.flush();
}

dovrik_tar_cli_names_t::dovrik_tar_cli_names_t(const std::vector<std::string>& operands)
    : operands_(operands) {
  for (const std::string& name : operands) matched_[dovrik_tar_cli_without_end_slashes(name)];
}

bool dovrik_tar_cli_names_t::match(std::string_view member) {
  bool any = false;
  for (size_t from = 0; from <= member.size();) {
    const std::string_view head = member.substr(0, member.find('/', from));
    if (const auto found = matched_.find(head); found != matched_.end()) any = found->second = true;
    from = head.size() + 1;
  }
  return any;
}

bool dovrik_tar_cli_names_t::report_missing() const {
  bool any = false;
  for (const std::string& name : operands_)
    if (!matched_.at(dovrik_tar_cli_without_end_slashes(name)))
      any = dovrik_tar_command.fail("%s: Not found in archive", name.c_str());
  return any;
}
