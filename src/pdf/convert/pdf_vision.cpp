/*
 * Turns PDF pages into typed blocks with the help of a chat model, and falls back step by step.
 * read_page first shows the model a picture drawn by pdftoppm; without an answer, read_text sends
 * the text layer, and if that brings no JSON array either, the blocks are made from the text layer
 * alone. Every question goes through ask, which keeps the reason of a failure in trouble_ and, in
 * out_of_reach_, whether more requests are pointless. Both last from page to page within one
 * object, and note reports the reason. Single pictures take the same path through ask_about.
 */
#include "pdf/convert/pdf_vision.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/base64.h"
#include "base/io_interrupt.h"
#include "base/json.h"
#include "base/strutils.h"
#include "pdf/convert/pdf_classify.h"
#include "pdf/convert/pdf_layout.h"
#include "pdf/pdf_append.h"
#include "pdf/pdf_encoding.h"
#include "pdf/text/pdf_text.h"
#include "platform/program_run.h"

namespace {

using block_t = dovrik_pdf_block_t;
using enum dovrik_pdf_block_type_t;

// Two minutes, for a run of pdftoppm and for a request to the model alike.
constexpr int timeout_ms = 120000;
constexpr size_t picture_limit = 20 << 20;
// Positive, so that read_text can pass on what is below zero and still go on after this.
constexpr int no_answer = 1;  // beside 0 and the errors that end the pass

constexpr char picture_prompt[] =
    "Analyze this PDF page image. Return a JSON array of blocks with 'type', 'content', and 'page' "
    "fields.";
// The type names must be those that type_of knows, since it turns any other into plain text.
constexpr char text_prompt[] =
    "You are a PDF document analyzer. Analyze the provided text and return a JSON array of blocks. "
    "Each block has the fields \"type\" "
    "(Text|SectionHeader|Table|Equation|Code|List|Figure|Caption|Footnote|PageHeader|PageFooter), "
    "\"content\" (the text) and \"page\" (page number). Return ONLY valid JSON, no commentary.";

// Shared by the whole process. It is checked for NULL when an object is made but called without a
// check in ask, so it must stay set while an object is in use.
dovrik_pdf_vlm_chat_fn g_chat = dovrik_api_chat;

// The PNG comes through a pipe, so no file can clash with another's or stay behind.
int draw_page(const char* pdftoppm, const char* path, size_t page_index, dovrik_arena_t* arena,
              std::string_view* png) {
  // pdftoppm counts pages from 1: index 0 gives "-f 1 -l 1".
  const std::string number = std::to_string(page_index + 1);
  // A relative path may begin with a dash and would then be read as an option: "-scan.pdf" becomes
  // "./-scan.pdf", while "/tmp/a.pdf" stays as it is.
  const std::string file = (*path == '/' ? "" : "./") + std::string(path);
  // Without a name for the output after the file, pdftoppm writes the picture to its standard
  // output.
  const dovrik_program_result_t drawn = dovrik_program_run(
      {.words = {pdftoppm, "-png", "-f", number, "-l", number, "-r", "150", "-singlefile", file},
       .cap = picture_limit,
       .timeout_ms = timeout_ms,
       .drops_errors = true});
  // An interrupt ends the pass. Any other failure of the program merely sends the page to its text
  // layer.
  if (drawn.status == DOVRIK_PROC_INTERRUPTED) return -EINTR;
  if (drawn.status != DOVRIK_PROC_OK || drawn.exit_code != 0 || drawn.output.empty())
    return no_answer;
  // The output goes away with the result of the run, so the picture is copied to where the caller
  // can keep it.
  auto* bytes = static_cast<char*>(dovrik_arena_push(arena, drawn.output.size()));
  if (!bytes) return -ENOMEM;
  *png = {bytes, drawn.output.copy(bytes, drawn.output.size())};
  return 0;
}

// NULL unless the answer is a JSON array, bare or in a code fence.
const dovrik_json_t* parse_answer(std::string_view answer, dovrik_arena_t* arena) {
  const auto parse = [&](std::string_view text) {
    dovrik_json_t* json;
    const bool parsed = !dovrik_json_parse(text, arena, &json);
    return parsed && json->type == DOVRIK_JSON_ARRAY ? json : nullptr;
  };
  if (const dovrik_json_t* json = parse(answer)) return json;
  // Searching from the opening fence skips a language tag. In "```json\n[1]\n```" the array starts
  // at 8 and the last fence at 12, which leaves "[1]" and a line break to parse. Without a fence
  // start is npos, and with a single one before the array end lies before start; both give NULL.
  const size_t start = answer.find('[', answer.find("```")), end = answer.rfind("```");
  return start < end && end != answer.npos ? parse(answer.substr(start, end - start)) : nullptr;
}

// An unknown or missing type becomes plain text, so its content is kept.
dovrik_pdf_block_type_t type_of(std::string_view name) {
  if (name == "List") return LIST_ITEM;
  for (const auto type :
       {SECTION_HEADER, TABLE, EQUATION, CODE, FIGURE, CAPTION, FOOTNOTE, PAGE_HEADER, PAGE_FOOTER})
    if (name == dovrik_pdf_converter_block_type_name(type)) return type;
  return TEXT;
}

// Takes its memory from the arena of the page, as the block must outlive the scratch arena that
// holds the answer.
int add_block(block_t* page, dovrik_pdf_block_type_t type, const std::string& text,
              double confidence) {
  block_t* block = dovrik_pdf_block_new(page->arena, type, page->page_id);
  const char* clean = dovrik_arena_strdup(page->arena, dovrik_pdf_bytes_to_text(text).c_str());
  if (!block || !clean) return -ENOMEM;
  // For a figure a model more often has words than a path.
  (type == FIGURE && strpbrk(clean, " \n") ? block->caption : block->text) = clean;
  if (type == LIST_ITEM) block->list_marker = dovrik_pdf_list_marker(clean).kind;
  block->confidence = confidence;
  return dovrik_pdf_block_add_child(page, block);
}

// Content that is no string, the rows of a table say, is kept as its JSON.
const char* content_of(const dovrik_json_t& item, dovrik_arena_t* arena) {
  const dovrik_json_t* content = dovrik_json_object_get(&item, "content");
  if (!content || content->type == DOVRIK_JSON_NULL) return nullptr;
  if (content->type == DOVRIK_JSON_STRING) return content->string.bytes;
  dovrik_json_buf_t* text = dovrik_json_buf_new(arena);
  dovrik_json_buf_value(text, content);
  return dovrik_json_buf_finish(text);
}

int add_blocks(const dovrik_json_t& blocks, dovrik_arena_t* scratch, block_t* page) {
  for (const dovrik_json_t& item : std::span(blocks.array.items, blocks.array.count)) {
    const char* type = dovrik_json_str(dovrik_json_object_get(&item, "type"), "");
    const char* content = content_of(item, scratch);
    // An item without content is passed over. An error leaves the page half filled, which does no
    // harm because read_page then keeps it to itself.
    if (const int rc = content ? add_block(page, type_of(type), content, 0.8) : 0) return rc;
  }
  // Grouping has to wait until the items are all children of the page.
  return dovrik_pdf_converter_group_list_items(page, page->arena);
}

// Other failures may lie with the one request.
bool ends_all_requests(int rc) {
  // These concern the size, form or content of one request, so the next page may still succeed.
  // Any other code, that of a refused key for instance, stops the asking. Zero would count as such
  // too, so call this for failures alone.
  constexpr int own[] = {DOVRIK_ERR_API_CONTEXT_OVERFLOW, DOVRIK_ERR_API_INVALID_REQUEST,
                         DOVRIK_ERR_API_MODALITY,         DOVRIK_ERR_API_BODY_TOO_LARGE,
                         DOVRIK_ERR_API_FILTERED,         DOVRIK_ERR_API_MULTIPART,
                         DOVRIK_ERR_API_REQUEST,          DOVRIK_ERR_API_PARSE};
  return std::find(std::begin(own), std::end(own), rc) == std::end(own);
}

}  // namespace

// NULL leaves objects made from then on without a model.
void dovrik_pdf_converter_vlm_set_api(dovrik_pdf_vlm_chat_fn chat) {
  g_chat = chat;
}

dovrik_pdf_vision_t::dovrik_pdf_vision_t(dovrik_pdf_doc_t* doc, const char* path,
                                         const dovrik_api_config_t* api, const char* model,
                                         const char* pdftoppm)
    : doc_(doc),
      path_(path),
      pdftoppm_(pdftoppm),
      api_(api ? *api : dovrik_api_config_t{}),
      out_of_reach_(!api || !g_chat) {
  if (out_of_reach_) trouble_ = "no model is configured";
  // The argument goes before the model of the config, and the default serves when neither names
  // one. The config is a copy, so the caller's own stays unchanged.
  if (model) api_.model = model;
  if (!dovrik_is_set(api_.model)) api_.model = "gpt-4o";
  api_.timeout_ms = timeout_ms;
}

int dovrik_pdf_vision_t::ask(std::span<const dovrik_api_message_t> messages, dovrik_arena_t* arena,
                             char** answer) {
  // trouble_ is left alone here, so that it goes on naming the failure that put the model out of
  // reach.
  if (out_of_reach_) return no_answer;
  const dovrik_api_request_t request = {.messages = messages.data(),
                                        .message_count = messages.size(),
                                        .max_tokens = 4096,
                                        .no_stream = true};
  dovrik_api_response_t response = {};
  const dovrik_interrupt_scope_t keep_binding(dovrik_interrupt_current());
  const int rc = g_chat(&api_, &request, arena, nullptr, nullptr, nullptr, &response);
  // Comes before the other errors, since an interrupt must end the pass and not lead to the next
  // fallback.
  if (rc == DOVRIK_ERR_API_INTERRUPTED) return -EINTR;
  if (rc) {
    out_of_reach_ = ends_all_requests(rc);
    trouble_ = "the request to the model failed (rc=" + std::to_string(rc) + ")";
  } else if (response.finish_reason && strcmp(response.finish_reason, "length") == 0) {
    // A cut-off array would not parse, and read_page would then take the fragment for the text of
    // the page.
    trouble_ = "the model's answer was cut off";
  } else if (!dovrik_is_set(response.content)) {
    trouble_ = "the model's answer was empty";
  } else {
    *answer = response.content;
    return 0;
  }
  return no_answer;
}

int dovrik_pdf_vision_t::ask_with_picture(size_t page_index, dovrik_arena_t* arena, char** answer) {
  // Asked here as well as in ask, to spare the drawing of a page that no model will see.
  if (out_of_reach_) return no_answer;
  std::string_view png;
  if (const int rc = draw_page(pdftoppm_, path_, page_index, arena, &png)) {
    trouble_ = "pdftoppm (of poppler) is missing or could not draw the page";
    return rc;
  }
  return show(picture_prompt, png, arena, answer);
}

int dovrik_pdf_vision_t::show(const char* prompt, std::string_view png, dovrik_arena_t* arena,
                              char** answer) {
  const char* encoded = dovrik_base64_encode(arena, png.data(), png.size(), false);
  if (!encoded) return -ENOMEM;
  // Base64 makes four characters of three bytes, so a picture at the limit of 20 MiB grows to
  // about 28 million. The parts point into this string, which must therefore live until ask
  // returns.
  const std::string url = std::string("data:image/png;base64,") + encoded;
  const dovrik_api_part_t parts[] = {{.kind = DOVRIK_API_PART_TEXT, .text = prompt},
                                     {.kind = DOVRIK_API_PART_IMAGE_URL, .url = url.c_str()}};
  const dovrik_api_message_t message = {
      .role = DOVRIK_API_ROLE_USER, .parts = parts, .part_count = std::size(parts)};
  return ask({&message, 1}, arena, answer);
}

int dovrik_pdf_vision_t::ask_with_text(size_t page_index, const char* text, dovrik_arena_t* arena,
                                       char** answer) {
  std::string question;
  dovrik_pdf_buf_appendf(
      &question,
      "Analyze page %zu of the document. Return a JSON array of blocks.\n\nPage text:\n%s",
      page_index + 1, text);
  const dovrik_api_message_t messages[] = {
      {.role = DOVRIK_API_ROLE_SYSTEM, .content = text_prompt},
      {.role = DOVRIK_API_ROLE_USER, .content = question.c_str()}};
  return ask(messages, arena, answer);
}

int dovrik_pdf_vision_t::read_text(size_t page_index, dovrik_arena_t* scratch, block_t** page) {
  char *text, *answer;
  if (const int rc = dovrik_pdf_page_text(doc_, page_index, "text", scratch, &text)) return rc;
  // With no picture read and no text there is nothing left to fall back on. Each way to get here
  // has set trouble_, which completes the message.
  if (!*text)
    return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "it has no text layer, and %s",
                           trouble_.c_str());
  const int rc = ask_with_text(page_index, text, scratch, &answer);
  if (rc < 0) return rc;
  // answer is set only when rc is 0, so it must not be read otherwise.
  if (const dovrik_json_t* blocks = rc ? nullptr : parse_answer(answer, scratch)) {
    from_text_++;
    return add_blocks(*blocks, scratch, *page);
  }
  // The request itself succeeded, so ask has left no reason for this failure.
  if (rc == 0) trouble_ = "the model's answer was no JSON array";
  // A page counts either here or in from_text_, which is why note adds the two.
  without_model_++;
  // Gets the address of the caller's pointer, so read_page must hand out page as it stands after
  // this call.
  return dovrik_pdf_converter_text_blocks(doc_, page_index, false, (*page)->arena, page);
}

int dovrik_pdf_vision_t::read_page(size_t page_index, dovrik_arena_t* arena, block_t** out) {
  const dovrik_arena_scope_t scratch;
  block_t* page = dovrik_pdf_block_new(arena, PAGE, page_index + 1);
  if (!page || !scratch) return -ENOMEM;
  char* answer;
  int rc = ask_with_picture(page_index, scratch, &answer);
  if (rc == no_answer) {
    rc = read_text(page_index, scratch, &page);
  } else if (rc == 0) {
    const dovrik_json_t* blocks = parse_answer(answer, scratch);
    // Here an answer that is no array is kept whole as one text block, with less confidence than
    // the 0.8 of parsed blocks.
    rc = blocks ? add_blocks(*blocks, scratch, page) : add_block(page, TEXT, answer, 0.5);
  }
  // On failure *out stays as it was.
  if (rc == 0) *out = page;
  return rc;
}

// Empty when the model read each page from its picture. With one page in from_text_ and two in
// without_model_ it says 3 pages, 2 of them without the model. The reason is that of the latest
// trouble, not one for each page.
std::string dovrik_pdf_vision_t::note() const {
  std::string note;
  if (from_text_ + without_model_)
    dovrik_pdf_buf_appendf(
        &note, "%zu page(s) come from the text layer, %zu of them without the model: %s",
        from_text_ + without_model_, without_model_, trouble_.c_str());
  return note;
}

const char* dovrik_pdf_vision_t::ask_about(const dovrik_api_config_t* api, const char* prompt,
                                           std::string_view png, dovrik_arena_t* arena) {
  char* answer;
  if (!arena || png.empty()) return nullptr;
  // show uses neither document, path nor pdftoppm, so they may be NULL here. Any failure becomes
  // NULL, and its reason is lost with the temporary object.
  return dovrik_pdf_vision_t(nullptr, nullptr, api, nullptr, nullptr)
                 .show(prompt, png, arena, &answer)
             ? nullptr
             : answer;
}

const char* dovrik_pdf_converter_vlm_describe_figure(std::string_view png,
                                                     const dovrik_api_config_t* api,
                                                     dovrik_arena_t* arena) {
  constexpr char prompt[] =
      "Describe this figure in detail. Include title, axes labels, data trends, and key insights. "
      "Output as concise paragraph.";
  return dovrik_pdf_vision_t::ask_about(api, prompt, png, arena);
}

// The answer comes back as the model wrote it; that it is JSON is asked for but not checked.
const char* dovrik_pdf_converter_vlm_extract_table(std::string_view png,
                                                   const dovrik_api_config_t* api,
                                                   dovrik_arena_t* arena) {
  constexpr char prompt[] =
      "Extract this table as structured JSON. Include headers, data rows, and cell content. "
      "Preserve merged cells if present.";
  return dovrik_pdf_vision_t::ask_about(api, prompt, png, arena);
}
