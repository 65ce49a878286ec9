// Any script compiles or has a reason, and no jump leads outside its commands.
#include <algorithm>

#include "fuzz.h"
#include "text/sed_script.h"

DOVRIK_FUZZ(input) {
  // The C library takes seconds over repeats of repeats.
  if (std::count_if(input.begin(), input.end(),
                    [](char c) { return c == '*' || c == '+' || c == '{'; }) > 4)
    return;
  const auto dialect =
      input.size() % 2 ? dovrik_regex_syntax_t::basic : dovrik_regex_syntax_t::extended;
  dovrik_sed_script_t script;
  std::string error;
  const bool compiled = dovrik_sed_compile(
      input, {.dialect = dialect, .utf8 = input.size() % 3 == 0}, &script, &error);
  dovrik_fuzz_require(compiled == error.empty());
  for (const dovrik_sed_cmd_t& command : script.commands)
    dovrik_fuzz_require(command.target <= script.commands.size());
}
