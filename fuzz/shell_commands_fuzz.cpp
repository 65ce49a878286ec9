// The reader of shell texts, which the model writes.
#include "fuzz.h"
#include "tools/permission/shell_commands.h"

DOVRIK_FUZZ(input) {
  dovrik_shell_read(input);
}
