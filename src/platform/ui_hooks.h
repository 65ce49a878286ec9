// platform/ui_hooks.h — the two things that code without a terminal needs of one: to say a line,
// and to let a waiting main thread look after keys and window size.
#pragma once

// Installed once, before any other thread starts. Either may be null.
void dovrik_platform_set_ui_hooks(void (*notice)(const char* text), void (*poll)());

// Tells the user one line, with its line end, from any thread. Without a hook: on standard error.
void dovrik_platform_notice(const char* text);

// The poll step of a long wait. Never blocks; any thread may call it.
void dovrik_platform_ui_poll();
