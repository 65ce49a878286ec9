#include "base/option_scan.h"

#include <algorithm>
#include <cstring>
#include <utility>

bool dovrik_option_scan_t::next(dovrik_option_item_t* item) {
  if (!*letters_ && !options_ended_ && peek_word() && strcmp(peek_word(), "--") == 0) {
    options_ended_ = true;
    next_++;
  }
  if (!*letters_) {
    if (next_ >= argc_) return false;
    current_ = next_++;
  }
  const char* word = argv_[current_];
  *item = {.id = DOVRIK_OPTION_UNKNOWN, .word = word, .index = current_};
  if (*letters_) {
    scan_letter(item);
  } else if (options_ended_ || word[0] != '-' || !word[1]) {
    item->id = DOVRIK_OPTION_OPERAND;
    item->value = word;
  } else if (word[1] == '-') {
    scan_name(item);
  } else {
    letters_ = word + 1;
    scan_letter(item);
  }
  return true;
}

void dovrik_option_scan_t::scan_name(dovrik_option_item_t* item) {
  const char* name = item->word + 2;
  const char* end = name + strcspn(name, "=");
  item->name = {name, end};
  const auto found = std::find_if(table_.begin(), table_.end(),
                                  [&](const dovrik_option_t& o) { return o.name == item->name; });
  if (item->name.empty() || found == table_.end()) return;
  item->option = &*found;
  item->id = found->id;
  if (found->value != DOVRIK_OPTION_FLAG)
    take_value(item, *end ? end + 1 : nullptr);
  else if (*end && !ignores_surplus_)
    item->id = DOVRIK_OPTION_SURPLUS_VALUE;
}

void dovrik_option_scan_t::scan_letter(dovrik_option_item_t* item) {
  item->letter = *letters_++;
  const auto found = std::find_if(table_.begin(), table_.end(), [&](const dovrik_option_t& o) {
    return o.letter == item->letter;
  });
  if (found == table_.end()) return;
  item->option = &*found;
  item->id = found->id;
  if (found->value == DOVRIK_OPTION_FLAG) return;
  const char* rest = std::exchange(letters_, "");
  take_value(item, *rest ? rest : nullptr);
}

void dovrik_option_scan_t::take_value(dovrik_option_item_t* item, const char* attached) {
  item->value = attached;
  if (attached || item->option->value == DOVRIK_OPTION_OPTIONAL) return;
  item->value = take_word();
  if (!item->value) item->id = DOVRIK_OPTION_MISSING_VALUE;
}
