/*
 * Turns tar's options into the answers its operations need: the compression to write, the folder
 * to work in, whether a member is excluded or asked for, and the wording of errors and listed
 * lines. Both kinds of matching drop final slashes and then try a path with each folder above it,
 * so that naming a folder can also mean what is below it. The names object remembers which
 * operands have matched, so report_missing() makes sense only after the last member has gone
 * through match().
 */
#include "subcmd_gnu/compress/tar_cli.h"

#include <fnmatch.h>

#include <algorithm>
#include <bit>

#include "base/printable.h"

namespace {

// Calls visit(head) for the folders above a path and for itself, until it returns true. The path
// has no final slash.
template <class Visit>
bool any_head(std::string_view path, Visit visit) {
  // d/sub/b visits d, d/sub and d/sub/b: from goes 0, 2, 6, then 8, which is past the size 7. An
  // empty path is visited once.
  for (size_t from = 0; from <= path.size();) {
    const std::string_view head = path.substr(0, path.find('/', from));
    if (visit(head)) return true;
    from = head.size() + 1;
  }
  return false;
}

}  // namespace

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
  // The kinds are bit numbers: one option leaves one bit, whose place is the kind, while -z with
  // -j leaves two and gives -1. Options go before the suffix.
  if (opts.compressions)
    return std::has_single_bit(opts.compressions) ? std::countr_zero(opts.compressions) : -1;
  for (const auto& row : kinds)
    if (std::string_view(opts.archive).ends_with(row.suffix)) return row.kind;
  return DOVRIK_TAR_NONE;
}

std::string dovrik_tar_cli_opts_t::directory() const {
  std::string path = directories.empty() ? "." : "";
  // -C a -C b gives a/b, while -C a -C /b gives /b.
  for (const char* next : directories)
    path = path.empty() || *next == '/' ? next : path + '/' + next;
  return path;
}

bool dovrik_tar_cli_name_t::matches(const std::string& path) const {
  const int flags = wildcards_match_slash ? 0 : FNM_PATHNAME;
  // Without anchored, each round starts after the next slash: d/sub/b, then sub/b, then b.
  for (size_t at = 0;; at++) {
    const char* rest = path.c_str() + at;
    if (wildcards ? fnmatch(text.c_str(), rest, flags) == 0 : text == rest) return true;
    if (anchored || (at = path.find('/', at)) == path.npos) return false;
  }
}

bool dovrik_tar_cli_is_excluded(const dovrik_tar_cli_opts_t& opts, std::string_view path) {
  path = dovrik_tar_cli_without_end_slashes(path);
  return !opts.excludes.empty() && any_head(path, [&](std::string_view head) {
    const std::string text(head);
    return std::any_of(opts.excludes.begin(), opts.excludes.end(), [&](const auto& pattern) {
      return (pattern.recursive || head.size() == path.size()) && pattern.matches(text);
    });
  });
}

std::string_view dovrik_tar_cli_without_end_slashes(std::string_view name) {
  // A name of nothing but slashes becomes empty, as npos + 1 is 0.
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
  // On a terminal each line shows at once; elsewhere lines may wait in the buffer.
  if (is_watched) out.flush();
}

// literal_ holds views into the operands' text and operands_ is a reference, so the vector has to
// outlive this object unchanged. An operand given twice has both indices under one key.
dovrik_tar_cli_names_t::dovrik_tar_cli_names_t(const std::vector<dovrik_tar_cli_name_t>& operands)
    : operands_(operands), matched_(operands.size()) {
  for (size_t i = 0; i < operands.size(); i++) {
    const std::string_view text = dovrik_tar_cli_without_end_slashes(operands[i].text);
    if (operands[i].is_literal())
      literal_[text].push_back(i);
    else
      patterns_.emplace_back(i, operands[i]).second.text = text;
  }
}

bool dovrik_tar_cli_names_t::match(std::string_view member) {
  member = dovrik_tar_cli_without_end_slashes(member);
  bool any = false;
  any_head(member, [&](std::string_view head) {
    const bool is_member = head.size() == member.size();
    const auto note = [&](size_t i) {
      if (operands_[i].recursive || is_member) any = matched_[i] = true;
    };
    if (const auto found = literal_.find(head); found != literal_.end())
      std::for_each(found->second.begin(), found->second.end(), note);
    for (const auto& [i, pattern] : patterns_)
      if (pattern.matches(std::string(head))) note(i);
    // Going on after a hit lets every operand that fits be marked: d and d/a both match the member
    // d/a.
    return false;
  });
  return any;
}

bool dovrik_tar_cli_names_t::report_missing() const {
  bool any = false;
  for (size_t i = 0; i < operands_.size(); i++)
    if (!matched_[i])
      any = dovrik_tar_command.fail("%s: Not found in archive", operands_[i].text.c_str());
  return any;
}
