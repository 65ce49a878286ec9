/*
 * Forwards notices and polls to two optional callbacks held in plain globals; without them a
 * notice goes to standard error and a poll does nothing.
 */
#include "platform/ui_hooks.h"

#include <cstdio>

namespace {

void (*g_notice)(const char* text);
void (*g_poll)();

}  // namespace

void dovrik_platform_set_ui_hooks(void (*notice)(const char* text), void (*poll)()) {
  g_notice = notice;
  g_poll = poll;
}

void dovrik_platform_notice(const char* text) {
  if (g_notice)
    g_notice(text);
  else
    fputs(text, stderr);
}

void dovrik_platform_ui_poll() {
  if (g_poll) g_poll();
}
