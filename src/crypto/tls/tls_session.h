// crypto/tls/tls_session.h — a TLS 1.2 client with RSA key exchange on a connected socket. No
// connection of the program uses it: those go through net/tls.h.
//
// Init, set `fd`, `host` and `store`, connect, read and write, close. Calls block until they are
// done or the thread is interrupted. Nothing switches the verification of the server off.
#pragma once

#include <sys/types.h>

#include "crypto/cert/x509_chain.h"
#include "crypto/tls/tls_record.h"

inline constexpr int DOVRIK_ERR_TLS_CONN_STATE = -1200;  // something is missing, or out of order
inline constexpr int DOVRIK_ERR_TLS_CONN_HANDSHAKE = -1201;
inline constexpr int DOVRIK_ERR_TLS_CONN_IO = -1202;  // also a bad record, or an end without notice

enum dovrik_tls_conn_state_t {
  DOVRIK_TLS_CONN_IDLE,
  DOVRIK_TLS_CONN_CLIENT_HELLO_SENT,
  DOVRIK_TLS_CONN_SERVER_HELLO_RECV,
  DOVRIK_TLS_CONN_CERTIFICATE_RECV,
  DOVRIK_TLS_CONN_SERVER_HELLO_DONE_RECV,
  DOVRIK_TLS_CONN_CLIENT_KEY_EXCHANGE_SENT,
  DOVRIK_TLS_CONN_CHANGE_CIPHER_SPEC_SENT,
  DOVRIK_TLS_CONN_FINISHED_SENT,
  DOVRIK_TLS_CONN_ESTABLISHED,
  DOVRIK_TLS_CONN_CLOSED,
  DOVRIK_TLS_CONN_ERROR,
};

struct dovrik_tls_conn_t {
  int state;
  int fd;  // stays the caller's
  const char* host;
  const dovrik_x509_store_t* store;
  uint8_t transcript[65536];
  size_t hs_messages_len;
  uint8_t client_random[32], server_random[32], master_secret[48];
  dovrik_tls_record_t write_state, read_state;
  int ccs_sent, peer_ccs_received;
  uint16_t cipher_suite;
  const char* error;                       // why the handshake failed; a constant
  uint8_t plain[dovrik_tls_max_fragment];  // the record last received
  size_t plain_len, plain_taken;
};

void dovrik_tls_conn_init(dovrik_tls_conn_t* conn);
const char* dovrik_tls_conn_state_name(int state);  // "ESTABLISHED"; "UNKNOWN" for what is none

int dovrik_tls_conn_connect(dovrik_tls_conn_t* conn);

// The number of bytes read; 0 only for the server's close_notify.
ssize_t dovrik_tls_conn_read(dovrik_tls_conn_t* conn, void* buf, size_t cap);
int dovrik_tls_conn_write(dovrik_tls_conn_t* conn, const void* data, size_t len);

// Says close_notify and forgets the keys.
int dovrik_tls_conn_close(dovrik_tls_conn_t* conn);
