// archive_create. All sources are checked before the writer opens, and a call that fails leaves the
// target as it was.
#include <cstring>
#include <set>
#include <vector>

#include "archive/tar_writer.h"
#include "archive/zip_writer.h"
#include "base/printable.h"
#include "packs/files/archive_pack.h"
#include "platform/fileio.h"
#include "tools/files/file_access.h"
#include "tools/files/staging.h"
#include "tools/permission/tool_permission.h"

namespace {

using call_t = dovrik_pack_call_t;
using format_t = dovrik_archive_format_t;

// Packs one or more files and folders into a single archive, new or put in place of an old one.
// The handler settles the format, locks and examines the target, checks the sources, then writes
// to a staged file that the commit puts in the target's place. A helper that refuses has already
// answered the call, so its nonzero code goes straight up. The old target's `stat` record runs
// through the whole path: a source that is that file is refused, and a walk that meets it inside a
// folder steps over it. Members that can't be read or stored are noted and left out, and the call
// still succeeds.
constexpr char tool[] = "archive_create";
constexpr size_t max_sources = 4096;

struct source_t {
  std::string path, name;
};

// Device and inode identify the file whatever its path, so a second hard link to the archive
// matches too.
bool is_same(const struct stat& a, const struct stat& b) {
  return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

// A format that is known but can't be written has a null name, and counts here as no format at
// all.
const format_t* writable_format_of(std::string_view path) {
  const format_t* format = dovrik_archive_format_from_path(path);
  return format && format->name ? format : nullptr;
}

// An explicit format wins over the suffix: "a.zip" with the format "tar" becomes a tar archive.
// The path is looked at only when the format is empty.
int choose_format(const call_t& call, const format_t** format) {
  const char *name = call.str("format"), *path = call.str("archive_path");
  if ((*format = *name ? dovrik_archive_format_named(name) : writable_format_of(path))) return 0;
  if (*name)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "archive_create: unrecognised format '%s'", name);
  return call.answer(
      DOVRIK_ERR_TOOL_SCHEMA,
      "archive_create: cannot infer format from '%s' (pass 'format': 'zip' / 'tar' / "
      "'tar.gz' / 'tar.bz2' / 'tar.xz' / 'tar.zst')",
      path);
}

// Guards what `overwrite` may destroy. `info` must come from lstat, so that a symlink at the
// target is refused as not regular. The name alone decides the rest: an explicit `format` doesn't
// make a file such as "d/text" replaceable.
int check_replaceable(const call_t& call, const char* target, const struct stat& info) {
  if (!S_ISREG(info.st_mode))
    return call.answer(-1, "archive_create: %s exists and is not a regular file", target);
  if (writable_format_of(target)) return 0;
  return call.answer(DENY,
                     "archive_create: refusing to overwrite '%s' because its name does not look "
                     "like an archive (no recognised extension)",
                     target);
}

// Collects pointers, not copies, to the strings of the call. The handler has already made sure
// that `source` is present, so its type is read without a null check.
int read_source_argument(const call_t& call, std::vector<const char*>* written) {
  const auto refuse = [&](const char* why) {
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "archive_create: 'source' %s", why);
  };
  const auto type = dovrik_json_object_get(call.args, "source")->type;
  if (type == DOVRIK_JSON_STRING) {
    written->push_back(call.str("source"));
    return *written->back() ? 0 : refuse("string is empty");
  }
  if (type != DOVRIK_JSON_ARRAY) return refuse("must be a string or array of strings");
  const auto items = dovrik_pack_items(call.args, "source");
  if (items.empty()) return refuse("array is empty");
  if (items.size() > max_sources)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA,
                       "archive_create: too many source entries (%zu > %zu)", items.size(),
                       max_sources);
  for (const dovrik_json_t& item : items) {
    // `written` starts empty and grows by one for each accepted item, so its size is the index of
    // the current one: ["a", ""] is refused at source[1].
    if (item.type != DOVRIK_JSON_STRING || !*dovrik_json_str(&item, ""))
      return call.answer(DOVRIK_ERR_TOOL_SCHEMA,
                         "archive_create: source[%zu] must be a non-empty string", written->size());
    written->push_back(dovrik_json_str(&item, ""));
  }
  return 0;
}

// A link is packed as what it leads to, under its own name. `old` is the archive that will be
// replaced.
int check_source(const call_t& call, const char* written, const struct stat& old,
                 source_t* source) {
  if (const int rc = dovrik_archive_resolve(call, tool, "source", written,
                                            dovrik_tools_path_check_proc, &source->path))
    return rc;
  const char* path = source->path.c_str();
  if (!dovrik_tools_perm_may_read(call.ctx, written, written))
    return call.answer(DENY, "archive_create: %s: may not be read", path);
  struct stat info;
  // stat follows links, so the type and identity tested below are those of the file that a link
  // leads to.
  if (stat(path, &info) != 0)
    return call.answer(-1, "archive_create: stat(%s): %s", path, strerror(errno));
  if (!S_ISREG(info.st_mode) && !S_ISDIR(info.st_mode))
    return call.answer(
        -1, "archive_create: %s is not a regular file or directory (skipping FIFO/device/socket)",
        path);
  // Only the old archive itself is refused as a source. A folder that holds it passes, and
  // write_archive skips the archive there.
  if (is_same(info, old))
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA,
                       "archive_create: %s is the archive itself; leave it out of 'source', or "
                       "choose another archive_path",
                       path);
  // The name comes from the path as written, so that a link keeps its own; the resolved path is
  // the fallback when that can't be normalised. Only the last part is kept: "/home/u/d" gives "d",
  // while "/" has no last part and gives ".". The path must hold a slash for strrchr to find.
  char entry[DOVRIK_PATH_CAP];
  const char* named = dovrik_tools_path_normalize_entry(written, entry) == 0 ? entry : path;
  source->name = named[1] ? strrchr(named, '/') + 1 : ".";
  return 0;
}

int read_sources(const call_t& call, const struct stat& old, std::vector<source_t>* sources) {
  std::vector<const char*> written;
  if (const int rc = read_source_argument(call, &written)) return rc;
  std::set<std::string> names;
  for (const char* path : written) {
    // The reference is good only until the next emplace_back, which may move the elements.
    source_t& source = sources->emplace_back();
    if (const int rc = check_source(call, path, old, &source)) return rc;
    // Each source lies at the top of the archive under its last path part, so "d" and "out/d"
    // would both be "d" and the second is refused.
    if (!names.insert(source.name).second)
      return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "archive_create: two sources are named '%s'",
                         source.name.c_str());
  }
  return 0;
}

int write_archive(const call_t& call, const format_t& format, int fd, const struct stat& old,
                  const std::vector<source_t>& sources, dovrik_archive_left_out_t* unreadable,
                  dovrik_archive_left_out_t* unsupported) {
  const bool is_zip = format.family == DOVRIK_ARCHIVE_ZIP;
  const char* title = dovrik_archive_family_title(format.family);
  dovrik_zip_writer_t zip;
  dovrik_tar_writer_t tar;
  if (const int rc = is_zip ? dovrik_zip_writer_open_fd(&zip, fd)
                            : dovrik_tar_writer_open_fd(&tar, fd, format.compression))
    return call.answer(-1, "archive_create: failed to create %s archive (error %d): %s", title, rc,
                       dovrik_archive_error_text(rc));

  const auto words = [&](int rc) {
    return zip.reason ? zip.reason : dovrik_archive_error_text(rc);
  };
  const dovrik_secret_snapshot_t secrets;
  for (const source_t& source : sources) {
    // Follows the walk, so that a failure names the member it stopped at and not just the source.
    std::string reached = source.path;
    // Zero goes on with the walk, prune leaves this item out without failing the call, and any
    // other code ends the walk as an error.
    const auto visit = [&](const dovrik_archive_item_t& item) {
      reached = item.path;
      // Of a link only its text is stored.
      if (!S_ISLNK(item.info.st_mode) &&
          !unreadable->unless(
              dovrik_tools_perm_may_read(call.ctx, item.path.c_str(), source.path.c_str()),
              item.name))
        return dovrik_archive_walk_prune;
      if (!item.error && is_same(item.info, old)) return 0;
      const int rc =
          is_zip ? dovrik_zip_writer_add_item(&zip, item) : dovrik_tar_add_item(&tar, item);
      // At depth 0 the missing file is a source that the call named, and that stays an error.
      if (rc == -ENOENT && item.depth > 0) return 0;  // gone since its folder was listed
      // `unless` returns its first argument, so an unsupported kind is noted and becomes 0, while
      // any other code, success included, is passed on as it is.
      return unsupported->unless(rc != DOVRIK_ERR_ARCHIVE_METHOD, item.name) ? rc : 0;
    };
    const dovrik_tools_place_t place(source.path.c_str());
    dovrik_archive_item_t start = dovrik_archive_item(place.path(), source.name.c_str(), false);
    // The item is built by way of `place`, but gets the source's own path back, because `visit`
    // asks for permission and reports errors by item.path.
    start.path = source.path;
    if (const int rc = dovrik_archive_walk(start, visit))
      return call.answer(-1, "archive_create: failed to add %s to %s (error %d): %s",
                         dovrik_printable(reached).c_str(), title, rc, words(rc));
  }
  const int rc = is_zip ? dovrik_zip_writer_finalize(&zip) : dovrik_tar_writer_finalize(&tar);
  if (rc == 0) return 0;
  return call.answer(-1, "archive_create: failed to finalize %s archive (error %d): %s", title, rc,
                     words(rc));
}

}  // namespace

int dovrik_tool_archive_create(const call_t& call) {
  if (!*call.str("archive_path")) return call.missing("archive_path");
  if (!dovrik_json_object_get(call.args, "source")) return call.missing("source");
  const format_t* format;
  std::string path;
  if (const int rc = choose_format(call, &format)) return rc;
  if (const int rc = dovrik_archive_resolve(call, tool, "archive_path", call.str("archive_path"),
                                            dovrik_tools_path_check_write, &path))
    return rc;
  const char* target = path.c_str();
  // Held until the function returns, so the look at the target, the checks and the commit all fall
  // under one lock.
  const dovrik_tools_file_hold_t hold(call.ctx, target);
  if (!hold) return call.answer(-1, "archive_create: failed to acquire lock on %s", target);

  // Stays zeroed when there is no target; the source checks and the walk then compare against this
  // empty record.
  struct stat info = {};
  const bool exists = lstat(target, &info) == 0;
  // For a dry run an existing target is a finding and not an error, so the same text is answered
  // with 0.
  if (exists && !call.flag("overwrite"))
    return call.answer(call.dry_run() ? 0 : -1,
                       "%sarchive_create: %s exists (pass overwrite=true to replace)",
                       call.dry_run() ? "[dry_run] " : "", target);
  if (const int rc = exists ? check_replaceable(call, target, info) : 0) return rc;
  std::vector<source_t> sources;
  if (const int rc = read_sources(call, info, &sources)) return rc;
  const char* plural = sources.size() == 1 ? "" : "s";
  // Comes after the checks of target and sources, so a dry run meets the same refusals as a real
  // one. It doesn't walk the folders, so it can't tell which members would be left out.
  if (call.dry_run())
    return call.answer(
        0, "[dry_run] archive_create: would write %s (format=%s) from %zu source%s%s", target,
        format->name, sources.size(), plural, exists ? " (overwriting existing archive)" : "");

  dovrik_archive_left_out_t unreadable, unsupported;
  dovrik_tools_staged_t file = {path};
  // A new file gets the usual mode: a umask of 022 gives 0644.
  if (!exists) file.is_new = true, file.mode = 0666 & ~dovrik_fileio_umask();
  dovrik_tools_staging_t staging;
  struct stat made = {};
  int rc = 0;
  // `rc` lives outside the lambda to tell two failures apart: when it is set, write_archive has
  // already answered; when it is 0, the staging or fstat failed and the answer is still to be
  // given. The size is taken here, while the descriptor is open.
  const auto fill = [&](int fd) {
    rc = write_archive(call, *format, fd, info, sources, &unreadable, &unsupported);
    return rc == 0 && fstat(fd, &made) == 0;
  };
  const bool is_written = staging.write(std::move(file), fill);
  if (rc) return rc;
  if (!is_written || staging.commit(call.arena, nullptr) != 0)
    return call.answer(-1, "archive_create: cannot write %s: %s", target, staging.failure().reason);
  const char* kinds = format->family == DOVRIK_ARCHIVE_ZIP
                          ? "as a ZIP file here holds no links, pipes, sockets or devices"
                          : "as pipes, sockets and devices are not supported";
  return call.answer(0, "archive_create: wrote %jd bytes to %s (format=%s, %zu source%s)%s%s",
                     intmax_t(made.st_size), target, format->name, sources.size(), plural,
                     unreadable.note("which may not be read").c_str(),
                     unsupported.note(kinds).c_str());
}
