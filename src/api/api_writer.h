// api/api_writer.h — writes JSON objects whose members are often left out. Internal to the model
// client.
#pragma once

#include <cmath>

#include "base/json.h"
#include "base/strutils.h"

struct dovrik_api_writer_t {
  dovrik_json_buf_t* w;

  void open(const char* key = nullptr) const {  // an object, as a member or as an element
    if (key) dovrik_json_buf_key(w, key);
    dovrik_json_buf_begin_object(w);
  }
  void close() const { dovrik_json_buf_end_object(w); }
  void open_array(const char* key) const {
    dovrik_json_buf_key(w, key);
    dovrik_json_buf_begin_array(w);
  }
  void close_array() const { dovrik_json_buf_end_array(w); }

  // Always written.
  void text(const char* key, const char* value) const {  // NULL: ""
    dovrik_json_buf_key(w, key);
    dovrik_json_buf_string(w, value ? value : "");
  }
  void json(const char* key, const char* value) const {  // finished JSON text
    dovrik_json_buf_key(w, key);
    dovrik_json_buf_raw(w, value);
  }
  void boolean(const char* key, bool value) const {
    dovrik_json_buf_key(w, key);
    dovrik_json_buf_bool(w, value);
  }
  void number(const char* key, double value) const {
    dovrik_json_buf_key(w, key);
    dovrik_json_buf_double(w, value);
  }
  void integer(const char* key, int64_t value) const {
    dovrik_json_buf_key(w, key);
    dovrik_json_buf_int(w, value);
  }

  // Left out when NULL, empty, false, not positive, or 0 or NaN.
  void opt_text(const char* key, const char* value) const {
    if (dovrik_is_set(value)) text(key, value);
  }
  void opt_json(const char* key, const char* value) const {
    if (dovrik_is_set(value)) json(key, value);
  }
  void opt_true(const char* key, bool value) const {
    if (value) boolean(key, true);
  }
  void opt_count(const char* key, int value) const {
    if (value > 0) integer(key, value);
  }
  void opt_number(const char* key, double value) const {
    if (value != 0 && !std::isnan(value)) number(key, value);
  }
};

// The object whose members `write` writes; NULL without memory.
template <class Write>
char* dovrik_api_make_body(dovrik_arena_t* arena, Write write) {
  if (!arena) return nullptr;
  const dovrik_api_writer_t w = {dovrik_json_buf_new(arena)};
  w.open();
  write(w);
  w.close();
  return dovrik_json_buf_finish(w.w);
}
