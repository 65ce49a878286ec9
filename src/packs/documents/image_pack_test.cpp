/*
 * Runs the picture conversion tool in a scratch project, first through calls whose answers and
 * files are checked, then through permission decisions. The calls share one directory and run in
 * order, so later ones use files left by earlier ones. The permission rules are loaded only
 * afterwards and so don't affect the calls.
 */
#include "config/config.h"
#include "packs/pack_testing.h"

namespace {

constexpr char tool[] = "image_convert";

// Each row has a name, shell setup, the tool, its arguments, the expected answer and a shell
// check; a leading "!" expects a failure. "in place" needs the b of the first row, and its 78
// bytes are 54 of BMP headers plus two rows of 12.
constexpr dovrik_pack_case_t cases[] = {
    {"converts", "", tool, R"({"input_path":"a.gif","output_path":"b","format":"jpg"})",
     "converted a.gif (gif) → b (jpeg)", "grep -q JFIF b"},
    {"in place", "", tool,
     R"({"input_path":"b","output_path":"b","format":"bmp","width":3,"height":2,"channel_mode":"RGBA"})",
     "(bmp)", "[ $(wc -c <b) = 78 ]"},
    {"a plan", "", tool,
     R"({"input_path":"a.gif","output_path":"c.png","quality":500,"width":3,"height":2,"channel_mode":"gray","filter":"sepia","palette_colors":16,"dither":true,"dry_run":true})",
     "(png, quality=100, resize=3x2, channels=1, filter=sepia, palette=16+dither)",
     "[ ! -e c.png ]"},
    {"a size that does not fit", "", tool,
     R"({"input_path":"a.gif","output_path":"c.png","width":4294967301,"height":1})",
     "!invalid width"},
    {"a short colour", "", tool,
     R"({"input_path":"a.gif","output_path":"c.png","bg_color":"#fff"})", "!invalid bg_color"},
    {"a reason, and the output stays", R"(printf '\377\330\377\302\0\2' > p; echo old > c.png)",
     tool, R"({"input_path":"p","output_path":"c.png"})",
     "!(rc=-1175)\\nprogressive JPEG is not supported", "is c.png 'old\\n'"},
    {"a pipe", "mkfifo pipe", tool, R"({"input_path":"pipe","output_path":"c.png"})",
     "!not a regular file"},
    {"or as the output", "", tool, R"({"input_path":"a.gif","output_path":"pipe","format":"png"})",
     "!not a regular file", "test -p pipe"},
    {"a key is not read", "mkdir -p ~/.ssh; cp a.gif ~/.ssh/id_rsa; ln -s ~/.ssh/id_rsa link", tool,
     R"({"input_path":"link","output_path":"d.png"})", "!", "[ ! -e d.png ]"},
};

constexpr struct {
  const char* arguments;
  int answer;
} decisions[] = {
    {R"({"input_path":"a.gif","output_path":"e.png"})", 0},
    {R"({"input_path":"a.gif","output_path":"~/.ssh/authorized_keys"})", MUST_ASK},
    {R"({"input_path":"hidden/a.gif","output_path":"e.png"})", DENY},
};

}  // namespace

int test_image_pack() {
  dovrik_test_plan(std::size(cases) + std::size(decisions));
  // A 1 x 1 GIF written byte by byte, the input of most rows.
  dovrik_pack_project_t project(
      R"(printf 'GIF87a\1\0\1\0\200\0\0abcxyz,\0\0\0\0\1\0\1\0\0\2\2L\1\0;' > a.gif)");
  project.run(cases);

  dovrik_perm_rule_t* rules = nullptr;
  dovrik_test_write_file("./rules", "permission.edit = allow\npermission.read.hidden/* = deny\n");
  dovrik_config_load_permissions("rules", &rules, &project.ctx.perm.rule_count);
  project.ctx.perm.rules = rules;
  for (const auto& c : decisions)
    dovrik_test_ok(project.decide(tool, c.arguments, DOVRIK_PERMISSION_MODE_ASK) == c.answer,
                   c.arguments);
  dovrik_config_free_permissions(rules);
  return dovrik_test_done();
}
