// read_file: shows a file with numbered lines.
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

#include "base/base64.h"
#include "base/buffer.h"
#include "base/clock.h"
#include "base/json.h"
#include "base/split.h"
#include "base/utf8.h"
#include "packs/pack_call.h"
#include "platform/shim.h"
#include "term/keys.h"
#include "tools/files/directory_listing.h"
#include "tools/files/file_access.h"
#include "tools/files/read_paths.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"
#include "tools/tool_results.h"

namespace {

// Counts bytes. A larger text file is still read, but the part beyond this goes through stream()
// in blocks instead of being held in memory.
constexpr size_t max_whole = 10 << 20;  // more is read in pieces
constexpr size_t max_image = 5 << 20;
// Counts bytes, not characters. The marker text in end_line() repeats the number and has to change
// with it.
constexpr size_t max_line = 2000;
// The schema and the error message in dovrik_tool_read_file repeat this number.
constexpr size_t max_ranges = 16;

constexpr const char* binary_endings[] = {
    ".exe", ".dll", ".so",   ".dylib", ".wasm", ".zip", ".gz",  ".bz2", ".xz",   ".7z",
    ".rar", ".tar", ".pdf",  ".tiff",  ".psd",  ".mp3", ".mp4", ".avi", ".mov",  ".mkv",
    ".wav", ".ogg", ".flac", ".iso",   ".img",  ".dmg", ".pyc", ".pyo", ".class"};

constexpr struct {
  const char *ending, *type;
} image_types[] = {{".png", "image/png"},   {".jpg", "image/jpeg"},  {".jpeg", "image/jpeg"},
                   {".gif", "image/gif"},   {".webp", "image/webp"}, {".bmp", "image/bmp"},
                   {".ico", "image/x-icon"}};

// Goes by the last dot of the whole path, ignoring case. For "/a.d/file" that yields ".d/file",
// which matches no row, so a dot in a directory name does no harm.
const char* image_type(const char* path) {
  const char* dot = strrchr(path, '.');
  for (const auto& row : image_types)
    if (dot && strcasecmp(dot, row.ending) == 0) return row.type;
  return nullptr;
}

// The ending alone is enough: a plain text named x.pdf counts as binary whatever it holds. The
// content decides for the other names.
bool is_binary(const char* path, std::string_view head) {
  const char* dot = strrchr(path, '.');
  return std::any_of(std::begin(binary_endings), std::end(binary_endings),
                     [&](const char* ending) { return dot && strcasecmp(dot, ending) == 0; }) ||
         dovrik_tools_looks_binary(reinterpret_cast<const unsigned char*>(head.data()),
                                   head.size());
}

using range_t = dovrik_line_range_t;

// Which lines the call asks for, and the words for that in the header.
struct request_t {
  std::vector<range_t> ranges;  // in order, never touching
  bool explicit_ranges = false;
  int offset = 0;
  int limit = 0;

  // False when "ranges" makes no sense.
  bool parse(const dovrik_json_t* args) {
    // Both are read even if ranges are given, since text() looks at offset and header() prints
    // them when there are no ranges.
    offset = dovrik_tools_arg_int(args, "offset", 0);
    limit = dovrik_tools_arg_int(args, "limit", 2000);
    if (const auto* list = dovrik_json_object_get(args, "ranges")) {
      if (list->type != DOVRIK_JSON_ARRAY || list->array.count > max_ranges) return false;
      for (size_t i = 0; i < list->array.count; i++)
        if (!add(list->array.items[i])) return false;
    }
    // An empty array counts as no ranges at all, so offset and limit apply.
    explicit_ranges = !ranges.empty();
    if (explicit_ranges) {
      merge();
    } else {
      const int64_t first = std::max(offset, 1);
      ranges = {{first, limit > 0 ? first + limit - 1 : INT64_MAX}};
    }
    return true;
  }

  std::string text() const {
    std::string text;
    for (const auto& range : ranges)
      text += (text.empty() ? "" : ",") + std::to_string(range.first) + "-" +
              std::to_string(range.last);
    return text;
  }

  // Values below 1 are left out. As limit defaults to 2000, a call without arguments still gets "
  // | limit=2000"; offset 10 and limit 20 give " | offset=10 limit=20".
  std::string header() const {
    if (explicit_ranges) return " | ranges=" + text();
    std::string words;
    if (offset > 0) words += " offset=" + std::to_string(offset);
    if (limit > 0) words += " limit=" + std::to_string(limit);
    return words.empty() ? "" : " |" + words;
  }

 private:
  // Numbers are clamped before the cast, because converting a double that doesn't fit is
  // undefined. [5, 1e12] becomes 5-2147483647, and 0 or a negative start fails the last test. The
  // pair is stored before that test, so after false the whole request has to be dropped.
  bool add(const dovrik_json_t& pair) {
    if (pair.type != DOVRIK_JSON_ARRAY || pair.array.count != 2) return false;
    int64_t ends[2];
    for (const int i : {0, 1})
      ends[i] = int64_t(std::clamp<double>(dovrik_json_num(&pair.array.items[i], -1), -1, INT_MAX));
    ranges.push_back({ends[0], ends[1]});
    return ends[0] >= 1 && ends[1] >= ends[0];
  }

  void merge() {
    std::sort(ranges.begin(), ranges.end(),
              [](const range_t& a, const range_t& b) { return a.first < b.first; });
    size_t kept = 0;
    for (const auto& range : ranges) {
      if (kept && range.first <= ranges[kept - 1].last + 1)
        ranges[kept - 1].last = std::max(ranges[kept - 1].last, range.last);
      else
        ranges[kept++] = range;
    }
    ranges.resize(kept);
  }
};

// Picks the wanted lines out of a text that comes in pieces, and counts all of them.
class excerpt_t {
 public:
  // Keeps pointers into request.ranges, so the request must outlive the excerpt and its ranges
  // must not change meanwhile.
  excerpt_t(const request_t& request, dovrik_arena_t* arena)
      : range_(request.ranges.data()), end_(range_ + request.ranges.size()), arena_(arena) {}

  // Pieces may end anywhere, even inside a line or a character. While a range is still open the
  // text is taken line by line; after the last range just the newlines are counted, which is much
  // cheaper and still gives the total.
  void feed(std::string_view text) {
    // back() is undefined on an empty view, and an empty piece must not alter ends_in_line_.
    if (text.empty()) return;
    ends_in_line_ = text.back() != '\n';
    while (range_ != end_ && !text.empty()) {
      const size_t newline = text.find('\n');
      const std::string_view piece = text.substr(0, newline);
      // newlines_ + 1 is the number of the current line. No check against last is needed, as
      // end_line() moves range_ on once a range is done.
      if (newlines_ + 1 >= range_->first) keep(piece);
      // The line goes on in the next piece; what was kept waits in line_.
      if (newline == text.npos) return;
      text.remove_prefix(newline + 1);
      end_line();
    }
    newlines_ += std::count(text.begin(), text.end(), '\n');
  }

  // Closes a last line that has no newline, so "a\nb" counts as two lines. To be called once all
  // pieces are fed and before lines() is read.
  void finish() {
    if (!ends_in_line_) return;
    end_line();
    ends_in_line_ = false;
  }

  bool complete() const { return range_ == end_; }
  int64_t lines() const { return newlines_; }  // once finished
  int64_t emitted() const { return emitted_; }
  bool has_cut_lines() const { return has_cut_lines_; }
  const dovrik_buffer_t& text() const { return out_; }

 private:
  // A byte beyond the limit tells whether the cut goes through a character.
  void keep(std::string_view piece) {
    // line_ holds at most max_line + 1 bytes, so the subtraction can't wrap. length_ goes on
    // counting and gives the full length for the marker.
    line_.append(piece.substr(0, max_line + 1 - line_.size()));
    length_ += piece.size();
  }

  // Called with the line complete in line_. The counter goes up first, so newlines_ is then the
  // number of the line just ended.
  void end_line() {
    newlines_++;
    // Lines outside the ranges were not passed to keep(), so there is nothing to clear.
    if (range_ == end_ || newlines_ < range_->first) return;
    // Separates ranges, but puts nothing before the first output. Merged ranges have a gap between
    // them, so a separator means skipped lines.
    if (newlines_ == range_->first && emitted_) out_.append("---\n");
    out_.append(std::to_string(newlines_) + ": ");
    if (length_ <= max_line) {
      out_.append(line_);
    } else {
      has_cut_lines_ = true;
      // Moves the cut back to the start of a character if byte 2000 falls inside one, so kept may
      // be a little below the limit.
      const size_t kept = dovrik_utf8_safe_len_n(line_.data(), line_.size(), max_line);
      out_.append(std::string_view(line_).substr(0, kept));
      if (const char* marker = dovrik_tools_truncation_marker(arena_, "line", kept, length_,
                                                              "line capped at 2000 bytes"))
        out_.append(marker);
    }
    out_.append('\n');
    emitted_++;
    line_.clear();
    length_ = 0;
    // The ranges are sorted and don't overlap, so the next one starts on a later line.
    if (newlines_ == range_->last) range_++;
  }

  const range_t* range_;  // the next one, or the one that the current line is in
  const range_t* end_;
  dovrik_arena_t* arena_;
  dovrik_buffer_t out_;
  std::string line_;  // as much of the current line as can be shown
  size_t length_ = 0;
  int64_t newlines_ = 0;
  int64_t emitted_ = 0;
  bool ends_in_line_ = false;
  bool has_cut_lines_ = false;
};

// Carries the call together with the file it is about. path points to the buffer of
// dovrik_tool_read_file, which has to be filled by resolve() before a method uses it.
struct reading_t : dovrik_pack_call_t {
  const char* path;
  int64_t mtime_ns = 0;

  // Called first without lines once the file is known to be regular, then by assemble() with the
  // lines that were shown.
  void note(const std::vector<range_t>& lines = {}, int64_t total = INT64_MAX) const {
    if (ctx) dovrik_read_paths_record_lines(ctx->read_paths, path, mtime_ns, lines, total);
  }
  int fail(int error) const { return answer(-1, "%s: %s", path, strerror(error)); }

  int directory() const {
    // Listing takes the read right for the names and the execute right to reach the entries.
    if (access(path, R_OK | X_OK) != 0) return fail(errno);
    dovrik_buffer_t listing;
    dovrik_tools_list_directory(path, 2, &listing);
    *out_text = listing.copy_to(arena);
    return *out_text ? 0 : answer(-1, "out of memory");
  }

  int image(const char* type, size_t size) const {
    // Refuses by the size from stat before anything is read. The read below has the same limit,
    // since the file may have grown in between, and the answer gives the size that was really
    // read.
    if (size > max_image)
      return answer(-1, "%s: image too large (%zu bytes, limit %zu)", path, size, max_image);
    const dovrik_file_ptr_t file(dovrik_tools_open_read(path));
    if (!file) return fail(errno);
    dovrik_buffer_t content;
    if (const int rc = dovrik_tools_read_rest(file.get(), max_image, &content)) return fail(-rc);
    const dovrik_arena_scope_t scratch;
    const char* encoded =
        dovrik_base64_encode(scratch, content.view().data(), content.size(), false);
    if (!encoded) return answer(-1, "out of memory");
    return answer(0, "[image file: %s, %zu bytes]\n%s", type, content.size(), encoded);
  }

  // Reads up to max_whole bytes first. -EFBIG isn't an error here: start then holds the beginning
  // and stream() reads on from the same FILE. Every other nonzero result ends the call.
  int text(const request_t& request, size_t size) const {
    const dovrik_file_ptr_t file(dovrik_tools_open_read(path));
    if (!file) return fail(errno);
    dovrik_buffer_t start;
    const int rc = dovrik_tools_read_rest(file.get(), max_whole, &start);
    if (rc == -EINTR) return answer(-1, "read_file: interrupted");
    if (rc != 0 && rc != -EFBIG)
      return answer(-1, "%s: read error after %zu of %zu bytes: %s", path, start.size(), size,
                    strerror(-rc));
    if (start.size() == 0) return answer(0, "[empty file: %s]", path);
    if (is_binary(path, start.view())) return binary(start.view(), rc == 0 ? 0 : size);
    // Hits just a large file with no offset and a limit below 1. The default limit of 2000 gives
    // the range an end, and explicit ranges end at INT_MAX at the latest, so those calls go on.
    if (rc != 0 && request.ranges.back().last == INT64_MAX && request.offset < 1)
      return answer(-1,
                    "%s: file too large (%zu bytes, limit %zu); use offset/limit or ranges to read "
                    "a portion",
                    path, size, max_whole);
    excerpt_t excerpt(request, arena);
    excerpt.feed(start.view());
    // Goes on to the end of the file even if the excerpt is complete, because the header and
    // footer give the total number of lines.
    if (rc != 0 && !stream(file.get(), &excerpt))
      return answer(-1, "read_file: interrupted while %s",
                    excerpt.complete() ? "counting lines" : "streaming output");
    excerpt.finish();
    return assemble(request, excerpt);
  }

 private:
  // `size` is 0 when `head` is the whole file.
  int binary(std::string_view head, size_t size) const {
    // For a file beyond max_whole the preview is made from the first 4096 bytes alone.
    if (size) head = head.substr(0, 4096);
    const char* preview = dovrik_tools_binary_preview(
        reinterpret_cast<const unsigned char*>(head.data()), head.size(), arena);
    return size ? answer(0, "[binary file: %zu bytes]\n%s", size, preview)
                : answer(0, "%s", preview);
  }

  // False when interrupted.
  bool stream(FILE* file, excerpt_t* excerpt) const {
    std::vector<char> block(1 << 20);
    while (const size_t n = fread(block.data(), 1, block.size(), file)) {
      excerpt->feed({block.data(), n});
      dovrik_term_poll();
      // Checked after each block, so an interrupt waits for one block of 1 MiB at most.
      if (dovrik_tools_interrupted(ctx)) return false;
    }
    return true;
  }

  // What is shown of the excerpt: as many whole lines as one result holds.
  struct shown_t {
    // A view into the excerpt's buffer, which has to stay unchanged while this is in use.
    std::string_view text;
    long lines = 0, ranges = 1;
    long last = 0;  // the number of the last line
    bool is_cut = false;

    shown_t(std::string_view excerpt, size_t room) : text(excerpt) {
      if (text.size() > room) {
        is_cut = true;
        text = text.substr(0, text.rfind('\n', room - 1) + 1);
        // A separator with no range behind it would count as one more range. Four bytes go, and
        // the newline of the line before stays.
        if (text.ends_with("\n---\n")) text.remove_suffix(4);
      }
      for (std::string_view rest = text; !rest.empty();) {
        const std::string_view line = dovrik_take_until(&rest, '\n');
        // Can't be a line of the file, since those start with their number: a file's own --- reads
        // "7: ---".
        if (line == "---") {
          ranges++;
          continue;
        }
        lines++;
        // Reads the number back from the text, so a cut is taken into account. The view isn't
        // terminated, but strtol stops at the colon.
        last = strtol(line.data(), nullptr, 10);
      }
    }
  };

  static std::string footer(const request_t& request, const shown_t& shown, long total) {
    char text[200];
    if (request.explicit_ranges)
      snprintf(text, sizeof text, "[showing %ld lines across %ld range(s) of %ld total%s",
               shown.lines, shown.ranges, total,
               shown.is_cut ? (" — cut after line " + std::to_string(shown.last) +
                               ", ask again for the rest]")
                                  .c_str()
                            : "]");
    else if (shown.last < total)
      snprintf(text, sizeof text,
               "[showing lines %ld-%ld of %ld total — use offset=%ld to continue]",
               long(request.ranges[0].first), shown.last, total, shown.last + 1);
    else
      snprintf(text, sizeof text, "[showing lines %ld-%ld of %ld total — end of file]",
               long(request.ranges[0].first), shown.last, total);
    return text;
  }

  // Needs a finished excerpt. Header and footer are put around as much of the text as
  // DOVRIK_TOOL_RESULT_MAX leaves room for.
  int assemble(const request_t& request, const excerpt_t& excerpt) const {
    const long total = excerpt.lines(), emitted = excerpt.emitted();
    if (!emitted && request.explicit_ranges)
      return answer(0, "[no requested ranges intersect %s (%ld total lines)]", path, total);
    if (!emitted)
      return answer(0, "[offset %d beyond file: %s has %ld total lines]", request.offset, path,
                    total);
    const std::string header =
        std::string("[") + dovrik_tools_file_mime_by_extension(path) + " | " +
        std::to_string(total) + " lines" + request.header() +
        (dovrik_utf8_valid(excerpt.text().view()) ? ""
                                                  : " | bytes that are no UTF-8 are shown as '?'") +
        "]\n";
    constexpr size_t end_max = 200;
    const shown_t shown(excerpt.text().view(), DOVRIK_TOOL_RESULT_MAX - header.size() - end_max);
    const std::string end = footer(request, shown, total);
    std::vector<range_t> lines;
    for (const range_t& range : request.ranges)
      if (range.first <= shown.last && !excerpt.has_cut_lines())
        lines.push_back({range.first, std::min<int64_t>(range.last, shown.last)});
    note(lines, total);
    size_t length = header.size() + shown.text.size() + end.size();
    char* whole = excerpt.text().failed()
                      ? nullptr
                      : static_cast<char*>(dovrik_arena_push(arena, length + 1));
    if (!whole) return answer(-1, "out of memory");
    char* at = std::copy(header.begin(), header.end(), whole);
    at = std::copy(shown.text.begin(), shown.text.end(), at);
    std::copy(end.begin(), end.end(), at);
    // May change the length, which is why the terminator is written afterwards.
    dovrik_tools_sanitize_terminal(whole, &length);
    whole[length] = '\0';
    *out_text = whole;
    return 0;
  }
};

// Resolves the path with its permission check, then chooses by kind of file: directory, image, or
// text, which also sorts out binary content. Ranges are checked before the path, but just if there
// is a path, so that a missing one is reported by resolve().
int dovrik_tool_read_file(const dovrik_pack_call_t& call) {
  char path[DOVRIK_PATH_CAP];
  reading_t reading = {call, path};
  request_t request;
  if (*call.str("file_path") && !request.parse(call.args))
    return reading.answer(DOVRIK_ERR_TOOL_SCHEMA,
                          "read_file: 'ranges' must be an array of [start,end] integer pairs "
                          "(1-indexed, start<=end, up to 16 ranges)");
  if (const int rc = call.resolve("read_file", "file_path", dovrik_tools_path_check_proc, path))
    return rc;
  struct stat status;
  if (stat(path, &status) != 0) return reading.fail(errno);
  if (S_ISDIR(status.st_mode)) return reading.directory();
  // Keeps out pipes and devices, where a read could block or have no end.
  if (!S_ISREG(status.st_mode)) return reading.answer(-1, "%s: not a regular file", path);
  // Taken before the content is read, so a change during the read leaves the older time on record.
  reading.mtime_ns = dovrik_clock_ns(status.st_mtim);
  reading.note();
  if (const char* type = image_type(path)) return reading.image(type, size_t(status.st_size));
  return reading.text(request, size_t(status.st_size));
}

// The names in the schema have to match those that parse() and resolve() ask for, and "file_path"
// appears again in touches. parse() has its own handling of values below the minimum of 1 and does
// not count on the schema for it.
constexpr dovrik_tool_def_t read_file_tool = {
    .name = "read_file",
    .description =
        "Read the contents of a regular file with line numbers. Use list_dir for directories.  "
        "Related: search_files (grep){file_meta:, file_meta (encoding/MIME)}{file_stat:, "
        "file_stat (metadata)}{apply_context_patch:, apply_context_patch (mutation after a "
        "fresh read)}.",
    .parameters_schema = R"json({"type":"object","properties":{
"file_path":{"type":"string","description":"Absolute path to the file to read.  Same key shape as edit_file / multi_edit / write_file so the LLM uses one consistent vocabulary across the file-content tools (Contract A)."},
"offset":{"type":"integer","minimum":1,"description":"1-indexed start line (default: 1). Ignored when 'ranges' is supplied."},
"limit":{"type":"integer","minimum":1,"default":2000,"description":"Maximum lines to read (default: 2000). Ignored when 'ranges' is supplied."},
"ranges":{"type":"array","maxItems":16,"items":{"type":"array","minItems":2,"maxItems":2,"items":{"type":"integer","minimum":1}},"description":"Multiple disjoint line ranges as [start,end] pairs (1-indexed, inclusive). Up to 16 ranges; output emits each range with a `---` separator between non-adjacent ones, line numbers preserved. Overrides offset/limit.","examples":[[[1,50],[200,260]]]}
},"required":["file_path"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_read_file>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_ESSENTIAL,
    .brief = {"Read a text file. Lines are numbered from 1; offset is the first one to show, "
              "limit how many (2000). A file must be read before it is changed.",
              "file_path offset limit"},
    .concurrency_safe = true,
    .is_read_only = true,
    .check_permission = dovrik_tool_read_check,
    .permission_group = "read",
    .touches = {.reads = "file_path"},
    .shows_file = true,
    .empty_result = "it is a folder, and empty but perhaps for hidden files",
};

}  // namespace

// Passes the address of the definition itself, which has static storage and so lasts as long as
// the program.
int dovrik_tools_register_read() {
  return dovrik_tools_register_all(&read_file_tool, 1);
}
