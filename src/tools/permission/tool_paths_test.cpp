/*
 * Checks path normalisation, the path policy, write scopes, settled lookups and the registry of
 * read files against the real disk. The entry function at the end makes four links in the working
 * directory, hands the real paths of that directory and of the home folder to the groups, and
 * removes the links again. Relative names in the cases mean what they do only through these links.
 * Path lists and environment switches hold for the whole process, so whoever sets one lifts it
 * again before a check that needs the default.
 */
#include "tools/permission/tool_paths.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/clock.h"
#include "selftest/tap.h"
#include "tools/files/file_access.h"
#include "tools/files/read_paths.h"

namespace {

// "(none)" stands for a failure. No normalised path can equal it, because those begin with "/", so
// the table can hold refusals and results alike.
std::string normal(const std::string& path) {
  char out[DOVRIK_PATH_CAP];
  return dovrik_tools_path_normalize(path.c_str(), out) == 0 ? out : "(none)";
}

// The return value is dropped: "" means that the path was allowed, since nothing has then replaced
// the initial reason.
const char* write_refusal(const std::string& path) {
  const char* reason = "";
  dovrik_tools_path_check_write(path.c_str(), &reason);
  return reason;
}

// Each row follows the components in turn. In "missing/../keys/y" the ".." takes away a folder
// that does not exist, then "keys" leads to ~/.ssh, which gives ~/.ssh/y. The last row has 4096
// characters, one more than the buffer holds beside the closing zero.
void test_normalize(const std::string& cwd, const std::string& home) {
  const struct {
    std::string path, real;
  } cases[] = {
      {"a/./b//../c", cwd + "/a/c"},
      {"/", "/"},
      {"/../..", "/"},
      {"~/x", home + "/x"},
      {"~x", cwd + "/~x"},
      {"", "(none)"},
      {"keys/id_new", home + "/.ssh/id_new"},    // a new file behind a linked folder
      {"keys/../x", home + "/x"},                // ".." leaves the link's target
      {"dangling", home + "/.ssh/id_dangling"},  // writing would create the target
      {"missing/../keys/y", home + "/.ssh/y"},
      {"circle/x", "(none)"},
      {std::string(5000, 'x'), "(none)"},
      {"/" + std::string(4095, 'x'), "(none)"},
  };
  // The label is cut to 40 characters because one of the paths has 5000.
  for (const auto& c : cases)
    dovrik_test_ok(normal(c.path) == c.real, c.path.substr(0, 40).c_str());
}

void test_policy(const std::string& cwd) {
  const char* reason = nullptr;
  // "environ" is the link that the entry function makes, so its refusal shows that the check looks
  // at the target and not at the name.
  dovrik_test_ok(dovrik_tools_path_check_proc("/proc/self/environ", &reason) == -1 &&
                     dovrik_tools_path_check_proc("/proc/../proc/self/mem", &reason) == -1 &&
                     dovrik_tools_path_check_proc("environ", &reason) == -1 &&
                     dovrik_tools_path_check_proc("/proc/cpuinfo", &reason) == 0,
                 "the memory of processes is out of reach, also through a link");
  // ".env" is no secret to this function, although the write scope below denies the same name.
  dovrik_test_ok(dovrik_tools_path_is_secret("keys") && dovrik_tools_path_is_secret("keys/sub/x") &&
                     dovrik_tools_path_is_secret("/x/server.pem") &&
                     !dovrik_tools_path_is_secret("/x/.sshfoo/y") &&
                     !dovrik_tools_path_is_secret(".env"),
                 "secrets are recognised");

  // "priv/x" must get the text of the deny list, whatever the allow list says of it; "/srv/x" is
  // in neither list and fails for want of an allowance.
  dovrik_tools_path_lists("/var/*", (cwd + "/priv/*").c_str());
  const bool denied = !strcmp(write_refusal("priv/x"), "denied by path policy");
  const bool elsewhere = !strcmp(write_refusal("/srv/x"), "not in path allowlist");
  // One limit is lifted by NULL and the other by "", so both forms are tried. Left in place, they
  // would refuse paths in the later checks.
  dovrik_tools_path_lists(nullptr, "");
  dovrik_test_ok(denied && elsewhere && !*write_refusal("priv/x"), "allow and deny lists");
  // The variable is set for one call only. That the same path passes after unsetenv() shows that
  // the switch is read anew each time.
  setenv("DOVRIK_PATH_DENY_SYSTEM", "1", 1);
  const bool system = strstr(write_refusal("/etc/x"), "system path");
  unsetenv("DOVRIK_PATH_DENY_SYSTEM");
  dovrik_test_ok(system && !*write_refusal("/etc/x"), "system paths are closed on demand");

  // A relative target is joined to where the link's folder really is: "id_rsa" beside "keys/l"
  // means ~/.ssh/id_rsa, and "../x" means ~/x. Whole texts are compared, which tells the two
  // credential reasons apart.
  struct {
    const char *target, *link, *reason;
  } const links[] = {
      {"a.txt", "new_link", ""},
      {"../x", "keys/l", ""},
      {"id_rsa", "keys/l",
       "credential target blocked (symlink would expose secrets to later reads)"},
      {"/proc/self/environ", "l", "proc introspection target blocked (API key exposure risk)"},
      {"x.key", "l", "credential target blocked (symlink would let later writes clobber)"},
      {"/etc/passwd", "l", "system path target blocked (symlink follow would escalate)"},
      {"", "l", "empty target"},
  };
  for (const auto& c : links) {
    // An allowed target leaves the reason as it was, so without this the text of an earlier
    // refusal would be compared.
    reason = "";
    dovrik_tools_path_check_symlink(c.target, c.link, &reason);
    dovrik_test_ok(strcmp(reason, c.reason) == 0, c.target);
  }
  // "keys/x" is written as if it were in the project, but the link takes it to ~/.ssh.
  dovrik_test_ok(dovrik_tools_path_check_watch((cwd + "/a").c_str(), &reason) == 0 &&
                     dovrik_tools_path_check_watch("keys/x", &reason) == -1 &&
                     dovrik_tools_path_check_watch("/srv", &reason) == -1,
                 "only the project may be watched");
}

void test_scope(const std::string& cwd, const std::string& home) {
  char scratch[DOVRIK_PATH_CAP], again[DOVRIK_PATH_CAP];
  const bool made = dovrik_tools_scratch_dir(scratch, sizeof scratch) == 0 &&
                    dovrik_tools_scratch_dir(again, sizeof again) == 0;
  dovrik_test_ok(made && strcmp(scratch, again) == 0 && access(scratch, R_OK | W_OK) == 0,
                 "the scratch directory is made once");
  // A link inside the scratch folder that leads out of it. "way_out/x" begins with the scratch
  // path but means /srv/x, so it must be asked about and not pass as SCRATCH_SAFE.
  const std::string way_out = std::string(scratch) + "/way_out";
  symlink("/srv", way_out.c_str());
  const struct {
    std::string path;
    int scope;
  } cases[] = {
      {cwd + "/src/x.c", 0},       {cwd + "x/y", SCOPE_ASK},  // a neighbour with a longer name
      {"/srv/x", SCOPE_ASK},       {home + "/.ssh/id_new", DENY},
      {cwd + "/.env", DENY},       {std::string(scratch) + "/new/x", SCRATCH_SAFE},
      {way_out + "/x", SCOPE_ASK},
  };
  for (const auto& c : cases)
    dovrik_test_ok(dovrik_tools_path_write_scope(c.path.c_str(), nullptr) == c.scope,
                   c.path.c_str());
  unlink(way_out.c_str());
}

// What was judged is what gets opened.
void test_settled(const std::string& cwd) {
  const std::string folder = cwd + "/swapped", file = folder + "/x";
  mkdir(folder.c_str(), 0700);
  char path[DOVRIK_PATH_CAP];
  {
    // The first lookup has to come before settle(), because only paths looked up by then keep
    // their meaning. Afterwards the folder gives way to a link to ".", through which "swapped/x"
    // would be x in the working directory.
    dovrik_tools_settled_paths_t paths;
    dovrik_tools_path_normalize("swapped/x", path);
    paths.settle();
    rmdir(folder.c_str());
    symlink(".", folder.c_str());
    const bool same = dovrik_tools_path_normalize("swapped/x", path) == 0 && path == file;
    // The file x never exists, so opening it would fail anyway with ENOENT. Only ELOOP proves that
    // the link itself was refused.
    const bool read = dovrik_tools_open_read(path) || errno != ELOOP;
    const bool reached = dovrik_tools_place_t(path) || errno != ELOOP;
    dovrik_test_ok(same && !read && !reached, "a link in a folder's place leads nowhere");
  }
  dovrik_tools_path_normalize("swapped/x", path);
  dovrik_test_ok(path == cwd + "/x", "the next call sees the link");
  unlink(folder.c_str());
}

// The check answers -1 for a file that was not read, -2 for one whose time differs from the
// recorded one, and 0 for a match. Times here are plain numbers, as no file needs to exist.
void test_read_paths(const std::string& cwd) {
  dovrik_read_paths_t* r = dovrik_read_paths_alloc();
  const char* reason = "";
  const bool unread =
      dovrik_read_paths_check(r, "foo.c", 5, &reason) == -1 && strstr(reason, "read_file");
  for (int i = 0; i < 40; i++)
    dovrik_read_paths_record(r, ("dir/f" + std::to_string(i)).c_str(), i);
  dovrik_read_paths_record(r, "foo.c", 5);
  // Recorded as "foo.c" and asked for by another spelling: both normalise to the same path, so
  // they meet in one entry.
  const bool read = dovrik_read_paths_check(r, (cwd + "/x/../foo.c").c_str(), 5, &reason) == 0;
  const bool changed = dovrik_read_paths_check(r, "foo.c", 6, &reason) == -2;
  dovrik_read_paths_record(r, "foo.c", 6);
  dovrik_test_ok(unread && read && changed && dovrik_read_paths_check(r, "foo.c", 6, nullptr) == 0,
                 "a file must have been read in its present state");
  const char* path = nullptr;
  // Forty files and foo.c make 41 entries, so index 40 is the last and 41 must fail.
  dovrik_test_ok(dovrik_read_paths_count(r) == 41 &&
                     dovrik_read_paths_entry(r, 41, &path, nullptr) &&
                     dovrik_read_paths_entry(r, 40, &path, nullptr) == 0 && path == cwd + "/foo.c",
                 "its entries are normalised paths");
  char hint[256], none[256];
  // The folder "/elsewhere" matches nothing; the last component alone leads to dir/f17.
  dovrik_read_paths_hint(r, "/elsewhere/f17", hint, sizeof hint);
  dovrik_read_paths_clear(r);
  dovrik_read_paths_hint(r, "x", none, sizeof none);
  dovrik_test_ok(hint == "read_paths entries=41; closest=\"" + cwd + "/dir/f17\"" &&
                     !strcmp(none, "read_paths registry is empty"),
                 "the nearest name is found");
  dovrik_test_ok(
      dovrik_read_paths_count(r) == 0 && dovrik_read_paths_check(nullptr, "x", 1, nullptr) == 0,
      "an emptied registry, and none");
  dovrik_read_paths_free(r);
}

// Returns the new modification time: two writes may share a tick of the clock.
int64_t change(const char* file) {
  static long time = 1;
  // The braces are evaluated from left to right, so both stamps get the raised count: 1 s and 2 ns
  // on the first call, 3 ns on the next.
  const timespec times[] = {{1, ++time}, {1, time}};
  dovrik_test_write_file(file, "x");
  utimensat(AT_FDCWD, file, times, 0);
  return dovrik_clock_ns(times[1]);
}

void test_changed_files(const std::string& cwd) {
  dovrik_read_paths_t* r = dovrik_read_paths_alloc();
  // Two more than the 32 names that a list spells out: f33 down to f2 are named, f1 and f0 become
  // "and 2 more".
  constexpr int files = 34;
  const auto rewrite_all = [&] {
    for (int i = 0; i < files; i++) change(("f" + std::to_string(i)).c_str());
  };
  // Two views of one registry: changes put down to others, and changes put down to a command. The
  // argument of the look before them decides where a change goes.
  const auto theirs = [r] { return dovrik_read_paths_changed(r, false); };
  const auto by_command = [r] { return dovrik_read_paths_changed(r, true); };
  for (int i = 0; i < files; i++) {
    const std::string name = "f" + std::to_string(i);
    dovrik_read_paths_record(r, name.c_str(), change(name.c_str()));
  }
  rewrite_all();
  dovrik_read_paths_look(r, DOVRIK_LOOK_COMMAND);
  const std::string all = by_command();
  dovrik_test_ok(all.starts_with(cwd + "/f33, " + cwd + "/f32, ") &&
                     all.ends_with("/f2 and 2 more") && theirs().empty(),
                 "what a command has changed is known, however much it is");
  // Both files now have a new known state, one by taking another's place and one by being
  // recorded, yet the command's change to them must still be told.
  dovrik_read_paths_follow(r, "unread", 0, "f33", change("f33"));
  dovrik_read_paths_record(r, "f32", change("f32"));
  unlink("f31");
  dovrik_read_paths_look(r, DOVRIK_LOOK_TOOL);
  dovrik_test_ok(
      by_command().starts_with(cwd + "/f31 (gone), " + cwd + "/f32, " + cwd + "/f33, ") &&
          theirs().empty(),
      "also when the next call works on it; what is missing comes first");
  // The plain look puts f7 down to others. All files are then rewritten and looked at as a tool's
  // work, and f7 alone may remain in their list.
  change("f7");
  dovrik_read_paths_look(r);
  rewrite_all();
  dovrik_read_paths_look(r, DOVRIK_LOOK_TOOL);
  dovrik_test_ok(theirs() == cwd + "/f7", "what others had changed before stays theirs");
  // The session knows what now lies at f7, so the file is not outdated, but nobody has read that
  // content: the check gives -2 even for its very time.
  const int64_t copied = change("f7");
  dovrik_read_paths_follow(r, "unread", 0, "f7", copied);
  dovrik_test_ok(theirs().empty() && !dovrik_read_paths_is_outdated(r, "f7", copied) &&
                     dovrik_read_paths_check(r, "f7", copied, nullptr) == -2,
                 "until the session puts an unread file in its place");
  // The tool's look takes in the loss of f1 before f2 goes, so only f2 is put down to others.
  unlink("f1");
  dovrik_read_paths_look(r, DOVRIK_LOOK_TOOL);
  unlink("f2");
  dovrik_read_paths_look(r);
  const std::string gone = theirs();
  dovrik_read_paths_note_told(r);
  dovrik_test_ok(gone == cwd + "/f2 (gone)" && theirs().empty() && by_command().empty(),
                 "that others have removed a file is told once");
  // The return of f2 is news, which also makes its second removal news after the first has been
  // told.
  change("f2");
  dovrik_read_paths_look(r);
  const std::string back = theirs();
  unlink("f2");
  dovrik_read_paths_look(r);
  dovrik_test_ok(back == cwd + "/f2" && theirs() == gone, "and again when it was back meanwhile");
  dovrik_read_paths_note_told(r);
  // The change to f3 comes before it is forgotten and must stay untold. Only the changes after
  // that are listed, the later one first.
  change("f3");
  dovrik_read_paths_forget(r, "f3", DOVRIK_LOOK_TOOL);
  dovrik_read_paths_forget(r, "f4");
  dovrik_read_paths_look(r);
  const bool quiet = theirs().empty();
  for (const char* name : {"f3", "f4"}) change(name);
  dovrik_read_paths_look(r);
  dovrik_test_ok(quiet && theirs() == cwd + "/f4, " + cwd + "/f3" &&
                     dovrik_read_paths_check(r, "f4", 0, nullptr) == -1 &&
                     dovrik_read_paths_count(r) == files - 2,
                 "a forgotten file counts as unread, and what others do to it is told");
  // Some are gone already; a failing unlink() does no harm here.
  for (int i = 0; i < files; i++) unlink(("f" + std::to_string(i)).c_str());
  dovrik_read_paths_free(r);
}

}  // namespace

int test_tool_paths() {
  // The sum, 46, must equal the number of checks that run: a new table row or a new call raises
  // it.
  dovrik_test_plan(13 + 12 + 9 + 2 + 10);
  // The cases expect the default rules and a project root found from this working directory, not
  // one remembered from earlier use.
  unsetenv("DOVRIK_WRITE_ALLOW_OUTSIDE");
  dovrik_tools_project_forget();
  unsetenv("DOVRIK_READ_ALLOW_SECRETS");
  char buf[DOVRIK_PATH_CAP];
  const std::string cwd = getcwd(buf, sizeof buf);
  // Both strings are copies, so one buffer serves twice. The home folder is resolved because
  // normalised paths have no links left in them.
  const std::string home = realpath(getenv("HOME"), buf);
  mkdir((home + "/.ssh").c_str(), 0700);
  // "dangling" points at a file that must not exist, and "circle" at itself, which no lookup can
  // finish.
  symlink((home + "/.ssh").c_str(), "keys");
  symlink((home + "/.ssh/id_dangling").c_str(), "dangling");
  symlink("circle", "circle");
  symlink("/proc/self/environ", "environ");
  test_normalize(cwd, home);
  test_policy(cwd);
  test_scope(cwd, home);
  test_settled(cwd);
  test_read_paths(cwd);
  test_changed_files(cwd);
  for (const char* name : {"keys", "dangling", "circle", "environ"}) unlink(name);
  return dovrik_test_done();
}
