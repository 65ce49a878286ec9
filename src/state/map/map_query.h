// state/map/map_query.h — the words of a query to the repository map, and how well a symbol or a
// path answers them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

class dovrik_map_query_t {
 public:
  static constexpr int exact = 100;  // only the very name that was asked for scores as much

  explicit dovrik_map_query_t(std::string_view text);
  bool empty() const { return words_.empty(); }

  int name_score(std::string_view name) const;  // 3 for each word in it, more for being one
  int path_score(std::string_view path) const;  // 2 for each word in it

  // Finds, one after the other, the lines of a text that hold a word in any case.
  class lines_t {
   public:
    lines_t(const dovrik_map_query_t& query, std::string_view text);
    bool next(size_t* start);

   private:
    const dovrik_map_query_t& query_;
    std::string_view text_;
    size_t from_ = 0;
    std::vector<size_t> hits_;  // where each word comes next
  };

 private:
  struct word_t {
    std::string written, lower;
    bool is_name;  // it stands alone, or looks like no word of a sentence
  };
  std::vector<word_t> words_;
};
