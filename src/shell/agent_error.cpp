#include "shell/agent_error.h"

#include "term/output.h"
#include "term/terminal.h"

void dovrik_repl_print_error_line(int code, const char* message) {
  if (!message || !*message) message = dovrik_agent_strerror(code);
  // Colour goes by standard output, while the errors may go to a file.
  const bool styled = dovrik_term_stream_is_tty(stderr);
  if (styled) dovrik_style_put(stderr, DOVRIK_STYLE_BOLD_RED);
  dovrik_out_printf(stderr, "Error %d%s%s\n", code, message ? ": " : "", message ? message : "");
  if (styled) dovrik_style_put_reset(stderr);
}
