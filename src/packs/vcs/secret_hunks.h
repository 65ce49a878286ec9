// packs/vcs/secret_hunks.h — takes out of what git and svn print the hunks of files that the model
// may not read. A secret that is under version control would else show in every diff.
#pragma once

#include <functional>
#include <string>
#include <string_view>

enum dovrik_hunks_form_t {
  DOVRIK_HUNKS_GIT,        // with the prefixes "a/" and "b/", without colours
  DOVRIK_HUNKS_GIT_GRAPH,  // the same behind the lines of --graph
  DOVRIK_HUNKS_GIT_WORDS,  // --word-diff, whose lines bear no marks
  DOVRIK_HUNKS_SVN,
};

// The output with one line that says so in place of the hunks of each file whose old or new name
// `may_read` refuses. Headers stay: that such a file has changed is no secret.
std::string dovrik_vcs_without_secret_hunks(
    std::string_view output, dovrik_hunks_form_t form,
    const std::function<bool(const std::string& name)>& may_read);
