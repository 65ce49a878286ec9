#include "base/runtime.h"

#include "base/io_interrupt.h"

namespace {

// Slash commands change them while workers read.
int g_verbose, g_permission_mode, g_dry_run;

}  // namespace

int dovrik_runtime_verbose() {
  return dovrik_flag_get(&g_verbose);
}
void dovrik_runtime_set_verbose(int level) {
  dovrik_flag_set(&g_verbose, level);
}
const char* dovrik_runtime_verbose_name(int level) {
  return level >= 2 ? "debug" : level == 1 ? "info" : "off";
}

int dovrik_runtime_permission_mode() {
  return dovrik_flag_get(&g_permission_mode);
}
void dovrik_runtime_set_permission_mode(int mode) {
  dovrik_flag_set(&g_permission_mode, mode);
}

int dovrik_runtime_dry_run() {
  return dovrik_flag_get(&g_dry_run);
}
int dovrik_runtime_set_dry_run(int on) {
  dovrik_flag_set(&g_dry_run, on != 0);
  return on != 0;
}
