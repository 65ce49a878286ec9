/*
 * Records what a turn works on: the files and diffs it touched, and in the context's task state
 * the objective, the next action and the modified files. The task state has buffers of fixed size,
 * so long text is shortened and old lines are dropped. A locked turn still collects its files and
 * diffs, but leaves the task state alone.
 */
#include "agent/turn_state.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "base/utf8.h"
#include "state/context.h"
#include "state/session.h"
#include "text/excerpt.h"

namespace {

constexpr size_t diffs_max = 32 << 10;

// The first item in one of the states, null without one.
const char* todo_in(const dovrik_session_t* session, const char* status) {
  for (int i = 0; i < dovrik_session_todo_count(session); i++)
    if (strcmp(dovrik_session_todo_status(session, i), status) == 0)
      return dovrik_session_todo_content(session, i);
  return nullptr;
}

// Makes the path the last line. The oldest lines make room.
void note_modified(dovrik_task_state_t* state, const std::string& path) {
  // A newline before each line lets a path match only as a whole line: noting a when the list is
  // b, a, c gives b, c, a.
  std::string lines = *state->files_modified ? '\n' + std::string(state->files_modified) : "";
  if (const size_t at = (lines + '\n').find('\n' + path + '\n'); at != lines.npos)
    lines.erase(at, path.size() + 1);
  lines += '\n' + path;
  // The leading newline isn't stored, which leaves its byte for the ending null. Cutting at the
  // next newline keeps paths whole, and a path too long for the buffer changes nothing.
  const size_t excess = lines.size() - std::min(lines.size(), sizeof state->files_modified);
  if (const size_t start = lines.find('\n', excess); start != lines.npos)
    dovrik_utf8_copy(state->files_modified, sizeof state->files_modified,
                     std::string_view(lines).substr(start + 1));
}

}  // namespace

void dovrik_turn_work_t::add_file(const std::string& path) {
  if (std::find(files.begin(), files.end(), path) == files.end()) files.push_back(path);
}

void dovrik_turn_work_t::add_diff(const std::string& diff) {
  const size_t fits = dovrik_utf8_safe_len_n(diff.data(), diff.size(), diffs_max - diffs.size());
  // After the first cut later diffs are left out, even those that would fit, so the gap is at the
  // end.
  if (!diffs_cut) diffs.append(diff, 0, fits);
  diffs_cut |= fits < diff.size();
}

std::string dovrik_turn_work_t::shown_diffs() const {
  return diffs_cut ? diffs + "\n[the diffs are cut here; read the files for the rest]\n" : diffs;
}

void dovrik_turn_note_change(dovrik_turn_t* turn, const std::string& path) {
  dovrik_context_note_file(turn->context, path.c_str(), DOVRIK_NOTED_MODIFIED);
  turn->work->add_file(path);
  if (!turn->config->compact.locked) note_modified(dovrik_context_task_state(turn->context), path);
}

void dovrik_turn_note_objective(dovrik_turn_t* turn) {
  constexpr size_t few_words = 40;  // bytes
  constexpr std::string_view then = "\nThen: ";
  const char* question = dovrik_context_question(turn->context);
  if (!question || turn->config->compact.locked) return;
  dovrik_task_state_t* state = dovrik_context_task_state(turn->context);
  // Under 40 bytes the question replaces only the last addition: "Fix it", Then: "go on" becomes
  // "Fix it", Then: "yes". A longer one replaces the whole objective and clears the next action.
  std::string text = question;
  // "go on" and "yes, do that" mean nothing without what came before.
  if (const std::string_view old = state->objective; !old.empty() && text.size() < few_words)
    text = std::string(old.substr(0, old.rfind(then))).append(then).append(text);
  else
    *state->next_action = '\0';
  dovrik_utf8_copy(state->objective, sizeof state->objective,
                   dovrik_excerpt(text, sizeof state->objective - 1));
}

void dovrik_turn_note_progress(dovrik_turn_t* turn) {
  if (turn->config->compact.locked || dovrik_session_todo_count(turn->session) == 0) return;
  dovrik_task_state_t* state = dovrik_context_task_state(turn->context);
  // With neither kind left the next action is cleared, whereas an empty list has left it as it
  // was.
  const char* next = todo_in(turn->session, "in_progress") ?: todo_in(turn->session, "pending");
  dovrik_utf8_copy(state->next_action, sizeof state->next_action, next ? next : "");
}
