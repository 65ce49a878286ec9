/*
 * Puts one tool call before the user and turns the answer into a gate result.
 * dovrik_tools_approval_gate checks the permission once more unless it is to insist, then runs a
 * gate_t, which shows the preview, asks by picker or by a typed key, and starts over after an edit
 * or when the previewed file has changed meanwhile. Subject, argument names and values go through
 * line_of before they are shown in the question, and what the first line cuts off follows below
 * it. Edited arguments reach the caller only together with an approval.
 */
#include "tools/permission/tool_gate.h"

#include <sys/stat.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <iterator>
#include <set>
#include <span>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/json.h"
#include "base/utf8.h"
#include "platform/fileio.h"
#include "platform/shim.h"
#include "term/foreign_text.h"
#include "term/output.h"
#include "term/picker.h"
#include "term/presenter.h"
#include "term/terminal.h"
#include "tools/permission/approval.h"
#include "tools/permission/question.h"
#include "tools/permission/shell_commands.h"
#include "tools/permission/tool_paths.h"
#include "tools/permission/tool_permission.h"
#include "tools/permission/touch_verdict.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"
#include "tools/tool_schema.h"
#include "tools/user_editor.h"

namespace {

// To the eye a blank, to a shell part of a word.
bool passes_for_blank(uint32_t cp) {
  // The ordinary space is not in the list because line_of has already taken it as part of a gap
  // before it decodes anything.
  return cp == 0xA0 || cp == 0x1680 || (cp >= 0x2000 && cp <= 0x200A) || cp == 0x202F ||
         cp == 0x205F || cp == 0x2800 || cp == 0x3000;
}

// The model's text on one line. Line feeds separate commands and stay visible, invisible characters
// show as "<U+200B>". One sign stands for a run of them or of blanks, which could push the rest out
// of sight.
std::string line_of(std::string_view text) {
  constexpr int max_marks = 3;  // on one letter
  std::string line;
  for (int marks = 0; !text.empty();) {
    // When only blanks are left, the search gives npos and substr takes the whole rest, so the
    // loop still ends.
    const std::string_view gap = text.substr(0, text.find_first_not_of(" \t\n"));
    if (!gap.empty()) {
      // The whole run becomes one sign, and a single line feed in it decides which: "a  \n\t b"
      // becomes "a⏎b".
      line += gap.find('\n') == gap.npos ? " " : "⏎";
      text.remove_prefix(gap.size());
      continue;
    }
    uint32_t cp = 0;
    const std::string_view one = text.substr(0, dovrik_utf8_decode(text.data(), text.size(), &cp));
    // Counts the signs without width since the last one that had some. After a letter with five
    // equal marks, three are kept and the fourth starts a run, shown with its code point and "×2".
    marks = dovrik_utf8_cp_width(cp) == 0 ? marks + 1 : 0;
    if (!dovrik_text_is_invisible(cp) && !passes_for_blank(cp) && marks <= max_marks) {
      // Bytes that decode to U+FFFD are replaced by that character in proper UTF-8, so the raw
      // bytes do not reach the terminal.
      line += cp == 0xFFFD ? "\uFFFD" : one;
      text.remove_prefix(one.size());
      continue;
    }
    size_t count = 0;
    // `text` still starts with `one`, so the count is at least 1. The decoder must take at least
    // one byte: an empty `one` would match for ever.
    for (; text.starts_with(one); count++) text.remove_prefix(one.size());
    char sign[48];
    snprintf(sign, sizeof sign, count > 1 ? "<U+%04X ×%zu>" : "<U+%04X>", cp, count);
    line += sign;
  }
  return line;
}

// In bytes, with the final zero. The title and hidden_part must cut at the same length, or a piece
// of the subject would be shown in neither place.
constexpr size_t line_cap = 448;
// Has to be the mark that dovrik_term_str_summarize appends, since hidden_part subtracts its
// length.
constexpr std::string_view cut_mark = "…";

// The same, or its beginning with a cut mark.
void show_line(char* out, size_t cap, std::string_view text) {
  dovrik_term_str_summarize(out, cap, line_of(text).c_str(), INT_MAX);
}

// What show_line cuts off: nobody can approve the end of a script without having seen it.
std::string hidden_part(const char* text) {
  char shown[line_cap];
  show_line(shown, sizeof shown, text);
  std::string line = line_of(text);
  if (line == shown) return "";
  // The mark itself covers no text, so it is taken off the length. If 444 bytes and the 3-byte
  // mark were shown of a line of 600 bytes, the last 156 remain.
  line.erase(0, strlen(shown) - cut_mark.size());
  return std::string(cut_mark) + line;
}

std::string badges_of(const dovrik_tool_def_t* def) {
  std::string badges;
  auto add = [&](int colour, const char* style, const char* text) {
    // Each badge brings its own blank in front and its own reset behind, so the title can append
    // any number of them directly to the tool's name.
    badges += std::string(" ") + dovrik_style_fg(colour).text + style + text + dovrik_style_reset();
  };
  if (def->is_mcp) add(4, "", "[MCP]");
  if (def->risk_level == DOVRIK_RISK_PRIVILEGED) add(1, dovrik_style_bold(), "[CRITICAL]");
  if (def->risk_level == DOVRIK_RISK_DESTRUCTIVE) add(3, "", "[DESTRUCTIVE]");
  return badges;
}

// How long a question waits, and the answer that the silence stands for.
struct countdown_t {
  int ms;  // 0: for ever
  // Must be a shortcut in both lists of choices, because the picker looks up the entry to
  // preselect by it.
  int key;
};

// The order counts: single_choices takes entries by position, and the picker's hints name the
// numbers 1-5 and 1-3. The shortcuts are the keys that gate_t::run switches on.
constexpr dovrik_picker_item_t all_choices[] = {
    {"Yes     — allow once", nullptr, nullptr, 'y', 0},
    {"Session — trust for this session only", nullptr, nullptr, 's', 0},
    {"Always  — always allow (persist to disk)", nullptr, nullptr, 'a', 0},
    {"Edit    — modify arguments in $EDITOR", nullptr, nullptr, 'e', 0},
    {"No      — deny", nullptr, nullptr, 'n', 0},
};
constexpr dovrik_picker_item_t single_choices[] = {all_choices[0], all_choices[3], all_choices[4]};

// A file of the user's to edit, removed at the end.
class edit_file_t {
 public:
  explicit edit_file_t(std::string_view text) {
    char path[PATH_MAX];
    // After a failure `path_` stays empty and `written_` false, so edit() refuses and the
    // destructor removes nothing.
    if (dovrik_tools_approval_temp_file(text.data(), text.size(), path, sizeof path) != 0) return;
    path_ = path;
    // The state before the editor runs is what edit() compares with. Without it no change could be
    // told, so a failed stat counts as not written, though the file is still removed.
    written_ = stat(path, &before_) == 0;
  }
  ~edit_file_t() {
    if (!path_.empty()) unlink(path_.c_str());
  }
  // A copy would delete the file while the other object still uses it.
  edit_file_t(const edit_file_t&) = delete;
  edit_file_t& operator=(const edit_file_t&) = delete;

  // Has the user changed it and left the editor in peace?
  bool edit(const dovrik_tool_ctx_t* ctx) const {
    struct stat after;
    // The editor has to finish before the second stat. Nanoseconds and size are compared as well,
    // so that a save within the same second still counts.
    return written_ && dovrik_tools_run_editor(path_.c_str(), ctx) == 0 &&
           stat(path_.c_str(), &after) == 0 &&
           (after.st_size != before_.st_size || after.st_mtim.tv_sec != before_.st_mtim.tv_sec ||
            after.st_mtim.tv_nsec != before_.st_mtim.tv_nsec);
  }

  // False when it can't be read or is too long.
  bool read(std::string* text) const {
    // The limit is 1 MiB; the message in gate_t::edit names the same figure.
    return dovrik_fileio_read_text(path_.c_str(), 1 << 20, text) == 0;
  }

 private:
  std::string path_;
  bool written_ = false;
  struct stat before_ = {};
};

// Is the file still the one that the user has seen a change of?
class seen_file_t {
 public:
  explicit seen_file_t(const char* path) : path_(path), exists_(stat(path, &status_) == 0) {}
  bool is_unchanged() const {
    const seen_file_t now(path_.c_str());
    // Missing both times is unchanged, which lets a call create a new file. Appearing or vanishing
    // in between is a change.
    if (!exists_ || !now.exists_) return exists_ == now.exists_;
    // The inode tells when another file was moved into this place, even one of equal size and
    // time.
    return status_.st_ino == now.status_.st_ino && status_.st_size == now.status_.st_size &&
           status_.st_mtim.tv_sec == now.status_.st_mtim.tv_sec &&
           status_.st_mtim.tv_nsec == now.status_.st_mtim.tv_nsec;
  }

 private:
  std::string path_;
  // Must stay declared before `exists_`: members are initialised in this order, and the stat that
  // sets `exists_` fills this one. The other way round, the `= {}` would wipe the result.
  struct stat status_ = {};
  bool exists_;
};

// One call that waits for the user's word.
struct gate_t {
  const dovrik_tool_def_t* def;
  // edit() points this to new arguments parsed with `arena`. The caller's own pointer moves only
  // after an approval.
  const dovrik_json_t* args;
  dovrik_arena_t* arena;
  dovrik_tool_ctx_t* ctx;
  // Goes only from false to true: edit() adds to it, so an edit cannot shake off the duty to ask.
  bool must_ask;
  // Set anew in each round before the question, since other_arguments relies on it to leave out
  // what the preview has shown.
  bool are_shown = false;  // the arguments, by the preview

  bool restricted() const {
    // Who trusts a preview has not agreed to the change.
    const bool previews = dovrik_tools_arg_dry_run(args) && !ctx->dry_run;
    return must_ask || previews || def->unstable_primary_arg ||
           !dovrik_tools_perm_can_remember(def, args);
  }

  // Both lists live as long as the program, so the span and pointers into it stay valid after the
  // call.
  std::span<const dovrik_picker_item_t> choices() const {
    if (restricted()) return single_choices;
    return all_choices;
  }

  int run();
  countdown_t countdown() const;
  std::string touched(const char* subject) const;
  std::string other_arguments(const char* subject) const;
  int ask(const std::string& badges, const char* subject) const;
  int ask_with_picker(const std::string& badges, const char* subject, countdown_t limit) const;
  int ask_with_line(const std::string& badges, const char* subject, countdown_t limit) const;
  void remember(bool for_good) const;
  bool edit();
};

// Each round works out subject, preview and file state afresh from `args`, because edit() may have
// replaced them.
int gate_t::run() {
  const dovrik_presenter_t* screen = ctx->presenter;
  const std::string badges = badges_of(def);
  // Taken once, before the first preview, so that every rewind goes back to the same spot.
  const int mark = screen && screen->mark ? screen->mark(screen->user) : 0;
  const bool previews = def->preview && !ctx->no_person;
  // A further question takes the place of the preview, and so does what the tool then really did.
  const auto take_back_preview = [&] {
    if (previews && screen && screen->rewind) screen->rewind(mark, screen->user);
  };
  for (bool changed = false;;) {
    take_back_preview();
    const std::string subject = dovrik_tools_perm_subject(def, args);
    char path[DOVRIK_PATH_CAP];
    // The state is recorded before the preview reads the file. Taken afterwards, a change made
    // during the preview would pass for the version the user saw.
    const seen_file_t file(
        dovrik_tools_path_normalize(subject.c_str(), path) == 0 ? path : subject.c_str());
    are_shown = previews && def->preview(args, arena, ctx) == 0;
    if (changed)
      dovrik_tools_progress_printf(ctx, "⚠ The file has just been changed. Look at it again.");
    dovrik_term_drain_input();  // what was typed while the preview came does not answer either
    // A result of 0 or less is no choice and ends as a denial. The test for key > 0 below also
    // keeps strchr from matching 0 with the end of its string.
    const int key = ask(badges, subject.c_str());
    // What was approved would undo the work of others unseen.
    changed = previews && key > 0 && strchr("yYsSaA", key) && !file.is_unchanged();
    // The approval is dropped, not kept for later: the next round shows a new preview with the
    // warning and needs a new answer.
    if (changed) continue;
    switch (key) {
      case 'y':
      case 'Y':
        take_back_preview();
        return DOVRIK_GATE_PROCEED;
      case 's':
      case 'S':
      case 'a':
      case 'A':
        // The restricted list does not offer these keys, but a rule must not be stored even if one
        // arrives. It is not taken as a plain yes either.
        if (restricted()) return DOVRIK_GATE_DENIED;
        take_back_preview();
        // Comes after the rewind, which would otherwise wipe the notice about the stored rule.
        remember(key == 'a' || key == 'A');
        return DOVRIK_GATE_PROCEED;
      case 'e':
      case 'E':
        if (!edit()) return DOVRIK_GATE_EDIT_DENIED;
        // Leaves only the switch; the loop asks again about whatever `args` now holds.
        break;
      default:
        return DOVRIK_GATE_DENIED;
    }
  }
}

// Silence answers nothing that must be asked, and lets nothing be destroyed.
countdown_t gate_t::countdown() const {
  int read_ms = 0, write_ms = 0, approves = 0;
  dovrik_config_gate_timeouts(&ctx->gates, def->permission_group, &read_ms, &write_ms, &approves);
  // Stands first, so that no configured timeout can answer for a call that must be asked.
  if (must_ask) return {0, 'n'};
  // A reading call that uses the network gets no automatic yes here; it falls through to the
  // stricter rules below.
  if (dovrik_tools_call_only_reads(def, args) && !dovrik_tools_call_uses_network(def, args))
    return {std::max(read_ms, 0), 'y'};
  // Tested after the reading calls, so a tool marked destructive may still time out to yes when
  // this particular call only reads.
  if (def->is_destructive) return {0, 'n'};
  // A negative timeout becomes 0 and so waits for ever. Otherwise the silence means yes only where
  // the settings approve it.
  return {std::max(write_ms, 0), approves ? 'y' : 'n'};
}

// What the call touches besides its subject, a line each. A file is shown where it really is.
std::string gate_t::touched(const char* subject) const {
  std::string lines;
  const std::vector<dovrik_touch_t> touches = dovrik_tools_touches(def, args);
  // Collected in a pass of its own, because the read of a file may stand before its write in the
  // list.
  std::set<std::string_view> written;
  for (const auto& touch : touches)
    if (touch.kind == DOVRIK_TOUCH_WRITE) written.insert(touch.what);
  for (const auto& touch : touches) {
    if (touch.kind == DOVRIK_TOUCH_READ && written.count(touch.what)) continue;  // an edit
    const std::string place = dovrik_touch_is_file(touch.kind) ? dovrik_touch_place(touch) : "";
    // The title already names the subject. "src/a.c" found at "/work/src/a.c" adds nothing, but if
    // a link leads to "/other/b.c", that place is shown.
    if (touch.what == subject && (place.empty() || place.ends_with(touch.what))) continue;
    lines += std::string("\n  ") + dovrik_touch_verb(touch.kind) + " " +
             line_of(place.empty() ? touch.what : place);
  }
  return lines;
}

// All that the first line leaves out: the end of a long subject, what else the call touches, and
// its other arguments, a line each, unless a preview shows them.
std::string gate_t::other_arguments(const char* subject) const {
  // Left out for the tool named "bash" only; other tools show arguments of these names.
  constexpr std::string_view harmless[] = {"description", "timeout_ms", "expected_exit_codes"};
  const bool runs_command = strcmp(def->name, "bash") == 0;
  const std::string rest = hidden_part(subject);
  std::string lines = rest.empty() ? "" : "\n" + rest;
  for (const auto& [key, value] : std::span(args->object.members, args->object.count)) {
    const char* text = dovrik_json_str(&value, nullptr);
    // The subject is recognised by its value, as its key is not known here. If its end was cut
    // off, hidden_part has already supplied it.
    if (are_shown || (text && strcmp(text, subject) == 0) ||
        (runs_command &&
         std::count(std::begin(harmless), std::end(harmless), std::string_view(key))))
      continue;
    // Takes the stored length, so that text behind a zero byte is shown as well.
    std::string_view whole = text ? std::string_view(text, value.string.length) : "";
    if (!text) {
      // Numbers, lists and objects appear as JSON; "?" stands for a value that could not be
      // written out.
      dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
      dovrik_json_buf_value(w, &value);
      whole = dovrik_json_buf_finish(w) ?: "?";
    }
    lines += "\n  " + line_of(key) + ": " + line_of(whole);
  }
  // Reads the command from its own working directory, on which the folder that git would take
  // depends.
  const std::string trap =
      runs_command ? dovrik_shell_read(subject, dovrik_tools_arg_str(args, "workdir")).trap : "";
  if (!trap.empty())
    lines += "\n  git takes " + line_of(trap) + " for a repository: its config may start programs";
  lines += touched(subject);
  // Every piece begins with a line feed, and the first is dropped as the callers start a new line
  // themselves. The empty case needs its own test, since substr(1) throws on an empty string.
  return lines.empty() ? "" : lines.substr(1);
}

int gate_t::ask(const std::string& badges, const char* subject) const {
  const countdown_t limit = countdown();
  int key = DOVRIK_PICKER_UNAVAILABLE;
  dovrik_term_raw_suspend();
  if (dovrik_tools_can_pick()) key = ask_with_picker(badges, subject, limit);
  // Covers both a picker that was not tried and one that could not run. Any other negative result
  // is kept and run() denies the call.
  if (key == DOVRIK_PICKER_UNAVAILABLE) {
    dovrik_tools_terminal_suspend();  // the question stays where it is
    key = ask_with_line(badges, subject, limit);
    dovrik_tools_terminal_resume();
  }
  dovrik_term_raw_resume();
  return key;
}

int gate_t::ask_with_picker(const std::string& badges, const char* subject,
                            countdown_t limit) const {
  char title[768], args_line[512];
  dovrik_tools_approval_title(title, args_line, def->name, badges.c_str(), subject);
  const std::string others = other_arguments(subject);
  // Borrows the text of `others`, which must therefore live until the picker has returned.
  const char* const header[] = {args_line, others.c_str()};
  dovrik_picker_spec_t spec = {};
  spec.title = title;
  spec.header = header;
  spec.header_count = others.empty() ? 1 : 2;
  spec.items = choices().data();
  spec.item_count = int(choices().size());
  spec.hint =
      restricted() ? "↑↓ · Enter · Esc · y/e/n · 1-3" : "↑↓ · Enter · Esc · y/s/a/e/n · 1-5";
  // The answer is looked up by key because its position varies: 'n' has index 4 in the full list
  // and 2 in the short one.
  if (limit.ms > 0) {
    spec.countdown_ms = limit.ms;
    spec.initial = spec.countdown_index =
        dovrik_picker_find_shortcut(spec.items, spec.item_count, limit.key);
  }
  spec.whole_header = true;
  spec.extra_fd = ctx->extra_fd;
  const int index = dovrik_picker_run(&spec);
  // Returns the shortcut instead of the index, so run() gets the same kind of key from the picker
  // as from the line prompt.
  return index < 0 ? index : spec.items[index].shortcut;
}

int gate_t::ask_with_line(const std::string& badges, const char* subject, countdown_t limit) const {
  // `more` stays empty for a restricted call, so the prompt does not offer session or always.
  char title[768], args_line[512], more[96] = "";
  dovrik_tools_approval_title(title, args_line, def->name, badges.c_str(), subject);
  const std::string others = other_arguments(subject);
  const auto key = dovrik_style_fg(6);
  const char* plain = dovrik_style_reset();
  if (!restricted())
    snprintf(more, sizeof more, "%s [s]%session%s [a]%slways", key.text, plain, key.text, plain);
  dovrik_out_printf(stderr, "%s\n%s\n%s%s  %s[y]%ses once%s%s [e]%sdit%s [n]%so (n) > ", title,
                    args_line, others.c_str(), others.empty() ? "" : "\n", key.text, plain, more,
                    key.text, plain, key.text, plain);
  // Seconds are rounded up, so 1500 ms shows as 2s and a short limit never as 0s. Only a silent
  // yes is spelled out.
  if (limit.ms > 0)
    dovrik_out_printf(stderr, limit.key == 'y' ? " [%ds: yes] " : " [%ds] ",
                      (limit.ms + 999) / 1000);
  // The prompt ends without a line feed, so it has to be pushed out before the wait for a key.
  dovrik_out_flush(stderr);
  return dovrik_tools_prompt_key(choices(), limit.ms, limit.key);
}

void gate_t::remember(bool for_good) const {
  char shown[400];
  const std::string subject = dovrik_tools_perm_lasting_subject(def, args);
  show_line(shown, sizeof shown, dovrik_perm_pattern_of(subject.c_str()));
  // A set of bits: session, config, both or none. It only selects the notice; the approved call
  // proceeds whatever could be stored.
  const int places = dovrik_tools_remember_approval(ctx, def->name, subject.c_str(), for_good);
  if (!for_good && places)
    dovrik_tools_progress_printf(ctx, "✓ session rule added: %s %s", def->name, shown);
  else if (!for_good)
    dovrik_tools_progress_printf(
        ctx, "✗ session rule NOT added — session table full (this call still proceeds).");
  else if (places == (DOVRIK_REMEMBERED_SESSION | DOVRIK_REMEMBERED_CONFIG))
    dovrik_tools_progress_printf(ctx, "✓ rule added: permission.%s.%s = allow", def->name, shown);
  else if (places == DOVRIK_REMEMBERED_SESSION)
    dovrik_tools_progress_printf(ctx,
                                 "⚠ rule active for this session only (persist failed; pattern may "
                                 "be too long).");
  else if (places == DOVRIK_REMEMBERED_CONFIG)
    dovrik_tools_progress_printf(ctx,
                                 "⚠ rule persisted to config; session table full — restart dovrik "
                                 "for in-memory effect.");
  else
    dovrik_tools_progress_printf(ctx, "✗ rule NOT added — pattern too long or session table full.");
}

// Lets the user change the arguments. False when what they typed is forbidden; otherwise the
// question comes again, with the old arguments where the new ones are of no use.
bool gate_t::edit() {
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_value(w, args);
  const char* old_text = dovrik_json_buf_finish(w);
  const edit_file_t file(old_text ? old_text : "{}");
  // An editor that failed or a file left as it was is no denial: the question returns with the old
  // arguments.
  if (!file.edit(ctx)) return true;
  std::string text;
  dovrik_json_t* edited = nullptr;
  if (!file.read(&text)) {
    dovrik_tools_progress_printf(ctx, "✗ The edited arguments are longer than 1 MiB.");
    return true;
  }
  if (dovrik_json_parse(text, arena, &edited) != 0) {
    dovrik_tools_progress_printf(ctx, "✗ JSON parse error — fix and try again.");
    return true;
  }
  const char* message = nullptr;
  // A list such as [1] is valid JSON, so the type needs a check of its own. A message set here
  // skips the schema check.
  if (edited->type != DOVRIK_JSON_OBJECT) message = "$: expected object";
  if (message || dovrik_tools_validate_args(def, edited, arena, &message) != 0) {
    dovrik_tools_progress_printf(ctx, "✗ Schema error: %s",
                                 message ? message : "invalid arguments");
    return true;
  }
  // Edited arguments are a new call and may meet other rules, so they are checked before they
  // replace the old ones. Even if they are allowed, the user is asked again.
  const int decision = dovrik_tools_check_permission(def, edited, ctx);
  if (decision == DENY) {
    dovrik_tools_progress_printf(ctx, "✗ Permission denied for edited args.");
    return false;
  }
  must_ask |= decision == MUST_ASK;
  // Comes last, so each early return above leaves the old arguments in place.
  args = edited;
  return true;
}

}  // namespace

bool dovrik_tools_gate_available(const dovrik_tool_ctx_t* ctx) {
  // The question goes to stderr and the answer comes from stdin, so the picker needs both to be
  // terminals. Only a result of 1 counts as one.
  return ctx && ctx->interactive &&
         (dovrik_tools_no_picker() || (dovrik_platform_is_tty(STDIN_FILENO) == 1 &&
                                       dovrik_platform_is_tty(STDERR_FILENO) == 1));
}

int dovrik_tools_approval_gate(const dovrik_tool_def_t* def, const dovrik_json_t** args,
                               dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx, int decision,
                               bool insist) {
  // Held until the function returns, thus over the check, the question and any edit. If it cannot
  // be had, the call is denied.
  const dovrik_tools_question_t question;
  if (!question) return DOVRIK_GATE_DENIED;
  // Without `insist` the caller's decision is replaced by a fresh one, so what has changed since
  // then counts. With it the user is asked in any case.
  if (!insist) {
    // Only the check gets this copy without a presenter; the gate below works with the real
    // context.
    dovrik_tool_ctx_t quiet = *ctx;  // its notices have been shown
    quiet.presenter = nullptr;
    decision = dovrik_tools_check_permission(def, *args, &quiet);
    if (decision == 0) return DOVRIK_GATE_PROCEED;
    if (decision == DENY) return DOVRIK_GATE_DENIED;
  }
  // Filled by position, so the order of gate_t's first five fields must not change.
  gate_t gate = {def, *args, arena, ctx, decision == MUST_ASK};
  const int answer = gate.run();
  // After a denial the caller keeps its own arguments, even if the user had edited them.
  if (answer == DOVRIK_GATE_PROCEED) *args = gate.args;
  return answer;
}

// The sizes in the parameters are not enforced by C++, yet the function writes up to 768 and 512
// bytes, so callers must supply buffers of at least that size.
void dovrik_tools_approval_title(char title[768], char args_line[512], const char* tool,
                                 const char* badges, const char* subject) {
  char name[256], shown[line_cap];
  show_line(name, sizeof name, tool);
  show_line(shown, sizeof shown, subject);
  snprintf(title, 768, "\n%s%s⚠%s  Approve tool %s%s%s%s?", dovrik_style_fg(3).text,
           dovrik_style_bold(), dovrik_style_reset(), dovrik_style_bold(), name,
           dovrik_style_reset(), badges ? badges : "");
  // Of 512 bytes, 8 go to the label, up to 447 to the subject and 1 to the final zero. That leaves
  // 56 for the two style strings, so a larger line_cap needs a larger buffer.
  snprintf(args_line, 512, "  Args: %s%s%s", dovrik_style_dim(), shown, dovrik_style_reset());
}
