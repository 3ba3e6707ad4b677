// How many mount points each session holds. A node may use only so many at a time, over all of its sessions.
#pragma once

#include <cstdint>
#include <string_view>

struct SESSDESC;

// Counts more of them for a session. False: its node would have more than it may, and nothing has been counted.
[[nodiscard]] bool smIncrementMountCount(SESSDESC& sess, int count = 1);
void smDecrementMountCount(SESSDESC& sess);  // gives one back
void smRemoveSessMountCount(SESSDESC& sess); // gives all of them back
int smGetSessMountCount(std::string_view node, std::uint32_t sessNum);
int smGetNodeMountCount(std::string_view node);
