// httpd/httpd_router.h — a handler that passes each request on to the first route that matches.
#pragma once

#include "httpd/httpd.h"

struct dovrik_httpd_router_t;

dovrik_httpd_router_t* dovrik_httpd_router_alloc();            // NULL without memory
void dovrik_httpd_router_free(dovrik_httpd_router_t* router);  // NULL is fine

// A NULL `method` matches all. The prefix "/api" matches "/api" and "/api/items" but not "/apiary";
// the prefix "/" matches everything. 0, or -EINVAL for NULL or a path without its leading "/".
int dovrik_httpd_router_add(dovrik_httpd_router_t* router, const char* method, const char* path,
                            int prefix, dovrik_httpd_handler_fn handler, void* user);

// For the requests that no route takes; without it they get 404.
void dovrik_httpd_router_set_fallback(dovrik_httpd_router_t* router,
                                      dovrik_httpd_handler_fn handler, void* user);

// The handler for the server, with the router as its user data.
int dovrik_httpd_router_dispatch(const dovrik_httpd_request_t* req, dovrik_httpd_response_t* resp,
                                 void* router);
