/*
 * Compares two files or two directory trees and writes the result to standard output. For files,
 * the texts are loaded whole, equal and binary ones are settled early, and the rest goes through
 * compute, which finds and filters hunks, then format and write_text. For trees, the sorted names
 * of both sides are merged and each is handed to compare_entries, which calls back into the
 * directory or the file comparison. Results are exit codes: 0 the same, 1 different, 2 trouble,
 * and a walk keeps the worst. Hunks, labels and formatted text depend on the arena and on the
 * loaded files, so these must live until the text is written.
 */
#include "subcmd_gnu/text/diff_compare.h"

#include <algorithm>
#include <utility>

#include "base/arena.h"
#include "base/fnmatch.h"
#include "platform/dir.h"
#include "subcmd_gnu/text/color_option.h"
#include "term/output.h"
#include "text/patch_header.h"
#include "text/regex.h"

namespace {

using opts_t = dovrik_diff_cli_opts_t;
using side_t = dovrik_diff_cli_side_t;

constexpr dovrik_command_t command = dovrik_diff_command;

// ---- Two files

struct file_t {
  std::string name;    // in messages
  std::string header;  // above a unified or context diff
  std::string content;
  dovrik_diff_lines_t lines = {};
};

// Fills names and content but leaves the splitting into lines to compute. An absent side is not
// opened: its content stays empty and its time stays 0, so the header shows the epoch in local
// time. A label replaces name and time alike, and standard input gets no time.
int load(const side_t& side, file_t* file) {
  time_t mtime = 0;
  if (!side.absent) {
    // Both files and their lines are held in memory.
    static const size_t max = size_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE) / 3;
    dovrik_command_reader_t reader;
    int error = reader.open(side.path.c_str());
    if (!error) error = reader.read_all(&file->content, max);
    if (error) return command.fail_on(side.path, error);
    mtime = reader.info().st_mtime;
  }
  file->name = side.label ? side.label : side.path == "-" ? "/dev/stdin" : side.path;
  file->header = side.label ? side.label : dovrik_patch_quote_name(file->name);
  tm local;
  char stamp[64];
  if (!side.label && side.path != "-" && localtime_r(&mtime, &local) &&
      strftime(stamp, sizeof stamp, "\t%Y-%m-%d %H:%M:%S %z", &local))
    file->header += stamp;
  return 0;
}

// Callback for the filter, once per line; one matching expression is enough. The user pointer is
// the options structure that compute passes in.
int is_ignored(const char* line, size_t len, void* user, int) {
  const auto& expressions = static_cast<const opts_t*>(user)->ignored_lines;
  return std::any_of(expressions.begin(), expressions.end(), [&](const dovrik_regex_t* regex) {
    return dovrik_regex_match(regex, line, len);
  });
}

// Ignored changes are shown after all where they would pass for the context of one that counts.
// Takes the room of `all`.
dovrik_diff_result_t with_neighbours(const dovrik_diff_result_t& counted, dovrik_diff_result_t all,
                                     int64_t context) {
  // Equal counts mean the filter dropped nothing, so there is nothing to bring back.
  if (counted.hunk_count == all.hunk_count) return all;
  // The list is compacted in place: the span keeps the old length while the count restarts at 0.
  // Kept hunks are written at or before the place they are read from, so no unread one is lost.
  const std::span hunks(all.hunks, std::exchange(all.hunk_count, 0));
  int32_t seen = 0;  // of those that count
  // Relies on the counted hunks being in the same order as in the full list, with the same lines
  // value. It must be asked before seen moves past the hunk.
  const auto counts = [&](const dovrik_diff_hunk_t& hunk) {
    return seen < counted.hunk_count && counted.hunks[seen].lines == hunk.lines;
  };
  const auto joins = [&](size_t i) {
    // The number of unchanged old lines between two neighbouring hunks.
    const int64_t gap = hunks[i].old_start - hunks[i - 1].old_start - hunks[i - 1].old_count;
    return counts(hunks[i]) ? gap <= 2 * context : gap < context;
  };
  for (size_t first = 0, end = 0; first < hunks.size(); first = end) {
    const int32_t before = seen;
    // Counts this hunk first, since joins then needs seen to point at the next one.
    do seen += counts(hunks[end]);
    while (++end < hunks.size() && joins(end));
    // If seen has not moved, the group holds nothing but ignored changes and is left out whole.
    for (size_t i = first; i < end && seen > before; i++) all.hunks[all.hunk_count++] = hunks[i];
  }
  return all;
}

// Finds the hunks of a and b; false means that a step failed, which the caller reports as files
// too large. The result borrows from both files, including the header text as labels, so neither
// may change or go away before formatting.
bool compute(file_t& a, file_t& b, const opts_t& opts, dovrik_arena_t* arena,
             dovrik_diff_result_t* result) {
  for (file_t* file : {&a, &b})
    if (dovrik_diff_split_text(file->content.data(), file->content.size(), arena, &file->lines))
      return false;
  const dovrik_diff_normalize_opts_t& how = opts.normalisation;
  dovrik_diff_norm_lines_t norm = {};
  // Under these options a last line without a newline equals the same line with one.
  norm.ignore_missing_newline =
      how.ignore_all_space || how.ignore_space_change || how.ignore_trailing_space;
  const bool normalised = norm.ignore_missing_newline || how.ignore_case ||
                          how.ignore_tab_expansion || how.strip_trailing_cr;
  if (normalised &&
      (dovrik_diff_compute_normalized(&a.lines, arena, &how, &norm.old_texts, &norm.old_lens) ||
       dovrik_diff_compute_normalized(&b.lines, arena, &how, &norm.new_texts, &norm.new_lens)))
    return false;
  dovrik_diff_result_t all;
  // A null comparison function asks for the plain comparison, so the extra normalised texts are
  // built just when an option needs them.
  if (dovrik_diff_compute_cmp(&a.lines, &b.lines, arena, &all,
                              normalised ? dovrik_diff_normalized_equal : nullptr, &norm))
    return false;
  all.old_label = a.header.c_str();
  all.new_label = b.header.c_str();
  const dovrik_diff_filter_opts_t filter = {opts.ignore_blank_lines, is_ignored,
                                            const_cast<opts_t*>(&opts)};
  if (dovrik_diff_filter(&all, arena, &filter, result) != 0) return false;
  // The other formats print no context, so there the filtered hunks stand as they are.
  if (opts.format == opts_t::unified || opts.format == opts_t::context)
    *result = with_neighbours(*result, all, opts.context_lines);
  return true;
}

// Returns text held by the arena, or null on failure. Group formats matter just in the normal
// format: an -e or -u, wherever it stands, takes an earlier case.
const char* format(const dovrik_diff_result_t* result, const file_t& a, const file_t& b,
                   const opts_t& o, dovrik_arena_t* arena, size_t* len) {
  const auto& f = o.group_formats;
  switch (o.format) {
    case opts_t::unified:
    case opts_t::context:
      return (o.format == opts_t::unified ? dovrik_diff_format_unified
                                          : dovrik_diff_format_context)(
          result, &a.lines, &b.lines, o.context_lines, &o.layout, arena, len);
    case opts_t::ed:
      return dovrik_diff_format_ed(result, arena, len);
    case opts_t::rcs:
      return dovrik_diff_format_rcs(result, arena, len);
    case opts_t::ifdef:
      return dovrik_diff_format_ifdef(result, &a.lines, o.ifdef_name, arena, len);
    default:
      if (!o.group_formats_set)
        return dovrik_diff_format_normal(result, arena, len, o.layout.tab_width);
      return dovrik_diff_format_groups(result, &a.lines, &b.lines, f[0], f[1], f[2], f[3], f[4],
                                       f[5], f[6], f[7], arena, len);
  }
}

// The longer prefixes come first, or "+++ " would be taken for an added line. Lines such as "2c2"
// or context fall through to the dim style.
std::string style_of(std::string_view line) {
  if (line.starts_with("+++ ")) return dovrik_style_or(dovrik_style_theme_success(), "\033[32m");
  if (line.starts_with("--- ")) return dovrik_style_or(dovrik_style_theme_error(), "\033[31m");
  if (line.starts_with('@')) return dovrik_style_or(dovrik_style_theme_cyan(), "\033[36m");
  if (line.starts_with('+')) return dovrik_style_or(dovrik_style_theme_added(), "\033[32m");
  if (line.starts_with('-')) return dovrik_style_or(dovrik_style_theme_removed(), "\033[31m");
  return dovrik_style_or(dovrik_style_theme_dim(), "\033[2m");
}

void write_text(std::string_view text, bool color) {
  dovrik_fd_writer_t& out = dovrik_command_stdout();
  while (color && !text.empty()) {
    // Takes a line with its newline. Without one, find gives npos, the minimum is size - 1, and
    // adding 1 takes all that is left: "a\nb" yields 2 characters, then 1. The text is not empty
    // here, so size - 1 cannot wrap.
    const std::string_view line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
    out.write(style_of(line));
    out.write(line);
    out.write(dovrik_style_or(dovrik_style_reset(), "\033[m"));
    text.remove_prefix(line.size());
  }
  // Without colour this writes everything at once; with colour nothing is left by now.
  out.write(text);
}

int compare_files(const side_t& old_side, const side_t& new_side, const opts_t& opts,
                  bool in_walk) {
  file_t a, b;
  if (load(old_side, &a) != 0) return command.trouble;
  // Standard input can be read just once, so the second side is a copy of the first.
  if (old_side.path == "-" && new_side.path == "-")
    b = a;
  else if (load(new_side, &b) != 0)
    return command.trouble;
  dovrik_fd_writer_t& out = dovrik_command_stdout();
  // A difference is reported in any case, sameness just with -s; the code passes through
  // unchanged.
  const auto verdict = [&](int code, const char* text) {
    if (code || opts.report_identical) out.format(text, a.name.c_str(), b.name.c_str());
    return code;
  };
  constexpr char identical[] = "Files %s and %s are identical.\n";
  const bool binary = !opts.text && (dovrik_diff_is_binary(a.content.data(), a.content.size()) ||
                                     dovrik_diff_is_binary(b.content.data(), b.content.size()));
  // These formats write the whole text, also when nothing has changed.
  const bool merges =
      !opts.brief && !binary &&
      (opts.format == opts_t::ifdef || (opts.format == opts_t::normal && opts.group_formats_set));
  // Equal bytes need no diff, whatever the options, unless a merged format has to print the common
  // text.
  if (a.content == b.content && !merges) return verdict(0, identical);
  if (binary) return verdict(1, "Binary files %s and %s differ\n");

  const dovrik_arena_scope_t arena;
  dovrik_diff_result_t result;
  if (!arena || !compute(a, b, opts, arena, &result))
    return command.fail("%s and %s are too large to compare", a.name.c_str(), b.name.c_str());
  const bool same = result.hunk_count == 0;
  // The bytes differ, but each difference was ignored, so the files count as the same.
  if (same && !merges) return verdict(0, identical);
  if (opts.brief) return verdict(1, "Files %s and %s differ\n");
  result.no_change = false;
  size_t len;
  const char* text = format(&result, a, b, opts, arena, &len);
  if (!text) return command.fail("out of memory");
  // The heading waits until a pair has something to show, so pairs that are equal or merely
  // reported by -q get none.
  if (in_walk)
    out.write(opts.command_line + ' ' + dovrik_patch_quote_name(a.name) + ' ' +
              dovrik_patch_quote_name(b.name) + '\n');
  write_text({text, len}, opts.color);
  // An ed script has no way to say so.
  if (opts.format == opts_t::ed && !b.content.empty() && !b.content.ends_with('\n'))
    return command.fail("%s: No newline at end of file", b.name.c_str());
  return same ? verdict(0, identical) : 1;
}

// ---- Two trees

int list_dir(const side_t& side, const opts_t& opts, std::vector<std::string>* names) {
  // An absent directory lists as empty, so with -N a walk treats everything below the other side
  // as new or removed files.
  if (side.absent) return 0;
  dovrik_platform_dir_t folder(side.path);
  while (const auto* entry = folder.next()) {
    const auto excludes = [&](const std::string& pattern) {
      return dovrik_fnmatch(pattern.c_str(), entry->name, 0) == 0;
    };
    if (std::none_of(opts.exclude_patterns.begin(), opts.exclude_patterns.end(), excludes))
      names->emplace_back(entry->name);
  }
  // Both set_union and binary_search in the walk need this order.
  std::sort(names->begin(), names->end());
  // A null entry ends the loop after the last name and after a failure alike, so the error is
  // asked for here.
  return folder.error() ? command.fail_on(side.path, folder.error()) : 0;
}

// One name of a walk; one side may be absent.
int compare_entries(const side_t (&sides)[2], const opts_t& opts) {
  mode_t types[2] = {};
  for (const int i : {0, 1}) {
    struct stat info;
    if (sides[i].absent) continue;
    if (stat(sides[i].path.c_str(), &info) != 0) return command.fail_on(sides[i].path, errno);
    types[i] = info.st_mode & S_IFMT;
  }
  // An absent side takes on the type of the other, so a new directory is walked and a new file is
  // compared with nothing. The names come from the union of both listings, so at least one side is
  // there.
  for (const int i : {0, 1})
    if (sides[i].absent) types[i] = types[1 - i];
  if (S_ISDIR(types[0]) && S_ISDIR(types[1]))
    return dovrik_diff_cli_compare_dirs(sides[0], sides[1], opts);
  if (S_ISREG(types[0]) && S_ISREG(types[1])) return compare_files(sides[0], sides[1], opts, true);
  for (const int i : {0, 1})
    if (S_ISDIR(types[i]))
      return command.fail("%s: Is a directory, while %s is not", sides[i].path.c_str(),
                          sides[1 - i].path.c_str());
  // Opening a pipe would wait for ever.
  const side_t& special = sides[sides[0].absent || S_ISREG(types[0])];
  // The side named is the second if the first is absent or a regular file, else the first. The
  // absence has to be tested because the type of an absent side is borrowed. With pipes on both
  // sides, d/p is named.
  return command.fail("%s: Not a regular file", special.path.c_str());
}

}  // namespace

int dovrik_diff_cli_compare_files(const side_t& old_side, const side_t& new_side,
                                  const opts_t& opts) {
  return compare_files(old_side, new_side, opts, false);
}

// Walks one level; deeper ones come from compare_entries calling this again with longer paths.
int dovrik_diff_cli_compare_dirs(const side_t& old_side, const side_t& new_side,
                                 const opts_t& opts) {
  std::vector<std::string> names[2], all;
  if (list_dir(old_side, opts, &names[0]) || list_dir(new_side, opts, &names[1]))
    return command.trouble;
  std::set_union(names[0].begin(), names[0].end(), names[1].begin(), names[1].end(),
                 std::back_inserter(all));
  int worst = 0;
  for (const std::string& name : all) {
    const auto entry = [&](const side_t& folder, const std::vector<std::string>& listing) {
      // A slash is added unless the path ends in one, so "e/" gives "e/f". Labels are handed down,
      // so every pair below shows them instead of its path.
      return side_t{.path = folder.path + (folder.path.ends_with('/') ? "" : "/") + name,
                    .label = folder.label,
                    .absent = !std::binary_search(listing.begin(), listing.end(), name)};
    };
    const side_t sides[2] = {entry(old_side, names[0]), entry(new_side, names[1])};
    // 1 if the second side lacks the name, else 0, which also covers a name found on both sides;
    // so the next line tests absent again.
    const int missing = sides[1].absent;
    if (sides[missing].absent && !opts.absent_is_empty[missing]) {
      dovrik_command_stdout().format("Only in %s: %s\n",
                                     (missing ? old_side : new_side).path.c_str(), name.c_str());
      // Cannot hide trouble, since a 2 has already ended the loop.
      worst = 1;
    } else if ((worst = std::max(worst, compare_entries(sides, opts))) == command.trouble) {
      break;
    }
  }
  return worst;
}
