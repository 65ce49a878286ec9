#include "base/xml.h"

#include <string>

#include "selftest/tap.h"

namespace {

std::string times(int count, const std::string& piece) {
  std::string all;
  while (count-- > 0) all += piece;
  return all;
}

// The root written again, or the code.
std::string again(const std::string& text) {
  const dovrik_arena_scope_t arena;
  dovrik_xml_doc_t* doc;
  const int rc = dovrik_xml_parse(text, arena, &doc);
  return rc ? std::to_string(rc) : dovrik_xml_serialize_node(doc->root, arena);
}

}  // namespace

int test_xml() {
  const struct {
    const char* what;
    std::string text, result;
  } cases[] = {
      {"what surrounds the root",
       "\xEF\xBB\xBF <?xml version='1.0' encoding = \"utf8\"?><!-- - --><r/> <!---->", "<r />"},
      {"content", "<r a='\"'b=\"&apos;\">&lt;<![CDATA[<&>]]><!--x--><?p?><q></q ></r>",
       "<r a=\"&quot;\" b=\"&apos;\">&lt;<![CDATA[<&>]]><q /></r>"},
      {"numbers and bare ampersands", "<r>&#65;&#xe9;&#0;&#x110000; & b</r>",
       "<r>Aé&amp;#0;&amp;#x110000; &amp; b</r>"},
      {"namespaces stay", "<r xmlns='a' xmlns:p='&amp;'/>", "<r xmlns=\"a\" xmlns:p=\"&amp;\" />"},
      {"ampersands take linear time", "<r>" + times(300000, "&#") + ";</r>",
       "<r>" + times(300000, "&amp;#") + ";</r>"},
      {"a DOCTYPE", "<!DOCTYPE r><r/>", "-1200"},
      {"a second root", "<r/><r/>", "-1200"},
      {"128 levels", times(128, "<a>"), "-1208"},
      {"129 levels", times(129, "<a>"), "-1201"},
      {"an open value", "<r a='", "-1202"},
      {"another encoding", "<?xml encoding='ISO-8859-1'?><r/>", "-1204"},
      {"a bad name", "<1/>", "-1205"},
      {"no quotes", "<r a=1/>", "-1206"},
      {"256 attributes", "<r" + times(256, " a=''") + ">", "-1208"},
      {"257 attributes", "<r" + times(257, " a=''") + ">", "-1206"},
      {"an unknown entity", "<r>&nbsp;</r>", "-1207"},
      {"a surrogate", "<r>&#xD800;</r>", "-1207"},
      {"another end", "<a></b>", "-1209"},
  };
  dovrik_test_plan(std::size(cases) + 3);
  for (const auto& c : cases) dovrik_test_ok(again(c.text) == c.result, c.what);

  const dovrik_arena_scope_t arena;
  dovrik_xml_doc_t* doc;
  const std::string text = "<d xmlns:p='outer'><i id='1' xmlns:p='inner'>x</i><i><p:c>y</p:c></i>" +
                           times(20, "<o>.</o>") + "</d>";
  dovrik_xml_node_t** items;
  if (dovrik_xml_parse(text, arena, &doc) ||
      dovrik_xml_find_all(doc->root, "i", arena, &items) != 2)
    return 1;
  dovrik_test_ok(dovrik_xml_get_attr(items[0], "id") == std::string("1") &&
                     !dovrik_xml_get_attr(items[0], "xmlns:p"),
                 "attributes");
  dovrik_test_ok(dovrik_xml_get_text(doc->root, arena) == "xy" + times(20, "."), "all text");
  dovrik_test_ok(dovrik_xml_find(items[1], "p:c")->ns_uri == std::string("outer"),
                 "a prefix is bound by ancestors, not by siblings");
  return dovrik_test_done();
}
