/*
 * Turns DNS messages and names from wire bytes into structures and text, and back. A reader with a
 * sticky error flag walks the message once, so the parser can take field after field and check for
 * failure at the end. Records keep offsets into the message rather than copies of their data,
 * because names in that data may point back into the whole message.
 */
#include "dns/dns_message.h"

#include <charconv>
#include <cstdio>

namespace {

constexpr size_t max_label = 63, max_name = 255;
constexpr int max_pointers = 16;

// Takes one byte, plain or escaped, off a name's text; -1 for a broken escape.
int take_byte(std::string_view* text) {
  const bool escaped = text->starts_with('\\');
  text->remove_prefix(escaped);
  // A backslash at the very end of the text lands here.
  if (text->empty()) return -1;
  uint8_t byte = text->front();
  const bool digits = escaped && byte >= '0' && byte <= '9';
  if (digits) {
    const std::string_view number = text->substr(0, 3);
    // Parsing into a uint8_t makes the range check: "\046" gives 46, "\256" is out of range, and
    // "\46" stops after two digits and is refused too.
    const auto [end, error] = std::from_chars(number.begin(), number.end(), byte);
    if (error != std::errc() || end - number.begin() != 3) return -1;
  }
  text->remove_prefix(digits ? 3 : 1);
  return byte;
}

void read_question(dovrik_dns_reader_t& in, dovrik_dns_question_t* question) {
  question->name = in.name();
  question->type = in.number(2);
  question->dns_class = in.number(2);
}

// The list grows with what is there, not with what the header claims.
void read_records(dovrik_dns_reader_t& in, size_t count, std::vector<dovrik_dns_rr_t>* records) {
  // Each failed read makes ok() false, so a count of 65535 in a short message ends at the first
  // missing record.
  while (count-- > 0 && in.ok()) {
    dovrik_dns_rr_t& rr = records->emplace_back();
    read_question(in, &rr);
    rr.ttl = in.number(4);
    rr.rdlength = in.number(2);
    // The offset must be taken before bytes() moves past the data.
    rr.rdata = in.at();
    in.bytes(rr.rdlength);
  }
}

}  // namespace

int dovrik_dns_msg_t::rcode() const {
  for (const dovrik_dns_rr_t& rr : additional)
    if (rr.type == DOVRIK_DNS_OPT) return int(rr.ttl >> 24) << 4 | (flags & 15);
  return flags & 15;
}

std::string_view dovrik_dns_reader_t::bytes(size_t count) {
  // Comparing with what is left, instead of adding to at_, can't overflow; once ok_ is false it
  // stays so.
  if (!(ok_ = ok_ && count <= left())) return {};
  at_ += count;
  return wire_.substr(at_ - count, count);
}

uint32_t dovrik_dns_reader_t::number(size_t size) {
  uint32_t value = 0;
  for (const uint8_t byte : bytes(size)) value = value << 8 | byte;
  return value;
}

std::string dovrik_dns_reader_t::name() {
  std::string name;
  size_t next = at_;
  // Decoding sees the whole message, so pointers may leave the record's data. The bytes() call
  // below then checks that the part written in place ends within it.
  ok_ = ok_ && dovrik_dns_name_decode(wire_, at_, &name, &next) == 0;
  bytes(next - at_);
  return ok_ ? name : "";
}

void dovrik_dns_append_number(std::string* wire, uint32_t value, size_t size) {
  while (size-- > 0) wire->push_back(char(value >> 8 * size));
}

void dovrik_dns_append_escaped(std::string* text, std::string_view bytes, std::string_view marks) {
  for (const uint8_t byte : bytes) {
    // Digits never count as marks: a backslash before one would be read back as the start of a
    // three-digit number.
    const bool is_word = (byte >= 'a' && byte <= 'z') || (byte >= '0' && byte <= '9');
    const bool is_mark = !is_word && marks.find(char(byte)) != marks.npos;
    // A space among the marks becomes \032, so that it can't split the text into two fields.
    if (byte < ' ' || byte > '~' || (is_mark && byte == ' ')) {
      char digits[8];
      text->append(digits, snprintf(digits, sizeof digits, "\\%03u", byte));
    } else {
      if (is_mark) text->push_back('\\');
      text->push_back(char(byte));
    }
  }
}

std::string dovrik_dns_name_encode(std::string_view name) {
  std::string wire;
  // The root has no labels, so the loop is skipped and the result is a single zero byte; an empty
  // name gives the same.
  if (name == ".") name = "";
  while (!name.empty()) {
    std::string label;
    // The dot is looked for before an escape is taken off, so an escaped dot stays inside its
    // label.
    while (!name.empty() && name[0] != '.') {
      const int byte = take_byte(&name);
      if (byte < 0) return "";
      label.push_back(char(byte));
    }
    if (label.empty() || label.size() > max_label) return "";
    wire.append(1, char(label.size())).append(label);
    // Drops the dot between labels. After a final dot nothing is left and the loop ends, while
    // "a..b" comes round to an empty label.
    name.remove_prefix(!name.empty());
  }
  // Strictly less, to leave room for the closing zero byte within the 255.
  return wire.size() < max_name ? wire + '\0' : "";
}

int dovrik_dns_name_decode(std::string_view wire, size_t at, std::string* name, size_t* next) {
  std::string text;
  // The size starts at 1 for the closing zero byte and counts labels across pointers.
  size_t size = 1, behind = 0;
  for (int pointers = 0; at < wire.size();) {
    const uint8_t length = wire[at++];
    if (length == 0) {
      *name = text.empty() ? "." : std::move(text);
      if (next) *next = pointers ? behind : at;
      return 0;
    }
    if (length >= 0xc0 && at < wire.size() && pointers < max_pointers) {
      // The name ends in place behind its first pointer's two bytes; later jumps don't change
      // that.
      if (pointers++ == 0) behind = at + 1;
      // Fourteen bits of offset: the bytes c0 0c lead to 12, just behind the header.
      at = (length & 0x3f) << 8 | uint8_t(wire[at]);
      continue;
    }
    // This also refuses a pointer beyond the sixteenth, which ends loops, and one whose second
    // byte is missing.
    if (length > max_label || (size += length + 1) > max_name) break;
    if (!text.empty()) text.push_back('.');
    dovrik_dns_append_escaped(&text, wire.substr(at, length), ".\\\"();@$ ");
    // A label that runs past the end puts at beyond the wire, so the loop ends in an error.
    at += length;
  }
  return DOVRIK_ERR_DNS_FORMAT;
}

std::string dovrik_dns_build_query(uint16_t id, uint16_t flags,
                                   const dovrik_dns_question_t& question) {
  const std::string name = dovrik_dns_name_encode(question.name);
  if (name.empty()) return "";
  std::string wire;
  // The id, the flags with the RCODE cleared, then the four counts: one question and no records.
  for (const int word : {int(id), flags & 0xfff0, 1, 0, 0, 0})
    dovrik_dns_append_number(&wire, word, 2);
  wire += name;
  dovrik_dns_append_number(&wire, question.type, 2);
  dovrik_dns_append_number(&wire, question.dns_class, 2);
  return wire;
}

int dovrik_dns_message_parse(std::string wire, bool allow_query, dovrik_dns_msg_t* out) {
  dovrik_dns_reader_t in(wire);
  dovrik_dns_msg_t msg;
  msg.id = in.number(2);
  msg.flags = in.number(2);
  size_t counts[4];
  for (size_t& count : counts) count = in.number(2);
  while (counts[0]-- > 0 && in.ok()) read_question(in, &msg.questions.emplace_back());
  read_records(in, counts[1], &msg.answers);
  read_records(in, counts[2], &msg.authority);
  read_records(in, counts[3], &msg.additional);
  if (!in.ok() || !(allow_query || msg.flags & DOVRIK_DNS_QR)) return DOVRIK_ERR_DNS_FORMAT;
  // The reader looks into wire, so it can't move before the last read. Offsets stay valid after
  // the move, and *out is untouched on failure.
  msg.wire = std::move(wire);
  *out = std::move(msg);
  return 0;
}
