// shell/footer_text.h — what the footer says, as lines for a given width.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

struct dovrik_footer_state_t;

// The status in at most `max_lines` lines of `footer.cols` columns, with styles; at least one. What
// finds no room is left out.
std::vector<std::string> dovrik_footer_build_lines(const dovrik_footer_state_t& footer,
                                                   size_t max_lines);

// The same in short, a line each with styles: what the agent does and may do; how full the
// conversation is.
std::string dovrik_footer_status_text(const dovrik_footer_state_t& footer);
std::string dovrik_footer_context_text(const dovrik_footer_state_t& footer);

// The line above the status, without styles.
std::string dovrik_footer_rule_text(const dovrik_footer_state_t& footer);

std::string dovrik_footer_format_size(size_t count);  // "1023", "1Ki", "1.0Mi"
std::string dovrik_footer_format_ctx(int percent, size_t tokens, size_t window,
                                     unsigned compactions);

// The path with "~" for the home folder.
std::string dovrik_footer_tilde_path(std::string_view path);
std::string dovrik_footer_cwd();  // the working folder in that form, "?" when unknown
