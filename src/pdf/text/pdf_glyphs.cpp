/*
 * Runs the drawing operators of a page and of the forms it calls, and hands glyphs with their
 * place, direction, width and size to a sink. dovrik_pdf_page_glyphs loads the page, indexes its
 * resources and starts an interpreter_t on the content; a form runs in a nested one with a copy of
 * the state. All of them share one page_run_t, which adds up the work against the limits and holds
 * back an accent until its letter comes or the line ends. Fonts and names stay in the document's
 * cache for later pages.
 */
#include "pdf/text/pdf_glyphs.h"

#include <cerrno>
#include <cmath>
#include <unordered_set>

#include "base/io_interrupt.h"
#include "pdf/file/pdf_content.h"
#include "pdf/file/pdf_doc_state.h"
#include "pdf/file/pdf_metadata.h"
#include "pdf/file/pdf_page.h"
#include "pdf/file/pdf_stream.h"
#include "pdf/text/pdf_accent.h"

// What the pages of a document share. Dictionaries are known by where their text is.
struct dovrik_pdf_text_cache_t {
  // `font` stays null until select_font first needs it, so fonts that are listed but not used are
  // not loaded.
  struct entry_t {
    dovrik_pdf_value_t value;
    dovrik_pdf_font_t* font = nullptr;
  };
  using names_t = std::unordered_map<std::string, entry_t>;
  // These point into `names`, whose elements stay put as it grows but not when it is cleared, so
  // both maps must be cleared together.
  struct resources_t {
    names_t *fonts, *objects;
  };

  // The keys are addresses, not contents, so the text of a dictionary has to stay in place for as
  // long as the cache is used.
  std::unordered_map<const char*, resources_t> resources;
  std::unordered_map<const char*, names_t> names;
  std::unordered_map<const char*, dovrik_pdf_font_t> fonts;
  std::unordered_set<const char*> silent;  // forms that neither show text nor call a form; pictures
  // Current until Tf selects a font, so that the pointer in state_t is never null.
  dovrik_pdf_font_t no_font;
};

namespace {

using value_t = dovrik_pdf_value_t;
using cache_t = dovrik_pdf_text_cache_t;
using resources_t = cache_t::resources_t;

constexpr int form_depth_limit = 16;
constexpr size_t saved_state_limit = 4096;
constexpr size_t cached_font_limit = 512, cached_resource_limit = 256;

// The limits of one page. Work counts the bytes of each form that runs once more, and each call.
constexpr size_t work_limit = size_t{32} << 20, call_work = 32, glyph_work = 4;
constexpr size_t text_limit = size_t{16} << 20;

struct matrix_t {
  double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;

  // First this, then `m`.
  matrix_t then(const matrix_t& m) const {
    // Doubling and then moving by 10 gives e = 10, while moving first gives 20, so the order
    // matters.
    return {a * m.a + b * m.c, a * m.b + b * m.d,       c * m.a + d * m.c,
            c * m.b + d * m.d, e * m.a + f * m.c + m.e, e * m.b + f * m.d + m.f};
  }
  void move(double x, double y) {
    e += a * x + c * y;
    f += b * x + d * y;
  }
};

matrix_t page_matrix(const dovrik_pdf_page_t& page) {
  const double x0 = page.box[0], y0 = page.box[1], x1 = page.box[2], y1 = page.box[3];
  // A box of 600 by 800 becomes 800 wide and 600 high, and its corner 0 0 goes to 0 600, the upper
  // left.
  if (page.rotation == 90) return {0, -1, 1, 0, -y0, x1};
  if (page.rotation == 180) return {-1, 0, 0, -1, x1, y1};
  if (page.rotation == 270) return {0, 1, -1, 0, y1, -x0};
  return {1, 0, 0, 1, -x0, -y0};
}

// What q saves and Q restores.
struct state_t {
  matrix_t matrix;
  dovrik_pdf_font_t* font;
  double size = 12, char_spacing = 0, word_spacing = 0, stretch = 1, leading = 0, rise = 0;
  bool is_hidden = false;
};

struct form_t {
  std::string content;
  matrix_t matrix;
  value_t resources;
};

// What all content of one page shares.
struct page_run_t {
  dovrik_pdf_doc_t* doc;
  cache_t& cache;
  dovrik_pdf_glyph_sink_t* sink;
  std::unordered_map<const char*, form_t> forms = {};
  size_t form_bytes = 0, work = 0, text_bytes = 0, steps = 0;
  std::string string = {};
  // The glyph shown last, of which only the place counts, and an accent that waits for its letter.
  dovrik_pdf_glyph_t last = {}, accent = {};
  dovrik_pdf_char_t accent_character = {};

  static bool is_over(const dovrik_pdf_glyph_t& accent, const dovrik_pdf_glyph_t& letter) {
    const auto centre = dovrik_pdf_offset(letter.x, letter.y, letter.dx, letter.dy,
                                          accent.x + accent.width * accent.dx / 2,
                                          accent.y + accent.width * accent.dy / 2);
    return centre.along > 0 && centre.along < letter.width && std::abs(centre.across) < letter.size;
  }

  void show(const dovrik_pdf_glyph_t& glyph) {
    if (glyph.character->accent || accent_character.accent) [[unlikely]]
      return show_accented(glyph);
    last = glyph;
    if (glyph.character->is_space) last.width = 0;  // it takes no accent
    sink->show(glyph);
  }

  void show_accented(dovrik_pdf_glyph_t glyph) {
    // A copy, since the font's own character must stay without the accent. It lives only for this
    // call, so the sink may use the pointer only during show, and the one left in `last` must not
    // be followed.
    dovrik_pdf_char_t joined = *glyph.character;
    if (accent_character.accent && is_over(accent, glyph) &&
        dovrik_pdf_add_accent(&joined.text, accent_character.accent)) {
      accent_character.accent = 0;
      glyph.character = &joined;
    }
    // After a join nothing waits any more; otherwise the old accent goes to the sink by itself,
    // before this glyph.
    end_accent();
    if (!joined.accent) {
      last = glyph;
      sink->show(glyph);
    } else if (!is_over(glyph, last) || !sink->add_accent(joined.accent)) {
      // An accent drawn after its letter was offered to the sink in the condition above. This one
      // waits for the next glyph, and its character moves to a member because `joined` ends here.
      accent_character = std::move(joined);
      accent = glyph;
      accent.character = &accent_character;
    }
  }

  // No letter has come for it.
  void end_accent() {
    if (accent_character.accent) sink->show(last = accent);
    accent_character.accent = 0;
  }

  int index_names(const value_t& dict, cache_t::names_t** out) {
    if (dict.error) return dict.error;
    // An address seen before is not parsed again. If a name occurs twice, its first entry stays,
    // as emplace replaces nothing.
    const auto [known, is_new] = cache.names.try_emplace(dict.text.data());
    value_t key, value;
    for (dovrik_pdf_items_t items(dict); is_new && items.next(&key, &value);)
      known->second.emplace(dovrik_pdf_name(key), cache_t::entry_t{value});
    *out = &known->second;
    return is_new ? dovrik_pdf_spend(doc, dict.text.size()) : 0;
  }

  int index_resources(const value_t& dict, resources_t* out) {
    if (const auto known = cache.resources.find(dict.text.data()); known != cache.resources.end())
      return *out = known->second, 0;
    int rc = index_names(dovrik_pdf_dict_get(doc, dict, "Font"), &out->fonts);
    if (rc || (rc = index_names(dovrik_pdf_dict_get(doc, dict, "XObject"), &out->objects)))
      return rc;
    cache.resources.emplace(dict.text.data(), *out);
    return 0;
  }

  int load_font(cache_t::entry_t* entry) {
    const value_t dict = dovrik_pdf_resolve(doc, entry->value);
    const auto [known, is_new] = cache.fonts.try_emplace(dict.text.data());
    const int rc = is_new ? known->second.load(doc, dict) : 0;
    // Otherwise a later use would take the font that failed to load for a good one.
    if (rc) cache.fonts.erase(known);
    entry->font = rc ? nullptr : &known->second;
    return rc;
  }

  int load_form(const value_t& dict, form_t* form) {
    if (const int rc = dovrik_pdf_get_stream(doc, dict, &form->content)) return rc;
    // Counts each form once, when it is loaded; running it again counts as work in call_form.
    if ((form_bytes += form->content.size()) > dovrik_pdf_stream_limit)
      return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "a page has more than 256 MiB of forms");
    double m[6];
    if (dovrik_pdf_array_numbers(doc, dovrik_pdf_dict_get(doc, dict, "Matrix"), m))
      form->matrix = {m[0], m[1], m[2], m[3], m[4], m[5]};
    form->resources = dovrik_pdf_dict_get(doc, dict, "Resources");
    return form->resources.error;
  }
};

// Packs an operator into a number for the switch: "Tj" is 0x54 | 0x6a << 8 = 0x6a54. Longer ones
// give 0, which no case has.
constexpr int op_code(std::string_view op) {
  return op.size() == 1 ? op[0] & 0xff : op.size() == 2 ? (op[0] & 0xff) | (op[1] & 0xff) << 8 : 0;
}

// Runs the content of the page or of one form.
class interpreter_t {
 public:
  interpreter_t(page_run_t& page, std::string_view content, const resources_t& resources,
                const state_t& state, int depth)
      : page_(page),
        content_(content),
        length_(content.size()),
        resources_(resources),
        state_(state),
        depth_(depth) {}

  int run() {
    if (const int rc = dovrik_pdf_work(page_.doc, call_work + length_)) return rc;
    while (content_.next()) {
      if (page_.steps++ % 4096 == 0 && dovrik_is_interrupted()) return -EINTR;
      if (const int rc = step()) return rc;
    }
    if (!content_.cut_short) return 0;
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_STREAM, "an inline picture has no end");
  }
  bool silent() const { return silent_; }

 private:
  // Operands count from the operator backward.
  const value_t& operand(size_t back) const {
    static constexpr value_t none;
    return back < content_.count ? content_.operands[content_.count - 1 - back] : none;
  }
  double number(size_t back, double fallback = 0) const {
    return dovrik_pdf_number(operand(back), fallback);
  }
  matrix_t matrix_operand(const matrix_t& fallback) const {
    if (content_.count < 6) return fallback;
    return {number(5), number(4), number(3), number(2), number(1), number(0)};
  }

  int step() {
    switch (op_code(content_.op)) {
      // clang-format off
      case op_code("q"): save(); break;
      case op_code("Q"): restore(); break;
      case op_code("cm"): state_.matrix = matrix_operand({}).then(state_.matrix); break;
      case op_code("BT"): start_line({}); break;
      case op_code("ET"): end_line(); break;
      case op_code("Tc"): state_.char_spacing = number(0, state_.char_spacing); break;
      case op_code("Tw"): state_.word_spacing = number(0, state_.word_spacing); break;
      case op_code("Tz"): state_.stretch = number(0, state_.stretch * 100) / 100; break;
      case op_code("TL"): state_.leading = number(0, state_.leading); break;
      case op_code("Tr"): state_.is_hidden = number(0) == 3; break;
      case op_code("Ts"): state_.rise = number(0, state_.rise); break;
      case op_code("Tm"): start_line(matrix_operand(line_)); break;
      case op_code("T*"): move_line(0, -state_.leading); break;
      case op_code("TD"): state_.leading = -number(0, -state_.leading); [[fallthrough]];
      case op_code("Td"): if (content_.count >= 2) move_line(number(1), number(0)); break;
      case op_code("\""): set_spacings(); [[fallthrough]];
      case op_code("'"): move_line(0, -state_.leading); end_line(); [[fallthrough]];
      case op_code("Tj"):
      case op_code("TJ"): return show(operand(0));
      case op_code("Tf"): return select_font();
      case op_code("Do"): return call_form();
        // clang-format on
    }
    return 0;
  }

  void save() {
    // Beyond the limit q is only counted, and Q first takes back what was counted, so each Q still
    // meets its own q.
    if (saved_.size() < saved_state_limit)
      saved_.push_back(state_);
    else
      unsaved_++;
  }
  void restore() {
    if (unsaved_) {
      unsaved_--;
    } else if (!saved_.empty()) {
      state_ = saved_.back();
      saved_.pop_back();
    }
  }
  void set_spacings() {
    state_.word_spacing = number(2, state_.word_spacing);
    state_.char_spacing = number(1, state_.char_spacing);
  }
  void end_line() {
    page_.end_accent();
    page_.sink->ended_line();
  }
  void start_line(const matrix_t& matrix) {
    // Td and T* count from the start of the line, not from the pen, so both are kept.
    pen_ = line_ = matrix;
    page_.sink->moved();
  }
  void move_line(double x, double y) {
    line_.move(x, y);
    start_line(line_);
  }

  // A name that the resources don't have leaves the font as it is.
  int select_font() {
    state_.size = number(0, state_.size);
    const auto entry = resources_.fonts->find(dovrik_pdf_name(operand(1)));
    if (entry == resources_.fonts->end()) return 0;
    if (!entry->second.font)
      if (const int rc = page_.load_font(&entry->second)) return rc;
    state_.font = entry->second.font;
    return 0;
  }

  int call_form() {
    // Set before anything can return early. A form whose calls are cut off at the depth limit
    // would otherwise be remembered as silent for later pages too, though from a shallower place
    // it may show text.
    silent_ = false;
    const auto entry = resources_.objects->find(dovrik_pdf_name(operand(0)));
    if (entry == resources_.objects->end() || depth_ == form_depth_limit) return 0;
    value_t dict = entry->second.value;
    if (dict.is_ref() && (dict = dovrik_pdf_resolve(page_.doc, dict)).error) return dict.error;
    entry->second.value = dict;
    if (page_.cache.silent.contains(dict.text.data())) return 0;
    const auto [known, is_new] = page_.forms.try_emplace(dict.text.data());
    if (is_new && !dovrik_pdf_dict_get(page_.doc, dict, "Subtype").is_name("Form")) {
      page_.cache.silent.insert(dict.text.data());
      return 0;
    }
    // Inner calls may add forms, but unordered_map leaves its elements in place, so the content
    // stays put while it runs.
    form_t& form = known->second;
    if (const int rc = is_new ? page_.load_form(dict, &form) : 0) return rc;
    // The first call costs 32, each repeat 32 and the form's size. A form of 1 MiB that shows text
    // thus passes for 32 calls and fails at the 33rd.
    if ((page_.work += call_work + (is_new ? 0 : form.content.size())) > work_limit)
      return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED,
                             "the forms of a page call each other too often");

    resources_t resources = resources_;
    if (form.resources.is_dict())
      if (const int rc = page_.index_resources(form.resources, &resources)) return rc;
    // A copy: what the form changes ends with it. Its own matrix applies before the caller's.
    state_t state = state_;
    state.matrix = form.matrix.then(state_.matrix);
    interpreter_t inner(page_, form.content, resources, state, depth_ + 1);
    const int rc = inner.run();
    // A run that failed may not have reached the operators that show text.
    if (rc == 0 && inner.silent()) page_.cache.silent.insert(dict.text.data());
    return rc;
  }

  // `run` is the text matrix times the page's at the start of the operator; the pen goes along one
  // of its axes, `at` units far.
  struct stroke_t {
    matrix_t run;
    double step_x, step_y;  // on the page, for one unit of `at`
    double scale;           // of a glyph's width
    dovrik_pdf_glyph_t glyph;
    double at = 0;
  };

  stroke_t begin_stroke() const {
    stroke_t s = {};
    s.run = pen_.then(state_.matrix);
    s.run.move(0, state_.rise);
    const bool vertical = state_.font->vertical();
    // Vertical writing goes down the y axis, and the stretch applies to the x axis only.
    s.step_x = vertical ? -s.run.c : s.run.a * state_.stretch;
    s.step_y = vertical ? -s.run.d : s.run.b * state_.stretch;
    const double step = std::sqrt(s.step_x * s.step_x + s.step_y * s.step_y);
    // With a negative size `at` runs backward, so the direction is turned while the width keeps
    // its sign.
    const double sign = state_.size < 0 ? -1 : 1;
    s.scale = step * std::abs(state_.size);
    s.glyph.font = state_.font;
    s.glyph.is_hidden = state_.is_hidden;
    s.glyph.dx = step > 0 ? sign * s.step_x / step : 1;
    s.glyph.dy = step > 0 ? sign * s.step_y / step : 0;
    // The height at right angles to the baseline, so that a slant adds nothing.
    const double up_x = vertical ? s.run.a : s.run.c, up_y = vertical ? s.run.b : s.run.d;
    // With size 10 and a matrix of a = 1, b = 0, c = 0.3, d = 1 this is 10 times em(), where the
    // length of the up vector would give 10.44.
    s.glyph.size =
        std::abs(state_.size * (up_y * s.glyph.dx - up_x * s.glyph.dy)) * state_.font->em();
    // Written so that NaN fails the test too and gets 12.
    if (!(s.glyph.size > 1e-6)) s.glyph.size = 12;
    return s;
  }

  void show_string(const value_t& string, stroke_t& s) {
    page_.string.clear();
    dovrik_pdf_parse_string(string, &page_.string);
    const double sign = state_.font->vertical() ? -1 : 1;
    for (std::string_view rest = page_.string; !rest.empty() && page_.text_bytes <= text_limit;) {
      const char* code = rest.data();
      const dovrik_pdf_char_t& character = state_.font->take(&rest);
      s.glyph.character = &character;
      s.glyph.x = s.run.e + s.at * s.step_x;
      s.glyph.y = s.run.f + s.at * s.step_y;
      s.glyph.width = character.width * s.scale;
      // What overflows is nowhere; later steps sort by these numbers.
      const bool placed =
          std::abs(s.glyph.x) + std::abs(s.glyph.y) + std::abs(s.glyph.width) + s.glyph.size < 1e30;
      if (placed && (character.is_space || !character.text.empty())) page_.show(s.glyph);
      // Codes without text count too, so a long string of them also reaches the limit.
      page_.text_bytes += std::max<size_t>(1, character.text.size());
      page_.doc->text_seen |= !character.text.empty();
      page_.doc->unmapped_seen |= character.unmapped;
      // Word spacing belongs to a code of the single byte 32, not to a longer code that begins
      // with it.
      const bool word_ends = *code == ' ' && rest.data() == code + 1;
      // Spacing is counted up the y axis and `at` down, hence the sign in vertical writing. At
      // size 10, a horizontal character 0.5 wide with a spacing of 1 adds 6.
      s.at += character.width * state_.size +
              sign * (state_.char_spacing + (word_ends ? state_.word_spacing : 0));
    }
  }

  int show(const value_t& shown) {
    silent_ = false;
    stroke_t stroke = begin_stroke();
    const bool vertical = state_.font->vertical();
    if (shown.is_string()) show_string(shown, stroke);
    value_t element;
    for (dovrik_pdf_items_t items(shown, false); items.next(&element);) {
      if (element.is_string()) show_string(element, stroke);
      // At size 12, -250 moves the pen on by 3 in horizontal text.
      if (element.is_number())
        stroke.at += dovrik_pdf_number(element) * state_.size * (vertical ? 0.001 : -0.001);
    }
    // `at` has no stretch in it, so the stretch is applied here, as step_x does for the glyphs.
    // The pen moves within its own matrix, without the rise.
    pen_.move(vertical ? 0 : stroke.at * state_.stretch, vertical ? -stroke.at : 0);
    if (page_.text_bytes <= text_limit) return 0;
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "a page has more than 16 MiB of text");
  }

  page_run_t& page_;
  dovrik_pdf_content_t content_;
  size_t length_;
  resources_t resources_;
  state_t state_;
  int depth_;
  // Each run has its own, so Q in a form cannot bring back a state of its caller.
  std::vector<state_t> saved_;
  size_t unsaved_ = 0;
  matrix_t line_, pen_;  // the start of the line, and where the next glyph goes
  bool silent_ = true;
};

// Called before a page takes pointers into the cache, as either cut would leave them dangling. The
// fonts go only with the whole cache, because entries in `names` point to them.
cache_t& trimmed_cache(dovrik_pdf_doc_t* doc) {
  if (!doc->text_cache || doc->text_cache->fonts.size() > cached_font_limit)
    doc->text_cache = std::make_shared<cache_t>();
  cache_t& cache = *doc->text_cache;
  if (cache.resources.size() > cached_resource_limit) {
    cache.resources.clear();
    cache.names.clear();
  }
  return cache;
}

}  // namespace

int dovrik_pdf_page_glyphs(dovrik_pdf_doc_t* doc, size_t page_index,
                           dovrik_pdf_glyph_sink_t* sink) {
  if (dovrik_is_interrupted()) return -EINTR;
  dovrik_pdf_page_t page;
  std::string content;
  int rc = dovrik_pdf_page_load(doc, page_index, &page);
  if (rc || (rc = dovrik_pdf_page_contents(doc, page, &content))) return rc;
  page_run_t run = {doc, trimmed_cache(doc), sink};
  resources_t resources;
  if ((rc = run.index_resources(page.resources, &resources))) return rc;
  doc->pages_read++;
  doc->entries_seen = doc->entries_seen || dovrik_pdf_has_entries(doc, page.dict);
  rc = interpreter_t(run, content, resources, {page_matrix(page), &run.cache.no_font}, 0).run();
  // Also after a failure, so that the sink still gets an accent that was waiting.
  run.end_accent();
  return rc ? rc : dovrik_pdf_work(doc, glyph_work * run.text_bytes);
}
