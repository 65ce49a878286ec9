#include "base/io_interrupt.h"

namespace {

thread_local int* bound_flag = nullptr;

}  // namespace

void dovrik_interrupt_register(int* flag) {
  bound_flag = flag;
}

int* dovrik_interrupt_current() {
  return bound_flag;
}

int dovrik_is_interrupted() {
  return bound_flag && dovrik_flag_get(bound_flag) != 0;
}

void dovrik_set_interrupted(int on) {
  if (bound_flag) dovrik_flag_set(bound_flag, on != 0);
}

void dovrik_clear_interrupted() {
  dovrik_set_interrupted(0);
}
