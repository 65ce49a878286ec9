// term/startup_log.h — short notes of the start-up, kept back until the terminal is ready for them.
#pragma once

// Keeps a line (without its newline) for the flush. Main thread only; null does nothing.
void dovrik_startup_log_append(const char* line);

// Prints the kept lines on standard output, dimmed, and forgets them.
void dovrik_startup_log_flush();
