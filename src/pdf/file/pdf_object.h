// pdf/file/pdf_object.h — the objects of an open document, wherever and however they are stored.
//
// Any value may be written in place or by reference, so every getter here follows references. An
// object that can't be loaded gives a failed value, and a getter hands a failed value on: one look
// at `error` serves a chain of calls, and who can do without the value simply doesn't look.
//
//   const auto font = dovrik_pdf_dict_get(doc, dovrik_pdf_dict_get(doc, resources, "Font"), "F1");
//   if (font.error) return font.error;
//
// The text of a loaded value belongs to the document and stays until it is closed.
#pragma once

#include <span>
#include <string>

#include "pdf/file/pdf_lexer.h"

struct dovrik_pdf_doc_t;

// The object of that number; of a stream, its dictionary. Each is read once. Fails with
// DOVRIK_ERR_PDF_OBJECT when there is none.
dovrik_pdf_value_t dovrik_pdf_get_object(dovrik_pdf_doc_t* doc, int32_t number);

// What a reference leads to; any other value as it is. A circle of references fails.
dovrik_pdf_value_t dovrik_pdf_resolve(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& value);

// The value under a key; null when it is absent or `dict` is no dictionary.
dovrik_pdf_value_t dovrik_pdf_dict_get(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& dict,
                                       std::string_view key);

// The element at `index`; null when there is none. Use dovrik_pdf_items_t to visit them all.
dovrik_pdf_value_t dovrik_pdf_array_get(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& array,
                                        size_t index);

// Fills `out` from the start of an array; false, and nothing written, unless it has as many
// numbers.
bool dovrik_pdf_array_numbers(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& array,
                              std::span<double> out);

// The bytes of a string, decrypted; "" for any other value.
std::string dovrik_pdf_string(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& value);

// A string that is meant for people (UTF-16, UTF-8 or PDFDocEncoding) as valid UTF-8, without
// control characters but tab and line feed.
std::string dovrik_pdf_text(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& value);

// Short forms. The integer is `fallback` and the others are "" when there is no such value.
int64_t dovrik_pdf_dict_get_int(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& dict,
                                std::string_view key, int64_t fallback = -1);
std::string dovrik_pdf_dict_get_name(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& dict,
                                     std::string_view key);
std::string dovrik_pdf_dict_get_text(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& dict,
                                     std::string_view key);
