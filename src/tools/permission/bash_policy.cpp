/*
 * Judges a shell command by searching its text for patterns, without regard to quoting. A match in
 * is_refused() ends in DENY before anything else is looked at. Then the working folder is judged,
 * and the table `questions` is searched up to its first match, which leads to a question unless
 * the folder already has a verdict of its own. A separate check tells whether a call alters the
 * surroundings of its command, by environment, folder or what the shell reader reports.
 */
#include "tools/permission/bash_policy.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <iterator>
#include <string_view>

#include "base/json.h"
#include "base/split.h"
#include "platform/shim.h"
#include "tools/permission/shell_commands.h"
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
  // A position of npos counts as the end as well, since it is larger than any size.
  return at >= text.size() || ends.find(text[at]) != ends.npos;
}

// Hyphen and underscore belong to a word, so "my-dd" doesn't contain the word "dd". A slash
// doesn't, so "/sbin/mkfs" does contain "mkfs".
bool in_word(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
         c == '_';
}

constexpr text_t word_ends = "\t\n \"&'().;<>|";

// The place behind the next occurrence of a whole word, or npos.
size_t after_word(text_t text, text_t word, text_t ends = word_ends, size_t from = 0) {
  // In "format rm x" the first "rm" is at 2 but follows an 'o', so the search goes on to the one
  // at 7 and returns 9.
  for (size_t at = text.find(word, from); at != text.npos; at = text.find(word, at + 1)) {
    const size_t end = at + word.size();
    if ((at == 0 || !in_word(text[at - 1])) && ends_in(text, end, ends)) return end;
  }
  return text.npos;
}

// `words` is a list separated by single spaces, of which one hit is enough. An empty list gives
// false, so callers have to treat "no words needed" themselves.
bool has_word(text_t text, text_t words) {
  while (!words.empty())
    if (after_word(text, dovrik_take_until(&words, ' ')) != text.npos) return true;
  return false;
}

bool is_digit_at(text_t text, size_t at) {
  return at < text.size() && text[at] >= '0' && text[at] <= '9';
}

// Takes what follows "/dev/" and compares only its beginning, so partitions and further arguments
// don't matter: "sda1 bs=1M" and "nvme0n1" are disks, "null" is not. The digit asked for after the
// longer names keeps out "loop-control".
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
  if (!has_word(text, "dd")) return false;
  // Each target is looked at, as a harmless one such as /dev/null may come before a disk.
  for (size_t at = text.find(target); at != text.npos; at = text.find(target, at + 1))
    if (is_disk(text.substr(at + target.size()))) return true;
  return false;
}

bool unmounts_path(text_t text) {
  // The search resumes behind the last hit. In "umount disk; umount /mnt" the first target starts
  // with 'd', and the second one decides.
  for (size_t end = 0; (end = after_word(text, "umount", word_ends, end)) != text.npos;) {
    const size_t target = text.find_first_not_of(" \t", end);
    if (target != text.npos && text[target] == '/') return true;
  }
  return false;
}

bool is_refused(text_t text) {
  // The function's opening and the pipe into itself must both be there, since either alone occurs
  // in ordinary scripts.
  return (has(text, {"(){", "() {"}) && has(text, {":|:", ": | :"})) ||
         has_word(text, "wipefs mkswap") || after_word(text, "mkfs", "\t &.;|") != text.npos ||
         writes_disk(text) || unmounts_path(text);
}

bool removes_root(text_t text) {
  if (!has(text, {"-rf", "-fr", "-Rf", "-fR"})) return false;
  // Starts at 1 because the character before the slash is read. In "rm -rf /" the slash at 7
  // follows a space and ends the text, so it is the root; in "rm -rf /tmp" a 't' follows, and it
  // is not.
  for (size_t at = text.find('/', 1); at != text.npos; at = text.find('/', at + 1))
    if ((text[at - 1] == ' ' || text[at - 1] == '\t') && ends_in(text, at + 1, "\t\n */;~"))
      return true;
  return false;
}

bool removes_home(text_t text) {
  // The tilde has to follow a blank, so a backup like "notes~" doesn't count, while "~/x" does.
  return has(text, {"-rf", "-fr", "-Rf", "-fR"}) && has(text, {" ~", "\t~"});
}

bool changes_user(text_t text) {
  // Narrower than the table's own word search, which lets "su.txt" through because a dot ends a
  // word. Here a blank, a semicolon or the end must follow.
  return ends_in(text, after_word(text, "su"), "\t\n ;");
}

bool pipes_to_shell(text_t text) {
  return has(text, {"| sh", "|sh", "| bash", "|bash"});
}

bool writes_system(text_t text) {
  // Path and writing needn't belong together: "cat /etc/hosts > a" is asked about too.
  return has(text, {"/etc/", "/usr/", "/boot/", "/proc/", "/sys/"}) &&
         (has(text, {">"}) || has_word(text, "cp mv tee install chmod chown"));
}

bool substitutes(text_t text) {
  return has(text, {"`", "$("});
}

bool opens_path(text_t text) {
  return has(text, {"777"}) && has(text, {" /", "\t/"});
}

bool kills_init(text_t text) {
  if (!has(text, {"-9 ", "-KILL"})) return false;
  // The digit has to stand alone: "kill -9 1" matches, "kill -9 123" doesn't.
  for (size_t at = text.find(" 1"); at != text.npos; at = text.find(" 1", at + 1))
    if (ends_in(text, at + 2, "\t\n &);<>|")) return true;
  return false;
}

bool fills_with_zeros(text_t text) {
  // Only targets with an absolute path count, so making an image with "of=disk.img" is not asked
  // about.
  return has(text, {"if=/dev/zero"}) && has(text, {"of=/"}) && !has(text, {"of=/dev/null"});
}

// Asked about is a command that has one of the words, if any are named, and does the rest.
constexpr struct {
  // Shown to the user in the notice. As the first match ends the search, the order of the entries
  // decides which label appears.
  const char* label;
  text_t words;
  // Without a function the word alone is enough.
  bool (*does)(text_t text) = nullptr;
} questions[] = {
    {"rm -rf /", "rm", removes_root},
    {"rm -rf ~", "rm", removes_home},
    {"sudo/doas", "sudo doas"},
    {"su", "su", changes_user},
    {"pipe to shell", "curl wget", pipes_to_shell},
    {"write to system path", "", writes_system},
    {"command substitution", "", substitutes},
    {"eval", "eval"},
    {"chmod 777 path", "chmod", opens_path},
    {"file attributes", "chattr setfacl"},
    {"kill init", "kill", kills_init},
    {"system shutdown", "shutdown reboot halt poweroff"},
    {"partition tool", "fdisk parted gdisk sgdisk"},
    {"cryptsetup", "cryptsetup"},
    {"dd if=/dev/zero", "dd", fills_with_zeros},
};

// A command may change anything in the folder that the call names for it.
int judge_workdir(const char* workdir, const dovrik_tool_ctx_t* ctx) {
  if (!*workdir) return 0;
  auto* trail = dovrik_tools_path_trail(nullptr);  // rules for this tool speak of commands
  const int scope = dovrik_tools_path_write_scope(workdir, ctx);
  // The trail has to be put back on every way out, so no return may come between the two calls.
  dovrik_tools_path_trail(trail);
  // What may be written to the scratch directory unasked may not run unasked.
  return scope == SCRATCH_SAFE ? SCOPE_ASK : scope;
}

}  // namespace

int dovrik_tool_bash_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx) {
  return dovrik_bash_check_command(dovrik_tools_arg_str(args, "command"),
                                   dovrik_tools_arg_str(args, "workdir"), ctx);
}

bool dovrik_bash_changes_surroundings(const dovrik_json_t* args, const char* command) {
  const dovrik_json_t* env = dovrik_json_object_get(args, "env");
  // An empty object sets no variable and so changes nothing.
  if (env && env->type == DOVRIK_JSON_OBJECT && env->object.count) return true;
  const char* workdir = dovrik_tools_arg_str(args, "workdir");
  // Any scope other than 0 counts here, including that of the scratch directory. A NULL `command`
  // stands for the one in the arguments.
  return (*workdir && dovrik_tools_path_write_scope(workdir, nullptr) != 0) ||
         !dovrik_shell_read(command ?: dovrik_tools_arg_str(args, "command"), workdir).trap.empty();
}

int dovrik_bash_check_command(const char* command, const char* workdir,
                              const dovrik_tool_ctx_t* ctx) {
  if (is_refused(command)) return DENY;
  const int place = judge_workdir(workdir, ctx);
  for (const auto& question : questions) {
    // An entry is passed over as soon as one of its two conditions fails; one that the entry
    // leaves out can't fail.
    if ((!question.words.empty() && !has_word(command, question.words)) ||
        (question.does && !question.does(command)))
      continue;
    // The notice is only for someone at a terminal, and a long command is cut to fit it. The
    // verdict is the same without it.
    if (dovrik_platform_is_tty(STDIN_FILENO) == 1) {
      char notice[640];
      snprintf(notice, sizeof notice, "Dangerous bash command detected (%s):  %s", question.label,
               command);
      dovrik_tools_notice(ctx, 0, "⚠", notice);
    }
    // The folder's verdict goes before the plain question, so that a match in the table can't
    // replace it with ASK.
    return place ? place : int(ASK);
  }
  return place;
}
