/*
 * Recognises accents that stand alone and joins them to letters, both by one table. A caller turns
 * the text of an accent into its combining mark with the first function and passes that mark to
 * the second with the letter's text.
 */
#include "pdf/text/pdf_accent.h"

#include "base/utf8.h"
#include "pdf/pdf_encoding.h"

namespace {

// `letters` and `joined` run in parallel: a letter's position in one is that of its accented form
// in the other, so they must grow together.
constexpr struct {
  char32_t mark;
  std::u32string_view alone;
  std::string_view letters;
  std::u32string_view joined;  // the letters with the mark on them
} accents[] = {
    {0x0300, U"`", "AEINOUWYaeinouwy", U"ÀÈÌǸÒÙẀỲàèìǹòùẁỳ"},
    {0x0301, U"´", "ACEGIKLMNOPRSUWYZacegiklmnoprsuwyz", U"ÁĆÉǴÍḰĹḾŃÓṔŔŚÚẂÝŹáćéǵíḱĺḿńóṕŕśúẃýź"},
    {0x0302, U"ˆ^", "ACEGHIJOSUWYZaceghijosuwyz", U"ÂĈÊĜĤÎĴÔŜÛŴŶẐâĉêĝĥîĵôŝûŵŷẑ"},
    {0x0303, U"˜~", "AEINOUVYaeinouvy", U"ÃẼĨÑÕŨṼỸãẽĩñõũṽỹ"},
    {0x0304, U"¯", "AEGIOUYaegiouy", U"ĀĒḠĪŌŪȲāēḡīōūȳ"},
    {0x0306, U"˘", "AEGIOUaegiou", U"ĂĔĞĬŎŬăĕğĭŏŭ"},
    {0x0307, U"˙", "ABCDEFGHIMNOPRSTWXYZabcdefghmnoprstwxyz",
     U"ȦḂĊḊĖḞĠḢİṀṄȮṖṘṠṪẆẊẎŻȧḃċḋėḟġḣṁṅȯṗṙṡṫẇẋẏż"},
    {0x0308, U"¨", "AEHIOUWXYaehiotuwxy", U"ÄËḦÏÖÜẄẌŸäëḧïöẗüẅẍÿ"},
    {0x030a, U"˚", "AUauwy", U"ÅŮåůẘẙ"},
    {0x030b, U"˝", "OUou", U"ŐŰőű"},
    {0x030c, U"ˇ", "ACDEGHIKLNORSTUZacdeghijklnorstuz", U"ǍČĎĚǦȞǏǨĽŇǑŘŠŤǓŽǎčďěǧȟǐǰǩľňǒřšťǔž"},
    {0x0327, U"¸", "CDEGHKLNRSTcdeghklnrst", U"ÇḐȨĢḨĶĻŅŖŞŢçḑȩģḩķļņŗşţ"},
    {0x0328, U"˛", "AEIOUaeiou", U"ĄĘĮǪŲąęįǫų"},
};

}  // namespace

char32_t dovrik_pdf_accent(std::string_view text) {
  uint32_t first;
  // The one decoded character must take up the whole text.
  if (text.empty() || dovrik_utf8_decode(text.data(), text.size(), &first) != text.size()) return 0;
  for (const auto& accent : accents)
    if (first == accent.mark || accent.alone.find(first) != accent.alone.npos) return accent.mark;
  return 0;
}

bool dovrik_pdf_add_accent(std::string* text, char32_t mark) {
  if (text->ends_with("ı")) text->replace(text->size() - 2, 2, "i");
  const char letter = text->empty() ? '\0' : text->back();
  // Bytes of longer UTF-8 characters fail this test, so "é" takes no second accent.
  if ((letter | 0x20) < 'a' || (letter | 0x20) > 'z') return false;
  for (const auto& accent : accents) {
    const size_t found = accent.mark == mark ? accent.letters.find(letter) : accent.letters.npos;
    if (found == accent.letters.npos) continue;
    text->pop_back();
    mark = accent.joined[found];
    break;
  }
  // Appends the joined letter if the table has one, else the mark behind the letter: "q" with
  // U+0301 stays two characters.
  dovrik_pdf_utf8_append(mark, text);
  return true;
}
