/*
 * Runs a table of cases for tools that describe and hash files, in one shared project. A row gives
 * a title, shell commands that prepare files, a tool, its JSON arguments and the text to expect.
 * The first row makes big and link, which later rows read, so it has to stay first.
 */
#include "packs/pack_testing.h"

namespace {

// The algorithm must be a string literal, since it is joined to its neighbours at compile time.
#define HASH(algorithm) "", "file_hash", R"({"path":"big","algorithm":")" algorithm R"("})"

// The 588895 bytes of big are 9 lines of 2 bytes, 90 of 3, 900 of 4, 9000 of 5, 90000 of 6 and one
// of 7. In cut, the two-byte ä follows 8191 spaces and so straddles byte 8192.
constexpr dovrik_pack_case_t cases[] = {
    {"a link is not followed", "seq 100000 >big; ln -s big link", "file_stat", R"({"path":"link"})",
     R"("symlink_target":"big")"},
    // The file is several blocks long.
    {"sha256", HASH("sha256"), "b2bc7d3f8b652d2ec96865b68ad8f80e22cca174abe1aed7889e242a747d590f"},
    {"crc32", HASH("crc32"), R"("c1100f0d")"},
    {"crc32c", HASH("crc32c"), R"("305bf535")"},
    {"crc16-ibm", HASH("crc16-ibm"), R"("cde2")"},
    {"crc16-ccitt", HASH("crc16-ccitt"), R"("e69a")"},
    {"crc64-iso", HASH("crc64-iso"), R"("21bb656f695b4df3")"},
    {"a text", "", "wc", R"({"path":"link"})",
     R"("encoding":"utf-8","bytes":588895,"binary":false,"lines":100000,"word_count":100000,)"},
    {"the size of a binary file", "head -c 20000 /dev/zero >zeros", "file_meta",
     R"({"path":"zeros"})", R"("bytes":20000,"binary":true)"},
    {"a text that begins like a bitmap", "echo 'BMW and other makers' >cars", "file_meta",
     R"({"path":"cars"})", "text/plain"},
    {"a bitmap", R"(printf 'BM6\0\0\0\0\0\0\0006\0\0\0(\0\0\0' >bmp)", "file_meta",
     R"({"path":"bmp"})", "image/bmp"},
    {"a character at the sample's end", "printf '%8191sä' '' >cut", "wc", R"({"path":"cut"})",
     R"("char_count":8192)"},
    {"UTF-32 is no UTF-16", R"(printf '\377\376\0\0' >wide)", "wc", R"({"path":"wide"})",
     "utf-32le"},
    {"a device", "", "wc", R"({"path":"/dev/zero"})", "!not a regular file"},
    {"a pipe", "mkfifo pipe", "file_hash", R"({"path":"pipe"})", "!not a regular file"},
    {"the environment", "", "file_hash", R"({"path":"/proc/self/environ"})", "-!digest"},
    {"a path", "", "resolve_path", R"({"path":"x/../link"})", R"(/big","readable":true)"},
};

}  // namespace

int test_file_info_pack() {
  dovrik_test_plan(std::size(cases));
  dovrik_pack_project_t().run(cases);
  return dovrik_test_done();
}
