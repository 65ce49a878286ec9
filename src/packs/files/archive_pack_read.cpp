// archive_list and archive_extract. An archive is screened whole before anything is written.
#include <algorithm>
#include <cstring>
#include <vector>

#include "archive/archive_7z.h"
#include "archive/archive_tar.h"
#include "archive/archive_zip.h"
#include "base/printable.h"
#include "packs/files/archive_pack.h"
#include "platform/linkless.h"
#include "tools/files/file_access.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"

namespace {

using call_t = dovrik_pack_call_t;
using kind_t = dovrik_archive_kind_t;

// Lists an archive's members or extracts them into a folder. reader_t turns ZIP, 7z and tar
// entries into one list of members, which the rest of the code works on; resolve() must come
// before open(), and open() before extract(). For an extraction the handler screens the members
// between opening and extracting, and one bad member refuses the whole archive. Permission is
// asked later, member by member, through the watch that the extraction calls; a refusal there only
// leaves that member out. A dry run calls the same watch without writing, and a listing needs
// neither step.
constexpr int64_t default_max_files = 10000, default_max_bytes = 1 << 30;
constexpr size_t max_listing = 65535;

// Zero or a negative number can't switch a limit off: max_files of -1 means the default 10000.
int64_t limit_of(const call_t& call, const char* key, int64_t fallback) {
  const int64_t limit = dovrik_tools_arg_int64(call.args, key, fallback);
  return limit < 1 ? fallback : limit;
}

// `name` and `link` are bare pointers taken from the entries of the open archive, so a member is
// to be used only while its reader lives.
struct member_t {
  const char* name;
  kind_t kind;
  uint64_t size;
  const char* link = nullptr;
  // Set for ZIP entries only. The default lets 7z and tar members pass the method test in
  // screen_member.
  uint32_t method = DOVRIK_ZIP_STORED;
  const char* obstacle = nullptr;  // why it can't be extracted
  bool loses_link = false;         // it becomes a file
};

// An open archive of any family.
class reader_t {
 public:
  reader_t(const call_t& call, const char* tool) : call_(call), tool_(tool) {}
  // At most one handle is set, by the family that open() chose, but all three are closed, so the
  // close functions have to accept null. `arena_` is a member and goes after this body, so it
  // outlasts the handles opened with it.
  ~reader_t() {
    dovrik_zip_close(zip_);
    dovrik_7z_close(seven_);
    dovrik_tar_close(tar_);
  }

  std::string path;
  dovrik_archive_family_t family = DOVRIK_ARCHIVE_TAR;
  std::vector<member_t> members;

  int resolve() {
    return dovrik_archive_resolve(call_, tool_, "archive_path", call_.str("archive_path"),
                                  dovrik_tools_path_check_proc, &path);
  }

  int open(int64_t max_bytes) {
    const dovrik_archive_format_t* format = dovrik_archive_format_from_path(path);
    if (!format)
      return call_.answer(DOVRIK_ERR_TOOL_SCHEMA,
                          "%s: unrecognised archive format: %s (expected .zip / .tar / .tar.gz / "
                          ".tar.bz2 / .tar.xz / .tar.zst / .7z)",
                          tool_, path.c_str());
    family = format->family;
    // Must be set before the file is opened: open_tar passes it on at once, while ZIP and 7z use
    // it only in extract().
    max_bytes_ = max_bytes;
    const dovrik_tools_held_t file(path.c_str());
    const int rc = !file                          ? -errno
                   : family == DOVRIK_ARCHIVE_ZIP ? open_zip(file.path())
                   : family == DOVRIK_ARCHIVE_7Z  ? open_7z(file.path())
                                                  : open_tar(file.path());
    // Tar alone is held to the byte limit while it opens. For the other families the sizes are
    // added up in screen() and limited again in extract().
    if (rc == DOVRIK_ERR_ARCHIVE_LIMIT && family == DOVRIK_ARCHIVE_TAR)
      return call_.answer(-1, "%s: archive uncompressed size exceeds %jd limit", tool_, max_bytes);
    if (rc)
      return call_.answer(-1, "%s: failed to open %s archive: %s (error %d): %s", tool_,
                          dovrik_archive_family_title(family), path.c_str(), rc,
                          dovrik_archive_error_text(rc));
    const int64_t max_files = limit_of(call_, "max_files", default_max_files);
    // The limit itself is allowed: 10000 members pass by default, 10001 don't.
    if (std::ssize(members) <= max_files) return 0;
    return call_.answer(-1,
                        "%s: archive contains %zu members (exceeds %jd limit, zip-bomb defence)",
                        tool_, members.size(), max_files);
  }

  // `count` is the archive's own number of members, since open() has already held it to max_files.
  // Tar gets no byte limit here because it was opened with one.
  int extract(const char* folder, bool overwrite, dovrik_archive_watch_t* watch) {
    const int64_t count = members.size();
    if (tar_) return dovrik_tar_extract_all(tar_, folder, overwrite, count, watch);
    if (zip_)
      return dovrik_zip_extract_all_limited(zip_, folder, overwrite, count, max_bytes_, watch);
    return dovrik_7z_extract_all_limited(seven_, folder, overwrite, count, max_bytes_, watch);
  }

 private:
  int open_zip(const char* file) {
    const int rc = dovrik_zip_open(file, arena_, &zip_);
    // The list is read even if the open failed, and `rc` is returned afterwards. `count` starts at
    // 0, so a list call that sets nothing adds no members.
    uint32_t count = 0;
    const dovrik_zip_entry_t* first = dovrik_zip_list(zip_, &count);
    for (const dovrik_zip_entry_t& e : std::span(first, count))
      members.push_back(
          {e.name, e.is_dir ? kind_t::folder : kind_t::file, e.uncompressed_size, nullptr, e.method,
           e.is_readable ? nullptr : "encryption and ZIP64 are not supported", e.is_link});
    return rc;
  }

  int open_7z(const char* file) {
    const int rc = dovrik_7z_open(file, arena_, &seven_);
    uint32_t count = 0;
    const dovrik_7z_entry_t* first = dovrik_7z_list(seven_, &count);
    // A link in a 7z archive is extracted as a plain file; loses_link makes the answer say so.
    for (const dovrik_7z_entry_t& e : std::span(first, count))
      members.push_back({.name = e.name,
                         .kind = e.is_dir ? kind_t::folder : kind_t::file,
                         .size = e.size,
                         .loses_link = e.is_link});
    return rc;
  }

  int open_tar(const char* file) {
    const int rc = dovrik_tar_open_limited(file, arena_, max_bytes_, &tar_);
    int count = 0;
    const dovrik_tar_entry_t* first = dovrik_tar_list(tar_, &count);
    for (const dovrik_tar_entry_t& e : std::span(first, count)) {
      // The folder test comes first, then the tar type: '1' is a hard link, '2' a symlink, and
      // anything else counts as a file. Special entries land there too, but the obstacle set below
      // makes the screen refuse them.
      const kind_t kind = e.is_folder()   ? kind_t::folder
                          : e.type == '1' ? kind_t::hard_link
                          : e.type == '2' ? kind_t::symlink
                                          : kind_t::file;
      members.push_back({e.name, kind, e.size, e.link});
      if (e.is_special())
        members.back().obstacle = "sparse files, devices and pipes are not supported";
    }
    return rc;
  }

  const call_t& call_;
  const char* tool_;
  int64_t max_bytes_ = 0;
  dovrik_arena_scope_t arena_;
  dovrik_zip_t* zip_ = nullptr;
  dovrik_7z_t* seven_ = nullptr;
  dovrik_tar_t* tar_ = nullptr;
};

int screen_member(const call_t& call, const member_t& member, const char* folder) {
  const std::string shown = dovrik_printable(member.name);
  std::string name = member.name;
  // A folder is judged with its slash whether or not the archive wrote one, so "d" and "d/" get
  // the same verdict.
  if (member.kind == kind_t::folder && !name.ends_with('/')) name += '/';
  if (!dovrik_archive_path_is_safe(name.c_str(), folder))
    return call.answer(DENY,
                       "archive_extract: rejected unsafe member path: %s (absolute, contains '..', "
                       "or escapes dest_dir)",
                       shown.c_str());
  // A symlink's target is judged by its text alone, a missing one as "". A hard link's target
  // names a file under the destination, so it has to pass the same test as a member's name.
  if ((member.kind == kind_t::symlink &&
       !dovrik_archive_link_is_safe(member.link ? member.link : "")) ||
      (member.kind == kind_t::hard_link && !dovrik_archive_path_is_safe(member.link, folder)))
    return call.answer(DENY, "archive_extract: rejected unsafe TAR link target: %s -> %s",
                       shown.c_str(),
                       dovrik_printable(member.link ? member.link : "(null)").c_str());
  // Unlike a denied permission, this stops the whole extraction before it starts.
  if (member.obstacle)
    return call.answer(DOVRIK_ERR_ARCHIVE_METHOD, "archive_extract: %s not extracted: %s",
                       shown.c_str(), member.obstacle);
  if (member.method == DOVRIK_ZIP_STORED || member.method == DOVRIK_ZIP_DEFLATE) return 0;
  return call.answer(DOVRIK_ERR_ARCHIVE_METHOD,
                     "archive_extract: unsupported compression method %u for entry %s (supported "
                     "methods: STORED, DEFLATE)",
                     member.method, shown.c_str());
}

int screen(const call_t& call, const reader_t& archive, const char* folder, int64_t max_bytes) {
  uint64_t total = 0;
  for (const member_t& member : archive.members) {
    if (dovrik_tools_interrupted(call.ctx)) return call.answer(-1, "archive_extract: interrupted");
    if (const int rc = screen_member(call, member, folder)) return rc;
    // The sizes are the archive's own claims. Without this test a member of 1 byte and one of 2^64
    // - 1 would add up to 0 and slip under the limit.
    if (__builtin_add_overflow(total, member.size, &total))
      return call.answer(-1, "archive_extract: archive uncompressed size overflow");
    // The cast keeps the value, because limit_of never returns less than 1.
    if (total > static_cast<uint64_t>(max_bytes))
      return call.answer(-1, "archive_extract: archive uncompressed size %ju exceeds %jd limit",
                         total, max_bytes);
  }
  return 0;
}

// A hard link would give its target a second name, which no rule knows.
bool may_create(const call_t& call, const std::string& folder, kind_t kind, const std::string& name,
                const std::string& target) {
  // The root already ends in a slash: "/" and "a" give "/a", "/srv" and "a" give "/srv/a".
  const auto may = [&](dovrik_touch_kind_t touch, const std::string& member) {
    const std::string path = (folder == "/" ? "/" : folder + '/') + member;
    return dovrik_tools_perm_may_touch(call.ctx, touch, path.c_str(), folder.c_str());
  };
  // A folder needs the right to write, anything else the right to replace. A hard link needs its
  // target to be readable and replaceable as well, since what is later written through the new
  // name changes the target.
  return may(kind == kind_t::folder ? DOVRIK_TOUCH_WRITE : DOVRIK_TOUCH_REPLACE, name) &&
         (kind != kind_t::hard_link ||
          (may(DOVRIK_TOUCH_READ, target) && may(DOVRIK_TOUCH_REPLACE, target)));
}

// Stands in for the extraction in a dry run. The results of `allows` are dropped, as the calls
// matter for what the handler's watch records. A member whose name can't be cleaned, or cleans to
// nothing, is passed over and so isn't counted as left out.
void rehearse(const reader_t& archive, const dovrik_archive_watch_t& watch) {
  for (const member_t& member : archive.members) {
    std::string name, target;
    if (member.link) dovrik_archive_clean_name(member.link, &target);
    if (dovrik_archive_clean_name(member.name, &name) && !name.empty())
      watch.allows(member.kind, name, target);
  }
}

// Sets `exists` on each path, as the dry run's answer needs it. Because of lstat a symlink to a
// folder is refused as not a directory.
int prepare_destination(const call_t& call, const char* folder, bool* exists) {
  struct stat info;
  *exists = lstat(folder, &info) == 0;
  if (*exists && !S_ISDIR(info.st_mode))
    return call.answer(-1, "archive_extract: dest_dir exists and is not a directory: %s", folder);
  // The order matters: mkdir is reached only when the folder is missing and the run is real.
  if (*exists || call.dry_run() || dovrik_linkless_mkdir(folder, 0755, false) == 0) return 0;
  return call.answer(-1, "archive_extract: mkdir(%s) failed: %s", folder, strerror(errno));
}

}  // namespace

int dovrik_tool_archive_list(const call_t& call) {
  reader_t archive(call, "archive_list");
  if (const int rc = archive.resolve()) return rc;
  // A listing takes no byte limit from the call, but open() still applies its max_files.
  if (const int rc = archive.open(default_max_bytes)) return rc;
  std::string lines;
  size_t shown = 0;
  for (const member_t& member : archive.members) {
    const std::string name = dovrik_printable(member.name);
    // Keeps room for the newline and one byte more, so a first name of 65533 bytes just fits. The
    // loop ends at the first name that doesn't fit, so the listing is an unbroken run from the
    // start.
    if (lines.size() + name.size() + 2 > max_listing) break;
    lines.append(name).append("\n");
    shown++;
  }
  // When cut, `count` gives the members shown, with a "+" after it, and not the total.
  const bool is_cut = shown < archive.members.size();
  const char* marker =
      is_cut ? dovrik_tools_truncation_marker(call.arena, "results", shown, archive.members.size(),
                                              "archive listing exceeded internal buffer cap")
             : nullptr;
  // Indexed by the family, so the order must follow dovrik_archive_family_t.
  constexpr const char* families[] = {"zip", "7z", "tar"};
  return call.answer(0, "[archive_list] format=%s count=%zu%s path=%s\n%s%s",
                     families[archive.family], shown, is_cut ? "+" : "", archive.path.c_str(),
                     lines.c_str(), marker ? marker : "");
}

int dovrik_tool_archive_extract(const call_t& call) {
  reader_t archive(call, "archive_extract");
  std::string destination;
  if (const int rc = archive.resolve()) return rc;
  if (const int rc =
          dovrik_archive_resolve(call, "archive_extract", "dest_dir", call.str("dest_dir"),
                                 dovrik_tools_path_check_write, &destination))
    return rc;
  const char *folder = destination.c_str(), *from = archive.path.c_str();
  const dovrik_tools_file_hold_t hold(call.ctx, folder);
  if (!hold) return call.answer(-1, "archive_extract: failed to acquire lock on %s", folder);
  bool exists;
  const int64_t max_bytes = limit_of(call, "max_total_bytes", default_max_bytes);
  if (const int rc = prepare_destination(call, folder, &exists)) return rc;
  if (const int rc = archive.open(max_bytes)) return rc;
  if (const int rc = screen(call, archive, folder, max_bytes)) return rc;

  dovrik_archive_left_out_t left_out;
  size_t files = 0;
  dovrik_archive_watch_t watch = {
      [&](kind_t kind, const std::string& name, const std::string& target) {
        // Notes a refused name and returns false. Otherwise it returns true and counts what isn't
        // a folder; ++files is used for its effect, being nonzero from the first call on.
        return left_out.unless(may_create(call, destination, kind, name, target), name) &&
               (kind == kind_t::folder || ++files);
      }};
  int rc = 0;
  if (call.dry_run())
    rehearse(archive, watch);
  else if (const dovrik_tools_held_t held(folder); held)
    rc = archive.extract(held.path(), call.flag("overwrite"), &watch);
  else
    rc = -errno;

  // Counts folders, and files that existed and were kept, as well as those written.
  const size_t count = archive.members.size() - left_out.count();
  dovrik_archive_left_out_t links;
  // The class serves a second purpose here: it gathers the links that became files, not members
  // that were left out.
  for (const member_t& member : archive.members) links.unless(!member.loses_link, member.name);
  const std::string note = left_out.note("which may not be written") +
                           links.note("but a file that holds its target", "Made no link of");
  // `files` includes the member that failed, and the kept ones weren't touched, so more than kept
  // + 1 means that at least one file was written before the failure. With one file written and the
  // second failing, 2 > 0 + 1 reports a change; if the very first fails, 1 > 1 doesn't.
  if (rc && files > watch.kept + 1) dovrik_tools_note_changed(call.ctx, call.arena, folder);
  // The cause that the watch recorded, if there is one, explains more than the general code, so
  // its text is preferred.
  if (rc)
    return call.answer(-1, "archive_extract: extraction failed (error %d): %s%s%s%s", rc,
                       dovrik_printable(watch.failed).c_str(), watch.cause ? ": " : "",
                       dovrik_archive_error_text(watch.cause ? watch.cause : rc), note.c_str());
  if (call.dry_run())
    return call.answer(
        0, "[dry_run] archive_extract: would extract %zu safe members from %s into %s%s%s", count,
        from, folder, exists ? "" : " (would create dest_dir)", note.c_str());
  const std::string kept =
      " (" + std::to_string(watch.kept) +
      " of them existed and were kept as they were; pass overwrite=true to replace)";
  return call.answer(0, "Extracted %zu members from %s into %s%s%s", count, from, folder,
                     watch.kept ? kept.c_str() : "", note.c_str());
}
