// term/markdown_table.h — draws the tables of markdown text as boxes whose columns fit the width.
//
// Text outside tables passes unchanged, and so do tables in fenced code, tables that don't fit and
// lines that only look like a table. DOVRIK_MARKDOWN_RENDER or DOVRIK_MARKDOWN_TABLES set to "0",
// "false", "off" or "no" switches the drawing off.
#pragma once

#include <cstddef>
#include <cstdio>

bool dovrik_md_enabled();

// 1 when the text holds a table that would be drawn; 0 also when drawing is switched off.
int dovrik_md_has_table(const char* text, size_t length);

// Where the first table at or behind `from` starts; `length` when there is none. `from` is the
// start of a line.
size_t dovrik_md_find_table(const char* text, size_t length, size_t from);

// Takes finished output.
typedef void (*dovrik_md_write_fn)(void* context, const char* bytes, size_t length, FILE* stream);
// Takes text outside tables, as it stands in the source.
typedef void (*dovrik_md_inline_fn)(void* context, const char* bytes, size_t length, FILE* stream,
                                    int styled);

// Writes the text for `width` columns (below 1: 80). Text outside tables goes to `write_inline`
// when there is one; everything else to `write`, or without it to `stream`. `stream` also decides
// whether glyphs are written in ASCII; `styled` says that a terminal takes it. With none of the
// three the text is merely measured. The rows that it adds and its last column go to `rows` and
// `col`, either may be NULL.
void dovrik_md_render(const char* text, size_t length, int width, FILE* stream, int styled,
                      dovrik_md_write_fn write, dovrik_md_inline_fn write_inline, void* context,
                      int* rows, int* col);
