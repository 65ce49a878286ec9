// text/match/literal_search.h — finds any of a set of texts, be it one or a hundred thousand.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class dovrik_literal_search_t {
 public:
  static constexpr size_t none = std::string_view::npos;

  // `icase` pairs the ASCII letters. An empty needle is found everywhere.
  dovrik_literal_search_t(std::vector<std::string> needles, bool icase);

  // The first place at or behind `from` where a needle starts, or `none`.
  size_t find(std::string_view text, size_t from) const;

  // The length of the longest needle that `text` begins with, or `none`.
  size_t longest_prefix(std::string_view text) const;

 private:
  // Two bytes of a needle that are rare in texts. A letter's mask makes it small.
  struct probe_t {
    size_t offset[2];
    uint8_t byte[2], mask[2];
  };
  struct edge_t {
    uint64_t key : 40;  // node and byte, plus 1; 0 for a free slot
    uint64_t ends_needle : 1;
  };

  probe_t probe_of(const std::string& needle) const;
  template <size_t count>
  size_t find_by_probes(std::string_view text, size_t from) const;
  size_t find_by_prefixes(std::string_view text, size_t from) const;
  uint32_t prefix_hash(const char* at, size_t available) const;
  size_t slot_of(uint64_t key) const;
  void add_to_trie(const std::string& needle);

  std::vector<std::string> needles_;  // only while they are few
  bool icase_;
  size_t shortest_ = none;
  std::vector<probe_t> probes_;
  size_t reach_ = 0;  // of the probes
  uint32_t prefix_mask_ = 0;
  std::vector<uint64_t> prefixes_;
  std::vector<edge_t> edges_;
};
