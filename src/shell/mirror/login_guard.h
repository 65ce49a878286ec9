// shell/mirror/login_guard.h — slows down whoever guesses the mirror's password.
//
// All strangers together get a few tries a second, however many connections they open, and one
// address only half of them, so that it can't lock the others out. An address that has logged in
// is not slowed down, until it begins to guess.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

class dovrik_login_guard_t {
 public:
  // May this address have a password looked at now? Asking counts as a try.
  bool admits(std::string_view address, int64_t now_ms);
  // What became of it.
  void note(std::string_view address, bool was_right);

 private:
  struct friend_t {
    std::string address;
    int wrong = 0;  // since the last right one
  };
  struct try_t {
    std::string address;
    int64_t ms;
  };

  std::mutex lock_;
  std::vector<friend_t> friends_;
  std::vector<try_t> tries_;  // of the last second
};
