/*
 * Gathers lines in one string of limited size and prints them together at the flush.
 */
#include "term/startup_log.h"

#include <cstdio>
#include <cstring>
#include <string>

#include "term/output.h"

namespace {

constexpr size_t max_length = 2047;

std::string g_lines;
bool g_truncated;

}  // namespace

void dovrik_startup_log_append(const char* line) {
  if (!line) return;
  // A line that doesn't fit is dropped whole; a shorter one after it may still be kept.
  if (g_lines.size() + strlen(line) + 2 > max_length) {
    g_truncated = true;
    return;
  }
  g_lines.append(line).append("\n");
}

void dovrik_startup_log_flush() {
  if (g_truncated) g_lines += "... (startup log truncated)\n";
  if (g_lines.empty()) return;
  dovrik_style_puts(stdout, DOVRIK_STYLE_DIM, g_lines.c_str());
  dovrik_out_flush(stdout);
  g_lines.clear();
  g_truncated = false;
}
