// selftest/builtin_tools.h — the real tools, for tests of the floors below the packs.
#pragma once

#include "packs/builtins.h"
