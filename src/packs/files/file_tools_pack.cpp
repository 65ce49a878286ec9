// The tools for the files of the working tree, in the order in which the model sees them.
#include "tools/tool_registry.h"

// Families that are not part of the build have a null address.
#define WEAK __attribute__((weak))
int dovrik_tools_register_read() WEAK;
int dovrik_tools_register_edit() WEAK;
int dovrik_tools_register_search() WEAK;
int dovrik_tools_register_patch() WEAK;
int dovrik_tools_register_fs_mutation() WEAK;
#undef WEAK

int dovrik_tools_register_file_tools() {
  int total = 0;
  for (const auto add :
       {dovrik_tools_register_read, dovrik_tools_register_edit, dovrik_tools_register_search,
        dovrik_tools_register_patch, dovrik_tools_register_fs_mutation}) {
    const int count = add ? add() : 0;
    if (count < 0) return count;
    total += count;
  }
  return total;
}
