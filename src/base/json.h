// base/json.h — JSON: parser, value tree, streaming writer and escaping.
//
// Parsed values live in the caller's arena and are read with getters that take a fallback, so that
// callers need not test types by hand. All functions are re-entrant; a writer belongs to one
// thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "base/arena.h"

enum dovrik_json_type_t : int {
  DOVRIK_JSON_NULL = 0,
  DOVRIK_JSON_BOOL = 1,
  DOVRIK_JSON_INT = 2,
  DOVRIK_JSON_DOUBLE = 3,
  DOVRIK_JSON_STRING = 4,
  DOVRIK_JSON_ARRAY = 5,
  DOVRIK_JSON_OBJECT = 6,
};

enum {
  DOVRIK_ERR_JSON_SYNTAX = -1000,  // not JSON, text after the value, or a double out of range
  DOVRIK_ERR_JSON_DEPTH = -1001,   // more than 128 containers inside each other
  DOVRIK_ERR_JSON_EOF = -1002,     // the text ends inside a value
  DOVRIK_ERR_JSON_RANGE = -1003,   // an integer does not fit 64 bits
  DOVRIK_ERR_JSON_NOMEM = -1004,   // out of memory, or more than 4 GiB of text
};

struct dovrik_json_member_t;

// One value: `type` tells which member holds. Every member begins with the type, so that the 32-bit
// sizes fit beside it and a node takes no more than 16 bytes; a large document is mostly nodes.
// To make a node by hand, assign the whole member: node.string = {DOVRIK_JSON_STRING, 2, text}.
struct dovrik_json_t {
  union {
    struct {
      dovrik_json_type_t type;
      union {
        bool boolean;
        int64_t integer;
        double real;
      };
    };
    struct {
      dovrik_json_type_t type;
      uint32_t length;
      char* bytes;  // NUL-terminated; may hold further NULs, which `length` counts
    } string;
    struct {
      dovrik_json_type_t type;
      uint32_t count;
      dovrik_json_t* items;
    } array;
    struct {
      dovrik_json_type_t type;
      uint32_t count;
      dovrik_json_member_t* members;  // in the order of the text, duplicates included
    } object;
  };
};

struct dovrik_json_member_t {
  char* key;  // NUL-terminated; a NUL inside stands as C0 80 (json_scan.h)
  dovrik_json_t value;
};

// Parses one JSON value with nothing but blanks around it. Returns 0 with the tree in `arena`,
// -22 for a NULL argument or one of the codes above; *out is written only on success. Bytes from
// 0x80 up are taken as they are, without UTF-8 validation. Numbers may lack the digits of the
// exponent, as "1e", and behind a minus those before the point, as "-.5".
int dovrik_json_parse(std::string_view text, dovrik_arena_t* arena, dovrik_json_t** out);

// 1 when dovrik_json_parse takes the text, else 0.
int dovrik_json_is_valid(std::string_view text);

// First member with that key; NULL when there is none, for NULL and for anything but an object.
dovrik_json_t* dovrik_json_object_get(const dovrik_json_t* object, const char* key);

// Element `i`; NULL when there is none, for NULL and for anything but an array.
dovrik_json_t* dovrik_json_array_get(const dovrik_json_t* array, size_t i);

// Getters: the value when the node has that very type, else the fallback (also for NULL).
int dovrik_json_bool(const dovrik_json_t* node, int fallback);
int64_t dovrik_json_int(const dovrik_json_t* node, int64_t fallback);
double dovrik_json_real(const dovrik_json_t* node, double fallback);  // doubles only
double dovrik_json_num(const dovrik_json_t* node, double fallback);   // integers and doubles
const char* dovrik_json_str(const dovrik_json_t* node, const char* fallback);

// Sign of a - b: two integers exactly, otherwise as doubles, where what is no number counts as 0.
// 0 when either node is NULL, when neither is a number and for NaN.
int dovrik_json_compare(const dovrik_json_t* a, const dovrik_json_t* b);

// Previews a string value without parsing: finds the first quoted `key` in the text that is
// followed by a string and copies that, decoded, to `out`. A value that does not fit ends in "…",
// cut between characters. Returns the length written; 0 when nothing was found (`out` is then
// untouched).
size_t dovrik_json_peek_str(const char* text, const char* key, char* out, size_t cap);

// The writer: issue begin, key, value and end calls in the order of the document; it places commas
// and escapes strings. It lives in the arena that it was made with. The first error sticks and
// makes every later call do nothing, so callers check once, at the end. A NULL writer ignores
// everything.
struct dovrik_json_buf_t;

dovrik_json_buf_t* dovrik_json_buf_new(dovrik_arena_t* arena);  // NULL when memory runs out

void dovrik_json_buf_begin_object(dovrik_json_buf_t* w);
void dovrik_json_buf_end_object(dovrik_json_buf_t* w);
void dovrik_json_buf_begin_array(dovrik_json_buf_t* w);
void dovrik_json_buf_end_array(dovrik_json_buf_t* w);
void dovrik_json_buf_key(dovrik_json_buf_t* w, const char* key);

void dovrik_json_buf_null(dovrik_json_buf_t* w);
void dovrik_json_buf_bool(dovrik_json_buf_t* w, bool value);
void dovrik_json_buf_int(dovrik_json_buf_t* w, int64_t value);
// Whole numbers up to 1e15 are written without a fraction; infinity and NaN become null.
void dovrik_json_buf_double(dovrik_json_buf_t* w, double value);
void dovrik_json_buf_string(dovrik_json_buf_t* w, const char* s);  // NULL writes null
// Inserts finished JSON text as the next value, unchecked. NULL writes null.
void dovrik_json_buf_raw(dovrik_json_buf_t* w, const char* json);
// Writes a whole tree. NULL writes null.
void dovrik_json_buf_value(dovrik_json_buf_t* w, const dovrik_json_t* node);

// Returns the NUL-terminated text, owned by the arena, or NULL after any error. Writing may go on
// afterwards and finish may be called again.
char* dovrik_json_buf_finish(dovrik_json_buf_t* w);

// 0, or the positive errno of the first failure; 22 for a NULL writer.
int dovrik_json_buf_error(const dovrik_json_buf_t* w);

// Escaping for callers that build JSON with format strings: the inside of a string literal, without
// its quotes. This one writes at most `cap` bytes with the NUL, returns the length and stops
// before a byte of input when fewer than 7 bytes are left: 6 * n + 1 bytes always hold everything.
size_t dovrik_json_escape_n(char* out, size_t cap, const char* s, size_t n);

// Escaped copies in the arena; "" when memory runs out and for NULL.
const char* dovrik_json_arena_escape_n(dovrik_arena_t* arena, const char* s, size_t n);
const char* dovrik_json_arena_escape(dovrik_arena_t* arena, const char* s);
