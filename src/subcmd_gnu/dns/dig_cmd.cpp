// dig: asks name servers and shows their replies whole.
#include <strings.h>

#include <algorithm>
#include <climits>
#include <csignal>

#include "dns/dns_format.h"
#include "dns/dns_resolver.h"
#include "dns/dns_zonetransfer.h"
#include "subcmd_gnu/command.h"

namespace {

// Turns a dig command line into one request_t and prints what the servers answer. The main
// function feeds each scanned word to take, which fills the request or returns an exit code that
// ends the run. Only when all words are read are the name, the query type and the TLS port
// settled, since options may come in any order. The request then goes to transfer, trace or query,
// and the last two share print.
constexpr char usage[] =
    R"(Usage: dovrik dig [@server] [name] [-t type] [-c class] [-p port] [-x addr] [+opt ...]

  -t TYPE       query type (A, AAAA, MX, NS, TXT, SOA, ...)
  -c CLASS      query class (IN, CH, HS, ANY)
  -p PORT       server port (default 53)
  -x ADDR       reverse lookup of IP address
  +short        short output (rdata only)
  +[no]answer, +[no]authority, +[no]additional, +[no]question,
    +[no]comments, +[no]stats, +[no]all
  +multiline    multi-line record presentation
  +identify     annotate responding server (with +short)
  +tcp / +ignore  force TCP / ignore truncation
  +tls / +tlsverify  DNS-over-TLS / verify TLS certificate
  +[no]recurse, +aa, +ad, +cd
  +search, +ndots=N, +domain=NAME
  +time=N, +tries=N
  +unknownformat
)";

constexpr dovrik_command_t command = {"dig", 1};
// Lies outside the exit codes: 0 has to mean "stop now, successfully", as after -h.
constexpr int go_on = -1;

// An empty name leaves an option with its letter alone, and that letter is the id that take
// switches on.
constexpr dovrik_option_t options[] = {
    {"help", 'h'},
    {"", 't', DOVRIK_OPTION_REQUIRED},
    {"", 'c', DOVRIK_OPTION_REQUIRED},
    {"", 'p', DOVRIK_OPTION_REQUIRED},
    {"", 'x', DOVRIK_OPTION_REQUIRED},
};

// Everything the command line can set. It is filled in while scanning and passed as const
// afterwards; trace makes a copy when it needs another question.
struct request_t {
  dovrik_dns_question_t question;
  uint32_t serial = 0;  // for IXFR
  dovrik_dns_resolve_opts_t opts;
  dovrik_dns_display_t display;
  bool brief = false, identify = false, trace = false, nssearch = false;
  bool reverse = false;
  int operands = 0;
};

// ---- The command line

bool set_switch(std::string_view name, bool on, request_t* r) {
  dovrik_dns_display_t& d = r->display;
  dovrik_dns_resolve_opts_t& o = r->opts;
  // The table points into this request, so it is built anew on each call. Words found here need no
  // code of their own.
  const std::pair<std::string_view, bool*> switches[] = {
      {"comments", &d.comments},      {"question", &d.question},
      {"answer", &d.answer},          {"authority", &d.authority},
      {"additional", &d.additional},  {"stats", &d.stats},
      {"multiline", &d.multiline},    {"unknownformat", &d.unknownformat},
      {"short", &r->brief},           {"identify", &r->identify},
      {"trace", &r->trace},           {"nssearch", &r->nssearch},
      {"ignore", &o.route.ignore_tc}, {"tlsverify", &o.route.verify_tls},
      {"search", &o.use_search},      {"edns", &o.edns.enabled},
      {"do", &o.edns.do_bit},         {"nsid", &o.edns.nsid},
  };
  constexpr std::pair<std::string_view, uint16_t> flags[] = {{"recurse", DOVRIK_DNS_RD},
                                                             {"aa", DOVRIK_DNS_AA},
                                                             {"ad", DOVRIK_DNS_AD},
                                                             {"cd", DOVRIK_DNS_CD}};
  if (on && name == "short") d.comments = false;
  // Both are carried by EDNS, so asking for either switches EDNS on. Their "no" forms leave it as
  // it is.
  if (on && (name == "do" || name == "nsid")) o.edns.enabled = true;
  for (const auto& [word, value] : switches)
    if (name == word) return *value = on, true;
  for (const auto& [word, bit] : flags)
    if (name == word) return o.flags = on ? o.flags | bit : o.flags & ~bit, true;
  // Options act from left to right, so "+noall +answer" clears six sections and then brings one
  // back, while "+answer +noall" shows none. Formatting switches such as multiline are not
  // touched. Both +notcp and +notls return to UDP with TCP as the fallback.
  if (name == "all")
    d.comments = d.question = d.answer = d.authority = d.additional = d.stats = on;
  else if (name == "tcp" || name == "tls")
    o.route.transport = !on             ? DOVRIK_DNS_UDP_THEN_TCP
                        : name == "tcp" ? DOVRIK_DNS_TCP
                                        : DOVRIK_DNS_TLS;
  else
    return false;
  return true;
}

// Accepts 0 to max and leaves *out alone on failure. The caller picks max so that number * unit
// still fits T: for +time it is INT_MAX / 1000 = 2147483 seconds, which gives 2147483000 ms, just
// below INT_MAX.
template <class T>
bool read_number(const char* text, int64_t max, T* out, int unit = 1) {
  int64_t number;
  return dovrik_command_parse_number(text, 0, max, &number) && (*out = T(number * unit), true);
}

bool set_subnet(const std::string& text, dovrik_dns_edns_opts_t* edns) {
  const size_t slash = text.find('/');
  const auto address = dovrik_socket_address_t::parse(text.substr(0, slash).c_str(), 0);
  if (slash == text.npos || !address) return false;
  edns->enabled = true;
  edns->subnet = address->bytes();
  return read_number(text.c_str() + slash + 1, 128, &edns->source_prefix);
}

bool set_value(std::string_view name, const char* value, dovrik_dns_resolve_opts_t* o) {
  if (name == "ndots") return read_number(value, 15, &o->conf.ndots);
  if (name == "time") return read_number(value, INT_MAX / 1000, &o->route.timeout_ms, 1000);
  if (name == "tries" || name == "retry") return read_number(value, INT_MAX, &o->attempts);
  if (name == "port") return read_number(value, UINT16_MAX, &o->port);
  if (name == "bufsize") return o->edns.enabled = read_number(value, UINT16_MAX, &o->edns.udp_size);
  if (name == "subnet") return set_subnet(value, &o->edns);
  // The comma runs both assignments and returns the second, so an empty domain yields false and is
  // reported as an invalid option.
  if (name == "domain") return o->conf.search = {value}, o->use_search = *value != '\0';
  return false;
}

// "time=5" splits into the name "time" and the value "5". A word without a value is a switch, and
// "noall" becomes "all" turned off. No switch name itself begins with "no", so the prefix is never
// ambiguous.
bool set_plus_option(const char* text, request_t* r) {
  const std::string_view name(text, strcspn(text, "=:"));
  if (text[name.size()]) return set_value(name, text + name.size() + 1, &r->opts);
  return name.starts_with("no") ? set_switch(name.substr(2), false, r) : set_switch(name, true, r);
}

int set_type(const char* text, request_t* r) {
  // "IXFR=7" sets both the type and the serial to start from. If the number is bad, the whole word
  // goes on to the type lookup.
  if (strncasecmp(text, "IXFR=", 5) == 0 && read_number(text + 5, UINT32_MAX, &r->serial))
    r->question.type = DOVRIK_DNS_IXFR;
  else if (dovrik_dns_type_number(text, &r->question.type) != 0)
    return command.fail("unknown type '%s'", text);
  return go_on;
}

int set_class(const char* text, request_t* r) {
  if (dovrik_dns_class_number(text, &r->question.dns_class) == 0) return go_on;
  return command.fail("unknown class '%s'", text);
}

int take_operand(const char* word, request_t* r) {
  if (*word == '+')
    return set_plus_option(word + 1, r) ? go_on : command.fail("invalid option '%s'", word);
  if (*word == '@') {
    r->opts.server = dovrik_socket_address_t::parse(word + 1, 53);
    return r->opts.server ? go_on : command.fail("bad server '%s'", word);
  }
  // Words with + or @ have returned above and are not counted, so they may stand anywhere among
  // name, type and class. After -x the first plain word still uses up the name's place but does
  // not replace the reverse name.
  switch (r->operands++) {
    case 0:
      if (!r->reverse) r->question.name = word;
      return go_on;
    case 1:
      return set_type(word, r);
    case 2:
      return set_class(word, r);
    default:
      return command.fail("unexpected argument '%s'", word);
  }
}

int take(const dovrik_option_item_t& item, const char* program, request_t* r) {
  switch (item.id) {
    case DOVRIK_OPTION_OPERAND:
      return take_operand(item.value, r);
    case 'h':
      return command.help(usage, program);
    case 't':
      return set_type(item.value, r);
    case 'c':
      return set_class(item.value, r);
    case 'p':
      if (read_number(item.value, UINT16_MAX, &r->opts.port)) return go_on;
      return command.fail("invalid port '%s'", item.value);
    case 'x':
      r->question.name = dovrik_dns_reverse_name(item.value);
      r->reverse = !r->question.name.empty();
      return r->reverse ? go_on : command.fail("invalid IP for -x '%s'", item.value);
    default:
      return command.fail("unexpected argument '%s'", item.word);
  }
}

// ---- Asking

int print(const dovrik_dns_reply_t& reply, const request_t& r) {
  // A copy, because server and time belong to this one reply while the request is const and may
  // print several.
  dovrik_dns_display_t display = r.display;
  display.server = reply.server->text() + "#" + std::to_string(reply.server->port());
  display.query_time_ms = reply.query_time_ms;
  std::string text =
      r.brief ? dovrik_dns_format_short(reply.msg) : dovrik_dns_format_dig(reply.msg, display);
  const std::string source = " from server " + reply.server->text() + " in " +
                             std::to_string(reply.query_time_ms) + " ms.";
  for (size_t at = 0; r.brief && r.identify && (at = text.find('\n', at)) != text.npos;
       at += source.size() + 1)
    text.insert(at, source);
  dovrik_command_stdout().write(text);
  return dovrik_command_stdout().flush();
}

int fail(int rc, const char* otherwise) {
  return command.fail("%s", rc == DOVRIK_ERR_DNS_POLICY ? "network policy denied" : otherwise);
}

int query(const request_t& r) {
  dovrik_dns_reply_t reply;
  switch (const int rc = dovrik_dns_resolve(r.opts, r.question, &reply)) {
    case 0:
      // The result of print is dropped here, since a failed write is reported by command.finish in
      // the main function. trace uses the same result to stop early.
      return print(reply, r), 0;
    case DOVRIK_ERR_DNS_NXDOMAIN:
      // A name that does not exist is an answer, so there is a message but the exit code stays 0.
      return command.say("name does not exist (NXDOMAIN)"), 0;
    case DOVRIK_ERR_DNS_SERVER:
      return command.fail("server returned an error: %s",
                          dovrik_dns_rcode_name(reply.msg.rcode()).c_str());
    case DOVRIK_ERR_DNS_TIMEOUT:
      return fail(rc, "query timed out");
    case DOVRIK_ERR_DNS_TRUNCATED:
      return fail(rc, "response truncated");
    case DOVRIK_ERR_DNS_IO:
      return fail(rc, r.opts.route.transport == DOVRIK_DNS_TLS ? "DoT query failed"
                                                               : "network I/O failure");
    default:
      return fail(rc, "lookup failed");
  }
}

int trace(const request_t& r) {
  dovrik_dns_reply_t last;
  if (const int rc = dovrik_dns_resolve_iterative(
          r.opts, r.question, &last,
          [&](const dovrik_dns_reply_t& step) { return print(step, r); }))
    return fail(rc, "trace failed");
  int code = 0;
  for (const dovrik_dns_rr_t& rr : last.msg.authority) {
    if (!r.nssearch || rr.type != DOVRIK_DNS_NS) continue;
    request_t about_server = r;
    about_server.question = {dovrik_dns_reader_t(last.msg, rr).name(), DOVRIK_DNS_SOA};
    // Or-ing the codes lets the remaining servers be asked after one fails, and still ends with a
    // failure code.
    code |= query(about_server);
  }
  return code;
}

int transfer(const request_t& r) {
  if (!r.opts.server)
    return command.fail("%s requires an explicit @server",
                        dovrik_dns_type_name(r.question.type).c_str());
  dovrik_fd_writer_t& out = dovrik_command_stdout();
  uint16_t rcode = 0;
  const auto print_records = [&](const dovrik_dns_msg_t& msg) {
    // Kept outside the callback so that a refusal can be named after the transfer has ended.
    // Returning out.error() below stops the transfer once output fails.
    rcode = msg.rcode();
    for (const dovrik_dns_rr_t& rr : msg.answers)
      out.write(dovrik_dns_rr_to_string(msg, rr, r.display.unknownformat, r.display.multiline));
    return out.error();
  };
  const dovrik_socket_address_t server = r.opts.first_server();
  const int rc =
      r.question.type == DOVRIK_DNS_AXFR
          ? dovrik_dns_axfr(server, r.opts.route, r.question.name, print_records)
          : dovrik_dns_ixfr(server, r.opts.route, r.question.name, r.serial, print_records);
  // A write error also makes rc non-zero. It is left to command.finish, so that it is not reported
  // as a failed transfer.
  if (rc == 0 || out.error()) return 0;
  if (rc != DOVRIK_ERR_DNS_SERVER) return fail(rc, "zone transfer failed");
  return command.fail("transfer refused: %s", dovrik_dns_rcode_name(rcode).c_str());
}

int dovrik_cmd_dig_main(const dovrik_cli_options_t*, int argc, char** argv, int index) {
  request_t r;
  dovrik_option_scan_t scan(options, argc, argv, index + 1);
  for (dovrik_option_item_t item; scan.next(&item);)
    if (const int code = take(item, argv[0], &r); code != go_on) return code;
  if (r.question.name.empty()) return command.fail("no name to query");
  if (dovrik_dns_name_encode(r.question.name).empty())
    return command.fail("'%s' is not a valid name", r.question.name.c_str());
  // Done after the scan, so -x wins over a type given anywhere on the line.
  if (r.reverse) r.question.type = DOVRIK_DNS_PTR;
  if (r.opts.route.transport == DOVRIK_DNS_TLS) {
    // Writing to a connection the server has closed would otherwise kill the process by signal;
    // now the write fails and can be reported.
    signal(SIGPIPE, SIG_IGN);
    // Zero means no port was given. Waiting until here lets -p come before or after +tls.
    if (!r.opts.port) r.opts.port = 853;
  }
  if (r.question.type == DOVRIK_DNS_AXFR || r.question.type == DOVRIK_DNS_IXFR)
    return command.finish(transfer(r));
  return command.finish(r.trace || r.nssearch ? trace(r) : query(r));
}

}  // namespace

DOVRIK_SUBCMD(dig) = {.name = "dig", .help = usage, .main = dovrik_cmd_dig_main};
