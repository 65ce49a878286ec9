// The lz4 and brotli words. Their namesakes keep the input, so the table is ours alone.
#include "selftest/command_cases.h"

namespace {

constexpr command_case_t ours(command_case_t c) {
  c.peer = false;
  return c;
}

constexpr command_case_t cases[] = {
    ours({"f; ls; unlz4 -tv f.lz4 && unlz4 f.lz4; ls; cat f", "", "f.lz4\nf\nPtext\n"}),
    ours({"-k f; brotli f; ls; unbrotli f.br; cat f", "", "f.br\nf.lz4\nPtext\n"}),
    ours({"| brotli - | brotlicat | lz4cat", "data", "data"}),
    ours({"-c f > a.tlz4; brotli -c f > b.tbr; unlz4 a.*; unbrotli b.*; ls", "",
          "a.tar\nb.tar\nf\n"}),
    ours({"-df f; ls; cat f", "", "f\nPtext\n", 0, "dovrik lz4: f: not an LZ4 frame"}),
    ours({"-c f > /dev/null; unbrotli -f f; cat f", "", "Ptext\n", 0, "dovrik unbrotli: f: "}),
    ours({"-d f", "", "", 1, "f: does not have .lz4 suffix (use -f)"}),
    ours({"-kv f; lz4 f", "", "", 1, "f: done\ndovrik lz4: f.lz4 already exists; not overwritten"}),
    ours({"-9 f", "", "", 2, "dovrik lz4: unknown option: -9"}),
};

}  // namespace

int test_subcmd_compress() {
  // The fixture's text is also a sound bare LZ4 block.
  return dovrik_test_command("lz4 unlz4 lz4cat brotli unbrotli brotlicat", cases,
                             "printf 'Ptext\\n' > f");
}
