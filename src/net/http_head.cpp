/*
 * Turns the text of a response head into a dovrik_http_head_t, one line at a time. The status line
 * has to come first, since taking it in resets the whole struct; the header lines then fill a
 * member of their own or join the list of fields. Two local helpers read numbers and dates and
 * answer -1 for what they can't read.
 */
#include "net/http_head.h"

#include <strings.h>

#include <algorithm>
#include <charconv>
#include <cstdio>

#include "base/split.h"

namespace {

constexpr size_t max_fields = 32;
constexpr int day_seconds = 86400;

// The whole text as a number from 0 up, else -1.
int64_t number(std::string_view text) {
  // from_chars leaves this -1 in place when it finds no digits. Text such as "5x" stops short of
  // the end and a number beyond 64 bits is an error, so both give -1 as well.
  int64_t value = -1;
  const char* end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, value);
  return error == std::errc() && rest == end && value >= 0 ? value : -1;
}

// "Sun, 06 Nov 1994 08:49:37 GMT" in seconds since 1970, -1 for anything else.
int64_t parse_date(std::string_view text) {
  static constexpr std::string_view layout = "ddd, 00 mmm 0000 00:00:00 GMT";
  static constexpr std::string_view months = "JanFebMarAprMayJunJulAugSepOctNovDec";
  if (text.size() < layout.size()) return -1;
  for (size_t i = 0; i < layout.size(); i++) {
    // A 0 in the layout demands a digit, d and m take any character, and the rest must match
    // exactly. The weekday is therefore not compared with the date.
    if (layout[i] == '0' ? text[i] < '0' || text[i] > '9'
                         : layout[i] != 'd' && layout[i] != 'm' && layout[i] != text[i])
      return -1;
  }
  const size_t month = months.find(text.substr(8, 3));
  // "Nov" is found at 30 and becomes month 10, counted from 0. A hit across two names, such as
  // "anF" at 1, is no multiple of 3.
  if (month == months.npos || month % 3 != 0) return -1;
  const auto at = [&](size_t position, size_t digits) {
    return static_cast<int>(number(text.substr(position, digits)));
  };
  tm when{};
  when.tm_mday = at(5, 2);
  when.tm_mon = static_cast<int>(month / 3);
  when.tm_year = at(12, 4) - 1900;
  when.tm_hour = at(17, 2);
  when.tm_min = at(20, 2);
  when.tm_sec = at(23, 2);
  if (when.tm_hour > 23 || when.tm_min > 59 || when.tm_sec > 60) return -1;
  const tm asked = when;
  const time_t seconds = timegm(&when);
  // A day that its month doesn't have comes back as another one; so does the end of a leap second.
  const bool exists = when.tm_mday == asked.tm_mday || (asked.tm_sec == 60 && asked.tm_mday > 0);
  return exists ? seconds : -1;
}

}  // namespace

bool dovrik_http_same_word(std::string_view a, std::string_view b) {
  return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

bool dovrik_http_lists(std::string_view value, std::string_view word) {
  while (!value.empty())
    if (dovrik_http_same_word(dovrik_trimmed(dovrik_take_until(&value, ',')), word)) return true;
  return false;
}

int dovrik_http_retry_after(std::string_view value, time_t now) {
  // A date starts with a word, so number fails on it and the date is tried. An unreadable date
  // leaves -1 minus now, which is negative and ends as 0.
  int64_t seconds = number(value.substr(0, value.find(' ')));
  if (seconds < 0) seconds = parse_date(value) - now;
  return seconds > 0 && seconds < day_seconds ? static_cast<int>(seconds) : 0;
}

bool dovrik_http_head_status(dovrik_http_head_t* head, const char* line) {
  *head = {};
  int minor = 0;
  // The skipped major version doesn't count, so 2 means that minor version and status were both
  // read; "HTTP/1.1 OK" gives 1.
  if (sscanf(line, "HTTP/%*d.%d %d", &minor, &head->status) != 2) return false;
  head->closes = minor == 0;
  return head->status >= 100 && head->status <= 999;
}

void dovrik_http_head_field(dovrik_http_head_t* head, std::string_view line) {
  const size_t colon = line.find(':');
  if (colon == line.npos || colon == 0 || colon > 63) return;
  const std::string_view name = line.substr(0, colon);
  const std::string_view value = dovrik_trimmed(line.substr(colon + 1));

  const auto is = [name](std::string_view field) { return dovrik_http_same_word(name, field); };
  if (is("Content-Length")) {
    // In whichever order they come: the chunks tell how long they are.
    head->content_length = head->chunked ? -1 : number(value);
  } else if (is("Transfer-Encoding")) {
    if (!dovrik_http_same_word(value.substr(0, 7), "chunked")) return;
    head->chunked = true;
    head->content_length = -1;
  } else if (is("Content-Type")) {
    head->content_type = value.substr(0, 255);
  } else if (is("ETag")) {
    head->etag = value.substr(0, 255);
  } else if (is("Last-Modified")) {
    head->last_modified = value.substr(0, 63);
  } else if (is("Retry-After")) {
    head->retry_after = dovrik_http_retry_after(value, time(nullptr));
  } else {
    // Overrules the default that the minor version set, and the line still goes on to the list of
    // fields.
    if (is("Connection")) {
      if (dovrik_http_lists(value, "close")) head->closes = true;
      if (dovrik_http_lists(value, "keep-alive")) head->closes = false;
    }
    // Large sites send more headers than are kept, and a redirect is nothing without this one.
    if (head->fields.size() == max_fields && is("Location")) head->fields.pop_back();
    if (head->fields.size() < max_fields) head->fields.emplace_back(name, value);
  }
}

bool dovrik_http_is_word(std::string_view text) {
  // Bytes from 0x80 up pass; as signed characters they would be negative and be refused.
  return std::none_of(text.begin(), text.end(),
                      [](unsigned char c) { return c <= 0x20 || c == 0x7f; });
}
