// platform/socket_address.h — an IPv4 or IPv6 address with its port.
#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cstring>
#include <optional>
#include <string>
#include <string_view>

class dovrik_socket_address_t {
 public:
  // From the 4 or 16 bytes of an address.
  dovrik_socket_address_t(std::string_view bytes, uint16_t port) {
    v6_.sin6_family = bytes.size() == 4 ? AF_INET : AF_INET6;
    bytes.copy(const_cast<char*>(this->bytes().data()), 16);
    set_port(port);
  }

  // From its numeric text; names are not looked up.
  static std::optional<dovrik_socket_address_t> parse(const char* text, uint16_t port) {
    char bytes[16];
    if (inet_pton(AF_INET, text, bytes) == 1) return {{{bytes, 4}, port}};
    if (inet_pton(AF_INET6, text, bytes) == 1) return {{{bytes, 16}, port}};
    return {};
  }

  int family() const { return v6_.sin6_family; }
  const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&v6_); }
  socklen_t size() const { return family() == AF_INET ? sizeof v4_ : sizeof v6_; }

  uint16_t port() const { return ntohs(v6_.sin6_port); }
  void set_port(uint16_t port) { v6_.sin6_port = htons(port); }

  std::string_view bytes() const {
    if (family() == AF_INET) return {reinterpret_cast<const char*>(&v4_.sin_addr), 4};
    return {reinterpret_cast<const char*>(&v6_.sin6_addr), 16};
  }

  std::string text() const {  // without the port
    char text[INET6_ADDRSTRLEN];
    return inet_ntop(family(), bytes().data(), text, sizeof text);
  }

 private:
  union {  // family and port lie alike in both
    sockaddr_in6 v6_ = {};
    sockaddr_in v4_;
  };
};
