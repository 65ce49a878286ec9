/*
 * Splits a query into distinct words and scores names and paths by them. All matching in any case
 * goes through find_folded and is_at, which expect the word in lower case already, and find_folded
 * needs it not to be empty. lines_t steps from one line with a hit to the next, so that a search
 * can skip the rest; it only refers to the query and the text, and both must outlive it.
 */
#include "state/map/map_query.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "base/strutils.h"
#include "state/map/symbol_scan.h"

namespace {

constexpr size_t max_words = 12;

// The caller makes sure that `lower` still fits into the text at `at`; nothing is checked here.
bool is_at(std::string_view text, size_t at, std::string_view lower) {
  return std::equal(lower.begin(), lower.end(), text.begin() + at,
                    [](char a, char b) { return a == dovrik_ascii_lower(b); });
}

// Where the word comes next in any case. A query reads a whole tree, so this neither copies the
// text nor goes byte by byte: it tries 16 places at once by three bytes of the word.
size_t find_folded(std::string_view text, std::string_view lower, size_t at) {
  using bytes_t = unsigned char __attribute__((vector_size(16)));
  const size_t last = lower.size() - 1, middle = last / 2;
  const auto fits = [&](size_t offset) {
    bytes_t bytes;
    memcpy(&bytes, text.data() + at + offset, sizeof bytes);
    // Setting bit 32 folds the case of letters but also makes some other bytes equal, such as "["
    // and "{". A hit is therefore a candidate that is_at has to confirm.
    return (bytes | 32) == static_cast<unsigned char>(lower[offset] | 32);
  };
  // The furthest load starts at `last` and takes 16 bytes, which must lie in the text. With a word
  // of 5 bytes in a text of 20, one round covers the starts 0 to 15; the loop after this one tries
  // what is left.
  for (; at + last + sizeof(bytes_t) <= text.size(); at += sizeof(bytes_t)) {
    const auto places = fits(0) & fits(middle) & fits(last);
    uint64_t halves[2];
    memcpy(halves, &places, sizeof halves);
    if (!(halves[0] | halves[1])) continue;
    for (size_t i = 0; i < sizeof(bytes_t); i++)
      if (places[i] && is_at(text, at + i, lower)) return at + i;
  }
  for (; at + last < text.size(); at++)
    if (is_at(text, at, lower)) return at;
  return text.npos;
}

}  // namespace

dovrik_map_query_t::dovrik_map_query_t(std::string_view text) {
  for (auto at = text.begin(); words_.size() < max_words;) {
    const auto begin = std::find_if(at, text.end(), dovrik_symbol_is_name_byte);
    at = std::find_if_not(begin, text.end(), dovrik_symbol_is_name_byte);
    if (begin == at) break;
    word_t word = {{begin, at}, {begin, at}, false};
    std::transform(begin, at, word.lower.begin(), dovrik_ascii_lower);
    word.is_name = word.lower != word.written || word.lower.find('_') != word.lower.npos;
    // The first spelling is kept: of "Foo foo" only "Foo" stays, and the repetition does not count
    // towards max_words.
    if (std::none_of(words_.begin(), words_.end(),
                     [&](const word_t& known) { return known.lower == word.lower; }))
      words_.push_back(std::move(word));
  }
  // Single letters are in nearly every name.
  const auto is_letter = [](const word_t& word) { return word.lower.size() == 1; };
  // Has to come before the count below: "a parse" shrinks to "parse", which then stands alone and
  // is treated as a name.
  if (!std::all_of(words_.begin(), words_.end(), is_letter)) std::erase_if(words_, is_letter);
  if (words_.size() == 1) words_[0].is_name = true;
}

int dovrik_map_query_t::name_score(std::string_view name) const {
  const std::string_view own = name.substr(name.rfind(':') + 1);  // without its class
  int score = 0;
  for (const word_t& word : words_) {
    if (find_folded(name, word.lower, 0) == name.npos) continue;
    // For the word "find_folded", the name "x::find_folded" scores 3 + 200, and "Find_Folded" 3 +
    // 100. Without such a hit, 12 words reach at most 12 * 3 + 2 = 38, well below `exact`.
    score += 3;
    if (own.size() == word.lower.size() && is_at(own, 0, word.lower))
      score += !word.is_name ? 2 : own == word.written ? 2 * exact : exact;
  }
  return score;
}

int dovrik_map_query_t::path_score(std::string_view path) const {
  return 2 * static_cast<int>(std::count_if(words_.begin(), words_.end(), [&](const word_t& word) {
           return find_folded(path, word.lower, 0) != path.npos;
         }));
}

dovrik_map_query_t::lines_t::lines_t(const dovrik_map_query_t& query, std::string_view text)
    : query_(query), text_(text) {
  for (const word_t& word : query.words_) hits_.push_back(find_folded(text, word.lower, 0));
}

bool dovrik_map_query_t::lines_t::next(size_t* start) {
  size_t hit = text_.npos;
  for (size_t i = 0; i < hits_.size(); i++) {
    // Only words whose hit has been passed are searched again. A word that is not found stays at
    // npos, which is never below from_, so the text is not scanned for it twice.
    if (hits_[i] < from_) hits_[i] = find_folded(text_, query_.words_[i].lower, from_);
    hit = std::min(hit, hits_[i]);
  }
  if (hit == text_.npos) return false;
  const void* above = memrchr(text_.data() + from_, '\n', hit - from_);
  *start = above ? static_cast<const char*>(above) + 1 - text_.data() : from_;
  // Goes on behind the line of the hit, so a line with several words is returned once. Without a
  // final newline this gives the size of the text, where nothing more is found.
  from_ = std::min(text_.find('\n', hit), text_.size() - 1) + 1;
  return true;
}
