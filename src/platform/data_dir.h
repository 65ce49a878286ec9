// platform/data_dir.h — where the program keeps what it remembers: ~/.local/share/dovrik, with a
// folder for each kind of record.
#pragma once

#include <string>
#include <string_view>

// The path of a folder; without a HOME it lies below /tmp.
std::string dovrik_data_dir(std::string_view name);

// Makes a folder and those above it, readable by the user alone. 0, or -1 (also when it belongs to
// somebody else).
int dovrik_data_dir_make(const std::string& folder);
