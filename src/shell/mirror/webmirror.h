// shell/mirror/webmirror.h — shows the terminal in a browser and lets that type into it.
//
// What the process writes goes into a ring, and from there as server-sent events to every open
// page, which is a small terminal of its own (page.html). Keys come back by POST and land in a pipe
// that the editor and the pickers read beside standard input. A page that lags behind can't answer
// a question that it has not shown. Every request needs the credentials.
//
// In this order: alloc, set_credentials, start, tee_stdio … untee_stdio, stop, free. A stopped
// mirror can start again. Results are 0 or -1.
#pragma once

#include <cstdint>
#include <string_view>

struct dovrik_webmirror_t;

dovrik_webmirror_t* dovrik_webmirror_alloc();  // null without memory or descriptors
void dovrik_webmirror_free(dovrik_webmirror_t* mirror);

// Neither may be blank; at most 63 and 127 bytes. Only before the start, as the next.
int dovrik_webmirror_set_credentials(dovrik_webmirror_t* mirror, std::string_view user,
                                     std::string_view password);
// Runs on a thread of the server for every Ctrl-C, which does not go into the pipe.
void dovrik_webmirror_set_interrupt_cb(dovrik_webmirror_t* mirror, void (*callback)());

// A null address is 127.0.0.1; with port 0 the system picks one.
int dovrik_webmirror_start(dovrik_webmirror_t* mirror, const char* bind_address, int port);
void dovrik_webmirror_stop(dovrik_webmirror_t* mirror);

// Puts streams in the place of `stdout` and `stderr` that also feed the mirror. Between turns only.
void dovrik_webmirror_tee_stdio(dovrik_webmirror_t* mirror);
void dovrik_webmirror_untee_stdio(dovrik_webmirror_t* mirror);

void dovrik_webmirror_feed(dovrik_webmirror_t* mirror, std::string_view bytes);  // any thread
// What was fed so far ends with a question. The program's own questions tell it themselves.
void dovrik_webmirror_ask(dovrik_webmirror_t* mirror);
// Clears the pages and leaves the message (may be null) on them.
void dovrik_webmirror_announce_shutdown(dovrik_webmirror_t* mirror, const char* message);

int dovrik_webmirror_input_fd(const dovrik_webmirror_t* mirror);
// Types into that, from any thread. -1 when nobody takes all of it for two seconds, or sooner once
// `stop` (may be null) is set.
int dovrik_webmirror_send_bytes(dovrik_webmirror_t* mirror, std::string_view bytes,
                                const int* stop = nullptr);

int dovrik_webmirror_is_running(const dovrik_webmirror_t* mirror);
unsigned dovrik_webmirror_port(const dovrik_webmirror_t* mirror);  // 0 while it doesn't run
unsigned dovrik_webmirror_client_count(const dovrik_webmirror_t* mirror);
uint64_t dovrik_webmirror_overrun_count(dovrik_webmirror_t* mirror);
