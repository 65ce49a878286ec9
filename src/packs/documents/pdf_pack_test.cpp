/*
 * Runs the tools that read PDFs on small files built in memory. write_files lays out the inputs,
 * the table then drives one tool call after another, and two checks after it cover what a table
 * row doesn't: the cut at the output cap and the permission decisions. The expected texts depend
 * on what write_files puts in, so the two have to change together.
 */
#include <cstring>

#include "base/utf8.h"
#include "packs/pack_testing.h"
#include "pdf/pdf_testing.h"

namespace {

// A leading '!' expects a refusal, a leading '-' that the text is absent. page_index counts from
// 0, page_range from 1: of two pages, "2 , 7, 1-5" gives page 2, drops 7 and cuts 1-5 to 1-2,
// hence Second, Hello, Second.
constexpr dovrik_pack_case_t cases[] = {
    {"all pages", "", "pdf_read", R"({"path":"a.pdf"})", "Hello\n\fSecond\n"},
    {"one page", "", "pdf_read", R"({"path":"a.pdf","page_index":1,"format":"html"})",
     "<p>Second</p>"},
    {"beyond the pages", "", "pdf_read", R"({"path":"a.pdf","page_index":99})",
     "!page_index 99 out of range (0..1)"},
    {"a range, in its order and cut to the file", "", "pdf_read",
     R"({"path":"a.pdf","page_range":"2 , 7, 1-5"})", "Second\n\fHello\n\fSecond\n"},
    {"a range without pages", "", "pdf_read", R"({"path":"a.pdf","page_range":"3-4"})",
     "!invalid page_range '3-4'"},
    {"a backward range", "", "pdf_read", R"({"path":"a.pdf","page_range":"1,2-1"})",
     "!invalid page_range"},
    {"a malformed range", "", "pdf_read", R"({"path":"a.pdf","page_range":"1;2"})",
     "!invalid page_range"},
    {"no PDF", "echo text > b.pdf", "pdf_info", R"({"path":"b.pdf"})",
     "!pdf_info: open failed: -1150\\nnot a PDF"},
    {"no text", "", "pdf_read", R"({"path":"blank.pdf"})", "[pdf_read: the pages hold no text"},
    {"locked", "", "pdf_read", R"({"path":"locked.pdf"})",
     "!-1157\\nthe file is encrypted and needs a password"},
    {"a wrong password", "", "pdf_read", R"({"path":"locked.pdf","password":""})",
     "!wrong password for"},
    {"locked lists", "", "pdf_metadata", R"({"path":"locked.pdf"})", "!needs a password"},
    {"info", "", "pdf_info", R"({"path":"a.pdf"})",
     "Keywords: \nVersion:  1.7\nPage size: 612 x 792 pts (letter)\nEncrypted: no\n"},
    {"locked info", "", "pdf_info", R"({"path":"locked.pdf"})", "Encrypted: yes"},
    {"locked info has no page count", "", "pdf_info", R"({"path":"locked.pdf"})", "-Pages:"},
    {"all lists", "", "pdf_metadata", R"({"path":"a.pdf"})",
     "Links: 0\n\nOutlines: 0\n\nForm fields: 1\n  [0] name=a type= value=éé"},
    {"what was filled in is listed whole", "", "pdf_metadata", R"({"path":"a.pdf"})", "éé end\n"},
    {"one list", "", "pdf_metadata", R"({"path":"a.pdf","section":"links"})", "-Outlines"},
};

void write_files() {
  dovrik_pdf_test_file_t file, locked;
  // The 200 bytes 0xE9 come out as é, two bytes of UTF-8 apiece, so 400 bytes precede " end".
  // Finding that end shows that the value wasn't shortened.
  file.add(1, "/AcroForm<</Fields[<</T(a)/V(" + std::string(200, '\xe9') + " end)>>]>>");
  file.add(2, "/Kids[3 0 R<</Contents 6 0 R>>]");
  file.objects[6] = dovrik_pdf_test_stream("(Second)Tj");
  locked.trailer = "/Encrypt<</R 3>>";
  dovrik_test_write_file("a.pdf", file.bytes());
  dovrik_test_write_file("locked.pdf", locked.bytes());
  dovrik_test_write_file("blank.pdf", dovrik_pdf_test_file_t("").bytes());
  // Byte 0x80 reads as €, three bytes in UTF-8: 400000 of them and a newline make the total of
  // 1200001. The cap, 1048576, is 3 * 349525 + 1 and so falls inside a character; the cut has to
  // step back.
  dovrik_test_write_file("long.pdf",
                         dovrik_pdf_test_file_t("(" + std::string(400000, '\x80') + ")Tj").bytes());
}

}  // namespace

int test_pdf_pack() {
  dovrik_test_plan(std::size(cases) + 2);
  dovrik_pack_project_t project;
  write_files();
  project.run(cases);

  const dovrik_arena_scope_t arena;
  dovrik_json_t* args;
  char* text = nullptr;
  dovrik_json_parse(R"({"path":"long.pdf","page_index":0})", arena, &args);
  dovrik_tools_find("pdf_read")->handler(args, arena, &project.ctx, &text, nullptr);
  dovrik_test_ok(
      dovrik_utf8_valid(text) &&
          strstr(text, "€\n[dovrik-truncated: kind=output captured=1048576 total=1200001"),
      "a long page is cut between characters");

  const char* secret = R"({"path":".ssh/id_rsa"})";
  // Checked to be other than 0, or the comparisons would also hold if nothing were guarded.
  const int as_file = project.decide("read_file", R"({"file_path":".ssh/id_rsa"})");
  dovrik_test_ok(as_file != 0 && project.decide("pdf_read", secret) == as_file &&
                     project.decide("pdf_info", secret) == as_file &&
                     project.decide("pdf_metadata", secret) == as_file,
                 "credential files are guarded as from read_file");
  return dovrik_test_done();
}
