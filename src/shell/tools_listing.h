// shell/tools_listing.h — the tools for people to read, on standard output: /tools and `dovrik
// tools`.
#pragma once

#include <cstdio>

// All that aren't hidden, the built-in ones first.
void dovrik_slash_tools_print();

// One in detail. False, with nothing printed, when there is no such tool.
bool dovrik_slash_tool_print(const char* name);

// Indents a JSON text by two blanks a level, starting at `level`.
void dovrik_slash_schema_print(FILE* stream, const char* json, int level);
