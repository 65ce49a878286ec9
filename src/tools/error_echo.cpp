/*
 * Wraps a command's errors in a marked block, finds that block again in a result, and cuts the
 * same lines from the end of the output before it.
 */
#include "tools/error_echo.h"

namespace {

constexpr std::string_view opener = "\n[dovrik-stderr]\n", closer = "\n[/dovrik-stderr]";

}  // namespace

std::string dovrik_error_echo_write(std::string_view errors) {
  if (errors.empty()) return "";
  if (errors.ends_with('\n')) errors.remove_suffix(1);
  return std::string(opener).append(errors).append(closer);
}

dovrik_error_echo_t dovrik_error_echo_find(std::string_view result) {
  // The exit code belongs to the search, so a closer without one behind it does not count.
  const size_t end = result.rfind(std::string(closer) + "\n[exit code: ");
  const size_t begin = end == result.npos ? end : result.rfind(opener, end);
  // Opener and closer can't share a line end: the sum would then be end + 1.
  if (begin == result.npos || begin + opener.size() > end) return {result.size(), 0, {}};
  return {begin, end + closer.size() - begin,
          result.substr(begin + opener.size(), end - begin - opener.size())};
}

std::string dovrik_error_echo_spare(std::string_view result) {
  const dovrik_error_echo_t echo = dovrik_error_echo_find(result);
  std::string text(result);
  if (echo.size == 0) return text;
  std::string_view output = result.substr(0, echo.begin);
  // Line ends and notes are stripped from the view until the errors are at its end. An output that
  // runs empty first leaves the text unchanged.
  while (!output.ends_with(echo.errors)) {
    // Notes on the command, such as that its time was up, stand behind its output, in brackets.
    const size_t last = output.rfind('\n') + 1;
    const bool is_note = output.substr(last).starts_with('[') && output.ends_with(']');
    if (!is_note && !output.ends_with('\n')) return text;
    output.remove_suffix(is_note ? output.size() - last : 1);
  }
  const size_t repeated = output.size() - echo.errors.size();
  if (repeated > 0 && output[repeated - 1] != '\n') return text;  // it ends with another line
  // This also takes the line ends behind the errors, up to the next note or the block.
  return text.erase(repeated, text.find_first_not_of('\n', output.size()) - repeated);
}
