#include "tools/tool_schema.h"

#include <cstring>

#include "base/arena.h"
#include "base/json.h"
#include "selftest/tap.h"

int test_tool_schema() {
  static constexpr struct {
    const char *schema, *args, *message;
    bool of_server = false;
  } cases[] = {
      {R"({"type":"object","properties":{"a":{"type":"string"}},"required":["a"]})", R"({"a":"x"})",
       nullptr},
      {R"({"required":["a"]})", "{}", "$: missing 'a'"},
      {R"({"properties":{"a":{},"b":{}},"required":["a"],"additionalProperties":false})",
       R"({"c":1})", "$: unexpected property 'c' (known: a, b)"},
      {R"({"properties":{"a":{}},"additionalProperties":false})", R"({"a":1,"b":1})",
       "$: unexpected property 'b' (known: a)"},
      {R"({"properties":{"a":{}},"additionalProperties":{"type":"string"}})", R"({"b":1})",
       nullptr},
      {R"({"properties":{"a":{"type":"integer"}}})", R"({"a":1.5})",
       "$.a: expected integer, got number"},
      {R"({"properties":{"a":{"type":["integer","string"]}}})", R"({"a":null})",
       "$.a: expected integer or string, got null"},
      {R"({"properties":{"a":{"oneOf":[{"type":"integer"},{"type":"string"}]}}})", R"({"a":true})",
       "$.a: value matches no allowed schemas"},
      {R"({"properties":{"a":{"oneOf":[{"minimum":1},{"minimum":2}]}}})", R"({"a":3})",
       "$.a: value matches multiple allowed schemas"},
      {R"({"properties":{"a":{"enum":["x",1,null]}}})", R"({"a":1.0})",
       "$.a: value is not in enum (x)"},
      {R"({"properties":{"a":{"enum":["x",1,null]}}})", R"({"a":null})", nullptr},
      {R"({"properties":{"a":{"minimum":1,"maximum":2.5}}})", R"({"a":0})",
       "$.a: number below minimum (1)"},
      {R"({"properties":{"a":{"minimum":1,"maximum":2.5}}})", R"({"a":3})",
       "$.a: number above maximum (2.5)"},
      {R"({"properties":{"e":{"items":{"properties":{"o":{"minLength":1}}}}}})",
       R"({"e":[{"o":"x"},{"o":""}]})", "$.e[1].o: string shorter than minLength (1)"},
      {R"({"properties":{"a":{"maxLength":2}}})", R"({"a":"xyz"})",
       "$.a: string longer than maxLength (2)"},
      {R"({"properties":{"a":{"pattern":"^[a-f]+$"}}})", R"({"a":"abx"})",
       "$.a: string does not match required pattern ^[a-f]+$"},
      {R"({"properties":{"a":{"pattern":"(("}}})", R"({"a":"x"})", nullptr},
      {R"({"properties":{"a":{"minItems":1}}})", R"({"a":[]})",
       "$.a: array shorter than minItems (1)"},
      {R"({"properties":{"a":{"maxItems":1}}})", R"({"a":[1,2]})",
       "$.a: array longer than maxItems (1)"},
      {R"({"properties":{"a":{"pattern":"^\\d{4}é$","maxLength":5},"n":{"type":"integer"}}})",
       R"({"a":"2024é","n":3.0})", nullptr, true},
      {R"({"oneOf":[{"properties":{"k":{"const":1}}},{"$ref":"#/b"}]})", R"({"k":1})", nullptr,
       true},
      {R"({"patternProperties":{"^x":{}},"additionalProperties":false})", R"({"xa":1})", nullptr,
       true},
      {R"({"properties":{"n":{"type":"integer"}}})", R"({"n":3.5})",
       "$.n: expected integer, got number", true},
      {R"(["not a schema"])", "{}", nullptr},
      {R"({"type":)", "{}", "t: internal tool schema is invalid"},
  };
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) {
    dovrik_arena_scope_t arena;
    dovrik_tool_def_t def = {};
    def.name = "t";
    def.is_mcp = c.of_server;
    def.parameters_schema = c.schema;
    dovrik_json_t* args = nullptr;
    dovrik_json_parse(c.args, arena, &args);
    const char* message = nullptr;
    const int rc = dovrik_tools_validate_args(&def, args, arena, &message);
    const bool as_expected =
        c.message ? rc == -1301 && message && strcmp(message, c.message) == 0 : rc == 0;
    dovrik_test_ok(as_expected, c.message ? c.message : c.schema);
  }
  return dovrik_test_done();
}
