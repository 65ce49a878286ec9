/*
 * Loads indirect objects on demand and follows references to them. The lookup helpers go through
 * dovrik_pdf_resolve to dovrik_pdf_get_object, which answers from the document's cache or loads by
 * the cross-reference table, either from the file or out of a decoded object stream. Loaded text
 * is copied into the document's arena, so values don't depend on the buffers they were parsed
 * from. Two counters in the document, one for bytes and one for work, only grow and cut off a file
 * that costs too much for its size. Failed lookups travel as values that carry an error code.
 */
#include "pdf/file/pdf_object.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "pdf/file/pdf_crypt.h"
#include "pdf/file/pdf_doc_state.h"
#include "pdf/file/pdf_stream.h"
#include "pdf/pdf_encoding.h"

namespace {

using entry_t = dovrik_pdf_xref_entry_t;

constexpr size_t object_limit = size_t{64} << 20;
constexpr size_t recent_stream_limit = 16;
constexpr int chain_limit = 32;

// False when `text` ends before it shows where the object does; `whole` says that no more follows.
bool parse_object(std::string_view text, bool whole, dovrik_pdf_loaded_t* out) {
  std::string_view rest = text;
  dovrik_pdf_value_t after;
  dovrik_pdf_parse_value(&rest, &out->value);
  // The token after the value tells a stream's dictionary from a plain one.
  dovrik_pdf_parse_value(&rest, &after);
  // With so little left, the value, the word after it or the line end may have been cut off by the
  // read; the caller comes back with more text.
  if (!whole && rest.size() < 32) return false;
  if (out->value.kind == dovrik_pdf_kind_t::keyword) out->value = {};  // "obj endobj"
  if (!out->value.is_dict() || !after.is_keyword("stream")) return true;
  // Up to seven blanks between "stream" and its line end are tolerated. Without a line end after
  // them they are taken as data.
  const size_t line_end = rest.find_first_not_of(' ');
  if (line_end < 8 && (rest[line_end] == '\r' || rest[line_end] == '\n'))
    rest.remove_prefix(line_end);
  // Takes CR LF, a lone LF or a lone CR as one line end, so the data begins right behind it.
  if (rest.starts_with('\r')) rest.remove_prefix(1);
  if (rest.starts_with('\n')) rest.remove_prefix(1);
  // Counted from the start of `text`; dovrik_pdf_read_object_at turns it into a file offset.
  out->stream_offset = rest.data() - text.data();
  return true;
}

// The data opens with pairs of object number and offset, the offsets counted from First. With
// First 10, the index "11 0 12 40" gives the starts 10 and 50. The object numbers are read past,
// as objects are picked by position. `out` is filled on success alone.
int decode_object_stream(dovrik_pdf_doc_t* doc, int32_t number, dovrik_pdf_object_stream_t* out) {
  const auto dict = dovrik_pdf_get_object(doc, number);
  std::string data;
  int rc = dovrik_pdf_get_stream(doc, dict, &data);
  if (rc || (rc = dovrik_pdf_spend(doc, data.size()))) return rc;
  const int64_t count = dovrik_pdf_dict_get_int(doc, dict, "N");
  const int64_t first = dovrik_pdf_dict_get_int(doc, dict, "First");
  const int64_t size = static_cast<int64_t>(data.size());
  std::vector<size_t> starts;
  // A stream can't hold more objects than the table has entries, so a larger count is taken as
  // damage before the index is read.
  if (first >= 0 && first <= size && count <= std::ssize(doc->xref)) {
    std::string_view index(data.data(), first);
    int64_t object, offset;
    while (std::ssize(starts) < count && dovrik_pdf_parse_uint(&index, &object) &&
           dovrik_pdf_parse_uint(&index, &offset) && offset <= size - first)
      starts.push_back(first + offset);
  }
  if (count < 1 || std::ssize(starts) != count)
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_OBJECT, "object stream %d has a damaged index", number);
  out->data = std::move(data);
  out->starts = std::move(starts);
  return 0;
}

// Only the latest few stay in memory, and those that were needed again: none is decoded thrice.
int load_object_stream(dovrik_pdf_doc_t* doc, int32_t number,
                       const dovrik_pdf_object_stream_t** out) {
  dovrik_pdf_object_stream_t& stream = doc->object_streams[number];
  *out = &stream;
  // A decoded stream has at least one start, so none means that it was not decoded yet, failed or
  // was dropped.
  if (!stream.starts.empty()) return 0;
  // Decoding one stream may need an object from another, such as its length, so one nested load is
  // allowed. A third is taken for a circle.
  if (doc->loading_depth > 1)
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_OBJECT, "object stream %d needs itself", number);
  doc->loading_depth++;
  const int rc = decode_object_stream(doc, number, &stream);
  doc->loading_depth--;
  // A stream that had been dropped stays for good now: it does not enter the list again, so
  // nothing evicts it.
  if (rc || stream.dropped) return rc;
  auto& recent = doc->recent_streams;
  // A nested load may have entered the same number; it must stand in the list once.
  std::erase(recent, number);
  // The front is the stream decoded longest ago, not the one unused longest, as a hit returns
  // above without touching the list.
  if (recent.size() == recent_stream_limit) {
    dovrik_pdf_object_stream_t& oldest = doc->object_streams[recent.front()];
    // Swapping with an empty string gives the memory back, which clear() need not do. Objects
    // already loaded from the stream have their own copies.
    std::string().swap(oldest.data);
    std::vector<size_t>().swap(oldest.starts);
    oldest.dropped = true;
    recent.erase(recent.begin());
  }
  recent.push_back(number);
  return 0;
}

int load_compressed(dovrik_pdf_doc_t* doc, int32_t number, entry_t entry,
                    dovrik_pdf_loaded_t* out) {
  if (const int rc = dovrik_pdf_check_unlocked(doc)) return rc;
  const dovrik_pdf_object_stream_t* stream = nullptr;
  // For a compressed object, the place is the number of its stream. That stream must lie plainly
  // in the file, never in another stream.
  if (entry.place < std::ssize(doc->xref) && doc->xref[entry.place].kind == entry_t::plain)
    if (const int rc = load_object_stream(doc, static_cast<int32_t>(entry.place), &stream))
      return rc;
  if (!stream || entry.index >= stream->starts.size())
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_OBJECT, "object %d is not in its object stream", number);
  const size_t start = stream->starts[entry.index];
  // An object ends where the next one starts: with starts 10 and 50, the first has 40 bytes. For
  // the last one, or when the offsets don't rise, the text runs to the end of the data.
  const size_t next = entry.index + 1 < stream->starts.size() ? stream->starts[entry.index + 1] : 0;
  std::string_view text =
      std::string_view(stream->data).substr(start, next > start ? next - start : text.npos);
  // With offsets that don't rise, many objects could each span nearly the whole stream, so each
  // one pays for its span.
  if (const int rc = dovrik_pdf_spend(doc, text.size())) return rc;
  dovrik_pdf_parse_value(&text, &out->value);
  out->value.object = number;
  out->value = dovrik_pdf_keep(doc, out->value);
  return out->value.error;
}

int load(dovrik_pdf_doc_t* doc, int32_t number, dovrik_pdf_loaded_t* out) {
  const entry_t entry =
      number > 0 && number < std::ssize(doc->xref) ? doc->xref[number] : entry_t{};
  if (entry.kind == entry_t::compressed) return load_compressed(doc, number, entry, out);
  if (entry.kind != entry_t::plain)
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_OBJECT, "object %d is missing", number);
  const int rc = dovrik_pdf_read_object_at(doc, entry.place, out);
  // The number written at the offset must be the one asked for; landing on another object is as
  // wrong as landing on none.
  if (rc == DOVRIK_ERR_PDF_OBJECT || (rc == 0 && out->value.object != number))
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_OBJECT, "object %d is not where the cross-reference says",
                           number);
  return rc;
}

}  // namespace

int dovrik_pdf_read_range(dovrik_pdf_doc_t* doc, int64_t offset, size_t len, std::string* out) {
  // An offset outside the file reads as an empty range, not as an error, and a length is cut at
  // the end: 1024 bytes from 900 in a file of 1000 give 100.
  if (offset < 0 || offset > doc->file_size) offset = doc->file_size;
  len = std::min<uint64_t>(len, doc->file_size - offset);
  if (doc->memory.data()) {
    out->assign(doc->memory.substr(offset, len));
    return 0;
  }
  out->resize(len);
  for (size_t done = 0; done < len;) {
    // A short read or an interrupted call goes round again for the rest.
    const ssize_t got = pread(doc->file.get(), out->data() + done, len - done, offset + done);
    if (got < 0 && errno != EINTR) return dovrik_pdf_fail(-errno, "%s", strerror(errno));
    // The range was cut to the known size, so an early end means that the file has changed.
    if (got == 0)
      return dovrik_pdf_fail(DOVRIK_ERR_PDF_TRUNCATED, "the file shrank while it was read");
    if (got > 0) done += got;
  }
  return 0;
}

// Charges bytes read or decoded. The sum never falls, so once it is over the limit every later
// call fails as well, even one for 0 bytes.
int dovrik_pdf_spend(dovrik_pdf_doc_t* doc, size_t bytes) {
  doc->spent += bytes;
  if (doc->spent <= dovrik_pdf_stream_limit + 64 * static_cast<uint64_t>(doc->file_size)) return 0;
  return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED,
                         "the file's objects are too large for its size");
}

int dovrik_pdf_work(dovrik_pdf_doc_t* doc, size_t units) {
  doc->worked += units;
  // A file of 1 MiB may use 512 Mi + 128 Mi = 640 Mi units.
  if (doc->worked <= (uint64_t{512} << 20) + 128 * static_cast<uint64_t>(doc->file_size)) return 0;
  return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED,
                         "the file asks for too much work for its size; try fewer pages");
}

// Moves a value's text into the document's arena; needed before the buffer it was parsed from goes
// away. The extra byte means that even an empty text asks for a piece of its own.
dovrik_pdf_value_t dovrik_pdf_keep(dovrik_pdf_doc_t* doc, dovrik_pdf_value_t value) {
  auto* copy = static_cast<char*>(dovrik_arena_push(doc->texts, value.text.size() + 1));
  if (!copy) return dovrik_pdf_failed(-ENOMEM);
  value.text = {copy, value.text.copy(copy, value.text.size())};
  return value;
}

int dovrik_pdf_read_object_at(dovrik_pdf_doc_t* doc, int64_t offset, dovrik_pdf_loaded_t* out) {
  std::string bytes;
  // Most objects are small, so the read starts at 1 KiB and grows fourfold, up to exactly 64 MiB,
  // until the object's end is in sight.
  for (size_t len = 1024; len <= object_limit; len *= 4) {
    int rc = dovrik_pdf_read_range(doc, offset, len, &bytes);
    if (rc || (rc = dovrik_pdf_spend(doc, bytes.size()))) return rc;
    if (bytes.empty())
      return dovrik_pdf_fail(DOVRIK_ERR_PDF_TRUNCATED, "an object lies beyond the end of the file");
    std::string_view rest = bytes;
    int64_t number = 0, generation;
    if (dovrik_pdf_parse_uint(&rest, &number) && dovrik_pdf_parse_uint(&rest, &generation))
      dovrik_pdf_skip_space(&rest);
    if (!rest.starts_with("obj") || number < 1 || number > INT32_MAX)
      return dovrik_pdf_fail(DOVRIK_ERR_PDF_OBJECT, "no object at offset %jd", intmax_t{offset});
    rest.remove_prefix(3);

    dovrik_pdf_loaded_t found;
    // Fewer bytes than asked for means that the file ends here and a longer read would bring no
    // more.
    if (!parse_object(rest, bytes.size() < len, &found)) continue;
    // For an object at 1000 whose "7 0 obj" takes 7 bytes, data that starts 30 bytes further on
    // lies at 1037.
    if (found.stream_offset >= 0) found.stream_offset += offset + (rest.data() - bytes.data());
    found.value.object = static_cast<int32_t>(number);
    found.value = dovrik_pdf_keep(doc, found.value);
    if (!found.value.error) *out = found;
    return found.value.error;
  }
  return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "an object is larger than 64 MiB");
}

// Successes are cached, failures are not: a failed object is tried again when next asked for.
dovrik_pdf_value_t dovrik_pdf_get_object(dovrik_pdf_doc_t* doc, int32_t number) {
  const auto known = doc->objects.find(number);
  if (known != doc->objects.end()) return known->second.value;
  dovrik_pdf_loaded_t object;
  // Once the budget is gone nothing new is loaded, though cached objects stay available.
  int rc = dovrik_pdf_spend(doc, 0);
  if (rc || (rc = load(doc, number, &object))) return dovrik_pdf_failed(rc);
  // If loading this object has already stored it on the way, emplace keeps the first copy, so its
  // address stays the one that callers have seen.
  return doc->objects.emplace(number, object).first->second.value;
}

dovrik_pdf_value_t dovrik_pdf_resolve(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& start) {
  dovrik_pdf_value_t value = start;
  // A value that is no reference passes straight through. After 32 references in a row the chain
  // is taken for a circle.
  for (int steps = 0; value.is_ref(); steps++) {
    const int32_t number = dovrik_pdf_ref_number(value);
    if (steps == chain_limit)
      return dovrik_pdf_failed(
          dovrik_pdf_fail(DOVRIK_ERR_PDF_OBJECT, "object %d refers to itself", number));
    value = dovrik_pdf_get_object(doc, number);
  }
  // Whoever asks for a value is about to scan its text.
  const int rc = dovrik_pdf_work(doc, 1 + value.text.size() / 2);
  return rc ? dovrik_pdf_failed(rc) : value;
}

dovrik_pdf_value_t dovrik_pdf_dict_get(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& dict,
                                       std::string_view key) {
  const auto own = dovrik_pdf_resolve(doc, dict);
  // An error of the dictionary itself is handed on, so that it differs from an absent key.
  return own.error ? own : dovrik_pdf_resolve(doc, dovrik_pdf_dict_find(own, key));
}

dovrik_pdf_value_t dovrik_pdf_array_get(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& array,
                                        size_t index) {
  const auto own = dovrik_pdf_resolve(doc, array);
  if (own.error) return own;
  dovrik_pdf_value_t element;
  // The kind is tested because the iterator would walk a dictionary too. An index past the end
  // gives null.
  for (dovrik_pdf_items_t items(own); own.is_array() && items.next(&element);)
    if (index-- == 0) return dovrik_pdf_resolve(doc, element);
  return {};
}

bool dovrik_pdf_array_numbers(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& array,
                              std::span<double> out) {
  // Gathered aside first, so `out` is untouched unless every number is there. Elements beyond its
  // size are ignored.
  std::vector<double> numbers;
  dovrik_pdf_value_t element;
  for (dovrik_pdf_items_t items(dovrik_pdf_resolve(doc, array)); numbers.size() < out.size();) {
    if (!items.next(&element) || !(element = dovrik_pdf_resolve(doc, element)).is_number())
      return false;
    numbers.push_back(dovrik_pdf_number(element));
  }
  std::copy(numbers.begin(), numbers.end(), out.begin());
  return true;
}

std::string dovrik_pdf_string(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& value) {
  const auto own = dovrik_pdf_resolve(doc, value);
  std::string bytes;
  dovrik_pdf_parse_string(own, &bytes);
  // The strings of an object stream were encrypted with it, not one by one.
  const bool sealed = doc->encrypted && own.object > 0 && own.object < std::ssize(doc->xref) &&
                      doc->xref[own.object].kind == entry_t::plain;
  // The key depends on the object that the string stands in, so the value must still carry that
  // number. A string that can't be decrypted reads as empty.
  if (sealed && dovrik_pdf_crypt_decrypt(doc, own.object, dovrik_pdf_sealed_t::string, &bytes))
    return {};
  return bytes;
}

std::string dovrik_pdf_text(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& value) {
  return dovrik_pdf_bytes_to_text(dovrik_pdf_string(doc, value));
}

int64_t dovrik_pdf_dict_get_int(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& dict,
                                std::string_view key, int64_t fallback) {
  // An absent value, one that failed to load and one that is no number all give the fallback.
  return dovrik_pdf_integer(dovrik_pdf_dict_get(doc, dict, key), fallback);
}

std::string dovrik_pdf_dict_get_name(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& dict,
                                     std::string_view key) {
  return dovrik_pdf_name(dovrik_pdf_dict_get(doc, dict, key));
}

std::string dovrik_pdf_dict_get_text(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& dict,
                                     std::string_view key) {
  return dovrik_pdf_text(doc, dovrik_pdf_dict_get(doc, dict, key));
}
