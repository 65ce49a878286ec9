/*
 * Holds an ordered list of routes and gives a request to the first one that fits its path and
 * method, then to the fallback, then answers 404. Order decides, so narrow routes must be added
 * before the prefixes that cover them. Dispatch only reads the router; routes and fallback must be
 * in place before other threads dispatch through it.
 */
#include "httpd/httpd_router.h"

#include <cerrno>
#include <new>
#include <optional>
#include <string>
#include <vector>

#include "base/strutils.h"

struct dovrik_httpd_route_t {
  std::optional<std::string> method;
  std::string path;
  bool prefix;
  dovrik_httpd_handler_fn handler;
  void* user;

  bool matches(const dovrik_httpd_request_t* req) const {
    const char* rest = dovrik_startswith(req->path, path.c_str());
    if (!rest || (method && *method != req->method)) return false;
    // The rest after "/api" is "ary" for "/apiary", which starts with no slash and fails. The
    // prefix "/" has used up the slash itself and needs its own case.
    return !*rest || (prefix && (*rest == '/' || path == "/"));
  }
};

struct dovrik_httpd_router_t {
  std::vector<dovrik_httpd_route_t> routes;
  dovrik_httpd_handler_fn fallback = nullptr;
  void* fallback_user = nullptr;
};

dovrik_httpd_router_t* dovrik_httpd_router_alloc() {
  return new (std::nothrow) dovrik_httpd_router_t;
}

void dovrik_httpd_router_free(dovrik_httpd_router_t* router) {
  delete router;
}

int dovrik_httpd_router_add(dovrik_httpd_router_t* router, const char* method, const char* path,
                            int prefix, dovrik_httpd_handler_fn handler, void* user) {
  if (!router || !path || !handler || *path != '/') return -EINVAL;
  // The path and method are copied into strings, but user is kept as a bare pointer and must
  // outlive the route.
  router->routes.push_back({{}, path, prefix != 0, handler, user});
  if (method) router->routes.back().method = method;
  return 0;
}

void dovrik_httpd_router_set_fallback(dovrik_httpd_router_t* router,
                                      dovrik_httpd_handler_fn handler, void* user) {
  if (!router) return;
  router->fallback = handler;
  router->fallback_user = user;
}

int dovrik_httpd_router_dispatch(const dovrik_httpd_request_t* req, dovrik_httpd_response_t* resp,
                                 void* user) {
  const auto* router = static_cast<const dovrik_httpd_router_t*>(user);
  for (const dovrik_httpd_route_t& route : router->routes)
    if (route.matches(req)) return route.handler(req, resp, route.user);
  if (router->fallback) return router->fallback(req, resp, router->fallback_user);
  return dovrik_httpd_set_status(resp, 404);
}
