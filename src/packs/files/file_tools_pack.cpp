// The tools for the files of the working tree, in the order in which the model sees them.
#include "tools/tool_registry.h"

int dovrik_tools_register_read();
int dovrik_tools_register_hex_dump();
int dovrik_tools_register_edit();
int dovrik_tools_register_search();
int dovrik_tools_register_patch();
int dovrik_tools_register_fs_mutation();

int dovrik_tools_register_file_tools() {
  int total = 0;
  for (const auto add : {dovrik_tools_register_read, dovrik_tools_register_hex_dump,
                         dovrik_tools_register_edit, dovrik_tools_register_search,
                         dovrik_tools_register_patch, dovrik_tools_register_fs_mutation}) {
    const int count = add();
    if (count < 0) return count;
    total += count;
  }
  return total;
}
