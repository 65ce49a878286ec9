#include <cstdio>
#include <cstring>

#include "selftest/selftest.h"

int main(int argc, char** argv) {
  if (argc > 1 && strcmp(argv[1], "selftest") == 0) return dovrik_selftest_main(argc, argv, 1);
  fprintf(stderr, "Usage: %s selftest [list|NAME]\n", argv[0]);
  return 1;
}
