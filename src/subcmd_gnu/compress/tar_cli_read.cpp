// tar -x, -t and -d: one pass over the archive, which may be a pipe.
#include <fcntl.h>

#include <climits>
#include <ctime>

#include "base/printable.h"
#include "subcmd_gnu/compress/tar_cli.h"

namespace {

using opts_t = dovrik_tar_cli_opts_t;
using entry_t = dovrik_tar_entry_t;

constexpr const dovrik_command_t& command = dovrik_tar_command;

// The selected members, one after the other, and the exit code that follows from them.
class pass_t {
 public:
  // opts and its operands are kept by reference and have to outlive the pass.
  explicit pass_t(const opts_t& opts) : opts_(opts), names_(opts.operands) {}

  dovrik_tar_stream_t stream;
  bool failed = false;
  bool handled_any = false;

  bool open() {
    int rc = input_.open(opts_.archive);
    if (!rc) rc = stream.open(input_.fd());
    // What a full disk or a failed download leaves: a written archive is never empty.
    if (!rc && stream.is_empty()) rc = DOVRIK_ERR_ARCHIVE_READ;
    // On failure the message is out already, so callers just return 1.
    return !rc || !dovrik_tar_cli_fail(archive_name(), rc);
  }

  bool next(entry_t* entry) {
    // The end and a damaged archive both stop the loop; finish() tells them apart by
    // stream.error(). match() runs before the exclusion, so an operand counts as found even if its
    // member is excluded. Lists that hold no names select nothing.
    while (stream.next(entry) > 0)
      if ((!opts_.names_members() || names_.match(entry->name)) &&
          !dovrik_tar_cli_is_excluded(opts_, entry->name))
        return true;
    return false;
  }

  // The archive's own errors are told once, at the end.
  void fail(const entry_t& entry, int code) {
    failed = true;
    if (stream.error() || code == -EINTR) return;
    if (code != DOVRIK_ERR_ARCHIVE_METHOD) return void(dovrik_tar_cli_fail(entry.name, code));
    command.say("%s: not extracted: sparse files, devices and pipes are not supported",
                dovrik_printable(entry.name).c_str());
  }

  int finish() {
    // After an archive error no operand is called missing, as the rest of the archive was not
    // read.
    if (stream.error()) return dovrik_tar_cli_fail(archive_name(), stream.error());
    const bool missing = names_.report_missing();
    const bool none = !opts_.operands.empty() && !handled_any;
    if (none) command.say("no entries matched the requested member names");
    // A failed member gives 1 even if an operand is missing too, which alone gives 2.
    return failed ? 1 : missing || none ? 2 : 0;
  }

 private:
  const char* archive_name() const { return opts_.is_piped() ? "stdin" : opts_.archive; }

  const opts_t& opts_;
  dovrik_tar_cli_names_t names_;
  dovrik_command_reader_t input_;
};

std::string shown_name(const entry_t& entry) {
  std::string name = entry.name;
  return entry.is_folder() && !name.empty() && !name.ends_with('/') ? name + '/' : name;
}

// ---- Extract

// NULL when nothing is left.
const char* strip(const char* name, long components) {
  // d/sub/b becomes sub/b for 1, b for 2 and null for 3. d/ is null for 1 already, as nothing
  // follows its slash.
  for (; name && components > 0; components--) {
    name = strchr(name, '/');
    name = name && name[1] ? name + 1 : nullptr;
  }
  return name;
}

bool next_stripped(pass_t& pass, const opts_t& opts, entry_t* entry) {
  while (pass.next(entry)) {
    if (!(entry->name = strip(entry->name, opts.strip_components))) continue;
    // A hard link names another member, so it loses the same components; a symbolic link's target
    // stays as it is.
    if (entry->type == '1') entry->link = strip(entry->link, opts.strip_components);
    // Set only for members that survive, so finish() can tell when stripping left none of the
    // requested ones.
    return pass.handled_any = true;
  }
  return false;
}

int extract_to_stdout(pass_t& pass, const opts_t& opts) {
  const dovrik_arena_scope_t arena;
  dovrik_sink_t* out = dovrik_sink_to_fd(arena, STDOUT_FILENO);
  if (!out) return command.fail("out of memory");
  for (entry_t entry; next_stripped(pass, opts, &entry);) {
    if (entry.type == 'S') pass.fail(entry, DOVRIK_ERR_ARCHIVE_METHOD);
    if (entry.is_file()) pass.stream.copy_data(out);
    // A write error ends the run at once. A read error is left to finish(), so the result of
    // copy_data() is not looked at.
    if (out->status) return dovrik_tar_cli_fail("stdout: write error", out->status);
    if (opts.verbose) dovrik_tar_cli_show(entry.name, true);
  }
  return pass.finish();
}

// ---- List

std::string long_line(const entry_t& entry) {
  char mode[] = "-rwxrwxrwx";
  mode[0] = entry.type == '1' ? 'h' : entry.type == '2' ? 'l' : entry.is_folder() ? 'd' : '-';
  // Bit 0 is the x for others, at index 9. Mode 0640 has bits 8, 7 and 5 set and gives rw-r-----.
  for (int bit = 0; bit < 9; bit++)
    if (!(entry.mode >> bit & 1)) mode[9 - bit] = '-';
  char when[32] = "", head[128];
  const time_t mtime = entry.mtime;
  if (struct tm local; localtime_r(&mtime, &local))
    strftime(when, sizeof when, "%Y-%m-%d %H:%M", &local);
  // The name is added afterwards, since head has a fixed size and names may be long.
  snprintf(head, sizeof head, "%s %u/%u %8llu %16s ", mode, entry.uid, entry.gid,
           static_cast<unsigned long long>(entry.size), when);
  const std::string line = std::string(head) + entry.name;
  return entry.type == '2' && entry.link ? line + " -> " + entry.link : line;
}

// ---- Compare

// Takes bytes as long as they are those of a file.
struct comparer_t : dovrik_sink_t {
  dovrik_command_reader_t file;

  comparer_t() {
    write = [](dovrik_sink_t* self, const uint8_t* data, size_t len) {
      uint8_t own[64 << 10];
      for (size_t n; len > 0; data += n, len -= n) {
        n = std::min(len, sizeof own);
        const ssize_t got = static_cast<comparer_t*>(self)->file.read_full(own, n);
        // A short read means that the file ended early and counts as a difference. Bytes left over
        // in the file need no check here, as difference() compares the sizes first.
        if (got != static_cast<ssize_t>(n) || memcmp(own, data, n) != 0) return -EIO;
      }
      return 0;
    };
  }
};

mode_t kind_of(const entry_t& entry) {
  constexpr mode_t kinds[] = {S_IFLNK, S_IFCHR, S_IFBLK, S_IFDIR, S_IFIFO};
  // A symbolic link, '2', is kinds[0] and a folder, '5', is kinds[3]. Types outside '2' to '6'
  // count as regular files.
  return entry.type >= '2' && entry.type <= '6' ? kinds[entry.type - '2'] : S_IFREG;
}

// "" when there is none.
std::string difference(pass_t& pass, const entry_t& entry, const std::string& base,
                       const struct stat& info) {
  const std::string path = base + entry.name, link = entry.link ? entry.link : "";
  // A hard link only has to be the same file, by device and inode, as the one it names. This goes
  // before kind_of(), which would take it for a regular file.
  if (entry.type == '1') {
    struct stat original;
    const bool same = lstat((base + link).c_str(), &original) == 0 &&
                      original.st_dev == info.st_dev && original.st_ino == info.st_ino;
    return same ? "" : "Not linked to " + link;
  }
  if (kind_of(entry) != (info.st_mode & S_IFMT)) return "Type differs";
  if (entry.is_folder()) return "";
  if (entry.type == '2') {
    char target[PATH_MAX];
    const ssize_t len = readlink(path.c_str(), target, sizeof target);
    // readlink() writes no final zero, so the view needs the length.
    return len >= 0 && link == std::string_view(target, len) ? "" : "Symlink differs";
  }
  if (entry.is_special() && S_ISREG(info.st_mode)) return "Contents cannot be compared";
  if (entry.is_file() && entry.size != static_cast<uint64_t>(info.st_size)) return "Size differs";
  // One second either way is allowed: for a file time of 1000, the archive may say 999 to 1001.
  if (entry.mtime < info.st_mtime - 1 || entry.mtime > info.st_mtime + 1) return "Mod time differs";
  if (!entry.is_file()) return "";
  comparer_t comparer;
  // The path may have changed since lstat(): the flags refuse a symbolic link and keep a pipe from
  // blocking.
  const bool same = comparer.file.open(path.c_str(), O_NOFOLLOW | O_NONBLOCK) == 0 &&
                    pass.stream.copy_data(&comparer) == 0;
  return same ? "" : "Contents differ";
}

}  // namespace

int dovrik_tar_cli_extract(const opts_t& opts) {
  pass_t pass(opts);
  // The archive is opened first, so one that cannot be read ends the run before the destination is
  // touched.
  if (!pass.open()) return 1;
  if (opts.to_stdout) return extract_to_stdout(pass, opts);
  const std::string folder = opts.directory();
  dovrik_archive_dest_t dest(!opts.keep_old_files);
  if (const int rc = dest.open(folder.c_str()))
    return command.fail("cannot create destination %s: %s", folder.c_str(), strerror(-rc));
  if (opts.keep_modes) dest.keep_modes();

  pass.stream.begin_extraction(&dest);
  for (entry_t entry; next_stripped(pass, opts, &entry);) {
    if (const int rc = pass.stream.extract(entry, &dest, !opts.touch))
      pass.fail(entry, rc);
    else if (opts.verbose)
      dovrik_tar_cli_show(shown_name(entry));
  }
  // Runs after the loop even when members have failed; its own failure is added to theirs.
  if (const int rc = pass.stream.end_extraction(&dest))
    pass.failed = dovrik_tar_cli_fail("extract failed", rc);
  return pass.finish();
}

int dovrik_tar_cli_list(const opts_t& opts) {
  pass_t pass(opts);
  if (!pass.open()) return 1;
  for (entry_t entry; pass.next(&entry); pass.handled_any = true)
    dovrik_tar_cli_show(opts.verbose ? long_line(entry) : shown_name(entry));
  return pass.finish();
}

int dovrik_tar_cli_compare(const opts_t& opts) {
  pass_t pass(opts);
  if (!pass.open()) return 1;
  const std::string base = opts.directory() + '/';
  for (entry_t entry; pass.next(&entry); pass.handled_any = true) {
    // A label stands for no file, so there is nothing to compare it with.
    if (entry.is_label()) continue;
    struct stat info;
    // A symbolic link has to be compared itself, not what it points to.
    if (lstat((base + entry.name).c_str(), &info) != 0) {
      pass.failed = command.fail("%s: Warning: Cannot stat: %s",
                                 dovrik_printable(entry.name).c_str(), strerror(errno));
      continue;
    }
    const std::string found = difference(pass, entry, base, info);
    // Damage in the archive can look like different contents, so it is ruled out before the member
    // is blamed; finish() reports it.
    if (pass.stream.error()) break;
    pass.failed |= !found.empty();
    if (!found.empty() || opts.verbose)
      dovrik_tar_cli_show(entry.name + (found.empty() ? "" : ": " + found));
  }
  return pass.finish();
}
