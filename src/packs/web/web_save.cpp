// The tool web_save: a download that takes the destination's place only when it is complete.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/strutils.h"
#include "packs/web/web_connect.h"
#include "packs/web/web_tools.h"
#include "platform/fileio.h"
#include "term/keys.h"
#include "tools/files/file_access.h"
#include "tools/files/staging.h"
#include "tools/permission/tool_permission.h"

namespace {

using view_t = std::string_view;

constexpr const char* tool = "web_download";
// 256 << 20 is 268435456 bytes, the 256 MiB that the schema names as the fallback.
constexpr size_t usual_cap = 256 << 20;
// Five redirects are followed, so one call sends at most six requests. The sixth redirect ends it.
constexpr int max_redirects = 5;

// Gathers the client's small pieces into large writes.
struct sink_t {
  int fd;
  // written never passes cap, so cap - written cannot wrap below zero.
  size_t cap;
  // Counts the bytes accepted, including those still in pending, so it runs ahead of the file
  // until the last flush.
  size_t written = 0;
  bool over_cap = false;
  // The errno of the first failed write. It stays set, and flush then writes nothing more.
  int error = 0;
  std::string pending = {};
  dovrik_http_conn_t* awaited = nullptr;  // its body has not begun yet

  // Empties pending whether or not the write worked. After an error the data is dropped, since the
  // download has already failed.
  bool flush() {
    // errno is kept at once, before the poll below can change it.
    if (!error && !dovrik_fileio_write_all(fd, pending)) error = errno;
    pending.clear();
    dovrik_term_poll();  // a quick server leaves no idle moment for the keys
    return !error;
  }
};

// Takes each piece of the body from the HTTP client; -1 stops the transfer. With cap 100 and 90
// bytes written, a piece of 20 adds 10, sets over_cap and stops. A body of exactly cap bytes
// passes, because its last piece still fits whole.
int dovrik_web_save_sink(const void* data, size_t len, void* user) {
  sink_t& sink = *static_cast<sink_t*>(user);
  // Up to here the time limit holds. A body may take as long as it comes.
  if (sink.awaited) dovrik_http_set_deadline(sink.awaited, 0);
  // Cleared so that the limit is lifted once for each connection; hop sets it again for the next
  // one.
  sink.awaited = nullptr;
  const size_t fits = std::min(len, sink.cap - sink.written);
  sink.pending.append(static_cast<const char*>(data), fits);
  sink.written += fits;
  sink.over_cap = fits < len;
  // over_cap is tested first, so a body that is too long is not flushed once more. Otherwise a
  // flush comes at 131072 pending bytes, and a failed one stops the transfer too.
  return sink.over_cap || (sink.pending.size() >= 128 << 10 && !sink.flush()) ? -1 : 0;
}

// Other 3xx codes, such as 304, are not followed; hop reports them as plain HTTP errors.
bool is_redirect(int status) {
  return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

// Steps return 0 or the result of the call.
struct download_t {
  // Call and path are borrowed from the handler, whose buffer must outlive this object.
  const dovrik_pack_call_t& call;
  const char* path;
  std::string url;  // of the hop at hand
  // One sink serves all hops, so its counts run across the whole call.
  sink_t sink;
  int status = 0, redirects = 0;

  // hop returns 0 both for a finished body and for a redirect that may be followed. status tells
  // the two apart: 302 then 200 makes two rounds.
  int run(int fd) {
    sink.fd = fd;
    do {
      if (const int rc = hop()) return rc;
    } while (is_redirect(status));
    // The tail below 128 KiB is still pending here. Without this flush a small file would stay
    // empty.
    return sink.flush() ? 0 : write_failed(strerror(sink.error));
  }

  int write_failed(const char* reason) const {
    return call.answer(-1, "web_download: write failed for %s: %s", path, reason);
  }

  // Makes one request on a connection of its own. The address is checked anew for each hop,
  // because a redirect can lead to another host.
  int hop() {
    dovrik_web_link_t link;
    if (const int rc = dovrik_web_connect(call, tool, url, &link)) return rc;
    // Borrowed from link, which ends with this hop. The next hop overwrites the pointer before it
    // streams.
    sink.awaited = link.conn.get();
    dovrik_http_response_t response = {};
    int64_t length = -1;
    const int rc =
        dovrik_http_stream(link.conn.get(),
                           {.path = link.url.path,
                            .extra_headers = "User-Agent: dovrik/web_download\r\nAccept: */*\r\n"},
                           {.content_length = &length, .response = &response, .arena = call.arena},
                           dovrik_web_save_sink, &sink);
    // Stored before any return below, since run, follow and the messages read it.
    status = response.status;
    if (rc == 0) return 0;
    // The sink's own reasons come first. A stop that the sink asked for also arrives as a nonzero
    // rc, and would otherwise be reported as a failed GET.
    if (sink.error) return write_failed(strerror(sink.error));
    if (sink.over_cap)
      return call.answer(-1,
                         "web_download: max_bytes_exceeded cap=%zu captured=%zu content_length=%s "
                         "path=\"%s\"; no file written. Ask the user before raising "
                         "DOVRIK_WEB_MAX_BYTES, or choose a narrower URL/source.",
                         sink.cap, sink.written,
                         length < 0 ? "unknown" : std::to_string(length).c_str(),
                         dovrik_json_arena_escape(call.arena, path));
    if (rc != DOVRIK_ERR_HTTP_STATUS)
      return call.answer(-1, "GET %s failed (rc=%d, status=%d): %s", url.c_str(), rc, status,
                         dovrik_web_reason(rc));
    if (!is_redirect(status)) return call.answer(-1, "HTTP %d for %s", status, url.c_str());
    // link.url is the base against which a relative Location is resolved.
    return follow(link.url, dovrik_http_header_get(&response, "Location"));
  }

  // Who allowed one host by a rule has said nothing about the next.
  int may_lead_to(const std::string& next) const {
    const char* place = next.c_str();
    // A permitted address goes on without a word. Otherwise a denial is final, while an undecided
    // address yields ASK, so that a new call can bring it before the user.
    if (dovrik_tools_perm_may_touch(call.ctx, DOVRIK_TOUCH_FETCH, place, call.str("url"))) return 0;
    if (dovrik_tools_perm_verdict(call.ctx, DOVRIK_TOUCH_FETCH, place) == DENY)
      return call.answer(
          DENY, "web_download: the permission rules do not let a redirect lead to %s", place);
    return call.answer(ASK,
                       "web_download: %s redirects to %s, which nobody has approved. Call web_save "
                       "with that address, and the user is asked.",
                       url.c_str(), place);
  }

  int follow(const dovrik_url_t& from, const char* location) {
    if (!location)
      return call.answer(-1, "HTTP %d redirect without Location for %s", status, url.c_str());
    // Compared before it is counted: values 0 to 4 pass, and the sixth redirect finds 5.
    if (redirects++ == max_redirects)
      return call.answer(-1, "web_download: too many redirects for %s", call.str("url"));
    const std::string next = dovrik_web_location(from, location);
    if (next.empty())
      return call.answer(-1, "web_download: invalid redirect Location for %s", url.c_str());
    // url still holds the redirecting address here, which the ASK message names. It moves on only
    // after the permission.
    if (const int rc = may_lead_to(next)) return rc;
    url = next;
    return 0;
  }

  // Needs a successful run, since size is sink.written. After one redirect the answer gains
  // "redirects":1 and the final url; without any, both are left out.
  int report() const {
    const char* tail =
        !redirects ? ""
                   : dovrik_arena_sprintf(call.arena, R"(,"redirects":%d,"url":"%s")", redirects,
                                          dovrik_json_arena_escape(call.arena, url.c_str()));
    return call.answer(0, R"({"path":"%s","status":%d,"size":%zu%s})",
                       dovrik_json_arena_escape(call.arena, path), status, sink.written,
                       tail ? tail : "");
  }

  // Runs the address check but opens neither a connection nor a file.
  int preview() const {
    dovrik_url_t parsed;
    if (const int rc = dovrik_web_check(call, tool, url, &parsed)) return rc;
    return call.answer(
        0, "[dry_run] web_download: would GET %s://%s:%u%s → %s (cap=%zu bytes, timeout=%dms)",
        parsed.use_tls ? "https" : "http", dovrik_web_host(parsed).c_str(), parsed.port,
        parsed.path, path, sink.cap, dovrik_web_timeout_ms(call.args));
  }

  int save() {
    // Held from before the download until after the commit. Declared ahead of staging, it is also
    // released after staging has been cleaned up.
    const dovrik_tools_file_hold_t hold(call.ctx, path);
    if (!hold) return call.answer(-1, "web_download: failed to acquire lock on %s", path);
    dovrik_tools_staging_t staging;
    // Lives outside the lambda so that a failure of run can be told from one of the staging
    // itself.
    int rc = 0;
    if (!staging.write({path}, [&](int fd) { return (rc = run(fd)) == 0; })) {
      // A nonzero rc means that run has already answered. With rc 0, a set sink.fd shows that run
      // did its part and staging failed later; -1 shows that it was never called.
      if (rc != 0) return rc;
      if (sink.fd >= 0) return write_failed(staging.failure().reason);
      return call.answer(-1, "web_download: cannot create temporary file for '%s': %s", path,
                         staging.failure().reason);
    }
    if (staging.commit(call.arena, nullptr) == 0) return report();
    return call.answer(-1, "web_download: cannot replace '%s': %s", path, staging.failure().reason);
  }
};

int dovrik_tool_web_save(const dovrik_pack_call_t& call) {
  const std::string url(dovrik_pack_text(call.args, "url"));
  if (url.empty()) return call.missing("url");
  char path[DOVRIK_PATH_CAP];
  if (const int rc = call.resolve(tool, "save_to_path", dovrik_tools_path_check_write, path))
    return rc;
  // lstat looks at the path itself, so a symbolic link found there counts as not regular. A path
  // that does not exist yet fails lstat and goes on. Dry runs pass through this check too.
  struct stat old;
  if (lstat(path, &old) == 0 && !S_ISREG(old.st_mode))
    return call.answer(-1, "web_download: cannot replace '%s': not a regular file", path);
  // The descriptor starts at -1, which save takes to mean that no temporary file was opened.
  download_t download = {call, path, url, {-1, dovrik_web_cap(call.args, usual_cap)}};
  return call.dry_run() ? download.preview() : download.save();
}

}  // namespace

const dovrik_tool_def_t dovrik_web_save_def = {
    .name = "web_save",
    .description =
        "Download a URL via HTTP(S) GET, streaming the body directly to a file. Use this for "
        "binary or large content where web_fetch's text return is wasteful. save_to_path is "
        "checked against the write path policy. If max_bytes is exceeded, no final file is "
        "written; ask the user before raising DOVRIK_WEB_MAX_BYTES or choose a narrower "
        "URL/source.",
    .parameters_schema =
        R"({"type":"object","additionalProperties":false,"properties":{)"
        R"("url":{"type":"string","description":"HTTP/HTTPS URL to fetch."},)"
        R"("save_to_path":{"type":"string","description":"Absolute filesystem path. Body is )"
        R"(written here. Subject to write path policy."},)"
        R"("max_bytes":{"type":"integer","description":"Cap response size (defaults to network )"
        R"(policy max, otherwise 256 MiB)."},)"
        R"("timeout_ms":{"type":"integer","description":"Connect/read timeout in milliseconds )"
        R"j((1000-600000, default 600000)"},)j"
        R"("dry_run":{"type":"boolean","description":"If true, validate URL / host policy / )"
        R"(write permission but do not connect or write. Returns a preview prefixed with )"
        R"([dry_run]."})"
        R"(},"required":["url","save_to_path"]})",
    .handler = dovrik_pack_handler<dovrik_tool_web_save>,
    .state = NETWORK,
    .concurrency_safe = true,
    .risk_level = DOVRIK_RISK_WRITE,
    .permission_group = "web",
    .touches = {.writes = "save_to_path", .fetches = "url"}};
