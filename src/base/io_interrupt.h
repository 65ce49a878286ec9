// base/io_interrupt.h — cooperative interruption: each thread watches one flag.
//
// Nothing is stopped by force. A long loop asks dovrik_is_interrupted() at its natural step and
// returns its own "interrupted" code; whoever wants the work to end sets the flag. A thread that
// works for another one registers the other's flag (dovrik_interrupt_current) before it starts.
#pragma once

// Interrupt flags are plain ints that handlers and other threads write while loops poll them.
// These are the only ways to touch one: relaxed, lock-free, safe in a signal handler.
inline int dovrik_flag_get(const int* flag) {
  return __atomic_load_n(flag, __ATOMIC_RELAXED);
}
inline void dovrik_flag_set(int* flag, int value) {
  __atomic_store_n(flag, value, __ATOMIC_RELAXED);
}

// Binds `flag` to the calling thread in place of any earlier one; NULL unbinds. The flag must
// outlive its binding. New threads start without one.
void dovrik_interrupt_register(int* flag);

// The calling thread's flag, NULL when none is bound.
int* dovrik_interrupt_current();

// 1 when the bound flag is non-zero, 0 when it is zero or none is bound.
int dovrik_is_interrupted();

// Store 1 (0 for on == 0) or 0 into the bound flag; nothing happens without one.
void dovrik_set_interrupted(int on);
void dovrik_clear_interrupted();

// Binds a flag for the rest of a scope, then puts the previous binding back.
class dovrik_interrupt_scope_t {
 public:
  explicit dovrik_interrupt_scope_t(int* flag) : previous_(dovrik_interrupt_current()) {
    dovrik_interrupt_register(flag);
  }
  ~dovrik_interrupt_scope_t() { dovrik_interrupt_register(previous_); }
  dovrik_interrupt_scope_t(const dovrik_interrupt_scope_t&) = delete;
  dovrik_interrupt_scope_t& operator=(const dovrik_interrupt_scope_t&) = delete;

 private:
  int* previous_;
};
