// Write-once file systems keep a file until the time of its last access, from when on nobody may write to it any more.
// Other file systems show the same two marks, but hold nobody to them. Results are 0 or the system's error number.
#pragma once

#include <cstdint>
#include <string>

[[nodiscard]] int psFileGetLAT(const std::string& path, std::int64_t& seconds); // since 1970
[[nodiscard]] int psFileSetLAT(const std::string& path, std::int64_t seconds);
[[nodiscard]] int psFileSetRO(const std::string& path);
bool psFileIsRO(const std::string& path); // also when the caller could write there all the same
[[nodiscard]] int psIsSLDir(const std::string& folder, bool& isWriteOnce); // by what it does with folders in it
