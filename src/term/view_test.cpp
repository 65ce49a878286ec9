/*
 * Runs the process's view through both of its modes and compares what it produced with literal
 * text. The capture test reads back the markup that the view buffered. The display test has a live
 * region write into a string and reads that, along with what the footer callbacks appended to
 * g_footer. Order counts: the capture test expects g_footer to be still empty, and it must end its
 * view, or the display test's init would get the old one.
 */
#include "term/view.h"

#include <cstring>
#include <string>

#include "selftest/tap.h"
#include "term/cell_output.h"
#include "term/live_region.h"

namespace {

std::string g_footer;

constexpr dovrik_view_footer_t footer = {
    [](int state, const char* detail) { g_footer += std::to_string(state) + detail + ";"; },
    [](int depth, int count) { g_footer += std::to_string(depth * 10 + count) + ";"; },
    [](dovrik_session_t*, int kind) { g_footer += "c" + std::to_string(kind) + ";"; },
};

void test_capture() {
  const dovrik_view_options_t options = {0, DOVRIK_VIEW_CAPTURE, 0, nullptr, &footer};
  dovrik_view_init(&options);
  dovrik_view_t* other = dovrik_view_alloc();
  dovrik_view_assistant_chunk("hello");
  dovrik_view_assistant_end();
  // Tag 7, kind 2 and limit 0 come back as 7|2|tool||0: the limit goes last, and the null summary
  // leaves an empty field.
  dovrik_view_box_t* box = dovrik_view_box_begin(0, 7, 2, "tool", nullptr);
  const bool one_box =
      box && !dovrik_view_box_begin(0, 0, 0, "x", "") && dovrik_view_box_active() == box;
  dovrik_view_box_push(box, "", 0);
  // Length 4 cuts this to "line": the length bounds the bytes, not the NUL.
  dovrik_view_box_push(box, "line two", 4);
  dovrik_view_footer_state(2, "tool");
  const int answer = dovrik_view_box_ask(box, "go on?", 3);
  dovrik_view_box_finish(box, 1, 99, "summary");
  // The box is finished by now, so this must leave no line; the count of seven below depends on
  // it.
  dovrik_view_box_ask(box, "nobody", 1);
  dovrik_view_box_cancel(dovrik_view_box_begin(5, 0, 0, "b", "s"), 0, "user pressed Ctrl-C");
  dovrik_view_free(other);
  // With a view in place init hands that one back, null options or not, and freeing it must not
  // disturb the capture.
  dovrik_view_free(dovrik_view_init(nullptr));
  const dovrik_view_capture_t* capture = dovrik_view_capture_snapshot();
  const size_t before = dovrik_view_capture_length(capture);
  dovrik_view_reasoning_chunk("why");
  dovrik_view_reasoning_end();
  dovrik_view_user_prompt_done();
  dovrik_view_turn_separator();
  dovrik_view_turn_summary(1, 2, 3, 4);
  dovrik_view_warning("w");
  dovrik_view_error(nullptr);
  dovrik_test_ok(strcmp(dovrik_view_capture_text(capture) + before,
                        "[STREAM_REASONING_CHUNK]why\n[STREAM_REASONING_END]\n"
                        "[STREAM_USER_PROMPT_DONE]\n[STREAM_TURN_SEPARATOR]\n"
                        "[STREAM_TURN_SUMMARY]1|2|3|4\n[STREAM_WARNING]w\n[STREAM_ERROR]\n") == 0,
                 "captured text");
  // In capture mode the footer call becomes a line of markup, so the callbacks must not have run.
  dovrik_test_ok(one_box && answer == 0 && g_footer.empty() &&
                     std::string(dovrik_view_capture_text(capture)).substr(0, before) ==
                         "[STREAM_ASSISTANT_CHUNK]hello\n[STREAM_ASSISTANT_END]\n"
                         "[BOX_BEGIN]7|2|tool||0\n[BOX_PUSH]\n"
                         "[BOX_PUSH]line\n[FOOTER_STATE]2|tool\n[BOX_ASK]go on?|3|0\n"
                         "[BOX_FINISH]1|99|summary\n"
                         "[BOX_BEGIN]0|0|b|s|5\n[BOX_CANCEL]0|user pressed Ctrl-C\n" &&
                     dovrik_view_capture_count(capture, "[BOX_") == 7,
                 "captured calls");
  dovrik_view_fini();
  dovrik_view_info("nobody sees this");
  dovrik_test_ok(!dovrik_view_capture_snapshot() && !dovrik_view_box_begin(0, 0, 0, "", ""),
                 "no view, no effect");
}

// The callback gets a pointer to the base and casts it back to reach the string.
struct capture_t : dovrik_output_t {
  std::string text;
};

void test_display() {
  capture_t output = {};
  output.write_err = [](dovrik_output_t* to, const char* bytes, size_t length) {
    static_cast<capture_t*>(to)->text.append(bytes, length);
  };
  dovrik_lr_t* lr = dovrik_lr_alloc();
  dovrik_lr_set_output(lr, &output);
  dovrik_lr_set_compact(lr, 1);
  const dovrik_view_options_t options = {1, DOVRIK_VIEW_DISPLAY, 0, lr, &footer};
  dovrik_view_init(&options);
  dovrik_view_box_t* box = dovrik_view_box_begin(0, 0, 9, "tool", "");
  // Far more lines than a box shows: the first 5 and the last 3 remain, and 2000 - 8 gives the
  // 1992 in between.
  for (int i = 1; i <= 2000; i++) {
    const std::string line = std::to_string(i);
    dovrik_view_box_push(box, line.data(), line.size());
  }
  dovrik_view_box_finish(box, 1, 0, "");
  dovrik_view_reasoning_chunk("why");
  dovrik_view_reasoning_end();
  dovrik_view_turn_separator();
  dovrik_view_warning("w");
  // Still open when fini runs, which must close it with the shutdown message.
  dovrik_view_box_begin(0, 0, 0, "open", "");
  dovrik_view_footer_subagent(1, 2);
  dovrik_view_footer_compact(nullptr, 3);
  dovrik_view_fini();
  dovrik_test_ok(
      output.text ==
              "╭─■ tool\n│ 1\n│ 2\n│ 3\n│ 4\n│ 5\n│ … (1992 more lines)\n│ 1998\n│ 1999\n"
              "│ 2000\n╰─▶ ✓ done\n\nwhy\n\nw\n╭─■ open\n"
              "╰─▶ ✗ failed · cancelled: view shutdown\n" &&
          g_footer == "2tool;2open;12;c3;",
      "a long box shows its two ends, an open one is cancelled");
  dovrik_lr_free(lr);
}

}  // namespace

int test_view() {
  // Three checks in the capture test, one in the display test.
  dovrik_test_plan(4);
  test_capture();
  test_display();
  return dovrik_test_done();
}
