// shell/slash.h — the commands of the conversation: lines that begin with "/".
//
// A command lives in a file of shell/slash, which also defines its row:
//
//   DOVRIK_SLASH(undo) = {.name = "undo", .description = "Undo …", .help = "…", .handler = undo};
//
// The identifier is the name with "_" in place of "-". The list in slash.cpp fixes the order and
// the help section of every name. shell/repl_testing.h drives commands from a test.
#pragma once

#include <cstdio>
#include <span>
#include <string>

enum {
  DOVRIK_SLASH_QUIT = 1,
  DOVRIK_ERR_SLASH_UNKNOWN = -1501,
};

struct dovrik_slash_cmd_t {
  const char* name;
  const char* synopsis = "";  // of the arguments
  const char* description;
  // For "/help name": a summary, an empty line, one line a form with its explanation from column
  // 25 on, notes. No line end after the last.
  const char* help = nullptr;
  // Runs on the main thread between turns, with dovrik_repl_current set. `args` is what follows
  // the name, without blanks around it. DOVRIK_SLASH_QUIT ends the conversation.
  int (*handler)(const char* args, void* user);
  // It waits for the endpoint: as in a turn, Esc ends that, and what is typed is dropped.
  bool waits = false;
};

#define DOVRIK_SLASH(id)                                 \
  extern const dovrik_slash_cmd_t dovrik_slash_row_##id; \
  const dovrik_slash_cmd_t dovrik_slash_row_##id

// Adds a command at run time, or takes the place of the one with its name. The record must outlive
// the conversation. -1 without a name, and when there are 64 already.
int dovrik_slash_register(const dovrik_slash_cmd_t* command);

std::span<const dovrik_slash_cmd_t* const> dovrik_slash_all();
const dovrik_slash_cmd_t* dovrik_slash_find(const char* name);  // exact, without "/"; or null

// Runs "/name args". The handler's result, or DOVRIK_ERR_SLASH_UNKNOWN.
int dovrik_slash_dispatch(const char* line, void* user);

// Takes the first word and the white space behind it off a command's arguments.
std::string dovrik_slash_take_word(const char** args);

// The commands, section by section.
void dovrik_slash_print_commands(FILE* stream);

// Asks what to do with a line that names no command. 1: send it as a prompt.
int dovrik_slash_unknown_command(const char* line);

// Ends the browser mirror that /start-web began, if there is one, and forgets its credentials.
void dovrik_slash_webmirror_stop();
