// cli/self_update.h — replaces an executable by a signed release.
#pragma once

#include <cstddef>
#include <string>

// Downloads `url`, and the Ed25519 signature at that address with ".sig", into a file beside
// `path`. That takes the name only when it is whole, made for the same processor, and
// `public_key` (64 hexadecimal digits) vouches for it. Tells the user how it goes and returns the
// exit code: 69 when the release is to blame, 70 when this machine is, 2 for a bad URL.
int dovrik_cli_update_install(const std::string& url, const char* public_key,
                              const std::string& path);

// "1023 B", "1.5 KB", "12.0 MB".
std::string dovrik_cli_size_text(size_t bytes);
