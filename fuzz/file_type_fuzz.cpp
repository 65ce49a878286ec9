// Any content has a description, and no header makes the classifier ask for much.
#include "fuzz.h"
#include "subcmd_gnu/text/file_type.h"

DOVRIK_FUZZ(input) {
  const dovrik_file_type_t type = dovrik_file_classify([&](uint64_t offset, size_t len) {
    dovrik_fuzz_require(len <= 1 << 20);
    return std::string(offset < input.size() ? input.substr(offset, len) : "");
  });
  dovrik_fuzz_require(!type.description.empty() && type.mime && type.encoding);
}
