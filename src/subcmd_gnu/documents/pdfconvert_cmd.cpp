// pdfconvert: a PDF as Markdown, JSON, HTML or chunks.
#include <algorithm>

#include "api/api.h"
#include "config/config.h"
#include "config/runtime_config.h"
#include "pdf/convert/pdf_converter.h"
#include "pdf/convert/pdf_export.h"
#include "platform/output_file.h"
#include "state/run_config.h"
#include "subcmd_gnu/documents/pdf_command.h"

namespace {

constexpr dovrik_command_t command = {"pdfconvert", 1}, misuse = {"pdfconvert", 2};

constexpr char usage[] = R"(usage: dovrik pdfconvert [-o OUT] [-f FORMAT] [-m MODE]
                           [-p PAGE_RANGE] [--no-ocr] [--force-ocr]
                           [-pwd PASSWORD] FILE
  Convert FILE.pdf to Markdown/JSON/HTML/chunks.
  -o OUT       output file (default: stdout).
  -f FORMAT    output format: markdown (default), json, html, chunks.
  -m MODE      conversion mode: text_only (default), structure, ocr, vlm.
  -p RANGE     page range: "1-5", "3" (default: all).
  --no-ocr     disable OCR/VLM (text layer only).
  --force-ocr  force OCR on all pages (even with text layer).
  --paginate   add page separators in output.
  -pwd PASSWORD password for encrypted PDF (empty for no password).
)";

// What the command line asks for. The parser writes straight into these fields, and the strings
// are not copied: they point to the defaults here or into argv.
struct call_t {
  const char *output = nullptr, *format = "markdown", *mode = "text_only", *range = nullptr;
  bool paginate = false;
  std::vector<const char*> operands;
  dovrik_pdf_converter_options_t options;
};

// 0, or the exit code once it has said what is wrong.
int check(call_t* call) {
  // The parser was told that operands are optional, so a missing FILE gets its own message here
  // before the usage text. With too many, operands[1] is the first one that doesn't belong.
  if (call->operands.size() != 1) {
    if (call->operands.empty()) command.say("missing FILE operand");
    if (!call->operands.empty()) command.say("unexpected operand '%s'", call->operands[1]);
    fputs(usage, stderr);
    return 2;
  }
  // Comes before anything is opened for writing, so a refused command leaves the input as it was.
  if (dovrik_pdf_output_clashes(command, call->output, call->operands[0])) return 2;
  if (!call->options.set_mode(call->mode)) return misuse.fail("unknown mode '%s'", call->mode);
  // convert() looks the same name up again and calls the result without a test, so an unknown
  // format has to stop here.
  if (!dovrik_pdf_converter_exporter(call->format))
    return misuse.fail("unknown format '%s'", call->format);
  if (call->range && !call->options.set_pages(call->range))
    return misuse.fail("invalid page range '%s'", call->range);
  // A range can be well formed and still start below page 1, which gets its own message.
  return call->options.first_page < 1 ? misuse.fail("page number must be >= 1") : 0;
}

int conversion_failed(int rc) {
  const char* words = rc == -ENOENT                      ? "file not found"
                      : rc == -EACCES                    ? "permission denied"
                      : rc == DOVRIK_ERR_PDF_PASSWORD    ? "wrong password"
                      : rc == DOVRIK_ERR_PDF_ENCRYPTED   ? "encrypted, unsupported algorithm"
                      : rc == DOVRIK_ERR_PDF_UNSUPPORTED ? "unsupported PDF feature"
                                                         : nullptr;
  // These two codes cover several causes, so the library's reason follows on a second line. The
  // other codes need one line: the words above, or the library's reason where there are none.
  if (rc == DOVRIK_ERR_PDF_ENCRYPTED || rc == DOVRIK_ERR_PDF_UNSUPPORTED)
    return dovrik_pdf_command_fail(command, rc, "conversion failed: %s", words);
  return command.fail("conversion failed: %s", words ? words : dovrik_pdf_reason(rc));
}

int convert(const call_t& call) {
  dovrik_output_file_t output;
  // Opened before the conversion, so that an unusable path is reported without the work of
  // converting first.
  if (const int rc = call.output ? output.open(call.output) : 0)
    return command.fail("cannot open '%s': %s", call.output, strerror(-rc));
  const dovrik_arena_scope_t arena;
  if (!arena) return command.fail("arena create failed");
  dovrik_pdf_converter_document_t* document;
  // document has no value until this succeeds, so it may be read only after the test of rc. The
  // arena has to stay alive as long as the document is used.
  int rc = dovrik_pdf_converter_convert(call.options, call.operands[0], arena, &document);
  if (rc) return conversion_failed(rc);

  // The whole text is built in memory before any of it is written, so a failed conversion sends
  // nothing to the output.
  const std::string text = dovrik_pdf_converter_exporter(call.format)(*document, call.paginate);
  (call.output ? output.out() : dovrik_command_stdout()).write(text);
  // Only the commit completes the named file, and a write error can surface as late as this.
  // Standard output has nothing to commit.
  if (call.output && (rc = output.commit())) return command.fail_on(call.output, rc);
  if (document->note) command.say("%s", document->note);
  return command.finish(0);
}

int dovrik_cmd_pdfconvert_main(const dovrik_cli_options_t* cli, int argc, char** argv, int word) {
  call_t call;
  // The table holds the addresses of fields in call, so the parser's results are in place when it
  // returns. The final true lets an empty operand list through to check().
  const int code = dovrik_pdf_command_parse(command, usage, argc, argv, word,
                                            {{"-o", &call.output},
                                             {"-f", &call.format},
                                             {"-m", &call.mode},
                                             {"-p", &call.range},
                                             {"--no-ocr", &call.options.no_ocr},
                                             {"--force-ocr", &call.options.force_ocr},
                                             {"--paginate", &call.paginate},
                                             {"-pwd", &call.options.password}},
                                            &call.operands, true);
  // The two steps signal success differently: the parser returns -1 to go on and may return 0
  // after --help, while check() returns 0 to go on.
  if (code >= 0) return code;
  if (const int wrong = check(&call)) return wrong;
  // Conversions that need no model skip the configuration, so they work without an endpoint. The
  // question has to wait until check() has set the mode.
  if (!call.options.uses_model()) return convert(call);

  dovrik_config_t config;
  if (!dovrik_startup_configure(&config, cli) || !dovrik_startup_has_endpoint(&config, cli))
    return 2;
  dovrik_api_config_t api;
  dovrik_build_api_config_sess(&api, &config, nullptr);
  // The options keep only the address of this local variable, so the conversion must run before
  // the function returns.
  call.options.api = &api;
  return convert(call);
}

}  // namespace

DOVRIK_SUBCMD(pdfconvert) = {
    .name = "pdfconvert", .help = usage, .main = dovrik_cmd_pdfconvert_main};
