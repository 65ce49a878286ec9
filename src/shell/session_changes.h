// shell/session_changes.h — tells the user at the end which files of the git work tree differ from
// when the session began. Without git or a work tree nothing happens.
#pragma once

// `sandbox` is the configured mode.
void dovrik_session_change_baseline(int sandbox);
void dovrik_session_change_summary();  // on standard output
