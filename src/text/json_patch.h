// text/json_patch.h — the two ways into a JSON document: patches (RFC 6902, without move and copy)
// and dotted paths. Neither goes through a key that its object has twice.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "base/json.h"
#include "text/json_document.h"

enum {
  DOVRIK_JSON_PATCH_FAILED = -1,     // the document is not as the patch expects
  DOVRIK_JSON_PATCH_MALFORMED = -2,  // no document would do
};

// Applies the operations in order. 0, or one of the above with a sentence like "op #2 test failed
// at /a" in *error; the document is then half changed and of no further use.
int dovrik_json_patch_apply(dovrik_json_document_t* document,
                            std::span<const dovrik_json_t> operations, std::string* error);

// Appends the value at a path like "items.0.name". A "*" stands for all members, and makes the
// result an array of whatever the path reaches. 0, or -1 with the reason in *error.
int dovrik_json_extract(dovrik_json_document_t* document, std::string_view path,
                        dovrik_buffer_t* out, std::string* error);
