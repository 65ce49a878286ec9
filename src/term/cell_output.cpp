/*
 * Provides two outputs that draw nothing themselves: one discards everything, the other hands each
 * call to a list of children. Both are tables of functions that are copied into a new object, so
 * callers use them like a terminal. The second keeps its list behind the copied table, and its
 * functions cast the pointer back to reach it.
 */
#include "term/cell_output.h"

#include <new>
#include <vector>

namespace {

struct fanout_t : dovrik_output_t {
  std::vector<dovrik_output_t*> children;
};

// Calls one slot of every child that has it.
template <auto Slot, class... Args>
void to_all(dovrik_output_t* out, Args... args) {
  // The cast holds because these functions stand only in the `fanout` table. A null child is
  // passed over like one with an empty slot.
  for (dovrik_output_t* child : static_cast<fanout_t*>(out)->children)
    if (child && child->*Slot) (child->*Slot)(child, args...);
}

void unknown_size(dovrik_output_t*, int* rows, int* cols) {
  *rows = 24;
  *cols = 80;
}

void first_size(dovrik_output_t* out, int* rows, int* cols) {
  // There is a first child, since dovrik_output_fanout_new refuses an empty list, but it may be
  // null or have no size to tell; then 24 by 80 is the answer.
  dovrik_output_t* child = static_cast<fanout_t*>(out)->children[0];
  if (child && child->query_size)
    child->query_size(child, rows, cols);
  else
    unknown_size(out, rows, cols);
}

constexpr dovrik_output_t null = {
    .query_size = unknown_size,
    .set_resize_cb = [](dovrik_output_t*, dovrik_output_resize_fn, void*) {},
    .mode_begin = [](dovrik_output_t*) {},
    .mode_end = [](dovrik_output_t*) {},
    .frame_begin = [](dovrik_output_t*) {},
    .put_cell = [](dovrik_output_t*, int, int, const dovrik_tcell_t*) {},
    .put_cells = [](dovrik_output_t*, int, int, const dovrik_tcell_t*, int) {},
    .set_cursor = [](dovrik_output_t*, int, int, int) {},
    .frame_end = [](dovrik_output_t*) {},
    .write_raw = [](dovrik_output_t*, const char*, size_t) {},
    .write_err = [](dovrik_output_t*, const char*, size_t) {},
    .reflow_begin = [](dovrik_output_t*, int) {},
    .reflow_end = [](dovrik_output_t*) {},
    .destroy = [](dovrik_output_t* out) { delete out; },
};

// `destroy` must delete the derived type: the base has no virtual destructor, and the vector would
// not be freed through it.
constexpr dovrik_output_t fanout = {
    .query_size = first_size,
    .set_resize_cb = to_all<&dovrik_output_t::set_resize_cb>,
    .mode_begin = to_all<&dovrik_output_t::mode_begin>,
    .mode_end = to_all<&dovrik_output_t::mode_end>,
    .frame_begin = to_all<&dovrik_output_t::frame_begin>,
    .put_cell = to_all<&dovrik_output_t::put_cell>,
    .put_cells = to_all<&dovrik_output_t::put_cells>,
    .set_cursor = to_all<&dovrik_output_t::set_cursor>,
    .frame_end = to_all<&dovrik_output_t::frame_end>,
    .write_raw = to_all<&dovrik_output_t::write_raw>,
    .write_err = to_all<&dovrik_output_t::write_err>,
    .reflow_begin = to_all<&dovrik_output_t::reflow_begin>,
    .reflow_end = to_all<&dovrik_output_t::reflow_end>,
    .destroy = [](dovrik_output_t* out) { delete static_cast<fanout_t*>(out); },
};

}  // namespace

dovrik_output_t* dovrik_output_null_new() {
  return new (std::nothrow) dovrik_output_t(null);
}

dovrik_output_t* dovrik_output_fanout_new(dovrik_output_t* const* children, int count) {
  if (!children || count <= 0) return nullptr;
  // The list of pointers is copied, so the caller's array may go after the call, but the children
  // themselves must outlive the output.
  return new (std::nothrow) fanout_t{fanout, {children, children + count}};
}
