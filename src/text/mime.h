// text/mime.h — MIME types of files and buffers: by their first bytes, else by their name.
//
// All results are constant strings, or NULL when nothing is known. Nothing is allocated.
#pragma once

#include <cstddef>
#include <cstdint>

enum { DOVRIK_MIME_SNIFF_BYTES = 12 };  // how much of a file the signatures look at

enum dovrik_mime_class_t {
  DOVRIK_MIME_IMAGE = 0,
  DOVRIK_MIME_DOCUMENT = 1,
  DOVRIK_MIME_AUDIO = 2,
  DOVRIK_MIME_VIDEO = 3,
  DOVRIK_MIME_TEXT = 4,
  DOVRIK_MIME_UNKNOWN = 5
};

const char* dovrik_mime_detect_buf(const uint8_t* bytes, size_t len);

// By the ending of the name, in any case.
const char* dovrik_mime_from_extension(const char* path);

// By content when the file can be read and its bytes are known, else by name. No symbolic link is
// followed.
const char* dovrik_mime_detect_path(const char* path);

// A dovrik_mime_class_t.
int dovrik_mime_classify(const char* mime);

// The usual extension of a type, with its dot.
const char* dovrik_mime_extension(const char* mime);
