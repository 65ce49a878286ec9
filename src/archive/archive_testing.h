// archive/archive_testing.h — for self-tests: a small tree, and the shell for the peers.
#pragma once

#include <cstdlib>
#include <string>

#include "platform/fileio.h"
#include "selftest/tap.h"

inline bool dovrik_test_sh(const std::string& line) {
  return system(("{ " + line + "\n} >/dev/null 2>&1").c_str()) == 0;
}

// Makes the folder "d": text, bytes that don't compress, an empty file and folder, a name in UTF-8.
inline bool dovrik_test_archive_tree() {
  return dovrik_test_sh(
      "mkdir -p d/sub d/void; seq 40000 > d/text; seq 40000 | gzip > d/sub/noise; : > d/empty;"
      "echo x > d/größe");
}

// Overwrites four bytes in the first of an archive's members.
inline bool dovrik_test_damage(const std::string& path) {
  return dovrik_test_sh("printf XXXX | dd of=" + path + " bs=1 seek=5000 conv=notrunc");
}

// "missing" when there is no such file.
inline std::string dovrik_test_contents(const std::string& path) {
  std::string text = "missing";
  dovrik_fileio_read_text(path.c_str(), 1 << 24, &text);
  return text;
}
