// subcmd_gnu/text/color_option.h — what "--color=WHEN" means.
#pragma once

#include <string>
#include <string_view>

#include "config/cli_options.h"
#include "subcmd_gnu/command.h"

// Colour that was asked for also goes into a pipe, for which the terminal layer has no styles.
inline std::string dovrik_style_or(const char* style, const char* plain) {
  return *style ? style : plain;
}

// Whether to colour standard output. An unknown word counts as "auto", with a warning.
inline bool dovrik_color_option(const dovrik_command_t& command, const char* when,
                                const dovrik_cli_options_t* options, bool warn = true) {
  const std::string_view word = when;
  const bool color = word == "always" || (word != "never" && isatty(STDOUT_FILENO));
  if (warn && word != "always" && word != "never" && word != "auto")
    command.say("warning: unknown --color value '%s' (using %s)", when, color ? "auto" : "never");
  return color && !(options && options->no_color);
}
