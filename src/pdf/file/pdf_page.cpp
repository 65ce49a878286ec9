/*
 * Lists the pages of a document once and then loads them one at a time by index. The walk of the
 * tree fills doc->nodes with the inheritable values at each inner node, and doc->pages with each
 * leaf and the index of its parent in doc->nodes. Loading a page therefore needs no second walk:
 * it resolves the leaf and lays its own values over those of the parent. The walk has to run
 * first, since an index is checked against doc->pages.
 */
#include "pdf/file/pdf_page.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <unordered_set>

#include "base/io_interrupt.h"
#include "pdf/file/pdf_doc_state.h"
#include "pdf/file/pdf_object.h"
#include "pdf/file/pdf_stream.h"

namespace {

constexpr size_t page_limit = 100000;
constexpr int depth_limit = 64;

// An entry of the node replaces what came from above, except a null one, which counts as absent.
// Values are taken as written, so a reference stays unresolved.
dovrik_pdf_inherited_t inherit(dovrik_pdf_inherited_t values, const dovrik_pdf_value_t& node) {
  dovrik_pdf_value_t key, value;
  for (dovrik_pdf_items_t items(node); items.next(&key, &value);) {
    if (value.is_null()) continue;
    if (key.is_name("Resources")) values.resources = value;
    if (key.is_name("MediaBox")) values.media_box = value;
    if (key.is_name("Rotate")) values.rotate = value;
  }
  return values;
}

struct tree_walk_t {
  dovrik_pdf_doc_t* doc;
  std::unordered_set<const char*> seen;  // arrays of kids, by where their text is

  // /Type decides when it is a name; without one, the presence of /Kids does.
  bool has_kids(const dovrik_pdf_value_t& node) const {
    const auto type = dovrik_pdf_dict_get(doc, node, "Type");
    return type.is_name() ? type.is_name("Pages") : !dovrik_pdf_dict_find(node, "Kids").is_null();
  }

  int visit(const dovrik_pdf_value_t& node, const dovrik_pdf_inherited_t& above, int depth) {
    if (depth > depth_limit)
      return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "the page tree is too deep");
    const auto kids = dovrik_pdf_dict_get(doc, node, "Kids");
    // An array met before is passed over with 0, so a circle in the tree ends and a shared branch
    // is listed once.
    if (!kids.is_array() || !seen.insert(kids.text.data()).second) return kids.error;
    const dovrik_pdf_inherited_t values = inherit(above, node);
    // An index, not a pointer: the visits below append to doc->nodes, which may move its elements.
    const size_t parent = doc->nodes.size();
    doc->nodes.push_back(values);
    dovrik_pdf_value_t kid;
    for (dovrik_pdf_items_t items(kids); items.next(&kid);) {
      if (dovrik_is_interrupted()) return -EINTR;
      if (!kid.is_ref() && !kid.is_dict()) continue;
      const auto dict = dovrik_pdf_resolve(doc, kid);
      if (dict.error == -EINTR || dict.error == -ENOMEM) return dict.error;
      if (const int rc = dovrik_pdf_work(doc, 0)) return rc;
      if (has_kids(dict)) {
        if (const int rc = visit(dict, values, depth + 1)) return rc;
      } else if (doc->pages.size() == page_limit) {
        return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "the file has more than 100,000 pages");
      } else {
        doc->pages.push_back({kid, parent});
      }
    }
    return 0;
  }
};

// All but the resources, which are left as they are written.
int load_geometry(dovrik_pdf_doc_t* doc, size_t index, dovrik_pdf_page_t* page) {
  if (const int rc = dovrik_pdf_check_unlocked(doc)) return rc;
  if (index >= doc->pages.size()) return dovrik_pdf_fail(-EINVAL, "there is no such page");
  page->dict = dovrik_pdf_resolve(doc, doc->pages[index].page);
  if (page->dict.error) return page->dict.error;
  if (!page->dict.is_dict())
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_OBJECT, "object %d is no page", page->dict.object);
  const dovrik_pdf_inherited_t values = inherit(doc->nodes[doc->pages[index].parent], page->dict);
  page->resources = values.resources;
  page->has_box = dovrik_pdf_array_numbers(doc, values.media_box, page->box);
  // The corners may be written in either order: [0 792 612 0] becomes 0 0 612 792.
  for (int i = 0; i < 2; i++)
    if (page->box[i] > page->box[i + 2]) std::swap(page->box[i], page->box[i + 2]);
  const int64_t rotate = dovrik_pdf_integer(dovrik_pdf_resolve(doc, values.rotate), 0);
  page->written_rotation = static_cast<int32_t>(rotate);
  // The remainder of a negative number is negative, hence the added 360: -90 gives 270, and 450
  // gives 90. An angle such as 45 counts as 0.
  page->rotation = rotate % 90 ? 0 : static_cast<int>((rotate % 360 + 360) % 360);
  return 0;
}

}  // namespace

int dovrik_pdf_collect_pages(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& root) {
  return tree_walk_t{doc, {}}.visit(root, {}, 0);
}

int dovrik_pdf_page_load(dovrik_pdf_doc_t* doc, size_t index, dovrik_pdf_page_t* out) {
  dovrik_pdf_page_t page;
  if (const int rc = load_geometry(doc, index, &page)) return rc;
  page.resources = dovrik_pdf_resolve(doc, page.resources);
  if (page.resources.error) return page.resources.error;
  if (!page.resources.is_dict()) page.resources = {};
  *out = page;
  return 0;
}

int dovrik_pdf_page_contents(dovrik_pdf_doc_t* doc, const dovrik_pdf_page_t& page,
                             std::string* out) {
  const auto contents = dovrik_pdf_dict_get(doc, page.dict, "Contents");
  if (!contents.is_null() && !contents.is_array()) return dovrik_pdf_get_stream(doc, contents, out);
  std::string all, piece;
  dovrik_pdf_value_t element;
  for (dovrik_pdf_items_t items(contents); items.next(&element);) {
    if (dovrik_is_interrupted()) return -EINTR;
    if (!element.is_ref()) continue;
    if (const int rc = dovrik_pdf_get_stream(doc, element, &piece)) return rc;
    // Equality is refused too, which leaves room for the line feed added below.
    if (all.size() + piece.size() >= dovrik_pdf_stream_limit)
      return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "a page has more than 256 MiB of content");
    // Without the line feed, the last token of one stream could run into the first of the next.
    if (!all.empty()) all += '\n';
    all += piece;
  }
  *out = std::move(all);
  return 0;
}

int dovrik_pdf_page_mediabox(dovrik_pdf_doc_t* doc, size_t index, double* x0, double* y0,
                             double* x1, double* y1) {
  dovrik_pdf_page_t page;
  if (const int rc = load_geometry(doc, index, &page)) return rc;
  const double* side = page.box;
  for (double* out : {x0, y0, x1, y1}) {
    if (out) *out = *side;
    // Moves on for a skipped output too, so that each of the others gets its own side.
    side++;
  }
  return 0;
}

const char* dovrik_pdf_page_size_name(double width, double height) {
  static constexpr struct {
    double width, height;
    const char* name;
  } sizes[] = {
      {595, 842, " (A4)"},
      {612, 792, " (letter)"},
      {612, 1008, " (legal)"},
      {842, 595, " (A4 landscape)"},
      {792, 612, " (letter landscape)"},
      {1008, 612, " (legal landscape)"},
  };
  // Less than 2 points off in both directions will do, so 595.28 x 841.89 is still A4.
  for (const auto& size : sizes)
    if (std::abs(width - size.width) < 2 && std::abs(height - size.height) < 2) return size.name;
  return "";
}
