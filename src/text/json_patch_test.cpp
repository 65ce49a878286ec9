/*
 * Runs a table of small documents through the patch and dotted-path functions and compares each
 * outcome, as text, with the wanted one. A helper turns a row into one string: it loads the
 * document afresh, picks the function by the request's first character and returns the written
 * result, or the error behind a "!". Success and failure thus share one comparison, and no row
 * sees the changes of another.
 */
#include "text/json_patch.h"

#include "selftest/tap.h"

namespace {

// The new document, or "!" and the error. What is no array is taken as a dotted path.
std::string run(std::string_view text, const char* request) {
  dovrik_json_document_t document;
  if (!document.load(text)) return "!not JSON";
  dovrik_buffer_t out;
  std::string error;
  if (*request == '[') {
    // The arena lives until the end of this block, so the document is written inside it, while the
    // parsed operations and their values still exist.
    const dovrik_arena_scope_t arena;
    dovrik_json_t* patch = nullptr;
    // There is no "!" in front, so a request that doesn't parse can't pass for a patch error; no
    // row wants this text.
    if (dovrik_json_parse(request, arena, &patch) != 0) return "bad test";
    // Written on success alone: after a failed operation the document is half changed, and the
    // error text becomes the result.
    if (dovrik_json_patch_apply(&document, {patch->array.items, patch->array.count}, &error) == 0)
      document.write(*document.root(), &out);
  } else {
    dovrik_json_extract(&document, request, &out, &error);
  }
  return error.empty() ? std::string(out.view()) : "!" + error;
}

}  // namespace

int test_json_patch() {
  constexpr const char* list = R"({"a":[10,20],"b":1})";
  // Shared by the rows whose last path part is empty, "+1" or "01": each of these is refused as an
  // index, though 1 itself would be in range.
  constexpr const char* no_index = "!op #0: json_patch: remove: array index out of range";
  const struct {
    const char* what;
    // An owning string, because the nesting row builds its 100000 brackets at run time.
    std::string document;
    const char *request, *want;
  } cases[] = {
      {"untouched values keep their spelling",
       R"( {"\u0061" : [19.99, 1.0, 1E400, 123456789012345678901234], "s": "]\" ,"} )",
       R"([{"op":"add","path":"/a/1","value":{"x":[0.1,1e21,"\n"]}}])",
       R"({"\u0061":[19.99,{"x":[0.1,1e+21,"\n"]},1.0,1E400,123456789012345678901234],"s":"]\" ,"})"},
      {"later operations see earlier ones", "{}",
       R"([{"op":"add","path":"/~1~0~","value":[1]},{"op":"add","path":"/~1~0~/-","value":2},{"op":"remove","path":"/~1~0~/0"},{"op":"add","path":"/","value":null}])",
       R"({"/~~":[2],"":null})"},
      {"a replaced member goes last, an element stays", list,
       R"([{"op":"replace","path":"/a/0","value":9},{"op":"test","path":"/a","value":[9,20.0]},{"op":"replace","path":"/a","value":2}])",
       R"({"b":1,"a":2})"},
      {"the root is replaced", list, R"([{"op":"replace","path":"","value":"x"}])", R"("x")"},
      {"but not removed", list, R"([{"op":"remove","path":""}])",
       "!op #0 cannot remove document root"},
      {"an empty index", list, R"([{"op":"remove","path":"/a/"}])", no_index},
      {"a signed index", list, R"([{"op":"remove","path":"/a/+1"}])", no_index},
      {"a leading zero", list, R"([{"op":"remove","path":"/a/01"}])", no_index},
      {"behind the end", list, R"([{"op":"add","path":"/a/3","value":1}])",
       "!op #0: json_patch: add: array index out of range"},
      {"no parent", list, R"([{"op":"add","path":"/x/y/z","value":1}])",
       "!op #0 path not found: /x/y/z"},
      {"a repeated key", R"({"a":{},"\u0061":{}})", R"([{"op":"add","path":"/a/b","value":1}])",
       "!op #0 path goes through a repeated key: /a/b"},
      {"a NUL does not end a pointer", list, R"([{"op":"remove","path":"/b\u0000x"}])",
       "!op #0: json_patch: remove: object key not found"},
      {"objects are equal in any order", list,
       R"([{"op":"test","path":"","value":{"b":1,"a":[10,20]}},{"op":"test","path":"/b","value":"1"}])",
       "!op #1 test failed at /b"},
      {"large integers compare exactly", "[9007199254740993]",
       R"([{"op":"test","path":"/0","value":9007199254740992}])", "!op #0 test failed at /0"},
      {"no move", list, R"([{"op":"move","from":"/a","path":"/c"}])",
       "!op #0 unknown op 'move' (supported: add, remove, replace, test)"},
      {"a dotted path", R"({"a":[0,{"n":1.10}]})", "a..1.n", "1.10"},
      {"wildcards flatten", R"({"g":[{"v":[1,2]},3,{"v":{"k":"x"}}]})", "g.*.v.*", R"([1,2,"x"])"},
      {"a wildcard may miss", list, "b.*", "[]"},
      {"a plain path may not", list, "a.2", "!path not found: a.2"},
      {"a trailing comma", "[1,]", "", "!not JSON"},
      {"two words", "[1 2]", "", "!not JSON"},
      {"half a number", "1.", "", "!not JSON"},
      {"endless nesting", std::string(100000, '['), "", "!not JSON"},
  };
  dovrik_test_plan(std::size(cases));
  // In the row "g.*.v.*" the first wildcard reaches three members; the 3 has no "v" and drops out,
  // the others give 1, 2 and "x", in one flat array.
  for (const auto& c : cases) dovrik_test_ok(run(c.document, c.request) == c.want, c.what);
  return dovrik_test_done();
}
