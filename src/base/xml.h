// base/xml.h — a small XML reader and writer: UTF-8 only, no DOCTYPE, no validation. Trees and
// texts live in the caller's arena. Comments and processing instructions are dropped.
#pragma once

#include <cstddef>
#include <string_view>

#include "base/arena.h"

enum { DOVRIK_XML_ELEMENT, DOVRIK_XML_TEXT, DOVRIK_XML_CDATA };

enum {
  DOVRIK_ERR_XML_SYNTAX = -1200,  // also a DOCTYPE, and `standalone` in the declaration
  DOVRIK_ERR_XML_DEPTH = -1201,   // more than 128 elements inside each other
  DOVRIK_ERR_XML_EOF = -1202,     // the text ends in a value, a comment or CDATA
  DOVRIK_ERR_XML_NOMEM = -1203,
  DOVRIK_ERR_XML_ENCODING = -1204,  // another than UTF-8 is declared
  DOVRIK_ERR_XML_NAME = -1205,
  DOVRIK_ERR_XML_ATTR = -1206,      // no quoted value, or more than 256 attributes
  DOVRIK_ERR_XML_ENTITY = -1207,    // an unknown name, or a surrogate
  DOVRIK_ERR_XML_UNCLOSED = -1208,  // the text ends in an element's content
  DOVRIK_ERR_XML_MISMATCH = -1209,  // the end tag has another name
};

struct dovrik_xml_attr_t {
  char *name, *value;
};

struct dovrik_xml_ns_t {
  char* prefix;  // NULL for the default namespace
  char* uri;
};

struct dovrik_xml_node_t {
  int kind;
  char* name;                // of an element, with its prefix
  char* ns_uri;              // what the prefix stands for; NULL without a declared one
  dovrik_xml_attr_t* attrs;  // namespace declarations are not among them
  size_t attr_count;
  dovrik_xml_ns_t* ns_decls;
  size_t ns_decl_count;
  char* text;  // of text, with references decoded, or of CDATA
  size_t text_len;
  dovrik_xml_node_t* children;
  size_t child_count, child_capacity;
};

struct dovrik_xml_doc_t {
  dovrik_xml_node_t* root;
  char* encoding;  // as declared, else "UTF-8"
};

// 0, -22 for a NULL argument, or a code above; *out is written on success.
int dovrik_xml_parse(std::string_view text, dovrik_arena_t* arena, dovrik_xml_doc_t** out);

// All that follow answer a NULL argument, and the lack of memory, with NULL or 0.

// The first child element of that name; all of them, in order.
dovrik_xml_node_t* dovrik_xml_find(const dovrik_xml_node_t* node, const char* name);
size_t dovrik_xml_find_all(const dovrik_xml_node_t* node, const char* name, dovrik_arena_t* arena,
                           dovrik_xml_node_t*** out);

const char* dovrik_xml_get_attr(const dovrik_xml_node_t* element, const char* name);

// All text and CDATA below an element, joined.
char* dovrik_xml_get_text(const dovrik_xml_node_t* node, dovrik_arena_t* arena);

// A document with its declaration; one node without.
char* dovrik_xml_serialize(const dovrik_xml_doc_t* doc, dovrik_arena_t* arena);
char* dovrik_xml_serialize_node(const dovrik_xml_node_t* node, dovrik_arena_t* arena);
