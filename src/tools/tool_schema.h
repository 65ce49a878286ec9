// tools/tool_schema.h — checks a call's arguments against the tool's JSON Schema.
//
// Understands type, oneOf, enum, minimum, maximum, minLength, maxLength, pattern, minItems,
// maxItems, required, additionalProperties: false, properties and items; other keywords have no
// effect. Lengths are in bytes. The schema of a tool server may mean more than that, so there
// pattern and maxLength are left to the server, and oneOf is content with several matches.
#pragma once

#include "tools/tool.h"

// 0 when the arguments fit (or the tool has no schema), else -1301 with one sentence in the arena
// that names the offending member, e.g. "$.edits[0].old_string: string shorter than minLength".
// *out_msg is NULL when memory runs out.
int dovrik_tools_validate_args(const dovrik_tool_def_t* def, const dovrik_json_t* args,
                               dovrik_arena_t* arena, const char** out_msg);

// Is the value of that JSON Schema type? Unknown type names accept every value.
bool dovrik_tools_schema_type_is(const dovrik_json_t* value, const char* type_name);
