/*
 * Decides which file holds the settings, and moves a record between that file and memory. A load
 * sets the defaults first and parses the text over them; the full load then adds the project's
 * settings. Both saves read the file through an edit object and hand the rendered text back to
 * that same object, so lines they don't manage come from the text just read.
 */
#include "config/config_file.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <set>
#include <string>

#include "config/config.h"
#include "config/config_store.h"
#include "config/config_text.h"

namespace {

constexpr size_t max_path = 1024;

// Whether nobody else can have written what lies at a path below /tmp, where everybody may create
// names. What isn't there yet is fine.
bool is_private(std::string_view path) {
  // For /tmp/.config/dovrik/config this looks at /tmp/.config, then /tmp/.config/dovrik, then the
  // whole path. /tmp itself is passed over, as it would fail the test for other writers.
  for (size_t end = path.find('/', strlen("/tmp/"));; end = path.find('/', end + 1)) {
    struct stat st;
    if (lstat(std::string(path.substr(0, end)).c_str(), &st) != 0) return errno == ENOENT;
    if (S_ISLNK(st.st_mode) || st.st_uid != geteuid() || (st.st_mode & 022)) return false;
    if (end == path.npos) return true;
  }
}

std::string default_path() {
  const char* home = getenv("HOME");
  std::string path = std::string(home ? home : "/tmp") + "/.config/dovrik/config";
  // Kept from before `path` is swapped for the short one, which would no longer show that the
  // check for /tmp is due.
  const bool too_long = path.size() >= max_path;
  if (too_long) path = "/tmp/dovrik-config";
  // Neither readers nor writers find anything behind a device.
  if ((!home || too_long) && !is_private(path)) return "/dev/null/dovrik-config";
  return path;
}

// The name of the first string that a line of the file can't hold, or null.
const char* field_with_line_break(const dovrik_config_t* config) {
  size_t count;
  const dovrik_config_key_t* keys = dovrik_config_keys(&count);
  for (size_t i = 0; i < count; i++) {
    if (keys[i].type != DOVRIK_CONFIG_STRING) continue;
    if (strpbrk(reinterpret_cast<const char*>(config) + keys[i].offset, "\r\n"))
      return strcmp(keys[i].name, "provider") == 0 ? "active_provider" : keys[i].name;
  }
  return nullptr;
}

const char* or_default(const char* path) {
  return path ? path : dovrik_config_path();
}

}  // namespace

const char* dovrik_config_path() {
  const char* chosen = getenv("DOVRIK_CONFIG_PATH");
  if (chosen && *chosen) return chosen;
  static std::mutex mutex;
  // One for each HOME seen. Never freed: threads may still look while the program exits.
  static auto& paths = *new std::set<std::string>;
  const std::lock_guard lock(mutex);
  // Equal paths share one entry, and a set never moves its strings, so pointers handed out earlier
  // stay valid when HOME changes.
  return paths.insert(default_path()).first->c_str();
}

int dovrik_config_load_file(const char* path, dovrik_config_t* config) {
  dovrik_config_defaults(config);
  std::string text;
  const int rc = dovrik_config_read_text(or_default(path), &text);
  if (rc == 0) dovrik_config_parse(text, config);
  return rc;
}

int dovrik_config_load(const char* path, dovrik_config_t* config) {
  const int rc = dovrik_config_load_file(path, config);
  if (rc == 0) dovrik_config_project_load(config);
  dovrik_config_decide(config);
  return rc;
}

int dovrik_config_save(const char* path, const dovrik_config_t* config) {
  if (const char* field = field_with_line_break(config)) {
    fprintf(stderr, "dovrik: config save rejected — field %s contains a newline\n", field);
    return -EINVAL;
  }
  dovrik_config_edit_t edit(or_default(path), true);
  std::string text;
  const int rc = edit.read(&text);
  return rc != 0 ? rc : edit.replace(dovrik_config_render(config, text));
}

int dovrik_run_config_save_key(const dovrik_config_key_t* key, const dovrik_config_t* config,
                               const char* path) {
  dovrik_config_edit_t edit(or_default(path), true);
  std::string text;
  if (const int rc = edit.read(&text); rc != 0) return rc;
  // Only one value comes out of `config`. The rest is what the file holds now, so a stale api_base
  // in the caller's record can't overwrite a newer one.
  dovrik_config_t fresh;
  dovrik_config_defaults(&fresh);
  dovrik_config_parse(text, &fresh);
  dovrik_config_copy_value(key, &fresh, config);
  // Tests the merged record, since a line break in another field of `config` is not about to be
  // written.
  if (field_with_line_break(&fresh)) return -EINVAL;
  return edit.replace(dovrik_config_render(&fresh, text));
}
