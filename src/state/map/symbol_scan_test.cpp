/*
 * Runs the line scanner over short texts in the languages it knows and compares all that it finds,
 * in order, with one string. A definition missed, invented or given the wrong kind fails the case.
 * Line numbers are not compared.
 */
#include "state/map/symbol_scan.h"

#include <string>

#include "selftest/tap.h"

int test_symbol_scan() {
  // Many lines are there to be rejected. In a.c, proto ends in ";" where a body should open, and
  // the blank line after EXPORT(find) keeps the brace of struct node from counting as its body. In
  // a.cpp, the colon after Shape::Shape(int a) allows the commas of the initialisers up to "{". In
  // a.py, "class of things here" fails because more words follow the name. In A.java, "return new
  // B(a) {" has the look of a method, but its first word is a statement.
  static constexpr struct {
    const char *file, *text, *symbols;
  } cases[] = {
      {"a.c",
       "#define MAX 3\nint proto(int a,\n\t  int b);\nstatic struct node *\nfind(int (*f)(int))\n"
       "\t__acquires(lock)\n{\n\tfor_each(x) {\n}\nEXPORT(find)\n\nstruct node {\nstruct node "
       "*head;\n"
       "typedef struct {\n} pair_t;\ntypedef int (*visit_fn)(void);\n"
       "static void __printf(1, 2) say(char *f, ...) {\nint table[size(3)] = {\n",
       "macro MAX|function find|struct node|type pair_t|type visit_fn|function say|"},
      {"a.cpp",
       "class API Shape final : public Base<int, 2> {\n  int area() const {\n  } else if (x) {\n"
       "  else if (x) {\n  void later();\nenum class Mode : int {\nclass Later;\n"
       "std::map<int, int> Shape::load(int a) {\r\nShape::Shape(int a)\n    : a_(a), b_(2) {}\n"
       "using id_t = int;\n",
       "class Shape|method area|enum Mode|function Shape::load|function Shape::Shape|type id_t|"},
      {"a.py",
       "\xEF\xBB\xBF"
       "class A(B):\n    async def run(self):\n    class of things here\ndefault = 1\ndef f(): "
       "pass",
       "class A|method run|function f|"},
      {"a.go", "func (s *S) Run() {\nfunc New[T any]() {\ntype S struct {\ntype ID int\n",
       "method Run|function New|struct S|type ID|"},
      {"a.js",
       "export default async function* go() {\nconst add = async (a, b) => a + b\nconst n = (1 + "
       "2)\n"
       "  render({a}) {\n  if (x) {\n  it('x', function () {\n  })\nclass A extends B {\n",
       "function go|function add|method render|class A|"},
      {"a.ts",
       "export interface P {\ntype Q = P\n  private load(a: P): Promise<Q> {\n  type: string\n",
       "interface P|type Q|method load|"},
      {"a.rs",
       "pub(crate) const fn id<T>() {\npub struct S;\n    pub unsafe extern \"C\" fn raw() "
       "{\nmacro_rules! m {\n",
       "function id|struct S|method raw|macro m|"},
      {"A.java",
       "public final class A implements B {\n  public List<X> all(int a) throws E, F {\n"
       "    return new B(a) {\n    call(a);\n",
       "class A|method all|"},
      {"a.cs", "public record struct P(int X);\n  public int Twice(int a) => a * 2;\n",
       "struct P|method Twice|"},
      {"a.rb", "module M\n  class A::B < C\n    def self.empty? a\n",
       "module M|class A::B|method empty?|"},
      {"a.php", "trait T {\n  public static function &get() {\n", "trait T|method get|"},
      {"a.swift", "@objc public protocol P {\n  class func make() {\n", "interface P|method make|"},
      {"a.kt", "enum class E {\nsuspend fun <T> String.shout() {\n", "class E|function shout|"},
      {"a.sh", "build-all() {\nfunction clean {\nrun $(x)\n", "function build-all|function clean|"},
  };
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) {
    std::string found;
    // Only the ending of the name matters, no such file exists. It must be a known one, since the
    // result is used without a test for null.
    dovrik_symbol_scan(*dovrik_symbol_language(c.file), c.text, [&](const dovrik_symbol_t& s, int) {
      found.append(s.kind).append(" ").append(s.name).append("|");
    });
    // A failed case is reported under what was really found, which shows the difference at once.
    dovrik_test_ok(found == c.symbols, found == c.symbols ? c.file : found.c_str());
  }
  return dovrik_test_done();
}
