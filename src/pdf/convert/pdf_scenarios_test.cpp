// The converter with a scripted model.
// needs: poppler-utils
#include <unistd.h>

#include "api/api.h"
#include "pdf/convert/pdf_converter.h"
#include "pdf/convert/pdf_export.h"
#include "pdf/convert/pdf_regions.h"
#include "pdf/convert/pdf_vision.h"
#include "pdf/pdf_testing.h"
#include "selftest/model_server.h"
#include "selftest/tap.h"

namespace {

// The words before the fence and the "json" tag make parse_answer look for the array inside. The
// Text item has no content and so gives no block. The Figure's content has no space or line break,
// so add_block takes it for a path, and its quote, brackets and parenthesis put the escaping of
// each exporter to the test.
constexpr char blocks[] = R"(Here:
```json
[{"type":"PageHeader","content":"running"},{"type":"List","content":"3. item"},
 {"type":"Table","content":"cells"},{"type":"Caption","content":"said"},{"type":"Text"},
 {"type":"Footnote","content":"foot"},{"type":"Figure","content":"a\"><b).png"}]
```)";

struct outcome_t {
  std::string text;  // the export and the note, or "!" and the reason
  std::vector<std::string> requests;

  bool has(const char* part) const {
    return text.find(part) != text.npos || dovrik_pdf_test_is(text, part);
  }
};

// Converts one file against a server that lives just for this call. Whatever api the options name
// is replaced by that server, and the results are copied into strings before the arena with the
// document goes.
outcome_t run(const char* path, std::vector<dovrik_model_reply_t> replies,
              const char* format = "markdown",
              dovrik_pdf_converter_options_t options = {.mode = dovrik_pdf_mode_t::OCR}) {
  const dovrik_test_quiet_t quiet;
  dovrik_model_server_t server(std::move(replies));
  const dovrik_api_config_t api = {.api_base = server.base(), .api_key = "k", .model = "eyes"};
  options.api = &api;
  const dovrik_arena_scope_t arena;
  dovrik_pdf_converter_document_t* document;
  if (const int rc = dovrik_pdf_converter_convert(options, path, arena, &document))
    return {"!" + std::string(dovrik_pdf_reason(rc)), server.requests()};
  return {dovrik_pdf_converter_exporter(format)(*document, false) +
              (document->note ? document->note : ""),
          server.requests()};
}

// Their texts; "^" marks a header, "_" a footer.
std::string regions(const char* content) {
  // A file that can't be opened gives an empty string, which no expected text equals. Just the
  // first page is looked at.
  dovrik_test_write_file("regions.pdf", dovrik_pdf_test_file_t(content).bytes());
  const dovrik_arena_scope_t arena;
  dovrik_pdf_doc_t* doc;
  dovrik_pdf_converter_document_t* document;
  std::string all;
  if (dovrik_pdf_open("regions.pdf", arena, &doc)) return all;
  if (dovrik_pdf_converter_layout_analyze(doc, arena, &document) == 0)
    for (const dovrik_pdf_block_t* b : document->pages[0]->kids())
      all.append(b->is_page_header ? "^" : b->is_page_footer ? "_" : "").append(b->text) += '|';
  dovrik_pdf_close(doc);
  return all;
}

bool first_page_without_a_model(const std::string& bytes) {
  const dovrik_arena_scope_t arena;
  dovrik_pdf_doc_t* doc;
  dovrik_pdf_open_memory(bytes, nullptr, &doc);
  const dovrik_pdf_doc_ptr_t owner(doc);
  dovrik_pdf_converter_document_t* document;
  // The file has two pages, so a count of one proves that the limit holds.
  return dovrik_pdf_converter_hybrid_analyze({.max_pages = 1}, doc, "", arena, &document) == 0 &&
         document->page_count == 1 && document->note &&
         std::string_view(document->note).ends_with("no model is configured");
}

}  // namespace

int test_pdf_scenarios() {
  // Ten holds with or without pdftoppm, as the skip near the end takes the place of the last
  // check.
  dovrik_test_plan(10);
  dovrik_pdf_test_file_t text, scan("");
  // Kids names one page object twice, which makes two pages with the same text. At 150 dots per
  // inch, a page of 72 by 72 points is a picture of just 150 by 150 pixels.
  text.add(2, "/Kids[3 0 R 3 0 R]/MediaBox[0 0 72 72]");
  scan.add(2, "/MediaBox[0 0 72 72]");
  dovrik_test_write_file("text.pdf", text.bytes());
  // With its leading dash, pdftoppm would take this name for an option if draw_page did not put
  // "./" before it.
  dovrik_test_write_file("-scan.pdf", scan.bytes());

  outcome_t got = run("text.pdf", {{blocks}}, "markdown", {.force_ocr = true, .last_page = 1});
  // In a Markdown link target the quote, the angle brackets and the closing parenthesis would end
  // or break the link, so they are percent-encoded: ")" becomes %29.
  dovrik_test_ok(
      got.text.starts_with("  3. item\n\ncells\n\nsaid\n\nfoot\n\n![Figure](a%22%3E%3Cb%29.png)\n"),
      "all that the model finds is exported, running heads aside");
  got = run("text.pdf", {{blocks}}, "html");
  dovrik_test_ok(got.has("<li value=\"3\">item</li>") && got.has("cells") && got.has("said") &&
                     got.has("src=\"a&quot;&gt;&lt;b).png\""),
                 "also as HTML");
  got = run("text.pdf", {{.text = "no", .status = 401}});
  // If asking went on after the refusal, the last request would be the text question for page 2,
  // which differs from whatever went out first. Equal ends therefore show that it stopped.
  dovrik_test_ok(got.has("Hello") && got.has("2 page(s) come from the text layer") &&
                     got.requests.front() == got.requests.back(),
                 "falling back is said, and a refused key is not tried on further pages");
  dovrik_test_ok(
      run("-scan.pdf", {{.text = "no", .status = 401}}).has("!page 1: it has no text layer"),
      "a scan that nobody reads is an error");
  got = run("text.pdf", {{blocks}}, "json", {.mode = dovrik_pdf_mode_t::VLM, .no_ocr = true});
  dovrik_test_ok(got.has("Hello") && got.requests.empty(), "no_ocr keeps the model out");
  dovrik_test_ok(first_page_without_a_model(text.bytes()),
                 "without a model the text layer serves, up to max_pages");
  // The answer is static because the response keeps a pointer to it after the lambda has returned.
  dovrik_pdf_converter_vlm_set_api([](auto*, auto*, auto*, auto, auto, auto*, auto* response) {
    static char answer[] = R"([{"type":"Text","content":"read elsewhere"}])";
    response->content = answer;
    return 0;
  });
  const outcome_t other = run("text.pdf", {{blocks}});
  dovrik_pdf_converter_vlm_set_api(nullptr);
  got = run("text.pdf", {{blocks}});
  // The function is shared by the whole process, so whatever runs after this needs the real one
  // back.
  dovrik_pdf_converter_vlm_set_api(dovrik_api_chat);
  dovrik_test_ok(other.has("read elsewhere") && other.requests.empty() &&
                     got.has("no model is configured") && got.requests.empty(),
                 "another may ask the model, or nobody");

  // Td moves add up: foot stands at 50, two at 488, one at 500 and head at 750. The file thus
  // writes from the bottom up, and the result must be turned round.
  dovrik_test_ok(
      regions("BT/F1 10 Tf 72 50 Td(foot)Tj 0 438 Td(two)Tj 0 12 Td(one)Tj 0 250 Td(head)Tj ET") ==
          "^head|one two|_foot|",
      "regions come from the top down");
  {
    const dovrik_arena_scope_t arena;
    const dovrik_model_server_t server({{.text = "a curve"}});
    const dovrik_api_config_t api = {.api_base = server.base(), .api_key = "k", .model = "eyes"};
    const char* answer = dovrik_pdf_converter_vlm_describe_figure("png", &api, arena);
    // "cG5n" is base64 for the three bytes "png"; the picture is passed on without a look at its
    // format. Without a config no question is sent and the result is NULL.
    dovrik_test_ok(answer && answer == std::string("a curve") &&
                       server.requests()[0].find("base64,cG5n") != std::string::npos &&
                       !dovrik_pdf_converter_vlm_extract_table("png", nullptr, arena),
                   "a question about one picture");
  }

  if (access("/usr/bin/pdftoppm", X_OK) != 0) {
    dovrik_test_skip("the model sees the page", "no pdftoppm");
    return dovrik_test_done();
  }
  // The scan has no text layer, so these words can come from the model alone. They are no JSON
  // array and so become one text block. "iVBOR" is how the signature of a PNG begins in base64.
  got = run("-scan.pdf", {{"plain words"}});
  dovrik_test_ok(got.text == "plain words\n\n" &&
                     got.requests[0].find("data:image/png;base64,iVBOR") != got.text.npos &&
                     got.requests[0].find("\"eyes\"") != got.text.npos,
                 "the model sees the page");
  return dovrik_test_done();
}
