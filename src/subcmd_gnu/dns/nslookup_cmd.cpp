// nslookup: looks a name up, or takes commands from standard input.
#include <strings.h>

#include <algorithm>
#include <climits>
#include <cstdio>

#include "dns/dns_format.h"
#include "dns/dns_resolver.h"
#include "dns/dns_zonetransfer.h"
#include "subcmd_gnu/command.h"

namespace {

// Looks up one name from the command line, or reads commands from standard input until end of
// input or exit. Both ways share one state object, which holds the question, the resolver options
// and the debug switch, so a setting lasts for all later look-ups. In a conversation, converse
// splits a line into words and obey passes them to set, list, set_server or look_up. Errors there
// are reported and the conversation goes on.
constexpr char usage[] = R"(Usage: dovrik nslookup [-type=TYPE] name [server]
       dovrik nslookup            (interactive mode)

  Non-interactive DNS lookup (nslookup-compatible).
  -type=TYPE   query type (A, AAAA, MX, NS, TXT, SOA, ...)
  name         name to look up (omit for interactive)
  server       resolver to query (default: /etc/resolv.conf)

  Interactive commands: set, server, root, ls, view, help, exit.
)";

constexpr char commands[] = R"(Commands (nslookup-compatible subset):
  NAME              look up NAME with current settings
  set KEY[=VAL]     type, class, port, timeout, retry, recurse,
                    norecurse, debug, nodebug, vc, novc, all
  server NAME       set the default resolver
  lserver NAME      same as server
  root              set server to a root server (use `server`)
  ls [-t TYPE] ZONE list zone via AXFR
  view ZONE         same as ls
  help | ?          this message
  exit | quit       leave
)";

constexpr dovrik_command_t command = {"nslookup", 1};

// Ignores case, so "QUIT" and "Set" work as commands and setting names.
bool is(const std::string& word, const char* name) {
  return strcasecmp(word.c_str(), name) == 0;
}

class dovrik_nslookup_state_t {
 public:
  // These return the exit code.
  int set_type(const char* text);
  int set_server(const char* text);
  int look_up(const std::string& name);

  void print_server();
  void converse();

 private:
  bool obey(const std::vector<std::string>& words);
  void set(const std::string& setting);
  void print_settings();
  void list(std::span<const std::string> words);

  // The type and class stay from one look-up to the next; look_up replaces just the name.
  dovrik_dns_question_t question_;
  dovrik_dns_resolve_opts_t opts_ = {.route = {.timeout_ms = 5000}, .attempts = 2};
  bool debug_ = false;  // show each reply whole
  dovrik_fd_writer_t& out_ = dovrik_command_stdout();
};

int dovrik_nslookup_state_t::set_type(const char* text) {
  return dovrik_dns_type_number(text, &question_.type) == 0
             ? 0
             : command.fail("unknown type '%s'", text);
}

int dovrik_nslookup_state_t::set_server(const char* text) {
  // The new server is stored only after it has parsed, so a bad one leaves the former in force. A
  // port chosen with "set port" takes the place of the 53 given here.
  const auto server = dovrik_socket_address_t::parse(text, 53);
  if (!server) return command.fail("bad server '%s'", text);
  opts_.server = server;
  return 0;
}

void dovrik_nslookup_state_t::print_server() {
  const dovrik_socket_address_t server = opts_.first_server();
  out_.format("Server:\t\t%s\nAddress:\t%s#%u\n\n", server.text().c_str(), server.text().c_str(),
              server.port());
}

int dovrik_nslookup_state_t::look_up(const std::string& name) {
  constexpr std::pair<int, const char*> failures[] = {
      {DOVRIK_ERR_DNS_NXDOMAIN, "can't find name: NXDOMAIN"},
      {DOVRIK_ERR_DNS_TIMEOUT, "query timed out"},
      {DOVRIK_ERR_DNS_POLICY, "network policy denied"}};
  // Sends out what is buffered, such as the server's heading, before a wait that may be long and
  // before messages on standard error.
  out_.flush();
  question_.name = name;
  dovrik_dns_reply_t reply;
  if (const int rc = dovrik_dns_resolve(opts_, question_, &reply)) {
    // A server's error still comes with a reply, and its rcode names the reason. The other
    // failures are matched against the table, with a general message for the rest.
    if (rc == DOVRIK_ERR_DNS_SERVER)
      return command.fail("server reported failure: %s",
                          dovrik_dns_rcode_name(reply.msg.rcode()).c_str());
    for (const auto& [code, text] : failures)
      if (code == rc) return command.fail("%s", text);
    return command.fail("lookup failed");
  }
  const dovrik_dns_msg_t& msg = reply.msg;
  if (debug_) out_.write(dovrik_dns_format_dig(msg, {}));
  // An authoritative reply with answers gets no heading at all.
  if (msg.answers.empty())
    out_.format("*** No answers for %s\n", name.c_str());
  else if (!(msg.flags & DOVRIK_DNS_AA))
    out_.write("Non-authoritative answer:\n");
  for (const dovrik_dns_rr_t& rr : msg.answers) {
    // Address records take the two-line form; a record of another type yields no address and is
    // printed as one line with tabs.
    if (const auto address = dovrik_dns_address_of(msg, rr))
      out_.format("Name:\t%s\nAddress: %s\n", rr.name.c_str(), address->text().c_str());
    else
      out_.format("%s\t%u\t%s\t%s\t%s\n", rr.name.c_str(), rr.ttl,
                  dovrik_dns_class_name(rr.dns_class).c_str(),
                  dovrik_dns_type_name(rr.type).c_str(),
                  dovrik_dns_rdata_to_text(msg, rr, false).c_str());
  }
  return 0;
}

void dovrik_nslookup_state_t::print_settings() {
  out_.format(
      "Default server:  %s\nDefault type:    %s\nDefault class:   %s\nDefault recurse: %s\n"
      "Default vc:      %s\nDefault port:    %u\nDefault timeout: %d seconds\nDefault retry:   "
      "%d\n",
      opts_.server ? opts_.server->text().c_str() : "(resolv.conf)",
      dovrik_dns_type_name(question_.type).c_str(),
      dovrik_dns_class_name(question_.dns_class).c_str(),
      opts_.flags & DOVRIK_DNS_RD ? "yes" : "no",
      opts_.route.transport == DOVRIK_DNS_TCP ? "yes" : "no", opts_.first_server().port(),
      opts_.route.timeout_ms / 1000, opts_.attempts);
}

void dovrik_nslookup_state_t::set(const std::string& setting) {
  // "type=MX" gives the key "type" and the value "MX". For "all" there is no "=", so the key is
  // the whole word, and min holds the value at index 3, the terminating zero, instead of one past
  // it.
  const std::string key = setting.substr(0, setting.find('='));
  const char* value = setting.c_str() + std::min(key.size() + 1, setting.size());
  int64_t number = 0;
  // Parsed once for port, timeout and retry. If the text is no number, those branches do not match
  // and the setting is reported as unknown.
  const bool numeric = dovrik_command_parse_number(value, 0, INT_MAX, &number);
  // The class branch does its work inside the condition: a valid class is stored, the condition is
  // false and the chain runs on. The last test excludes "class" so that this success is not
  // reported as an unknown option. Out-of-range values are pulled in, not refused: a timeout of 0
  // becomes 1 second and 600 becomes 60.
  if (is(key, "type") || is(key, "querytype"))
    set_type(value);
  else if (is(key, "class") && dovrik_dns_class_number(value, &question_.dns_class) != 0)
    command.say("unknown class '%s'", value);
  else if (is(key, "port") && numeric)
    opts_.port = uint16_t(std::min<int64_t>(number, UINT16_MAX));
  else if (is(key, "timeout") && numeric)
    opts_.route.timeout_ms = 1000 * int(std::clamp<int64_t>(number, 1, 60));
  else if (is(key, "retry") && numeric)
    opts_.attempts = int(number);
  else if (is(key, "recurse") || is(key, "norecurse"))
    opts_.flags = is(key, "recurse") ? DOVRIK_DNS_RD : 0;
  else if (is(key, "vc") || is(key, "novc"))
    opts_.route.transport = is(key, "vc") ? DOVRIK_DNS_TCP : DOVRIK_DNS_UDP_THEN_TCP;
  else if (is(key, "debug") || is(key, "nodebug"))
    debug_ = is(key, "debug");
  else if (is(key, "all"))
    print_settings();
  else if (!is(key, "class"))
    command.say("unknown set option '%s'", key.c_str());
}

void dovrik_nslookup_state_t::list(std::span<const std::string> words) {
  const bool filtered = !words.empty() && words[0] == "-t";
  // "-t TYPE ZONE" needs three words and a bare zone needs one, so the indexes used below exist.
  if (words.size() < (filtered ? 3 : 1)) return void(fputs("usage: ls [-t TYPE] ZONE\n", stderr));
  if (!opts_.server) return command.say("ls requires a server (use `server ADDR`)");
  constexpr uint16_t any = 255;
  uint16_t type = any;
  if (filtered) dovrik_dns_type_number(words[1].c_str(), &type);
  const std::string& zone = words[filtered ? 2 : 0];
  bool printed = false;
  // The server sends the whole zone and the type is filtered here: "ls -t a test" drops the SOA
  // records around the address. Returning the output's error ends the transfer when nothing more
  // can be written.
  const auto print = [&](const dovrik_dns_msg_t& msg) {
    for (const dovrik_dns_rr_t& rr : msg.answers)
      if (type == any || rr.type == type)
        out_.write(dovrik_dns_rr_to_string(msg, rr, false, false)), printed = true;
    return out_.error();
  };
  if (dovrik_dns_axfr(opts_.first_server(), opts_.route, zone, print) != 0)
    command.say("zone transfer failed");
  else if (!printed)
    fprintf(stderr, "*** Can't list %s: transfer empty\n", zone.c_str());
}

// False at the end of the conversation.
bool dovrik_nslookup_state_t::obey(const std::vector<std::string>& words) {
  // The caller must pass at least one word; rest is then valid and may be empty.
  const std::string& verb = words[0];
  const std::span<const std::string> rest(words.data() + 1, words.size() - 1);
  if (is(verb, "exit") || is(verb, "quit") || is(verb, "^D")) return false;
  if (is(verb, "help") || is(verb, "?")) {
    out_.write(commands);
  } else if (is(verb, "server") || is(verb, "lserver")) {
    set_server(rest.empty() ? "" : rest[0].c_str());
    // Printed after a failure too, which shows the server still in use.
    print_server();
  } else if (is(verb, "root")) {
    opts_.server = dovrik_dns_root_hints()[0];
    print_server();
  } else if (is(verb, "set")) {
    for (const std::string& setting : rest) set(setting);
  } else if (is(verb, "ls") || is(verb, "view")) {
    list(rest);
  } else {
    // Whatever is not a command is taken for a name, and its failure code is dropped so that the
    // conversation goes on.
    look_up(verb);
  }
  return true;
}

void dovrik_nslookup_state_t::converse() {
  for (char line[1024];;) {
    out_.write("> ");
    // The prompt has no newline and is buffered, so it is flushed before waiting for input. A
    // failed flush or the end of input ends the loop.
    if (out_.flush() != 0 || !fgets(line, sizeof line, stdin)) return;
    std::vector<std::string> words;
    // strtok_r takes its starting point from rest when its first argument is null, so the loop
    // needs no special first call. The words are copied into strings, and a blank line yields none
    // and just brings a new prompt.
    char* rest = line;
    while (const char* word = strtok_r(nullptr, " \t\r\n", &rest)) words.push_back(word);
    if (!words.empty() && !obey(words)) return;
  }
}

// Its options have one dash and a whole word, which is no business of the option scanner.
int dovrik_cmd_nslookup_main(const dovrik_cli_options_t*, int argc, char** argv, int index) {
  dovrik_nslookup_state_t state;
  std::vector<const char*> operands;
  // Types are applied as they are met, while names wait, so "-type=" may also follow the name.
  for (const char* word : std::span(argv + index + 1, argv + argc)) {
    const std::string_view text = word;
    if (text == "-h" || text == "--help") return command.help(usage, argv[0]);
    if (!text.starts_with('-'))
      operands.push_back(word);
    else if (!text.starts_with("-type="))
      return command.fail("unknown option '%s'", word);
    else if (const int code = state.set_type(word + strlen("-type=")))
      return code;
  }
  // The second operand is the server and must be set before print_server shows it and look_up asks
  // it.
  if (const int code = operands.size() > 1 ? state.set_server(operands[1]) : 0) return code;
  state.print_server();
  if (!operands.empty()) return command.finish(state.look_up(operands[0]));
  state.converse();
  // Look-ups that failed during the conversation do not change the exit code.
  return command.finish(0);
}

}  // namespace

DOVRIK_SUBCMD(nslookup) = {.name = "nslookup", .help = usage, .main = dovrik_cmd_nslookup_main};
