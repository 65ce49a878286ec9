// The tools yaml_to_json and yaml_validate.
#include "base/io_interrupt.h"
#include "packs/data/inline_text.h"
#include "text/yaml.h"
#include "tools/tool_registry.h"

namespace {

// Converts YAML text from the call to JSON in memory, or reports whether that conversion would
// work. Both tools take the same capped argument and run the same converter, so a text that one
// calls valid is one the other can convert. The converter leaves either its output or its error in
// a state object local to the call. A failed conversion is an error for the converting tool, but
// an ordinary answer for the validating one.
int dovrik_tool_yaml_to_json(const dovrik_pack_call_t& call) {
  std::string_view text;
  if (const int rc = dovrik_inline_text_capped(call, "yaml_to_json", "text", &text)) return rc;
  dovrik_yaml_state_t state;
  if (dovrik_yaml_to_json(text.data(), text.size(), &state) != 0)
    return call.answer(-1, "yaml_to_json: parse failed: %s", state.error);
  return call.answer(0, "%s", state.out.c_str());
}

int dovrik_tool_yaml_validate(const dovrik_pack_call_t& call) {
  std::string_view text;
  if (const int rc = dovrik_inline_text_capped(call, "yaml_validate", "text", &text)) return rc;
  dovrik_yaml_state_t state;
  // There is no separate check: the full conversion runs, and only the size of its output is used.
  if (dovrik_yaml_to_json(text.data(), text.size(), &state) == 0)
    return call.answer(0, "valid: bytes=%zu json_bytes=%zu", text.size(), state.out.size());
  // An interrupted conversion fails as well. Without this test, coming first, a stopped run would
  // be reported as a fault in the YAML.
  if (dovrik_is_interrupted()) return call.answer(-1, "yaml: interrupted by user");
  return call.answer(0, "invalid: %s", state.error);
}

// Shared by both tools, so a change to the argument or its stated cap reaches both.
constexpr const char* schema =
    R"({"type":"object","additionalProperties":false,"properties":{)"
    R"("text":{"type":"string","description":"The YAML document.  Cap 1 MiB."})"
    R"(},"required":["text"]})";

const dovrik_tool_def_t tools[] = {
    {.name = "yaml_to_json",
     .description =
         "Convert YAML text to RFC 8259 JSON in memory, suitable for json_extract / json_patch / "
         "json_validate.  Subset: block mappings and sequences, flow collections and plain and "
         "quoted scalars on one line, literal and folded block scalars, anchors and aliases, "
         "comments, a leading '---'.  Fails fast on anything else (explicit tags, merge keys, "
         "multi-document input, tabs in indentation, explicit indentation indicators, a document "
         "that is a bare scalar) rather than silently mishandling it.  No filesystem access.",
     .parameters_schema = schema,
     .handler = dovrik_pack_handler<dovrik_tool_yaml_to_json>,
     .state = PURE,
     .place = DOVRIK_PLACE_SPARE,
     .concurrency_safe = true,
     .is_read_only = true,
     .permission_group = "read"},
    {.name = "yaml_validate",
     .description = "Check whether YAML text parses under the subset of yaml_to_json.  Reports "
                    "'valid' with byte counts, or 'invalid: <reason>' with a line number when "
                    "available.  Use before yaml_to_json on untrusted input.",
     .parameters_schema = schema,
     .handler = dovrik_pack_handler<dovrik_tool_yaml_validate>,
     .state = PURE,
     .place = DOVRIK_PLACE_SPARE,
     .concurrency_safe = true,
     .is_read_only = true,
     .permission_group = "read"},
};

}  // namespace

int dovrik_tools_register_yaml() {
  return dovrik_tools_register_all(tools, std::size(tools));
}
