// The servers here are lines of the shell.
#include "servers/rpc_connection.h"

#include <sys/wait.h>

#include "base/io_interrupt.h"
#include "platform/fileio.h"
#include "platform/process.h"
#include "selftest/tap.h"

namespace {

// Ids start at 1 on every connection, so a script can hard-code the id of its reply.
struct peer_t {
  dovrik_rpc_connection_t connection{DOVRIK_RPC_LINES};
  dovrik_rpc_reply_t reply;

  explicit peer_t(const std::string& script) { connection.start(script.c_str()); }
  int call(std::string_view params = "", int ms = 60000) {
    return connection.call("m", params, dovrik_platform_monotonic_ms() + ms, &reply);
  }
  std::string result() const { return dovrik_rpc_json(reply.result); }
};

// Looks every 10 ms for up to 60 s. A pid of 0, which atoi gives for text without a number, counts
// as a failure.
bool ends(int pid) {
  for (int i = 0; i < 6000 && dovrik_platform_proc_alive(pid); i++) usleep(10000);
  return pid > 0 && !dovrik_platform_proc_alive(pid);
}

// The sleep inherits the ignored SIGTERM from its shell, so only SIGKILL ends the two. The result
// is the pid of the sleep, a process that stop() does not reap itself.
constexpr const char* stubborn =
    R"(trap '' TERM; sleep 300 & read x; echo '{"id":1,"result":'$!'}'; wait)";

// Each read blocks until an answer comes, so a missing one would time out the call. The ping has
// id 1 like the waiting call, and id 7 belongs to nobody.
void test_questions_of_the_server() {
  peer_t peer(R"(read x; echo starting up
      echo '{"id":1,"method":"ping"}'; read a
      echo '{"id":"w","method":"workspace/configuration","params":{"items":[{},{}]}}'; read b
      echo '{"id":0,"method":"roots/list"}'; read c
      echo '{"id":7,"result":0}'; echo '{"id":1,"result":['"$a,$b,$c"']}')");
  dovrik_test_ok(
      peer.call() == 0 &&
          peer.result() ==
              R"([{"jsonrpc":"2.0","id":1,"result":{}},{"jsonrpc":"2.0","id":"w","result":[null,null]},)"
              R"({"jsonrpc":"2.0","id":0,"error":{"code":-32601,"message":"Method not found"}}])",
      "requests of the server are answered and never taken for the reply");
}

void test_full_pipes() {
  const std::string large = '"' + std::string(1 << 20, 'x') + '"';
  // 300000 bytes come before the first read and the request has 1 MiB, so the call must read while
  // it writes.
  peer_t talker(R"(yes {} | head -n 100000; head -n 1 >/dev/null; echo '{"id":1,"result":1}')");
  dovrik_test_ok(talker.call(large) == 0, "a server may write much before it reads");
  peer_t deaf(R"(until [ -e go ]; do sleep 0.05; done; echo '{"id":1,"result":1}'
      echo '{"id":3,"result":'$(head -n 2 | grep -c '"id":[13],.*}$')'}')");
  // The first request is partly written when its time is up and stays queued. The second uses up
  // id 2 but is never queued. So the server reads ids 1 and 3, and grep counts 2.
  const bool stalled = deaf.call(large, 50) == -ETIMEDOUT && deaf.call("", 50) == -ETIMEDOUT;
  dovrik_test_write_file("go", "");
  dovrik_test_ok(
      stalled && deaf.call() == 0 && deaf.result() == "2",
      "after a stalled write the message goes out whole, one that never began not at all");
  // The limit is 67108864 bytes. The first call fails once that is passed; the second skips the
  // remaining zeros before it finds its reply.
  peer_t huge(R"(read x; head -c 68000000 /dev/zero; echo; read x; echo '{"id":2,"result":2}')");
  dovrik_test_ok(huge.call() == DOVRIK_RPC_TOO_LARGE && huge.call() == 0,
                 "a message above 64 MiB fails its call alone");
}

void test_endings() {
  peer_t flood("yes '{}'");
  dovrik_test_ok(flood.call("", 100) == -ETIMEDOUT, "a flood does not put off the deadline");
  int flag = 0;
  {
    const dovrik_interrupt_scope_t bound(&flag);
    peer_t silent(R"(read x; echo '{"method":"n"}'; sleep 300)");
    // The listener runs inside call(), so the flag changes while the wait is under way.
    silent.connection.listener = [&](auto*) { flag = 1; };
    dovrik_test_ok(silent.call() == -EINTR, "an interrupt ends the wait");
  }
  // The sleep holds the output pipe open, so no end of file arrives and only has_ended() can tell.
  peer_t dying("sleep 300 & read x; exit 3");
  dovrik_test_ok(dying.call() == DOVRIK_RPC_GONE &&
                     dying.reply.error == "the server has ended (exit status 3)",
                 "death is noticed although a child keeps the pipe open");
  peer_t parent(stubborn);
  parent.call();
  parent.connection.stop(10, 10);
  dovrik_test_ok(ends(atoi(parent.result().c_str())), "stopping ends the whole group");
}

void test_being_killed() {
  // SIGKILL lets no destructor run. The guard process sees its input close, sends SIGTERM, which
  // is ignored here, and SIGKILL a second later.
  const int child = fork();
  if (child == 0) {
    peer_t peer(stubborn);
    peer.call();
    dovrik_test_write_file("pid", peer.result());
    raise(SIGKILL);
  }
  waitpid(child, nullptr, 0);
  std::string pid;
  dovrik_fileio_read_text("pid", 100, &pid);
  dovrik_test_ok(ends(atoi(pid.c_str())), "no server outlives a client that is killed");
}

}  // namespace

int test_rpc_connection() {
  dovrik_platform_signal_install(SIGPIPE, SIG_IGN);  // as the running program has it
  dovrik_test_plan(9);
  test_questions_of_the_server();
  test_full_pipes();
  test_endings();
  test_being_killed();
  return dovrik_test_done();
}
