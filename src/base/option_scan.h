// base/option_scan.h — walks over the words of a command line as the GNU programs do.
//
// Letters cluster ("-rn", "-A3"), long names match exactly, "--" ends the options, "-" is an
// operand, and options may follow operands. Nothing is printed, and the words stay where they are.
//
//   constexpr dovrik_option_t table[] = {
//       {"lines", 'l'}, {"output", 'o', DOVRIK_OPTION_REQUIRED}, {.name = "help", .id = help}};
//   dovrik_option_scan_t scan(table, argc, argv, index + 1);
//   for (dovrik_option_item_t item; scan.next(&item);) {
//     switch (item.id) {
//       case 'o': output = item.value; break;
//       case DOVRIK_OPTION_OPERAND: files.push_back(item.value); break;
//       case DOVRIK_OPTION_UNKNOWN: return command.fail("unknown '%s'", item.spelling().c_str());
#pragma once

#include <span>
#include <string>
#include <string_view>

enum dovrik_option_value_t {
  DOVRIK_OPTION_FLAG,
  DOVRIK_OPTION_REQUIRED,  // in the same word, or else the next word, whatever that begins with
  DOVRIK_OPTION_OPTIONAL,  // only in the same word: "--color=never", "-i.bak"
};

// The ids of items that are no well-formed option.
enum {
  DOVRIK_OPTION_OPERAND = -1,
  DOVRIK_OPTION_UNKNOWN = -2,
  DOVRIK_OPTION_MISSING_VALUE = -3,  // the line ends where a value is required
  DOVRIK_OPTION_SURPLUS_VALUE = -4,  // "--flag=x"
};

// Ids from here on are no letters: for options that have only a name.
constexpr int DOVRIK_OPTION_FIRST_ID = 256;

struct dovrik_option_t {
  std::string_view name = {};  // without the dashes; empty when there is only a letter
  char letter = 0;
  dovrik_option_value_t value = DOVRIK_OPTION_FLAG;
  int id = letter;  // what its items carry; several rows may share one
};

struct dovrik_option_item_t {
  int id = 0;
  const char* value = nullptr;              // the option's value or the operand; else null
  const dovrik_option_t* option = nullptr;  // null for operands and unknown options
  const char* word = nullptr;               // the whole word that the item stands in
  int index = 0;                            // of that word
  char letter = 0;                          // when it was written as a letter, known or not
  std::string_view name = {};               // when it was written as a name: that, up to any "="

  // For messages: "-x" for a letter, else the whole word.
  std::string spelling() const { return letter ? std::string{'-', letter} : word; }
};

class dovrik_option_scan_t {
 public:
  // Scans argv[first] to argv[argc - 1]. The table and the words must outlive the items.
  dovrik_option_scan_t(std::span<const dovrik_option_t> table, int argc, char* const* argv,
                       int first)
      : table_(table), argc_(argc), argv_(argv), next_(first) {}

  // Gives the next option, operand or mistake; false at the end. It can go on after a mistake.
  bool next(dovrik_option_item_t* item);

  // From now on "--flag=x" is the flag.
  void ignore_surplus_values() { ignores_surplus_ = true; }

  // Makes every further word an operand, for commands whose options end at the first operand.
  void end_options() { options_ended_ = true; }
  bool options_ended() const { return options_ended_; }

  // For options with habits of their own: the next word, null when there is none. take_word also
  // steps over it.
  const char* peek_word() const { return next_ < argc_ ? argv_[next_] : nullptr; }
  const char* take_word() { return next_ < argc_ ? argv_[next_++] : nullptr; }
  int next_index() const { return next_; }

 private:
  void scan_name(dovrik_option_item_t* item);
  void scan_letter(dovrik_option_item_t* item);
  void take_value(dovrik_option_item_t* item, const char* attached);

  std::span<const dovrik_option_t> table_;
  int argc_;
  char* const* argv_;
  int next_;
  int current_ = 0;
  const char* letters_ = "";  // what is left of a cluster
  bool options_ended_ = false;
  bool ignores_surplus_ = false;
};
