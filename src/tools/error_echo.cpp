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
  const size_t end = result.rfind(std::string(closer) + "\n[exit code: ");
  const size_t begin = end == result.npos ? end : result.rfind(opener, end);
  if (begin == result.npos || begin + opener.size() > end) return {result.size(), 0, {}};
  return {begin, end + closer.size() - begin,
          result.substr(begin + opener.size(), end - begin - opener.size())};
}

std::string dovrik_error_echo_spare(std::string_view result) {
  const dovrik_error_echo_t echo = dovrik_error_echo_find(result);
  std::string_view output = result.substr(0, echo.begin);
  if (output.ends_with('\n')) output.remove_suffix(1);
  std::string text(result);
  if (echo.size == 0 || !output.ends_with(echo.errors)) return text;
  const size_t repeated = output.size() - echo.errors.size();
  if (repeated > 0 && output[repeated - 1] != '\n') return text;  // it ends with another line
  return text.erase(repeated, echo.begin + 1 - repeated);
}
