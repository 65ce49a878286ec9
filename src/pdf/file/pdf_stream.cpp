/*
 * Turns the dictionary of a stream into its bytes in stages: find the loaded object, read the
 * stored bytes, decrypt them, undo the filter. The written length is believed only if an end
 * keyword follows the data; otherwise the end is searched for. Each stage works on a whole string
 * in memory, and the caller's string is touched only when the last one has succeeded. Reading and
 * filtering are charged through dovrik_pdf_work, whose error ends the job like any other.
 */
#include "pdf/file/pdf_stream.h"

#include <algorithm>
#include <cerrno>

#include "base/hex.h"
#include "compress/compress_zlib.h"
#include "image/image_png.h"
#include "pdf/file/pdf_crypt.h"
#include "pdf/file/pdf_doc_state.h"
#include "pdf/file/pdf_object.h"

namespace {

// For dovrik_pdf_work: what it is to fetch a stream, and how many bytes are copied or inflated in a
// unit.
constexpr size_t fetch_work = 128, bytes_per_work = 8;

int too_large() {
  return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "a stream is larger than 256 MiB");
}

int damaged(const char* filter) {
  return dovrik_pdf_fail(DOVRIK_ERR_PDF_STREAM, "the %s data of a stream is damaged", filter);
}

int inflate(std::string_view in, std::string* out) {
  if (in.empty()) return 0;
  dovrik_arena_scope_t arena;
  dovrik_source_t stored = dovrik_source_from_memory(in.data(), in.size());
  dovrik_source_t* plain = arena ? dovrik_compress_zlib_reader(arena, &stored) : nullptr;
  if (!plain) return -ENOMEM;
  int rc;
  while ((rc = dovrik_source_fill(plain)) > 0) {
    // The subtraction can't wrap: each chunk passes this test before it is appended, so `out`
    // never exceeds the limit.
    if (plain->at_hand() > dovrik_pdf_stream_limit - out->size()) return too_large();
    out->append(reinterpret_cast<const char*>(plain->next), plain->at_hand());
    plain->next = plain->end;
  }
  // Some writers leave out the checksum after complete data.
  if (rc == 0 || (rc == DOVRIK_ERR_ZLIB_TRUNCATED && !out->empty())) return 0;
  return rc == -EINTR || rc == -ENOMEM ? rc : damaged("FlateDecode");
}

int decode_hex(std::string_view in, std::string* out) {
  in = in.substr(0, in.find('>'));
  // The lexer's string parser does the decoding, hence the `<` put in front below. Its result
  // isn't looked at, so wrong characters have to be caught here.
  for (const char c : in)
    if (!dovrik_pdf_is_space(c) && dovrik_hex_digit(c) < 0) return damaged("ASCIIHexDecode");
  const std::string text = "<" + std::string(in);
  dovrik_pdf_parse_string({dovrik_pdf_kind_t::string, text}, out);
  return 0;
}

int decode_85(std::string_view in, std::string* out) {
  uint32_t group = 0;
  int digits = 0;
  // Writes the leading bytes of the group, highest first, and starts a new group.
  const auto emit = [&](int bytes) {
    for (int i = 0; i < bytes; i++) *out += static_cast<char>(group >> (24 - 8 * i));
    group = digits = 0;
  };
  for (const char c : in.substr(0, in.find('~'))) {
    if (dovrik_pdf_is_space(c)) continue;
    if (out->size() > dovrik_pdf_stream_limit) return too_large();
    // `z` stands for four zero bytes, but only between groups; inside one it fails the range test
    // below.
    if (c == 'z' && digits == 0) {
      emit(4);
      continue;
    }
    if (c < '!' || c > 'u') return damaged("ASCII85Decode");
    group = group * 85 + (c - '!');
    if (++digits == 5) emit(4);
  }
  if (digits == 1) return damaged("ASCII85Decode");
  // A last group of n digits holds n - 1 bytes. It is filled up with the highest digit, 84,
  // because the digits cut off by the encoder are unknown and too low a value could spoil the last
  // byte: `5l` (20, 75) gives 0x41, while zeros would give 0x40.
  for (int i = digits; i < 5; i++) group = group * 85 + 84;
  emit(digits - 1);
  return 0;
}

// In place: each row loses its tag, so what is written stays behind what is read.
int undo_png_rows(size_t row_size, size_t pixel_size, std::string* data) {
  auto* bytes = reinterpret_cast<uint8_t*>(data->data());
  size_t written = 0;
  for (size_t at = 0; at < data->size(); at += row_size + 1) {
    const uint8_t tag = bytes[at];
    if (tag > 4) return damaged("predicted");
    const size_t len = std::min(row_size, data->size() - at - 1);
    uint8_t* row = bytes + written;
    // The row before is already restored and lies directly in front, since only the last row can
    // be short.
    const uint8_t* above = written ? row - row_size : nullptr;
    for (size_t i = 0; i < len; i++) {
      // Neighbours outside the image count as 0. With a row size of 2, the rows `2 10 20` and `2 1
      // 1` become 10 20 and 11 21.
      const int left = i >= pixel_size ? row[i - pixel_size] : 0, up = above ? above[i] : 0;
      int guess = tag == 1 ? left : tag == 2 ? up : tag == 3 ? (left + up) / 2 : 0;
      if (tag == 4)
        guess = dovrik_png_paeth(left, up, above && i >= pixel_size ? above[i - pixel_size] : 0);
      row[i] = static_cast<uint8_t>(bytes[at + 1 + i] + guess);
    }
    written += len;
  }
  data->resize(written);
  return 0;
}

int undo_predictor(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& parms, std::string* data) {
  if (parms.error) return parms.error;
  const int64_t predictor = dovrik_pdf_dict_get_int(doc, parms, "Predictor", 1);
  // 1 is also what missing parameters give, so data without a predictor goes through unchanged.
  if (predictor <= 1) return 0;
  if (predictor < 10)
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "the TIFF predictor is not supported");
  const int64_t colors = dovrik_pdf_dict_get_int(doc, parms, "Colors", 1);
  const int64_t bits = dovrik_pdf_dict_get_int(doc, parms, "BitsPerComponent", 8);
  const int64_t columns = dovrik_pdf_dict_get_int(doc, parms, "Columns", 1);
  // These bounds keep the products below far inside 64 bits and both sizes at least 1.
  if (colors < 1 || colors > 32 || bits < 1 || bits > 16 || columns < 1 || columns > INT32_MAX)
    return damaged("predicted");
  // The tag of each row, not the predictor, picks the method. 10 columns of one 1-bit color make a
  // row of 2 bytes and a pixel step of 1.
  return undo_png_rows((columns * colors * bits + 7) / 8, (colors * bits + 7) / 8, data);
}

int fetch(dovrik_pdf_doc_t* doc, int64_t offset, size_t len, std::string* out) {
  const int rc = dovrik_pdf_read_range(doc, offset, len, out);
  return rc ? rc : dovrik_pdf_work(doc, fetch_work + out->size() / bytes_per_work);
}

// For a stream that doesn't say how long it is, or says it wrongly.
int read_to_endstream(dovrik_pdf_doc_t* doc, int64_t offset, std::string* out) {
  // The sizes run 4096, 16384 and so on, and the last is exactly the limit. Each pass reads from
  // the start again, so a keyword can't be missed where two reads would meet.
  for (size_t len = 4096; len <= dovrik_pdf_stream_limit; len *= 4) {
    if (const int rc = fetch(doc, offset, len, out)) return rc;
    const size_t end = out->find("endstream");
    if (end == out->npos && out->size() == len) continue;
    if (end == out->npos) return dovrik_pdf_fail(DOVRIK_ERR_PDF_TRUNCATED, "a stream has no end");
    out->resize(end);
    // One line end before the keyword is not part of the data. The line feed goes first, so that
    // CR LF is taken off whole.
    if (out->ends_with('\n')) out->pop_back();
    if (out->ends_with('\r')) out->pop_back();
    return 0;
  }
  return too_large();
}

int read_to_length(dovrik_pdf_doc_t* doc, int64_t offset, size_t length, std::string* out) {
  // The 32 extra bytes are for the keyword that has to follow the data.
  if (const int rc = fetch(doc, offset, length + 32, out)) return rc;
  std::string_view after = std::string_view(*out).substr(length);
  dovrik_pdf_skip_space(&after);
  if (!after.starts_with("endstream") && !after.starts_with("endobj"))
    return read_to_endstream(doc, offset, out);
  out->resize(length);
  return 0;
}

int read_stored(dovrik_pdf_doc_t* doc, const dovrik_pdf_loaded_t& stream, std::string* out) {
  const int64_t length = dovrik_pdf_dict_get_int(doc, stream.value, "Length");
  if (length > static_cast<int64_t>(dovrik_pdf_stream_limit)) return too_large();
  if (length > doc->file_size - stream.stream_offset)
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_TRUNCATED, "the file ends inside stream %d",
                           stream.value.object);
  // A missing, negative or zero length leads to the search, which for an empty stream finds the
  // keyword at once.
  const int rc = length > 0 ? read_to_length(doc, stream.stream_offset, length, out)
                            : read_to_endstream(doc, stream.stream_offset, out);
  if (rc || !doc->encrypted) return rc;
  return dovrik_pdf_crypt_decrypt(doc, stream.value.object, dovrik_pdf_sealed_t::stream, out);
}

// The number alone isn't enough: the text has to start where that of the stored dictionary does,
// so another value with the same number is no stream.
const dovrik_pdf_loaded_t* as_stream(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& value) {
  const auto found = doc->objects.find(value.object);
  const bool is_stream = found != doc->objects.end() && found->second.stream_offset >= 0 &&
                         found->second.value.text.data() == value.text.data();
  return is_stream ? &found->second : nullptr;
}

int find_stream(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& value, dovrik_pdf_loaded_t* out) {
  const auto own = dovrik_pdf_resolve(doc, value);
  if (own.error) return own.error;
  const dovrik_pdf_loaded_t* stream = as_stream(doc, own);
  if (!stream) return dovrik_pdf_fail(DOVRIK_ERR_PDF_STREAM, "object %d is no stream", own.object);
  *out = *stream;
  return 0;
}

int refuse_chain(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& filters) {
  return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "a chain of filters (%s, %s) is not supported",
                         dovrik_pdf_name(dovrik_pdf_array_get(doc, filters, 0)).c_str(),
                         dovrik_pdf_name(dovrik_pdf_array_get(doc, filters, 1)).c_str());
}

}  // namespace

int dovrik_pdf_unfilter(dovrik_pdf_doc_t* doc, std::string_view filter,
                        const dovrik_pdf_value_t& parms, std::string* data) {
  std::string plain;
  int rc;
  if (filter == "FlateDecode") {
    if ((rc = inflate(*data, &plain)) == 0) rc = undo_predictor(doc, parms, &plain);
  } else if (filter == "ASCIIHexDecode") {
    rc = decode_hex(*data, &plain);
  } else if (filter == "ASCII85Decode") {
    rc = decode_85(*data, &plain);
  } else {
    rc = dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "filter %s is not supported",
                         std::string(filter).c_str());
  }
  // Charged when the filter has failed too, and an error from here replaces the filter's own.
  if (const int over =
          dovrik_pdf_work(doc, fetch_work + data->size() + plain.size() / bytes_per_work))
    return over;
  if (rc == 0) *data = std::move(plain);
  return rc;
}

int dovrik_pdf_read_stream(dovrik_pdf_doc_t* doc, const dovrik_pdf_loaded_t& stream,
                           std::string* out) {
  if (const int rc = dovrik_pdf_spend(doc, stream.value.text.size())) return rc;
  auto filter = dovrik_pdf_dict_get(doc, stream.value, "Filter");
  // A second element makes a chain. An empty array gets past this and gives null below, which
  // means no filter.
  if (filter.is_array() && !dovrik_pdf_array_get(doc, filter, 1).is_null())
    return refuse_chain(doc, filter);
  if (filter.is_array()) filter = dovrik_pdf_array_get(doc, filter, 0);
  if (filter.error) return filter.error;
  auto parms = dovrik_pdf_dict_get(doc, stream.value, "DecodeParms");
  // A failed value isn't reported here: undo_predictor looks at it, so it matters with FlateDecode
  // only.
  if (parms.is_array()) parms = dovrik_pdf_array_get(doc, parms, 0);

  std::string data;
  int rc = read_stored(doc, stream, &data);
  if (rc == 0 && !filter.is_null())
    rc = dovrik_pdf_unfilter(doc, dovrik_pdf_name(filter), parms, &data);
  if (rc == 0) *out = std::move(data);
  return rc;
}

int dovrik_pdf_get_stream_raw(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& value,
                              std::string* out) {
  dovrik_pdf_loaded_t stream;
  std::string data;
  int rc = find_stream(doc, value, &stream);
  if (rc == 0 && (rc = read_stored(doc, stream, &data)) == 0) *out = std::move(data);
  return rc;
}

int dovrik_pdf_get_stream(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& value,
                          std::string* out) {
  dovrik_pdf_loaded_t stream;
  const int rc = find_stream(doc, value, &stream);
  return rc ? rc : dovrik_pdf_read_stream(doc, stream, out);
}
