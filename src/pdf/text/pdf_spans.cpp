/*
 * Turns the glyphs of a page into spans, runs in one font, size and direction, and words the note
 * about what the text lacks. For each glyph that isn't a space, show() either extends the open
 * span or begins a new one, which closes the old one into the list. Spaces are only counted until
 * the next such glyph decides whether they separate anything. Statistics on gaps gather along the
 * way; as they are complete only at the end, finish() must come last: it closes the open span and
 * settles which gaps count as borders of cells.
 */
#include "pdf/text/pdf_spans.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdlib>

#include "pdf/file/pdf_doc_state.h"
#include "pdf/text/pdf_accent.h"
#include "pdf/text/pdf_glyphs.h"

namespace {

constexpr size_t span_limit = 1 << 20, span_work = 128;

// All but the widest tenth are narrower.
double usual_limit(std::vector<float> gaps) {
  // With 30 gaps this picks index 26 of the sorted order, so three lie at or above it. The 0.02 on
  // top lets a test with `<` still accept gaps equal to the limit. Without gaps the result is 0,
  // which the spans carry as unknown.
  if (gaps.empty()) return 0;
  const auto limit = gaps.end() - 1 - gaps.size() / 10;
  std::nth_element(gaps.begin(), limit, gaps.end());
  return *limit + 0.02;
}

// Glyphs to spans. Spaces are never glyphs of a span: they wait, and the next gap judges them.
class span_builder_t final : public dovrik_pdf_glyph_sink_t {
 public:
  span_builder_t(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena) : doc_(doc), arena_(arena) {}

  void show(const dovrik_pdf_glyph_t& glyph) override {
    // Spaces count only for text that goes on about where they ended; elsewhere on the page they
    // are dropped before the glyph is judged.
    if (spaces_ && !follows_spaces(glyph)) spaces_ = 0;
    if (glyph.character->is_space) {
      spaces_++;
      space_end_x_ = glyph.x + glyph.width * glyph.dx;
      space_end_y_ = glyph.y + glyph.width * glyph.dy;
      return;
    }
    // extend() and begin() both read `spaces_`, and begin() clears `text_` through close(), so the
    // text is added and the count reset only after them.
    if (!extend(glyph)) begin(glyph);
    text_ += glyph.character->text;
    spaces_ = 0;
    moved_ = false;
  }
  bool add_accent(char32_t mark) override { return dovrik_pdf_add_accent(&text_, mark); }
  void moved() override { moved_ = true; }

  size_t count() const { return spans_.size(); }

  int finish(dovrik_pdf_span_t** out, size_t* count) {
    close();
    if (error_ || spans_.empty()) return error_;
    const double word_gap = usual_limit(std::move(word_gaps_));
    const size_t words = std::count_if(font_gaps_.begin(), font_gaps_.end(),
                                       [&](float gap) { return gap < word_gap; });
    // Where more than half of the gaps at a change of font are as narrow as those between words,
    // the file moves the pen between words too, so a gap without a space says nothing about cells.
    const bool moves_to_words = 2 * words > font_gaps_.size();
    // The two counts belong to the document, not to this builder, so pages read earlier can weigh
    // in here.
    const bool part_cells = doc_->written_spaces > doc_->plain_gaps && !moves_to_words;
    for (dovrik_pdf_span_t& span : spans_) {
      span.page_word_gap = word_gap;
      if (!part_cells) span.is_apart = false, span.cut_count = 0;
    }
    auto* array = static_cast<dovrik_pdf_span_t*>(malloc(spans_.size() * sizeof spans_[0]));
    if (!array) return -ENOMEM;
    std::copy(spans_.begin(), spans_.end(), array);
    *out = array;
    *count = spans_.size();
    return 0;
  }

 private:
  bool follows_spaces(const dovrik_pdf_glyph_t& g) const {
    const auto offset = dovrik_pdf_offset(space_end_x_, space_end_y_, g.dx, g.dy, g.x, g.y);
    return std::abs(offset.across) < g.size / 2 && std::abs(offset.along) < g.size;
  }

  // Printed twice for bold, 27 would read as 2727. A font that gives no widths moves nothing.
  bool repeats_digits(const dovrik_pdf_glyph_t& g, double along) const {
    // The new digit starts less than a tenth of the font size past the start of the last one, so
    // extend() refuses it and it goes to a span of its own.
    return g.width > 0 && along - last_along_ < g.size / 10 &&
           dovrik_pdf_digits_meet(text_, g.character->text);
  }

  // Adds the gap and width of the glyph to the open span, or returns false and leaves the span as
  // it was, since begin() still measures from its end. Before the first glyph `font_` is null, so
  // the comparison of fonts sends that glyph to begin().
  bool extend(const dovrik_pdf_glyph_t& g) {
    const double size = span_.font_size;
    if (g.font != font_ || std::abs(g.size - size) > size / 100 ||
        g.dx * span_.dx + g.dy * span_.dy < 0.999)
      return false;
    const auto offset = dovrik_pdf_offset(span_.x, span_.y, span_.dx, span_.dy, g.x, g.y);
    const double gap = offset.along - span_.width;
    if (std::abs(offset.across) > size / 20 || gap > size || gap < -size ||
        repeats_digits(g, offset.along))
      return false;
    // A font that gives no widths leaves no gaps: there its spaces are all we have.
    if (gap > size * (spaces_ ? dovrik_pdf_least_space : dovrik_pdf_word_gap) ||
        (spaces_ && g.width == 0)) {
      // At size 10 a gap of 1.2 becomes a space if the file wrote one, as 1.2 is above 1.0, but
      // not otherwise, as that takes more than 1.5.
      text_.append(std::max(1, spaces_), ' ');
      if (spaces_) {
        doc_->written_spaces++;
        word_gaps_.push_back(static_cast<float>(gap / size));
      } else {
        doc_->plain_gaps += !moved_ && gap < size / 2;
        // The space is already in `text_`, so the cut points at the text behind it; `width` must
        // still be the old right end here.
        cuts_.push_back({text_.size(), span_.width, offset.along});
      }
    }
    // A glyph may lie wholly before the end of the one it follows; the span must not shrink then.
    span_.width = std::max(span_.width, offset.along + g.width);
    last_along_ = offset.along;
    return true;
  }

  void begin(const dovrik_pdf_glyph_t& g) {
    // This measures from the old span, so it has to run before close() and before `font_` changes.
    if (!text_.empty() && !spaces_ && g.font != font_) {
      const auto offset = dovrik_pdf_offset(span_.x, span_.y, span_.dx, span_.dy, g.x, g.y);
      const double size = std::max(g.size, span_.font_size),
                   gap = (offset.along - span_.width) / size;
      if (std::abs(offset.across) < size / 2 && gap > dovrik_pdf_word_gap && gap < 1)
        font_gaps_.push_back(static_cast<float>(gap));
    }
    close();
    last_along_ = 0;
    font_ = g.font;
    const char*& name = font_names_[font_];
    if (!name && !(name = dovrik_arena_strdup(arena_, font_->name().c_str()))) error_ = -ENOMEM;
    // close() fills in the text and the cuts, finish() the word gap of the page.
    span_ = {nullptr,
             g.x,
             g.y,
             g.size,
             std::max(0.0, g.width),
             g.dx,
             g.dy,
             name,
             font_->flags(g.is_hidden),
             spaces_,
             spaces_ == 0,
             0,
             nullptr,
             0};
  }

  void close() {
    // After an error nothing more is stored, but the buffers are still cleared; finish() reports
    // the error.
    if (!text_.empty() && !error_) {
      span_.text = dovrik_arena_strndup(arena_, text_.data(), text_.size());
      auto* cuts = dovrik_arena_array<dovrik_pdf_cut_t>(arena_, cuts_.size());
      std::copy_n(cuts_.begin(), cuts ? cuts_.size() : 0, cuts);
      span_.cuts = cuts;
      span_.cut_count = cuts_.size();
      if (!span_.text || (!cuts && !cuts_.empty())) error_ = -ENOMEM;
      spans_.push_back(span_);
      if (spans_.size() > span_limit)
        error_ =
            dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "a page has over a million runs of text");
    }
    text_.clear();
    cuts_.clear();
  }

  dovrik_pdf_doc_t* doc_;
  dovrik_arena_t* arena_;
  std::vector<dovrik_pdf_span_t> spans_;
  std::unordered_map<const dovrik_pdf_font_t*, const char*> font_names_;
  dovrik_pdf_span_t span_ = {};  // the open one, with `text_`, `cuts_` and `font_`
  std::string text_;
  double last_along_ = 0;  // where its last glyph starts
  std::vector<dovrik_pdf_cut_t> cuts_;
  // In font sizes: between words with a space, and where the font changes without one.
  std::vector<float> word_gaps_, font_gaps_;
  const dovrik_pdf_font_t* font_ = nullptr;
  bool moved_ = false;  // the pen, since the last glyph
  int32_t spaces_ = 0;
  double space_end_x_ = 0, space_end_y_ = 0;
  int error_ = 0;
};

}  // namespace

int dovrik_pdf_page_spans(dovrik_pdf_doc_t* doc, size_t page_index, dovrik_arena_t* arena,
                          dovrik_pdf_span_t** out_spans, size_t* out_count) {
  if (!doc || !arena || !out_spans || !out_count) return -EINVAL;
  *out_spans = nullptr;
  *out_count = 0;
  span_builder_t builder(doc, arena);
  int rc = dovrik_pdf_page_glyphs(doc, page_index, &builder);
  if (rc == 0) rc = dovrik_pdf_work(doc, span_work * builder.count());
  return rc ? rc : builder.finish(out_spans, out_count);
}

std::string dovrik_pdf_text_note(const dovrik_pdf_doc_t* doc) {
  std::string note;
  const auto add = [&](const char* text) { note.append(note.empty() ? "" : "; ").append(text); };
  const bool is_blank = doc->pages_read && !doc->text_seen;
  if (is_blank && !doc->entries_seen)
    add("the pages hold no text; if they are scans, they need OCR");
  if (is_blank && doc->entries_seen) add("the pages hold no text of their own");
  if (doc->unmapped_seen)
    add("a font does not say what its glyphs mean; they are written as U+FFFD");
  if (doc->entries_seen)
    add("filled form fields and typed notes are left out; pdfinfo and pdf_metadata list the "
        "fields");
  return note;
}
