// shell/repl_endpoint.h — to whom the running conversation talks. Its configuration record alone
// says so; config/config_endpoint.h tells how it came to that.
#pragma once

// After every change of the record that concerns the endpoint: builds the API settings again, asks
// for the model's capabilities in the background and brings limits and footer up to date.
void dovrik_slash_endpoint_refresh();

// Reads the active provider's section and the plain key again, which the user may have mended. The
// model stays, and so does an address that has answered: another window may have saved its own.
void dovrik_slash_endpoint_reread();

// Gives the conversation the window of the model and the configured size of a token.
void dovrik_slash_refresh_model_limits();
