/*
 * Runs the resolver against a name server of its own on the loopback interface. A thread in
 * server_t::run answers over UDP and TCP, while environment variables point the resolver at the
 * port and at a hosts file and a resolv.conf written here. resolve() flattens each result to a
 * string, so that a case is one comparison. The server must be listening before its port goes into
 * the environment, and the thread must be stopped and joined before the server goes away.
 */
#include <arpa/inet.h>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "base/env.h"
#include "base/io_interrupt.h"
#include "platform/resolver.h"
#include "platform/shim.h"
#include "platform/thread.h"
#include "selftest/tap.h"

namespace {

// A name server for one port of the loopback interface, over UDP and TCP. What it answers depends
// on the first label of the name.
struct server_t {
  dovrik_fd_t udp, tcp, stop_read, stop_write;
  int interrupt = 0;  // set when "hang" is asked for

  std::string answer(const std::string& query, bool over_tcp) {
    // The header takes 12 bytes; byte 12 is the length of the first label and its text follows.
    // For "both.test" that is 4 and "both".
    const std::string name = query.substr(13, size_t(query[12]));
    // The question ends with two bytes each of type and class, so the third byte from the end is
    // the low byte of the type: 28 for AAAA, 1 for A. This needs a query with nothing after its
    // question.
    const bool ipv6 = query[query.size() - 3] == 28;
    // Only a name completed from the search list contains "corp", so "short" has an address there
    // and nowhere else.
    const bool completed = query.find("corp") != query.npos;
    std::string rdata;
    char code = 0, cut = 0;
    if (name == "both" || (name == "short" && completed) || (name == "four" && !ipv6) ||
        (name == "six" && ipv6) || (name == "big" && over_tcp))
      rdata = ipv6 ? std::string("\xfd\0\0\0\0\0\0\0\0\0\0\0\0\0\0\1", 16) : "\1\2\3\4";
    else if (name == "big")
      cut = 2;
    else if (name != "empty" && !(name == "four" && ipv6))
      code = 3;
    std::string reply = query;
    reply[2] = char(0x81 | cut);
    reply[3] = code;
    if (rdata.empty()) return reply;
    reply[7] = 2;  // an alias first, then the address
    // C0 0C points back to offset 12, the name in the question. The record is a CNAME (type 5) of
    // class 1 with a lifetime of 0 and two bytes of data, again that pointer. The explicit length
    // is needed because the literal contains null bytes.
    reply += std::string("\xc0\x0c\0\5\0\1\0\0\0\0\0\2\xc0\x0c", 14);
    // The same layout for the address: the type is 28 or 1, and the seven bytes are class,
    // lifetime and the high byte of the data length, whose low byte is 4 or 16.
    reply += std::string("\xc0\x0c\0", 3) + (ipv6 ? '\x1c' : '\1') +
             std::string("\0\1\0\0\0\0\0", 7) + char(rdata.size()) + rdata;
    return reply;
  }

  void serve_udp() {
    char buf[512];
    sockaddr_storage from;
    socklen_t from_len = sizeof from;
    const ssize_t len =
        recvfrom(udp.get(), buf, sizeof buf, 0, reinterpret_cast<sockaddr*>(&from), &from_len);
    // A header of 12, an empty name of 1 and 4 bytes of type and class make 17, the least that
    // answer() can index. A failed receive gives -1 and ends here too.
    if (len < 17) return;
    const std::string query(buf, size_t(len));
    if (query.substr(13, 4) == "hang") return dovrik_flag_set(&interrupt, 1);
    if (query.substr(13, 4) == "mute") return;
    std::string reply = answer(query, false), forged = reply;
    // A reply with another id and "no such name" goes out first. A resolver that took it for its
    // own would miss names that exist.
    forged[0] ^= 1;
    forged[3] = 3;
    for (const std::string& message : {forged, reply})
      sendto(udp.get(), message.data(), message.size(), 0, reinterpret_cast<sockaddr*>(&from),
             from_len);
  }

  void serve_tcp() {
    const dovrik_fd_t client(accept(tcp.get(), nullptr, nullptr));
    char buf[512];
    const ssize_t len = recv(client.get(), buf, sizeof buf, 0);
    // The 17 bytes as for UDP plus the two-byte length that precedes a message over TCP, which is
    // cut off below.
    if (len < 19) return;
    const std::string reply = answer(std::string(buf + 2, size_t(len) - 2), true);
    // The high byte of the length is fixed at 0, so a reply has to stay below 256 bytes.
    const std::string head = {0, char(reply.size())};
    send(client.get(), head.data(), 2, MSG_NOSIGNAL);  // in two pieces
    send(client.get(), reply.data(), reply.size(), MSG_NOSIGNAL);
  }

  static void* run(void* arg) {
    auto* self = static_cast<server_t*>(arg);
    for (;;) {
      pollfd fds[] = {{self->stop_read.get(), POLLIN, 0},
                      {self->udp.get(), POLLIN, 0},
                      {self->tcp.get(), POLLIN, 0}};
      poll(fds, 3, -1);
      // Closing the write end of the pipe raises a hang-up here, which poll reports without being
      // asked.
      if (fds[0].revents) return nullptr;
      if (fds[1].revents) self->serve_udp();
      if (fds[2].revents) self->serve_tcp();
    }
  }

  // The port, 0 on failure.
  int listen_on_loopback() {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t len = sizeof address;
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    for (int attempt = 0; attempt < 20; attempt++) {  // somebody may have the port for UDP only
      // getsockname puts the port that the system chose for TCP into `address`, and UDP is then
      // bound to the same one. Another attempt has to go back to 0 to get a new choice.
      address.sin_port = 0;
      tcp.reset(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
      udp.reset(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
      if (bind(tcp.get(), generic, len) == 0 && getsockname(tcp.get(), generic, &len) == 0 &&
          listen(tcp.get(), 8) == 0 && bind(udp.get(), generic, len) == 0)
        return ntohs(address.sin_port);
    }
    return 0;
  }
};

// The addresses in order, or the code.
std::string resolve(const char* node, int family = AF_UNSPEC, const char* service = "80",
                    int flags = 0) {
  addrinfo hints = {}, *list;
  hints.ai_family = family;
  hints.ai_flags = flags;
  const int code = dovrik_platform_resolve(node, service, &hints, &list);
  // An error must come without a list; the odd text matches no case and so fails it.
  if (code != 0) return list ? "(list and error)" : std::to_string(code);
  std::string text;
  for (const addrinfo* entry = list; entry; entry = entry->ai_next) {
    char host[64], port[8];
    getnameinfo(entry->ai_addr, entry->ai_addrlen, host, sizeof host, port, sizeof port,
                NI_NUMERICHOST | NI_NUMERICSERV);
    text += (text.empty() ? "" : " ") + std::string(host) + "/" + port;
  }
  dovrik_platform_resolve_free(list);
  return text;
}

}  // namespace

int test_dns() {
  server_t server;
  int stop[2];
  dovrik_thread_t thread;
  char dir[4096];
  const int port = server.listen_on_loopback();
  if (port == 0 || pipe(stop) != 0 || dovrik_test_mkdtemp(dir, sizeof dir, "dns") != 0) return 1;
  server.stop_read.reset(stop[0]);
  server.stop_write.reset(stop[1]);
  if (dovrik_thread_create(&thread, 0, server_t::run, &server) != 0) return 1;

  const std::string hosts = dir + std::string("/hosts"), conf = dir + std::string("/resolv.conf");
  dovrik_test_write_file(hosts.c_str(),
                         "# comment\n10.0.0.1 Printer.lan printer # office\n"
                         "fd00::7\tprinter\n10.0.0.2 other # printer\n");
  dovrik_test_write_file(
      conf.c_str(),
      "nameserver 127.0.0.1 # local\nsearch nowhere.test corp.test\noptions timeout:1\n");
  dovrik_env_set("DOVRIK_DNS_HOSTS", hosts.c_str());
  dovrik_env_set("DOVRIK_DNS_RESOLV_CONF", conf.c_str());
  dovrik_env_set("DOVRIK_DNS_PORT", std::to_string(port).c_str());

  const std::string no_name = std::to_string(EAI_NONAME), again = std::to_string(EAI_AGAIN);
  // A final dot rules out the search list: "short" is completed to short.corp.test and found,
  // while "short." is asked as it stands and is missing.
  const struct {
    const char* node;
    int family;
    std::string result;
    const char* service = "80";
    int flags = 0;
  } cases[] = {
      {nullptr, AF_UNSPEC, "0.0.0.0/8080 ::/8080", "8080", AI_PASSIVE},
      {nullptr, AF_UNSPEC, "127.0.0.1/9090 ::1/9090", "9090"},
      {"10.20.30.40", AF_UNSPEC, "10.20.30.40/0", ""},
      {"fd00::1", AF_UNSPEC, "fd00::1/443", "443"},
      {"10.20.30.40", AF_INET6, no_name},
      {"10.20.30.40", AF_UNSPEC, no_name, "http"},
      {"10.20.30.40", AF_UNSPEC, no_name, "70000"},
      {"10.20.30.40", AF_UNIX, std::to_string(EAI_FAMILY)},
      {"PRINTER", AF_UNSPEC, "10.0.0.1/80 fd00::7/80"},
      {"printer", AF_INET6, "fd00::7/80"},
      {"both.test", AF_UNSPEC, "1.2.3.4/80 fd00::1/80"},
      {"both.test", AF_INET6, "fd00::1/80"},
      {"four.test", AF_UNSPEC, "1.2.3.4/80"},
      {"six.test", AF_UNSPEC, "fd00::1/80"},
      {"short", AF_INET, "1.2.3.4/80"},
      {"short.", AF_INET, no_name},
      {"big.test", AF_UNSPEC, "1.2.3.4/80 fd00::1/80"},
      {"empty.test", AF_UNSPEC, no_name},
      {"missing.test", AF_UNSPEC, no_name},
      {"mute.test.", AF_UNSPEC, again},
      {"two..dots.", AF_UNSPEC, std::to_string(EAI_FAIL)},
  };
  dovrik_test_plan(int(std::size(cases)) + 1);
  for (const auto& c : cases) {
    const std::string got = resolve(c.node, c.family, c.service, c.flags);
    dovrik_test_ok(got == c.result,
                   ((c.node ? c.node : "(none)") + (" gives " + c.result)).c_str());
    if (got != c.result) fprintf(stderr, "# got %s\n", got.c_str());
  }

  // With these settings an unanswered query could wait for minutes, so an end within two seconds
  // shows that the flag, set by the server when the query arrives, broke the wait.
  dovrik_test_write_file(conf.c_str(), "nameserver 127.0.0.1\noptions timeout:60 attempts:10\n");
  const dovrik_interrupt_scope_t scope(&server.interrupt);
  const int64_t start = dovrik_platform_monotonic_ms();
  dovrik_test_ok(resolve("hang.test") == again && dovrik_platform_monotonic_ms() - start < 2000,
                 "an interrupt ends the wait");

  // This ends the server's loop; without it the join would never return.
  server.stop_write.reset();
  dovrik_thread_join(thread, nullptr);
  for (const char* name : {"DOVRIK_DNS_HOSTS", "DOVRIK_DNS_RESOLV_CONF", "DOVRIK_DNS_PORT"})
    dovrik_env_unset(name);
  dovrik_test_rm_rf(dir);
  return dovrik_test_done();
}
