/*
 * Copies a diff line by line and replaces the hunks of refused files with one notice per file. A
 * small state machine follows each file: a refused name marks its header, the first "@@" turns the
 * mark into skipping, and the first line that can't belong to a hunk ends it.
 */
#include "packs/vcs/secret_hunks.h"

#include <algorithm>

#include "text/patch_header.h"

namespace {

using std::string_view;

// Does a line, without the graph in front of it, go on with a file's hunks?
bool is_in_hunk(string_view line, dovrik_hunks_form_t form) {
  // Unmarked words can look like anything, so here just the next file or the truncation note ends
  // a hunk.
  if (form == DOVRIK_HUNKS_GIT_WORDS)
    return !line.starts_with("diff --") && !line.starts_with("[dovrik-truncated");
  return !line.empty() && string_view(" +-@\\").find(line[0]) != line.npos;
}

// The file that a line of a header names; "" for other lines.
std::string name_in(string_view line, dovrik_hunks_form_t form) {
  if (form == DOVRIK_HUNKS_SVN)
    return std::string(line.starts_with("Index: ") ? line.substr(7) : "");
  if (!line.starts_with("--- ") && !line.starts_with("+++ ")) return "";
  const std::string name = dovrik_patch_read_label(line.substr(4)).name;
  // "/dev/null" has no prefix and yields "", so the other side's name decides.
  return name.starts_with("a/") || name.starts_with("b/") ? name.substr(2) : "";
}

}  // namespace

std::string dovrik_vcs_without_secret_hunks(
    string_view output, dovrik_hunks_form_t form,
    const std::function<bool(const std::string& name)>& may_read) {
  enum { OUTSIDE, IN_HEADER, IN_SECRET_HEADER, IN_SECRET } state = OUTSIDE;
  std::string kept;
  size_t indent = 0;  // the graph is equally wide throughout a file
  while (!output.empty()) {
    const string_view text = output.substr(0, output.find('\n'));
    const string_view whole = output.substr(0, text.size() + 1);
    output.remove_prefix(whole.size());
    const auto from = [text](size_t column) { return text.substr(std::min(column, text.size())); };
    if (state == IN_SECRET && is_in_hunk(from(indent), form)) continue;
    if (state == IN_SECRET) state = OUTSIDE;

    // "| | diff --git" gives 4. A line of graph alone gives npos, which `from` cuts to its length.
    const size_t graph = form == DOVRIK_HUNKS_GIT_GRAPH ? text.find_first_not_of("|/\\_ ") : 0;
    if (from(graph).starts_with(form == DOVRIK_HUNKS_SVN ? "Index: " : "diff --")) {
      state = IN_HEADER;
      indent = graph;
    }
    // Names count in headers only: in a hunk, a removed "-- a/x" prints as "--- a/x".
    if (state == IN_HEADER) {
      const std::string name = name_in(from(indent), form);
      if (!name.empty() && !may_read(name)) state = IN_SECRET_HEADER;
    }
    if (from(indent).starts_with("@@")) state = state == IN_SECRET_HEADER ? IN_SECRET : OUTSIDE;
    if (state == IN_SECRET)
      kept.append(text.substr(0, indent)).append("[left out: this file may not be read]\n");
    else
      kept.append(whole);
  }
  return kept;
}
