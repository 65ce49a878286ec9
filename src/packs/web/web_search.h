// packs/web/web_search.h — the tool web_search, which asks one of three fixed services.
#pragma once

#include "packs/pack_call.h"

// The tool's work. `origin`, such as "http://127.0.0.1:8080", stands in for the service in tests;
// the tool itself passes NULL, and no setting leads a key elsewhere.
int dovrik_web_search_run(const dovrik_pack_call_t& call, const char* origin);
