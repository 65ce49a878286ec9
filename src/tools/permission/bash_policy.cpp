#include "tools/permission/bash_policy.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <iterator>
#include <string_view>

#include "base/json.h"
#include "platform/shim.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"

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
