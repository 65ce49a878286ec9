// servers/mcp/mcp_risk.h — guesses from names and description how much harm a server's tool can do.
#pragma once

#include <cstddef>
#include <span>
#include <string_view>

// DOVRIK_RISK_WRITE, _DESTRUCTIVE or _PRIVILEGED, never none; *destructive tells whether it is one
// of the last two. Whole words of the names weigh most; a description raises no tool above
// destructive. Every pointer may be NULL.
int dovrik_mcp_classify_risk(const char* server, const char* tool, const char* description,
                             bool* destructive);

// Does one of the words stand in the text between bytes that are no letters or digits? The words
// are in small letters; the text's case doesn't count.
bool dovrik_mcp_risk_match_word(const char* text, std::span<const std::string_view> words);
// Does one of at least that length occur anywhere?
bool dovrik_mcp_risk_match_substring(const char* text, std::span<const std::string_view> words,
                                     size_t min_length);
