// tools/permission/secret_places.h — which files hold credentials, under whatever name.
//
// People keep ~/.ssh or ~/.netrc as links into a folder of dotfiles. What such a link leads to is
// as secret as its name.
#pragma once

#include <string>

// By the name alone.
bool dovrik_secret_is_credential(const char* path);        // neither read nor written
bool dovrik_secret_is_write_credential(const char* path);  // those, and what may only be read
bool dovrik_secret_is_unreadable(const char* path);        // credentials and their folders

// The name that a normalised path has in the home folder when it lies behind a secret place that is
// a link, or is the configuration file; "" when it has none.
std::string dovrik_secret_other_name(const char* real);

// The links are looked up for every question, but only once while one of these lives: a search may
// ask about each file of a large tree.
class dovrik_secret_snapshot_t {
 public:
  dovrik_secret_snapshot_t();
  ~dovrik_secret_snapshot_t();
  dovrik_secret_snapshot_t(const dovrik_secret_snapshot_t&) = delete;
  dovrik_secret_snapshot_t& operator=(const dovrik_secret_snapshot_t&) = delete;
};
