/*
 * Calls the data tools by name with JSON arguments and compares the text that comes back. The
 * patch cases run first, in one project directory where later cases use files left by earlier
 * ones. The table of plain calls follows, with fits() deciding whether each result is the wanted
 * one. Random bytes, UUIDs and the 1 MiB limit have checks of their own, since their output
 * changes from run to run or their input is too long to write out. The planned number of checks
 * has to match what is run.
 */
#include "packs/pack_testing.h"

namespace {

// The order matters. The first case creates f with 19 bytes, the second copies it to old and must
// leave it unchanged after a failed test, and the dry run compares it with old again. There the
// removal of /c leaves {"p":19.99}, which is 11 bytes. Only the last case overwrites f, so a new
// case that needs the patched f belongs before it.
constexpr dovrik_pack_case_t patches[] = {
    {"a patch is written, with the file's mode", R"(echo '{"a": 1, "p": 19.99}' > f; chmod 600 f)",
     "json_patch",
     R"({"path":"f","patch":[{"op":"add","path":"/c","value":"x"},{"op":"remove","path":"/a"}]})",
     "2 op(s) applied, 19 bytes written",
     R"(is f '{"p":19.99,"c":"x"}' && ls -l f | grep -q '^-rw-------')"},
    {"all of it or nothing", "cp f old", "json_patch",
     R"({"path":"f","patch":[{"op":"remove","path":"/c"},{"op":"test","path":"/p","value":2}]})",
     "!json_patch: op #1 test failed at /p", "cmp f old"},
    {"a test alone writes nothing", "printf '{\n \"p\": 1}' > lines; cp lines old2", "json_patch",
     R"({"path":"lines","patch":[{"op":"test","path":"/p","value":1}]})", "nothing changed",
     "cmp lines old2"},
    {"a change says what becomes of the layout", "", "json_patch",
     R"({"path":"lines","patch":[{"op":"replace","path":"/p","value":2}]})", "It is one line now"},
    {"a dry run only shows", "", "json_patch",
     R"({"path":"f","dry_run":true,"patch":[{"op":"remove","path":"/c"}]})",
     "[dry_run] json_patch: 1 op(s) applied, 11 output bytes\n{\"p\":19.99}", "cmp f old"},
    {"but no secrets",
     R"(mkdir -p ~/.ssh; echo '"hidden"' > ~/.ssh/id_rsa; ln -s ~/.ssh/id_rsa key)", "json_patch",
     R"({"path":"key","dry_run":true,"patch":[]})", "!permission denied"},
    {"a pipe is not waited for", "mkfifo pipe", "json_patch", R"({"path":"pipe","patch":[]})",
     "!json_patch: open:"},
    {"what is no JSON stays", "echo '{} x' > f", "json_patch", R"({"path":"f","patch":[]})",
     "!is not valid JSON", R"(is f '{} x\n')"},
};

// The whole result; a part of it when it ends in "…" or is an error.
constexpr struct {
  const char *tool, *arguments;
  // A leading '!' asks for an error. Some entries mark a boundary: with at most 2 replacements,
  // "aa" is replaced without a marker, while "aaa" gives "bba" and one. Others can be worked out
  // by hand: 31 is 3 * 8 + 7, hence -0o37, and the empty YAML text becomes null, hence 4 bytes of
  // JSON.
  std::string_view want;
} calls[] = {
    {"json_extract", R"({"input":"{\"a\":[1.0,18446744073709551616]}","path":"a.*"})",
     "[1.0,18446744073709551616]"},
    {"json_extract", R"({"input":"{}\u0000junk","path":""})", "!input is not valid JSON"},
    {"json_validate", R"({"text":"{\"a\":1}"})", "valid: root_type=object, bytes=7"},
    {"json_validate", R"({"text":"{}\u0000junk"})",
     "invalid: syntax error (rc=-1000) at line 1, column …"},
    {"json_validate", "{\"text\":\"\\\"\xFF\\\"\"}",
     "invalid: syntax error (rc=-1000) at line 1, column …"},
    {"json_validate", R"({"text":"[-.0, 1e]"})",
     "invalid: syntax error (rc=-1000) at line 1, column …"},
    {"json_validate", R"({"text":"[1,"})",
     "invalid: input truncated mid-stream (rc=-1002) at line 1, column 4"},
    {"text_transform", R"({"op":"base64_encode","input":"a\u0000b"})", "YQBi"},
    {"text_transform", R"({"op":"base64_decode","input":"aGVsbG8="})",
     "[base64_decode: 5 bytes]\nhello"},
    {"text_transform", R"({"op":"base64_decode","input":"YQBi"})",
     "[base64_decode: 3 bytes]\n[holds a NUL or invalid UTF-8; shown in hex]\n610062"},
    {"text_transform", R"({"op":"base64_decode","input":"YQ\u0000Bi"})", "!invalid base64"},
    {"text_transform", R"({"op":"hex_encode","input":"Aé"})", "41c3a9"},
    {"text_transform", R"({"op":"hex_decode","input":"41 C3\na9"})", "[hex_decode: 3 bytes]\nAé"},
    {"text_transform", R"({"op":"hex_decode","input":"414"})", "!odd number"},
    {"text_transform", R"({"op":"url_encode","input":"a b!~é"})", "a%20b%21~%C3%A9"},
    {"text_transform", R"({"op":"url_decode","input":"a+b%21"})", "a b!"},
    {"text_transform", R"({"op":"url_decode","input":"%ff"})", "shown in hex]\nff…"},
    {"text_transform", R"({"op":"url_decode","input":"a%2"})", "!truncated '%XX'"},
    {"text_transform", R"({"op":"sort","input":"é\nb\n\nab\na\n"})", "\na\nab\nb\né\n"},
    {"text_transform", R"({"op":"uniq","input":"a\na\nb\na"})", "a\nb\na"},
    {"text_transform", R"({"op":"reverse_lines","input":"1\n2\n3\n"})", "3\n2\n1\n"},
    {"text_transform", R"({"op":"trim","input":" \n a b\t\r\n"})", "a b"},
    {"text_transform", R"({"op":"upper","input":"az{é1"})", "AZ{é1"},
    {"text_transform", R"({"op":"lower","input":"AZ[É1"})", "az[É1"},
    {"regex_test", R"j({"pattern":"D(\\d+)","text":"dd d12","icase":true})j",
     "#1 offset=3 len=3\n  match: d12\n  group 1: 12\n"},
    {"regex_test", R"({"pattern":"[a-z]+","text":"a\u0000bc","mode":"find_all"})",
     "#2 offset=2 len=2…"},
    {"regex_test", R"({"pattern":"^.","text":"é"})", "match: é…"},
    {"regex_test", R"({"pattern":"a[^b]","text":"a\u0000bc"})", "match: a\\x00…"},
    {"regex_test", R"({"pattern":"x","text":""})", "no match"},
    {"regex_test", R"({"pattern":"a.*?b","text":"ab"})", "!lazy repeats"},
    {"regex_test", R"j({"pattern":"(?i)ab","text":"AB"})j", "match: AB…"},
    {"regex_test", R"j({"pattern":"\\Aab","text":"ab"})j", "!escapes such as"},
    {"regex_test", R"j({"pattern":"a(?=b)","text":"ab"})j", "!look-arounds"},
    {"regex_test", R"({"pattern":"[a","text":"a"})", "!regex_test: pattern compile failed"},
    {"regex_replace", R"j({"pattern":"h(\\w+)o","replacement":"<&>\\1","text":"hello"})j",
     "[regex_replace: 1 replacement(s)]\n<hello>ell"},
    {"regex_replace",
     R"({"pattern":"a","replacement":"&","text":"aa","replace_all":false,"expand_replacement":false})",
     "[regex_replace: 1 replacement(s)]\n&a"},
    {"regex_replace", R"j({"pattern":"[“”](\\w*)","replacement":"<\\1>","text":"“é”"})j",
     "[regex_replace: 2 replacement(s)]\n<é><>"},
    {"regex_replace", R"({"pattern":"a","replacement":"b","text":"aa","max_replacements":2})",
     "[regex_replace: 2 replacement(s)]\nbb"},
    {"regex_replace", R"({"pattern":"a","replacement":"b","text":"aaa","max_replacements":2})",
     "bba\n[dovrik-truncated: kind=matches captured=2…"},
    {"string_hash", R"({"input":"a\u0000b"})",
     "sha256:59b271ae1bbcb1d31d41929817f4b16fb439eb4f31520b5ad1d5ce98920a7138"},
    {"crc_string", R"({"input":"123456789","algorithm":"crc32"})", "crc32:cbf43926"},
    {"crc_string", R"({"input":"123456789","algorithm":"crc32c"})", "crc32c:e3069283"},
    {"crc_string", R"({"input":"123456789","algorithm":"crc16-ibm"})", "crc16-ibm:bb3d"},
    {"crc_string", R"({"input":"123456789","algorithm":"crc16-ccitt"})", "crc16-ccitt:906e"},
    {"crc_string", R"({"input":"123456789","algorithm":"crc64-iso"})",
     "crc64-iso:6c40df5f0b497347"},
    {"crc_string", R"({"input":"","algorithm":"crc32"})", "crc32:00000000"},
    {"random_bytes", R"({"length":4097})", "!length"},
    {"calculate", R"({"expression":"-31","base":"oct"})",
     R"({"ok":true,"mode":"integer","expression":"-31","result":"-0o37","exact":true,"base10":"-31","hex":"-0x1f","bin":"-0b11111"})"},
    {"calculate", R"({"expression":"10/4","precision":2})",
     R"({"ok":true,"mode":"rational","expression":"10/4","result":"5/2","exact":true,"numerator":"5","denominator":"2","decimal":"2.50"})"},
    {"calculate", R"({"expression":"-2/3","mode":"decimal","precision":3})",
     R"("result":"-0.666","precision":3,"exact":false,"rational":"-2/3","rounding":"truncate"}…)"},
    {"calculate", R"({"expression":"7/2 + 4/2","mode":"integer","explain":true})",
     R"("exact":false,"base10":"5","hex":"0x5","bin":"0b101","integer_division_remainder":"1","truncation":"toward_zero","note":"integer division…)"},
    {"calculate", R"({"expression":"7/2 + 0.5","mode":"integer"})",
     R"("result":"7/2","exact":false…)"},
    {"calculate", R"({"expression":"1\u00002"})", "!trailing_input"},
    {"yaml_to_json", R"({"text":"a: [1]"})", R"({"a":[1]})"},
    {"yaml_to_json", R"({"text":"a: 1\u0000"})", "!yaml_to_json: parse failed: yaml: line 1"},
    {"yaml_validate", R"({"text":""})", "valid: bytes=0 json_bytes=4"},
    {"yaml_validate", R"({"text":"<<: 1"})", "invalid: yaml: line 1: merge keys…"},
};

// Decides how strictly a result is compared, from the first and last characters of want.
bool fits(const std::string& got, std::string_view want) {
  // The result has to be an error as well, so a success that happens to contain the words does not
  // pass. An error is matched by a part anyway; a "…" at its end would be searched for literally.
  if (want.starts_with('!')) return got.starts_with('!') && got.find(want.substr(1)) != got.npos;
  if (!want.ends_with("…")) return got == want;
  // "…" takes several bytes in UTF-8, so it is cut off at the place where it was found and not by
  // dropping one char. The rest may stand anywhere in the result: "match: AB…" is found after the
  // line with the offset. An error never passes here.
  return !got.starts_with('!') && got.find(want.substr(0, want.rfind("…"))) != got.npos;
}

}  // namespace

int test_data_packs() {
  // One project serves the whole function, so files written by one check are still there for the
  // next.
  dovrik_pack_project_t project;
  // One check for each table entry and three written out below. Another separate check has to
  // raise the 3.
  dovrik_test_plan(std::size(patches) + std::size(calls) + 3);
  project.run(patches);
  for (const auto& c : calls) {
    const std::string got = project.call(c.tool, c.arguments);
    // The check is named after the tool alone, and many entries share a tool. The arguments and
    // the real result are printed to show which one failed.
    if (!fits(got, c.want)) fprintf(stderr, "%s: %s\n", c.arguments, got.c_str());
    dovrik_test_ok(fits(got, c.want), c.tool);
  }

  // 16 bytes have to give 32 hex digits, and a second draw has to differ. The 999 bytes make 1332
  // base64 characters, enough for '+' or '/' to turn up almost surely if the standard alphabet
  // were used. The '!' in the set catches an error result.
  const std::string draw = project.call("random_bytes", R"({"length":16})");
  dovrik_test_ok(draw.size() == 32 && draw != project.call("random_bytes", R"({"length":16})") &&
                     project.call("random_bytes", R"({"length":999,"encoding":"base64url"})")
                             .find_first_of("!+/") == draw.npos,
                 "random bytes differ and are encoded as asked");
  // 64 is the largest count allowed. The list goes into a file so that the shell can check it.
  dovrik_test_write_file("uuids", project.call("uuid_v4", R"({"count":64})"));
  // sort -u removes duplicates and grep counts the lines of the right form, so 64 is reached only
  // if all are different and well formed. The fixed 4 is the version, and [89ab] the digit that
  // holds the variant bits.
  dovrik_test_ok(
      project.shell(
          "[ $(sort -u uuids | grep -cE "
          "'^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$') = 64 ]"),
      "UUIDs differ and have version and variant");
  // Spaces need no escape in JSON, so the text the tool sees is exactly size bytes long.
  const auto validate = [&](size_t size) {
    return project.call("yaml_validate", R"({"text":")" + std::string(size, ' ') + "\"}");
  };
  // Tries both sides of the limit: 1 << 20 is 1048576 bytes and is valid as blank YAML, and one
  // byte more is refused.
  dovrik_test_ok(fits(validate(1 << 20), "valid: bytes=1048576…") &&
                     fits(validate((1 << 20) + 1), "!exceeds 1 MiB cap"),
                 "exactly 1 MiB is taken");
  return dovrik_test_done();
}
