#include "tools/permission/confinement.h"

#include <fcntl.h>
#include <strings.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <climits>
#include <cstdlib>
#include <initializer_list>
#include <iterator>
#include <mutex>
#include <set>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/json.h"
#include "base/shell_word.h"
#include "base/split.h"
#include "base/strutils.h"
#include "platform/dir.h"
#include "platform/fileio.h"
#include "platform/linkless.h"
#include "platform/shim.h"
#include "tools/permission/git_places.h"
#include "tools/permission/sandbox_guard.h"
#include "tools/permission/secret_variables.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using text_t = std::string_view;
using words_t = std::vector<std::string>;

void append(words_t& words, std::initializer_list<text_t> more) {
  words.insert(words.end(), more.begin(), more.end());
}

// ---- What they see of the environment

text_t name_of(text_t entry) {
  return entry.substr(0, entry.find('='));
}

bool is_env_key(text_t key) {
  return !key.empty() && !dovrik_bash_env_name_blocked(key) &&
         std::none_of(key.begin(), key.end(), [](char c) {
           return c == '=' || static_cast<unsigned char>(c) < ' ' || c == 127;
         });
}

// Calls fn(name, value) for each variable that the call may set.
template <class F>
void for_each_said(const dovrik_json_t* env, F fn) {
  const size_t count = env && env->type == DOVRIK_JSON_OBJECT ? env->object.count : 0;
  for (size_t i = 0; i < count; i++) {
    const auto& [key, node] = env->object.members[i];
    const char* value = dovrik_json_str(&node, nullptr);
    if (value && is_env_key(key)) fn(key, value);
  }
}

// Where nobody can type, an editor would wait for ever; `true` takes the text as it is. It is no
// GIT_EDITOR, which would outweigh what a command sets, and git's settings hand over to it.
constexpr text_t no_editor = "EDITOR=true";
constexpr text_t git_editor = R"sh(sh -c "${GIT_EDITOR:-${VISUAL:-$EDITOR}} \"\$@\"" -)sh";

// What takes the place of inherited variables, but not of the call's. A bare name leaves one out.
words_t settings(const dovrik_confinement_t& needs, bool is_outside) {
  words_t all;
  if (is_outside) all.push_back("PATH=" + dovrik_tools_outer_path());
  char scratch[PATH_MAX];
  if (!getenv("TMPDIR") && dovrik_tools_scratch_dir(scratch, sizeof scratch) == 0)
    all.push_back(std::string("TMPDIR=") + scratch);
  if (needs.takes_input || dovrik_bash_env_passthrough()) return all;
  append(all, {no_editor, "VISUAL", "GIT_EDITOR", "GIT_SEQUENCE_EDITOR"});
  const words_t keys = dovrik_git_editor_keys();
  int count = atoi(getenv("GIT_CONFIG_COUNT") ?: "");
  for (const std::string& key : keys) {
    const std::string number = std::to_string(count++);
    all.push_back("GIT_CONFIG_KEY_" + number + "=" + key);
    all.push_back("GIT_CONFIG_VALUE_" + number + "=" + std::string(git_editor));
  }
  if (!keys.empty()) all.push_back("GIT_CONFIG_COUNT=" + std::to_string(count));
  return all;
}

// NULL when memory runs out. Into a sandbox the call's variables go by its words: what starts it
// would obey some of them outside.
char** dovrik_bash_build_env(dovrik_arena_t* arena, const dovrik_confinement_t& needs,
                             bool is_enclosed, bool is_outside) {
  // What is withheld here could else be read in /proc/PID/environ of ours.
  if (!dovrik_bash_env_passthrough()) prctl(PR_SET_DUMPABLE, 0);
  if (dovrik_bash_env_passthrough() && !needs.env && !is_outside) return environ;
  const words_t withheld = dovrik_withheld_variables(needs.logs_in),
                replaced = settings(needs, is_outside);
  const auto is_said = [&needs](text_t name) {
    return dovrik_json_object_get(needs.env, std::string(name).c_str()) != nullptr;
  };
  words_t entries;
  for (char** entry = environ; entry && *entry; entry++) {
    const text_t name = name_of(*entry);
    const bool is_replaced = std::any_of(replaced.begin(), replaced.end(), [name](text_t setting) {
      return name_of(setting) == name;
    });
    if (name.size() <= 127 && !is_replaced && !is_said(name) &&
        std::find(withheld.begin(), withheld.end(), name) == withheld.end())
      entries.emplace_back(*entry);
  }
  for (const std::string& setting : replaced)
    if (setting.find('=') != setting.npos && !is_said(name_of(setting))) entries.push_back(setting);
  if (!is_enclosed)
    for_each_said(needs.env, [&entries](const char* name, const char* value) {
      entries.push_back(std::string(name) + "=" + value);
    });

  auto** copies = dovrik_arena_array<char*>(arena, entries.size() + 1);
  for (size_t i = 0; copies && i < entries.size(); i++)
    if (!(copies[i] = dovrik_arena_strdup(arena, entries[i].c_str()))) return nullptr;
  return copies;
}

// ---- Sandbox and wrapper

constexpr text_t system_dirs[] = {"/",     "/bin",   "/boot",  "/dev",    "/etc",
                                  "/lib",  "/lib32", "/lib64", "/libx32", "/proc",
                                  "/root", "/run",   "/sbin",  "/sys",    "/usr"};

std::string dovrik_bash_find_bwrap() {
  return dovrik_tools_outer_program("bwrap");
}

// The sockets that processes here have bound, whatever network they are in: as with docker without
// root, that may be another than ours. Each network has a table, known by its inode.
void find_bound_sockets(std::set<std::string>* paths) {
  std::set<ino_t> seen;
  dovrik_platform_dir_t processes("/proc");
  while (const auto* process = processes.next()) {
    const std::string path = std::string("/proc/") + process->name + "/net/unix";
    struct stat status;
    std::string table;
    if (!isdigit(static_cast<unsigned char>(*process->name)) || stat(path.c_str(), &status) != 0 ||
        !seen.insert(status.st_ino).second)
      continue;
    dovrik_fileio_read_text(path.c_str(), 64 << 20, &table);
    for (const text_t line : dovrik_split(table, '\n'))
      if (const size_t at = line.find(" /"); at != line.npos) paths->emplace(line.substr(at + 1));
  }
}

// Those that a container has been given: nobody here has bound them.
void find_mounted_sockets(std::set<std::string>* paths) {
  std::string table;
  dovrik_fileio_read_text("/proc/self/mountinfo", 64 << 20, &table);
  for (const text_t line : dovrik_split(table, '\n'))
    if (const auto fields = dovrik_split(line, ' '); fields.size() > 4) paths->emplace(fields[4]);
}

// The sockets in the file system that we could connect to. By their real paths: bubblewrap before
// 0.12 fails at a link such as /var/run.
std::set<std::string> service_sockets() {
  std::set<std::string> paths, sockets;
  find_bound_sockets(&paths);
  find_mounted_sockets(&paths);
  for (const std::string& path : paths) {
    struct stat status;
    char real[PATH_MAX];
    if (lstat(path.c_str(), &status) == 0 && S_ISSOCK(status.st_mode) &&
        access(path.c_str(), W_OK) == 0 && dovrik_platform_realpath(path.c_str(), real))
      sockets.insert(real);
  }
  return sockets;
}

// Puts them out of reach. A read-only mount keeps nobody from a socket, and some services run any
// command: docker, the user's session bus, a terminal multiplexer. The folder `opened` is mounted
// later, with its own. `shown` may have been mounted in the private /tmp; all others there are out
// of sight already.
//
// Bubblewrap fails at a socket that is gone, and the words may be kept for programs that start
// later, such as hooks. So a shell, which takes further words, looks what is there right before.
void hide_services(words_t& words, const std::string& opened, const std::string& shown) {
  words_t sockets;
  std::string look, start = "exec";
  for (const std::string& word : words) start += " " + dovrik_shell_quote(word);
  for (const std::string& socket : service_sockets()) {
    const bool is_covered =
        dovrik_tools_path_in_folder(socket, "/tmp") || dovrik_tools_path_in_folder(socket, "/dev");
    if (!dovrik_tools_path_in_folder(socket, shown) &&
        (is_covered || dovrik_tools_path_in_folder(socket, opened)))
      continue;
    sockets.push_back(socket);
    const std::string there = "DOVRIK_" + std::to_string(sockets.size());
    look += "[ -S \"$1\" ] && " + there + "=$1\nshift\n";
    start += " ${" + there + ":+--ro-bind /dev/null \"$" + there + "\"}";
  }
  words = {"/bin/sh", "-c", look + start + " \"$@\"", "sh"};
  words.insert(words.end(), sockets.begin(), sockets.end());
}

// What every sandbox starts with. The private /tmp comes before the writable folders, which may lie
// in it. Processes outside stay out of sight: through their /proc/PID/root the whole disk is
// writable. With its capabilities, root could mount it anew; even without them it may change the
// kernel's settings, some of which name programs to run.
void begin_sandbox(words_t& words, const std::string& bwrap) {
  append(words,
         {bwrap, "--ro-bind", "/", "/", "--dev", "/dev", "--unshare-pid", "--unshare-ipc", "--proc",
          "/proc", "--ro-bind", "/proc/sys", "/proc/sys", "--tmpfs", "/tmp", "--cap-drop", "ALL"});
}

// Containers often have the program but forbid what it does. Tried once for each program.
bool can_sandbox(const std::string& bwrap) {
  static std::mutex lock;
  static std::string tried;
  static bool usable;
  const std::lock_guard hold(lock);
  if (tried == bwrap) return usable;
  words_t words;
  begin_sandbox(words, bwrap);
  append(words, {"--unshare-net", "--die-with-parent", "--", "/bin/sh", "-c", ":"});
  const dovrik_interrupt_scope_t unbound(nullptr);  // the answer is kept: Ctrl-C is none
  usable = dovrik_program_run({.words = std::move(words), .timeout_ms = 5000}).exit_code == 0;
  tried = bwrap;
  return usable;
}

// Older ones bind paths only.
bool takes_descriptors(const std::string& bwrap) {
  static std::mutex lock;
  static std::string asked;
  static bool takes;
  const std::lock_guard hold(lock);
  if (asked == bwrap) return takes;
  const dovrik_program_t help = {.words = {bwrap, "--help"}, .cap = 65536, .timeout_ms = 5000};
  takes = dovrik_program_run(help).output.find("--bind-fd") != text_t::npos;
  asked = bwrap;
  return takes;
}

// "" when there is no such place, or when it belongs to the system.
std::string real_place(text_t path) {
  char real[PATH_MAX];
  return dovrik_platform_realpath(std::string(path).c_str(), real) &&
                 std::find(std::begin(system_dirs), std::end(system_dirs), text_t(real)) ==
                     std::end(system_dirs)
             ? real
             : "";
}

// Shows places in the sandbox. They go there as descriptors where it takes them: it would look up a
// path anew, and a command that still runs may have put a link there since.
class mounts_t {
 public:
  mounts_t(words_t* words, std::vector<dovrik_fd_t>* kept) : words_(*words), kept_(kept) {}

  // All take real paths. False when it is "", missing or no longer free of links.
  bool open(const std::string& place) {
    if (!bind("--bind", place)) return false;
    writable.push_back(place);
    return true;
  }
  bool bind(const std::string& how, const std::string& place) {
    dovrik_fd_t fd(dovrik_linkless_open(place.c_str(), O_PATH));
    if (!fd) return false;
    append(words_, {how + (kept_ ? "-fd" : ""), kept_ ? std::to_string(fd.get()) : place, place});
    if (kept_) kept_->push_back(std::move(fd));
    return true;
  }

  words_t writable = {};  // what was opened

 private:
  words_t& words_;
  std::vector<dovrik_fd_t>* kept_;
};

// The model picks the folder: outside the project it is writable only when the user was asked about
// it, or every folder would be.
bool may_write(const char* workdir, const dovrik_tool_ctx_t* ctx) {
  if (!workdir || !*workdir) return true;
  const int scope = dovrik_tools_path_entry_scope(workdir, nullptr);
  return scope == 0 || scope == SCRATCH_SAFE ||
         (ctx && ctx->perm.mode == DOVRIK_PERMISSION_MODE_ASK && !ctx->perm.auto_approve);
}

bool network_allowed() {
  return dovrik_parse_bool(getenv("DOVRIK_SANDBOX_ALLOW_NET")) == 1;
}

// A shell replaces only the first "~" of a list.
words_t opened_folders() {
  words_t folders;
  for (const text_t folder : dovrik_split_trimmed(getenv("DOVRIK_SANDBOX_BIND_RW") ?: "", ','))
    folders.push_back(folder.starts_with("~/")
                          ? (getenv("HOME") ?: "") + std::string(folder.substr(1))
                          : std::string(folder));
  return folders;
}

enum { SANDBOXED, NO_SANDBOX, REFUSED, UNOPENED, UNGUARDED };

// Runs a program and then looks who else is left; only in a sandbox, which has processes of its
// own.
std::string watching_shell() {
  return R"sh([ "$DOVRIK_SANDBOXED" ] || exec "$@"
unset DOVRIK_SANDBOXED
"$@"
code=$?
for process in /proc/[0-9]*; do
  case $process in /proc/1 | /proc/$$) continue ;; esac
  [ -e $process/exe ] || continue
  command=$(tr '\0' ' ' <$process/cmdline)
  command=${command:-$(cat $process/comm)}
  left="$left, ${command% }"
done 2>/dev/null
[ -z "$left" ] || printf ')sh" +
         dovrik_ended_jobs_note("%s") + R"sh(' "${left#, }"
exit $code)sh";
}

int dovrik_bash_sandbox_argv(words_t& words, dovrik_program_t* program,
                             const dovrik_confinement_t& needs, const dovrik_tool_ctx_t* ctx) {
  const std::string bwrap = dovrik_bash_find_bwrap();
  if (bwrap.empty() || !can_sandbox(bwrap)) return NO_SANDBOX;
  begin_sandbox(words, bwrap);
  // A mount covers what lies below it: the folders to work in come first, then the places in them
  // that stay guarded.
  mounts_t mounts(&words, needs.is_prefix || !takes_descriptors(bwrap) ? nullptr : &program->kept);
  // A real path stays the same unless somebody has put a link there.
  const bool is_chosen = needs.workdir && *needs.workdir;
  const std::string workdir = real_place(is_chosen ? needs.workdir : ".");
  if (is_chosen && workdir != needs.workdir) return REFUSED;
  const bool writes = may_write(needs.workdir, ctx);
  if (!writes && !mounts.bind("--ro-bind", workdir)) return REFUSED;
  hide_services(words, writes ? workdir : "", writes ? "" : workdir);
  if (writes && !mounts.open(workdir)) return REFUSED;
  char scratch[PATH_MAX];
  if (dovrik_tools_scratch_dir(scratch, sizeof scratch) == 0 && mounts.open(real_place(scratch)))
    append(words, {"--setenv", "TMPDIR", scratch});
  for_each_said(needs.env, [&words](const char* name, const char* value) {
    append(words, {"--setenv", name, value});
  });
  const size_t chosen = mounts.writable.size();
  for (const std::string& folder : opened_folders())
    if (!mounts.open(real_place(folder))) return UNOPENED;
  for (const std::string& folder : needs.writable)
    if (!mounts.open(folder)) return REFUSED;
  dovrik_sandbox_guard_t guarded;
  const words_t by_choice(mounts.writable.begin() + ptrdiff_t(chosen), mounts.writable.end());
  if (!dovrik_sandbox_guarded_places(mounts.writable, by_choice, &guarded)) return UNGUARDED;
  for (const std::string& folder : guarded.pinned)
    if (!mounts.bind("--bind", folder)) return REFUSED;
  for (const words_t& places : {guarded.read_only, needs.read_only})
    for (const std::string& place : places) append(words, {"--ro-bind", place, place});
  if (needs.ends_jobs) append(words, {"--setenv", "DOVRIK_SANDBOXED", "1"});
  if (!network_allowed()) append(words, {"--unshare-net"});
  // No --new-session: the command already leads a session without a terminal, and it must stay in
  // the process group that gets the signals.
  append(words, {"--die-with-parent", "--"});
  if (needs.ends_jobs) append(words, {"/bin/sh", "-c", watching_shell(), "sh"});
  return SANDBOXED;
}

int sandbox_mode(const dovrik_tool_ctx_t* ctx) {
  constexpr struct {
    const char* word;
    int mode;
  } modes[] = {{"auto", DOVRIK_SANDBOX_AUTO}, {"on", DOVRIK_SANDBOX_ON},
               {"1", DOVRIK_SANDBOX_ON},      {"true", DOVRIK_SANDBOX_ON},
               {"off", DOVRIK_SANDBOX_OFF},   {"0", DOVRIK_SANDBOX_OFF},
               {"false", DOVRIK_SANDBOX_OFF}};
  const char* value = getenv("DOVRIK_SANDBOX");
  for (const auto& row : modes)
    if (value && strcasecmp(value, row.word) == 0) return row.mode;
  return ctx ? ctx->sandbox : DOVRIK_SANDBOX_OFF;
}

const char* wrapper() {
  return getenv("DOVRIK_BASH_WRAP") ?: "";
}

// The words of the operator's wrapper, split at blanks. False when there are too many.
bool add_wrapper(words_t& words, text_t text) {
  constexpr size_t max_length = 4095, max_words = 96;
  if (text.size() > max_length) return false;
  for (const text_t word : dovrik_split(text, ' '))
    if (!word.empty()) words.emplace_back(word);
  return words.size() <= max_words;
}

// What stands in front of the program, nothing for a plain run. NULL, or why it can't run.
const char* build_prefix(words_t& words, dovrik_program_t* program,
                         const dovrik_confinement_t& needs, const dovrik_tool_ctx_t* ctx) {
  if (*wrapper())
    return add_wrapper(words, wrapper())
               ? nullptr
               : "DOVRIK_BASH_WRAP too long (exceeds buffer or token limit)";
  const int mode = sandbox_mode(ctx);
  if (mode == DOVRIK_SANDBOX_OFF) return nullptr;
  const int result = dovrik_bash_sandbox_argv(words, program, needs, ctx);
  if (result == SANDBOXED) return nullptr;
  if (result == REFUSED)
    return "bash sandbox argv setup failed: a folder to work in is missing, belongs to the system "
           "or has given way to a link";
  if (result == UNOPENED)
    return "bash sandbox argv setup failed: DOVRIK_SANDBOX_BIND_RW names a folder that is missing "
           "or belongs to the system";
  if (result == UNGUARDED) return "the sandbox can't guard a .git, .dovrik or .svn that is a link";
  if (mode == DOVRIK_SANDBOX_ON)
    return "bash sandbox requested but bwrap is not available or usable: the user can install the "
           "package bubblewrap, or start dovrik with DOVRIK_SANDBOX=off";
  static std::atomic<bool> warned;
  if (!warned.exchange(true))
    dovrik_tools_progress_printf(
        ctx, "warning: bash sandbox auto disabled: bwrap not available or usable");
  return nullptr;
}

}  // namespace

int dovrik_bash_sandbox_backend(char* buf, size_t cap) {
  const bool found = !dovrik_bash_find_bwrap().empty();
  if (buf && cap) snprintf(buf, cap, "%s", found ? "bwrap" : "");
  return found;
}

std::string dovrik_ended_jobs_note(const std::string& commands) {
  return "\n[left running, and ended: " + commands +
         "; bash with run_in_background keeps a program running]";
}

dovrik_sandbox_t dovrik_sandbox_now(const dovrik_tool_ctx_t* ctx) {
  const int mode = *wrapper() ? +DOVRIK_SANDBOX_OFF : sandbox_mode(ctx);
  if (mode == DOVRIK_SANDBOX_OFF) return {};
  const std::string bwrap = mode == DOVRIK_SANDBOX_AUTO ? dovrik_bash_find_bwrap() : "";
  if (mode == DOVRIK_SANDBOX_AUTO && (bwrap.empty() || !can_sandbox(bwrap))) return {};
  dovrik_sandbox_t sandbox = {.is_on = true, .has_network = network_allowed()};
  const char* network = getenv("DOVRIK_SANDBOX_ALLOW_NET");
  if (network && dovrik_parse_bool(network) < 0)
    sandbox.complaints.push_back(std::string("DOVRIK_SANDBOX_ALLOW_NET takes 1 or 0, so \"") +
                                 network + "\" does nothing");
  for (const std::string& folder : opened_folders()) {
    sandbox.writable.push_back(folder);
    if (!real_place(folder).empty()) continue;
    sandbox.can_start = false;
    sandbox.complaints.push_back("no command can start, for DOVRIK_SANDBOX_BIND_RW names " +
                                 folder + ", which is missing or belongs to the system");
  }
  return sandbox;
}

bool dovrik_confinement_applies(const dovrik_tool_ctx_t* ctx) {
  return *wrapper() || dovrik_sandbox_now(ctx).is_on;
}

const char* dovrik_confine(dovrik_program_t* program, const dovrik_tool_ctx_t* ctx,
                           dovrik_arena_t* arena, const dovrik_confinement_t& needs) {
  words_t words;
  if (const char* error = needs.is_harmless ? nullptr : build_prefix(words, program, needs, ctx))
    return error;
  const bool is_enclosed = !words.empty() && !*wrapper();
  const bool is_outside = needs.is_harmless && dovrik_sandbox_now(ctx).is_on;
  program->environment = dovrik_bash_build_env(arena, needs, is_enclosed, is_outside);
  if (!program->environment) return "out of memory";
  program->ends_jobs = needs.ends_jobs && !is_enclosed;
  program->words.insert(program->words.begin(), words.begin(), words.end());
  return nullptr;
}

bool dovrik_confine_again(const dovrik_program_t& program, std::string_view output) {
  const text_t complaint = output.substr(0, output.find('\n'));
  const size_t start = complaint.find('/'), end = complaint.rfind(": ");
  if (!complaint.starts_with("bwrap: ") || start > end || end == text_t::npos) return false;
  const std::string socket(complaint.substr(start, end - start));
  // The sockets stand between the shell's own words and bubblewrap's next option.
  for (size_t i = 4; i < program.words.size() && program.words[i].starts_with('/'); i++)
    if (program.words[i] == socket) return access(socket.c_str(), F_OK) != 0;
  return false;
}
