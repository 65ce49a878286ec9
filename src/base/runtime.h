// base/runtime.h — settings of the process for code that has no configuration record at hand.
// Safe from any thread. (The configured providers: config/runtime_providers.h.)
#pragma once

int dovrik_runtime_verbose();  // 0 off, 1 info, 2 debug
void dovrik_runtime_set_verbose(int level);
const char* dovrik_runtime_verbose_name(int level);  // "off", "info", "debug"

int dovrik_runtime_permission_mode();  // a dovrik_permission_mode_t
void dovrik_runtime_set_permission_mode(int mode);

int dovrik_runtime_dry_run();            // 0 or 1
int dovrik_runtime_set_dry_run(int on);  // returns the stored value
