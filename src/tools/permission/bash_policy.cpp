#include "tools/permission/bash_policy.h"

#include <strings.h>
#include <sys/prctl.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <cstring>
#include <initializer_list>
#include <iterator>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/json.h"
#include "base/split.h"
#include "platform/program_run.h"
#include "platform/shim.h"
#include "tools/permission/sandbox_guard.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

// ---- Which commands are refused or asked about. Patterns count anywhere in a command: this is no
// shell parser, it errs towards asking.

using text_t = std::string_view;

bool has(text_t text, std::initializer_list<text_t> parts) {
  return std::any_of(parts.begin(), parts.end(),
                     [&](text_t part) { return text.find(part) != text.npos; });
}

// Is there an end of the text at `at`, or one of the characters?
bool ends_in(text_t text, size_t at, text_t ends) {
  return at >= text.size() || ends.find(text[at]) != ends.npos;
}

bool in_word(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
         c == '_';
}

constexpr text_t word_ends = "\t\n \"&'().;<>|";

// The place behind the next occurrence of a whole word, or npos.
size_t after_word(text_t text, text_t word, text_t ends = word_ends, size_t from = 0) {
  for (size_t at = text.find(word, from); at != text.npos; at = text.find(word, at + 1)) {
    const size_t end = at + word.size();
    if ((at == 0 || !in_word(text[at - 1])) && ends_in(text, end, ends)) return end;
  }
  return text.npos;
}

bool has_word(text_t text, std::initializer_list<text_t> words) {
  return std::any_of(words.begin(), words.end(),
                     [&](text_t word) { return after_word(text, word) != text.npos; });
}

bool is_digit_at(text_t text, size_t at) {
  return at < text.size() && text[at] >= '0' && text[at] <= '9';
}

bool is_disk(text_t device) {
  if (device.size() > 2 && text_t("hsvx").find(device[0]) != device.npos && device[1] == 'd' &&
      device[2] >= 'a' && device[2] <= 'z')
    return true;
  for (const text_t name : {"nvme", "mmcblk", "md", "loop"})
    if (device.starts_with(name) && is_digit_at(device, name.size())) return true;
  return device.starts_with("mapper/");
}

bool writes_disk(text_t text) {
  constexpr text_t target = "of=/dev/";
  if (!has_word(text, {"dd"})) return false;
  for (size_t at = text.find(target); at != text.npos; at = text.find(target, at + 1))
    if (is_disk(text.substr(at + target.size()))) return true;
  return false;
}

bool unmounts_path(text_t text) {
  for (size_t end = 0; (end = after_word(text, "umount", word_ends, end)) != text.npos;) {
    const size_t target = text.find_first_not_of(" \t", end);
    if (target != text.npos && text[target] == '/') return true;
  }
  return false;
}

bool is_refused(text_t text) {
  return (has(text, {"(){", "() {"}) && has(text, {":|:", ": | :"})) ||
         has_word(text, {"wipefs", "mkswap"}) || after_word(text, "mkfs", "\t &.;|") != text.npos ||
         writes_disk(text) || unmounts_path(text);
}

bool removes_forcefully(text_t text) {
  return has_word(text, {"rm"}) && has(text, {"-rf", "-fr", "-Rf", "-fR"});
}

bool removes_root(text_t text) {
  if (!removes_forcefully(text)) return false;
  for (size_t at = text.find('/', 1); at != text.npos; at = text.find('/', at + 1))
    if ((text[at - 1] == ' ' || text[at - 1] == '\t') && ends_in(text, at + 1, "\t\n */;~"))
      return true;
  return false;
}

bool kills_init(text_t text) {
  if (!has_word(text, {"kill"}) || !has(text, {"-9 ", "-KILL"})) return false;
  for (size_t at = text.find(" 1"); at != text.npos; at = text.find(" 1", at + 1))
    if (ends_in(text, at + 2, "\t\n &);<>|")) return true;
  return false;
}

bool writes_system(text_t text) {
  return has(text, {"/etc/", "/usr/", "/boot/", "/proc/", "/sys/"}) &&
         (has(text, {">"}) || has_word(text, {"cp", "mv", "tee", "install", "chmod", "chown"}));
}

constexpr struct {
  const char* label;
  bool (*matches)(text_t text);
} questions[] = {
    {"rm -rf /", removes_root},
    {"rm -rf ~",
     [](text_t t) {
       return removes_forcefully(t) && has(t, {" ~", "\t~"});
     }},
    {"sudo/doas",
     [](text_t t) {
       return has_word(t, {"sudo", "doas"});
     }},
    {"su",
     [](text_t t) {
       const size_t end = after_word(t, "su");
       return end != t.npos && ends_in(t, end, "\t\n ;");
     }},
    {"pipe to shell",
     [](text_t t) {
       return has_word(t, {"curl", "wget"}) && has(t, {"| sh", "|sh", "| bash", "|bash"});
     }},
    {"write to system path", writes_system},
    {"command substitution",
     [](text_t t) {
       return has(t, {"`", "$("});
     }},
    {"eval", [](text_t t) { return has_word(t, {"eval"}); }},
    {"chmod 777 path",
     [](text_t t) {
       return has_word(t, {"chmod"}) && has(t, {"777"}) && has(t, {" /", "\t/"});
     }},
    {"file attributes",
     [](text_t t) {
       return has_word(t, {"chattr", "setfacl"});
     }},
    {"kill init", kills_init},
    {"system shutdown",
     [](text_t t) {
       return has_word(t, {"shutdown", "reboot", "halt", "poweroff"});
     }},
    {"partition tool",
     [](text_t t) {
       return has_word(t, {"fdisk", "parted", "gdisk", "sgdisk"});
     }},
    {"cryptsetup", [](text_t t) { return has_word(t, {"cryptsetup"}); }},
    {"dd if=/dev/zero",
     [](text_t t) {
       return has_word(t, {"dd"}) && has(t, {"if=/dev/zero"}) && has(t, {"of=/"}) &&
              !has(t, {"of=/dev/null"});
     }},
};

// A command may change anything in the folder that the call names for it.
int judge_workdir(const char* workdir, const dovrik_tool_ctx_t* ctx) {
  if (!*workdir) return 0;
  auto* trail = dovrik_tools_path_trail(nullptr);  // rules for this tool speak of commands
  const int scope = dovrik_tools_path_write_scope(workdir, ctx);
  dovrik_tools_path_trail(trail);
  // What may be written to the scratch directory unasked may not run unasked.
  return scope == SCRATCH_SAFE ? SCOPE_ASK : scope;
}

// ---- What commands see of the environment

constexpr text_t secret_names[] = {
    "OPENAI_API_KEY",
    "OPENAI_ORG_ID",
    "OPENAI_ORGANIZATION",
    "ANTHROPIC_API_KEY",
    "ANTHROPIC_AUTH_TOKEN",
    "AWS_ACCESS_KEY_ID",
    "AWS_SECRET_ACCESS_KEY",
    "AWS_SESSION_TOKEN",
    "GOOGLE_APPLICATION_CREDENTIALS",
    "GOOGLE_API_KEY",
    "AZURE_OPENAI_API_KEY",
    "AZURE_OPENAI_KEY",
    "GH_TOKEN",
    "GITHUB_TOKEN",
    "GITLAB_TOKEN",
    "NPM_TOKEN",
    "PYPI_TOKEN",
    "HF_TOKEN",
    "HUGGINGFACE_TOKEN",
    "HUGGINGFACEHUB_API_TOKEN",
    "GEMINI_API_KEY",
    "MISTRAL_API_KEY",
    "COHERE_API_KEY",
    "TOGETHER_API_KEY",
    "REPLICATE_API_TOKEN",
    "FIREWORKS_API_KEY",
    "GROQ_API_KEY",
    "DEEPSEEK_API_KEY",
    "PERPLEXITY_API_KEY",
    "XAI_API_KEY",
    "OPENROUTER_API_KEY",
};

bool is_blocked(text_t name) {
  return name.starts_with("DOVRIK_") || name.starts_with("LD_") ||
         dovrik_bash_env_name_is_secret(name);
}

bool env_passthrough() {
  static const bool on = dovrik_tools_switched_on("DOVRIK_BASH_ENV_PASSTHROUGH");
  return on;
}

bool is_env_key(text_t key) {
  return !key.empty() && !is_blocked(key) && std::none_of(key.begin(), key.end(), [](char c) {
    return c == '=' || static_cast<unsigned char>(c) < ' ' || c == 127;
  });
}

// ---- Sandbox and wrapper

constexpr text_t system_dirs[] = {"/",     "/bin",   "/boot",  "/dev",    "/etc",
                                  "/lib",  "/lib32", "/lib64", "/libx32", "/proc",
                                  "/root", "/run",   "/sbin",  "/sys",    "/usr"};

using words_t = std::vector<std::string>;

void append(words_t& words, std::initializer_list<text_t> more) {
  words.insert(words.end(), more.begin(), more.end());
}

std::string dovrik_bash_find_bwrap() {
  const char* path = getenv("PATH");
  return dovrik_tools_find_program("bwrap", path && *path ? path : "/usr/local/bin:/usr/bin:/bin");
}

// What every sandbox starts with. The private /tmp comes before the writable folders, which may lie
// in it. Processes outside stay out of sight: through their /proc/PID/root the whole disk is
// writable. With its capabilities, root could mount it anew; even without them it may change the
// kernel's settings, some of which name programs to run.
void begin_sandbox(words_t& words, const std::string& bwrap) {
  append(words, {bwrap, "--ro-bind", "/", "/", "--dev", "/dev", "--unshare-pid", "--proc", "/proc",
                 "--ro-bind", "/proc/sys", "/proc/sys", "--tmpfs", "/tmp", "--cap-drop", "ALL"});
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

// Shows a folder in the sandbox, unless it does not exist or belongs to the system.
bool bind_folder(words_t& words, const char* path, bool writable = true) {
  char real[PATH_MAX];
  if (!dovrik_platform_realpath(path, real) ||
      std::find(std::begin(system_dirs), std::end(system_dirs), text_t(real)) !=
          std::end(system_dirs))
    return false;
  append(words, {writable ? "--bind" : "--ro-bind", real, real});
  return true;
}

// The model picks the folder: outside the project it is writable only when the user was asked about
// it, or every folder would be.
bool may_write(const char* workdir, const dovrik_tool_ctx_t* ctx) {
  if (!workdir || !*workdir) return true;
  const int scope = dovrik_tools_path_write_scope(workdir, nullptr);
  return scope == 0 || scope == SCRATCH_SAFE ||
         (ctx && ctx->perm.mode == DOVRIK_PERMISSION_MODE_ASK && !ctx->perm.auto_approve);
}

bool network_allowed() {
  const char* value = getenv("DOVRIK_SANDBOX_ALLOW_NET");
  const text_t word = value ? value : "";
  return word == "1" || word == "true" || word == "on";
}

enum { SANDBOXED, NO_SANDBOX, REFUSED, UNGUARDED };

// The folders that these words make writable.
words_t writable_folders(const words_t& words, size_t from) {
  words_t folders;
  for (size_t i = from; i + 1 < words.size(); i++)
    if (words[i] == "--bind") folders.push_back(words[i + 1]);
  return folders;
}

int dovrik_bash_sandbox_argv(words_t& words, const char* workdir, const dovrik_tool_ctx_t* ctx) {
  const std::string bwrap = dovrik_bash_find_bwrap();
  if (bwrap.empty() || !can_sandbox(bwrap)) return NO_SANDBOX;
  begin_sandbox(words, bwrap);
  if (!bind_folder(words, workdir && *workdir ? workdir : ".", may_write(workdir, ctx)))
    return REFUSED;
  char scratch[PATH_MAX];
  if (dovrik_tools_scratch_dir(scratch, sizeof scratch) == 0 && bind_folder(words, scratch))
    append(words, {"--setenv", "TMPDIR", scratch});
  const size_t chosen = words.size();
  for (const text_t folder : dovrik_split_trimmed(getenv("DOVRIK_SANDBOX_BIND_RW") ?: "", ','))
    if (!bind_folder(words, std::string(folder).c_str())) return REFUSED;
  dovrik_sandbox_guard_t guarded;
  if (!dovrik_sandbox_guarded_places(writable_folders(words, 0), writable_folders(words, chosen),
                                     &guarded))
    return UNGUARDED;
  for (const std::string& folder : guarded.pinned) append(words, {"--bind", folder, folder});
  for (const std::string& place : guarded.read_only) append(words, {"--ro-bind", place, place});
  if (!network_allowed()) append(words, {"--unshare-net"});
  // No --new-session: the command already leads a session without a terminal, and it must stay in
  // the process group that gets the signals.
  append(words, {"--die-with-parent", "--"});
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

// The words of the operator's wrapper, split at blanks. False when there are too many.
bool add_wrapper(words_t& words, text_t wrapper) {
  constexpr size_t max_length = 4095, max_words = 96;
  if (wrapper.size() > max_length) return false;
  for (const text_t word : dovrik_split(wrapper, ' '))
    if (!word.empty()) words.emplace_back(word);
  return words.size() <= max_words;
}

// The program and its arguments in front of the shell, none for a plain run. NULL, or why the
// command can't run.
const char* build_prefix(words_t& words, const char* workdir, const dovrik_tool_ctx_t* ctx) {
  const char* wrapper = getenv("DOVRIK_BASH_WRAP");
  if (wrapper && *wrapper)
    return add_wrapper(words, wrapper)
               ? nullptr
               : "DOVRIK_BASH_WRAP too long (exceeds buffer or token limit)";
  const int mode = sandbox_mode(ctx);
  if (mode == DOVRIK_SANDBOX_OFF) return nullptr;
  const int result = dovrik_bash_sandbox_argv(words, workdir, ctx);
  if (result == SANDBOXED) return nullptr;
  if (result == REFUSED) return "bash sandbox argv setup failed";
  if (result == UNGUARDED) return "the sandbox can't guard a .git or .dovrik that is a link";
  if (mode == DOVRIK_SANDBOX_ON)
    return "bash sandbox requested but bwrap is not available or usable";
  static std::atomic<bool> warned;
  if (!warned.exchange(true))
    dovrik_tools_progress_printf(
        ctx, "warning: bash sandbox auto disabled: bwrap not available or usable");
  return nullptr;
}

}  // namespace

int dovrik_tool_bash_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx) {
  return dovrik_bash_check_command(dovrik_tools_arg_str(args, "command"),
                                   dovrik_tools_arg_str(args, "workdir"), ctx);
}

bool dovrik_bash_changes_surroundings(const dovrik_json_t* args) {
  const dovrik_json_t* env = dovrik_json_object_get(args, "env");
  if (env && env->type == DOVRIK_JSON_OBJECT && env->object.count) return true;
  const char* workdir = dovrik_tools_arg_str(args, "workdir");
  return *workdir && dovrik_tools_path_write_scope(workdir, nullptr) != 0;
}

int dovrik_bash_check_command(const char* command, const char* workdir,
                              const dovrik_tool_ctx_t* ctx) {
  if (is_refused(command)) return DENY;
  const int place = judge_workdir(workdir, ctx);
  for (const auto& question : questions) {
    if (!question.matches(command)) continue;
    if (dovrik_platform_is_tty(STDIN_FILENO) == 1) {
      char notice[640];
      snprintf(notice, sizeof notice, "Dangerous bash command detected (%s):  %s", question.label,
               command);
      dovrik_tools_notice(ctx, 0, "⚠", notice);
    }
    return place ? place : int(ASK);
  }
  return place;
}

int dovrik_bash_sandbox_backend(char* buf, size_t cap) {
  const bool found = !dovrik_bash_find_bwrap().empty();
  if (buf && cap) snprintf(buf, cap, "%s", found ? "bwrap" : "");
  return found;
}

bool dovrik_bash_env_name_blocked(const char* name) {
  return is_blocked(name);
}

int dovrik_bash_build_argv(const char* command, const char* workdir, const dovrik_tool_ctx_t* ctx,
                           dovrik_arena_t* arena, dovrik_bash_argv_t* out, const char** error) {
  words_t words;
  *error = build_prefix(words, workdir, ctx);
  if (*error) return -1;
  const bool plain = words.empty();
  append(words, {plain ? "sh" : "/bin/sh", "-c", command});
  auto** argv = dovrik_arena_array<char*>(arena, words.size() + 1);
  for (size_t i = 0; argv && i < words.size(); i++)
    if (!(argv[i] = dovrik_arena_strdup(arena, words[i].c_str()))) argv = nullptr;
  if (!argv) {
    *error = "out of memory";
    return -1;
  }
  *out = {plain ? "/bin/sh" : argv[0], argv, !plain};
  return 0;
}

char** dovrik_bash_build_env(dovrik_arena_t* arena, const dovrik_json_t* extra) {
  const size_t extra_count = extra && extra->type == DOVRIK_JSON_OBJECT ? extra->object.count : 0;
  // What is withheld here could else be read in /proc/PID/environ of ours.
  if (!env_passthrough()) prctl(PR_SET_DUMPABLE, 0);
  if (env_passthrough() && extra_count == 0) return environ;
  size_t inherited = 0;
  while (environ && environ[inherited]) inherited++;
  auto** entries = dovrik_arena_array<char*>(arena, inherited + extra_count + 2);
  if (!entries) return nullptr;

  size_t count = 0;
  for (size_t i = 0; i < inherited; i++) {
    const text_t entry = environ[i];
    const size_t length = entry.find('=');
    if (length != entry.npos) {
      const std::string name(entry.substr(0, length));
      if (length > 127 || (!env_passthrough() && is_blocked(name)) ||
          dovrik_json_object_get(extra, name.c_str()))
        continue;
    }
    entries[count++] = environ[i];
  }
  for (size_t i = 0; i < extra_count; i++) {
    const auto& [key, node] = extra->object.members[i];
    const char* value = dovrik_json_str(&node, nullptr);
    if (!value || !is_env_key(key)) continue;
    if (!(entries[count++] = dovrik_arena_sprintf(arena, "%s=%s", key, value))) return nullptr;
  }

  char scratch[PATH_MAX];
  const bool has_tmpdir = std::any_of(entries, entries + count, [](const char* entry) {
    return text_t(entry).starts_with("TMPDIR=");
  });
  if (!has_tmpdir && dovrik_tools_scratch_dir(scratch, sizeof scratch) == 0 &&
      !(entries[count++] = dovrik_arena_sprintf(arena, "TMPDIR=%s", scratch)))
    return nullptr;
  return entries;
}

bool dovrik_bash_env_name_is_secret(std::string_view name) {
  const char* mirror_password = getenv("DOVRIK_WEB_PASS_ENV");
  if (name == "DOVRIK_WEB_PASS" || (mirror_password && name == mirror_password)) return true;
  return std::find(std::begin(secret_names), std::end(secret_names), name) !=
             std::end(secret_names) ||
         has(name, {"TOKEN", "SECRET", "PASSWORD", "PASSWD", "PASSPHRASE", "API_KEY", "PRIVATE_KEY",
                    "CREDENTIAL", "BEARER", "OAUTH", "MNEMONIC"});
}
