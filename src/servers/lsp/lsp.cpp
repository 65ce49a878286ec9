/*
 * Keeps the language servers that are running: finds or starts the one for a definition, counts
 * deaths, and stops them all. The state is one shared set, which owns the instances; callers get
 * plain pointers that hold until the instance is erased or the set is shut down.
 */
#include "servers/lsp/lsp.h"

#include <algorithm>

#include "platform/teamwork.h"
#include "servers/lsp/lsp_set.h"
#include "tools/tool_output.h"

namespace {

constexpr size_t max_instances = 8;
constexpr int max_restarts = 3;
constexpr int start_ms = 30000;

}  // namespace

dovrik_lsp_set_t& dovrik_lsp_set() {
  static dovrik_lsp_set_t set;
  return set;
}

// Reuses the instance of this definition if it can catch up. Otherwise it is dropped, a death is
// counted, and a new one is started in the same call.
int dovrik_lsp_start(const dovrik_lsp_server_def_t* def, const std::string& file,
                     dovrik_lsp_instance_t** out, dovrik_rpc_reply_t* reply) {
  dovrik_lsp_set_t& set = dovrik_lsp_set();
  const auto found = std::find_if(set.instances.begin(), set.instances.end(),
                                  [def](const auto& instance) { return instance->def == def; });
  if (found != set.instances.end()) {
    if ((*found)->rpc.catch_up()) return *out = found->get(), 0;
    set.instances.erase(found);
    set.deaths[def]++;
  }
  if (!dovrik_tools_command_on_path(def->command.c_str()))
    return reply->fail(DOVRIK_ERR_LSP_NOT_INIT, "'" + def->command + "' is not installed");
  // The first start is free and three deaths are forgiven; the fourth ends it until the shutdown
  // clears the counts.
  if (set.deaths[def] > max_restarts)
    return reply->fail(DOVRIK_ERR_LSP_UNAVAILABLE,
                       "'" + def->command + "' keeps dying and is not started again");
  if (set.instances.size() == max_instances)
    return reply->fail(DOVRIK_ERR_LSP_UNAVAILABLE, "8 language servers are running already");
  std::unique_ptr<dovrik_lsp_instance_t> instance(new dovrik_lsp_instance_t{def, file});
  const int64_t deadline = dovrik_platform_monotonic_ms() + start_ms;
  // The instance joins the set only after this succeeds. Until then the unique_ptr owns it, so a
  // failed start leaves no entry behind.
  if (const int rc = dovrik_lsp_initialize(instance.get(), deadline, reply))
    return reply->fail(rc == DOVRIK_RPC_GONE ? DOVRIK_ERR_LSP_UNAVAILABLE : rc,
                       "'" + def->command + "' did not start: " + reply->error);
  *out = set.instances.emplace_back(std::move(instance)).get();
  return 0;
}

std::string dovrik_lsp_no_name(const dovrik_lsp_place_t& place) {
  return "no name stands at line " + std::to_string(place.line) + ", character " +
         std::to_string(place.character) +
         ". Here lines and characters begin at 0, while other tools show lines from 1";
}

int dovrik_lsp_init() {
  dovrik_lsp_set_t& set = dovrik_lsp_set();
  // Once active, the set stays so until the shutdown, without another look for servers.
  set.active = set.active || !dovrik_lsp_available().empty();
  return set.active ? 0 : DOVRIK_ERR_LSP_UNAVAILABLE;
}

int dovrik_lsp_is_active() {
  return dovrik_lsp_set().active;
}

void dovrik_lsp_shutdown() {
  dovrik_lsp_set_t& set = dovrik_lsp_set();
  // The same lock gives an operation its turn, so none is using an instance meanwhile.
  const std::lock_guard hold(set.lock);
  dovrik_side_by_side(set.instances.size(),
                      [&set](size_t i) { dovrik_lsp_stop(set.instances[i].get()); });
  set.instances.clear();
  set.deaths.clear();
  set.active = false;
  set.timeout_ms = dovrik_lsp_set_t().timeout_ms;
  dovrik_lsp_forget_servers();
}

void dovrik_lsp_set_timeout(int ms) {
  dovrik_lsp_set().timeout_ms = ms;
}
