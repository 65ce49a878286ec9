/*
 * Collects the pictures of a page by a walk through its content and its forms. Scanning a content
 * stream yields the names it draws and the pictures inside it; the named objects are then visited,
 * and a form among them starts the same walk on its own content. One lister carries the results,
 * the visited objects, the work done and the last error through the recursion, so a failure in one
 * place leaves the pictures found elsewhere.
 */
#include "pdf/pictures/pdf_image_list.h"

#include <cerrno>
#include <set>

#include "base/io_interrupt.h"
#include "pdf/file/pdf_content.h"
#include "pdf/file/pdf_doc_state.h"
#include "pdf/file/pdf_object.h"
#include "pdf/file/pdf_page.h"
#include "pdf/file/pdf_stream.h"

namespace {

using ref_t = dovrik_pdf_image_ref_t;
using value_t = dovrik_pdf_value_t;

constexpr int depth_limit = 16;
constexpr size_t picture_limit = 100000;

struct lister_t {
  dovrik_pdf_doc_t* doc;
  std::vector<ref_t> named = {}, in_content = {};
  // Numbers of visited objects. They keep a form that draws itself from recursing, and a picture
  // drawn twice from being listed twice.
  std::set<int32_t> seen = {};
  size_t work = 0;  // bytes of content and of lists of names
  int error = 0;

  // Records a failure and tells whether this call had one; a later success doesn't clear `error`.
  bool fails(int rc) {
    if (rc) error = rc;
    return rc;
  }

  bool must_stop() {
    if (dovrik_is_interrupted()) return fails(-EINTR);
    return (work > dovrik_pdf_stream_limit || named.size() + in_content.size() > picture_limit) &&
           fails(dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "the page asks for too much work"));
  }

  bool is_image(const value_t& object) {
    return dovrik_pdf_dict_get(doc, object, "Subtype").is_name("Image");
  }

  // Returns the names that it draws.
  std::set<std::string> scan(std::string_view bytes, const value_t& resources) {
    std::set<std::string> drawn;
    if (fails(dovrik_pdf_work(doc, bytes.size()))) return drawn;
    dovrik_pdf_content_t content(bytes);
    while (content.next()) {
      if (content.op == "Do" && content.count) drawn.insert(dovrik_pdf_name(content.operands[0]));
      if (content.op != "BI") continue;
      if (must_stop()) break;
      // The header and the data are copied, since the content of a form is a local buffer of
      // visit(). The brackets make the header a dictionary that dict() can return.
      in_content.push_back({ref_t::in_content,
                            {},
                            resources,
                            "<<" + std::string(content.operands[0].text) + ">>",
                            std::string(content.picture)});
    }
    if (content.cut_short)
      fails(dovrik_pdf_fail(DOVRIK_ERR_PDF_STREAM, "a picture in the content has no end"));
    return drawn;
  }

  void visit(const value_t& object, const value_t& callers_resources, int depth) {
    if (fails(object.error) || !seen.insert(object.object).second) return;
    if (is_image(object)) {
      named.push_back({ref_t::xobject, object});
      if (const value_t mask = dovrik_pdf_dict_get(doc, object, "SMask"); is_image(mask))
        named.push_back({ref_t::soft_mask, mask});
    } else if (dovrik_pdf_dict_get(doc, object, "Subtype").is_name("Form")) {
      std::string content;
      // Forms on the page itself have depth 0, so 16 levels are read and a form on the next is
      // refused.
      const int rc = depth < depth_limit
                         ? dovrik_pdf_get_stream(doc, object, &content)
                         : dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "forms are nested too deep");
      const value_t own = dovrik_pdf_dict_get(doc, object, "Resources");
      if (!fails(rc)) walk(object, own.is_null() ? callers_resources : own, &content, depth + 1);
    }
  }

  // Without its content, whatever the owner names counts.
  void walk(const value_t& owner, const value_t& resources, const std::string* content, int depth) {
    const std::set<std::string> drawn = scan(content ? *content : std::string_view(), resources);
    const value_t objects = dovrik_pdf_dict_get(doc, resources, "XObject");
    // A dictionary stored within the owner's own object belongs to it alone, so all its names
    // count. One in another object may serve other pages, and there only drawn names do.
    const bool all = !content || objects.object == owner.object;
    fails(objects.error);
    // The list of names counts at each walk, as many forms can share one long list.
    work += (content ? content->size() : 0) + objects.text.size();
    value_t name, object;
    for (dovrik_pdf_items_t items(objects); items.next(&name, &object) && !must_stop();)
      if (all || drawn.contains(dovrik_pdf_name(name)))
        visit(dovrik_pdf_resolve(doc, object), resources, depth);
  }
};

}  // namespace

int dovrik_pdf_page_image_list(dovrik_pdf_doc_t* doc, size_t page_index, std::vector<ref_t>* out) {
  out->clear();
  dovrik_pdf_page_t page;
  if (const int rc = dovrik_pdf_page_load(doc, page_index, &page)) return rc;
  lister_t lister = {doc};
  std::string content;
  // Unreadable content is recorded as an error, but the walk goes on with a null content and takes
  // all the names.
  const bool unread = lister.fails(dovrik_pdf_page_contents(doc, page, &content));
  lister.walk(page.dict, page.resources, unread ? nullptr : &content, 0);
  *out = std::move(lister.named);
  std::move(lister.in_content.begin(), lister.in_content.end(), std::back_inserter(*out));
  return lister.error ? lister.error : dovrik_pdf_work(doc, 0);
}
