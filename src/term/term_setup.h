// term/term_setup.h — ties the terminal to the process: the hooks of the floors below, and the
// signals of a job.
#pragma once

// Leads notices into the live region and lets waits poll the keys (platform/ui_hooks.h).
void dovrik_term_install_hooks();

// Signals for everything that belongs to the agent: Ctrl-C and SIGTERM end work in good order, and
// Ctrl-Z and Ctrl-\ leave a usable terminal. The tools of the toolbox keep the system's own
// behaviour, as their users expect.
void dovrik_startup_install_signals();
