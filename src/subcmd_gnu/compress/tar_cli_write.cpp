// tar -c, -r, -u, -A and --delete. An archive that can't be completed stays as it was.
#include <algorithm>

#include "base/printable.h"
#include "subcmd_gnu/compress/tar_cli.h"

namespace {

using opts_t = dovrik_tar_cli_opts_t;
using item_t = dovrik_archive_item_t;
using times_t = std::unordered_map<std::string, int64_t>;

// Changes archives: packs files into a new or an existing one, copies in the members of others, or
// cuts members out. Creating and appending both end in packer_t, which walks the operands and
// hands what passes its filters to an open writer. For -u, a map of archived times is filled while
// the writer is being opened, and packer_t compares files with it. Catenating and deleting copy
// byte ranges instead of packing files. Finalizing the writer is the last step on it, and errors
// that spoil the archive return before that.
constexpr const dovrik_command_t& command = dovrik_tar_command;

// Adds the operands to an open archive and ends it.
class packer_t {
 public:
  // What is no newer than its time in `archived` is left out.
  packer_t(const opts_t& opts, dovrik_tar_writer_t* writer, times_t archived = {})
      : opts_(opts), writer_(writer), archived_(std::move(archived)) {}

  // A file that can't be added only sets failed_, so the archive is still finished and the result
  // is 1: packing gone and t, with gone missing, gives an archive of t.
  int run() {
    writer_->overrides = opts_.overrides;
    // Isn't reset for each operand, because chdir starts from where the last one led: in -C d f -C
    // s g, g comes from d/s.
    size_t entered = 0;
    for (const dovrik_tar_cli_name_t& operand : opts_.operands) {
      for (; entered < operand.directories; entered++)
        if (const char* directory = opts_.directories[entered]; chdir(directory) != 0)
          return command.fail("cannot chdir to %s: %s", directory, strerror(errno));
      added_ = false;
      const char* path = operand.text.c_str();
      const item_t start = dovrik_archive_item(path, name_for(path).c_str(), opts_.dereference);
      // Asked after visit, so a directory at the boundary gets its own member and only what is
      // below it stays out.
      const auto stays_out = [&](const item_t& item) {
        return !operand.recursive ||
               (opts_.one_file_system && item.info.st_dev != start.info.st_dev);
      };
      if (const int rc = dovrik_archive_walk(
              start,
              [&](const item_t& item) {
                const int rc = visit(item);
                return rc || !stays_out(item) ? rc : dovrik_archive_walk_prune;
              },
              opts_.dereference))
        return dovrik_tar_cli_fail(opts_.is_piped() ? "stdout: write error" : opts_.archive, rc);
      if (added_) show(operand.text);
    }
    if (const int rc = dovrik_tar_writer_finalize(writer_))
      return dovrik_tar_cli_fail("finalize failed", rc);
    return failed_;
  }

 private:
  void show(const std::string& line) const {
    if (opts_.verbose) dovrik_tar_cli_show(line, opts_.is_piped());
  }

  // A name that the reader accepts: relative, and without "..", "//" and a final "/".
  std::string name_for(std::string_view path) {
    // A ".." discards what was gathered and moves dropped behind it: for a/../b, a is cleared,
    // dropped becomes 5 and b remains. An empty component counts as a prefix only while name is
    // empty, so /b loses its slash but d//f becomes d/f.
    std::string name;
    size_t dropped = 0;
    for (size_t at = 0; at < path.size();) {
      const std::string_view component = path.substr(at, path.find('/', at) - at);
      at += component.size() + 1;
      if (component == ".." || (component.empty() && name.empty()))
        name.clear(), dropped = at;
      else if (!component.empty())
        name.append(name.empty() ? "" : "/").append(component);
    }
    // Repeated only when the prefix differs from the last one reported, so many ../ names in a row
    // give one line.
    if (dropped && path.substr(0, dropped) != noticed_) {
      noticed_ = path.substr(0, dropped);
      command.say("Removing leading '%s' from member names", noticed_.c_str());
    }
    return name.empty() ? "." : name;
  }

  // An equal time counts as archived. For -c and -r the map is empty, so nothing is held back.
  bool is_archived(const item_t& item) const {
    const auto found = archived_.find(item.name);
    return found != archived_.end() && found->second >= item.info.st_mtime;
  }

  // Returns 0 to go on, the prune code to skip what is below, or the writer's error to end the
  // walk. Patterns are tried on the path as well, since one like ../t can't match a name that has
  // lost its prefix.
  int visit(const item_t& item) {
    if (dovrik_tar_cli_is_excluded(opts_, item.name) ||
        (item.path != item.name && dovrik_tar_cli_is_excluded(opts_, item.path))) {
      if (item.depth > 0) show(item.name + " (excluded)");
      return dovrik_archive_walk_prune;
    }
    const mode_t mode = item.info.st_mode;
    if (!item.error && writer_->output.is_itself(item.info)) {
      if (!met_itself_) command.say("%s: the archive is not added to itself", opts_.archive);
      met_itself_ = true;
    } else if (item.error || !is_archived(item)) {
      // An item with an error gets here whatever its time, so that the failure is reported.
      const int rc = dovrik_tar_add_item(writer_, item);
      // Tells a broken archive from an rc that concerns this one file; only the first ends the
      // walk.
      if (writer_->status) return writer_->status;
      if (rc == DOVRIK_ERR_ARCHIVE_METHOD) {
        command.say("%s: not added: pipes, sockets and devices are not supported",
                    dovrik_printable(item.path).c_str());
        return 0;
      }
      const bool is_data = !S_ISDIR(mode);
      if (rc) failed_ = dovrik_tar_cli_fail(item.path.c_str(), rc);
      added_ |= !rc;
      // With exclusions, the operand's name alone no longer tells what went in.
      if (!rc && is_data && item.depth > 0 && !opts_.excludes.empty()) show(item.name);
    }
    return 0;
  }

  const opts_t& opts_;
  dovrik_tar_writer_t* writer_;
  const times_t archived_;
  std::string noticed_;
  bool failed_ = false, added_ = false, met_itself_ = false;
};

int cannot_append(const char* archive, int code) {
  if (code != DOVRIK_ERR_ARCHIVE_METHOD) return dovrik_tar_cli_fail(archive, code);
  return command.fail("cannot append to compressed archive %s", archive);
}

int append(const opts_t& opts, bool only_newer) {
  if (opts.is_piped()) return dovrik_tar_usage.fail("-r/-u requires an archive file (not stdin)");
  if (opts.compressions) return cannot_append(opts.archive, DOVRIK_ERR_ARCHIVE_METHOD);
  times_t archived;
  const auto note = [&](const dovrik_tar_entry_t& entry) {
    if (!only_newer) return;
    // Directories are stored as d/, but name_for drops the slash; without this, is_archived would
    // not find them.
    const std::string name(dovrik_tar_cli_without_end_slashes(entry.name));
    // A name can be in the archive more than once. With times 100 and 200 the map keeps 200, so a
    // file from 200 stays out and one from 201 goes in.
    int64_t& newest = archived.try_emplace(name, entry.mtime).first->second;
    newest = std::max(newest, entry.mtime);
  };
  dovrik_tar_writer_t writer;
  if (const int rc = dovrik_tar_writer_open_append(&writer, opts.archive, note))
    return cannot_append(opts.archive, rc);
  return packer_t(opts, &writer, std::move(archived)).run();
}

}  // namespace

int dovrik_tar_cli_create(const opts_t& opts) {
  const int kind = dovrik_tar_cli_compression(opts);
  if (kind < 0) return dovrik_tar_usage.fail("conflicting compression options");
  if (opts.operands.empty())
    return dovrik_tar_usage.fail("refusing to create an empty archive (no operands)");
  dovrik_tar_writer_t writer;
  if (const int rc = opts.is_piped() ? dovrik_tar_writer_open_fd(&writer, STDOUT_FILENO, kind)
                                     : dovrik_tar_writer_open(&writer, opts.archive, kind))
    return dovrik_tar_cli_fail("cannot create archive", rc);
  return packer_t(opts, &writer).run();
}

int dovrik_tar_cli_append(const opts_t& opts) {
  return append(opts, false);
}

int dovrik_tar_cli_update(const opts_t& opts) {
  return append(opts, true);
}

int dovrik_tar_cli_catenate(const opts_t& opts) {
  if (opts.is_piped()) return dovrik_tar_usage.fail("-A requires an archive file (not stdin)");
  if (opts.operands.empty())
    return dovrik_tar_usage.fail("-A requires at least one tar file to append");
  if (opts.compressions) return cannot_append(opts.archive, DOVRIK_ERR_ARCHIVE_METHOD);
  dovrik_tar_writer_t writer;
  if (const int rc = dovrik_tar_writer_open_append(&writer, opts.archive))
    return cannot_append(opts.archive, rc);

  // All are walked before the first is copied: one may be no archive, or this very one.
  std::vector<std::pair<const char*, uint64_t>> sources;
  dovrik_fd_t file;
  uint64_t size, end;
  for (const dovrik_tar_cli_name_t& operand : opts.operands) {
    const char* path = operand.text.c_str();
    // A source that can't be opened is passed over, and the count at the end turns that into 1.
    // One that opens but is no archive stops the command before anything is copied.
    if (const int rc = dovrik_archive_open_file(path, &file, &size)) {
      dovrik_tar_cli_fail(path, rc);
      continue;
    }
    const int rc = dovrik_tar_find_end(file.get(), &end);
    if (rc == DOVRIK_ERR_ARCHIVE_METHOD)
      return command.fail("cannot append compressed archive %s", path);
    if (rc) return dovrik_tar_cli_fail(path, rc);
    sources.emplace_back(path, end);
  }
  for (const auto& [path, length] : sources) {
    int rc = dovrik_archive_open_file(path, &file, &size);
    if (!rc) rc = dovrik_tar_add_range(&writer, file.get(), 0, length);
    if (rc) return dovrik_tar_cli_fail(("write error appending " + std::string(path)).c_str(), rc);
    if (opts.verbose) dovrik_tar_cli_show(path);
  }
  if (const int rc = dovrik_tar_writer_finalize(&writer))
    return dovrik_tar_cli_fail("finalize failed", rc);
  return sources.size() < opts.operands.size();
}

int dovrik_tar_cli_delete(const opts_t& opts) {
  if (opts.is_piped())
    return dovrik_tar_usage.fail("--delete requires an archive file (not stdin)");
  dovrik_tar_cli_names_t names(opts.operands);
  std::vector<std::pair<uint64_t, uint64_t>> kept = {{0, 0}};  // ranges; the last one is open
  // Closes the open range where a matching member starts and opens the next where it ends. With
  // members at 0-1024, 1024-2048 and 2048-3072, deleting the second leaves {0, 1024} and {2048,
  // 0}; the end of the members, 3072, then closes the last.
  const auto choose = [&](const dovrik_tar_entry_t& entry) {
    if (!names.match(entry.name)) return;
    kept.back().second = entry.start;
    kept.emplace_back(entry.end, 0);
    if (opts.verbose) dovrik_tar_cli_show("Deleting " + std::string(entry.name));
  };
  dovrik_fd_t file;
  uint64_t size, end = 0;
  int rc = opts.compressions ? DOVRIK_ERR_ARCHIVE_METHOD
                             : dovrik_archive_open_file(opts.archive, &file, &size);
  if (!rc) rc = dovrik_tar_find_end(file.get(), &end, choose);
  if (rc == DOVRIK_ERR_ARCHIVE_METHOD)
    return command.fail("--delete is not supported on compressed archives");
  if (rc) return dovrik_tar_cli_fail(opts.archive, rc);
  kept.back().second = end;

  // A single range means that nothing matched, and the archive is left alone. Otherwise the file
  // opened above supplies the ranges while the writer works under the same name.
  if (kept.size() > 1) {
    dovrik_tar_writer_t writer;
    rc = dovrik_tar_writer_open(&writer, opts.archive, DOVRIK_TAR_NONE);
    for (const auto& [from, to] : kept)
      if (!rc) rc = dovrik_tar_add_range(&writer, file.get(), from, to);
    if (!rc) rc = dovrik_tar_writer_finalize(&writer);
    if (rc) return dovrik_tar_cli_fail(("cannot replace " + std::string(opts.archive)).c_str(), rc);
  }
  return names.report_missing() ? 2 : 0;
}
