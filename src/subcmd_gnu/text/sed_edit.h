// subcmd_gnu/text/sed_edit.h — what sed's commands "s", "y" and "l" make of a text.
#pragma once

#include <string>
#include <string_view>

#include "text/sed_script.h"

struct dovrik_sed_text_opts_t {
  char line_end = '\n';
  bool utf8 = false;
};

// Each builds its result in *out, whose memory is used again.

// False when nothing was replaced; *out means nothing then.
bool dovrik_sed_substitute(const dovrik_sed_substitution_t& substitution, dovrik_sed_regex_t& regex,
                           std::string_view text, const dovrik_sed_text_opts_t& opts,
                           std::string* out);

void dovrik_sed_transliterate(const dovrik_sed_cmd_t& command, std::string_view text,
                              std::string* out);

// The text in printable ASCII, folded behind `width` columns, without the last line end.
void dovrik_sed_list(std::string_view text, size_t width, char line_end, std::string* out);
