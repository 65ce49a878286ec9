/*
 * Reads resolv.conf and the hosts file through one splitter, for_each_line, which passes the words
 * of a line to a callback. The loader gathers servers, search domains and options, and
 * dovrik_dns_search_names later turns the domains and ndots into an ordered list of names. The
 * words point into a buffer that the next line overwrites, so a callback must copy what it keeps.
 */
#include "platform/resolv_conf.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <span>

#include "base/env.h"
#include "platform/fileio.h"

namespace {

constexpr size_t max_servers = 8, max_search = 6;
constexpr uint16_t dns_port = 53;

// A variable that is set but empty counts as unset.
const char* path_of(const char* variable, const char* fallback) {
  const char* path = dovrik_env_get(variable);
  return path && *path ? path : fallback;
}

// Both files are lines of words, with comments from "#" on.
template <class Fn>
void for_each_line(const char* path, Fn fn) {
  const dovrik_file_ptr_t file(fopen(path, "re"));
  if (!file) return;
  char* line = nullptr;
  size_t cap = 0;
  std::vector<char*> words;
  while (getline(&line, &cap, file.get()) >= 0) {
    line[strcspn(line, "#")] = 0;
    words.clear();
    char* rest;
    for (char* word = strtok_r(line, " \t\r\n", &rest); word;
         word = strtok_r(nullptr, " \t\r\n", &rest))
      words.push_back(word);
    if (!words.empty()) fn(words);
  }
  // getline reuses and grows one buffer for all lines, so it is freed once, after the loop.
  free(line);
}

void apply_option(std::string_view word, dovrik_dns_resolv_conf_t* s) {
  const struct {
    std::string_view name;
    int *value, low, high, unit;
  } options[] = {{"ndots:", &s->ndots, 0, 15, 1},
                 {"timeout:", &s->timeout_ms, 1, 60, 1000},
                 {"attempts:", &s->attempts, 1, 10, 1}};
  // Values are clamped before they are scaled: "timeout:90" becomes 60 and then 60000 ms,
  // "attempts:0" becomes 1. atoi needs the terminating zero, which the words from strtok_r have.
  for (const auto& option : options)
    if (word.starts_with(option.name))
      *option.value =
          std::clamp(atoi(word.data() + option.name.size()), option.low, option.high) * option.unit;
}

}  // namespace

dovrik_dns_resolv_conf_t dovrik_dns_resolvconf_load(const char* path) {
  dovrik_dns_resolv_conf_t conf;
  const auto add_server = [&](const char* text) {
    const auto server = dovrik_socket_address_t::parse(text, dns_port);
    if (server && conf.servers.size() < max_servers) conf.servers.push_back(*server);
  };
  if (!path) path = path_of("DOVRIK_DNS_RESOLV_CONF", "/etc/resolv.conf");
  for_each_line(path, [&](const std::vector<char*>& words) {
    const std::string_view keyword = words[0];
    const std::span values(words.data() + 1, words.size() - 1);
    if (keyword == "nameserver" && !values.empty()) add_server(values[0]);
    for (const char* value : values) {
      // Several search and domain lines add up; what goes beyond the sixth domain is dropped.
      if ((keyword == "search" || keyword == "domain") && conf.search.size() < max_search)
        conf.search.push_back(value);
      if (keyword == "options") apply_option(value, &conf);
    }
  });
  if (conf.servers.empty()) add_server("127.0.0.1");
  return conf;
}

std::vector<std::string> dovrik_dns_search_names(const dovrik_dns_resolv_conf_t& conf,
                                                 const std::string& name) {
  if (name.ends_with('.')) return {name};
  std::vector<std::string> names;
  for (const std::string& domain : conf.search)
    if (domain != ".") names.push_back(name + "." + domain);  // "search ." stands for none
  // With ndots 1, "host" has no dot and is tried after its completed forms, while "a.b" is tried
  // as it stands first.
  const bool is_short = std::count(name.begin(), name.end(), '.') < conf.ndots;
  names.insert(is_short ? names.end() : names.begin(), name);
  return names;
}

std::vector<dovrik_socket_address_t> dovrik_dns_hosts_find(const char* name) {
  std::vector<dovrik_socket_address_t> found;
  for_each_line(path_of("DOVRIK_DNS_HOSTS", "/etc/hosts"), [&](const std::vector<char*>& words) {
    // The first word is the address, so the names start at the second. Case does not matter, and a
    // name on several lines collects all their addresses.
    const bool named = std::any_of(words.begin() + 1, words.end(),
                                   [&](const char* word) { return strcasecmp(word, name) == 0; });
    if (!named) return;
    if (const auto address = dovrik_socket_address_t::parse(words[0], 0)) found.push_back(*address);
  });
  return found;
}
