// net/worker.h — streamed HTTP requests on background threads.
//
// The thread that needs an answer submits a request and awaits it: the body reaches its callback on
// that thread, which meanwhile keeps serving the terminal. Every submitted task must be awaited.
// Connections are kept for a minute and serve the requests that follow.
#pragma once

#include <cstddef>
#include <cstdint>

#include "net/http.h"

struct dovrik_worker_t;

constexpr uint64_t DOVRIK_WORKER_TASK_INVALID = 0;
constexpr int DOVRIK_ERR_WORKER_BAD_TASK = -1191;
constexpr int DOVRIK_WORKER_REST_MS = 500;  // see dovrik_worker_await

// Starts min_threads threads; up to max_threads are running while there is work, and those above
// the minimum end after idle_ms without any (0 or less means 60000). NULL without memory.
dovrik_worker_t* dovrik_worker_alloc(int min_threads, int max_threads, int64_t idle_ms);

// Cancels all tasks, waits for the threads and frees everything; NULL does nothing.
void dovrik_worker_free(dovrik_worker_t* pool);

// Queue a request; see dovrik_http_connect and the streamed requests of net/http.h. Strings and
// body are not copied: they must stay until the task was awaited. *cancel_flag stops the task once
// it is non-zero; NULL stands for the calling thread's interrupt flag. Returns the task, or
// DOVRIK_WORKER_TASK_INVALID for a NULL pool, host or path, when too much is queued (64 waiting,
// 128 in all) or without memory.
uint64_t dovrik_worker_submit_post_stream(dovrik_worker_t* pool, const char* host, uint16_t port,
                                          bool use_tls, bool insecure, int timeout_ms,
                                          const char* path, const char* content_type,
                                          const void* body, size_t len, const char* extra_headers,
                                          int* cancel_flag);
uint64_t dovrik_worker_submit_get_stream(dovrik_worker_t* pool, const char* host, uint16_t port,
                                         bool use_tls, bool insecure, int timeout_ms,
                                         const char* path, const char* extra_headers,
                                         int* cancel_flag);

// Waits for the task and hands its body to on_chunk on the calling thread. An interrupt of this
// thread, the task's cancel flag or a negative result of on_chunk cancels the task, which then ends
// with DOVRIK_ERR_HTTP_INTERRUPTED. A positive result says that on_chunk has all it wants: the task
// is cancelled likewise unless it ends by itself within DOVRIK_WORKER_REST_MS.
//
// Returns 0 once the task ended, with its HTTP status, its result (a code of net/http.h),
// Retry-After in seconds and the start of an error body, at most 4095 bytes; or
// DOVRIK_ERR_WORKER_BAD_TASK. Every output may be NULL.
int dovrik_worker_await(dovrik_worker_t* pool, uint64_t task, dovrik_http_chunk_fn on_chunk,
                        void* user, int* status, int* result, int* retry_after_secs, char* error,
                        size_t error_size);

// Asks a task to end soon; it must still be awaited. Unknown tasks are ignored.
void dovrik_worker_cancel_task(dovrik_worker_t* pool, uint64_t task);
