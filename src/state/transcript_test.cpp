#include "state/transcript.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <string>

#include "api/api.h"
#include "base/arena.h"
#include "base/clock.h"
#include "base/json.h"
#include "selftest/tap.h"
#include "state/context.h"
#include "state/session.h"
#include "state/session_memory.h"
#include "tools/files/read_paths.h"
#include "tools/permission/tool_paths.h"

namespace {

// All three have the 16 digits that an id needs. fork_id is at first only the name of a parent and
// gets its own transcript in the attachment check.
constexpr const char* some_id = "0123456789abcdef";
constexpr const char* fork_id = "fedcba9876543210";
constexpr const char* cut_id = "0011223344556677";

// Everything but the id stays empty, so a save with this header has to take the rest from what is
// stored.
dovrik_session_meta_t header_of(const char* id) {
  dovrik_session_meta_t header = {};
  snprintf(header.id, sizeof header.id, "%s", id);
  return header;
}

// All that a conversation holds, for comparing.
std::string text_of(const dovrik_context_t* context) {
  const dovrik_arena_scope_t arena;
  size_t count;
  const dovrik_api_message_t* messages = dovrik_context_export_messages(context, arena, &count);
  std::string text;
  // Null is spelled out, so that it differs from "", and the bar ends each text, so that "ab", "c"
  // does not equal "a", "bc".
  auto add = [&](const char* s) { text.append(s ? s : "(null)").append("|"); };
  // The accessor wants a conversation that is not const; here it is only read.
  const auto* tools = dovrik_context_tools(const_cast<dovrik_context_t*>(context));
  for (const auto* names : {&tools->offered, &tools->joined})
    for (const std::string& name : *names) add(name.c_str());
  // Only what is added to the text here is compared. A new member of a message, call or part needs
  // its place in these loops to be covered.
  for (size_t i = 0; i < count; i++) {
    const dovrik_api_message_t& m = messages[i];
    text += "\n" + std::to_string(m.role) + ":";
    for (const char* s : {m.content, m.note, m.echo, m.origin, m.tool_call_id}) add(s);
    for (size_t k = 0; k < m.tool_call_count; k++) {
      const dovrik_api_tool_call_t& call = m.tool_calls[k];
      for (const char* s : {call.id, call.name, call.arguments, call.echo}) add(s);
      add(call.invalid_json ? "invalid" : "valid");
    }
    for (size_t k = 0; k < m.part_count; k++)
      for (const char* s : {m.parts[k].text, m.parts[k].url, m.parts[k].detail}) add(s);
  }
  return text;
}

// Builds five messages: a question, a reply with two calls, the two answers and a linked image.
// Later checks count on that number.
dovrik_context_t* conversation() {
  dovrik_context_t* context = dovrik_context_new();
  dovrik_context_set_system(context, "never saved");
  dovrik_context_set_model(context, "model-1");
  *dovrik_context_tools(context) = {{"read_file", "git_blame"}, {"git_blame"}};
  // Holds what is hard to store: a tab, quotes, a line break, a control byte, a two-byte letter
  // and a byte that is not UTF-8. The space after \x01 also ends the escape, since \x01f would be
  // one byte.
  const dovrik_api_message_t question = {.role = DOVRIK_API_ROLE_USER,
                                         .content = "\tWhy \"does\"\nit \x01 f\xc3\xa4il? \xff",
                                         .note = "[reminder]"};
  dovrik_context_add(context, &question);
  char id[] = "call_1", name[] = "read_file", arguments[] = "{\"path\":\"a b\"}", sig[] = "sig";
  // JSON that breaks off. Its invalid_json is set to 1 by hand below, and loading has to find the
  // same from the text alone.
  char id2[] = "call_2", broken[] = "{\"pa";
  const dovrik_api_tool_call_t calls[] = {{id, name, arguments, strlen(arguments), 0, sig, 0},
                                          {id2, name, broken, strlen(broken), 1, nullptr, 0}};
  dovrik_api_message_t message = {};
  message.role = DOVRIK_API_ROLE_ASSISTANT;
  message.content = "";
  message.echo = R"({"reasoning_content":"hm"})";
  message.origin = "http://x/v1 m";
  message.tool_calls = calls;
  message.tool_call_count = 2;
  dovrik_context_add(context, &message);
  // Both calls are answered, so loading has nothing to fill in and the count stays at five. The
  // cut-off turn further down is the opposite case.
  for (const char* answered : {id, id2}) {
    message = {};
    message.role = DOVRIK_API_ROLE_TOOL;
    message.content = "text";
    message.tool_call_id = answered;
    dovrik_context_add(context, &message);
  }
  const dovrik_api_part_t part = {
      DOVRIK_API_PART_IMAGE_URL, nullptr, "https://x/y.png", "low", nullptr, nullptr};
  message = {};
  message.role = DOVRIK_API_ROLE_USER;
  message.parts = &part;
  message.part_count = 1;
  dovrik_context_add(context, &message);
  // Lines that look like headings, one of them already escaped. The notes, which hold headings
  // too, must give them back unchanged.
  strcpy(dovrik_context_task_state(context)->objective, "Find out\n# why\n\\# so");
  return context;
}

// Creates the file if there is none, which test_resumed_work uses. A failure is silent and shows
// only in the check that follows.
void append(const std::string& path, const char* text) {
  FILE* file = fopen(path.c_str(), "a");
  if (!file) return;
  fputs(text, file);
  fclose(file);
}

// Sets the times of access and change to `days` times 86400 seconds ago. A negative number gives a
// time to come: -1 is this time tomorrow.
void make_old(const std::string& path, int days) {
  timespec times[2];
  clock_gettime(CLOCK_REALTIME, &times[0]);
  times[0].tv_sec -= days * 24 * 3600;
  times[1] = times[0];
  utimensat(AT_FDCWD, path.c_str(), times, 0);
}

bool exists(const std::string& path) {
  return access(path.c_str(), F_OK) == 0;
}

// Saves in a process of its own, which keeps the session until it is killed.
pid_t save_elsewhere(dovrik_context_t* context, const dovrik_session_meta_t& header,
                     const char* folder) {
  // Through the pipe the child tells when its save is done. Without it the parent could try the
  // session before the child holds it.
  int ready[2];
  if (pipe(ready) != 0) return -1;
  const pid_t pid = fork();
  if (pid == 0) {
    const char ok = dovrik_session_save(context, &header, folder) == 0 ? 'y' : 'n';
    // Stays alive after the save, because the session is free again as soon as the process ends.
    if (write(ready[1], &ok, 1) == 1) pause();
    // Not exit(), which would run the parent's exit handlers in the child and write out buffered
    // output a second time.
    _exit(0);
  }
  char answer = 0;
  // The parent's own copy of the writing end must be closed first. Otherwise read() would wait
  // forever if the child died without an answer, or if there was no child.
  close(ready[1]);
  const bool saved = read(ready[0], &answer, 1) == 1 && answer == 'y';
  close(ready[0]);
  return saved ? pid : -1;
}

void test_resumed_work() {
  static dovrik_session_t session;
  dovrik_session_todo_set(&session, 0, "done", "completed");
  dovrik_session_todo_set(&session, 1, "one\ntwo", "in_progress");
  dovrik_read_paths_t* read = dovrik_read_paths_alloc();
  // One name holds brackets, a comma and numbers, and still has to come back as a plain name.
  constexpr char known[] = "known (1 bytes, 2.3)", half_known[] = "half known";
  // The state of a file is its time of change in nanoseconds. A file that cannot be looked at
  // gives the time zero.
  const auto state = [](const char* file) {
    struct stat now = {};
    stat(file, &now);
    return dovrik_clock_ns(now.st_mtim);
  };
  for (const char* file : {"changed", known, half_known}) append(file, "a");
  dovrik_read_paths_record(read, "changed", state("changed"));
  dovrik_read_paths_record(read, known, state(known));
  dovrik_read_paths_record_lines(read, half_known, state(half_known));
  char scratch[4096];
  dovrik_tools_scratch_dir(scratch, sizeof scratch);
  // This file lies in the scratch folder and does not exist. The check below expects "changed" as
  // the only changed file, so this one must not turn up there.
  dovrik_read_paths_record(read, (std::string(scratch) + "/gone with the process").c_str(), 1);
  session.context = dovrik_context_new();
  dovrik_session_memory_save("notes", &session, read);
  // Changed between saving and resuming, so its recorded state no longer fits, while the other two
  // files still match theirs.
  append("changed", "b");
  // Both are emptied, so that whatever the check finds must come from the notes.
  dovrik_read_paths_clear(read);
  dovrik_session_todo_clear(&session);
  dovrik_session_memory_resume("notes", &session, read);
  dovrik_read_paths_look(read);
  // The finished item counts but is not open, and "one\ntwo" comes back on one line. A file read
  // whole checks as 0, one read only in part as -2, even though it is unchanged.
  dovrik_test_ok(
      session.todo_count == 2 && !strcmp(session.todo[0].status, "completed") &&
          dovrik_session_todo_open(&session) == "\n- one two" &&
          dovrik_read_paths_changed(read, false) == dovrik_tools_path_as_written("changed") &&
          dovrik_read_paths_check(read, known, state(known), nullptr) == 0 &&
          dovrik_read_paths_check(read, half_known, state(half_known), nullptr) == -2,
      "the todo list comes back, and what was read in which state");
  dovrik_read_paths_free(read);
  dovrik_context_free(session.context);
}

}  // namespace

int test_transcript() {
  const dovrik_arena_scope_t arena;
  char folder[4096];
  if (dovrik_test_mkdtemp(folder, sizeof folder, "sessions") != 0) return 1;
  // The common beginning of the session's files, to which ".jsonl", ".lock" and ".memory.md" are
  // added.
  const std::string base = std::string(folder) + "/" + some_id;
  dovrik_context_t* context = conversation();
  dovrik_context_t* loaded = nullptr;
  dovrik_session_meta_t header = header_of(some_id), meta = {};
  // Must equal the number of dovrik_test_ok calls that are run, including the one in
  // test_resumed_work.
  dovrik_test_plan(17);

  // Another process has the session.
  const pid_t other = save_elsewhere(context, header, folder);
  dovrik_test_ok(other > 0 &&
                     dovrik_session_save(context, &header, folder) == DOVRIK_ERR_SESSION_LOCKED &&
                     dovrik_session_delete(some_id, folder) == DOVRIK_ERR_SESSION_LOCKED,
                 "a session in use elsewhere is left alone");
  if (other > 0) {
    // The killed process has to be waited for, so that it is gone and its hold on the session with
    // it before the next save.
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
  }

  snprintf(header.name, sizeof header.name, "my fork");
  snprintf(header.parent, sizeof header.parent, "%s", fork_id);
  header.created = 1234;
  bool good = dovrik_session_save(context, &header, folder) == 0;
  good &= dovrik_session_load(some_id, folder, arena, &loaded, &meta) == 0;
  // A loaded conversation has no system prompt, so the original loses its own before the two are
  // compared. This comes after the save, which thus had one to leave out.
  dovrik_context_set_system(context, nullptr);
  dovrik_test_ok(good && text_of(loaded) == text_of(context), "a conversation comes back whole");
  dovrik_test_ok(good && !strcmp(dovrik_context_task_state(loaded)->objective,
                                 dovrik_context_task_state(context)->objective),
                 "with its task state");
  dovrik_context_free(loaded);

  // Knows only the id now. The name, the parent and the time 1234 can only come from the file of
  // the save before.
  header = header_of(some_id);
  good = dovrik_session_save(context, &header, folder) == 0 &&
         dovrik_session_load(some_id, folder, arena, &loaded, &meta) == 0;
  dovrik_test_ok(good && !strcmp(meta.name, "my fork") && !strcmp(meta.parent, fork_id) &&
                     meta.created == 1234 && !strcmp(meta.model, "model-1") &&
                     meta.message_count == 5,
                 "a later save keeps what it does not know better");
  // The leading tab is dropped and the line break becomes a space. So does \x01, which already
  // stood between two spaces, hence the three before the next word. The comparison stops ahead of
  // the invalid byte.
  dovrik_test_ok(good && std::string(meta.preview).starts_with("Why \"does\" it   f\xc3\xa4il?"),
                 "the preview is one line of the first prompt");
  dovrik_context_free(loaded);

  // What a turn noted before the program crashed.
  static dovrik_session_t session;
  session.context = context;
  strcpy(dovrik_context_task_state(context)->next_action, "look closer\n## Next Action\n");
  dovrik_session_todo_set(&session, 0, "one\ntwo", "in_progress");
  good = dovrik_session_memory_save((base + ".memory.md").c_str(), &session, nullptr) == 0;
  // A date one day ahead makes the transcript the newer file, so the notes have to win for another
  // reason than their age.
  make_old(base + ".jsonl", -1);  // it grew after that
  good &= dovrik_session_load(some_id, folder, arena, &loaded, nullptr) == 0;
  const dovrik_task_state_t* state = dovrik_context_task_state(loaded);
  // The line break at the end of next_action is not expected back, but the heading-like line
  // within it is.
  dovrik_test_ok(good && !strcmp(state->next_action, "look closer\n## Next Action") &&
                     !strcmp(state->objective, "Find out\n# why\n\\# so"),
                 "notes win over the task state that was saved before them");
  dovrik_context_free(loaded);

  // A turn that is cut off after it has begun a call.
  dovrik_context_t* cut = dovrik_context_new();
  dovrik_context_add_user(cut, "go on");
  header = header_of(cut_id);
  // The first append has no transcript to add to and still returns 0. The save then ties the
  // conversation to cut_id, which later appends rely on, as they are given no id.
  good = dovrik_session_append(cut) == 0 && dovrik_session_save(cut, &header, folder) == 0;
  char call_id[] = "c1", tool[] = "bash", none[] = "{}";
  const dovrik_api_tool_call_t call = {call_id, tool, none, 2, 0, nullptr, 0};
  const dovrik_api_message_t reply = {
      .role = DOVRIK_API_ROLE_ASSISTANT, .tool_calls = &call, .tool_call_count = 1};
  const dovrik_api_message_t summary = {.role = DOVRIK_API_ROLE_USER, .content = "in short"};
  // Appends, loads and looks for two things: the given first message, and the words "may have
  // worked", which stand in for the answer that the call never got.
  const auto stands = [&](const char* first) {
    if (dovrik_session_append(cut) != 0 ||
        dovrik_session_load(cut_id, folder, arena, &loaded, nullptr) != 0)
      return false;
    const std::string text = text_of(loaded);
    dovrik_context_free(loaded);
    return text.find(first) != text.npos && text.find("may have worked") != text.npos;
  };
  dovrik_context_add(cut, &reply);
  good &= stands("go on");
  // Changes a message that is already in the file, so adding at the end is not enough: "in short"
  // must be found where "go on" was.
  dovrik_context_replace(cut, 0, &summary);
  dovrik_test_ok(good && stands("in short"), "a running turn is saved message by message");
  dovrik_context_add_user(cut, "and");
  good = dovrik_session_append(cut) == 0;
  // Puts this transcript first in the list, which runs from newest to oldest, so that it is
  // stored[0].
  make_old(std::string(folder) + "/" + cut_id + ".jsonl", -1);
  dovrik_session_meta_t* stored = nullptr;
  size_t sessions = 0;
  good &= dovrik_session_list(folder, arena, 0, &stored, &sessions) == 0 && sessions > 0;
  // The three are the summary, the reply with the call, and "and". The answer filled in on loading
  // is not among them.
  dovrik_test_ok(good && stored[0].message_count == 3, "and counted");
  // Must go here, since the checks of the list below expect exactly two transcripts.
  dovrik_session_delete(cut_id, folder);
  dovrik_context_free(cut);

  // Attachments are too big to keep.
  const dovrik_api_part_t part = {
      DOVRIK_API_PART_IMAGE_URL, nullptr, "data:image/png;base64,QQ==", nullptr, nullptr, nullptr};
  dovrik_api_message_t image = {};
  image.role = DOVRIK_API_ROLE_USER;
  image.parts = &part;
  image.part_count = 1;
  // From here on the shared conversation holds only the image, while the file of some_id still has
  // its five messages.
  dovrik_context_clear(context);
  dovrik_context_add(context, &image);
  header = header_of(fork_id);
  good = dovrik_session_save(context, &header, folder) == 0 &&
         dovrik_session_load(fork_id, folder, arena, &loaded, nullptr) == 0;
  // text_of puts the url right after the text, so this finds the placeholder and a null url in one
  // search.
  dovrik_test_ok(good && text_of(loaded).find("[attachment not saved]|(null)") != std::string::npos,
                 "embedded data is not saved");
  dovrik_context_free(loaded);

  // No line break follows, as when a process dies while writing. The five whole messages before it
  // must still load.
  append(base + ".jsonl", "{\"role\":\"us");
  good = dovrik_session_load(some_id, folder, arena, &loaded, nullptr) == 0;
  dovrik_test_ok(good && dovrik_context_message_count(loaded) == 5,
                 "an unfinished line is ignored");
  dovrik_context_free(loaded);
  // The line break completes the broken line and a good message follows it. It is no longer an
  // unfinished end, so loading must fail.
  append(base + ".jsonl", "\n{\"role\":\"user\",\"content\":\"x\"}\n");
  // The old pointer was freed above. Null lets the check see that a failed load writes nothing.
  loaded = nullptr;
  dovrik_test_ok(
      dovrik_session_load(some_id, folder, arena, &loaded, nullptr) == DOVRIK_ERR_SESSION_PARSE &&
          !loaded,
      "a broken one is not");

  // The first has the right length but holds slashes. The others are empty, one digit short, null
  // and one digit too long.
  static constexpr const char* bad_ids[] = {"../../0123456789", "", "0123456789abcde", nullptr,
                                            "0123456789abcdef0"};
  good = true;
  for (const char* id : bad_ids) {
    char path[256];
    good &= dovrik_session_load(id, folder, arena, &loaded, nullptr) == DOVRIK_ERR_SESSION_ARG &&
            dovrik_session_delete(id, folder) == DOVRIK_ERR_SESSION_ARG &&
            dovrik_session_memory_path(id, path, sizeof path) == -1;
  }
  header = header_of("../../0123456789");
  dovrik_test_ok(good && dovrik_session_save(context, &header, folder) == DOVRIK_ERR_SESSION_ARG,
                 "no id leads out of the folder");

  // One day older than the transcript of fork_id, which fixes the order. It is listed although it
  // no longer loads, and the other's preview is empty because its only message is an image.
  make_old(base + ".jsonl", 1);
  dovrik_session_meta_t* list = nullptr;
  size_t count = 0;
  good = dovrik_session_list(folder, arena, 1, &list, &count) == 0 && count == 2 &&
         !strcmp(list[0].id, some_id) && !strcmp(list[1].id, fork_id) && !*list[1].preview;
  good &= dovrik_session_list(folder, arena, 0, &list, &count) == 0 && count == 2 &&
          !strcmp(list[0].id, fork_id);
  dovrik_test_ok(good, "transcripts are listed by their last change");
  dovrik_test_ok(dovrik_session_list("/nonexistent", arena, 0, &list, &count) == 0 && count == 0,
                 "a missing folder holds none");

  // Eight days exceed the lifetime of seven, but nothing may go while the notes and the lock are
  // fresh. Only when all three files are old does the count become 1.
  make_old(base + ".jsonl", 8);
  good = dovrik_session_cleanup_old(folder) == 0;  // its notes are fresh
  make_old(base + ".memory.md", 8);
  make_old(base + ".lock", 8);
  good &= dovrik_session_cleanup_old(folder) == 1 && !exists(base + ".jsonl") &&
          !exists(base + ".memory.md") && !exists(base + ".lock");
  dovrik_test_ok(good && exists(std::string(folder) + "/" + fork_id + ".jsonl"),
                 "old sessions go with all their files");
  // rmdir() succeeds only on an empty folder, so it also proves that no lock or notes of the
  // earlier sessions remain.
  dovrik_test_ok(dovrik_session_delete(fork_id, folder) == 0 &&
                     dovrik_session_delete(fork_id, folder) == DOVRIK_ERR_SESSION_NOT_FOUND &&
                     rmdir(folder) == 0,
                 "a deleted session leaves nothing behind");
  dovrik_context_free(context);
  // Clears up if a failed check left files behind and rmdir() could not remove the folder.
  dovrik_test_rm_rf(folder);
  test_resumed_work();
  return dovrik_test_done();
}
