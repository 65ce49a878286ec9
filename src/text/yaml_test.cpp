/*
 * Runs a table of YAML documents through the converter to JSON and checks what comes out. A row
 * holds the input and either the exact JSON or, behind "!", a part of the error text; one loop
 * converts each row and reports it as one TAP result. Two helpers build inputs that are too long
 * to write out, for the limits on nesting and expanded size and for a repeated key far down.
 */
#include "text/yaml.h"

#include <algorithm>

#include "selftest/tap.h"

namespace {

// Each line's list names the anchor of the line before nine times, so the expanded size grows
// ninefold a line: "a" holds 9 letters, "b" 81, and "j", the tenth, 9^10, about 3.5 billion. The
// text itself stays below 400 bytes, so only a limit on the expanded output can stop it.
std::string alias_bomb() {
  std::string text = "a: &a [xxxxxxxxx]\n";
  for (char name = 'b'; name <= 'j'; name++) {
    text += {name, ':', ' ', '&', name, ' ', '['};
    // The cast is needed because name - 1 is an int, which a braced list of char does not accept.
    // The comma behind the last alias is valid in a YAML flow sequence.
    for (int i = 0; i < 9; i++) text += {'*', static_cast<char>(name - 1), ','};
    text += "]\n";
  }
  return text;
}

// Lines "kN:", each deeper than the last by `step`.
std::string keys(size_t count, size_t step) {
  std::string text;
  for (size_t i = 0; i < count; i++)
    text.append(i * step, ' ').append("k" + std::to_string(i)) += ":\n";
  return text;
}

}  // namespace

int test_yaml() {
  const struct {
    std::string yaml, want;  // JSON, or "!" and a part of the error
  } cases[] = {
      {"# only this\n", "null"},
      {"--- # c\non: yes # c\n1: ~\nn: [-0.5e3, 007, .5, 1., 0x10]\ne:\n...\n# c",
       R"({"on":true,"1":null,"n":[-0.5e3,"007",".5","1.","0x10"],"e":null})"},
      {"\xEF\xBB\xBF"
       "a: 1\r\nb: |\r\n  x\r\n",
       R"({"a":1,"b":"x\n"})"},
      {"a: \"x # \\u00e9\\n\\\\\" # c\n'b''': 'it''s'\nc: a#b:c",
       R"({"a":"x # é\n\\","b'":"it's","c":"a#b:c"})"},
      {"s:\n- name: x\n  with:\n    k: v\n  l:\n  - 1\n-\n  - 2\nt: 3",
       R"({"s":[{"name":"x","with":{"k":"v"},"l":[1]},[2]],"t":3})"},
      {"- \"a\": 1\n- it's: 1\n- - a\n  - b\n- {a: 1}\n- # c: d\n- 'x: y'",
       R"([{"a":1},{"it's":1},["a","b"],{"a":1},null,"x: y"])"},
      {"a: {http://y: 1, \"b\":[c d, {}], e:, }",
       R"({"a":{"http://y":1,"b":["c d",{}],"e":null}})"},
      {"d: &d\n  t: &n 30\np: *d\nq: [*n, &n x, *n]\n&k 1: *k",
       R"({"d":{"t":30},"p":{"t":30},"q":[30,"x","x"],"1":1})"},
      {"a: &x [&x 1]\nb: *x", R"({"a":[1],"b":1})"},
      {"a: |\n\n  #!/bin/sh\n  \tx\n    \n  y\n\n# c\nb: 1",
       R"({"a":"\n#!/bin/sh\n\tx\n  \ny\n","b":1})"},
      {"- >-\n a\n b\n\n c\n  d\n\n e\n- |+\n x\n\n- |\n- &s >\n z",
       R"(["a b\nc\n d\n\ne","x\n\n","","z\n"])"},
      {"a: [x: 1]", "!expected ',' or ']'"},
      {"--- [1, 2]", "!content on the line of ---"},
      {"a: 1\n...\nb: 2", "!line 3: multi-document"},
      {"a: 1\n---\nb: 2", "!line 2: multi-document"},
      {"- ? a", "!explicit keys"},
      {"a: &x 1\n*x : 2", "!aliases as keys"},
      {"[a]: 1", "!expected mapping entry"},
      {"a: b: c", "!cannot hold ': '"},
      {"a: - b", "!cannot begin with '-'"},
      {"a: \"x\" y", "!trailing junk"},
      {"a: 'x", "!unterminated quoted"},
      {"a: [[1] [2]]", "!expected ','"},
      {"a: [1, # c ]", "!unterminated flow sequence"},
      {"a: | x\n  y", "!block scalar header"},
      {"a: |2\n  x", "!block scalar header"},
      {"a: |\n   \n  x", "!deeper than its text"},
      {"a: b\n  c", "!line 2: extra content"},
      {"a: 1\n'a': 2", "!line 2: repeated key \"a\""},
      {"a: {b: 1, b: 2}", "!repeated key"},
      {keys(40, 0) + "k30: 1", "!line 41: repeated key"},
      {"a:\n\tb: 1", "!line 2: tab character"},
      {"a: !!str 1", "!explicit tags"},
      {"a:\n  <<: 1", "!merge keys"},
      {"a: *x\nb: &x 1", "!unknown anchor `&x`"},
      {"a: &x 1\nb: &x [*x]", "!inside its own anchor"},
      {"a: &x.y 1", "!anchor names"},
      {"a: \"\\ud800\"", "!surrogate"},
      {std::string("a: 1\0x", 6), "!control character"},
      {"a: \xFF", "!invalid UTF-8"},
      {keys(18, 1), "!nesting exceeds 16"},
      {"a: " + std::string(100000, '['), "!flow nesting exceeds 128"},
      {alias_bomb(), "!16 MiB"},
  };
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) {
    dovrik_yaml_state_t state;
    // The size goes along because one row has a NUL byte inside, for which its string is built
    // with an explicit length of 6.
    const bool converted = dovrik_yaml_to_json(c.yaml.data(), c.yaml.size(), &state) == 0;
    const std::string got = converted ? state.out : state.error;
    std::string name = got;
    // In a TAP description "#" can begin a directive such as SKIP, so it is replaced in the name.
    // The comparison below still uses the unchanged text.
    std::replace(name.begin(), name.end(), '#', '_');
    dovrik_test_ok(
        c.want[0] == '!' ? !converted && got.find(c.want.substr(1)) != got.npos : got == c.want,
        name.c_str());
  }
  return dovrik_test_done();
}
