// A record is eight bytes (version, type, request id, content length, padding length, one spare),
// its content and its padding. The contents of all records of one type make a stream, which an
// empty record ends.
#include "httpd/fcgi_records.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "base/strutils.h"
#include "httpd/httpd_parse.h"

namespace {

using reader_t = dovrik_fcgi_reader_t;

// The limits on parameters and body pieces keep each within the 65535 bytes that a record's two
// length bytes can tell.
constexpr size_t header_size = 8, max_params = 16384, stdin_piece = 32768;

// Lengths below 128 take one byte. Longer ones take four, highest first, with the top bit set as a
// mark: 300 becomes 80 00 01 2c.
std::string length_code(size_t n) {
  if (n < 128) return {char(n)};
  return {char(n >> 24 | 0x80), char(n >> 16), char(n >> 8), char(n)};
}

// Cuts up to `most` bytes off the front. It yields fewer when fewer are left, which lets feed()
// work with pieces of any size.
std::string_view take(std::string_view* bytes, size_t most) {
  const std::string_view taken = bytes->substr(0, most);
  bytes->remove_prefix(taken.size());
  return taken;
}

// Where the body begins: behind the first empty line, however the script ends its lines.
size_t find_body(std::string_view output, size_t from) {
  for (size_t at = from; (at = output.find('\n', at)) != output.npos; at++) {
    if (output.substr(at).starts_with("\n\n")) return at + 2;
    if (output.substr(at).starts_with("\n\r\n")) return at + 3;
  }
  return output.npos;
}

}  // namespace

int dovrik_fcgi_param_add(std::string* params, std::string_view name, std::string_view value) {
  const std::string lengths = length_code(name.size()) + length_code(value.size());
  // Checked before anything is appended, so a refusal leaves the list as it was.
  if (params->size() + lengths.size() + name.size() + value.size() > max_params) return -1;
  params->append(lengths).append(name).append(value);
  return 0;
}

void dovrik_fcgi_write_record(std::string* out, int type, std::string_view content) {
  // Version 1, request id 1 and no padding. Content of 300 bytes has the length bytes 01 2c.
  out->append({1, char(type), 0, 1, char(content.size() >> 8), char(content.size()), 0, 0});
  out->append(content);
}

std::string dovrik_fcgi_request(std::string_view params, std::string_view body) {
  std::string out;
  // Role 1 is the responder, and flags of 0 ask the back end to close the connection afterwards.
  // The length is explicit because the text begins with a zero byte.
  dovrik_fcgi_write_record(&out, DOVRIK_FCGI_BEGIN_REQUEST, {"\0\1\0\0\0\0\0\0", 8});
  dovrik_fcgi_write_record(&out, DOVRIK_FCGI_PARAMS, params);
  dovrik_fcgi_write_record(&out, DOVRIK_FCGI_PARAMS, "");
  while (!body.empty()) dovrik_fcgi_write_record(&out, DOVRIK_FCGI_STDIN, take(&body, stdin_piece));
  dovrik_fcgi_write_record(&out, DOVRIK_FCGI_STDIN, "");
  return out;
}

reader_t::result_t reader_t::feed(std::string_view bytes) {
  while (!bytes.empty()) {
    if (header_.size() < header_size) {
      header_ += take(&bytes, header_size - header_.size());
      if (header_.size() < header_size) break;
      // Without the casts, bytes from 0x80 up could count as negative where char is signed.
      content_left_ = uint8_t(header_[4]) << 8 | uint8_t(header_[5]);
      padding_left_ = uint8_t(header_[6]);
    }
    const int type = header_[1];
    const std::string_view content = take(&bytes, content_left_);
    content_left_ -= content.size();
    padding_left_ -= take(&bytes, padding_left_).size();
    // Other types, such as error output, are consumed but passed to nobody.
    if (type == DOVRIK_FCGI_STDOUT && !content.empty())
      if (const result_t result = take_output(content); result != more) return result;
    // The piece ran out inside a record. header_ stays whole, so the next call goes on with the
    // content or padding.
    if (content_left_ || padding_left_) break;
    if (type == DOVRIK_FCGI_END_REQUEST) return in_body_ ? ended : head_missing;
    header_.clear();
  }
  return more;
}

reader_t::result_t reader_t::take_output(std::string_view bytes) {
  if (!in_body_) {
    // The separator may be split between pieces: after "\n\r" only "\n" may come. Going back two
    // bytes finds it without searching the whole head again.
    const size_t searched = head_.size() - std::min<size_t>(head_.size(), 2);
    const std::string_view output = head_.append(bytes);
    const size_t body = find_body(output, searched);
    // While no empty line is found, `body` is npos and the bytes so far are measured instead, so
    // an endless head is stopped too.
    if (std::min(body, output.size()) > max_head_bytes) return head_too_large;
    if (body == output.npos) return more;
    in_body_ = true;
    if (!on_head(report_fields(output.substr(0, body)))) return refused;
    bytes = output.substr(body);
  }
  return bytes.empty() || on_body(bytes) ? more : refused;
}

// Returns the status.
int reader_t::report_fields(std::string_view head) const {
  int status = 200;
  while (!head.empty()) {
    // The head ends in a newline, so find() succeeds and each turn takes at least one byte.
    std::string line(take(&head, head.find('\n') + 1));
    line.resize(line.size() - (line.ends_with("\r\n") ? 2 : 1));
    const size_t colon = line.find(':');
    if (colon == line.npos) continue;
    // Splits the line into two C strings, name and value. Both lie in `line`, so they are gone
    // after on_field returns.
    line[colon] = 0;
    const char* value = dovrik_skip_space(line.c_str() + colon + 1);
    if (!dovrik_httpd_strieq(line.c_str(), "Status"))
      on_field(line.c_str(), value);
    else if (const long number = strtol(value, nullptr, 10); number >= 100 && number <= 599)
      status = static_cast<int>(number);
  }
  return status;
}
