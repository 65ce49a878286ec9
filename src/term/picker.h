// term/picker.h — lets the user choose from a short list.
#pragma once

#include <cstddef>

enum { DOVRIK_PICKER_EDITABLE = 1 };

struct dovrik_picker_item_t {
  const char* label;
  const char* description;  // may be NULL
  void* data;               // the caller's; never read here
  char shortcut;            // chooses the item at once; 0 for none
  int flags;                // DOVRIK_PICKER_EDITABLE: Tab opens the label for editing
};

// All zero but the items is a valid request.
struct dovrik_picker_spec_t {
  const char* title;          // may hold several lines
  const char* const* header;  // lines above the list
  int header_count;
  const char* hint;
  const dovrik_picker_item_t* items;
  int item_count;
  int initial;          // selected at start
  int countdown_ms;     // 0: none. Any key ends it that doesn't come too early.
  int countdown_index;  // chosen when it runs out; -1: the picker is cancelled
  char* edit_buf;       // receives the chosen label or what was typed in its place
  size_t edit_cap;
  int extra_fd;       // a second input; 0 or less: none
  bool whole_header;  // DOVRIK_PICKER_UNAVAILABLE rather than a header cut to fit the screen
};

enum {
  DOVRIK_PICKER_CANCELLED = -1,    // Esc, q, Ctrl-C, an interrupt, end of input
  DOVRIK_PICKER_UNAVAILABLE = -2,  // no terminal, or no room for the whole header
  DOVRIK_PICKER_NO_ROOM = -3,      // no items, fewer than 7 free rows, settings can't be changed
};

// Shows the list below the cursor and waits for a choice; the screen is then as before. Returns the
// index of the chosen item or one of the codes above. Main thread only.
int dovrik_picker_run(const dovrik_picker_spec_t* spec);

// The first item with that shortcut, letters in either case, or -1.
int dovrik_picker_find_shortcut(const dovrik_picker_item_t* items, int count, int key);

// Who is told when a picker opens (1) and closes (0).
void dovrik_picker_set_notify(void (*notify)(int open));
