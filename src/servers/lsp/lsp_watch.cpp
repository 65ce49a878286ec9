/*
 * Compares the files in a server's folders with the times kept in its instance and sends the
 * server the difference. Each changes_t raises the instance's look number, look() stamps the files
 * it meets with that number, and find_deleted() examines those left with an older stamp. Looking
 * first spares it an access call for each file just seen. A new project is looked at too, but only
 * to record its files.
 */
#include "servers/lsp/lsp_watch.h"

#include <fcntl.h>

#include <algorithm>

#include "servers/lsp/lsp_mentions.h"

namespace {

using link_t = dovrik_lsp_link_t;
using folder_t = dovrik_lsp_folder_t;

enum change_t { created = 1, changed, deleted };  // as the protocol numbers them

class changes_t {
 public:
  explicit changes_t(dovrik_lsp_instance_t* instance) : instance_(*instance) { instance_.looks++; }

  void look(folder_t* folder) {
    const auto& markers = instance_.def->root_markers;
    dovrik_lsp_walk(folder->path, [&](const std::string& path, const char* name, int fd) {
      struct stat now;
      // Takes the sources routed to this server and its root markers. The time is that of a link
      // itself, not of its target.
      if ((dovrik_lsp_route(name) == instance_.def ||
           std::find(markers.begin(), markers.end(), name) != markers.end()) &&
          fstatat(fd, name, &now, AT_SYMLINK_NOFOLLOW) == 0)
        compare(path, dovrik_lsp_changed_ns(now), folder->looked ? 0 : instance_.started_ns);
      return true;
    });
    // Set after the walk, so that the whole first look is measured against the server's start.
    // From then on the limit is 0, and a new path counts as created however old its time is, as
    // with a file moved in.
    folder->looked = true;
  }

  // What was not seen may also lie beyond the walk's limit.
  void find_deleted() {
    std::erase_if(instance_.files, [this](const auto& file) {
      if (file.second.look == instance_.looks || access(file.first.c_str(), F_OK) == 0)
        return false;
      // Comes before the erase, which frees the path. The entry goes even if add() leaves an open
      // document out of the list.
      add(file.first, deleted);
      return true;
    });
  }

  const std::string& list() const { return list_; }

 private:
  // In a first look, a file that is older than the server was there when that read the folder.
  void compare(const std::string& path, int64_t time_ns, int64_t since_ns) {
    const auto [file, is_new] = instance_.files.try_emplace(path);
    // A known file counts as changed on any difference, also when its time went back, as after
    // restoring an older copy.
    if (is_new ? time_ns >= since_ns : time_ns != file->second.changed_ns)
      add(path, is_new ? created : changed);
    file->second = {time_ns, instance_.looks};
  }

  void add(const std::string& path, change_t type) {
    // compare() records the new time all the same, so a change made while the document was open is
    // not told after it closes.
    if (instance_.docs.contains(path)) return;  // the server has its text from us
    if (type == created) instance_.created_ms = dovrik_platform_monotonic_ms();
    list_ += (list_.empty() ? "" : ",") +
             (R"({"uri":)" + dovrik_rpc_quote(dovrik_lsp_uri_of(path))) + R"(,"type":)" +
             std::to_string(type) + "}";
  }

  dovrik_lsp_instance_t& instance_;
  std::string list_;
};

}  // namespace

int dovrik_lsp_add_project(const link_t& link, const std::string& file) {
  dovrik_lsp_instance_t& instance = *link.instance;
  if (!instance.takes_folders) return 0;
  const std::string root = dovrik_lsp_find_root(*instance.def, file);
  // No root, or one already served, is a success with nothing to send.
  if (root.empty() || std::any_of(instance.folders.begin(), instance.folders.end(),
                                  [&root](const folder_t& folder) { return folder.path == root; }))
    return 0;
  instance.folders.push_back({root});
  // The list gathered here is dropped with the temporary; the recorded times are what later calls
  // compare with.
  changes_t(&instance).look(&instance.folders.back());  // what it now holds is no change
  return instance.rpc.notify(
      "workspace/didChangeWorkspaceFolders",
      R"({"event":{"added":[)" + dovrik_lsp_folder_json(root) + R"(],"removed":[]}})",
      link.deadline, link.reply);
}

int dovrik_lsp_tell_changes(const link_t& link, bool* any) {
  changes_t changes(link.instance);
  for (folder_t& folder : link.instance->folders) changes.look(&folder);
  changes.find_deleted();
  *any = !changes.list().empty();
  // *any is set before sending, so it tells of changes even when notify returns an error.
  if (!*any) return 0;
  return link.instance->rpc.notify("workspace/didChangeWatchedFiles",
                                   R"({"changes":[)" + changes.list() + "]}", link.deadline,
                                   link.reply);
}
