// A map is made in three steps, each on fewer files than the one before. Candidates are put in
// order: by a search that scans only the lines with a word of the query, or by their place in the
// tree. The first of them are parsed until the budget is full. Those that are shown go through
// ctags.
#include "state/map/repomap.h"

#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <map>
#include <new>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "base/arena.h"
#include "base/split.h"
#include "state/map/map_query.h"
#include "state/map/source_walk.h"
#include "state/map/symbol_cache.h"
#include "state/map/symbol_scan.h"
#include "state/session.h"
#include "term/foreign_text.h"
#include "term/keys.h"
#include "tools/files/read_paths.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"

namespace {

constexpr size_t bytes_per_token = 4;
constexpr size_t max_notes = 200;          // bytes
constexpr size_t max_searched = 32 << 20;  // bytes of a file
constexpr size_t symbols_in_overview = 5;  // of one file, as the next
constexpr size_t symbols_for_query = 24;
constexpr int lsp_score = 5, noted_score = 1;

struct limits_t {
  size_t tokens;
  // The limit on folders is applied in survey() alone; those on files and bytes also stop
  // load_first() when there is a query.
  size_t folders, files, bytes;  // that an overview looks at
  bool refines;
};
constexpr limits_t tool_limits = {4000, 5000, 5000, 64 << 20, true};
constexpr limits_t prompt_limits = {1000, 120, 300, 4 << 20, false};

// Higher is better. Among equal scores macros come last, and short names before long ones: they
// have less beside what was asked for.
int rank_of(int score, std::string_view name, std::string_view kind) {
  // "parse" as a function with score 3 gets 3 * 512 + 256 - 5 = 1787, as a macro 1531. The length
  // takes off at most 255, less than the 256 for the kind, and both together never make up for one
  // point of score.
  return score * 512 + (kind != "macro") * 256 -
         static_cast<int>(std::min<size_t>(name.size(), 255));
}

bool is_test(std::string_view path) {
  return path.find("test") != path.npos || path.find(".spec.") != path.npos;
}

// load_first() and choose() measure the budget by the length of this row, so text() has to print
// the very same one.
std::string row_of(const dovrik_tag_t& tag) {
  return "  " + std::to_string(tag.line) + " " + tag.kind + " " + tag.name + "\n";
}

// The numbers are the symbol kinds of the Language Server Protocol; a namespace (3) is shown as a
// module and a constructor (9) as a method.
const char* lsp_kind(int number) {
  static constexpr struct {
    int number;
    const char* kind;
  } kinds[] = {{2, "module"}, {3, "module"},     {5, "class"},     {6, "method"}, {9, "method"},
               {10, "enum"},  {11, "interface"}, {12, "function"}, {23, "struct"}};
  for (const auto& known : kinds)
    if (known.number == number) return known.kind;
  return "symbol";
}

struct ranked_t {
  int rank;
  dovrik_tag_t tag;
};

// Filled in stages: search() or survey() sets the rank, load() the symbols and has_more, choose()
// how many of the first symbols are shown.
struct file_t : dovrik_source_walk_t::file_t {
  int rank;                            // of the file among the others
  std::vector<ranked_t> symbols = {};  // the best first
  bool has_more = false;               // than these
  size_t shown = 0;
};

// Makes one map. note() and take_lsp_rows() must be called before make(), because the scores read
// what they leave in noted_ and lsp_. The cache is held by reference and has to outlive the
// object.
class map_t {
 public:
  map_t(const char* root, const char* query, const limits_t& limits, dovrik_repomap_cache_t* cache,
        const dovrik_tool_ctx_t* ctx)
      : root_(root), query_(query ? query : ""), limits_(limits), cache_(*cache), ctx_(ctx) {}

  void note(const char* path) { noted_.insert(relative(path)); }
  void take_lsp_rows(std::string_view rows);
  char* make(dovrik_arena_t* arena);

 private:
  // For the symbols. The notes count too: a tool's result of 4000 tokens and a line would be
  // stored.
  size_t room() const {
    // 4000 tokens are 16000 bytes, of which 200 are kept for the notes and 15800 remain. For a
    // small budget the notes get a quarter: of 100 tokens, 300 bytes remain for symbols.
    const size_t bytes = limits_.tokens * bytes_per_token;
    return bytes - std::min(bytes / 4, max_notes);
  }
  std::string relative(const char* path) const;
  bool interrupted() const;
  bool may_read(const std::string& path) const;
  int file_score(const std::string& path) const;
  void search();
  int search_file(const dovrik_source_walk_t::file_t& file, dovrik_source_reader_t* reader);
  void survey();
  std::vector<ranked_t> rank(const std::vector<dovrik_tag_t>& tags, const file_t& file) const;
  std::vector<dovrik_tag_t> search_large(const file_t& file) const;
  void load(file_t* file);
  void load_first();
  void choose();
  std::string text() const;

  const std::string root_;
  const dovrik_map_query_t query_;
  const limits_t limits_;
  dovrik_repomap_cache_t& cache_;
  const dovrik_tool_ctx_t* ctx_;
  std::set<std::string> noted_;
  std::map<std::string, std::vector<dovrik_tag_t>> lsp_;

  std::vector<file_t> files_;
  size_t bytes_parsed_ = 0;
  bool cut_ = false;  // there is more than the map shows
  int too_large_ = 0, passed_over_ = 0;
};

// As the walk names it; "" for what lies elsewhere.
std::string map_t::relative(const char* path) const {
  char real[DOVRIK_PATH_CAP];
  // The slash at the end matters: without it "/src/app2/x.c" would seem to lie in "/src/app".
  const std::string above = root_.ends_with('/') ? root_ : root_ + "/";
  const bool inside =
      dovrik_tools_path_normalize(path, real) == 0 && std::string_view(real).starts_with(above);
  return inside ? real + above.size() : "";
}

void map_t::take_lsp_rows(std::string_view rows) {
  while (!rows.empty()) {
    std::string_view row = dovrik_take_until(&rows, '\n');
    std::string fields[5];
    // The fields used are the path (0), the line (1), the number of the kind (3) and the name (4).
    // A row without a name is dropped.
    for (std::string& field : fields) field = dovrik_take_until(&row, '\t');
    const auto number = [](const std::string& text) {
      // Text that is no number gives 0, and so does a negative one; the upper bound keeps the cast
      // to int from overflowing.
      return static_cast<int>(std::clamp(strtol(text.c_str(), nullptr, 10), 0L, long{INT_MAX}));
    };
    if (!fields[4].empty())
      lsp_[relative(fields[0].c_str())].push_back(
          {fields[4], lsp_kind(number(fields[3])), number(fields[1])});
  }
}

// Polls the terminal before it asks, so loops over many files call it now and then, or use
// dovrik_tools_interrupted alone.
bool map_t::interrupted() const {
  dovrik_term_poll();
  return dovrik_tools_interrupted(ctx_);
}

bool map_t::may_read(const std::string& path) const {
  // Only a call of the tool has been put to the user, for the whole folder.
  if (ctx_ && ctx_->tool) return dovrik_tools_perm_may_read(ctx_, path.c_str(), ".");
  return dovrik_tools_perm_verdict(ctx_, DOVRIK_TOUCH_READ, path.c_str()) == 0;
}

int map_t::file_score(const std::string& path) const {
  return query_.path_score(path) + noted_score * static_cast<int>(noted_.count(path));
}

// The rank of the file's best symbol, 0 when it has none that matches.
int map_t::search_file(const dovrik_source_walk_t::file_t& file, dovrik_source_reader_t* reader) {
  const auto result = reader->read(file.path, max_searched);
  too_large_ += result == reader->TOO_LARGE;
  if (result != reader->TEXT) return 0;
  const int base = file_score(file.path);
  // A path that matches makes the file a candidate even if no symbol does: with 2 words in it, at
  // 2 * 512 + 2 * 512 + 256 = 2304. That the file is noted is not enough by itself; it only raises
  // the rank of one that matches.
  int best = query_.path_score(file.path) ? rank_of(base, "", "") : 0;
  dovrik_map_query_t::lines_t lines(query_, reader->text);
  for (size_t start; lines.next(&start);) {
    dovrik_symbol_t symbol;
    if (!dovrik_symbol_scan_line(*file.language, reader->text, start, &symbol)) continue;
    if (const int score = query_.name_score(symbol.name))
      best = std::max(best, rank_of(base + score, symbol.name, symbol.kind));
  }
  // What the language server named counts even if its name holds no word of the query, by
  // lsp_score alone.
  if (const auto rows = lsp_.find(file.path); rows != lsp_.end())
    for (const dovrik_tag_t& tag : rows->second)
      best = std::max(best,
                      rank_of(base + lsp_score + query_.name_score(tag.name), tag.name, tag.kind));
  return best;
}

void map_t::search() {
  dovrik_source_walk_t walk(root_, true);
  dovrik_source_reader_t reader;
  for (size_t count = 0; walk.next_folder();) {
    if (dovrik_tools_interrupted(ctx_)) return;
    for (const auto& file : walk.files()) {
      if (++count % 64 == 0 && interrupted()) return;
      const int rank = search_file(file, &reader);
      if (rank > 0) files_.push_back({file, rank});
    }
  }
  passed_over_ = walk.passed_over();
}

// Folders take turns, so that one with many files does not fill the map; a level further down
// counts as much as three turns.
void map_t::survey() {
  dovrik_source_walk_t walk(root_, false);
  // A quarter of the tokens is a sixteenth of the bytes: 1000 tokens allow 251 files, which would
  // leave each less than 16 bytes for its path and a row.
  const size_t per_folder = limits_.tokens / 4 + 1;  // no more could be shown
  for (size_t folders = 0; folders < limits_.folders && !interrupted() && walk.next_folder();
       folders++) {
    std::vector<dovrik_source_walk_t::file_t> files = walk.files();
    // Tests are moved behind the other files, so they also get the later turns; within both groups
    // the order of the walk is kept.
    std::stable_partition(files.begin(), files.end(),
                          [](const auto& file) { return !is_test(file.path); });
    size_t turn = 0;
    for (const auto& file : files) {
      const bool noted = noted_.count(file.path);
      cut_ |= !noted && turn >= per_folder;
      if (!noted && turn >= per_folder) continue;
      // At depth 2 the third file gets 3 * 2 + 2 = 8, so rank -8, just ahead of the first file at
      // depth 3 with -9. A test is put back by as much as two levels. Noted files get 1, above all
      // others, and are taken even when the folder has had its turns.
      const int place = 3 * walk.depth() + static_cast<int>(turn++) + 6 * is_test(file.path);
      files_.push_back({file, noted ? 1 : -place});
    }
  }
  // True both when the limit on folders ended the loop and when folders were left for another
  // reason.
  cut_ |= !walk.done();
}

std::vector<ranked_t> map_t::rank(const std::vector<dovrik_tag_t>& tags, const file_t& file) const {
  std::vector<ranked_t> ranked;
  if (query_.empty()) {  // what is defined at the top says most about a file
    for (const dovrik_tag_t& tag : tags) {
      const std::string_view kind = tag.kind;
      // Macros get 0, methods and names with a leading underscore 1, the rest 2. Equal ranks stay
      // in the order of the tags, as load() sorts stably.
      ranked.push_back({kind == "macro" ? 0 : kind == "method" || tag.name[0] == '_' ? 1 : 2, tag});
    }
    return ranked;
  }
  const int base = file_score(file.path);
  const bool path_matches = query_.path_score(file.path) > 0;
  std::vector<dovrik_tag_t> rows;
  if (const auto known = lsp_.find(file.path); known != lsp_.end()) rows = known->second;
  for (const dovrik_tag_t& tag : tags) {
    // The tag "map_t::load" and a row "load" on the same line are one symbol. The row is taken out
    // of the copy and its score goes to the tag; otherwise it would be listed twice. Rows that no
    // tag answers are added at the end.
    const bool told = std::erase_if(rows, [&](const dovrik_tag_t& row) {
      return row.line == tag.line && tag.name.ends_with(row.name);
    });
    const int score = query_.name_score(tag.name) + lsp_score * told;
    // In a file whose path matches, symbols that don't match are kept too. They are ranked with an
    // empty name, so that those of one kind stay in the order of the file and are not sorted by
    // length.
    if (score > 0 || path_matches)
      ranked.push_back({rank_of(base + score, score ? tag.name : "", tag.kind), tag});
  }
  for (const dovrik_tag_t& row : rows)
    ranked.push_back(
        {rank_of(base + lsp_score + query_.name_score(row.name), row.name, row.kind), row});
  return ranked;
}

// The best matches of a file that is too large to be parsed and kept.
std::vector<dovrik_tag_t> map_t::search_large(const file_t& file) const {
  dovrik_source_reader_t reader;
  if (reader.read(file.path, max_searched) != reader.TEXT) return {};
  // Holds the best first, and up to 25 entries: one more than symbols_for_query, so that load()
  // can tell that there are more and set has_more.
  std::multimap<int, dovrik_tag_t, std::greater<>> best;
  dovrik_map_query_t::lines_t lines(query_, reader.text);
  size_t counted = 0;
  int line = 1;
  for (size_t start; lines.next(&start);) {
    dovrik_symbol_t symbol;
    if (!dovrik_symbol_scan_line(*file.language, reader.text, start, &symbol)) continue;
    // The score of the file is left out, since it is the same for all symbols compared here;
    // rank() adds it later.
    const int score = query_.name_score(symbol.name),
              rank = rank_of(score, symbol.name, symbol.kind);
    if (score == 0 || (best.size() > symbols_for_query && rank <= best.rbegin()->first)) continue;
    // Counts only the newlines since the last symbol that was kept, so no part of the text is
    // counted twice. Matches skipped above leave `counted` where it was, and the next count covers
    // them.
    line += static_cast<int>(std::count(&reader.text[counted], &reader.text[start], '\n'));
    counted = start;
    best.insert({rank, {std::string(symbol.name), symbol.kind, line}});
    if (best.size() > symbols_for_query + 1) best.erase(std::prev(best.end()));
  }
  std::vector<dovrik_tag_t> tags;
  for (auto& entry : best) tags.push_back(std::move(entry.second));
  return tags;
}

void map_t::load(file_t* file) {
  const auto best_first = [&](const std::vector<dovrik_tag_t>& tags) {
    std::vector<ranked_t> ranked = rank(tags, *file);
    std::stable_sort(ranked.begin(), ranked.end(),
                     [](const ranked_t& a, const ranked_t& b) { return a.rank > b.rank; });
    return ranked;
  };
  std::vector<ranked_t> symbols;
  if (const auto entry = cache_.get(file->path, *file->language)) {
    bytes_parsed_ += static_cast<size_t>(entry->size);
    symbols = best_first(entry->scanned);
    // Where macros have confused ctags, the very name that was asked for must not get lost.
    const auto has_exact = [](const std::vector<ranked_t>& list) {
      // The list is sorted, so its first entry decides. The bound is 100 * 512 + 256 = 51456; a
      // name that was asked for scores at least 103 and lies above it, even as a macro with a long
      // name.
      return !list.empty() && list[0].rank >= rank_of(dovrik_map_query_t::exact, "", "");
    };
    std::vector<ranked_t> parsed = best_first(entry->parsed);
    // The symbols from ctags are preferred unless there are none, or unless only the scanner's
    // list holds the exact name.
    if (!entry->parsed.empty() && (has_exact(parsed) || !has_exact(symbols))) symbols.swap(parsed);
  } else if (!query_.empty()) {
    // Without a cache entry, a query still searches the file line by line. An overview gets no
    // symbols from it, and load_first() then drops the file.
    symbols = best_first(search_large(*file));
  }
  const size_t most = query_.empty() ? symbols_in_overview : symbols_for_query;
  file->has_more = symbols.size() > most;
  symbols.resize(std::min(symbols.size(), most));
  file->symbols = std::move(symbols);
}

// Keeps the files that have a chance of being shown, with their symbols.
void map_t::load_first() {
  std::stable_sort(files_.begin(), files_.end(),
                   [](const file_t& a, const file_t& b) { return a.rank > b.rank; });
  std::vector<file_t> kept;
  size_t bytes = 0, tried = 0;
  for (file_t& file : files_) {
    if (dovrik_tools_interrupted(ctx_)) break;
    if (file.is_ignored(root_) || !may_read(file.path)) continue;
    // Files skipped above don't count as tried. Room for a file of the largest size is required
    // before each load, as the size is known only afterwards.
    if (bytes > room() || tried++ == limits_.files ||
        bytes_parsed_ + DOVRIK_SOURCE_PARSED_MAX > limits_.bytes) {
      cut_ = true;
      break;
    }
    load(&file);
    if (file.symbols.empty()) continue;
    // A query may have room for no more than the best symbol of each file.
    bytes += file.path.size();
    // Counting one symbol per file keeps more candidates than may fit; choose() then does the
    // exact sum.
    for (size_t i = 0; i < (query_.empty() ? file.symbols.size() : 1); i++)
      bytes += row_of(file.symbols[i].tag).size();
    kept.push_back(std::move(file));
  }
  files_ = std::move(kept);
}

// Gives the budget to the best symbols, and drops the files that get none of it.
void map_t::choose() {
  // Sorted upwards, so ranks are negated to put the best first. In an overview all are 0, and the
  // order of the files, then of their symbols, decides.
  std::vector<std::tuple<int, size_t, size_t>> order;  // rank, file, symbol
  for (size_t f = 0; f < files_.size(); f++) {
    // choose() runs a second time after ctags, so the count has to start again.
    files_[f].shown = 0;
    for (size_t s = 0; s < files_[f].symbols.size(); s++)
      order.emplace_back(query_.empty() ? 0 : -files_[f].symbols[s].rank, f, s);
  }
  std::sort(order.begin(), order.end());
  size_t bytes = 0;
  for (const auto& [rank, f, s] : order) {
    // The first symbol of a file also pays for its heading, the path with ":" and a newline. It
    // comes before the file's others, since these are sorted by rank, so the symbols shown are
    // always the first `shown` of them.
    bytes += row_of(files_[f].symbols[s].tag).size() + (s == 0 ? files_[f].path.size() + 2 : 0);
    // Stops at the first row that doesn't fit instead of trying shorter ones, so no weaker match
    // is shown in place of a stronger one.
    if (bytes > room()) {
      cut_ = true;
      break;
    }
    files_[f].shown++;
  }
  std::erase_if(files_, [](const file_t& file) { return file.shown == 0; });
  std::stable_sort(files_.begin(), files_.end(), [&](const file_t& a, const file_t& b) {
    return query_.empty() ? a.rank > b.rank : a.symbols[0].rank > b.symbols[0].rank;
  });
}

std::string map_t::text() const {
  std::vector<const file_t*> files;
  for (const file_t& file : files_) files.push_back(&file);
  // An overview is chosen by rank but listed by path; the answer to a query keeps the order of
  // choose(), with the strongest file first.
  if (query_.empty())
    std::sort(files.begin(), files.end(), [](auto* a, auto* b) { return a->path < b->path; });
  std::string text;
  bool cut = cut_;
  for (const file_t* file : files) {
    text += file->path + ":\n";
    for (size_t i = 0; i < file->shown; i++) text += row_of(file->symbols[i].tag);
    cut |= file->has_more;
  }
  if (cut && !text.empty())
    text += query_.empty() ? "[left out: more files or symbols; a query searches them all]\n"
                           : "[left out: weaker matches; narrow the query to see them]\n";
  if (too_large_) text += "[not searched: " + std::to_string(too_large_) + " files above 32 MiB]\n";
  if (passed_over_)
    text += "[not searched: " + std::to_string(passed_over_) +
            " folders named like build output or dependencies]\n";
  return text;
}

char* map_t::make(dovrik_arena_t* arena) {
  query_.empty() ? survey() : search();
  load_first();
  choose();
  if (limits_.refines && !interrupted()) {
    std::vector<std::string> paths;
    for (const file_t& file : files_) paths.push_back(file.path);
    // Has to come before the second load(), which then finds the symbols of ctags in the cache.
    // Names and lengths may differ from the scanner's, so the budget is given out anew; a file
    // left without symbols is dropped there.
    cache_.refine(paths);
    for (file_t& file : files_)
      if (cache_.get(file.path, *file.language)) load(&file);
    choose();
  }
  // An interrupted step leaves a partial list of files, so null is returned instead of a map that
  // looks complete.
  if (interrupted()) return nullptr;
  return dovrik_arena_strdup(arena, dovrik_text_filtered(text(), false).c_str());
}

}  // namespace

dovrik_repomap_cache_t* dovrik_repomap_cache_new() {
  return new (std::nothrow) dovrik_repomap_cache_t;
}

void dovrik_repomap_cache_free(dovrik_repomap_cache_t* cache) {
  delete cache;
}

char* dovrik_session_repomap(dovrik_session_t* session, dovrik_arena_t* arena, const char* query,
                             int tokens, const char* lsp_rows, const dovrik_tool_ctx_t* ctx) {
  char root[PATH_MAX];
  if (!getcwd(root, sizeof root)) return dovrik_arena_strdup(arena, "");
  limits_t limits = tool_limits;
  if (tokens > 0) limits.tokens = static_cast<size_t>(tokens);
  // Sessions below the same top one share its cache. If there is none, `own` serves for this call,
  // and files are parsed anew in the next.
  const dovrik_session_t* top = session ? dovrik_session_top(session) : nullptr;
  dovrik_repomap_cache_t own;
  map_t map(root, query, limits, top && top->repomap ? top->repomap : &own, ctx);
  const char* path;
  int64_t mtime;
  // Ends at the first index that has no entry; without a context there are no notes.
  for (size_t i = 0; ctx && dovrik_read_paths_entry(ctx->read_paths, i, &path, &mtime) == 0; i++)
    map.note(path);
  if (lsp_rows) map.take_lsp_rows(lsp_rows);
  return map.make(arena);
}

char* dovrik_repomap_generate_with_lsp(dovrik_arena_t* arena, const char* query, int tokens,
                                       const char* lsp_rows, const dovrik_tool_ctx_t* ctx) {
  return dovrik_session_repomap(nullptr, arena, query, tokens, lsp_rows, ctx);
}

// Empty outside a repository, and when the working directory can't be found. Without a query it is
// an overview, and prompt_limits leaves out ctags, so the symbols come from the scanner unless the
// cache holds others.
char* dovrik_repomap_for_prompt(dovrik_arena_t* arena, const dovrik_tool_ctx_t* ctx) {
  char root[PATH_MAX];
  if (!getcwd(root, sizeof root) || !dovrik_ignore_rules_t(root).in_repository())
    return dovrik_arena_strdup(arena, "");
  dovrik_repomap_cache_t cache;
  return map_t(root, nullptr, prompt_limits, &cache, ctx).make(arena);
}
