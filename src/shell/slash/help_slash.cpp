// /help, /?, /exit and /quit.
#include <algorithm>
#include <cstring>

#include "shell/slash.h"
#include "term/output.h"
#include "term/terminal.h"
#include "term/text_layout.h"
#include "text/likeness.h"

namespace {

// Prints the general help in three parts: the starting hint, the command table from
// dovrik_slash_print_commands, and the keys. The key list is fixed text, so a changed key binding
// has to be changed here by hand.
void print_overview() {
  // Alters only the wording: a terminal gets the example after <command> and a plain Shortcuts
  // heading, other output gets no example and the heading in brackets.
  const bool styled = dovrik_term_stream_is_tty(stdout);
  dovrik_out_printf(stdout,
                    "%sQuick start: /setup configures the active provider, /provider list shows "
                    "registered ones.\nFor detail on any command:  /help <command>%s\n%s"
                    "\nAvailable commands:\n",
                    dovrik_style_bold(), styled ? "  (e.g., /help provider, /help config)" : "",
                    dovrik_style_reset());
  dovrik_slash_print_commands(stdout);
  dovrik_style_puts(stdout, DOVRIK_STYLE_DIM, styled ? "\nShortcuts\n" : "\n[Shortcuts]\n");
  dovrik_out_puts(stdout,
                  "  Tab           Complete\n"
                  "  Shift-Tab     Cycle permission mode (plan/ask/bypass)\n"
                  "  Alt-Enter     Insert newline (multiline input)\n"
                  "  Ctrl-O        Show last response in pager\n"
                  "  Ctrl-L        Clear screen\n"
                  "  Ctrl-R        Reverse history search\n"
                  "  Ctrl-C        Abort current request; press twice at empty prompt to exit\n"
                  "  Ctrl-D        Exit on empty line\n");
}

// The command that a misspelt name may mean, or null.
const char* closest(const char* name) {
  const int length = static_cast<int>(strlen(name));
  // The limit given to the matcher is 3 for names of up to seven characters and half the length,
  // rounded down, beyond that: ten characters give 5.
  const auto* meant =
      dovrik_match_nearest(name, dovrik_slash_all(), std::max(3, length / 2),
                           [](const dovrik_slash_cmd_t* command) { return command->name; });
  // An empty name, as in "/help /", must yield no suggestion whatever the matcher found. The match
  // points at a table entry that is itself a pointer, hence the double dereference.
  return length > 0 && meant ? (*meant)->name : nullptr;
}

int dovrik_slash_cmd_help(const char* args, void*) {
  // Skips blanks and slashes, so "/help /plan" and "/help plan" look up the same command.
  const char* name = args + strspn(args, " \t/");
  if (!*args) {
    print_overview();
  } else if (const dovrik_slash_cmd_t* command = dovrik_slash_find(name)) {
    // A synopsis must not be null; an empty one drops the blank before it. A null help text
    // selects the fallback sentence.
    dovrik_out_printf(stdout, "%s/%s%s%s%s\n%s\n\n%s\n", dovrik_style_bold(), name,
                      *command->synopsis ? " " : "", command->synopsis, dovrik_style_reset(),
                      command->description,
                      command->help
                          ?: "(No detailed help registered.  See README or `dovrik "
                             "--help` for related CLI options.)");
  } else {
    // The name is whatever the user typed, so it goes through dovrik_text_line before it is shown.
    // The temporary string lives until the call has returned, which keeps c_str() valid.
    dovrik_out_printf(stdout, "Unknown command: /%s",
                      dovrik_text_line(stdout, name, false).c_str());
    if (const char* meant = closest(name)) dovrik_out_printf(stdout, ".  Did you mean /%s?", meant);
    dovrik_out_puts(stdout, "\nType /help for the full list.\n");
  }
  return 0;
}

// Only returns the code that asks for the end; leaving the loop is up to the caller.
int dovrik_slash_cmd_quit(const char*, void*) {
  return DOVRIK_SLASH_QUIT;
}

}  // namespace

DOVRIK_SLASH(help) = {
    .name = "help", .description = "List commands and shortcuts", .handler = dovrik_slash_cmd_help};

DOVRIK_SLASH(question) = {
    .name = "?", .description = "Alias of /help", .handler = dovrik_slash_cmd_help};

DOVRIK_SLASH(exit) = {.name = "exit",
                      .description = "Quit",
                      .help = R"(Leave dovrik.

  /exit                 Quit the REPL (alias: /quit)

The session is saved first if a session id is set.  Ctrl-C twice
within 2s also exits.)",
                      .handler = dovrik_slash_cmd_quit};

DOVRIK_SLASH(quit) = {.name = "quit",
                      .description = "Quit",
                      .help = R"(Leave dovrik.

  /quit                 Quit the REPL (alias: /exit)

The session is saved first if a session id is set.  Ctrl-C twice
within 2s also exits.)",
                      .handler = dovrik_slash_cmd_quit};
