/*
 * Reads a tool call's arguments, turns its path argument into one that may be opened, and sets its
 * answer, with a way to run a handler in a child process. Readers give an empty value for a
 * missing argument or one of the wrong type, so handlers test for emptiness and not for null.
 * Failures go through answer, which sets the text and gives the code that the handler returns. The
 * child shares no memory with its parent, so its code and text come back as bytes and are answered
 * again there.
 */
#include "packs/pack_call.h"

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/utf8.h"
#include "platform/fileio.h"
#include "platform/process.h"
#include "platform/shim.h"
#include "platform/ui_hooks.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

// The empty result is a literal, so its data() is not null and str() can be dereferenced without a
// check.
std::string_view dovrik_pack_text(const dovrik_json_t* args, const char* key) {
  const dovrik_json_t* node = dovrik_json_object_get(args, key);
  if (!node || node->type != DOVRIK_JSON_STRING) return "";
  return {node->string.bytes, node->string.length};
}

std::span<const dovrik_json_t> dovrik_pack_items(const dovrik_json_t* args, const char* key) {
  const dovrik_json_t* node = dovrik_json_object_get(args, key);
  if (!node || node->type != DOVRIK_JSON_ARRAY) return {};
  return {node->array.items, node->array.count};
}

bool dovrik_pack_flag(const dovrik_json_t* args, const char* key, bool fallback) {
  return dovrik_json_bool(dovrik_json_object_get(args, key), fallback);
}

void dovrik_pack_show_head(const dovrik_tool_ctx_t* ctx, std::string_view text) {
  for (int i = 0; i < 40 && !text.empty(); i++) {
    // A last line without a newline gives npos, and substr then takes all that is left.
    const std::string_view line = text.substr(0, text.find('\n'));
    // At most 255 bytes of a line are shown, cut so that no UTF-8 character is split.
    const size_t shown = dovrik_utf8_safe_len_n(line.data(), line.size(), 255);
    dovrik_tools_progress_printf(ctx, "%.*s%s", int(shown), line.data(),
                                 shown < line.size() ? "…" : "");
    // The extra 1 is the newline. For a last line "ab" without one, min keeps it at 2 instead of
    // 3, which would run past the end.
    text.remove_prefix(std::min(text.size(), line.size() + 1));
  }
  if (!text.empty()) dovrik_tools_progress_printf(ctx, "... (%zu bytes more)", text.size());
}

int dovrik_pack_call_t::answer(int rc, const char* format, ...) const {
  va_list values;
  va_start(values, format);
  rc = dovrik_tools_answer_list(arena, out_text, rc, format, values);
  va_end(values);
  return rc;
}

int dovrik_pack_call_t::resolve(const char* tool, const char* key,
                                dovrik_tools_path_check_fn* check, char path[DOVRIK_PATH_CAP],
                                const char* written) const {
  if (!written) written = str(key);
  if (!*written) return missing(key);
  // A path that cannot be normalized is used as written if it fits. A shortened copy would name
  // another file, so it is an error.
  if (dovrik_tools_path_normalize(written, path) != 0 &&
      dovrik_platform_copy_str(path, DOVRIK_PATH_CAP, written) != int(strlen(written)))
    return answer(-1, "%s: %s", tool, strerror(ENAMETOOLONG));
  const char* reason = nullptr;
  // The check sees the very text that the tool will open.
  if (check(path, &reason) == 0) return 0;
  return answer(DENY, "%s: %s: %s", tool, path, reason);
}

int dovrik_pack_run_apart(const dovrik_pack_call_t& call, const char* tool,
                          int (*run)(const dovrik_pack_call_t&)) {
  constexpr int patience_ms = 60'000;
  constexpr size_t max_answer = 4 << 20;
  struct job_t {
    const dovrik_pack_call_t& call;
    int (*run)(const dovrik_pack_call_t&);
  } job = {call, run};
  const auto in_child = [](int fd, void* user) -> int {
    const auto& [call, run] = *static_cast<const job_t*>(user);
    dovrik_platform_set_ui_hooks([](const char*) {}, nullptr);  // the keys are the parent's
    // A copy, so that taking away the presenter leaves the caller's context as it was.
    dovrik_tool_ctx_t ctx = call.ctx ? *call.ctx : dovrik_tool_ctx_t{};
    ctx.presenter = nullptr;
    char* text = nullptr;
    const int rc = run({call.args, call.arena, call.ctx ? &ctx : nullptr, &text});
    // The code goes on a line of its own before the text: "0\nsrc/a.c:12:int x;".
    const std::string answer = std::to_string(rc) + "\n" + (text ?: "");
    return dovrik_fileio_write_all(fd, answer) ? 0 : 1;
  };
  std::string answer(max_answer, '\0');
  size_t size = 0;
  int outcome = DOVRIK_ISOLATED_ERROR;
  if (dovrik_platform_run_isolated(in_child, &job, patience_ms, answer.data(), answer.size(), &size,
                                   &outcome) != 0)
    return call.answer(-1, "%s: no process for the search could be started", tool);
  if (outcome == DOVRIK_ISOLATED_INTERRUPTED) return call.answer(-1, "%s: interrupted", tool);
  if (outcome == DOVRIK_ISOLATED_TIMEOUT)
    return call.answer(
        -1,
        "%s: the pattern takes too long here (ended after %d s): search in less, or leave out "
        "references such as \\1 and repeats at the start",
        tool, patience_ms / 1000);
  // Drops the unused rest of the buffer, so that the search for the newline sees only what the
  // child wrote.
  answer.resize(size);
  const size_t line = answer.find('\n');
  if (outcome != DOVRIK_ISOLATED_OK || line == answer.npos)
    return call.answer(-1, "%s: the search failed", tool);
  // atoi stops at the first newline, and the text begins behind it. It goes through "%s" because
  // found lines may contain percent signs.
  return call.answer(atoi(answer.c_str()), "%s", answer.c_str() + line + 1);
}
