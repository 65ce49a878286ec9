/*
 * Rates a tool by looking for telling words, first in the names of server and tool, then in the
 * description. Names are cut into whole words; descriptions are searched for substrings, with a
 * minimum length to keep out chance hits. The strongest class is tried first, and what matches
 * nothing still counts as writing.
 */
#include "servers/mcp/mcp_risk.h"

#include <algorithm>
#include <string>

#include "base/strutils.h"
#include "tools/tool.h"

namespace {

constexpr std::string_view dovrik_mcp_privileged_words[] = {"admin", "root", "sudo",
                                                            "exec",  "eval", "shell"};
constexpr std::string_view dovrik_mcp_destructive_words[] = {
    "delete",    "remove",   "drop",      "destroy", "purge",       "wipe",    "revoke",
    "truncate",  "forget",   "clear",     "cancel",  "unsubscribe", "archive", "rollback",
    "overwrite", "kill",     "terminate", "stop",    "shutdown",    "expire",  "invalidate",
    "send",      "post",     "publish",   "deploy",  "push",        "charge",  "pay",
    "payment",   "transfer", "withdraw",  "email",   "sms",         "notify"};

std::string lowered(const char* text) {
  std::string small = text ? text : "";
  std::transform(small.begin(), small.end(), small.begin(), dovrik_ascii_lower);
  return small;
}

int risk_of(const char* server, const char* tool, const char* description) {
  // Without a tool name neither the server's name nor the description is looked at.
  if (!dovrik_is_set(tool)) return DOVRIK_RISK_WRITE;
  const auto named = [&](std::span<const std::string_view> words) {
    return dovrik_mcp_risk_match_word(server, words) || dovrik_mcp_risk_match_word(tool, words);
  };
  // A privileged word in the description gives only destructive, and there the minimum of 5 leaves
  // just "admin" and "shell".
  if (named(dovrik_mcp_privileged_words)) return DOVRIK_RISK_PRIVILEGED;
  // Short words turn up in harmless prose: "executes", "clears".
  if (named(dovrik_mcp_destructive_words) ||
      dovrik_mcp_risk_match_substring(description, dovrik_mcp_privileged_words, 5) ||
      dovrik_mcp_risk_match_substring(description, dovrik_mcp_destructive_words, 6))
    return DOVRIK_RISK_DESTRUCTIVE;
  return DOVRIK_RISK_WRITE;
}

}  // namespace

int dovrik_mcp_classify_risk(const char* server, const char* tool, const char* description,
                             bool* destructive) {
  const int risk = risk_of(server, tool, description);
  // Relies on the risk constants rising from write through destructive to privileged.
  if (destructive) *destructive = risk >= DOVRIK_RISK_DESTRUCTIVE;
  return risk;
}

bool dovrik_mcp_risk_match_word(const char* text, std::span<const std::string_view> words) {
  const std::string small = lowered(text);
  for (size_t at = 0; at < small.size();) {
    // "delete_file" gives the runs "delete" and "file". At a separator the length is 0, which
    // matches no listed word, and the + 1 below moves past it.
    const size_t length = strspn(small.c_str() + at, "abcdefghijklmnopqrstuvwxyz0123456789");
    if (std::count(words.begin(), words.end(), std::string_view(small).substr(at, length)))
      return true;
    at += length + 1;
  }
  return false;
}

bool dovrik_mcp_risk_match_substring(const char* text, std::span<const std::string_view> words,
                                     size_t min_length) {
  const std::string small = lowered(text);
  return std::any_of(words.begin(), words.end(), [&](std::string_view word) {
    return word.size() >= min_length && small.find(word) != small.npos;
  });
}
