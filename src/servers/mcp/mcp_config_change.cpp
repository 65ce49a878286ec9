// The changing half of servers/mcp/mcp_config.h. It works on the parsed tree, so that members and
// entries that mean nothing to this program stay in the file.
#include <algorithm>
#include <functional>

#include "base/strutils.h"
#include "config/config_store.h"
#include "servers/mcp/mcp_config.h"
#include "servers/mcp/mcp_loader.h"
#include "servers/rpc_message.h"

namespace {

using config_t = dovrik_mcp_server_config_t;

// The functions inside this namespace hand errors around as plain numbers, and the public ones
// turn them into -1 and errno here. Success leaves errno alone.
int result_of(int error) {
  if (error) errno = error;
  return error ? -1 : 0;
}

bool dovrik_mcp_config_has_crlf(dovrik_mcp_list_t texts, size_t count) {
  // Null entries are allowed, so an unset command or url can be passed as a list of one.
  return texts && std::any_of(texts, texts + count,
                              [](const char* text) { return text && strpbrk(text, "\r\n"); });
}

// 0 or an errno, as all functions below.
int check(const config_t& c) {
  // The counts are tested before the strings are looked at. A merged list is tested here too,
  // since it reaches this function with its new length.
  if (std::max({c.include_count, c.exclude_count, c.env_count, c.header_count}) >
      DOVRIK_MCP_LIST_MAX)
    return E2BIG;
  const bool breaks = dovrik_mcp_config_has_crlf(&c.command, 1) ||
                      dovrik_mcp_config_has_crlf(&c.url, 1) ||
                      dovrik_mcp_config_has_crlf(c.header_names, c.header_count) ||
                      dovrik_mcp_config_has_crlf(c.header_values, c.header_count) ||
                      dovrik_mcp_config_has_crlf(c.env_names, c.env_count) ||
                      dovrik_mcp_config_has_crlf(c.env_values, c.env_count);
  return breaks ? EINVAL : 0;
}

// The file between reading and writing. New nodes point to the caller's strings.
struct tree_t {
  dovrik_arena_t* arena;
  // Points into the tree that was read, so what is done to it shows when the root is written out.
  dovrik_json_t* servers;
  // Set when a list couldn't grow, and not reset. The setters return nothing, so change() looks at
  // this before it writes.
  bool exhausted = false;

  // The node borrows the text, which has to last until change() has turned the tree into JSON. The
  // cast only fits the type of the field.
  static dovrik_json_t string(const char* text) {
    dovrik_json_t node;
    node.string = {DOVRIK_JSON_STRING, uint32_t(strlen(text)), const_cast<char*>(text)};
    return node;
  }

  // Serves arrays and objects, and also numbers, for which apply() sets the integer afterwards.
  static dovrik_json_t empty(dovrik_json_type_t type) {
    dovrik_json_t node;
    node.array = {type, 0, nullptr};
    return node;
  }

  template <class T>
  void append(T** list, uint32_t* count, const T& value) {
    // The list moves to a new array with each addition. A pointer to an element of the old one,
    // such as a result of find(), no longer reaches the tree after that.
    T* longer = dovrik_arena_array<T>(arena, *count + 1);
    if (!longer) return void(exhausted = true);
    *std::copy_n(*list, *count, longer) = value;
    *list = longer;
    ++*count;
  }

  void push(dovrik_json_t* array, const dovrik_json_t& value) {
    append(&array->array.items, &array->array.count, value);
  }

  // An existing member is overwritten where it stands and a new one goes last, so a change keeps
  // the order of the user's file. The key is borrowed like the text.
  void set(dovrik_json_t* object, const char* key, const dovrik_json_t& value) {
    if (dovrik_json_t* member = dovrik_json_object_get(object, key))
      *member = value;
    else
      append(&object->object.members, &object->object.count, {const_cast<char*>(key), value});
  }

  void set_text(dovrik_json_t* entry, const char* key, const char* text) {
    // Null leaves the member alone, text sets it and "" removes it.
    if (!text) return;
    if (*text) return set(entry, key, string(text));
    auto& o = entry->object;
    // Closes the gap in place and keeps the order of the rest. If the key occurs several times,
    // all its members go.
    const auto* end = std::remove_if(o.members, o.members + o.count,
                                     [key](const auto& m) { return strcmp(m.key, key) == 0; });
    o.count = uint32_t(end - o.members);
  }

  void set_patterns(dovrik_json_t* entry, const char* key, dovrik_mcp_list_t list, size_t count) {
    // An empty list means no change, so this can't clear a stored one.
    if (count == 0) return;
    dovrik_json_t array = empty(DOVRIK_JSON_ARRAY);
    for (const char* pattern : std::span(list, count))
      if (pattern) push(&array, string(pattern));
    // The new strings replace the stored ones, but items of other types are carried over behind
    // them, as the program doesn't understand them.
    for (const dovrik_json_t& item : dovrik_rpc_items(dovrik_rpc_get(entry, key)))
      if (item.type != DOVRIK_JSON_STRING) push(&array, item);
    set(entry, key, array);
  }

  void set_pairs(dovrik_json_t* entry, const char* key, dovrik_mcp_list_t names,
                 dovrik_mcp_list_t values, size_t count) {
    if (count == 0) return;
    dovrik_json_t object = empty(DOVRIK_JSON_OBJECT);
    // A name given twice is stored once with its last value, because set() overwrites.
    for (size_t i = 0; i < count; i++)
      if (dovrik_is_set(names[i]))
        set(&object, names[i], string(values && values[i] ? values[i] : ""));
    // Stored strings that aren't named again are dropped, while other values survive unless their
    // name was set anew. {"A":"1","PORT":80} changed with B=2 becomes {"B":"2","PORT":80}.
    for (const dovrik_json_member_t& member : dovrik_rpc_members(dovrik_rpc_get(entry, key)))
      if (member.value.type != DOVRIK_JSON_STRING && !dovrik_rpc_get(&object, member.key))
        set(&object, member.key, member.value);
    set(entry, key, object);
  }

  int apply(dovrik_json_t* entry, const config_t& c) {
    if (const int error = check(c)) return error;
    set_text(entry, "command", c.command);
    set_text(entry, "url", c.url);
    if (c.timeout_ms > 0) {
      dovrik_json_t number = empty(DOVRIK_JSON_INT);
      number.integer = c.timeout_ms;
      set(entry, "timeout_ms", number);
    }
    set_patterns(entry, "include", c.include, c.include_count);
    set_patterns(entry, "exclude", c.exclude, c.exclude_count);
    set_pairs(entry, "env", c.env_names, c.env_values, c.env_count);
    set_pairs(entry, "headers", c.header_names, c.header_values, c.header_count);
    // Judged on the entry after the change: both empty or both present is an error. An entry with
    // a command therefore takes a url only if the same change removes the command with "".
    return dovrik_rpc_string(entry, "command").empty() == dovrik_rpc_string(entry, "url").empty()
               ? EINVAL
               : 0;
  }

  std::span<dovrik_json_t> entries() const { return {servers->array.items, servers->array.count}; }

  dovrik_json_t* find(std::string_view name) const {
    // Gives the first usable entry of that name, so one without a command or url is passed over.
    for (dovrik_json_t& entry : entries())
      if (const char* own = dovrik_mcp_config_name_of(&entry); own && own == name) return &entry;
    return nullptr;
  }
};

int change(dovrik_arena_t* arena, const std::function<int(tree_t&)>& work) {
  // The same limit as for reading. A larger file could be written but not loaded again.
  constexpr size_t file_max = 1 << 20;
  if (!arena) return ENOMEM;
  const std::string path = dovrik_mcp_config_path();
  if (path.empty()) return EIO;
  // Opened before the read, so that the lock covers both. If the read came first, another writer's
  // change in between would be overwritten.
  dovrik_config_edit_t file(path.c_str(), true);
  dovrik_json_t* root;
  // Whatever went wrong with the read, the caller is told EIO.
  if (file.status() != 0 || dovrik_mcp_config_read(arena, &root) != 0) return EIO;
  tree_t tree = {arena, dovrik_json_object_get(root, "servers")};
  // An error from `work` returns before the file is replaced, so the callbacks may alter the tree
  // first and find a problem later.
  if (const int error = work(tree)) return error;
  const std::string text = dovrik_rpc_json(root);
  if (tree.exhausted || text.empty()) return ENOMEM;
  if (text.size() > file_max) return EFBIG;
  if (file.replace(text) != 0) return EIO;
  // Reached only after the replacement succeeded, so a refused change marks nothing.
  dovrik_mcp_loader_mark_dirty();
  return 0;
}

// Puts the stored entries before those of each list that `c` has entries for.
int merge_lists(dovrik_arena_t* arena, config_t old, config_t* c) {
  // The merges return 0 or -1, and -1 stands for a lack of memory, so their results can be
  // collected and told as ENOMEM once.
  int rc = 0;
  if (c->include_count)
    rc |= dovrik_mcp_config_merge_patterns(arena, old.include, old.include_count, c->include,
                                           c->include_count, &c->include, &c->include_count);
  if (c->exclude_count)
    rc |= dovrik_mcp_config_merge_patterns(arena, old.exclude, old.exclude_count, c->exclude,
                                           c->exclude_count, &c->exclude, &c->exclude_count);
  // The variables are merged one by one into the stored list, and `c` takes over the result after
  // the loop, which still reads the new ones from `c`.
  for (size_t i = 0; i < c->env_count; i++)
    rc |= dovrik_mcp_config_merge_env(arena, old.env_names, old.env_values, old.env_count,
                                      c->env_names[i], c->env_values[i], &old.env_names,
                                      &old.env_values, &old.env_count);
  if (c->env_count) {
    c->env_names = old.env_names;
    c->env_values = old.env_values;
    c->env_count = old.env_count;
  }
  return rc ? ENOMEM : 0;
}

}  // namespace

int dovrik_mcp_config_add(const config_t* record) {
  if (!record || !dovrik_is_set(record->name)) return result_of(EINVAL);
  const dovrik_arena_scope_t arena;
  return result_of(change(arena, [record](tree_t& tree) {
    dovrik_json_t entry = tree_t::empty(DOVRIK_JSON_OBJECT);
    tree.set_text(&entry, "name", record->name);
    // Applied to a loose entry before the tree is searched, so a faulty record gives EINVAL even
    // if its name is taken.
    if (const int error = tree.apply(&entry, *record)) return error;
    if (tree.find(record->name)) return EEXIST;
    // Only usable entries count towards the limit. Others in the file use up no place.
    size_t count = 0;
    for (const dovrik_json_t& other : tree.entries()) count += !!dovrik_mcp_config_name_of(&other);
    if (count >= DOVRIK_MCP_CONFIG_MAX) return ENOMEM;
    tree.push(tree.servers, entry);
    return 0;
  }));
}

int dovrik_mcp_config_remove(const char* name) {
  if (!dovrik_is_set(name)) return result_of(EINVAL);
  const dovrik_arena_scope_t arena;
  return result_of(change(arena, [name](tree_t& tree) {
    const auto all = tree.entries();
    // Compares the name alone, unlike find(), so entries without a command or url go as well, and
    // so do duplicates.
    const auto end = std::remove_if(all.begin(), all.end(), [name](const dovrik_json_t& entry) {
      return dovrik_rpc_string(&entry, "name") == name;
    });
    tree.servers->array.count = uint32_t(end - all.begin());
    // `all` still has the old length, so an end that hasn't moved means that nothing matched.
    return end == all.end() ? ENOENT : 0;
  }));
}

int dovrik_mcp_config_edit(const char* name, const config_t* changes) {
  if (!dovrik_is_set(name) || !changes) return result_of(EINVAL);
  const dovrik_arena_scope_t arena;
  return result_of(change(arena, [&](tree_t& tree) {
    dovrik_json_t* entry = tree.find(name);
    return entry ? tree.apply(entry, *changes) : ENOENT;
  }));
}

int dovrik_mcp_config_extend(dovrik_arena_t* arena, const char* name, const config_t* changes,
                             config_t* merged) {
  if (!dovrik_is_set(name) || !changes) return result_of(EINVAL);
  config_t now;
  const int error = change(arena, [&](tree_t& tree) {
    dovrik_json_t* entry = tree.find(name);
    if (!entry) return ENOENT;
    // Merging works on a copy, so the caller's record stays as it was.
    config_t old, all = *changes;
    if (!dovrik_mcp_config_take(arena, entry, &old)) return E2BIG;  // the rest would be lost
    // `?:` without a middle part yields the merge error, or goes on to apply() when there is none.
    // 16 stored patterns and a new one make 17, which apply() refuses.
    if (const int failure = merge_lists(arena, old, &all) ?: tree.apply(entry, all)) return failure;
    dovrik_mcp_config_take(arena, entry, &now);
    return 0;
  });
  // Copied after the file was written, so a failure leaves *merged alone. It may be the same
  // record as *changes, as it is in the next function.
  if (merged && !error) *merged = now;
  return result_of(error);
}

int dovrik_mcp_config_extend_filter(const char* name, bool include,
                                    std::span<const char* const> patterns, size_t* count) {
  const dovrik_arena_scope_t arena;
  // The other list stays empty and is thus left unchanged. The strings end with the arena here, so
  // nothing but the length is handed out.
  config_t server;
  (include ? server.include : server.exclude) = patterns.data();
  (include ? server.include_count : server.exclude_count) = patterns.size();
  if (dovrik_mcp_config_extend(arena, name, &server, &server) != 0) return -1;
  *count = include ? server.include_count : server.exclude_count;
  return 0;
}
