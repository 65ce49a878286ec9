// tools/error_echo.h — the block in which the result of a failed command says once more how its
// errors end, right before the exit code.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

// The block for these errors, "" for none.
std::string dovrik_error_echo_write(std::string_view errors);

struct dovrik_error_echo_t {
  size_t begin, size;       // the block within the result; without one, size is 0
  std::string_view errors;  // without their last line end
};
dovrik_error_echo_t dovrik_error_echo_find(std::string_view result);

// The result without the end of its output where the block says the very same.
std::string dovrik_error_echo_spare(std::string_view result);
