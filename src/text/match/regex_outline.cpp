/*
 * Parses a regular expression into a tree of byte nodes, and reads from such a tree the strings of
 * which a match must hold one. The parser goes through the pattern once with a single cursor:
 * branches hold pieces, a piece is an atom with its repeats, and a group starts over with
 * branches. What the tree can't express is widened and marked as inexact; doubt gives up the whole
 * tree for one that matches everything. Tidying works on the text alone and comes before parsing,
 * and both find the end of a bracket expression with the same function.
 */
#include "text/match/regex_outline.h"

#include <algorithm>
#include <cctype>
#include <charconv>

#include "base/utf8.h"

namespace {

using node_t = dovrik_regex_node_t;
using set_t = std::bitset<256>;

constexpr size_t none = std::string_view::npos;
constexpr int max_depth = 100;

node_t one_of(const set_t& bytes) {
  return {.kind = node_t::byte, .bytes = bytes};
}

node_t repeated(node_t part, int min, int max) {
  node_t node = {.kind = node_t::repeat, .min = min, .max = max};
  node.parts.push_back(std::move(part));
  return node;
}

node_t anything() {
  return repeated(one_of(~set_t()), 0, -1);
}

// Asks the C library about ASCII bytes only. An unknown name gives an empty set, which bracket()
// takes as a sign of doubt.
set_t named_class(std::string_view name) {
  static constexpr struct {
    std::string_view name;
    int (*holds)(int);
  } classes[] = {{"alnum", isalnum}, {"alpha", isalpha}, {"blank", isblank}, {"cntrl", iscntrl},
                 {"digit", isdigit}, {"graph", isgraph}, {"lower", islower}, {"print", isprint},
                 {"punct", ispunct}, {"space", isspace}, {"upper", isupper}, {"xdigit", isxdigit}};
  set_t set;
  for (const auto& c : classes)
    for (int byte = 0; c.name == name && byte < 128; byte++) set[byte] = c.holds(byte);
  return set;
}

// A method that fails may leave the cursor anywhere, since run() then throws the tree away.
class reader_t {
 public:
  reader_t(std::string_view pattern, const dovrik_regex_syntax_t& syntax)
      : p_(pattern), syntax_(syntax), extended_(syntax.dialect == syntax.extended) {}

  // A fixed pattern is read to its end by the first loop, so no operator is looked for in it.
  // Bytes left over behind the branches, such as ")b" of "a)b", mean doubt as well. With multiline
  // the anchors were dropped, so the outline can't be exact.
  dovrik_regex_outline_t run() {
    while (syntax_.dialect == syntax_.fixed && at_ < p_.size())
      outline_.root.parts.push_back(character());
    if (at_ < p_.size()) outline_.root = alternatives(0);
    if (in_doubt_ || at_ < p_.size()) return {anything(), false, false};
    outline_.exact &= !syntax_.multiline;
    return std::move(outline_);
  }

 private:
  // Operators are "(" in the extended syntax and "\(" in the basic one.
  bool sees(char op) const {
    const std::string_view rest = p_.substr(at_);
    return extended_ ? rest.starts_with(op) : rest.size() > 1 && rest[0] == '\\' && rest[1] == op;
  }
  bool takes(char op) { return sees(op) && (at_ += extended_ ? 1 : 2); }
  bool takes_byte(char byte) { return at_ < p_.size() && p_[at_] == byte && ++at_; }
  bool at_branch_end() const { return in_doubt_ || at_ >= p_.size() || sees('|') || sees(')'); }

  node_t doubt() {
    in_doubt_ = true;
    return {};
  }

  // Stops in front of a ")" and leaves it to the caller. A single branch comes back as a bare
  // sequence, not as a choice, which lets needles run on through a group.
  node_t alternatives(int depth) {
    if (depth > max_depth) return doubt();
    node_t node = {.kind = node_t::choice};
    do {
      node_t& branch = node.parts.emplace_back();
      for (bool first = true; !at_branch_end(); first = false)
        branch.parts.push_back(piece(first, depth));
    } while (!in_doubt_ && takes('|'));
    return node.parts.size() == 1 ? std::move(node.parts[0]) : std::move(node);
  }

  node_t piece(bool first, int depth) {
    if (sees_repeat()) return doubt();  // nothing to repeat: each dialect has its own idea
    if ((extended_ || first) && takes_byte('^')) return anchor(node_t::line_start);
    if (takes_byte('$')) {
      // Basic "a$b" holds no anchor: the cursor steps back so that atom() reads the "$" as a
      // character.
      if (extended_ || at_branch_end()) return anchor(node_t::line_end);
      at_--;
    }
    // These match a place, not bytes. An empty sequence stands in for them and matches more, hence
    // the loss of exactness.
    if (at_ + 1 < p_.size() && p_[at_] == '\\' &&
        std::string_view("bB<>`'").find(p_[at_ + 1]) != none) {
      at_ += 2;
      outline_.exact = false;
      return {};
    }
    node_t node = atom(depth);
    for (int stacked = 0; sees_repeat(); stacked++) {
      int min = 0, max = -1;
      if (takes('+'))
        min = 1;
      else if (takes('?'))
        max = 1;
      else if (!takes_byte('*') && !interval(&min, &max))
        return doubt();
      if (stacked == 3) return doubt();
      node = repeated(std::move(node), min, max);
    }
    return node;
  }

  node_t anchor(node_t::kind_t kind) const { return syntax_.multiline ? node_t{} : node_t{kind}; }

  bool sees_repeat() const {
    return p_.substr(at_).starts_with('*') || sees('+') || sees('?') || sees('{');
  }

  // Relies on the caller's 0 and -1 in the bounds and changes only those that are written: "{2}"
  // gives 2 and 2, "{2,}" 2 and -1, "{,5}" 0 and 5. "{}" and "{3,2}" fail.
  bool interval(int* min, int* max) {
    const auto number = [&](int* value) {
      if (at_ >= p_.size() || !isdigit(uint8_t(p_[at_]))) return false;
      const auto result = std::from_chars(p_.data() + at_, p_.data() + p_.size(), *value);
      at_ = result.ptr - p_.data();
      return true;
    };
    takes('{');
    const bool has_min = number(min);
    if (takes_byte(','))
      number(max);
    else if (has_min)
      *max = *min;
    else
      return false;
    return takes('}') && (*max < 0 || *min <= *max);
  }

  node_t atom(int depth) {
    if (takes('(')) {
      node_t group = alternatives(depth + 1);
      return takes(')') ? std::move(group) : doubt();
    }
    if (takes_byte('.')) return any_character_of(~set_t());
    if (p_[at_] == '[') return bracket();
    if (!takes_byte('\\')) return character();
    if (at_ == p_.size()) return doubt();
    const char c = p_[at_];
    if (c >= '1' && c <= '9') {
      at_++;
      outline_.exact = false;
      return anything();
    }
    if (std::string_view("wWsS").find(c) == none) return character();
    at_++;
    const set_t set = tolower(c) == 'w' ? named_class("alnum").set('_') : named_class("space");
    return any_character_of(islower(c) ? set : ~set);
  }

  // A character of several bytes becomes a sequence, so that a repeat behind it covers them all
  // and not just the last.
  node_t character() {
    const size_t length = syntax_.utf8 ? dovrik_utf8_decode(&p_[at_], p_.size() - at_, nullptr) : 1;
    const std::string_view bytes = p_.substr(at_, length);
    at_ += length;
    if (syntax_.utf8 && uint8_t(bytes[0]) > 127 && (syntax_.icase || length == 1)) {
      outline_.exact = false;
      return any_character_of(set_t().set('s').set('S').set('i').set('I'));  // for U+017F, U+0131
    }
    if (length == 1) return one_of(folded(set_t().set(uint8_t(bytes[0]))));
    node_t node;
    for (const uint8_t byte : bytes) node.parts.push_back(one_of(set_t().set(byte)));
    return node;
  }

  // Makes both cases of a letter members when either is one: {k} becomes {K, k}. They are 32 apart
  // in ASCII.
  set_t folded(set_t set) const {
    for (int small = 'a'; syntax_.icase && small <= 'z'; small++)
      set[small] = set[small - 32] = set[small] || set[small - 32];
    return set;
  }

  // Which characters beyond ASCII belong to a set is left to the C library.
  node_t any_character_of(const set_t& set) {
    if (!syntax_.utf8) return one_of(set);
    outline_.exact_beyond = false;
    const set_t beyond_ascii = ~set_t() << 128;
    return {.kind = node_t::choice,
            .parts = {one_of(set & ~beyond_ascii), repeated(one_of(beyond_ascii), 1, -1)}};
  }

  node_t bracket() {
    const size_t end = dovrik_regex_bracket_end(p_, at_);
    if (end == none) return doubt();
    std::string_view list = p_.substr(at_ + 1, end - at_ - 2);
    at_ = end;
    const bool negated = list.starts_with('^');
    list.remove_prefix(negated);
    bool sure = true, has_class = false;
    set_t set;
    // Takes a single member or one end of a range. "[.x.]" stands for x; longer names and "[="
    // make the list unsure.
    const auto element = [&]() -> uint8_t {
      const bool named = list.starts_with("[.") && list.substr(3, 2) == ".]";
      sure &= named || (!list.starts_with("[.") && !list.starts_with("[="));
      const char letter = list[named ? 2 : 0];
      list.remove_prefix(named ? 5 : 1);
      return letter;
    };
    while (sure && !list.empty()) {
      if (const size_t close = list.find(":]", 2); list.starts_with("[:") && close != none) {
        const set_t named = named_class(list.substr(2, close - 2));
        set |= named;
        list.remove_prefix(close + 2);
        has_class = true;
        sure = named.any();  // the C library reads a name only up to a NUL
        continue;
      }
      const uint8_t low = element();
      const bool is_range = list.size() > 1 && list[0] == '-';
      if (is_range) list.remove_prefix(1);
      const uint8_t high = is_range ? element() : low;
      // The counter is an int because a byte could never get past a high end of 255.
      for (int byte = low; byte <= high; byte++) set.set(byte);
      sure &= !(syntax_.utf8 && (low | high) > 127) &&
              !(is_range && syntax_.icase && is_odd(low, high));
    }
    outline_.exact &= sure;
    if (!sure) return any_character_of(~set_t());
    // Folding has to come before the complement: with icase "[^a]" must leave out "A" too, while
    // folding the complement would bring "a" back through "A".
    set = negated ? ~folded(set) : folded(set);
    return negated || has_class ? any_character_of(set) : one_of(set);
  }

  // Folding a range that reaches into or out of the letters changes its ends.
  static bool is_odd(uint8_t low, uint8_t high) {
    // Both ends in one case, or all below "A", are fine. "A-z" is odd, and so is "{-~" behind the
    // letters, which costs only exactness.
    return !(high < 'A' || (isupper(low) && isupper(high)) || (islower(low) && islower(high)));
  }

  const std::string_view p_;
  const dovrik_regex_syntax_t syntax_;
  const bool extended_;
  size_t at_ = 0;
  bool in_doubt_ = false;
  dovrik_regex_outline_t outline_;
};

// ---- Needles

using needles_t = std::vector<std::string>;

// Length counts first and number second: one needle of 6 bytes is worth 23, three of 6 are worth
// 21, one of 5 is worth 19. Past 8 bytes length adds nothing. An empty needle makes the whole list
// worth 0.
size_t worth(const needles_t& needles) {
  size_t shortest = needles.empty() ? 0 : 8;
  for (const std::string& needle : needles) shortest = std::min(shortest, needle.size());
  return shortest ? 4 * shortest - std::min<size_t>(needles.size(), 3) : 0;
}

// The byte that a set stands for, or -1.
int only_byte(const set_t& set, bool icase) {
  if (set.none() || set.count() > 2) return -1;
  // Searching from the top meets the small letter before the capital, which is the one to return
  // with icase.
  int byte = 255;
  while (!set[byte]) byte--;
  return set.count() == 1 || (icase && byte >= 'a' && byte <= 'z' && set[byte - 32]) ? byte : -1;
}

// Follows a sequence, and those within it, through its runs of single bytes.
struct needle_walk_t {
  bool icase;
  std::string run = {};
  needles_t best = {};

  void offer(needles_t needles) {
    if (worth(needles) > worth(best)) best = std::move(needles);
  }

  void end_run() {
    offer({run});
    run.clear();
  }

  // A sequence within a sequence doesn't end the run: "a(bc)d" gives "abcd".
  void visit(const node_t& node) {
    if (node.kind == node_t::sequence) {
      for (const node_t& part : node.parts) visit(part);
      return;
    }
    if (const int byte = node.kind == node_t::byte ? only_byte(node.bytes, icase) : -1; byte >= 0)
      return run.push_back(static_cast<char>(byte));
    end_run();
    if (node.kind == node_t::repeat && node.min == 0) return;
    // Each branch of a choice must give needles: "foo|quux" gives both words, "foo|.*" none. A
    // repeat from 1 up has one part, which is there at least once.
    needles_t all;
    for (const node_t& part : node.parts) {
      const needles_t some = dovrik_regex_needles(part, icase);
      if (some.empty()) return;
      all.insert(all.end(), some.begin(), some.end());
    }
    offer(std::move(all));
  }
};

}  // namespace

dovrik_regex_outline_t dovrik_regex_outline(std::string_view pattern,
                                            const dovrik_regex_syntax_t& syntax) {
  return reader_t(pattern, syntax).run();
}

std::vector<std::string> dovrik_regex_needles(const dovrik_regex_node_t& root, bool icase) {
  needle_walk_t walk = {icase};
  walk.visit(root);
  walk.end_run();
  return std::move(walk.best);
}

// The pattern is replaced only at the end, so it is unchanged when the result is false.
bool dovrik_regex_tidy(std::string* pattern, bool extended, bool lenient) {
  std::string tidy;
  for (std::string_view rest = *pattern; !rest.empty();) {
    // A bracket expression is copied whole, since a backslash in it is an ordinary byte. An
    // unclosed one takes the rest of the pattern.
    const std::string_view token = rest.substr(0, rest[0] == '[' ? dovrik_regex_bracket_end(rest, 0)
                                                  : rest[0] == '\\' ? 2
                                                                    : 1);
    rest.remove_prefix(token.size());
    if (token.size() > 4 && token.starts_with("[:") && token.ends_with(":]") &&
        std::all_of(token.begin() + 2, token.end() - 2, [](uint8_t c) { return isalpha(c); }))
      return false;
    // In "{2,3}" a "}" follows the bounds, so the "{" stays. In "{x}" an "x" does, so the "{" gets
    // a backslash.
    const std::string_view behind_bounds = rest.substr(
        token == "{" ? std::min(rest.find_first_not_of("0123456789,"), rest.size()) : 0);
    if (token == "{" && extended && lenient && !behind_bounds.starts_with('}')) tidy += '\\';
    const bool is_stray = token[0] == '\\' && isalpha(uint8_t(token.back())) &&
                          std::string_view("bBsSwW").find(token.back()) == none;
    tidy += token.substr(is_stray);
  }
  *pattern = std::move(tidy);
  return true;
}

// A "]" right behind the opening or its "^" is a member: "[]a]" from 0 ends at 4.
size_t dovrik_regex_bracket_end(std::string_view pattern, size_t at) {
  const auto byte = [&](size_t i) { return i < pattern.size() ? pattern[i] : '\0'; };
  at += byte(at + 1) == '^' ? 2 : 1;
  for (at += byte(at) == ']'; at < pattern.size(); at++) {
    if (pattern[at] == ']') return at + 1;
    const char kind = byte(at + 1);
    if (pattern[at] != '[' || (kind != ':' && kind != '.' && kind != '=')) continue;
    // Skips a part such as "[:digit:]" so that its "]" doesn't close the list. The increment lands
    // on that "]" and the loop steps over it; an unclosed part shows in the value before the
    // increment.
    at = pattern.find(std::string{kind, ']'}, at + 2);
    if (at++ == none) break;
  }
  return none;
}
