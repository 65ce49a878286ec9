// The HTTP client beside libcurl, both against nginx on loopback: one large download, and small
// requests on a kept connection. The processor time is what counts.
//
// links: curl
// needs: nginx-light libcurl4-openssl-dev
#include <benchmark/benchmark.h>
#include <curl/curl.h>
#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "base/arena.h"
#include "net/http.h"

namespace {

// The same number stands in the listen line of the configuration; change both together.
constexpr uint16_t port = 18081;
constexpr int64_t large_size = 1'000'000'000;
// With the daemon off, nginx stays the process that was forked, so its pid can be used to stop it.
// The high limit on requests keeps the server from closing the connection in the middle of a
// benchmark.
constexpr const char* config = R"(
daemon off; user root; worker_processes 1; pid pid; error_log error.log;
events {}
http {
  access_log off; sendfile on; keepalive_requests 1000000000;
  client_body_temp_path t; proxy_temp_path t; fastcgi_temp_path t; uwsgi_temp_path t; scgi_temp_path t;
  server { listen 127.0.0.1:18081; root .; }
})";

// nginx in a folder of its own, for as long as the program runs.
class server_t {
 public:
  server_t() {
    if (!mkdtemp(folder_)) abort();
    const std::string folder = folder_;
    write_file(folder + "/nginx.conf", config);
    write_file(folder + "/small", "hello\n");
    // truncate needs a file that exists. It then extends it to 1 GB without writing the data.
    write_file(folder + "/large", "");
    if (truncate((folder + "/large").c_str(), large_size) != 0) abort();
    pid_ = fork();
    if (pid_ == 0) {
      // The folder is the prefix for the relative paths in the configuration.
      execlp("nginx", "nginx", "-p", folder_, "-c", "nginx.conf", nullptr);
      _exit(127);
    }
    // Gives nginx time to start listening, since connect aborts when it is refused.
    usleep(500'000);
  }
  ~server_t() {
    kill(pid_, SIGTERM);
    // nginx has to be gone before its folder is removed, as it may still write there.
    waitpid(pid_, nullptr, 0);
    if (system(("rm -r " + std::string(folder_)).c_str()) != 0) perror(folder_);
  }

 private:
  static void write_file(const std::string& path, const char* text) {
    FILE* file = fopen(path.c_str(), "w");
    if (!file || fputs(text, file) < 0 || fclose(file) != 0) abort();
  }

  char folder_[32] = "/tmp/dovrik_bench_XXXXXX";
  pid_t pid_;
};

dovrik_http_conn_t* connect() {
  // Built at the first call and destroyed at exit, so nginx is not started when these benchmarks
  // are filtered out.
  static const server_t server;
  dovrik_http_conn_t* conn = nullptr;
  if (dovrik_http_connect("127.0.0.1", port, false, false, 0, nullptr, &conn, nullptr) != 0)
    abort();
  return conn;
}

CURL* curl(const char* path) {
  dovrik_http_close(connect());  // starts the server
  CURL* handle = curl_easy_init();
  // libcurl copies the string, so the temporary may go at the end of the statement.
  curl_easy_setopt(handle, CURLOPT_URL,
                   ("http://127.0.0.1:" + std::to_string(port) + path).c_str());
  curl_easy_setopt(handle, CURLOPT_FAILONERROR, 1L);
  curl_easy_setopt(handle, CURLOPT_BUFFERSIZE, 102400L);  // as the command does
  // The plus turns the lambda into a plain function pointer, which a variadic call needs.
  // Returning less than size * n would make curl stop the transfer.
  curl_easy_setopt(
      handle, CURLOPT_WRITEFUNCTION, +[](char*, size_t size, size_t n, void* total) {
        *static_cast<int64_t*>(total) += static_cast<int64_t>(size * n);
        return size * n;
      });
  return handle;
}

void download_ours(benchmark::State& state) {
  // Connecting happens ahead of the loop, so the measured downloads share one open connection.
  dovrik_http_conn_t* conn = connect();
  for (auto _ : state) {
    int64_t total = 0;
    const auto count = [](const void*, size_t n, void* user) {
      *static_cast<int64_t*>(user) += static_cast<int64_t>(n);
      return 0;
    };
    // The total is compared too, so a download that ends early counts as failed.
    if (dovrik_http_stream(conn, {.path = "/large"}, {}, count, &total) != 0 || total != large_size)
      state.SkipWithError("download failed");
  }
  dovrik_http_close(conn);
}

void download_curl(benchmark::State& state) {
  CURL* handle = curl("/large");
  for (auto _ : state) {
    int64_t total = 0;
    // total is a new variable in each round, so the handle has to be given its address again.
    curl_easy_setopt(handle, CURLOPT_WRITEDATA, &total);
    if (curl_easy_perform(handle) != CURLE_OK || total != large_size)
      state.SkipWithError("download failed");
  }
  curl_easy_cleanup(handle);
}

void small_ours(benchmark::State& state) {
  dovrik_http_conn_t* conn = connect();
  const dovrik_arena_scope_t arena;
  for (auto _ : state) {
    dovrik_http_response_t response;
    if (dovrik_http_request(conn, {.path = "/small"}, arena, &response) != 0)
      state.SkipWithError("request failed");
    // Drops the response of this round; otherwise memory would grow over the 10,000 requests.
    dovrik_arena_reset(arena);
  }
  dovrik_http_close(conn);
}

void small_curl(benchmark::State& state) {
  CURL* handle = curl("/small");
  int64_t total = 0;
  // The write function adds to this pointer, so it has to be set although the sum is not looked
  // at.
  curl_easy_setopt(handle, CURLOPT_WRITEDATA, &total);
  for (auto _ : state)
    if (curl_easy_perform(handle) != CURLE_OK) state.SkipWithError("request failed");
  curl_easy_cleanup(handle);
}

// A fixed count makes both sides transfer the same 5 GB. Without UseRealTime the table gets the
// processor time of this process, which leaves nginx's work out.
BENCHMARK(download_ours)
    ->Name("HTTP download/dovrik")
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(download_curl)
    ->Name("HTTP download/libcurl")
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(small_ours)
    ->Name("HTTP small requests/dovrik")
    ->Iterations(10'000)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK(small_curl)
    ->Name("HTTP small requests/libcurl")
    ->Iterations(10'000)
    ->Unit(benchmark::kMicrosecond);

}  // namespace
