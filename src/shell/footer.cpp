#include "shell/footer.h"

#include <cstdio>

#include "platform/shim.h"

// The status is kept here; it takes no rows of the screen yet.
namespace {

dovrik_footer_state_t g_footer;

void set_detail(char (&to)[40], const char* detail) {
  snprintf(to, sizeof to, "%s", detail ? detail : "");
}

}  // namespace

const dovrik_view_footer_t dovrik_footer_view = {
    .set_state =
        [](int state, const char* detail) {
          constexpr int states[] = {DOVRIK_FOOTER_READY, DOVRIK_FOOTER_RESPONDING,
                                    DOVRIK_FOOTER_TOOL, DOVRIK_FOOTER_AWAITING};
          dovrik_footer_set_state(states[state >= 0 && state <= 3 ? state : 0], detail);
        },
    .set_subagents = dovrik_footer_set_subagents,
    .note_compaction = dovrik_footer_session_note_compaction,
};

const dovrik_footer_state_t* dovrik_footer_state() {
  return &g_footer;
}

int dovrik_footer_height() {
  return 0;
}

void dovrik_footer_set_state(int state, const char* detail) {
  g_footer.state = state;
  set_detail(g_footer.state_detail,
             state == DOVRIK_FOOTER_SENDING || state == DOVRIK_FOOTER_TOOL ? detail : nullptr);
}

void dovrik_footer_set_awaiting(int on) {
  if (!!on == g_footer.awaiting) return;
  g_footer.awaiting = !!on;
  const int64_t now = dovrik_platform_monotonic_ms();
  if (on) {
    g_footer.awaiting_ms = now;
    g_footer.saved_state = g_footer.state;
    set_detail(g_footer.saved_detail, g_footer.state_detail);
    dovrik_footer_set_state(DOVRIK_FOOTER_AWAITING, nullptr);
  } else {
    g_footer.awaited_ms += now - g_footer.awaiting_ms;
    dovrik_footer_set_state(g_footer.saved_state, g_footer.saved_detail);
  }
}

int dovrik_footer_is_awaiting() {
  return g_footer.awaiting;
}

void dovrik_footer_set_api_status(int status) {
  g_footer.api_status = status;
}
void dovrik_footer_session_set_api_status(dovrik_session_t* session, int status) {
  if (session) dovrik_footer_set_api_status(status);
}
void dovrik_footer_set_subagents(int depth, int count) {
  g_footer.subagent_depth = depth;
  g_footer.subagent_count = count;
}
void dovrik_footer_session_note_compaction(dovrik_session_t* session, int kind) {
  if (session) g_footer.compaction_kind = kind;
}
