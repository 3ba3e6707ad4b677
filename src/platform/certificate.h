// Certificates that this machine makes for itself, for servers that were given none.
#pragma once

#include <string>

// Writes a self-signed certificate for this machine, good for ten years, and its key, which only the owner can read. A
// key that exists is used and stays. An empty text, or what went wrong, written for the console.
[[nodiscard]] std::string certificateMake(const std::string& certificateFile, const std::string& keyFile);
