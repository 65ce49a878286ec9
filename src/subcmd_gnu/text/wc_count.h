// subcmd_gnu/text/wc_count.h — counts the lines, words and characters of a stream.
#pragma once

#include <array>
#include <cstdint>

#include "subcmd_gnu/command.h"

// In the order in which they are printed.
enum { DOVRIK_WC_LINES, DOVRIK_WC_WORDS, DOVRIK_WC_CHARS, DOVRIK_WC_BYTES, DOVRIK_WC_WIDTH };

using dovrik_wc_counts_t = std::array<uint64_t, 5>;
using dovrik_wc_wanted_t = std::array<bool, 5>;

// Reads the input to its end; only the wanted counts mean anything. Words are what stands between
// ASCII white space. With `utf8`, for which LC_CTYPE must be set, a malformed byte is a character.
// 0 or a negative errno.
int dovrik_wc_count(dovrik_command_reader_t& input, const dovrik_wc_wanted_t& wanted, bool utf8,
                    dovrik_wc_counts_t* counts);
