// text/likeness.h — how far apart two texts are, and where in a text one stands that is nearly the
// same.
#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <string_view>
#include <vector>

// Number of single-byte insertions, deletions and substitutions between two texts; -1 when memory
// runs out, -4 when interrupted.
int dovrik_match_edit_distance(const char* a, size_t a_len, const char* b, size_t b_len);

// The same for a name that somebody mistyped: two neighbours that changed places count once. What
// follows the first 64 bytes of either counts by its length alone.
int dovrik_match_name_distance(std::string_view typed, std::string_view name);

// The item whose name is nearest to the typed one; null when each is more than `most` away. `items`
// lie in a row; name_of(item) is its name.
template <class Items, class Name>
auto* dovrik_match_nearest(std::string_view typed, const Items& items, int most, Name name_of) {
  decltype(std::data(items)) nearest = nullptr;
  for (const auto& item : items)
    if (const int d = dovrik_match_name_distance(typed, name_of(item)); d <= most)
      most = d - 1, nearest = &item;
  return nearest;
}

// A place in a text where nearly the same stands as what was searched.
struct dovrik_match_place_t {
  size_t start;
  size_t end;
  int64_t distance;
  bool cuts_word;  // it begins or ends inside a word of the text
  bool certain;    // it doesn't, and no other beginning or end would be as good
};

struct dovrik_match_places_t {
  std::vector<dovrik_match_place_t> found;  // as they stand in the text, without overlap
  size_t best;                              // index of the first that is most alike
  int score;  // likeness of the best place, per cent, also of one below the threshold
};

// Finds the places behind `from` that are at least `threshold` per cent like the needle, which is
// not empty. The work grows with the product of both sizes: callers limit them. 0, or like the edit
// distance -1 or -4.
int dovrik_match_find_places(std::string_view text, size_t from, std::string_view needle,
                             int threshold, dovrik_match_places_t* out);
