// The tools that write, and with their files those that convert and extract.
#include "api/api.h"
#include "image/image_jpeg.h"
#include "image/image_png.h"
#include "packs/pack_testing.h"
#include "pdf/pdf_font_testing.h"
#include "selftest/model_server.h"

namespace {

// The order counts, as the cases share one folder: "pages" makes the a.pdf that later ones read,
// and "transparency" must precede "a PNG", since it checks that no p.pdf was left behind. The last
// field, where present, is a shell command that must succeed after the call. The text
// "1\n2\n3\n4\n" has 8 bytes, so the plan says 8 + 256 = 264.
constexpr dovrik_pack_case_t cases[] = {
    {"no pages", "", "pdf_create", R"({"path":"a.pdf","pages":[]})", "!either 'pages'"},
    {"a plan", "", "pdf_create",
     R"({"path":"a.pdf","text":"1\n2\n3\n4\n","lines_per_page":2,"dry_run":true})",
     "[dry_run] pdf_create: 2 page(s), ~264 bytes", "test ! -e a.pdf"},
    {"pages", "", "pdf_create", R"({"path":"a.pdf","pages":["Hello PDF tools","Größe"]})",
     "(2 page(s), ~534 bytes)"},
    {"read back", "", "pdf_read", R"({"path":"a.pdf"})", "Hello PDF tools\n\fGröße\n"},
    {"the pages written are told", "", "pdf_create",
     R"({"path":"b.pdf","pages":["A\nB\nC"],"page_size":"200x120","font_path":"f.ttf"})",
     "(3 page(s)"},
    {"what can't be written is told", "", "pdf_create", R"({"path":"b.pdf","text":"Łódź 5"})",
     "\n2 characters (first \"Ł\") are not in the font"},
    {"a failure keeps the old file", "cp a.pdf old", "pdf_create",
     R"({"path":"a.pdf","text":"x","font_path":"p.png"})", "!no TrueType file", "cmp a.pdf old"},
    {"no room", "", "pdf_create", R"({"path":"a.pdf","text":"x","margin":306})", "!no room"},
    {"a size", "", "pdf_create", R"({"path":"a.pdf","text":"x","page_size":"A4"})",
     "!invalid page_size"},
    {"converted", "", "pdf_convert", R"({"path":"a.pdf","page_range":"2","format":"html"})",
     "id=\"page-2\">\n<p class=\"block\">Größe"},
    {"a list of pages", "", "pdf_convert", R"({"path":"a.pdf","page_range":"1,3"})",
     "!invalid page_range"},
    {"no model", "", "pdf_convert", R"({"path":"a.pdf","mode":"ocr"})",
     "[pdf_convert: 2 page(s) come from the text layer"},
    {"no pictures", "", "pdf_image_extract", R"({"path":"a.pdf"})",
     "Extracted 0 image(s).\npage 0: 0 image(s)\npage 1:"},
    {"another format", "", "pdf_embed_image", R"({"path":"p.pdf","image_path":"p.gif"})",
     "!must be .png or"},
    {"transparency", "", "pdf_embed_image", R"({"path":"p.pdf","image_path":"alpha.png"})",
     "!-1162", "test ! -e p.pdf"},
    {"a PNG", "", "pdf_embed_image", R"({"path":"p.pdf","image_path":"p.png"})",
     "(1 image page, PNG)"},
    {"a JPEG", "", "pdf_embed_image", R"({"path":"j.pdf","image_path":"p.JPG"})",
     "(1 image page, JPEG)"},
    {"decoded", "", "pdf_image_extract", R"({"path":"j.pdf"})", ".png\n"},
    {"beyond the pictures", "", "pdf_image_extract", R"({"path":"p.pdf","img_index":1})",
     "image 1: extract failed (rc=-22)"},
};

// Cuts the path out of the answer, from the first '/' to the end of that line, and compares the
// file there with the original byte for byte. The extracted file is removed only if it matched.
bool extracts(dovrik_pack_project_t* project, const std::string& pdf, const std::string& original) {
  std::string path = project->call("pdf_image_extract", R"({"native":true,"path":")" + pdf + "\"}");
  // Without a '/', find gives npos, on which substr would throw. min turns it into the length, the
  // path becomes empty and cmp fails, so the test fails in the ordinary way.
  path = path.substr(std::min(path.size(), path.find('/')));
  path = path.substr(0, path.find('\n'));
  return project->shell("cmp '" + path + "' " + original + " && rm '" + path + "'");
}

}  // namespace

int test_pdf_write_pack() {
  dovrik_test_plan(std::size(cases) + 3);
  dovrik_pack_project_t project;
  // Enough for the largest picture, 4 * 4 pixels of 4 channels; those with 3 channels use the
  // first 48 bytes.
  uint8_t pixels[64];
  for (size_t i = 0; i < sizeof pixels; i++) pixels[i] = i;
  dovrik_image_png_encode("p.png", 4, 4, 3, pixels);
  dovrik_image_png_encode("alpha.png", 4, 4, 4, pixels);
  // The suffix in capitals is on purpose: it checks that suffixes are compared without regard to
  // case.
  dovrik_image_jpeg_encode("p.JPG", 4, 4, 3, 90, pixels);
  dovrik_test_write_file("f.ttf", dovrik_ttf_test_font());
  project.run(cases);
  // Has to come after the cases, which create p.pdf and j.pdf.
  dovrik_test_ok(extracts(&project, "p.pdf", "p.png") && extracts(&project, "j.pdf", "p.JPG"),
                 "pictures come out as they went in");

  // The two decisions are taken apart because the tools mix both kinds: the output must be judged
  // like write_file, a font, a picture or a PDF to convert like read_file. Both have to be other
  // than 0, or equality would prove nothing.
  const int read = project.decide("read_file", R"({"file_path":".ssh/id_rsa"})");
  const int write = project.decide("write_file", R"({"file_path":".ssh/id_rsa","content":""})");
  dovrik_test_ok(
      read && write && project.decide("pdf_create", R"({"path":".ssh/id_rsa"})") == write &&
          project.decide("pdf_create", R"({"path":"a.pdf","font_path":".ssh/id_rsa"})") == read &&
          project.decide("pdf_embed_image", R"({"path":"a.pdf","image_path":".ssh/id_rsa"})") ==
              read &&
          project.decide("pdf_convert", R"({"path":".ssh/id_rsa"})") == read,
      "credential files are guarded");

  // Holds a single canned reply, enough for the one page asked for below.
  dovrik_model_server_t server(std::vector<dovrik_model_reply_t>{{R"([{"content":"seen"}])"}});
  const dovrik_api_config_t api = {.api_base = server.base(), .api_key = "k", .model = "m"};
  // Set only now: the case "no model" above needs a session without one.
  project.ctx.api = &api;
  dovrik_test_ok(project.call("pdf_convert", R"({"path":"a.pdf","mode":"vlm","page_range":"1"})")
                     .starts_with("seen"),
                 "the session's model is asked");
  return dovrik_test_done();
}
