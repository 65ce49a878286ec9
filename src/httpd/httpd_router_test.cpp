/*
 * Sends five requests through a router with two routes and checks which one answered. Both share a
 * handler that sets the status its user pointer leads to: 201 for the exact GET route, 202 for the
 * prefix, while 404 means that neither matched.
 */
#include "httpd/httpd_router.h"

#include <iterator>

#include "base/arena.h"
#include "selftest/tap.h"

int test_httpd_router() {
  constexpr struct {
    const char *method, *path;
    int status;
  } cases[] = {{"GET", "/api/one", 201},
               {"PUT", "/api/one", 202},
               {"GET", "/api/one/more", 202},
               {"GET", "/api", 202},
               {"GET", "/apiary", 404}};
  dovrik_test_plan(std::size(cases));
  const auto answer = [](const dovrik_httpd_request_t*, dovrik_httpd_response_t* resp,
                         void* status) {
    return dovrik_httpd_set_status(resp, *static_cast<int*>(status));
  };
  // The router keeps the addresses of these two, so they must live until the last dispatch.
  int exact = 201, below = 202;
  dovrik_httpd_router_t* router = dovrik_httpd_router_alloc();
  // Added first, or the prefix would take "GET /api/one" as well.
  dovrik_httpd_router_add(router, "GET", "/api/one", 0, answer, &exact);
  dovrik_httpd_router_add(router, nullptr, "/api", 1, answer, &below);
  for (const auto& c : cases) {
    const dovrik_arena_scope_t arena;
    dovrik_httpd_request_t req = {};
    dovrik_httpd_response_t resp = {};
    req.method = c.method;
    req.path = c.path;
    resp.arena = arena;
    dovrik_httpd_router_dispatch(&req, &resp, router);
    dovrik_test_ok(resp.status == c.status, c.path);
  }
  dovrik_httpd_router_free(router);
  return dovrik_test_done();
}
