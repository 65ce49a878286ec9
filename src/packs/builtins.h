// packs/builtins.h — the catalogue of the tools that come with the program.
#pragma once

// Registers every built-in family once, in catalogue order; git and svn only when their program is
// on PATH. Returns the number of tools, 0 when there were tools already, or the first negative
// code.
//
// A family is a file src/packs/<group>/<family>_pack.cpp that defines
// `int dovrik_tools_register_<family>()`, which returns its number of tools or a negative code.
// The folder is linked whole, but only families with a line in builtins.cpp are registered: without
// one the model never sees their tools.
int dovrik_tools_register_builtins();
