/*
 * Turns parsed DNS messages into text in the style of dig, and names of types and classes back
 * into numbers. Tables drive the work: a type's row holds its name and a form string, and a
 * record's data is read field by field as that string tells. Data that doesn't match its form
 * exactly is written as counted hexadecimal bytes instead. The full listing is put together from
 * the header, the questions and the sections, each record passing through the same data formatter
 * as the short listing.
 */
#include "dns/dns_format.h"

#include <strings.h>

#include <algorithm>
#include <charconv>
#include <span>

#include "base/base64.h"
#include "base/time.h"
#include "platform/socket_address.h"

namespace {

struct named_t {
  uint16_t number;
  const char* name;
  // The fields of a type's data: 1, 2, 4 a number of so many bytes; a, A an IPv4, IPv6 address;
  // n a name; s a string; w a word; t a type; d a date; h, H counted bytes in hexadecimal, base 32.
  // To the end: S strings; q one string; x, b bytes in hexadecimal, Base64; T a set of types.
  const char* form = nullptr;
};

// A form must account for the data to its last byte. MX, "2n", reads a 2-byte preference and then
// a name, giving text like "10 mail.test.". A row without a form has a name, but its data is
// written as plain bytes.
constexpr named_t types[] = {
    {1, "A", "a"},
    {2, "NS", "n"},
    {5, "CNAME", "n"},
    {6, "SOA", "nn44444"},
    {12, "PTR", "n"},
    {15, "MX", "2n"},
    {16, "TXT", "S"},
    {28, "AAAA", "A"},
    {33, "SRV", "222n"},
    {35, "NAPTR", "22sssn"},
    {39, "DNAME", "n"},
    {41, "OPT"},
    {43, "DS", "211x"},
    {44, "SSHFP", "11x"},
    {46, "RRSIG", "t114dd2nb"},
    {47, "NSEC", "nT"},
    {48, "DNSKEY", "211b"},
    {50, "NSEC3", "112hHT"},
    {51, "NSEC3PARAM", "112h"},
    {52, "TLSA", "111x"},
    {251, "IXFR"},
    {252, "AXFR"},
    {255, "ANY"},
    {257, "CAA", "1wq"},
};
constexpr named_t classes[] = {{1, "IN"}, {3, "CH"}, {4, "HS"}, {254, "NONE"}, {255, "ANY"}};
constexpr named_t rcodes[] = {{0, "NOERROR"}, {1, "FORMERR"}, {2, "SERVFAIL"}, {3, "NXDOMAIN"},
                              {4, "NOTIMP"},  {5, "REFUSED"}, {9, "NOTAUTH"}};
constexpr named_t opcodes[] = {
    {0, "QUERY"}, {1, "IQUERY"}, {2, "STATUS"}, {4, "NOTIFY"}, {5, "UPDATE"}};
// The names bring their own blank, and are printed in the order of this table.
constexpr named_t header_flags[] = {
    {DOVRIK_DNS_QR, " qr"}, {DOVRIK_DNS_AA, " aa"}, {DOVRIK_DNS_TC, " tc"}, {DOVRIK_DNS_RD, " rd"},
    {DOVRIK_DNS_RA, " ra"}, {DOVRIK_DNS_AD, " ad"}, {DOVRIK_DNS_CD, " cd"}};

const named_t* find(std::span<const named_t> table, uint16_t number) {
  for (const named_t& row : table)
    if (row.number == number) return &row;
  return nullptr;
}

// A number without a row is written after the prefix: type 65 becomes "TYPE65", and a response
// code, whose prefix is empty, just its digits.
std::string name_of(std::span<const named_t> table, uint16_t number, const char* prefix) {
  const named_t* row = find(table, number);
  return row ? row->name : prefix + std::to_string(number);
}

// Case doesn't matter. When no row matches, the output is left untouched.
int number_of(std::span<const named_t> table, const char* text, uint16_t* out) {
  for (const named_t& row : table)
    if (strcasecmp(row.name, text) == 0) return *out = row.number, 0;
  return -1;
}

// Names are held without the final dot, except for the root, which is nothing but the dot.
std::string absolute(const std::string& name) {
  return name == "." ? name : name + ".";
}

constexpr const char* lower_digits = "0123456789abcdef";
constexpr const char* upper_digits = "0123456789ABCDEF";

// The text in `before` is repeated ahead of each byte, so " " gives " AB CD" and "" gives "ABCD".
// Reading the bytes as unsigned keeps the digit index within 0 to 15.
void append_hex(std::string* text, std::string_view bytes, const char* before, const char* digits) {
  for (const uint8_t byte : bytes)
    text->append(before).append({digits[byte >> 4], digits[byte & 15]});
}

void append_quoted(std::string* text, std::string_view bytes) {
  text->append(" \"");
  dovrik_dns_append_escaped(text, bytes, "\"\\");
  text->push_back('"');
}

void append_base32(std::string* text, std::string_view bytes) {
  uint32_t bits = 0;
  int held = 0;
  for (const uint8_t byte : bytes) {
    // At most 4 bits are left over from the byte before, so 12 matter at a time; older ones are
    // masked off below or shifted out at the top.
    bits = bits << 8 | byte;
    for (held += 8; held >= 5; held -= 5)
      text->push_back("0123456789ABCDEFGHIJKLMNOPQRSTUV"[bits >> (held - 5) & 31]);
  }
  // Leftover bits are filled up with zeros on the right, and no padding sign follows. The single
  // byte 0xff gives V for its first 5 bits, then 111 becomes 11100, which is S.
  if (held > 0) text->push_back("0123456789ABCDEFGHIJKLMNOPQRSTUV"[bits << (5 - held) & 31]);
}

// False for data that is empty, which no text stands for.
bool append_base64(std::string* text, std::string_view bytes) {
  const dovrik_arena_scope_t scratch;
  const char* digits = dovrik_base64_encode(scratch, bytes.data(), bytes.size(), false);
  text->append(digits ? digits : "");
  // False sends the caller to the form in plain bytes.
  return digits && *digits;
}

void append_date(std::string* text, uint32_t seconds) {
  // The date takes 14 digits and the closing zero, which fits as long as the year has four digits;
  // 32 bits of seconds end in 2106.
  char date[16];
  tm parts;
  dovrik_time_strftime(date, sizeof date, "%Y%m%d%H%M%S", dovrik_time_gmtime(seconds, &parts));
  text->append(date);
}

// Each window tells of 256 types, a bit for each up to the last that is there.
bool append_types(std::string* text, dovrik_dns_reader_t& in) {
  for (int window, last = -1; in.left(); last = window) {
    window = in.number(1);
    const std::string_view bits = in.bytes(in.number(1));
    // Windows must rise strictly, so none comes twice, and each needs 1 to 32 bytes without a zero
    // byte at the end. Anything else could not be restored from the text.
    if (window <= last || bits.empty() || bits.size() > 32 || !bits.back()) return false;
    // The highest bit of the first byte is the window's first type: in window 0 a byte of 0x40 has
    // bit 1 set, which is type 1, A.
    for (size_t bit = 0; bit < 8 * bits.size(); bit++)
      if (bits[bit / 8] << bit % 8 & 128) *text += ' ' + dovrik_dns_type_name(window * 256 + bit);
  }
  return true;
}

// With a blank before it. False where the data has no such text.
bool append_field(std::string* text, char field, dovrik_dns_reader_t& in) {
  // Running out of data isn't reported here; the reader remembers it, and the caller asks it once
  // after the last field.
  switch (field) {
    case 'a':
    case 'A':
      *text += ' ' + dovrik_socket_address_t(in.bytes(field == 'a' ? 4 : 16), 0).text();
      break;
    case 'n':
      *text += ' ' + absolute(in.name());
      break;
    case 's':
    case 'S':
      // Reads at least one string, so a TXT record with no data at all fails and is shown as
      // bytes.
      do append_quoted(text, in.bytes(in.number(1)));
      while (field == 'S' && in.left());
      break;
    case 'w':
      text->push_back(' ');
      // A word stands without quotes, so a blank inside it has to be escaped too.
      dovrik_dns_append_escaped(text, in.bytes(in.number(1)), "\"\\ ");
      break;
    case 'q':
      append_quoted(text, in.bytes(in.left()));
      break;
    case 'x':
      append_hex(text, in.bytes(in.left()), " ", upper_digits);
      break;
    case 'b':
      text->push_back(' ');
      return append_base64(text, in.bytes(in.left()));
    case 'h':
    case 'H': {
      const std::string_view bytes = in.bytes(in.number(1));
      // An empty salt is written as "-". An empty hash has no text: 'H' then returns false, and
      // the caller throws away what was appended.
      text->append(bytes.empty() ? " -" : " ");
      if (field == 'h') return append_hex(text, bytes, "", upper_digits), true;
      append_base32(text, bytes);
      return !bytes.empty();
    }
    case 't':
      *text += ' ' + dovrik_dns_type_name(in.number(2));
      break;
    case 'T':
      return append_types(text, in);
    case 'd':
      text->push_back(' ');
      append_date(text, in.number(4));
      break;
    // The field is itself the count of bytes, '4' reading a 4-byte number. A new letter in a form
    // needs its own case, or it ends up here.
    default:
      *text += ' ' + std::to_string(in.number(field - '0'));
  }
  return true;
}

std::string header_of(const dovrik_dns_msg_t& msg) {
  // The opcode is the four bits below the top one: flags of 0x2000 give 4, NOTIFY.
  std::string text = ";; ->>HEADER<<- opcode: " + dovrik_dns_opcode_name(msg.flags >> 11 & 15) +
                     ", status: " + dovrik_dns_rcode_name(msg.rcode()) +
                     ", id: " + std::to_string(msg.id) + "\n;; flags:";
  for (const named_t& flag : header_flags)
    if (msg.flags & flag.number) text += flag.name;
  text += "; QUERY: " + std::to_string(msg.questions.size()) +
          ", ANSWER: " + std::to_string(msg.answers.size()) +
          ", AUTHORITY: " + std::to_string(msg.authority.size()) +
          ", ADDITIONAL: " + std::to_string(msg.additional.size()) + "\n";
  if (const auto opt = dovrik_dns_edns_parse_opt(msg)) text += dovrik_dns_format_opt(*opt);
  // The title belongs to the header, while the questions under it are written by
  // dovrik_dns_format_dig, so it appears even when those are switched off.
  return msg.questions.empty() ? text : text + ";; QUESTION SECTION:\n";
}

std::string section_of(const dovrik_dns_msg_t& msg, const std::vector<dovrik_dns_rr_t>& records,
                       const std::string& title, const dovrik_dns_display_t& display) {
  // Collected before the title is written, so a section with nothing to show leaves no trace. The
  // additional section is recognized by its address: callers must pass the message's own vector,
  // not a copy.
  std::string lines;
  for (const dovrik_dns_rr_t& rr : records)
    if (rr.type != DOVRIK_DNS_OPT || &records != &msg.additional)  // that is told with the header
      lines += dovrik_dns_rr_to_string(msg, rr, display.unknownformat, display.multiline);
  if (lines.empty()) return lines;
  return (display.comments ? ";; " + title + " SECTION:\n" : "") + lines + "\n";
}

}  // namespace

std::string dovrik_dns_type_name(uint16_t type) {
  return name_of(types, type, "TYPE");
}

std::string dovrik_dns_class_name(uint16_t dns_class) {
  return name_of(classes, dns_class, "CLASS");
}

std::string dovrik_dns_rcode_name(uint16_t rcode) {
  return name_of(rcodes, rcode, "");
}

std::string dovrik_dns_opcode_name(uint16_t opcode) {
  const named_t* row = find(opcodes, opcode);
  return row ? row->name : "UNKNOWN";
}

int dovrik_dns_type_number(const char* text, uint16_t* out) {
  if (strncasecmp(text, "TYPE", 4) != 0) return number_of(types, text, out);
  // The prefix has matched, so there are at least four characters to skip. "TYPE" alone, "TYPE1x"
  // and "TYPE65536" are all refused.
  const std::string_view digits = text + 4;
  uint16_t number = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), number);
  return error == std::errc() && end == digits.end() ? (*out = number, 0) : -1;
}

int dovrik_dns_class_number(const char* text, uint16_t* out) {
  return number_of(classes, text, out);
}

// Tries the type's form first and falls back to "\#", the length and the bytes. With `generic` the
// fields are still walked, but only to find the names, which have to be written out in full.
std::string dovrik_dns_rdata_to_text(const dovrik_dns_msg_t& msg, const dovrik_dns_rr_t& rr,
                                     bool generic) {
  std::string text, bytes(msg.rdata(rr));
  if (const named_t* type = find(types, rr.type); type && type->form) {
    dovrik_dns_reader_t in(msg, rr);
    std::string expanded;  // a pointer means nothing outside its message
    bool fits = true;
    for (const char field : std::string_view(type->form)) {
      // A copy of the reader from before the field, so that the same bytes can be read a second
      // time below.
      dovrik_dns_reader_t before = in;
      // Goes on after a field without text, because the generic form still needs the fields behind
      // it.
      fits &= append_field(&text, field, in);
      if (generic && field == 'n') expanded += dovrik_dns_name_encode(before.name());
      if (generic && field != 'n') expanded += before.bytes(in.at() - before.at());
    }
    // Bytes left over count as a failure, since the text would lose them. Each field puts a blank
    // in front, and the first is dropped here.
    if (fits && in.ok() && !in.left() && !generic) return text.substr(1);
    // If the walk failed, the data stays as it came, pointers included.
    if (generic && in.ok() && !in.left()) bytes = expanded;
  }
  text = "\\# " + std::to_string(bytes.size());
  append_hex(&text, bytes, " ", lower_digits);
  return text;
}

std::string dovrik_dns_rr_to_string(const dovrik_dns_msg_t& msg, const dovrik_dns_rr_t& rr,
                                    bool generic, bool multiline) {
  const std::string head = absolute(rr.name) + '\t' + std::to_string(rr.ttl) + '\t' +
                           dovrik_dns_class_name(rr.dns_class) + '\t' +
                           dovrik_dns_type_name(rr.type) + '\t';
  const std::string data = dovrik_dns_rdata_to_text(msg, rr, generic);
  return multiline ? head + "(\n\t\t\t\t" + data + " )\n" : head + data + '\n';
}

std::string dovrik_dns_format_opt(const dovrik_dns_edns_info_t& info) {
  std::string text = ";; OPT PSEUDOSECTION:\n;; EDNS: version: " + std::to_string(info.version) +
                     ", flags:" + (info.do_bit ? " do" : "") +
                     "; udp: " + std::to_string(info.udp_size) + "\n";
  // An identity that is present but empty still gets its line, unlike one that is absent.
  if (!info.nsid) return text;
  append_hex(&(text += ";; NSID: "), *info.nsid, "", lower_digits);
  return text + "\n";
}

std::string dovrik_dns_format_dig(const dovrik_dns_msg_t& msg,
                                  const dovrik_dns_display_t& display) {
  if (display.header_only) return header_of(msg);
  std::string text;
  if (display.comments) {
    // A message without a question is titled as the root with type 0, shown as ". IN TYPE0". A
    // class of 0 is shown as IN as well.
    const dovrik_dns_question_t first =
        msg.questions.empty() ? dovrik_dns_question_t{".", 0} : msg.questions[0];
    text = ";; <<>> " + absolute(first.name) + " " +
           dovrik_dns_class_name(std::max(first.dns_class, DOVRIK_DNS_IN)) + " " +
           dovrik_dns_type_name(first.type) + "\n;; global options: +cmd\n" + header_of(msg);
  }
  if (display.question) {
    for (const dovrik_dns_question_t& question : msg.questions)
      text += ";" + absolute(question.name) + "\t\t" + dovrik_dns_class_name(question.dns_class) +
              "\t" + dovrik_dns_type_name(question.type) + "\n";
    text += "\n";
  }
  if (display.answer) text += section_of(msg, msg.answers, "ANSWER", display);
  if (display.authority) text += section_of(msg, msg.authority, "AUTHORITY", display);
  if (display.additional) text += section_of(msg, msg.additional, "ADDITIONAL", display);
  if (!display.stats) return text;
  // A negative time means that none is known; 0 is printed.
  if (display.query_time_ms >= 0)
    text += ";; Query time: " + std::to_string(display.query_time_ms) + " msec\n";
  if (!display.server.empty()) text += ";; SERVER: " + display.server + "\n";
  return text + ";; MSG SIZE  rcvd: " + std::to_string(msg.wire.size()) + "\n";
}

std::string dovrik_dns_format_short(const dovrik_dns_msg_t& msg) {
  std::string text;
  // Every answer gets a line, whatever its type, so an alias shows up ahead of the address it
  // leads to if the server sent both in that order.
  for (const dovrik_dns_rr_t& rr : msg.answers)
    text += dovrik_dns_rdata_to_text(msg, rr, false) + "\n";
  return text;
}
