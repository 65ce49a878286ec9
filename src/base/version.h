// base/version.h — what this program calls itself.
#pragma once

#define DOVRIK_VERSION "0.7.8"
#define DOVRIK_BUILD_DATE "2026-08-05"
#define DOVRIK_VERSION_LINE "dovrik " DOVRIK_VERSION " (built " DOVRIK_BUILD_DATE ")\n"
