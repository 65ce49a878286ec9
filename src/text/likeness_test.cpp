/*
 * Checks the fast edit distance against a plain table on random texts, and that a search starts
 * afresh in a result object used before.
 */
#include "text/likeness.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <string_view>
#include <vector>

#include "selftest/tap.h"

namespace {

int slow_distance(std::string_view a, std::string_view b) {
  std::vector<int> row(b.size() + 1);
  for (size_t j = 0; j <= b.size(); j++) row[j] = static_cast<int>(j);
  for (size_t i = 1; i <= a.size(); i++) {
    // Saves the cell above and to the left before the row overwrites it; row[0] becomes i, the
    // cost of dropping i bytes.
    int diagonal = row[0]++;
    for (size_t j = 1; j <= b.size(); j++) {
      const int here = std::min({diagonal + (a[i - 1] != b[j - 1]), row[j] + 1, row[j - 1] + 1});
      diagonal = row[j];
      row[j] = here;
    }
  }
  return row[b.size()];
}

}  // namespace

int test_likeness() {
  dovrik_test_plan(2);
  bool equal = true;
  srand(1);
  for (int round = 0; round < 300; round++) {
    // A pattern of 1 to 200 bytes takes one to four 64-bit blocks, so steps carried between blocks
    // are tested too; b may be empty.
    std::string a(static_cast<size_t>(1 + rand() % 200), 0),
        b(static_cast<size_t>(rand() % 200), 0);
    for (char& c : a) c = static_cast<char>('a' + rand() % 3);
    for (char& c : b) c = static_cast<char>('a' + rand() % 3);
    equal &=
        dovrik_match_edit_distance(a.data(), a.size(), b.data(), b.size()) == slow_distance(a, b);
  }
  dovrik_test_ok(equal, "the edit distance agrees with the table of the textbooks");

  // Reused on purpose: the first search leaves best at 1, which would lie behind the second's only
  // place.
  dovrik_match_places_t places;
  dovrik_match_find_places("totl total", 0, "total", 80, &places);
  const bool second = places.found.size() == 2 && places.best == 1;
  dovrik_match_find_places("totl", 0, "total", 80, &places);
  dovrik_test_ok(second && places.found.size() == 1 && places.best == 0,
                 "a search keeps nothing of the one before");
  return dovrik_test_done();
}
