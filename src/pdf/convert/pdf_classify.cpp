/*
 * Sorts TEXT blocks by rules on their font, their place on the page and their characters. The
 * classifiers try their tests in a fixed order and the first match sets the type; as they touch
 * nothing that is no longer TEXT, a block typed by one is left alone by the other. Grouping works
 * on LIST_ITEM children, so it has to come after the classification that makes them. Both equation
 * functions share one test and differ in how much of the page's top and bottom they rule out.
 * Positions and widths are in points.
 */
#include "pdf/convert/pdf_classify.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <string>

#include "base/split.h"
#include "base/utf8.h"
#include "pdf/text/pdf_text.h"

namespace {

using block_t = dovrik_pdf_block_t;
using enum dovrik_pdf_block_type_t;

constexpr std::string_view blanks = " \t\n\v\f\r";

// ASCII alone: the bytes of a multi-byte UTF-8 character are neither lower nor upper case here.
bool is_lower(char c) {
  return c >= 'a' && c <= 'z';
}

bool is_upper(char c) {
  return c >= 'A' && c <= 'Z';
}

std::string_view trimmed(std::string_view text) {
  return dovrik_trimmed(text, blanks);
}

bool has_any(std::string_view text, std::initializer_list<std::string_view> parts) {
  return std::any_of(parts.begin(), parts.end(),
                     [&](std::string_view part) { return text.find(part) != text.npos; });
}

// Compares the middle of the text with the middle of the page. On a page 612 wide the text's
// middle must lie between 256 and 356.
bool is_centred(double x, double width, double page_width) {
  return std::abs(x + width / 2 - page_width / 2) < 50;
}

// Two ways to pass: large and centred, or all capitals. "USAGE" passes at any size, having five
// capitals and no small letter; "A.B.C." fails for its full stops, and "OK" for having too few
// capitals.
bool is_heading(const block_t& block, std::string_view text, double page_width) {
  if (text.size() >= 100) return false;
  if (block.font_size >= 16 && is_centred(block.x, block.width, page_width)) return true;
  return std::none_of(text.begin(), text.end(), is_lower) && !has_any(text, {"."}) &&
         std::count_if(text.begin(), text.end(), is_upper) > 2;
}

// The first row that matches wins, so the order counts: a text with both "#include" and "import "
// is "c". NULL means that no language was recognised, which is_code takes as a sign against code.
const char* guess_language(std::string_view text) {
  if (has_any(text, {"#include", "int main", "printf"})) return "c";
  if (has_any(text, {"def ", "import ", "print("})) return "python";
  if (has_any(text, {"function ", "const ", "=>"})) return "javascript";
  if (has_any(text, {"public class", "public static void"})) return "java";
  if (has_any(text, {"fn ", "let mut", "impl "})) return "rust";
  return has_any(text, {"$"}) && has_any(text, {"echo", "if ["}) ? "bash" : nullptr;
}

bool is_code(const block_t& block, std::string_view text) {
  // The font settles it whatever the text says. The name is searched for a part, so
  // "CourierNew-Bold" matches too.
  if (block.is_fixed ||
      (block.font_name && has_any(block.font_name, {"Mono", "Courier", "Consolas", "Monaco"})))
    return true;
  // Must come before the tests of the text: a filled paragraph that merely mentions braces and
  // semicolons stays text.
  if (block.is_prose) return false;
  if (has_any(text, {";"}) && has_any(text, {"{"}) && has_any(text, {"}"})) return true;
  // Indented lines alone prove little: every second column has them.
  return block.x > 100 && std::count(text.begin(), text.end(), '\n') > 3 && guess_language(text);
}

// Expects trimmed text, since the line end that closes a block would hide the last quotation mark.
// The size test keeps a single mark from being both the opening and the closing one; the one for
// italics keeps short emphasised phrases out.
bool is_quotation(const block_t& block, std::string_view text) {
  if (text.starts_with('"') && text.ends_with('"')) return text.size() >= 2;
  return text.starts_with('>') || (block.is_italic && text.size() >= 21);
}

// Symbols that has_math_content knows but this table lacks, such as Ω or √, pass into the LaTeX
// unchanged.
constexpr struct {
  char32_t symbol;
  const char* command;
} latex_commands[] = {{U'α', "alpha"},   {U'β', "beta"},    {U'γ', "gamma"},  {U'δ', "delta"},
                      {U'ε', "epsilon"}, {U'θ', "theta"},   {U'λ', "lambda"}, {U'μ', "mu"},
                      {U'π', "pi"},      {U'σ', "sigma"},   {U'φ', "phi"},    {U'ω', "omega"},
                      {U'Γ', "Gamma"},   {U'Δ', "Delta"},   {U'Σ', "Sigma"},  {U'×', "times"},
                      {U'÷', "div"},     {U'±', "pm"},      {U'≤', "leq"},    {U'≥', "geq"},
                      {U'≠', "neq"},     {U'∞', "infty"},   {U'∫', "int"},    {U'∑', "sum"},
                      {U'∏', "prod"},    {U'∂', "partial"}, {U'∇', "nabla"},  {U'∈', "in"},
                      {U'∉', "notin"},   {U'⊂', "subset"},  {U'⊃', "supset"}};

bool has_math_content(std::string_view text) {
  constexpr std::u32string_view symbols = U"∑∏∫∂∇αβγδεθλμπσφωΓΔΘΛΣΦΩ∈∉⊂⊃∪∩≤≥≠≈√∞∝";
  if (text.size() < 2) return false;
  // A hyphen is enough, so "well-known" counts as mathematics here; is_mostly_words later keeps
  // such text from becoming an equation.
  if (text.find_first_of("=+-*/^_") != text.npos) return true;
  // Relies on the decoder taking at least one byte each time, or the loop would not end.
  for (uint32_t c; !text.empty();) {
    text.remove_prefix(dovrik_utf8_decode(text.data(), text.size(), &c));
    if (c >= 0x80 && symbols.find(c) != symbols.npos) return true;
  }
  return false;
}

// A short sentence with a hyphen may well happen to stand in the middle of the page.
bool is_mostly_words(std::string_view text) {
  size_t in_words = 0, run = 0;
  for (const char c : text) {
    // Bytes above ASCII count as letters, so an accent does not break a word into short runs.
    run = is_lower(c) || is_upper(c) || c & 0x80 ? run + 1 : 0;
    // The fourth letter brings in the whole run, each later one itself: "known" adds 5, "the"
    // nothing. "well-known words" has 14 such letters in 16 bytes, and 28 > 16; "a = b + 1" has
    // none.
    in_words += run == 4 ? 4 : run > 4;
  }
  return in_words * 2 > text.size();
}

// `band` is the share of the page at its top and at its bottom where no equation stands.
int math_kind(std::string_view text, double x, double y, double width, double page_width,
              double page_height, double band) {
  if (!has_math_content(text)) return 0;
  // On a page of 612 by 792 with a band of 0.2, the baseline must lie between 158.4 and 633.6 and
  // the width stay below 367.2.
  const bool displayed = y > band * page_height && y < (1 - band) * page_height &&
                         width < 0.6 * page_width && is_centred(x, width, page_width);
  return displayed && !is_mostly_words(text) ? 2 : 1;
}

}  // namespace

// The label and the rest are views into the caller's text, so they last no longer than it does.
// Without a marker the rest is the whole trimmed text.
dovrik_pdf_marker_t dovrik_pdf_list_marker(std::string_view text) {
  text = trimmed(text);
  const auto marker = [&](char kind, size_t length) -> dovrik_pdf_marker_t {
    return {kind, text.substr(0, length), trimmed(text.substr(length))};
  };
  const auto is_at = [&](size_t at, std::string_view set) {
    return at < text.size() && set.find(text[at]) != set.npos;
  };
  // An em space at the start is taken for a bullet; it is three bytes long in UTF-8.
  if (const size_t length = text.starts_with("\u2003") ? 3 : dovrik_pdf_bullet_length(text))
    return marker('-', length);
  // Without a space after it, it is "-v", "1.5" or "e.g.".
  if (is_at(0, "-*+") && is_at(1, blanks)) return marker(text[0], 1);
  const bool letter = !text.empty() && is_lower(text[0]);
  // For "12. count" this is 2, which gives the label "12." and the rest "count". Text of nothing
  // but digits gives npos, and text that starts with neither digit nor small letter gives 0; the
  // range test below turns both away.
  const size_t end = letter ? 1 : text.find_first_not_of("0123456789");
  if (end >= 1 && end <= 9 && is_at(end, ").:") && is_at(end + 1, blanks))
    return marker(letter ? text[0] : '1', end + 1);
  return marker(0, 0);
}

int dovrik_pdf_converter_classify_block(block_t* block, double page_width, double left_margin) {
  if (!block) return -EINVAL;
  if (block->type != TEXT || !block->text) return 0;
  const std::string_view text = block->text;
  const char marker = dovrik_pdf_list_marker(text).kind;
  // Capitals after a dash or bullet remain a list item, but "2) SCOPE" becomes a heading although
  // it has a marker. Fixed-pitch capitals fall through to the code test.
  if (is_heading(*block, text, page_width) && marker != '-' && !block->is_fixed) {
    block->type = SECTION_HEADER;
  } else if (is_code(*block, text)) {
    block->type = CODE;
    block->lang = guess_language(text);
  } else if (marker) {
    block->type = LIST_ITEM;
    block->list_marker = marker;
    // One level for each 20 points beyond the margin: x = 95 with a margin of 50 gives 2.25, so
    // level 2. Clamping before the cast keeps items left of the margin at 0 and far ones within
    // the integer's range.
    block->list_level = static_cast<int32_t>(std::clamp((block->x - left_margin) / 20, 0.0, 1e3));
  } else if (is_quotation(*block, trimmed(text))) {
    block->type = BLOCKQUOTE;
  } else {
    return 0;
  }
  block->confidence = block->type == CODE || block->type == BLOCKQUOTE ? 0.85 : 0.9;
  return 1;
}

int dovrik_pdf_converter_classify_document(dovrik_pdf_converter_document_t* document,
                                           double page_width) {
  if (!document || !document->root) return -EINVAL;
  // Goes no deeper than the direct children of a page, and measures list levels from the default
  // margin.
  for (const block_t* page : document->root->kids())
    for (block_t* block : page->kids()) dovrik_pdf_converter_classify_block(block, page_width);
  return 0;
}

// Rewrites the child array in place. A run of items takes one slot for its group, so the write
// position never passes the block being read. Neighbouring items share a group even if their
// markers differ; the group shows the first one's.
int dovrik_pdf_converter_group_list_items(block_t* parent, dovrik_arena_t* arena) {
  if (!parent || !arena) return -EINVAL;
  size_t kept = 0;
  block_t* group = nullptr;
  for (block_t* block : parent->kids()) {
    if (block->type != LIST_ITEM) {
      parent->children[kept++] = block;
      group = nullptr;
      continue;
    }
    if (!group) {
      if (!(group = dovrik_pdf_block_new(arena, LIST_GROUP, block->page_id))) return -ENOMEM;
      group->list_marker = block->list_marker;
      parent->children[kept++] = group;
    }
    if (const int rc = dovrik_pdf_block_add_child(group, block)) return rc;
  }
  // The slots from here on still hold items that have moved into groups, so the count has to
  // shrink with them.
  parent->child_count = kept;
  return 0;
}

int dovrik_pdf_converter_equation_detect(const dovrik_pdf_text_line_t* line, double page_width,
                                         double page_height) {
  if (!line || !line->text) return 0;
  return math_kind(line->text, line->x, line->y, line->width, page_width, page_height, 0.3);
}

// Unlike dovrik_pdf_converter_classify_block, it answers 0 for NULL, not an error.
int dovrik_pdf_converter_classify_equation_block(block_t* block, double page_width,
                                                 double page_height) {
  if (!block || block->type != TEXT || !block->text) return 0;
  const int kind =
      math_kind(block->text, block->x, block->y, block->width, page_width, page_height, 0.2);
  if (kind) block->type = kind == 2 ? EQUATION : TEXT_INLINE_MATH;
  // Only a displayed equation is rewritten. If memory runs out it keeps its plain text, though its
  // type has changed.
  if (const char* latex =
          kind == 2 ? dovrik_pdf_latex_from_text(trimmed(block->text), block->arena) : nullptr)
    block->text = latex;
  return kind;
}

char* dovrik_pdf_latex_from_text(std::string_view text, dovrik_arena_t* arena) {
  std::string latex;
  for (uint32_t c; !text.empty();) {
    const size_t length = dovrik_utf8_decode(text.data(), text.size(), &c);
    const auto* known = std::find_if(std::begin(latex_commands), std::end(latex_commands),
                                     [&](const auto& row) { return row.symbol == c; });
    // The space after a command keeps it apart from a letter that follows: "αx" becomes "\alpha
    // x".
    if (known == std::end(latex_commands))
      latex += text.substr(0, length);
    else
      latex.append("\\").append(known->command).append(" ");
    text.remove_prefix(length);
  }
  return dovrik_arena_strdup(arena, latex.c_str());
}
