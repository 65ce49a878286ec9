// cli/serve_files.h — the files of one folder as answers to GET and HEAD.
#pragma once

#include "httpd/httpd.h"

// `root` is the folder's canonical path. A folder stands for its index.html; a link that leads out
// of the root is refused with 403, whatever lies behind it. -1 when a file can't be read.
int dovrik_cli_serve_static_handler(const dovrik_httpd_request_t* req,
                                    dovrik_httpd_response_t* resp, void* root);
