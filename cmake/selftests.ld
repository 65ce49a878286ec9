/* The tests are part of the executable, but their tables are not built when it starts: their
   initialisers are set apart here, for selftest/selftest.cpp to call. */
SECTIONS {
  .test_init_array : ALIGN(8) {
    dovrik_test_initialisers = .;
    KEEP(*_test.cpp.o(.init_array))
    dovrik_test_initialisers_end = .;
  }
} INSERT AFTER .init_array;
