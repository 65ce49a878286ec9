// dovrik serve: one folder on the web, and perhaps a FastCGI application under a prefix.
#include <climits>
#include <cstdarg>
#include <cstring>
#include <memory>
#include <string>

#include "base/io_interrupt.h"
#include "cli/serve_files.h"
#include "config/cli_options.h"
#include "config/subcmd_row.h"
#include "httpd/httpd_fcgi.h"
#include "httpd/httpd_router.h"
#include "platform/shim.h"
#include "platform/signals.h"
#include "platform/thread.h"
#include "term/output.h"

namespace {

constexpr char help[] = R"(Usage: %s serve [DOCROOT] [options]
  Serve the files of a directory over HTTP or HTTPS.

  --bind ADDR             Address to listen on (default 127.0.0.1)
  --port N                Port (default 8080; 0 = ephemeral)
  --docroot DIR           Directory to serve (default .)
  --threads N             Requests answered at once (default 4)
  --keepalive-timeout MS  Wait for a connection's next request (default 5000; 0 = off)
  --cert FILE --key FILE  HTTPS with this PEM pair (TLS 1.2 or newer)
  --fcgi PREFIX=DIR@ADDR  Pass paths under PREFIX to a FastCGI server with its scripts
                          in DIR; ADDR is host:port or an absolute Unix socket path

Examples:
  %s serve ./public
  %s serve --port 8443 --cert cert.pem --key key.pem
  %s serve ./www --fcgi /cgi=./www@127.0.0.1:9000
                          Every path under the prefix is run: keep only scripts in ./www/cgi

Defaults to loopback — pass --bind 0.0.0.0 to expose deliberately.
Blocks until Ctrl-C / SIGTERM.
)";

constexpr int bad_usage = 2, unavailable = 69, internal = 70;

__attribute__((format(printf, 2, 3))) int fail(int code, const char* format, ...) {
  va_list args;
  va_start(args, format);
  dovrik_out_puts(stderr, "dovrik serve: ");
  dovrik_out_vprintf(stderr, format, args);
  va_end(args);
  return code;
}

int dovrik_cli_serve_parse_int(const char* text, long min, long max, long* out) {
  char* end;
  const long value = strtol(text, &end, 10);
  if (end == text || *end || value < min || value > max) return -1;
  *out = value;
  return 0;
}

// 0 or the exit code, as the next two.
int configure(const dovrik_cli_options_t* options, dovrik_httpd_config_t* config) {
  dovrik_httpd_config_default(config);
  config->port = 8080;
  config->keepalive_timeout_ms = 5000;
  if (options->serve_bind) config->bind_address = options->serve_bind;
  const struct {
    const char *name, *text;
    long min, max;
    int* value;
  } numbers[] = {
      {"port", options->serve_port, 0, 65535, &config->port},
      {"threads", options->serve_threads, 1, 1024, &config->threads},
      {"keepalive-timeout", options->serve_keepalive_timeout, 0, 3600000,
       &config->keepalive_timeout_ms},
  };
  for (const auto& number : numbers) {
    long value = *number.value;
    if (number.text && dovrik_cli_serve_parse_int(number.text, number.min, number.max, &value) != 0)
      return fail(bad_usage, "invalid --%s: %s\n", number.name, number.text);
    *number.value = static_cast<int>(value);
  }
  if (!options->serve_cert != !options->serve_key)
    return fail(bad_usage, "--cert and --key must be given together.\n");
  config->tls_cert_file = options->serve_cert;
  config->tls_key_file = options->serve_key;
  return 0;
}

struct gateway_t {
  char docroot[PATH_MAX];
  dovrik_fcgi_backend_t backend;
};

int mount_gateway(const char* value, gateway_t* gateway, dovrik_httpd_router_t* router) {
  const char* equals = strchr(value, '=');
  const char* at = equals ? strchr(equals, '@') : nullptr;
  if (*value != '/' || !at || at == equals + 1 || !at[1])
    return fail(bad_usage,
                "invalid --fcgi (expected PREFIX=DIR@HOST:PORT, e.g. /cgi=./www@127.0.0.1:9000)\n");
  std::string prefix(value, equals);
  const std::string folder(equals + 1, at);
  if (prefix.size() > 255 || folder.size() >= PATH_MAX)
    return fail(bad_usage, "--fcgi value too long\n");
  if (!realpath(folder.c_str(), gateway->docroot))
    return fail(bad_usage, "--fcgi docroot not accessible: %s\n", folder.c_str());
  // "/app/" would match no script, and their sources would be served as files.
  while (prefix.size() > 1 && prefix.ends_with('/')) prefix.pop_back();
  gateway->backend = {at + 1, gateway->docroot, 0, 0};
  dovrik_httpd_router_add(router, nullptr, prefix.c_str(), 1, dovrik_httpd_fastcgi_handler,
                          &gateway->backend);
  return 0;
}

struct serving_t {
  dovrik_httpd_t* server;
  int failed;
};

void* dovrik_cli_serve_run_thread(void* arg) {
  auto* serving = static_cast<serving_t*>(arg);
  dovrik_flag_set(&serving->failed, dovrik_httpd_run(serving->server) != 0);
  return nullptr;
}

int serve_until_signal(dovrik_httpd_t* server) {
  serving_t serving = {server, 0};
  dovrik_thread_t thread;
  if (dovrik_thread_create_helper(&thread, 0, dovrik_cli_serve_run_thread, &serving) != 0)
    return fail(internal, "cannot start workers\n");
  while (!dovrik_flag_get(&dovrik_interrupted) && !dovrik_flag_get(&g_sigterm) &&
         !dovrik_flag_get(&serving.failed))
    poll(nullptr, 0, 200);
  dovrik_out_puts(stdout, "\ndovrik serve: shutting down\n");
  dovrik_httpd_stop(server);
  dovrik_thread_join(thread, nullptr);
  return serving.failed ? fail(internal, "cannot start workers\n") : 0;
}

int dovrik_cli_serve_main(const dovrik_cli_options_t* options, const char* word) {
  dovrik_httpd_config_t config;
  if (const int code = configure(options, &config)) return code;
  const char* folder = options->serve_docroot ?: word ?: ".";
  char root[PATH_MAX];
  if (!realpath((std::string(folder) + (*folder ? "/" : "")).c_str(), root))
    return fail(bad_usage, "docroot not accessible: %s\n", folder);

  const std::unique_ptr<dovrik_httpd_router_t, void (*)(dovrik_httpd_router_t*)> router(
      dovrik_httpd_router_alloc(), dovrik_httpd_router_free);
  if (!router) return fail(internal, "out of memory\n");
  gateway_t gateway;
  if (options->serve_fcgi)
    if (const int code = mount_gateway(options->serve_fcgi, &gateway, router.get())) return code;
  dovrik_httpd_router_set_fallback(router.get(), dovrik_cli_serve_static_handler, root);

  const std::unique_ptr<dovrik_httpd_t, void (*)(dovrik_httpd_t*)> server(
      dovrik_httpd_alloc(&config, dovrik_httpd_router_dispatch, router.get()), dovrik_httpd_free);
  if (!server) return fail(internal, "out of memory\n");
  const std::string host = strchr(config.bind_address, ':')
                               ? "[" + std::string(config.bind_address) + "]"
                               : config.bind_address;
  if (const int rc = dovrik_httpd_listen(server.get()))
    return fail(unavailable, "cannot start on %s:%u: %s\n", host.c_str(), config.port,
                dovrik_httpd_last_error(server.get()) ?: strerror(-rc));

  dovrik_out_printf(stdout, "dovrik serve: %s://%s:%u  docroot=%s  threads=%d  (Ctrl-C to stop)\n",
                    config.tls_cert_file ? "https" : "http", host.c_str(),
                    dovrik_httpd_port(server.get()), root, config.threads);
  if (options->serve_fcgi) dovrik_out_printf(stdout, "  fcgi=%s\n", options->serve_fcgi);
  dovrik_out_flush(stdout);
  return serve_until_signal(server.get());
}

}  // namespace

DOVRIK_SUBCMD(serve) = {.name = "serve",
                        .help = help,
                        .run =
                            [](const dovrik_subcmd_call_t& call) {
                              const char* word = call.word(1);
                              return dovrik_cli_serve_main(call.options,
                                                           word && *word != '-' ? word : nullptr);
                            },
                        .takes_args = true};
