// text/yaml.h — turns a subset of YAML into compact JSON. What it can't convert rightly it refuses.
//
// In the subset: one document whose root is a block mapping or sequence; plain and quoted scalars
// and flow collections that end on their line; literal and folded block scalars; comments; anchors
// and aliases. Outside: tags, merge keys, "? " keys, keys that are aliases or collections,
// indentation indicators. Plain scalars are booleans (also yes, no, on, off), null, numbers as JSON
// spells them, or else strings; keys are always strings.
#pragma once

#include <cstddef>
#include <string>

struct dovrik_yaml_state_t {
  std::string out;  // the JSON text, at most 16 MiB
  int line;         // where the work stopped
  char error[256];
};

// 0 with state->out, or -1 with state->error, such as "yaml: line 3: repeated key "a"". Looks at
// the thread's interrupt flag.
int dovrik_yaml_to_json(const char* text, size_t len, dovrik_yaml_state_t* state);
