// state/map/ctags.h — asks Universal Ctags for the definitions of some files. It parses where the
// scanner guesses, but takes far longer.
#pragma once

#include <map>
#include <string>
#include <vector>

struct dovrik_tag_t {
  std::string name;
  const char* kind;  // static, in the scanner's words
  int line;
};

// Is the `ctags` on PATH that one? Looks once a run.
bool dovrik_ctags_available();

// The definitions for each of the paths, which start from the working directory; files without any
// are missing. False when the program failed, took too long or was interrupted.
bool dovrik_ctags_run(const std::vector<std::string>& paths,
                      std::map<std::string, std::vector<dovrik_tag_t>>* out);
