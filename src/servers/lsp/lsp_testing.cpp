/*
 * Reads framed JSON-RPC messages from standard input until it ends and writes its answers to
 * standard output. Each block goes into a frame splitter, and each complete message is logged,
 * then answered if it is a request, turned into diagnostics if it opens or changes a document, and
 * otherwise dropped. No document is remembered: an answer depends on the message and the script
 * files alone.
 */
#include "servers/lsp/lsp_testing.h"

#include <unistd.h>

#include "platform/fileio.h"
#include "servers/rpc_frames.h"
#include "servers/rpc_message.h"

namespace {

void send(const std::string& body) {
  printf("Content-Length: %zu\r\n\r\n%s", body.size(), body.c_str());
  // Into a pipe stdout is fully buffered, so without this the client would wait for a message
  // still held here.
  fflush(stdout);
}

// The default doubles as the output buffer and comes back where the read leaves it alone.
std::string script(const std::string& name, std::string otherwise) {
  dovrik_fileio_read_text(name.c_str(), 1 << 20, &otherwise);
  return otherwise;
}

void publish(const dovrik_json_t* params) {
  const dovrik_json_t* document = dovrik_rpc_get(params, "textDocument");
  // didChange has its text in the first content change, didOpen in the document itself.
  const std::string_view text = dovrik_rpc_string(
      dovrik_json_array_get(dovrik_rpc_get(params, "contentChanges"), 0) ?: document, "text");
  const auto holds = [text](const char* word) { return text.find(word) != text.npos; };
  if (holds("DIE")) _exit(9);
  if (holds("BUSY"))
    send(R"({"method":"$/progress","params":{"token":1,"value":{"kind":"begin"}}})");
  const auto report = [document](int64_t version, const std::string& list) {
    send(R"({"method":"textDocument/publishDiagnostics","params":{"uri":)" +
         dovrik_rpc_json(dovrik_rpc_get(document, "uri")) +
         (version < 0 ? "" : R"(,"version":)" + std::to_string(version)) + R"(,"diagnostics":)" +
         list + "}}");
  };
  const int64_t version = dovrik_json_int(dovrik_rpc_get(document, "version"), 0);
  // An outdated list goes first: for version 3 it carries 2, so a client that ignores versions is
  // caught out. A negative version leaves the field out.
  report(version - 1, R"([{"range":{"start":{}},"message":"of an earlier text"}])");
  if (!holds("MUTE"))
    report(holds("BARE") ? -1 : version, holds("BAD") ? script("diagnostics", "[]") : "[]");
}

void take(std::string_view text) {
  if (const dovrik_file_ptr_t log{dovrik_fopen("log", "a")})
    fprintf(log.get(), "%.*s\n", int(text.size()), text.data());
  dovrik_rpc_reply_t parsed;
  const dovrik_rpc_kind_t kind = dovrik_rpc_parse(text, 0, &parsed);
  const std::string method(dovrik_rpc_string(parsed.message, "method"));
  if (kind == DOVRIK_RPC_REQUEST)
    send(R"({"id":)" + dovrik_rpc_json(dovrik_rpc_get(parsed.message, "id")) + "," +
         script("reply." + method.substr(method.rfind('/') + 1), R"("result":null)") + "}");
  else if (method == "textDocument/didOpen" || method == "textDocument/didChange")
    publish(dovrik_rpc_get(parsed.message, "params"));
}

}  // namespace

int dovrik_lsp_test_serve() {
  dovrik_rpc_frames_t frames(DOVRIK_RPC_HEADERS);
  char block[65536];
  for (ssize_t got; (got = read(STDIN_FILENO, block, sizeof block)) > 0;) {
    frames.feed({block, size_t(got)});
    // One block may hold several messages or only part of one, so this drains what is complete and
    // the rest waits for the next read.
    for (std::string_view text; frames.next(&text) == DOVRIK_FRAME_MESSAGE;) take(text);
  }
  return 0;
}
