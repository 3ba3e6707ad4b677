// Disk volumes: files and block devices of a fixed size, whose blocks are taken in any order.
#pragma once

#include <cstdint>

#include "storage/ss.h"

int dsStart(); // brings all volumes online that can be used; 0, or not after a message
void dsHalt();
[[nodiscard]] SsRc dsVaryOn(std::uint32_t volume, outStreamDesc* waits);
[[nodiscard]] SsRc dsVaryOff(std::uint32_t volume, outStreamDesc* waits);
