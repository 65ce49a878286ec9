/*
 * Puts one worker pool through eleven checks against small servers on the loopback interface. The
 * pool has one to two threads with an idle time of 50 ms and is shared by all the cases, so they
 * run in order and each must await its tasks before the next begins. A case submits a request,
 * mostly through the get lambda, and an outcome_t awaits it and keeps every output for the check.
 * Only the tasks submitted for the last two checks stay unawaited, and freeing the pool has to
 * deal with them.
 */
#include "net/worker.h"

#include <ctime>
#include <string>

#include "base/io_interrupt.h"
#include "net/loopback.h"
#include "selftest/tap.h"

namespace {

// The 0 lets the body go on; a negative result would cancel the task and a positive one would say
// that enough has come.
int append(const void* data, size_t len, void* user) {
  static_cast<std::string*>(user)->append(static_cast<const char*>(data), len);
  return 0;
}

// Keeps the piece before refusing it, so that the body shows how many pieces were handed over.
int refuse(const void* data, size_t len, void* user) {
  append(data, len, user);
  return -1;
}

// Constructing one is what awaits the task, so the body grows on the constructing thread. The
// error buffer holds the longest error text, 4095 bytes, and its terminator.
struct outcome_t {
  int rc, status = 0, result = 0, retry_after = 0;
  char error[4096] = "";
  std::string body;

  outcome_t(dovrik_worker_t* pool, uint64_t task, dovrik_http_chunk_fn on_chunk = append) {
    rc = dovrik_worker_await(pool, task, on_chunk, &body, &status, &result, &retry_after, error,
                             sizeof error);
  }
};

}  // namespace

int test_worker() {
  dovrik_test_plan(11);
  dovrik_worker_t* pool = dovrik_worker_alloc(1, 2, 50);
  const auto get = [&](const dovrik_loopback_t& server, int timeout_ms = 60'000,
                       int* flag = nullptr) {
    return dovrik_worker_submit_get_stream(pool, "127.0.0.1", server.port(), false, false,
                                           timeout_ms, "/", nullptr, flag);
  };
  const dovrik_loopback_t silent(dovrik_loopback_linger);

  {
    // More than may wait at a time.
    const std::string big(5'000'000, 'x');
    // The handler reads big by reference; big is declared first and so is destroyed after the
    // server.
    const dovrik_loopback_t server([&](int fd) {
      dovrik_loopback_request(fd);
      dovrik_loopback_send(fd, "HTTP/1.1 200 OK\r\nContent-Length: 5000000\r\n\r\n" + big);
    });
    const outcome_t got(pool, get(server));
    dovrik_test_ok(got.rc == 0 && got.status == 200 && got.result == 0 && got.body == big,
                   "a body arrives whole on the calling thread");
  }
  {
    const dovrik_loopback_t server([](int fd) {
      // Two requests are answered on each connection. The third is read below but gets no answer,
      // so it has to be made again on a new connection: four requests need two.
      for (int left = 2; left > 0 && !dovrik_loopback_request(fd).empty(); left--)
        dovrik_loopback_send(fd, "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok");
      dovrik_loopback_request(fd);
    });
    std::string all;
    // Each temporary awaits its task before the next is submitted, so a kept connection is free to
    // be used again.
    for (int i = 0; i < 4; i++) all += outcome_t(pool, get(server)).body;
    dovrik_test_ok(all == "okokokok" && server.accepted() == 2,
                   "connections are kept, and replaced when the server has had enough of them");
  }
  {
    // Below the limit of 4095 bytes, so the text must come back uncut.
    const std::string reason(4000, 'r');
    const dovrik_loopback_t server([&](int fd) {
      dovrik_loopback_request(fd);
      dovrik_loopback_send(
          fd, "HTTP/1.1 503 Busy\r\nRetry-After: 3\r\nContent-Length: 4000\r\n\r\n" + reason);
    });
    const outcome_t got(pool, dovrik_worker_submit_post_stream(
                                  pool, "127.0.0.1", server.port(), false, false, 60'000, "/",
                                  "text/plain", "x", 1, nullptr, nullptr));
    dovrik_test_ok(got.status == 503 && got.result == DOVRIK_ERR_HTTP_STATUS &&
                       got.retry_after == 3 && got.error == reason,
                   "an error comes with its text");
  }
  {
    const dovrik_loopback_t server([](int fd) {
      dovrik_loopback_request(fd);
      dovrik_loopback_send(fd,
                           "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n"
                           "3\r\none\r\n3\r\ntwo\r\n0\r\n\r\n");
    });
    const uint64_t task = get(server);
    // Gives both chunks time to arrive before anyone awaits them. The body must still end at
    // "one": after a refusal the callback is not called again.
    usleep(100'000);
    const outcome_t got(pool, task, refuse);
    dovrik_test_ok(got.result == DOVRIK_ERR_HTTP_INTERRUPTED && got.body == "one",
                   "a refused piece cancels, even when everything has arrived");
  }
  {
    const outcome_t got(pool, get(silent, 200));
    dovrik_test_ok(got.result == DOVRIK_ERR_HTTP_TIMEOUT, "a silent server times out");
  }
  {
    static int flag;
    // With at most two threads, the third task has to wait in the queue. All three watch the same
    // flag.
    const uint64_t running = get(silent, 60'000, &flag), other = get(silent, 60'000, &flag),
                   queued = get(silent, 60'000, &flag);
    usleep(50'000);
    dovrik_flag_set(&flag, 1);
    // The queued task is awaited first, so its end can't depend on the running ones having been
    // awaited.
    const outcome_t last(pool, queued), first(pool, running), second(pool, other);
    dovrik_test_ok(last.result == DOVRIK_ERR_HTTP_INTERRUPTED &&
                       first.result == DOVRIK_ERR_HTTP_INTERRUPTED &&
                       second.result == DOVRIK_ERR_HTTP_INTERRUPTED,
                   "an interrupt ends running and queued tasks");
  }
  {
    static int flag;
    // Set up before the submission, because get passes a null flag, which stands for the flag of
    // this thread.
    const dovrik_interrupt_scope_t scope(&flag);
    const uint64_t task = get(silent);
    dovrik_set_interrupted(1);
    const outcome_t got(pool, task);
    dovrik_test_ok(got.result == DOVRIK_ERR_HTTP_INTERRUPTED,
                   "the caller's own flag is the default");
  }
  {
    const uint64_t task = get(silent);
    dovrik_worker_cancel_task(pool, task);
    const outcome_t got(pool, task);
    dovrik_test_ok(got.result == DOVRIK_ERR_HTTP_INTERRUPTED, "so does a cancellation");
  }
  {
    const dovrik_loopback_t server([](int fd) {
      dovrik_loopback_request(fd);
      dovrik_loopback_send(fd, "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok");
    });
    const clock_t used = clock();
    usleep(200'000);  // the second thread is gone by now
    // clock() counts processor time, not elapsed time: threads that spin through the 200 ms pause
    // would use more than the 50 ms allowed here.
    const bool at_rest = clock() - used < CLOCKS_PER_SEC / 20;
    const outcome_t got(pool, get(server));
    dovrik_test_ok(at_rest && got.body == "ok", "the pool rests in a pause and works on after it");
  }
  dovrik_test_ok(get(silent) &&
                     dovrik_worker_submit_get_stream(nullptr, "h", 80, false, false, 0, "/",
                                                     nullptr, nullptr) == 0 &&
                     dovrik_worker_submit_get_stream(pool, nullptr, 80, false, false, 0, "/",
                                                     nullptr, nullptr) == 0 &&
                     dovrik_worker_await(pool, 12345, nullptr, nullptr, nullptr, nullptr, nullptr,
                                         nullptr, 0) == DOVRIK_ERR_WORKER_BAD_TASK,
                 "wrong arguments make no task");
  // One task is left from the check above. With 64 places in the queue that leaves 63 for this
  // loop, and one more for each task that a thread has taken out. The limit of 200 ends the loop
  // if nothing is ever refused.
  int accepted = 0;
  while (accepted < 200 && get(silent)) accepted++;
  dovrik_test_ok(accepted >= 63 && accepted <= 66, "the queue is bounded");
  // The silent server is destroyed only when the function returns, so it is still there while the
  // pool cancels these tasks.
  dovrik_worker_free(pool);  // with all of these unfinished
  dovrik_worker_free(nullptr);
  return dovrik_test_done();
}
