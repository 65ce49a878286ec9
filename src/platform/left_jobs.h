// platform/left_jobs.h — what a program leaves running when it ends.
//
// Such jobs may hold the program's output open for ever, so that alone does not tell its end.
#pragma once

#include <cstdint>

#include "platform/shim.h"

// Looks out for the end of a program beside the reading of its output.
class dovrik_program_watch_t {
 public:
  explicit dovrik_program_watch_t(int pid);

  // To be polled for POLLIN together with the output; -1 when there is nothing to wait for.
  int fd() const { return ended_ms_ ? -1 : process_.get(); }
  // How long to poll, at most `slice_ms`: without such a descriptor (old kernels), once the output
  // is closed, only a look every few milliseconds tells the end.
  int wait_ms(int slice_ms, bool output_open) const;

  // After each poll, with its result and what it said of fd().
  void look(int events, short revents);
  void note_output();  // after each read

  bool has_ended() const { return ended_ms_; }
  // The program has ended, what it wrote has been read, and whoever still holds its output open
  // pauses or lingers.
  bool only_jobs_left() const;

 private:
  int pid_;
  dovrik_fd_t process_;
  bool idle_ = false;      // the last poll found nothing
  int64_t output_ms_ = 0;  // when the last output came
  int64_t ended_ms_ = 0;   // when the program was seen to have ended
  int late_reads_ = 0;     // since then
};

// Waits for the end of a group that got its signal, then ends it by force. The leader must have
// been waited for.
void dovrik_platform_group_await_end(int pgrp, int grace_ms);
