// The tools that read the result store: what was too long for the conversation, page by page or by
// the lines that hold a text.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>

#include "base/strutils.h"
#include "base/utf8.h"
#include "packs/pack_call.h"
#include "platform/fileio.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"
#include "tools/tool_results.h"

namespace {

// Room for the path of a stored result. An id whose path does not fit is answered with an error of
// its own.
constexpr size_t path_max = 4096;

// The shared answer of both tools when the id is well formed but its file cannot be had. It tells
// the model that a repeated call will not help and the original tool must run again.
int evicted(const dovrik_pack_call_t& call, const char* tool) {
  return call.answer(-1,
                     "%s: id %s not found - the persisted result was evicted; re-run the "
                     "original tool to regenerate it",
                     tool, call.str("id"));
}

// Reads at most the smallest of what is left, what is wanted and max_page, then drops a character
// that was cut at the end. The header gives the bytes really returned, so offset plus bytes is the
// next offset. If "—" fills bytes 7 to 9, a call with max_bytes 9 returns 7 bytes and the next
// page starts at 7. When no whole character fits, the bytes stay as read, so that paging still
// moves on.
int dovrik_tool_read_tool_result(const dovrik_pack_call_t& call) {
  constexpr int64_t max_page = 262144, default_page = 16384;
  auto fail = [&](int rc, const char* why, const char* error = "") {
    return call.answer(rc, "read_tool_result: %s%s", why, error);
  };
  const char* id = call.str("id");
  char path[path_max];
  // -EINVAL speaks of the id itself and becomes a schema error; what remains is a path longer than
  // the buffer.
  if (const int rc = dovrik_tools_tool_result_path(id, path, sizeof path))
    return rc == -EINVAL ? fail(DOVRIK_ERR_TOOL_SCHEMA, "invalid or missing 16-hex id")
                         : fail(-1, "result path too long");
  const int64_t offset = dovrik_tools_arg_int64(call.args, "offset", 0);
  const int64_t wanted = dovrik_tools_arg_int64(call.args, "max_bytes", default_page);
  // Both values are turned into size_t further down, where a negative one would become huge.
  if (offset < 0 || wanted < 1)
    return fail(DOVRIK_ERR_TOOL_SCHEMA, "offset must be >=0 and max_bytes must be >=1");

  struct stat info;
  if (stat(path, &info) != 0) return evicted(call, "read_tool_result");
  // An offset at or behind the end is no error: with 100 bytes and offset 150 the difference is
  // -50, which becomes 0, and the answer is a header with bytes=0.
  const int64_t left = std::max<int64_t>(info.st_size - offset, 0);
  std::string page;
  if (const int rc =
          dovrik_fileio_read_range(path, offset, size_t(std::min({left, wanted, max_page})), &page))
    return fail(-1, "open failed: ", strerror(-rc));
  // A character that continues behind this page comes with the next one.
  if (const size_t whole = dovrik_utf8_safe_len_n(page.data(), page.size(), page.size()); whole)
    page.resize(whole);
  // Compared after the page was trimmed, so a page that lost a cut character at its end still
  // counts as having more behind it.
  const bool more = int64_t(page.size()) < left;
  // The marker can come back null; the answer then leaves it out but keeps its header and page.
  const char* marker =
      more ? dovrik_tools_truncation_marker(call.arena, "output", page.size(), size_t(info.st_size),
                                            "call read_tool_result again with a higher offset")
           : "";
  return call.answer(0, "[dovrik-tool-result-read: id=%s offset=%zu bytes=%zu total=%zu]\n%s%s%s",
                     id, size_t(offset), page.size(), size_t(info.st_size), page.c_str(),
                     more ? "\n" : "", marker ? marker : "");
}

// A result that is one endless line is common: of long lines only the surroundings of the match are
// shown, with the offset at which read_tool_result goes on from there.
std::string show_line(std::string_view text, size_t start, size_t end, size_t match) {
  // Both sizes are in bytes. For a match at byte 20000 of one line of 30000 bytes, the excerpt
  // starts at 19900, takes up to 500 bytes and ends with [offset=19900].
  constexpr size_t max_line = 500, before_match = 100;
  std::string_view line = text.substr(start, end - start);
  if (line.ends_with('\n')) line.remove_suffix(1);
  if (line.size() <= max_line) return std::string(line);
  // Counted from the start of the line. The comparison comes before the subtraction because these
  // numbers are unsigned: a match 40 bytes into the line would wrap around instead of giving 0.
  // The loop then steps back over UTF-8 continuation bytes, so the excerpt starts with a whole
  // character.
  size_t from = match - start > before_match ? match - start - before_match : 0;
  while (from > 0 && (line[from] & 0xC0) == 0x80) from--;
  const std::string_view rest = line.substr(from);
  const size_t shown = dovrik_utf8_safe_len_n(rest.data(), rest.size(), max_line);
  // The dots mark just the sides where something was left out. The offset counts from the start of
  // the whole text, not of the line, since that is what read_tool_result takes.
  return (from ? "…" : "") + std::string(rest.substr(0, shown)) + (shown < rest.size() ? "…" : "") +
         " [offset=" + std::to_string(start + from) + "]";
}

// One search over one text, to be run once: run() folds the needle in place and the counters only
// grow. The text is held by reference and must outlive the search. Counting goes on when showing
// has stopped, so the answer can name the full number of matching lines.
struct search_t {
  const std::string& text;
  std::string needle;
  bool exact;  // upper and lower case differ
  size_t max_results;

  std::string found = {};  // the lines to show
  size_t matches = 0, shown = 0;
  bool full = false;  // the conversation takes no more of them

  // False when interrupted.
  bool run(const dovrik_tool_ctx_t* ctx) {
    // Folding works byte by byte and keeps the length, so a position found in the folded copy is
    // valid in the original text, from which the lines are shown.
    std::string folded;
    if (!exact) {
      folded.resize(text.size());
      std::transform(text.begin(), text.end(), folded.begin(), dovrik_ascii_lower);
      std::transform(needle.begin(), needle.end(), needle.begin(), dovrik_ascii_lower);
    }
    const char* searched = exact ? text.data() : folded.data();
    size_t number = 0;
    for (size_t start = 0, end; start < text.size(); start = end) {
      // Asking on each line would be wasteful, so a long search looks for an interruption once in
      // 256 lines.
      if (++number % 256 == 0 && dovrik_tools_interrupted(ctx)) return false;
      // One past the line end. In "ab\ncd" the first line ends at 3; for the second, find() gives
      // npos, which the minimum turns into the last index 4, and the end is 5. The loop condition
      // rules out an empty text, so size() - 1 cannot wrap.
      end = std::min(text.find('\n', start), text.size() - 1) + 1;
      // The search stays within one line and stops at its first hit, so matches counts lines, not
      // occurrences. memmem takes lengths, so zero bytes in the text do not end it.
      const void* match = memmem(searched + start, end - start, needle.data(), needle.size());
      if (match) add(number, start, end, size_t(static_cast<const char*>(match) - searched));
    }
    return true;
  }

 private:
  void add(size_t number, size_t start, size_t end, size_t match) {
    constexpr size_t room = DOVRIK_TOOL_RESULT_MAX - 500;  // for header and marker
    matches++;
    // Once a line did not fit, shorter ones behind it are not tried either. What is shown is
    // therefore the first matches without a gap.
    if (full || shown == max_results) return;
    const std::string line =
        std::to_string(number) + ":" + show_line(text, start, end, match) + "\n";
    // Tested before the line is appended, so found never grows beyond the room, and the line that
    // did not fit is missing from shown.
    full = found.size() + line.size() > room;
    if (full) return;
    found += line;
    shown++;
  }
};

// Checks the arguments, loads the whole stored text, searches it, and answers in one of two forms:
// the complete list, or a part of it with a marker that says how to get at the rest.
int dovrik_tool_search_tool_result(const dovrik_pack_call_t& call) {
  constexpr int most_results = 1000, default_results = 100;
  auto fail = [&](int rc, const char* why) {
    return call.answer(rc, "search_tool_result: %s", why);
  };
  const char* id = call.str("id");
  const char* query = call.str("query");
  char path[path_max];
  const int rc = dovrik_tools_tool_result_path(id, path, sizeof path);
  if (rc == -EINVAL || !*query) return fail(DOVRIK_ERR_TOOL_SCHEMA, "missing id or empty query");
  if (rc != 0) return fail(-1, "result path too long");
  const int wanted = dovrik_tools_arg_int(call.args, "max_results", default_results);
  if (wanted < 1) return fail(DOVRIK_ERR_TOOL_SCHEMA, "max_results must be >=1");

  std::string text;
  // A read that fails for whatever cause is reported as an evicted result.
  if (dovrik_fileio_read_text(path, SIZE_MAX, &text) != 0)
    return evicted(call, "search_tool_result");
  search_t search = {.text = text,
                     .needle = query,
                     .exact = call.flag("case_sensitive", true),
                     .max_results = size_t(std::min(wanted, most_results))};
  if (!search.run(call.ctx)) return fail(-1, "interrupted");

  // The bracket stays open here, because the shortened answer still adds shown= to the header.
  const std::string head = "[dovrik-tool-result-search: id=" + std::string(id) + " query=\"" +
                           query + "\" matches=" + std::to_string(search.matches);
  // Also true for 0 and 0, which gives the answer without matches.
  if (search.shown == search.matches)
    return call.answer(0, "%s]\n%s", head.c_str(),
                       search.matches ? search.found.c_str() : "(no matches)\n");
  // When the room ran out, a higher max_results would show nothing more, so the hint then names
  // just the narrower query.
  const char* marker = dovrik_tools_truncation_marker(
      call.arena, "matches", search.shown, search.matches,
      search.full ? "use a more specific query" : "raise max_results or use a more specific query");
  return call.answer(0, "%s shown=%zu]\n%s\n%s", head.c_str(), search.shown, search.found.c_str(),
                     marker ? marker : "");
}

// The limits and defaults in these schemas stand as constants in the handlers too: 262144 and
// 16384 for a page, 1000 and 100 for the lines. Change them together, or the model is told
// something other than what happens.
constexpr dovrik_tool_def_t result_tools[] = {
    {
        .name = "read_tool_result",
        .description =
            "Read a byte range of a large tool result that was stored: its place in the "
            "conversation begins with a [dovrik-tool-result: id=...] marker.  Page through it with "
            "offset and max_bytes.",
        .parameters_schema = R"json({"type":"object","properties":{
"id":{"type":"string","pattern":"^[0-9A-Fa-f]{16}$","description":"The 16-digit id from the marker"},
"offset":{"type":"integer","minimum":0,"default":0,"description":"Byte to start at; the previous offset + bytes for the next page"},
"max_bytes":{"type":"integer","minimum":1,"maximum":262144,"default":16384,"description":"Most bytes to return"}
},"required":["id"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_read_tool_result>,
        .state = SESSION,
        .place = DOVRIK_PLACE_ESSENTIAL,
        .brief = {"Read on in a long result of which you saw only the ends. Its marker names the "
                  "id; offset counts bytes.",
                  "id offset"},
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
        .never_stored = true,
    },
    {
        .name = "search_tool_result",
        .description =
            "Search a large tool result that was stored (see read_tool_result) for a literal text. "
            " Returns the matching lines with their line numbers.",
        .parameters_schema = R"json({"type":"object","properties":{
"id":{"type":"string","pattern":"^[0-9A-Fa-f]{16}$","description":"The 16-digit id from the marker"},
"query":{"type":"string","minLength":1,"description":"Literal text, no pattern"},
"case_sensitive":{"type":"boolean","default":true},
"max_results":{"type":"integer","minimum":1,"maximum":1000,"default":100,"description":"Most lines to return"}
},"required":["id","query"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_search_tool_result>,
        .state = SESSION,
        .brief = {"Find the lines of such a result that hold a text.", "id query"},
        .concurrency_safe = true,
        .is_read_only = true,
        .permission_group = "read",
    },
};

}  // namespace

int dovrik_tools_register_results() {
  return dovrik_tools_register_all(result_tools, std::size(result_tools));
}
