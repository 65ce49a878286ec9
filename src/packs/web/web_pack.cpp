/*
 * Registers the fetch, save and search tools in turn, returning their total or the first failure.
 */
#include "packs/web/web_tools.h"
#include "tools/tool_registry.h"

int dovrik_tools_register_web() {
  if (const int rc = dovrik_tools_register(&dovrik_web_fetch_def)) return rc;
  if (const int rc = dovrik_tools_register(&dovrik_web_save_def)) return rc;
  const int rc = dovrik_tools_register_web_search();
  return rc < 0 ? rc : 2 + rc;
}
