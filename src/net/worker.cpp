/*
 * Runs HTTP requests on a pool of threads and hands each response body to the thread that awaits
 * it. A submitted job is owned by tasks and stands in queue until a thread takes it; that thread
 * collects the body in the job's pieces, and dovrik_worker_await takes them out and passes them to
 * the caller's function. One mutex guards the pool and its jobs, but is released while a request
 * runs and while the caller's function does. A job, even a cancelled one, stays in tasks until it
 * is awaited or the pool is freed.
 */
#include "net/worker.h"

#include <algorithm>
#include <cstdio>
#include <deque>
#include <memory>
#include <new>
#include <string>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "base/io_interrupt.h"
#include "net/http_pool.h"
#include "platform/shim.h"
#include "platform/thread.h"
#include "platform/ui_hooks.h"

namespace {

constexpr size_t max_queued = 64;
// Counts jobs that are queued, running, or done but not awaited, so results that nobody collects
// will in the end block new submissions.
constexpr size_t max_tasks = 128;
constexpr size_t max_waiting_bytes = 1 << 20;  // of a body that its reader is slow to take
// The longest that await sleeps before it polls the UI and looks at the interrupt flags again.
constexpr int await_slice_ms = 25;
constexpr dovrik_http_pool_config_t kept_connections = {
    .pool_size = 8, .idle_timeout_s = 60, .use_tls = 0, .insecure = 0, .connect_timeout_ms = 0};

struct job_t {
  dovrik_worker_t* pool;
  // The job keeps the pointers and copies nothing, so host, path, body and headers must stay valid
  // until the job has been awaited.
  const char* host;
  uint16_t port;
  bool use_tls, insecure;
  int timeout_ms;
  const char* path;
  const char* content_type;  // NULL for GET
  const void* body;
  size_t len;
  const char* extra_headers;
  int* caller_flag;

  // Below: guarded by the pool's mutex, but for `cancelled`, which is the interrupt flag of the
  // thread that runs the job.
  uint64_t id = 0;
  int cancelled = 0;
  bool done = false;
  int status = 0, result = 0, retry_after = 0;
  char error[4096] = "";
  std::vector<std::string> pieces{};  // received, not yet taken by await
  size_t waiting_bytes = 0;
  dovrik_cond_t* changed = nullptr;

  ~job_t() { dovrik_cond_free(changed); }

  bool is_interrupted() const { return caller_flag && dovrik_flag_get(caller_flag); }
};

timespec from_now(int64_t ms) {
  timespec when;
  dovrik_deadline_set(&when, ms);
  return when;
}

}  // namespace

struct dovrik_worker_t {
  int min_threads, max_threads;
  int64_t idle_ms;
  dovrik_mutex_t* mutex = nullptr;
  dovrik_cond_t* work = nullptr;  // a job was queued, or the pool stops
  dovrik_cond_t* left = nullptr;  // the last thread is gone
  dovrik_http_pool_t* connections = nullptr;
  bool stopping = false;
  int threads = 0;
  size_t idle = 0;
  uint64_t last_id = DOVRIK_WORKER_TASK_INVALID;
  std::deque<job_t*> queue{};
  // Owned through pointers, so a job keeps its address when the vector grows; the queue and the
  // running threads rely on that.
  std::vector<std::unique_ptr<job_t>>
      tasks{};  // all that are not yet awaited, queued ones included

  ~dovrik_worker_t() {
    dovrik_cond_free(left);
    dovrik_cond_free(work);
    dovrik_mutex_free(mutex);
    dovrik_http_pool_free(connections);
  }

  // Needs the mutex. The job found stays valid until it is erased from tasks.
  job_t* find(uint64_t id) const {
    for (const auto& job : tasks)
      if (job->id == id) return job.get();
    return nullptr;
  }

  // A queued job is over at once; a running one ends its exchange within 100 ms.
  void cancel(job_t* job) {
    dovrik_flag_set(&job->cancelled, 1);
    // Still in the queue means that no thread will ever run it, so it has to be marked done here
    // or its await would not end.
    if (std::erase(queue, job) > 0) {
      job->result = DOVRIK_ERR_HTTP_INTERRUPTED;
      job->done = true;
    }
    // Wakes both an await and a thread that waits in on_chunk for room.
    dovrik_cond_broadcast(job->changed);
  }
};

namespace {

int on_chunk(const void* data, size_t len, void* user) {
  job_t* job = static_cast<job_t*>(user);
  const dovrik_mutex_scope_t lock(job->pool->mutex);
  // While too much is waiting, the thread stops reading from the network. The test comes before
  // the append, so one chunk may go over the limit: 1,048,575 bytes waiting plus a chunk of 16,384
  // make 1,064,959.
  while (job->waiting_bytes >= max_waiting_bytes && !dovrik_flag_get(&job->cancelled))
    dovrik_cond_wait(job->changed, job->pool->mutex);
  if (dovrik_flag_get(&job->cancelled)) return DOVRIK_ERR_HTTP_INTERRUPTED;
  job->pieces.emplace_back(static_cast<const char*>(data), len);
  job->waiting_bytes += len;
  dovrik_cond_broadcast(job->changed);
  return 0;
}

// Everything that waits here sees the job's cancellation, the resolver and the handshake included.
int run(job_t* job, int* status, int* retry_after) {
  const dovrik_interrupt_scope_t interruptible(&job->cancelled);
  // The caller may have given up while the job was still in the queue.
  if (job->is_interrupted()) return DOVRIK_ERR_HTTP_INTERRUPTED;
  dovrik_http_pool_t* connections = job->pool->connections;
  int error = 0;
  dovrik_http_conn_t* conn =
      dovrik_http_pool_checkout(connections, job->host, job->port, job->use_tls, job->insecure,
                                job->timeout_ms, nullptr, &error);
  if (!conn) return error;
  // During the checkout above only the job's own flag was watched; from here on the connection
  // sees the caller's flag too.
  dovrik_http_set_cancel_flag(conn, job->caller_flag);
  const int rc = dovrik_http_stream(conn,
                                    {.method = job->content_type ? "POST" : "GET",
                                     .path = job->path,
                                     .content_type = job->content_type,
                                     .body = job->body,
                                     .len = job->len,
                                     .extra_headers = job->extra_headers},
                                    {.status = status,
                                     .retry_after_secs = retry_after,
                                     .error = job->error,
                                     .error_size = sizeof job->error},
                                    on_chunk, job);
  // Asked before the connection goes back, because after that it belongs to the pool again.
  const bool stale = dovrik_http_is_stale(conn);
  dovrik_http_pool_return(connections, conn);
  // A stale connection says nothing about the request, so this attempt's result is dropped and the
  // job starts over with another checkout.
  return stale ? run(job, status, retry_after) : rc;
}

// Waits for a job; NULL once the thread is no longer needed.
job_t* next_job(dovrik_worker_t* pool) {
  bool expired = false;
  // submit compares this count with the queue to decide whether another thread is needed.
  pool->idle++;
  // A thread leaves after an idle period only while there are more than the minimum. With a
  // minimum of 1 and three idle threads, two leave and the third stays. The mutex is held from
  // this test until thread_main lowers the count, so two threads can't leave on the same count.
  while (pool->queue.empty() && !pool->stopping &&
         !(expired && pool->threads > pool->min_threads)) {
    const timespec until = from_now(pool->idle_ms);
    expired = dovrik_cond_timedwait(pool->work, pool->mutex, &until) != 0;
  }
  pool->idle--;
  if (pool->queue.empty() || pool->stopping) return nullptr;
  job_t* job = pool->queue.front();
  pool->queue.pop_front();
  return job;
}

void* thread_main(void* arg) {
  dovrik_worker_t* pool = static_cast<dovrik_worker_t*>(arg);
  const dovrik_mutex_scope_t lock(pool->mutex);
  while (job_t* job = next_job(pool)) {
    dovrik_mutex_unlock(pool->mutex);
    // Locals, because the mutex is not held during the run; the job receives them once it is
    // locked again.
    int status = 0, retry_after = 0;
    const int result = run(job, &status, &retry_after);
    dovrik_mutex_lock(pool->mutex);
    job->status = status;
    job->retry_after = retry_after;
    job->result = result;
    // From here an await may free the job as soon as the mutex is released, so the broadcast comes
    // first and the job is not touched afterwards.
    job->done = true;
    dovrik_cond_broadcast(job->changed);
  }
  if (--pool->threads == 0) dovrik_cond_broadcast(pool->left);
  return nullptr;
}

bool add_thread(dovrik_worker_t* pool) {
  dovrik_thread_t thread;
  if (dovrik_thread_create_helper(&thread, 1, thread_main, pool) != 0) return false;
  // The caller holds the mutex, so the new thread can't get past its first lock before it has been
  // counted.
  pool->threads++;
  return true;
}

uint64_t submit(dovrik_worker_t* pool, std::unique_ptr<job_t> job) {
  if (!job) return DOVRIK_WORKER_TASK_INVALID;
  job->changed = dovrik_cond_new(1);
  if (!job->changed) return DOVRIK_WORKER_TASK_INVALID;
  // The request runs on another thread, so the submitter's own interrupt flag is carried along
  // when no flag was given. It must outlive the job.
  if (!job->caller_flag) job->caller_flag = dovrik_interrupt_current();

  const dovrik_mutex_scope_t lock(pool->mutex);
  if (pool->stopping || pool->queue.size() >= max_queued || pool->tasks.size() >= max_tasks)
    return DOVRIK_WORKER_TASK_INVALID;
  // Each queued job already claims an idle thread: with one idle and one queued a thread is added,
  // with two idle and one queued it is not. A failure to add one matters only if there are no
  // threads at all, which the next line checks.
  if (pool->idle <= pool->queue.size() && pool->threads < pool->max_threads) add_thread(pool);
  if (pool->threads == 0) return DOVRIK_WORKER_TASK_INVALID;
  const uint64_t id = job->id = ++pool->last_id;
  pool->queue.push_back(job.get());
  pool->tasks.push_back(std::move(job));
  dovrik_cond_signal(pool->work);
  return id;
}

}  // namespace

dovrik_worker_t* dovrik_worker_alloc(int min_threads, int max_threads, int64_t idle_ms) {
  // Bounds are made consistent rather than refused: 0 and 0 become 1 and 1, while 4 and 2 become 4
  // and 4.
  min_threads = std::max(min_threads, 1);
  std::unique_ptr<dovrik_worker_t> pool(new (std::nothrow) dovrik_worker_t{
      min_threads, std::max(max_threads, min_threads), idle_ms > 0 ? idle_ms : 60000});
  if (!pool) return nullptr;
  pool->mutex = dovrik_mutex_new(0);
  pool->work = dovrik_cond_new(1);
  pool->left = dovrik_cond_new(1);
  pool->connections = dovrik_http_pool_alloc(&kept_connections);
  if (!pool->mutex || !pool->work || !pool->left || !pool->connections) return nullptr;
  {
    const dovrik_mutex_scope_t lock(pool->mutex);
    // Stops at the first failure. Even a pool without threads is returned, since submit tries
    // again to add one.
    while (pool->threads < min_threads && add_thread(pool.get())) {
    }
  }
  return pool.release();
}

void dovrik_worker_free(dovrik_worker_t* pool) {
  if (!pool) return;
  dovrik_mutex_lock(pool->mutex);
  pool->stopping = true;
  // Cancelling changes the queue but not tasks, so this loop may walk over tasks. Running jobs end
  // early, and their threads then see stopping and leave.
  for (const auto& job : pool->tasks) pool->cancel(job.get());
  dovrik_cond_broadcast(pool->work);
  while (pool->threads > 0) dovrik_cond_wait(pool->left, pool->mutex);
  dovrik_mutex_unlock(pool->mutex);
  // Frees the jobs that nobody awaited as well. No other thread may still be inside a call on this
  // pool.
  delete pool;
}

uint64_t dovrik_worker_submit_post_stream(dovrik_worker_t* pool, const char* host, uint16_t port,
                                          bool use_tls, bool insecure, int timeout_ms,
                                          const char* path, const char* content_type,
                                          const void* body, size_t len, const char* extra_headers,
                                          int* cancel_flag) {
  if (!pool || !host || !path) return DOVRIK_WORKER_TASK_INVALID;
  // The content type must not stay NULL here, because run would then send a GET.
  return submit(pool, std::unique_ptr<job_t>(new (std::nothrow) job_t{
                          pool, host, port, use_tls, insecure, timeout_ms, path,
                          content_type ? content_type : "application/octet-stream", body, len,
                          extra_headers, cancel_flag}));
}

uint64_t dovrik_worker_submit_get_stream(dovrik_worker_t* pool, const char* host, uint16_t port,
                                         bool use_tls, bool insecure, int timeout_ms,
                                         const char* path, const char* extra_headers,
                                         int* cancel_flag) {
  if (!pool || !host || !path) return DOVRIK_WORKER_TASK_INVALID;
  return submit(pool, std::unique_ptr<job_t>(new (std::nothrow) job_t{
                          pool, host, port, use_tls, insecure, timeout_ms, path, nullptr, nullptr,
                          0, extra_headers, cancel_flag}));
}

int dovrik_worker_await(dovrik_worker_t* pool, uint64_t task, dovrik_http_chunk_fn on_chunk,
                        void* user, int* status, int* result, int* retry_after_secs, char* error,
                        size_t error_size) {
  if (!pool) return DOVRIK_ERR_WORKER_BAD_TASK;
  dovrik_mutex_lock(pool->mutex);
  // The pointer stays valid while the mutex is released below, since only an await or freeing the
  // pool removes the job. A task must therefore be awaited by one thread only.
  job_t* job = pool->find(task);
  bool refused = false;
  int64_t rest_until = 0;  // set once on_chunk has had enough
  for (bool done = !job; !done;) {
    if (job->pieces.empty() && !job->done) {
      const timespec until = from_now(await_slice_ms);
      dovrik_cond_timedwait(job->changed, pool->mutex, &until);
    }
    // Takes all pieces at once, so that the caller's function runs without the mutex and the
    // worker can go on receiving meanwhile.
    const std::vector<std::string> pieces = std::exchange(job->pieces, {});
    job->waiting_bytes = 0;
    // Read under the same lock as the pieces: once it is true nothing more is added, so this round
    // hands over the last of the body.
    done = job->done;
    // There is room again for a thread that waits in on_chunk.
    dovrik_cond_broadcast(job->changed);
    dovrik_mutex_unlock(pool->mutex);

    const int64_t now = dovrik_platform_monotonic_ms();
    for (const std::string& piece : pieces) {
      if (refused || !on_chunk) break;
      const int rc = on_chunk(piece.data(), piece.size(), user);
      refused = rc < 0;
      // A positive answer lets the job run on for DOVRIK_WORKER_REST_MS, counted from the first
      // such answer, and later pieces are still delivered. A negative one ends it in this round.
      if (rc > 0 && !rest_until) rest_until = now + DOVRIK_WORKER_REST_MS;
    }
    dovrik_platform_ui_poll();
    const bool stop = refused || (rest_until && now >= rest_until) || dovrik_is_interrupted() ||
                      job->is_interrupted();

    dovrik_mutex_lock(pool->mutex);
    // Cancelling doesn't end the loop: a running thread still uses the job, so await stays until
    // the job is done.
    if (stop && !job->cancelled) pool->cancel(job);
  }
  if (job) {
    if (status) *status = job->status;
    // The job may have completed before its last piece was refused; the refusal then counts, not
    // the job's success.
    if (result) *result = refused ? DOVRIK_ERR_HTTP_INTERRUPTED : job->result;
    if (retry_after_secs) *retry_after_secs = job->retry_after;
    if (error && error_size) snprintf(error, error_size, "%s", job->error);
    std::erase_if(pool->tasks, [job](const auto& owner) { return owner.get() == job; });
  }
  dovrik_mutex_unlock(pool->mutex);
  return job ? 0 : DOVRIK_ERR_WORKER_BAD_TASK;
}

void dovrik_worker_cancel_task(dovrik_worker_t* pool, uint64_t task) {
  if (!pool) return;
  const dovrik_mutex_scope_t lock(pool->mutex);
  // An unknown or already awaited id is ignored. The job stays in tasks, and its await reports how
  // it ended.
  if (job_t* job = pool->find(task)) pool->cancel(job);
}
