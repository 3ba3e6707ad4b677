// Self-signed certificates, for servers that have no other certificate.
#pragma once

#include <string>

// Writes a self-signed certificate for this machine, and its key. An existing key is used and not changed. The result
// is empty, or an error text for the console.
[[nodiscard]] std::string certificateMake(const std::string& certificateFile, const std::string& keyFile);
