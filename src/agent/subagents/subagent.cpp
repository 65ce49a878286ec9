/*
 * Runs planned subagents for a calling turn and returns one result per plan, in the order of the
 * plans. Each subagent has a child session and its own copy of the caller's configuration, and
 * holds its own conversation with the model. It is constructed, started if it gets a thread,
 * waited for, and then handed back, in that order. Plans run one by one on the caller's thread, or
 * in waves on helper threads if all of them allow it. Tokens, changed files and diffs are merged
 * into the caller's turn only after the wait, on the caller's thread.
 */
#include "agent/subagents/subagent.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <list>

#include "agent/compact/compact_front.h"
#include "agent/compact/compact_prune.h"
#include "agent/subagents/subagent_store.h"
#include "agent/turn.h"
#include "agent/turn_error.h"
#include "api/api.h"
#include "base/arena.h"
#include "base/json.h"
#include "base/time.h"
#include "base/utf8.h"
#include "platform/thread.h"
#include "platform/ui_hooks.h"
#include "state/context.h"
#include "state/rollout.h"
#include "state/session.h"
#include "state/shared_memory.h"
#include "state/transcript.h"
#include "term/foreign_text.h"
#include "term/presenter.h"
#include "term/view.h"
#include "tools/files/read_paths.h"
#include "tools/tool_output.h"

namespace {

// --- What the caller gets to see ---

// The last thing that it said since the prompt, also where the output limit cut it in pieces. What
// stands before the prompt is from the run that was resumed.
std::string last_answer(const dovrik_context_t* context, const std::string& prompt) {
  std::string answer;
  // It walks back from the newest message. The test comes before the decrement, so the unsigned
  // index still reaches 0 and the loop ends there.
  for (size_t i = dovrik_context_message_count(context); i-- > 0;) {
    const dovrik_api_message_t* message = dovrik_context_message(context, i);
    if (message->role == DOVRIK_API_ROLE_USER && prompt == (message->content ?: "")) break;
    if (message->role != DOVRIK_API_ROLE_ASSISTANT || !message->content) continue;
    // Going backwards, each piece goes in front. For the messages prompt, "one", nudge, "two" it
    // takes "two", sees the nudge before it, goes on to "one", meets the prompt there and stops
    // with "onetwo".
    answer.insert(0, message->content);
    // For the first message the index wraps around to the largest size_t, so a lookup past the end
    // has to give null. The loop of transcript() ends by the same rule.
    const dovrik_api_message_t* before = dovrik_context_message(context, i - 1);
    if (!before || strcmp(before->content ?: "", DOVRIK_NUDGE_LENGTH) != 0) break;
  }
  return answer;
}

// This covers the whole context, including what a resumed run had said before.
std::string transcript(const dovrik_context_t* context) {
  std::string text;
  for (size_t i = 0; const auto* message = dovrik_context_message(context, i); i++) {
    text.append("[").append(DOVRIK_API_ROLES[message->role]).append("]\n");
    if (const std::string said = dovrik_compact_text_of(*message); !said.empty())
      text += said + "\n";
    for (const auto& call : std::span(message->tool_calls, message->tool_call_count))
      text.append("→ ").append(call.name).append(" ").append(call.arguments).append("\n");
  }
  return text;
}

// --- One subagent ---

class subagent_t {
 public:
  // On the caller's thread. From here on it counts as running.
  subagent_t(dovrik_turn_t* caller, const dovrik_subagent_plan_t& plan, bool on_thread)
      : caller_(caller),
        plan_(plan),
        tools_(plan.tools),
        session_(dovrik_session_alloc_child(caller->session)),
        read_paths_(dovrik_read_paths_alloc()),
        api_(*caller->config->api),
        config_(*caller->config) {
    // The session or the read paths may be null here; run() turns that into an error, so the
    // constructor needn't fail.
    dovrik_session_gen_id(id_);
    configure(on_thread);
    // The matching leave is in run(), so every subagent that is constructed must also be run, or
    // its caller's queue would go on counting it.
    if (session_)
      session_->agent = dovrik_agentq_join(session_->events, plan.task.agent_name.c_str());
  }
  ~subagent_t() {
    dovrik_read_paths_free(read_paths_);
    dovrik_session_free(session_);
  }
  // The configuration points at the object's own api_ and tools_, and the thread and the hooks
  // hold its address, so it must stay where it was built.
  subagent_t(const subagent_t&) = delete;
  subagent_t& operator=(const subagent_t&) = delete;

  void run() {
    // The plus sign turns the error constant into an int, so that both branches have one type.
    rc_ = session_ && read_paths_ ? converse() : +DOVRIK_ERR_CONTEXT_NOMEM;
    if (session_) dovrik_agentq_leave(session_->events, session_->agent);
    // This comes last, because the waiting thread takes it as the sign that the outcome is
    // complete.
    done_ = true;
  }

  void start() {
    const auto work = [](void* self) -> void* {
      static_cast<subagent_t*>(self)->run();
      return nullptr;
    };
    // If no thread can be had, the flag stays false and wait() does the work on the caller's
    // thread instead.
    started_ = dovrik_thread_create_helper(&thread_, 0, work, this) == 0;
  }

  // Serves the terminal meanwhile, so that the interrupt keys work.
  void wait() {
    // Subagents that run in turn were never started, so this is where they do their work.
    if (!started_) return run();
    // Joining at once would block the terminal until the end. The loop polls it about every 5 ms,
    // and the join afterwards has next to nothing left to wait for.
    for (; !done_; dovrik_platform_ui_poll()) dovrik_time_sleep_ms(5);
    dovrik_thread_join(thread_, nullptr);
  }

  // On the caller's thread.
  dovrik_subagent_result_t hand_back() {
    const dovrik_context_t* context = session_ ? session_->context : nullptr;
    const dovrik_context_usage_t usage = {
        .tokens_in = dovrik_context_total_tokens_in(context),
        .tokens_out = dovrik_context_total_tokens_out(context),
        .tokens_reasoning = dovrik_context_total_tokens_reasoning(context),
        .tokens_cached = dovrik_context_total_tokens_cached(context)};
    // A nested subagent has added its tokens to its own caller by the time that one is handed
    // back, so the sums travel up level by level.
    dovrik_context_add_tokens(caller_->context, &usage);
    hand_back_changes();
    const std::string why = problem() ?: "";
    // The header reads like "[subagent: id=... rounds=3 rc=0]", with any problem after it. A
    // subagent that failed before its first round has no transcript worth a warning, so the note
    // about saving is left out at 0 rounds.
    return {rc_, why,
            "[subagent: id=" + std::string(id_) + " rounds=" + std::to_string(work_.rounds) +
                " rc=" + std::to_string(rc_) + "]" + (why.empty() ? "" : " " + why) +
                (saved_ || work_.rounds == 0 ? "" : " (its transcript could not be saved)"),
            output(context)};
  }

 private:
  void configure(bool on_thread) {
    const dovrik_subagent_task_t& task = plan_.task;
    // Without a model of its own the task keeps the caller's, which came with the copied
    // configuration.
    if (!task.model.empty())
      dovrik_api_config_set_model(&api_, &caller_->session->config, task.model.c_str());
    config_.api = &api_;
    config_.system_prompt = plan_.system_prompt.c_str();
    config_.whitelist = tools_.data();
    config_.whitelist_count = static_cast<int>(tools_.size());
    config_.offers_whitelist = plan_.tools_chosen;
    config_.max_rounds = task.max_rounds;
    // A dry run can be added here but not lifted: a caller in a dry run gets subagents in a dry
    // run.
    config_.dry_run |= task.dry_run;
    config_.read_paths = read_paths_;
    config_.compact.locked = false;
    config_.compact_auto_continue = true;  // nobody would tell it to go on
    // These came along with the copy of the caller's configuration and are cleared, so that they
    // stay with the caller.
    config_.review_escape = nullptr;
    config_.verify_command = config_.review_prompt = nullptr;
    config_.hook_file_change = config_.memory_path = nullptr;
    config_.fswatch = nullptr;
    config_.hook_token = nullptr;
    if (on_thread) api_.worker_pool = nullptr;
    // Who runs on the caller's thread and isn't unattended keeps the terminal: it may ask, and its
    // calls are drawn in the caller's box. The others lose both below.
    if (!on_thread && !plan_.unattended) return;
    config_.interactive = false;
    config_.presenter = nullptr;
    config_.lr = nullptr;
    config_.extra_fd = -1;
  }

  int converse() {
    dovrik_context_t* context = session_->context;
    const dovrik_subagent_task_t& task = plan_.task;
    // An interrupt may have come while this one waited for its turn. The early returns here leave
    // the rounds at 0 and nothing saved.
    if (dovrik_turn_interrupted(caller_)) return DOVRIK_ERR_API_INTERRUPTED;
    // The old transcript has to be in the context before the new prompt is added, since
    // last_answer() takes the prompt as the border between the two runs.
    if (!task.resume_id.empty())
      if (const int rc = dovrik_subagent_store_load(task.resume_id.c_str(), context)) return rc;
    if (const int rc = dovrik_context_add_user(context, task.prompt.c_str())) return rc;
    dovrik_harness_hooks_t hooks = {};
    hooks.user = this;
    // On a thread both are off, so no hook runs and nothing is drawn from there.
    if (config_.presenter || config_.interactive)
      hooks.on_tool_call = on_tool_call, hooks.on_tool_result = on_tool_result;
    const int rc = dovrik_turn_run(session_, &config_, &hooks, &work_);
    dovrik_context_drop_checkpoint(context);
    // It is saved after a failure too, so that a run that is out of rounds can be resumed. The
    // file gets the new id, and a resumed transcript keeps its own.
    saved_ =
        dovrik_subagent_store_save({id_, task.agent_name.c_str(), api_.model, rc}, context) == 0;
    return rc;
  }

  static int on_tool_call(const dovrik_tool_call_t* call, void* user) {
    auto* self = static_cast<subagent_t*>(user);
    // The user may have changed the mode meanwhile.
    self->config_.permission_mode =
        dovrik_session_top(self->session_)->turn->config->permission_mode;

    const dovrik_presenter_t* presenter = self->config_.presenter;
    if (!presenter || !presenter->tool_line) return 0;
    char summary[200];
    dovrik_tools_arg_summary(summary, sizeof summary, call->arguments);
    // A subagent at depth 1 isn't indented, one at depth 2 by two spaces. A failure goes two
    // spaces further in, below its call.
    const std::string indent(2 * static_cast<size_t>(self->session_->depth - 1), ' ');
    const std::string line =
        dovrik_text_filtered(indent + "↳ " + call->name + " " + summary, false);
    presenter->tool_line(line.c_str(), line.size(), 1, presenter->user);
    return 0;
  }

  // The line above it reads as if the call had been done.
  static void on_tool_result(const dovrik_tool_call_t* call, const dovrik_tool_result_t* result,
                             void* user) {
    const auto* self = static_cast<subagent_t*>(user);
    const dovrik_presenter_t* presenter = self->config_.presenter;
    if (!result->is_error || !presenter || !presenter->tool_line) return;
    // Only this code means that the tool itself ran and failed; with another one the call was
    // turned down before it ran.
    const bool ran = strcmp(result->error_code ?: "", "TOOL_ERROR") == 0;
    char why[200] = "";
    // The first member with any text wins, so the hint is used only when there is no detail.
    for (const char* member : {"detail", "hint"})
      if (!*why) dovrik_json_peek_str(result->content, member, why, sizeof why);
    const std::string indent(2 * static_cast<size_t>(self->session_->depth), ' ');
    const std::string line = dovrik_text_filtered(
        indent + "✗ " + call->name + (ran ? " failed: " : " did not run: ") + why, false);
    presenter->tool_line(line.c_str(), line.size(), 1, presenter->user);
  }

  // Why the output is not all that was asked for. A model can do nothing with a bare code.
  const char* problem() const {
    // Running out of rounds is asked about before the other errors, because here the text can name
    // a way on. Null means that nothing is wrong.
    if (rc_ == DOVRIK_ERR_HARNESS_ROUNDS) return "out of rounds; resume_id lets it go on";
    if (rc_ != 0) return dovrik_agent_strerror(rc_);
    if (work_.answer_cut) return "the output limit cut its answer off";
    return work_.no_answer ? "it ended without an answer" : nullptr;
  }

  void hand_back_changes() {
    caller_->changed_files |= work_.changed;
    caller_->work->changed |= work_.changed;
    caller_->work->add_diff(work_.diffs);
    caller_->work->diffs_cut |= work_.diffs_cut;
    // What the caller has read of these files is out of date now, so its record of having seen
    // them is dropped.
    for (const std::string& path : work_.files) {
      dovrik_turn_note_change(caller_, path);
      dovrik_read_paths_forget(caller_->config->read_paths, path.c_str(), DOVRIK_LOOK_TOOL);
    }
  }

  std::string output(const dovrik_context_t* context) const {
    constexpr size_t compact_max = 2000;
    const std::string& mode = plan_.task.output_mode;
    // Without a round there is no new answer, and the context may even be null.
    const std::string answer = work_.rounds > 0 ? last_answer(context, plan_.task.prompt) : "";
    // Any mode but the two named here, also an empty one, gives the answer; "compact" then
    // shortens it.
    std::string text = mode == "full_transcript" ? transcript(context)
                       : mode != "diff_only"     ? answer
                       : work_.diffs.empty()     ? "(no changes)"
                                                 : work_.shown_diffs();
    // The limit is in bytes. A character of several bytes that would cross it is left out whole,
    // so the text can end a little below 2000.
    if (mode == "compact") text.resize(dovrik_utf8_safe_len(text.c_str(), compact_max));
    return text;
  }

  dovrik_turn_t* caller_;
  // Only a reference is kept, so the plans must outlive the subagents.
  const dovrik_subagent_plan_t& plan_;
  std::vector<const char*> tools_;
  dovrik_session_t* session_;
  dovrik_read_paths_t* read_paths_;  // nobody may change what only another one has seen
  dovrik_api_config_t api_;
  dovrik_harness_config_t config_;
  char id_[17];

  dovrik_turn_work_t work_;
  int rc_ = 0;
  bool saved_ = false;
  dovrik_thread_t thread_ = {};
  bool started_ = false;
  // The waiting thread reads this one while the subagent is still at work, hence the atomic; the
  // results are read after the join.
  std::atomic<bool> done_ = false;
};

// --- Several ---

void log_fanout(const dovrik_turn_t* caller, std::span<const dovrik_subagent_plan_t> plans,
                bool side_by_side) {
  // The escaped id and the formatted line live in this arena, which has to last until the event is
  // written.
  const dovrik_arena_scope_t arena;
  std::string jobs;  // lines of the log stay short
  // The list of jobs stops at the thread limit, but fanout_tools still gives the full number of
  // plans.
  for (const auto& plan : plans.first(std::min(plans.size(), DOVRIK_SUBAGENT_THREADS_MAX)))
    jobs.append(jobs.empty() ? "" : ",")
        .append(plan.task.explore ? R"({"kind":"explore"})" : R"({"kind":"execute"})");
  dovrik_rollout_event(
      "subagent_fanout_ready",
      dovrik_arena_sprintf(arena,
                           R"("call_id":"%s","parallel_safe":%s,"fanout_tools":%zu,"jobs":[%s])",
                           dovrik_json_arena_escape(arena, caller->call_id),
                           side_by_side ? "true" : "false", plans.size(), jobs.c_str()));
}

void show_finished(const dovrik_turn_t* caller, const dovrik_subagent_result_t& result) {
  const dovrik_presenter_t* presenter = caller->config->presenter;
  if (presenter && presenter->tool_line)
    presenter->tool_line(result.header.c_str(), result.header.size(), 1, presenter->user);
}

}  // namespace

std::vector<dovrik_subagent_result_t> dovrik_subagents_run(
    dovrik_turn_t* caller, std::span<const dovrik_subagent_plan_t> plans) {
  dovrik_session_t* session = caller->session;
  // It is all or nothing: a single plan that doesn't fit a thread makes all of them run in turn.
  const bool side_by_side =
      caller->config->parallel && plans.size() > 1 &&
      std::all_of(plans.begin(), plans.end(), dovrik_subagent_plan_fits_thread);
  if (plans.size() > 1) log_fanout(caller, plans, side_by_side);
  // The caller counts as idle while it waits for its subagents, until the matching call below.
  dovrik_agentq_set_idle(session->events, session->agent, true);

  std::vector<dovrik_subagent_result_t> results;
  while (results.size() < plans.size()) {
    // The number of results so far is also the index of the next plan. If the limit were 4, ten
    // plans would go in waves of 4, 4 and 2; in turn, each wave is a single plan.
    const size_t count =
        std::min(plans.size() - results.size(), side_by_side ? DOVRIK_SUBAGENT_THREADS_MAX : 1);
    dovrik_view_footer_subagent(session->depth + 1, static_cast<int>(count));
    // All are known before the first begins, which may wait for the others or write to them.
    std::list<subagent_t> wave;
    for (const dovrik_subagent_plan_t& plan : plans.subspan(results.size(), count))
      wave.emplace_back(caller, plan, side_by_side);
    if (side_by_side)
      for (subagent_t& subagent : wave) subagent.start();
    // Waiting goes by the order of the plans, not by who finishes first, so a quick one is held
    // until those before it are handed back.
    for (subagent_t& subagent : wave) {
      subagent.wait();
      results.push_back(subagent.hand_back());
      if (side_by_side) show_finished(caller, results.back());
    }
  }

  // The footer goes back to the caller's own level, with a count of 1 if it is a subagent itself
  // and 0 at the top.
  dovrik_view_footer_subagent(session->depth, session->depth > 0);
  dovrik_agentq_set_idle(session->events, session->agent, false);
  if (char folder[4096]; dovrik_subagent_store_dir(folder, sizeof folder) == 0)
    dovrik_subagent_store_prune(folder, DOVRIK_SUBAGENT_STORE_KEEP);
  return results;
}
