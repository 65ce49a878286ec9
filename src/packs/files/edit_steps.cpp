#include "packs/files/edit_steps.h"

#include <unistd.h>

#include <cerrno>

#include "tools/files/file_access.h"
#include "tools/files/read_paths.h"
#include "tools/permission/approval.h"

const char* dovrik_edit_unread(const dovrik_tool_ctx_t* ctx, const char* path) {
  const char* reason = nullptr;
  return ctx && dovrik_read_paths_check(ctx->read_paths, path, 0, &reason) == -1 ? reason : nullptr;
}

int dovrik_edit_check_file(const dovrik_pack_call_t& call, const char* tool, const char* path,
                           const char** warning) {
  struct stat status;
  if (stat(path, &status) != 0) return call.answer(-1, "%s: %s", path, strerror(errno));
  if (!S_ISREG(status.st_mode)) return call.answer(-1, "%s: not a regular file", path);
  if (size_t(status.st_size) > DOVRIK_EDIT_MAX_FILE)
    return call.answer(-1, "%s: file too large", path);
  const char* reason = dovrik_edit_unread(call.ctx, path);
  if (!reason) return 0;
  if (call.dry_run()) {
    *warning =
        "[dry_run warning] target file was not recorded as read in this session; a real edit "
        "would be rejected until read_file succeeds.\n";
    return 0;
  }
  char hint[512] = "";
  dovrik_read_paths_hint(call.ctx->read_paths, path, hint, sizeof hint);
  return call.answer(-1, "%s: %s: %s (%s)", tool, path, reason, hint);
}

int dovrik_edit_load(const dovrik_pack_call_t& call, const char* path, dovrik_buffer_t* content,
                     struct stat* seen) {
  const int rc = dovrik_tools_load_file(path, DOVRIK_EDIT_MAX_FILE, content, seen);
  if (rc == 0) return 0;
  if (rc == -EFBIG) return call.answer(-1, "%s: file too large", path);
  return call.answer(-1, "%s: %s%s", path, rc == -EIO ? "read error: " : "", strerror(-rc));
}

bool dovrik_edit_show_change(const dovrik_tool_ctx_t* ctx, const char* path,
                             std::string_view after) {
  char scratch[DOVRIK_PATH_CAP];
  if (dovrik_tools_approval_temp_file(after.data(), after.size(), scratch, sizeof scratch) != 0)
    return false;
  const int rc = dovrik_tools_approval_print_diff(path, scratch, ctx, path);
  unlink(scratch);
  return rc >= 0;
}
