// packs/vcs/svn_run.h — runs svn without prompts, and tells what it takes a target for.
//
// Behind the last "@" of a target svn reads a revision: "a@1" is the file "a" as it was first. Many
// files have an "@" in their name, so a target is taken for the file of that name where there is
// one, and the "@" that svn wants to see behind it is added here and nowhere else.
#pragma once

#include "packs/vcs/vcs_command.h"

constexpr int dovrik_svn_local_ms = 30000;  // long enough for what asks no server

// What follows "--", "--old=" and "--new=" are targets as the model wrote them. A command that only
// looks can write to .svn alone, and without a context, as for a call that may yet be refused,
// nowhere.
dovrik_vcs_output_t dovrik_svn_run(const dovrik_tool_ctx_t* ctx, dovrik_vcs_words_t words,
                                   int timeout_ms = dovrik_svn_local_ms);

// "^/" is the root of the working copy's repository.
bool dovrik_svn_is_url(const std::string& text);

// The file that svn takes a target for, and the revision of it, "" for none.
std::string dovrik_svn_file_of(const std::string& written);
std::string dovrik_svn_revision_of(const std::string& written);
// The target for a file that is yet to be: it has no revision.
std::string dovrik_svn_target_to_make(const std::string& written);

// The URL that svn's own notes have for the file of exactly that name, or for the folder above one
// that the working copy lacks: there an update looks for it. Else svn's words, or "" where too many
// folders are missing: each costs a run of svn. Asks no server.
std::string dovrik_svn_url_of(std::string file);

// The folder of the working copy that a real path lies in; "" for none.
std::string dovrik_svn_copy_around(std::string path);
