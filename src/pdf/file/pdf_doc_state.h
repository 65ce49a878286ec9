// pdf/file/pdf_doc_state.h — the inside of an open document, for the modules of the reader only.
#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "pdf/file/pdf_doc.h"
#include "pdf/file/pdf_lexer.h"
#include "platform/shim.h"

struct dovrik_pdf_crypt_t;
struct dovrik_pdf_text_cache_t;

struct dovrik_pdf_xref_entry_t {
  enum : uint8_t { unmentioned, freed, plain, compressed } kind = unmentioned;
  uint16_t generation = 0;
  uint32_t index = 0;  // in its object stream
  int64_t place = 0;   // the offset in the file, or the number of the object stream
};

struct dovrik_pdf_loaded_t {
  dovrik_pdf_value_t value;
  int64_t stream_offset = -1;  // of the first byte of data, if it is a stream
};

struct dovrik_pdf_object_stream_t {
  std::string data;
  std::vector<size_t> starts;  // of each object in `data`
  bool dropped = false;        // was in memory once; if it is needed again, it stays
};

// What a node of the page tree hands down, references not yet followed.
struct dovrik_pdf_inherited_t {
  dovrik_pdf_value_t resources, media_box, rotate;
};

struct dovrik_pdf_leaf_t {
  dovrik_pdf_value_t page;  // as a rule, a reference
  size_t parent;            // in `nodes`
};

struct dovrik_pdf_doc_t {
  dovrik_fd_t file;
  std::string_view memory;  // in place of a file
  int64_t file_size = 0;
  std::string version;

  std::vector<dovrik_pdf_xref_entry_t> xref;
  dovrik_pdf_value_t trailer, catalog;
  bool encrypted = false;
  std::shared_ptr<dovrik_pdf_crypt_t> crypt;  // once unlocked

  std::vector<dovrik_pdf_leaf_t> pages;
  std::vector<dovrik_pdf_inherited_t> nodes;

  dovrik_arena_scope_t texts;  // of the loaded objects
  std::unordered_map<int32_t, dovrik_pdf_loaded_t> objects;
  std::unordered_map<int32_t, dovrik_pdf_object_stream_t> object_streams;
  std::vector<int32_t> recent_streams;  // those that may be dropped, oldest first
  int loading_depth = 0;                // of object streams that need one another
  uint64_t spent = 0, worked = 0;

  std::shared_ptr<dovrik_pdf_text_cache_t> text_cache;
  size_t pages_read = 0;  // for their text
  bool text_seen = false, unmapped_seen = false, entries_seen = false;
  size_t written_spaces = 0, plain_gaps = 0;  // between words, the pen not being moved elsewhere

  bool locked() const { return encrypted && !crypt; }
};

// Up to `len` bytes from `offset`, fewer only at the end of the file.
int dovrik_pdf_read_range(dovrik_pdf_doc_t* doc, int64_t offset, size_t len, std::string* out);

// Counts bytes of structure (cross-reference, objects, fonts) that were read or kept. They may
// overlap or inflate without end, so their sum has a limit: DOVRIK_ERR_PDF_UNSUPPORTED.
int dovrik_pdf_spend(dovrik_pdf_doc_t* doc, size_t bytes);

// Counts work, in units of about one byte of content that is run. Pages can share one huge stream
// or dictionary, and be many: so this sum too has a limit that grows with the file. Beyond it every
// call is DOVRIK_ERR_PDF_UNSUPPORTED, and no value resolves.
int dovrik_pdf_work(dovrik_pdf_doc_t* doc, size_t units);

// Moves the text of a value into the document; a failed value when there is no room.
dovrik_pdf_value_t dovrik_pdf_keep(dovrik_pdf_doc_t* doc, dovrik_pdf_value_t value);

// Reads "12 0 obj" and its value at `offset`, without asking the cross-reference.
int dovrik_pdf_read_object_at(dovrik_pdf_doc_t* doc, int64_t offset, dovrik_pdf_loaded_t* out);

// The decoded data of a stream that was read so.
int dovrik_pdf_read_stream(dovrik_pdf_doc_t* doc, const dovrik_pdf_loaded_t& stream,
                           std::string* out);

inline dovrik_pdf_value_t dovrik_pdf_failed(int code) {
  return {.kind = dovrik_pdf_kind_t::failed, .text = {}, .error = code};
}
