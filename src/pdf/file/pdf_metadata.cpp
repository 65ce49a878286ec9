/*
 * Answers questions about an opened document from its Info dictionary, catalog, pages and
 * annotations. The functions that return lists share one path: begin_list checks the arguments and
 * empties the outputs, a list_t gathers records whose strings go straight to the caller's arena,
 * and finish copies the records there and sets the outputs. The walks over bookmarks, fields and
 * destination trees remember which values they have seen, so a circle in the file ends. Values
 * that fail to load look absent to a walk, which is why a spent work budget is asked for once more
 * at the end.
 */
#include "pdf/file/pdf_metadata.h"

#include <algorithm>
#include <cerrno>
#include <unordered_set>

#include "base/io_interrupt.h"
#include "pdf/file/pdf_doc_state.h"
#include "pdf/file/pdf_object.h"
#include "pdf/file/pdf_page.h"
#include "pdf/pdf_encoding.h"

namespace {

using value_t = dovrik_pdf_value_t;

constexpr size_t record_limit = 100000;
constexpr size_t list_byte_limit = size_t{64} << 20;  // one long string may serve many records
// Bounds both the way down through Kids and the way up through Parent.
constexpr int depth_limit = 64;

// Keeps a walk from going round in circles: a loaded value is known by where its text is.
class visited_t {
 public:
  // Addresses identify values because a loaded object's text is copied once and cached; every
  // later lookup returns a view of that same copy.
  bool first_time(const value_t& value) { return seen_.insert(value.text.data()).second; }

 private:
  std::unordered_set<const char*> seen_;
};

// Gathers records on the heap, as their number is not known beforehand, and moves them to the
// arena as one array at the end. A failed copy is remembered, so callers may add records without
// checking and learn of it from finish.
template <class record_t>
class list_t {
 public:
  explicit list_t(dovrik_arena_t* arena) : arena_(arena) {}

  const char* keep(const std::string& text) {
    const char* copy = dovrik_arena_strdup(arena_, text.c_str());
    failed_ |= !copy;
    bytes_ += text.size();
    return copy;
  }
  void add(const record_t& record) { records_.push_back(record); }
  // Tested before the next item is fetched. The two size limits end a list quietly, and the caller
  // still gets what was gathered; a failed copy or an interrupt ends it too, but finish turns
  // those into errors. A record that crosses the byte limit is kept whole.
  bool wants_more() const {
    return !failed_ && records_.size() < record_limit && bytes_ < list_byte_limit &&
           !dovrik_is_interrupted();
  }

  int finish(dovrik_pdf_doc_t* doc, record_t** out, size_t* count) const {
    if (dovrik_is_interrupted()) return -EINTR;
    // Charging 0 units just asks whether the budget is already gone. Without it, a list cut short
    // by failing lookups would pass for a complete one.
    if (const int rc = dovrik_pdf_work(doc, 0)) return rc;
    record_t* array = dovrik_arena_array<record_t>(arena_, records_.size());
    // A null array is no failure when there are no records.
    if (failed_ || (!array && !records_.empty())) return -ENOMEM;
    std::copy(records_.begin(), records_.end(), array);
    *out = array;
    *count = records_.size();
    return 0;
  }

 private:
  dovrik_arena_t* arena_;
  std::vector<record_t> records_;
  size_t bytes_ = 0;
  bool failed_ = false;
};

// The outputs are emptied before the lock is checked, and finish fills them on success alone, so a
// caller sees an empty list after a later error.
template <class record_t>
int begin_list(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena, record_t** out, size_t* count) {
  if (!arena || !out || !count) return -EINVAL;
  *out = nullptr;
  *count = 0;
  return dovrik_pdf_check_unlocked(doc);
}

// The null value stands in for a locked document's dictionary, so the lookups in it find nothing
// and callers need no case of their own.
value_t info_dict(dovrik_pdf_doc_t* doc) {
  return doc->locked() ? value_t{} : dovrik_pdf_dict_get(doc, doc->trailer, "Info");
}

// False when memory runs out.
bool give(dovrik_arena_t* arena, const std::string& text, char** out) {
  // A null output counts as given, and nothing is copied for it.
  return !out || (*out = dovrik_arena_strdup(arena, text.c_str()));
}

bool has_custom_keys(const value_t& info) {
  static constexpr std::string_view standard[] = {"Title",    "Author",       "Subject",
                                                  "Keywords", "Creator",      "Producer",
                                                  "ModDate",  "CreationDate", "Trapped"};
  value_t key, value;
  for (dovrik_pdf_items_t items(info); items.next(&key, &value);)
    if (std::count(std::begin(standard), std::end(standard), dovrik_pdf_name(key)) == 0)
      return true;
  return false;
}

// Looks at the document level alone: the catalog's additional actions, its name trees, its opening
// action and two direct keys. Scripts attached to pages or fields do not count.
bool has_javascript(dovrik_pdf_doc_t* doc) {
  // The dictionary is resolved but the value found is not, so a reference counts as present even
  // if its object can't be loaded.
  const auto has = [&](const value_t& dict, std::string_view key) {
    return !dovrik_pdf_dict_find(dovrik_pdf_resolve(doc, dict), key).is_null();
  };
  value_t event, action;
  for (dovrik_pdf_items_t items(dovrik_pdf_dict_get(doc, doc->catalog, "AA"));
       items.next(&event, &action);)
    if (has(action, "JS")) return true;
  return has(dovrik_pdf_dict_find(doc->catalog, "Names"), "JavaScript") ||
         has(dovrik_pdf_dict_find(doc->catalog, "OpenAction"), "JS") ||
         has(doc->catalog, "JavaScript") || has(doc->catalog, "JS");
}

// The annotation's own URI wins over the one in its action. What comes back may be null or of
// another kind, so callers test is_string.
value_t link_target(dovrik_pdf_doc_t* doc, const value_t& annotation) {
  if (!dovrik_pdf_dict_get(doc, annotation, "Subtype").is_name("Link")) return {};
  const auto own = dovrik_pdf_dict_get(doc, annotation, "URI");
  return own.is_string()
             ? own
             : dovrik_pdf_dict_get(doc, dovrik_pdf_dict_get(doc, annotation, "A"), "URI");
}

// Several choices are joined: [(a)(b)] gives "a, b". The length is tested before a choice is
// added, so the one that crosses 65536 bytes is kept whole and the rest are left out.
std::string field_value(dovrik_pdf_doc_t* doc, const value_t& value) {
  if (value.is_name()) return dovrik_pdf_bytes_to_text(dovrik_pdf_name(value));  // a ticked box
  if (!value.is_array()) return dovrik_pdf_text(doc, value);
  std::string choices;
  value_t choice;
  for (dovrik_pdf_items_t items(value); items.next(&choice) && choices.size() < 65536;)
    choices += (choices.empty() ? "" : ", ") + dovrik_pdf_text(doc, choice);
  return choices;
}

// A field that is shown in several places has its value above them.
bool is_filled(dovrik_pdf_doc_t* doc, value_t field) {
  // Parents that form a circle run into the depth limit, and the field counts as empty.
  for (int depth = 0; depth < depth_limit && field.is_dict(); depth++) {
    const auto value = dovrik_pdf_dict_get(doc, field, "V");
    // The nearest value decides, even an empty one; values further up are then not looked at.
    // "Off" is the state of a box that is not ticked.
    if (!value.is_null()) return !value.is_name("Off") && !field_value(doc, value).empty();
    field = dovrik_pdf_dict_get(doc, field, "Parent");
  }
  return false;
}

// Walks the field tree depth first. Name and type are handed down as arguments, since a child may
// leave its type to its parent and its full name is built from those above it.
struct field_walk_t {
  dovrik_pdf_doc_t* doc;
  list_t<dovrik_pdf_form_field_t> list;
  visited_t visited = {};

  void visit(const value_t& fields, const std::string& prefix, const std::string& type, int depth) {
    // Both the arrays and the fields in them are remembered, as a circle may close through either.
    if (depth > depth_limit || !fields.is_array() || !visited.first_time(fields)) return;
    value_t field;
    for (dovrik_pdf_items_t items(fields); list.wants_more() && items.next(&field);) {
      field = dovrik_pdf_resolve(doc, field);
      if (!field.is_dict() || !visited.first_time(field)) continue;
      const std::string kind = dovrik_pdf_dict_get_name(doc, field, "FT");
      // A field without a type of its own takes over its parent's, which already has the slash.
      const std::string own_type = kind.empty() ? type : "/" + dovrik_pdf_bytes_to_text(kind);
      std::string name = prefix;
      // A field without a partial name adds no record, but its kids are still visited under the
      // parent's name. With "a" above "b", the records are "a" and "a.b". The value is the field's
      // own: unlike the type, it is not inherited here.
      if (const auto partial = dovrik_pdf_dict_get(doc, field, "T"); partial.is_string()) {
        name += (name.empty() ? "" : ".") + dovrik_pdf_text(doc, partial);
        list.add({list.keep(name), list.keep(own_type),
                  list.keep(field_value(doc, dovrik_pdf_dict_get(doc, field, "V")))});
      }
      visit(dovrik_pdf_dict_get(doc, field, "Kids"), name, own_type, depth + 1);
    }
  }
};

// In a dictionary, keys and values count separately, so an entry makes two.
size_t element_count(const value_t& container) {
  size_t count = 0;
  value_t element;
  for (dovrik_pdf_items_t items(container); items.next(&element);) count++;
  return count;
}

}  // namespace

int dovrik_pdf_metadata(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena, char** title, char** author,
                        char** producer, char** creator, char** keywords, char** subject,
                        size_t* page_count) {
  if (!doc || !arena) return -EINVAL;
  const value_t info = info_dict(doc);
  const std::pair<const char*, char**> wanted[] = {{"Title", title},       {"Author", author},
                                                   {"Producer", producer}, {"Creator", creator},
                                                   {"Keywords", keywords}, {"Subject", subject}};
  // When memory runs out, the outputs before the failing one are already set and the later ones
  // untouched.
  for (const auto& [key, out] : wanted)
    if (!give(arena, dovrik_pdf_dict_get_text(doc, info, key), out)) return -ENOMEM;
  if (page_count) *page_count = doc->pages.size();
  return 0;
}

int dovrik_pdf_doc_info(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena, char** version,
                        bool* encrypted, double* width, double* height, int64_t* file_size,
                        char** creation_date, char** mod_date) {
  if (!doc || !arena) return -EINVAL;
  const value_t info = info_dict(doc);
  if (!give(arena, doc->version, version) ||
      !give(arena, dovrik_pdf_dict_get_text(doc, info, "CreationDate"), creation_date) ||
      !give(arena, dovrik_pdf_dict_get_text(doc, info, "ModDate"), mod_date))
    return -ENOMEM;
  dovrik_pdf_page_t page;
  dovrik_pdf_page_load(doc, 0, &page);
  // A box of 0 10 612 802 gives 612 by 792.
  if (width) *width = page.has_box ? page.box[2] - page.box[0] : 0;
  if (height) *height = page.has_box ? page.box[3] - page.box[1] : 0;
  if (encrypted) *encrypted = doc->encrypted;
  if (file_size) *file_size = doc->file_size;
  return 0;
}

int dovrik_pdf_doc_flags(dovrik_pdf_doc_t* doc, dovrik_pdf_doc_flags_t* out) {
  std::string head;
  int rc = out ? dovrik_pdf_check_unlocked(doc) : -EINVAL;
  // The search for "/Linearized" below needs no parsing, just the first 511 bytes of the file.
  // They are read before `out` is touched, so a failed read leaves it as it was.
  if (rc || (rc = dovrik_pdf_read_range(doc, 0, 511, &head))) return rc;
  dovrik_pdf_page_t page;
  dovrik_pdf_page_load(doc, 0, &page);
  // Null without the entry, which makes the three flags read from it false.
  const auto marks = dovrik_pdf_dict_get(doc, doc->catalog, "MarkInfo");
  *out = {.tagged = dovrik_pdf_dict_get(doc, marks, "Marked").is_true(),
          .linearized = head.find("/Linearized") != head.npos,
          .page_rot = page.written_rotation,
          .has_form = dovrik_pdf_dict_get(doc, doc->catalog, "AcroForm").is_dict(),
          .has_javascript = has_javascript(doc),
          .has_custom_metadata = has_custom_keys(info_dict(doc)),
          .has_metadata_stream = !dovrik_pdf_dict_find(doc->catalog, "Metadata").is_null(),
          .user_properties = dovrik_pdf_dict_get(doc, marks, "UserProperties").is_true(),
          .suspects = dovrik_pdf_dict_get(doc, marks, "Suspects").is_true()};
  return 0;
}

int dovrik_pdf_links(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena, dovrik_pdf_link_t** out,
                     size_t* count) {
  if (const int rc = begin_list(doc, arena, out, count)) return rc;
  list_t<dovrik_pdf_link_t> list(arena);
  for (size_t page = 0; page < doc->pages.size(); page++) {
    value_t annotation;
    dovrik_pdf_items_t items(dovrik_pdf_dict_get(doc, doc->pages[page].page, "Annots"));
    while (list.wants_more() && items.next(&annotation)) {
      annotation = dovrik_pdf_resolve(doc, annotation);
      // The record limits don't bite while nothing is added, so the annotations that are no links
      // must cost something too. Many pages may share one long array of them.
      if (const int rc = dovrik_pdf_work(doc, 16)) return rc;
      if (const auto uri = link_target(doc, annotation); uri.is_string())
        list.add({list.keep(dovrik_pdf_bytes_to_text(dovrik_pdf_string(doc, uri))), page});
    }
  }
  return list.finish(doc, out, count);
}

int dovrik_pdf_outlines(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena, dovrik_pdf_outline_t** out,
                        size_t* count) {
  if (const int rc = begin_list(doc, arena, out, count)) return rc;
  // Bookmarks name a page by its object, so this turns object numbers into indexes. Pages without
  // a number are left out, and an object that stands for several pages keeps the first.
  std::unordered_map<int32_t, int32_t> page_of_object;
  for (size_t i = 0; i < doc->pages.size(); i++)
    if (const int32_t object = dovrik_pdf_ref_number(doc->pages[i].page))
      page_of_object.emplace(object, i);

  list_t<dovrik_pdf_outline_t> list(arena);
  visited_t visited;
  const auto root = dovrik_pdf_dict_get(doc, doc->catalog, "Outlines");
  // The stack holds references as written; each is loaded when its turn comes.
  std::vector<std::pair<value_t, int32_t>> stack = {{dovrik_pdf_dict_find(root, "First"), 0}};
  while (!stack.empty() && list.wants_more()) {
    const value_t item = dovrik_pdf_resolve(doc, stack.back().first);
    const int32_t level = stack.back().second;
    stack.pop_back();
    // Items may point back to earlier ones through Next or First; the first visit settles the
    // level.
    if (!item.is_dict() || !visited.first_time(item)) continue;
    // An item without a title is not listed, but its children and followers still are.
    if (const auto title = dovrik_pdf_dict_get(doc, item, "Title"); title.is_string()) {
      value_t target;
      // The first element of a destination array refers to the page. A named destination is no
      // array, so the target stays null, its reference number is 0, and as the map has no key 0
      // the index becomes -1.
      dovrik_pdf_items_t(dovrik_pdf_dict_get(doc, item, "Dest")).next(&target);
      const auto page = page_of_object.find(dovrik_pdf_ref_number(target));
      list.add({list.keep(dovrik_pdf_text(doc, title)), level,
                page == page_of_object.end() ? -1 : page->second});
    }
    // The follower goes in first so that the children come out before it. For A with a child B and
    // a follower C, the order is A at 0, B at 1, C at 0.
    stack.emplace_back(dovrik_pdf_dict_find(item, "Next"), level);
    stack.emplace_back(dovrik_pdf_dict_find(item, "First"), level + 1);
  }
  return list.finish(doc, out, count);
}

int dovrik_pdf_form_fields(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena,
                           dovrik_pdf_form_field_t** out, size_t* count) {
  if (const int rc = begin_list(doc, arena, out, count)) return rc;
  field_walk_t walk = {doc, list_t<dovrik_pdf_form_field_t>(arena)};
  const auto form = dovrik_pdf_dict_get(doc, doc->catalog, "AcroForm");
  walk.visit(dovrik_pdf_dict_get(doc, form, "Fields"), "", "", 0);
  return walk.list.finish(doc, out, count);
}

bool dovrik_pdf_has_entries(dovrik_pdf_doc_t* doc, const value_t& page) {
  value_t annotation;
  // The answer has no room for an error, so a spent budget ends the search with false.
  for (dovrik_pdf_items_t items(dovrik_pdf_dict_get(doc, page, "Annots"));
       items.next(&annotation) && !dovrik_pdf_work(doc, 16);) {
    annotation = dovrik_pdf_resolve(doc, annotation);
    const auto kind = dovrik_pdf_dict_find(annotation, "Subtype");
    // A link holds no writing, and a popup is just the window for another annotation's note.
    if (kind.is_name("Link") || kind.is_name("Popup")) continue;
    if (kind.is_name("Widget") ? is_filled(doc, annotation)
                               : !dovrik_pdf_dict_get_text(doc, annotation, "Contents").empty())
      return true;
  }
  return false;
}

int dovrik_pdf_dest_count(dovrik_pdf_doc_t* doc, size_t* count) {
  if (const int rc = count ? dovrik_pdf_check_unlocked(doc) : -EINVAL) return rc;
  // Old files have a dictionary of them, newer ones a tree of pairs.
  size_t total = element_count(dovrik_pdf_dict_get(doc, doc->catalog, "Dests")) / 2;
  const auto names = dovrik_pdf_dict_get(doc, doc->catalog, "Names");
  // An explicit stack rather than recursion: a deep tree costs heap, not call stack.
  std::vector<value_t> stack = {dovrik_pdf_dict_find(names, "Dests")};
  for (visited_t visited; !stack.empty();) {
    if (dovrik_is_interrupted()) return -EINTR;
    const value_t node = dovrik_pdf_resolve(doc, stack.back());
    stack.pop_back();
    if (!visited.first_time(node)) continue;
    // Names and destinations alternate: [(a) 5 0 R (b) 6 0 R] has four elements and makes two. The
    // array is remembered apart from its node, so one shared by two nodes is counted once.
    if (const auto pairs = dovrik_pdf_dict_get(doc, node, "Names"); visited.first_time(pairs))
      total += element_count(pairs) / 2;
    const auto kids = dovrik_pdf_dict_get(doc, node, "Kids");
    if (!visited.first_time(kids)) continue;
    value_t kid;
    for (dovrik_pdf_items_t items(kids); items.next(&kid);) stack.push_back(kid);
  }
  // Lookups that failed for lack of budget added nothing above, so the total would be too small;
  // report that instead of a count.
  if (const int rc = dovrik_pdf_work(doc, 0)) return rc;
  *count = total;
  return 0;
}
