#include "base/container.h"

#include <cstdint>
#include <cstdlib>
#include <map>
#include <random>
#include <string>

#include "selftest/tap.h"

namespace {

int at(const dovrik_da_t* array, size_t index) {
  return *static_cast<int*>(dovrik_da_get(array, index));
}

void test_array() {
  dovrik_da_t* array = dovrik_da_alloc(sizeof(int), 1);
  for (int i = 64; i > 0; i--) dovrik_da_push(array, &i);
  dovrik_da_push(array, dovrik_da_get(array, 0));
  dovrik_test_ok(dovrik_da_count(array) == 65 && dovrik_da_capacity(array) == 128 &&
                     at(array, 64) == 64 && !dovrik_da_get(array, 65),
                 "an element of the array itself survives the growth that it causes");
  dovrik_da_pop(array);
  dovrik_da_push_zero(array);
  dovrik_da_sort(array, [](const void* a, const void* b) {
    return *static_cast<const int*>(a) - *static_cast<const int*>(b);
  });
  dovrik_test_ok(at(array, 0) == 0 && at(array, 33) == 33, "a reused element is zeroed; sorting");
  dovrik_da_clear(array);
  dovrik_da_pop(array);
  dovrik_test_ok(dovrik_da_count(array) == 0 && !dovrik_da_last(array), "empty stays empty");
  dovrik_da_free(array);
  dovrik_test_ok(!dovrik_da_alloc(16, SIZE_MAX / 16 + 2) && !dovrik_ht_alloc(SIZE_MAX) &&
                     !dovrik_ht_alloc(SIZE_MAX / 8) && !dovrik_da_alloc(0, 1),
                 "sizes that overflow are refused");
}

void test_table() {
  dovrik_ht_t* table = dovrik_ht_alloc(1);
  std::map<std::string, void*> model, seen;
  std::minstd_rand random(1);
  bool agrees = true;
  for (int step = 0; step < 20000; step++) {
    const std::string key = std::to_string(random() % 500);
    agrees &= dovrik_ht_has(table, key.c_str()) == model.contains(key);
    if (random() % 3 == 0) {
      agrees &= dovrik_ht_delete(table, key.c_str()) == int(model.erase(key));
      continue;
    }
    model[key] = random() % 2 ? &model : nullptr;
    agrees &= dovrik_ht_set(table, key.c_str(), model[key]) == 0 &&
              dovrik_ht_get(table, key.c_str()) == model[key];
  }
  dovrik_ht_iter_t iter;
  dovrik_ht_iter_init(table, &iter);
  for (dovrik_ht_pair_t pair; dovrik_ht_iter_next(&iter, &pair);) seen[pair.key] = pair.value;
  dovrik_test_ok(agrees && seen == model && dovrik_ht_count(table) == model.size(),
                 "a table does what std::map does");

  dovrik_ht_clear(table);
  const size_t capacity = dovrik_ht_capacity(table);
  for (int i = 0; i < 20000; i++) {
    dovrik_ht_set(table, std::to_string(i).c_str(), nullptr);
    dovrik_ht_delete(table, std::to_string(i).c_str());
  }
  dovrik_test_ok(dovrik_ht_capacity(table) == capacity, "deleted keys don't make it grow");
  dovrik_ht_free(table);
}

void test_builder() {
  dovrik_sb_t builder;
  dovrik_sb_init(&builder);
  char* empty = dovrik_sb_release(&builder);
  const std::string filler(5000, 'x');
  dovrik_sb_append(&builder, "ab", 1);
  dovrik_sb_append_fmt(&builder, "%s%d", filler.c_str(), 42);
  dovrik_sb_append_c(&builder, '!');
  const bool refused = dovrik_sb_append(&builder, "x", SIZE_MAX - 1) == -1;
  char* text = dovrik_sb_release(&builder);
  dovrik_sb_append_c(&builder, '?');
  dovrik_sb_free(&builder);
  dovrik_test_ok(!*empty && refused && text == "a" + filler + "42!" && !builder.buf,
                 "a long formatted text arrives whole, an impossible one not at all");
  free(empty);
  free(text);
}

}  // namespace

int test_container() {
  dovrik_test_plan(7);
  test_array();
  test_table();
  test_builder();
  return dovrik_test_done();
}
