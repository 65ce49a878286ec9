// /start-web, /stop-web, /clear-web and /webmirror-status: the conversation in a browser.
#include <poll.h>
#include <unistd.h>

#include <cinttypes>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/split.h"
#include "platform/signals.h"
#include "platform/sysinfo.h"
#include "shell/footer.h"
#include "shell/mirror/webmirror.h"
#include "shell/repl_state.h"
#include "shell/setup/setup_input.h"
#include "shell/slash.h"
#include "term/output.h"
#include "term/terminal.h"

namespace {

// Starts, reports on and stops a web server that mirrors this session to browsers. A start gathers
// credentials, launches the mirror and only then publishes it in g_mirror, whose being non-null is
// what the other commands take as running. After that the mirror is wired into the session's
// input, the footer and the standard streams. Stopping undoes these links before the mirror is
// freed, so nothing is left pointing at it.
constexpr int min_password = 4;

// Owned here: set after a successful launch, freed and set back to null in
// dovrik_slash_webmirror_stop.
dovrik_webmirror_t* g_mirror;
// Kept between starts only until forgotten. A non-empty password is the sign that credentials are
// at hand.
std::string g_user, g_password;

void forget_credentials() {
  for (std::string* text : {&g_user, &g_password}) {
    // clear() alone only resets the length and leaves the characters in memory. explicit_bzero is
    // used because a plain memset before it could be optimised away.
    explicit_bzero(text->data(), text->size());
    text->clear();
  }
}

// Unset and blank variables both come back as an empty string, so callers need just one test.
std::string variable(const char* name) {
  const char* value = getenv(name);
  return std::string(dovrik_trimmed(value ? value : "", " \t\n\v\f\r"));
}

// Returns false so that a caller can print the reason and fail in one statement.
bool refuse(const std::string& why) {
  dovrik_out_puts(stderr, (why + "\n").c_str());
  return false;
}

bool credentials_from_environment() {
  // The user name stays in g_user even if no password is found, and the prompt then asks only for
  // the password.
  if ((g_user = variable("DOVRIK_WEB_USER")).empty()) return false;
  const std::string other = variable("DOVRIK_WEB_PASS_ENV");
  g_password = variable("DOVRIK_WEB_PASS");
  // DOVRIK_WEB_PASS comes first. Failing that, the variable named by the other one is read:
  // DOVRIK_WEB_PASS_ENV=MY_PASS takes the value of MY_PASS. The message names the variable, not
  // its content.
  if (g_password.empty() && !other.empty() && (g_password = variable(other.c_str())).empty())
    refuse("DOVRIK_WEB_PASS_ENV=" + other + " but " + other + " is unset or blank.");
  return !g_password.empty();
}

bool ask_for_credentials() {
  // Without a terminal there is nobody to ask, so the start is refused with a hint at the
  // variables.
  if (!isatty(STDIN_FILENO))
    return refuse(
        "/start-web: no credentials configured. Set DOVRIK_WEB_USER and DOVRIK_WEB_PASS (or run "
        "from a TTY for an interactive prompt).");
  dovrik_out_puts(stdout,
                  "Set HTTP Basic Auth credentials for this live mirror.\n"
                  "  (stored in REPL session memory until /stop-web or /clear-web)\n");
  if (g_user.empty() && !dovrik_setup_read_line("  User: ", &g_user, 64, true, -1)) return false;
  if (g_user.empty()) return refuse("  Empty or whitespace-only user — cancelled.");
  if (!dovrik_setup_read_line("  Password: ", &g_password, 128, false, -1)) return false;
  if (g_password.empty()) return refuse("  Empty or whitespace-only password — cancelled.");
  // The length is counted in bytes, so "abc" is refused and "abcd" accepted.
  return g_password.size() >= min_password ||
         refuse("  Password must be at least " + std::to_string(min_password) +
                " characters — cancelled.");
}

bool dovrik_slash_webmirror_credentials() {
  // Tried in this order: what is already held, the environment, then the user. Each is asked only
  // if the one before gave nothing.
  if (!g_password.empty() || credentials_from_environment() || ask_for_credentials()) return true;
  // A cancelled prompt may leave a user name or a short password behind. Kept, a short password
  // would pass the first test above next time.
  forget_credentials();
  return false;
}

void warn(const char* text, bool coloured = true) {
  if (coloured) {
    dovrik_style_puts(stdout, DOVRIK_STYLE_YELLOW, text);
  } else {
    dovrik_out_puts(stdout, text);
  }
}

void print_addresses() {
  char host[256];
  // Asked of the mirror and not taken from the command, because a start with port 0 learns the
  // real number only here.
  const unsigned port = dovrik_webmirror_port(g_mirror);
  dovrik_out_printf(stdout, "  Local : http://127.0.0.1:%u/\n  Remote: http://%s:%u/\n", port,
                    dovrik_platform_hostname(host, sizeof host) > 0 ? host : "<host>", port);
}

// Null, or why it does not run.
const char* launch(dovrik_webmirror_t* mirror, int port) {
  if (!mirror) return "Failed to allocate web mirror.";
  // Credentials go in before the start, so the server never listens without them. If they are
  // refused, the held ones are dropped and the next start gathers new ones.
  if (dovrik_webmirror_set_credentials(mirror, g_user, g_password) != 0) {
    forget_credentials();
    return "Failed to install credentials (length overflow?).";
  }
  // Set before the start, so that it is in place when the first page connects.
  dovrik_webmirror_set_interrupt_cb(mirror, [] { dovrik_signals_interrupt_main(); });
  // Port 0 lets the system pick a free one.
  if (dovrik_webmirror_start(mirror, "0.0.0.0", port) == 0) return nullptr;
  return "Failed to start web mirror (port in use?).";
}

void dovrik_slash_webmirror_start(int port) {
  if (!dovrik_slash_webmirror_credentials()) return;
  dovrik_webmirror_t* mirror = dovrik_webmirror_alloc();
  // launch does not free the mirror when it fails, so that happens here, and g_mirror stays null.
  if (const char* why = launch(mirror, port)) return refuse(why), dovrik_webmirror_free(mirror);
  g_mirror = mirror;
  // From now on pickers and prompts that are given the extra descriptor also take input from the
  // browser.
  dovrik_repl_set_extra_fd(dovrik_webmirror_input_fd(mirror));
  // The callbacks read g_mirror at the time of the call, so the footer must be detached before
  // that is set to null.
  const dovrik_footer_web_t indicator = {
      [](void*) { return dovrik_webmirror_is_running(g_mirror); },
      [](void*) { return dovrik_webmirror_port(g_mirror); },
      [](void*) { return dovrik_webmirror_client_count(g_mirror); }, mirror};
  dovrik_footer_set_webmirror(&indicator);
  // Comes before the screen is cleared and the warning printed, so that the page receives both.
  dovrik_webmirror_tee_stdio(mirror);
  // Page and terminal begin from the same picture.
  dovrik_term_clear_screen(stdout);
  dovrik_footer_refresh();
  warn("\n⚠  SECURITY — live mirror is exposed on ALL network interfaces.");
  dovrik_out_printf(
      stdout,
      "\n  • HTTP Basic Auth is the only protection.  Choose a strong password and rotate with "
      "/clear-web.\n"
      "  • The wire is plaintext.  A same-LAN packet sniffer can capture credentials.\n"
      "  • This session can run bash, edit files, and answer permission gates over the network.\n"
      "  • Untrusted network?  Tunnel over SSH and keep dovrik bound to loopback on the remote "
      "side:\n"
      "        ssh -L 8080:127.0.0.1:PORT user@host\n"
      "    The mirror itself always listens on all interfaces: a firewall there must close its "
      "port "
      "to others.\n"
      "  • Stop the mirror when you are done:  /stop-web\n\n"
      "Live mirror started on port %u (bound to all interfaces).\n",
      dovrik_webmirror_port(mirror));
  print_addresses();
}

int dovrik_slash_cmd_start_web(const char* args, void*) {
  // Text without a number gives 0, and so does a port outside 1 to 65535 in the next line: 8080 is
  // used as it is, 70000 becomes 0 and the system picks.
  const long port = strtol(args, nullptr, 10);
  // When a mirror already runs, the port given is ignored and the present addresses are printed
  // again.
  if (!g_mirror) return dovrik_slash_webmirror_start(port >= 1 && port <= 65535 ? int(port) : 0), 0;
  warn("⚠  Mirror is still exposed on ALL interfaces — Basic Auth is the only protection.\n");
  dovrik_out_printf(stdout, "Live mirror already running on port %u (bound to all interfaces).\n",
                    dovrik_webmirror_port(g_mirror));
  print_addresses();
  dovrik_out_puts(stdout, "  /stop-web to tear it down.\n");
  return 0;
}

int dovrik_slash_cmd_stop_web(const char*, void*) {
  // Chosen before the stop, which sets g_mirror to null. The stop is called either way, since it
  // also forgets the credentials.
  const char* text = g_mirror ? "Live mirror stopped.\n" : "Live mirror is not running.\n";
  dovrik_slash_webmirror_stop();
  dovrik_out_puts(stdout, text);
  return 0;
}

int dovrik_slash_cmd_clear_web(const char*, void*) {
  forget_credentials();
  dovrik_out_puts(stdout, "Web-mirror credentials cleared. Next /start-web will prompt.\n");
  return 0;
}

int dovrik_slash_webmirror_status(const char*, void*) {
  dovrik_out_puts(stdout, g_mirror ? "Web mirror status:\n"
                                   : "Web mirror is not running.  Use /start-web to start it.\n");
  if (!g_mirror) return 0;
  // Read once, so that the number printed and the colour of the warning agree.
  const unsigned viewers = dovrik_webmirror_client_count(g_mirror);
  print_addresses();
  dovrik_out_printf(stdout, "  Viewers: %u\n  Lag jumps (dropped frames): %" PRIu64 "\n", viewers,
                    dovrik_webmirror_overrun_count(g_mirror));
  // Coloured only while someone is watching; the text is the same either way.
  warn("\n⚠  Mirror is exposed on ALL interfaces — Basic Auth is the only protection.\n",
       viewers > 0);
  return 0;
}

}  // namespace

// The order matters: the farewell goes out while the pages are still connected, the streams are
// released before the server stops, and the input descriptor and the footer are detached before
// the mirror they refer to is freed. Calling it without a mirror only forgets the credentials.
void dovrik_slash_webmirror_stop() {
  forget_credentials();
  if (!g_mirror) return;
  dovrik_webmirror_announce_shutdown(g_mirror, "dovrik session ended.  You can close this tab.");
  dovrik_webmirror_untee_stdio(g_mirror);
  // poll without descriptors is just a pause, of at most 200 ms, and is skipped when nobody is
  // connected.
  if (dovrik_webmirror_client_count(g_mirror)) poll(nullptr, 0, 200);  // for the pages to get it
  dovrik_webmirror_stop(g_mirror);
  dovrik_repl_set_extra_fd(-1);
  dovrik_footer_set_webmirror(nullptr);
  dovrik_webmirror_free(g_mirror);
  g_mirror = nullptr;
}

DOVRIK_SLASH(start_web) = {.name = "start-web",
                           .synopsis = "[port]",
                           .description = "Mirror this REPL session to a browser",
                           .help = R"(Mirror this REPL session to a browser.

  /start-web            On a port that the system picks
  /start-web <port>     On this one

The browser can also type.  It is plain HTTP on all network interfaces,
behind a user and a password.  They are asked for, or come from
DOVRIK_WEB_USER with DOVRIK_WEB_PASS or with the variable that
DOVRIK_WEB_PASS_ENV names.)",
                           .handler = dovrik_slash_cmd_start_web};

DOVRIK_SLASH(stop_web) = {.name = "stop-web",
                          .description = "Stop the browser session mirror",
                          .help = R"(Stop the browser session mirror.

  /stop-web             Close its port, forget its user and password)",
                          .handler = dovrik_slash_cmd_stop_web};

DOVRIK_SLASH(clear_web) = {.name = "clear-web",
                           .description = "Forget cached web-mirror Basic Auth credentials",
                           .help = R"(Forget cached web-mirror Basic Auth credentials.

  /clear-web            Have the next /start-web ask again

A running mirror keeps those it began with.)",
                           .handler = dovrik_slash_cmd_clear_web};

DOVRIK_SLASH(webmirror_status) = {
    .name = "webmirror-status",
    .description = "Show browser-mirror port, viewers, and lag",
    .help = R"(Show the live browser-mirror status for the current session.

  /webmirror-status     Addresses, viewers, and how often one fell behind)",
    .handler = dovrik_slash_webmirror_status};
