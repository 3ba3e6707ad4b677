// Write-once file systems protect a read-only file against deletion until its time of last access. int results are 0 or
// the system's error number.
#pragma once

#include <cstdint>
#include <string>

[[nodiscard]] int fileGetLAT(const std::string& path, std::int64_t& seconds); // the time of last access, since 1970
[[nodiscard]] int fileSetLAT(const std::string& path, std::int64_t seconds);
[[nodiscard]] int fileSetRO(const std::string& path);
bool fileIsRO(const std::string& path);
[[nodiscard]] int folderIsWriteOnce(const std::string& folder, bool& isWriteOnce);
