#include "tools/permission/question.h"

#include <fcntl.h>
#include <strings.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string_view>
#include <utility>

#include "platform/shim.h"
#include "term/keys.h"
#include "term/line_input.h"
#include "term/output.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

constexpr int slice_ms = 100;

std::timed_mutex terminal_lock;

// A script may start several runs at one terminal: one of a job asks at a time. False while another
// one does.
bool lock_job(short type) {
  struct flock job = {};
  job.l_type = type;
  job.l_start = getpgrp();
  job.l_len = 1;
  return fcntl(STDERR_FILENO, F_SETLK, &job) == 0 || (errno != EAGAIN && errno != EACCES);
}

// "stop" is no "s", and "abort" no "a". Who waits for an effect presses a letter twice.
int key_of(std::string_view answer, std::span<const dovrik_picker_item_t> choices) {
  if (answer.size() > 1 && answer.ends_with(' ')) answer.remove_suffix(1);
  if (answer.size() == 2 && answer[0] == answer[1]) answer.remove_suffix(1);
  if (answer.size() == 1) return static_cast<unsigned char>(answer[0]);
  for (const auto& choice : choices)
    if (answer.size() == strcspn(choice.label, " ") &&
        strncasecmp(answer.data(), choice.label, answer.size()) == 0)
      return choice.shortcut;
  return 'n';
}

}  // namespace

dovrik_tools_question_t::dovrik_tools_question_t() : held_(false) {
  while (!(held_ = terminal_lock.try_lock_for(std::chrono::milliseconds(slice_ms))) ||
         !lock_job(F_WRLCK)) {
    if (std::exchange(held_, false)) {
      terminal_lock.unlock();
      usleep(slice_ms * 1000);
    }
    if (dovrik_tools_interrupted(nullptr)) return;
    dovrik_platform_run_eintr_hook();
  }
  tcflush(STDIN_FILENO, TCIFLUSH);  // what was typed before the question does not answer it
}

dovrik_tools_question_t::~dovrik_tools_question_t() {
  if (!held_) return;
  lock_job(F_UNLCK);
  terminal_lock.unlock();
}

bool dovrik_tools_can_pick() {
  return !dovrik_tools_no_picker() && gettid() == getpid() &&
         dovrik_platform_is_tty(STDIN_FILENO) == 1 && dovrik_platform_is_tty(STDERR_FILENO) == 1;
}

int dovrik_tools_prompt_key(std::span<const dovrik_picker_item_t> choices, int timeout_ms,
                            int default_key) {
  dovrik_line_buf_t line = {};
  int rc, key = '\n';
  dovrik_term_asked();
  do {  // what was typed before an Enter that came too early waits for the next one
    line.len = 0;
    rc = dovrik_tools_read_plain_line(&line, timeout_ms);
    if (!line.len) continue;
    key = key_of({line.data, line.len}, choices);
    timeout_ms = 0;  // the user is there
  } while (rc == 0 && dovrik_term_answers('\n') <= 0);
  if (rc == DOVRIK_LINE_CANCELLED || (rc != 0 && line.len == 0)) key = 'n';
  if (rc == DOVRIK_LINE_TIMEOUT) {
    key = default_key;
    dovrik_out_puts(stderr, "\n");
  }
  free(line.data);
  return key;
}
