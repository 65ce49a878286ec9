/*
 * Runs one script of folder changes against the polling and the inotify back end, then fills
 * inotify's queue until events are lost, and last checks ignored names and refused arguments. Two
 * consumers share one watcher, each with its own token, so what one has read stays new to the
 * other. scan() turns events into a line of marked names, in which the checks look for items. The
 * steps of the script build on each other.
 */
#include "platform/fswatch.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "base/arena.h"
#include "selftest/tap.h"

namespace {

struct consumer_t {
  dovrik_fswatch_t* watcher;
  size_t prefix;  // length of the watched folder's path
  uint64_t token = 0;

  // What changed since the last time, in order: "+f" created, "~f" modified, "-f" deleted, "!" lost
  // events, folders with a "/" behind the name.
  std::string scan() {
    dovrik_arena_scope_t arena;
    dovrik_fswatch_event_t* events;
    size_t count;
    if (dovrik_fswatch_scan(watcher, arena, token, &events, &count, &token) != 0) return "(error)";
    std::string text;
    for (size_t i = 0; i < count; i++) {
      const char* mark = events[i].kind == DOVRIK_FSWATCH_CREATED    ? "+"
                         : events[i].kind == DOVRIK_FSWATCH_MODIFIED ? "~"
                         : events[i].kind == DOVRIK_FSWATCH_DELETED  ? "-"
                                                                     : "!";
      const std::string path = events[i].path;
      // For the watched folder itself the path is shorter than the prefix: with /tmp/x and prefix
      // 7, min() gives 6 and an empty name, where substr(7) would throw.
      const std::string item =
          mark + path.substr(std::min(path.size(), prefix)) + (events[i].is_dir ? "/" : "");
      if (item == "~/" || text.ends_with(item + " ")) continue;  // how often depends on the kernel
      text += item + " ";
    }
    return text;
  }
};

// Both back ends tell the same story, apart from touched folders and repeated changes.
void check_backend(int kind, const std::string& dir) {
  const std::string name = kind == DOVRIK_FSWATCH_POLLING ? "polling: " : "inotify: ";
  // An item must turn up exactly once, or not at all if it starts with 0, which is cut off before
  // the search. The spaces around it keep +new/ from matching inside +new/deep/.
  auto ok = [&](const std::string& got, const std::vector<std::string>& wanted, const char* what) {
    bool all = true;
    for (const std::string& item : wanted) {
      const char sign = item[0];
      const int times = dovrik_test_count_substr((" " + got).c_str(),
                                                 (" " + item.substr(sign == '0') + " ").c_str());
      all &= times == (sign == '0' ? 0 : 1);
    }
    dovrik_test_ok(all, (name + what).c_str());
    if (!all) fprintf(stderr, "# got %s\n", got.c_str());
  };

  dovrik_fswatch_t* w = dovrik_fswatch_new(kind);
  dovrik_fswatch_add_default_ignores(w);
  mkdir((dir + "/old").c_str(), 0700);
  dovrik_test_write_file(dir + "/old/file", "1");
  dovrik_test_ok(dovrik_fswatch_kind(w) == kind && dovrik_fswatch_add(w, dir.c_str(), 1) == 0,
                 (name + "a folder is watched").c_str());
  consumer_t first = {w, dir.size() + 1}, second = first;
  ok(first.scan() + second.scan(), {"0+old/"}, "a first scan only sets the token");

  mkdir((dir + "/new").c_str(), 0700);
  mkdir((dir + "/new/deep").c_str(), 0700);
  mkdir((dir + "/node_modules").c_str(), 0700);
  dovrik_test_write_file(dir + "/new/deep/file", "1");
  dovrik_test_write_file(dir + "/node_modules/file", "1");
  ok(first.scan(),
     {"+new/", "+new/deep/", "+new/deep/file", "0+node_modules/", "0+node_modules/file"},
     "everything in a new folder is reported once");
  dovrik_test_write_file(dir + "/new/deep/late", "1");
  // The new text has another size, so polling notices it even if the file time is too coarse to
  // differ.
  dovrik_test_write_file(dir + "/old/file", "longer");
  ok(first.scan(), {"+new/deep/late", "~old/file", "0+new/"}, "new folders are watched, too");

  rename((dir + "/new").c_str(), (dir + "/moved").c_str());
  unlink((dir + "/old/file").c_str());
  // Only new/ itself is asked for as deleted: polling also names what was below it, inotify does
  // not.
  ok(first.scan(), {"-new/", "+moved/", "+moved/deep/file", "-old/file"}, "moves and removals");
  dovrik_test_write_file(dir + "/moved/deep/file", "longer");
  ok(first.scan(), {"~moved/deep/file", "0~new/deep/file"}, "a moved folder has its new name");
  ok(second.scan(), {"+new/", "-new/", "+moved/", "~moved/deep/file"},
     "another consumer sees all of it");

  mkdir((dir + "/name").c_str(), 0700);
  mkdir((dir + "/spare").c_str(), 0700);
  dovrik_test_write_file(dir + "/spare/inside", "1");
  rmdir((dir + "/name").c_str());
  rename((dir + "/spare").c_str(), (dir + "/name").c_str());
  // The space in front lets the first item match as well. inotify may already meet the file when
  // it walks name/ for its first creation, and report the removal after that, so the last mention
  // of each counts. Polling sees only the end state, with no removal.
  const std::string swapped = " " + first.scan();
  const size_t seen = swapped.rfind(" +name/inside "), gone = swapped.rfind(" -name/ ");
  dovrik_test_ok(seen != swapped.npos && (gone == swapped.npos || seen > gone),
                 (name + "a folder that takes a removed one's name brings its files").c_str());

  // The root now has two uses, and each remove takes one back. As its reach stays the same,
  // polling keeps its baseline; otherwise the file written next would pass as old.
  dovrik_fswatch_add(w, dir.c_str(), 1);
  const bool kept = dovrik_fswatch_remove(w, dir.c_str()) == 0;
  dovrik_test_write_file(dir + "/kept", "1");
  ok(kept ? first.scan() : "", {"+kept"}, "one consumer's remove does not blind the other");
  const bool removed = dovrik_fswatch_remove(w, dir.c_str()) == 0 &&
                       dovrik_fswatch_remove(w, dir.c_str()) == DOVRIK_ERR_FSWATCH_NOT_FOUND;
  dovrik_test_write_file(dir + "/unseen", "1");
  // After a failed remove the text holds the unwanted item, since an empty one would pass.
  ok(removed ? first.scan() : "+unseen ", {"0+unseen"}, "a removed folder is silent");
  dovrik_fswatch_free(w);
}

void check_overflow(const std::string& dir) {
  int limit = 0;
  if (FILE* f = fopen("/proc/sys/fs/inotify/max_queued_events", "r")) {
    if (fscanf(f, "%d", &limit) != 1) limit = 0;
    fclose(f);
  }
  if (limit <= 0 || limit > 100'000) {
    dovrik_test_skip("inotify: a full queue", "no usable limit");
    return;
  }
  dovrik_fswatch_t* w = dovrik_fswatch_new(DOVRIK_FSWATCH_INOTIFY);
  dovrik_fswatch_add(w, dir.c_str(), 1);
  consumer_t first = {w, dir.size() + 1}, second = first;
  first.scan();
  second.scan();
  const std::string file = dir + "/flicker";
  // Each turn queues a creation and a removal. A limit of 16384 gives 8193 turns and 16386 events,
  // two more than fit.
  for (int i = 0; i <= limit / 2; i++) {
    close(open(file.c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600));
    unlink(file.c_str());
  }
  // Its creation finds the queue full, so only the new walk after the loss gives this folder a
  // watch.
  mkdir((dir + "/unnoticed").c_str(), 0700);
  const bool told = first.scan().starts_with("! ") && second.scan().starts_with("! ");
  dovrik_test_write_file(dir + "/unnoticed/file", "1");
  // The file is reported only if its folder got that watch. That it comes first shows that the
  // loss is not told again.
  const std::string after = first.scan();
  dovrik_test_ok(told && after.starts_with("+unnoticed/file "),
                 "inotify: lost events are told once and cost no coverage");
  dovrik_fswatch_free(w);
}

}  // namespace

int test_fswatch() {
  // Ten for each back end, one for the full queue, skipped or not, and two at the end: 2 * 10 + 1
  // + 2.
  dovrik_test_plan(23);
  for (int kind : {DOVRIK_FSWATCH_POLLING, DOVRIK_FSWATCH_INOTIFY}) {
    char dir[4096];
    if (dovrik_test_mkdtemp(dir, sizeof dir, "fswatch") != 0) return 1;
    check_backend(kind, dir);
    if (kind == DOVRIK_FSWATCH_INOTIFY) check_overflow(dir);
    dovrik_test_rm_rf(dir);
  }

  dovrik_fswatch_t* w = dovrik_fswatch_new(DOVRIK_FSWATCH_POLLING);
  dovrik_fswatch_add_default_ignores(w);
  // The names .github and builder only begin like ignored ones.
  dovrik_test_ok(dovrik_fswatch_is_ignored(w, "a/.git/config") &&
                     dovrik_fswatch_is_ignored(w, "/x//build") &&
                     !dovrik_fswatch_is_ignored(w, "a/.github/x") &&
                     !dovrik_fswatch_is_ignored(w, "builder/x"),
                 "names are ignored as whole components");
  uint64_t token = 0;
  dovrik_fswatch_event_t* events;
  dovrik_arena_scope_t arena;
  dovrik_test_ok(
      !dovrik_fswatch_new(DOVRIK_FSWATCH_KQUEUE) && dovrik_fswatch_fd(w) == -1 &&
          dovrik_fswatch_add(w, "", 0) == DOVRIK_ERR_FSWATCH_ARG &&
          dovrik_fswatch_scan(w, arena, 0, &events, nullptr, &token) == DOVRIK_ERR_FSWATCH_ARG,
      "what is not there or makes no sense is refused");
  dovrik_fswatch_free(w);
  return dovrik_test_done();
}
