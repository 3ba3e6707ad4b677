// Old series of database backups on other servers leave the volume history with each expiration. The newest series of
// each kind always stays, and so does what lies on volumes of this server.
#pragma once

#include <cstdint>

class outStreamDesc;

[[nodiscard]] int ExpireVolumeHistory(outStreamDesc* out, std::uint32_t& deleted); // volumes; TbRc
