// The records of archive_extract, archive_create and archive_list, and what their handlers share.
#include "packs/files/archive_pack.h"

#include <strings.h>

#include <cstring>

#include "archive/tar_format.h"
#include "base/printable.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_registry.h"

namespace {

// One row per format: the name for the `format` argument, the family, the compression of a tar and
// the suffixes. 7z has no name, so it is known by its suffix only and can't be asked for. No
// suffix here is the end of another, so the order of rows doesn't matter; a new one that breaks
// this must stand before the shorter. The names also appear in the enum of archive_create, which
// has to be kept in step.
constexpr dovrik_archive_format_t formats[] = {
    {"zip", DOVRIK_ARCHIVE_ZIP, 0, {".zip"}},
    {nullptr, DOVRIK_ARCHIVE_7Z, 0, {".7z"}},
    {"tar", DOVRIK_ARCHIVE_TAR, DOVRIK_TAR_NONE, {".tar"}},
    {"tar.gz", DOVRIK_ARCHIVE_TAR, DOVRIK_TAR_GZIP, {".tar.gz", ".tgz"}},
    {"tar.bz2", DOVRIK_ARCHIVE_TAR, DOVRIK_TAR_BZIP2, {".tar.bz2", ".tbz2"}},
    {"tar.Z", DOVRIK_ARCHIVE_TAR, DOVRIK_TAR_COMPRESS, {".Z"}},
    {"tar.xz", DOVRIK_ARCHIVE_TAR, DOVRIK_TAR_XZ, {".tar.xz", ".txz"}},
    {"tar.zst", DOVRIK_ARCHIVE_TAR, DOVRIK_TAR_ZSTD, {".tar.zst", ".tzst"}},
};

// Limits the names that a note lists, not the number it counts.
constexpr size_t max_named = 100;

// The keys in `touches` must be arguments of the same tool. Extracting reads archive_path and
// writes dest_dir, while creating writes archive_path and reads `source`, which may be an array.
// archive_list alone is marked as read-only and fit to run alongside others, so its handler must
// not change anything.
constexpr dovrik_tool_def_t tools[] = {
    {
        .name = "archive_extract",
        .description =
            "Safely extract a .zip / .tar / .tar.gz / .tar.bz2 / .tar.Z / .tar.xz / .tar.zst / .7z "
            "archive into dest_dir. Member paths are validated in a first pass (absolute paths, "
            "'..' segments, and zip-slip targets are rejected) before any file is written. Uses "
            "internal dovrik_archive APIs (no external binaries).",
        .parameters_schema = R"json({"type":"object","properties":{
"archive_path":{"type":"string","description":"Path to the archive. Its suffix tells the format."},
"dest_dir":{"type":"string","description":"Directory to extract into; created when missing (one level)."},
"overwrite":{"type":"boolean","description":"Permit replacing existing files. Default false: they are kept."},
"max_files":{"type":"integer","minimum":1,"maximum":100000,"description":"Reject archives with more members. Default 10000."},
"max_total_bytes":{"type":"integer","minimum":1,"description":"Cap on the summed uncompressed size. Default 1073741824 (1 GiB)."},
"dry_run":{"type":"boolean","description":"Run the first pass only; creates nothing."}
},"required":["archive_path","dest_dir"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_archive_extract>,
        .state = FS_WRITE,
        .place = DOVRIK_PLACE_RARE,
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "edit",
        .touches = {.reads = "archive_path", .writes = "dest_dir"},
    },
    {
        .name = "archive_create",
        .description =
            "Pack files/directories into a .zip / .tar / .tar.gz / .tar.xz / .tar.zst archive "
            "using internal dovrik_archive APIs. Source may be a single path string or an array of "
            "paths. archive_path goes through the write deny-list; each source goes through the "
            "read deny-list. Existing archive_path is refused unless overwrite=true and the target "
            "name already looks like an archive (extension match).",
        .parameters_schema = R"json({"type":"object","properties":{
"archive_path":{"type":"string","minLength":1,"description":"Output path. Its suffix picks the format unless format is given."},
"source":{"oneOf":[{"type":"string","minLength":1},{"type":"array","minItems":1,"maxItems":4096,"items":{"type":"string","minLength":1}}],"description":"File or directory to pack, or several. Each is stored under its last path component."},
"format":{"type":"string","enum":["zip","tar","tar.gz","tar.bz2","tar.Z","tar.xz","tar.zst"],"description":"Required when the suffix is not recognised."},
"overwrite":{"type":"boolean","description":"Replace an existing archive_path whose own name looks like an archive. Default false."},
"dry_run":{"type":"boolean","description":"Validate only; the result starts with [dry_run]."}
},"required":["archive_path","source"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_archive_create>,
        .state = FS_WRITE,
        .place = DOVRIK_PLACE_RARE,
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "edit",
        .touches = {.reads = "source", .writes = "archive_path"},
    },
    {
        .name = "archive_list",
        .description =
            "List members of a .zip / .tar / .tar.gz / .tar.bz2 / .tar.xz / .tar.zst / .7z archive "
            "without extracting. One path per line, prefixed by a metadata header. Honours the "
            "same zip-bomb cap as archive_extract.",
        .parameters_schema = R"json({"type":"object","properties":{
"archive_path":{"type":"string","description":"Path to the archive. Same formats as archive_extract."},
"max_files":{"type":"integer","minimum":1,"maximum":100000,"description":"Reject archives with more members. Default 10000."}
},"required":["archive_path"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_archive_list>,
        .state = FS_READ,
        .place = DOVRIK_PLACE_RARE,
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
        .touches = {.reads = "archive_path"},
    },
};

}  // namespace

// Compares the end of the path without regard to case: for "x.TGZ" the last four characters match
// ".tgz", which gives the row of tar.gz. Only the name is looked at, so the file needn't exist.
// NULL when no suffix fits.
const dovrik_archive_format_t* dovrik_archive_format_from_path(std::string_view path) {
  // An unused suffix slot is NULL and gets the length npos, which exceeds the size of a path; the
  // comparison stops there, before strncasecmp could see the NULL.
  for (const dovrik_archive_format_t& format : formats)
    for (const char* suffix : format.suffixes)
      if (const size_t len = suffix ? strlen(suffix) : path.npos;
          len <= path.size() && strncasecmp(path.end() - len, suffix, len) == 0)
        return &format;
  return nullptr;
}

// Unlike the suffixes, names must match exactly: "tar.Z" is found, "tar.z" isn't. Rows without a
// name are skipped first, as a string_view can't be compared with a NULL pointer.
const dovrik_archive_format_t* dovrik_archive_format_named(std::string_view name) {
  for (const dovrik_archive_format_t& format : formats)
    if (format.name && name == format.name) return &format;
  return nullptr;
}

// Whatever is neither ZIP nor 7z is called TAR, so a new family needs a branch of its own here.
const char* dovrik_archive_family_title(dovrik_archive_family_t family) {
  return family == DOVRIK_ARCHIVE_ZIP ? "ZIP" : family == DOVRIK_ARCHIVE_7Z ? "7z" : "TAR";
}

// The check gets the normalized path, and that same string is handed back: callers have to go on
// with *path and not with `written`, or they would use something that wasn't checked. On failure
// the answer is already given and *path is left as it was. `written` must not be NULL; an empty
// one counts as missing.
int dovrik_archive_resolve(const dovrik_pack_call_t& call, const char* tool, const char* key,
                           const char* written, int (*check)(const char*, const char**),
                           std::string* path) {
  if (!*written) return call.missing(key);
  char real[DOVRIK_PATH_CAP];
  if (dovrik_tools_path_normalize(written, real) != 0)
    return call.answer(-1, "%s: cannot resolve %s: %s", tool, key, written);
  // Filled in by the check when it refuses, and then part of the answer.
  const char* reason = nullptr;
  if (check(real, &reason) != 0) return call.answer(DENY, "%s: %s: %s", tool, real, reason);
  *path = real;
  return 0;
}

// Hands `allowed` back unchanged, so that a caller can use it as a condition and have the refusal
// noted in passing. The count goes up only for what isn't allowed, and goes on after the names
// have stopped at max_named, since note() needs the full number.
bool dovrik_archive_left_out_t::unless(bool allowed, const std::string& name) {
  if (!allowed && ++count_ <= max_named) names_.append("\n").append(dovrik_printable(name));
  return allowed;
}

// Empty when nothing was left out, so it can be appended to an answer without a test. With 103
// left out it gives a line with the verb, 103 and the reason, then 100 names on lines of their
// own, then "and 3 more". The names bring their own newline in front, which is why none follows
// the colon.
std::string dovrik_archive_left_out_t::note(const char* why, const char* verb) const {
  if (count_ == 0) return "";
  return '\n' + std::string(verb) + ' ' + std::to_string(count_) + ", " + why + ':' + names_ +
         (count_ > max_named ? "\nand " + std::to_string(count_ - max_named) + " more" : "");
}

int dovrik_tools_register_archive() {
  return dovrik_tools_register_all(tools, std::size(tools));
}
